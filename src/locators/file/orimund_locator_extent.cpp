// Metadata, memory, the style, extents, extraction and the data of suggestions.
#include "engine/definition/definition_xml.h"
#include "interfaces/workspaces/entries/locator_workspace.h"
#include "interfaces/workspaces/manager/locator_manager.h"
#include "interfaces/workspaces/names/locator_name.h"
#include "locators/base/build_locator_index.h"
#include "locators/base/dataset_metadata.h"
#include "locators/file/orimund_locator.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "module/workspaces/metadata.h"
#include "module/workspaces/workspace_properties.h"
#include "module/xml/xml.h"
#include "platform/com/failure.h"
#include "platform/core/create.h"
#include "platform/core/path.h"
#include "platform/system/files.h"
#include "platform/system/privacy.h"
#include "platform/system/temp_folder_path.h"
#include "storage/locator/locator_storage.h"
#include "storage/streams/cached_file.h"

namespace Vrel {

namespace {

constexpr HRESULT kNotExtracted = static_cast<HRESULT>(0x80040219);

// Takes a property out of those that a definition sets.
void RemoveDefinedProperty(IXMLDOMNode* definition, const char16_t* name) {
  const auto properties =
      LE::FindUniqueChild(LE::FindLocatorElement(definition).Get(), u"properties");
  if (!properties) return;
  std::vector<ComPtr<IXMLDOMNode>> found;
  LE::ForEachChild(properties.Get(), u"prop", [&](IXMLDOMNode* property) {
    if (CompareNoCase(LE::Attribute(property, u"name"), name) == 0) found.emplace_back(property);
  });
  for (const auto& property : found) Check(properties->removeChild(property.Get()));
}

}  // namespace

// ---- Name and properties -----------------------------------------------------------------------

HRESULT OrimundLocator::GetLocatorName(ILocatorName** out) {
  const Turn turn(lock_);
  const HRESULT hr = OrimundLocatorBase::GetLocatorName(out);
  if (Failed(hr) || !IsInRemoteDatabase()) return hr;
  return Guard([&] {
    BString owner;
    Check(GetOwnerName(owner.Out()));
    return owner.IsEmpty() ? S_OK : (*out)->SetName((owner.Str() + u"." + name_).c_str());
  });
}

HRESULT OrimundLocator::GetProperties(IPropertySet** out) {
  return InTurn(out, [&] {
    const bool opens = Succeeded(EnsureInitialized());
    ComPtr<IPropertySet> all;
    Check(CopyPropertySet(opens ? definition_->settings().definition.Get() : properties_.Get(),
                          all.Out()));
    WritePerformanceSettings(all.Get());
    return all.CopyTo(out);
  });
}

// ---- Metadata ----------------------------------------------------------------------------------

HRESULT OrimundLocator::UpdateMetadata(IPropertySet* metadata, VARIANT_BOOL with_reference_data,
                                       IPropertySet** out) {
  return InTurn(out, [&] {
    if (!metadata) return E_INVALIDARG;
    Check(EnsureInitialized());
    ComPtr<IPropertySet> copy, description;
    ComPtr<IXMLDOMNode> locator;
    Check(LocatorMetadata::CopyWhole(metadata, copy.Out()));
    Check(LocatorMetadata::GetDocumentElement(copy.Get(), locator.Out()));
    if (!LE::FindOnlyChild(locator.Get(), u"metadata")) {
      Check(CreateXmlElement(locator.Get(), u"metadata", nullptr));
    }
    Check(LocatorMetadata::CreateEmptyDocument(locator.Get(), description.Out()));
    DescribeDataset(description.Get(), name_, opened_->reference.Get());
    Check(LocatorMetadata::Write(description.Get(), locator.Get()));

    Check(WriteLocatorSettings(locator.Get()));
    const HRESULT written = WriteReferenceData(locator.Get());
    // Without the tables at hand their names stay as they are.
    if (with_reference_data) Check(written);
    const auto version = LE::FindUniqueChild(locator.Get(), u"version");
    Check(definition_->description().WriteXml(locator.Get(), version.Get(), u"desc"));
    return copy.CopyTo(out);
  });
}

// All of it or nothing.
HRESULT OrimundLocator::WriteReferenceData(IXMLDOMNode* locator) {
  return Guard([&] {
    const auto old = LE::FindUniqueChild(locator, u"ref_data");
    if (!old || !LE::FindUniqueChild(old.Get(), u"data_source")) return S_OK;
    ComPtr<IXMLDOMNode> written;
    Check(old->cloneNode(written.Out()));
    if (const auto roles = LE::FindUniqueChild(written.Get(), u"table_roles")) {
      LE::ForEachChild(roles.Get(), u"table_role",
                       [&](IXMLDOMNode* role) { Check(WriteTableRole(role)); });
    }
    Check(WriteQueries(LE::FindUniqueChild(written.Get(), u"data_source").Get()));
    Check(locator->insertBefore(written.Get(), old.Get()));
    return locator->removeChild(old.Get());
  });
}

// ---- Categories --------------------------------------------------------------------------------

// The definition tells them, so it has to be read first.
HRESULT OrimundLocator::GetCategoryHierarchy(IArray** out) {
  return InTurn(out, [&] {
    Check(EnsureInitialized(/*prepare=*/false));
    return CategorySupportMixin::GetCategoryHierarchy(out);
  });
}

// ---- Memory ------------------------------------------------------------------------------------

HRESULT OrimundLocator::SetMaxIndexCacheMemoryKB(int32_t kilobytes) {
  const Turn turn(lock_);
  if (kilobytes == memory_limit_) return S_OK;
  return Guard([&] {
    memory_limit_ = kilobytes;
    Check(EnsureInitialized());
    ApplyMemoryLimit(opened_->definition->settings().definition.Get(), context_->query());
  });
}

// The size of the whole index, by which composites divide their memory among participants.
HRESULT OrimundLocator::GetIndexSizeKB(int32_t* out) {
  const Turn turn(lock_);
  if (!out) return E_POINTER;
  *out = 0;
  if (!opened_ || !opened_->index) return S_OK;
  uint32_t limit = 0, used = 0, wanted = 0;
  const HRESULT hr = opened_->index->GetMemoryUsage(&limit, &used, &wanted);
  *out = static_cast<int32_t>(std::min<uint32_t>(wanted, INT32_MAX));
  return hr;
}

// ---- Style -------------------------------------------------------------------------------------

HRESULT OrimundLocator::GetStyleText(String StyleTexts::*text, BSTR* out) {
  return WhenReady(out, [&] { return HandOut(style_.*text, out); });
}

HRESULT OrimundLocator::GetStyleName(BSTR* out) { return GetStyleText(&StyleTexts::name, out); }
HRESULT OrimundLocator::GetStyleType(BSTR* out) { return GetStyleText(&StyleTexts::type, out); }
// Empty before the locator is opened.
HRESULT OrimundLocator::GetStyleDescription(BSTR* out) {
  const Turn turn(lock_);
  return HandOut(style_.description, out);
}

// ---- Extents -----------------------------------------------------------------------------------

HRESULT OrimundLocator::GetIndexExtent(IEnvelope** out) {
  return WhenReady(out, [&] {
    if (!opened_->index) return E_UNEXPECTED;
    ShapeExtent bounds;
    ComPtr<ISpatialReference> reference;
    Check(opened_->index->GetExtent(&bounds));
    Check(CloneAs(opened_->reference.Get(), reference.Out()));
    return MakeEnvelope(bounds.x_min, bounds.y_min, bounds.x_max, bounds.y_max, reference.Get())
        .CopyTo(out);
  });
}

ComPtr<IGeometry> OrimundLocator::ToIndexCoordinates(IGeometry* area) const {
  ComPtr<IGeometry> copy;
  Check(CloneAs(area, copy.Out()));
  Check(copy->Project(opened_->reference.Get()));
  return copy;
}

HRESULT OrimundLocator::HasIndexData(IGeometry* area, VARIANT_BOOL* out) {
  const Turn turn(lock_);
  if (!area) return E_INVALIDARG;
  if (!out) return E_POINTER;
  *out = VARIANT_FALSE;
  return Answer([&] {
    Check(EnsureInitialized());
    return opened_->index
               ? opened_->index->TestGeometryCoverage(ToIndexCoordinates(area).Get(), out)
               : E_UNEXPECTED;
  });
}

// ---- Extraction --------------------------------------------------------------------------------

HRESULT OrimundLocator::ExtractByArea(IEnvelope* area, IUnknown*, const char16_t* folder) {
  return Extract(area, folder);
}
HRESULT OrimundLocator::ExtractByShape(IGeometry* area, IUnknown*, const char16_t* folder) {
  return Extract(area, folder);
}

// The part is made aside. The workspace stores it as it does all copies: whole, and under a free name.
HRESULT OrimundLocator::Extract(IGeometry* area, const char16_t* folder) {
  const Turn turn(lock_);
  if (!area || ViewOf(folder).empty()) return E_INVALIDARG;
  return Answer([&] {
    // The index has to be that beside the file with the definition, which may have been made anew.
    if (matchers_ == 0) Check(ReleaseEngine());
    Check(EnsureInitialized());
    if (GetDataSourceMode() != IConfiguration::kIndexed) return kNotExtracted;
    const ComPtr<IXMLDOMDocument> definition = LoadStoredDefinition();
    ComPtr<IPropertySet> properties;
    Check(GetProperties(properties.Out()));
    const String name = RequiredText(properties.Get(), u"SafeLocatorName");
    if (!FileSystemPath::IsPlainName(name)) return E_INVALIDARG;

    const OnBehalfOf user;  // who names the folder, and not whoever has written this locator
    const auto manager = CreateObject<ILocatorManager>(kLocatorManagerClass);
    ComPtr<ILocatorWorkspace> target, aside;
    ComPtr<ILocatorWorkspaceName> place;
    ComPtr<ILocatorName> taken;
    Check(manager->GetLocatorWorkspaceFromPath(folder, target.Out()));
    const HRESULT found = target->GetLocatorName(name.c_str(), taken.Out());
    if (Succeeded(found)) {  // told before the work
      return FailWith(kLocatorExists, u"The folder %s has a locator %s already.", folder, name);
    }
    if (found != kLocatorNotFound) return found;

    String index;
    Check(GetLocatorFilePath(workspace_name_.Get(), properties.Get(), &index));
    const AsPrivateAs original(FilesOfLocator(index));
    const ComPtr<IGeometry> selection = ToIndexCoordinates(area);
    CTempFolderPath part(folder), scratch;
    if (!part.Create() || !scratch.Create()) return HResultFromSystemError(LastError());
    Check(manager->GetLocatorWorkspaceFromPath(part.c_str(), aside.Out()));
    Check(aside->GetLocatorWorkspaceName(place.Out()));
    const HRESULT hr =
        ReplaceLocatorStorage(place.Get(), properties.Get(), [&](LE::IFileStorage* extract) {
          ComPtr<LE::IFileStorageOpener> opener;
          Check(LE::CFileStorageOpener::CreateForStorage(extract, opener.Out()));
          return opened_->index->ExtractIndex(selection.Get(), opener.Get(), scratch.c_str());
        });
    if (hr != S_OK) return hr;
    ComPtr<ILocator> extracted;
    StoreExtracted(definition.Get(), aside.Get(), name, JoinPath(part.Text(), name + u".loc.xml"));
    Check(aside->GetLocator(name.c_str(), extracted.Out()));
    return target->AddLocator(name.c_str(), extracted.Get(), nullptr, nullptr, nullptr);
  });
}

// An extract has no suggestions.
void OrimundLocator::StoreExtracted(IXMLDOMDocument* definition, ILocatorWorkspace* target,
                                    const String& name, const String& path) {
  ComPtr<IPropertySet> properties;
  RemoveDefinedProperty(definition, u"UseSuggestions");
  Check(GetProperties(properties.Out()));
  String folder;
  GetPropertyAsString(properties.Get(), u"DefaultPath", &folder);
  Check(MoveRelativePaths(definition, folder, FileSystemPath(path).GetPath(true)));
  Check(SaveXmlDocument(definition, path.c_str()));
  Check(properties->RemoveProperty(u"UseSuggestions"));
  StampRebuildTime(properties.Get());
  Check(target->StoreLocator(static_cast<ILocator2*>(this), name.c_str(), properties.Get()));
}

// ---- Suggestions -------------------------------------------------------------------------------

HRESULT OrimundLocator::ReadLabels(VARIANT_BOOL house_numbers, VARIANT_BOOL postal_codes,
                                   const char16_t* country_code, const char16_t* custom_steps,
                                   const char16_t* custom_format, const char16_t* format,
                                   VARIANT_BOOL formatter_mode, const LabelReceiver& receive) {
  const Turn turn(lock_);
  return Answer([&] {
    if (custom_steps && custom_format) {
      Check(ReleaseEngine());
      custom_format_ = {custom_steps, custom_format};
    }
    Check(EnsureInitialized());
    const char16_t* const id_field = SupportsPointAddress()    ? u"PntAddID"
                                     : SupportsStreetAddress() ? u"StreetID"
                                                               : u"ID";
    return context_->parser()->BuildSuggestionData(house_numbers, postal_codes, country_code,
                                                   format, id_field, formatter_mode, receive);
  });
}

HRESULT OrimundLocator::WriteSuggestionData(
    int32_t house_number_mode, int32_t postal_code_mode, const char16_t* label_file,
    const char16_t* country_code, const char16_t* custom_steps, const char16_t* custom_format,
    const char16_t* format, int32_t formatter_mode, VARIANT_BOOL, uint32_t* empty_labels) {
  if (!empty_labels) return Refused(E_POINTER);
  *empty_labels = 0;
  if (!label_file) return Refused(E_INVALIDARG);
  return Guard([&] {
    ComPtr<IPropertySet> properties;
    String index;
    Check(GetProperties(properties.Out()));
    Check(GetLocatorFilePath(workspace_name_.Get(), properties.Get(), &index));
    const AsPrivateAs original(FilesOfLocator(index));
    std::vector<CHndl<QBIndex::CCachedFile>> files;
    uint64_t count = 0, size = 0;  // known at the end
    const auto create = [&](const char16_t* extension) {
      const String path = label_file + String(extension);
      CFile file;
      if (!file.Open(path, FileMode::kCreate)) {
        const CFileException reason(LastError(), path);
        throw StatusError{ExplainFailure(E_FAIL, Sentence(reason.Message()))};
      }
      files.push_back(MakeEngineObject<QBIndex::CCachedFile>(std::move(file)));
      files.back()->Write(&count, sizeof count);
      return files.back();
    };
    const auto labels = create(u""), ids = create(u"id"), houses = create(u"hn"),
               codes = postal_code_mode ? create(u"pc") : nullptr;
    labels->Write(&size, sizeof size);
    const auto receive = [&](const SRecordLabel& label) {
      const String line = label.text + u'\n';
      const auto bytes = static_cast<uint32_t>(2 * line.size());
      const uint16_t code = label.GetPostalCodeSpan();
      labels->Write(line.data(), bytes);
      ids->Write(&label.feature, sizeof label.feature);
      houses->Write(&label.house_number, sizeof label.house_number);
      if (codes) codes->Write(&code, sizeof code);
      ++count;
      size += bytes;
      *empty_labels += label.text.empty();
    };
    Check(ReadLabels(ToVariantBool(house_number_mode), ToVariantBool(postal_code_mode),
                     country_code, custom_steps, custom_format, format,
                     ToVariantBool(formatter_mode), receive));
    for (const auto& file : files) {
      file->Seek(0);
      file->Write(&count, sizeof count);
      if (file == labels) file->Write(&size, sizeof size);
      file->WriteBack();
    }
  });
}

HRESULT OrimundLocator::ReadSuggestionData(VARIANT_BOOL house_numbers, IDatabaseRecord* record,
                                           int32_t record_id, VARIANT_BOOL formatter,
                                           IPropertySet** out) {
  const Turn turn(lock_);
  if (!record) return E_INVALIDARG;
  if (!out) return E_POINTER;
  *out = nullptr;
  const HRESULT hr = EnsureInitialized();
  return Failed(hr) ? hr
                    : context_->parser()->BuildSuggestionLabels(
                          house_numbers, static_cast<uint32_t>(record_id), formatter, out);
}

}  // namespace Vrel
