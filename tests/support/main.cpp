#include "engine/content/preload.h"
#include "engine/core/thread.h"
#include "tests/support/program.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <iostream>

// Selects the tests of one source file, for ctest's `--of=tests/game/props/oximeter_test.cpp`. False if there are none.
static bool selectTestsOf(std::string_view file) {
    std::string filter;
    auto& all = *testing::UnitTest::GetInstance();
    for (int i = 0; i < all.total_test_suite_count(); ++i) {
        auto& suite = *all.GetTestSuite(i);
        for (int j = 0; j < suite.total_test_count(); ++j) {
            auto& test = *suite.GetTestInfo(j);
            if (std::string_view(test.file()).ends_with(file))
                filter += std::string(suite.name()) + "." + test.name() + ":";
        }
    }
    GTEST_FLAG_SET(filter, filter);
    return !filter.empty();
}

int main(int count, char** words) {
    std::error_code error; // ignored, because test programs without privileges can't enter the folder
    std::filesystem::current_path(RUNS_IN, error);
    if (int result = TestProgram::run(count, words); result >= 0) return result;
    testing::InitGoogleTest(&count, words);
    for (int i = 1; i < count; ++i) {
        std::string_view word = words[i];
        if (word.starts_with("--of=") && selectTestsOf(word.substr(5))) continue;
        std::cerr << "no tests for " << word << "\n";
        return 1;
    }
    int result = RUN_ALL_TESTS();
    engine::clearPreloaded();
    engine::endPool(); // otherwise its last jobs would use static objects that are already destroyed
    return result;
}
