// Who the composite is, its properties and its interfaces. The participants are read in
// participants.cpp.
#include "composite/composite_locator.h"

#include <algorithm>

#include "composite/participant_settings.h"
#include "module/com/error_records.h"
#include "module/com/module.h"
#include "module/values/properties.h"
#include "module/values/units.h"
#include "module/values/variants.h"
#include "platform/com/failure.h"

namespace Vrel {

// ---- Interfaces --------------------------------------------------------------------------------

HRESULT CompositeLocator::InternalQueryInterface(const GUID& iid, void** out) {
  // Decides only whether the interface may be shown. Those that depend on the participants follow
  // what the participants can do, all others are allowed but for the two named here, and WithFaces
  // then does the actual lookup.
  if (!out) return E_POINTER;
  bool answers = iid != IRulLocator::kIid && iid != IRulLocatorImpl::kIid;
  if (DependsOnParticipants(iid)) {
    const Turn turn(lock_);
    // Asking for an interface may be the first call that reads the participants. Their settings
    // are not handed out for it, as no request follows from the question itself.
    if (Failed(EnsureInitialized(/*hand_settings=*/false))) {
      answers = true;  // nobody knows, and its calls tell why
    } else if (iid == ISingleLineAddressInput::kIid) {
      // A whole address in one field goes to whoever is asked, so one participant without this
      // interface is enough to hide it. For the other interfaces below, a single participant that
      // has it suffices.
      answers = AllParticipantsSupport(setup_.participants);
    } else {
      answers = std::ranges::any_of(setup_.participants, [&](const auto& participant) {
        // Receives the reference that a successful query adds and gives it back at once; only the
        // result of the query counts.
        ComPtr<IUnknown> face;
        return participant->locator && Succeeded(participant->locator->QueryInterface(
                                           iid, reinterpret_cast<void**>(face.Out())));
      });
    }
  }
  if (answers) return WithFaces::InternalQueryInterface(iid, out);
  *out = nullptr;
  return E_NOINTERFACE;
}

// The copy constructor takes over little more than the default path, so Assign has to fill the
// copy before it is handed out. The query adds the caller's own reference, which outlives the
// local one.
HRESULT CompositeLocator::Clone(IUnknown** out) {
  return InTurn(out, [&] {
    const auto copy = ComPtr<CompositeLocator>::Attach(new CompositeLocator(*this));
    Check(copy->Assign(Outer()));
    return copy->QueryInterface(IClone::kIid, reinterpret_cast<void**>(out));
  });
}

// ---- Properties --------------------------------------------------------------------------------

namespace {

// "<name>" or "<name>,<value>"; double quotes keep a comma in a part. False for more parts and for
// a quote without its end.
bool SplitReverseOutput(std::u16string_view text, String* name, std::optional<String>* value) {
  // Each quote only switches this state and is itself dropped: "a,b",c gives the name a,b and the
  // value c.
  bool is_quoted = false;
  String* part = name;
  for (const char16_t unit : text) {
    if (unit == u'"') {
      is_quoted = !is_quoted;
    } else if (unit != u',' || is_quoted) {
      *part += unit;
    } else if (*value) {
      // A value has been started already, so this is a second comma outside quotes.
      return false;
    } else {
      // From here on characters go to the value. It exists even when nothing follows the comma, so
      // "X," has an empty value while "X" has none.
      part = &value->emplace();
    }
  }
  return !is_quoted;
}

}  // namespace

HRESULT CompositeLocator::SetProperties(IPropertySet* properties) {
  const Turn turn(lock_);
  if (!properties) return E_INVALIDARG;
  return Guard([&] {
    // Comes before anything is touched, so that a refusal while a table runs leaves all properties
    // as they were.
    Check(PrepareChange());
    ComPtr<IPropertySet> copy;
    // The composite keeps a copy of its own, since the caller may go on changing the set it passed
    // in.
    Check(CopyPropertySet(properties, copy.Out()));
    properties_ = copy;
    spare_.clear();  // opened with other properties
    GetPropertyAsString(copy.Get(), u"DefaultPath", &default_path_);
    Check(BareboneLocator::SetProperties(copy.Get()));

    // Cleared first, because the new properties may not name such a field and the old one must not
    // live on.
    single_line_field_.Reset();
    single_line_names_ = Variant();
    String name;
    GetPropertyAsString(copy.Get(), u"SingleLineField", &name);
    // With a name, the size and the column names are needed too: a failure to read them ends the
    // call before the field is stored.
    if (!name.empty()) {
      int32_t size = 0;
      const String alias = RequiredText(copy.Get(), u"SingleLineFieldAlias");
      Check(GetPropertyAsLong(copy.Get(), u"SingleLineFieldSize", &size));
      Check(GetStringArrayProperty(u"SingleLineFieldNames", single_line_names_.Out()));
      const ComPtr<IFieldEdit> field = NewField(name.c_str(), kFieldText, size);
      Check(field->PutAlias(alias.c_str()));
      single_line_field_ = field;
    }
    GetPropertyAsBool(copy.Get(), u"OutputUsageInfo", &usage_info_);
    GetPropertyAsBool(copy.Get(), u"OutputTimingInfo", &timing_info_);

    reverse_outputs_.clear();
    StringArray outputs;
    GetPropertyStrings(copy.Get(), u"AdditionalReverseOutputs", &outputs);
    for (const String& text : outputs) {
      String output;
      std::optional<String> value;
      // The first malformed entry ends the list; those before it stay.
      if (!SplitReverseOutput(text, &output, &value)) break;
      // "X" stores null, which leaves the value to the participant, but "X," stores an empty text.
      reverse_outputs_.push_back({output, value ? Variant(*value) : Variant::Null()});
    }
  });
}

HRESULT CompositeLocator::GetSingleLineAddressField(IField** out) {
  const Turn turn(lock_);
  if (!out) return E_POINTER;
  *out = nullptr;
  // Without a field of its own the composite offers its first address field.
  if (single_line_field_) return single_line_field_.CopyTo(out);
  ComPtr<IFields> fields;
  const HRESULT hr = CreateAddressFields(fields.Out());
  return Failed(hr) ? hr : fields->GetField(0, out);
}

HRESULT CompositeLocator::GetSingleLineFieldNames(VARIANT* out) {
  const Turn turn(lock_);
  return setup_.single_line_names.CopyTo(out);
}

HRESULT CompositeLocator::GetAllowedAddressTypes(BSTR* out) {
  return InTurn(out, [&] { *out = BString(allowed_types_.Text()).Detach(); });
}

HRESULT CompositeLocator::SetAllowedAddressTypes(const char16_t* types) {
  return InTurn([&] {
    // Requests hand them on again and again, also while a table runs.
    const char16_t* const old = allowed_types_.Text().Get();
    // Null and an empty text count as different values, hence the comparison of the two null tests
    // beside that of the texts.
    const bool is_same = !types == !old && ViewOf(types) == ViewOf(old);
    // The same value again must succeed while a table runs, where PrepareChange would refuse it.
    if (matchers_ > 0 && is_same) return S_OK;
    Check(PrepareChange());
    if (!is_same) CountSettingChange();
    allowed_types_.Parse(types);  // the participants get them with the next request
    return S_OK;
  });
}

HRESULT CompositeLocator::GetOutputUsageInfo(VARIANT_BOOL* out) {
  const Turn turn(lock_);
  return HandOut(usage_info_, out);
}

HRESULT CompositeLocator::GetOutputTimingInfo(VARIANT_BOOL* out) {
  const Turn turn(lock_);
  return HandOut(timing_info_, out);
}

HRESULT CompositeLocator::SetOutputUsageInfo(VARIANT_BOOL output) {
  const Turn turn(lock_);
  // Any value but 0 counts as true, not just VARIANT_TRUE, which is -1.
  usage_info_ = output != 0;
  return S_OK;
}

HRESULT CompositeLocator::SetOutputTimingInfo(VARIANT_BOOL output) {
  const Turn turn(lock_);
  timing_info_ = output != 0;
  return S_OK;
}

HRESULT CompositeLocator::PrepareChange() {
  // Row matchers count themselves here while they exist, and every setter that calls this first is
  // refused until the count is back at 0.
  if (matchers_ == 0) return S_OK;
  return Guard([&] {
    return FailWith(
        E_ACCESSDENIED,
        u"The composite locator %s is matching a table: it cannot be changed until that is done.",
        name_);
  });
}

HRESULT CompositeLocator::ReadSetting(const LocatorSetting& setting, Variant* out) {
  const Turn turn(lock_);
  if (!out) return E_POINTER;
  // Settings are told apart by the address of their one object, not by name. Only these two are
  // read here from the composite's properties; the rest is left to the base class.
  if (&setting == &settings::kReverseDistance) {
    double distance;
    GetPropertyAsDouble(properties_.Get(), setting.name, &distance, /*absent=*/20);
    *out = Variant(distance);
  } else if (&setting == &settings::kReverseDistanceUnits) {
    *out = Variant(static_cast<int32_t>(GetPropertyAsUnits(properties_.Get(), setting.name)));
  } else {
    return BareboneLocator::ReadSetting(setting, out);
  }
  return S_OK;
}

HRESULT CompositeLocator::SetReverseDistance(double distance) {
  constexpr double kGreatest = 15000;
  // Larger distances are cut off rather than refused: 20000 becomes 15000. Anything up to the
  // limit goes to the base class unchanged.
  return BareboneLocator::SetReverseDistance(distance > kGreatest ? kGreatest : distance);
}

// ---- Failures ----------------------------------------------------------------------------------

HRESULT CompositeLocator::ReportError(HRESULT code, std::u16string_view participant,
                                      std::u16string_view locator_name) {
  const auto shown = [](std::u16string_view name) {  // within the marks of the message
    // Quotes are cut from the ends and closing brackets from everywhere, so that a name like "A]B"
    // appears as AB and cannot end the mark around it early.
    String text(Trim(Excerpt(name), u"\""));
    std::erase(text, u']');
    return text;
  };
  String text = Format(ModuleMessage(1027), shown(participant), shown(locator_name));
  ComPtr<IErrorInfo> reason;
  // Fetching the error object also removes it from the thread, so what is to be kept must be put
  // back or copied into the new text.
  GetErrorInfo(reason.Out());
  if (reason.As<IErrorList>()) {
    // A list already holds the earlier records. It goes back to the thread so that the new record
    // joins them.
    SetErrorInfo(reason.Get());
  } else if (reason) {
    BString why;
    reason->GetDescription(why.Out());
    if (!why.IsEmpty()) text += u": " + why.Str();
  }
  // The caller gets the participant's code, unless adding the record itself fails.
  const HRESULT hr = AddErrorRecord(code, ILocator::kIid, u"CompositeLocator", text.c_str());
  return Failed(hr) ? hr : code;
}

// ---- Events of batches -------------------------------------------------------------------------

HRESULT CompositeLocator::OnBatchStart() {
  const Turn turn(lock_);
  // The participants may not have been read yet, and only those in the setup can be told of the
  // batch.
  EnsureInitialized();
  return TellParticipants(&IBatchLocateEvents::OnBatchStart);
}

HRESULT CompositeLocator::OnBatchEnd() {
  const Turn turn(lock_);
  return TellParticipants(&IBatchLocateEvents::OnBatchEnd);
}

HRESULT CompositeLocator::TellParticipants(HRESULT (IBatchLocateEvents::*event)()) {
  for (const auto& participant : setup_.participants) {
    // Participants without this interface are passed over, and what the others return does not
    // affect the result.
    if (const auto face = participant->locator.As<IBatchLocateEvents>()) (face.Get()->*event)();
  }
  return S_OK;
}

}  // namespace Vrel
