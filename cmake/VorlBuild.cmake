# How this project builds a folder. A folder is one library of its own; its
# tests lie beside the code and are found by their names:
#
#   name.cc            part of the library
#   name_test.cc       a test program of its own
#   name_mt_test.cc    the same for code under several threads: runs under
#                      the thread sanitizer as well
#   name_fuzz.cc       a libFuzzer target (preset "asan")
#   NameTest.java      a test of native methods (Java.cmake)

# Warnings stop only builds with tests: a user's compiler may be newer than all that were tried.
if(VORL_UNIT_TESTS)
  set(VORL_WERROR -Werror)
endif()
set(VORL_WARNINGS -Wall -Wextra ${VORL_WERROR})
if(CMAKE_CXX_COMPILER_ID STREQUAL Clang)
  # gcc calls less by this name.
  list(APPEND VORL_WARNINGS -Wno-overloaded-virtual)
  if("${CMAKE_BUILD_TYPE} ${CMAKE_CXX_FLAGS_DEBUG}" MATCHES "Debug .*address")
    # As gcc has it. Memory pools then tell the sanitizer what is free.
    add_compile_definitions(__SANITIZE_ADDRESS__=1)
    # One runtime for programs, libraries and the virtual machine.
    set(runtime libclang_rt.asan-${CMAKE_SYSTEM_PROCESSOR}.so)
    execute_process(COMMAND ${CMAKE_CXX_COMPILER} -print-file-name=${runtime}
                    OUTPUT_VARIABLE runtime OUTPUT_STRIP_TRAILING_WHITESPACE)
    cmake_path(GET runtime PARENT_PATH runtimes)
    add_link_options(-shared-libasan -Wl,-rpath,${runtimes})
  endif()
endif()

# Working copies in different folders share one compiler cache.
find_program(CCACHE ccache)
if(CCACHE)
  set(launcher ${CMAKE_COMMAND} -E env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1
      CCACHE_SLOPPINESS=time_macros,include_file_mtime,include_file_ctime ${CCACHE})
  set(CMAKE_C_COMPILER_LAUNCHER ${launcher})
  set(CMAKE_CXX_COMPILER_LAUNCHER ${launcher})
endif()

# Tests are linked a hundred times a day, and mold does it in no time. What gets installed keeps
# the system's linker.
find_program(MOLD mold)
if(MOLD AND CMAKE_BUILD_TYPE STREQUAL Debug)
  add_link_options(-fuse-ld=mold)
elseif(MOLD)
  set(VORL_TEST_LINKER -fuse-ld=mold)
endif()

# vorl_glob(variable pattern...): the files in the folders of the calling vorl_folder.
function(vorl_glob variable)
  set(patterns)
  foreach(folder ${arg_FOLDERS})
    list(TRANSFORM ARGN PREPEND ${folder}/ OUTPUT_VARIABLE there)
    list(APPEND patterns ${there})
  endforeach()
  file(GLOB files CONFIGURE_DEPENDS ${patterns})
  set(${variable} ${files} PARENT_SCOPE)
endfunction()

# vorl_folder(target [OUTSIDE] [FOLDERS folder...] [DEPS library...] [TEST_DEPS library...])
# OUTSIDE: not a part of libvorlclient.so.
# FOLDERS: those that make up the library, if it isn't just this one.
function(vorl_folder target)
  cmake_parse_arguments(arg "OUTSIDE" "" "FOLDERS;DEPS;TEST_DEPS" ${ARGN})
  if(NOT arg_FOLDERS)
    set(arg_FOLDERS .)
  endif()
  vorl_glob(sources *.cc *.c)
  vorl_glob(extras *_test.cc *_fuzz.cc)
  if(extras)
    list(REMOVE_ITEM sources ${extras})
  endif()
  if(sources)
    add_library(${target} STATIC ${sources})
    target_compile_options(${target} PRIVATE ${VORL_WARNINGS})
    target_include_directories(${target} PUBLIC ${CMAKE_SOURCE_DIR})
    target_link_libraries(${target} PUBLIC ${arg_DEPS} Threads::Threads)
    if(NOT arg_OUTSIDE)
      set_property(GLOBAL APPEND PROPERTY VORL_ROOMS ${target})
    endif()
  else()
    add_library(${target} INTERFACE)
    target_include_directories(${target} INTERFACE ${CMAKE_SOURCE_DIR})
    target_link_libraries(${target} INTERFACE ${arg_DEPS} Threads::Threads)
  endif()

  if(VORL_UNIT_TESTS)
    vorl_glob(tests *_test.cc)
    foreach(test ${tests})
      vorl_test(${test} DEPS ${target} ${arg_TEST_DEPS})
    endforeach()
    vorl_glob(java_tests *Test.java)
    foreach(test ${java_tests})
      vorl_java_test(${test})
    endforeach()
  endif()
  vorl_glob(fuzzers *_fuzz.cc)
  if(VORL_FUZZERS)
    foreach(fuzzer ${fuzzers})
      cmake_path(GET fuzzer STEM name)
      add_executable(${name} ${fuzzer})
      target_compile_options(${name} PRIVATE ${VORL_WARNINGS} -fsanitize=fuzzer)
      target_link_options(${name} PRIVATE -fsanitize=fuzzer -static-libsan)
      target_link_libraries(${name} PRIVATE ${target} ${arg_TEST_DEPS})
      set_property(GLOBAL APPEND PROPERTY VORL_FUZZ_TARGETS ${name})
      add_test(NAME ${name} COMMAND ${name} -max_total_time=10 -rss_limit_mb=4096 -verbosity=0)
      set_tests_properties(${name} PROPERTIES LABELS fuzz TIMEOUT 120)
    endforeach()
  endif()
endfunction()

# vorl_test(source [DEPS library...]): one program, one ctest entry.
function(vorl_test source)
  cmake_parse_arguments(arg "" "" "DEPS" ${ARGN})
  cmake_path(GET source STEM name)
  add_executable(${name} ${source})
  target_compile_options(${name} PRIVATE ${VORL_WARNINGS})
  target_link_options(${name} PRIVATE ${VORL_TEST_LINKER})
  target_link_libraries(${name} PRIVATE ${arg_DEPS} GTest::gmock GTest::gtest_main)
  add_test(NAME ${name} COMMAND ${name} --gtest_brief=1)
  set_tests_properties(${name} PROPERTIES TIMEOUT 300)
  if(name MATCHES "_mt_test$")
    set_tests_properties(${name} PROPERTIES LABELS threads ENVIRONMENT_MODIFICATION
      "TSAN_OPTIONS=string_append: suppressions='${PROJECT_SOURCE_DIR}/cmake/tsan.supp'")
    set_property(GLOBAL APPEND PROPERTY VORL_THREAD_TESTS ${name})
  endif()
endfunction()

# Groups for scripts/test: what the sanitizer and fuzzer presets need to build.
function(vorl_finish)
  foreach(group THREAD_TESTS FUZZ_TARGETS)
    get_property(members GLOBAL PROPERTY VORL_${group})
    string(TOLOWER ${group} name)
    add_custom_target(${name} DEPENDS ${members})
  endforeach()
endfunction()
