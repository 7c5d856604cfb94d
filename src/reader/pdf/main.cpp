/*
 * Passes run_reader a function that uses only the path and calls pdf_text.
 */
#include "reader/pdf/pdf_text.h"
#include "reader/reader_program.h"

int main(int count, char** arguments) {
    return zizo::run_reader(count, arguments, [](std::string_view, const std::string& path, const auto&) {
        return zizo::pdf_text(path);
    });
}
