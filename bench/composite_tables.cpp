// A table matched by a composite beside the same participants asked in turn, each for the rows that
// the ones before it left unmatched, and what a large table takes in memory:
//
//   cmake -S . -B out/release -G Ninja -DCMAKE_BUILD_TYPE=Release
//   cmake --build out/release --target bench_composite_tables
//   out/release/bench_composite_tables
//
// Three participants answer a third of the rows each, after so many microseconds of work. "ratio"
// is to stay below 1.5. "MB" is the memory that a slow output lets grow: that of 1,000,000 rows is
// to stay within 20 % of that of 250,000.
#include <malloc.h>

#include <thread>

#include "compare.h"
#include "composite/batch/geocoding_batch.h"
#include "interfaces/locators/address_geocoding.h"
#include "interfaces/locators/address_inputs.h"
#include "interfaces/locators/locator_performance_properties_impl.h"
#include "module/values/variants.h"
#include "platform/data/property_set.h"

using namespace Vrel;
using Geocoding::CMemRowInfo;
using Geocoding::GeocodingBatch;

namespace {

ComPtr<IFields> Fields(std::initializer_list<const char16_t*> names) {
  const ComPtr<IFieldsEdit> fields = NewFields();
  for (const char16_t* name : names) fields->AddField(NewField(name, kFieldText, 20).Get());
  return fields;
}

// The numbers of a range as addresses.
class Numbers final : public ComObject<ICursor> {
 public:
  // The range is half open: Numbers(0, 3) yields 0, 1 and 2.
  Numbers(int32_t first, int32_t end) : next_(first), end_(end) {}
  HRESULT FindField(const char16_t* name, int32_t* out) override {
    return fields_->FindField(name, out);
  }
  HRESULT GetFields(IFields** out) override { return fields_.CopyTo(out); }
  HRESULT NextRow(IRow** out) override {
    // The end is found by equality, so `first` must not lie beyond `end`. S_FALSE tells the reader
    // that the rows are used up, and `out` is left as it was.
    if (next_ == end_) return S_FALSE;
    // Each call makes a new row instead of refilling one, so a batch may hold many rows at once
    // without their numbers changing.
    return MakeObject<Row>(next_++).CopyTo(out);
  }
  HRESULT UpdateRow(IRow*) override { return E_NOTIMPL; }
  HRESULT InsertRow(IRowBuffer*, VARIANT*) override { return E_NOTIMPL; }
  HRESULT Flush() override { return S_OK; }

 private:
  struct Row final : ComObject<IRow> {
    explicit Row(int32_t number) : number(number) {}
    // The index is ignored because Road is the only field.
    HRESULT GetValue(int32_t, VARIANT* out) override {
      return Variant(Format(u"%d", number)).CopyTo(out);
    }
    HRESULT SetValue(int32_t, const VARIANT&) override { return E_NOTIMPL; }
    HRESULT GetFields(IFields**) override { return E_NOTIMPL; }
    const int32_t number;
  };
  int32_t next_;
  const int32_t end_;
  const ComPtr<IFields> fields_ = Fields({u"Road"});
};

// Takes answers and forgets them.
class Output final : public ComObject<IRowSink, ICursor> {
 public:
  explicit Output(uint32_t microseconds = 0) : microseconds_(microseconds) {}
  // Plain counters without a lock: InsertRow must not run on two threads at once, and the
  // benchmarks read them after matching has returned.
  int32_t rows = 0, matched = 0;
  HRESULT NewRowBuffer(IRowBuffer** out) override { return MakeObject<Buffer>().CopyTo(out); }
  // The sink is its own insert cursor, so whatever is inserted ends up in the counters of this one
  // object.
  HRESULT OpenInsertCursor(ICursor** out) override { return ComPtr<ICursor>(this).CopyTo(out); }
  HRESULT GetTable(ITable**) override { return E_NOTIMPL; }
  HRESULT FindField(const char16_t* name, int32_t* out) override {
    return fields_->FindField(name, out);
  }
  HRESULT GetFields(IFields** out) override { return fields_.CopyTo(out); }
  HRESULT NextRow(IRow**) override { return E_NOTIMPL; }
  HRESULT UpdateRow(IRow*) override { return E_NOTIMPL; }
  HRESULT InsertRow(IRowBuffer* row, VARIANT*) override {
    ++rows;
    // The cast is unchecked, so the row must come from NewRowBuffer of this class. Slot 0 is
    // Status because that field is named first in fields_.
    matched += VariantToText(static_cast<Buffer*>(row)->values[0]) == u"M";
    const auto until = std::chrono::steady_clock::now() + std::chrono::microseconds(microseconds_);
    // Spins instead of sleeping, since a sleep of some 20 microseconds would usually last far
    // longer than asked for.
    while (std::chrono::steady_clock::now() < until) {
    }
    return S_OK;
  }
  HRESULT Flush() override { return S_OK; }

