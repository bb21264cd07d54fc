/*
 * Objects that hold where a workspace or a dataset is and open it on request. A dataset name holds
 * a workspace name, and a feature class name may hold a container's name as well. Opening a table
 * goes down this chain: OpenContainer opens the workspace name, which asks its factory, and the
 * result is asked for the table. Copying, comparing and saving descend into the nested names in
 * the same way. The rows at the end let each class be created by its identifier.
 */
#include "platform/data/names.h"

#include "platform/com/class_table.h"
#include "platform/com/value_object.h"
#include "platform/core/path.h"
#include "platform/core/saved_objects.h"
#include "platform/core/values.h"
#include "platform/data/arrays.h"
#include "platform/data/metadata.h"
#include "platform/data/property_set.h"
#include "platform/data/store.h"
#include "platform/data/tables.h"
#include "platform/data/workspace.h"
#include "platform/system/privacy.h"

namespace Vrel {

namespace {

constexpr const char16_t* kDatabase = u"DATABASE";

// ---- Workspace names ---------------------------------------------------------------------------

// The path is the property DATABASE, so the two never differ.
class CWorkspaceName final
    : public ValueObject<CWorkspaceName, IWorkspaceName2, IWorkspaceNameInit, IName> {
 public:
  static constexpr GUID kClass = kWorkspaceNameClass;

  HRESULT PutNameString(const char16_t* text) override { return TakeIn(text, &name_string_); }
  HRESULT GetNameString(BSTR* out) override { return HandOut(name_string_, out); }
  HRESULT Open(IUnknown** out) override {
    return GuardOut(out, [&] {
      // Puts the origin kept in file_ in force until the workspace is open, in place of the one
      // current for the caller. It has to stand before the calls that open.
      const OnBehalfOf by(file_);
      ComPtr<IWorkspaceFactory> factory;
      ComPtr<IPropertySet> properties;
      ComPtr<IWorkspace> workspace;
      Check(CreateWorkspaceFactory(factory_, factory.Out()));
      Check(GetConnectionProperties(properties.Out()));
      Check(factory->OpenFromProperties(properties.Get(), 0, workspace.Out()));
      return workspace ? workspace.CopyTo(out) : E_FAIL;
    });
  }

  HRESULT GetPath(BSTR* out) override {
    return Guard([&] { return HandOut(Path(), out); });
  }
  HRESULT PutPath(const char16_t* path) override {
    // Changes this one property only; a user or other connection properties stay as they are.
    return Guard([&] { return properties_->SetProperty(kDatabase, Variant(ViewOf(path))); });
  }
  HRESULT GetFactoryProgId(BSTR* out) override {
    return GuardOut(out, [&] {
      if (factory_.IsZero()) return E_FAIL;
      // A class without a name is named by its identifier, which leads back as well.
      return ProgIDFromCLSID(factory_, out) == S_OK ? S_OK : HandOut(GuidToText(factory_), out);
    });
  }
  // Text that begins with a brace is read as a class identifier, any other as a programmatic one.
  // When it cannot be resolved, the former factory stays. Whether the class is a workspace factory
  // shows only in GetType or Open.
  HRESULT PutFactory(const char16_t* class_text) override {
    if (!class_text) return E_INVALIDARG;
    GUID clsid;
    HRESULT hr = *class_text == u'{' ? CLSIDFromString(class_text, &clsid)
                                     : CLSIDFromProgID(class_text, &clsid);
    if (Succeeded(hr)) factory_ = clsid;
    return hr;
  }
  HRESULT GetFactoryClass(IClassIdentifier** out) override {
    return GuardOut(
        out, [&] { return factory_.IsZero() ? E_FAIL : NewClassIdentifier(factory_).CopyTo(out); });
  }
  // Replaces the path too, since that is part of the set: after properties without DATABASE,
  // GetPath answers an empty text. The old set is let go only once the copy has succeeded.
  HRESULT PutConnectionProperties(IPropertySet* properties) override {
    return Guard([&] {
      ComPtr<IPropertySet> copy;
      Check(CopyPropertySet(properties, copy.Out()));
      properties_ = std::move(copy);
    });
  }
  HRESULT GetConnectionProperties(IPropertySet** out) override {
    return CopyPropertySet(properties_.Get(), out);
  }
  HRESULT GetType(int32_t* out) override {
    if (!out) return E_POINTER;
    *out = 0;
    // The type is asked of a newly created factory, so the path need not exist.
    ComPtr<IWorkspaceFactory> factory;
    HRESULT hr = CreateWorkspaceFactory(factory_, factory.Out());
    return Failed(hr) ? hr : factory->GetType(out);
  }
  HRESULT GetConnectionText(BSTR* out) override {
    return WriteConnectionText(properties_.Get(), out);
  }

  // Everything is prepared in local variables and taken over at the end, so a failed call leaves
  // the name as it was.
  HRESULT Init(const char16_t* path, IPropertySet* properties, IUnknown* factory) override {
    ComPtr<IClassID> factory_class = QueryFor<IClassID>(factory);
    if (!factory_class) return E_INVALIDARG;
    return Guard([&] {
      GUID clsid;
      ComPtr<IPropertySet> copy = NewPropertySet();
      Check(factory_class->GetClassID(&clsid));
      if (properties) Check(CopyPropertySet(properties, copy.Out()));
      // Set after the copy, so that the path wins: "/data/a" replaces a DATABASE of "/data/b" in
      // the properties, while an empty path leaves "/data/b" standing.
      if (!ViewOf(path).empty()) Check(copy->SetProperty(kDatabase, Variant(path)));
      factory_ = clsid;
      properties_ = std::move(copy);
      return S_OK;
    });
  }

  // The set is copied and not shared; otherwise PutPath on a clone would move the original too.
  // The origin in file_ goes along, so the clone opens under the same one.
  void CopyFrom(const CWorkspaceName& other) {
    Check(PutConnectionProperties(other.properties_.Get()));
    name_string_ = other.name_string_;
    factory_ = other.factory_;
    file_ = other.file_;
  }
  // Do both lead to one workspace, as the same user? Spellings of one path are one.
  bool Equals(const CWorkspaceName& other) const {
    // The name string and file_ do not count.
    return factory_ == other.factory_ && SameContent(Comparable().Get(), other.Comparable().Get());
  }
  // Saved: factory, name string, properties.
  void SaveContent(IStream* stream) const {
    // LoadContent reads in this same order; a change to one needs the same change in the other.
    // The origin in file_ is not written, so a loaded name has the one that was current when the
    // object was made.
    SaveNumber(stream, factory_);
    Check(WriteString(stream, name_string_));
    Check(SaveConnection(stream, properties_.Get()));
  }
  void LoadContent(IStream* stream) {
    factory_ = LoadNumber<GUID>(stream);
    Check(ReadString(stream, &name_string_));
    Check(LoadConnection(stream, properties_.Out()));
  }

 private:
  String Path() const {
    Variant path;
    return properties_->GetProperty(kDatabase, path.Out()) == S_OK ? ToText(path) : String();
  }

  // Works on a copy, so GetPath still answers the path as it was given. DATABASE is set in every
  // case, which makes a set without it equal to one where it is empty.
  ComPtr<IPropertySet> Comparable() const {
    ComPtr<IPropertySet> set;
    Check(CopyPropertySet(properties_.Get(), set.Out()));
    FileSystemPath path(Path());
    if (path.GetName().empty()) path = FileSystemPath(path.GetPath(false));  // "/data/" is "/data"
    Check(set->SetProperty(kDatabase, Variant(path.Text())));
    return set;
  }

  // All zero means that no factory is known; GetFactoryProgId and GetFactoryClass then give
  // E_FAIL.
  GUID factory_;
  String name_string_;
  ComPtr<IPropertySet> properties_ = NewPropertySet();  // DATABASE is the path
  NamedBy file_ = OnBehalfOf::Current();                // where the path stands
};

// ---- Names of tables, feature classes and containers -------------------------------------------

// The base of dataset names. `Faces` begins with the interface that gives name and workspace.
template <class Self, class... Faces>
class DatasetName : public ValueObject<Self, Faces..., IName> {
 public:
  HRESULT PutNameString(const char16_t* text) override { return TakeIn(text, &name_string_); }
  HRESULT GetNameString(BSTR* out) override { return HandOut(name_string_, out); }

