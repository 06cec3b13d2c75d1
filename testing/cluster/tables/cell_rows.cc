// Rows of binary tables.
#include <algorithm>
#include <cerrno>
#include <cstring>

#include "fs/common/rowfmt/cells/rowcol_encoder.h"
#include "fs/common/rowfmt/cells/rowcol_reducer.h"
#include "testing/cluster/tables/filters.h"
#include "testing/cluster/tables/rows.h"

namespace vorl::fs::standin {
namespace {

// A value or a delete in a cell stream.
struct Token {
  Cell cell;
  RowColValType type;
  // True for the first token of each column. Cut and VisitLiving start their counts anew there.
  bool opensColumn;

  bool IsDelete() const { return type == kRowColDeleteAll || type == kRowColDeleteExact; }
};

// The tokens' values point into the bytes that were parsed, so those must outlive the tokens.
struct Stream {
  std::optional<int64_t> deleteUpTo;  // deletes the whole family up to this time
  std::vector<Token> tokens;
};

std::string_view View(const uint8_t* bytes, uint64_t length) {
  return {reinterpret_cast<const char*>(bytes), length};
}

// A family with a limit of 0 still keeps one version.
int MaxVersions(const SchemaFamily& family) {
  return std::max(family.maxversions(), 1);
}

// Reads a cell stream. Checks all that the merge takes for granted, except the order within a
// column.
int Parse(const SchemaFamily& family, int64_t now, std::string_view bytes, Stream* stream) {
  // MergeCells uses one Stream again and again, so what an earlier parse left has to go first.
  stream->deleteUpTo.reset();
  stream->tokens.clear();
  RowColParseCtx in(bytes.data(), bytes.size());
  bool inMap = false, opensColumn = false;
  std::optional<std::string_view> column;
  for (bool isFirst = true; RowColParseNext(&in) == 0; isFirst = false) {
    // A map that ends without a column is refused, but a stream without a map is fine: it may hold
    // just a family delete.
    if (in.state == RowColParseCtx::kFinished) return inMap && !column ? EINVAL : 0;
    if (in.state == RowColParseCtx::kFoundBaseTS) {
      if (!isFirst) return EINVAL;
      continue;
    }
    if (in.state == RowColParseCtx::kFoundField) {
      const std::string_view name = View(in.field.name, in.field.nameLen);
      // Names must rise strictly, so a column that comes twice is refused as well.
      if (!inMap || (column && name <= *column)) return EINVAL;
      column = name;
      opensColumn = true;
      continue;
    }
    const RowColParseCtx::Value& value = in.value;
    // A cell without a time of its own gets the server's `now`, so from here on each token has a
    // real timestamp.
    const int64_t time = in.rctime.cellTS_ == kRowColDefaultVersion ? now : in.rctime.cellTS_;
    if (value.type == kRowColMap) {
      if (inMap || !value.isLast) return EINVAL;
      inMap = true;
    } else if (!inMap) {
      // Outside the map the one thing allowed is a delete of the whole family. If there are
      // several, the latest time counts.
      if (value.type != kRowColDeleteAll) return EINVAL;
      stream->deleteUpTo = std::max(time, stream->deleteUpTo.value_or(time));
    } else if (value.type == kRowColExternalFile) {
      return EINVAL;
    } else {
      const std::string_view data = View(value.data, value.dataLen).substr(value.binOffset);
      stream->tokens.push_back({{&family, *column, time, data}, value.type, opensColumn});
      opensColumn = false;
    }
  }
  // The parser failed before it reached the end of the stream.
  return EINVAL;
}

// Items of one column must be neighbours, because a new column starts wherever the qualifier
// differs from the one before.
template <class Item, class CellOf, class Put>
void Encode(std::span<const Item> items, CellOf cellOf, Put put, std::string* stream) {
  RowColEncoder out;
  out.Init(PrintToString, stream);
  bool opens = true;
  for (size_t i = 0; i < items.size(); ++i) {
    const Cell& cell = cellOf(items[i]);
    if (opens) out.PutColumn(cell.qualifier.data(), cell.qualifier.size());
    // One flag does two jobs: it marks this value as the last of its column, and makes the next
    // round open a new one. For columns a, a, b it is false, true, true.
    opens = i + 1 == items.size() || cellOf(items[i + 1]).qualifier != cell.qualifier;
    out.PutValue(cell.timestamp, opens);
    put(items[i], &out);
  }
}

void EncodeTokens(std::span<const Token> tokens, std::string* stream) {
  const auto put = [](const Token& token, RowColEncoder* out) {
    if (token.type == kRowColDeleteAll) return out->PutDelete();
    if (token.type == kRowColDeleteExact) return out->PutDeleteExact();
    return out->PutBinary(token.cell.value.data(), token.cell.value.size());
  };
  Encode(tokens, [](const Token& token) -> const Cell& { return token.cell; }, put, stream);
}

// Cuts a stream into writes that are merged one after the other. In each write, a column has either
// deletes, or values with falling timestamps. Columns don't affect each other, so the n-th piece of
// every column goes into the n-th write.
std::vector<std::vector<Token>> Cut(const std::vector<Token>& tokens) {
  // For example, values at times 5, 3, 4 and then a delete in one column give three pieces: 5 and
  // 3, then 4, then the delete. An equal timestamp starts a new piece, too.
  std::vector<std::vector<Token>> pieces;
  size_t piece = 0;
  for (size_t i = 0; i < tokens.size(); ++i) {
    const Token& token = tokens[i];
    if (token.opensColumn) {
      // The first token of a stream opens a column, so the look at `tokens[i - 1]` below never
      // goes before the start.
      piece = 0;
    } else if (token.IsDelete() != tokens[i - 1].IsDelete() ||
               token.cell.timestamp >= tokens[i - 1].cell.timestamp) {
      ++piece;
    }
    if (piece == pieces.size()) pieces.emplace_back();
    pieces[piece].push_back(token);
  }
  return pieces;
}

int MergePiece(const SchemaFamily& family, std::string_view piece, std::string* stored) {
  // The newer write goes ahead of what is stored.
  const StringRef inputs[] = {StringRef(piece), StringRef(std::string_view(*stored))};
  RowColReducer reducer;
  reducer.InitRCReducer({.maxNumValues = MaxVersions(family)});
  // The inputs still point into `*stored`, so the result is built apart and swapped in at the end.
  // If the merge fails, `*stored` stays as it was.
  std::string merged;
  const auto used = std::span(inputs, stored->empty() ? 1 : 2);
  if (reducer.Reduce(used, {}, nullptr, PrintToString, &merged) != 0) return EINVAL;
  stored->swap(merged);
  return 0;
}

// Plain means at most one value per column and no deletes, so nothing within the stream can hide
// anything else.
bool IsPlain(const Stream& stream) {
  return !stream.deleteUpTo &&
         std::all_of(stream.tokens.begin(), stream.tokens.end(),
                     [](const Token& token) { return token.opensColumn && !token.IsDelete(); });
}

// Calls `visit` for each version that the family's limits leave.
template <class Visit>
void VisitLiving(const SchemaFamily& family, int64_t now, std::string_view stored, Visit visit) {
  // The cells passed to `visit` point into `stored` and not into this local, so callers may keep
  // them while `stored` lives.
  Stream stream;
  Parse(family, now, stored, &stream);
  int newer = 0;
  for (const Token& token : stream.tokens) {
    // Counts the newer versions of the same column, so the newest has 0.
    newer = token.opensColumn ? 0 : newer + 1;
    if (newer >= MaxVersions(family)) continue;
    // An expired version still lives if it is among the newest `minversions`. With a minimum of 1
    // and three expired versions, just the newest is visited.
    if (token.cell.timestamp >= OldestLiving(family, now) || newer < family.minversions()) {
      visit(token.cell);
    }
  }
}

// For a filter that asks for a value's length: appends the length to `room` and returns it as the
// cell's new value.
std::string_view LengthAsValue(size_t length, std::string* room) {
  // Writes four bytes, the highest first: a length of 500 becomes 0, 0, 1, 244. The caller must
  // have reserved the room, or growth would break the views returned earlier.
  for (int shift = 24; shift >= 0; shift -= 8) room->push_back(static_cast<char>(length >> shift));
  return std::string_view(*room).substr(room->size() - 4);
}

}  // namespace

// The stream doesn't name its family, so the cells must all be of one.
void EncodeCells(std::span<const Cell> cells, std::string* stream) {
  const auto put = [](const Cell& cell, RowColEncoder* out) {
    out->PutBinary(cell.value.data(), cell.value.size());
  };
  Encode(cells, [](const Cell& cell) -> const Cell& { return cell; }, put, stream);
}

std::string FamilyDelete(int64_t upTo) {
  std::string stream;
  RowColEncoder out;
  out.Init(PrintToString, &stream);
  out.BuildRowDelete(upTo);
  return stream;
}

// Sets `*shape` only when the result needs FamilyBytes::Versions, and otherwise leaves it alone.
// After an error, `*next` may hold a part of the merge.
int MergeCells(const SchemaFamily& family, int64_t now, std::string_view write,
               std::string_view old, std::string* next, FamilyBytes::Shape* shape) {
  thread_local Stream stream;
  if (const int error = Parse(family, now, write, &stream)) return error;
  // With nothing stored and nothing to resolve, no merge is needed. The tokens are encoded anew,
  // not copied, because they have `now` where the write gave no time.
  if (old.empty() && IsPlain(stream)) {
    EncodeTokens(stream.tokens, next);
    return 0;
  }
  *next = old;
  // The family delete is merged before the write's own cells, so it meets what was stored earlier
  // and not the values that come with it.
  if (stream.deleteUpTo) {
    if (const int error = MergePiece(family, FamilyDelete(*stream.deleteUpTo), next)) return error;
  }
  for (const std::vector<Token>& tokens : Cut(stream.tokens)) {
    std::string piece;
    EncodeTokens(tokens, &piece);
    if (const int error = MergePiece(family, piece, next)) return error;
  }
  // This parse overwrites the write's tokens, so it has to come after the loop. With a limit of
  // one version the shape needs no look.
  if (MaxVersions(family) > 1 && Parse(family, now, *next, &stream) == 0 && !IsPlain(stream)) {
    *shape = FamilyBytes::Versions;
  }
  return 0;
}

std::string LivingCells(const SchemaFamily& family, int64_t now, std::string_view stored) {
  std::vector<Cell> cells;
  VisitLiving(family, now, stored, [&](const Cell& cell) { cells.push_back(cell); });
  std::string stream;
  EncodeCells(cells, &stream);
  return stream;
}

// The family's own limits apply before the request's time range. If a family keeps one version and
// has times 9 and 5, a `maxtimestamp` of 9 yields nothing: 5 is gone already, and 9 is outside.
std::vector<Cell> RowReader::Unfiltered(std::string_view row) const {
  const RowConstraint& limits = *constraint_;
  std::vector<Cell> cells;
  while (!row.empty()) {
    const FamilyBytes stored = TakeFamily(&row);
    if (!Wants(stored.id)) continue;
    // Null means that the request names no families; an empty list means every column of this
    // family. The names must be sorted for the binary search.
    const auto* names = wanted_.empty() ? nullptr : &wanted_.at(stored.id);
    VisitLiving(*schema_.Family(stored.id), now_, stored.bytes, [&](const Cell& cell) {
      if (limits.has_mintimestamp() && cell.timestamp < limits.mintimestamp()) return;
      // The upper end is exclusive: limits of 10 and 20 let 10 to 19 through.
      if (limits.has_maxtimestamp() && cell.timestamp >= limits.maxtimestamp()) return;
      if (!names || names->empty() ||
          std::binary_search(names->begin(), names->end(), cell.qualifier)) {
        cells.push_back(cell);
      }
    });
  }
  return cells;
}

std::vector<Cell> RowReader::Cells(std::string_view key, std::string_view row) const {
  const std::vector<Cell> all = Unfiltered(row);
  Filter::Marks marks(all.size(), Filter::Keep);
  // A row without cells left is dropped before the filter sees it.
  if (all.empty() || (filter_ && !filter_->Passes({key, all}, &marks))) return {};
  thread_local std::string lengths;  // the cells point into it until this thread's next call
  lengths.clear();
  // Four bytes per cell are the most that can be needed, so the string never moves while cells
  // point into it.
  lengths.reserve(4 * all.size());
  std::vector<Cell> cells;
  int versions = 0;
  for (size_t i = 0; i < all.size(); ++i) {
    if (i > 0 && !IsSameColumn(all[i], all[i - 1])) versions = 0;
    // Dropped cells don't count as versions: of times 3, 2 and 1, if the filter drops 3 and
    // `maxversions` is 1, the cell of 2 is sent.
    if (marks[i] == Filter::Drop || ++versions > constraint_->maxversions()) continue;
    Cell& cell = cells.emplace_back(all[i]);
    if (marks[i] == Filter::KeepKey) cell.value = {};
    if (marks[i] == Filter::KeepLength) cell.value = LengthAsValue(cell.value.size(), &lengths);
  }
  return cells;
}

// Tells whether ReadCells can skip decoding. That needs a request that would cut nothing out of a
// family, and stored bytes that still hold just what a reader may see.
bool RowReader::SendsAsStored(std::string_view row) const {
  if (filter_ || constraint_->has_mintimestamp() || constraint_->has_maxtimestamp() ||
      constraint_->maxversions() < 1) {
    return false;
  }
  for (const auto& [family, names] : wanted_) {
    if (!names.empty()) return false;
  }
  while (!row.empty()) {
    const FamilyBytes stored = TakeFamily(&row);
    // With a `ttl`, a value may have expired since it was stored. The test covers families that
    // the request doesn't want, too; that costs speed but doesn't change the answer.
    if (stored.shape != FamilyBytes::Plain || schema_.Family(stored.id)->ttl() > 0) return false;
  }
  return true;
}

void RowReader::ReadCells(std::string_view key, std::string_view row, std::string* payload,
                          Index* index) const {
  if (SendsAsStored(row)) {
    while (!row.empty()) {
      const FamilyBytes stored = TakeFamily(&row);
      if (Wants(stored.id)) Send(stored.id, stored.bytes, payload, index);
    }
    return;
  }
  const std::vector<Cell> cells = Cells(key, row);
  // Cells of a family are neighbours, as Unfiltered goes family by family, so each run becomes one
  // stream. A family with no cells left isn't sent.
  for (size_t begin = 0, end = 0; begin < cells.size(); begin = end) {
    while (end < cells.size() && cells[end].family == cells[begin].family) ++end;
    std::string stream;
    EncodeCells(std::span(cells).subspan(begin, end - begin), &stream);
    Send(cells[begin].family->id(), stream, payload, index);
  }
}

}  // namespace vorl::fs::standin
