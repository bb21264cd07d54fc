// Opening a locator:
//
//   1. The definition comes from the workspace, as the locator's metadata, and takes over the
//      locator's properties.
//   2. What hosts may change of it (tables, place names, input fields) is read once only.
//   3. The parser opens over the index in the locator's storage.
//   4. Coordinates, input fields, memory and suggestions follow from these.
//
// Nothing of a failed opening stays.
#include <algorithm>
#include <filesystem>

#include "engine/definition/definition_doubts.h"
#include "engine/definition/definition_parts.h"
#include "engine/definition/definition_xml.h"
#include "engine/parser/parser.h"
#include "interfaces/workspaces/entries/locator_workspace.h"
#include "interfaces/workspaces/entries/locator_workspace_impl.h"
#include "locators/file/orimund_locator.h"
#include "module/diag/locator_log.h"
#include "module/shapes/shape_conversion.h"
#include "module/shapes/wgs84.h"
#include "module/values/field_names.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "module/workspaces/metadata.h"
#include "module/xml/xml.h"
#include "platform/com/failure.h"
#include "platform/core/path.h"
#include "platform/data/workspace.h"
#include "platform/system/files.h"
#include "platform/system/privacy.h"
#include "storage/locator/locator_storage.h"
#include "styles/dataset_name.h"

