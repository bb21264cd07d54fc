// Answers the requests of an opened locator with one parser: the best match of an address, all its
// candidates, the address at a place.
//
//   MatchContext context(locator, parser);
//   ComPtr<IPropertySet> answer;
//   if (HRESULT hr = context.GeocodeAddress(request, answer.Out()); Failed(hr)) return hr;
//
// A request of an address takes this way:
//
//   1. It is one line of text, or values of several fields (ReadInputs). A definition without a
//      grammar for fields reads their values as one line. Where it has one, fields that find nothing
//      are asked once more so (JoinFields).
//   2. A suggestion that was picked, a place and a box say where to look (SetSearchArea).
//   3. A place name becomes its address; then the parser searches (Parse).
//   4. Candidates with too low a score or in the wrong cell are left out (CollectCandidates).
//   5. The others become property sets, with the fields that the locator puts out (WriteAnswer).
//
// One request at a time. Another thread takes a context of its own, see Clone: all that contexts
// share is only read.
#ifndef LOCATORS_FILE_MATCH_CONTEXT_H_
#define LOCATORS_FILE_MATCH_CONTEXT_H_

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "engine/definition/configuration.h"
#include "engine/plugins/candidate.h"
#include "interfaces/engine/definition/query.h"
#include "interfaces/engine/parser/parser_query.h"
#include "interfaces/index/search/data_manager.h"
#include "locators/base/category_support.h"
#include "locators/base/magic_key.h"
#include "module/diag/scoped_match_timer.h"
#include "platform/data/arrays.h"
#include "styles/place_name_alias_support.h"

namespace Vrel {

// Everything that is made when a locator opens. It is replaced as a whole and never changed.
struct OpenedLocator {
  ComPtr<LE::Configuration> definition;
  const CategorySupportMixin* categories = nullptr;  // owned by the locator, as `aliases` is
  LE::PlaceNameAliasSupport* aliases = nullptr;
  String name, build;          // identify it and its index in the keys of suggestions
  ComPtr<IDataManager> index;  // null for a definition without reference data

  // What a request may hold.
  ComPtr<IFields> inputs;
  StringArray input_names;       // of these, in their order
  bool reads_fields = false;     // the definition has a grammar for them
  String line_name, line_alias;  // of the field that takes a whole address

  // Where the shapes are.
  ComPtr<ISpatialReference> reference;
  ComPtr<ISpatialReference> wgs84;    // in degrees
  ComPtr<IGeometryDefinition> shape;  // of the field "Shape"; copy it for hosts
};

class MatchContext {
 public:
  MatchContext(std::shared_ptr<const OpenedLocator> locator, ComPtr<IParserQuery> parser);
  // For another thread, with a parser of its own over the same index. Throws a StatusError.
  std::unique_ptr<MatchContext> Clone() const;

  // Takes over which fields are switched on, after a change of the definition's settings.
  void RefreshSettings();

  // The best match, with "Status" M, or T when others are as good. An address that cannot be read
  // or found gives "Status" U with an empty "Shape". Fails only when no answer can be right: the
  // index cannot be read, memory runs out, the reference data are locked. With `is_wanted` it is the
  // best one of those that it accepts.
  using Wanted = std::function<bool(IPropertySet* answer)>;
  HRESULT GeocodeAddress(IPropertySet* request, IPropertySet** out, const Wanted& is_wanted = {});

  enum Threshold { kMinimumCandidateScore, kMinimumMatchScore };
  double GetLeastScore(Threshold threshold) const;
  // All candidates from that score on, the best one first, of the kinds that the request wants.
  HRESULT FindCandidates(IPropertySet* request, Threshold threshold, IArray** out);
  HRESULT IsIntersection(IPropertySet* request, VARIANT_BOOL* out);

  // The address at a place in the locator's coordinates. `method` is one of the definition,
  // "Address" or "Intersection"; the language is a code such as "fr", or empty. Nothing near:
  // kNothingNear.
  HRESULT ReverseGeocode(const double (&place)[2], const String& method,
                         std::u16string_view language, IPropertySet** out);

  // An address may lie up to `tolerance` from the place, and its street up to `search`. In units of
  // the locator's coordinates.
  struct ReverseDistances {
    double search, tolerance;
  };
  ReverseDistances GetReverseDistances() const;

  // "Match_time", the milliseconds since the request began, when the locator tells it. Throws a
  // StatusError.
  void WriteElapsedTime(IPropertySet* answer) const;

  // The address that the request has in one line; empty for one in several fields.
  String ReadLine(IPropertySet* request) const;

  IParserQuery* parser() const { return parser_.Get(); }
  IQuery* query() const { return query_.Get(); }
  LE::OutputDefs& outputs() const { return *outputs_; }

 private:
  using Candidates = std::vector<ComPtr<ICandidate>>;
  struct Inputs {
    ComPtr<IPropertySet> request;  // the caller's, or a copy with the line in the first field
    String line;
    bool is_line = false;        // no other field has a value
    MagicKeyRecord key;          // of a suggestion that was picked
    bool is_for_others = false;  // the key names a record of another locator
    bool is_joined = false;      // the line has the values of all fields
  };

  const LE::LocatorSettings& Settings() const { return locator_->definition->settings(); }
  // These throw a StatusError.
  Candidates Find(IPropertySet* request, Threshold threshold, bool best_only);
  Candidates FindAsWritten(const Inputs& inputs, Threshold threshold, bool best_only);
  Inputs Prepare(IPropertySet* request);  // steps 1 and 2
  Candidates Search(const Inputs& inputs, Threshold threshold, bool best_only, bool exact_only);
  void ReadKey(IPropertySet* request, Inputs* inputs) const;
  Inputs ReadInputs(IPropertySet* request) const;
  StringArray ReadFields(IPropertySet* request) const;  // the values, without the empty ones
  bool JoinFields(Inputs* inputs) const;                // false when there is one value, or none
  void LogMissingAddress(IPropertySet* request) const;
  void SetSearchArea(IPropertySet* request, const MagicKeyRecord& key);
  void Parse(const Inputs& inputs, bool best_only, bool exact_only);
  Candidates CollectCandidates(const Inputs& inputs, Threshold threshold, bool best_only);
  bool LiesInCells(ICandidate* candidate, const MagicKeyLocation& location) const;
  ComPtr<IPropertySet> WriteAnswer(ICandidate* candidate, IPropertySet* request,
                                   bool for_candidates);
  bool Tells(IQuery::ParserField flag) const;  // of the last search
  // Nobody knows what a search would have found with more time, unless the best is perfect.
  bool MayHaveBetter(ICandidate* best) const;
  // Whether the search ran out of time, too.
  void WriteTimes(IPropertySet* answer) const;
  void WriteLabels(ICandidate* candidate, IPropertySet* answer);

  const std::shared_ptr<const OpenedLocator> locator_;
  const ComPtr<IParserQuery> parser_;
  const ComPtr<IQuery> query_;         // the same object
  LE::OutputDefs* outputs_ = nullptr;  // the parser's
  std::optional<ScopedMatchTimer> timer_;
};

inline constexpr HRESULT kNothingNear = static_cast<HRESULT>(0x80040217);

// "Status" U and an empty "Shape".
HRESULT MakeUnmatchedResult(IPropertySet** out);

}  // namespace Vrel

#endif  // LOCATORS_FILE_MATCH_CONTEXT_H_
