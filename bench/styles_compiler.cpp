// Compiling 8,000 definitions of a grammar beside 2,000, in one run:
//
//   cmake -S . -B out/release -G Ninja -DCMAKE_BUILD_TYPE=Release
//   cmake --build out/release --target bench_styles_compiler
//   out/release/bench_styles_compiler
//
// "ratio" is to stay below 6: the document is walked once. Counting for each element those in front
// of it would give 16.
#include "compare.h"
#include "styles/compiler/rules_compiler.h"

using namespace Vrel;

namespace {

ComPtr<IXMLDOMDocument> MakeDefinition(int count) {
  String xml =
      u"<locators><locator><outputs><output component=\"Score\"/></outputs><grammar><section>";
  for (int i = 0; i < count; ++i) {
    xml += Format(
        u"<def name=\"d%d\"><alt><elt ref=\"d%d\"/><result tag=\"t\"><input_value/>"
        u"<format><value>x</value></format></result></alt></def>",
        i, i / 2);
  }
  xml += u"</section></grammar></locator></locators>";
  ComPtr<IXMLDOMDocument> document = NewXmlDocument();
  VARIANT_BOOL loaded = VARIANT_FALSE;
  document->loadXML(xml.c_str(), &loaded);
  return document;
}

void CompileDefinitions(benchmark::State& state) {
  const auto many = MakeDefinition(8000), few = MakeDefinition(2000);
  const auto compile = [&](IXMLDOMNode* document) {
    if (RulesCompiler(document).Compile().size() < 2000) state.SkipWithError("nothing compiled");
  };
  Compare(
      state, [&] { compile(many.Get()); }, [&] { compile(few.Get()); }, /*block=*/1);
}
BENCHMARK(CompileDefinitions)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
