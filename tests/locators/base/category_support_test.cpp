/*
 * Checks how a locator reads its category tree from a definition and how it judges a request by
 * the categories named in it. The test class wraps category XML in a definition for LoadCategories
 * and turns the answer of MatchCategories into a short string. Describe flattens the loaded tree
 * into one text, so that a whole hierarchy is compared at once. Loading comes before matching,
 * except where the state of a fresh locator is the point.
 */
#include "locators/base/category_support.h"

#include <gmock/gmock.h>

#include "module/values/objects.h"
#include "module/xml/xml.h"
#include "platform/core/values.h"
#include "platform/data/arrays.h"
#include "test_definition.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

class Locator final : public ComObject<CategorySupportMixin> {
 public:
  HRESULT Load(const char16_t* categories) {
    auto definition = MakeObject<TestDefinition>();
    ComPtr<IXMLDOMDocument> document;
    String text = String(u"<locators><locator>") + categories + u"</locator></locators>";
    EXPECT_EQ(LoadXmlDocumentFromText(text.c_str(), document.Out()), S_OK);
    definition->document = document;
    return LoadCategories(definition.Get());
  }
  // The flags that are set, by their first letters.
  std::string Match(const char16_t* category) {
    // A null category leaves the property absent. "none" stands for no answer at all, while an
    // empty string is an answer with no flag set.
    ComPtr<IPropertySet> request = NewPropertySet();
    if (category) request->SetProperty(u"category", Variant(category));
    const auto match = MatchCategories(request.Get());
    if (!match) return "none";
    return std::string(match->has_category ? "h" : "") + (match->intersection ? "i" : "") +
           (match->address ? "a" : "") + (match->coordinate_system ? "c" : "");
  }
};

// "Address(de=Adresse)[Point Address]"
std::string Describe(IArray* nodes) {
  std::string text;
  for (const auto& set : ElementsOf<IPropertySet>(nodes)) {
    Variant name, translations, children, german;
    set->GetProperty(u"name", name.Out());
    set->GetProperty(u"localizedNames", translations.Out());
    set->GetProperty(u"categories", children.Out());
    text += ToUtf8(ToText(name));
    const auto names = QueryFor<IPropertySet>(translations.Get().punkVal);
    if (Succeeded(names->GetProperty(u"de", german.Out()))) {
      text += "(de=" + ToUtf8(ToText(german)) + ")";
    }
    text += "[" + Describe(QueryFor<IArray>(children.Get().punkVal).Get()) + "]";
  }
  return text;
}

// Children may stand in an inner categories element or directly in their parent; both forms are
// covered. The space in ' Ramp' is part of the name.
constexpr char16_t kCategories[] =
    u"<categories><category name='Address'><localization><alt code='de'>Adresse</alt>"
    u"</localization><categories><category name='Point Address'/></categories></category>"
    u"<category name='Intersection'><category name=' Ramp'/></category>"
    u"<category name='mgrs'/></categories>";

TEST(CategorySupport, ReadsTheHierarchy) {
  auto locator = MakeObject<Locator>();
  ComPtr<IArray> root, again;
  // Fetched before loading, so LoadCategories has to fill this same array rather than replace it.
  ASSERT_EQ(locator->GetCategoryHierarchy(root.Out()), S_OK);
  ASSERT_EQ(locator->Load(kCategories), S_OK);
  EXPECT_EQ(Describe(root.Get()),
            "Address(de=Adresse)[Point Address[]]Intersection[ Ramp[]]mgrs[]");
  EXPECT_TRUE(locator->SupportsPointAddress());
  EXPECT_FALSE(locator->SupportsStreetAddress());

  EXPECT_EQ(locator->Load(u"<categories><category/></categories>"), E_FAIL);
  EXPECT_EQ(locator->Load(u"<categories><category name='a'><localization><alt>b</alt>"
                          u"</localization></category></categories>"),
            E_FAIL);
  // Names are compared without case, and a child may not repeat its parent's name.
  EXPECT_EQ(locator->Load(u"<categories><category name='Rail'><category name='RAIL'/></category>"
                          u"</categories>"),
            E_INVALIDARG);
  // With no categories the array is emptied in place, and street addresses, refused above, count
  // as supported.
  EXPECT_EQ(locator->Load(u""), S_OK);
  EXPECT_EQ(CountOf(root.Get()), 0);
  locator->GetCategoryHierarchy(again.Out());
  EXPECT_EQ(root, again);
  EXPECT_TRUE(locator->SupportsStreetAddress());
}

TEST(CategorySupport, TellsWhetherARequestIsForTheLocator) {
  auto locator = MakeObject<Locator>();
  EXPECT_EQ(locator->Match(u"anything"), "h");
  ASSERT_EQ(locator->Load(kCategories), S_OK);
  EXPECT_EQ(locator->Match(nullptr), "");
  // Entries are trimmed and compared without case; the unknown "food" does no harm beside two that
  // match.
  EXPECT_EQ(locator->Match(u" address ,Intersection,food"), "hia");
  EXPECT_EQ(locator->Match(u"MGRS"), "hc");
  EXPECT_EQ(locator->Match(u"point address"), "h");
  // Nothing matches here: USNG is not listed, and "ramp" lacks the leading space of the stored
  // name.
  EXPECT_EQ(locator->Match(u"USNG,ramp"), "none");
  EXPECT_EQ(locator->Match(u", ,"), "");
  // Blank entries drop out, the rest is trimmed, put in upper case and sorted, and the double B
  // stays.
  EXPECT_THAT(NormalizeCategoryList(u"b, ä ,,a\t,B"), ElementsAre(u"A", u"B", u"B", u"Ä"));
}

}  // namespace

}  // namespace Vrel
