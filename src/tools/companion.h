// How the small programs beside the panel begin and end.
#pragma once

#include <cstdio>
#include <exception>
#include <string>
#include <vector>

namespace zarn {

// "--version" answers before anything is read. Otherwise `pass` does the work and gives the exit
// status; what it throws is told on standard error and is status 1.
template <class Pass>
int run_companion(const char* name, int argc, char** argv, Pass&& pass) {
    const std::vector<std::string> arguments(argv + (argc > 0), argv + argc);
    for (auto& argument : arguments) {
        if (argument != "--version") continue;
        std::printf("zarnstorage %s\n", name);
        return 0;
    }
    try {
        return pass(arguments);
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s: %s\n", name, error.what());
        return 1;
    }
}

}  // namespace zarn
