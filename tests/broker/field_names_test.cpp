/*
 * Checks how field names by language and lists of countries are read from XML. The first test
 * reads a definition with repeated, foreign and empty parts, lists the enumerators it yields
 * through Rest, and then tries definitions that must be refused.
 */
#include "broker/field_names.h"

#include "module/values/variants.h"
#include "platform/xml/documents.h"

namespace Vrel {

namespace {

// "de=Ort en=City ", from where the enumerator stands.
template <class Names>
std::string Rest(const ComPtr<Names>& names) {
  // Runs the enumerator to its end and leaves it there, so a second call gives nothing until
  // Reset.
  std::string all;
  BString language;
  // A caption comes as one text, while recognized names come as an array of them for each
  // language.
  if constexpr (std::is_same_v<Names, CEnumLocalizedFieldNames>) {
    for (BString caption; names->Next(language.Out(), caption.Out()) == S_OK;) {
      all += ToUtf8(language) + "=" + ToUtf8(caption) + " ";
    }
  } else {
    for (Variant list; names->Next(language.Out(), list.Out()) == S_OK;) {
      StringArray texts;
      GetBstrArrayFromVariant(list, &texts);
      all += ToUtf8(language) + "=";
      for (const String& text : texts) all += ToUtf8(text) + ",";
      all += " ";
    }
  }
  return all;
}

TEST(FieldNames, AreGivenByLanguage) {
  // Of two captions in one language the first stays, "Caption" with a capital is passed over, and
  // the second City adds to the first. A recognized name that comes twice is kept once.
  const Document document = FromText(
      u"<inputs><!-- a -->"
      u"<input name='City'><caption xml:lang='en'>City</caption><caption "
      u"xml:lang='de'>Ort</caption>"
      u"<caption xml:lang='de'>Stadt</caption><Caption xml:lang='fr'>Ville</Caption>"
      u"<recognized_name xml:lang='de'>Stadt</recognized_name>"
      u"<recognized_name xml:lang='de'>Ort</recognized_name></input>"
      u"<input name='State'/>"
      u"<input name='City'><caption xml:lang='it'>Citt\u00E0</caption>"
      u"<recognized_name xml:lang='de'>Ort</recognized_name></input></inputs>");
  FieldNameDictionaries names;
  ASSERT_EQ(S_OK, ReadInputFieldDefinitions(Top(document).Get(), &names));
  const auto& captions = names.localized[u"City"];
  EXPECT_EQ("de=Ort en=City it=Citt\u00E0 ", Rest(captions));
  EXPECT_EQ("", Rest(captions));
  EXPECT_EQ(S_OK, captions->Reset());
  EXPECT_EQ("de=Ort en=City it=Citt\u00E0 ", Rest(captions));
  EXPECT_EQ("de=Ort,Stadt, ", Rest(names.recognized[u"City"]));
  int32_t count = -1;
  // An input without captions still gets an enumerator, though an empty one.
  ASSERT_TRUE(names.localized[u"State"]);
  EXPECT_EQ(S_OK, names.localized[u"State"]->GetCount(&count));
  EXPECT_EQ(0, count);

  // No input at all is no error, but is told apart from success.
  EXPECT_EQ(S_FALSE, ReadInputFieldDefinitions(Top(FromText(u"<a/>")).Get(), &names));
  // Refused are an input without a name, a caption without a language, an empty caption and an
  // empty language.
  for (const char16_t* text :
       {u"<a><input/></a>", u"<a><input name='X'><caption>x</caption></input></a>",
        u"<a><input name='X'><caption xml:lang='en'/></input></a>",
        u"<a><input name='X'><recognized_name xml:lang=''>x</recognized_name></input></a>"}) {
    EXPECT_EQ(E_FAIL, ReadInputFieldDefinitions(Top(FromText(text)).Get(), &names)) << ToUtf8(text);
  }
}

// What is read goes behind what the list already holds. Other elements are passed over, while an
// empty country keeps its place as an empty text.
TEST(FieldNames, CountriesAreReadInTheirOrder) {
  StringArray countries = {u"US"};
  const Document list =
      FromText(u"<a><country>DE</country><b/><country/><country>CH</country></a>");
  EXPECT_EQ(S_OK, ReadCountryList(Top(list).Get(), &countries));
  EXPECT_EQ(countries, (StringArray{u"US", u"DE", u"", u"CH"}));
}

}  // namespace

}  // namespace Vrel
