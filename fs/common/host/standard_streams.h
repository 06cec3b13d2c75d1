#pragma once

#include <cstdarg>
#include <cstdio>
#include <memory>
#include <string>
#include <string_view>

// The descriptors 0 to 2 belong to the host, even if they are closed. A program that was started
// with some of them closed may still read and write there, and must not reach a socket or a file of
// the library's.
namespace vorl::fs {

// Pass each descriptor that the library opens through this function, and use the one that it
// answers. If the number of `descriptor` is below 3, the function closes it and answers another
// descriptor for the same thing, or -1 if it can't get one. -1 stays -1. In both cases errno tells
// the reason.
int KeepOffStandard(int descriptor);

// These open a file to read it. If that fails, OpenToRead answers null and ReadTextFile an errno
// value.
using FileToRead = std::unique_ptr<FILE, int (*)(FILE*)>;
FileToRead OpenToRead(const std::string& path);
int ReadTextFile(const std::string& path, std::string* text);

// Writes the whole text, or answers false if that fails. No signal ends the host: if the text would
// make a file longer than the process may (ulimit -f), the file stays as it is, and a write to a
// pipe without a reader just fails. Safe in a forked child.
//
// Waits for ever if a pipe or a terminal is full and nobody reads it. So call AwaitReader first, or
// one of the functions below.
bool WriteAll(int descriptor, std::string_view text);

// Answers the descriptor of standard error, or -1 if the host may use its number for another file
// by now, which must get no lines. That is so if
// - standard error was closed when the program or the library started,
// - another file is there now, and is closed on exec, or
// - other files are at 0 and 2 now, both regular or both sockets, and the file at 1 isn't the one
//   at 2.
int StandardError();

// Writes to standard error, for lines that don't go through the log. Doesn't use the host's
// `stderr`: if that has a buffer, the lines would be written when the process exits, and a pipe
// that nobody reads would hold up the exit.
[[gnu::format(printf, 1, 2)]] void TellHost(const char* format, ...);
[[gnu::format(printf, 1, 0)]] void VTellHost(const char* format, va_list arguments);

// Writes a line to standard error from a forked child or a process that is exiting, for it takes no
// lock and no memory. If the line has no room there, waits for a reader for a second, and then
// drops the line.
void TellHostDirectly(std::string_view line);

}  // namespace vorl::fs
