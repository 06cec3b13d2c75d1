#pragma once

namespace vorl::fs {

// Sets the log level of all modules of the client: FATAL, ERROR, WARN, INFO, DEBUG or DEFAULT, in
// upper or lower case. From then on each line of the log is written at once. Any other text changes
// nothing.
void SetClientTracing(const char* level);

}  // namespace vorl::fs
