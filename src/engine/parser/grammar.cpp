#include "engine/parser/grammar.h"

#include <set>

#include "engine/definition/definition_xml.h"
#include "engine/definition/names.h"
#include "engine/parser/symbol_uses.h"
#include "interfaces/engine/definition/character_equivalency_table.h"
#include "module/diag/locator_log.h"
#include "platform/com/failure.h"

namespace Vrel {

namespace {

constexpr size_t kLongestTerminal = 127;
constexpr char16_t kEndOfText = 0xFFFF;  // no input holds it
// Character tables and the like: every parser has them in memory, and numbers them in 16 bits.
constexpr size_t kMostOfAKind = 1000;
// Each country of a style may have forty results, and five alias lists and patterns of its own.
constexpr size_t kMostOfAllCountries = 10'000;
// What all phrases of a definition may take when they are written out: one for each letter and each
// element on the way to it. It is some seconds and 1 GB.
constexpr uint64_t kMostPhraseWork = uint64_t{1} << 27;

bool ReadFlag(IXMLDOMNode* element, const char16_t* name) {
  bool flag = false;
  LE::ReadAttribute(element, name, &flag);
  return flag;
}

String TrimmedAttribute(IXMLDOMNode* element, const char16_t* name) {
  return String(Trim(LE::Attribute(element, name)));
}

// Calls visit(element) for the elements of that name below all children `parent` of the grammar.
template <class Visit>
void ForEachInGrammar(IXMLDOMNode* document, const char16_t* parent, const char16_t* name,
                      Visit&& visit) {
  const ComPtr<IXMLDOMNode> locator = LE::FindLocatorElement(document);
  LE::ForEachChild(locator.Get(), u"grammar", [&](IXMLDOMNode* grammar) {
    LE::ForEachChild(grammar, parent,
                     [&](IXMLDOMNode* section) { LE::ForEachChild(section, name, visit); });
  });
}

void RefuseMoreThanMost(size_t count, const char16_t* kind, std::u16string_view name,
                        size_t most = kMostOfAKind) {
  if (count < most) return;
  LE::Refuse(nullptr,
             {u"the grammar has more than %u %s, the last of them %s", most, Sentence(kind), name});
}

// The number of a text in a list whose first entry means none.
uint16_t NumberOf(const String& text, const char16_t* kind, StringArray* list) {
  const auto found = std::find(list->begin() + 1, list->end(), text);
  if (found != list->end()) return static_cast<uint16_t>(found - list->begin());
  RefuseMoreThanMost(list->size(), kind, text);
  list->push_back(text);
  return static_cast<uint16_t>(list->size() - 1);
}

}  // namespace

Grammar::Grammar() : separator_sets(1), search_contexts(1), character_tables(1), separators_(1) {
  symbols.resize(2);
  symbols[kStartWrapper].kind = Symbol::kDefinition;
  symbols[kStartWrapper].name = symbols[kStartWrapper].display_name = u"$TEXT";
  symbols[kEndSymbol].name = symbols[kEndSymbol].display_name = String(1, kEndOfText);
}

// ---- Symbols -----------------------------------------------------------------------------------

uint32_t Grammar::Find(std::u16string_view name, Symbol::Kind kind) const {
  const auto found = by_name_[kind].find(String(name));
  return found == by_name_[kind].end() ? kNoIndex : found->second;
}

uint32_t Grammar::FindOrAdd(std::u16string_view name, Symbol::Kind kind) {
  const auto [place, is_new] =
      by_name_[kind].try_emplace(String(name), static_cast<uint32_t>(symbols.size()));
  if (is_new) AddSymbol(name, kind);
  return place->second;
}

uint32_t Grammar::AddSymbol(std::u16string_view name, Symbol::Kind kind) {
  Symbol& symbol = symbols.emplace_back();
  symbol.kind = kind;
  symbol.name = symbol.display_name = name;
  if (kind == Symbol::kTerminal) {
    const std::u16string_view text = name.substr(0, kLongestTerminal);
    if (text.size() >= 2 && text.front() == u'`' && text.back() == u'`') {
      RefuseMoreThanMost(pattern_count_++, u"patterns", text, kMostOfAllCountries);
      symbol.pattern = std::make_shared<CharPattern>(text.substr(1, text.size() - 2));
    } else {
      symbol.text = text;
      MakeUpper(&symbol.text);
    }
  }
  return static_cast<uint32_t>(symbols.size() - 1);
}

uint32_t Grammar::AddAlternative(uint32_t symbol, Alternative alternative,
                                 std::vector<GrammarItem> elements) {
  double sum = 0.0;
  for (const GrammarItem& element : elements) sum += element.weight;
  const auto number = static_cast<uint32_t>(alternatives.size());
  GrammarItem edge;
  edge.alternative = number;
  items.push_back(edge);
  alternative.symbol = symbol;
  alternative.begin = static_cast<uint32_t>(items.size());
  for (GrammarItem& element : elements) {
    element.alternative = number;
    if (sum > 0.0 && symbols[element.symbol].kind == Symbol::kDefinition) element.weight /= sum;
    items.push_back(element);
  }
  alternative.end = static_cast<uint32_t>(items.size());
  items.push_back(edge);
  alternatives.push_back(std::move(alternative));
  return number;
}

uint32_t Grammar::AddStart(uint32_t symbol) {
  GrammarItem start, end;
  start.symbol = symbol;
  start.weight = 1.0;
  end.symbol = kEndSymbol;
  start.before = end.before = Separators::kOptional;
  return alternatives[AddAlternative(kStartWrapper, {}, {start, end})].begin;
}

void Grammar::Define(std::u16string_view name, const StringArray& words) {
  const uint32_t symbol = FindOrAdd(name, Symbol::kDefinition);
  std::vector<uint32_t> terminals;
  for (const String& word : words) terminals.push_back(FindOrAdd(word, Symbol::kTerminal));
  symbols[symbol].begin = static_cast<uint32_t>(alternatives.size());
  for (uint32_t terminal : terminals) {
    GrammarItem element;
    element.symbol = terminal;
    AddAlternative(symbol, {}, {element});
  }
  symbols[symbol].end = static_cast<uint32_t>(alternatives.size());
  // Dictionaries that hold the old words are filled again.
  const SymbolUses uses(*this);
  std::vector<bool> seen(symbols.size());
  for (std::vector<uint32_t> open{symbol}; !open.empty();) {
    const uint32_t at = open.back();
    open.pop_back();
    if (seen[at]) continue;
    seen[at] = true;
    symbols[at].words.reset();
    for (const uint32_t use : uses.Of(at)) {
      const uint32_t alternative = items[use].alternative;
      const uint32_t user = alternatives[alternative].symbol;
      if (alternative >= symbols[user].begin && alternative < symbols[user].end) {
        open.push_back(user);
      }
    }
  }
}

uint32_t Grammar::FindOrAddAliasList(const String& name) {
  for (size_t i = 0; i < alias_lists.size(); ++i) {
    if (LE::IsSameName(alias_lists[i]->name, name)) return static_cast<uint32_t>(i);
  }
  RefuseMoreThanMost(alias_lists.size(), u"alias lists", name, kMostOfAllCountries);
  alias_lists.push_back(std::make_shared<SynonymDict>());
  alias_lists.back()->name = name;
  return static_cast<uint32_t>(alias_lists.size() - 1);
}

// ---- Definitions -------------------------------------------------------------------------------

// Reads the alternatives of one def.
class Grammar::Reader {
 public:
  Reader(Grammar* grammar, bool multiline) : grammar_(*grammar), multiline_(multiline) {}

