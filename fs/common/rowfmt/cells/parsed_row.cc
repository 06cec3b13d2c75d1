/*
 * Callbacks that turn a decoded cell stream into the flat arrays of a ParsedRow. A name opens a
 * column, each value adds an entry and counts it on the last column, and the callback after it
 * fills in that same entry. Offsets are relative to the address given to Clear, so Clear must run
 * before decoding.
 */
#include "fs/common/rowfmt/cells/parsed_row.h"

namespace vorl::fs {
namespace {

ParsedRow* Row(void* arg) {
  return static_cast<ParsedRow*>(arg);
}

void RowColToParsedColumn(void* arg, const uint8_t* name, uint32_t length) {
  ParsedRow* row = Row(arg);
  row->vcolinfo.push_back({static_cast<uint32_t>(name - row->baseAddr), length, 0});
  row->columnOpen = true;
}

void RowColToParsedVal(void* arg, const RowColTime* time, bool isLast) {
  ParsedRow* row = Row(arg);
  // Without an open column, the value gets a nameless column of its own, so two deletes of the
  // whole family make two columns with one version each.
  if (!row->columnOpen) row->vcolinfo.push_back({});
  ++row->vcolinfo.back().versions;
  row->vvalinfo.push_back({.ts = time->cellTS_});
  if (isLast) row->columnOpen = false;
}

void RowColToParsedDel(void* arg) {
  Row(arg)->vvalinfo.back().isDelete = 1;
}

void RowColToParsedDelExact(void* arg) {
  Row(arg)->vvalinfo.back().isDeleteExact = 1;
}

void RowColToParsedBin(void* arg, const uint8_t* bytes, uint32_t length) {
  ParsedRow* row = Row(arg);
  // Offsets have 32 bits, so the data must lie less than 4 GiB after the base.
  row->vvalinfo.back().valoff = static_cast<uint32_t>(bytes - row->baseAddr);
  row->vvalinfo.back().vallen = length;
}

}  // namespace

const RowColDecoder::TokenCallbacks RowColToParsedRow = {
    .StartColumn = RowColToParsedColumn,
    .StartValue = RowColToParsedVal,
    .GetDelete = RowColToParsedDel,
    .GetExtFile = nullptr,
    .GetBinary = RowColToParsedBin,
    .GetDeleteExact = RowColToParsedDelExact,
    .GetJsonDoc = nullptr,
};

void ParsedRow::Clear(const void* base) {
  baseAddr = static_cast<const uint8_t*>(base);
  vcolinfo.clear();
  vvalinfo.clear();
  vcolinfo.reserve(10);
  vvalinfo.reserve(10);
  columnOpen = false;
}

}  // namespace vorl::fs
