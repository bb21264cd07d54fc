/*
 * Holds misspelling rules in five lists: letter transitions, noise letters, doubled letters,
 * letters ignored at the end, and allowed penalties. The lists are filled either from a
 * definition's XML or by one of two builders for use without a definition, which both start from
 * the same default letters. Each rule is an object whose row is constant, and the getters hand the
 * lists out through enumerators.
 */
#include "engine/definition/character_equivalency_table.h"

#include "engine/definition/definition_xml.h"
#include "module/core/basic_enumerator.h"

namespace Vrel {

namespace LE {

namespace {

// The initial values are also the defaults of the XML attributes and of the shorter initializers
// in the builders below, so a change here reaches all three.
struct CharsRow {
  String list;
  double spell = 100.0;
  double cost = 0.0;
  bool case_sensitive = false;
};

// The row is fixed at construction, so one item can be shared by many lists and threads.
class CharsItem final : public ComObject<ICharsItem> {
 public:
  explicit CharsItem(CharsRow row) : row_(std::move(row)) {}
  HRESULT GetList(BSTR* out) override { return HandOut(row_.list, out); }
  HRESULT GetSpell(double* out) override { return HandOut(row_.spell, out); }
  HRESULT GetCost(double* out) override { return HandOut(row_.cost, out); }
  HRESULT GetCaseSensitive(bool* out) override { return HandOut(row_.case_sensitive, out); }

 private:
  const CharsRow row_;
};

// Unlike the other flags, bidirectional starts as true: a rule works in one direction only where
// the XML says so.
struct TransitionRow {
  String from, to;
  double spell = 100.0;
  double cost = 0.0;
  int32_t type = ITransitionItem::kSimple;
  bool bidirectional = true;
  bool case_sensitive = false;
};

class TransitionItem final : public ComObject<ITransitionItem> {
 public:
  explicit TransitionItem(TransitionRow row) : row_(std::move(row)) {}
  HRESULT GetFrom(BSTR* out) override { return HandOut(row_.from, out); }
  HRESULT GetTo(BSTR* out) override { return HandOut(row_.to, out); }
  HRESULT GetSpell(double* out) override { return HandOut(row_.spell, out); }
  HRESULT GetCost(double* out) override { return HandOut(row_.cost, out); }
  HRESULT GetType(int32_t* out) override { return HandOut(row_.type, out); }
  HRESULT GetBidirectional(bool* out) override { return HandOut(row_.bidirectional, out); }
  HRESULT GetCaseSensitive(bool* out) override { return HandOut(row_.case_sensitive, out); }