  void ReadDef(IXMLDOMNode* def, const String& name) {
    const uint32_t number = grammar_.FindOrAdd(name, Symbol::kDefinition);
    {
      Symbol& symbol = grammar_.symbols[number];
      symbol.is_value = ReadFlag(def, u"is_alias_list");
      symbol.is_optimized = ReadFlag(def, u"optimize");
      if (symbol.is_value && symbol.is_optimized) {
        LE::Refuse(def, u"is_alias_list and optimize exclude each other");
      }
      if (symbol.is_optimized) {
        symbol.words_of = number;
        const String table = LE::Attribute(def, u"character_table");
        if (!table.empty())
          symbol.character_table = NumberOf(table, u"character tables", &grammar_.character_tables);
      }
      String display_name = LE::Attribute(def, u"match_as");
      symbol.display_name = display_name.empty() ? name : std::move(display_name);
    }
    ComPtr<IXMLDOMNode> aliases;
    Check(FindChildElement(def, u"alias_list_ref", aliases.Out(), false));
    if (aliases) {
      const std::optional<String> ref = LE::FindAttribute(aliases.Get(), u"ref");
      if (!ref) return;  // without it the def has no alternatives
      grammar_.symbols[number].alias_list = grammar_.FindOrAddAliasList(*ref);
    }

    // All elements first: reading them may add symbols with alternatives of their own.
    std::vector<Read> read;
    LE::ForEachChild(def, u"alt", [&](IXMLDOMNode* alt) { read.push_back(ReadAlternative(alt)); });
    if (read.empty()) return;
    grammar_.symbols[number].begin = static_cast<uint32_t>(grammar_.alternatives.size());
    for (Read& each : read) {
      const uint32_t alternative =
          grammar_.AddAlternative(number, std::move(each.alternative), std::move(each.elements));
      if (each.selector) grammar_.selectors.push_back({std::move(each.selector), alternative});
    }
    grammar_.symbols[number].end = static_cast<uint32_t>(grammar_.alternatives.size());
  }

