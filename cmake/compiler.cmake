# How everything is compiled and linked.
set(CMAKE_CXX_STANDARD 23)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS ON)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)

set(CMAKE_CXX_FLAGS_RELEASE "-O2 -DNDEBUG")
if(CMAKE_CXX_COMPILER_ID STREQUAL GNU)
    # It takes the value that a std::expected doesn't hold for one that is used, and a long std::string that is moved for
    # a short one that is copied out of its own buffer.
    string(APPEND CMAKE_CXX_FLAGS_RELEASE
           " -Wno-maybe-uninitialized -Wno-array-bounds -Wno-stringop-overflow -Wno-stringop-overread")
endif()
set(CMAKE_CXX_FLAGS_RELWITHDEBINFO "-O1 -g1") # for daily work: compiles in half the time, crashes name their lines
set(CMAKE_CXX_FLAGS_DEBUG "-O0")

# A release is hardened: stack protector, checked C library calls, full RELRO, and ASLR through PIE.
string(APPEND CMAKE_CXX_FLAGS_RELEASE " -fstack-protector-strong -fstack-clash-protection -D_FORTIFY_SOURCE=2")
set(CMAKE_EXE_LINKER_FLAGS_RELEASE "-pie -Wl,-z,relro,-z,now,-z,noexecstack")

set(warnings -Wall -Wextra
    -Werror=unused-result # a dropped Result
    -Wno-missing-field-initializers) # naming some fields leaves the others as declared
add_compile_options("$<$<COMPILE_LANGUAGE:CXX>:${warnings}>")
add_compile_options(-pthread) # some libraries ask for it, and a precompiled header fits only one way

set(ZIZO_SANITIZERS "" CACHE STRING "What -fsanitize gets; CMakePresets.json has the two that we use")
if(ZIZO_SANITIZERS)
    add_compile_options(-fsanitize=${ZIZO_SANITIZERS} -fno-sanitize-recover=all -g1 -D_GLIBCXX_ASSERTIONS)
    add_link_options(-fsanitize=${ZIZO_SANITIZERS})
endif()

find_program(CCACHE ccache)
if(CCACHE)
    set(CMAKE_CXX_COMPILER_LAUNCHER ${CCACHE})
endif()
find_program(MOLD mold)
if(MOLD)
    add_link_options(-fuse-ld=mold)
endif()

# What most sources include. Precompiled, it nearly halves the time that one of them takes.
set(common_headers <algorithm> <chrono> <condition_variable> <expected> <filesystem> <functional> <map> <memory> <mutex>
    <ranges> <set> <stop_token> <thread> <fmt/format.h> <nlohmann/json.hpp>)