  HRESULT GetName(BSTR* out) override { return HandOut(name_, out); }
  HRESULT PutName(const char16_t* name) override { return TakeIn(name, &name_); }
  HRESULT GetWorkspaceName(IWorkspaceName** out) override { return workspace_.CopyTo(out); }
  HRESULT PutWorkspaceName(IWorkspaceName* name) override { return TakeIn(name, &workspace_); }

  // The workspace name is cloned, so that a new path in the copy does not reach the original. This
  // comes before the assignments: if cloning fails, nothing has changed. CloneObject gives success
  // and null for null, so a missing workspace name is no failure.
  void CopyFrom(const Self& other) {
    ComPtr<IUnknown> workspace;
    Check(CloneObject(other.workspace_.Get(), workspace.Out()));
    name_string_ = other.name_string_;
    name_ = other.name_;
    workspace_ = workspace.As<IWorkspaceName>();
  }
  // "Roads" and "ROADS" in one workspace are equal. The name string does not count.
  bool Equals(const Self& other) const {
    return CompareNoCase(name_, other.name_) == 0 &&
           SameContent(workspace_.Get(), other.workspace_.Get());
  }
  // Saved: name string, name, workspace name.
  void SaveContent(IStream* stream) const {
    Check(WriteString(stream, name_string_));
    Check(WriteString(stream, name_));
    Check(SaveObject(stream, workspace_.Get(), false));
  }
  void LoadContent(IStream* stream) {
    Check(ReadString(stream, &name_string_));
    Check(ReadString(stream, &name_));
    Check(LoadObject(stream, IWorkspaceName::kIid, reinterpret_cast<void**>(workspace_.Out())));
  }