namespace Vrel {

namespace {

// A folder by its path, a database by its connection.
String Describe(ILocatorWorkspaceName* workspace) {
  BString path, connection;
  ComPtr<IWorkspaceName> database;
  if (!workspace) return {};
  workspace->GetPath(path.Out());
  // The path wins. The connection text is asked for when the path is empty, and a database that
  // gives neither leaves an empty string. The results of the calls are ignored, so a name that
  // cannot be described yields empty text here instead of a failure.
  if (!path.IsEmpty()) return path.Str();
  workspace->GetWorkspaceName(database.Out());
  if (const auto text = database.As<IWorkspaceName2>()) text->GetConnectionText(connection.Out());
  return connection.Str();
}

// Locators with this key share one open index. A rebuilt index is another file under the old path.
String GetSharedIndexKey(ILocatorWorkspaceName* workspace, LE::IFileStorageOpener* storage) {
  const char16_t* path = nullptr;
  Check(storage->GetStoragePath(&path));
  return Describe(workspace) + u"\n" + path + u"\n" + IdentityOfIndex(path);
}

// Fills the reference, the degrees and the point shape of the opened locator. A parser without
// coordinates ends the opening with E_INVALIDARG. The reference has to be copied first, because
// the shape is built on the copy and takes just its Z and M flags from the parser's own.
void ReadCoordinates(IQuery* parser, OpenedLocator* opened) {
  ComPtr<ICoordref> coordinates;
  Check(parser->GetCoordref(coordinates.Out()));
  if (!coordinates) throw StatusError{E_INVALIDARG};
  Check(CopySpatialReference(coordinates.Get(), opened->reference.Out()));
  opened->wgs84 = MakeDegrees();
  VARIANT_BOOL has_z = VARIANT_FALSE, has_m = VARIANT_FALSE;
  Check(coordinates->HasZ(&has_z));
  Check(coordinates->HasM(&has_m));
  opened->shape = MakeGeometryDefinition(IGeometry::kPoint, opened->reference.Get());
  Check(opened->shape->SetHasZ(has_z));
  Check(opened->shape->SetHasM(has_m));
}

}  // namespace

// Everything is gathered in a local OpenedLocator, and context_, definition_ and opened_ are set
// once the steps that can throw are behind. The order is fixed: the parser needs the merged
// definition, and coordinates and inputs need the parser.
HRESULT OrimundLocator::Initialize() {
  SetErrorInfo(nullptr);
  // Captured by reference, so that after a failure it still tells how far the opening came.
  // Whatever fails from OpenParser on, the input fields included, is reported as the index.
  const char16_t* step = u"definition";
  const HRESULT hr = Guard([&] {
    auto opened = std::make_shared<OpenedLocator>();
    opened->categories = this;
    opened->aliases = this;
    opened->definition = ReadDefinition();
    opened->name = name_;
    // The result is ignored, since a locator without this property opens too. Error information
    // that the call may have left is cleared right after, so that a successful opening does not
    // carry it along. NameSource later writes this value into the keys of places.
    GetPropertyAsString(properties_.Get(), u"RebuildStartTime", &opened->build);
    SetErrorInfo(nullptr);
    step = u"index";
    IPropertySet* const settings = opened->definition->settings().definition.Get();
    TakeBatchSettings(settings);

    ComPtr<IParserQuery> parser = OpenParser(opened.get());
    const ComPtr<IQuery> query = parser.As<IQuery>();
    ReadCoordinates(query.Get(), opened.get());
    ReadInputs(parser.Get(), opened.get());
    ApplyMemoryLimit(settings, query.Get());
    if (LocatorLogIsOn()) {
      // The document is loaded anew, with its includes resolved, and that cost is paid only while
      // the log is on.
      LE::LogDoubts(LoadDefinition().Get(), opened->index.Get());
    }
    // The context shares ownership of the opened data with opened_, so it must be made before the
    // pointer is moved away below. By now the coordinates and inputs are filled in.
    context_ = std::make_unique<MatchContext>(opened, std::move(parser));
    definition_ = opened->definition;
    opened_ = std::move(opened);
    // GetCompleter reads opened_, which is why this comes after the assignment. Its own Guard
    // keeps a failure in here from failing the whole opening.
    if (share_data_managers_ && !skip_suggestion_setup_) {
      // What keeps it from suggesting is told when somebody types. Typed addresses are found all the same.
      Guard([&] { GetCompleter(); });
      SetErrorInfo(nullptr);
    }
  });
  if (Succeeded(hr)) return hr;
  return ExplainFailure(hr, u"The %s of the locator %s is missing or cannot be read.", step, name_);
}

// Refuses with E_ACCESSDENIED while matchers_ is not zero. ReleaseEngine asks this before it drops
// anything, so a refused release leaves the engine as it was.
HRESULT OrimundLocator::PrepareChange() {
  if (matchers_ == 0) return S_OK;
  return Guard([&] {
    return FailWith(E_ACCESSDENIED,
                    u"The locator %s is matching a table: it cannot be changed until that is done.",
                    name_);
  });
}

HRESULT OrimundLocator::ReleaseEngine() {
  if (HRESULT hr = PrepareChange(); Failed(hr)) return hr;
  completer_.Reset();
  context_.reset();
  opened_.reset();
  // A value below 1 makes ApplyMemoryLimit work out the limit again at the next opening. Without
  // this the limit of the previous definition would be kept.
  memory_limit_ = -1;
  custom_format_.reset();
  return OrimundLocatorBase::ReleaseEngine();
}

// ---- The definition ----------------------------------------------------------------------------

// The metadata are a document of their own, so the definition need not be read twice.
ComPtr<IXMLDOMDocument> OrimundLocator::LoadStoredDefinition() {
  ComPtr<ILocatorWorkspaceImpl> workspace;
  ComPtr<IXMLDOMDocument> document;
  Check(OpenName(workspace_name_.Get(), workspace.Out()));
  Check(LocatorMetadata::Read(workspace.Get(), name_, document.Out()));
  Check(document->putPreserveWhiteSpace(VARIANT_FALSE));
  return document;
}

// The stored document with its includes resolved. It needs no open engine, so GetVersion and
// GetDataSourceMode can use it before the locator is opened.
ComPtr<IXMLDOMDocument> OrimundLocator::LoadDefinition() {
  ComPtr<IXMLDOMDocument> document = LoadStoredDefinition();
  Check(ResolveXmlIncludes(document.Get()));
  return document;
}

// Looks for a file with the extension .loc.xml beside the index. If the index has no absolute path
// or there is no such file, the result is the path of the database, or an empty string without
// one. LoadInParts turns down an empty path and one that does not end in .xml, and ReadDefinition
// then loads the whole document.
String OrimundLocator::GetDefinitionPath() {
  BString place, index;
  ComPtr<ILocatorWorkspaceImpl> workspace;
  ComPtr<IWorkspaceName> database;
  Check(OpenName(workspace_name_.Get(), workspace.Out()));
  Check(workspace->GetIndexTableName(name_.c_str(), index.Out()));
  FileSystemPath path(index.Str());
  path.SetExtension(u".loc.xml");
  if (path.IsAbsolute() && FileExists(path.Text())) return path.Text();
  Check(workspace_name_->GetWorkspaceName(database.Out()));
  if (database) Check(database->GetPath(place.Out()));
  return place.Str();
}

// Null means that the definition was not loaded here and the caller must read it whole. On success
// the definition is already filled, and the returned document is the locator's own part.
ComPtr<IXMLDOMDocument> OrimundLocator::LoadInParts(const String& path,
                                                    LE::Configuration* definition) {
  // A custom format has to be inserted into the document before the definition is loaded from it,
  // which needs the whole document.
  if (custom_format_) return nullptr;
  // Where a link may lead the workspace knows.
  std::string text;
  std::error_code error;
  NamedBy namer;
  // The error code keeps is_symlink from throwing. If the check itself fails, it yields false and
  // the reading decides. A file that cannot be read within kLargestDocument also falls back to the
  // whole document.
  if (path.empty() || std::filesystem::is_symlink(NativePath(path), error) ||
      !path.ends_with(u".xml") || !ReadWholeFile(path, &text, kLargestDocument, &namer)) {
    return nullptr;
  }
  const OnBehalfOf by(namer);
  const LE::DefinitionParts parts = LE::ReadInParts(std::move(text), path.c_str());
  if (parts.own) Check(definition->LoadFromParts(parts));
  return parts.own;
}

HRESULT OrimundLocator::GetVersion(BSTR* out) {
  return InTurn(out, [&] {
    String version = u"10.0";
    // An opened definition answers directly. Otherwise the version comes from the XML, so asking
    // for it does not open the engine.
    if (definition_) return HandOut(definition_->version(), out);
    const ComPtr<IXMLDOMNode> locator = LE::FindLocatorElement(LoadDefinition().Get());
    Check(GetXmlChildText(locator.Get(), u"version", &version));
    return HandOut(version, out);
  });
}

// Loads the definition, merges the locator's properties into it, then takes description, style and
// reference data back from the result. The merge has to come before GetDocument, because the style
// is read from the merged document.
ComPtr<LE::Configuration> OrimundLocator::ReadDefinition() {
  const auto definition = MakeObject<LE::Configuration>();
  ComPtr<IXMLDOMDocument> own = LoadInParts(GetDefinitionPath(), definition.Get());
  const bool is_whole = !own;
  if (is_whole) own = LoadDefinition();
  const OnBehalfOf by(NamerOf(own.Get()));
  if (is_whole) {
    if (custom_format_) AddCustomFormat(own.Get());
    Check(definition->LoadFromDocument(own.Get(), nullptr));
  }
  // Only the entry says whether there are suggestions. The definition tells what was so when the
  // settings were last written into it.
  Check(definition->settings().definition.Get()->RemoveProperty(u"UseSuggestions"));
  // Must follow the removal above: UseSuggestions then comes back just when the locator's own
  // properties have it, and GetCompleter reads that value.
  Check(definition->SetProperties(properties_.Get()));
  // A description already set on the locator replaces the one in the definition. An empty one is
  // filled from it.
  if (description_.empty()) {
    description_ = definition->description().GetDefault();
  } else {
    definition->description().SetDefault(description_.c_str());
  }
  Check(LoadCategories(definition.Get()));

  ComPtr<IXMLDOMNode> document;
  Check(definition->GetDocument(document.Out()));
  const ComPtr<IXMLDOMNode> locator = LE::FindLocatorElement(document.Get());
  // Checked beforehand, so that a definition without a style description fails here and not with
  // an empty text later.
  LE::RequireChildren(locator.Get(), u"style_desc");
  LE::KeyedText description;  // one element for each language
  Check(description.ReadXml(locator.Get(), u"style_desc"));
  const auto text_of = [&](const char16_t* name) {
    return LE::ElementText(LE::RequiredChild(locator.Get(), name).Get());
  };
  StyleTexts style{text_of(u"style_name"), description.GetDefault(), text_of(u"style_type")};
  Check(GetXmlChildText(locator.Get(), u"style_priority", &style.priority));
  style_ = std::move(style);

  const String identity = Describe(workspace_name_.Get()) + u"\n" + name_;
  // Tables and input fields are read again only when the workspace or the name differs from the
  // last reading, so what a host has changed outlasts a reopening. The identity is stored after
  // the reading has succeeded, and a failed one is therefore repeated.
  if (reference_data_of_ != identity) {
    ReadReferenceData(locator.Get(), LE::FindLocatorElement(own.Get()).Get(), definition.Get());
    reference_data_of_ = identity;
  }
  return definition;
}

// Gives the definition one more output format, which is the first child of custom_steps/<name> in a
// file of its own.
void OrimundLocator::AddCustomFormat(IXMLDOMDocument* document) const {
  const auto& [file, name] = *custom_format_;
  ComPtr<IXMLDOMDocument> steps;
  const OnBehalfOf user;  // who names the file, and not whoever has written this locator
  Check(LoadXmlDocument(file.c_str(), true, steps.Out()));
  const ComPtr<IXMLDOMNode> locator = LE::FindLocatorElement(document);
  ComPtr<IXMLDOMNode> all, step, formats, format;
  // Each search depends on the one before, so the single test of format below covers a missing
  // custom_steps, a missing named element and one without children. For the name Short,
  // <custom_steps><Short><a/><b/></Short></custom_steps> yields <a/>.
  Check(FindChildElement(steps.Get(), u"custom_steps", all.Out(), /*unique=*/false));
  if (all) Check(FindChildElement(all.Get(), name.c_str(), step.Out(), /*unique=*/false));
  if (step) Check(GetFirstChildElement(step.Get(), format.Out()));
  if (!format) {
    throw StatusError{FailWith(
        E_FAIL, u"The file %s has no element %s with a format in <custom_steps>.", file, name)};
  }
  if (FindChildElement(locator.Get(), u"output_formats", formats.Out()) != S_OK) {
    Check(CreateXmlElement(locator.Get(), u"output_formats", formats.Out()));
  }
  // With no reference node the format is appended behind the existing ones. The caller loads the
  // definition from this document afterwards, and a format added later would not reach it.
  Check(formats->insertBefore(format.Get(), nullptr));
}

void OrimundLocator::ReadReferenceData(IXMLDOMNode* locator, IXMLDOMNode* own,
                                       LE::Configuration* definition) {
  const ComPtr<IXMLDOMNode> data = LE::RequiredChild(own, u"ref_data");
  // Called for its check alone: reference data without a data source end the opening.
  LE::RequiredChild(data.Get(), u"data_source");
  std::vector<ComPtr<LE::TableRoleInfo>> roles;
  Check(LE::ReadTableRoles(data.Get(), &roles));
  ComPtr<IWorkspaceName> workspace;
  // A workspace is required only if there are roles to resolve, so a locator without tables opens
  // without one.
  if (!roles.empty()) {
    Check(definition->GetDataSourceName(workspace.Out()));
    if (!workspace) throw StatusError{E_INVALIDARG};
  }
  for (auto& role : roles) {
    LE::TableRole with_dataset = role->Role();
    // The role stays in the list as it was read, without a dataset, so a host can still see it and
    // assign a table.
    if (with_dataset.table_name.empty()) continue;  // nobody has assigned a table
    Check(CreateDatasetName(workspace.Get(), with_dataset.table_name, with_dataset.has_shapes,
                            with_dataset.dataset.Out()));
    role = MakeObject<LE::TableRoleInfo>(std::move(with_dataset));
  }
  String folder;
  GetPropertyAsString(properties_.Get(), u"DefaultPath", &folder);
  ReadAliasTable(locator, folder);
  table_roles_ = std::move(roles);
  // ReadInputs creates these three only where they are empty. Left in place, the fields of the
  // previous locator would be used with the new definition.
  input_fields_.Reset();
  default_input_field_.Reset();
  recognized_names_.Reset();
}

// What a host has set on the locator itself comes before the definition.
void OrimundLocator::TakeBatchSettings(IPropertySet* definition) {
  for (const auto& [name, setting] : {std::pair(u"NumThreads", &num_threads_),
                                      {u"BatchPresortCacheSize", &batch_presort_cache_size_}}) {
    int32_t value = -1;
    // Zero or more counts as set by the host. With num_threads_ at 4, a definition that says 2
    // changes nothing; at -1 it becomes 2, and it stays -1 if the definition says nothing.
    if (*setting >= 0) continue;
    GetPropertyAsLong(definition, name, &value, -1);
    *setting = value;
  }
  Variant inputs;
  if (definition->GetProperty(u"BatchPresortInputs", inputs.Out()) == S_OK) {
    Check(properties_->SetProperty(u"BatchPresortInputs", inputs));
  } else {
    // An entry from an earlier definition must not outlive it, so the property is removed when
    // this definition has none.
    Check(properties_->RemoveProperty(u"BatchPresortInputs"));
  }
}

int32_t OrimundLocator::GetDataSourceMode() {
  int32_t mode = IConfiguration::kNoSource;
  if (definition_) {
    Check(definition_->GetDataSourceMode(&mode));
    return mode;
  }
  // The XML tells the mode even when the engine cannot load the definition.
  const ComPtr<IXMLDOMNode> locator = LE::FindLocatorElement(LoadDefinition().Get());
  ComPtr<IXMLDOMNode> schema, source;
  Check(locator->selectSingleNode(u"mapping_schemas/mapping_schema", schema.Out()));
  // Without a mapping schema the mode remains kNoSource, whatever the data source says.
  if (!schema) return mode;
  Check(locator->selectSingleNode(u"ref_data/data_source", source.Out()));
  const String type = source ? LE::Attribute(source.Get(), u"type") : String();
  // Live is recognized in upper or lower case. Any other type counts as indexed, and so does a
  // missing data source.
  return CompareNoCase(type, u"live") == 0 ? IConfiguration::kLive : IConfiguration::kIndexed;
}

// ---- The index ---------------------------------------------------------------------------------

ComPtr<IParserQuery> OrimundLocator::OpenParser(OpenedLocator* opened) {
  LE::Configuration* const definition = opened->definition.Get();
  int32_t mode = IConfiguration::kNoSource;
  Check(definition->GetDataSourceMode(&mode));
  ComPtr<LE::IFileStorageOpener> storage;
  // Only an indexed locator has storage to open. In the other modes storage stays null and is
  // passed on like that, which also rules out sharing below.
  if (mode == IConfiguration::kIndexed) {
    Check(LE::CFileStorageOpener::CreateForLocator(workspace_name_.Get(), properties_.Get(),
                                                   storage.Out()));
  }
  ComPtr<IQuery> query;
  if (share_data_managers_ && storage) {
    const String key = GetSharedIndexKey(workspace_name_.Get(), storage.Get());
    Check(OpenParserWithCachedDataManager(definition, storage.Get(), key.c_str(), query.Out(),
                                          opened->index.Out()));
  } else {
    Check(OpenParserWithOwnDataManager(definition, storage.Get(), /*preload=*/false, query.Out(),
                                       opened->index.Out()));
  }
  const ComPtr<IParserQuery> parser = query.As<IParserQuery>();
  if (!parser) throw StatusError{E_NOINTERFACE};
  return parser;
}

// ---- What follows from them --------------------------------------------------------------------

void OrimundLocator::ReadInputs(IParserQuery* parser, OpenedLocator* opened) {
  // Objects kept from an earlier opening are used again, with whatever a host has changed in them.
  // ReadReferenceData empties them when the locator has become another one.
  if (!input_fields_) Check(parser->CreateInputFields(input_fields_.Out()));
  if (!default_input_field_) Check(parser->CreateDefaultInputField(default_input_field_.Out()));
  if (!recognized_names_) Check(parser->CreateRecognizedNames(recognized_names_.Out()));
  opened->inputs = input_fields_;
  const auto name_of = [](IField* field, HRESULT (IField::*get)(BSTR*)) {
    BString name;
    Check((field->*get)(name.Out()));
    return name.Str();
  };
  for (const ComPtr<IField>& field : ListFields(input_fields_.Get())) {
    opened->input_names.push_back(name_of(field.Get(), &IField::GetName));
  }
  opened->line_name = name_of(default_input_field_.Get(), &IField::GetName);
  opened->line_alias = name_of(default_input_field_.Get(), &IField::GetAlias);
  // A grammar may also read the whole address twice.
  ComPtr<IXMLDOMNode> document, field;
  Check(opened->definition->GetDocument(document.Out()));
  // Looks for one reference to a field other than the default input. If that is called Line, a
  // field_ref to Line does not count, but one to City sets reads_fields. Without a default input
  // any field_ref counts, as the comparison with nothing is false.
  Check(
      document->selectSingleNode(u"locators/locator/grammar/multiline_grammar//field_ref"
                                 u"[not(@ref = /locators/locator/inputs/default_input/@name)]",
                                 field.Out()));
  opened->reads_fields = static_cast<bool>(field);
}

void OrimundLocator::ApplyMemoryLimit(IPropertySet* settings, IQuery* parser) {
  if (memory_limit_ < 1) {
    const uint64_t bytes = GetRuntimeMemoryLimit(settings);
    // Bytes become units of 1024, capped to fit the signed member: 536870912 bytes give 524288,
    // while 4 TiB would give 4294967296 and is cut to 2147483647. Fewer than 1024 bytes give 0,
    // which is worked out again at the next opening.
    memory_limit_ = static_cast<int32_t>(std::min<uint64_t>(bytes >> 10, INT32_MAX));
  }
  // A definition without an index takes no memory for one.
  parser->SetMemoryBudget(static_cast<uint32_t>(memory_limit_));
}

}  // namespace Vrel
