#pragma once

#include <string>
#include <unordered_map>

#include "fs/client/fileclient/cc/jni/jni_common.h"

// The Java objects that describe files.
namespace vorl::fs {

class Inode;
struct ClientFileAttr;

// Makes the JNIFileStatus objects of one native call. Texts that many files share, such as the
// owner's name, are made only once. Each answer is a local reference of the caller; no others are
// left behind.
class FileStatusMaker {
 public:
  // If `authority` is null or empty, the files get the client's own.
  FileStatusMaker(JNIEnv* env, ClusterClient* client, jstring authority);

  // Both answer null if the Java class lacks the constructor, or with a Java exception pending.

  // If the file is a symbolic link, this one asks the server where it leads.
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
  std::unordered_map<int, JavaLocal<jstring>> owners_, groups_;
  std::unordered_map<const char*, JavaLocal<jstring>> words_;
};

// Makes an InodeAttributes object for an open file. Answers null if `inode` is null.
jobject createInodeAttr(JNIEnv* env, Inode* inode);
// Brings the InodeAttributes object `iattr` up to date. Answers the file's size, or -1 if `iattr`
// is no such object.
jlong GetInodeAttrFieldIDs(JNIEnv* env, jobject iattr, Inode* inode);

}  // namespace vorl::fs
