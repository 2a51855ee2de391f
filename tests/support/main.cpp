#include "tests/support/program.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <iostream>

// Leaks in libraries, for the sanitizer: libsndfile forgets a little of each Ogg file that it cannot read, and OpenXR's
// loader of each runtime.
extern "C" const char* __lsan_default_suppressions() { return "leak:vorbis_info_init\nleak:libopenxr_loader\n"; }

// "--of=tests/game/props/oximeter_test.cpp": the tests of that file, as ctest wants them.
static bool choose(std::string_view file) {
    std::string chosen;
    auto& all = *testing::UnitTest::GetInstance();
    for (int i = 0; i < all.total_test_suite_count(); ++i) {
        auto& suite = *all.GetTestSuite(i);
        for (int j = 0; j < suite.total_test_count(); ++j) {
            auto& test = *suite.GetTestInfo(j);
            if (std::string_view(test.file()).ends_with(file))
                chosen += std::string(suite.name()) + "." + test.name() + ":";
        }
    }
    GTEST_FLAG_SET(filter, chosen);
    return !chosen.empty();
}

int main(int count, char** words) {
    std::error_code shut; // to a program that has given its rights away
    std::filesystem::current_path(RUNS_IN, shut);
    if (int result = TestProgram::run(count, words); result >= 0) return result;
    testing::InitGoogleTest(&count, words);
    for (int i = 1; i < count; ++i) {
        std::string_view word = words[i];
        if (word.starts_with("--of=") && choose(word.substr(5))) continue;
        std::cerr << "no tests for " << word << "\n";
        return 1;
    }
    return RUN_ALL_TESTS();
}
