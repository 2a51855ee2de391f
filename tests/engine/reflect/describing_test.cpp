#include "engine/reflect/describe.h"
#include "engine/scene/component.h"
#include "tests/support/program.h"

#include <gtest/gtest.h>

#include <sys/wait.h>
#include <unistd.h>

#include <thread>

using namespace engine;

// While this class is being described, other threads look up classes. Then its description looks up all classes.
static std::atomic<bool> isTesting = false;
struct LongDescription {};
DESCRIBE(LongDescription, Record) {
    if (!isTesting) return;
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    Class::all();
}

static TestProgram describing("describing", [](const std::vector<std::string>&) {
    ::alarm(60); // ends the process after a deadlock
    isTesting = true;
    std::vector<std::thread> threads;
    threads.emplace_back([] { Class::find("LongDescription"); });
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    threads.emplace_back([] { classOf<Asset>(); });
    threads.emplace_back([] { classOf<Component>(); });
    threads.emplace_back([] { classOf<SceneObject>(); });
    for (auto& thread : threads) thread.join();
    return 0;
});

TEST(Describing, SimultaneousFirstLookupsDoNotDeadlock) {
    int status = -1;
    ::waitpid(startProgram("describing", {}), &status, 0);
    EXPECT_EQ(status, 0);
}
