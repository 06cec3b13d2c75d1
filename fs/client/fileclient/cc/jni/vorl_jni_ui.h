#pragma once

#include <jni.h>

#include <optional>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/tables/api_objects.h"

namespace vorl::fs {

struct UGIFieldsInfo;

// A Java user-info object, for one native call on its thread.
//
// If a method of the Java object throws, its answer reads as 0 or false, which would mean root or
// the process's user. So the constructor reads all that decides for whom a thread acts, and ok()
// must be checked before a user is bound.
class VorlJniUserInfo final : public ApiCommonUserInfo {
 public:
  VorlJniUserInfo(JNIEnv* env, jobject userInfo);

  // False if the Java object is null or lacks a member, or once a method of it has thrown. The
  // exception is cleared then, and no other function here may be called.
  bool ok() const { return ugiFieldsInfo && !threw_; }

  bool isImpersonatedUser() override { return impersonated_; }
  uid_t getUserID() override { return uid_; }
  gid_t* getGroupIDList() override { return groupIDList.data(); }
  uint32_t getNumGroupIDs() override { return groupIDList.size(); }
  const uint8_t* getEncryptedImpMsg() override { return encryptedImpersonationMsg.data(); }
  int getEncryptedLen() override { return encryptedImpersonationMsg.size(); }
  const char* getUserName() override;
  const char* getFullUserName() override;

  // These change only the Java object. The getters above go on answering the old values.
  void setUserID(uid_t uid) override;
  int setGroupIDList(gid_t* gids, uint32_t count) override;
  int setEncryptedImpersonationMsg(const uint8_t* msg, int length) override;

 private:
  // A copy of a Java array. It allocates memory only for more than `Usual` elements.
  template <class T, size_t Usual>
  class Copy {
   public:
    T* Resize(size_t size) {
      size_ = size;
      if (size > Usual) unusual_.resize(size);
      return data();
    }
    T* data() { return size_ > Usual ? unusual_.data() : usual_; }
    size_t size() const { return size_; }

   private:
    size_t size_ = 0;
    T usual_[Usual];
    std::vector<T> unusual_;
  };

  void ReadImpersonated();
  const char* ReadName(jfieldID field, std::optional<std::string>* name);
  int Hand(jmethodID setter, jarray array);
  bool Threw();

  JNIEnv* const jniEnv;
  const jobject userInfo;
  const UGIFieldsInfo* const ugiFieldsInfo;
  bool threw_ = false;

  bool impersonated_ = false;
  // Only an impersonated user has these three.
  uid_t uid_ = -1;
  Copy<gid_t, 64> groupIDList;
  Copy<uint8_t, 1024> encryptedImpersonationMsg;
  std::optional<std::string> userName;
  std::optional<std::string> fullUserName;
};

}  // namespace vorl::fs
