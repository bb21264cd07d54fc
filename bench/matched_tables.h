// Tables of addresses and of their answers, for measuring batches.
//
//   MatchedTables tables(folder / u"work.gpkg");
//   const ComPtr<ITable> input = tables.CreateAddresses(lines, 20000);
//   const double seconds = MatchInALoop(locator, u"Line", input.Get(),
//                                       tables.CreateAnswers().Get());
#ifndef BENCH_MATCHED_TABLES_H_
#define BENCH_MATCHED_TABLES_H_

#include <fstream>

#include "clock.h"
#include "reference_streets.h"

namespace Vrel {

// Creates tables of addresses and of answers in one workspace file, and matches such a table row
// by row for comparison with a batch. Fields are addressed by position throughout: the identifier
// is 0, the number 1, and from 2 on come the line or the answers. These names therefore have to
// keep the order of the answer columns in CreateAnswers.
inline constexpr const char16_t* kAnswerFields[] = {u"Status", u"Score", u"Match_addr", u"Shape"};

class MatchedTables {
 public:
  explicit MatchedTables(const String& path) {
    Check(CreateWorkspaceFile(path.c_str()));
    store_ = OpenStreetFile(path);
  }
  // The tables are called T1, T2 and so on, by a count kept in this object, so one call never
  // meets the name of another. Text fields are 200 long.
  ComPtr<ITable> Create(std::initializer_list<std::pair<const char16_t*, int32_t>> fields) {
    const ComPtr<IFieldsEdit> all = NewFields();
    for (const auto& [name, type] : fields) {
      const ComPtr<IFieldEdit> field =
          type == kFieldGeometry
              ? NewShapeField(name, IGeometry::kPoint, MakeSpatialReference(kWgs84Text).Get())
              : NewField(name, type, type == kFieldText ? 200 : 0);
      Check(all->AddField(field.Get()));
    }
    ComPtr<ITable> table;
    Check(store_->CreateTable(Format(u"T%d", ++count_).c_str(), all.Get(), nullptr, nullptr,
                              nullptr, table.Out()));
    return table;
  }
  ComPtr<ITable> CreateAddresses(const StringArray& lines, size_t rows) {
    const ComPtr<ITable> table =
        Create({{u"Id", kFieldIdentifier}, {u"Number", kFieldInt32}, {u"Line", kFieldText}});
    ComPtr<ICursor> cursor;
    Check(table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
    // One buffer serves all rows. That works because each pass sets both fields, so nothing of the
    // row before remains.
    ComPtr<IRowBuffer> row;
    Check(table->NewRowBuffer(row.Out()));
    for (size_t i = 0; i < rows; ++i) {
      Check(row->SetValue(1, Variant(static_cast<int32_t>(i))));
      Check(row->SetValue(2, Variant(lines[i % lines.size()])));
      Check(cursor->InsertRow(row.Get(), nullptr));
    }
    Check(cursor->Flush());
    return table;
  }
  ComPtr<ITable> CreateAnswers() {
    return Create({{u"Id", kFieldIdentifier},
                   {u"Number", kFieldInt32},
                   {u"Status", kFieldText},
                   {u"Score", kFieldDouble},
                   {u"Match_addr", kFieldText},
                   {u"Shape", kFieldGeometry}});
  }

 private:
  ComPtr<ITableStore> store_;
  int count_ = 0;
};

// What a host would write without the batch. `field` is the locator's for a whole address.
inline double MatchInALoop(ILocator* locator, const char16_t* field, ITable* input,
                           ITable* output) {
  const auto geocoding = QueryFor<IAddressGeocoding>(locator);
  const Clock::time_point start = Clock::now();
  ComPtr<ICursor> from, to;
  ComPtr<IRow> address;
  Check(input->OpenCursor(nullptr, VARIANT_TRUE, from.Out()));
  Check(output->OpenInsertCursor(VARIANT_TRUE, to.Out()));
  while (from->NextRow(address.Out()) == S_OK) {
    Variant value;
    const ComPtr<IPropertySet> request = NewPropertySet();
    ComPtr<IPropertySet> match;
    ComPtr<IRowBuffer> row;
    Check(output->NewRowBuffer(row.Out()));
    Check(address->GetValue(1, value.Out()));
    Check(row->SetValue(1, value));
    Check(address->GetValue(2, value.Out()));
    Check(request->SetProperty(field, value));
    Check(geocoding->GeocodeAddress(request.Get(), match.Out()));
    for (int32_t i = 0; i < 4; ++i) {
      // Emptied first, as the result of GetProperty is not checked: a property that sets nothing
      // is then stored as empty and not with the value of the field before.
      value = {};
      match->GetProperty(kAnswerFields[i], value.Out());
      // The answers follow the identifier and the number: Status goes to field 2, Shape, the last,
      // to field 5.
      Check(row->SetValue(2 + i, value));
    }
    Check(to->InsertRow(row.Get(), nullptr));
  }
  // Inside the measured time, so that rows still held back by the cursor are paid for too.
  Check(to->Flush());
  return Seconds(start);
}

// Of the process since the last call of Reset, in megabytes.
struct PeakMemory {
  // On Linux, writing 5 here sets the peak back to what the process holds now, not to zero. The
  // stream is a temporary, so it is flushed and closed before Reset returns.
  static void Reset() { std::ofstream("/proc/self/clear_refs") << 5; }
  static double Get() {
    std::ifstream status("/proc/self/status");
    std::string word;
    while (status >> word && word != "VmHWM:") continue;
    // Stays 0 when the status has no such entry. The figure is in units of 1024 bytes, so 2048
    // becomes 2.
    double kilobytes = 0;
    status >> kilobytes;
    return kilobytes / 1024;
  }
};

}  // namespace Vrel

#endif  // BENCH_MATCHED_TABLES_H_
