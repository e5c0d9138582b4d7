# Puts the library where a driver's build finds it, through pkg-config or find_package(TZC).
include(GNUInstallDirs)
include(CMakePackageConfigHelpers)

# The driver's platform library lies beside this one.
set_target_properties(TZC PROPERTIES INSTALL_RPATH "$ORIGIN")

install(TARGETS TZC)
install(DIRECTORY include/tzc TYPE INCLUDE)
# What the platform library must have.
install(FILES platform/hep.h TYPE INCLUDE)

file(RELATIVE_PATH headers_from_pc
  ${CMAKE_INSTALL_FULL_LIBDIR}/pkgconfig ${CMAKE_INSTALL_FULL_INCLUDEDIR})
configure_file(cmake/tzc.pc.in tzc.pc @ONLY)
install(FILES ${CMAKE_CURRENT_BINARY_DIR}/tzc.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)

set(package_dir ${CMAKE_INSTALL_LIBDIR}/cmake/TZC)
configure_package_config_file(cmake/TZCConfig.cmake.in TZCConfig.cmake
  INSTALL_DESTINATION ${package_dir}
  PATH_VARS CMAKE_INSTALL_LIBDIR CMAKE_INSTALL_INCLUDEDIR)
write_basic_package_version_file(TZCConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES
  ${CMAKE_CURRENT_BINARY_DIR}/TZCConfig.cmake
  ${CMAKE_CURRENT_BINARY_DIR}/TZCConfigVersion.cmake
  DESTINATION ${package_dir})

# The pages for a driver's author, beside the small drivers that they show.
foreach(page driver representation listing settings libraries legacy)
  install(FILES docs/${page}.md DESTINATION ${CMAKE_INSTALL_DOCDIR}/docs)
endforeach()
install(DIRECTORY examples DESTINATION ${CMAKE_INSTALL_DOCDIR}
  FILES_MATCHING PATTERN "*.[ch]" PATTERN CMakeLists.txt)

# For machines without a driver only, and on request only: never write over a driver's own.
install(TARGETS HEP COMPONENT platform EXCLUDE_FROM_ALL)
configure_file(cmake/hep.pc.in hep.pc @ONLY)
install(FILES ${CMAKE_CURRENT_BINARY_DIR}/hep.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig
  COMPONENT platform EXCLUDE_FROM_ALL)
install(FILES cmake/TZCPlatform.cmake DESTINATION ${package_dir}
  COMPONENT platform EXCLUDE_FROM_ALL)
