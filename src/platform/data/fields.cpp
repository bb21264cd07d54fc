/*
 * Holds the descriptions of table fields, singly and as ordered lists, and turns lists of names
 * into text and back. A field list keeps references to its fields and finds them by name or alias,
 * reading the texts of this file's own class in place and asking other implementations through
 * their interface. Both classes can be copied, compared, saved to a stream and written as XML;
 * copying and XML reading build the new content aside before it replaces the old. The functions at
 * the end make ready fields for other code and read or write comma-separated names.
 */
#include "platform/data/fields.h"

#include <algorithm>
#include <array>
#include <stdexcept>
#include <vector>

#include "platform/com/class_table.h"
#include "platform/com/value_object.h"
#include "platform/core/saved_objects.h"
#include "platform/core/values.h"
#include "platform/data/arrays.h"
#include "platform/data/condition.h"
#include "platform/data/property_set.h"
#include "platform/geometry/geometry.h"
#include "platform/geoprocessing/values.h"
#include "platform/xml/xml_serializer.h"

namespace Vrel {

namespace {

// The type constants are one unbroken range, and VariantTypeOfField relies on this test before it
// uses a type as an index.
bool IsFieldType(int32_t type) { return type >= kFieldInt16 && type <= kFieldIdentifierText; }

class CField final : public ValueObject<CField, IFieldEdit, IXMLSerialize> {
 public:
  static constexpr GUID kClass = kFieldClass;

  HRESULT GetName(BSTR* out) override { return HandOut(name_, out); }
  HRESULT GetAlias(BSTR* out) override { return HandOut(alias_, out); }
  HRESULT GetType(int32_t* out) override { return HandOut(numbers_.type, out); }
  HRESULT GetLength(int32_t* out) override { return HandOut(numbers_.length, out); }
  HRESULT IsNullable(VARIANT_BOOL* out) override { return HandOut(numbers_.is_nullable != 0, out); }
  HRESULT GetGeometryDefinition(IGeometryDefinition** out) override {
    return definition_.CopyTo(out);
  }
  HRESULT GetVariantType(uint16_t* out) override {
    return HandOut(VariantTypeOfField(numbers_.type), out);
  }
  HRESULT IsEditable(VARIANT_BOOL* out) override { return HandOut(numbers_.is_editable != 0, out); }
  HRESULT IsRequired(VARIANT_BOOL* out) override { return HandOut(numbers_.is_required != 0, out); }

  HRESULT PutName(const char16_t* name) override { return TakeIn(name, &name_); }
  HRESULT PutAlias(const char16_t* alias) override { return TakeIn(alias, &alias_); }
  HRESULT PutType(int32_t type) override {
    if (!IsFieldType(type)) return E_INVALIDARG;
    numbers_.type = type;
    // An identifier starts out as not editable. Changing the type again does not undo this, and a
    // later PutEditable overrides it, so the order of the calls matters.
    if (type == kFieldIdentifier) numbers_.is_editable = 0;
    return S_OK;
  }
  HRESULT PutLength(int32_t characters) override { return TakeIn(characters, &numbers_.length); }
  HRESULT PutPrecision(int32_t digits) override { return TakeIn(digits, &numbers_.precision); }
  HRESULT PutScale(int32_t digits) override { return TakeIn(digits, &numbers_.scale); }
  HRESULT PutNullable(VARIANT_BOOL flag) override {
    return TakeIn(flag != 0, &numbers_.is_nullable);
  }
  HRESULT PutGeometryDefinition(IGeometryDefinition* definition) override {
    return TakeIn(definition, &definition_);
  }
  HRESULT PutEditable(VARIANT_BOOL flag) override {
    return TakeIn(flag != 0, &numbers_.is_editable);
  }
  HRESULT PutRequired(VARIANT_BOOL flag) override {
    return TakeIn(flag != 0, &numbers_.is_required);
  }

  HRESULT Serialize(XmlSerializer* document) override {
    return Guard([&] {
      Check(document->WriteText(u"Name", name_));
      Check(document->WriteText(u"Alias", alias_));
      Numbers numbers = numbers_;
      for (size_t i = 0; i < numbers.All().size(); ++i) {
        Check(document->WriteVariant(kNumberNames[i], Variant(*numbers.All()[i])));
      }
      return document->WriteObject(u"GeometryDefinition", nullptr, definition_.Get());
    });
  }
  // Reads into a new field and assigns it at the end, so a document that fails halfway leaves this
  // one as it was.
  HRESULT Deserialize(XmlSerializer* document) override {
    return Guard([&] {
      const ComPtr<CField> read = MakeObject<CField>();
      Check(document->ReadText(u"Name", &read->name_));
      Check(document->ReadText(u"Alias", &read->alias_));
      for (size_t i = 0; i < read->numbers_.All().size(); ++i) {
        Variant number;
        Check(document->ReadVariant(kNumberNames[i], number.Out()));
        // A value of another variant type is passed over and the default stays: IsNullable, for
        // one, remains 1.
        if (number.Kind() == VT_I4) *read->numbers_.All()[i] = number.Get().lVal;
      }
      if (!IsFieldType(read->numbers_.type)) return E_FAIL;
      ComPtr<IUnknown> definition;
      Check(document->ReadObject(u"GeometryDefinition", nullptr, definition.Out()));
      read->definition_ = definition.As<IGeometryDefinition>();
      // A field may have no geometry definition, but an object of another kind in its place is an
      // error.
      if (definition && !read->definition_) return E_FAIL;
      return Assign(read->Identity());
    });
  }

