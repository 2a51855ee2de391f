/*
 * Lets the test executable start itself again as a named helper in a child process. `startProgram`
 * passes the name after `--program`, and `run` looks it up among the registered functions.
 */
#include "tests/support/program.h"

#include <unistd.h>

#include <map>

// A static inside a function exists from its first use, so `TestProgram` objects in other source
// files can register during static initialization.
static std::map<std::string, TestProgram::Main>& programs() {
    static std::map<std::string, TestProgram::Main> programs;
    return programs;
}
TestProgram::TestProgram(const char* name, Main main) { programs()[name] = main; }

int TestProgram::run(int count, char** words) {
    if (count < 3 || std::string(words[1]) != "--program") return -1;
    return programs().at(words[2])({words + 3, words + count});
}

pid_t startProgram(const std::string& name, const std::vector<std::string>& arguments, int* output,
                   const std::function<void()>& before) {
    int ends[2] = {-1, -1};
    if (output && ::pipe(ends)) return -1;
    std::vector<std::string> words = {"varnholt-tests", "--program", name};
    words.insert(words.end(), arguments.begin(), arguments.end());
    std::vector<char*> pointers;
    for (auto& word : words) pointers.push_back(word.data());
    pointers.push_back(nullptr);
    pid_t child = ::fork();
    if (!child) {
        if (output) {
            ::dup2(ends[1], 1);
            ::close(ends[0]);
            ::close(ends[1]);
        }
        if (before) before();
        ::execv("/proc/self/exe", pointers.data());
        ::_exit(9);
    }
    if (output) {
        ::close(ends[1]);
        *output = ends[0];
    }
    // The caller must wait for the child and close the read end in `output`.
    return child;
}
