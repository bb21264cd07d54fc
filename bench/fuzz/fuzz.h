// What the harnesses share: locators to ask, a look at the time, and changes of a text that keep
// its form.
//
// A harness is a program of libFuzzer: it gets one text after another and lets the library work on
// it. The library may refuse a text or answer. It may not crash, hang or touch memory that is not
// its own. Nor may it throw what only a mistake throws, such as std::out_of_range: callers would get
// that as a failure, so fuzz.cpp ends the program where it is thrown.
//
// The first letter of each text is no part of it: it says which locator gets the rest, 'a' the
// first.
#ifndef BENCH_FUZZ_FUZZ_H_
#define BENCH_FUZZ_FUZZ_H_

#include <ctime>
#include <string>
#include <string_view>
#include <vector>

#include "library.h"
#include "platform/geometry/geometry.h"

namespace Fuzz {

using namespace Vrel;

// The locators that bench/fuzz/run makes of the sample town, in the order of their letters.
inline constexpr const char* kTown[] = {"Points", "Streets", "Addresses", "Postal",
                                        "Places", "Classic", "Town"};
inline constexpr size_t kTownSize = std::size(kTown);

struct Input {
  Input(const uint8_t* data, size_t size, size_t choices)
      : choice(size > 0 ? (data[0] + choices - 'a' % choices) % choices : 0),
        second(size > 0 && data[0] >= 'a' + choices),
        text(reinterpret_cast<const char*>(data) + (size > 0), size - (size > 0)) {}
  // The text's lines, at least one.
  std::vector<String> Lines() const;

  size_t choice;
  bool second;  // a letter behind those of the locators: the same ones again, for other calls
  std::string_view text;
};

// A locator of the town, or of the folder that $FUZZ_TOWN names.
ComPtr<ILocator> OpenLocator(size_t choice);

ComPtr<IPoint> MakePoint(double x, double y);  // in degrees

// Takes the lines from `first` on that say "name=value", and sets these properties of a request:
// "location=-69.2 43.2", "searchExtent=-69.3 43.1 -69.1 43.3", "distance=500", "category=Address",
// "maxSuggestions=%5" (a whole number), "Address=#1e9" (a number). False when there is none. What a
// user types is never refused, but such a property may be.
bool TakeProperties(std::vector<String>* lines, size_t first, IPropertySet* request);

// Ends the program, which libFuzzer reports as a find, when the library worked longer than allowed.
// Waiting for the processor does not count.
class Watch {
 public:
  explicit Watch(double seconds) : end_(Now() + seconds) {}
  void Check(const char* what) const;
  void Check(const char* what, HRESULT hr) const;  // nor may the call have failed

 private:
  static double Now();
  const double end_;
};

// Opens a locator and asks it for an address, for suggestions and for what is at a place. Whatever
// it answers will do.
void TryLocator(const std::string& folder, const char16_t* name);

// Makes a locator of the folder's own style over a table, as "file.gpkg/table", and tries it.
void TryStyle(const std::string& folder, const std::string& table);

// A folder with the town's locators and room for one more, "Case", whose index is that of the
// locator with this letter. Its "Locators" are the installed styles. It goes with the program.
class CaseFolder {
 public:
  CaseFolder();
  ~CaseFolder();
  void Write(const std::string& file, std::string_view text) const;
  void UseIndex(size_t choice) const;
  void UseFile(const std::string& extension, size_t choice) const;
  const std::string& Path() const { return path_; }

 private:
  void Link(const std::string& from, const std::string& to) const;
  std::string path_;
};

// Changes a text in place and returns its new length. Besides single bytes it changes, moves and
// repeats whole words: the pieces between `separators`. Without `moves` words stay where they are.
size_t MutateWords(uint8_t* data, size_t size, size_t max_size, uint32_t seed,
                   std::string_view separators, bool moves = true);
// The same for XML: whole elements, and the names and values in them.
size_t MutateDefinition(uint8_t* data, size_t size, size_t max_size, uint32_t seed);

}  // namespace Fuzz

#endif  // BENCH_FUZZ_FUZZ_H_