 private:
  struct Read {
    Alternative alternative;
    std::vector<GrammarItem> elements;
    ComPtr<IXMLDOMNode> selector;
  };

  Read ReadAlternative(IXMLDOMNode* alt) {
    Read read;
    const bool is_reference = !TrimmedAttribute(alt, u"ref").empty();
    if (is_reference) read.elements.push_back(ReadElement(alt));
    ComPtr<IXMLDOMNode> result;
    const auto keep = [&](IXMLDOMNode* child, const String& name, ComPtr<IXMLDOMNode>* kept) {
      if (*kept) LE::Refuse(alt, {u"holds more than one %s", name});
      *kept = ComPtr<IXMLDOMNode>(child);
    };
    LE::ForEachChild(alt, [&](IXMLDOMNode* child, const String& name) {
      if (name == u"result") {
        keep(child, name, &result);
      } else if (name == u"standardization_selector") {
        keep(child, name, &read.selector);
      } else if (is_reference) {
        return;
      } else if (name == u"field_ref") {
        read.elements.push_back(ReadFieldRef(child));
      } else if (name == u"elt" || name.starts_with(u'#')) {  // a text
        read.elements.push_back(ReadElement(child));
      }
    });

    Alternative& alternative = read.alternative;
    alternative.selector = TrimmedAttribute(alt, u"selector");
    if (alternative.selector.empty()) {
      const String version = TrimmedAttribute(alt, u"version_selector");
      if (!version.empty()) alternative.selector = u"version=" + version;
    }
    const double score = LE::NumberAttribute(alt, u"fallback_score", 0.0);
    alternative.is_fallback = score > 0.0 || ReadFlag(alt, u"fallback");
    if (alternative.is_fallback) {
      alternative.fallback_score = score > 0.0 ? score / 100.0 : kMinimumMatchScore;
    }
    alternative.requires_search_extent = ReadFlag(alt, u"requires_search_extent");
    alternative.is_exclusive = ReadFlag(alt, u"exclusive");
    if (result) {
      alternative.is_final = ReadFlag(result.Get(), u"final");
      RefuseMoreThanMost(grammar_.results.size(), u"results", grammar_.symbols.back().name,
                         kMostOfAllCountries);
      alternative.result = static_cast<uint32_t>(grammar_.results.size());
      grammar_.results.push_back(ReadResult(std::move(result)));
    }
    if (read.selector) CheckSelector(read.selector.Get());
    return read;
  }

