#pragma once

#include <functional>

#include "fs/client/fileclient/cc/jni/file_call.h"

namespace vorl::fs {

class GetXAttrResponse;

// The name of the extended attribute that holds a file's access control entries.
constexpr char AceName[] = "ace";

// The scope of a native that acts on the attributes of one path.
//
//   AttributeCall call("listxattr", env, clntPtr, path, errorValue);
//   if (call.Begin(userInfo)) return nullptr;
//   call.Act({}, [&](const FidMsg* fid) { return call.client()->ListXAttr(fid, &r); });
class AttributeCall : public FileCall {
 public:
  AttributeCall(const char* native, JNIEnv* env, jlong clntPtr, jstring path, jobject errorValue);
  ~AttributeCall();

  const char* name() const { return name_.c_str(); }

  // Checks the path and binds the user. Without a path it is -1, and nothing is stored.
  int Begin(jobject userInfo);

  struct Manner {
    // How the DEBUG line of a failure begins. Null: it is an ERROR line with the native's name.
    const char* failure = nullptr;
    bool followsLink = false;
    const char* lookUp = nullptr;  // for that of the look-up, if it isn't the native's name
  };
  int Act(const Manner& manner, const std::function<int(const FidMsg*)>& act);
  int GetXAttrJNI(const char* xname, GetXAttrResponse* response, const char* failure);

 private:
  const char* const native_;
  const JavaString name_;
};

}  // namespace vorl::fs
