/*
 * Checks that waiting coroutines are freed and blocked threads are woken when a task's source goes
 * away. The use count of a shared pointer shows how many waiters still exist.
 */
#include "engine/core/task.h"

#include <gtest/gtest.h>

using namespace engine;

// The unnamed pointer lives in the coroutine's frame until that is destroyed.
static Task<void> waitFor(Task<void> answer, std::shared_ptr<int>) { co_await answer; }

TEST(Tasks, ReleaseTheirWaitersWhenTheSourceIsDestroyed) {
    auto held = std::make_shared<int>();
    for (bool answers : {true, false}) {
        std::optional<Task<void>::Source> source(std::in_place);
        Task<void> inner = waitFor(source->task(), held), outer = waitFor(inner, held);
        mainThread().drain();
        // One reference here and one in each of the two waiting coroutines.
        EXPECT_EQ(held.use_count(), 3);
        if (answers) source->succeed();
        source.reset();
        mainThread().drain();
        EXPECT_EQ(held.use_count(), 1);
        EXPECT_EQ(outer.isDone(), answers);
    }
}

TEST(Tasks, ThatNeverFinishCannotBeWaitedFor) {
    std::optional<Task<void>::Source> source(std::in_place);
    Task<void> lost = source->task();
    std::thread waiting([&] { EXPECT_THROW(lost.wait(), Error); });
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    source.reset();
    waiting.join();
    EXPECT_THROW(lost.wait(), Error);
    auto held = std::make_shared<int>();
    // The callback holds the very task it is attached to, a cycle if it were stored.
    lost.then([lost, held](auto&) {});
    waitFor(lost, held);
    mainThread().drain();
    EXPECT_EQ(held.use_count(), 1);
}
