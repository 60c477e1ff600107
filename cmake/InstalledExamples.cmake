# Builds the examples against the installed library:
#
#     cmake -S examples -B build && cmake --build build
cmake_minimum_required(VERSION 3.25)
project(OstrakitExamples C CXX)
if(NOT CMAKE_BUILD_TYPE)
  set(CMAKE_BUILD_TYPE Release)
endif()
find_package(Ostrakit REQUIRED)
find_package(SQLite3)
find_package(PkgConfig)
if(PkgConfig_FOUND)
  pkg_check_modules(SDL2 IMPORTED_TARGET sdl2)
endif()
set(BUILD_TESTING OFF)

# What the examples' own files use.
add_library(toolkit_flags INTERFACE)
target_compile_features(toolkit_flags INTERFACE cxx_std_20)
target_include_directories(toolkit_flags INTERFACE
  $<TARGET_PROPERTY:Ostrakit::Ostrakit,INTERFACE_INCLUDE_DIRECTORIES>)
function(toolkit_example name)
  cmake_parse_arguments(E "" "" "SOURCES;LINKS" ${ARGN})
  add_executable(${name} ${E_SOURCES})
  target_link_libraries(${name} PRIVATE Ostrakit::Ostrakit ${E_LINKS})
endfunction()
# Copy the engine to the folder of libOstrakit.so to use it.
function(toolkit_search_engine name)
  cmake_parse_arguments(S "" "" "SOURCES;LINKS" ${ARGN})
  add_library(${name} MODULE ${S_SOURCES})
  set_target_properties(${name} PROPERTIES PREFIX "")
  target_link_libraries(${name} PRIVATE toolkit_flags ${S_LINKS})
endfunction()

file(GLOB examples RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} */CMakeLists.txt)
foreach(example ${examples})
  get_filename_component(folder ${example} DIRECTORY)
  add_subdirectory(${folder} examples/${folder})  # Where the pages expect the programs.
endforeach()
