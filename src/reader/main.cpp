#include "reader/answer.h"
#include "reader/reader_program.h"

int main(int count, char** arguments) { return zizo::run_reader(count, arguments, zizo::answer); }
