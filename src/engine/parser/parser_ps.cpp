/*
 * Computes the values of the grammar's results on demand, and is itself the property set that
 * those computations read. ComputeResult opens a scope for one step of the parse; the value then
 * asks GetProperty for names, and a name such as "_2" goes through GetElement and GetStepValue
 * back into ComputeResult, so computations nest. The outcome for a step is kept until the next
 * parse begins, while the candidates that have their kind are remembered for the whole request.
 * Outside a computation there is no step, and GetProperty refuses to read.
 */
#include "engine/parser/parser_ps.h"

#include "engine/definition/candidate_formatter.h"
#include "engine/definition/definition_xml.h"
#include "engine/definition/failures.h"
#include "engine/definition/names.h"
#include "interfaces/engine/definition/configuration.h"
#include "module/values/variants.h"

namespace Vrel {

// ---- Results -----------------------------------------------------------------------------------

HRESULT ParserPS::ComputeResult(uint32_t number, uint32_t step, Variant* out) {
  // Results may ask for those of the elements in them, some calls deeper for each.
  constexpr uint32_t kDeepest = 100;
  const ResultElement& source = state_.grammar->results[number];
  // The count goes up only after this test: with 100 computations open, the next one is refused
  // here.
  if (results_in_use_ == kDeepest) {
    LE::Refuse(source.element.Get(), {u"lies within %u other results", kDeepest});
  }
  Result* const own = GetResult(number);
  // A symbol that contains itself needs a second result object.
  const std::unique_ptr<Result> further = own->in_use ? CreateResult(source) : nullptr;
  Result* const result = further ? further.get() : own;
  if (!result->value) return S_FALSE;

  // The outer scope is put aside and comes back after GetValue. Without that, a result that reads
  // "_1" and then "_2" would look for "_2" below the element it had just computed.
  Scope outer = std::exchange(scope_, {step, NewPropertySet()});
  result->in_use = true;
  ++results_in_use_;
  const HRESULT hr = result->value->GetValue(out->Out());
  --results_in_use_;
  result->in_use = false;
  scope_ = std::move(outer);
  // A read failure is thrown, so GetStepValue does not remember it; other failures are returned
  // and are remembered for the step. Both leave only after the scope and the counters are
  // restored.
  if (IsReadFailure(hr)) throw StatusError{hr};
  if (Failed(hr)) return hr;
  if (out->Kind() != VT_UNKNOWN) return S_OK;
  ForEachCandidate(out->Get().punkVal, [&](Candidate* candidate) {
    // A candidate that an earlier parse has finished is not changed.
    ICandidate* const face = candidate;
    // Inner results finish first: when an outer result passes on the candidate of "_1", the entry
    // exists already, and the tag and format of the inner result stay.
    if (!finished_.try_emplace(face, ComPtr<ICandidate>(face)).second) return;
    if (!result->tag.empty()) Check(candidate->SetProperty(u"Addr_type", Variant(result->tag)));
    if (result->format) candidate->address_format = result->format;
    // What a method has made, such as a crossing, has no record that was ranked.
    if (state_.location && !candidate->source_record) {
      Check(state_.ranking->Rank(nullptr, candidate));
    }
  });
  return S_OK;
}

ParserPS::Result* ParserPS::GetResult(uint32_t number) {
  if (results_.empty()) results_.resize(state_.grammar->results.size());
  if (!results_[number]) results_[number] = CreateResult(state_.grammar->results[number]);
  return results_[number].get();
}

std::unique_ptr<ParserPS::Result> ParserPS::CreateResult(const ResultElement& source) {
  IConfiguration* const definition = state_.model->definition.Get();
  auto result = std::make_unique<Result>();
  result->tag = LE::Attribute(source.element.Get(), u"tag");
  if (source.value) {
    result->value = result->row.AddValue(LE::VirtualValue::Read(source.value.Get()));
  }
  result->row.BindValues(definition);
  result->row.Attach(nullptr, this);

  result->format = LE::CandidateFormatter::Of(source.element.Get(), definition);
  if (result->format) result->format->BindValues(definition);
  return result;
}

HRESULT ParserPS::GetStepValue(uint32_t step, Variant* out) {
  for (const StepValue& known : step_values_) {
    if (known.step != step) continue;
    *out = known.value;
    return known.hr;
  }
  const ParseTree tree = state_.loop.Tree();
  // FindResult may move `owner` to another step, the one whose alternative has the result.
  // Elements are then counted below `owner`, but the value is remembered under the step that was
  // asked for.
  uint32_t owner = step;
  const uint32_t result = tree.FindResult(&owner);
  const bool is_text = result == kNoIndex;
  if (is_text) *out = Variant(Trim(tree.TextOf(step)));
  const HRESULT hr = is_text ? S_OK : ComputeResult(result, owner, out);
  step_values_.push_back({step, hr, *out});
  return hr;
}

bool ParserPS::GetResultText(uint32_t step, String* out) {
  uint32_t owner = step;
  if (state_.loop.Tree().FindResult(&owner) == kNoIndex) return false;
  Variant value;
  Check(GetStepValue(step, &value));
  *out = VariantToText(value);
  return true;
}

bool ParserPS::IsInputListed(int32_t input) {
  const LE::AddressInputs& inputs = state_.model->inputs;
  // Input 3 is inputs[2]. A negative number turns into a huge size_t and fails the range test.
  const auto number = static_cast<size_t>(input - 1);  // the line stands in front
  return input == 0 || (number < inputs.size() && inputs[number].listed);
}

// ---- The property set --------------------------------------------------------------------------

HRESULT ParserPS::Count(int32_t* out) { return scope_.values ? scope_.values->Count(out) : S_OK; }

HRESULT ParserPS::GetProperty(const char16_t* name, VARIANT* out) {
  if (!out) return E_POINTER;
  if (!name) return E_INVALIDARG;
  if (scope_.step == ParseStep::kNoStep) return E_UNEXPECTED;
  return Guard([&] {
    if (*name == u'.') {
      const bool original = name[1] == u'.';
      ComPtr<IUnknown> found;
      const HRESULT hr = search_.FindCandidates(name + (original ? 2 : 1), original, found.Out());
      if (Failed(hr)) return hr;
      VariantClear(out);
      return Variant(found).CopyTo(out);
    }
    if (*name == u'_') return GetElement(name + 1, out);
    if (LE::IsSameName(name, u"searchExtent")) {
      VariantClear(out);
      return Variant(static_cast<IUnknown*>(state_.extent.Get())).CopyTo(out);
    }
    return scope_.values ? scope_.values->GetProperty(name, out) : E_FAIL;
  });
}

HRESULT ParserPS::GetElement(const char16_t* number, VARIANT* out) {
  const ParseTree tree = state_.loop.Tree();
  uint32_t step = tree.Child(scope_.step);
  // Elements count from 1. For "_2", `left` falls to 1 and one move to the next sibling is made,
  // then it falls to 0 and the loop ends. "_0" fails, as does a number past the last element.
  int32_t left = ToNumber<int32_t>(number);
  if (left < 1) return E_FAIL;
  while (--left > 0 && step != ParseStep::kNoStep) step = tree.Next(step);
  if (step == ParseStep::kNoStep || !tree.SymbolOf(step)) return E_FAIL;
  Variant value;
  if (HRESULT hr = GetStepValue(step, &value); Failed(hr)) return hr;
  VariantClear(out);
  return value.CopyTo(out);
}

HRESULT ParserPS::GetProperties(VARIANT* out) {
  return scope_.values ? scope_.values->GetProperties(out) : S_OK;
}
HRESULT ParserPS::GetAllProperties(VARIANT* names, VARIANT* values) {
  return scope_.values ? scope_.values->GetAllProperties(names, values) : S_OK;
}
HRESULT ParserPS::SetProperty(const char16_t* name, const VARIANT& value) {
  // GetProperty catches these prefixes before it reaches the inner set, so a value stored under
  // them could not be read back by its name.
  if (name && (*name == u'_' || *name == u'.')) return E_FAIL;
  return scope_.values ? scope_.values->SetProperty(name, value) : S_OK;
}
HRESULT ParserPS::SetProperties(const VARIANT& names, const VARIANT& values) {
  return scope_.values ? scope_.values->SetProperties(names, values) : S_OK;
}
HRESULT ParserPS::IsEqual(IUnknown* other, VARIANT_BOOL* out) {
  return scope_.values ? scope_.values->IsEqual(other, out) : S_OK;
}
HRESULT ParserPS::RemoveProperty(const char16_t* name) {
  return scope_.values ? scope_.values->RemoveProperty(name) : S_OK;
}

}  // namespace Vrel
