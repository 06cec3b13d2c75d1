#pragma once

namespace vorl::fs {

// Protobuf's libraries have no symbol versions. If the host brings another release, in
// whatever form, its functions may come before those that this library was linked with, and
// would find messages that are laid out differently.
//
// 0, or ELIBACC if that is so, and standard error tells. Ask before the first message.
int CheckProtobufOrigin();

}  // namespace vorl::fs