  const String& Name() const { return name_; }
  const String& Alias() const { return alias_; }

  // The definition is cloned, so that the two fields do not share one that either could change.
  // This comes first because a failing clone must leave the field untouched.
  void CopyFrom(const CField& other) {
    ComPtr<IUnknown> definition;
    Check(CloneObject(other.definition_.Get(), definition.Out()));
    name_ = other.name_;
    alias_ = other.alias_;
    numbers_ = other.numbers_;
    definition_ = definition.As<IGeometryDefinition>();
  }
  bool Equals(const CField& other) const {
    return name_ == other.name_ && alias_ == other.alias_ && numbers_ == other.numbers_ &&
           SameContent(definition_.Get(), other.definition_.Get());
  }
  // Saved: name, alias, seven 32-bit numbers in the order of Numbers, the geometry definition.
  void SaveContent(IStream* stream) const {
    Check(WriteString(stream, name_));
    Check(WriteString(stream, alias_));
    // All gives pointers that can be written through, which a const method cannot get from its own
    // member, hence the copy.
    Numbers numbers = numbers_;
    for (int32_t* number : numbers.All()) SaveNumber(stream, *number);
    Check(SaveObject(stream, definition_.Get(), false));
  }
  void LoadContent(IStream* stream) {
    Check(ReadString(stream, &name_));
    Check(ReadString(stream, &alias_));
    for (int32_t* number : numbers_.All()) *number = LoadNumber<int32_t>(stream);
    // PutType keeps the type within its range; a stream goes past that method, so the test is made
    // again.
    if (!IsFieldType(numbers_.type)) throw StatusError{E_FAIL};
    Check(
        LoadObject(stream, IGeometryDefinition::kIid, reinterpret_cast<void**>(definition_.Out())));
  }

 private:
  struct Numbers {
    int32_t type = kFieldInt16;
    int32_t length = 0;
    int32_t precision = 0;
    int32_t scale = 0;
    int32_t is_nullable = 1;
    int32_t is_editable = 1;
    int32_t is_required = 0;
    bool operator==(const Numbers&) const = default;
    // This order is the saved form and also pairs the numbers with kNumberNames. A number put in
    // between would shift the later ones in streams saved before.
    std::array<int32_t*, 7> All() {
      return {&type, &length, &precision, &scale, &is_nullable, &is_editable, &is_required};
    }
  };

  // Entry i names the number that All gives at i, so the two lists must change together.
  static constexpr const char16_t* kNumberNames[] = {
      u"Type", u"Length", u"Precision", u"Scale", u"IsNullable", u"IsEditable", u"IsRequired"};

  String name_;
  String alias_;
  Numbers numbers_;
  ComPtr<IGeometryDefinition> definition_;
};

class CFields final : public ValueObject<CFields, IFieldsEdit, IXMLSerialize> {
 public:
  static constexpr GUID kClass = kFieldsClass;

  // The default lets a list be made without arguments, as Deserialize does before it reads the
  // flag.
  explicit CFields(bool joined = false) : joined_(joined) {}

  HRESULT GetCount(int32_t* out) override {
    return HandOut(static_cast<int32_t>(items_.size()), out);
  }
  HRESULT GetField(int32_t index, IField** out) override {
    if (!out) return E_POINTER;
    *out = nullptr;
    if (index < 0 || static_cast<size_t>(index) >= items_.size()) return E_INVALIDARG;
    return items_[index].field.CopyTo(out);
  }
  // Looks for the whole name first and, in a joined list, then for the part behind the last dot.
  // With "roads.id" and "towns.name", "name" gives 1. A name that is not found is no failure: the
  // result is -1.
  HRESULT FindField(const char16_t* name, int32_t* out) override {
    if (!out) return E_POINTER;
    *out = -1;
    return Guard([&] {
      std::u16string_view wanted = ViewOf(name);
      *out = Find(wanted, &CField::Name, &IField::GetName, false);
      // An empty name is kept out of the second search, where it would match a text that ends in a
      // dot.
      if (*out < 0 && joined_ && !wanted.empty()) {
        *out = Find(wanted, &CField::Name, &IField::GetName, true);
      }
    });
  }
  HRESULT FindFieldByAlias(const char16_t* alias, int32_t* out) override {
    if (!out) return E_POINTER;
    *out = -1;
    return Guard([&] { *out = Find(ViewOf(alias), &CField::Alias, &IField::GetAlias, false); });
  }
  // The list holds the caller's field itself, not a copy, so a later change of its name shows in
  // searches. Names that are already there are accepted.
  HRESULT AddField(IField* field) override {
    if (!field) return E_INVALIDARG;
    return Guard([&] { items_.emplace_back(ComPtr<IField>(field)); });
  }

