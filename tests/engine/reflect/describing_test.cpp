#include "engine/reflect/describe.h"
#include "engine/scene/component.h"
#include "tests/support/program.h"

#include <gtest/gtest.h>

#include <sys/wait.h>
#include <unistd.h>

#include <thread>

using namespace engine;

// While this one is described, others ask for their first class, and then all classes are described.
static std::atomic<bool> isAsked = false;
struct LongDescription {};
DESCRIBE(LongDescription, Record) {
    if (!isAsked) return;
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    Class::all();
}

static TestProgram describing("describing", [](const std::vector<std::string>&) {
    ::alarm(60); // ends it if two wait for each other
    isAsked = true;
    std::vector<std::thread> askers;
    askers.emplace_back([] { Class::find("LongDescription"); });
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    askers.emplace_back([] { classOf<Asset>(); });
    askers.emplace_back([] { classOf<Component>(); });
    askers.emplace_back([] { classOf<SceneObject>(); });
    for (auto& asker : askers) asker.join();
    return 0;
});

TEST(Describing, ThreadsThatAskForTheirFirstClassNeverWaitForEachOther) {
    int status = -1;
    ::waitpid(startProgram("describing", {}), &status, 0);
    EXPECT_EQ(status, 0);
}
