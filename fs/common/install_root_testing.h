#pragma once

#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <string>
#include <system_error>

namespace vorl::fs {

// Makes a folder. Its caller removes it.
inline std::string MakeTemporaryFolder() {
  const char* const parent = getenv("TMPDIR");
  std::string path = std::filesystem::absolute(parent && *parent ? parent : "/tmp") / "vorl.XXXXXX";
  if (!mkdtemp(path.data())) {
    throw std::system_error(errno, std::generic_category(), "can't make " + path);
  }
  return path;
}

// An install root for one test or cluster.
class TestInstallRoot {
 public:
  // If no folder is given, makes a temporary one, which lives as long as this object.
  explicit TestInstallRoot(const std::string& folder = "")
      : isTemporary_(folder.empty()), path_(isTemporary_ ? MakeTemporaryFolder() : folder) {
    setenv("VORL_HOME", path_.c_str(), 1);
  }
  ~TestInstallRoot() {
    unsetenv("VORL_HOME");
    if (isTemporary_) std::filesystem::remove_all(path_);
  }
  TestInstallRoot(const TestInstallRoot&) = delete;
  TestInstallRoot& operator=(const TestInstallRoot&) = delete;

  const std::string& path() const { return path_; }

  // Writes a file, whose path starts at the root, and makes its folders.
  void Write(const std::string& file, const std::string& text) const {
    const std::filesystem::path path = path_ + '/' + file;
    std::filesystem::create_directories(path.parent_path());
    if (!(std::ofstream(path) << text << std::flush)) {
      throw std::runtime_error("can't write " + path.string());
    }
  }

 private:
  const bool isTemporary_;
  const std::string path_;
};

}  // namespace vorl::fs
