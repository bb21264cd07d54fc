// Values of one row as they are stored, and their conversion to variants and back.
//
// A record is what a cursor reads and writes:
//   Cell[columns]       numbers as they are, texts and blobs as places in the bytes behind
//   bytes               texts in UTF-8, blobs
#ifndef PLATFORM_DATA_CELLS_H_
#define PLATFORM_DATA_CELLS_H_

#include "platform/data/geopackage.h"

namespace Vrel {

struct Cell {
  enum Kind : uint32_t {
    kAbsent = 0,  // not fetched; written as "nothing given"
    kInteger = SQLITE_INTEGER,
    kReal = SQLITE_FLOAT,
    kText = SQLITE_TEXT,
    kBlob = SQLITE_BLOB,
    kNull = SQLITE_NULL,
  };
  uint32_t kind;
  uint32_t size;  // of a text or blob, in bytes
  union {
    int64_t integer;
    double real;
    uint64_t offset;  // of a text or blob, from the first of `bytes`
  };
};
static_assert(sizeof(Cell) == 16);

// Gives a value of the column's kind, or of its own where another tool stored another kind. E_FAIL
// for a blob that should be a shape and is none. `out` is overwritten, not cleared.
HRESULT ValueFromCell(const Column& column, const Cell& cell, const char* bytes, VARIANT* out);

// Converts to the column's type, or throws StatusError for a value that does not convert. Appends
// to `bytes`. True: a shape that is not empty, and `bounds` is filled.
bool CellFromValue(const Column& column, const VARIANT& value, Cell* cell, std::string* bytes,
                   Bounds* bounds);

// `bytes` must stay until the statement has run.
void BindCell(Statement& statement, int at, const Cell& cell, const char* bytes);

}  // namespace Vrel

#endif  // PLATFORM_DATA_CELLS_H_
