/*
 * Gives the harnesses locators to ask, a folder in which one file of a locator can be swapped, a
 * limit on processor time, and mutators that work on words or XML elements. A harness turns its
 * bytes into an Input, puts the text into a CaseFolder or a request, and asks the library, mostly
 * through TryLocator or TryStyle. Refusals are mostly ignored there, while lateness, or a failure
 * handed to Watch, aborts the program. The replaced __cxa_throw does the same for exceptions that
 * point to a mistake, even where the library would catch them. The mutators draw their choices
 * from the seed.
 */
#include "fuzz.h"

#include <dlfcn.h>
#include <sanitizer/asan_interface.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <new>
#include <optional>
#include <random>
#include <stdexcept>
#include <typeinfo>
#include <variant>

#include "interfaces/locators/address_candidates.h"
#include "interfaces/locators/address_geocoding.h"
#include "interfaces/locators/address_inputs.h"
#include "interfaces/locators/completer.h"
#include "interfaces/locators/create_loc_style.h"
#include "interfaces/locators/reference_data_tables.h"
#include "interfaces/locators/reverse_geocoding.h"
#include "interfaces/styles/enum_reference_data_table.h"
#include "interfaces/styles/reference_data_table.h"
#include "interfaces/workspaces/manager/locator_manager.h"
#include "interfaces/workspaces/names/enum_locator.h"
#include "platform/data/arrays.h"
#include "platform/data/fields.h"
#include "platform/geometry/geometry.h"

extern "C" size_t LLVMFuzzerMutate(uint8_t* data, size_t size, size_t max_size);

// In place of the language's own, which it calls.
extern "C" void __cxa_throw(void* exception, std::type_info* type, void (*destructor)(void*)) {
  // The types are compared exactly, so a class derived from one of these, such as
  // std::bad_array_new_length from std::bad_alloc, is thrown as usual.
  for (const std::type_info* mistake :
       {&typeid(std::out_of_range), &typeid(std::length_error), &typeid(std::bad_alloc),
        &typeid(std::bad_cast), &typeid(std::bad_function_call), &typeid(std::bad_variant_access),
        &typeid(std::bad_optional_access)}) {
    if (*type != *mistake) continue;
    std::fprintf(stderr, "The library throws %s\n", type->name());
    std::abort();
  }
  // Unwinding leaves frames without running the code that clears their marks in AddressSanitizer's
  // shadow memory. Without this call, later use of the same stack could be reported as an error.
  __asan_handle_no_return();
  using Throw = void (*)(void*, std::type_info*, void (*)(void*));
  // RTLD_NEXT finds the definition that follows this one in the search order, which is the
  // runtime's. A plain call by name would come back here without end.
  static const auto next = reinterpret_cast<Throw>(dlsym(RTLD_NEXT, "__cxa_throw"));
  next(exception, type, destructor);
  std::abort();
}

