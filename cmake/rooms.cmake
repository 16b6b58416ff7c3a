include(GoogleTest)

# Precompiled headers are made once and reused by every room and every test program.
file(WRITE "${CMAKE_BINARY_DIR}/pch/empty.cpp" "")
add_library(zelto_pch OBJECT "${CMAKE_BINARY_DIR}/pch/empty.cpp")
target_precompile_headers(zelto_pch PRIVATE "${CMAKE_SOURCE_DIR}/cmake/precompiled.hpp")
target_link_libraries(zelto_pch PRIVATE fmt::fmt)
add_library(zelto_test_pch OBJECT "${CMAKE_BINARY_DIR}/pch/empty.cpp")
target_precompile_headers(zelto_test_pch PRIVATE "${CMAKE_SOURCE_DIR}/cmake/precompiled.hpp" <gmock/gmock.h> <gtest/gtest.h>)
target_link_libraries(zelto_test_pch PRIVATE fmt::fmt GTest::gmock GTest::gtest)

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

  add_library(zelto_${name} STATIC ${sources})
  target_include_directories(zelto_${name} PUBLIC "${CMAKE_SOURCE_DIR}/src")
  list(TRANSFORM room_USES PREPEND zelto_)
  target_link_libraries(zelto_${name} PUBLIC ${room_USES} ${room_LIBRARIES} fmt::fmt Threads::Threads)
  target_precompile_headers(zelto_${name} REUSE_FROM zelto_pch)

  if(tests AND BUILD_TESTING)
    add_executable(zelto_${name}_test ${tests})
    target_link_libraries(zelto_${name}_test PRIVATE zelto_${name} ${room_TEST_LIBRARIES} GTest::gmock GTest::gtest_main)
    target_precompile_headers(zelto_${name}_test REUSE_FROM zelto_test_pch)
    gtest_discover_tests(zelto_${name}_test TEST_PREFIX "${name}." DISCOVERY_MODE PRE_TEST
                         PROPERTIES TIMEOUT 120 LABELS ${name})
  endif()

  if(ZELTO_FUZZ)
    foreach(source IN LISTS fuzzers)
      get_filename_component(target "${source}" NAME_WE)
      zelto_fuzz_target(${name}_${target} ${source} zelto_${name})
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
