// A host that holds the relationship between two tables, and tells the library's classes of new and
// changed rows, as the framework's own editor would.
//
//   RelatedTables<GeocodedFeature> host(features, addresses);
//   ASSERT_EQ(S_OK, host.Extend<GeocodedFeatureClassExtension>(properties));
//   ComPtr<IRow> address = host.Add({{u"Address", u"150 Main St"}});
//   ASSERT_EQ(S_OK, host.Change(address, u"Address", u"198 Main St"));
#ifndef CLASSIC_INTEGRATION_RELATED_TABLES_H_
#define CLASSIC_INTEGRATION_RELATED_TABLES_H_

#include <gtest/gtest.h>

#include "classic/integration/table_extension.h"
#include "module/values/variants.h"

namespace Vrel {

using NamedValue = std::pair<const char16_t*, Variant>;

class Relationship final : public ComObject<IRelationshipClass, IClassHelper> {
 public:
  explicit Relationship(ITable* derived) : derived_(derived) {}
  HRESULT CreateRelationship(IRow* origin, IRow* destination) override {
    pairs.emplace_back(origin, destination);
    return result;
  }
  HRESULT GetClass(IObjectClass** out) override { return derived_.As<IObjectClass>().CopyTo(out); }

  std::vector<std::pair<ComPtr<IRow>, ComPtr<IRow>>> pairs;
  HRESULT result = S_OK;

 private:
  const ComPtr<ITable> derived_;
};

// `Row` is the row class of the derived table.
template <class Row>
class RelatedTables {
 public:
  RelatedTables(ComPtr<ITable> derived, ComPtr<ITable> source)
      : relationship(MakeObject<Relationship>(derived.Get())),
        derived_(std::move(derived)),
        source_(std::move(source)) {}
  // The table keeps its extension: should both hold each other, the leak check finds them.
  ~RelatedTables() {
    if (extension_) extension_->Shutdown();
  }

  template <class Extension>
  HRESULT Extend(IPropertySet* properties) {
    extension_ = ComPtr<IClassExtension>(MakeObject<Extension>().Get());
    const HRESULT hr = extension_->Init(relationship.Get(), properties);
    derived_.As<IObjectClass>()->PutExtension(extension_.Get());
    return hr;
  }

  const ComPtr<IClassExtension>& extension() const { return extension_; }

  // The new row of the source; its result is that of the extension.
  ComPtr<IRow> Add(std::initializer_list<NamedValue> values, HRESULT expected = S_OK) {
    ComPtr<IRow> row;
    EXPECT_EQ(S_OK, source_->CreateRow(row.Out()));
    for (const auto& [name, value] : values) {
      EXPECT_EQ(S_OK, row->SetValue(FindField(source_.Get(), name), value));
    }
    EXPECT_EQ(S_OK, row.As<IStoredObject>()->Store());
    EXPECT_EQ(expected, extension_.As<IRelatedObjectClassEvents>()->OnRelatedObjectCreated(
                            relationship.Get(), row.Get()));
    return row;
  }
  // Changes a row of the source, and tells the row that was made from it, which the host has made
  // by its class.
  HRESULT Change(const ComPtr<IRow>& row, const char16_t* name, const Variant& value) {
    EXPECT_EQ(S_OK, row->SetValue(FindField(source_.Get(), name), value));
    HRESULT hr = E_FAIL;
    for (const auto& [origin, destination] : relationship->pairs) {
      if (origin.Get() != row.Get()) continue;
      const ComPtr<IUnknown> made = ComPtr<IUnknown>::Attach((new Row)->Identity());
      EXPECT_EQ(S_OK, made.As<IRowBinding>()->Bind(derived_.Get(), Id(destination.Get())));
      hr = made.As<IRelatedObjectEvents>()->OnRelatedObjectChanged(relationship.Get(), row.Get());
    }
    EXPECT_EQ(S_OK, row.As<IStoredObject>()->Store());
    return hr;
  }

  // A value of the last row of the derived table, as it is stored.
  Variant Stored(const char16_t* name) const {
    ComPtr<ICursor> cursor;
    ComPtr<IRow> row;
    Variant value;
    EXPECT_EQ(S_OK, derived_->OpenCursor(nullptr, VARIANT_FALSE, cursor.Out()));
    while (cursor->NextRow(row.Out()) == S_OK) {
      EXPECT_EQ(S_OK, row->GetValue(FindField(derived_.Get(), name), value.Out()));
    }
    return value;
  }
  std::string StoredText(const char16_t* name) const { return ToUtf8(ToText(Stored(name))); }
  int32_t Count() const {
    int32_t count = -1;
    derived_->CountRows(nullptr, &count);
    return count;
  }

  const ComPtr<Relationship> relationship;

 private:
  int32_t Id(IRow* row) const {
    BString name;
    Variant id;
    derived_->GetIdentifierFieldName(name.Out());
    row->GetValue(FindField(derived_.Get(), name.c_str()), id.Out());
    return ToKind(id, VT_I4).lVal;
  }

  const ComPtr<ITable> derived_, source_;
  ComPtr<IClassExtension> extension_;
};

}  // namespace Vrel

#endif  // CLASSIC_INTEGRATION_RELATED_TABLES_H_
