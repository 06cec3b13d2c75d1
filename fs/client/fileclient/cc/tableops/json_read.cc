// Makes documents of the pieces that the families hold.
#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <map>
#include <vector>

#include "fs/client/fileclient/cc/tableops/c_get.h"
#include "fs/client/fileclient/cc/tableops/json_ops.h"
#include "fs/client/fileclient/cc/tableops/reads.h"
#include "fs/client/fileclient/cc/tables/scanner.h"
#include "fs/client/fileclient/cc/tables/table_state.h"
#include "fs/common/rowfmt/documents/family_split.h"
#include "fs/common/rowfmt/documents/field_path.h"

namespace vorl::fs {
namespace {

// Whether `path` names the field `outer`, or something in it. "ab" is not in "a".
bool LiesIn(std::string_view path, std::string_view outer) {
  if (!path.starts_with(outer)) return false;
  return outer.empty() || path.size() == outer.size() || path[outer.size()] == '.' ||
         path[outer.size()] == '[';
}

int FindFamily(Arena* arena, Inode* table, const TableSchema& schema, const StringRef& path,
               FieldInFamily* field) {
  if (schema.jsonPathToId.empty()) {
    printf("ERROR: Failed to get path to CF id map, err %d\n", 0);
    return EINVAL;
  }
  std::string_view innermost;
  for (const auto& [familyPath, id] : schema.jsonPathToId) {
    if (familyPath.size() <= innermost.size() || !LiesIn(path.view(), familyPath)) continue;
    innermost = familyPath;
    field->cfId = id;
  }
  if (!innermost.empty()) {
    const std::string inPiece = kdummyKeyName + std::string(path.view().substr(innermost.size()));
    field->cfName = {path.data_, innermost.size()};
    field->cfField = StringRef::CopyMem(StringRef(inPiece), arena);
    return 0;
  }
  uint32_t id = 0;
  if (const int err = table->table().GetFamilyId(kJsonDefaultCF, &id)) {
    printf("ERROR: %d - cannot get default family id\n", err);
    return err;
  }
  *field = {static_cast<int>(id), StringRef(kJsonDefaultCF), path};
  return 0;
}

// The fields that are to be read: for each family's ID, their paths within the family's piece.
using Projection = std::map<int, std::vector<std::string_view>>;

int Project(Arena* arena, Inode* table, const StringRef* fields, int nFields, Projection* wanted) {
  const SchemaRef schema = table->table().schema();
  const auto want = [wanted](int family, std::string_view path) {
    std::vector<std::string_view>& paths = (*wanted)[family];
    if (std::find(paths.begin(), paths.end(), path) == paths.end()) paths.push_back(path);
  };
  for (int i = 0; i < nFields; ++i) {
    FieldInFamily field;
    if (const int err = FindFamily(arena, table, *schema, fields[i], &field)) return err;
    want(field.cfId, field.cfField.view());
    // Other families may hold parts of this field, and these are wanted, too.
    for (const auto& [familyPath, id] : schema->jsonPathToId) {
      if (!familyPath.empty() && LiesIn(familyPath, fields[i].view())) want(id, kdummyKeyName);
    }
  }
  return 0;
}

struct Piece {
  int index;
  const PerCFRowCol* bytes;
  std::string_view path;
};

int CheckPieces(PerCFRowCol* const* pRowCol, int numRowCols) {
  for (int i = 0; i < numRowCols; ++i) {
    if (!pRowCol[i]) {
      printf("ERROR: Caller needs to provide a valid rowcol elem @ %d to decode.\n", i);
      return EINVAL;
    }
    const StringRef& bytes = pRowCol[i]->cfRowCol;
    if (!bytes.data_ || bytes.empty()) {
      printf("ERROR: Caller needs to provide a valid rowcol (%p/%d) to decode @ idx %d.\n",
             bytes.data_, static_cast<int>(bytes.size_), i);
      return EINVAL;
    }
  }
  return 0;
}

void TellOfMissingValue(const Piece& piece, const std::vector<Piece>& all) {
  printf("cf %d/%d doc did not find 'v'\n", piece.index, piece.bytes->cfid);
  printf(" -> got doc sz=%d, path:%s/%d\n", static_cast<int>(piece.bytes->cfRowCol.size_),
         std::string(piece.path).c_str(), static_cast<int>(piece.path.size()));
  for (const Piece& other : all) {
    printf(" rowcol (%p/%d) @ idx %d.\n", other.bytes->cfRowCol.data_,
           static_cast<int>(other.bytes->cfRowCol.size_), other.index);
  }
}

// Puts a document together. The outer families come first: if an outer one came later, it would
// replace the inner ones.
int Assemble(Arena* arena, std::vector<Piece> pieces, Document* root) {
  std::sort(pieces.begin(), pieces.end(),
            [](const Piece& a, const Piece& b) { return a.path < b.path; });
  for (const Piece& piece : pieces) {
    Document* const doc = piece.path.empty() ? root : Document::Alloc(arena, true, false);
    ByteReader in(piece.bytes->cfRowCol.data_, piece.bytes->cfRowCol.size_);
    if (const int err = doc->ParseFromRowCol(&in, /*fullDecode=*/true)) {
      printf("cf %d doc parse failed for id=%d with %d.\n", piece.index, piece.bytes->cfid, err);
      return err;
    }
    if (doc == root) continue;
    const int32_t slot = doc->FindElement(kdummyKeyName, kdummyKeyLen);
    if (slot < 0) {
      TellOfMissingValue(piece, pieces);
      return EINVAL;
    }
    // The fields' names point into the path. So it is copied, for the document may outlive the
    // schema.
    JsonFieldNameParser path(StringRef::CopyMem(StringRef(piece.path), arena));
    root->createOrInsertElement(&path, doc->GetKeyValueAtIndex(slot)->GetValue());
  }
  return 0;
}

int MakeRecord(Arena* arena, Inode* table, const StringRef& key, std::vector<PerCFRowCol>& pieces,
               JsonRecord** out) {
  // A server may name families in which the row has nothing.
  std::erase_if(pieces, [](const PerCFRowCol& piece) { return piece.cfRowCol.empty(); });
  std::vector<PerCFRowCol*> pointers(std::max<size_t>(pieces.size(), 1));
  for (size_t i = 0; i < pieces.size(); ++i) pointers[i] = &pieces[i];
  auto* const record = new (arena->AllocateAligned(sizeof(JsonRecord)))
      JsonRecord(key.data_, key.size_, arena, true, false, /*createDocument=*/false);
  const int err = JsonCoDec::decode(arena, table, pointers.data(), pieces.size(), record);
  if (!err) *out = record;
  return err;
}

// The pieces of a row. None if the row is missing.
std::vector<PerCFRowCol> PiecesOf(const VorlCResult* result) {
  std::vector<PerCFRowCol> pieces;
  if (!result || !result->isJson) return pieces;
  size_t bytes = 0;
  for (const auto& family : result->columnFamilies) {
    const std::string_view data = static_cast<const VorlCColumnFamily&>(*family).jsonData;
    pieces.push_back({family->getFamilyId(), StringRef(data)});
    bytes += data.size();
  }
  if (bytes == 0) pieces.clear();
  return pieces;
}

void AskFor(const Projection& wanted, VorlCRowConstraint* rc) {
  rc->setMaxVersions = true;
  for (const auto& [id, paths] : wanted) {
    VorlCColumnFamily& family = rc->addFamilyById(id);
    for (const std::string_view path : paths) {
      if (!path.empty()) family.addColVal(path);
    }
  }
}

int Fetch(Arena* arena, Inode* table, const StringRef* ids, const Projection& wanted,
          bool isChangelog, std::vector<VorlCGet>& gets) {
  std::vector<ApiCommonGet*> requests;
  for (VorlCGet& get : gets) {
    get.rowKey = ids[requests.size()];
    AskFor(wanted, &get.rc);
    requests.push_back(&get);
  }
  const int err = apiCommonGet(requests, /*shouldFlush=*/false, table, table->table().client(),
                               arena, isChangelog);
  if (err || gets.empty()) return err;
  Arena* last = arena;
  while (last->getNext()) last = last->getNext();
  last->setNext(gets.front().arena);
  return 0;
}

}  // namespace

int GetFamilyNameAndId(Arena* arena, Inode* table, const StringRef& path, FieldInFamily* field) {
  return FindFamily(arena, table, *table->table().schema(), path, field);
}

int getJsonRowConstraint(RowConstraint* constraint, Arena* arena, Inode* table,
                         const StringRef* fields, int nFields) {
  Projection wanted;
  if (const int err = Project(arena, table, fields, nFields, &wanted)) return err;
  VorlCRowConstraint rc;
  AskFor(wanted, &rc);
  rc.encodeRowConstraintMsg(constraint, true, false);
  return 0;
}

int JsonCoDec::decode(Arena* arena, Inode* table, PerCFRowCol* const* pRowCol, int numRowCols,
                      JsonRecord* retJsonRec) {
  if (!pRowCol || !retJsonRec) {
    puts("ERROR: Caller needs to provide a rowcol to decode and non-null empty record.");
    return EINVAL;
  }
  if (retJsonRec->getDocument()) {
    printf("ERROR: Caller should provide a record without a document set.");
    return EINVAL;
  }
  if (const int err = CheckPieces(pRowCol, numRowCols)) return err;
  const SchemaRef schema = table->table().schema();
  if (schema->cfIdToJsonPath.empty()) {
    printf("ERROR: Failed to get CF map, err %d\n", 0);
    return EINVAL;
  }

  std::vector<Piece> pieces;
  for (int i = 0; i < numRowCols; ++i) {
    const auto family = schema->cfIdToJsonPath.find(pRowCol[i]->cfid);
    const auto isSame = [&](const Piece& other) { return other.bytes->cfid == pRowCol[i]->cfid; };
    if (family == schema->cfIdToJsonPath.end() ||
        std::any_of(pieces.begin(), pieces.end(), isSame)) {
      printf("cf %d doc parse failed for id=%d with %d.\n", i, pRowCol[i]->cfid, EINVAL);
      return EINVAL;
    }
    pieces.push_back({i, pRowCol[i], family->second});
  }
  Document* const root = Document::Alloc(arena, true, false);
  if (const int err = Assemble(arena, std::move(pieces), root)) return err;
  retJsonRec->setDocument(root);
  return 0;
}

int jsonGet(Arena* arena, Inode* table, const StringRef* ids, int numIds, int** errOut,
            JsonRecord** jsonRecOut, const StringRef* fields, int nFields, bool isChangelog) {
  if (!ids || !errOut || !jsonRecOut || numIds < 0) {
    printf("ERROR: Invalid arguments for get ids=%p errOut=%p\n", ids, errOut);
    return EINVAL;
  }
  int* const errors = *errOut = NewZeroedArray<int>(arena, numIds);
  const auto failAll = [&](int err) {
    std::fill_n(errors, numIds, err);
    return err;
  };
  for (int i = 0; i < numIds; ++i) {
    if (!jsonRecOut[i]) continue;
    printf("ERROR: Record should be NULL for %d in list - it is %p\n", i, jsonRecOut[i]);
    return failAll(EINVAL);
  }
  Projection wanted;
  if (const int err = Project(arena, table, fields, nFields, &wanted)) return failAll(err);
  std::vector<VorlCGet> gets(numIds);
  if (const int err = Fetch(arena, table, ids, wanted, isChangelog, gets)) return failAll(err);

  int last = 0;
  for (int i = 0; i < numIds; ++i) {
    std::vector<PerCFRowCol> pieces = PiecesOf(gets[i].result.get());
    if (pieces.empty()) continue;
    last = errors[i] = MakeRecord(arena, table, ids[i], pieces, &jsonRecOut[i]);
    if (last) printf("ERROR: %d during decoding @ %d.\n", last, i);
  }
  return last;
}

JsonRecord* Scanner::jsonScanNext(Arena* arena, int* err) {
  int unwanted;
  if (!err) err = &unwanted;
  std::span<ScannedRow> rows;
  *err = Next(1, &rows);
  if (*err) printf("Scanner failed to get a row - error = %d\n", *err);
  if (rows.empty()) return nullptr;

  // The pieces are copied: the document points into them, and the next fetch frees the reply.
  const ScannedRow& row = rows.front();
  const StringRef key = StringRef::CopyMem(row.key(), arena);
  const char* next = StringRef::CopyMem({row.data + row.keyLength, row.rowLength}, arena).data_;
  std::vector<PerCFRowCol> pieces;
  for (int f = 0; f < row.families; ++f) {
    pieces.push_back({row.fIds[f], StringRef(next, row.fLengths[f])});
    next += row.fLengths[f];
  }
  JsonRecord* record = nullptr;
  *err = MakeRecord(arena, inode_, key, pieces, &record);
  if (*err) printf("ERROR: Decode failed during scan of key %s\n", key.ToString().c_str());
  return record;
}

}  // namespace vorl::fs
