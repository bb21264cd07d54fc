#include "platform/geoprocessing/gp_value.h"

#include "platform/com/class_table.h"

namespace Vrel {

namespace {

class DETable final : public DataElement<DETable, IDETable> {
 public:
  static constexpr GUID kClass = kTableElementClass;
  void CopyFrom(const DETable& other) { CopyBase(other); }
  bool Equals(const DETable& other) const { return EqualsBase(other); }
  void SaveContent(IStream* stream) const { SaveBase(stream); }
  void LoadContent(IStream* stream) { LoadBase(stream); }
  void WriteContent(XmlSerializer* document) const { WriteBase(document); }
  void ReadContent(XmlSerializer* document) { ReadBase(document); }
};

class CGPMessages final : public ComObject<IGPMessages> {};

class CGPName final : public ComObject<IGPName> {
 public:
  HRESULT PutName(const char16_t* text) override { return TakeIn(text, &name_); }
  HRESULT GetName(BSTR* out) override { return HandOut(name_, out); }
  HRESULT PutDisplayName(const char16_t* text) override { return TakeIn(text, &display_name_); }
  HRESULT GetDisplayName(BSTR* out) override { return HandOut(display_name_, out); }
  HRESULT PutDescription(const char16_t* text) override { return TakeIn(text, &description_); }
  HRESULT GetDescription(BSTR* out) override { return HandOut(description_, out); }
  HRESULT PutCategory(const char16_t* text) override { return TakeIn(text, &category_); }
  HRESULT GetCategory(BSTR* out) override { return HandOut(category_, out); }
  HRESULT PutFactory(IGPDataTypeFactory* factory) override { return TakeIn(factory, &factory_); }
  HRESULT GetFactory(IGPDataTypeFactory** out) override { return factory_.CopyTo(out); }

 private:
  String name_, display_name_, description_, category_;
  ComPtr<IGPDataTypeFactory> factory_;
};

}  // namespace

static const ClassRows class_rows = {{kTableElementClass, CreateComponent<DETable>},
                                     {kGPNameClass, CreateComponent<CGPName>},
                                     {kGPMessagesClass, CreateComponent<CGPMessages>}};

}  // namespace Vrel
