# What every module is built with, and the functions that declare one.
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)

add_library(toolkit_flags INTERFACE)
target_compile_features(toolkit_flags INTERFACE cxx_std_20)
target_include_directories(toolkit_flags INTERFACE ${PROJECT_SOURCE_DIR} ${PROJECT_SOURCE_DIR}/include)
target_link_libraries(toolkit_flags INTERFACE Threads::Threads)
target_compile_options(toolkit_flags INTERFACE
  -Wall -Wextra $<$<COMPILE_LANGUAGE:CXX>:-Wnon-virtual-dtor> -Werror
  # Locations in errors name files from the root of the tree, however the compiler was given their paths.
  -fmacro-prefix-map=${PROJECT_SOURCE_DIR}/= -fmacro-prefix-map=../=
  # g++ 12 takes the release of one owner of a counted object for that of the last.
  $<$<CXX_COMPILER_ID:GNU>:-Wno-use-after-free>)
if(TOOLKIT_SANITIZE)
  # Function-local checks only: the virtual-table check cannot follow objects across hidden symbols.
  set(sanitizers -fsanitize=address,undefined -fno-sanitize=vptr,function -fno-sanitize-recover=all)
  # All code tells the fuzz targets which way it went: without it a search finds nothing.
  target_compile_options(toolkit_flags INTERFACE ${sanitizers} -fsanitize=fuzzer-no-link
    -Wthread-safety -fno-omit-frame-pointer -g1)
  target_link_options(toolkit_flags INTERFACE ${sanitizers})
elseif(TOOLKIT_THREADS)
  target_compile_options(toolkit_flags INTERFACE -fsanitize=thread -g1)
  target_link_options(toolkit_flags INTERFACE -fsanitize=thread)
endif()

if(BUILD_TESTING)
  add_custom_target(all_tests)
  add_custom_target(thread_tests)
  add_custom_target(all_benchmarks)
endif()

# toolkit_module(Name SOURCES ... [LINKS ...] [TESTS ...] [FUZZERS ...] [SHARES_DATA])
#   LINKS        libraries that the module's own headers and sources need
#   TEST_LINKS   what only its tests need
#   TESTS        one program, Name_test
#   FUZZERS      one program a file; its kept inputs stand in the folder of the same name beside it
#   SHARES_DATA  threads share its objects: its tests also run under the thread sanitizer
# The target Name_tests builds all test programs of the module.
function(toolkit_module name)
  cmake_parse_arguments(M "SHARES_DATA" "" "SOURCES;LINKS;TESTS;TEST_LINKS;FUZZERS" ${ARGN})
  if(M_UNPARSED_ARGUMENTS)
    message(FATAL_ERROR "toolkit_module(${name}): unknown ${M_UNPARSED_ARGUMENTS}")
  endif()
  if(M_SOURCES)
    add_library(${name} STATIC EXCLUDE_FROM_ALL ${M_SOURCES})
    target_link_libraries(${name} PUBLIC toolkit_flags ${M_LINKS})
  else()
    add_library(${name} INTERFACE)
    target_link_libraries(${name} INTERFACE toolkit_flags ${M_LINKS})
  endif()
  add_library(toolkit::${name} ALIAS ${name})
  if(NOT BUILD_TESTING)
    return()
  endif()
  add_custom_target(${name}_tests)
  add_dependencies(all_tests ${name}_tests)
  set(labels ${name})
  if(M_SHARES_DATA)
    list(APPEND labels threads)
    add_dependencies(thread_tests ${name}_tests)
  endif()
  if(M_TESTS)
    add_executable(${name}_test EXCLUDE_FROM_ALL ${M_TESTS})
    target_link_libraries(${name}_test PRIVATE toolkit::${name} ${M_TEST_LINKS} GTest::gmock_main)
    toolkit_add_test(${name} ${name}_test "${labels}" ${name}_test)
  endif()
  foreach(source ${M_FUZZERS})
    toolkit_fuzzer(${name} ${source} "${labels}" ${M_TEST_LINKS})
  endforeach()
endfunction()

function(toolkit_add_test module program labels)
  add_dependencies(${module}_tests ${program})
  add_test(NAME ${program} COMMAND ${ARGN})
  set_tests_properties(${program} PROPERTIES LABELS "${labels}" TIMEOUT 900)
endfunction()

# With clang's sanitizers the program is a real fuzzer; elsewhere it only runs its kept inputs.
function(toolkit_fuzzer module source labels)
  get_filename_component(name ${source} NAME_WE)
  if(TOOLKIT_SANITIZE)
    add_executable(${name} EXCLUDE_FROM_ALL ${source})
    target_link_options(${name} PRIVATE -fsanitize=fuzzer)
  else()
    add_executable(${name} EXCLUDE_FROM_ALL ${source} ${PROJECT_SOURCE_DIR}/Testing/RunKeptInputs.cpp)
  endif()
  target_link_libraries(${name} PRIVATE toolkit::${module} ${ARGN})
  cmake_path(REMOVE_EXTENSION source OUTPUT_VARIABLE folder)
  file(GLOB inputs CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/${folder}/*)
  if(NOT inputs)
    message(FATAL_ERROR "${name} has no kept inputs in a folder of its name")
  endif()
  toolkit_add_test(${module} ${name} "${labels}" ${name} ${inputs})
endfunction()

# toolkit_example(name SOURCES ... [LINKS ...]): a host as anyone would write one, which ./play builds by that name.
# It sees the public headers and the shared library, and nothing else of the tree.
function(toolkit_example name)
  cmake_parse_arguments(E "" "" "SOURCES;LINKS" ${ARGN})
  add_executable(${name} EXCLUDE_FROM_ALL ${E_SOURCES})
  target_compile_options(${name} PRIVATE -Wall -Wextra -Werror)
  target_link_libraries(${name} PRIVATE Ostrakit::Ostrakit ${E_LINKS})
endfunction()

# toolkit_search_engine(name SOURCES ... [LINKS ...]): the plug-in name.so, built beside the shared library.
function(toolkit_search_engine name)
  cmake_parse_arguments(S "" "" "SOURCES;LINKS" ${ARGN})
  add_library(${name} MODULE EXCLUDE_FROM_ALL ${S_SOURCES})
  set_target_properties(${name} PROPERTIES PREFIX "" LIBRARY_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/Toolkits/Entry)
  target_link_libraries(${name} PRIVATE toolkit_flags ${S_LINKS})
endfunction()

# toolkit_uses_search_engines(program engine...): a program that links the loader itself looks for engines in its own
# folder. Does nothing if the program is not being built.
function(toolkit_uses_search_engines program)
  if(NOT TARGET ${program})
    return()
  endif()
  add_dependencies(${program} ${ARGN})
  foreach(engine ${ARGN})
    file(CREATE_LINK ${PROJECT_BINARY_DIR}/Toolkits/Entry/${engine}.so ${CMAKE_CURRENT_BINARY_DIR}/${engine}.so SYMBOLIC)
  endforeach()
endfunction()

# toolkit_benchmark(Name SOURCES ... LINKS ...): the program measure_Name, which ./measure runs.
function(toolkit_benchmark name)
  cmake_parse_arguments(B "" "" "SOURCES;LINKS" ${ARGN})
  add_executable(measure_${name} EXCLUDE_FROM_ALL ${B_SOURCES})
  target_link_libraries(measure_${name} PRIVATE toolkit_flags ${B_LINKS})
  add_dependencies(all_benchmarks measure_${name})
endfunction()
