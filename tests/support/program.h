#pragma once

#include <sys/types.h>

#include <functional>
#include <string>
#include <vector>

// A function that must run in a process of its own is registered here and started with `startProgram`.
struct TestProgram {
    using Main = int (*)(const std::vector<std::string>& arguments);
    TestProgram(const char* name, Main main);
    static int run(int count, char** words); // -1 if the arguments name no program
};
// `before` runs first in the child process. The standard output of the program can be read from `output`.
pid_t startProgram(const std::string& name, const std::vector<std::string>& arguments, int* output = nullptr,
                   const std::function<void()>& before = {});
