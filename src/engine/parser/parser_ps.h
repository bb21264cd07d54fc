// The values that a parse gives by the results of the grammar, and the parse as the property set from
// which they are computed.
//
//   ".a"             the candidates of the named search "a"; reading it runs the search
//   "..a"            the same with the records as the index has them
//   "_2"             the value of the second element of the alternative, else its text
//   "searchExtent"   the box that the request wants its answers from
//
// All other names are those of an inner set.
#ifndef ENGINE_PARSER_PARSER_PS_H_
#define ENGINE_PARSER_PARSER_PS_H_

#include "engine/definition/virtual_row.h"
#include "engine/parser/record_search.h"

namespace Vrel {

class ParserPS final : public ComObject<IPropertySet>, public ParseScorer::Context {
 public:
  // What an alternative gives when it is complete. Each parser has values and formats of its own.
  struct Result {
    String tag;                         // becomes the Addr_type of its candidates
    LE::VirtualRecordBase row;          // holds the value
    LE::VirtualValue* value = nullptr;  // null: none
    std::shared_ptr<LE::CandidateFormatter> format;
    bool in_use = false;
  };

  ParserPS(ParserState* state, RecordSearch* search) : state_(*state), search_(*search) {}
  // Called at the end of the parser: a method may hold the set for longer.
  void Detach() { results_.clear(); }

  void BeginRequest() {
    step_values_.clear();
    finished_.clear();
  }
  void BeginParse() { step_values_.clear(); }
  // What the result of a step's alternative is; S_FALSE for nothing. Its candidates get their kind and format.
  HRESULT ComputeResult(uint32_t number, uint32_t step, Variant* out);
  Result* GetResult(uint32_t number);  // of Grammar::results; made when first used

  // ---- ParseScorer::Context --------------------------------------------------------------------
  bool GetResultText(uint32_t step, String* out) override;
  bool IsInputListed(int32_t input) override;

  // ---- IPropertySet ----------------------------------------------------------------------------
  HRESULT Count(int32_t* out) override;
  HRESULT GetProperty(const char16_t* name, VARIANT* out) override;
  HRESULT GetProperties(VARIANT* out) override;
  HRESULT GetAllProperties(VARIANT* names, VARIANT* values) override;
  HRESULT SetProperty(const char16_t* name, const VARIANT& value) override;  // "_…", ".…": E_FAIL
  HRESULT SetProperties(const VARIANT& names, const VARIANT& values) override;
  HRESULT IsEqual(IUnknown* other, VARIANT_BOOL* out) override;
  HRESULT RemoveProperty(const char16_t* name) override;

 private:
  // What a result is computed for. It may ask for those of its elements.
  struct Scope {
    uint32_t step = ParseStep::kNoStep;  // of the nonterminal; none outside a computation
    ComPtr<IPropertySet> values;         // the inner set
  };

  // Failures, too: results that ask for each other's would repeat them without end.
  struct StepValue {
    uint32_t step;
    HRESULT hr;
    Variant value;
  };

  std::unique_ptr<Result> CreateResult(const ResultElement& source);
  // What the alternative of a step computes, else its text.
  HRESULT GetStepValue(uint32_t step, Variant* out);
  HRESULT GetElement(const char16_t* number, VARIANT* out);

  ParserState& state_;
  RecordSearch& search_;
  std::vector<std::unique_ptr<Result>> results_;  // by Grammar::results
  uint32_t results_in_use_ = 0;                   // within each other
  Scope scope_;
  std::vector<StepValue> step_values_;  // of the parse that is looked at
  // Those that have their kind. They are held, so that no new one gets the memory address of a deleted one.
  std::unordered_map<ICandidate*, ComPtr<ICandidate>> finished_;
};

// Calls visit(candidate) for one candidate, or for each of a list.
template <class Visit>
void ForEachCandidate(IUnknown* value, Visit&& visit) {
  if (Candidate* const one = LE::CandidateBehind(value)) return visit(one);
  const ComPtr<IArray> list = QueryFor<IArray>(value);
  for (int32_t i = 0, count = CountOf(list.Get()); i < count; ++i) {
    ComPtr<IUnknown> element;
    Check(list->Element(i, element.Out()));
    if (Candidate* const candidate = LE::CandidateBehind(element.Get())) visit(candidate);
  }
}

}  // namespace Vrel

#endif  // ENGINE_PARSER_PARSER_PS_H_
