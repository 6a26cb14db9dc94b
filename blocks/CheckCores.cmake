# Fails on a mistake in block cores that compiles in silence:
#
#     cmake -P CheckCores.cmake SOURCE... HEADER...
#
# No instance can be made of a block type without a row in Registry.cpp. A static member that neither
# its file uses nor a frame asks for as Core::name is a misspelt step, `mayrun` for `mayRun`, and
# would never be called.

set(asked "")
set(sources "")
math(EXPR last "${CMAKE_ARGC} - 1")
foreach(argument RANGE 3 ${last})
    set(path ${CMAKE_ARGV${argument}})
    file(READ ${path} text)
    string(REGEX MATCHALL "(Core::|CORE_HAS\\()[A-Za-z0-9_]+" found "${text}")
    list(TRANSFORM found REPLACE ".*[:(]" "")
    list(APPEND asked ${found})
    if(path MATCHES "Block\\.cpp$")
        list(APPEND sources ${path})
    endif()
endforeach()

file(READ ${CMAKE_CURRENT_LIST_DIR}/source/framework/Registry.cpp registry)
foreach(path ${sources})
    file(READ ${path} text)
    string(REGEX REPLACE "//[^\n]*" "" text "${text}")

    string(REGEX MATCHALL "\n(constinit )?const BlockType k[A-Za-z0-9_]+" types "${text}")
    list(TRANSFORM types REPLACE ".* " "")
    foreach(type ${types})
        if(NOT registry MATCHES "&${type},")
            message(SEND_ERROR "${path}: ${type} has no row in Registry.cpp")
        endif()
    endforeach()

    string(REGEX MATCHALL "\n    static [^=({;[]*[A-Za-z0-9_]" members "${text}")
    list(TRANSFORM members REPLACE ".*[^A-Za-z0-9_]" "")
    list(REMOVE_ITEM members ${asked})
    foreach(member ${members})
        # Its definition outside the core is no use of it.
        string(REGEX REPLACE "\n[^ \n][^\n]*::${member}\\(" "" rest "${text}")
        string(REGEX MATCHALL "[^A-Za-z0-9_]${member}[^A-Za-z0-9_]" uses "${rest}")
        string(REGEX MATCHALL "${member}" uses "${uses}")
        if(uses STREQUAL member)
            message(SEND_ERROR "${path}: nothing uses or asks for ${member}")
        endif()
    endforeach()
endforeach()
