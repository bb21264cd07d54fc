/*
 * Writes names and values into a RematchSection of an XML property set and checks that they come
 * back unchanged. The first test sends the whole document through its text form, so that names and
 * texts that XML cannot hold as they are get tried as well. The second covers null, numbers,
 * objects, clearing and a set that is no document.
 */
#include "workspaces/entries/rematch_section.h"

#include <gtest/gtest.h>

#include "module/values/variants.h"
#include "platform/com/com_object.h"
#include "platform/core/create.h"
#include "platform/core/values.h"

namespace Vrel {

namespace {

// The document after it has been written into a file and read again.
ComPtr<IPropertySet> Reopened(const ComPtr<IPropertySet>& metadata) {
  BString xml;
  // EXPECT and not ASSERT, because ASSERT returns without a value and this function has to return
  // one.
  EXPECT_EQ(S_OK, metadata.As<IXmlPropertySetText>()->GetText(nullptr, xml.Out()));
  const auto read = CreateObject<IPropertySet>(kXmlPropertySetClass);
  EXPECT_EQ(S_OK, read.As<IXmlPropertySetText>()->LoadText(xml.c_str()));
  return read;
}

Variant ValueOf(IPropertySet* set, const char16_t* name) {
  Variant value;
  set->GetProperty(name, value.Out());
  return value;
}

// Texts that are blank, empty or framed in colons are stored between two more colons, so ":x:"
// becomes "::x::"; others are stored as they are. The names include ones that XML forbids for
// elements, such as those with a blank or a digit in front.
TEST(RematchSection, EveryNameAndTextComesBack) {
  const struct {
    String name;
    StringArray texts;
    const char16_t* stored = nullptr;  // the first text
  } cases[] = {
      {u"Blanks", {u"  "}, u":  :"},
      {u"Empty", {u""}, u"::"},
      {u"Colons", {u":x:"}, u"::x::"},
      {u"Colon", {u":"}},
      {u"Plain", {u"a <b> & \"c\""}, u"a <b> & \"c\""},
      {u"List", {u"Address", u"", u" Town"}, u"Address"},
      {u"CL.My Streets.Name", {u"blank in the name"}},
      {u"a/b[0]", {u"signs of a path"}},
      {u"1st", {u"digit in front"}},
      {u"_x0041_", {u"looks escaped"}},
      {u"Straße \xD800", {u"letters and half a character"}},
      {String(300, u'n'), {u"long"}},
  };
  const auto metadata = CreateObject<IPropertySet>(kXmlPropertySetClass);
  // Lies beside the section, so it must survive the writing and must not be copied out with it.
  metadata->SetProperty(u"Vrel/Other", Variant(u"kept"));
  RematchSection section(metadata.Get());
  for (const auto& each : cases) {
    // A single text must come back as a plain text, and several as an array.
    if (each.texts.size() == 1) {
      section.PutText(each.name, each.texts[0]);
    } else {
      section.PutTexts(each.name, StringArrayToSafeArray(each.texts));
    }
  }
  const auto read = Reopened(metadata);
  const auto properties = NewPropertySet();
  RematchSection(read.Get()).CopyTo(properties.Get());
  int32_t count = 0;
  properties->Count(&count);
  // An exact count shows that no two names fell together and that nothing from outside the section
  // came along.
  EXPECT_EQ(std::size(cases), static_cast<size_t>(count));
  for (const auto& each : cases) {
    const Variant value = ValueOf(properties.Get(), each.name.c_str());
    EXPECT_EQ(each.texts.size() == 1 ? Variant(each.texts[0]) : StringArrayToSafeArray(each.texts),
              value)
        << ToUtf8(each.name);
    // Cases without a stored form are checked only for coming back.
    if (!each.stored) continue;
    const String path = u"Vrel/RematchLocator/" + each.name + u"[0]";
    EXPECT_EQ(Variant(each.stored), ValueOf(read.Get(), path.c_str())) << ToUtf8(each.name);
  }
  EXPECT_EQ(Variant(u"kept"), ValueOf(read.Get(), u"Vrel/Other"));
}

TEST(RematchSection, OtherValues) {
  const auto metadata = CreateObject<IPropertySet>(kXmlPropertySetClass);
  RematchSection section(metadata.Get());
  EXPECT_FALSE(section.Exists());
  // Null writes nothing, not even an empty section.
  section.PutTexts(u"Nothing", Variant::Null());
  EXPECT_FALSE(section.Exists());
  // A number is accepted but comes back as the text "85".
  section.PutTexts(u"Score", Variant(85));
  EXPECT_TRUE(section.Exists());
  EXPECT_THROW(section.PutTexts(u"Object", Variant(metadata)), StatusError);

  const auto properties = NewPropertySet();
  section.CopyTo(properties.Get());
  EXPECT_EQ(Variant(u"85"), ValueOf(properties.Get(), u"Score"));
  section.Clear();
  EXPECT_FALSE(section.Exists());
  EXPECT_THROW(RematchSection(properties.Get()), StatusError) << "no document";
}

}  // namespace

}  // namespace Vrel
