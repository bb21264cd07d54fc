/*
 * Keeps descriptions of remote locators in an XML file, so that a broker can set up proxies for
 * them without asking the servers what the locators are like. Open finds the path and lets Load
 * fill the map of records. CacheLocator takes a record from that map, or builds one from the live
 * locator and marks the cache as changed, and then gives it to a new proxy together with the
 * connection of the workspace. Save writes only after such a change, so it has to come after the
 * participants are opened.
 */
#include "broker/locator_cache.h"

#include "broker/locator_record.h"
#include "interfaces/locators/address_candidates.h"
#include "interfaces/locators/address_geocoding.h"
#include "interfaces/locators/address_inputs.h"
#include "interfaces/locators/advanced_geocoding.h"
#include "interfaces/locators/intersection_geocoding.h"
#include "interfaces/locators/locator.h"
#include "interfaces/locators/locator_impl.h"
#include "interfaces/locators/single_line_address_input.h"
#include "interfaces/workspaces/entries/locator_workspace.h"
#include "interfaces/workspaces/names/locator_workspace_name.h"
#include "locators/base/participant_walk.h"
#include "module/values/field_names.h"
#include "module/values/paths.h"
#include "module/values/properties.h"
#include "module/xml/xml.h"
#include "platform/com/com_object.h"
#include "platform/core/create.h"
#include "platform/data/server_connection.h"
#include "platform/system/errors.h"
#include "platform/system/files.h"
#include "platform/system/privacy.h"

