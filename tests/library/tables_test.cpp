// One table through every kind of locator that a host can have, held against single requests: odd
// names of columns, empty cells, and places in other coordinates than those of the data.
#include <gmock/gmock.h>

#include <cmath>
#include <cstdlib>

#include "http_server.h"
#include "interfaces/locators/address_geocoding.h"
#include "interfaces/locators/address_inputs.h"
#include "library/console_host.h"
#include "library/loaded_library.h"
#include "library/town_locator.h"
#include "module/values/field_names.h"
#include "paths.h"
#include "platform/data/fields.h"
#include "platform/data/rows.h"

namespace Vrel {

namespace {

// Commas, quotes, a semicolon and a leading space are all characters that could break a list of
// columns parted by commas. kNobodys is an output column for which no locator has a value, and
// kMeters stands for coordinates in metres instead of degrees.
constexpr const char16_t *kRoad = u"Road, \"no.\"", *kZip = u" zip", *kKey = u"Key,a;b",
                         *kNobodys = u"Country, code", *kMeters = u"EPSG:3857";
// What MatchTable must return when its list of columns gives the locator nothing to read. The cast
// is needed because the number does not fit a signed 32-bit value.
constexpr HRESULT kBatchFieldMissing = static_cast<HRESULT>(0x80040653);

// The ASSERT leaves only this function, so a caller goes on after a command that failed; the
// output of that command is in the message.
void RunHost(const std::string& arguments) {
  const HostOutput output = RunHostIn(".", arguments);
  ASSERT_EQ(0, output.status) << arguments << '\n' << output.text;
}

// Knows every house, each at its own longitude.
std::string AnswerOfTheWeb(const std::string& path) {
  // The label has 11 characters and the number ends at the next "+", "&" or "%". In
  // "/find.xml?searchText=12+Harbor" the label is at 10 and the plus at 23, so 23 - 10 - 11 = 2
  // characters are taken from 21 on: "12".
  const size_t text = path.find("searchText=");
  const std::string number = path.substr(text + 11, path.find_first_of("+&%", text) - text - 11);
  // atoi gives 0 for text that does not begin with digits, so an empty address gets an answer
  // without results.
  const bool is_known = text != path.npos && std::atoi(number.c_str()) > 0;
  return HttpServer::Answer(
      200,
      "<ns2:Search xmlns:ns2='s'><Response><View>" +
          (is_known ? "<Result><Relevance>1</Relevance><Location><NavigationPosition><Latitude>"
                      "50</Latitude><Longitude>" +
                          number + "</Longitude></NavigationPosition><Address><Label>house " +
                          number + "</Label></Address></Location></Result>"
                    : "") +
          "</View></Response></ns2:Search>");
}

ComPtr<IFieldEdit> ShapeField(int32_t type) {
  return NewShapeField(u"Shape", type, MakeSpatialReference(kMeters).Get());
}

// SetUp has the console host build one locator of every kind from small tables, and the test then
// uses them through the library in its own process. Describe turns an answer into a line of text,
// and Ask does so for a single request, so that a row of a batch and a request can be compared as
// strings.
class EveryKindOfLocator : public testing::Test {
 protected:
  void SetUp() override {
    setenv("VREL_HOME", VREL_STYLES, 1);  // for the host
    // The folder of the locators begins with a space, which parts it from the word before it in
    // each command.
    const std::string tables = Path("town.gpkg/"), loc = " " + Path("loc/");
    RunHost("load " VREL_TOWN "/streets.csv " + tables + "streets");
    RunHost("load " VREL_TOWN "/places.csv " + tables + "places");
    // The file has to exist by now, which the two loads above see to. The copy in metres is made
    // through this store and must be there before a locator is created from it.
    store_ = OpenStreetFile(folder_ / u"town.gpkg");
    CopyStreetsInMeters();
    RunHost("create" + loc + "Streets 'United States and Canada - Streets' " + tables + "streets");
    RunHost("create" + loc + "Meters 'United States and Canada - Streets' " + tables + "meters");
    RunHost("create" + loc + "Places 'World - Places' " + tables + "places");
    RunHost("create" + loc + "Classic classic_streets " + tables + "meters");
    // Participants come after the name of the new locator and must already exist. Nested is made
    // after Composite because it contains it.
    RunHost("combine" + loc + "Composite" + loc + "Meters" + loc + "Places");
    RunHost("combine" + loc + "Nested" + loc + "Composite" + loc + "Streets");
    RunHost("combine --broker" + loc + "Broker" + loc + "Meters" + loc + "Places");
    WriteWholeFile(folder_ / u"loc/Web.loc",
                   "Category = Address\nCLSID = {85C5AFF4-4C67-4CE1-A3D6-2A64DAA9EF7F}\nUICLSID =\n"
                   "ServerConnectionURL = " +
                       ToUtf8(web_.Address(u"/")) +
                       "\nServerCredential = x\nFindServiceName = find.xml\nRequestTimeout = 10\n");
    CreateInput();
  }
  // The variable belongs to the whole process and would reach later tests.
  void TearDown() override { unsetenv("VREL_HOME"); }

