# Found from where it lies, so that `cmake --install --prefix` may put it anywhere.
file(RELATIVE_PATH prefix_from_pc ${CMAKE_INSTALL_FULL_LIBDIR}/pkgconfig ${CMAKE_INSTALL_PREFIX})
configure_file(cmake/hevcin.pc.in hevcin.pc @ONLY)

install(TARGETS hevcin)
install(FILES include/hevcin.h include/hevcin_records.h TYPE INCLUDE)
install(FILES ${PROJECT_BINARY_DIR}/hevcin.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