  ResultElement ReadResult(ComPtr<IXMLDOMNode> element) const {
    ResultElement result = {std::move(element), multiline_};
    LE::ForEachChild(result.element.Get(), [&](IXMLDOMNode* child, const String& name) {
      if (result.value || name == u"format" || name == u"format_ref") return;
      result.value = ComPtr(child);
      if (name == u"search_value" && LE::Attribute(child, u"original_values").empty()) {
        result.search = LE::Attribute(child, u"ref");
      }
    });
    return result;
  }

  // The selector must begin with the value whose text chooses among the alternatives.
  static void CheckSelector(IXMLDOMNode* selector) {
    ComPtr<IXMLDOMNode> value;
    Check(GetFirstChildElement(selector, value.Out()));
    String name;
    if (value) Check(GetXmlNodeName(value.Get(), &name));
    for (const char16_t* kind : {u"value", u"input_value", u"field_value", u"method"}) {
      if (name == kind) return;
    }
    LE::Refuse(selector, u"it does not begin with a value");
  }

  // An elt, an alt that is one reference, or a text.
  GrammarItem ReadElement(IXMLDOMNode* node) {
    GrammarItem item;
    const String text = LE::ElementText(node);
    const String ref = TrimmedAttribute(node, u"ref");
    if (ref.empty()) {
      item.symbol = grammar_.FindOrAdd(text, Symbol::kTerminal);
    } else {
      if (!text.empty()) LE::Refuse(node, u"it has a reference and a text");
      item.symbol = grammar_.FindOrAdd(ref, Symbol::kDefinition);
      item.weight = LE::NumberAttribute(node, u"weight", 1.0);
      item.stan_weight = LE::NumberAttribute(node, u"stan_weight", 0.0);
      ReadSearch(node, &item);
    }
    if (const std::optional<String> match_as = LE::FindAttribute(node, u"match_as")) {
      item.symbol = FindWrapper(item.symbol, *match_as);
      item.weight = LE::NumberAttribute(node, u"weight", 1.0);
      item.stan_weight = LE::NumberAttribute(node, u"stan_weight", 0.0);
    }
    if (grammar_.symbols[item.symbol].is_indexed) {
      item.before = item.after = Separators::kRequired;
    }
    ReadSeparators(node, u"pre_separator", &item.before);
    ReadSeparators(node, u"post_separator", &item.after);
    if (const std::optional<String> list = LE::FindAttribute(node, u"separator_list")) {
      item.separator_set = FindSeparatorSet(*list);
    }
    return item;
  }

  void ReadSearch(IXMLDOMNode* node, GrammarItem* item) {
    if (const String context = LE::Attribute(node, u"search_context"); !context.empty()) {
      item->search_context = NumberOf(context, u"search contexts", &grammar_.search_contexts);
    }
    if (LE::FindAttribute(node, u"search_fallback_score")) {
      item->search_fallback = LE::NumberAttribute(node, u"search_fallback_score", 0.0) / 100.0;
    } else if (ReadFlag(node, u"search_fallback")) {
      item->search_fallback = kMinimumMatchScore;
    }
    item->search_exact = ReadFlag(node, u"search_exact");
    if (const String shared = LE::Attribute(node, u"search_shared"); !shared.empty()) {
      item->search_shared = grammar_.FindOrAdd(shared, Symbol::kDefinition);
    }
    if (const String table = LE::Attribute(node, u"search_character_table"); !table.empty()) {
      item->character_table = NumberOf(table, u"character tables", &grammar_.character_tables);
      item->search_exact = false;
    }
    if (const std::optional<String> list = LE::FindAttribute(node, u"override_alias_list")) {
      item->aliases = list->empty() ? GrammarItem::kNoAliases
                                    : static_cast<int16_t>(grammar_.FindOrAddAliasList(*list));
    }
  }

