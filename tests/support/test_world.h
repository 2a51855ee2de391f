#pragma once

#include "engine/content/content.h"
#include "engine/core/log.h"
#include "engine/scene/template.h"

#include <gtest/gtest.h>

#include <algorithm>

struct TemporaryDataFolder {
    const std::filesystem::path path = engine::files::temporaryFolder("varnholt-test");
    ~TemporaryDataFolder() {
        std::error_code none;
        std::filesystem::remove_all(path, none);
    }
};

// A world whose clock the test controls: nothing sleeps, random numbers repeat, and all log lines are kept. Its data
// folder exists until the world is destroyed, because background threads write to it up to then.
class TestWorld : TemporaryDataFolder, public engine::World {
public:
    TestWorld() {
        realTime = [this] { return clock.unscaledTime; };
        dataFolder = path;
        engine::content().clear(); // removes the previous test's content
        engine::content().addFolder(SOURCE_FOLDER "/content");
        engine::chance().setSeed(1);
        formerHandler = engine::theLog().handler();
        engine::theLog().setHandler(nullptr);
        tap = engine::theLog().tap([this](const engine::LogLine& line) { lines.push_back(line); });
    }
    ~TestWorld() {
        engine::theLog().untap(tap);
        engine::theLog().setHandler(formerHandler);
        engine::theLog().enabled = true;
        engine::theLog().filter = engine::LogLevel::Info;
        if (testing::Test::HasFailure())
            for (auto& line : lines) std::fprintf(stderr, "  logged: %s\n%s\n", line.text.c_str(), line.trace.c_str());
    }

    void frames(int count, float length = 0.02f) {
        while (count-- > 0) frame(length);
    }
    void run(double seconds, float frameLength = 0.02f) {
        for (double end = clock.unscaledTime + seconds - 1e-6; clock.unscaledTime < end;) frame(frameLength);
    }
    // Runs frames until the condition holds; false if it doesn't within the given seconds.
    template <class Condition> bool runUntil(Condition condition, double timeout = 10, float frameLength = 0.02f) {
        for (double end = clock.unscaledTime + timeout; !condition(); frame(frameLength))
            if (clock.unscaledTime > end) return false;
        return true;
    }

    size_t logged(std::string_view text) const {
        return size_t(std::count_if(lines.begin(), lines.end(),
                                    [&](auto& line) { return line.text.find(text) != std::string::npos; }));
    }
    std::vector<engine::LogLine> lines;

private:
    std::shared_ptr<engine::LogHandler> formerHandler;
    int tap = 0;
};
