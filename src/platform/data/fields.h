// Descriptions of table fields.
//
//   ComPtr<IFieldsEdit> fields = NewFields();
//   fields->AddField(NewField(u"Name", kFieldText, 40).Get());
//   int32_t at = FindField(fields.Get(), u"name");                        // 0
//
// Fields and collections also answer IClone (equal by all they hold) and IPersistStream. No locks:
// many threads may read, or one may write. A table hands out one shared collection: clone it before
// you change it.
#ifndef PLATFORM_DATA_FIELDS_H_
#define PLATFORM_DATA_FIELDS_H_

#include "platform/com/com.h"
#include "platform/core/text.h"

namespace Vrel {

struct IGeometryDefinition;  // platform/geometry/geometry.h
struct ISpatialReference;

enum FieldType : int32_t {    //  variant                  column
  kFieldInt16 = 0,            //  VT_I2                    SMALLINT
  kFieldInt32 = 1,            //  VT_I4                    MEDIUMINT
  kFieldFloat = 2,            //  VT_R4                    FLOAT
  kFieldDouble = 3,           //  VT_R8                    DOUBLE
  kFieldText = 4,             //  VT_BSTR                  TEXT(n), TEXT for a length below 1
  kFieldDate = 5,             //  VT_DATE                  DATETIME, "2024-02-29T12:00:00.000Z"
  kFieldIdentifier = 6,       //  VT_I4                    INTEGER PRIMARY KEY
  kFieldGeometry = 7,         //  VT_UNKNOWN, IGeometry    by the geometry definition
  kFieldBinary = 8,           //  VT_UNKNOWN, IMemoryBlob  BLOB
  kFieldDescribed = 9,        //  VT_EMPTY                 never stored
  kFieldIdentifierText = 10,  //  VT_BSTR                  TEXT(38), reads back as kFieldText
};
// The kind of a field's values; VT_EMPTY for an unknown type.
uint16_t VariantTypeOfField(int32_t type);

inline constexpr GUID kFieldClass = Uuid("F94F7534-9FDF-11D0-BEC7-00805F7C4268");
struct IField : IUnknown {
  static constexpr GUID kIid = Uuid("FCB01CB3-9F0B-11D0-BEC7-00805F7C4268");
  virtual HRESULT GetName(BSTR* out) = 0;
  // A second name under which a request may carry the value; may be empty. Stored columns: the
  // name.
  virtual HRESULT GetAlias(BSTR* out) = 0;
  virtual HRESULT GetType(int32_t* out) = 0;
  // In characters. Callers cut texts to it: a stored text column without limit reports 65535.
  virtual HRESULT GetLength(int32_t* out) = 0;
  virtual HRESULT IsNullable(VARIANT_BOOL* out) = 0;
  virtual HRESULT GetGeometryDefinition(IGeometryDefinition** out) = 0;  // may be null
  virtual HRESULT GetVariantType(uint16_t* out) = 0;
  virtual HRESULT IsEditable(VARIANT_BOOL* out) = 0;
  virtual HRESULT IsRequired(VARIANT_BOOL* out) = 0;
};
// A new field has empty texts and length 0, accepts null, is editable and not required.
struct IFieldEdit : IField {
  static constexpr GUID kIid = Uuid("300AA631-B207-11D0-BECA-00805F7C4268");
  using Extends = IField;
  virtual HRESULT PutName(const char16_t* name) = 0;
  virtual HRESULT PutAlias(const char16_t* alias) = 0;  // null: empty
  virtual HRESULT PutType(int32_t type) = 0;            // kFieldIdentifier makes it not editable
  virtual HRESULT PutLength(int32_t characters) = 0;    // below 1: no limit
  virtual HRESULT PutPrecision(int32_t digits) = 0;     // kept and copied, read by nobody
  virtual HRESULT PutScale(int32_t digits) = 0;         // the same
  virtual HRESULT PutNullable(VARIANT_BOOL flag) = 0;
  virtual HRESULT PutGeometryDefinition(IGeometryDefinition* definition) = 0;  // null allowed
  virtual HRESULT PutEditable(VARIANT_BOOL flag) = 0;
  virtual HRESULT PutRequired(VARIANT_BOOL flag) = 0;
};

inline constexpr GUID kFieldsClass = Uuid("F94F7535-9FDF-11D0-BEC7-00805F7C4268");
struct IFields : IUnknown {
  static constexpr GUID kIid = Uuid("6B2072E3-23F7-11D1-89D8-006097AFF44E");
  virtual HRESULT GetCount(int32_t* out) = 0;
  // The live field, not a copy.
  virtual HRESULT GetField(int32_t index, IField** out) = 0;
  // Without letter case, if none has just this name; the first of several. -1 with S_OK when absent.
  virtual HRESULT FindField(const char16_t* name, int32_t* out) = 0;
  virtual HRESULT FindFieldByAlias(const char16_t* alias, int32_t* out) = 0;
};
struct IFieldsEdit : IFields {
  static constexpr GUID kIid = Uuid("6B2072E4-23F7-11D1-89D8-006097AFF44E");
  using Extends = IFields;
  virtual HRESULT AddField(IField* field) = 0;  // at the end; two fields may share a name
};

// ---- Short ways for C++ callers; the makers throw std::bad_alloc ------------------------------

ComPtr<IFieldEdit> NewField(const char16_t* name, int32_t type, int32_t length = 0);
// A text of a request. The whole address has the length 100 and is required.
ComPtr<IFieldEdit> NewInputField(const char16_t* name, const char16_t* alias, int32_t length = 100,
                                 bool is_required = true);
// For shapes of an IGeometry::Type.
ComPtr<IFieldEdit> NewShapeField(const char16_t* name, int32_t type, ISpatialReference* reference);
// `joined`: the fields of a joined query, named "Table.Column". FindField then also takes the bare
// column.
ComPtr<IFieldsEdit> NewFields(bool joined = false);
// -1 for an absent name, for null and when the collection fails. `Owner` is whatever has a
// FindField: fields, tables, cursors.
template <class Owner>
int32_t FindField(Owner* owner, const char16_t* name) {
  int32_t at = -1;
  return owner && owner->FindField(name, &at) == S_OK ? at : -1;
}

// Lists of fields as one text, with commas between the names. A name with a comma, a quote or an
// outer blank stands in double quotes, inner ones doubled: `Id,"Street, No.",City`.
String ListedName(std::u16string_view name);
// The names, an empty one for nothing between two commas; none for an empty text. Quotes that are
// not around a whole name belong to it, and so do blanks.
StringArray ReadNameList(std::u16string_view text);

}  // namespace Vrel

#endif  // PLATFORM_DATA_FIELDS_H_
