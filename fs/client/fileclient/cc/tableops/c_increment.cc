#include "fs/client/fileclient/cc/tableops/c_increment.h"

namespace vorl::fs {

int VorlCIncrement::setRow(const char* rk, size_t rkLen) {
  rowKey = {rk, rkLen};
  return 0;
}

void VorlCIncrement::encodeRowConstraintMsg(RowConstraint* columns, bool isJson, bool isQuibra) {
  rc.encodeRowConstraintMsg(columns, isJson, isQuibra);
  columns->set_readallcfs(false);
}

void VorlCIncrement::encodeIncDeltas(IncrementRequest* request) {
  for (const auto& family : rc.columnFamilies) {
    for (const VorlCKeyValue& cell : family->kvs) request->add_amount(cell.longValue);
  }
}

int VorlCIncrement::processResponse(IncrementResponse* reply) {
  return StartResult(rowKey.view()).extractResult(*reply);
}

}  // namespace vorl::fs
