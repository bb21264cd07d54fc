/*
 * Does what locators backed by a web service have in common: keeping settings, describing fields,
 * sending requests and handing out results. A table-driven RemoteService says what differs in
 * data; the virtual Copy, RequestCandidates and RequestAddress supply what differs in code.
 * SetProperties has to succeed before any search, because it opens the client through which Fetch
 * sends; until then the searches return E_UNEXPECTED. Settings are never changed in place but
 * replaced as a whole, so copies can share them. Inner code throws, and Guard at the interface
 * methods turns that into result codes.
 */
#include "remote/remote_locator.h"

#include <algorithm>

#include "locators/base/request_failures.h"
#include "locators/file/match_context.h"
#include "module/diag/locator_log.h"
#include "module/shapes/wgs84.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "module/values/requests.h"
#include "module/values/secrets.h"
#include "module/values/variants.h"
#include "platform/com/failure.h"
#include "platform/core/create.h"
#include "platform/core/encrypt.h"
#include "platform/data/arrays.h"
#include "platform/geoprocessing/host_objects.h"
#include "remote/web_service_client.h"

namespace Vrel {

namespace {

// A timeout below 1 is raised to 1. Without that, -1 would become 4294967295 in the unsigned type.
std::unique_ptr<WebServiceClient> OpenClient(const RemoteSettings& settings) {
  auto client = std::make_unique<WebServiceClient>();
  Check(client->Open(static_cast<uint32_t>(std::max(settings.timeout, 1)), settings.referer));
  return client;
}

}  // namespace

// Leaves client_ empty, which marks a locator that has no properties yet. `settings` must not be
// null, since methods such as GetProperties read it without a test.
RemoteLocator::RemoteLocator(IUnknown* outer, const RemoteService& service,
                             std::shared_ptr<const RemoteSettings> settings)
    : WithFaces(outer),
      service_(service),
      settings_(std::move(settings)),
      degrees_(MakeDegrees()) {}

// The copy shares the settings and the reference but opens a connection of its own, and only if
// the other has one. OpenClient reads settings_ here, so the class has to declare settings_ before
// client_; the order of this list does not decide that.
RemoteLocator::RemoteLocator(const RemoteLocator& other)
    : WithFaces(other),
      service_(other.service_),
      settings_(other.settings_),
      client_(other.client_ ? OpenClient(*settings_) : nullptr),
      degrees_(other.degrees_) {}

RemoteLocator::~RemoteLocator() = default;

// ---- Who it is ---------------------------------------------------------------------------------

HRESULT RemoteLocator::CreateUserInterface(IUnknown** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  GUID clsid;
  // A setting that is no class id, the empty text included, gives E_FAIL before anything is
  // created.
  if (!GuidFromText(VariantToText(settings_->user_interface), &clsid)) return E_FAIL;
  const auto window = CreateObject<ILocatorUserInterface>(clsid);
  return window ? window.CopyTo<IUnknown>(out) : E_FAIL;
}

HRESULT RemoteLocator::Clone(IUnknown** out) {
  if (!out) return E_INVALIDARG;
  *out = nullptr;
  // Copy is virtual, so the clone has the class of the concrete locator. Its constructor may open
  // a connection, and a failure there comes back as the result code.
  return Guard([&] { return Copy().As<IClone>().CopyTo<IUnknown>(out); });
}
// Neither assigning nor comparing contents is supported; the arguments are still tested first, so
// null gives E_INVALIDARG and not E_NOTIMPL.
HRESULT RemoteLocator::Assign(IUnknown* source) { return source ? E_NOTIMPL : E_INVALIDARG; }
HRESULT RemoteLocator::IsEqual(IUnknown* other, VARIANT_BOOL* out) {
  return other && out ? E_NOTIMPL : E_INVALIDARG;
}
// Compares objects, not contents: a clone with the same settings is not identical.
HRESULT RemoteLocator::IsIdentical(IUnknown* other, VARIANT_BOOL* out) {
  return other && out ? HandOut(IsSameObject(Identity(), other), out) : E_INVALIDARG;
}

// ---- Properties --------------------------------------------------------------------------------

namespace {

String ReadText(IPropertySet* properties, const RemoteSettingDef& row, bool converts) {
  Variant value;
  const HRESULT hr = properties->GetProperty(row.name, value.Out());
  // A value of the wrong kind is treated like a missing one. Where the service does not convert, a
  // number under a row with a default therefore yields that default, and under a row without one
  // it fails.
  if (Failed(hr) || (value.Kind() & VT_ARRAY) || (!converts && value.Kind() != VT_BSTR)) {
    if (!row.absent) {
      throw StatusError{FailWith(E_FAIL, u"The property %s is missing or is no text.", row.name)};
    }
    return row.absent;
  }
  // A credential that needs another user's key must not go out.
  if (IsSecret(row.name) && Encrypt::IsEncrypted(value)) {
    throw StatusError{FailWith(
        E_FAIL, u"The property %s was encrypted with another user's key or for another address.",
        row.name)};
  }
  return VariantToText(value);
}

}  // namespace

// Reads everything into a local object first, so that a failure at any row leaves the settings in
// force untouched.
HRESULT RemoteLocator::SetProperties(IPropertySet* properties) {
  if (!properties) return E_INVALIDARG;
  return Guard([&] {
    GUID clsid;
    Check(GetPropertyClsid(properties, u"CLSID", &clsid));
    if (clsid != service_.clsid) return E_FAIL;
    RemoteSettings read;
    for (const RemoteSettingDef& row : service_.settings) {
      // Each row holds a pointer to a member of RemoteSettings, and the type of that member picks
      // the branch at compile time. A member of a further type would fall into the last branch,
      // which reads an integer and takes 1 when the property is missing.
      const auto read_into = [&](auto place) {
        auto& out = read.*place;
        if constexpr (std::is_same_v<decltype(out), String&>) {
          out = ReadText(properties, row, service_.converts_texts);
        } else if constexpr (std::is_same_v<decltype(out), Variant&>) {
          const HRESULT hr = GetPropertyAsVariant(properties, row.name, &out);
          if (Failed(hr) && !row.absent) {
            throw StatusError{FailWith(hr, u"The property %s is missing.", row.name)};
          }
        } else if constexpr (std::is_same_v<decltype(out), bool&>) {
          GetPropertyAsBool(properties, row.name, &out);
        } else {
          GetPropertyAsLong(properties, row.name, &out, /*absent=*/1);
        }
      };
      std::visit(read_into, row.place);
    }
    // The client is not opened again. If it was opened with a timeout of 30 and the new properties
    // say 60, 30 stays, so that GetProperties and copies tell what is really in use.
    if (client_) {  // the open connection keeps its settings
      read.timeout = settings_->timeout;
      read.referer = settings_->referer;
    }
    std::shared_ptr<const RemoteSettings> complete = CompleteSettings(std::move(read), properties);
    // Opened from the completed settings and before they are taken over: if opening fails,
    // settings_ and client_ both stay as they were.
    if (!client_) client_ = OpenClient(*complete);
    settings_ = std::move(complete);
    return S_OK;
  });
}

// The default for services that derive nothing from their properties. An override must not return
// null, as the result is dereferenced at once.
std::shared_ptr<const RemoteSettings> RemoteLocator::CompleteSettings(RemoteSettings read,
                                                                      IPropertySet*) const {
  return std::make_shared<RemoteSettings>(std::move(read));
}

HRESULT RemoteLocator::GetProperties(IPropertySet** out) {
  return GuardOut(out, [&] {
    const ComPtr<IPropertySet> properties = NewPropertySet();
    Check(properties->SetProperty(u"CLSID", Variant(GuidToText(service_.clsid))));
    // Runs through the same table as SetProperties, which together with "CLSID" lets the set be
    // read back by a locator of this class.
    for (const RemoteSettingDef& row : service_.settings) {
      const auto write = [&](auto place) {
        Check(properties->SetProperty(row.name, Variant((*settings_).*place)));
      };
      std::visit(write, row.place);
    }
    SaveMore(properties.Get());
    return properties.CopyTo(out);
  });
}

// ---- Fields ------------------------------------------------------------------------------------

HRESULT RemoteLocator::GetAddressFields(IFields** out) {
  return GuardOut(out, [&] {
    const ComPtr<IFieldsEdit> fields = NewFields();
    // The first row is the single-line input, which GetSingleLineAddressField hands out instead.
    // The table therefore needs at least one row.
    for (const InputFieldDef& row : service_.inputs.subspan(1)) {
      Check(
          fields->AddField(NewInputField(row.name, row.alias, row.length, row.is_required).Get()));
    }
    return fields.CopyTo(out);
  });
}

HRESULT RemoteLocator::GetDefaultInputFieldNames(const char16_t* field, VARIANT* out) {
  if (!field) return E_INVALIDARG;
  if (!out) return E_POINTER;
  VariantInit(out);
  return Guard([&] {
    const std::u16string_view wanted = field;
    // Name and alias have to match exactly, letter case included; either gives the name. An
    // unknown field is no error: `out` stays empty and the result is S_OK.
    for (const InputFieldDef& row : service_.inputs) {
      if (wanted == row.name || wanted == row.alias) return Variant(row.name).CopyTo(out);
    }
    return S_OK;
  });
}

HRESULT RemoteLocator::GetSingleLineAddressField(IField** out) {
  return GuardOut(out, [&] {
    return NewInputField(service_.inputs[0].name, service_.inputs[0].alias).CopyTo(out);
  });
}

HRESULT RemoteLocator::GetSingleLineFieldNames(VARIANT* out) {
  if (!out) return E_POINTER;
  return Guard([&] { return Variant(service_.inputs[0].name).CopyTo(out); });
}

ComPtr<IFieldsEdit> RemoteLocator::MakeCandidateFields() const {
  const ComPtr<IFieldsEdit> fields = NewFields();
  for (const ResponseFieldDef& row : service_.candidate_fields) {
    // Several rows may fill one field from different paths. The first row of a name sets its type,
    // length, precision and scale.
    if (FindField(fields.Get(), row.name) >= 0) continue;
    const ComPtr<IFieldEdit> field = NewField(row.name, row.type, row.length);
    Check(field->PutPrecision(row.precision));
    Check(field->PutScale(row.scale));
    if (row.type == kFieldGeometry) {
      Check(field->PutGeometryDefinition(
          MakeGeometryDefinition(IGeometry::kPoint, degrees_.Get()).Get()));
    }
    Check(fields->AddField(field.Get()));
  }
  return fields;
}

HRESULT RemoteLocator::GetCandidateFields(IFields** out) {
  return GuardOut(out, [&] { return MakeCandidateFields().CopyTo(out); });
}

HRESULT RemoteLocator::GetMatchFields(IFields** out) {
  return GuardOut(out, [&] {
    const ComPtr<IFieldsEdit> fields = MakeCandidateFields();
    // Only here, because Find removes "Status" from plain candidates and leaves it on matches.
    Check(fields->AddField(NewField(u"Status", kFieldText, 1).Get()));
    return fields.CopyTo(out);
  });
}

// ---- Requests ----------------------------------------------------------------------------------

String RemoteLocator::Fetch(const String& service_url, const String& name, const String& query) {
  const String url = service_url + name;
  // Checks the joined text, as the name could change where the address leads, and does so before
  // the query, which may carry a credential, is sent. A "?" in either part is refused; the one
  // that starts the query is added below.
  if (!IsAddressBelow(url, service_url)) {
    const Sentence text =
        u"The address of the web service has to begin with \"https://\" or \"http://\" and to end "
        u"with \"/\". It holds no \"?\" or \"#\", nor does a name behind it, which may not lead "
        u"elsewhere.";
    LocatorLog(u"%s\n", text);
    throw StatusError{FailWith(E_INVALIDARG, text)};
  }
  String answer;
  Check(client_->SendRequest(url + u'?' + query, &answer));
  return answer;
}

ComPtr<IEnvelope> RemoteLocator::GetSearchExtent(IPropertySet* address) const {
  return ReadGeometry<IEnvelope>(address, u"searchExtent", degrees_.Get());
}

HRESULT RemoteLocator::Find(IPropertySet* address, bool for_match, IArray** out) {
  if (!address) return FailWithoutRequest(E_INVALIDARG);
  if (!out) return FailWithoutRequest(E_POINTER);
  *out = nullptr;
  // Fetch uses client_ without a test of its own, so each search has to stop here when there is
  // none.
  if (!client_) return E_UNEXPECTED;
  return Guard([&] {
    const ComPtr<IArray> found = NewArray();
    for (const ComPtr<IPropertySet>& candidate : RequestCandidates(address, for_match)) {
      if (!for_match) Check(candidate->RemoveProperty(u"Status"));
      Check(found->Add(candidate.Get()));
    }
    return found.CopyTo(out);
  });
}

HRESULT RemoteLocator::FindCandidates(IPropertySet* address, IArray** out) {
  return Find(address, /*for_match=*/false, out);
}
HRESULT RemoteLocator::FindMatchingCandidates(IPropertySet* address, IArray** out) {
  return Find(address, /*for_match=*/true, out);
}

HRESULT RemoteLocator::GeocodeAddress(IPropertySet* address, IPropertySet** match) {
  if (!address) return FailWithoutRequest(E_INVALIDARG);
  if (!match) return FailWithoutRequest(E_POINTER);
  *match = nullptr;
  if (!client_) return E_UNEXPECTED;
  return Guard([&] {
    Candidates found = RequestCandidates(address, /*for_match=*/true);
    // Moves candidates with a place to the front and keeps the service's order otherwise: A
    // without a place, B and C with one become B, C, A, and B is the match. Scores are not
    // compared. If none has a place, the first one is still returned.
    std::ranges::stable_partition(found, [](const auto& each) { return HasPlace(each.Get()); });
    return found.empty() ? MakeUnmatchedResult(match) : found[0].CopyTo(match);
  });
}

HRESULT RemoteLocator::ReverseGeocode(IPoint* point, VARIANT_BOOL, IPropertySet** out) {
  if (!point) return FailWithoutRequest(E_INVALIDARG);
  if (!out) return FailWithoutRequest(E_POINTER);
  *out = nullptr;
  if (!client_) return E_UNEXPECTED;
  return Guard([&] {
    ComPtr<IPoint> position;
    double longitude, latitude;
    // Project changes the point it is called on, so it works on a clone and the caller's point
    // keeps its coordinates and reference.
    Check(CloneAs(point, position.Out()));
    Check(position->Project(degrees_.Get()));
    Check(position->GetXY(&longitude, &latitude));
    if (const auto found = RequestAddress(longitude, latitude)) return found.CopyTo(out);
    // No address found is a success with an empty set; only S_FALSE tells it from a real answer.
    Check(NewPropertySet().CopyTo(out));
    return S_FALSE;
  });
}

// ---- Tables ------------------------------------------------------------------------------------

HRESULT RemoteLocator::MatchBatch(const BatchRequest& request) {
  return request.Write([&] {
    return request.MatchInTurn(Outer(), [&](IPropertySet* address) {
      ComPtr<IPropertySet> match;
      // Addresses are matched one by one. GeocodeAddress returns a code, which Check turns back
      // into an exception, because the callback can only return a match.
      Check(GeocodeAddress(address, match.Out()));
      return match;
    });
  });
}

}  // namespace Vrel
