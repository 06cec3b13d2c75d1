#include "fs/client/fileclient/cc/tableops/api_user.h"

namespace vorl::fs {

int apiCommonInitSpoofedUser(const char*, int, const char*, int) {
  return 0;
}

}  // namespace vorl::fs
