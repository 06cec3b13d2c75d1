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

  // Checks the path and binds the user. Answers 0 or an error code, which Java finds in its error
  // value, too. If Java gave no path, answers -1 and stores no error.
  int Begin(jobject userInfo);

  struct Manner {
    // If `act` fails, the log gets a DEBUG line that begins with this text. If the text is null, it
    // gets an ERROR line that begins with the native's name.
    const char* failure = nullptr;
    bool followsLink = false;
    // The same for the log line of a failed look-up. Null stands for the native's name.
    const char* lookUp = nullptr;
  };
  int Act(const Manner& manner, const std::function<int(const FidMsg*)>& act);
  int GetXAttrJNI(const char* xname, GetXAttrResponse* response, const char* failure);

 private:
  const char* const native_;
  const JavaString name_;
};

}  // namespace vorl::fs
