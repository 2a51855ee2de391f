#include "tests/support/random_calls.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>

int main(int count, char** words) {
    if (count == 4 && std::strcmp(words[1], "--random-calls") == 0)
        return makeRandomCalls(std::strtoull(words[2], nullptr, 10), std::atoi(words[3]));
    testing::InitGoogleTest(&count, words);
    return RUN_ALL_TESTS();
}
