#pragma once

#include <vector>

#include "fs/common/rowfmt/cells/rowcol_decoder.h"

namespace vorl::fs {

// The cells of a row as offsets into the buffer that they were read from, which
// the owner keeps. Reused from row to row:
//
//   row.Clear(rowStart);
//   for each family: decoder.Decode(bytes, length, &row);
//
// Its owner walks the columns, and with them the values: each column has
// `versions` of them, in order. A delete of the whole family is a column without
// a name, with this one value.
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

// Fills a ParsedRow. It has no room for external files: rows with one can't be
// read.
extern const RowColDecoder::TokenCallbacks RowColToParsedRow;

}  // namespace vorl::fs
