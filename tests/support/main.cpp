#include "tests/support/program.h"

#include <gtest/gtest.h>

// Leaks in libraries, for the sanitizer: libsndfile forgets a little of each Ogg file that it cannot read.
extern "C" const char* __lsan_default_suppressions() { return "leak:vorbis_info_init\n"; }

int main(int count, char** words) {
    if (int result = TestProgram::run(count, words); result >= 0) return result;
    testing::InitGoogleTest(&count, words);
    return RUN_ALL_TESTS();
}
