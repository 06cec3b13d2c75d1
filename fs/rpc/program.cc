#include "fs/rpc/program.h"

#include <map>
#include <mutex>

#include "fs/common/assert.h"

namespace vorl::fs {
namespace {

// Programs may be exported before the RPC layer starts, or while it runs.
struct Programs {
  std::mutex mtx;
  std::map<uint16_t, RpcProgram*> byId;  // guarded by mtx
};

Programs& AllPrograms() {
  static auto* programs = new Programs;
  return *programs;
}

}  // namespace

void RpcProgram::Export(RpcProgram* program, int cpuQ) {
  VORL_ASSERT(program->programId_ != ReservedProgramId);
  program->cpuQ_ = cpuQ;
  Programs& programs = AllPrograms();
  std::lock_guard<std::mutex> hold(programs.mtx);
  programs.byId[program->programId_] = program;
}

RpcProgram* RpcProgram::Lookup(uint16_t programId) {
  Programs& programs = AllPrograms();
  std::lock_guard<std::mutex> hold(programs.mtx);
  const auto found = programs.byId.find(programId);
  return found == programs.byId.end() ? nullptr : found->second;
}

}  // namespace vorl::fs
