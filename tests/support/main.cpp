#include "tests/support/program.h"

#include <gtest/gtest.h>

#include <filesystem>

// Leaks in libraries, for the sanitizer: libsndfile forgets a little of each Ogg file that it cannot read, and OpenXR's
// loader of each runtime.
extern "C" const char* __lsan_default_suppressions() { return "leak:vorbis_info_init\nleak:libopenxr_loader\n"; }

int main(int count, char** words) {
    std::error_code shut; // to a program that has given its rights away
    std::filesystem::current_path(RUNS_IN, shut);
    if (int result = TestProgram::run(count, words); result >= 0) return result;
    testing::InitGoogleTest(&count, words);
    return RUN_ALL_TESTS();
}