namespace Fuzz {

std::vector<String> Input::Lines() const {
  // Starting with one empty line makes an empty text give one line, and "a\n" give two, the second
  // empty.
  std::vector<String> lines(1);
  for (const char16_t unit : ToWide(text)) {
    if (unit == '\n') {
      lines.emplace_back();
    } else {
      lines.back() += unit;
    }
  }
  return lines;
}

namespace {

ISpatialReference* Wgs84() {
  // The static pointer holds the reference until the program ends, so callers may use the raw
  // pointer without owning it.
  static const ComPtr<ISpatialReference> wgs84 = [] { return MakeSpatialReference(kWgs84Text); }();
  return wgs84.Get();
}

}  // namespace

ComPtr<ILocator> OpenLocator(size_t choice) {
  const char* const folder = std::getenv("FUZZ_TOWN");
  // The choice is not checked here. It must be below kTownSize, which Input ensures when it is
  // built with at most that many choices.
  return Host::OpenLocator(std::string(folder ? folder : VREL_FUZZ_TOWN) + "/" + kTown[choice]);
}

ComPtr<IPoint> MakePoint(double x, double y) { return Vrel::MakePoint(x, y, Wgs84()); }

bool TakeProperties(std::vector<String>* lines, size_t first, IPropertySet* request) {
  const size_t count = lines->size();
  // From the last line to the first, so that erasing line i does not shift those still to be
  // looked at. If a name comes twice, the upper line is therefore set last. With no more than
  // `first` lines the loop does not run.
  for (size_t i = count; i-- > first;) {
    const String& line = (*lines)[i];
    const size_t sign = line.find(u'=');
    if (sign == String::npos) continue;
    const String name = line.substr(0, sign), value = line.substr(sign + 1);
    double numbers[4] = {};
    std::u16string_view rest = value;
    // Each number is read from where the one before it ended. This happens for every line with a
    // sign, though only the three names below use the result.
    for (double& number : numbers) number = ToNumber<double>(rest, &rest);
    if (name == u"location") {
      request->SetProperty(u"location", Variant(MakePoint(numbers[0], numbers[1])));
    } else if (name == u"searchExtent") {
      const ComPtr<IEnvelope> box =
          MakeEnvelope(numbers[0], numbers[1], numbers[2], numbers[3], Wgs84());
      request->SetProperty(u"searchExtent", Variant(box));
    } else if (name == u"distance") {
      request->SetProperty(name.c_str(), Variant(numbers[0]));
    } else if (value.starts_with(u'#')) {
      // The mark at the front chooses the type of the value: '#' a double, '%' an int32_t,
      // anything else text. The names above are tested first, so "distance=%5" does not become a
      // whole number.
      request->SetProperty(name.c_str(), Variant(ToNumber<double>(value.substr(1))));
    } else if (value.starts_with(u'%')) {
      request->SetProperty(name.c_str(), Variant(ToNumber<int32_t>(value.substr(1))));
    } else {
      request->SetProperty(name.c_str(), Variant(value));
    }
    // A line that was taken must not be left for the caller, who would read it as part of an
    // address.
    lines->erase(lines->begin() + static_cast<ptrdiff_t>(i));
  }
  return lines->size() < count;
}

double Watch::Now() {
  timespec now;
  // This clock adds up the time of all threads of the process, so work that the library hands to
  // other threads counts, too.
  clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &now);
  return static_cast<double>(now.tv_sec) + 1e-9 * static_cast<double>(now.tv_nsec);
}

void Watch::Check(const char* what) const {
  // The end is fixed when the Watch is made, so several checks of one Watch share a single
  // allowance.
  if (const double late = Now() - end_; late > 0) {
    std::fprintf(stderr, "%s took %.2f s longer than it may\n", what, late);
    std::abort();
  }
}

void Watch::Check(const char* what, HRESULT hr) const {
  // Time comes first: a call that is both late and failed is reported as late.
  Check(what);
  if (Succeeded(hr)) return;
  ComPtr<IErrorInfo> info;
  BString reason;
  // Without an error object the reason stays empty, and the message has only the code.
  if (GetErrorInfo(info.Out()) == S_OK) info->GetDescription(reason.Out());
  std::fprintf(stderr, "%s failed with 0x%08X %s\n", what, static_cast<uint32_t>(hr),
               ToUtf8(reason).c_str());
  std::abort();
}

// Asks whatever interfaces the locator has, one after another. The results of the calls are
// dropped, and only the time is checked: the 20 seconds are for all of them together, including
// the opening.
void TryLocator(const std::string& folder, const char16_t* name) {
  const Watch watch(20);
  const auto manager = CreateObject<ILocatorManager>(kLocatorManagerClass);
  ComPtr<ILocatorWorkspace> workspace;
  Host::Must(manager->GetLocatorWorkspaceFromPath(ToWide(folder).c_str(), workspace.Out()),
             "The folder cannot be opened");
  ComPtr<ILocator> locator;
  // A damaged file may well be refused here. That is a fine answer as long as it came in time.
  if (Failed(workspace->GetLocator(name, locator.Out()))) {
    return watch.Check("GetLocator");
  }
  if (const auto inputs = locator.As<IAddressInputs>()) {
    ComPtr<IFields> fields;
    inputs->GetAddressFields(fields.Out());
  }
  if (const auto geocoding = locator.As<IAddressGeocoding>()) {
    ComPtr<IFields> fields;
    geocoding->GetMatchFields(fields.Out());
    const ComPtr<IPropertySet> request = NewPropertySet();
    request->SetProperty(u"Address", Variant(u"120 N Main St, Larkhaven, ME 04999"));
    ComPtr<IPropertySet> match;
    geocoding->GeocodeAddress(request.Get(), match.Out());
    watch.Check("GeocodeAddress");
  }
  if (const auto candidates = locator.As<IAddressCandidates>()) {
    const ComPtr<IPropertySet> request = NewPropertySet();
    request->SetProperty(u"Street", Variant(u"Elm St & 1st St"));
    request->SetProperty(u"City", Variant(u"Larkhaven"));
    ComPtr<IArray> found;
    candidates->FindCandidates(request.Get(), found.Out());
    watch.Check("FindCandidates");
  }
  if (const auto completer = locator.As<ICompleter>()) {
    const ComPtr<IPropertySet> request = NewPropertySet();
    request->SetProperty(u"text", Variant(u"120 n ma"));
    ComPtr<IArray> rows;
    completer->Suggest(request.Get(), rows.Out());
    watch.Check("Suggest");
  }
  if (const auto reverse = locator.As<IReverseGeocoding>()) {
    static const ComPtr<IPoint> place = MakePoint(-69.2046, 43.2034);
    ComPtr<IPropertySet> address;
    reverse->ReverseGeocode(place.Get(), VARIANT_FALSE, address.Out());
    watch.Check("ReverseGeocode");
  }
}

