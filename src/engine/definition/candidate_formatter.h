// A format turns a candidate into one line of text.
//
//   <format_definition name="one">
//     <component_value component="House"/>
//     <field_value ref="Label" pre_separator=" "/>
//     <field_value ref="Town" pre_separator=", " nulls="none"/>
//     <field_value ref="Label" record="2" pre_separator=" &amp; "/>
//   </format_definition>
//
//   const auto format = LE::CandidateFormatter::Of(element, definition);
//   format->BindValues(definition);
//   if (HRESULT hr = format->FormatCandidate(candidate, &text, true); Failed(hr)) return hr;
//
// An empty value writes neither its text nor the separator before it. `record` is a path of related
// candidates, from 1: "2" is the second street of an intersection, "2.1" the first one of that.
#ifndef ENGINE_DEFINITION_CANDIDATE_FORMATTER_H_
#define ENGINE_DEFINITION_CANDIDATE_FORMATTER_H_

#include <span>

#include "engine/definition/virtual_row.h"

namespace Vrel {

namespace LE {

class CandidateFormatter : public VirtualRecordBase {
 public:
  // That of an output or a result, which has its own in it or names one of the definition; null for none. Each user and
  // thread has another one. Throws a StatusError.
  static std::unique_ptr<CandidateFormatter> Of(IXMLDOMNode* user, IConfiguration* definition);

  explicit CandidateFormatter(String name = {}) : name_(std::move(name)) {}
  // A copy to bind and use. Of a format that refers to another one the copy is that other format.
  CandidateFormatter(const CandidateFormatter& shared);

  // The content of the element. Elements that are not values are skipped. Throws a StatusError.
  void ReadXml(IXMLDOMNode* element);

  // The definition's own formats refer to each other: <referred to="one"/>.
  const String& name() const { return name_; }
  const std::optional<String>& referred() const { return referred_; }
  void LinkTo(const CandidateFormatter* format) { linked_ = format; }
  const CandidateFormatter* linked() const { return linked_; }
  const CandidateFormatter& Target() const;  // the end of the links

  // Used in place of BindValues for a format that styles share: a value whose field the definition
  // does not have stays empty, and the log names it.
  void BindWhatIsThere(IConfiguration* definition, const StringArray& field_names);

  // The last item that is one of these fields of the record, letter case aside, by its number in
  // the record; -1 for none. After binding.
  int32_t FindField(std::span<const std::u16string_view> names) const;
  // Writes a text in place of these fields.
  void ReplaceFields(std::span<const std::u16string_view> names, const String& text);

  // `trim` takes the white space from both ends of each value. What cannot be evaluated is empty;
  // only an unreadable index and lack of memory are failures.
  HRESULT FormatCandidate(Candidate* candidate, String* out, bool trim);

 private:
  struct Item {
    VirtualValue* value = nullptr;
    String pre_separator;
    String nulls;                 // a text that counts as no value
    std::vector<int64_t> record;  // empty: the candidate itself
  };

  void AddItem(Item item, std::unique_ptr<VirtualValue> value);

  String name_;
  std::vector<Item> items_;
  std::optional<String> referred_;
  const CandidateFormatter* linked_ = nullptr;  // the definition's
};

}  // namespace LE

}  // namespace Vrel

#endif  // ENGINE_DEFINITION_CANDIDATE_FORMATTER_H_
