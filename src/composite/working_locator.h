// WL, the working locator: one participant of a composite or broker locator, with what the
// composite's properties say of it.
//
//   auto record = std::make_shared<WL>(u"P1", u"Streets");
//   record->SetLocator(locator);
//   record->input_map.Add(u"Address", u"Street");
//
// Records are filled by the thread that reads the participants and only read afterwards, by the
// requests, tables and the participant's own worker.
#ifndef COMPOSITE_WORKING_LOCATOR_H_
#define COMPOSITE_WORKING_LOCATOR_H_

#include <atomic>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "composite/mappings.h"
#include "composite/participant_rows.h"
#include "composite/participant_selection.h"
#include "composite/participant_worker.h"
#include "interfaces/locators/locator.h"
#include "interfaces/locators/setting_changes.h"
#include "platform/com/failure.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

// What a broker asks a participant for. Those of a plain composite have the values given here.
struct ParticipantFlags {
  bool gazetteer = false;
  bool geo_coordinate = false;  // answers coordinates
  bool use_in_find = true;      // single requests
  bool use_in_batch = true;
  bool geo_name = false;      // names of countries
  bool use_directly = false;  // its "Loc_name" stays as it is
};

struct SharedLocator;

struct WL {
  WL(std::u16string_view name, std::u16string_view locator_name, const ParticipantFlags& flags = {})
      : name(name), locator_name(locator_name), flags(flags) {}
  WL(const WL&) = delete;
  WL& operator=(const WL&) = delete;

  // Sets or replaces the locator and learns what the members below it say.
  void SetLocator(ILocator* new_locator);

  // Whether a request is for it. The key of a suggestion belongs to one source only, else the selection
  // decides.
  bool Takes(IPropertySet* request) const;
  // Whether an answer of its locator is its own: that may answer for other participants, too.
  bool HasGiven(IPropertySet* answer) const { return !shared || Takes(answer); }

  const String name;          // by which the properties "CL.<name>.…" speak of it
  const String locator_name;  // in its workspace
  ParticipantFlags flags;
  std::shared_ptr<const SharedLocator> shared;  // with other participants of brokers, or null
  size_t index = 0;                             // among the composite's participants
  std::shared_ptr<const ParticipantSelection> selection;  // null: takes every request

  ComPtr<ILocator> locator;
  bool is_composite = false;  // finds the source of a suggestion among its own participants
  ComPtr<ISpatialReference> spatial_reference;  // of its answers; the unknown one without any
  // The field that takes a whole address: its own one, or its first address field. There classic
  // locators read the town behind the street, too.
  std::optional<String> single_line_name;
  bool knows_addresses =
      true;  // false: by its categories it only has places, such as towns or codes

  // From the composite's fields to the participant's. The first one holds the pairs that count only
  // for a request in one line, and then before the second one.
  Mappings single_line_map;
  Mappings input_map;
  Mappings std_input_map;
  // From the participant's fields to the composite's.
  Mappings output_map;
  Mappings std_output_map;

  // How often the settings of the composite and those of the participant had changed by then.
  std::pair<uint64_t, uint64_t> settings_handed;
  ComPtr<ISettingChanges> setting_changes;  // null for a participant that does not count them
  uint64_t CountSettingChanges() const {
    return setting_changes ? setting_changes->CountSettingChanges() : 0;
  }

  std::unique_ptr<ParticipantRows> rows;  // while a table is matched

  ThreadsHolder<ParticipantWorker> worker;  // null without threads; destroyed first
};

using ParticipantList = std::vector<std::shared_ptr<WL>>;

// The configured names, without the participants that are switched off.
HRESULT ReadParticipantNames(IPropertySet* properties, StringArray* out);
// Finds a participant by its configured name, in any letter case; -1 when there is none.
int32_t FindLocatorIndexByName(std::span<const std::shared_ptr<WL>> participants,
                               std::u16string_view name);
// The one that "Loc_name" names: "Town", or "Town.Streets" for a participant of its own. `request`
// becomes a copy for it, whose "Loc_name" is what follows the full stop. -1 when there is none.
int32_t FindLocatorOfRequest(std::span<const std::shared_ptr<WL>> participants,
                             std::u16string_view name, ComPtr<IPropertySet>* request);

// Why a request or a table has failed, for a participant that has not said it itself.
Sentence ParticipantHasFailed(const WL& participant, HRESULT status);

// A participant that was chosen for a request. Brokers put those that know more of its words into a
// higher tier; the participants of a composite are all in one.
struct ChosenParticipant {
  static constexpr int32_t kDecides = 5;  // nobody else is asked when it has a match
  static constexpr int32_t kLast = 0;     // asked only when nobody has a match

  WL* participant;  // owned by the composite
  int32_t tier = 1;
};
using ChosenParticipants = std::vector<ChosenParticipant>;

}  // namespace Vrel

#endif  // COMPOSITE_WORKING_LOCATOR_H_
