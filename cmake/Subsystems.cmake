# How a subsystem, its tests and its benchmarks are declared.

include(GoogleTest)

# qkrm_subsystem(NAME SOURCES file... [USES subsystem...])
# A static library whose public headers lie in the folder include/ beside the caller.
function(qkrm_subsystem name)
    cmake_parse_arguments(ARG "" "" "SOURCES;USES" ${ARGN})
    add_library(${name} STATIC ${ARG_SOURCES})
    target_include_directories(${name} PUBLIC include PRIVATE source)
    target_link_libraries(${name} PUBLIC ${ARG_USES})
endfunction()

# qkrm_test(NAME SOURCES file... [USES subsystem...])
# GoogleTest cases that run as firmware, in jumping time, one process for each case.
function(qkrm_test name)
    cmake_parse_arguments(ARG "" "" "SOURCES;USES" ${ARGN})
    add_executable(${name} ${ARG_SOURCES})
    if(NOT BUILD_TESTING)
        set_target_properties(${name} PROPERTIES EXCLUDE_FROM_ALL TRUE)
    endif()
    target_link_libraries(${name} PRIVATE ${ARG_USES} firmware_test GTest::gtest)
    gtest_discover_tests(${name} DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60
                         PROPERTIES TIMEOUT 120)
endfunction()
