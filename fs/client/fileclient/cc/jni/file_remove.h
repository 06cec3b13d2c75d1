#pragma once

#include "fs/client/fileclient/cc/jni/file_call.h"

namespace vorl::fs {

// One name that a native is to remove. Call Find(), then Remove(). Both store their outcome in
// `call`.
class Removal {
 public:
  // `call` must have a client, and `name` a slash.
  Removal(FileCall* call, const char* name)
      : call_(call), name_(name), path_(call->client(), name) {}

  // Asks the server which file has the name now. If that is a link, the link itself is found.
  int Find();
  int fileType() const { return fattr_.fileType; }
  int Remove(bool recursive = false, bool batched = false);

 private:
  int Send(bool recursive, bool batched);
  bool TookPlace(int err);

  FileCall* const call_;
  const char* const name_;
  PathCall path_;
  FidMsg parent_, target_;
  ClientFileAttr fattr_;
};

}  // namespace vorl::fs