  std::string Path(const std::string& name) { return folder_.Native() + "/" + name; }

  ComPtr<ITable> CreateTable(const char16_t* name, const ComPtr<IFieldsEdit>& fields) {
    ComPtr<ITable> table;
    EXPECT_EQ(S_OK,
              store_->CreateTable(name, fields.Get(), nullptr, nullptr, nullptr, table.Out()));
    return table;
  }

  // Gives the copy the same columns, except that the shape is declared in metres. The rows are
  // handed over as they are read; nothing here converts their shapes.
  void CopyStreetsInMeters() {
    ComPtr<ITable> streets;
    ComPtr<IFields> columns;
    ComPtr<ICursor> read, write;
    ComPtr<IRow> row;
    ASSERT_EQ(S_OK, store_->OpenTable(u"streets", streets.Out()));
    streets->get_Fields(columns.Out());
    const ComPtr<IFieldsEdit> fields = NewFields();
    for (const ComPtr<IField>& field : ListFields(columns.Get())) {
      int32_t type = 0;
      field->GetType(&type);
      fields->AddField(type == kFieldGeometry ? ShapeField(IGeometry::kLine).Get() : field.Get());
    }
    const ComPtr<ITable> meters = CreateTable(u"meters", fields);
    ASSERT_EQ(S_OK, streets->OpenCursor(nullptr, VARIANT_TRUE, read.Out()));
    ASSERT_EQ(S_OK, meters->OpenInsertCursor(VARIANT_TRUE, write.Out()));
    while (read->NextRow(row.Out()) == S_OK) ASSERT_EQ(S_OK, write->InsertRow(row.Get(), nullptr));
    // Rows may still wait in the cursor, and the next to read the table is the host, another
    // process.
    ASSERT_EQ(S_OK, write->Flush());
  }