// Takes the first style that the default locators list, sets the same table for every role it asks
// for, and makes the locator "Made" of it. A style that cannot be listed, has no tables or is
// refused by AddLocator ends the attempt quietly, since the input is the style's definition.
void TryStyle(const std::string& folder, const std::string& table) {
  const ComPtr<ILocatorWorkspace> workspace = Host::OpenLocatorFolder(folder);
  ComPtr<IEnumLocator> styles;
  ComPtr<ILocator> style, made;
  if (Failed(Host::OpenDefaultLocators()->GetLocators(ILocatorWorkspace::kStyles, nullptr,
                                                      styles.Out())) ||
      styles->Next(style.Out()) != S_OK) {
    return;
  }
  ComPtr<IEnumReferenceDataTable> tables;
  const auto owner = style.As<IReferenceDataTables>();
  if (!owner || Failed(owner->GetTables(tables.Out())) || !tables) return;
  ComPtr<ITable> data;
  try {
    // OpenTable reports failure by throwing. Caught here, it ends this attempt and not the whole
    // run.
    data = Host::OpenTable(table);
  } catch (const Host::Trouble&) {
    return;
  }
  for (ComPtr<IReferenceDataTable> role; tables->Next(role.Out()) == S_OK;) {
    role.As<IReferenceDataTableEdit>()->SetDataset(data.Get());
  }
  if (Failed(workspace->AddLocator(u"Made", style.Get(), nullptr, nullptr, made.Out()))) return;
  // Lets go of the new locator, so that this function does not hold it while TryLocator opens it
  // by name and DeleteLocator removes it.
  made.Reset();
  TryLocator(folder, u"Made");
  // The harness keeps one folder for all its inputs, so the name must be free again for the next
  // one.
  workspace->DeleteLocator(u"Made");
}

// ---- A locator with a changed file --------------------------------------------------------------

CaseFolder::CaseFolder() {
  // The process number keeps harnesses that run side by side out of each other's folders.
  path_ = (std::filesystem::temp_directory_path() / ("fuzz." + std::to_string(getpid()))).string();
  std::filesystem::create_directories(path_);
  for (const auto& file : std::filesystem::directory_iterator(VREL_FUZZ_TOWN)) {
    Link(file.path().filename(), file.path().filename());
  }
  std::filesystem::create_directory(path_ + "/Locators");
  std::filesystem::copy(VREL_FUZZ_STYLES "/shared", path_ + "/Locators/shared",
                        std::filesystem::copy_options::recursive);
  // The 1 replaces a value that is already set. The harnesses build their folder before they first
  // ask a locator.
  setenv("VREL_HOME", path_.c_str(), 1);
}

CaseFolder::~CaseFolder() {
  std::error_code ignored;
  // With an error code remove_all reports trouble without throwing a filesystem error, which must
  // not leave a destructor.
  std::filesystem::remove_all(path_, ignored);
}

void CaseFolder::Write(const std::string& file, std::string_view text) const {
  const std::string path = path_ + "/" + file;
  // Opening a link for writing would follow it and overwrite the file of the sample town. The link
  // goes first, and a plain file is simply truncated.
  if (std::filesystem::is_symlink(path)) std::filesystem::remove(path);
  std::ofstream(path, std::ios::binary | std::ios::trunc) << text;
}

