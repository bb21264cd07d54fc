/*
 * Follows a text through the word tree along all paths that match it so far, with a bounded number
 * of errors. Start puts one path at the root; Advance then takes the text one unit at a time,
 * moving paths_ to before_ and building the next set from it. The chosen strategy says what a unit
 * may stand for, the current one how many errors are allowed and what they cost. The buffers are
 * members and are reused from step to step.
 */
#include "index/structures/dictionary/gg_frontier.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace Vrel {

namespace {

// The units ascend. Their number alone decides the steps, so that no branch is mispredicted.
bool HasUnit(const String& units, char16_t unit) {
  // In "ace", e is found by moving to c, then to e. An empty string is still readable here, at its
  // terminator; the last line rules it out.
  const char16_t* place = units.data();
  for (size_t left = units.size(); left > 1;) {
    const size_t half = left / 2;
    place += place[half] <= unit ? half : 0;
    left -= half;
  }
  return *place == unit && !units.empty();
}

}  // namespace

void CGGFrontier::Start(const CGGTreeNode& root) {
  // Measured before the walk, from the capacity that earlier ones left; clear() does not give it
  // back.
  memory_ = (paths_.capacity() + before_.capacity()) * sizeof(Path);
  paths_.clear();
  paths_.push_back({root});
}

void CGGFrontier::Advance(const char16_t* text, uint32_t length, uint32_t position,
                          CGGSearchStrategyI& chosen, CGGSearchStrategyI& current) {
  std::swap(paths_, before_);
  paths_.clear();
  if (before_.empty()) return;
  // A strategy may leave this list untouched, as CAliasStrategy does; old spellings would then be
  // applied again.
  alternatives_.substitutions.clear();
  if (!chosen.GetCharAlternatives(text, length, position, &alternatives_)) {
    throw CNotSupportedException();
  }
  // Comes before RemoveRepeated, because Substitute does not look at the kRemoved mark.
  for (const WordSubstitution& spelling : alternatives_.substitutions) Substitute(spelling, chosen);
  // Stays below kRemoved, so that marked paths fail the comparison with the budget.
  const uint32_t budget = std::min(current.GetAllowedErrors(position), kRemoved - 1);
  if (before_.size() > kFewPaths) RemoveRepeated();
  // Sets unit_, same_letters_ and accepted_, on which the Follow methods rely.
  TakeUnit(text[position]);
  for (const Path& path : before_) {
    // The path took a spelling that covers several units of the text. It waits at its node until
    // they have passed.
    if (path.pending > 0) {
      paths_.push_back(path);
      --paths_.back().pending;
      continue;
    }
    if (path.errors > budget) continue;
    const bool may_err = path.errors < budget;
    // Treats the unit as surplus in the text: the path stays at its node for one error.
    if (alternatives_.mayDrop && may_err) {
      paths_.push_back(
          {path.node, path.depth, 0, path.errors + 1, path.cost + current.NoiseCost(unit_)});
    }
    // Loaded once for all that follows; FollowBehindOneMore also expects the children of this node
    // here.
    children_.Load(path.node);
    FollowSameLetters(path, children_);
    if (!may_err) continue;
    FollowOtherLetters(path, children_, current);
    if (alternatives_.fuzzyPosition) FollowBehindOneMore(path, budget, current);
  }
}

// A path that takes another spelling has no errors afterwards, whatever it had before.
void CGGFrontier::Substitute(const WordSubstitution& spelling, CGGSearchStrategyI& strategy) {
  const uint32_t count = static_cast<uint32_t>(spelling.text.size());
  // A length of 0 would wrap when the pending units are computed below.
  if (count == 0 || spelling.length == 0) return;
  reached_.clear();
  for (const Path& path : before_) {
    // The depth already counts the whole spelling, as only paths that get through all of it are
    // kept. If one unit replaces two of the text, the depth grows by 1 and one unit stays pending.
    if (path.pending == 0) reached_.push_back({path.node, path.depth + count, spelling.length - 1});
  }
  for (uint32_t i = 0; i < count && !reached_.empty(); ++i) {
    // Goes to spelled_, since the caller is still iterating over alternatives_.
    if (!strategy.GetCharAlternatives(spelling.text.c_str(), count, i, &spelled_)) {
      throw CNotSupportedException();
    }
    further_.clear();
    for (Path path : reached_) {
      children_.Load(path.node);
      for (char16_t unit : spelled_.chars) {
        const uint32_t child = children_.Find(unit);
        if (child == children_.GetCount()) continue;
        path.node = children_.GetChild(child);
        further_.push_back(path);
      }
    }
    std::swap(reached_, further_);
  }
  paths_.insert(paths_.end(), reached_.begin(), reached_.end());
}

