#pragma once

namespace vorl::fs {

// Checks that this library's calls reach the release of protobuf that it was built for. Call this
// before the first message is made. Answers 0, or ELIBACC if they reach another release, and says
// so on standard error.
//
// Protobuf's libraries have no symbol versions. If the host brings another release, the loader may
// find its functions first. They would expect messages that are laid out differently.
int CheckProtobufOrigin();

}  // namespace vorl::fs
