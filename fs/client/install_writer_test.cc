// A program with message classes of its own writes an encoded row into /t.

#include <vorl/table_writer.h>

#include <cstdio>
#include <cstring>

#include "fs/proto/dbserver.pb.h"

using namespace vorl::fs;

#define CHECK(condition) \
  if (!(condition)) return fprintf(stderr, "line %d: %s\n", __LINE__, #condition), 1

int main() {
  ClusterClient* const client = connectVoduZOCluster("default");
  CHECK(client && connectPath("/t") == client && GetClientStats());
  int err = -1;
  InodePlus* const table = OpenTable(client, "/t", &err);
  CHECK(table && err == 0 && GetPrimaryFid(table)->cid() > 0);

  ColumnFamilyScanResponse families;
  CHECK(ListColumnFamily(client, table, &families) == 0 && families.cfattrlist_size() == 1);
  CHECK(families.cfattrlist(0).schfamily().name() == "f" && GetFamilyId(client, table, "f") == 1);
  GetTableSchemaResponse schema;
  CHECK(GetTableAttr(client, table, &schema) == 0 && schema.uuid().size() == 16);

  // This request deletes the row "gone". The checksum of four bytes is these bytes, as a number.
  char key[] = "gone";
  uint32_t crc;
  memcpy(&crc, key, sizeof crc);
  iovec bytes = {key, 4};
  CompressedRow row;
  row.set_crc(crc);
  row.set_payloadlength(4);
  row.set_compressedkeylength(4);
  row.set_isdelete(true);
  int status = -1;
  MultiPutOne one = {&row, &bytes, 1, [](void* to, int s) { *static_cast<int*>(to) = s; }, &status};
  CHECK(PutMultiRows(client, table, 7, &one, 1, false) == 0);
  CHECK(Flush(client, table, 7) == 0 && status == 0);
  CloseInode(client, table);
  return 0;
}