// Of the paths at one node without pending units, only that with the fewest errors stays.
void CGGFrontier::RemoveRepeated() {
  // A hash table of indexes into before_, plus one; 0 marks a free slot. Its size is a power of
  // two for the mask and at least twice the number of paths, 256 for 100, so probing always meets
  // a free slot.
  known_.assign(std::bit_ceil(before_.size() * 2), 0);
  for (uint32_t i = 0; i < before_.size(); ++i) {
    Path& path = before_[i];
    if (path.pending > 0) continue;
    for (uint32_t slot = path.node.GetFirstId() * 0x9E3779B1u + path.depth;; ++slot) {
      uint32_t& known = known_[slot & (known_.size() - 1)];
      Path* other = known > 0 ? &before_[known - 1] : nullptr;
      if (other && !(other->node == path.node && other->depth == path.depth)) continue;
      // On a tie the earlier path stays. Otherwise the new one takes over the slot and the old one
      // is marked.
      if (other && std::pair(other->errors, other->cost) <= std::pair(path.errors, path.cost)) {
        path.errors = kRemoved;
      } else {
        if (other) other->errors = kRemoved;
        known = i + 1;
      }
      break;
    }
  }
}

void CGGFrontier::TakeUnit(char16_t unit) {
  unit_ = unit;
  same_letter_count_ = 0;
  const String& chars = alternatives_.chars;
  for (char16_t same : {unit, ToLower(unit), ToUpper(unit)}) {
    const auto end = same_letters_.begin() + same_letter_count_;
    // For a, the lower case is the unit again; without this check its child would be followed
    // twice.
    if (std::find(same_letters_.begin(), end, same) != end) continue;
    // The binary search needs ascending units, which is relied on only with fuzzyPosition;
    // otherwise the string is scanned.
    if (alternatives_.fuzzyPosition ? HasUnit(chars, same) : chars.find(same) != String::npos) {
      same_letters_[same_letter_count_++] = same;
    }
  }
  accepted_ = {};
  for (char16_t each : chars) {
    // One bit for each ASCII unit: a, 97, is bit 33 of the second word.
    if (each < 128) accepted_[each / 64] |= uint64_t{1} << each % 64;
  }
}

inline bool CGGFrontier::IsAccepted(char16_t unit) const {
  return unit < 128 ? accepted_[unit / 64] >> unit % 64 & 1 : HasUnit(alternatives_.chars, unit);
}

// Adds the children of the path's node that the current unit can stand for without an error.
inline void CGGFrontier::FollowSameLetters(const Path& from, const Children& children) {
  for (uint32_t k = 0; k < same_letter_count_; ++k) {
    const uint32_t i = children.Find(same_letters_[k]);
    if (i == children.GetCount()) continue;
    paths_.push_back({children.GetChild(i), from.depth + 1, 0, from.errors, from.cost});
  }
}

// Takes one more error for each child reached, so the caller must have room for it. Letters that
// FollowSameLetters has already followed for free are left out.
void CGGFrontier::FollowOtherLetters(const Path& from, const Children& children,
                                     CGGSearchStrategyI& strategy) {
  const auto add = [&](uint32_t i, char16_t unit) {
    const auto same_end = same_letters_.begin() + same_letter_count_;
    if (std::find(same_letters_.begin(), same_end, unit) != same_end) return;
    paths_.push_back({children.GetChild(i), from.depth + 1, 0, from.errors + 1,
                      from.cost + strategy.SubstitutionCost(unit_, unit)});
  };
  const String& accepted = alternatives_.chars;
  // Loops over the shorter side: with 3 children and 60 accepted units, three tests replace 60
  // lookups.
  if (alternatives_.fuzzyPosition && children.GetCount() < accepted.size()) {
    for (uint32_t i = 0; i < children.GetCount(); ++i) {
      const char16_t unit = children.GetUnit(i);
      if (IsAccepted(unit)) add(i, unit);
    }
  } else {
    for (char16_t unit : accepted) {
      const uint32_t i = children.Find(unit);
      if (i < children.GetCount()) add(i, unit);
    }
  }
}

// Allows for a unit that the text lacks: with "ct" for "cat", the path at c skips a and finds t
// among the grandchildren, two levels deeper for one error.
void CGGFrontier::FollowBehindOneMore(const Path& path, uint32_t budget,
                                      CGGSearchStrategyI& strategy) {
  for (uint32_t i = 0; i < children_.GetCount(); ++i) {
    const CGGTreeNode more = children_.GetChild(i);
    grandchildren_.Load(more);
    const size_t before = paths_.size();
    const Path skipped{more, path.depth + 1, 0, path.errors + 1, path.cost};
    FollowSameLetters(skipped, grandchildren_);
    // Skipping has used one error; another letter needs a second.
    if (skipped.errors < budget) FollowOtherLetters(skipped, grandchildren_, strategy);
    if (paths_.size() == before) continue;
    const double cost = strategy.NoiseCost(children_.GetUnit(i));
    // The cost of the skipped unit is added afterwards, and only if something was found behind it.
    for (size_t k = before; k < paths_.size(); ++k) paths_[k].cost += cost;
  }
}

}  // namespace Vrel
