// Labels of suggestions: the address of each record, without its house number, for which the user
// types another one.
//
//   "%HN% Main St, Springfield 01101"       formatted with a mark in place of the house number
//   "Main St, Springfield 01101"            the label; the number belongs at 0, the postal code
//                                           stands at 21 and has 5 units

#include "engine/definition/definition_xml.h"
#include "engine/definition/names.h"
#include "engine/parser/parser.h"
#include "interfaces/engine/definition/configuration.h"
#include "interfaces/index/search/index_relationship.h"
#include "module/diag/locator_log.h"
#include "module/values/variants.h"

namespace Vrel {

namespace {

constexpr std::u16string_view kHouseMark = u"%HN%";
constexpr std::u16string_view kPostalMark = u"%PC%";
constexpr uint16_t kNone = 0xFFFF;
constexpr std::u16string_view kHouseFields[] = {u"House", u"AddNum", u"HouseForOutput",
                                                u"AddNumForOutput", u"FullHouse"};
constexpr std::u16string_view kPostalFields[] = {u"Postal", u"PostalExt", u"PostalForOutput",
                                                 u"ZIP"};

// Takes the marks out of a label, with the separators that stood around them. Gives the place of
// the first one.
uint16_t RemoveHouseMark(String* label) {
  const size_t mark = label->find(kHouseMark);
  if (mark == String::npos) return kNone;
  std::u16string_view behind = std::u16string_view(*label).substr(mark + kHouseMark.size());
  size_t place = 0;
  if (mark == 0) {
    behind = TrimLeft(behind, u" ,");
  } else {
    const std::u16string_view separators = behind.empty() ? u" ," : u" ";
    const std::u16string_view before =
        TrimRight(std::u16string_view(*label).substr(0, mark), separators);
    place = std::max<size_t>(before.size(), 1);
    if ((*label)[place - 1] == u',') behind = TrimLeft(behind, u",");
  }
  String rest(behind);
  label->resize(place);
  *label += rest;
  RemoveHouseMark(label);
  return place < kNone ? static_cast<uint16_t>(place) : kNone;
}

// "Main St" and the suffix "USA" give "Main St, USA"; a label that ends in the word stays.
void AppendSuffix(std::u16string_view suffix, String* label) {
  label->resize(TrimRight(*label).size());
  if (label->empty()) return;
  const std::u16string_view last = std::u16string_view(*label).substr(label->rfind(u' ') + 1);
  if (LE::IsSameName(last, suffix)) return;
  *label += label->ends_with(u',') ? u" " : u", ";
  *label += suffix;
}

}  // namespace

// ---- One label ---------------------------------------------------------------------------------

struct Parser::LabelFormat {
  bool has_marks = false;  // house numbers are marked, else left out
  std::optional<String> name;
  std::unique_ptr<LE::CandidateFormatter> format;  // null: the output "Match_addr"
  int32_t postal_field = -1;                       // the field of postal codes in the format
};

// The format of the definition for labels, else that of the output "Match_addr", else that of
// street addresses in one line.
const Parser::LabelFormat& Parser::GetLabelFormat(bool has_marks, const char16_t* name) {
  const std::optional<String> wanted = name ? std::optional<String>(name) : std::nullopt;
  if (label_format_ && label_format_->has_marks == has_marks && label_format_->name == wanted) {
    return *label_format_;
  }
  const LE::OutputDef* const address = outputs_.Find(u"Match_addr");
  if (!address) throw StatusError{E_FAIL};
  auto found = std::make_shared<LabelFormat>();
  found->has_marks = has_marks;
  found->name = wanted;
  const LE::CandidateFormatter* shared = nullptr;
  Check(state_.model->definition->FindCandidateFormatter(name, &shared));
  if (!shared) {
    shared = address->format.get();
    const uint32_t start =
        state_.grammar->Find(state_.model->inputs.default_grammar_ref(), Symbol::kDefinition);
    if (!shared && start != kNoIndex) shared = FindStreetAddressFormat(start);
  }
  if (shared) {
    found->format = std::make_unique<LE::CandidateFormatter>(*shared);
    found->format->BindValues(state_.model->definition.Get());
    found->postal_field = found->format->FindField(kPostalFields);
    found->format->ReplaceFields(kHouseFields, String(has_marks ? kHouseMark : u""));
  }
  label_format_ = std::move(found);
  return *label_format_;
}

// The first one in the order of the grammar, with what each symbol derives behind it.
LE::CandidateFormatter* Parser::FindStreetAddressFormat(uint32_t start) {
  struct Place {
    bool is_symbol;  // else an alternative
    uint32_t number;
  };
  std::vector<bool> seen(state_.grammar->symbols.size());
  for (std::vector<Place> open{{true, start}}; !open.empty();) {
    const Place at = open.back();
    open.pop_back();
    if (at.is_symbol) {
      if (seen[at.number]) continue;
      seen[at.number] = true;
      const Symbol& symbol = state_.grammar->symbols[at.number];
      for (uint32_t i = symbol.end; i-- > symbol.begin;) open.push_back({false, i});
      continue;
    }
    const Alternative& alternative = state_.grammar->alternatives[at.number];
    if (!alternative.enabled) continue;
    if (alternative.result == kNoIndex) {
      for (uint32_t i = alternative.end; i-- > alternative.begin;) {
        open.push_back({true, state_.grammar->items[i].symbol});
      }
      continue;
    }
    const ParserPS::Result* result = values_->GetResult(alternative.result);
    if (result->format && LE::IsSameName(result->tag, u"StreetAddress")) {
      return result->format.get();
    }
  }
  return nullptr;
}

// The candidate that is formatted for every record.
ComPtr<Candidate> Parser::CreateLabelCandidate(bool mark_house, bool mark_postal) {
  ComPtr<Candidate> candidate = search_.CreateCandidate(nullptr, false);
  const Variant house(mark_house ? kHouseMark : u"");
  for (const char16_t* name : {u"House", u"AddNum"}) {
    Check(candidate->values->SetProperty(name, house));
  }
  for (std::u16string_view name : kPostalFields) {
    if (mark_postal) {
      Check(candidate->values->SetProperty(name.data(), Variant(kPostalMark)));
    }
  }
  return candidate;
}

SRecordLabel Parser::MakeLabel(const LabelFormat& format, const ComPtr<IDatabaseRecord>& record,
                               Candidate* candidate, bool trim, bool format_output) {
  SRecordLabel label;
  candidate->source_record = record;
  if (format.format) Check(format.format->FormatCandidate(candidate, &label.text, trim));
  if (label.text.empty()) {
    const LE::OutputDef* const address = outputs_.Find(u"Match_addr");
    if (address && address->format && format_output) {
      Check(address->format->FormatCandidate(candidate, &label.text, trim));
    } else if (address && address->value) {
      outputs_.Attach(record.Get(), candidate);
      Variant value;
      const HRESULT hr = address->value->GetValue(value.Out());
      outputs_.Detach();
      if (IsReadFailure(hr)) throw StatusError{hr};
      if (Succeeded(hr) && value.Kind() == VT_BSTR) label.text = VariantToText(value);
    }
  }
  if (format.has_marks) label.house_number = RemoveHouseMark(&label.text);
  if (format.postal_field >= 0) {
    const char16_t* code = nullptr;
    Check(record->GetFieldValue(static_cast<uint32_t>(format.postal_field), &code));
    if (!code) throw StatusError{E_UNEXPECTED};
    const std::u16string_view postal = code;
    const size_t place = postal.empty() ? String::npos : label.text.find(postal);
    if (place < kNone) {
      label.postal_code = static_cast<uint16_t>(place);
      label.postal_code_length = static_cast<uint16_t>(postal.size());
    }
  }
  return label;
}

// ---- One record --------------------------------------------------------------------------------

HRESULT Parser::BuildSuggestionLabels(VARIANT_BOOL house_numbers, uint32_t record,
                                      VARIANT_BOOL formatter_mode, IPropertySet** out) {
  return GuardOut(out, [&] {
    if (!state_.model->index) return E_FAIL;
    state_.model->UpdateGrammar(&state_.grammar, &grammar_version_);
    const bool has_marks = house_numbers == VARIANT_TRUE;
    const LabelFormat& format = GetLabelFormat(has_marks, nullptr);
    ComPtr<ISearchResult> records;
    Check(state_.model->index->GetRecords(&record, 1, records.Out()));
    Check(records->Reset());
    ComPtr<IDatabaseRecord> found;
    if (HRESULT hr = records->Next(found.Out()); hr != S_OK) return Failed(hr) ? hr : E_FAIL;
    const ComPtr<Candidate> candidate = CreateLabelCandidate(has_marks, false);
    const SRecordLabel label =
        MakeLabel(format, found, candidate.Get(), formatter_mode == VARIANT_TRUE, true);

    const ComPtr<IPropertySet> set = NewPropertySet();
    const auto put = [&](const char16_t* name, const Variant& value) {
      Check(set->SetProperty(name, value));
    };
    if (has_marks) put(u"HouseNumber position", Variant(int32_t{label.house_number}));
    put(u"Suggestion_label", Variant(label.text));
    put(u"PostalCode position", Variant(int32_t{label.postal_code}));
    put(u"PostalCode length", Variant(int32_t{label.postal_code_length}));
    return set.CopyTo(out);
  });
}

// ---- All records -------------------------------------------------------------------------------

HRESULT Parser::BuildSuggestionData(VARIANT_BOOL house_numbers, VARIANT_BOOL postal_codes,
                                    const char16_t* suffix, const char16_t* format_name,
                                    const char16_t* id_field, VARIANT_BOOL formatter_mode,
                                    const LabelReceiver& receive) {
  return Guard([&] {
    if (!state_.model->index) return E_FAIL;
    state_.model->UpdateGrammar(&state_.grammar, &grammar_version_);
    const bool has_marks = house_numbers == VARIANT_TRUE;
    const LabelFormat& format = GetLabelFormat(has_marks, format_name);
    const ComPtr<Candidate> candidate =
        CreateLabelCandidate(has_marks, postal_codes == VARIANT_TRUE);
    const int32_t id_number = id_field ? FindStoredField(id_field) : -1;
    ComPtr<ISearchResult> records;
    Check(state_.model->index->GetAllRecords(records.Out()));
    Check(records->Reset());

    bool has_labels = format.format != nullptr, lacks_mark = false;
    ForEachRecord(records.Get(), [&](const ComPtr<IDatabaseRecord>& record) {
      SRecordLabel label =
          MakeLabel(format, record, candidate.Get(), formatter_mode == VARIANT_TRUE, false);
      if (id_number >= 0) {
        const char16_t* id = nullptr;
        Check(record->GetFieldValue(static_cast<uint32_t>(id_number), &id));
        label.feature = ToNumber<uint64_t>(ViewOf(id));
      }
      if (has_marks && label.house_number == kNone && !std::exchange(lacks_mark, true)) {
        LocatorLog(u"No HN placeholder - %s\n", format.name.value_or(u"Match_addr"));
      }
      for (char16_t& unit : label.text) {
        if (unit == u'\r' || unit == u'\n') unit = u' ';
      }
      if (suffix && !label.text.empty()) AppendSuffix(suffix, &label.text);
      has_labels |= !label.text.empty();
      receive(label);
      return true;
    });
    if (!has_labels) {
      LE::Refuse(nullptr,
                 {u"suggestions need an output format named %s", format.name.value_or(u"")});
    }
    return S_OK;
  });
}

int32_t Parser::FindStoredField(std::u16string_view name) const {
  ComPtr<IDataFieldsInfo> fields;
  uint32_t count = 0;
  Check(state_.model->index->GetDataFieldsInfo(fields.Out()));
  Check(fields->GetFieldCount(&count));
  for (uint32_t i = 0; i < count; ++i) {
    BString each;
    Check(fields->GetFieldName(i, each.Out()));
    if (LE::IsSameName(each, name)) return static_cast<int32_t>(i);
  }
  return -1;
}

}  // namespace Vrel
