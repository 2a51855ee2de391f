#include "engine/core/thread.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

using namespace engine;

// Two threads run small parallel loops and start jobs at the same time. Each batch must run exactly once.
TEST(Pool, RunsEachBatchAndJobOnce) {
    constexpr size_t rounds = 100000, count = 12;
    std::atomic<size_t> batches{0}, jobs{0};
    {
        std::vector<std::jthread> callers;
        for (int i = 0; i < 2; ++i)
            callers.emplace_back([&] {
                for (size_t round = 0; round < rounds; ++round) {
                    parallelFor(count, 4, [&](size_t first, size_t below) { batches += below - first; });
                    if (round % 8 == 0) runInPool([&] { ++jobs; });
                }
            });
    }
    EXPECT_EQ(batches, 2 * rounds * count);
    for (int i = 0; i < 5000 && jobs < 2 * rounds / 8; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    EXPECT_EQ(jobs, 2 * rounds / 8);
}
