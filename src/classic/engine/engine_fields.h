// What goes into and comes out of a locator of the engine: its described fields, how the values of
// a request are read as an address, and how a match answers.
//
//   const std::vector<EngineInput> inputs = DescribeInputs(settings);
//   for (const AddressReading& reading : ReadRequest(settings, inputs, values)) … search …
//
//   const std::vector<EngineOutput> outputs = DescribeOutputs(settings);
//   const Variant value = ValueOf(settings, match, outputs[0]);
#ifndef CLASSIC_ENGINE_ENGINE_FIELDS_H_
#define CLASSIC_ENGINE_ENGINE_FIELDS_H_

#include <optional>

#include "classic/engine/engine_settings.h"
#include "platform/core/values.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

// ---- Requests ----------------------------------------------------------------------------------

std::vector<EngineInput> DescribeInputs(const EngineSettings& settings);

// One way to read a request.
struct AddressReading {
  AddressParts parts;
  AddressParts second;  // the other street of an intersection, else empty
  // Set when a town or remark behind the street was left out. The zone, if any is asked for, and the type
  // then have to be right.
  bool is_cut = false;
  bool IsIntersection() const { return !second.empty(); }
};
// One value for each input, or a single one for the whole address. All ways to read it, the
// likeliest first; none when nothing was given.
std::vector<AddressReading> ReadRequest(const EngineSettings& settings,
                                        const std::vector<EngineInput>& inputs,
                                        const StringArray& values);

// ---- Results -----------------------------------------------------------------------------------

struct EngineMatch {
  char16_t status = u'M';  // T for one of several equal ones
  int32_t score = 0;
  int64_t id = -1;  // of the row in its table
  std::optional<double> reference_id;
  AddressParts parts;
  AddressParts second;            // of an intersection
  bool is_in_zone = false;        // surely in that of the request
  char16_t side = 0;              // L or R
  bool is_on_line = false;        // of a street, not a point or polygon
  std::optional<double> percent;  // along the line
  ComPtr<IPoint> point;

  // "150 MAIN ST", "MAIN ST & OAK ST".
  String Text(const EngineSettings& settings) const;
};

struct EngineOutput {
  enum Kind {
    kShape,
    kStatus,
    kScore,
    kMatchAddress,
    kSide,
    kAddressType,
    kX,
    kY,
    kReferenceId,
    kPercentAlong,
    kPart,
  };
  String name;
  int32_t type;  // a FieldType
  int32_t length;
  Kind kind;
  size_t part = 0;
  bool of_intersection = false, is_second = false;  // a part of one of its streets
};
std::vector<EngineOutput> DescribeOutputs(const EngineSettings& settings);

// Empty when the match lacks the value.
Variant ValueOf(const EngineSettings& settings, const EngineMatch& match,
                const EngineOutput& output);
// A text for each input.
StringArray InputsOf(const EngineSettings& settings, const EngineMatch& match,
                     const std::vector<EngineInput>& inputs);

}  // namespace Vrel

#endif  // CLASSIC_ENGINE_ENGINE_FIELDS_H_
