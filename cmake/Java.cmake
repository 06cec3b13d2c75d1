# Java programs load libvorlclient.so too. NameTest.java beside the code is a
# test: one program, run as it stands, with the virtual machine checking what
# native methods do. Any warning of its fails the test. It has an install root of
# its own and no tickets. A FullHeapTest has a small heap, which is full as soon as
# no byte is left: threads keep none for themselves. A LargeHeapTest has 1 GB,
# whatever the machine has.
#
# The platform's own classes lie in testing/java/, as far as tests need them. The
# target java_programs builds all that such a program needs, and then
#
#   VORL_HOME=FOLDER java @BUILD/java.args Program.java
#
# runs it: with those classes, the library, and the system properties vorl.standin (the
# program), vorl.buildVersion and vorl.patchVersion (the texts for OpenClient2).
set(JAVA_ARGS ${CMAKE_BINARY_DIR}/java.args)

# The JDK whose compiler is in the path.
find_program(JAVAC javac REQUIRED)
file(REAL_PATH ${JAVAC} javac)
cmake_path(GET javac PARENT_PATH JAVA_BIN)
add_library(jni INTERFACE)
target_include_directories(jni SYSTEM INTERFACE ${JAVA_BIN}/../include ${JAVA_BIN}/../include/linux)

# A library with the address sanitizer needs it loaded first, and it must leave
# the signals to the virtual machine.
if("${CMAKE_BUILD_TYPE} ${CMAKE_CXX_FLAGS_DEBUG}" MATCHES "Debug .*address")
  set(runtime libasan.so)
  if(CMAKE_CXX_COMPILER_ID STREQUAL Clang)
    set(runtime libclang_rt.asan-${CMAKE_SYSTEM_PROCESSOR}.so)
  endif()
  execute_process(COMMAND ${CMAKE_CXX_COMPILER} -print-file-name=${runtime}
                  OUTPUT_VARIABLE libasan OUTPUT_STRIP_TRAILING_WHITESPACE)
  set(JAVA_ENVIRONMENT LD_PRELOAD=${libasan}
      ASAN_OPTIONS=detect_leaks=0:handle_segv=0:handle_sigbus=0:handle_sigfpe=0:handle_sigill=0)
endif()

function(vorl_java_test source)
  cmake_path(GET source STEM name)
  cmake_path(ABSOLUTE_PATH source)
  set(heap)
  if(name MATCHES "FullHeapTest$")
    set(heap -Xmx64m -XX:+UseSerialGC -XX:-UseTLAB)
  elseif(name MATCHES "LargeHeapTest$")
    set(heap -Xmx1g)
  endif()
  add_test(NAME ${name} COMMAND ${JAVA_BIN}/java -Xcheck:jni ${heap} @${JAVA_ARGS} ${source})
  set(root ${CMAKE_CURRENT_BINARY_DIR}/${name}.root)
  set_tests_properties(${name} PROPERTIES TIMEOUT 300
                       ENVIRONMENT "VORL_HOME=${root};VORL_TICKETFILE_LOCATION=${root}/ticket;${JAVA_ENVIRONMENT}"
                       FAIL_REGULAR_EXPRESSION "[Ww]arning|WARNING|FATAL ERROR")
endfunction()
