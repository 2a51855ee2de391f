/*
 * Finds or creates the touch components, configures and checks them, and builds objects to try
 * them on. QuickSetup drives MobileInputSetup: it runs that setup first, then applies a preset,
 * fills a test scene and turns on the debug display. Both look up objects by fixed names and
 * components by their shared instances, so a repeated run reuses what is already there. Each keeps
 * a completion flag that stops its onStart from running the setup again. Failures are logged and
 * leave the flag unset on a first run, so the setup can be tried again.
 */
#include "game/touch/touch_setup.h"

#include "engine/audio/source.h"
#include "engine/physics/collider.h"
#include "engine/reflect/names.h"
#include "game/touch/touch_checks.h"

using namespace engine;

namespace Palmvane {

SceneObject& testObject(World& world, const char* name, Keep<Mesh> mesh, Vector3 position, Color color,
                        SceneObject* parent) {
    // An existing object is returned as it is: mesh, position, colour and parent are then ignored.
    // A caller that depends on one of them must set it again on the result.
    if (SceneObject* existing = world.find(name)) return *existing;
    SceneObject& made = world.create(name, parent);
    made.setPosition(position);
    auto& renderer = made.add<MeshRenderer>();
    renderer.setSharedMesh(mesh);
    Keep<Material> material = Material::of("DefaultLit");
    material->setColor(color);
    renderer.setSharedMaterial(material);
    // The collider takes the same mesh as the renderer, so the shape that can be hit matches the
    // shape that is seen.
    made.add<MeshCollider>().setMesh(mesh);
    return made;
}

static void logLines(std::initializer_list<std::string_view> lines) {
    // The line is passed as an argument and not as the format, so braces inside it are printed as
    // they are.
    for (auto& line : lines) logInfo("{0}", line);
}

// The name is the only link to these root objects. ResetSetup looks for the same names, so a name
// changed here must be changed there too.
static SceneObject& rootObject(World& world, const char* name) {
    SceneObject* existing = world.find(name);
    return existing ? *existing : world.create(name);
}

// --- components

void MobileInputSetup::onStart() {
    // QuickSetup may already have run the setup on this component before its own start; the flag
    // prevents a second run.
    if (!setupCompleted) SetupMobileInputSystem();
}

void MobileInputSetup::createComponents() {
    // An instance that exists anywhere is preferred to a new one. If there is none and creation is
    // not allowed, the reference stays null, and configure() skips that component.
    auto findOrCreate = [this]<class T>(Ref<T>& component, bool mayCreate, const char* name) {
        component = *T::Instance;
        if (component || !mayCreate) return;
        // The first component that has to be created makes this object, and the later ones find it
        // by name, so all created components share one object.
        SceneObject& root = rootObject(world(), "MobileInputSystem");
        root.survivesScenes = true;
        component = root.add<T>();
        logInfo("[MobileInputSetup] Created {0}", name);
    };
    findOrCreate(inputManager, createInputManager, "MobileInputManager");
    findOrCreate(gestureRecognizer, createGestureRecognizer, "GestureRecognizer");
    findOrCreate(configurator, createConfigurator, "InputSystemConfigurator");
}

// Also applies to instances that existed before the setup, so their debug and visualization
// settings are overwritten by the ones chosen here.
void MobileInputSetup::configure() {
    if (inputManager) {
        inputManager->SetDebugMode(enableDebugMode);
        inputManager->SetTouchVisualization(enableTouchVisualization);
    }
    if (gestureRecognizer) gestureRecognizer->SetDebugMode(enableDebugMode);
    if (configurator) configurator->ApplyConfiguration();
    logInfo("[MobileInputSetup] Components configured");
}

void MobileInputSetup::createTests() {
    SceneObject& tests = rootObject(world(), "MobileInputTests");
    // The check by child name keeps a repeated setup from adding a second tester.
    if (!tests.child("InputTester")) world().create("InputTester", &tests).add<InputTester>();
    CreateTestCube(&tests);
    logInfo("[MobileInputSetup] Test objects created");
}

void MobileInputSetup::CreateTestCube(SceneObject* parent) {
    // The cube is found by name in the whole world, so one that exists elsewhere is neither moved
    // nor given the new parent. It only gains the controller if it lacks one.
    testObject(world(), "TouchTestCube", Mesh::box(), {0, 0, 5}, {0, 1, 1, 1}, parent).getOrAdd<TestObjectController>();
}

// Runs in a fixed order: components must exist before they can be configured, and validation comes
// last to judge the result. It can be called again at any time, because each step reuses what it
// finds.
void MobileInputSetup::SetupMobileInputSystem() {
    logInfo("[MobileInputSetup] Starting mobile input system setup...");
    try {
        createComponents();
        configure();
        if (createTestObjects) createTests();
        // Without automatic validation the setup counts as completed as soon as the steps above
        // have not thrown. With it, the result of ValidateSetup decides.
        setupCompleted = !autoValidateSetup || ValidateSetup();
    } catch (const std::exception& failure) {
        // Objects created before the exception stay in the world, and the next attempt picks them
        // up.
        setupCompleted = false;
        return logError("[MobileInputSetup] Setup failed: {0}", failure.what());
    }
    if (!setupCompleted) return;
    logLines({"[MobileInputSetup] Mobile input system setup completed successfully!",
              "=== Mobile Input System Setup Complete ===", "✓ MobileInputManager: Handles touch input and events",
              "✓ GestureRecognizer: Recognizes pinch, rotation, swipe gestures",
              "✓ InputSystemConfigurator: Manages runtime configuration", "✓ Test objects created for validation",
              "==========================================", "Quick Start:",
              "1. Subscribe to MobileInputManager events for touch input",
              "2. Subscribe to GestureRecognizer events for gestures",
              "3. Use InputSystemConfigurator to adjust settings", "4. Test with the TouchTestCube in the scene"});
}

// Only two things make the check fail: touches are not being read, or there is no
// MobileInputManager. A missing recognizer or configurator gives a warning and still passes.
bool MobileInputSetup::ValidateSetup() {
    logInfo("[MobileInputSetup] Validating mobile input setup...");
    Input& input = world().part<Input>();
    bool isFine = input.readsTouches;
    if (!isFine) logWarning("[MobileInputSetup] Extended Touch Support is not enabled");
    if (!*MobileInputManager::Instance) {
        logError("[MobileInputSetup] MobileInputManager not found");
        isFine = false;
    }
    // The namespace is needed because the member function GestureRecognizer hides the class of
    // that name inside MobileInputSetup.
    if (!*Palmvane::GestureRecognizer::Instance) logWarning("[MobileInputSetup] GestureRecognizer not found");
    if (!*InputSystemConfigurator::Instance) logWarning("[MobileInputSetup] InputSystemConfigurator not found");
    // With a keyboard but no touch reading this stays silent, although the check has already
    // failed above.
    if (!input.hasKeyboard && !input.readsTouches) logWarning("[MobileInputSetup] No input devices detected");
    if (isFine) logInfo("[MobileInputSetup] ✓ Setup validation passed");
    else logError("[MobileInputSetup] ✗ Setup validation failed");
    return isFine;
}

// Removes only the two root objects with everything on them. A component that was found on another
// object survives, and the next setup finds it again through its instance.
void MobileInputSetup::ResetSetup() {
    for (const char* name : {"MobileInputSystem", "MobileInputTests"})
        if (SceneObject* made = world().find(name)) made->destroyNow();
    inputManager = nullptr;
    gestureRecognizer = nullptr;
    configurator = nullptr;
    // Allows onStart or a caller to run the whole setup again.
    setupCompleted = false;
    logInfo("[MobileInputSetup] Setup reset completed");
}

// --- quick set-up

void QuickSetup::onStart() {
    if (autoSetupOnStart && !isSetupComplete) PerformQuickSetup();
}

void QuickSetup::PerformQuickSetup() {
    logInfo("[QuickSetup] Starting quick mobile input setup...");
    try {
        // Any existing setup component is used with its own settings; a new one with default
        // settings is added only if there is none.
        auto* setup = world().first<MobileInputSetup>();
        if (!setup) {
            SceneObject& made = world().create("MobileInputQuickSetup");
            made.survivesScenes = true;
            setup = &made.add<MobileInputSetup>();
        }
        // Called directly, because the steps below need the components now and can't wait for the
        // onStart of a component that was just added.
        setup->SetupMobileInputSystem();
        logInfo("[QuickSetup] Core components setup complete");
        // Must follow the setup, which may only now have created the configurator and has just
        // applied the configurator's own configuration.
        applyPreset();
        if (createTestScene) createScene();
        if (enableDebugUI) {
            showDebugUi();
            logInfo("[QuickSetup] Debug UI enabled");
        }
        // SetupMobileInputSystem reports failure through its flag and not by an exception. After a
        // failed validation the preset, scene and debug display are therefore still made, but this
        // flag stays false and no success is logged.
        isSetupComplete = setup->IsSetupCompleted();
    } catch (const std::exception& failure) {
        return logError("[QuickSetup] Quick setup failed: {0}", failure.what());
    }
    if (!isSetupComplete) return;
    auto word = [](bool on) { return on ? "True" : "False"; };
    logLines({"[QuickSetup] ✓ Quick setup completed successfully!", "=== Mobile Input Quick Setup Complete ===",
              format("✓ Preset: {0}", nameOf(preset)), format("✓ Test Scene: {0}", word(createTestScene)),
              format("✓ Debug UI: {0}", word(enableDebugUI)), "==========================================",
              "Ready to use! Test with touch input on mobile device or simulator."});
}

// Three presets are left to the configurator. The gesture preset is put together here from single
// settings of the configurator and the recognizer.
void QuickSetup::applyPreset() {
    InputSystemConfigurator* configurator = *InputSystemConfigurator::Instance;
    if (!configurator)
        return logWarning("[QuickSetup] InputSystemConfigurator not found, skipping preset configuration");
    switch (preset) {
    case SetupPreset::LowLatency: configurator->ApplyLowLatencyPreset(); break;
    case SetupPreset::HighPrecision: configurator->ApplyHighPrecisionPreset(); break;
    case SetupPreset::Balanced: configurator->ApplyBalancedPreset(); break;
    case SetupPreset::Gesture:
        configurator->SetGestureSensitivity(1.5f);
        configurator->SetTouchSensitivity(0.9f);
        configurator->SetTouchVisualization(true);
        // The recognizer is optional, so the configurator's part of this preset takes effect even
        // without one.
        if (GestureRecognizer* recognizer = *GestureRecognizer::Instance) {
            recognizer->ConfigureDoubleTapSettings(0.4f, 60);
            recognizer->ConfigurePinchSensitivity(1.3f);
            recognizer->ConfigureRotationSensitivity(1.2f);
            recognizer->ConfigureSwipeThreshold(80);
        }
    }
    logInfo("[QuickSetup] Applied {0} preset configuration", nameOf(preset));
}

void QuickSetup::createScene() {
    // A scene that already has a main camera keeps it. Otherwise the new one stands at (0, 2, -10)
    // and looks at the origin, where the cube is placed.
    if (!Camera::main()) {
        SceneObject& eye = world().create("Test Camera");
        eye.setTag("MainCamera");
        eye.add<Camera>();
        eye.add<AudioListener>();
        eye.setPosition({0, 2, -10});
        eye.lookAt(Vector3(0));
    }
    SceneObject& cube = testObject(world(), "TouchTestCube", Mesh::box(), {0, 0, 0}, {0, 1, 1, 1});
    cube.setPosition(Vector3(0)); // MobileInputSetup has placed it farther away
    // Here and below, getOrAdd keeps a second run from stacking components on objects that
    // testObject has merely found.
    cube.getOrAdd<SimpleRotator>();
    // The divisions bring channels from the range 0 to 255 into 0 to 1: 235 becomes about 0.92 and
    // 4 about 0.016.
    SceneObject& ball =
        testObject(world(), "GestureTestSphere", Mesh::sphere(), {3, 0, 0}, {1, 235 / 255.0f, 4 / 255.0f, 1});
    SceneObject& plane = testObject(world(), "MultiTouchPlane", Mesh::plane(), {-3, 0, 0}, {0, 1, 0, 1});
    plane.setLocalScale({0.5f, 1, 0.5f});
    auto* shown = plane.get<Renderer>();
    if (Material* material = shown ? shown->sharedMaterial() : nullptr) {
        material->setFloat("_Metallic", 0.2f);
        material->setFloat("_Smoothness", 0.8f);
    }
    for (SceneObject* object : {&cube, &ball, &plane}) object->getOrAdd<TestObjectController>();
    logLines({"=== Quick Setup Instructions ===", "• Touch the cyan cube to test single touch",
              "• Use two fingers on any object for pinch/rotate", "• Swipe to move objects",
              "• Double-tap for special effects", "• Long press to reset objects",
              "================================", "[QuickSetup] Test scene created"});
}

// Reuses the tester that MobileInputSetup may have made. The current flag is passed on, so the
// same method shows and hides the display.
void QuickSetup::showDebugUi() {
    auto* tester = world().first<InputTester>();
    if (!tester) tester = &world().create("InputTester").add<InputTester>();
    tester->SetOnScreenDebug(enableDebugUI);
}

// Before the setup is complete the choice is only stored, and PerformQuickSetup applies it later.
void QuickSetup::SetPreset(SetupPreset newPreset) {
    preset = newPreset;
    if (isSetupComplete) applyPreset();
}

void QuickSetup::ToggleDebugUI() {
    enableDebugUI = !enableDebugUI;
    // The test for a tester matters because showDebugUi would create one, even when the display is
    // being turned off.
    if (isSetupComplete && world().first<InputTester>()) showDebugUi();
}

}

using namespace Palmvane;
DESCRIBE_ENUM(Palmvane::SetupPreset, LowLatency, HighPrecision, Balanced, Gesture);
// Only the settings are described. The references and setupCompleted are left out, as they are
// found anew by each setup.
DESCRIBE(Palmvane::MobileInputSetup, Component) {
    FIELDS(createInputManager, createGestureRecognizer, createConfigurator, createTestObjects, enableDebugMode,
           enableTouchVisualization, autoValidateSetup);
}

DESCRIBE(Palmvane::QuickSetup, Component) { FIELDS(autoSetupOnStart, createTestScene, enableDebugUI, preset); }

DESCRIBE(Palmvane::SimpleRotator, Component) { FIELDS(rotationSpeed, rotateInLocalSpace); }
