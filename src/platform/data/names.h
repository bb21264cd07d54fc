// Names of workspaces and datasets: they say where something is without opening it.
//
//   ComPtr<IWorkspaceName> name = CreateObject<IWorkspaceName>(kWorkspaceNameClass);
//   name->PutFactory(u"vrelTassvirn.ShapefileWorkspaceFactory");
//   name->PutPath(u"/data/streets");
//   ComPtr<IUnknown> workspace;
//   HRESULT hr = name.As<IName>()->Open(workspace.Out());
#ifndef PLATFORM_DATA_NAMES_H_
#define PLATFORM_DATA_NAMES_H_

#include <optional>
#include <vector>

#include "platform/com/com.h"
#include "platform/core/text.h"

namespace Vrel {

struct IClassIdentifier;  // platform/data/arrays.h
struct IPropertySet;      // platform/data/property_set.h
struct Author;            // platform/system/privacy.h

// Something that can be opened. Answered by workspace names, dataset names and server connections.
struct IName : IUnknown {
  static constexpr GUID kIid = Uuid("4BA33331-D55F-11D1-8882-0000F877762D");
  virtual HRESULT PutNameString(const char16_t* text) = 0;  // free text, such as "Geocoding"
  virtual HRESULT GetNameString(BSTR* out) = 0;
  virtual HRESULT Open(IUnknown** out) = 0;  // the thing itself; never success with null
};

// ---- Workspaces --------------------------------------------------------------------------------

inline constexpr GUID kWorkspaceNameClass = Uuid("5A350011-E371-11D1-AA82-00C04FA33A15");
// The object is also IWorkspaceNameInit, IName, IClone and IPersistStream.
struct IWorkspaceName : IUnknown {
  static constexpr GUID kIid = Uuid("FADD975C-E36F-11D1-AA81-00C04FA33A15");
  virtual HRESULT GetPath(BSTR* out) = 0;  // as given
  virtual HRESULT PutPath(const char16_t* path) = 0;
  virtual HRESULT GetFactoryProgId(BSTR* out) = 0;  // leads back to the class
  // A programmatic identifier, or a class identifier as text.
  virtual HRESULT PutFactory(const char16_t* class_text) = 0;
  virtual HRESULT GetFactoryClass(IClassIdentifier** out) = 0;
  virtual HRESULT PutConnectionProperties(IPropertySet* properties) = 0;  // keeps a copy
  // A copy; a name made from a path answers DATABASE = the path.
  virtual HRESULT GetConnectionProperties(IPropertySet** out) = 0;
  // 0 folder, 1 local database, 2 enterprise database: from the factory, without opening. Fails for
  // an unknown factory.
  virtual HRESULT GetType(int32_t* out) = 0;
};
struct IWorkspaceName2 : IWorkspaceName {
  static constexpr GUID kIid = Uuid("05FC30E9-3007-11D4-8140-00C04F686238");
  using Extends = IWorkspaceName;
  // The connection properties as WriteConnectionText writes them.
  virtual HRESULT GetConnectionText(BSTR* out) = 0;
};
struct IWorkspaceNameInit : IUnknown {
  static constexpr GUID kIid = Uuid("5A35000F-E371-11D1-AA82-00C04FA33A15");
  // Nothing is opened. `path` may be empty, `properties` null; `factory` is an IWorkspaceFactory
  // that tells its class by IClassID.
  virtual HRESULT Init(const char16_t* path, IPropertySet* properties, IUnknown* factory) = 0;
};

// ---- Datasets ----------------------------------------------------------------------------------

// All are also IName and IClone (equal by workspace and name), those of tables IMetadata.
inline constexpr GUID kTableNameClass = Uuid("06783DB1-E5EE-11D1-B0A2-0000F8780820");
inline constexpr GUID kFeatureClassNameClass = Uuid("198846D0-CA42-11D1-AA7C-00C04FA33A15");
inline constexpr GUID kContainerNameClass = Uuid("198846CF-CA42-11D1-AA7C-00C04FA33A15");
inline constexpr GUID kFolderContainerNameClass = Uuid("1E921C72-122F-11D3-9F31-00C04F79927C");

struct IDatasetName : IUnknown {
  static constexpr GUID kIid = Uuid("89E75917-C287-11D1-AA77-00C04FA33A15");
  virtual HRESULT GetName(BSTR* out) = 0;
  virtual HRESULT PutName(const char16_t* name) = 0;
  virtual HRESULT GetWorkspaceName(IWorkspaceName** out) = 0;  // may be null
  virtual HRESULT PutWorkspaceName(IWorkspaceName* name) = 0;
};
// Answered by stored tables too, so that a caller takes a table or its name.
struct ITableName : IDatasetName {
  static constexpr GUID kIid = Uuid("62EE07D6-09C4-11D4-A05E-00C04F6BDD84");
  using Extends = IDatasetName;
};
// Answering this interface means "is a feature class".
struct IFeatureClassName : IUnknown {
  static constexpr GUID kIid = Uuid("3C5BBE8F-C9C3-11D1-AA7C-00C04FA33A15");
  virtual HRESULT GetContainer(IDatasetName** out) = 0;  // may be null
  // In a folder, container C is the file C.gpkg and the dataset a table in it; elsewhere it is kept
  // and ignored.
  virtual HRESULT PutContainer(IDatasetName* container) = 0;
  virtual HRESULT GetShapeFieldName(BSTR* out) = 0;
  virtual HRESULT PutShapeFieldName(const char16_t* name) = 0;
};
// A mark: the container is a folder.
struct IFolderContainerName : IUnknown {
  static constexpr GUID kIid = Uuid("DE61A108-0E08-11D3-9F31-00C04F79927C");
};

// ---- Connection texts --------------------------------------------------------------------------

// Connection properties as one line that can be stored: "DATABASE=/data/a.gpkg;USER=anna". A value
// that holds ";" or "(" stands in one more pair of parentheses, unbalanced ones fail; numbers and
// arrays have the form of VariantToDisplayText. A PASSWORD becomes an ENCRYPTED_PASSWORD, or is
// left out when there is no key to encrypt it.
HRESULT WriteConnectionText(IPropertySet* properties, BSTR* out);
// Reads that back into a new set, in which the password is still encrypted.
HRESULT ReadConnectionText(const char16_t* text, IPropertySet** out);
// A connection file: lines of KEY=VALUE in UTF-8, blank ones skipped; all values are texts. E_FAIL
// for any other file. `by` as ReadWholeFile has it.
HRESULT ReadConnectionFile(const char16_t* path, IPropertySet** out);
HRESULT ReadConnectionFile(const char16_t* path, IPropertySet** out, std::vector<Author>* by);

// To whom a login belongs: on one server, another path may be that of somebody else.
inline String OwnerOfLogin(std::u16string_view address) { return String(Trim(address)); }
// Where the password of a connection can go, a line each: URL, restUrl and TokenServiceUrl. The last two are the first
// one when they are missing. None for a database. Earlier versions stored passwords for whole servers: those `of` tells.
std::optional<String> AddressesOfConnection(IPropertySet* properties,
                                            String (*of)(std::u16string_view) = OwnerOfLogin);

// PASSWORD becomes ENCRYPTED_PASSWORD, for a set that will be stored. Without a usable key it
// fails. That of a server belongs to its AddressesOfConnection.
HRESULT HidePassword(IPropertySet* properties);
// ENCRYPTED_PASSWORD becomes PASSWORD again. One of another user or for another server cannot be
// decrypted: it stays as it is and gives E_FAIL.
HRESULT OpenPassword(IPropertySet* properties);
// The properties of a connection in a stream, where the password is encrypted, and back.
HRESULT SaveConnection(IStream* stream, IPropertySet* properties);
HRESULT LoadConnection(IStream* stream, IPropertySet** out);

}  // namespace Vrel

#endif  // PLATFORM_DATA_NAMES_H_