  void CreateInput() {
    const ComPtr<IFieldsEdit> fields = NewFields();
    for (const char16_t* name : {kKey, kZip, kRoad}) {
      fields->AddField(NewField(name, kFieldText, 60).Get());
    }
    input_ = CreateTable(u"Customers, new", fields);
    ComPtr<ICursor> cursor;
    ASSERT_EQ(S_OK, input_->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
    for (int i = 0; i < 60; ++i) {
      // The product is taken first, so the numbers run from 2 to 191: row 27 gives 2 + 189 = 191
      // and row 28 gives 2 + 196 % 190 = 8.
      const int32_t number = 2 + 7 * i % 190;
      // Key, zip and road, in the order of the columns. The keys fall from 1000 to 941, so they
      // cannot be mistaken for the numbers of rows.
      std::vector<Variant> row = {Format(u"%d", 1000 - i), Variant::Null(), Variant::Null()};
      // Row 0 is "2 Nowhere Ave", row 1 "9 Harbor Rd", row 3 keeps its null, and row 5 becomes an
      // empty text in the next line. A null and an empty cell are both tried because a batch meets
      // both.
      if (i % 7 != 3) row[2] = Format(i % 5 ? u"%d Harbor Rd" : u"%d Nowhere Ave", number);
      if (i % 7 == 5) row[2] = u"";
      // By turns null, "04998" and empty, a rhythm that differs from that of the roads, so that
      // the cases mix.
      if (i % 3) row[1] = i % 3 == 1 ? u"04998" : u"";
      ComPtr<IRowBuffer> buffer;
      ASSERT_EQ(S_OK, input_->NewRowBuffer(buffer.Out()));
      for (int32_t column = 0; column < 3; ++column) buffer->SetValue(column, row[column]);
      ASSERT_EQ(S_OK, cursor->InsertRow(buffer.Get(), nullptr));
      // Kept in the order of insertion; the test takes the place in this list as the number of the
      // row.
      rows_.push_back(std::move(row));
    }
    ASSERT_EQ(S_OK, cursor->Flush());
  }

  // The input columns for the address fields of a locator, by what these are named.
  std::vector<int> ColumnsFor(ILocator* locator, StringArray* names) {
    std::vector<int> columns;
    ComPtr<IFields> fields;
    EXPECT_EQ(S_OK, QueryFor<IAddressInputs>(locator)->GetAddressFields(fields.Out()));
    *names = ListFieldNames(fields.Get());
    for (const String& name : *names) {
      // The numbers are places in a row of the input: 2 is the road, 1 the zip and -1 stands for
      // no column. Fields named Street, City and Zone, for example, give 2, -1, 1. The first field
      // gets the road whatever its name.
      columns.push_back(columns.empty() ? 2 : name == u"Zone" || name == u"Zip" ? 1 : -1);
    }
    return columns;
  }

  static std::string Describe(const Variant& status, const Variant& score, const Variant& address,
                              const Variant& shape) {
    const std::string state = ToUtf8(ToText(status));
    // For anything unmatched the rest is left out, so a batch and a request may differ in the
    // values that they give along with it.
    if (state != "M" && state != "T") return "U";
    // A match without a point prints as "nan" and so differs from one that has a place.
    double x = NAN, y = NAN;
    const ComPtr<IPoint> point =
        shape.Kind() == VT_UNKNOWN ? QueryFor<IPoint>(shape.Get().punkVal) : nullptr;
    if (point) {
      const ComPtr<ISpatialReference> meters = MakeSpatialReference(kMeters);
      // Brings both sides to the same coordinates, whichever the locator answers in.
      point->Project(meters.Get());
      point->GetXY(&x, &y);
    }
    // The score goes through text and is rounded to a whole number, and places are rounded to a
    // tenth of a metre. Different types of number or tiny errors of conversion thus do not count
    // as different answers.
    return state + " " + ToUtf8(ToText(address)) +
           ToUtf8(Format(u" %.0f %.1f %.1f", ToNumber<double>(ToText(score)), x, y));
  }

  std::string Ask(ILocator* locator, const StringArray& names, const std::vector<int>& columns,
                  const std::vector<Variant>& row) {
    const ComPtr<IPropertySet> request = NewPropertySet();
    for (size_t i = 0; i < names.size(); ++i) {
      // A field without a column is left unset instead of being set to an empty text.
      if (columns[i] >= 0) request->SetProperty(names[i].c_str(), row[columns[i]]);
    }
    ComPtr<IPropertySet> answer;
    // No row of a batch is ever described this way, so a request that fails is a difference even
    // when the batch has found nothing.
    if (QueryFor<IAddressGeocoding>(locator)->GeocodeAddress(request.Get(), answer.Out()) != S_OK) {
      return "failed";
    }
    Variant values[4];
    const char16_t* const fields[] = {u"Status", u"Score", u"Match_addr", u"Shape"};
    for (int i = 0; i < 4; ++i) answer->GetProperty(fields[i], values[i].Out());
    return Describe(values[0], values[1], values[2], values[3]);
  }

  // Declared first and therefore destroyed last, after the tables and the store have let go of
  // their files.
  const TempFolder folder_;
  const HttpServer web_{AnswerOfTheWeb};
  ComPtr<ITableStore> store_;
  ComPtr<ITable> input_;
  std::vector<std::vector<Variant>> rows_;
};

TEST_F(EveryKindOfLocator, AnswersATableAsItAnswersEachRow) {
  // At the terminal places are in degrees, whatever the reference data have.
  EXPECT_THAT(RunHostIn(folder_.Native(), "find loc/Meters '150 Harbor Rd'").text,
              testing::HasSubstr("\n  -69."));
  // Declared before all pointers to its objects, so that they are released while its code is still
  // loaded.
  const LoadedLibrary library(VREL_LIBRARY);
  ComPtr<ILocatorManager> manager;
  ComPtr<ILocatorWorkspace> workspace;
  ASSERT_EQ(S_OK, CreateInstance(kLocatorManagerClass, manager.Out()));
  ASSERT_EQ(S_OK,
            manager->GetLocatorWorkspaceFromPath((folder_ / u"loc").c_str(), workspace.Out()));
  for (const char16_t* name :
       {u"Streets", u"Meters", u"Classic", u"Composite", u"Nested", u"Broker", u"Web"}) {
    SCOPED_TRACE(ToUtf8(name));
    ComPtr<ILocator> locator;
    ASSERT_EQ(S_OK, workspace->GetLocator(name, locator.Out()));
    StringArray names;
    const std::vector<int> columns = ColumnsFor(locator.Get(), &names);
    String address;
    for (size_t i = 0; i < columns.size(); ++i) {
      // A field without a column keeps an empty place in the list, since columns are matched to
      // fields by position: 2, -1, 1 gives the road, nothing, the zip.
      const char16_t* const column = columns[i] == 2 ? kRoad : columns[i] == 1 ? kZip : u"";
      address += (i ? u"," : u"") + ListedName(column);
    }

    const ComPtr<IFieldsEdit> fields = NewFields();
    fields->AddField(ShapeField(IGeometry::kPoint).Get());
    for (const char16_t* field : {u"Status", u"Match_addr", kNobodys, u"Its, key"}) {
      fields->AddField(NewField(field, kFieldText, 100).Get());
    }
    fields->AddField(NewField(u"Score", kFieldDouble).Get());
    const ComPtr<ITable> output = CreateTable((String(name) + u", found").c_str(), fields);
    const ComPtr<IPropertySet> copies = NewPropertySet();
    // The name is the column of the output and the value the column of the input to copy. The key
    // shows below which input row an output row belongs to.
    copies->SetProperty(u"Its, key", Variant(kKey));
    // No locator has a field for a column that stands too far behind, or for none.
    for (const String& useless : {String(), String(12, u',') + ListedName(kRoad)}) {
      // The first list is empty, and in the second twelve commas put the road in the thirteenth
      // place. Both calls must fail before they write a row, because the same output is filled
      // next and may hold only the rows of that batch.
      EXPECT_EQ(kBatchFieldMissing, locator.As<IAddressGeocoding>()->MatchTable(
                                        input_.Get(), useless.c_str(), nullptr, output.Get(),
                                        u"Status", copies.Get(), nullptr));
    }
    // The answer list names columns of the output in the order of the fields that a match gives.
    // Its fifth entry is a column that the locators leave empty.
    ASSERT_EQ(S_OK, locator.As<IAddressGeocoding>()->MatchTable(
                        input_.Get(), address.c_str(), nullptr, output.Get(),
                        (u"Shape,Status,Score,Match_addr," + ListedName(kNobodys)).c_str(),
                        copies.Get(), nullptr));

    ComPtr<ICursor> cursor;
    ASSERT_EQ(S_OK, output->OpenCursor(nullptr, VARIANT_TRUE, cursor.Out()));
    const auto value_of = [&](IRow* row, const char16_t* field) {
      Variant value;
      EXPECT_EQ(S_OK, row->GetValue(FindField(output.Get(), field), value.Out()));
      return value;
    };
    size_t at = 0;
    int matched = 0;
    for (ComPtr<IRow> row; cursor->NextRow(row.Out()) == S_OK; ++at) {
      // Guards the access to rows_ below in case the output has more rows than the input.
      ASSERT_LT(at, rows_.size());
      // The batch must write its rows in the order of the input, in whatever order it works on
      // them.
      EXPECT_EQ(ToText(rows_[at][0]), ToText(value_of(row.Get(), u"Its, key")));
      EXPECT_EQ(u"", ToText(value_of(row.Get(), kNobodys)));
      const std::string found =
          Describe(value_of(row.Get(), u"Status"), value_of(row.Get(), u"Score"),
                   value_of(row.Get(), u"Match_addr"), value_of(row.Get(), u"Shape"));
      // The heart of the test: the row of the batch against a single request with the same cells.
      EXPECT_EQ(found, Ask(locator.Get(), names, columns, rows_[at])) << "row " << at;
      matched += found != "U";
    }
    EXPECT_EQ(at, rows_.size());
    // Of the 60 rows 35 name Harbor Rd, 8 name Nowhere Ave and 17 have no road. The bounds leave
    // room for the kinds of locators to differ, but not for one that matches next to nothing or
    // everything.
    EXPECT_GT(matched, 20);
    EXPECT_LT(matched, 60);
  }
}

}  // namespace

}  // namespace Vrel
