find_package(fmt REQUIRED)
find_package(nlohmann_json REQUIRED)
find_package(Threads REQUIRED)

pkg_check_modules(icu REQUIRED IMPORTED_TARGET icu-uc icu-i18n)
pkg_check_modules(sodium REQUIRED IMPORTED_TARGET libsodium)
pkg_check_modules(curl REQUIRED IMPORTED_TARGET libcurl)
pkg_check_modules(ssl REQUIRED IMPORTED_TARGET openssl)
pkg_check_modules(sqlite REQUIRED IMPORTED_TARGET sqlite3)
pkg_check_modules(xcb REQUIRED IMPORTED_TARGET xcb xcb-xtest xcb-composite xcb-shape xcb-randr xcb-screensaver
                  xcb-keysyms xcb-shm xcb-res xcb-xfixes xcb-xinput xcb-xkb xkbcommon xkbcommon-x11)
pkg_check_modules(dbus REQUIRED IMPORTED_TARGET dbus-1)
pkg_check_modules(secret REQUIRED IMPORTED_TARGET libsecret-1)
pkg_check_modules(jpeg REQUIRED IMPORTED_TARGET libturbojpeg)
pkg_check_modules(png REQUIRED IMPORTED_TARGET libpng)
pkg_check_modules(pulse REQUIRED IMPORTED_TARGET libpulse)
pkg_check_modules(zip REQUIRED IMPORTED_TARGET libzip libisal)
pkg_check_modules(poppler REQUIRED IMPORTED_TARGET poppler)
pkg_check_modules(seccomp REQUIRED IMPORTED_TARGET libseccomp)

# All that the program is made of: the reader of documents is a program of its own.
set(feature_rooms base net updates platform settings backend workspace desktop models chat agent overlay meeting link)

# The precompiled header, built once for all libraries.
file(CONFIGURE OUTPUT nothing.cpp CONTENT "")
add_library(precompiled OBJECT ${CMAKE_BINARY_DIR}/nothing.cpp)
target_link_libraries(precompiled PRIVATE fmt::fmt nlohmann_json::nlohmann_json)
target_precompile_headers(precompiled PRIVATE ${common_headers})

# room(NAME USES ROOMS... LIBRARIES TARGETS...): every source file below src/NAME, as one library.
# A main.cpp is not part of it.
function(room name)
    cmake_parse_arguments(ARG "" "" "USES;LIBRARIES" ${ARGN})
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/src/${name}/*.cpp)
    list(FILTER sources EXCLUDE REGEX "/main\\.cpp$")
    # Data that the program carries belongs to the source file of its name (base/embedded_file.h).
    file(GLOB_RECURSE embedded CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/src/${name}/*.json
                                                ${CMAKE_SOURCE_DIR}/src/${name}/*.txt
                                                ${CMAKE_SOURCE_DIR}/src/${name}/*.py)
    foreach(file IN LISTS embedded)
        string(REGEX REPLACE "\\.[^/]+$" ".cpp" source ${file})
        # ccache may look at the source alone, and bring back an object with older data.
        file(SHA1 ${file} hash)
        set_source_files_properties(${source} PROPERTIES OBJECT_DEPENDS ${file} COMPILE_DEFINITIONS DATA_${hash})
        set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${file})
    endforeach()
    if(sources)
        add_library(${name} STATIC ${sources})
        target_precompile_headers(${name} REUSE_FROM precompiled)
        set(scope PUBLIC)
    else()
        add_library(${name} INTERFACE)
        set(scope INTERFACE)
    endif()
    target_include_directories(${name} ${scope} ${CMAKE_SOURCE_DIR}/src)
    target_link_libraries(${name} ${scope} ${ARG_USES} ${ARG_LIBRARIES} nlohmann_json::nlohmann_json Threads::Threads)
endfunction()
