// Building and sending puts, deletes, increments and appends.

#include "fs/client/fileclient/cc/libhbase/api/arguments.h"
#include "fs/client/fileclient/cc/libhbase/api/bodies.h"
#include "fs/client/fileclient/cc/libhbase/mutation_handle.h"

using namespace vorl::fs;

namespace {

// Builds put, delete, increment and append mutations and passes them to the shared row operation
// sender. Most setters take the same path: resolve the handle, name the part about to change with
// ToSet(), check the arguments, write the value, and end with Accept() for that part. An early
// return in between leaves the part without its Accept(). Cells come either as separate arguments
// or as an hb_cell_t, and the two forms don't check lengths in the same way. A delete also
// remembers which kind of column deletion it holds and refuses to mix the two.
constexpr auto ThisFile = TraceFile::ApiMutation;

using Part = VoduZOOpHandle::Part;
using Type = VDB_MUTATION_TYPE;

// A column brings a time of its own, so an accepted one takes the place of a refused time, too.
constexpr int ColumnWithTime = Part::COLUMN | Part::TIME;

// Both checks come before the allocation, so a refused call creates nothing and doesn't write to
// the output. The handle goes to the program, which gives it back through vdb_mutation_destroy().
int32_t Create(Type type, const byte_t* row, size_t length, vdb_mutation_t* out, const char* what) {
  if (IsEmpty(row, length, "row key") || IsNull(out, what)) return EINVAL;
  *out = (new VoduZOMutationHandle(Bytes(row, length), type))->opaque();
  return 0;
}

VoduZOMutationHandle* Any(vdb_mutation_t handle) {
  return As<VoduZOMutationHandle>(handle, "mutation handle");
}

// The mutation behind `handle`, for a function that is about to set `part`. Null if the mutation
// isn't of this type.
VoduZOMutationHandle* OfType(Type type, vdb_mutation_t handle, const char* what,
                             Part part = Part::COLUMN) {
  auto* const mutation = ToSet(As<VoduZOMutationHandle>(handle, what), part);
  // A null mutation leaves here as null without the message below. That message is only for a
  // valid handle of another type.
  if (!mutation || mutation->mutType == type) return mutation;
  TellOfOtherKind(what);
  return nullptr;
}

// Like IsEmpty(), but accepts a length of 0.
bool IsBad(const void* bytes, size_t length, const char* what) {
  // A length of 0 passes without a look at the pointer, so null with 0 is accepted, while null
  // with 3 goes on to IsEmpty().
  return length > 0 && IsEmpty(bytes, length, what);
}

// Adds the cell to the mutation. Null if `mutation` is null or the cell isn't valid.
VorlCKeyValue* AddCell(VoduZOMutationHandle* mutation, const hb_cell_t* cell) {
  // The order matters: the cell's fields can be read only after both null checks, and the chain
  // stops at the first check that fails.
  if (!mutation || IsNull(cell, "cell handle") || IsNegative(cell->ts, "cell timestamp") ||
      IsEmpty(cell->family, cell->family_len, "family name") ||
      IsBad(cell->qualifier, cell->qualifier_len, "qualifier name")) {
    return nullptr;
  }
  // The amount of an increment arrives outside the cell. The cell's own value is therefore neither
  // checked nor read, and an empty one is stored until vdb_increment_add_column() fills in the
  // number.
  const bool hasValue = mutation->mutType != Type::INCREMENT;
  if (hasValue && IsBad(cell->value, cell->value_len, "value")) return nullptr;
  VorlCKeyValue& added = mutation->rc().addCell(
      Name(cell->family, cell->family_len), Bytes(cell->qualifier, cell->qualifier_len),
      hasValue ? Bytes(cell->value, cell->value_len) : "", cell->ts);
  mutation->Accept(ColumnWithTime);
  return &added;
}

}  // namespace

