/*
 * Writes a property set into an XML element as prop and prop_list children and reads it back.
 * Writing first clears the old entries, then adds one for each property that has a written form;
 * reading fills a set from the element at the given path.
 */
#include "engine/definition/property_list.h"

#include "module/values/variants.h"
#include "platform/data/property_set.h"
#include "platform/xml/documents.h"

namespace Vrel {

namespace {

TEST(PropertyList, IsWrittenWithItsTypes) {
  ComPtr<IPropertySet> set = NewPropertySet();
  // The vector starts zeroed, so the numbers are 0 and 0.5.
  Variant numbers = Variant::Array(SafeArrayCreateVector(VT_R8, 2));
  static_cast<double*>(SafeArrayAccessData(numbers.Get().parray))[1] = 0.5;
  const std::pair<const char16_t*, Variant> values[] = {
      {u"text", Variant(u"R&D")},
      {u"flag", Variant(true)},
      {u"whole", Variant(-7)},
      {u"big", Variant(int64_t{1} << 40)},
      {u"real", Variant(1.5f)},
      {u"day", Variant::Date(36585)},
      {u"null", Variant::Null()},
      {u"object", Variant(NewPropertySet())},
      {u"none", StringArrayToSafeArray({})},
      {u"one", StringArrayToSafeArray({u"a"})},
      {u"two", StringArrayToSafeArray({u"a", u""})},
      {u"numbers", numbers},
  };
  for (const auto& [name, value] : values) set->SetProperty(name, value);

  const Document document =
      FromText(u"<a><prop name='old'>1</prop><!--kept--><prop_list name='old'/><other/></a>");
  // Plain text carries no type, and 4-byte and 8-byte reals are both called float. A null keeps
  // its name without a value, and the object is left out. A list of one looks like a plain text,
  // so the markup no longer tells that it was a list. Day 36585, counted from 1899-12-30, is
  // 2000-02-29.
  const std::string markup =
      "<a><!--kept--><other/>\n"
      "\t\t\t<prop name=\"text\">R&amp;D</prop>\n"
      "\t\t\t<prop name=\"flag\" type=\"Boolean\">true</prop>\n"
      "\t\t\t<prop name=\"whole\" type=\"Int\">-7</prop>\n"
      "\t\t\t<prop name=\"big\" type=\"long\">1099511627776</prop>\n"
      "\t\t\t<prop name=\"real\" type=\"float\">1.5</prop>\n"
      "\t\t\t<prop name=\"day\" type=\"dateTime\">2000-02-29T00:00:00</prop>\n"
      "\t\t\t<prop name=\"null\"/>\n"
      "\t\t\t<prop_list name=\"none\">\n</prop_list>\n"
      "\t\t\t<prop name=\"one\">a</prop>\n"
      "\t\t\t<prop_list name=\"two\">\n"
      "\t\t\t<value>a</value>\n"
      "\t\t\t<value/>\n</prop_list>\n"
      "\t\t\t<prop_list name=\"numbers\">\n"
      "\t\t\t<value type=\"float\">0</value>\n"
      "\t\t\t<value type=\"float\">0.5</value>\n</prop_list>\n"
      "\t\t</a>";
  // The second pass must also take away the line breaks and tabs of the first, or the markup would
  // grow.
  for (int time = 0; time < 2; ++time) {  // writing again adds nothing
    LE::WritePropertyList(set.Get(), Top(document).Get());
    EXPECT_EQ(MarkupOf(Top(document).Get()), markup);
  }
  const ComPtr<IPropertySet> read = NewPropertySet();
  LE::ReadPropertyList(document.Get(), u"a", read.Get());
  Variant value;
  read->GetProperty(u"big", value.Out());
  EXPECT_EQ(value, Variant(int64_t{1} << 40));
  read->GetProperty(u"two", value.Out());
  EXPECT_EQ(value, StringArrayToSafeArray({u"a", u""}));
}

// Saved with the locator, it would take the place of the class that the user has chosen.
TEST(PropertyList, SaysNoClassForOnePlatform) {
  const Document document = FromText(
      u"<a><prop name='Tolvane::CLSID'>x</prop><prop_list name='RUL::CLSID'/><prop "
      u"name='Tolvane::b'/></a>");
  const ComPtr<IPropertySet> read = NewPropertySet();
  int32_t count = 0;
  LE::ReadPropertyList(document.Get(), u"a", read.Get());
  read->Count(&count);
  // The two names that end in ::CLSID are left out, as prop and as prop_list alike; the prefix
  // alone does not keep the third from being read.
  EXPECT_EQ(count, 1);
}

}  // namespace

}  // namespace Vrel
