// The component model's hot calls beside what plain C++ offers for the same.
#include <benchmark/benchmark.h>

#include <memory>
#include <string>
#include <variant>

#include "platform/com/com_object.h"

namespace {

const char16_t kAddress[] = u"380 New York Street, Redlands";

void CopyBstr(benchmark::State& state) {
  BSTR text = SysAllocString(kAddress);
  for (auto _ : state) {
    BSTR copy = SysAllocStringLen(text, SysStringLen(text));
    benchmark::DoNotOptimize(copy);
    SysFreeString(copy);
  }
  SysFreeString(text);
}
BENCHMARK(CopyBstr);

void CopyString(benchmark::State& state) {
  std::u16string text = kAddress;
  for (auto _ : state) {
    std::u16string copy = text;
    benchmark::DoNotOptimize(copy);
  }
}
BENCHMARK(CopyString);

using Value = std::variant<std::monostate, int32_t, double, std::u16string>;

void CopyVariants(benchmark::State& state) {
  VARIANT values[3];
  for (VARIANT& value : values) VariantInit(&value);
  values[0].vt = VT_I4;
  values[1].vt = VT_R8;
  values[2].vt = VT_BSTR;
  values[2].bstrVal = SysAllocString(kAddress);
  for (auto _ : state) {
    for (const VARIANT& value : values) {
      VARIANT copy;
      VariantInit(&copy);
      VariantCopy(&copy, &value);
      benchmark::DoNotOptimize(copy);
      VariantClear(&copy);
    }
  }
  VariantClear(&values[2]);
}
BENCHMARK(CopyVariants);

void CopyStdVariants(benchmark::State& state) {
  const Value values[] = {int32_t{1}, 1.0, std::u16string(kAddress)};
  for (auto _ : state) {
    for (const Value& value : values) {
      Value copy = value;
      benchmark::DoNotOptimize(copy);
    }
  }
}
BENCHMARK(CopyStdVariants);

void MakeByKeptFactory(benchmark::State& state) {
  ComPtr<IClassFactory> factory;
  CoGetClassObject(kErrorListClass, IClassFactory::kIid, reinterpret_cast<void**>(factory.Out()));
  for (auto _ : state) {
    ComPtr<IErrorList> object;
    factory->CreateInstance(nullptr, IErrorList::kIid, reinterpret_cast<void**>(object.Out()));
    benchmark::DoNotOptimize(object);
  }
}
BENCHMARK(MakeByKeptFactory);

void MakeByIdentifier(benchmark::State& state) {
  for (auto _ : state) {
    ComPtr<IErrorList> object;
    CreateInstance(kErrorListClass, object.Out());
    benchmark::DoNotOptimize(object);
  }
}
BENCHMARK(MakeByIdentifier)->Threads(1)->Threads(4);

void MakeShared(benchmark::State& state) {
  struct Thing {  // as many bytes as an error list holds
    virtual ~Thing() = default;
    char bytes[64] = {};
  };
  for (auto _ : state) {
    std::shared_ptr<Thing> object = std::make_shared<Thing>();
    benchmark::DoNotOptimize(object);
  }
}
BENCHMARK(MakeShared);

void SetNoError(benchmark::State& state) {
  for (auto _ : state) SetErrorInfo(nullptr);
}
BENCHMARK(SetNoError);

void ResetThreadLocal(benchmark::State& state) {
  thread_local std::unique_ptr<std::string> error;
  for (auto _ : state) {
    error.reset();
    benchmark::DoNotOptimize(error);
  }
}
BENCHMARK(ResetThreadLocal);

void Convert(benchmark::State& state) {
  VARIANT number, text;
  VariantInit(&number);
  VariantInit(&text);
  for (auto _ : state) {
    number.vt = VT_I4;
    number.lVal = 12345;
    VariantChangeType(&text, &number, VT_BSTR);
    VariantChangeType(&number, &text, VT_R8);
    benchmark::DoNotOptimize(number);
  }
  VariantClear(&text);
}
BENCHMARK(Convert);

}  // namespace

BENCHMARK_MAIN();