namespace vorl::bodies {

int32_t vdb_put_create(const byte_t* row, size_t row_len, vdb_put_t* put) {
  return Create(Type::PUT, row, row_len, put, "put pointer");
}

int32_t vdb_delete_create(const byte_t* row, size_t row_len, vdb_delete_t* del) {
  return Create(Type::DELETEX, row, row_len, del, "delete pointer");
}

int32_t vdb_increment_create(const byte_t* row, size_t row_len, vdb_increment_t* increment) {
  return Create(Type::INCREMENT, row, row_len, increment, "increment pointer");
}

int32_t vdb_append_create(const byte_t* row, size_t row_len, vdb_append_t* append) {
  return Create(Type::APPEND, row, row_len, append, "append pointer");
}

// A refused table name returns before Accept(), and the name that was set earlier stays in the
// mutation.
int32_t vdb_mutation_set_table(vdb_mutation_t handle, const char* table, size_t len) {
  auto* const mutation = ToSet(Any(handle), Part::TABLE);
  if (!mutation || IsEmpty(table, len, "table name")) return EINVAL;
  mutation->vorlMut->tableName = {table, len};
  return mutation->Accept(Part::TABLE);
}

// The namespace isn't handled as a part, so there is no ToSet() or Accept() here. A refused name
// only gives EINVAL and leaves the earlier one in place.
int32_t vdb_mutation_set_namespace(vdb_mutation_t handle, const char* ns, size_t len) {
  auto* const mutation = Any(handle);
  if (!mutation || IsEmpty(ns, len, "namespace name")) return EINVAL;
  mutation->vorlMut->nsName = {ns, len};
  return 0;
}

// Replaces the row key that the create function was given, under the same rule that it can't be
// empty.
int32_t vdb_mutation_set_row(vdb_mutation_t handle, const byte_t* row, size_t len) {
  auto* const mutation = ToSet(Any(handle), Part::ROW);
  if (!mutation || IsEmpty(row, len, "row key")) return EINVAL;
  mutation->vorlMut->setRow(reinterpret_cast<const char*>(row), len);
  return mutation->Accept(Part::ROW);
}

int32_t vdb_mutation_set_bufferable(vdb_mutation_t handle, bool flag) {
  auto* const mutation = Any(handle);
  if (!mutation) return EINVAL;
  // Only puts and deletes can carry this flag. For an increment or append the call fails and the
  // flag stays as it was.
  if (!mutation->IsPutOrDelete()) {
    GTRACE(LibHdfsApi, ERROR, "Cannot set bufferable property on this mutation type");
    return EINVAL;
  }
  mutation->bufferable = flag;
  return 0;
}

// Fails with EOPNOTSUPP whatever the arguments are. The handle isn't even looked at, so a null one
// gives the same code.
int32_t vdb_mutation_set_durability(vdb_mutation_t, bool) {
  return EOPNOTSUPP;
}

int32_t vdb_put_add_column(vdb_put_t put, const byte_t* family, size_t family_len,
                           const byte_t* qualifier, size_t qual_len, const byte_t* value,
                           size_t value_len) {
  return vdb_put_add_ts_column(put, family, family_len, qualifier, qual_len, value, value_len,
                               kRowColDefaultVersion);
}

int32_t vdb_put_add_ts_column(vdb_put_t handle, const byte_t* family, size_t family_len,
                              const byte_t* qualifier, size_t qual_len, const byte_t* value,
                              size_t value_len, int64_t ts) {
  // The qualifier and the value must both have bytes here. With a value_len of 0 this returns
  // EINVAL, whereas vdb_put_add_cell() accepts a cell with the same length.
  auto* const put = OfType(Type::PUT, handle, "put handle");
  if (!put || IsEmpty(family, family_len, "family name") ||
      IsEmpty(qualifier, qual_len, "qualifier name") || IsEmpty(value, value_len, "value") ||
      IsNegative(ts)) {
    return EINVAL;
  }
  put->rc().addCell(Name(family, family_len), Bytes(qualifier, qual_len), Bytes(value, value_len),
                    ts);
  return put->Accept(ColumnWithTime);
}

int32_t vdb_put_add_cell(vdb_put_t put, const hb_cell_t* cell) {
  // A handle that OfType() refuses reaches AddCell() as null, which gives null back, so both kinds
  // of failure end as EINVAL.
  return AddCell(OfType(Type::PUT, put, "put handle"), cell) ? 0 : EINVAL;
}

int32_t vdb_append_add_column(vdb_append_t append, const hb_cell_t* cell) {
  return AddCell(OfType(Type::APPEND, append, "append handle"), cell) ? 0 : EINVAL;
}

int32_t vdb_increment_add_column(vdb_increment_t inc, const hb_cell_t* cell, int64_t amount) {
  VorlCKeyValue* const added = AddCell(OfType(Type::INCREMENT, inc, "increment handle"), cell);
  if (!added) return EINVAL;
  // AddCell() left the value empty, so the number is written into the added cell itself. The flag
  // goes with it to mark that the number is present.
  added->longValue = amount;
  added->longValueSet = true;
  return 0;
}

int32_t vdb_delete_set_timestamp(vdb_delete_t handle, int64_t ts) {
  // Names TIME instead of the default COLUMN, so a refused timestamp is tracked apart from a
  // refused column. The time is set on the delete as a whole, not on one of its cells.
  auto* const del = OfType(Type::DELETEX, handle, "delete handle", Part::TIME);
  if (!del || IsNegative(ts)) return EINVAL;
  del->put().timestamp = ts;
  return del->Accept(Part::TIME);
}

int32_t vdb_delete_add_column(vdb_delete_t handle, const byte_t* family, size_t family_len,
                              const byte_t* qualifier, size_t qual_len, int64_t ts) {
  auto* const del = OfType(Type::DELETEX, handle, "delete handle");
  if (!del || IsEmpty(family, family_len, "family name") || IsNegative(ts) ||
      IsBad(qualifier, qual_len, "qualifier name")) {
    return EINVAL;
  }
  // One delete holds one kind of column deletion. After vdb_delete_add_column_exact() the type is
  // AsyncDeleteExact and this call fails, but more calls of this same function are fine.
  if (del->put().type == ApiCommonPut::AsyncDeleteExact) {
    GTRACE(LibHdfsApi, ERROR,
           "delete handle has cells with specific timestamp marked for deletion");
    return EINVAL;
  }
  del->rc().addCell(Name(family, family_len), Bytes(qualifier, qual_len), {}, ts, true);
  // Records the kind, which is what makes a later exact deletion on this handle fail.
  del->put().setType(ApiCommonPut::AsyncDeleteColumns);
  return del->Accept(ColumnWithTime);
}

int32_t vdb_delete_add_column_exact(vdb_delete_t handle, const byte_t* family, size_t family_len,
                                    const byte_t* qualifier, size_t qual_len, int64_t ts) {
  auto* const del = OfType(Type::DELETEX, handle, "delete handle");
  // Unlike vdb_delete_add_column(), this needs a qualifier with at least one byte. A length of 0
  // is refused.
  if (!del || IsEmpty(family, family_len, "family name") ||
      IsEmpty(qualifier, qual_len, "qualifier name")) {
    return EINVAL;
  }
  if (del->put().type == ApiCommonPut::AsyncDeleteColumns) {
    GTRACE(LibHdfsApi, ERROR, "delete handle has cells <= specific timestamp marked for deletion");
    return EINVAL;
  }
  del->rc().addCell(Name(family, family_len), Bytes(qualifier, qual_len), {}, ts, true);
  del->put().setType(ApiCommonPut::AsyncDeleteExact);
  return del->Accept(ColumnWithTime);
}

int32_t vdb_mutation_send(vdb_client_t client, vdb_mutation_t mutation, hb_mutation_cb cb,
                          void* extra) {
  // SendRowOp() works with the base type RowOpHandle, so this tells it how to turn the raw handle
  // into one. Any() accepts all four mutation types.
  const auto find = [](void* handle) -> RowOpHandle* { return Any(handle); };
  return SendRowOp(client, mutation, find, cb, extra);
}

int32_t vdb_mutation_destroy(vdb_mutation_t mutation) {
  // A mutation that was sent may still be in use by its request, hence the idle check instead of a
  // plain delete.
  return DestroyIfIdle(Any(mutation));
}

}  // namespace vorl::bodies
