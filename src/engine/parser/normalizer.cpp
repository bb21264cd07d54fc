#include "engine/parser/normalizer.h"

#include "engine/definition/definition_xml.h"
#include "engine/parser/grammar.h"
#include "engine/parser/spellings.h"
#include "module/core/basic_enumerator.h"

namespace Vrel {

namespace {

class NullNormalizer final : public ComObject<IStandardizer> {
 public:
  HRESULT Standardize(const char16_t*, IStringEnum** out) override {
    if (!out) return E_POINTER;
    *out = nullptr;
    return S_FALSE;
  }
};

}  // namespace

ComPtr<IStandardizer> MakeNormalizer(IConfiguration* definition, IXMLDOMNode* document,
                                     const String& alias_list) {
  if (alias_list.empty()) return MakeObject<NullNormalizer>();
  Grammar grammar;  // alias lists refer to definitions
  grammar.LoadDefinitions(document);
  auto aliases = std::make_shared<SynonymDict>();
  grammar.LoadAliasList(definition, document, alias_list, aliases.get());
  return MakeObject<Normalizer>(
      std::move(aliases),
      MakeSpellings(definition, grammar.character_tables[aliases->character_table]));
}

Normalizer::Normalizer(std::shared_ptr<const SynonymDict> aliases,
                       std::unique_ptr<LetterSpellings> spellings)
    : aliases_(std::move(aliases)), spellings_(std::move(spellings)) {
  separators_.InitFromChars(u".,-;:|\\/{}~`");
}

HRESULT Normalizer::Standardize(const char16_t* text, IStringEnum** out) {
  return GuardOut(out, [&] {
    if (!text) return E_INVALIDARG;
    auto forms = MakeObject<LE::BasicEnumerator<IStringEnum>>();
    matcher_.Start(text, *aliases_, &separators_, SynonymMatcher::kHeads, spellings_.get());
    while (matcher_.Next()) {
      const std::u16string_view form = Trim(matcher_.Text());
      if (CompareNoCase(form, text) != 0) forms->Add(String(form));
    }
    return forms.CopyTo(out);
  });
}

}  // namespace Vrel
