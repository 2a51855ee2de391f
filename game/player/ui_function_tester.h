/*
 * Declares a component that runs groups of UI checks through a routine and keeps their outcome as
 * one text and a set of counters, which callers read through const getters.
 */
#pragma once

#include "engine/ui/label.h"
#include "game/touch/ui_interaction_manager.h"

namespace Palmvane::Testing {

// Tests the buttons of the touch UI in a running scene.
class UIFunctionTester : public engine::Component {
public:
    bool autoRunTests = false, verboseLogging = true;
    float testInterval = 2; // seconds between two groups of tests
    engine::Ref<engine::Label> resultDisplay;

    void RunAllTestsManual();
    // The flag decides, not the text: while it is set, even an empty result is returned as it is
    // instead of the placeholder.
    std::string GetTestResults() const { return hasBegun ? testResults : "尚未运行测试"; }
    struct Statistics {
        int total = 0, passed = 0, failed = 0;
    };
    // Returns a copy, so counts that a caller holds don't follow later checks.
    Statistics GetTestStatistics() const { return statistics; }
    void ClearResults();

    void onStart() override;
    void onGui() override;

private:
    engine::Routine runAll();
    void check(bool passed, const std::string& whenPassed, const std::string& whenFailed);
    void inform(const std::string& text);
    void checkComponent(const char* name, bool isThere, bool isRequired);
    engine::SceneObject& createButton(const char* name);
    void testHandler();
    void testManager();
    void testExtensions();
    void report();
    Statistics statistics;
    std::string testResults;
    bool hasBegun = false;
};

}