  static void ReadSeparators(IXMLDOMNode* node, const char16_t* name, Separators* separators) {
    const String text = LE::Attribute(node, name);
    if (LE::IsSameName(text, u"none")) *separators = Separators::kNone;
    if (LE::IsSameName(text, u"required")) *separators = Separators::kRequired;
    if (LE::IsSameName(text, u"optional")) *separators = Separators::kOptional;
  }

  // The same symbol under another display name.
  uint32_t FindWrapper(uint32_t wrapped, const String& match_as) {
    const String name = grammar_.symbols[wrapped].name + u"##matchAs##" + match_as;
    if (const uint32_t found = grammar_.Find(name, Symbol::kDefinition); found != kNoIndex) {
      return found;
    }
    const uint32_t wrapper = grammar_.FindOrAdd(name, Symbol::kDefinition);
    GrammarItem element;
    element.symbol = wrapped;
    const uint32_t alternative = grammar_.AddAlternative(wrapper, {}, {element});
    Symbol& symbol = grammar_.symbols[wrapper];
    symbol.display_name = match_as;
    symbol.words_of = wrapped;
    symbol.begin = alternative;
    symbol.end = alternative + 1;
    return wrapper;
  }

  GrammarItem ReadFieldRef(IXMLDOMNode* node) {
    if (!multiline_) LE::Refuse(node, u"only a multiline_def may refer to a field");
    GrammarItem item;
    item.before = item.after = Separators::kNone;
    item.symbol = grammar_.FindOrAdd(LE::RequiredAttribute(node, u"ref"), Symbol::kField);
    return item;
  }

  uint16_t FindSeparatorSet(const String& list) {
    const uint16_t number = NumberOf(list, u"separator lists", &grammar_.separators_);
    if (number == grammar_.separator_sets.size()) {
      grammar_.separator_sets.emplace_back().InitFromChars(list);
    }
    return number;
  }

  Grammar& grammar_;
  const bool multiline_;
};

void Grammar::LoadDefinitions(IXMLDOMNode* document) {
  ForEachInGrammar(document, u"section", u"def", [&](IXMLDOMNode* def) { LoadDef(def); });
}

void Grammar::LoadMultilineDefinitions(IXMLDOMNode* document) {
  ForEachInGrammar(document, u"multiline_grammar", u"multiline_def", [&](IXMLDOMNode* def) {
    String name;
    if (multiline_start == kNoIndex) {
      name = u"##MultilineInput##";
      multiline_start = FindOrAdd(name, Symbol::kDefinition);
    } else {
      name = Trim(LE::RequiredAttribute(def, u"name"));
    }
    Reader(this, true).ReadDef(def, name);
  });
}

void Grammar::LoadDef(IXMLDOMNode* def, const char16_t* name) {
  Reader(this, false).ReadDef(def, String(Trim(name ? name : LE::RequiredAttribute(def, u"name"))));
}

// ---- Alias lists -------------------------------------------------------------------------------

// Reads alias lists, each with those that it refers to.
class Grammar::AliasReader {
 public:
  AliasReader(Grammar* grammar, IConfiguration* configuration, IXMLDOMNode* document)
      : grammar_(*grammar), configuration_(configuration) {
    ForEachInGrammar(document, u"section", u"alias_list", [&](IXMLDOMNode* list) {
      const auto [known, is_new] =
          elements_.try_emplace(LE::Attribute(list, u"name"), Named{ComPtr<IXMLDOMNode>(list)});
      known->second.is_unique &= is_new;
    });
  }

  // Null for a name that no alias list has; one that two have is refused.
  IXMLDOMNode* Find(const String& name) const {
    const auto found = elements_.find(name);
    if (found == elements_.end()) return nullptr;
    if (!found->second.is_unique) RefuseSecond(found->second.element.Get());
    return found->second.element.Get();
  }