  HRESULT Serialize(XmlSerializer* document) override {
    return Guard([&] {
      const ComPtr<IArray> fields = NewArray();
      for (const Item& item : items_) Check(fields->Add(item.field.Get()));
      Check(document->WriteFlag(u"Joined", joined_));
      return document->WriteArray(u"Items", u"Field", fields.Get());
    });
  }
  HRESULT Deserialize(XmlSerializer* document) override {
    return Guard([&] {
      const ComPtr<CFields> read = MakeObject<CFields>();
      ComPtr<IArray> fields;
      // Makes the empty field that an element of the array is read into, and gives its one
      // reference away to the reader.
      const auto make = [](IUnknown** out) {
        *out = MakeObject<CField>().Detach()->Identity();
        return S_OK;
      };
      Check(document->ReadFlag(u"Joined", &read->joined_));
      Check(document->ReadArray(u"Items", u"Field", make, fields.Out()));
      for (int32_t i = 0, count = CountOf(fields.Get()); i < count; ++i) {
        ComPtr<IUnknown> field;
        Check(fields->Element(i, field.Out()));
        read->items_.emplace_back(field.As<IField>());
      }
      // The swap is the last step, so a failure before it leaves this list as it was; the old
      // fields go away with the temporary object.
      read->Swap(*this);
    });
  }

  // Clones the fields one by one into a new vector and swaps it in when all have succeeded, so the
  // copy shares no field with its source and a failure changes nothing.
  void CopyFrom(const CFields& other) {
    std::vector<Item> copies;
    for (const Item& item : other.items_) {
      ComPtr<IUnknown> copy;
      Check(CloneObject(item.field.Get(), copy.Out()));
      copies.emplace_back(copy.As<IField>());
    }
    items_.swap(copies);
    joined_ = other.joined_;
  }
  bool Equals(const CFields& other) const {
    return std::equal(
        items_.begin(), items_.end(), other.items_.begin(), other.items_.end(),
        [](const Item& a, const Item& b) { return SameContent(a.field.Get(), b.field.Get()); });
  }
  // Saved: a byte that says whether the names are joined ones, 32-bit count, the fields.
  void SaveContent(IStream* stream) const {
    SaveNumber(stream, joined_);
    SaveNumber(stream, static_cast<uint32_t>(items_.size()));
    for (const Item& item : items_) Check(SaveObject(stream, item.field.Get(), false));
  }
  void LoadContent(IStream* stream) {
    joined_ = LoadNumber<uint8_t>(stream) != 0;
    // A wrong count ends with the stream.
    for (auto count = LoadNumber<uint32_t>(stream); count > 0; --count) {
      ComPtr<IField> field;
      Check(LoadObject(stream, IField::kIid, reinterpret_cast<void**>(field.Out())));
      // A stream can hold an empty object, but a list entry must have a field, as searches call
      // through it without a test.
      if (!field) throw StatusError{E_FAIL};
      items_.emplace_back(std::move(field));
    }
  }
  void Swap(CFields& other) {
    items_.swap(other.items_);
    std::swap(joined_, other.joined_);
  }

 private:
  struct Item {
    // The members are initialised in the order of their declaration, and own is found through
    // field, as the argument has been moved from by then. So field must stay declared before own.
    explicit Item(ComPtr<IField> a_field)
        : field(std::move(a_field)), own(CField::From(field.Get())) {}
    ComPtr<IField> field;
    const CField* own;  // the same object when it is of our class: its texts are read in place
  };

