/*
 * Lists the fields that a locator asks for and gives, reads the values of a request as addresses,
 * and takes a match apart into values again. DescribeInputs sets the order of the inputs;
 * ReadRequest takes its values, and InputsOf gives its texts, by position in such a list.
 * ReadRequest sorts the values into address parts and one free line, splits that line at a
 * connector or cuts code and town from its end, and returns the readings by likelihood. On the way
 * back an EngineOutput from DescribeOutputs carries the kind and part by which ValueOf picks its
 * value.
 */
#include "classic/engine/engine_fields.h"

#include <algorithm>
#include <cmath>

#include "platform/data/fields.h"

namespace Vrel {

namespace {

// The length stated for component fields, as inputs and as outputs. It only describes them:
// nothing here cuts a text to it.
constexpr int32_t kPartLength = 60;

// The components of a street, which an intersection has twice.
bool IsOfStreet(size_t part) { return part >= kPreDir && part <= kSufDir; }

// Calls `add` for each component of an address. For an intersection it calls it for both streets,
// with their number, "1" or "2", to go behind the name.
template <class Add>
void ForEachComponent(const EngineSettings& settings, bool intersection, Add&& add) {
  // The streets are the outer loop, so that the parts of one stay together. With House, PreDir,
  // StreetName and Zone an intersection gives PreDir1, StreetName1, PreDir2, StreetName2, Zone.
  for (const bool second : {false, true}) {
    for (const AddressComponent& component : settings.components) {
      const bool is_of_street = IsOfStreet(component.part);
      if (!intersection) {
        // An address has one street, so the second round adds nothing.
        if (!second) add(component, second, std::u16string_view());
      } else if (is_of_street) {
        add(component, second, second ? u"2" : u"1");
      } else if (second && component.part != kHouse) {
        // What is not of a street, such as the zone, holds for both streets: it comes once,
        // without a number, and counts as a part of the first. The house number is left out.
        add(component, false, std::u16string_view());
      }
    }
  }
}

}  // namespace

// ---- Requests ----------------------------------------------------------------------------------

std::vector<EngineInput> DescribeInputs(const EngineSettings& settings) {
  // In the mode kMatchStandardized the inputs are made from the components, in their order, and
  // none is required. Otherwise they are the fields of the settings, tied to a component where the
  // names agree.
  std::vector<EngineInput> inputs;
  if (settings.mode == EngineSettings::kMatchStandardized) {
    ForEachComponent(
        settings, settings.input_type == EngineSettings::kIntersection,
        [&](const AddressComponent& component, bool second, std::u16string_view number) {
          String name = component.name, alias = component.alias;
          // The alias gets a space before the number and the name does not: "Street name 1" for
          // StreetName1.
          if (!number.empty()) alias += u' ';
          inputs.push_back({name.append(number), alias.append(number), false, kPartLength,
                            component.part, second});
        });
    return inputs;
  }
  inputs = settings.fields;
  for (EngineInput& input : inputs) {
    for (const AddressComponent& component : settings.components) {
      // A field that has no component's name keeps its default part.
      if (CompareNoCase(component.name, input.name) == 0) input.part = component.part;
    }
  }
  return inputs;
}

namespace {

// "Main St & Oak St", "Main St&Oak St", "Main St and Oak St".
bool SplitAtConnector(const EngineSettings& settings, const String& line, String* first,
                      String* second) {
  // The search runs on a copy in upper case, because EngineSettings holds its connectors in upper
  // case. Both halves come out in upper case, too, with a space behind the last word; they are
  // left untouched when this returns false.
  String spaced = line;
  MakeUpper(&spaced);
  for (const String& connector : settings.connectors) {
    // Only connectors that begin with a sign are set apart by spaces. Doing the same for AND would
    // tear GRAND into "GR AND" and find an intersection in "Grand Ave".
    if (!IsAlnum(connector[0])) ReplaceAll(&spaced, connector, u' ' + connector + u' ');
  }
  const StringArray words = DelimitedList(spaced, u" ", true, true);
  const auto found = std::find_first_of(words.begin(), words.end(), settings.connectors.begin(),
                                        settings.connectors.end());
  // The connector needs a word on either side. Only the first one splits: "A & B & C" gives "A"
  // and "B & C".
  if (found == words.begin() || found == words.end() || found + 1 == words.end()) return false;
  first->clear();
  second->clear();
  for (auto word = words.begin(); word != words.end(); ++word) {
    if (word != found) *(word < found ? first : second) += *word + u' ';
  }
  return true;
}

bool IsAnyGiven(const AddressParts& parts) {
  return std::any_of(parts.begin(), parts.end(), [](const String& part) { return !part.empty(); });
}

// Fills the parts that have no value of their own from the line.
AddressParts ReadLine(const EngineSettings& settings, const String& line, AddressParts parts,
                      bool has_house = true) {
  if (settings.Knows(kStreetName)) {
    AddressParts of_line = StandardizeLine(line, has_house);
    // Without a field for it, the "RTE" of "Route 15" would be lost.
    String& type = of_line[kPreType];
    if (settings.mode == EngineSettings::kStandardize && !settings.Knows(kPreType) &&
        !type.empty()) {
      // The exchange empties the type while it moves it: type RTE and name 15 become the name "RTE
      // 15" with no type, so that the type is not given twice.
      of_line[kStreetName] = std::exchange(type, {}) + u' ' + of_line[kStreetName];
    }
    for (size_t part = 0; part < kAddressParts; ++part) {
      // A value from a field of its own wins over what the line says. Parts from kAddressParts on,
      // those of the table's own columns, stay as they came.
      if (parts[part].empty()) parts[part] = std::move(of_line[part]);
    }
    return parts;
  }
  // The table has places without streets: the line is their name.
  for (const AddressComponent& component : settings.components) {
    // The line goes whole into the first free component other than the house number. The settings
    // put the table's own columns last, so a free Zone is taken before them. When no component is
    // free, the line is dropped.
    if (component.part == kHouse || !parts[component.part].empty()) continue;
    parts[component.part] = StandardizeText(line);
    break;
  }
  return parts;
}

// A street with what is known of its zone.
struct ZonedStreet {
  String street, zone;
  bool is_cut = false;  // a town or remark stood behind it
};

// The zone with the state that stands behind the town in the line.
String WithStateOf(const String& town, const String& zone) {
  // The state is taken from the town's text; without one the zone stays as it is. Behind a name it
  // is appended: "SPRINGFIELD" becomes "SPRINGFIELD IL".
  const String state(StateBehind(StandardizeText(town)));
  if (state.empty()) return zone;
  if (!IsPostalCode(zone)) return zone + u' ' + state;
  // With a code the state goes in front, as in "IL 62701", but only if the zone holds nothing
  // besides the code. A zone that already has a name or state is not given a second one.
  const Whereabouts::Zone rest = ReadWhereabouts(zone).zones.back();
  return rest.name.empty() && rest.state.empty() ? state + u' ' + zone : zone;
}

// The ways to read a line with a zone and a town behind the street, likeliest first. `zone` is that
// of a field of its own, or empty.
std::vector<ZonedStreet> ReadZones(const EngineSettings& settings, const String& line,
                                   const String& zone, bool has_house) {
  // Without both a zone and a street name in the table there is nothing to divide, and the line is
  // read as it stands.
  if (!settings.Knows(kZone) || !settings.Knows(kStreetName)) return {{line, zone}};
  const bool standardizes = settings.mode == EngineSettings::kStandardize;
  const LineEnd end = ReadLineEnd(line, has_house);
  // A zone from its own field takes precedence over a code found at the end of the line.
  const String& known = zone.empty() ? end.code : zone;
  // The whole line is the first way. Likelier ways are put in front of it and less likely ones
  // behind, so the order of the insertions below settles the order of the result.
  std::vector<ZonedStreet> ways = {{line, zone}};
  // "FM 1960" is a street, but "2139" may be a code that has lost its zero.
  if (!end.code.empty()) {
    // More than four characters make a code likely: "MAIN ST 02139" is first read without its
    // code, then whole. "MAIN ST 2139" is first read whole.
    ways.insert(end.code.size() > 4 ? ways.begin() : ways.end(), {end.without_code, known});
  }
  for (const LineEnd::Cut& cut : end.cuts) {
    // The table may have towns for its zones, or codes.
    const String place = standardizes   ? known
                         : zone.empty() ? StandardizeText(cut.town + u' ' + known)
                                        : WithStateOf(cut.town, zone);
    // Only the first cut can move to the front, ahead even of the reading without the code. The
    // test compares addresses, which works because the loop takes the cuts by reference.
    const bool is_likeliest = end.is_sure && &cut == &end.cuts[0];
    ways.insert(is_likeliest ? ways.begin() : ways.end(), {cut.street, place, true});
  }
  return ways;
}

}  // namespace

// Values for single components go straight into their parts; the rest is joined into one line that
// is read in several ways. The order of the calls to `add` is the order of likelihood that callers
// rely on, so moving a step changes which reading comes first.
std::vector<AddressReading> ReadRequest(const EngineSettings& settings,
                                        const std::vector<EngineInput>& inputs,
                                        const StringArray& values) {
  std::vector<AddressReading> readings;
  auto add = [&](AddressParts parts, AddressParts second, bool is_cut = false) {
    // A reading with nothing in its first street is dropped, which is why an empty request gives
    // no readings.
    if (IsAnyGiven(parts)) readings.push_back({std::move(parts), std::move(second), is_cut});
  };
  // One value for several inputs is the whole address, whatever the first input stands for. With a
  // single input the value goes by that input's part.
  const bool is_whole_line = values.size() == 1 && inputs.size() > 1;
  AddressParts parts(settings.part_count), second(settings.part_count);
  String line;
  // Surplus values are ignored and missing ones count as not given.
  for (size_t i = 0; i < values.size() && i < inputs.size(); ++i) {
    if (is_whole_line || inputs[i].part == EngineInput::kLine) {
      line += values[i] + u' ';
    } else if (std::ranges::any_of(values[i], IsAlnum)) {  // "-" says nothing
      (inputs[i].is_second ? second : parts)[inputs[i].part] =
          StandardizePart(inputs[i].part, values[i]);
    }
  }

  const bool only_intersections = settings.input_type == EngineSettings::kIntersection;
  // Here the parts came separately, so there is only one way to read them. A whole line falls
  // through and is read like any other.
  if (settings.mode == EngineSettings::kMatchStandardized && !is_whole_line) {
    if (!parts[kStreetName].empty()) SplitStreetName(&parts);
    if (only_intersections) {
      SplitStreetName(&second);
      // Without a name for the second street there is no intersection, and the request gives no
      // reading.
      if (!second[kStreetName].empty()) add(parts, second);
    } else {
      add(parts, {});
    }
    return readings;
  }

  String of_first, of_second;
  const bool may_cross = settings.supports_intersections &&
                         settings.input_type != EngineSettings::kAddress &&
                         SplitAtConnector(settings, line, &of_first, &of_second);
  // The ways differ in their zone, so each reading gets its own copy of the given parts with the
  // zone replaced.
  const auto with_zone = [&](const String& zone) {
    AddressParts known = parts;
    known[kZone] = zone;
    return known;
  };
  auto add_intersection = [&] {
    // Only the second half is searched for a zone, since it stands at the end of the line, but the
    // zone counts for both streets. In "Main St & Oak St 62701" the code 62701 goes to Main St as
    // well.
    for (const ZonedStreet& way : ReadZones(settings, of_second, parts[kZone], false)) {
      const AddressParts known = with_zone(way.zone);
      add(ReadLine(settings, of_first, known, false), ReadLine(settings, way.street, known, false),
          way.is_cut);
    }
  };
  // A house number makes a street more likely than an intersection: "12 Black and White Rd".
  const bool has_house = may_cross && !StandardizeLine(of_first)[kHouse].empty();
  // Intersections come first unless a house number stands in front. For "12 Black and White Rd"
  // the first half has the house 12, so the address readings go first and the intersection follows
  // at the end.
  if (may_cross && (!has_house || only_intersections)) add_intersection();
  if (only_intersections) return readings;
  for (const ZonedStreet& way : ReadZones(settings, line, parts[kZone], true)) {
    if (way.is_cut && may_cross && !has_house) continue;  // it is the other street
    add(ReadLine(settings, way.street, with_zone(way.zone)), {}, way.is_cut);
  }
  if (has_house) add_intersection();
  return readings;
}

// ---- Results -----------------------------------------------------------------------------------

String EngineMatch::Text(const EngineSettings& settings) const {
  const String text = JoinParts(parts);
  // The first connector serves as the separator. The constructor of EngineSettings puts in "&"
  // when none is given, so there is one to take.
  if (!second.empty()) return text + u' ' + settings.connectors[0] + u' ' + JoinParts(second);
  if (!text.empty()) return text;
  const auto given =
      std::find_if(parts.begin(), parts.end(), [](const String& part) { return !part.empty(); });
  return given == parts.end() ? String() : *given;  // a place without a street
}

// There are two layouts: the components when standardizing, otherwise place, score and what the
// settings ask for. The list stays empty when only intersections are wanted but not supported.
std::vector<EngineOutput> DescribeOutputs(const EngineSettings& settings) {
  std::vector<EngineOutput> outputs;
  auto add = [&](EngineOutput::Kind kind, const String& name, int32_t type, int32_t length = 0) {
    outputs.push_back({name, type, length, kind});
  };
  const bool only_intersections = settings.input_type == EngineSettings::kIntersection;
  if (only_intersections && !settings.supports_intersections) return outputs;

  if (settings.mode == EngineSettings::kStandardize) {
    add(EngineOutput::kAddressType, u"Addr_type", kFieldText, 20);
    auto add_part = [&](const AddressComponent& component, bool second,
                        std::u16string_view number) {
      const String name = String(component.name).append(number);
      // Parts that belong to no single street, such as Zone, come up for addresses and again for
      // intersections. They are listed once, under the same name.
      if (std::ranges::count(outputs, name, &EngineOutput::name) > 0) return;
      add(EngineOutput::kPart, name, kFieldText, kPartLength);
      outputs.back().part = component.part;
      // Only numbered parts belong to an intersection. A shared part such as Zone stays unmarked,
      // and ValueOf fills it for both kinds of match.
      outputs.back().of_intersection = !number.empty();
      outputs.back().is_second = second;
    };
    if (!only_intersections) ForEachComponent(settings, false, add_part);
    if (settings.supports_intersections && settings.input_type != EngineSettings::kAddress) {
      ForEachComponent(settings, true, add_part);
    }
    return outputs;
  }

  // A list of candidates has no status and no X and Y, but has the matched address even if the
  // settings do not ask for it.
  const bool matches = !settings.all_candidates;
  add(EngineOutput::kShape, u"Shape", kFieldGeometry);
  if (matches) add(EngineOutput::kStatus, u"Status", kFieldText, 1);
  add(EngineOutput::kScore, u"Score", kFieldInt16, 2);
  if (!matches || settings.writes_address) {
    add(EngineOutput::kMatchAddress, u"Match_addr", kFieldText, 150);
  }
  add(EngineOutput::kSide, u"Side", kFieldText, 1);
  add(EngineOutput::kAddressType, u"Addr_type", kFieldText, 20);
  if (matches && settings.writes_xy) {
    add(EngineOutput::kX, u"X", kFieldDouble, 8);
    add(EngineOutput::kY, u"Y", kFieldDouble, 8);
  }
  if (settings.writes_id) add(EngineOutput::kReferenceId, u"Ref_ID", kFieldInt32, 4);
  if (settings.writes_percent) add(EngineOutput::kPercentAlong, u"Pct_along", kFieldDouble, 8);
  return outputs;
}

namespace {

// None without room for it: its digits would be those of another street.
Variant ReferenceId(const EngineMatch& match) {
  // A missing ID becomes NAN, for which both comparisons below are false, so it ends up empty just
  // like 3000000000, which is above INT32_MAX.
  const double id = std::round(match.reference_id.value_or(NAN));
  const bool has_room = id >= INT32_MIN && id <= INT32_MAX;
  return has_room ? Variant(static_cast<int32_t>(id)) : Variant();
}

}  // namespace

Variant ValueOf(const EngineSettings& settings, const EngineMatch& match,
                const EngineOutput& output) {
  const bool standardizes = settings.mode == EngineSettings::kStandardize;
  const bool is_intersection = !match.second.empty();
  double x = 0, y = 0;
  switch (output.kind) {
    case EngineOutput::kShape:
      return match.point ? Variant(match.point) : Variant();
    case EngineOutput::kStatus:
      return Variant(String(1, match.status));
    case EngineOutput::kScore:
      return static_cast<int16_t>(match.score);
    case EngineOutput::kMatchAddress:
      return Variant(match.Text(settings));
    case EngineOutput::kSide:
      // A side of 0 means that none is known and gives an empty text rather than a null character.
      return Variant(match.side ? String(1, match.side) : String());
    case EngineOutput::kAddressType:
      if (standardizes) return is_intersection ? u"I" : u"A";
      return is_intersection ? u"StreetInt" : match.is_on_line ? u"StreetAddress" : u"PointAddress";
    case EngineOutput::kX:
    case EngineOutput::kY:
      // Without a point, or when its coordinates cannot be read, X and Y are empty instead of 0.
      if (!match.point || Failed(match.point->GetXY(&x, &y))) return {};
      return output.kind == EngineOutput::kX ? x : y;
    case EngineOutput::kReferenceId:
      return ReferenceId(match);
    case EngineOutput::kPercentAlong:
      return match.percent ? Variant(*match.percent) : Variant();
    case EngineOutput::kPart: {
      // An address leaves the numbered street parts empty, an intersection the plain ones. The
      // test has to come before the next line: for an address `second` is empty and must not be
      // indexed.
      if (IsOfStreet(output.part) && output.of_intersection != is_intersection) return {};
      return Variant((output.is_second ? match.second : match.parts)[output.part]);
    }
    default:
      return {};
  }
}

StringArray InputsOf(const EngineSettings& settings, const EngineMatch& match,
                     const std::vector<EngineInput>& inputs) {
  // The line holds what no other input has.
  EngineMatch line = match;
  for (const EngineInput& input : inputs) {
    // Parts with an input of their own are cleared in a copy, so that the line does not repeat
    // them. With a line and a Zone input, 150 MAIN ST in 62701 gives "150 MAIN ST" and "62701".
    if (input.part != EngineInput::kLine) line.parts[input.part].clear();
  }
  String line_text = line.Text(settings);
  StringArray texts;
  for (const EngineInput& input : inputs) {
    if (input.part == EngineInput::kLine) {
      // The first line input takes the whole text; the exchange leaves further line inputs empty.
      texts.push_back(std::exchange(line_text, {}));
    } else {
      const AddressParts& parts = input.is_second ? match.second : match.parts;
      // An address has no second street, so the inputs for that street get empty texts.
      texts.push_back(parts.empty() ? String() : parts[input.part]);
    }
  }
  return texts;
}

}  // namespace Vrel