namespace Vrel {

using Geocoding::CRefHandle;
using Geocoding::MakeCounted;

namespace {

// Raise it when the form of the records changes: Load then passes over the older files, and the
// next Save with new entries replaces them.
constexpr int32_t kFileVersion = 2;

// ---- Describing a live locator -----------------------------------------------------------------

// What the getter gives; nothing for a locator without the interface.
template <class I, class T>
void Ask(ILocator* locator, HRESULT (I::*getter)(T**), ComPtr<T>* out) {
  // A missing interface leaves the output as it was, but an error of the getter throws, so that no
  // half-described locator is kept.
  if (const auto face = QueryFor<I>(locator)) Check((face.Get()->*getter)(out->Out()));
}

// Throws unless the locator has both interfaces that give its settings. A composite runs through
// the same function for each participant, so that the record becomes a tree of the same shape.
CRefHandle<SRemoteAddressLocatorCache> BuildRecord(ILocator* locator) {
  const auto record = MakeCounted<SRemoteAddressLocatorCache>();
  const auto settings = QueryFor<ILocatorImpl>(locator);
  const auto remote = QueryFor<IRemoteLocatorInit>(locator);
  if (!settings || !remote) throw StatusError{E_NOINTERFACE};
  ForEachParticipant(locator, [&](const String& name, ILocator* participant) {
    record->sub_locators[name] = BuildRecord(participant);
  });
  Check(settings->GetProperties(record->properties.Out()));
  Check(remote->GetServerProperties(record->server_properties.Out()));

  if (const auto inputs = QueryFor<IAddressInputs>(locator)) {
    Check(inputs->GetAddressFields(record->address_fields.Out()));
    for (const ComPtr<IField>& field : ListFields(record->address_fields.Get())) {
      BString name;
      // The map entry is made first and then filled by the call. When that fails, the exception
      // discards the whole record and the entry with it.
      Check(field->GetName(name.Out()));
      Check(inputs->GetDefaultInputFieldNames(
          name.c_str(), record->address_default_field_names[name.Str()].Out()));
    }
  }
  if (const auto line = QueryFor<ISingleLineAddressInput>(locator)) {
    Check(line->GetSingleLineAddressField(record->single_line_address_field.Out()));
    Check(line->GetSingleLineFieldNames(record->default_field_names.Out()));
  }
  Ask(locator, &IAddressGeocoding::GetMatchFields, &record->result_fields);
  Ask(locator, &IAddressCandidates2::GetCandidateFields, &record->candidate_fields);
  Ask(locator, &IAdvancedGeocoding::GetStandardizedFields, &record->standardized_fields);
  Ask(locator, &IIntersectionGeocoding::GetIntersectionCandidateFields,
      &record->intersection_candidate_fields);
  Ask(locator, &IAdvancedIntersectionGeocoding::GetStandardizedIntersectionFields,
      &record->standardized_intersection_fields);
  return record;
}

}  // namespace

// ---- Loading and saving ------------------------------------------------------------------------

namespace {

// In UTF-16 or, written by hand, in UTF-8: the first element is "Cache".
bool BeginsAsCache(std::string_view start) {
  // Without its zero bytes, UTF-16 text in plain letters reads like UTF-8, and one search does for
  // both. In <?xml version="1.0"?><Cache version="2"> the first bracket opens the declaration, so
  // the next one is compared. An XML comment before the root is not skipped: such a file counts as
  // foreign.
  std::string text(start);
  std::erase(text, '\0');
  size_t element = text.find('<');
  if (element != text.npos && text.compare(element, 2, "<?") == 0) {
    element = text.find('<', element + 1);
  }
  return element != text.npos && text.compare(element, 6, "<Cache") == 0;
}

}  // namespace

CRefHandle<CLocatorCache> CLocatorCache::Open(IPropertySet* settings,
                                              ILocatorWorkspaceName* workspace,
                                              const std::optional<String>& name) {
  int32_t is_used = 0;
  GetPropertyAsLong(settings, u"UseRemoteLocatorCache", &is_used, 1);
  if (is_used != 1) return {};
  String path = (name ? *name : RequiredText(settings, u"ServedLocatorName")) + u".cache", folder;
  // Whoever else may write the broker does not say which cache of the user's is read and replaced.
  const bool is_chosen =
      OnBehalfOf::Current().empty() &&
      Succeeded(GetPropertyAsString(settings, u"RemoteLocatorCacheLocation", &folder));
  BString own;
  if (workspace) Check(workspace->GetPath(own.Out()));
  if (!is_chosen && own.IsEmpty()) return {};
  // A chosen folder is resolved against the broker's own. Without one the file lies beside the
  // broker: "World" in "/data/loc" gives "/data/loc/World.cache".
  if (!NormalizePath(&path, is_chosen ? NormalizeFolderPath(folder, own) : own.Str())) {
    throw StatusError{E_FAIL};
  }
  const OnBehalfOf user;  // who may have closed what he stored there
  const auto cache = MakeCounted<CLocatorCache>();
  // Needed before Load, which compares it with the folder in the file. In a chosen folder, brokers
  // of one name from several workspaces meet at the same path. Beside its broker a cache needs no
  // such mark.
  if (is_chosen) cache->broker_folder_ = own.Str();
  Check(cache->Load(path));
  return cache;
}

HRESULT CLocatorCache::Load(const String& path) {
  return Guard([&] {
    // Set before anything can fail, because Save needs the path even when nothing was loaded.
    path_ = path;
    ComPtr<IXMLDOMDocument> document;
    if (Failed(LoadXmlDocument(path.c_str(), /*resolve_includes=*/false, document.Out()))) {
      // A missing file is normal at a first start, so error information from the failed attempt
      // must not reach the caller along with S_OK.
      SetErrorInfo(nullptr);
      return S_OK;
    }
    ComPtr<IXMLDOMNode> root;
    Check(FindChildElement(document.Get(), u"Cache", root.Out()));
    if (!root) return E_NOINTERFACE;
    int32_t version = 0;
    Check(GetXmlAttributeInt(root.Get(), u"version", &version));
    String folder;
    Check(GetXmlAttributeText(root.Get(), u"BrokerFolder", &folder));
    // A broker of this name from elsewhere has other servers.
    if (version != kFileVersion || (!folder.empty() && folder != broker_folder_)) return S_OK;
    // Read aside and moved in only when all records are there: a damaged one makes Load fail and
    // leaves the map as it was.
    SRemoteAddressLocatorCache::Records read;
    Check(ReadLocatorRecords(root.Get(), &read));
    locators_ = std::move(read);
    return S_OK;
  });
}

HRESULT CLocatorCache::Save(bool* was_written) {
  if (!was_written) return E_INVALIDARG;
  *was_written = false;
  if (!is_changed_) return S_OK;
  return Guard([&] {
    if (!IsFreeOrOurs(path_, {u".cache"}, BeginsAsCache)) {
      message_ += u"File \"" + path_ + u"\" is no cache and stays as it is.";
      return S_FALSE;
    }
    ComPtr<IXMLDOMDocument> document;
    ComPtr<IXMLDOMNode> root;
    Check(CreateXmlDocumentWithDeclaration(u"Cache", document.Out(), root.Out()));
    Check(root->setAttribute(u"version", Format(u"%d", kFileVersion).c_str()));
    Check(root->setAttribute(u"BrokerFolder", broker_folder_.c_str()));
    Check(WriteLocatorRecords(root.Get(), locators_));
    BString text;
    Check(document->getXml(text.Out()));
    // The UTF-16 units go out as they lie in memory, two bytes each: 1000 units make 2000 bytes.
    const std::string_view bytes(reinterpret_cast<const char*>(text.c_str()),
                                 text.Length() * sizeof(char16_t));
    if (WriteWholeFile(path_, bytes)) {
      // Cleared only once the file is written, so that after a failure the next call tries again.
      is_changed_ = false;
      *was_written = true;
      return S_OK;
    }
    // Read at once, before another system call can replace the code. A full disk is a failure; the
    // other cases give S_FALSE.
    switch (LastError()) {
      case kErrorNotFound:
      case kErrorPathNotFound:
        message_ += u"Path to file \"" + path_ + u"\" not found.";
        return S_FALSE;
      case kErrorAccessDenied:
        message_ += u"Access violation for file \"" + path_ + u"\".";
        return S_FALSE;
      case kErrorCannotMake:
        message_ += u"Can't create file \"" + path_ + u"\".";
        return S_FALSE;
      case kErrorDiskFull:
        return E_FAIL;
      default:
        return S_FALSE;
    }
  });
}

// ---- Participants ------------------------------------------------------------------------------

HRESULT CLocatorCache::CacheLocator(const String& participant, const String& locator_name,
                                    ILocatorWorkspace* workspace, bool* was_known, ILocator** out) {
  if (!was_known || !out) return E_POINTER;
  *was_known = false;
  *out = nullptr;
  const auto remote = QueryFor<IServerWorkspace>(workspace);
  if (!remote) return S_FALSE;
  return Guard([&] {
    const auto proxy = CreateObject<ILocatorImpl>(kRemoteLocatorClass);
    if (!proxy) return S_FALSE;
    const auto init = QueryFor<IRemoteLocatorInit>(proxy.Get());
    if (!init) return E_NOINTERFACE;

    auto known = locators_.find(participant);
    *was_known = known != locators_.end();
    if (!*was_known) {
      ComPtr<ILocator> live;
      Check(workspace->GetLocator(locator_name.c_str(), live.Out()));
      // BuildRecord runs before the map is touched. When the server fails, no entry is left and
      // the cache does not count as changed.
      known = locators_.emplace(participant, BuildRecord(live.Get())).first;
      is_changed_ = true;
    }

    ComPtr<IServerConnection> server;
    ComPtr<IPropertySet> connection;
    // The connection comes from the workspace each time, because the file holds neither server
    // addresses nor secrets. Even a known participant therefore needs its workspace.
    Check(remote->GetServer(server.Out()));
    if (!server) return E_FAIL;
    Check(server->GetProperties(connection.Out()));
    Check(proxy->SetName(locator_name.c_str()));
    Check(proxy->SetCategory(u"Address"));
    // The proxy is given a pointer to the record in the map, so treat a record as fixed once it is
    // there.
    Check(init->Init(known->second.Get(), connection.Get()));
    const auto locator = QueryFor<ILocator>(proxy.Get());
    return locator ? locator.CopyTo(out) : S_OK;
  });
}

}  // namespace Vrel
