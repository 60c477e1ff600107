# Installs the shared library, the public headers, a CMake package, a pkg-config file, the program with which the
# receiver of an export checks its signatures, and the pages and examples.
include(CMakePackageConfigHelpers)
set(package_folder ${CMAKE_INSTALL_LIBDIR}/cmake/Ostrakit)

install(TARGETS Ostrakit EXPORT Ostrakit)
install(DIRECTORY include/Ostrakit TYPE INCLUDE)
install(PROGRAMS Toolkits/Storage/Export/check_signatures.py TYPE BIN)
install(EXPORT Ostrakit NAMESPACE Ostrakit:: FILE OstrakitConfig.cmake DESTINATION ${package_folder})
write_basic_package_version_file(OstrakitConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${PROJECT_BINARY_DIR}/OstrakitConfigVersion.cmake DESTINATION ${package_folder})

# The paths in the pkg-config file are relative to the file itself, so that "cmake --install --prefix" works.
file(RELATIVE_PATH headers_from_package ${CMAKE_INSTALL_FULL_LIBDIR}/pkgconfig ${CMAKE_INSTALL_FULL_INCLUDEDIR})
file(CONFIGURE OUTPUT ostrakit.pc @ONLY CONTENT [[
libdir=${pcfiledir}/..
includedir=${pcfiledir}/@headers_from_package@

Name: Ostrakit
Description: Media toolkits for video surveillance
Version: @PROJECT_VERSION@
Cflags: -I${includedir}
Libs: -L${libdir} -lOstrakit
]])
install(FILES ${PROJECT_BINARY_DIR}/ostrakit.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)

# The pages and examples keep their places in the tree.
set(pages_folder ${CMAKE_INSTALL_DATAROOTDIR}/doc/ostrakit)
install(FILES README.md DESTINATION ${pages_folder})
install(DIRECTORY doc DESTINATION ${pages_folder})
install(DIRECTORY examples DESTINATION ${pages_folder}
  PATTERN run EXCLUDE  # For ./play.
  PATTERN *Test.cpp EXCLUDE
  PATTERN evidence-cameras.cpp EXCLUDE  # These two use the stand-in server of the tests.
  PATTERN camera-wall-server.cpp EXCLUDE)
install(FILES cmake/InstalledExamples.cmake DESTINATION ${pages_folder}/examples RENAME CMakeLists.txt)
install(PROGRAMS Database/Server/ProtocolTest/database_client.py DESTINATION ${pages_folder}/examples)
install(CODE "set(pages_folder \"\$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/${pages_folder}\")")
install(SCRIPT cmake/UnlinkPages.cmake)
