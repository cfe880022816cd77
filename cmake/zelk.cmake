# The build's vocabulary: how a folder adds its sources, tests and benchmarks.
#
#   zelk_sources(a.cpp ...)          into the kernel library
#   zelk_width_sources(a.cpp ...)    into it twice, for 32-bit and for 64-bit indices
#   zelk_test(NAME a.cpp ...)        a test program, run by CTest
#   zelk_width_test(NAME a.cpp ...)  the same for both index widths: NAME_i4 and NAME_i8
#   zelk_bench(NAME a.cpp ...)       a benchmark program

option(ZELK_SANITIZE "Build with the address and undefined-behaviour sanitizers" OFF)
option(ZELK_BENCH "Build the benchmark programs" ON)
option(ZELK_WERROR "Treat warnings as errors" OFF)

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS ON)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_C_VISIBILITY_PRESET hidden)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)

# One cache for all clones and worktrees: paths count from the project's folder.
find_program(ZELK_CCACHE ccache)
if(ZELK_CCACHE)
  set(CMAKE_CXX_COMPILER_LAUNCHER ${CMAKE_COMMAND} -E env CCACHE_BASEDIR=${PROJECT_SOURCE_DIR} CCACHE_NOHASHDIR=1
                                  CCACHE_ABSSTDERR=1 ${ZELK_CCACHE})
endif()

# Libraries and programs share one folder: the kernel library looks for the core library beside itself.
set(ZELK_BIN ${CMAKE_BINARY_DIR}/bin)
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${ZELK_BIN})
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${ZELK_BIN})

# The flags and warnings of a project that includes this one are for its own sources. They are undone first, since
# -fno-fast-math would also undo what follows.
if(NOT PROJECT_IS_TOP_LEVEL)
  add_compile_options(-O2 -fno-fast-math -w)
endif()

# Rounding is part of every contract: the compiler fuses and reorders nothing by itself. GCC 12's vectorizer does, with
# alternating additions and subtractions, whatever -ffp-contract says; so vectors are ours to write.
add_compile_options(-march=haswell -mtune=generic -ffp-contract=off -fno-tree-vectorize -fno-math-errno)
# Records of up to a few hundred bytes are copied and cleared by plain moves: string instructions take long to start.
add_compile_options(-mmemcpy-strategy=vector_loop:1024:noalign,libcall:-1:noalign
                    -mmemset-strategy=vector_loop:1024:noalign,libcall:-1:noalign)
# A kernel's speed depends on where its loops lie in the processor's lines of code: not on what was linked before it.
add_compile_options(-falign-functions=64)
add_compile_options(-Wall -Wextra -Wno-psabi)
if(ZELK_WERROR)
  add_compile_options(-Werror)
endif()
add_link_options(-Wl,-z,defs)
include_directories(${PROJECT_SOURCE_DIR} ${PROJECT_SOURCE_DIR}/include ${PROJECT_SOURCE_DIR}/src)

if(ZELK_SANITIZE)
  add_compile_options(-fsanitize=address,undefined -fno-sanitize-recover=all -fno-omit-frame-pointer)
  add_link_options(-fsanitize=address,undefined)
endif()
if(ZELK_SANITIZE OR NOT PROJECT_IS_TOP_LEVEL)
  # Under our sanitizers, or those of a project that includes this one, unrolled kernels would take several times as long
  # to compile. A use of a bad pointer is found all the same.
  add_compile_options(-fno-sanitize-address-use-after-scope -fno-sanitize=null,pointer-overflow)
endif()

# Shared libraries: their own calls stay inside, since some names exist in both, and they export C names only.
function(zelk_shared target name)
  set_target_properties(${target} PROPERTIES PREFIX "" OUTPUT_NAME ${name})
  target_link_options(${target} PRIVATE -Wl,-Bsymbolic -Wl,--version-script=${PROJECT_SOURCE_DIR}/cmake/exports.map)
  target_link_libraries(${target} PRIVATE zelk_platform)
endfunction()

function(zelk_sources)
  list(TRANSFORM ARGN PREPEND ${CMAKE_CURRENT_SOURCE_DIR}/)
  target_sources(zelk_kernels PRIVATE ${ARGN})
endfunction()

function(zelk_width_sources)
  list(TRANSFORM ARGN PREPEND ${CMAKE_CURRENT_SOURCE_DIR}/)
  target_sources(zelk_kernels_i4 PRIVATE ${ARGN})
  target_sources(zelk_kernels_i8 PRIVATE ${ARGN})
endfunction()

function(zelk_test name)
  add_executable(test_${name} ${ARGN})
  target_link_libraries(test_${name} PRIVATE zelk_test_support zelk_kernels zelk_core GTest::gtest_main)
  add_dependencies(test_${name} zelk_avx2) # the core library calls its kernels there
  add_test(NAME ${name} COMMAND test_${name} --gtest_brief=1)
  set_tests_properties(${name} PROPERTIES TIMEOUT 300)
endfunction()

function(zelk_width_test name)
  foreach(bits 32 64)
    math(EXPR bytes "${bits} / 8")
    zelk_test(${name}_i${bytes} ${ARGN})
    target_compile_definitions(test_${name}_i${bytes} PRIVATE ZELK_INDEX_BITS=${bits})
  endforeach()
endfunction()

function(zelk_bench name)
  add_executable(bench_${name} ${ARGN})
  target_link_libraries(bench_${name} PRIVATE zelk_kernels zelk_core benchmark::benchmark_main)
  add_dependencies(bench_${name} zelk_avx2)
endfunction()