  // The first field whose text, or with `after_dot` only its last part, is the wanted one. Letter case counts where
  // several are it: SQLite tells "état" from "État".
  int32_t Find(std::u16string_view wanted, const String& (CField::*own_text)() const,
               HRESULT (IField::*get_text)(BSTR*), bool after_dot) const {
    // Remembers the first match that differs in letter case while the search goes on for an exact
    // one. With "Name" and "NAME", the wanted "NAME" gives 1 and "name" gives 0.
    int32_t found = -1;
    for (size_t i = 0; i < items_.size(); ++i) {
      BString other;
      // A foreign field that cannot tell its text is passed over, so it does not make the whole
      // search fail.
      if (!items_[i].own && Failed((items_[i].field.Get()->*get_text)(other.Out()))) continue;
      std::u16string_view text = items_[i].own ? (items_[i].own->*own_text)() : other.View();
      // For a text without a dot rfind gives npos, and npos + 1 is 0, so nothing is cut off.
      // "a.b.c" leaves "c".
      if (after_dot) text.remove_prefix(text.rfind(u'.') + 1);
      if (text == wanted) return static_cast<int32_t>(i);
      if (found >= 0 || text.size() != wanted.size() || CompareNoCase(text, wanted) != 0) continue;
      found = static_cast<int32_t>(i);
    }
    return found;
  }

  std::vector<Item> items_;
  bool joined_;
};

}  // namespace

uint16_t VariantTypeOfField(int32_t type) {
  // The position is the field type, so an entry must be added here whenever the range of types
  // grows.
  constexpr uint16_t kKinds[] = {VT_I2, VT_I4,      VT_R4,      VT_R8,    VT_BSTR, VT_DATE,
                                 VT_I4, VT_UNKNOWN, VT_UNKNOWN, VT_EMPTY, VT_BSTR};
  if (!IsFieldType(type)) return VT_EMPTY;
  return kKinds[type];
}

ComPtr<IFieldEdit> NewField(const char16_t* name, int32_t type, int32_t length) {
  ComPtr<CField> field = MakeObject<CField>();
  // A wrong type is a mistake in the calling code and throws, unlike PutType, which returns a
  // failure.
  if (Failed(field->PutType(type))) throw std::invalid_argument("field type");
  if (Failed(field->PutName(name))) throw std::bad_alloc();
  field->PutLength(length);
  return field;
}
ComPtr<IFieldEdit> NewInputField(const char16_t* name, const char16_t* alias, int32_t length,
                                 bool is_required) {
  ComPtr<IFieldEdit> field = NewField(name, kFieldText, length);
  Check(field->PutAlias(alias));
  Check(field->PutRequired(ToVariantBool(is_required)));
  return field;
}
ComPtr<IFieldEdit> NewShapeField(const char16_t* name, int32_t type, ISpatialReference* reference) {
  ComPtr<IFieldEdit> field = NewField(name, kFieldGeometry);
  Check(field->PutGeometryDefinition(MakeGeometryDefinition(type, reference).Get()));
  return field;
}
ComPtr<IFieldsEdit> NewFields(bool joined) { return MakeObject<CFields>(joined); }

// Puts a name in quotes when it has a comma, a quote or outer blanks, which ReadNameList would
// otherwise take apart or misread. Inner quotes are doubled: a"b becomes "a""b", while a plain
// name stays bare.
String ListedName(std::u16string_view name) {
  if (name.find_first_of(u",\"") == name.npos && Trim(name).size() == name.size()) {
    return String(name);
  }
  String quoted(name);
  ReplaceAll(&quoted, u"\"", u"\"\"");
  return u'"' + quoted + u'"';
}

// Splits at commas outside quoted names: a,"b,c",d gives a, then b,c, then d. Names without quotes
// keep their blanks. An empty text gives no names at all.
StringArray ReadNameList(std::u16string_view text) {
  StringArray names;
  if (text.empty()) return names;
  // The end itself is still a valid start, so a text that ends in a comma gives one more, empty
  // name: "a," has two.
  for (size_t at = 0; at <= text.size();) {
    const size_t first = text.size() - TrimLeft(text.substr(at)).size();
    const bool is_quoted = first < text.size() && text[first] == u'"';
    const size_t close = is_quoted ? EndOfQuoted(text, first) : text.npos;
    // Without a closing quote, or for a bare name, close is npos; the minimum keeps substr within
    // the text.
    const std::u16string_view rest = TrimLeft(text.substr(std::min(close, text.size())));
    size_t end = text.size() - rest.size();
    // A quoted name counts as such when a comma or the end follows it. In "x" y,z a y follows, so
    // the branch below takes "x" y as it stands, with its quotes.
    if (close != text.npos && (rest.empty() || rest[0] == u',')) {
      names.push_back(WithoutQuotes(text.substr(first, close - first)));
    } else {  // quotes that are not around the whole of it belong to the name
      end = std::min(text.find(u',', at), text.size());
      names.emplace_back(text.substr(at, end - at));
    }
    at = end + 1;
  }
  return names;
}

static const ClassRows class_rows = {{kFieldClass, CreateComponent<CField>},
                                     {kFieldsClass, CreateComponent<CFields>}};

}  // namespace Vrel
