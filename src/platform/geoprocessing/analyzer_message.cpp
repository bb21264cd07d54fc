#include "platform/geoprocessing/analyzer_message.h"

#include "platform/com/class_table.h"
#include "platform/com/value_object.h"
#include "platform/core/values.h"
#include "platform/data/arrays.h"

namespace Vrel {

namespace {

class CAnalyzerMessage final : public ComObject<IAnalyzerMessage> {
 public:
  HRESULT PutText(const char16_t* text) override { return TakeIn(text, &text_); }
  HRESULT GetText(BSTR* out) override { return HandOut(text_, out); }
  HRESULT PutCode(int32_t code) override { return TakeIn(code, &code_); }
  HRESULT GetCode(int32_t* out) override { return HandOut(code_, out); }
  HRESULT PutObjects(IArray* objects) override { return TakeIn(objects, &objects_); }
  HRESULT GetObjects(IArray** out) override { return objects_.CopyTo(out); }
  HRESULT PutCategory(int32_t category) override { return TakeIn(category, &category_); }
  HRESULT GetCategory(int32_t* out) override { return HandOut(category_, out); }
  HRESULT PutSeverity(int32_t severity) override { return TakeIn(severity, &severity_); }
  HRESULT GetSeverity(int32_t* out) override { return HandOut(severity_, out); }
  HRESULT PutFlag(uint32_t flag) override { return TakeIn(flag, &flag_); }
  HRESULT GetFlag(uint32_t* out) override { return HandOut(flag_, out); }

 private:
  String text_;
  int32_t code_ = 0;
  int32_t category_ = 0;
  int32_t severity_ = 0;
  uint32_t flag_ = 0;
  ComPtr<IArray> objects_;
};

}  // namespace

static const ClassRows class_rows = {{kAnalyzerMessageClass, CreateComponent<CAnalyzerMessage>}};

}  // namespace Vrel
