// Tables that live as long as somebody holds them, in temporary files.
#include "platform/com/class_table.h"
#include "platform/com/failure.h"
#include "platform/data/stored_table.h"

namespace Vrel {

namespace {

// A stored table in a temporary file; until it is created it only says so.
class CScratchTable final : public ComObject<ITable, IFeatureClass, IRowSink, ITableCreation> {
 public:
  HRESULT Create(IFields* fields) override {
    return Guard([&] {
      std::lock_guard guard(lock_);
      if (table_) return E_UNEXPECTED;
      std::shared_ptr<Store> store = Store::OpenTemporary();
      StoreLock lock(*store);
      WriteScope write(*store, WriteScope::kSteps);
      MakeGeoPackage(*store);
      CreateStoredTable(*store, u"scratch", fields);
      write.Commit();
      table_ = MakeObject<CTable>(store, ReadTable(*store, u"scratch"), nullptr, nullptr);
      return S_OK;
    });
  }

  HRESULT GetTable(ITable** out) override {
    return GuardOut(out,
                    [&] { return Ask([&](CTable&) { return ComPtr<ITable>(this).CopyTo(out); }); });
  }
  HRESULT OpenInsertCursor(ICursor** out) override { return OpenInsertCursor(VARIANT_TRUE, out); }

  HRESULT FindField(const char16_t* name, int32_t* out) override {
    return Ask([&](CTable& table) { return table.FindField(name, out); });
  }
  HRESULT get_Fields(IFields** out) override {
    return Ask([&](CTable& table) { return table.get_Fields(out); }, out);
  }
  HRESULT AddField(IField*) override { return E_NOTIMPL; }
  HRESULT AddIndex(IIndex* index) override {
    return Ask([&](CTable& table) { return table.AddIndex(index); });
  }
  HRESULT HasIdentifierField(VARIANT_BOOL* out) override {
    return Ask([&](CTable& table) { return table.HasIdentifierField(out); });
  }
  HRESULT GetIdentifierFieldName(BSTR* out) override {
    return Ask([&](CTable& table) { return table.GetIdentifierFieldName(out); }, out);
  }
  HRESULT CreateRow(IRow** out) override {
    return Ask([&](CTable& table) { return table.CreateRow(out); }, out);
  }
  HRESULT NewRowBuffer(IRowBuffer** out) override {
    return Ask([&](CTable& table) { return table.NewRowBuffer(out); }, out);
  }
  HRESULT DeleteRows(IQueryFilter* filter) override {
    return Ask([&](CTable& table) { return table.DeleteRows(filter); });
  }
  HRESULT CountRows(IQueryFilter* filter, int32_t* out) override {
    return Ask([&](CTable& table) { return table.CountRows(filter, out); });
  }
  HRESULT OpenCursor(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** out) override {
    return Ask([&](CTable& table) { return table.OpenCursor(filter, recycling, out); }, out);
  }
  HRESULT OpenUpdateCursor(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** out) override {
    return Ask([&](CTable& table) { return table.OpenUpdateCursor(filter, recycling, out); }, out);
  }
  HRESULT OpenInsertCursor(VARIANT_BOOL buffering, ICursor** out) override {
    return Ask([&](CTable& table) { return table.OpenInsertCursor(buffering, out); }, out);
  }

  HRESULT GetShapeFieldName(BSTR* out) override {
    return Ask([&](CTable& table) { return table.GetShapeFieldName(out); }, out);
  }
  HRESULT CreateFeature(IFeature** out) override {
    return Ask([&](CTable& table) { return table.CreateFeature(out); }, out);
  }
  HRESULT NewFeatureBuffer(IFeatureBuffer** out) override {
    return Ask([&](CTable& table) { return table.NewFeatureBuffer(out); }, out);
  }
  HRESULT OpenFeatureUpdateCursor(IQueryFilter* filter, VARIANT_BOOL recycling,
                                  IFeatureCursor** out) override {
    return Ask([&](CTable& table) { return table.OpenFeatureUpdateCursor(filter, recycling, out); },
               out);
  }
  HRESULT OpenFeatureInsertCursor(VARIANT_BOOL buffering, IFeatureCursor** out) override {
    return Ask([&](CTable& table) { return table.OpenFeatureInsertCursor(buffering, out); }, out);
  }

 private:
  template <class Question, class Out = void*>
  HRESULT Ask(Question&& question, Out* out = nullptr) {
    if (out) *out = nullptr;
    ComPtr<CTable> table;
    {
      std::lock_guard guard(lock_);
      table = table_;
    }
    if (!table) return FailWith(E_UNEXPECTED, u"The table has no fields yet: call Create first.");
    return question(*table);
  }

  std::mutex lock_;
  ComPtr<CTable> table_;
};

}  // namespace

static const ClassRows class_rows = {{kScratchTableClass, CreateComponent<CScratchTable>}};

}  // namespace Vrel
