# What the build refuses beyond the compiler's errors. Called when all targets are known.

# Sets `result` to the subsystems that `subsystem` stands on, directly or not. A circle is an error.
function(qkrm_below subsystem way result)
    if(subsystem IN_LIST way)
        list(JOIN way " -> " way)
        message(FATAL_ERROR "Calls go down, but subsystems use each other: ${way} -> ${subsystem}")
    endif()
    get_property(subsystems GLOBAL PROPERTY QKRM_SUBSYSTEMS)
    get_target_property(used ${subsystem} LINK_LIBRARIES)
    list(APPEND way ${subsystem})
    set(all "")
    foreach(lower IN LISTS used)
        if(lower IN_LIST subsystems)
            qkrm_below(${lower} "${way}" further)
            list(APPEND all ${lower} ${further})
        endif()
    endforeach()
    list(REMOVE_DUPLICATES all)
    set(${result} ${all} PARENT_SCOPE)
endfunction()

# The target `layers`: no subsystem calls one that it does not stand on, and no two define one name.
function(qkrm_check_layers)
    get_property(subsystems GLOBAL PROPERTY QKRM_SUBSYSTEMS)
    foreach(subsystem ${subsystems})
        qkrm_below(${subsystem} "" below)
        list(JOIN below "," below)
        list(APPEND arguments ${subsystem} $<TARGET_FILE:${subsystem}> ,${below},)
    endforeach()
    set(script ${CMAKE_CURRENT_FUNCTION_LIST_DIR}/layers.sh)
    add_custom_command(OUTPUT layers.checked DEPENDS ${subsystems} ${script} VERBATIM
                       COMMAND ${script} ${arguments}
                       COMMAND ${CMAKE_COMMAND} -E touch layers.checked
                       COMMENT "Checking that calls go down")
    add_custom_target(layers ALL DEPENDS layers.checked)
endfunction()

# Sets `result` to the sources of all targets in the directory and below it.
function(qkrm_sources_below directory result)
    set(all "")
    get_directory_property(targets DIRECTORY ${directory} BUILDSYSTEM_TARGETS)
    foreach(target ${targets})
        get_target_property(sources ${target} SOURCES)
        foreach(source ${sources})
            cmake_path(ABSOLUTE_PATH source BASE_DIRECTORY ${directory} NORMALIZE)
            list(APPEND all ${source})
        endforeach()
    endforeach()
    get_directory_property(folders DIRECTORY ${directory} SUBDIRECTORIES)
    foreach(folder ${folders})
        qkrm_sources_below(${folder} further)
        list(APPEND all ${further})
    endforeach()
    set(${result} ${all} PARENT_SCOPE)
endfunction()

# The target `forgotten_tests` exists, and fails, while a test file is in no target.
function(qkrm_check_test_files)
    get_directory_property(folders SUBDIRECTORIES)
    list(TRANSFORM folders APPEND /*Test.cpp)
    file(GLOB_RECURSE forgotten CONFIGURE_DEPENDS ${folders})
    qkrm_sources_below(${PROJECT_SOURCE_DIR} built)
    list(REMOVE_ITEM forgotten ${built})
    if(forgotten)
        add_custom_target(forgotten_tests ALL
                          COMMAND ${CMAKE_COMMAND} -E echo "error: in no target:" ${forgotten}
                          COMMAND ${CMAKE_COMMAND} -E false)
    endif()
endfunction()
