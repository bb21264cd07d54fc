/*
 * Turns error numbers of the client into status codes and texts and gathers them in the thread's
 * error information. SetQoErrorInfo runs the whole path: the number gives the code, number and
 * connection give the text, and both join the list. Only the thread holds anything between calls.
 */
#include "module/com/error_records.h"

#include "platform/com/com_object.h"

namespace Vrel {

HRESULT AddErrorRecord(HRESULT code, const GUID& iid, const char16_t* source,
                       const char16_t* text) {
  ComPtr<IErrorInfo> info;
  // This takes the error object away from the thread, so SetErrorInfo must put it back even when
  // AddRecord fails, or earlier records would be lost.
  GetErrorInfo(info.Out());
  ComPtr<IErrorList> list = info.As<IErrorList>();
  if (!list) {
    if (HRESULT hr = CreateInstance(kErrorListClass, list.Out()); Failed(hr)) return hr;
    info = list.As<IErrorInfo>();
  }
  HRESULT hr = list->AddRecord(code, iid, source, text, 0);
  SetErrorInfo(info.Get());
  return hr;
}

HRESULT HResultFromQoError(int32_t error) {
  // Hosts know these failures by codes that follow the client's in runs; all others are computed.
  struct Run {
    uint32_t first, last;  // negated
    uint32_t offset;       // from the negated number to the status code
  };
  // Error -10 lies in the run from 7 to 21 and gives 0x80041501 + 10 = 0x8004150B. Where an offset
  // subtracts, its left side is the code of the run's first number.
  static constexpr Run kRuns[] = {
      {1, 6, 0x80041500},
      {7, 21, 0x80041501},
      {22, 22, 0x80041518 - 22},
      {23, 35, 0x80041503},
      {36, 36, 0x80041528 - 36},
      {37, 37, 0x80040351 - 37},
      {38, 41, 0x80041504},
      {42, 222, 0x80041505},
      {223, 224, 0x8004160B - 223},
      {225, 252, 0x80041505},
      {253, 257, 0x80041510},
      {303, 303, 0x80041613 - 303},
      {327, 327, 0x80041615 - 327},
      {563, 563, 0x80041614 - 563},
      {565, 566, 0x80041616 - 565},
      {1000, 1008, 0x8004121A},
      {1009, 1009, 0x80041612 - 1009},
  };
  if (error == 0) return S_OK;
  const uint32_t number = 0u - static_cast<uint32_t>(error);
  for (const Run& run : kRuns) {
    if (number >= run.first && number <= run.last) {
      return static_cast<HRESULT>(run.offset + number);
    }
  }
  // Error -258 is in no run and gives 0x80050102.
  return static_cast<HRESULT>((0x10000u + number) | 0x80040000u);
}

String GetQoErrorText(const QO_Connection* connection, int32_t error) {
  String text = QO_error_get_stringW(error);
  if (!connection) return text;
  const QO_ExtError more = QO_connection_get_ext_errorW(*connection);
  String added;
  for (const String* message : {&more.first, &more.second}) {
    // Text T with additions a and b becomes "T [a::b]".
    if (message->empty() || CompareNoCase(*message, text) == 0) continue;
    if (!added.empty()) added += u"::";
    added += *message;
  }
  return added.empty() ? text : text + u" [" + added + u"]";
}

HRESULT SetQoErrorInfo(const QO_Connection* connection, int32_t error, const GUID& iid) {
  const HRESULT code = HResultFromQoError(error);
  const HRESULT added = Guard([&] {
    return AddErrorRecord(code, iid, u"vrelPlenvor.RulWorkspace.1",
                          GetQoErrorText(connection, error).c_str());
  });
  return Failed(added) ? added : code;
}

}  // namespace Vrel
