/*
 * Checks typed settings that read from an attached property set and fall back to defaults, and
 * tracked properties, which record the names of values that were changed. A set must be attached
 * before a tracked property can be set.
 */
#include "engine/definition/locator_settings.h"

#include <gtest/gtest.h>

#include "module/values/variants.h"
#include "platform/data/property_set.h"

namespace Vrel {

namespace {

TEST(LocatorSettings, HaveTheirDefaultsUnlessTheSetSaysMore) {
  LE::LocatorSettings settings;
  EXPECT_EQ(settings.minimum_match_score.Get(), 90);
  const ComPtr<IPropertySet> set = NewPropertySet();
  set->SetProperty(u"sideoffset", Variant(u"1.5"));
  set->SetProperty(u"MatchIfScoresTie", Variant(u"no flag"));
  set->SetProperty(u"SideOffsetUnits", StringArrayToSafeArray({u"Miles"}));
  settings.definition.Attach(set);
  // The set says nothing of this score, so 90 stays.
  EXPECT_EQ(settings.minimum_match_score.Get(), 90);
  EXPECT_EQ(settings.side_offset.Get(), 1.5);
  EXPECT_EQ(settings.match_if_scores_tie.Get(), false);
  EXPECT_EQ(settings.side_offset_units.Get(), u"Feet");  // a list is no text
  // The set was given the text 1.5 under a name in lower case; the property found gives a number.
  EXPECT_EQ(settings.definition.Find(u"SideOffset")->Value(), Variant(1.5));
}

TEST(LocatorSettings, TellWhatChanged) {
  LE::TrackedProperties tracked;
  EXPECT_EQ(tracked.SetProperty(u"SideOffset", Variant(1.0)), E_INVALIDARG);
  const ComPtr<IPropertySet> set = NewPropertySet();
  set->SetProperty(u"SideOffset", Variant(1.0));
  tracked.Attach(set);
  EXPECT_EQ(tracked.SetProperty(u"SideOffset", Variant(1.0)), S_OK);
  EXPECT_FALSE(tracked.IsChanged());
  EXPECT_EQ(tracked.SetProperty(u"SideOffset", Variant(2.0)), S_OK);
  // Two changes under two spellings leave one name in the record.
  EXPECT_EQ(tracked.SetProperty(u"sideoffset", Variant(3.0)), S_OK);
  EXPECT_EQ(tracked.changes(), StringArray{u"SideOffset"});
  tracked.ClearChanged();
  EXPECT_FALSE(tracked.IsChanged());
}

}  // namespace

}  // namespace Vrel
