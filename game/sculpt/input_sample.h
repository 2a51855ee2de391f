#pragma once

#include "engine/graphics/line.h"
#include "engine/input/action.h"
#include "engine/input/input.h"
#include "game/controls/controller_bindings.h"
#include "game/sculpt/plastrel_realtime.h"

// Sculpts with the mouse or the first finger, and raises events for further keys.
class Plastrel_InputSample : public engine::Component {
public:
    struct InputEvents {
        engine::Event<> OnDownEvent, OnHoldEvent, OnUpEvent;
    };
    struct PCKeyEvents {
        std::string eventName;
        engine::Key eventInput{};
        InputEvents inputEvents;
    };
    engine::Ref<Plastrel_Realtime> controller;
    bool sendInputEvents = true;
    std::vector<PCKeyEvents> pcInputKeyEvents;

    engine::Value pcMainInput() const {
        return engine::Value(mainKey == engine::Key::None ? int64_t(mainButton) : int64_t(mainKey));
    }
    void setPcMainInput(const engine::Value& input); // a mouse button or a key; the left button by default
    void onCreate() override;
    void onStart() override;
    void onFrame() override;
    void onDisable() override { stop(); }

private:
    void sculpt();
    void stop(); // ends the stroke that this input has begun
    bool isSculpting = false;
    engine::MouseButton mainButton = engine::MouseButton::Left;
    engine::Key mainKey = engine::Key::None; // replaces the mouse button, if set
};

class Plastrel_SelectionHelper;
// Sculpts with a button of a controller.
class Plastrel_InputVR_CorvaneR : public engine::Component {
public:
    int targetDevice = 0; // unused; kept for existing content
    Hestan::ControllerBinding inputButton = Hestan::ControllerBinding::RightTrigger;
    engine::Keep<engine::InputAction> UIInputAction;
    bool updateInputEveryFrame = true, inputState = false;

    void InputVR_SendInput();
    bool InputVR_GetInputState();
    void onStart() override;
    void onFrame() override {
        if (updateInputEveryFrame) InputVR_SendInput();
    }
    void onDisable() override; // ends the current stroke

private:
    engine::Ref<Plastrel_Realtime> brush;
    engine::Ref<Plastrel_SelectionHelper> selection;
};

// A ray that raises an event when the button is pressed while it points at an object with a certain name.
class Plastrel_SelectionHelper : public engine::Component {
public:
    struct EventElement {
        std::string requiredName;
        engine::Event<> targetEvent;
    };
    std::vector<EventElement> eventElements;
    engine::Ref<engine::LineRenderer> targetLineRenderer;
    uint32_t raycastMask = engine::allLayers;
    bool pressRegistered = false;
    void GlobalReceiver_SetControlInput(bool pressed);
};
