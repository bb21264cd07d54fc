/*
 * Reads and writes typed values in a property set through a cache. A value found in the attached
 * set is kept until a new set is attached or it is written; one not found gives its default and is
 * looked for again. Writes go to the set and mark it as changed only where the value differs from
 * what is stored.
 */
#include "module/values/cached_properties.h"

#include <gtest/gtest.h>

#include <latch>
#include <thread>

#include "module/values/variants.h"

namespace Vrel {

namespace {

struct Settings {
  // Comes first, since the properties take its address and must not outlive it.
  CachedPropertySet set;
  CachedProperty<int32_t> score{&set, u"MinimumMatchScore", 90};
  CachedProperty<double> offset{&set, u"SideOffset", 20};
  CachedProperty<bool> ties{&set, u"MatchIfScoresTie", true};
  CachedProperty<String> units{&set, u"SideOffsetUnits", u"Feet"};
};

TEST(CachedProperties, AreReadFromTheSetOnce) {
  Settings settings;
  EXPECT_EQ(settings.score.Get(), 90);
  ComPtr<IPropertySet> set = NewPropertySet();
  // Names match whatever their case, and a number may be stored as text.
  set->SetProperty(u"sideoffset", Variant(u"1.5"));
  // A text that is no flag reads as false, not as the default.
  set->SetProperty(u"MatchIfScoresTie", Variant(u"no flag"));
  set->SetProperty(u"SideOffsetUnits", StringArrayToSafeArray({u"Miles"}));
  settings.set.Attach(set);
  EXPECT_EQ(settings.score.Get(), 90);
  EXPECT_EQ(settings.offset.Get(), 1.5);
  EXPECT_EQ(settings.ties.Get(), false);
  EXPECT_EQ(settings.units.Get(), u"Feet");  // a list is no text

  // Past the class: what was read stays, what was missing is looked for again.
  set->SetProperty(u"SideOffset", Variant(7));
  set->SetProperty(u"MinimumMatchScore", Variant(u"85"));
  EXPECT_EQ(settings.offset.Get(), 1.5);
  EXPECT_EQ(settings.score.Get(), 85);
  EXPECT_FALSE(settings.set.IsChanged());

  // A new set drops the 1.5 read before.
  settings.set.Attach(NewPropertySet());
  EXPECT_EQ(settings.offset.Get(), 20);
}

TEST(CachedProperties, WriteOnlyWhatChanges) {
  Settings settings;
  // There is no set to write to yet.
  EXPECT_EQ(settings.set.SetProperty(u"SideOffset", Variant(1.0)), E_INVALIDARG);
  ComPtr<IPropertySet> set = NewPropertySet();
  set->SetProperty(u"MinimumMatchScore", Variant(85));
  settings.set.Attach(set);
  EXPECT_EQ(settings.score.Set(85), S_OK);
  EXPECT_FALSE(settings.set.IsChanged());
  EXPECT_EQ(settings.score.Set(70), S_OK);
  EXPECT_TRUE(settings.set.IsChanged());
  int32_t stored = 0;
  GetPropertyAsLong(set.Get(), u"MinimumMatchScore", &stored);
  EXPECT_EQ(stored, 70);
  // The default is written too, since the set did not say it.
  EXPECT_EQ(settings.units.Set(u"Feet"), S_OK);
  String units;
  EXPECT_EQ(GetPropertyAsString(set.Get(), u"SideOffsetUnits", &units), S_OK);

  settings.set.ClearChanged();
  // A write by name, past the property, must still replace the 70 it had kept.
  EXPECT_EQ(settings.set.SetProperty(u"minimummatchscore", Variant(60)), S_OK);
  EXPECT_TRUE(settings.set.IsChanged());
  EXPECT_EQ(settings.score.Get(), 60);
}

TEST(CachedProperties, ManyThreadsReadThemFirst) {
  for (int round = 0; round < 50; ++round) {
    Settings settings;
    ComPtr<IPropertySet> set = NewPropertySet();
    const String units(100, u'm');
    set->SetProperty(u"SideOffsetUnits", Variant(units));
    settings.set.Attach(set);
    std::latch start(4);
    // Declared last, so the threads are joined before what they use is destroyed.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) {
      threads.emplace_back([&] {
        // The four go on together, so they compete for the first read.
        start.arrive_and_wait();
        EXPECT_EQ(settings.units.Get(), units);
        EXPECT_EQ(settings.score.Get(), 90);
        EXPECT_EQ(settings.units.Get(), units);
      });
    }
  }
}

}  // namespace

}  // namespace Vrel
