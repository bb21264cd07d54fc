// What a host hands to long work: a way to stop it, a bar with a message, an event for each row.
//
//   VARIANT_BOOL go_on = VARIANT_TRUE;                  // also when the tracker does not answer
//   if (tracker) tracker->Continue(&go_on);
//   if (!go_on) break;
//
// All of it is optional: there may be no tracker, a tracker may have no progress object, and either
// may lack IBatchEvents. Work then goes on in silence, and it ignores what the progress members
// return. A host's objects serve any thread, several at a time; call them outside your own locks.
#ifndef PLATFORM_PROGRESS_PROGRESS_H_
#define PLATFORM_PROGRESS_PROGRESS_H_

#include "platform/com/com.h"

namespace Vrel {

// Tells long work whether to go on.
struct ITrackCancel : IUnknown {
  static constexpr GUID kIid = Uuid("34C20005-4D3C-11D0-92D8-00805F7C28B0");
  virtual HRESULT put_Progressor(IUnknown* progressor) = 0;   // null detaches
  virtual HRESULT get_Progressor(IUnknown** progressor) = 0;  // S_OK and null when there is none
  virtual HRESULT Cancel() = 0;                               // from any thread, more than once
  virtual HRESULT Reset() = 0;                                // the only way back from a cancel
  // Cheap: asked after every row. Once false it stays false until Reset. It is also asked while a
  // table is read, with the table's file locked: read no table in it, and wait for no thread that
  // may read one.
  virtual HRESULT Continue(VARIANT_BOOL* go_on) = 0;
};

// A bar with a range, a position and a message. Between two of its calls the numbers need not fit
// together.
struct IStepProgressor : IUnknown {
  static constexpr GUID kIid = Uuid("CCDAD2C7-8EBC-11D1-8732-0000F8751720");
  virtual HRESULT PutMessage(const char16_t* text) = 0;  // null and empty clear it
  virtual HRESULT Show() = 0;                            // before or after the range, repeatedly
  virtual HRESULT Hide() = 0;                            // the same, also without Show
  virtual HRESULT Step() = 0;  // position + step value, at most 2147483647
  virtual HRESULT PutMinimum(int32_t value) = 0;
  virtual HRESULT PutMaximum(int32_t value) = 0;
  virtual HRESULT PutStepValue(int32_t value) = 0;  // 1 until set
  virtual HRESULT PutPosition(int32_t value) = 0;   // may go back
};

// Hears of every row of a table batch.
struct IBatchEvents : IUnknown {
  static constexpr GUID kIid = Uuid("5A20F63C-3791-47AE-B5D9-55901DAC9FA0");
  enum Event : int32_t {
    kRowWritten = 101,   // with "M", "T" or "U": matched, tied, unmatched
    kLocatorName = 102,  // with the name of the locator that matched the row
  };
  virtual HRESULT Begin(int32_t row_count) = 0;  // left out when the rows are not counted
  virtual HRESULT OnEvent(int32_t code, const char16_t* text) = 0;
  virtual HRESULT End() = 0;  // closes a report, not the batch: events may follow
};

}  // namespace Vrel

#endif  // PLATFORM_PROGRESS_PROGRESS_H_
