#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

namespace vorl::fs {

// Makes an install root in a temporary folder, for one test.
class TestInstallRoot {
 public:
  TestInstallRoot() {
    char folder[] = "/tmp/vorl.XXXXXX";
    path_ = mkdtemp(folder);
    setenv("VORL_HOME", folder, 1);
  }
  ~TestInstallRoot() {
    unsetenv("VORL_HOME");
    std::filesystem::remove_all(path_);
  }
  TestInstallRoot(const TestInstallRoot&) = delete;
  TestInstallRoot& operator=(const TestInstallRoot&) = delete;

  const std::string& path() const { return path_; }

  // Writes a file, whose path starts at the root, and makes its folders.
  void Write(const std::string& file, const std::string& text) const {
    const std::filesystem::path path = path_ + '/' + file;
    std::filesystem::create_directories(path.parent_path());
    std::ofstream(path) << text;
  }

 private:
  std::string path_;
};

}  // namespace vorl::fs
