/*
 * Stores items and the directory as rows of one table, each found by item number and offset. Open
 * gathers the directory from its rows, and Create makes or empties the table; both set up
 * `table_`, which the row methods need. New rows pass through one insert cursor that is kept and
 * flushed in batches. A failed flush sets a flag that stops later segments and directories, so
 * that no directory is written after rows were lost.
 */
#include "storage/locator/table_storage.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "module/workspaces/sql_names.h"
#include "platform/core/create.h"
#include "platform/core/values.h"
#include "platform/data/arrays.h"
#include "platform/data/fields.h"

namespace Vrel {

namespace LE {
namespace {

// The values are indices into kColumns and also field positions in the table. IsStorageTable
// insists on these positions, so GetValue and SetValue can use them without looking up a name.
enum Column : int32_t { kFileId, kSegId, kData, kColumnCount };
constexpr struct {
  const char16_t* name;
  int32_t type;
} kColumns[kColumnCount] = {
    {u"FILEID", kFieldInt32}, {u"SEGID", kFieldInt32}, {u"DATA", kFieldBinary}};

constexpr int32_t kDirectoryId = -1;
// Bytes that one transaction takes. Each waits for the disk, 3 to 30 ms, and while it lasts other
// processes have to wait for the database.
constexpr uint64_t kBatch = 16 << 20;

// The first `count` columns.
ComPtr<IFieldsEdit> MakeFields(int32_t count) {
  ComPtr<IFieldsEdit> fields = NewFields();
  for (int32_t i = 0; i < count; ++i) {
    Check(fields->AddField(NewField(kColumns[i].name, kColumns[i].type).Get()));
  }
  return fields;
}

ComPtr<IQueryFilter> Select(int32_t id, int64_t offset) {
  // SEGID could not hold it. With segments of 65536 bytes, index 32767 still passes at 2147418112,
  // while 32768 would begin at 2147483648, one above the limit.
  if (offset > std::numeric_limits<int32_t>::max()) throw StatusError{E_FAIL};
  const String condition =
      Format("%s = %d and %s = %d", kColumns[kFileId].name, id, kColumns[kSegId].name, offset);
  const auto filter = CreateObject<IQueryFilter>(kQueryFilterClass);
  if (!filter) throw StatusError{E_FAIL};
  Check(filter->PutWhere(condition.c_str()));
  return filter;
}

// Short enough for every database: of a longer name 8 units and a number made of the others.
String ShortIndexName(const String& name) {
  constexpr size_t kLongest = 16, kKept = 8;
  if (name.size() <= kLongest) return name;
  uint32_t hash = 0;
  // Addresses_lox_IDX has 17 units: Addresse stays, and the other nine are added up, each shifted
  // one bit further than the one before, 115 for the s, 190 for the underscore and so on to 42489.
  // The result is Addresse0000a5f9, 16 units again.
  for (size_t i = kKept; i < name.size(); ++i) hash += uint32_t{name[i]} << (i - kKept) % 32;
  return name.substr(0, kKept) + Format("%08x", hash);
}

}  // namespace

// ---- The table ---------------------------------------------------------------------------------

HRESULT TableStorage::Open(ComPtr<IWorkspace> workspace, const char16_t* table) {
  return Guard([&] {
    workspace_ = std::move(workspace);
    name_ = table;
    Check(OpenTable());
    std::string image;
    // Each row is looked for where the bytes so far end. An image of 10000 bytes in segments of
    // 4096 has rows at 0, 4096 and 8192, the last with 1808 bytes, and the search at 10000 finds
    // nothing and ends the loop.
    while (const ComPtr<IMemoryBlob> row = ReadRow(kDirectoryId, image.size())) {
      const uint8_t* bytes;
      uint32_t count;
      Check(row->GetBytes(&bytes, &count));
      if (count == 0) return E_FAIL;  // would lead nowhere
      image.append(reinterpret_cast<const char*>(bytes), count);
    }
    directory_.Load(image, segmented_);
    return S_OK;
  });
}

HRESULT TableStorage::Create(ComPtr<IWorkspace> workspace, const char16_t* table,
                             int32_t segment_size) {
  if (!Directory::IsSegmentSize(segment_size)) return E_INVALIDARG;
  return Guard([&] {
    workspace_ = std::move(workspace);
    name_ = table;
    if (Failed(OpenTable())) {
      Check(MakeTable());
    } else if (table_->DeleteRows(nullptr) != S_OK) {
      Check(table_.As<IDataset>()->Delete());
      Check(MakeTable());
    }
    directory_.segment_size = segment_size;
    is_new_ = true;
  });
}

bool IsStorageTable(ITable* table) {
  for (int32_t i = 0; i < kColumnCount; ++i) {
    if (FindField(table, kColumns[i].name) != i) return false;
  }
  return true;
}

// Fails for a table that is no storage, so that none is ever emptied.
HRESULT TableStorage::OpenTable() {
  const auto tables = workspace_.As<ITableStore>();
  if (!tables) return E_INVALIDARG;
  if (HRESULT hr = tables->OpenTable(name_.c_str(), table_.Out()); Failed(hr)) return hr;
  return IsStorageTable(table_.Get()) ? S_OK : E_FAIL;
}

HRESULT TableStorage::MakeTable() {
  const auto tables = workspace_.As<ITableStore>();
  if (!tables) return E_INVALIDARG;
  const ComPtr<IFieldsEdit> fields = MakeFields(kColumnCount);
  HRESULT hr =
      tables->CreateTable(name_.c_str(), fields.Get(), &kPlainRowClass, nullptr, u"", table_.Out());
  return Failed(hr) ? hr : AddIndex();
}

HRESULT TableStorage::AddIndex() {
  const auto syntax = workspace_.As<ISqlSyntax>();
  const auto index = CreateObject<IIndexEdit>(kIndexClass);
  if (!syntax || !index) return E_FAIL;
  String database, owner, name;
  Check(GetUnquotedNameFor(syntax.Get(), name_, &database, &owner, &name));
  Check(GetUnquotedNameFor(syntax.Get(), name + u"_IDX", &database, &owner, &name));
  // Item number and offset together stand for one row; ReadRow fails when it finds a second.
  Check(index->PutUnique(VARIANT_TRUE));
  Check(index->PutAscending(VARIANT_TRUE));
  Check(index->PutFields(MakeFields(2).Get()));
  HRESULT hr = E_FAIL;
  for (const String& tried : {ShortIndexName(name), u"x" + ShortIndexName(name)}) {
    String valid;
    Check(GetValidFieldNameFor(syntax.Get(), database, owner, tried, &valid));
    Check(index->PutName(valid.c_str()));
    hr = table_->AddIndex(index.Get());
    if (Succeeded(hr)) break;
  }
  return hr;
}

// ---- Rows --------------------------------------------------------------------------------------

ComPtr<IMemoryBlob> TableStorage::ReadRow(int32_t id, int64_t offset) {
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  Check(table_->OpenCursor(Select(id, offset).Get(), VARIANT_TRUE, cursor.Out()));
  HRESULT hr = cursor->NextRow(row.Out());
  Check(hr);
  if (hr != S_OK) return nullptr;
  Variant data;
  Check(row->GetValue(kData, data.Out()));
  // The blob is taken out before the cursor is asked again, since that call puts its result into
  // the same `row`. A value that is no blob, such as a null, is an error, unlike a missing row,
  // for which null was returned above.
  const auto bytes =
      data.Kind() == VT_UNKNOWN ? QueryFor<IMemoryBlob>(data.Get().punkVal) : nullptr;
  hr = cursor->NextRow(row.Out());  // one row only
  Check(hr);
  if (!bytes || hr == S_OK) throw StatusError{E_FAIL};
  return bytes;
}

void TableStorage::WriteRow(int32_t id, int64_t offset, const void* bytes, uint32_t length) {
  const Variant data(NewMemoryBlob(bytes, length));
  const ComPtr<IQueryFilter> filter = Select(id, offset);
  Check(filter->PutSubFields(kColumns[kSegId].name));  // the old bytes need not be read
  ComPtr<ICursor> cursor;
  ComPtr<IRow> old;
  Check(table_->OpenUpdateCursor(filter.Get(), VARIANT_TRUE, cursor.Out()));
  const HRESULT found = cursor->NextRow(old.Out());
  Check(found);
  if (found == S_OK) {
    Check(old->SetValue(kData, data));
    return Check(cursor->UpdateRow(old.Get()));
  }
  if (!inserter_) {
    Check(table_->NewRowBuffer(new_row_.Out()));
    Check(table_->OpenInsertCursor(VARIANT_TRUE, inserter_.Out()));
  }
  Check(new_row_->SetValue(kFileId, Variant(id)));
  // The cast loses nothing, as Select has refused larger offsets. The buffer serves for every new
  // row, so all three columns are set each time.
  Check(new_row_->SetValue(kSegId, Variant(static_cast<int32_t>(offset))));
  Check(new_row_->SetValue(kData, data));
  Check(inserter_->InsertRow(new_row_.Get(), nullptr));
  unflushed_ += length;
  if (unflushed_ >= kBatch) Flush();
}

// A failure takes back all rows of the batch, also those of items that were closed since.
void TableStorage::Flush() {
  unflushed_ = 0;
  const HRESULT hr = inserter_ ? inserter_->Flush() : S_OK;
  if (Failed(hr)) has_lost_rows_ = true;
  Check(hr);
}

HRESULT TableStorage::ReadAt(int32_t id, int64_t offset, uint32_t count, void* buffer) {
  return Guard([&] {
    for (uint32_t done = 0; done < count;) {
      const int64_t place = offset + done;
      // For 100000 bytes from 70000 in segments of 65536, the first row begins at 65536, `within`
      // is 4464 and 61072 bytes are copied. The second begins at 131072 and gives the other 38928.
      const uint32_t within = place % directory_.segment_size;
      const ComPtr<IMemoryBlob> row = ReadRow(id, place - within);
      const uint8_t* bytes;
      uint32_t there = 0;
      if (row) Check(row->GetBytes(&bytes, &there));
      // Without a row `bytes` is unset, and this return keeps it from being used. A row that is
      // too short gives what it has, and the next round, in the same row, ends here.
      if (there <= within) return E_FAIL;  // a lost row never reads as zeros
      there = std::min(there - within, count - done);
      std::memcpy(static_cast<uint8_t*>(buffer) + done, bytes + within, there);
      done += there;
    }
    return S_OK;
  });
}

void TableStorage::PutSegment(int32_t id, int64_t index, const void* bytes) {
  if (has_lost_rows_) throw StatusError{E_FAIL};
  const uint32_t size = directory_.segment_size;
  WriteRow(id, index * size, bytes, size);
}

// Once rows were lost, on a full disk, it fails for good.
void TableStorage::WriteDirectory(std::string_view image) {
  if (has_lost_rows_) throw StatusError{E_FAIL};
  Flush();  // the directory lists only what is there
  const size_t most = directory_.segment_size;
  for (size_t offset = 0; offset < image.size(); offset += most) {
    const std::string_view part = image.substr(offset, most);
    WriteRow(kDirectoryId, offset, part.data(), static_cast<uint32_t>(part.size()));
  }
  // Brings out the directory's own new rows, which may be too few to fill a batch.
  Flush();
}

}  // namespace LE

}  // namespace Vrel
