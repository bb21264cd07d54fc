// What a user types, in one line; or an address and, in the next line, the key of a suggestion. A key
// that starts with "SourceName=" is one in the clear. Other lines with "=" say where to look.
#include <cstdlib>
#include <fstream>

#include "fuzz.h"
#include "interfaces/locators/address_geocoding.h"
#include "interfaces/locators/completer.h"
#include "locators/base/magic_key.h"
#include "platform/data/arrays.h"

namespace Fuzz {

namespace {

constexpr double kSeconds = 2, kTownSeconds = 6;  // as for requests

// Asks for an address by its text and key. The call has to succeed whatever the key is: a failure
// ends the program, just as lateness does.
void Find(ILocator* locator, const Variant& text, const Variant& key, double seconds) {
  const ComPtr<IPropertySet> request = NewPropertySet();
  request->SetProperty(u"Address", text);
  request->SetProperty(u"magicKey", key);
  ComPtr<IPropertySet> match;
  const Watch watch(seconds);
  watch.Check("GeocodeAddress", ComPtr<ILocator>(locator).As<IAddressGeocoding>()->GeocodeAddress(
                                    request.Get(), match.Out()));
}

void Suggest(const Input& input) {
  static const std::vector<ComPtr<ILocator>> all = [] {
    std::vector<ComPtr<ILocator>> opened;
    for (size_t i = 0; i < kTownSize; ++i) opened.push_back(OpenLocator(i));
    return opened;
  }();
  ILocator* const locator = all[input.choice].Get();
  // The last locator in kTown gets the longer time.
  const double seconds = input.choice + 1 < kTownSize ? kSeconds : kTownSeconds;
  const auto completer = ComPtr<ILocator>(locator).As<ICompleter>();
  if (!completer) return;
  std::vector<String> lines = input.Lines();
  const ComPtr<IPropertySet> typed = NewPropertySet();
  const bool may_fail =
      !lines.back().starts_with(u"SourceName=") && TakeProperties(&lines, 1, typed.Get());
  if (lines.size() > 1) {
    const String& key = lines[1];
    // TakeProperties leaves no line with "=" after the first, so this holds only for keys in the
    // clear. They are encoded here, which lets the mutator change the readable text inside; other
    // keys are passed on as they are.
    const bool is_clear = key.find(u'=') != String::npos;
    return Find(locator, Variant(lines[0]), Variant(is_clear ? EncodeKeyText64(key) : key),
                seconds);
  }

  typed->SetProperty(u"text", Variant(lines[0]));
  ComPtr<IArray> rows;
  const Watch watch(seconds);
  const HRESULT hr = completer->Suggest(typed.Get(), rows.Out());
  // Properties from the text may be refused; plain typed text may not.
  watch.Check("Suggest", may_fail ? S_OK : hr);
  if (!rows || CountOf(rows.Get()) == 0) return;
  // The first row, picked.
  ComPtr<IUnknown> row;
  Variant text, key;
  rows->Element(0, row.Out());
  row.As<IPropertySet>()->GetProperty(u"Text", text.Out());
  row.As<IPropertySet>()->GetProperty(u"magicKey", key.Out());
  // What the library suggests it must also accept: the text and key of its own row have to geocode
  // without failure.
  Find(locator, text, key, seconds);
  if (const char* folder = std::getenv("FUZZ_KEYS")) {  // for later runs to change
    static int count = 0;
    // Written in the form this harness reads: letter, text, and the decoded key on the next line.
    // The count starts at 0 in every process, so a later run with the same folder overwrites these
    // files.
    std::ofstream(std::string(folder) + "/key" + std::to_string(count++))
        << static_cast<char>('a' + input.choice) << ToUtf8(ToText(text)) << '\n'
        << ToUtf8(DecodeKeyText64(ToText(key)));
  }
}

}  // namespace

}  // namespace Fuzz

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  Fuzz::Suggest(Fuzz::Input(data, size, Fuzz::kTownSize));
  return 0;
}

extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t max_size,
                                          unsigned seed) {
  // With the line end among the separators, words can move between the typed text and the key.
  return Fuzz::MutateWords(data, size, max_size, seed, " ,\n");
}
