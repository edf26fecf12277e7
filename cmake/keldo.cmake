# What every library, program, test and benchmark of this tree is built with.

find_program(CCACHE ccache)
if(CCACHE)
    set(CMAKE_CXX_COMPILER_LAUNCHER ${CCACHE})
endif()
find_program(MOLD mold)
if(MOLD)
    add_link_options(-fuse-ld=mold)
endif()

include_directories(${CMAKE_SOURCE_DIR}/src)
add_compile_options(-Wall -Wextra -Wpedantic -Wshadow -Wnon-virtual-dtor)
if(CMAKE_CXX_COMPILER_ID STREQUAL GNU)
    # g++ 12 warns of these without cause once it has inlined std::expected, std::string and std::vector.
    add_compile_options(-Wno-maybe-uninitialized -Wno-restrict -Wno-stringop-overflow -Wno-stringop-overread
                        -Wno-array-bounds -Wno-free-nonheap-object)
else()
    add_compile_options(-Wno-c2y-extensions) # for __COUNTER__, which every compiler has
endif()
# These programs read what strangers send, with secrets in the same memory. So the checks of the C++ library stay on.
add_compile_definitions(_GLIBCXX_ASSERTIONS)
if(KELDO_SANITIZE)
    add_compile_options(-O1 -g1 -fno-omit-frame-pointer -fsanitize=address,undefined -fno-sanitize-recover=all)
    add_link_options(-fsanitize=address,undefined)
    add_compile_definitions(KELDO_SANITIZED)
else()
    add_compile_options(-fstack-protector-strong $<$<CONFIG:Release>:-D_FORTIFY_SOURCE=3>)
    add_link_options(-Wl,-z,relro,-z,now)
endif()
if(KELDO_FUZZ)
    add_compile_options(-fsanitize=fuzzer-no-link)
endif()

# keldo_library(NAME LIBRARY...): the library of this folder, made of all its sources, calling the libraries named.
function(keldo_library name)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS *.cpp)
    list(FILTER sources EXCLUDE REGEX "/main\\.cpp$")
    add_library(${name} STATIC ${sources})
    target_link_libraries(${name} PUBLIC ${ARGN})
endfunction()

# keldo_program(NAME LIBRARY...): the program whose main.cpp stands in this folder.
function(keldo_program name)
    add_executable(${name} main.cpp)
    target_link_libraries(${name} PRIVATE ${ARGN})
endfunction()

# keldo_data(LIBRARY FILE...): puts files of data/ into a library. "data/NAME.h" declares data::NAME, the text of the file
# NAME.EXTENSION. It lies among the program's constants, and only what is read of it is ever loaded.
function(keldo_data library)
    set(folder ${CMAKE_CURRENT_BINARY_DIR}/embedded)
    target_include_directories(${library} PUBLIC ${folder})
    foreach(file IN LISTS ARGN)
        cmake_path(GET file STEM name)
        set(path ${CMAKE_SOURCE_DIR}/data/${file})
        file(SIZE ${path} size)
        set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${path})
        file(CONFIGURE OUTPUT ${folder}/data/${name}.h @ONLY CONTENT [[
#pragma once

#include <string_view>

extern "C" const char data_@name@[];

namespace data
{
inline constexpr std::string_view @name@{data_@name@, @size@};
}
]])
        file(CONFIGURE OUTPUT ${folder}/${name}.cpp @ONLY CONTENT [[
__asm__(".pushsection .rodata\n.global data_@name@\ndata_@name@:\n.incbin \"@path@\"\n.popsection");
]])
        set_property(SOURCE ${folder}/${name}.cpp PROPERTY OBJECT_DEPENDS ${path})
        target_sources(${library} PRIVATE ${folder}/${name}.cpp)
    endforeach()
endfunction()

# keldo_data_folder(LIBRARY FOLDER): the same for all JSON documents of a folder of data/. "data/FOLDER.h" declares
# data::FOLDER, their names and texts.
function(keldo_data_folder library folder)
    file(GLOB files CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR}/data ${CMAKE_SOURCE_DIR}/data/${folder}/*.json)
    keldo_data(${library} ${files})
    foreach(file IN LISTS files)
        cmake_path(GET file STEM name)
        string(APPEND includes "#include \"data/${name}.h\"\n")
        string(APPEND rows "    {\"${name}\", ${name}},\n")
    endforeach()
    file(CONFIGURE OUTPUT ${CMAKE_CURRENT_BINARY_DIR}/embedded/data/${folder}.h @ONLY CONTENT [[
#pragma once

@includes@
#include <string_view>

namespace data
{
inline constexpr struct {
    std::string_view name;
    std::string_view text;
} @folder@[] = {
@rows@};
}
]])
endfunction()
