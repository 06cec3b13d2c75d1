#pragma once

#include <cstdint>

namespace vorl::fs {

// Stands for what work waits for: mostly a server, but it may be anything that can hold work up,
// like a busy tablet or the buffered rows of a table. Work that the same thing would hold up has
// the same name.
using ServerName = uint64_t;
// The work waits for nothing or for several things, or it isn't known for what.
constexpr ServerName NoServer = 0;

// Names are made from addresses, whose lowest three bits are 0. These bits tell the names of other
// things from those of servers.
constexpr ServerName ContainerBit = 1;  // a container or tablet: busy, or on an unknown server
constexpr ServerName RoomBit = 2;       // room for puts among the rows for this server
constexpr ServerName AnswersBit = 4;    // this server's answers to the rows that were put earlier

// Names the callbacks of a table or producer for what this server has stored.
inline ServerName CallbacksOf(const void* owner, ServerName server) {
  return server + reinterpret_cast<uintptr_t>(owner) * 0x9E3779B97F4A7C15;
}

}  // namespace vorl::fs