 protected:
  String name_string_;
  String name_;
  ComPtr<IWorkspaceName> workspace_;
};

// Opens the workspace that holds a container's datasets: in a folder the container's own file.
ComPtr<IUnknown> OpenContainer(IWorkspaceName* workspace, IDatasetName* container) {
  const ComPtr<IName> name = QueryFor<IName>(workspace);
  if (!name) throw StatusError{E_FAIL};
  int32_t type = kFolderWorkspace;
  ComPtr<IUnknown> around;
  // Asked before opening, so an unknown factory fails here already.
  Check(workspace->GetType(&type));
  // A folder is opened even when only a file in it is wanted, because the next steps take the
  // origin from the opened folder.
  Check(name->Open(around.Out()));
  // Outside a folder the container does not change what is opened: the workspace itself is the
  // answer.
  if (!container || type != kFolderWorkspace) return around;
  // Has to live until OpenFromPath returns, so that the container's file is opened under the
  // origin of its folder.
  const OnBehalfOf by(NamerOf(around.As<IDataset>().Get()));
  BString folder, file;
  Check(workspace->GetPath(folder.Out()));
  Check(container->GetName(file.Out()));
  // The name becomes part of a path below. One with a separator in it would lead to another
  // folder.
  if (!FileSystemPath::IsPlainName(file)) throw StatusError{E_INVALIDARG};
  ComPtr<IWorkspaceFactory> factory;
  ComPtr<IWorkspace> opened;
  Check(CreateInstance(kFileWorkspaceFactoryClass, factory.Out()));
  // The ending is added in every case: in "/data" the container "City" is "/data/City.gpkg", and
  // "City.gpkg" would be "/data/City.gpkg.gpkg".
  Check(factory->OpenFromPath(JoinPath(folder, file.Str() + u".gpkg").c_str(), 0, opened.Out()));
  return opened;
}

template <class Self, class... Faces>
class TableNameBase : public DatasetName<Self, ITableName, ISQLPrivilege, IMetadata, Faces...> {
 public:
  HRESULT Open(IUnknown** out) override {
    return GuardOut(out, [&] {
      // Self supplies Container() without a virtual call. A plain table gives null there and is
      // looked up in the workspace itself, a feature class in its container's file if the
      // workspace is a folder.
      const auto store =
          OpenContainer(this->workspace_.Get(), static_cast<Self*>(this)->Container())
              .template As<ITableStore>();
      ComPtr<ITable> table;
      // The workspace did open, but it is not one that stores tables.
      if (!store) return E_NOINTERFACE;
      Check(store->OpenTable(this->name_.c_str(), table.Out()));
      return table ? table.CopyTo(out) : E_FAIL;
    });
  }

  // The rights and the metadata of the table itself.
  HRESULT GetPrivileges(int32_t* out) override {
    if (!out) return E_POINTER;
    *out = 0;
    // The table is opened anew for each such question and the result is not kept, so callers with
    // several questions do better to open it once themselves.
    return AskTable<ISQLPrivilege>([&](auto& table) { return table.GetPrivileges(out); });
  }
  HRESULT Grant(const char16_t* user, int32_t bits, VARIANT_BOOL with_grant) override {
    return AskTable<ISQLPrivilege>(
        [&](auto& table) { return table.Grant(user, bits, with_grant); });
  }
  HRESULT Revoke(const char16_t* user, int32_t bits) override {
    return AskTable<ISQLPrivilege>([&](auto& table) { return table.Revoke(user, bits); });
  }
  HRESULT GetMetadata(IPropertySet** out) override {
    return GuardOut(out, [&] {
      return AskTable<IMetadata>([&](auto& table) { return table.GetMetadata(out); });
    });
  }
  HRESULT PutMetadata(IPropertySet* metadata) override {
    return AskTable<IMetadata>([&](auto& table) { return table.PutMetadata(metadata); });
  }
  // The name keeps no metadata of its own that could fall behind the table's.
  HRESULT Synchronize() override { return S_OK; }

