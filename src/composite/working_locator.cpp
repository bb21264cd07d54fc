/*
 * Fills the record of a participant from its locator, finds participants by name, and decides
 * whether a request is for one of them. SetLocator derives the facts that later requests read, so
 * it has to run before they do and again for a new locator. A dotted "Loc_name" is resolved one
 * level at a time: the matching participant gets a copy of the request with the rest of the name.
 */
#include "composite/working_locator.h"

#include "interfaces/locators/address_inputs.h"
#include "interfaces/locators/composite_locator.h"
#include "interfaces/locators/single_line_address_input.h"
#include "locators/base/magic_key.h"
#include "module/shapes/geometry_fields.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "platform/com/failure.h"
#include "platform/core/create.h"
#include "platform/data/fields.h"
#include "platform/data/property_set.h"

namespace Vrel {

namespace {

// No value means that the locator has no such field or could not tell its name.
std::optional<String> FindSingleLineName(ILocator* locator) {
  ComPtr<IField> field;
  if (const auto input = QueryFor<ISingleLineAddressInput>(locator)) {
    if (Failed(input->GetSingleLineAddressField(field.Out()))) return std::nullopt;
  } else if (const auto inputs = QueryFor<IAddressInputs>(locator)) {
    ComPtr<IFields> fields;
    int32_t count = 0;
    if (Failed(inputs->GetAddressFields(fields.Out())) || !fields) return std::nullopt;
    if (Failed(fields->GetCount(&count)) || count == 0) return std::nullopt;
    // The result is not checked here, because a field that stays null is caught below.
    fields->GetField(0, field.Out());
  }
  BString name;
  if (!field || Failed(field->GetName(name.Out()))) return std::nullopt;
  return name.Str();
}

}  // namespace

void WL::SetLocator(ILocator* new_locator) {
  locator = ComPtr(new_locator);
  // Until this is set again, HasGiven accepts each answer as the participant's own.
  shared.reset();
  if (Failed(GetClassGeometryDefinition(new_locator, spatial_reference.Out()))) {
    spatial_reference = CreateObject<ISpatialReference>(kSpatialReferenceClass);
  }
  single_line_name = FindSingleLineName(new_locator);
  is_composite = !!QueryFor<ICompositeLocator>(new_locator);
  setting_changes = QueryFor<ISettingChanges>(new_locator);
  // Back to zero, since counts noted for the previous locator say nothing about this one.
  settings_handed = {};
}

HRESULT ReadParticipantNames(IPropertySet* properties, StringArray* out) {
  const HRESULT hr = GetPropertyStrings(properties, u"CL.Locator", out);
  std::erase_if(*out, [&](const String& name) {
    bool is_enabled = true;
    // A participant without an "Enabled" property counts as switched on.
    GetPropertyBoolDefault(properties, (u"CL." + name + u".Enabled").c_str(), &is_enabled, true);
    return !is_enabled;
  });
  return hr;
}

int32_t FindLocatorIndexByName(std::span<const std::shared_ptr<WL>> participants,
                               std::u16string_view name) {
  // Of two participants with the same name, the first is found.
  for (size_t i = 0; i < participants.size(); ++i) {
    if (CompareNoCase(participants[i]->name, name) == 0) return static_cast<int32_t>(i);
  }
  return -1;
}

int32_t FindLocatorOfRequest(std::span<const std::shared_ptr<WL>> participants,
                             std::u16string_view name, ComPtr<IPropertySet>* request) {
  // Without a full stop this is npos, and the whole name is looked up.
  size_t stop = name.find(u'.');
  int32_t at = FindLocatorIndexByName(participants, name.substr(0, stop));
  while (at < 0 && stop != name.npos) {  // a participant's own name may have one, too
    // Adds one part at a time, so the shortest matching name wins. For "A.B.Streets" and a
    // participant "A.B", "A" fails, "A.B" matches, and "Streets" is passed on.
    stop = name.find(u'.', stop + 1);
    at = FindLocatorIndexByName(participants, name.substr(0, stop));
  }
  if (at < 0) return at;
  ComPtr<IPropertySet> copy;
  // The caller's set stays unchanged; only the pointer is moved to the copy.
  Check(CopyPropertySet(request->Get(), copy.Out()));
  if (stop == name.npos) {
    // The name is used up, and the participant would otherwise look for itself among its own.
    Check(copy->RemoveProperty(u"Loc_name"));
  } else {
    Check(copy->SetProperty(u"Loc_name", Variant(name.substr(stop + 1))));
  }
  *request = copy;
  return at;
}

Sentence ParticipantHasFailed(const WL& participant, HRESULT status) {
  ComPtr<IErrorInfo> told;  // stays for who wants to add this to it
  // GetErrorInfo clears the thread's error object, so it has to be set again below.
  GetErrorInfo(told.Out());
  const String reason = ReasonOf(status);
  SetErrorInfo(told.Get());
  return {u"The participant %s has failed: %s", participant.name, Sentence(reason)};
}

bool WL::Takes(IPropertySet* request) const {
  Variant key;
  if (Succeeded(request->GetProperty(u"magicKey", key.Out()))) {
    // A key that is not text belongs to nobody, and the selection is not asked.
    if (key.Kind() != VT_BSTR) return false;
    MagicKeyRecord record;
    MagicKey::Decode(ViewOfText(key.Get().bstrVal), &record);
    if (!record.sub_source_name.empty()) {
      // A composite takes any key that names a source, as it looks for that source among its own
      // participants. A key without one falls through to the selection.
      return is_composite || CompareNoCase(record.sub_source_name, locator_name) == 0;
    }
  }
  return !selection || selection->Accepts(request);
}

}  // namespace Vrel
