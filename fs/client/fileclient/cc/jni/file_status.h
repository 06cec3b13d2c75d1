#pragma once

#include <string>
#include <unordered_map>

#include "fs/client/fileclient/cc/jni/jni_common.h"

// The objects in which Java learns of a file.
namespace vorl::fs {

class Inode;
struct ClientFileAttr;

// Makes the JNIFileStatus objects of one native call, and each name in them only once.
// Only the objects themselves are left as local references.
class FileStatusMaker {
 public:
  // Null or empty, `authority` is the client's.
  FileStatusMaker(JNIEnv* env, ClusterClient* client, jstring authority);

  // Both answer null if there is no such constructor, and with an exception pending.

  // Asks for the target of a symbolic link.
  jobject createJNIFileStatus(std::string_view pathname, const ClientFileAttr& fattr,
                              bool needSlashVorl);
  jobject createJNIFileStatusLite(std::string_view pathname, const ClientFileAttr& fattr);

 private:
  struct FullConstructor;
  struct LiteConstructor;

  jobject Owner(int uid);
  jobject Group(int gid);
  jobject Word(const char* literal);

  JNIEnv* const env_;
  ClusterClient* const client_;
  const jstring authority_;
  const FullConstructor* full_ = nullptr;
  const LiteConstructor* lite_ = nullptr;
  std::unordered_map<int, JavaGlobal> owners_, groups_;
  std::unordered_map<const char*, JavaGlobal> words_;
};

// Null for null.
jobject createInodeAttr(JNIEnv* env, Inode* inode);
// Brings an InodeAttributes object up to date. Answers the file's size, or -1 if that is no
// such object.
jlong GetInodeAttrFieldIDs(JNIEnv* env, jobject iattr, Inode* inode);

}  // namespace vorl::fs
