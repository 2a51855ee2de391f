#pragma once

#include <sys/types.h>

#include <functional>
#include <string>
#include <vector>

// A test that must run in a process of its own registers it here and starts it with `startProgram`.
struct TestProgram {
    using Main = int (*)(const std::vector<std::string>& arguments);
    TestProgram(const char* name, Main main);
    static int run(int count, char** words); // -1 when none was asked for
};
// `before` runs in the child, ahead of the program. What it prints on standard output can be read from `output`.
pid_t startProgram(const std::string& name, const std::vector<std::string>& arguments, int* output = nullptr,
                   const std::function<void()>& before = {});
