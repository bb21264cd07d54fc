// One finding about a locator that a host wants to share. The library fills it, the host reads it.
#ifndef PLATFORM_GEOPROCESSING_ANALYZER_MESSAGE_H_
#define PLATFORM_GEOPROCESSING_ANALYZER_MESSAGE_H_

#include "platform/com/com.h"

namespace Vrel {

struct IArray;  // platform/data/arrays.h

inline constexpr GUID kAnalyzerMessageClass = Uuid("11ADB04E-4246-4BF1-9B36-16448EE0BA40");
struct IAnalyzerMessage : IUnknown {
  static constexpr GUID kIid = Uuid("4D605F3E-E111-4B58-AE76-10A2D43C826C");
  virtual HRESULT PutText(const char16_t* text) = 0;
  virtual HRESULT GetText(BSTR* out) = 0;
  virtual HRESULT PutCode(int32_t code) = 0;
  virtual HRESULT GetCode(int32_t* out) = 0;
  // What the finding is about: the locator's name object twice, then the caller's object.
  virtual HRESULT PutObjects(IArray* objects) = 0;
  virtual HRESULT GetObjects(IArray** out) = 0;  // null until it is put
  virtual HRESULT PutCategory(int32_t category) = 0;
  virtual HRESULT GetCategory(int32_t* out) = 0;
  virtual HRESULT PutSeverity(int32_t severity) = 0;
  virtual HRESULT GetSeverity(int32_t* out) = 0;
  virtual HRESULT PutFlag(uint32_t flag) = 0;  // the host's own value, unchanged
  virtual HRESULT GetFlag(uint32_t* out) = 0;
};

// The host's list of findings.
struct IMessageCollection : IUnknown {
  static constexpr GUID kIid = Uuid("F04FD038-92A3-48C5-97C3-F603C10836B5");
  virtual HRESULT Add(IAnalyzerMessage* message) = 0;  // keeps the order
};

}  // namespace Vrel

#endif  // PLATFORM_GEOPROCESSING_ANALYZER_MESSAGE_H_