 private:
  struct Buffer final : ComObject<IRowBuffer> {
    HRESULT GetValue(int32_t index, VARIANT* out) override { return values[index].CopyTo(out); }
    HRESULT SetValue(int32_t index, const VARIANT& value) override {
      values[index] = Variant(value);
      return S_OK;
    }
    HRESULT GetFields(IFields**) override { return E_NOTIMPL; }
    // One slot for each of Status and Found; an index must be 0 or 1.
    Variant values[2];
  };
  const uint32_t microseconds_;
  const ComPtr<IFields> fields_ = Fields({u"Status", u"Found"});
};

// Knows the numbers that leave `rest` when divided by three.
class Participant final : public ComObject<ILocator, IAddressGeocoding, IAddressInputs,
                                           ILocatorPerformancePropertiesImpl> {
 public:
  Participant(int32_t rest, uint32_t microseconds) : rest_(rest), microseconds_(microseconds) {}

  // Reads, answers and writes one row at a time on the calling thread. MatchTable comes here after
  // its own Init, while the benchmark of participants in turn calls it directly with rows it has
  // set up itself.
  HRESULT Match(BatchLocateInfo& rows) const {
    HRESULT hr;
    ComPtr<IRow> row;
    ComPtr<IRowBuffer> answer;
    // Both sets serve all rows. That works because Status and Found are set anew for each row, so
    // no answer of an earlier row shows through.
    const ComPtr<IPropertySet> request = NewPropertySet(), result = NewPropertySet();
    while ((hr = rows.NextInputRow(row.Out(), answer.Out())) == S_OK) {
      // The input column is called Road, yet the request is read by Street, the name that
      // GetAddressFields gives to the locator's only input.
      rows.GetRequest(row.Get(), request.Get());
      Variant road;
      request->GetProperty(u"Street", road.Out());
      const auto until =
          std::chrono::steady_clock::now() + std::chrono::microseconds(microseconds_);
      // The work is spent before the answer is known, so a miss costs as much as a match. That is
      // what makes asking participants needlessly expensive.
      while (std::chrono::steady_clock::now() < until) {
      }
      // For 7 the rest is 1, so the participant with rest 1 answers M and the other two answer U.
      // Each number has exactly one participant that knows it.
      const bool is_mine = ToNumber<int32_t>(VariantToText(road)) % 3 == rest_;
      result->SetProperty(u"Status", Variant(is_mine ? u"M" : u"U"));
      // A miss stores an empty value, which also removes the number left by an earlier match.
      result->SetProperty(u"Found", is_mine ? road : Variant());
      rows.SetResult(answer.Get(), result.Get());
      if (hr = rows.WriteOutputRow(answer.Get()); Failed(hr)) return hr;
    }
    // S_FALSE from the end of the input is no failure, so it leads to the flush; a real failure is
    // returned without one.
    return Failed(hr) ? hr : rows.FlushOutput();
  }
  HRESULT MatchTable(ITable* input, const char16_t* columns, const char16_t*, IUnknown* output,
                     const char16_t* fields, IPropertySet* copies, ITrackCancel*) override {
    BatchLocateInfo rows;
    const HRESULT hr = rows.Init(static_cast<ILocator*>(this), input, columns, nullptr, output,
                                 fields, copies, nullptr, true);
    return Failed(hr) ? hr : Match(rows);
  }
  // The names agree with the fields of Output and with the list "Status,Found" passed when the
  // rows are set up.
  HRESULT GetMatchFields(IFields** out) override {
    return Fields({u"Status", u"Found"}).CopyTo(out);
  }
  HRESULT GetAddressFields(IFields** out) override { return Fields({u"Street"}).CopyTo(out); }
  HRESULT GetDefaultInputFieldNames(const char16_t*, VARIANT*) override { return E_NOTIMPL; }
  HRESULT GeocodeAddress(IPropertySet*, IPropertySet**) override { return E_NOTIMPL; }
  HRESULT CheckLocatorValid() override { return S_OK; }
  HRESULT GetName(BSTR*) override { return E_NOTIMPL; }
  HRESULT GetDescription(BSTR*) override { return E_NOTIMPL; }
  HRESULT GetCategory(BSTR*) override { return E_NOTIMPL; }
  HRESULT SetDescription(const char16_t*) override { return E_NOTIMPL; }
  HRESULT CreateUserInterface(IUnknown**) override { return E_NOTIMPL; }
  HRESULT GetUseMultithreading(VARIANT_BOOL*) override { return E_NOTIMPL; }
  // The setters for threads, cache and sharing accept their value and drop it, so a caller that
  // configures its participants gets S_OK but changes nothing here.
  HRESULT SetUseMultithreading(VARIANT_BOOL) override { return S_OK; }
  HRESULT GetNumThreads(int32_t*) override { return E_NOTIMPL; }
  HRESULT SetNumThreads(int32_t) override { return S_OK; }
  HRESULT GetBatchPresortCacheSize(int32_t*) override { return E_NOTIMPL; }
  HRESULT SetBatchPresortCacheSize(int32_t) override { return S_OK; }
  HRESULT SetShareDataManagers(VARIANT_BOOL) override { return S_OK; }
  HRESULT SetSkipSuggestionSetup(VARIANT_BOOL) override { return S_OK; }

 private:
  const int32_t rest_;
  const uint32_t microseconds_;
};

// Three participants with rests 0, 1 and 2. Both vectors run in parallel: participants[i] wraps
// locators[i], and its index is that same position.
struct Town {
  explicit Town(uint32_t microseconds) {
    for (int32_t i = 0; i < 3; ++i) {
      locators.push_back(MakeObject<Participant>(i, microseconds));
      participants.push_back(std::make_unique<WL>(Format(u"P%d", i), u""));
      // The object has several interfaces, so the cast names the one that is handed over.
      participants.back()->SetLocator(static_cast<ILocator*>(locators[i].Get()));
      participants.back()->index = static_cast<size_t>(i);
      participants.back()->worker.Make();
    }
  }
  HRESULT Match(int32_t count, const ComPtr<Output>& output) {
    BatchLocateInfo rows;
    const auto input = MakeObject<Numbers>(0, count);
    // The first participant stands in for the composite when the columns are resolved. Any of the
    // three would do, as they report the same address and match fields.
    Check(rows.InitForRowSource(static_cast<ILocator*>(locators[0].Get()), input.Get(), u"Road",
                                output.Get(), u"Status,Found", nullptr, nullptr));
    Geocoding::BatchSetup setup;
    setup.rows = &rows;
    input->GetFields(setup.input_fields.Out());
    // Passes the match on unchanged and reports a place for it, so no conversion work enters the
    // measurement.
    setup.convert = [](const WL&, IPropertySet* match) {
      return ConvertedMatch{ComPtr(match), /*has_place=*/true};
    };
    for (const auto& each : participants)
      setup.participants.push_back({each.get(), u"Road", {}, {}});
    // The setup that is moved in holds a pointer to `rows`. `rows` is declared earlier and so
    // outlives the batch; keep that order.
    GeocodingBatch batch(std::move(setup));
    Geocoding::CBatchGeocodingDispatcher dispatcher;
    // Feeds the batch: each row read gets an entry for all three participants, in their order, and
    // is then handed over. The feeder ends with the first result other than S_OK, be it S_FALSE at
    // the end of the input or a refusal by Add.
    return batch.Run(&dispatcher, [&] {
      for (;;) {
        auto row = std::make_unique<CMemRowInfo>();
        HRESULT hr = rows.NextInputRow(row->input.Out(), row->output.Out());
        if (hr != S_OK) return hr;
        for (const auto& each : participants) row->participants.push_back({each.get()});
        if (hr = batch.Add(std::move(row)); hr != S_OK) return hr;
      }
    });
  }

