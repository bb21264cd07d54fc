// The key of a suggestion: an opaque text, "magicKey", by which the request for a picked suggestion
// goes straight to its source instead of searching again. Hosts hand it back as it is.
//
//   String key = MagicKey::Encode({.source_name = u"Streets", .x = 9.99, .y = 48.4});
//   …
//   MagicKeyRecord record;
//   MagicKey::Decode(key, &record);
//
// In the clear, a key is a list of fields, of which only the first is always there:
//
//   SourceName=Streets#SubSourceName=Index1#RecID=42#Category=Address#SeqNum=3#UserInput=12 Main
//
// Readers pass over fields that they do not know. Such are, behind the record, "Build" and
// "Participant".
//
// In values "%" and "#" stand as "%25" and "%23". The UTF-8 bytes of that text, each combined with
// 0xFF, become letters and digits of six bits each. What cannot be decoded holds no field.
#ifndef LOCATORS_BASE_MAGIC_KEY_H_
#define LOCATORS_BASE_MAGIC_KEY_H_

#include <limits>
#include <optional>
#include <set>

#include "platform/core/text.h"

namespace Vrel {

// The area of a suggestion: a box, or up to five cells of the geohash grid.
struct MagicKeyLocation {
  bool is_extent = false;
  double x_min = 0, y_min = 0, x_max = 0, y_max = 0;  // written with two decimals
  std::set<String> geohashes;
};

struct MagicKeyRecord {
  static constexpr uint32_t kNone = 0xFFFFFFFF;
  static constexpr double kNoCoordinate = std::numeric_limits<double>::max();

  String source_name;          // of the locator that made the suggestion
  String sub_source_name;      // of the source inside it that holds the record
  uint32_t record_id = kNone;  // in that source
  // The build of the source's index that holds the record; empty in keys without it.
  String build;
  // The participant of the composite that made the suggestion, then that participant's own one if
  // it is a composite, too. When empty, the sub-source's name is used.
  StringArray participants;
  double x = kNoCoordinate;   // longitude and latitude, written with six digits and only
  double y = kNoCoordinate;   // without a record
  uint32_t sequence = kNone;  // in the list of suggestions, from 1; written with the user's input
  String user_input;          // what had been typed
  String category;
  std::optional<MagicKeyLocation> location;
};

// A composite locator asks its participants for a picked suggestion several times, and says each time
// in this property what may answer it. So one that knows the very house comes before one that only
// has its street, and that one before one that knows neither.
inline constexpr char16_t kPickedAnswer[] = u"pickedAnswer";
enum class PickedAnswer : int32_t {
  kAny,      // also what is found by the text; the same without the property
  kItself,   // the record of the key, or the house that the text names
  kNearest,  // or the nearest house of that street
};

namespace MagicKey {
String Encode(const MagicKeyRecord& record);
// Sets what the key holds and leaves the rest.
void Decode(std::u16string_view key, MagicKeyRecord* record);
}  // namespace MagicKey

// The coding alone.
String EncodeKeyText64(std::u16string_view text);
String DecodeKeyText64(std::u16string_view key);  // empty for what is none

}  // namespace Vrel

#endif  // LOCATORS_BASE_MAGIC_KEY_H_
