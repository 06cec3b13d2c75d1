#pragma once

#include <vector>

#include "fs/common/rowfmt/cells/rowcol_decoder.h"

namespace vorl::fs {

// The cells of a row as offsets into the buffer that they were read from, which the caller keeps.
// Use one object for many rows:
//
//   row.Clear(rowStart);
//   for each family: decoder.Decode(bytes, length, &row);
//
// To read the row, go through `vcolinfo` and `vvalinfo` together: the first column has the first
// `versions` values, the next column those after them, and so on. A delete of the whole family is a
// column without a name that has one value, the delete.
struct ParsedRow {
  struct Colinfo {
    uint32_t coff = 0;  // where the name begins
    uint32_t clen = 0;
    int32_t versions = 0;
  };
  struct Valinfo {
    uint32_t valoff = 0;  // where the data begins
    uint32_t isDelete = 0;
    uint32_t isDeleteExact = 0;
    uint32_t vallen = 0;
    int64_t ts = 0;
  };

  void Clear(const void* base);

  const uint8_t* baseAddr = nullptr;
  std::vector<Colinfo> vcolinfo;
  std::vector<Valinfo> vvalinfo;
  bool columnOpen = false;  // more values of the last column follow
};

// Callbacks that fill a ParsedRow, which is their `arg`. It has no room for external files: rows
// with one can't be read.
extern const RowColDecoder::TokenCallbacks RowColToParsedRow;

}  // namespace vorl::fs
