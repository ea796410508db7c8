install(TARGETS hevcin EXPORT hevcin)
install(FILES include/hevcin.h include/hevcin_records.h TYPE INCLUDE)

# find_package(hevcin)
include(CMakePackageConfigHelpers)
set(package_folder ${CMAKE_INSTALL_LIBDIR}/cmake/hevcin)
write_basic_package_version_file(${PROJECT_BINARY_DIR}/hevcin-config-version.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${PROJECT_BINARY_DIR}/hevcin-config-version.cmake DESTINATION ${package_folder})
install(EXPORT hevcin NAMESPACE hevcin:: FILE hevcin-config.cmake DESTINATION ${package_folder})

# pkg-config. Written while installing, because only then `cmake --install --prefix` tells the folder.
install(CODE "
    get_filename_component(prefix \"\${CMAKE_INSTALL_PREFIX}\" ABSOLUTE)
    get_filename_component(libdir \"${CMAKE_INSTALL_LIBDIR}\" ABSOLUTE BASE_DIR \"\${prefix}\")
    get_filename_component(includedir \"${CMAKE_INSTALL_INCLUDEDIR}\" ABSOLUTE BASE_DIR \"\${prefix}\")
    set(version ${PROJECT_VERSION})
    configure_file(\"${PROJECT_SOURCE_DIR}/cmake/hevcin.pc.in\" \"${PROJECT_BINARY_DIR}/hevcin.pc\" @ONLY)
    file(INSTALL \"${PROJECT_BINARY_DIR}/hevcin.pc\" DESTINATION \"\${libdir}/pkgconfig\")")
