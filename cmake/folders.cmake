# One static library for each folder below src/, one test program for each folder below tests/,
# one measuring program for each file in bench/. A folder that holds no source yet is no library.

# vrel_folder(index/search USES targets...): target vrel_index_search from src/index/search/**.cpp.
function(vrel_folder path)
  cmake_parse_arguments(ARG "" "" "USES" ${ARGN})
  string(REPLACE "/" "_" name ${path})
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS src/${path}/*.cpp)
  if(sources)
    add_library(vrel_${name} STATIC ${sources})
    set_target_properties(vrel_${name} PROPERTIES CXX_VISIBILITY_PRESET hidden
                                                  VISIBILITY_INLINES_HIDDEN ON)
    target_link_libraries(vrel_${name} PUBLIC ${ARG_USES})
  else()
    add_library(vrel_${name} INTERFACE)
    target_link_libraries(vrel_${name} INTERFACE ${ARG_USES})
  endif()
endfunction()

# vrellocation from src/library/**.cpp: only what is marked as an entry point is visible.
function(vrel_library)
  cmake_parse_arguments(ARG "" "" "USES" ${ARGN})
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS src/library/*.cpp)
  if(sources)
    add_library(vrellocation SHARED ${sources})
    set_target_properties(vrellocation PROPERTIES CXX_VISIBILITY_PRESET hidden
                                                  VISIBILITY_INLINES_HIDDEN ON)
    target_link_libraries(vrellocation PRIVATE ${ARG_USES})
  endif()
endfunction()

# tests/<folder>/**.cpp become the program test_<folder>, linked to the library of that folder.
function(vrel_tests)
  find_package(GTest REQUIRED)
  include(GoogleTest)
  foreach(path platform/com platform/core platform/system platform/xml platform/data
               platform/geometry platform/progress interfaces module storage
               index/structures index/search index/writers index/access library)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS tests/${path}/*.cpp)
    if(NOT sources)
      continue()
    endif()
    string(REPLACE "/" "_" name ${path})
    if(path MATCHES "^platform/" OR path STREQUAL "library")
      set(uses vrelplatform PkgConfig::icu_i18n PkgConfig::sqlite3)
    else()
      set(uses vrel_${name})
    endif()
    add_executable(test_${name} ${sources})
    target_include_directories(test_${name} PRIVATE tests)
    target_compile_definitions(test_${name} PRIVATE
      VREL_SHARED_DATA="${CMAKE_SOURCE_DIR}/../shared/data")
    target_link_libraries(test_${name} PRIVATE ${uses} GTest::gmock GTest::gtest_main)
    if(path STREQUAL "interfaces")
      # Each header compiled alone; the program itself reads their texts.
      add_dependencies(test_interfaces vrel_interfaces_verify_interface_header_sets)
      target_compile_definitions(test_interfaces PRIVATE VREL_SOURCES="${CMAKE_SOURCE_DIR}/src")
    endif()
    if(path STREQUAL "library" AND TARGET vrellocation)
      # Loaded at run time, as a host does it.
      add_dependencies(test_library vrellocation)
      target_compile_definitions(test_library PRIVATE
        VREL_LIBRARY="$<TARGET_FILE:vrellocation>")
    endif()
    if(path STREQUAL "platform/com")
      # A module that the registry names.
      add_library(test_com_module MODULE tests/platform/com_module/module.cpp)
      target_link_libraries(test_com_module PRIVATE vrelplatform)
      add_dependencies(test_platform_com test_com_module)
      target_compile_definitions(test_platform_com PRIVATE
        VREL_TEST_MODULE="$<TARGET_FILE:test_com_module>")
    endif()
    # The registry and the user's own files lie in the data folder: the tests have their own.
    gtest_discover_tests(test_${name} DISCOVERY_MODE PRE_TEST PROPERTIES TIMEOUT 600
      ENVIRONMENT "XDG_DATA_HOME=${CMAKE_BINARY_DIR}/user_data")
  endforeach()
endfunction()

# bench/<name>.cpp becomes bench_<name>; what it compares with is looked for here.
function(vrel_benchmarks)
  find_package(benchmark QUIET)
  if(NOT benchmark_FOUND)
    return()
  endif()
  find_library(MARISA marisa)
  find_library(ZSTD zstd)
  find_library(Z z)
  file(GLOB sources CONFIGURE_DEPENDS bench/*.cpp)
  foreach(source ${sources})
    get_filename_component(name ${source} NAME_WE)
    add_executable(bench_${name} EXCLUDE_FROM_ALL ${source})
    target_include_directories(bench_${name} PRIVATE bench)
    target_compile_definitions(bench_${name} PRIVATE
      VREL_SHARED_DATA="${CMAKE_SOURCE_DIR}/../shared/data")
    target_link_libraries(bench_${name} PRIVATE vrel_index_access benchmark::benchmark
      PkgConfig::sqlite3 PkgConfig::proj ${MARISA} ${ZSTD} ${Z})
  endforeach()
endfunction()
