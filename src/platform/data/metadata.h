// Metadata: the XML document that describes a dataset, and property sets that are XML documents.
//
//   ComPtr<IPropertySet> metadata;
//   if (HRESULT hr = table.As<IMetadata>()->GetMetadata(metadata.Out()); Failed(hr)) return hr;
//   metadata->SetProperty(u"Vrel/RematchLocator/CLSID", Variant(clsid));
//   return table.As<IMetadata>()->PutMetadata(metadata.Get());            // counts from here on
#ifndef PLATFORM_DATA_METADATA_H_
#define PLATFORM_DATA_METADATA_H_

#include "platform/com/com.h"
#include "platform/data/property_set.h"

namespace Vrel {

struct IWorkspace;
struct IXMLDOMDocument;
struct IXMLDOMNode;

// ---- Documents as property sets ----------------------------------------------------------------

// An XML document that is also an IPropertySet, with the two interfaces below and IClone. A new one
// holds the empty element "metadata".
//
// Properties are elements. A path is their names below the top element, joined by "/"; "N[0]" and
// "N[1]" are the first and second element of one name, "N" is the first. Names count letter case.
//   GetProperty     the element's own text, without that of elements in it. When the path ends in a
//                   plain name that several elements have: an array of all their texts.
//   SetProperty     makes missing elements of the path, "N[1]" too when there is one N. The value
//                   becomes text; elements in it stay.
//   RemoveProperty  the element with all that it holds.
// The other members of IPropertySet, but for IsEqual, are E_NOTIMPL.
inline constexpr GUID kXmlPropertySetClass = Uuid("99F50761-C137-11D2-9F83-00C04F8ED211");
struct IXmlPropertySet : IUnknown {
  static constexpr GUID kIid = Uuid("1E53DEAB-1808-4E27-9B6F-34BB746302D0");
  // The document itself: what is changed there is changed here.
  virtual HRESULT GetDocument(IXMLDOMDocument** out) = 0;
  // Its top element; S_FALSE and null once that was removed.
  virtual HRESULT GetRoot(IXMLDOMNode** out) = 0;
};

struct IXmlPropertySetText : IUnknown {
  static constexpr GUID kIid = Uuid("01700025-EF62-47E3-BD1E-7A47D0696541");
  enum Mode : int32_t {
    kSet = 0,      // as SetProperty
    kReplace = 1,  // the elements in it go
    kAdd = 3,      // one more element of that name
  };
  // Replaces the document by another one. Bad XML fails and changes nothing.
  virtual HRESULT LoadText(const char16_t* text) = 0;
  // Markup of an element; of the whole document, white space included, for an empty path.
  virtual HRESULT GetText(const char16_t* path, BSTR* out) = 0;
  virtual HRESULT SetElement(const char16_t* path, const VARIANT& value, int32_t mode) = 0;
};

// Elements that carry an attribute, by which a list of properties is found again in order.
struct IXmlPropertySetTags : IUnknown {
  static constexpr GUID kIid = Uuid("121BD4BC-2508-11D3-A641-0008C7D3AE50");
  // Arrays as in IPropertySet::GetAllProperties, one entry for each element whose attribute is
  // `tag`. Names are whole paths without "[n]", so the items of a list share one.
  virtual HRESULT FindTagged(const char16_t* attribute, const char16_t* tag, VARIANT* names,
                             VARIANT* values) = 0;
  virtual HRESULT TagElement(const char16_t* path, const char16_t* attribute,
                             const char16_t* tag) = 0;
};

// ---- Metadata of datasets ----------------------------------------------------------------------

// Answered by stored tables and their names, and by the library's locator names.
struct IMetadata : IUnknown {
  static constexpr GUID kIid = Uuid("5DE04A82-24E4-11D3-A641-0008C7D3AE50");
  virtual HRESULT GetMetadata(IPropertySet** out) = 0;  // a copy, or a new document
  virtual HRESULT PutMetadata(IPropertySet* metadata) = 0;
  virtual HRESULT Synchronize() = 0;  // nothing to do for tables
};
// Answered by the library's locator names.
struct IMetadataEdit : IUnknown {
  static constexpr GUID kIid = Uuid("97FDB978-62A4-49C5-8252-B07837B33EE9");
  virtual HRESULT CanEdit(VARIANT_BOOL* out) = 0;
};

inline constexpr HRESULT kNoMetadata = static_cast<HRESULT>(0x80070002);

// Answered by workspaces. A GeoPackage keeps the documents in a table of its own. In a folder those
// of tables are in the tables' files, and that of the locator N is its definition N.loc.xml.
struct IWorkspaceMetadata : IUnknown {
  static constexpr GUID kIid = Uuid("C2B10C03-24F7-11D3-A641-0008C7D3AE50");
  enum DatasetType : int32_t { kTable = 10, kLocator = 24 };
  // kNoMetadata when there is no document; any other failure means that it cannot be read.
  virtual HRESULT ReadMetadata(int32_t type, const char16_t* name, IPropertySet** out) = 0;
  virtual HRESULT StoreMetadata(int32_t type, const char16_t* name, IPropertySet* metadata) = 0;
};
struct IWorkspaceMetadataFlag : IUnknown {
  static constexpr GUID kIid = Uuid("7270E476-9F03-49D0-817D-552AAE8F441C");
  virtual HRESULT CanEditMetadata(int32_t type, const char16_t* name, VARIANT_BOOL* out) = 0;
};

// For the datasets of a GeoPackage that are no tables. A missing document is success.
namespace GdbCoreUtil {
HRESULT DeleteUserMetadata(IWorkspace* workspace, const char16_t* name, int32_t type);
}  // namespace GdbCoreUtil

// ---- What fills metadata -----------------------------------------------------------------------

// Metadata need no synchronizing here: NeedsFirstFilling answers false, the others do nothing.
inline constexpr GUID kMetadataSynchronizerClass = Uuid("7002C8B6-1D00-11D3-A63B-0008C7D3AE50");
struct IMetadataSynchronizer : IUnknown {
  static constexpr GUID kIid = Uuid("7002C8B5-1D00-11D3-A63B-0008C7D3AE50");
  virtual HRESULT NeedsFirstFilling(IPropertySet* metadata, VARIANT_BOOL* out) = 0;
  virtual HRESULT Synchronize(IPropertySet* metadata) = 0;
  virtual HRESULT Fill(IPropertySet* metadata) = 0;
};

inline constexpr GUID kMetadataValueWriterClass = Uuid("C10124EE-3648-445E-A16B-9D2755FBD690");
struct IMetadataValueWriter : IUnknown {
  static constexpr GUID kIid = Uuid("6A07CA46-9575-4CFC-A0D4-F2C8F9D30569");
  // An element of that name below the top one: "GeometryType" with a text, "SpatialReference" with
  // a spatial reference or geometry definition, of which the definition text is written.
  virtual HRESULT WriteValue(IXmlPropertySetTags* metadata, const char16_t* name,
                             const VARIANT& value) = 0;
};

}  // namespace Vrel

#endif  // PLATFORM_DATA_METADATA_H_