 private:
  template <class Face, class Question>
  HRESULT AskTable(Question question) {
    // Holds the table until the question is answered. A failure to open it is passed on as the
    // answer.
    ComPtr<IUnknown> table;
    if (HRESULT hr = Open(table.Out()); Failed(hr)) return hr;
    ComPtr<Face> face = table.As<Face>();
    return face ? question(*face) : E_NOINTERFACE;
  }
};

class CTableName final : public TableNameBase<CTableName> {
 public:
  static constexpr GUID kClass = kTableNameClass;
  IDatasetName* Container() const { return nullptr; }
};

class CFeatureClassName final : public TableNameBase<CFeatureClassName, IFeatureClassName> {
 public:
  static constexpr GUID kClass = kFeatureClassNameClass;
  // Lent out without a reference of its own; container_ keeps it alive.
  IDatasetName* Container() const { return container_.Get(); }

  HRESULT GetContainer(IDatasetName** out) override { return container_.CopyTo(out); }
  HRESULT PutContainer(IDatasetName* container) override { return TakeIn(container, &container_); }
  HRESULT GetShapeFieldName(BSTR* out) override { return HandOut(shape_field_, out); }
  HRESULT PutShapeFieldName(const char16_t* name) override { return TakeIn(name, &shape_field_); }

  // The container is cloned before the base copies anything, and the base clones the workspace
  // before it assigns. A failed clone of either therefore leaves this name unchanged.
  void CopyFrom(const CFeatureClassName& other) {
    ComPtr<IUnknown> container;
    Check(CloneObject(other.container_.Get(), container.Out()));
    DatasetName::CopyFrom(other);
    container_ = container.As<IDatasetName>();
    shape_field_ = other.shape_field_;
  }
  // The container counts even where Open ignores it, so "Roads" in container A differs from
  // "Roads" in B. The shape field's name does not count.
  bool Equals(const CFeatureClassName& other) const {
    return DatasetName::Equals(other) && SameContent(container_.Get(), other.container_.Get());
  }
  // Saved: as every dataset name, then the container and the shape field's name.
  void SaveContent(IStream* stream) const {
    DatasetName::SaveContent(stream);
    Check(SaveObject(stream, container_.Get(), false));
    Check(WriteString(stream, shape_field_));
  }
  // The base reads its part first, as it was written first; only the order tells the fields apart.
  void LoadContent(IStream* stream) {
    DatasetName::LoadContent(stream);
    Check(LoadObject(stream, IDatasetName::kIid, reinterpret_cast<void**>(container_.Out())));
    Check(ReadString(stream, &shape_field_));
  }

 private:
  ComPtr<IDatasetName> container_;
  String shape_field_;
};

template <class Self, class... Faces>
class ContainerNameBase : public DatasetName<Self, IDatasetName, Faces...> {
 public:
  HRESULT Open(IUnknown** out) override {
    // Passes itself as the container: in a folder this opens its file, elsewhere the workspace.
    // Detach hands the reference on to the caller.
    return GuardOut(out, [&] { *out = OpenContainer(this->workspace_.Get(), this).Detach(); });
  }
};
class CContainerName final : public ContainerNameBase<CContainerName> {
 public:
  static constexpr GUID kClass = kContainerNameClass;
};
// Opens like CContainerName; callers tell the two apart by the additional interface and the class
// identifier.
class CFolderContainerName final
    : public ContainerNameBase<CFolderContainerName, IFolderContainerName> {
 public:
  static constexpr GUID kClass = kFolderContainerNameClass;
};

}  // namespace

// A further class of names needs a row here before it can be created by its identifier.
static const ClassRows class_rows = {
    {kWorkspaceNameClass, CreateComponent<CWorkspaceName>},
    {kTableNameClass, CreateComponent<CTableName>},
    {kFeatureClassNameClass, CreateComponent<CFeatureClassName>},
    {kContainerNameClass, CreateComponent<CContainerName>},
    {kFolderContainerNameClass, CreateComponent<CFolderContainerName>}};

}  // namespace Vrel
