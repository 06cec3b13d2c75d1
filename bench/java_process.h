#pragma once

#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <string>

#include "bench/standin_process.h"

namespace vorl::bench {

// A Java program of this folder. It does a piece of work for each line that it reads, and then
// answers with a line. It finds the cluster of a StandinProcess that was made before it. Only for
// benchmarks that CMakeLists.txt adds with vorl_java_bench.
//
//   JavaProcess java("JavaFiles.java");
//   table.Row("write", "MB/s", 256, [&] { java.Ask("write 256"); }, WriteFromHere);
class JavaProcess {
 public:
  explicit JavaProcess(const std::string& source) {
    const std::string path = VORL_BENCH_FOLDER "/" + source;
    int ends[2];
    Must(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) == 0, "no sockets");
    Must((pid_ = fork()) >= 0, "no process");
    if (pid_ == 0) {
      dup2(ends[1], STDIN_FILENO);
      dup2(ends[1], STDOUT_FILENO);
      execl(VORL_JAVA, VORL_JAVA, "@" VORL_JAVA_ARGS, path.c_str(), nullptr);
      _exit(127);
    }
    close(ends[1]);
    answers_ = fdopen(ends[0], "r");
  }
  ~JavaProcess() {
    shutdown(fileno(answers_), SHUT_WR);
    waitpid(pid_, nullptr, 0);
    fclose(answers_);
  }
  JavaProcess(const JavaProcess&) = delete;
  JavaProcess& operator=(const JavaProcess&) = delete;

  std::string Ask(std::string line) {
    line += '\n';
    char answer[1024];
    Must(send(fileno(answers_), line.data(), line.size(), MSG_NOSIGNAL) > 0 &&
             fgets(answer, sizeof answer, answers_),
         "Java has gone");
    line = answer;
    line.pop_back();
    return line;
  }

 private:
  pid_t pid_;
  FILE* answers_;
};

}  // namespace vorl::bench
