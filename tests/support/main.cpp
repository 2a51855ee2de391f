#include "tests/support/random_calls.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>

// Leaks in libraries, for the sanitizer: libsndfile forgets a little of each Ogg file that it cannot read.
extern "C" const char* __lsan_default_suppressions() { return "leak:vorbis_info_init\n"; }

int main(int count, char** words) {
    if (count == 4 && std::strcmp(words[1], "--random-calls") == 0)
        return makeRandomCalls(std::strtoull(words[2], nullptr, 10), std::atoi(words[3]));
    testing::InitGoogleTest(&count, words);
    return RUN_ALL_TESTS();
}
