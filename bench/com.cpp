// The component model's hot calls beside what plain C++ offers for the same.
#include <memory>
#include <string>
#include <variant>

#include "compare.h"
#include "platform/com/com_object.h"

using namespace Vrel;

namespace {

// At 28 characters the text is too long for the buffer inside a std::u16string of the common
// libraries, so the plain copies allocate too.
const char16_t kAddress[] = u"12 Larkspur Lane, Fernhollow";

void CopyText(benchmark::State& state) {
  BSTR text = SysAllocString(kAddress);
  const std::u16string other = kAddress;
  Compare(
      state,
      [&] {
        // The length comes from the prefix of the BSTR, so neither side searches for the end of
        // the text.
        BSTR copy = SysAllocStringLen(text, SysStringLen(text));
        benchmark::DoNotOptimize(copy);
        SysFreeString(copy);
      },
      [&] {
        std::u16string copy = other;
        benchmark::DoNotOptimize(copy);
      });
  SysFreeString(text);
}
BENCHMARK(CopyText);

// VariantCopy and VariantClear of one value; 0 a whole number, 1 a text.
void CopyValue(benchmark::State& state) {
  using Value = std::variant<std::monostate, int32_t, double, std::u16string>;
  VARIANT value;
  VariantInit(&value);
  value.vt = VT_I4;
  Value other = int32_t{0};
  // The text takes the place of the number in the union. From here `value` owns the BSTR, which
  // the VariantClear after the comparison frees.
  if (state.range(0) == 1) {
    value.vt = VT_BSTR;
    value.bstrVal = SysAllocString(kAddress);
    other = kAddress;
  }
  // Hides the contents of both sources from the compiler, which could otherwise shape the copies
  // for the one type it sees being stored.
  benchmark::DoNotOptimize(value);
  benchmark::DoNotOptimize(other);
  Compare(
      state,
      [&] {
        VARIANT copy;
        // VariantCopy first clears its destination, so the copy must hold a valid type beforehand.
        VariantInit(&copy);
        VariantCopy(&copy, &value);
        benchmark::DoNotOptimize(copy);
        VariantClear(&copy);
      },
      [&] {
        Value copy = other;
        benchmark::DoNotOptimize(copy);
      });
  VariantClear(&value);
}
BENCHMARK(CopyValue)->Arg(0)->Arg(1);

// The virtual destructor adds a table pointer to the 64 bytes, as an object with interfaces would
// have one.
struct Thing {  // as large as an error list
  virtual ~Thing() = default;
  char bytes[64] = {};
};

void MakeByKeptFactory(benchmark::State& state) {
  ComPtr<IClassFactory> factory;
  // The factory is fetched once, outside the timed bodies, so only CreateInstance and the release
  // of the object are measured.
  CoGetClassObject(kErrorListClass, IClassFactory::kIid, reinterpret_cast<void**>(factory.Out()));
  Compare(
      state,
      [&] {
        ComPtr<IErrorList> object;
        factory->CreateInstance(nullptr, IErrorList::kIid, reinterpret_cast<void**>(object.Out()));
        benchmark::DoNotOptimize(object);
      },
      [&] {
        auto object = std::make_shared<Thing>();
        benchmark::DoNotOptimize(object);
      });
}
BENCHMARK(MakeByKeptFactory);

void MakeByIdentifier(benchmark::State& state) {
  Compare(
      state,
      [&] {
        ComPtr<IErrorList> object;
        // Goes by the class identifier each time. Against MakeByKeptFactory, the difference is
        // what finding the class costs.
        CreateInstance(kErrorListClass, object.Out());
        benchmark::DoNotOptimize(object);
      },
      [&] {
        auto object = std::make_shared<Thing>();
        benchmark::DoNotOptimize(object);
      });
}
BENCHMARK(MakeByIdentifier);

void SetNoError(benchmark::State& state) {
  // The error object of COM belongs to the thread, so the plain counterpart is kept per thread
  // too.
  thread_local std::unique_ptr<std::string> error;
  Compare(
      state, [] { SetErrorInfo(nullptr); },
      [] {
        error.reset();
        benchmark::DoNotOptimize(error);
      });
}
BENCHMARK(SetNoError);

void NumberToTextAndBack(benchmark::State& state) {
  VARIANT number, text;
  VariantInit(&number);
  VariantInit(&text);
  Compare(
      state,
      [&] {
        VariantClear(&number);
        number.vt = VT_I4;
        number.lVal = 12345;
        // `text` still holds the string of the round before; VariantChangeType releases it when it
        // writes the new one. The last one is left for the VariantClear at the end, while `number`
        // ends as VT_I4 and owns nothing.
        VariantChangeType(&text, &number, VT_BSTR);
        VariantChangeType(&number, &text, VT_I4);
        benchmark::DoNotOptimize(number);
      },
      [&] {
        std::string other = std::to_string(12345);
        benchmark::DoNotOptimize(other);
        benchmark::DoNotOptimize(std::stoi(other));
      });
  VariantClear(&text);
}
BENCHMARK(NumberToTextAndBack);

}  // namespace

BENCHMARK_MAIN();