 private:
  const TransitionRow row_;
};

ComPtr<ICharsItem> ReadChars(IXMLDOMNode* element) {
  CharsRow row;
  // The list is the one attribute that must be there. Cost and spell pass their present values as
  // fallbacks, so they stay 0.0 and 100.0 when not given.
  row.list = RequiredAttribute(element, u"list");
  row.cost = NumberAttribute(element, u"cost", row.cost);
  row.spell = NumberAttribute(element, u"spell", row.spell);
  ReadAttribute(element, u"casesensitive", &row.case_sensitive);
  return MakeObject<CharsItem>(std::move(row));
}

ComPtr<ITransitionItem> ReadTransition(IXMLDOMNode* element) {
  TransitionRow row;
  row.from = RequiredAttribute(element, u"from");
  row.to = RequiredAttribute(element, u"to");
  row.cost = NumberAttribute(element, u"cost", row.cost);
  row.spell = NumberAttribute(element, u"spell", row.spell);
  ReadAttribute(element, u"bidirectional", &row.bidirectional);
  ReadAttribute(element, u"casesensitive", &row.case_sensitive);
  // Letter case does not matter in the type, and a type other than "group" leaves the transition
  // simple.
  if (CompareNoCase(Attribute(element, u"type"), u"group") == 0) {
    row.type = ITransitionItem::kGroup;
    // From "áàâ" and to "a" make the target "áàâa", so á also leads to à and not just to a.
    row.to = row.from + row.to;  // each letter may stand for every other one
  }
  return MakeObject<TransitionItem>(std::move(row));
}

// Letters may be repeated.
constexpr const char16_t* kDefaultTransitions[][2] = {
    {u"áÁàÀâÂäÄăĂāĀãÃåÅąĄαΑάΆ", u"aA"},
    {u"Bß", u"Bß"},
    {u"ß", u"sS"},
    {u"ĆćČčÇçĆćČčÇçĆćČč", u"cC"},
    {u"ďĎđĐðÐ", u"Dd"},
    {u"éÉèÈėĖêÊëËěĚēĒęĘεΕέΈеЕёЁ", u"eE"},
    {u"ğĞģĢ", u"gG"},
    {u"ΗΉћЋ", u"hH"},
    {u"ıíÍìÌİîÎïÏīĪįĮĺιΙίΊϊΪΐ", u"iI"},
    {u"ķĶ", u"kK"},
    {u"ĺĹľĽļĻłŁιίΊΐ", u"lL"},
    {u"ńŃňŇñÑņŅ№ηή", u"nN"},
    {u"ðóÓòÒôÔöÖõÕőŐøØοΟόΌΩΏ", u"oO"},
    {u"þÞ", u"pP"},
    {u"ŕŔřŘ", u"rR"},
    {u"śŚšŠşŞ", u"sS"},
    {u"ťŤţŢ", u"tT"},
    {u"úÚùÙûÛüÜūŪůŮųŲűŰυύϋ", u"uU"},
    {u"ýÝÿŸΥΎΫ", u"yY"},
    {u"źŹżŻžŽ", u"zZ"},
    {u"ώ", u"ω"},
    {u"йЙ", u"иИ"},
    {u"æÆ", u"A"},
};

}  // namespace

void CharacterEquivalencyTable::ReadXml(IXMLDOMNode* element) {
  // Adds to the lists in document order and clears nothing, so reading a second element into the
  // same table joins both sets of rules.
  ForEachChild(element, [&](IXMLDOMNode* child, const String& name) {
    if (name == u"entry") {
      transitions_.push_back(ReadTransition(child));
    } else if (name == u"noise_chars") {
      noise_.push_back(ReadChars(child));
    } else if (name == u"double_chars") {
      doubles_.push_back(ReadChars(child));
    } else if (name == u"ignore_end_chars") {
      ends_.push_back(ReadChars(child));
    } else if (name == u"allowed_penalties") {
      penalties_.push_back(ReadChars(child));
    }
  });
}

ComPtr<CharacterEquivalencyTable> CharacterEquivalencyTable::MakeWithDefaultLetters() {
  auto table = MakeObject<CharacterEquivalencyTable>();
  for (const auto& [from, to] : kDefaultTransitions) {
    // These rules cost 1.0, work in both directions and are case sensitive; the pairs therefore
    // write out small and capital letters themselves, as in "sS".
    table->transitions_.push_back(MakeObject<TransitionItem>(
        TransitionRow{from, to, 100.0, 1.0, ITransitionItem::kGroup, true, true}));
  }
  return table;
}

HRESULT CharacterEquivalencyTable::BuildForOneError(ICharacterEquivalencyTable** out) {
  return GuardOut(out, [&] {
    constexpr char16_t kLetters[] = u"ABCDEFGHIJKLMNOPQRSTUVWXYZ";
    const ComPtr<CharacterEquivalencyTable> table = MakeWithDefaultLetters();
    // A group of the whole alphabet with itself lets any letter stand for any other at half the
    // cost of a default letter rule. The flags left out keep their defaults: both directions,
    // letter case ignored.
    table->transitions_.push_back(MakeObject<TransitionItem>(
        TransitionRow{kLetters, kLetters, 100.0, 0.5, ITransitionItem::kGroup}));
    // Makes every letter one that may be missing or too many, at the same 0.5 as a replaced
    // letter.
    table->noise_.push_back(MakeObject<CharsItem>(CharsRow{kLetters, 100.0, 0.5}));
    // No cost is given here, so it stays 0.0, unlike the two rules above.
    table->ends_.push_back(MakeObject<CharsItem>(CharsRow{kLetters}));
    table->penalties_.push_back(MakeObject<CharsItem>(CharsRow{u"1"}));
    return table.CopyTo(out);
  });
}

HRESULT CharacterEquivalencyTable::BuildDefault(ICharacterEquivalencyTable** out) {
  return GuardOut(out, [&] {
    const ComPtr<CharacterEquivalencyTable> table = MakeWithDefaultLetters();
    // Only these letters are noise in the default table. The lists of doubled and of end letters
    // stay empty, so their getters hand out lists without items.
    table->noise_.push_back(MakeObject<CharsItem>(CharsRow{u"AEIJOUY", 100.0, 1.0}));
    table->penalties_.push_back(
        MakeObject<CharsItem>(CharsRow{u"0,1,1,1,1,2,2,2,3,3,3,3,4,4,4,4,5,5,5,5", 100.0, 1.0}));
    return table.CopyTo(out);
  });
}

// This getter and the four below differ only in their list. They must not run while ReadXml still
// adds to the table.
HRESULT CharacterEquivalencyTable::GetTransitions(ITransitionList** out) {
  return HandOutItems(transitions_, out);
}
HRESULT CharacterEquivalencyTable::GetNoiseChars(ICharsList** out) {
  return HandOutItems(noise_, out);
}
HRESULT CharacterEquivalencyTable::GetDoubleChars(ICharsList** out) {
  return HandOutItems(doubles_, out);
}
HRESULT CharacterEquivalencyTable::GetIgnoreEndChars(ICharsList** out) {
  return HandOutItems(ends_, out);
}
HRESULT CharacterEquivalencyTable::GetAllowedPenalties(ICharsList** out) {
  return HandOutItems(penalties_, out);
}

}  // namespace LE

}  // namespace Vrel