void CaseFolder::UseFile(const std::string& extension, size_t choice) const {
  // For example, choice 1 with ".lox" links Case.lox to the town's Streets.lox.
  Link(kTown[choice] + extension, "Case" + extension);
}

void CaseFolder::UseIndex(size_t choice) const { UseFile(".lox", choice); }

void CaseFolder::Link(const std::string& from, const std::string& to) const {
  // Removed even if there is nothing to link to: otherwise the file of an earlier input's locator
  // would stay beside this one's. It also has to go because create_symlink fails on a name that
  // exists.
  std::filesystem::remove(path_ + "/" + to);
  const std::string file = std::string(VREL_FUZZ_TOWN "/") + from;
  if (std::filesystem::exists(file)) std::filesystem::create_symlink(file, path_ + "/" + to);
}

// ---- Changes of a text --------------------------------------------------------------------------

static size_t Store(std::string_view text, uint8_t* data, size_t max_size) {
  // A change may have made the text longer than libFuzzer's buffer, so the end is cut off.
  text = text.substr(0, max_size);
  std::memcpy(data, text.data(), text.size());
  return text.size();
}

size_t MutateWords(uint8_t* data, size_t size, size_t max_size, uint32_t seed,
                   std::string_view separators, bool moves) {
  std::minstd_rand random(seed);
  // A number from 0 to end - 1, and 0 for an empty range, which avoids a division by zero.
  const auto below = [&](size_t end) { return end > 0 ? random() / 7 % end : 0; };
  // One change in three is left to libFuzzer, or one in twenty without `moves`, as is a text with
  // nothing after its letter. Only when libFuzzer gets the whole buffer can the letter change, and
  // with it the locator.
  if (below(moves ? 3 : 20) == 0 || size < 2) return LLVMFuzzerMutate(data, size, max_size);

  const char letter = static_cast<char>(data[0]);
  std::string text(reinterpret_cast<char*>(data) + 1, size - 1);
  struct Word {
    size_t start, length;
  };
  std::vector<Word> words;
  for (size_t at = 0; at < text.size();) {
    const size_t start = text.find_first_not_of(separators, at);
    if (start == std::string::npos) break;
    // The last word has no separator behind it; min turns npos into the end of the text. With
    // blanks as separators, "12 Elm St" gives the words {0, 2}, {3, 3} and {7, 2}.
    at = std::min(text.find_first_of(separators, start), text.size());
    words.push_back({start, at - start});
  }
  if (words.empty()) return LLVMFuzzerMutate(data, size, max_size);

  // Among them are numbers at the edge of common types: 2147483648 is one more than an int32_t
  // holds, 4294967295 is the largest uint32_t, and twenty nines exceed 64 bits.
  static const std::string kAwkward[] = {"",
                                         "0",
                                         "-1",
                                         "1",
                                         "2147483648",
                                         "4294967295",
                                         "99999999999999999999",
                                         "1e308",
                                         "nan",
                                         "0x10",
                                         ".",
                                         "..",
                                         "*",
                                         std::string(300, 'A'),
                                         "\xC3\x9F",
                                         "\xE2\x80\xAF",
                                         "\xF0\x9F\x8F\xA0",
                                         "True",
                                         "False"};
  // Words of addresses, one a line.
  static const std::vector<std::string> kKnown = [] {
    std::vector<std::string> known;
    // If the file is missing the list stays empty, and the branch below that needs it is skipped.
    std::ifstream file(VREL_FUZZ_TOWN "/../words");
    for (std::string line; std::getline(file, line);) known.push_back(line);
    return known;
  }();
  const Word word = words[below(words.size())];
  if (moves && !kKnown.empty() && below(4) == 0) {
    const std::string known = kKnown[below(kKnown.size())];
    if (below(2) == 0) {
      text.replace(word.start, word.length, known);
    } else {
      text.insert(word.start, known + ' ');
    }
    return Store(letter + text, data, max_size);
  }
  // Without `moves` only the first three cases can come up, which leave the order of words alone.
  // With it, 3 and 4 both lead to the default, so two in five of these changes move or drop words.
  switch (below(moves ? 5 : 3)) {
    case 0:  // one word becomes another
    {
      const Word other = words[below(words.size())];
      text.replace(word.start, word.length, text.substr(other.start, other.length));
      break;
    }
    case 1:
      text.replace(word.start, word.length, kAwkward[below(std::size(kAwkward))]);
      break;
    case 2: {  // changed by libFuzzer, which knows what the library compares with
      // The 20 bytes more are room for the word to grow; resize then cuts the buffer to the length
      // that libFuzzer returns.
      std::string changed(word.length + 20, '\0');
      std::memcpy(changed.data(), text.data() + word.start, word.length);
      changed.resize(LLVMFuzzerMutate(reinterpret_cast<uint8_t*>(changed.data()), word.length,
                                      changed.size()));
      text.replace(word.start, word.length, changed);
      break;
    }
    default: {  // some words go, or come again elsewhere
      const size_t first = below(words.size());
      const size_t last = std::min(words.size() - 1, first + below(12));
      // The piece runs up to the start of the next word and so takes its separators along. In "12
      // Elm St", words 0 to 1 are "12 Elm " with the blank, and the rest still reads as a text.
      const size_t end = last + 1 < words.size() ? words[last + 1].start : text.size();
      const std::string some = text.substr(words[first].start, end - words[first].start);
      if (below(2) == 0) {
        text.erase(words[first].start, some.size());
      } else {
        text.insert(word.start, some);
      }
    }
  }
  return Store(letter + text, data, max_size);
}

