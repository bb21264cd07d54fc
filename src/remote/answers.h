// Reads the answers of the services: each result element becomes a property set, its leaves become
// the fields that a table names.
//
// The readers of both services take the same steps, which stand here, for each result:
//
//   ComPtr<IPropertySet> result = ReadFields(node, {NAVTEQResponseFields, kFirstLeaf});
//   const std::optional<Position> position = PositionOf(result.Get());
//   if (position && !SetPoint(result.Get(), *position, extent, degrees)) continue;     // outside
//   top.Add(*ScoreOf(result.Get()));
//   candidates.push_back(result);
//   top.MarkStatus(candidates);                                            // once all are read
//
// Failures are exceptions (StatusError).
#ifndef REMOTE_ANSWERS_H_
#define REMOTE_ANSWERS_H_

#include <limits>
#include <optional>
#include <span>
#include <vector>

#include "module/shapes/search_extent.h"
#include "platform/data/property_set.h"
#include "platform/xml/xml.h"
#include "remote/service_tables.h"

namespace Vrel {

// In the order of the service.
using Candidates = std::vector<ComPtr<IPropertySet>>;

// The results of a NAVTEQ answer from `first` on, each node behind it included; null gives none.
// Points get the reference `degrees`; those outside a valid extent are left out. Fails for a result
// without a relevance.
Candidates ReadNAVTEQResults(ComPtr<IXMLDOMNode> first, const CSearchExtent& extent,
                             ISpatialReference* degrees);

// ---- Steps of reading one result ---------------------------------------------------------------

// Which leaf counts when several fill one field.
enum LeafRule { kFirstLeaf, kLastLeaf };

struct AnswerFormat {
  std::span<const ResponseFieldDef> fields;
  LeafRule rule;
};
// Walks all that lies below a result. An element that begins with text is a leaf; its path, which
// begins with the name of the result, has to end with that of a row, also within a name: "subtype"
// fills the row "type". A number that is none leaves its field out; a score is 0 then.
ComPtr<IPropertySet> ReadFields(IXMLDOMNode* result, const AnswerFormat& format);

struct Position {
  double x, y;
};
// "X" and "Y", each else "DisplayX" and "DisplayY".
std::optional<Position> PositionOf(IPropertySet* result);
// Makes "Shape" a point there. False when it lies outside a valid extent.
bool SetPoint(IPropertySet* result, const Position& position, const CSearchExtent& extent,
              ISpatialReference* reference);

bool HasPlace(IPropertySet* candidate);

std::optional<double> ScoreOf(IPropertySet* result);

// Knows the highest score of an answer and whether several results have it.
class TopScore {
 public:
  void Add(double score);
  // Gives each candidate that has a "Score" its "Status": "U" below the minimum or without a place,
  // "T" for one of several with the highest score, else "M".
  void MarkStatus(const Candidates& candidates,
                  double minimum = std::numeric_limits<double>::lowest()) const;

 private:
  double highest_ = 0;
  bool is_tie_ = false;
};

}  // namespace Vrel

#endif  // REMOTE_ANSWERS_H_
