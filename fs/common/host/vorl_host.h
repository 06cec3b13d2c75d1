#ifndef VORL_HOST_H
#define VORL_HOST_H

/* What a program that has loaded the library may set for the whole process. */

#include "vorl_export.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Lets the names of time zones count when dates and times are converted; from
 * then on each conversion changes the environment variable TZ. Finds the default
 * zone and says so on standard output. Once, at the start, before other threads
 * use the library. */
VORL_EXPORT void vorl_localtime_init(void);

/* Sets what one module, 0 to 84, logs: the lines up to `level`, from 0 (FATAL) to
 * 4 (DEBUG). Also before the library has started. Unless it is null, the callback
 * gets 0 at once, or -EINVAL (-22) for a module or level that doesn't exist. */
VORL_EXPORT void SetTraceLevel(int module, int level, void (*callback)(void* argument, int result),
                               void* argument);

#ifdef __cplusplus
}
#endif

#endif
