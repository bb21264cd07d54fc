#include "index/structures/dictionary/gg_frontier.h"

#include <algorithm>
#include <tuple>

#include "index/structures/dictionary/gg_tree.h"
#include "index/structures/dictionary/gg_unmanaged_tree.h"

template <class Node>
void CGGFrontier<Node>::Start(const Node& root) {
  memory_ = (paths_.capacity() + before_.capacity()) * sizeof(Path);
  paths_.clear();
  paths_.push_back({root});
}

template <class Node>
void CGGFrontier<Node>::Advance(const char16_t* text, uint32_t length, uint32_t position,
                                CGGSearchStrategyI& chosen, CGGSearchStrategyI& current) {
  std::swap(paths_, before_);
  paths_.clear();
  if (before_.empty()) return;
  alternatives_.substitutions.clear();
  if (!chosen.GetCharAlternatives(text, length, position, &alternatives_)) {
    throw CNotSupportedException();
  }
  for (const WordSubstitution& spelling : alternatives_.substitutions) Substitute(spelling, chosen);
  const char16_t unit = text[position];
  const uint32_t budget = std::min(current.GetAllowedErrors(position), kRemoved - 1);
  if (before_.size() > kFewPaths) RemoveRepeated();
  ListAccepted(unit, budget, current);
  const bool may_drop = alternatives_.mayDrop && budget > 0;
  const double drop_cost = may_drop ? current.NoiseCost(unit) : 0.0;
  for (const Path& path : before_) {
    if (path.pending > 0) {
      paths_.push_back(path);
      --paths_.back().pending;
      continue;
    }
    if (path.errors > budget) continue;
    if (may_drop && path.errors < budget) {
      paths_.push_back({path.node, path.depth, 0, path.errors + 1, path.cost + drop_cost});
    }
    children_.Load(path.node);
    Follow(path, budget);
    if (alternatives_.fuzzyPosition && path.errors < budget) {
      FollowBehindOneMore(path, budget, current);
    }
  }
}

// A path that arrives so has no errors, whatever it had before.
template <class Node>
void CGGFrontier<Node>::Substitute(const WordSubstitution& spelling, CGGSearchStrategyI& strategy) {
  const uint32_t count = static_cast<uint32_t>(spelling.text.size());
  if (count == 0 || spelling.length == 0) return;
  std::vector<CharAlternatives> units(count);
  for (uint32_t i = 0; i < count; ++i) {
    if (!strategy.GetCharAlternatives(spelling.text.c_str(), count, i, &units[i])) {
      throw CNotSupportedException();
    }
  }
  std::vector<Node> reached, further;
  for (const Path& path : before_) {
    if (path.pending > 0) continue;
    reached.assign(1, path.node);
    for (uint32_t i = 0; i < count && !reached.empty(); ++i) {
      further.clear();
      for (const Node& node : reached) {
        children_.Load(node);
        for (char16_t unit : units[i].chars) {
          const uint32_t child = children_.Find(unit);
          if (child < children_.GetCount()) further.push_back(children_.GetChild(child));
        }
      }
      std::swap(reached, further);
    }
    for (const Node& node : reached) {
      paths_.push_back({node, path.depth + count, spelling.length - 1, 0, 0.0});
    }
  }
}

// Of the paths at one node, those that go on at once, only the one with the fewest errors stays.
template <class Node>
void CGGFrontier<Node>::RemoveRepeated() {
  const auto key = [](const Path& path) {
    return std::tuple(path.node.GetFirstId(), path.depth, path.pending, path.errors, path.cost);
  };
  std::sort(before_.begin(), before_.end(),
            [&](const Path& a, const Path& b) { return key(a) < key(b); });
  const Path* best = &before_.front();
  for (Path& path : before_) {
    if (path.node.GetFirstId() != best->node.GetFirstId() || path.depth != best->depth) {
      best = &path;
    } else if (&path != best && path.pending == 0) {
      path.errors = kRemoved;
    }
  }
}

template <class Node>
void CGGFrontier<Node>::ListAccepted(char16_t unit, uint32_t budget, CGGSearchStrategyI& strategy) {
  accepted_.clear();
  same_.clear();
  const char16_t lower = ToLower(unit), upper = ToUpper(unit);
  for (char16_t other : alternatives_.chars) {
    if (other == unit || other == lower || other == upper) {
      accepted_.push_back({other, 0, 0.0});
    } else if (budget > 0) {
      accepted_.push_back({other, 1, strategy.SubstitutionCost(unit, other)});
    }
  }
  std::sort(accepted_.begin(), accepted_.end(),
            [](const Accepted& a, const Accepted& b) { return a.unit < b.unit; });
  const auto repeated = std::unique(accepted_.begin(), accepted_.end(),
                                    [](const auto& a, const auto& b) { return a.unit == b.unit; });
  accepted_.erase(repeated, accepted_.end());
  std::copy_if(accepted_.begin(), accepted_.end(), std::back_inserter(same_),
               [](const Accepted& accepted) { return accepted.errors == 0; });
}

template <class Node>
void CGGFrontier<Node>::Follow(const Path& path, uint32_t budget) {
  for (const Accepted& accepted : path.errors < budget ? accepted_ : same_) {
    const uint32_t i = children_.Find(accepted.unit);
    if (i == children_.GetCount()) continue;
    paths_.push_back({children_.GetChild(i), path.depth + 1, 0, path.errors + accepted.errors,
                      path.cost + accepted.cost});
  }
}

template <class Node>
void CGGFrontier<Node>::FollowBehindOneMore(const Path& path, uint32_t budget,
                                            CGGSearchStrategyI& strategy) {
  const uint32_t errors = path.errors + 1;
  const std::vector<Accepted>& units = errors < budget ? accepted_ : same_;
  for (uint32_t more = 0; more < children_.GetCount(); ++more) {
    grandchildren_.Load(children_.GetChild(more));
    for (const Accepted& accepted : units) {
      const uint32_t i = grandchildren_.Find(accepted.unit);
      if (i == grandchildren_.GetCount()) continue;
      paths_.push_back({grandchildren_.GetChild(i), path.depth + 2, 0, errors + accepted.errors,
                        path.cost + strategy.NoiseCost(children_.GetUnit(more)) + accepted.cost});
    }
  }
}

template class CGGFrontier<ManagedTreeNodeP>;
template class CGGFrontier<UnmanagedTreeNodeP>;
