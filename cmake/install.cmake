# cmake --install: the two libraries, the headers that hosts need, the styles, the console host and the guides.
# A program finds them with find_package(vrelLocation) or pkg-config vrellocation. The installation
# can be moved as a whole.
include(CMakePackageConfigHelpers)

set(major ${PROJECT_VERSION_MAJOR})
# The path that CMake gives a program before it is installed ends with an empty folder, which means
# the one where the program is called: it would load libraries that lie there.
set_target_properties(vrelplatform vrellocation vrelhost PROPERTIES
  BUILD_WITH_INSTALL_RPATH ON INSTALL_RPATH "$ORIGIN")
set_target_properties(vrelplatform vrellocation PROPERTIES
  VERSION ${PROJECT_VERSION} SOVERSION ${major})
set_target_properties(vrelplatform PROPERTIES EXPORT_NAME platform)
set_target_properties(vrellocation PROPERTIES EXPORT_NAME location)

# Whoever links the library means to load it, though no name of it is called.
target_link_libraries(vrellocation INTERFACE vrelplatform)
target_link_options(vrellocation INTERFACE LINKER:--no-as-needed)
# The headers need it.
target_compile_features(vrelplatform INTERFACE cxx_std_20)

# The program lies beside the libraries, as in a build, and a link leads there. If it looked for them in "../lib", that
# of a build in /tmp/build would load what anybody has put into /tmp/lib.
install(TARGETS vrelplatform vrellocation vrelhost EXPORT vrelLocation
  RUNTIME DESTINATION ${CMAKE_INSTALL_LIBDIR} LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR})
file(RELATIVE_PATH program ${CMAKE_INSTALL_FULL_BINDIR} ${CMAKE_INSTALL_FULL_LIBDIR}/vrelhost)
file(CREATE_LINK ${program} ${CMAKE_BINARY_DIR}/CMakeFiles/vrelhost SYMBOLIC)
install(FILES ${CMAKE_BINARY_DIR}/CMakeFiles/vrelhost DESTINATION ${CMAKE_INSTALL_BINDIR})

# Declarations that only our own folders exchange stay here: the files of an index and its searches.
install(DIRECTORY src/interfaces DESTINATION ${VREL_HEADERS} FILES_MATCHING PATTERN *.h
  PATTERN index EXCLUDE PATTERN storage EXCLUDE)
install(FILES src/interfaces/index/structures/extent.h
  DESTINATION ${VREL_HEADERS}/interfaces/index/structures)
foreach(header com/com.h com/com_object.h com/failure.h core/create.h core/small_memory.h core/text.h
               core/values.h data/arrays.h data/class_extensions.h data/fields.h data/metadata.h
               data/names.h data/property_set.h data/rows.h data/tables.h data/workspace.h
               geometry/geometry.h geoprocessing/values.h http/http_client.h progress/cancel_scope.h
               progress/host_tracker.h progress/progress.h)
  get_filename_component(folder ${header} DIRECTORY)
  install(FILES src/platform/${header} DESTINATION ${VREL_HEADERS}/platform/${folder})
endforeach()

install(DIRECTORY data/styles/ DESTINATION ${CMAKE_INSTALL_DATADIR}/vrellocation/Locators)
install(FILES README.md DESTINATION ${CMAKE_INSTALL_DOCDIR})
install(DIRECTORY doc DESTINATION ${CMAKE_INSTALL_DOCDIR})

set(package ${CMAKE_INSTALL_LIBDIR}/cmake/vrelLocation)
install(EXPORT vrelLocation NAMESPACE vrelLocation:: DESTINATION ${package}
  FILE vrelLocationTargets.cmake)
file(WRITE ${CMAKE_BINARY_DIR}/vrelLocationConfig.cmake [[
include(CMakeFindDependencyMacro)
find_dependency(Threads)
include(${CMAKE_CURRENT_LIST_DIR}/vrelLocationTargets.cmake)
]])
write_basic_package_version_file(${CMAKE_BINARY_DIR}/vrelLocationConfigVersion.cmake
  COMPATIBILITY SameMajorVersion)
install(FILES ${CMAKE_BINARY_DIR}/vrelLocationConfig.cmake
  ${CMAKE_BINARY_DIR}/vrelLocationConfigVersion.cmake DESTINATION ${package})

set(pkgconfig ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
file(RELATIVE_PATH prefix ${CMAKE_INSTALL_PREFIX}/${pkgconfig} ${CMAKE_INSTALL_PREFIX})
configure_file(cmake/vrellocation.pc.in vrellocation.pc @ONLY)
install(FILES ${CMAKE_BINARY_DIR}/vrellocation.pc DESTINATION ${pkgconfig})
