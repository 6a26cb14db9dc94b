# How a subsystem and its tests are declared.

include(GoogleTest)

set(QKRM_HANG 900) # s after which a test counts as hanging; on a crowded machine one takes minutes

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
    # A table that nobody registers is an unused constant.
    target_compile_options(${name} PRIVATE -Wunused-const-variable=1)
    set_property(GLOBAL APPEND PROPERTY QKRM_SUBSYSTEMS ${name})
    if(NOT QKRM_SANITIZE)
        target_compile_options(${name} PRIVATE -g2 $<$<CONFIG:Release>:-fno-var-tracking>)
    endif()
endfunction()

# qkrm_fingerprint(PROGRAM)
# Tells the program the layout of its battery-backed memory, from the types in the subsystems' debug
# information. A build with sanitizers spares itself those.
function(qkrm_fingerprint program)
    if(NOT QKRM_SANITIZE)
        add_custom_command(TARGET ${program} POST_BUILD VERBATIM
                           COMMAND kept-layout $<TARGET_FILE:${program}>)
        set_property(TARGET ${program} APPEND PROPERTY LINK_DEPENDS $<TARGET_FILE:kept-layout>)
    endif()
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
    target_compile_options(${name} PRIVATE -O0) # halves the time that their macros take to compile
    # The standard library comes first: a copy of one of its functions, from the midst of a subsystem,
    # would bring along what the test replaces.
    target_link_libraries(${name} PRIVATE stdc++ ${ARG_USES} firmware_test GTest::gtest)
    foreach(program ${ARG_STARTS})
        string(TOUPPER ${program} macro)
        target_compile_definitions(${name} PRIVATE ${macro}="$<TARGET_FILE:${program}>")
        add_dependencies(${name} ${program})
    endforeach()
    gtest_discover_tests(${name} DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60
                         PROPERTIES TIMEOUT ${QKRM_HANG})
endfunction()

# qkrm_started_program(NAME SOURCES file... [USES subsystem...])
# A program for tests to start. It has a main() of its own, and the headers of tests/support.
function(qkrm_started_program name)
    cmake_parse_arguments(ARG "" "" "SOURCES;USES" ${ARGN})
    add_executable(${name} EXCLUDE_FROM_ALL ${ARG_SOURCES})
    target_include_directories(${name} PRIVATE ${PROJECT_SOURCE_DIR}/tests/support)
    target_link_libraries(${name} PRIVATE ${ARG_USES})
endfunction()

# qkrm_python_tests(NAME VARIABLE=value...)
# One case for each test method in the files test_*.py beside the caller, with that environment.
function(qkrm_python_tests name)
    find_program(PYTHON python3 HINTS /usr/bin REQUIRED)
    file(GLOB files CONFIGURE_DEPENDS test_*.py)
    set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${files})
    foreach(file ${files})
        get_filename_component(group ${file} NAME_WE)
        file(STRINGS ${file} main REGEX "unittest.main\\(")
        if(NOT main)
            message(FATAL_ERROR "${file} would pass without running: it never calls unittest.main()")
        endif()
        file(STRINGS ${file} cases REGEX "^    def test_")
        foreach(case ${cases})
            string(REGEX REPLACE "^    def (test_[a-z0-9_]+).*" "\\1" case ${case})
            add_test(NAME ${name}.${group}.${case} COMMAND ${PYTHON} ${file} -k ${case})
            set_tests_properties(${name}.${group}.${case} PROPERTIES
                                 ENVIRONMENT "${ARGN};PYTHONDONTWRITEBYTECODE=1" TIMEOUT ${QKRM_HANG})
        endforeach()
    endforeach()
endfunction()
