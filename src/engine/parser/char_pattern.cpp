#include "engine/parser/char_pattern.h"

#include <optional>

namespace Vrel {

CharPattern::CharPattern(std::u16string_view text) {
  if (!Compile(text)) items_.clear();
}

bool CharPattern::Compile(std::u16string_view text) {
  for (size_t i = 0; i < text.size(); ++i) {
    switch (text[i]) {
      case u'\'':
        if (++i == text.size()) return false;
        items_.push_back({Item::kUnit, text[i] == u't' ? u'\t' : text[i]});
        break;
      case u'+':
        if (items_.empty()) return false;
        items_.push_back({Item::kRepeat});
        break;
      case u'.':
        items_.push_back({Item::kAny});
        break;
      case u'$':
        if (i + 1 != text.size()) return false;
        items_.push_back({Item::kEnd});
        break;
      case u'[': {
        const size_t begin = i + 1;
        for (i = begin; i < text.size() && text[i] != u']'; ++i) {
          if (text[i] == u'\\') ++i;
        }
        if (i >= text.size() || !AddSet(text.substr(begin, i - begin))) return false;
        break;
      }
      default:
        items_.push_back({Item::kUnit, text[i]});
    }
  }
  return true;
}

// The text between the brackets.
bool CharPattern::AddSet(std::u16string_view text) {
  const bool inverted = text.starts_with(u'^');
  if (inverted) text.remove_prefix(1);

  struct Member {
    char16_t unit;
    bool escaped;
  };
  std::vector<Member> members;
  for (size_t i = 0; i < text.size(); ++i) {
    const bool escaped = text[i] == u'\\';
    if (escaped) ++i;
    members.push_back({escaped && text[i] == u't' ? u'\t' : text[i], escaped});
  }
  if (members.empty()) return false;

  // Written out: sets are small, or made once.
  String units;
  std::optional<size_t> range;  // the last "-" that stands between two units
  for (size_t i = 0; i < members.size(); ++i) {
    const bool between = i > 0 && i + 1 < members.size();
    if (members[i].unit != u'-' || members[i].escaped || !between) {
      units += members[i].unit;
      continue;
    }
    const char16_t first = members[i - 1].unit, last = members[i + 1].unit;
    if (first > last || (range && i - *range == 2)) return false;
    for (uint32_t unit = first; unit <= last; ++unit) units += static_cast<char16_t>(unit);
    range = i;
  }
  CCharSet set;
  set.InitFromChars(units);
  set.SetInverted(inverted);
  items_.push_back({Item::kSet, static_cast<uint16_t>(sets_.size())});
  sets_.push_back(std::move(set));
  return true;
}

bool CharPattern::Accepts(const Item& item, char16_t unit) const {
  switch (item.kind) {
    case Item::kUnit:
      return unit == item.value;
    case Item::kAny:
      return true;
    case Item::kSet:
      return sets_[item.value].Contains(unit);
    default:
      return false;
  }
}

size_t CharPattern::Match(std::u16string_view text) const {
  if (items_.empty()) return kNoMatch;
  size_t length = 0;
  size_t i = 0;
  for (; i < items_.size() && length < text.size(); ++i) {
    if (items_[i].kind == Item::kRepeat) {
      while (length < text.size() && Accepts(items_[i - 1], text[length])) ++length;
    } else if (Accepts(items_[i], text[length])) {
      ++length;
    } else {
      return kNoMatch;
    }
  }
  // At the end of the text: nothing more has to repeat, and "$" holds.
  if (i < items_.size() && items_[i].kind == Item::kRepeat) ++i;
  return i == items_.size() || items_[i].kind == Item::kEnd ? length : kNoMatch;
}

}  // namespace Vrel
