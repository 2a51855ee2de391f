#include "engine/core/event.h"

#include <gtest/gtest.h>

using namespace engine;

// A listener may own an object whose destructor changes the same event.
TEST(Event, MayBeClearedWhileAListenerIsRemoved) {
    Event<> event;
    int calls = 0;
    auto owned = std::shared_ptr<int>(new int, [&](int* number) {
        delete number;
        event.clear();
        event.add([&] { ++calls; });
    });
    event.add([owned = std::move(owned)] {});
    event.add([&] { calls += 10; });
    event.removeAll();
    event.raise();
    EXPECT_EQ(calls, 1) << "only the listener that was added last is left";
}
