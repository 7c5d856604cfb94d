#include "reader/answer.h"
#include "reader/confinement.h"
#include "reader/reader_program.h"

#include <cstdio>

// "zizo-reader run PROGRAM ..." becomes that program. Where it can't, it ends as a shell that doesn't find
// one.
int main(int count, char** arguments) {
    if (count < 3 || arguments[1] != std::string_view("run"))
        return zizo::run_reader(count, arguments, zizo::answer);
    constexpr int did_not_start = 127;
    std::fprintf(stderr, "%s\n", zizo::become_reading_program(arguments + 2).error().sentence.c_str());
    return did_not_start;
}
