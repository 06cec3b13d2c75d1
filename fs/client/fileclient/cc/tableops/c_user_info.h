#pragma once

#include <optional>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/tables/api_objects.h"

namespace vorl::fs {

// A user of the C interfaces. Once apiCommonGetUserInfo has filled it, any number of
// threads may bind it.
class VorlCUserInfo final : public ApiCommonUserInfo {
 public:
  // The name is copied, and may be null.
  VorlCUserInfo(const char* name, bool impersonated) : impersonatedUser(impersonated) {
    if (name) userName = name;
  }

  bool isImpersonatedUser() override { return impersonatedUser; }
  uid_t getUserID() override { return uid; }
  void setUserID(uid_t id) override { uid = id; }
  gid_t* getGroupIDList() override { return gids.data(); }
  uint32_t getNumGroupIDs() override { return gids.size(); }
  int setGroupIDList(gid_t* ids, uint32_t count) override {
    gids.assign(ids, ids + count);
    return 0;
  }
  int setEncryptedImpersonationMsg(const uint8_t* msg, int length) override {
    encryptedImpersonationMsg.assign(msg, msg + length);
    return 0;
  }
  const uint8_t* getEncryptedImpMsg() override { return encryptedImpersonationMsg.data(); }
  int getEncryptedLen() override { return encryptedImpersonationMsg.size(); }
  const char* getUserName() override { return userName ? userName->c_str() : nullptr; }
  const char* getFullUserName() override { return getUserName(); }

 private:
  std::optional<std::string> userName;
  uid_t uid = -1;  // not 0 (root), in case a user is bound before it is filled
  std::vector<gid_t> gids;
  bool impersonatedUser;
  std::vector<uint8_t> encryptedImpersonationMsg;
};

}  // namespace vorl::fs
