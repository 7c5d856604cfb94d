#pragma once

#include <string_view>

// Puts a file of this source tree into the program: after
//
//     EMBED_FILE(catalogue, "agent/catalogue.json")
//
// the function catalogue() gives its bytes. At the top level of a source file that has the data file's name
// (catalogue.cpp), since only that one is built again when the data changes.
#define EMBED_FILE(name, path)                                                                               \
    extern "C" [[gnu::visibility("hidden")]] const char embedded_##name##_begin[], embedded_##name##_end[];  \
    asm(".pushsection .rodata\n"                                                                             \
        ".global embedded_" #name "_begin, embedded_" #name "_end\n"                                         \
        "embedded_" #name "_begin: .incbin \"" path "\"\n"                                                   \
        "embedded_" #name "_end: .byte 0\n"                                                                  \
        ".popsection\n");                                                                                    \
    static std::string_view name() { return {embedded_##name##_begin, embedded_##name##_end}; }