  void Read(IXMLDOMNode* element, SynonymDict* list) {
    if (list->loaded) RefuseSecond(element);
    list->loaded = true;
    std::set<String> visited;
    // The next one last. Those that it refers to come directly behind it.
    for (std::vector<IXMLDOMNode*> open{element}; !open.empty();) {
      IXMLDOMNode* const next = open.back();
      open.pop_back();
      ReadOwn(next, list);
      if (!visited.insert(LE::RequiredAttribute(next, u"name")).second) {
        LE::Refuse(next, u"the alias list is reached twice");
      }
      const auto count = static_cast<ptrdiff_t>(open.size());
      LE::ForEachChild(next, u"alias_list_ref", [&](IXMLDOMNode* node) {
        open.push_back(Find(LE::RequiredAttribute(node, u"ref")));
        if (!open.back()) LE::Refuse(node, u"there is no alias list of this name");
      });
      std::reverse(open.begin() + count, open.end());
    }
    list->Build();
  }

 private:
  struct Named {
    ComPtr<IXMLDOMNode> element;
    bool is_unique = true;
  };

  [[noreturn]] static void RefuseSecond(IXMLDOMNode* element) {
    LE::Refuse(element, u"there are two alias lists of this name");
  }

  void ReadOwn(IXMLDOMNode* element, SynonymDict* list) {
    LE::ReadAttribute(element, u"use_separators", &list->use_separators);
    if (const String table = LE::Attribute(element, u"character_table"); !table.empty()) {
      ComPtr<ICharacterEquivalencyTable> found;
      Check(configuration_->GetCharacterEquivalencyTable(table.c_str(), found.Out()));
      list->character_table = NumberOf(table, u"character tables", &grammar_.character_tables);
    }
    // Many lists may refer to the same ones, which are read again for each.
    constexpr uint64_t kWork = 100;
    if (work_left_ < kWork) LE::Refuse(element, u"the alias lists refer to too many others");
    work_left_ -= kWork;
    LE::ForEachChild(element, u"alias_def", [&](IXMLDOMNode* def) { ReadDef(def, list); });
  }

  // Its phrases are those of a symbol that lives no longer than this call.
  void ReadDef(IXMLDOMNode* def, SynonymDict* list) {
    const size_t symbol_count = grammar_.symbols.size(), item_count = grammar_.items.size();
    const auto begin = static_cast<uint32_t>(grammar_.alternatives.size());
    const auto symbol = grammar_.AddSymbol({}, Symbol::kDefinition);
    LE::ForEachChild(def, u"alt", [&](IXMLDOMNode* alt) {
      std::vector<GrammarItem> elements;
      if (TrimmedAttribute(alt, u"ref").empty()) {
        LE::ForEachChild(alt, [&](IXMLDOMNode* child, const String& name) {
          if (name == u"elt" || name.starts_with(u'#')) ReadElement(child, &elements);
        });
      } else {
        ReadElement(alt, &elements);
      }
      grammar_.AddAlternative(symbol, {}, std::move(elements));
    });
    grammar_.symbols[symbol].begin = begin;
    grammar_.symbols[symbol].end = static_cast<uint32_t>(grammar_.alternatives.size());

    StringArray phrases;
    const bool complete = grammar_.ForEachPhrase(
        symbol, [&](const String& phrase, uint32_t) { phrases.push_back(phrase); }, &work_left_);
    grammar_.symbols.resize(symbol_count);
    grammar_.alternatives.resize(begin);
    grammar_.items.resize(item_count);
    if (!complete) LE::Refuse(def, u"its phrases are too many or too long, or hold a pattern");
    // The head comes first, and the others from the last one to the first.
    if (phrases.size() > 1) std::reverse(phrases.begin() + 1, phrases.end());
    list->AddGroup(std::move(phrases));
  }

