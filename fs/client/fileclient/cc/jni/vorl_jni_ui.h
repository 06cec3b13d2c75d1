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
// A method that throws would answer 0 or false: root, or the process's user. So all that
// decides whom a thread acts for is read at once, before anything can be bound.
class VorlJniUserInfo final : public ApiCommonUserInfo {
 public:
  VorlJniUserInfo(JNIEnv* env, jobject userInfo);

  // False for null, for a class that lacks a member, and once a method has thrown. Its
  // exception is cleared, and nothing else may be asked.
  bool ok() const { return ugiFieldsInfo && !threw_; }

  bool isImpersonatedUser() override { return impersonated_; }
  uid_t getUserID() override { return uid_; }
  gid_t* getGroupIDList() override { return groupIDList.data(); }
  uint32_t getNumGroupIDs() override { return groupIDList.size(); }
  const uint8_t* getEncryptedImpMsg() override { return encryptedImpersonationMsg.data(); }
  int getEncryptedLen() override { return encryptedImpersonationMsg.size(); }
  const char* getUserName() override;
  const char* getFullUserName() override;

  // These tell the Java object; the getters above go on answering what it was.
  void setUserID(uid_t uid) override;
  int setGroupIDList(gid_t* gids, uint32_t count) override;
  int setEncryptedImpersonationMsg(const uint8_t* msg, int length) override;

 private:
  // The usual ones need no allocation.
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
  uid_t uid_ = -1;  // this and the next two only of an impersonated user
  Copy<gid_t, 64> groupIDList;
  Copy<uint8_t, 1024> encryptedImpersonationMsg;
  std::optional<std::string> userName;
  std::optional<std::string> fullUserName;
};

}  // namespace vorl::fs
