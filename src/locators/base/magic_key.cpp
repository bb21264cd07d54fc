#include "locators/base/magic_key.h"

#include <algorithm>
#include <array>

#include "module/values/texts.h"

namespace Vrel {

// ---- Coding ------------------------------------------------------------------------------------

namespace {

// Safe in a URL.
constexpr std::string_view KeyTextAlphabet =
    "q7Zt-Hc2XoRb5NeVi0KaSw9JmEu4GyTl_Dp6Fj1BxQh8LgWk3CzMvOsArPdInfUY";
constexpr uint8_t kMask = 0xFF;  // no byte of UTF-8, so no coded byte is 0
constexpr size_t kMostGeohashes = 5;
constexpr char16_t kBetweenNames = u'\x1F';  // occurs in no name

constexpr std::array<int8_t, 128> kValues = [] {
  std::array<int8_t, 128> values;
  values.fill(-1);
  for (size_t i = 0; i < KeyTextAlphabet.size(); ++i) values[KeyTextAlphabet[i]] = i;
  return values;
}();
static_assert(KeyTextAlphabet.size() == 64 &&
              std::count(kValues.begin(), kValues.end(), -1) == 128 - 64);

}  // namespace

String EncodeKeyText64(std::u16string_view text) {
  std::string bytes = ToUtf8(text);
  for (char& byte : bytes) byte ^= kMask;
  bytes.resize((bytes.size() + 2) / 3 * 3);
  String key;
  key.reserve(bytes.size() / 3 * 4);
  for (size_t i = 0; i < bytes.size(); i += 3) {
    const uint32_t group = static_cast<uint8_t>(bytes[i]) << 16 |
                           static_cast<uint8_t>(bytes[i + 1]) << 8 |
                           static_cast<uint8_t>(bytes[i + 2]);
    for (int shift = 18; shift >= 0; shift -= 6) key += KeyTextAlphabet[group >> shift & 63];
  }
  return key;
}

String DecodeKeyText64(std::u16string_view key) {
  if (key.size() % 4 != 0) return {};
  std::string bytes;
  uint32_t group = 0;
  for (size_t i = 0; i < key.size(); ++i) {
    const int value = key[i] < kValues.size() ? kValues[key[i]] : -1;
    if (value < 0) return {};
    group = group << 6 | value;
    if (i % 4 != 3) continue;
    for (int shift = 16; shift >= 0; shift -= 8) {
      const uint8_t byte = group >> shift;
      if (byte != 0) bytes += static_cast<char>(byte ^ kMask);  // 0 only pads the last group
    }
  }
  return ToWide(bytes);
}

// ---- Fields ------------------------------------------------------------------------------------

namespace {

void Write(std::u16string_view name, String value, String* text) {
  ReplaceAll(&value, u"%", u"%25");
  ReplaceAll(&value, u"#", u"%23");
  if (!text->empty()) *text += u'#';
  text->append(name).append(u"=").append(value);
}

// The first field of that name.
std::optional<String> Find(std::u16string_view text, std::u16string_view name) {
  while (!text.empty()) {
    const size_t end = std::min(text.find(u'#'), text.size());
    std::u16string_view field = text.substr(0, end);
    if (field.starts_with(name) && field.substr(name.size()).starts_with(u'=')) {
      String value(field.substr(name.size() + 1));
      ReplaceAll(&value, u"%23", u"#");
      ReplaceAll(&value, u"%25", u"%");
      return value;
    }
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return std::nullopt;
}

void Take(std::optional<String> value, String* out) {
  if (value) *out = std::move(*value);
}
void Take(const std::optional<String>& value, uint32_t* out) {
  if (value) *out = ToNumber<uint32_t>(*value);
}

String LocationToText(const MagicKeyLocation& location) {
  if (location.is_extent) {
    return Format(u"%.2f,%.2f,%.2f,%.2f", location.x_min, location.y_min, location.x_max,
                  location.y_max);
  }
  return Join(StringArray(location.geohashes.begin(), location.geohashes.end()), u",");
}

std::optional<MagicKeyLocation> ParseExtent(std::u16string_view text) {
  MagicKeyLocation location;
  location.is_extent = true;
  for (double* bound : {&location.x_min, &location.y_min, &location.x_max, &location.y_max}) {
    if (bound != &location.x_min) {
      if (!text.starts_with(u',')) return std::nullopt;
      text.remove_prefix(1);
    }
    std::u16string_view rest;
    *bound = ToNumber<double>(text, &rest);
    if (rest.size() == text.size()) return std::nullopt;
    text = rest;
  }
  return location;
}

std::optional<MagicKeyLocation> ParseGeohashes(std::u16string_view text) {
  MagicKeyLocation location;
  for (String& cell : DelimitedList(text, u",", /*trim=*/false, /*drop_empty=*/true)) {
    location.geohashes.insert(std::move(cell));
  }
  if (location.geohashes.size() > kMostGeohashes) return std::nullopt;
  return location;
}

}  // namespace

String MagicKey::Encode(const MagicKeyRecord& record) {
  constexpr uint32_t kNone = MagicKeyRecord::kNone;
  constexpr double kNoCoordinate = MagicKeyRecord::kNoCoordinate;
  String text;
  Write(u"SourceName", record.source_name, &text);
  if (!record.sub_source_name.empty() && record.record_id != kNone) {
    Write(u"SubSourceName", record.sub_source_name, &text);
    Write(u"RecID", Format(u"%u", record.record_id), &text);
    if (!record.build.empty()) Write(u"Build", record.build, &text);
    if (!record.participants.empty()) {
      Write(u"Participant", Join(record.participants, {&kBetweenNames, 1}), &text);
    }
  } else if (record.x != kNoCoordinate && record.y != kNoCoordinate) {
    Write(u"x", Format(u"%g", record.x), &text);
    Write(u"y", Format(u"%g", record.y), &text);
  }
  if (!record.category.empty()) Write(u"Category", record.category, &text);
  if (record.location) {
    Write(record.location->is_extent ? u"Ext" : u"Gh", LocationToText(*record.location), &text);
  }
  if (record.sequence != kNone && !record.user_input.empty()) {
    Write(u"SeqNum", Format(u"%u", record.sequence), &text);
    Write(u"UserInput", record.user_input, &text);
  }
  return EncodeKeyText64(text);
}

void MagicKey::Decode(std::u16string_view key, MagicKeyRecord* record) {
  const String text = DecodeKeyText64(key);
  Take(Find(text, u"SourceName"), &record->source_name);
  Take(Find(text, u"SubSourceName"), &record->sub_source_name);
  Take(Find(text, u"RecID"), &record->record_id);
  Take(Find(text, u"Build"), &record->build);
  if (const auto names = Find(text, u"Participant")) {
    record->participants =
        DelimitedList(*names, {&kBetweenNames, 1}, /*trim=*/false, /*drop_empty=*/false);
  }
  const auto x = Find(text, u"x"), y = Find(text, u"y");
  if (x && y) {
    record->x = ToNumber<double>(*x);
    record->y = ToNumber<double>(*y);
  }
  Take(Find(text, u"SeqNum"), &record->sequence);
  Take(Find(text, u"UserInput"), &record->user_input);
  Take(Find(text, u"Category"), &record->category);
  std::optional<MagicKeyLocation> location;
  if (const auto extent = Find(text, u"Ext")) {
    location = ParseExtent(*extent);
  } else if (const auto cells = Find(text, u"Gh")) {
    location = ParseGeohashes(*cells);
  }
  if (location) record->location = std::move(location);
}

}  // namespace Vrel
