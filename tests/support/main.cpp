#include "tests/support/program.h"

#include <gtest/gtest.h>

int main(int count, char** words) {
    if (int result = TestProgram::run(count, words); result >= 0) return result;
    testing::InitGoogleTest(&count, words);
    return RUN_ALL_TESTS();
}
