#ifndef VORL_BUILD_VERSION_H
#define VORL_BUILD_VERSION_H

#include "vorl_export.h"

#ifdef __cplusplus
extern "C" {
#endif

/* "major.minor.patch.YYYYMMDDhhmmss.TAG" */
VORL_EXPORT extern const char* const vorl_build_version;
/* "$Id: vorl-version: VERSION REVISION $" */
VORL_EXPORT extern const char* const vorl_build_version_id;

VORL_EXPORT const char* getVorlBuildVersion(void);
VORL_EXPORT const char* getVorlBuildVersionId(void);

#ifdef __cplusplus
}
#endif

#endif
