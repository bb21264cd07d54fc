// Stored shapes, and the data fields.

#include "index/access/adapter.h"
#include "index/access/adapters.h"
#include "index/structures/shape/coordref_wrp.h"
#include "interfaces/engine/plugins/primitive_shape.h"
#include "interfaces/index/search/index_relationship.h"
#include "module/shapes/shape_conversion.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

namespace {

class ShapeStorage final : public Adapter<CGGShapeStorage, IShapeStorage> {
 public:
  // Shapes have no reference when none can be made from the text.
  explicit ShapeStorage(CHndl<CGGShapeStorage> shapes)
      : Adapter(std::move(shapes)), coordref_(MakeObject<CoordrefWrp>(object_->GetCoordref())) {
    CopySpatialReference(coordref_.Get(), reference_.Out());
  }

  HRESULT GetShape(int32_t key, IGeometry** out) override {
    return ReadIndex(out, [&] {
      if (key < 0) return E_INVALIDARG;
      ComPtr<IPrimitiveShape> shape;
      if (!object_->GetShape(static_cast<uint32_t>(key), shape.Out())) return E_FAIL;
      return ShapeConversion::ToFrameworkGeometry(shape.Get(), reference_.Get(), out);
    });
  }
  HRESULT GetShapeCount(uint32_t* out) override { return HandOut(object_->GetShapeCount(), out); }
  HRESULT GetCoordref(ICoordref** out) override { return coordref_.CopyTo(out); }

 private:
  const ComPtr<ICoordref> coordref_;
  ComPtr<ISpatialReference> reference_;
};

class DataFieldsInfo final : public Adapter<CDataFieldsInfo, IDataFieldsInfo> {
 public:
  using Adapter::Adapter;
  HRESULT GetFieldCount(uint32_t* out) override { return HandOut(object_->GetFieldCount(), out); }
  HRESULT GetFieldName(uint32_t field, BSTR* out) override {
    return GetText(&CDataFieldsInfo::GetFieldName, field, out);
  }
  HRESULT GetFieldType(uint32_t field, BSTR* out) override {
    return GetText(&CDataFieldsInfo::GetFieldType, field, out);
  }

 private:
  HRESULT GetText(bool (CDataFieldsInfo::*get)(uint32_t, const char16_t**), uint32_t field,
                  BSTR* out) {
    if (!out) return E_POINTER;
    *out = nullptr;
    const char16_t* text = nullptr;
    return ((*object_).*get)(field, &text) ? HandOut(text, out) : E_INVALIDARG;
  }
};

}  // namespace

HRESULT Wrap(const CHndl<CGGShapeStorage>& shapes, IShapeStorage** out) {
  return HandOutNew<ShapeStorage>(out, shapes);
}
HRESULT Wrap(const CHndl<CDataFieldsInfo>& fields, IDataFieldsInfo** out) {
  return HandOutNew<DataFieldsInfo>(out, fields);
}

}  // namespace Vrel
