// Values of reference data, and the records that schemas make of them.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "definitions.h"
#include "engine/definition/build_standardizer.h"
#include "engine/definition/mapping_schema.h"
#include "platform/data/fields.h"
#include "platform/xml/documents.h"
#include "stand_in_methods.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

// A row of the fields A and B; "a1" and "b1" are those of the first record.
class CountingRow final : public LE::ConversionRow {
 public:
  explicit CountingRow(int records) : records_(records) {
    for (const char16_t* name : {u"A", u"B"}) {
      AddOwned(std::make_unique<LE::SimpleValue>())->SetName(name);
    }
  }
  HRESULT Next() override {
    // The end is not counted past, so Next keeps returning S_FALSE until Execute sets at_ back to
    // 0.
    if (at_ == records_) return S_FALSE;
    ++at_;
    for (LE::Value* value : values()) {
      // Each value gets its own name and the record number as text, so record 2 holds "A2" and
      // "B2".
      value->ReadXml(Top(FromText(Format("<v>%s%d</v>", value->name(), at_).c_str())).Get());
    }
    return S_OK;
  }
  HRESULT Execute(const char16_t*, IRealRecordsProgressor*) override {
    at_ = 0;
    return S_OK;
  }

 private:
  const int records_;
  int at_ = 0;
};

// Drains the row into one string per record, "name=value " for each value in the row's order. A
// failing Next also ends the loop, which is why the last HRESULT must be S_FALSE.
StringArray ReadAll(LE::ConversionRow* row) {
  StringArray records;
  HRESULT hr;
  while ((hr = row->Next()) == S_OK) {
    String record;
    for (const LE::Value* value : row->values()) {
      record += value->name() + u"=" + ToText(value->GetValueRef()) + u" ";
    }
    records.push_back(record);
  }
  EXPECT_EQ(hr, S_FALSE);
  return records;
}

constexpr char16_t kJoin[] = u"{6B0C2D11-3E4F-4A5B-8C6D-7E8F9A0B1D02}";

TEST(OneToMultipleRow, PutsEachValueUnderItsName) {
  StandInMethod::Register(kJoin, [](const StandInMethod::Call& call) {
    *call.out = Variant(call.Text(0) + call.Text(1)).Detach();
    return S_OK;
  });
  const auto definition = MakeDefinition(u"<plugins><plugin name='join'><com_clsid>" +
                                         String(kJoin) + u"</com_clsid></plugin></plugins>");
  // The second conversion names its values in another order, lacks one and has one more.
  const Document document = FromText(
      u"<mapping_schema name='s' base='b'><fields><field name='A' store='false'/></fields>"
      u"<conversions><conversion><mapping base_ref='X'><field_value ref='a'/></mapping>"
      u"<mapping base_ref='Y'><value>left</value></mapping>"
      u"<mapping base_ref='Z'><input_value/></mapping></conversion><conversion>"
      u"<mapping base_ref='y'><value>right</value></mapping>"
      u"<mapping base_ref='x'><method ref='join'><parameter><field_value ref='B'/></parameter>"
      u"<parameter><value>!</value></parameter></method></mapping>"
      u"<mapping base_ref='W'><value>w</value></mapping></conversion></conversions>"
      u"</mapping_schema>");
  LE::MappingSchema schema;
  schema.ReadXml(Top(document).Get());
  LE::MappingSchema::OneToMultipleRow row(schema, definition.Get(),
                                          std::make_unique<CountingRow>(2));
  // Two records times two conversions give four rows. The names are the union of both conversions
  // in order of first appearance, and y and x find Y and X despite their case. What a conversion
  // lacks is empty, not left over: W is empty again in the third row after "w" in the second. A is
  // not stored, yet its value still reaches X.
  const auto expected = ElementsAre(u"X=A1 Y=left Z= W= B=B1 ", u"X=B1! Y=right Z= W=w B=B1 ",
                                    u"X=A2 Y=left Z= W= B=B2 ", u"X=B2! Y=right Z= W=w B=B2 ");
  EXPECT_THAT(ReadAll(&row), expected);
  EXPECT_EQ(row.Next(), S_FALSE);
  ASSERT_EQ(row.Execute(nullptr, nullptr), S_OK);
  ASSERT_EQ(row.Next(), S_OK);
  // Only the first conversion of record 1 has been read here. Skipping its second leaves the two
  // rows of record 2.
  row.SkipRemainingConversions();
  EXPECT_EQ(ReadAll(&row).size(), 2u);
  ASSERT_EQ(row.Execute(nullptr, nullptr), S_OK);
  EXPECT_THAT(ReadAll(&row), expected);
}

TEST(Value, RefusesWhatIsNone) {
  // In turn: no name, no value, bare text, a kind of value not accepted here, a field without a
  // ref, an empty parameter and a parameter of bare text.
  for (const char16_t* element : {
           u"<m><value>a</value></m>",
           u"<m base_ref='a'/>",
           u"<m base_ref='a'>text</m>",
           u"<m base_ref='a'><component_value component='b'/></m>",
           u"<m base_ref='a'><field_value/></m>",
           u"<m base_ref='a'><method ref='b'><parameter/></method></m>",
           u"<m base_ref='a'><method ref='b'><parameter>text</parameter></method></m>",
       }) {
    EXPECT_EQ(Guard([&] { LE::Value::ReadNamed(Top(FromText(element)).Get()); }), E_FAIL)
        << ToUtf8(element);
  }
  // Reading does not look at a row, so an unknown field passes here and fails only when bound to a
  // row that has just A and B.
  const auto value =
      LE::Value::ReadNamed(Top(FromText(u"<m base_ref='a'><field_value ref='none'/></m>")).Get());
  CountingRow row(1);
  EXPECT_EQ(Guard([&] { value->Bind(nullptr, &row); }), E_FAIL);
}

// Puts "(…)" around the value A of its row.
class Parentheses final : public ComObject<IStanParser> {
 public:
  HRESULT StandardizeRow(IPropertySet** out) override {
    const String text = ToText(row_->FindField(u"A")->GetValueRef());
    const ComPtr<IPropertySet> result = NewPropertySet();
    if (text != u"A2") result->SetProperty(u"A", Variant(u"(" + text + u")"));
    return result.CopyTo(out);
  }
  HRESULT Standardize(const char16_t*, IPropertySet**) override { return E_NOTIMPL; }
  HRESULT GetOutputFields(IFields** out) override {
    const ComPtr<IFieldsEdit> fields = NewFields();
    fields->AddField(NewField(u"A", kFieldText).Get());
    return fields.CopyTo<IFields>(out);
  }
  // Must precede StandardizeRow, which reads through this pointer. The row is not owned and has to
  // outlive its use here.
  HRESULT Bind(LE::ConversionRow* row, IConfiguration*) override {
    row_ = row;
    return S_OK;
  }

 private:
  LE::ConversionRow* row_ = nullptr;
};

TEST(BuildStandardizer, ReplacesTheValuesThatItsParserGives) {
  // A comes from the parser's result even when that lacks it: "A2" turns empty instead of showing
  // through. B is not among the parser's output fields and keeps its value.
  LE::BuildStandardizer row(std::make_unique<CountingRow>(3), MakeObject<Parentheses>(), nullptr);
  EXPECT_THAT(ReadAll(&row), ElementsAre(u"A=(A1) B=B1 ", u"A= B=B2 ", u"A=(A3) B=B3 "));
}

}  // namespace

}  // namespace Vrel
