// The kinds of requests that a composite locator passes on to its participants, and the sending.
//
//   for (const ParticipantAnswer& answer :
//        AskAll(kFindCandidates, group, {.request = request}, /*at_once=*/true)) {
//     if (IsPassedOver(answer.status)) continue;                    // the participant cannot answer
//     … answer.candidates …
//   }
//
// This file does not judge the answers: that is for best_answer.h.
#ifndef COMPOSITE_REQUEST_KINDS_H_
#define COMPOSITE_REQUEST_KINDS_H_

#include <span>

#include "composite/working_locator.h"
#include "platform/data/arrays.h"
#include "platform/data/property_set.h"

namespace Vrel {

// What one participant has answered: its status and, by the kind of the request, one of the others.
struct ParticipantAnswer {
  HRESULT status = S_OK;
  ComPtr<IPropertySet> match;
  ComPtr<IArray> candidates;
  VARIANT_BOOL flag = VARIANT_FALSE;
  bool has_timed_out = false;  // a participant that has no match may have one with more time
  ComPtr<IErrorInfo> error;    // left by a failure
};

inline constexpr HRESULT kNotOffered = static_cast<HRESULT>(0x80040212);       // no such requests
inline constexpr HRESULT kFieldMissing = static_cast<HRESULT>(0x80040204);     // a required value
inline constexpr HRESULT kUnknownCategory = static_cast<HRESULT>(0x8004021B);  // nobody has it
// Not a failure of the composite: the next participant is asked.
constexpr bool IsPassedOver(HRESULT status) {
  return status == kNotOffered || status == kFieldMissing;
}

struct RequestKind {
  enum Result { kMatch, kCandidates, kFlag };
  Result result;
  Mappings WL::*input;   // names in the request; null: they stay
  Mappings WL::*output;  // names in the answer; null: there are none
  // Calls the participant. One that lacks the interface is asked another way where there is one,
  // else the status is kNotOffered.
  void (*ask)(IUnknown* participant, IPropertySet* request, ParticipantAnswer* answer);
  bool for_table = false;           // the request is a row
  ITrackCancel* tracker = nullptr;  // of its table
};

extern const RequestKind kGeocodeAddress;
extern const RequestKind kGeocodeRow;  // the same for a table, on any thread
extern const RequestKind kFindCandidates;
extern const RequestKind kFindMatchingCandidates;
extern const RequestKind kGeocodeStandardized;
extern const RequestKind kFindStandardizedCandidates;
extern const RequestKind kDetectIntersection;
extern const RequestKind kGeocodeStandardizedIntersection;
extern const RequestKind kFindStandardizedIntersections;
extern const RequestKind kMatchWithIntersectionFlag;  // a match and a flag
extern const RequestKind kSuggest;

// A request and whom it goes to.
struct Choice {
  ComPtr<IPropertySet> request;  // never changed
  bool is_single_line = false;
  String text = {};  // of all its fields
  ChosenParticipants participants = {};
};

// Asks each of them, one after the other or all at the same time. Answers come in the order of the group.
// A status also tells why a request could not be copied.
std::vector<ParticipantAnswer> AskAll(const RequestKind& kind,
                                      std::span<const ChosenParticipant> group,
                                      const Choice& choice, bool at_once);

// Takes over from a participant's match whether it ran out of time.
void AddTimeout(const ParticipantAnswer& answer, ParticipantAnswer* result);
// Completes the match for the host, which also tells of the others' timeouts. Without one the answer has the
// "Status" "U", an empty "Shape" and no "Loc_name".
HRESULT FinishMatch(ParticipantAnswer* result);

}  // namespace Vrel

#endif  // COMPOSITE_REQUEST_KINDS_H_
