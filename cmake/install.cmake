# Two ways to be installed. `cmake --install` lays the program out below a prefix, by the Filesystem Hierarchy Standard;
# with `--component folder` all of it goes into one folder, which updates itself. packaging/make packs both.
include(GNUInstallDirs)

set(programs zizo zizo-reader zizo-pdf-reader)
if(ZIZO_BACKEND_URL STREQUAL local_backend_url)
    list(APPEND programs zizo-backend)
endif()
add_custom_target(programs DEPENDS ${programs} zizo-keeper)

set(icon frontend/public/brand/zizo-app.png)
set(made ${CMAKE_BINARY_DIR}/packaging)
configure_file(packaging/zizo.desktop.in ${made}/${ZIZO_IDENTIFIER}.desktop @ONLY)
configure_file(packaging/control.in ${made}/control @ONLY)

# release.json, by which an installed copy knows what it is (updates/installation.h).
function(describe_installation kind)
    list(JOIN ARGN "\", \"" files)
    file(CONFIGURE OUTPUT ${made}/${kind}/release.json @ONLY CONTENT [[
{ "identifier": "@ZIZO_IDENTIFIER@", "version": "@PROJECT_VERSION@", "kind": "@kind@", "files": ["@files@"] }
]])
endfunction()

set(private lib/${ZIZO_PACKAGE})
describe_installation(package ${programs} zizo-keeper.so)
file(RELATIVE_PATH from_bin /${CMAKE_INSTALL_BINDIR} /${private}/zizo)
file(CREATE_LINK ${from_bin} ${made}/zizo SYMBOLIC)
install(TARGETS ${programs} zizo-keeper DESTINATION ${private})
install(FILES ${made}/package/release.json DESTINATION ${private})
install(FILES ${made}/zizo DESTINATION ${CMAKE_INSTALL_BINDIR})
install(FILES ${made}/${ZIZO_IDENTIFIER}.desktop DESTINATION ${CMAKE_INSTALL_DATADIR}/applications)
install(FILES ${icon} DESTINATION ${CMAKE_INSTALL_DATADIR}/icons/hicolor/128x128/apps RENAME ${ZIZO_IDENTIFIER}.png)

set(in_one_folder DESTINATION . COMPONENT folder EXCLUDE_FROM_ALL)
describe_installation(linux ${programs} zizo-keeper.so add-to-menu ${ZIZO_IDENTIFIER}.desktop ${ZIZO_IDENTIFIER}.png)
install(TARGETS ${programs} zizo-keeper ${in_one_folder})
install(PROGRAMS packaging/add-to-menu ${in_one_folder})
install(FILES ${made}/linux/release.json ${made}/${ZIZO_IDENTIFIER}.desktop ${in_one_folder})
install(FILES ${icon} RENAME ${ZIZO_IDENTIFIER}.png ${in_one_folder})
