# How a subsystem, its tests and its benchmarks are declared.

include(GoogleTest)

# qkrm_subsystem(NAME [SOURCES file...] [USES subsystem...])
# A static library whose public headers lie in the folder include/ beside the caller. Its sources
# are all that lie under source/, unless they are named.
function(qkrm_subsystem name)
    cmake_parse_arguments(ARG "" "" "SOURCES;USES" ${ARGN})
    if(NOT ARG_SOURCES)
        file(GLOB_RECURSE ARG_SOURCES CONFIGURE_DEPENDS source/*.cpp)
    endif()
    add_library(${name} STATIC ${ARG_SOURCES})
    target_include_directories(${name} PUBLIC include PRIVATE source)
    target_link_libraries(${name} PUBLIC ${ARG_USES})
endfunction()

# qkrm_test(NAME SOURCES file... [USES subsystem...] [STARTS program...])
# GoogleTest cases that run as firmware, in jumping time, one process for each case. The path of a
# program that they start is a macro: the program's name in capitals.
function(qkrm_test name)
    cmake_parse_arguments(ARG "" "" "SOURCES;USES;STARTS" ${ARGN})
    add_executable(${name} ${ARG_SOURCES})
    if(NOT BUILD_TESTING)
        set_target_properties(${name} PROPERTIES EXCLUDE_FROM_ALL TRUE)
    endif()
    target_link_libraries(${name} PRIVATE ${ARG_USES} firmware_test GTest::gtest)
    foreach(program ${ARG_STARTS})
        string(TOUPPER ${program} macro)
        target_compile_definitions(${name} PRIVATE ${macro}="$<TARGET_FILE:${program}>")
        add_dependencies(${name} ${program})
    endforeach()
    gtest_discover_tests(${name} DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60
                         PROPERTIES TIMEOUT 120)
endfunction()

# qkrm_started_program(NAME SOURCES file... [USES subsystem...])
# A program for tests to start. It has a main() of its own, and the headers of tests/support.
function(qkrm_started_program name)
    cmake_parse_arguments(ARG "" "" "SOURCES;USES" ${ARGN})
    add_executable(${name} EXCLUDE_FROM_ALL ${ARG_SOURCES})
    target_include_directories(${name} PRIVATE ${PROJECT_SOURCE_DIR}/tests/support)
    target_link_libraries(${name} PRIVATE ${ARG_USES})
endfunction()