  void ReadElement(IXMLDOMNode* node, std::vector<GrammarItem>* elements) {
    const String text = LE::ElementText(node);
    const String ref = TrimmedAttribute(node, u"ref");
    GrammarItem element;
    if (ref.empty()) {
      if (text.empty()) return;
      element.symbol = grammar_.AddSymbol(text, Symbol::kTerminal);
    } else {
      element.symbol = grammar_.Find(ref, Symbol::kDefinition);
      if (element.symbol == kNoIndex) LE::Refuse(node, u"it refers to no def");
      if (!text.empty()) LE::Refuse(node, u"it has a reference and a text");
    }
    elements->push_back(element);
  }

  Grammar& grammar_;
  IConfiguration* const configuration_;
  std::unordered_map<String, Named> elements_;
  uint64_t work_left_ = kMostPhraseWork;
};

void Grammar::LoadAliasLists(IConfiguration* configuration, IXMLDOMNode* document) {
  AliasReader reader(this, configuration, document);
  ForEachInGrammar(document, u"section", u"alias_list", [&](IXMLDOMNode* element) {
    const String name = LE::RequiredAttribute(element, u"name");
    for (const std::shared_ptr<SynonymDict>& list : alias_lists) {
      if (LE::IsSameName(list->name, name)) reader.Read(element, list.get());
    }
  });
}

void Grammar::LoadAliasList(IConfiguration* configuration, IXMLDOMNode* document,
                            const String& name, SynonymDict* list) {
  AliasReader reader(this, configuration, document);
  IXMLDOMNode* const element = reader.Find(name);
  if (!element) LE::Refuse(document, {u"there is no alias list %s", name});
  reader.Read(element, list);
}

// ---- Phrases -----------------------------------------------------------------------------------

void Grammar::FillDictionaries(const std::function<bool(const Symbol&, TerminalDict*)>& add_keys) {
  uint64_t work_left = kMostPhraseWork;
  for (uint32_t i = 0; i < symbols.size(); ++i) {
    if (!symbols[i].is_optimized || symbols[i].words) continue;
    auto words = std::make_shared<TerminalDict>();
    const auto add = [&](const String& phrase, uint32_t value) {
      words->Add(phrase, value == kNoIndex ? TerminalDict::kNoSymbol : static_cast<int32_t>(value));
      if (value != kNoIndex && symbols[value].standard.empty()) symbols[value].standard = phrase;
    };
    bool usable = ForEachPhrase(i, add, &work_left);
    if (usable) {
      usable = add_keys(symbols[i], words.get());
    } else {
      LocatorLog(
          "The def %s cannot be optimized: its phrases are too many or too long, or hold a "
          "pattern\n",
          Excerpt(symbols[i].name));
    }
    if (!usable) words = std::make_shared<TerminalDict>();
    words->Build();
    symbols[i].words = std::move(words);
  }
  FindEmptySymbols();
  look_ahead.Build(*this);
}

void Grammar::FindEmptySymbols() {
  const auto is_empty = [&](const Symbol& symbol) {
    if (symbol.kind != Symbol::kDefinition || symbol.is_optimized || symbol.is_indexed)
      return false;
    if (symbol.end != symbol.begin + 1) return false;
    const Alternative& only = alternatives[symbol.begin];
    if (only.is_fallback || only.is_final || only.requires_search_extent) return false;
    if (only.result != kNoIndex || !only.selector.empty()) return false;
    return only.begin == only.end ||
           (symbol.words_of != kNoIndex && symbols[symbol.words_of].is_empty);
  };
  // Those that are matched as another one come in the second round.
  for (int round = 0; round < 2; ++round) {
    for (Symbol& symbol : symbols) symbol.is_empty = is_empty(symbol);
    for (const StandardizationSelector& each : selectors) {
      symbols[alternatives[each.alternative].symbol].is_empty = false;  // for some records only
    }
  }
}

namespace {

// A symbol whose alternative is being walked, and the element to go on with behind it.
struct Frame {
  uint32_t symbol;
  uint32_t next;  // kNoIndex: nothing follows
  const Frame* up;
};

// Derives all phrases of a symbol, depth first.
class PhraseWalk {
 public:
  PhraseWalk(const Grammar& grammar, const std::function<void(const String&, uint32_t)>& add,
             uint64_t most_work)
      : grammar_(grammar), add_(add), most_work_(most_work) {}

