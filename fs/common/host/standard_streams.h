#pragma once

#include <cstdarg>
#include <cstdio>
#include <memory>
#include <string>
#include <string_view>

// The descriptors 0 to 2 are the host's, whether it has them open or not. A program that was
// started with some of them closed goes on reading and writing there, and must not meet a
// socket or file of the library's.
namespace vorl::fs {

// Whoever makes a descriptor hands it through here. Answers it, or another for the same thing
// if its number is below 3. -1 stays -1; if no other can be had it is closed. Both with errno.
int KeepOffStandard(int descriptor);

// Files to be read. Null, or an errno value, if that can't be.
using FileToRead = std::unique_ptr<FILE, int (*)(FILE*)>;
FileToRead OpenToRead(const std::string& path);
int ReadTextFile(const std::string& path, std::string* text);

// Writes it all; false if that can't be. No signal ends the host: a file that the process may not
// make so long (ulimit -f) stays as it is, and a pipe without a reader fails. Safe in a forked
// child.
bool WriteAll(int descriptor, std::string_view text);

// Standard error, or -1 if it was closed when the program or the library started: another
// file of the host's may have its number by now. Also while one has it that closes on exec, or
// while numbers 0 and 2 have become two regular files, unless number 1 is the same as 2.
int StandardError();

// For lines that don't go through the log. Past the host's own buffers, which an exit would
// write out even to a pipe that nobody reads.
[[gnu::format(printf, 1, 2)]] void TellHost(const char* format, ...);
[[gnu::format(printf, 1, 0)]] void VTellHost(const char* format, va_list arguments);

}  // namespace vorl::fs
