# How every target of the project is built.

include(GNUInstallDirs)

option(SALVADEX_GROUP_SOURCES "Compile large libraries in groups of sources: quick from nothing, slower after a change" OFF)

set(SALVADEX_ROOT ${PROJECT_SOURCE_DIR})

function(salvadex_compile_options target)
  target_compile_features(${target} PUBLIC cxx_std_20)
  set_target_properties(${target} PROPERTIES CXX_EXTENSIONS OFF)
  target_compile_options(${target} PRIVATE
    -Wall -Wextra -Wpedantic -Wshadow=local -Wnon-virtual-dtor -Woverloaded-virtual -Wno-missing-field-initializers)
  # gcc moves unlikely code apart, and leaves functions without any there. lld has one entry for each address to unwind
  # from, and may take that of the empty one: an exception from the next function would end the program.
  target_compile_options(${target} PRIVATE $<$<CXX_COMPILER_ID:GNU>:-fno-reorder-blocks-and-partition>)
  if(CMAKE_CXX_COMPILER_ID STREQUAL "Clang")
    # clang spells the local form of -Wshadow without "=local".
    get_target_property(options ${target} COMPILE_OPTIONS)
    list(REMOVE_ITEM options -Wshadow=local)
    set_target_properties(${target} PROPERTIES COMPILE_OPTIONS "${options}")
  endif()
  if(SALVADEX_SANITIZE)
    # What the sanitizers add to the code makes gcc see uninitialised values where there are none.
    target_compile_options(${target} PRIVATE
      -fsanitize=address,undefined -fno-sanitize-recover=all -fno-omit-frame-pointer
      $<$<CXX_COMPILER_ID:GNU>:-Wno-maybe-uninitialized>)
    target_link_options(${target} PUBLIC -fsanitize=address,undefined)
  endif()
  if(SALVADEX_FUZZ)
    target_compile_options(${target} PRIVATE -fsanitize=fuzzer-no-link -DFUZZING_BUILD_MODE_UNSAFE_FOR_PRODUCTION)
  endif()
endfunction()

# salvadex_library(NAME [GROUPED] [FOLDERS folders...] DEPENDS libraries...): the static library salvadex_NAME, made of
# all sources in the given folders, by default this one. Those of a GROUPED one may be compiled together, so what one of
# them names for itself has another name in the others.
function(salvadex_library name)
  cmake_parse_arguments(ARG "GROUPED" "" "FOLDERS;DEPENDS" ${ARGN})
  if(NOT ARG_FOLDERS)
    set(ARG_FOLDERS .)
  endif()
  list(TRANSFORM ARG_FOLDERS PREPEND ${CMAKE_CURRENT_SOURCE_DIR}/)
  set(patterns ${ARG_FOLDERS})
  list(TRANSFORM patterns APPEND /*.cpp)
  set(headers ${ARG_FOLDERS})
  list(TRANSFORM headers APPEND /*.h)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${patterns} ${headers})
  if(NOT sources)
    add_library(salvadex_${name} INTERFACE)
    target_link_libraries(salvadex_${name} INTERFACE ${ARG_DEPENDS})
    return()
  endif()
  add_library(salvadex_${name} STATIC ${sources})
  salvadex_compile_options(salvadex_${name})
  target_include_directories(salvadex_${name} PUBLIC ${SALVADEX_ROOT}/src)
  target_link_libraries(salvadex_${name} PUBLIC ${ARG_DEPENDS})
  target_precompile_headers(salvadex_${name} PRIVATE ${SALVADEX_ROOT}/cmake/precompiled.h)
  if(ARG_GROUPED AND SALVADEX_GROUP_SOURCES)
    set_target_properties(salvadex_${name} PROPERTIES UNITY_BUILD ON UNITY_BUILD_BATCH_SIZE 8)
    # A group is taken for a header that many sources include.
    target_compile_options(salvadex_${name} PRIVATE $<$<CXX_COMPILER_ID:GNU>:-Wno-subobject-linkage>)
  endif()
endfunction()

# salvadex_tests(NAME DEPENDS libraries...): the tests in this folder, as one program.
function(salvadex_tests name)
  cmake_parse_arguments(ARG "" "" "DEPENDS" ${ARGN})
  file(GLOB sources CONFIGURE_DEPENDS *.cpp *.h)
  if(NOT sources)
    return()
  endif()
  add_executable(${name}_tests ${sources})
  salvadex_compile_options(${name}_tests)
  # Optimising the expectations of the tests would take three quarters of the whole build. What they test is optimised.
  target_compile_options(${name}_tests PRIVATE "$<IF:$<CXX_COMPILER_ID:GNU>,-Og;-Wno-maybe-uninitialized,-O0>")
  target_include_directories(${name}_tests PRIVATE ${SALVADEX_ROOT}/tests)
  target_link_libraries(${name}_tests PRIVATE ${ARG_DEPENDS} GTest::gmock GTest::gtest_main)
  target_precompile_headers(${name}_tests PRIVATE ${SALVADEX_ROOT}/cmake/precompiled.h <gmock/gmock.h> <gtest/gtest.h>)
  gtest_discover_tests(${name}_tests DISCOVERY_MODE PRE_TEST PROPERTIES TIMEOUT 900 ENVIRONMENT "SALVADEX_DISKS=")
endfunction()

# salvadex_embed_files(TARGET folder): compiles all files below the folder into every program that links the target.
# Common::readWholeFile gives them back.
function(salvadex_embed_files target folder)
  get_filename_component(folder ${folder} ABSOLUTE)
  file(GLOB_RECURSE names CONFIGURE_DEPENDS RELATIVE ${folder} ${folder}/*)
  set(object ${CMAKE_CURRENT_BINARY_DIR}/${target}_files.o)
  set(symbol files_of_${target})

  set(assembly ".globl ${symbol}\n.section .rodata\n${symbol}: .byte 0\n")
  foreach(name IN LISTS names)
    string(APPEND assembly
      ".section .rodata\n1: .string \"${name}\"\n2: .incbin \"${folder}/${name}\"\n3:\n"
      ".section embedded_files,\"aw\"\n.quad 1b, 2b, 3b\n")
  endforeach()
  string(APPEND assembly ".section .note.GNU-stack,\"\",%progbits\n")
  file(CONFIGURE OUTPUT ${object}.s CONTENT "${assembly}" @ONLY)

  list(TRANSFORM names PREPEND ${folder}/)
  add_custom_command(
    OUTPUT ${object}
    COMMAND ${CMAKE_CXX_COMPILER} -c ${object}.s -o ${object}
    DEPENDS ${object}.s ${names}
    VERBATIM)
  target_sources(${target} PRIVATE ${object})
  # Nothing refers to the files by name, so the linker would leave the object in its library.
  target_link_options(${target} INTERFACE LINKER:--undefined=${symbol})
endfunction()
