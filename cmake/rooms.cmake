include(GoogleTest)

# Precompiled headers are made once and reused by every room and every test program. Only `base` never waits.
file(CONFIGURE OUTPUT "${CMAKE_BINARY_DIR}/pch/empty.cpp" CONTENT "")
# Headers and compilers from packages carry old dates, so only this tells the build that there are new ones.
execute_process(COMMAND dpkg-query -W *-dev clang-* OUTPUT_VARIABLE packages ERROR_QUIET)
string(SHA256 packages "${packages}")
file(CONFIGURE OUTPUT "${CMAKE_BINARY_DIR}/pch/packages.hpp" CONTENT "// @packages@\n")
file(GLOB list_of_packages /var/lib/dpkg/status)
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${list_of_packages})
function(zelto_precompile name)
  add_library(${name} OBJECT "${CMAKE_BINARY_DIR}/pch/empty.cpp")
  target_precompile_headers(${name} PRIVATE "${CMAKE_BINARY_DIR}/pch/packages.hpp" ${ARGN})
  target_link_libraries(${name} PRIVATE fmt::fmt GTest::gmock GTest::gtest)
endfunction()
set(headers "${CMAKE_SOURCE_DIR}/cmake/precompiled.hpp")
set(waiting_headers "${CMAKE_SOURCE_DIR}/cmake/precompiled_waiting.hpp")
zelto_precompile(zelto_pch ${headers})
zelto_precompile(zelto_test_pch ${headers} <gmock/gmock.h> <gtest/gtest.h>)
zelto_precompile(zelto_waiting_pch ${waiting_headers})
zelto_precompile(zelto_waiting_test_pch ${waiting_headers} <gmock/gmock.h> <gtest/gtest.h>)

# zelto_room(<name> [USES room...] [LIBRARIES target...] [TEST_LIBRARIES target...])
#
# One library `zelto_<name>` from every source below the folder. Files that end in `_test.cpp` make the program
# `zelto_<name>_test`, each `x_fuzz.cpp` a fuzz target `<name>_x_fuzz`.
function(zelto_room name)
  cmake_parse_arguments(room "" "" "USES;LIBRARIES;TEST_LIBRARIES" ${ARGN})
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS "${CMAKE_CURRENT_SOURCE_DIR}/*.cpp")
  set(tests ${sources})
  set(fuzzers ${sources})
  list(FILTER sources EXCLUDE REGEX "_(test|fuzz|main)\\.cpp$")
  list(FILTER tests INCLUDE REGEX "_test\\.cpp$")
  list(FILTER fuzzers INCLUDE REGEX "_fuzz\\.cpp$")

  set(kind waiting_)
  if(name STREQUAL base)
    set(kind "")
  endif()

  add_library(zelto_${name} STATIC ${sources})
  target_include_directories(zelto_${name} PUBLIC "${CMAKE_SOURCE_DIR}/src")
  # Threads go on while the process ends, so nothing static may be taken from them: mark it `[[clang::no_destroy]]`.
  target_compile_options(zelto_${name} PRIVATE -Wexit-time-destructors)
  list(TRANSFORM room_USES PREPEND zelto_)
  target_link_libraries(zelto_${name} PUBLIC ${room_USES} ${room_LIBRARIES} fmt::fmt Threads::Threads)
  target_precompile_headers(zelto_${name} REUSE_FROM zelto_${kind}pch)

  if(tests AND BUILD_TESTING)
    add_executable(zelto_${name}_test ${tests})
    target_link_libraries(zelto_${name}_test PRIVATE zelto_${name} ${room_TEST_LIBRARIES} GTest::gmock GTest::gtest_main)
    target_precompile_headers(zelto_${name}_test REUSE_FROM zelto_${kind}test_pch)
    gtest_discover_tests(zelto_${name}_test TEST_PREFIX "${name}." DISCOVERY_MODE PRE_TEST
                         PROPERTIES TIMEOUT 120 LABELS ${name})
  endif()

  if(ZELTO_FUZZ)
    foreach(source IN LISTS fuzzers)
      get_filename_component(target "${source}" NAME_WE)
      zelto_fuzz_target(${name}_${target} ${source} zelto_${name} ${room_TEST_LIBRARIES})
    endforeach()
  endif()
endfunction()

# Each fuzz target also runs for a few seconds as a test.
function(zelto_fuzz_target target source)
  add_executable(${target} ${source})
  target_link_libraries(${target} PRIVATE ${ARGN})
  target_link_options(${target} PRIVATE -fsanitize=fuzzer)
  add_test(NAME fuzz.${target} COMMAND ${target} -max_total_time=3 -max_len=16384 -timeout=5 -print_final_stats=0)
  set_tests_properties(fuzz.${target} PROPERTIES TIMEOUT 60 LABELS fuzz)
endfunction()
