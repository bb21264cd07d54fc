// Character tables as a locator definition hands them out.
#ifndef TESTS_INDEX_SEARCH_SPELLING_TABLE_H_
#define TESTS_INDEX_SEARCH_SPELLING_TABLE_H_

#include <utility>

#include "interfaces/engine/definition/character_equivalency_table.h"
#include "module/core/basic_enumerator.h"

namespace Vrel {

// Rows filled in by a test are handed out through the interfaces of a character equivalency table.
// A getter of TestTable passes its vector to List, which wraps a copy of each row in an item
// object and returns a new enumerator. The items answer by writing a field of their row through
// the pointer. Since rows are copied at the call, later changes to the table show only in lists
// fetched afterwards.
struct TestChars {
  String list;
  double spell = 100.0;
  double cost = 1.0;
  bool case_sensitive = false;
};

// The defaults describe a two-way kGroup transition that ignores case, so a test names just the
// fields that matter to it.
struct TestTransition {
  String from, to;
  int32_t type = ITransitionItem::kGroup;
  double spell = 100.0;
  double cost = 1.0;
  bool bidirectional = true;
  bool case_sensitive = false;
};

class TestCharsItem final : public ComObject<ICharsItem> {
 public:
  explicit TestCharsItem(TestChars row) : row_(std::move(row)) {}
  HRESULT GetList(BSTR* out) override { return HandOut(row_.list, out); }
  HRESULT GetSpell(double* out) override { return *out = row_.spell, S_OK; }
  HRESULT GetCost(double* out) override { return *out = row_.cost, S_OK; }
  HRESULT GetCaseSensitive(bool* out) override { return *out = row_.case_sensitive, S_OK; }

 private:
  // The item's own copy, so it stays valid when the table's vectors change or go away.
  TestChars row_;
};

class TestTransitionItem final : public ComObject<ITransitionItem> {
 public:
  explicit TestTransitionItem(TestTransition row) : row_(std::move(row)) {}
  HRESULT GetFrom(BSTR* out) override { return HandOut(row_.from, out); }
  HRESULT GetTo(BSTR* out) override { return HandOut(row_.to, out); }
  HRESULT GetSpell(double* out) override { return *out = row_.spell, S_OK; }
  HRESULT GetCost(double* out) override { return *out = row_.cost, S_OK; }
  HRESULT GetType(int32_t* out) override { return *out = row_.type, S_OK; }
  HRESULT GetBidirectional(bool* out) override { return *out = row_.bidirectional, S_OK; }
  HRESULT GetCaseSensitive(bool* out) override { return *out = row_.case_sensitive, S_OK; }

 private:
  TestTransition row_;
};

// Fill it, then hand it out; empty lists are there, too.
struct TestTable final : ComObject<ICharacterEquivalencyTable> {
  HRESULT GetTransitions(ITransitionList** out) override {
    return List<ITransitionList, TestTransitionItem>(transitions, out);
  }
  HRESULT GetNoiseChars(ICharsList** out) override { return Chars(noise, out); }
  HRESULT GetDoubleChars(ICharsList** out) override { return Chars(doubles, out); }
  HRESULT GetIgnoreEndChars(ICharsList** out) override { return Chars(ends, out); }
  HRESULT GetAllowedPenalties(ICharsList** out) override {
    // A failing result is returned before `out` is touched. A successful code is not passed on;
    // the answer then comes from Chars.
    return Failed(penalties_result) ? penalties_result : Chars(penalties, out);
  }

  std::vector<TestTransition> transitions;
  std::vector<TestChars> noise, doubles, ends, penalties;
  HRESULT penalties_result = S_OK;

 private:
  template <class I, class Item, class Row>
  static HRESULT List(const std::vector<Row>& rows, I** out) {
    // An empty vector still gives an enumerator, just one without items, and not a null list.
    auto list = MakeObject<LE::BasicEnumerator<I>>();
    for (const Row& row : rows) list->Add(MakeObject<Item>(row));
    return list.CopyTo(out);
  }
  static HRESULT Chars(const std::vector<TestChars>& rows, ICharsList** out) {
    return List<ICharsList, TestCharsItem>(rows, out);
  }
};

}  // namespace Vrel

#endif  // TESTS_INDEX_SEARCH_SPELLING_TABLE_H_
