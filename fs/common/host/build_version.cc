#include "fs/common/host/build_version.h"

#include "fs/common/host/build_version_values.h"

const char* const vorl_build_version = VORL_BUILD_VERSION;
const char* const vorl_build_version_id =
    "$Id: vorl-version: " VORL_BUILD_VERSION " " VORL_BUILD_REVISION " $";

const char* getVorlBuildVersion(void) {
  return vorl_build_version;
}
const char* getVorlBuildVersionId(void) {
  return vorl_build_version_id;
}