  // False when it had to give up.
  bool Enter(uint32_t symbol, uint32_t next, uint32_t value, const Frame* up);
  uint64_t work() const { return std::min(work_, most_work_); }

 private:
  static constexpr size_t kMostPhrases = 1'000'000;
  static constexpr uint32_t kDeepest = 1000;  // references in one phrase

  bool Walk(uint32_t item, uint32_t value, const Frame* frame);
  bool Work(uint64_t more) { return (work_ += 1 + more) <= most_work_; }
  bool Add(uint32_t value) {
    if (++count_ > kMostPhrases || !Work(phrase_.size())) return false;
    add_(phrase_, value);
    return true;
  }

  const Grammar& grammar_;
  const std::function<void(const String&, uint32_t)>& add_;
  String phrase_;
  const uint64_t most_work_;
  uint64_t work_ = 0;
  size_t count_ = 0;
  uint32_t depth_ = 0;
};

bool PhraseWalk::Enter(uint32_t number, uint32_t next, uint32_t value, const Frame* up) {
  for (const Frame* frame = up; frame; frame = frame->up) {
    if (frame->symbol == number || !Work(0)) return false;  // the symbol contains itself
  }
  const Symbol& symbol = grammar_.symbols[number];
  if (symbol.is_value && value == kNoIndex) value = number;
  const Frame frame{number, next, up};
  if (++depth_ > kDeepest) return false;
  bool any = false;
  for (uint32_t i = symbol.begin; i < symbol.end; ++i) {
    const Alternative& alternative = grammar_.alternatives[i];
    if (!alternative.enabled || alternative.requires_search_extent) continue;
    any = true;
    if (!Walk(alternative.begin, value, &frame)) return false;
  }
  // A symbol without alternatives stands for the empty text.
  if (!any && !(next == kNoIndex ? Add(value) : Walk(next, value, up))) return false;
  --depth_;
  return true;
}

bool PhraseWalk::Walk(uint32_t item, uint32_t value, const Frame* frame) {
  const size_t length = phrase_.size();
  bool go_on = true;
  for (;; ++item) {
    while (frame && grammar_.items[item].symbol == kNoIndex) {  // the end of an alternative
      item = frame->next;
      frame = frame->up;
      if (item == kNoIndex) break;
    }
    if (item == kNoIndex) {
      go_on = Add(value);
      break;
    }
    const uint32_t number = grammar_.items[item].symbol;
    const Symbol& symbol = grammar_.symbols[number];
    if (symbol.kind != Symbol::kTerminal) {
      go_on = Enter(number, item + 1, value, frame);
      break;
    }
    go_on = !symbol.pattern && Work(symbol.name.size());
    if (!go_on) break;
    if (!phrase_.empty()) phrase_ += u' ';
    phrase_ += std::u16string_view(symbol.name).substr(0, kLongestTerminal);
  }
  phrase_.resize(length);
  return go_on;
}

}  // namespace

bool Grammar::ForEachPhrase(uint32_t symbol,
                            const std::function<void(const String&, uint32_t)>& add,
                            uint64_t* work_left) const {
  uint64_t all = kMostPhraseWork;
  if (!work_left) work_left = &all;
  PhraseWalk walk(*this, add, *work_left / 2);  // so one that takes too much leaves some for others
  const bool complete = walk.Enter(symbol, kNoIndex, kNoIndex, nullptr);
  *work_left -= walk.work();
  return complete;
}

}  // namespace Vrel
