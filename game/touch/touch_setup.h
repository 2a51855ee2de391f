/*
 * Declares two set-up components, a simple rotating component and the helper for test objects.
 * MobileInputSetup holds references to the three touch components and does the basic work, while
 * QuickSetup finds or adds a MobileInputSetup and builds on its result. Public fields are choices
 * to be made before the setup runs; the private flags tell whether it succeeded.
 */
#pragma once

#include "engine/graphics/renderer.h"
#include "game/touch/gesture_recognizer.h"
#include "game/touch/input_system_configurator.h"
#include "game/touch/mobile_input_manager.h"

// Adds the touch components to a scene, and objects to try them on.
namespace Palmvane {

class MobileInputSetup : public engine::Component {
public:
    // The first three flags only permit creation. An instance that already exists is used and
    // configured even if its flag is off.
    bool createInputManager = true, createGestureRecognizer = true, createConfigurator = true, createTestObjects = true;
    bool enableDebugMode = true, enableTouchVisualization = true, autoValidateSetup = true;

    bool IsSetupCompleted() const { return setupCompleted; }
    MobileInputManager* InputManager() const { return inputManager; }
    Palmvane::GestureRecognizer* GestureRecognizer() const { return gestureRecognizer; }
    InputSystemConfigurator* Configurator() const { return configurator; }

    void SetupMobileInputSystem();
    bool ValidateSetup();
    void ResetSetup();
    void CreateTestCube(engine::SceneObject* parent = nullptr);
    void onStart() override;

private:
    void createComponents();
    void configure();
    void createTests();
    // Null until the setup has run, after ResetSetup, and for a component that was neither found
    // nor allowed to be created.
    engine::Ref<MobileInputManager> inputManager;
    engine::Ref<Palmvane::GestureRecognizer> gestureRecognizer;
    engine::Ref<InputSystemConfigurator> configurator;
    bool setupCompleted = false;
};

enum class SetupPreset { LowLatency, HighPrecision, Balanced, Gesture };

// Sets everything up at once, with a preset and a small test scene.
class QuickSetup : public engine::Component {
public:
    bool autoSetupOnStart = true, createTestScene = true, enableDebugUI = true;
    SetupPreset preset = SetupPreset::Balanced;

    bool IsSetupComplete() const { return isSetupComplete; }
    // The chosen preset, which is not necessarily applied yet: SetPreset only stores it until the
    // setup is complete.
    SetupPreset CurrentPreset() const { return preset; }
    void PerformQuickSetup();
    void SetPreset(SetupPreset newPreset);
    void ToggleDebugUI();
    void onStart() override;

private:
    void applyPreset();
    void createScene();
    void showDebugUi();
    bool isSetupComplete = false;
};

class SimpleRotator : public engine::Component {
public:
    engine::Vector3 rotationSpeed{0, 30, 0}; // degrees per second
    bool rotateInLocalSpace = true;
    // Scaling by the frame time makes the speed independent of the frame rate: 30 degrees per
    // second over a frame of 0.02 s turns the object by 0.6 degrees. The flag is negated because
    // turn expects the opposite sense.
    void onFrame() override { object().turn(rotationSpeed * world().clock.frameTime, !rotateInLocalSpace); }
};

// Creates a coloured object with a mesh collider, or returns the existing object with this name.
engine::SceneObject& testObject(engine::World& world, const char* name, engine::Keep<engine::Mesh> mesh,
                                engine::Vector3 position, engine::Color color, engine::SceneObject* parent = nullptr);

}
