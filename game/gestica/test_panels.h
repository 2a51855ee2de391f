#pragma once

#include "game/gestica/controller.h"

// For developers of hand animations: place one of these in a scene.
namespace Gestica::Tests {

// Plays the animations by keys, or all in turn.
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
    double m_LastTestTime = 0;
    size_t m_CurrentTestIndex = 0;
    std::vector<std::string> m_TestAnimations{"Punch_Default", "Stab_Default", "Hammer_Default"};
};

// Tries everything once and shows how it went.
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
    using Failures = std::shared_ptr<int>; // of one run
    engine::Routine testController();
    engine::Routine testPlayback(Failures failures);
    engine::Routine testPreview(Failures failures);
    engine::Routine testConfigs();
    bool hasController(const Failures& failures);
};

// Makes what an animation needs, and lists the keys of the demo.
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
