# The build's version strings. A packager may set the tag, the time and the
# revision; otherwise they come from the last commit, so that the same source
# gives the same library.
set(VORL_RELEASE_TAG "GA" CACHE STRING "Last part of the build version")
set(VORL_BUILD_TIME "" CACHE STRING "Build time, YYYYMMDDhhmmss; empty: that of the last commit")
set(VORL_REVISION "" CACHE STRING "Source revision, 40 hex digits; empty: the last commit")

function(vorl_ask_git variable pattern fallback)
  if("${${variable}}" MATCHES "^${pattern}$")
    return()
  endif()
  set(answer)
  # A debug build would link every test anew after each commit.
  if(CMAKE_BUILD_TYPE STREQUAL Release)
    execute_process(COMMAND ${CMAKE_COMMAND} -E env TZ=UTC git ${ARGN}
                    WORKING_DIRECTORY ${CMAKE_SOURCE_DIR}
                    OUTPUT_VARIABLE answer ERROR_QUIET OUTPUT_STRIP_TRAILING_WHITESPACE)
  endif()
  if(NOT answer MATCHES "^${pattern}$")
    set(answer ${fallback})
  endif()
  set(${variable} ${answer} PARENT_SCOPE)
endfunction()

string(REPEAT "[0-9]" 14 time_pattern)
string(REPEAT "[0-9a-f]" 40 revision_pattern)
string(REPEAT "0" 40 no_revision)
vorl_ask_git(VORL_BUILD_TIME ${time_pattern} 19700101000000
             log -1 --date=format-local:%Y%m%d%H%M%S --format=%cd)
vorl_ask_git(VORL_REVISION ${revision_pattern} ${no_revision} rev-parse HEAD)

set(VORL_BUILD_VERSION "${PROJECT_VERSION}.${VORL_BUILD_TIME}.${VORL_RELEASE_TAG}")
configure_file(${CMAKE_SOURCE_DIR}/cmake/build_version_values.h.in
               ${CMAKE_BINARY_DIR}/gen/fs/common/host/build_version_values.h @ONLY)
