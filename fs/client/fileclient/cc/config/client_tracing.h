#pragma once

namespace vorl::fs {

// Sets the level of all modules of the client: FATAL, ERROR, WARN, INFO, DEBUG
// or DEFAULT, in any case. From then on each line is written at once. Other
// text changes nothing.
void SetClientTracing(const char* level);

}  // namespace vorl::fs