  std::vector<ComPtr<Participant>> locators;
  std::vector<std::unique_ptr<WL>> participants;
};

void MatchTable(benchmark::State& state) {
  // Divisible by three, so each participant knows exactly 10000 of the numbers.
  constexpr int32_t kRows = 30000;
  Town town(static_cast<uint32_t>(state.range(0)));
  const auto check = [&](int32_t matched) {
    if (matched != kRows) state.SkipWithError("not every row was matched once");
  };
  Compare(
      state,
      [&] {
        // A new output for each run starts its counters at zero, and without a delay it leaves the
        // participants' work as the main cost.
        const auto output = MakeObject<Output>();
        town.Match(kRows, output);
        check(output->matched);
      },
      [&] {
        int32_t matched = 0;
        for (int32_t i = 0; i < 3; ++i) {
          BatchLocateInfo rows;
          const auto output = MakeObject<Output>();
          // The inputs shrink to 30000, 20000 and 10000 rows, as each participant takes a third
          // away from those after it. That makes 60000 requests in all, the least that asking in
          // this order can need.
          rows.InitForRowSource(static_cast<ILocator*>(town.locators[i].Get()),
                                MakeObject<Numbers>(0, kRows / 3 * (3 - i)).Get(), u"Road",
                                output.Get(), u"Status,Found", nullptr, nullptr);
          town.locators[i]->Match(rows);
          matched += kRows / 3;  // that many numbers of each rest are left
        }
        check(matched);
      },
      /*block=*/1);
}
// The argument is the work per request in microseconds. At 0 nearly all that remains is the cost
// of handling rows, so the batch's own overhead shows most clearly there.
BENCHMARK(MatchTable)->Arg(0)->Arg(20)->Arg(100)->Unit(benchmark::kMillisecond);

void SlowOutput(benchmark::State& state) {
  // Participants without work against an output that takes 20 microseconds a row: answers can be
  // ready sooner than they are written, and whatever is not held back piles up in memory.
  Town town(0);
  malloc_trim(0);
  // Counts bytes in allocated blocks, not the size of the process. Taken after the town is built,
  // so its objects are not counted as growth.
  const size_t before = mallinfo2().uordblks;
  // Atomic because this thread sets it while the watcher reads it. `most` needs no such care: only
  // the watcher touches it until the join.
  std::atomic<bool> is_over = false;
  size_t most = 0;
  std::thread watch([&] {
    while (!is_over) {
      most = std::max(most, mallinfo2().uordblks);
      // Samples every 20 ms, so a shorter peak can slip through; growth that lasts for seconds
      // does not.
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
  });
  for (auto _ : state) {
    const auto output = MakeObject<Output>(20);
    town.Match(static_cast<int32_t>(state.range(0)), output);
    if (output->rows != state.range(0)) state.SkipWithError("a row is missing");
  }
  // The flag must be set before the join, or the watcher would never end, and `most` may be read
  // only after it.
  is_over = true;
  watch.join();
  state.counters["MB"] = static_cast<double>(most - before) / 1e6;
}
// One iteration is enough, as the output alone takes at least 5 s for 250000 rows and 20 s for
// 1000000.
BENCHMARK(SlowOutput)->Arg(250000)->Arg(1000000)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace

BENCHMARK_MAIN();
