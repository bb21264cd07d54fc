/*
 * Builds one line of text from a candidate by running through an ordered list of items, each a
 * value with its separator, its null text and a path to a related candidate. A format is read from
 * XML or copied from a shared one, then bound, then used by FormatCandidate. The base class holds
 * the values and the items only point to them, so a copy must clone each value and make itself the
 * host.
 */
#include "engine/definition/candidate_formatter.h"

#include <algorithm>

#include "engine/definition/failures.h"
#include "engine/definition/names.h"
#include "engine/plugins/candidate.h"

namespace Vrel {

namespace LE {

std::unique_ptr<CandidateFormatter> CandidateFormatter::Of(IXMLDOMNode* user,
                                                           IConfiguration* definition) {
  // A reference to a shared format comes before a format of the user's own. The shared one is
  // copied, since binding and evaluating change a format's values.
  if (const ComPtr<IXMLDOMNode> reference = FindOnlyChild(user, u"format_ref")) {
    const String name = RequiredAttribute(reference.Get(), u"ref");
    const CandidateFormatter* shared = nullptr;
    Check(definition->FindCandidateFormatter(name.c_str(), &shared));
    if (!shared) Refuse(reference.Get(), u"names no format");
    return std::make_unique<CandidateFormatter>(*shared);
  }
  const ComPtr<IXMLDOMNode> own = FindOnlyChild(user, u"format");
  if (!own) return nullptr;
  auto format = std::make_unique<CandidateFormatter>();
  format->ReadXml(own.Get());
  return format;
}

CandidateFormatter::CandidateFormatter(const CandidateFormatter& shared) {
  // Copies from the end of the links, so the copy has the items themselves and no link of its own.
  const CandidateFormatter& source = shared.Target();
  name_ = source.name_;
  for (const Item& item : source.items_) AddItem(item, item.value->Clone());
}

const CandidateFormatter& CandidateFormatter::Target() const {
  // Ends only because Configuration refuses formats whose links form a ring.
  const CandidateFormatter* at = this;
  while (at->linked_) at = at->linked_;
  return *at;
}

// Each output and each result has a copy of its own.
static constexpr size_t kMostItems = 100;

void CandidateFormatter::AddItem(Item item, std::unique_ptr<VirtualValue> value) {
  // The base class takes the value over and the item keeps a plain pointer to it.
  item.value = AddValue(std::move(value));
  item.value->SetHost(this);
  items_.push_back(std::move(item));
}

void CandidateFormatter::ReadXml(IXMLDOMNode* element) {
  if (const ComPtr<IXMLDOMNode> first = FirstChild(element)) {
    String name;
    Check(GetXmlNodeName(first.Get(), &name));
    // A first child named "referred" makes the whole element a reference; whatever follows it is
    // not read.
    if (name == u"referred") {
      referred_ = FindAttribute(first.Get(), u"to");
      return;
    }
  }
  ForEachChild(element, [&](IXMLDOMNode* child, const String& name) {
    if (name.starts_with(u'#')) return;  // layout
    std::unique_ptr<VirtualValue> value;
    // An element that cannot be read as a value is left out, and reading goes on with the next
    // one.
    if (!Try([&] { value = VirtualValue::Read(child); })) return;
    // Tested before adding, so the hundredth value still fits and the next one is refused.
    if (items_.size() == kMostItems) {
      Refuse(element, {u"holds more than %u values", kMostItems});
    }
    Item item;
    item.pre_separator = Attribute(child, u"pre_separator");
    item.nulls = Attribute(child, u"nulls");
    // "2.1" becomes the steps 2 and 1; without the attribute the path is empty and means the
    // candidate itself.
    for (const String& step : DelimitedList(Attribute(child, u"record"), u".", false, false)) {
      item.record.push_back(ToNumber<int64_t>(step));
    }
    AddItem(std::move(item), std::move(value));
  });
}

static const VirtualValueDB* FieldAmong(std::span<const std::u16string_view> names,
                                        const VirtualValue* value) {
  const auto* field = dynamic_cast<const VirtualValueDB*>(value);
  const bool is_one = field && std::ranges::any_of(names, [&](std::u16string_view name) {
                        return IsSameName(name, field->field_name());
                      });
  return is_one ? field : nullptr;
}

void CandidateFormatter::BindWhatIsThere(IConfiguration* definition,
                                         const StringArray& field_names) {
  for (const auto& value : values_) {
    value->SetHost(this);
    // Each value has a Try of its own, so one that cannot be bound does not keep the others from
    // it.
    Try([&] { value->Bind(definition, field_names); });
  }
}

int32_t CandidateFormatter::FindField(std::span<const std::u16string_view> names) const {
  int32_t found = -1;
  for (const Item& item : items_) {
    // Goes on after a hit, so a later item overrides an earlier one.
    if (const VirtualValueDB* field = FieldAmong(names, item.value)) found = field->field();
  }
  return found;
}

void CandidateFormatter::ReplaceFields(std::span<const std::u16string_view> names,
                                       const String& text) {
  for (Item& item : items_) {
    if (!FieldAmong(names, item.value)) continue;
    // Only the value changes; the item keeps its separator, null text and path, so the new text
    // stands in the old place.
    item.value = AddValue(std::make_unique<VirtualValueVARIANT>(Variant(text)));
    item.value->SetHost(this);
  }
}

// The related candidate at the end of a path; null when it leads nowhere.
static Candidate* Follow(Candidate* candidate, const std::vector<int64_t>& path) {
  for (const int64_t number : path) {
    ComPtr<IUnknown> related;
    // Paths count from 1 and GetRelated from 0, so step 2 asks for number 1. The range test also
    // keeps the cast to 32 bits exact.
    if (number < 1 || number > INT32_MAX ||
        Failed(candidate->GetRelated(static_cast<int32_t>(number - 1), related.Out()))) {
      return nullptr;
    }
    candidate = CandidateBehind(related.Get());
    if (!candidate) return nullptr;
  }
  return candidate;
}

HRESULT CandidateFormatter::FormatCandidate(Candidate* candidate, String* out, bool trim) {
  return Guard([&] {
    out->clear();
    const Evaluation evaluation(this);
    for (const Item& item : items_) {
      Candidate* source = Follow(candidate, item.record);
      if (!source) continue;
      // Has to come before GetText, because each item may read from another candidate than the one
      // before.
      AttachCandidate(source);
      const char16_t* value = nullptr;
      const HRESULT hr = item.value->GetText(&value);
      if (IsReadFailure(hr)) return hr;
      std::u16string_view text = Succeeded(hr) ? ViewOf(value) : u"";
      if (trim) text = Trim(text);
      if (text.empty() || (!item.nulls.empty() && IsSameName(text, item.nulls))) continue;
      // Written only after some text, so a line never starts with a separator: if the house number
      // is empty, the street begins the line without its space.
      if (!out->empty()) *out += item.pre_separator;
      *out += text;
    }
    return S_OK;
  });
}

}  // namespace LE

}  // namespace Vrel
