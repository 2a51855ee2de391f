#pragma once

#include "game/gestica/controller.h"

// Test components for developers of hand animations, to be placed in a scene.
namespace Gestica::Tests {

// Plays animations when a key is pressed, or all of them in turn.
class AnimationPluginTest : public engine::Component {
public:
    engine::Ref<FirstPersonAnimationController> animationController;
    float testInterval = 2; // seconds
    bool autoTest = false;

    void TestAnimation(const std::string& name);
    void TestRandomAnimation();
    void PlayNextTestAnimation();
    void StartAutoTest();
    void StopAutoTest();
    void ValidatePlugin();
    void onStart() override;
    void onFrame() override;

private:
    DESCRIBED;
    double lastTestTime = 0;
    size_t currentTestIndex = 0;
    std::vector<std::string> m_TestAnimations{"Punch_Default", "Stab_Default", "Hammer_Default"};
};

// Runs all tests once and shows the result.
class FinalValidationTest : public engine::Component {
public:
    bool autoRunTests = true;
    float testDelay = 2; // seconds
    bool allTestsPassed = false;
    std::string lastTestResult;
    engine::Ref<FirstPersonAnimationController> controller;

    engine::Routine RunAllTests();
    void RunTestsManually();
    void SetupBasicReferences();
    void LogTest(const std::string& message);
    void onStart() override;
    void onGui() override;

private:
    using Failures = std::shared_ptr<int>; // the number of failures in a run
    engine::Routine testController();
    engine::Routine testPlayback(Failures failures);
    engine::Routine testPreview(Failures failures);
    engine::Routine testConfigs();
    bool hasController(const Failures& failures);
};

// Creates the objects that animations need, and lists the keys of the demo.
class SimpleAnimationTest : public engine::Component {
public:
    engine::Ref<FirstPersonAnimationController> animationController;
    float animationIntensity = 1;
    bool autoSetupReferences = true;
    std::string previewAnimationName = "Punch_Default";
    float previewProgress = 0;

    void SetupReferences();
    void StopAllAnimations();
    void TestPreview();
    void onStart() override;
    void onGui() override;
};

}