namespace {

// The end of the element that starts there, npos for what is none.
size_t EndOfElement(const std::string& text, size_t start) {
  const size_t end = text.find('>', start);
  // The name keeps its '<'. For a closing tag it ends at the slash and is just "<", so the test of
  // its size refuses those, too.
  const std::string name = text.substr(start, text.find_first_of(" />\n", start) - start);
  if (end == std::string::npos || name.size() < 2 || name[1] == '!' || name[1] == '?') {
    return std::string::npos;
  }
  if (text[end - 1] == '/') return end + 1;
  const std::string close = "</" + name.substr(1) + ">";
  // Counts open elements of the same name, so that the inner end tag is not taken for the outer
  // one: in <a><a></a></a> the depth goes 1, 2, 1, 0.
  size_t depth = 1;
  for (size_t at = end; (at = text.find('<', at + 1)) != std::string::npos;) {
    if (text.compare(at, close.size(), close) == 0) {
      if (--depth == 0) return at + close.size();
    } else if (text.compare(at, name.size(), name) == 0 &&
               std::strchr(" >\n", text[at + name.size()]) && text[text.find('>', at) - 1] != '/') {
      ++depth;
    }
  }
  return std::string::npos;
}

// One element goes, or comes again before or in place of another.
size_t MutateElements(uint8_t* data, size_t size, size_t max_size, uint32_t seed) {
  std::string text(reinterpret_cast<char*>(data), size);
  std::minstd_rand random(seed);
  std::string element;
  // The first round picks an element to copy and the second a place for it. One time in three the
  // first round already stops with `element` still empty, which removes the element found or
  // changes nothing.
  for (int i = 0; i < 2; ++i) {
    const size_t start = text.find('<', random() / 7 % (size + 1));
    const size_t end = start == std::string::npos ? start : EndOfElement(text, start);
    // No element begins there; the data has not been touched, so its old length is right.
    if (end == std::string::npos) return size;
    if (i == 1 || random() / 7 % 3 == 0) {
      text.replace(start, random() / 7 % 2 ? end - start : 0, element);
      break;
    }
    element = text.substr(start, end - start);
  }
  // Too long a result is dropped, not cut, as a cut would leave elements without their end.
  if (text.size() > max_size) return size;
  std::memcpy(data, text.data(), text.size());
  return text.size();
}

}  // namespace

size_t MutateDefinition(uint8_t* data, size_t size, size_t max_size, uint32_t seed) {
  // Even seeds change whole elements, odd ones single words. The separators take a tag apart: <a
  // b="1"> has the words a, b and 1, so the marks around them mostly survive.
  if (seed % 2 == 0) return MutateElements(data, size, max_size, seed);
  return MutateWords(data, size, max_size, seed, "\n<>\"= /", /*moves=*/false);
}

}  // namespace Fuzz
