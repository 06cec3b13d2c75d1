#ifndef VORL_HOST_H
#define VORL_HOST_H

/* What a program that has loaded the library may set for the whole process. */

#include "vorl_export.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Makes the library convert times to the system's time zone, instead of the one that the
 * environment variable TZ names. From then on each conversion changes TZ. Call this once, at the
 * start, before other threads use the library. It prints the name of the time zone on standard
 * output. */
VORL_EXPORT void vorl_localtime_init(void);

/* Sets which lines a module of the library logs: those up to `level`, from 0 (FATAL) to 4 (DEBUG).
 * `module` is a number from 0 to 84. You may call this even before the library has started. The
 * callback may be null. Otherwise it is called at once, with 0, or with -EINVAL (-22) if there is
 * no such module or level. */
VORL_EXPORT void SetTraceLevel(int module, int level, void (*callback)(void* argument, int result),
                               void* argument);

#ifdef __cplusplus
}
#endif

#endif
