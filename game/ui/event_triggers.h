#pragma once

#include "engine/scene/routine.h"
#include "engine/ui/button.h"
#include "game/grab/grabbable_events.h"

// Components that turn one kind of event on their object into a call of a view-model. They use unscaled time, because
// menus work while the game is paused.
namespace Orvane::EventTrigger {

using engine::PointerEvent;

class RawEventTrigger : public engine::Component {
public:
    std::string eventName; // sound of a click
    float codeTime = 0.5f; // seconds after an event during which further ones are refused
    double lastTime = 0;   // time of the last accepted event
    engine::Callback<void(PointerEvent*)> OnAction;
    engine::Callback<void(Hestan::Grabber*)> OnGrab;

protected:
    double now() const { return world().clock.unscaledTime; }
    bool isReady(const char* refusal) const; // if not, logs `refusal` as a warning
    bool accept(const char* refusal);        // like `isReady`, and saves the time
    void play(const std::string& event);
};

// A trigger for presses or clicks. If the object has a button, the trigger reacts to the button's click instead, which
// has no pointer data.
class ButtonTrigger : public RawEventTrigger {
public:
    engine::Ref<engine::Button> button;
    void onEnable() override;
    void onDisable() override;

protected:
    virtual void onButton() = 0;

private:
    void clicked() { onButton(); }
};

class PointerClickEvent : public ButtonTrigger, public engine::PointerClickHandler, public engine::PointerEnterHandler {
public:
    std::string hovereventName; // name of the hover sound, without its path
    std::string eventPath;      // path of the click and hover sounds
    void OnPointerClick(PointerEvent& data) override;
    void OnPointerEnter(PointerEvent&) override { PlaySound(hovereventName); }
    void PlaySound(const std::string& name);

private:
    void onButton() override { click(nullptr); }
    void click(PointerEvent* data);
};

class PointerDoubleClickEvent : public ButtonTrigger,
                                public engine::PointerClickHandler,
                                public engine::PointerEnterHandler {
public:
    std::string hovereventName; // full path of the hover sound
    std::string eventPath;      // path of the click sound, without its name

    void SetDoubleTabWindow(float window) { doubleTabWindow = engine::clamp(window, 0.1f, 2); }
    float GetDoubleTabWindow() const { return doubleTabWindow; }
    bool IsWaitingForDoubleClick() const { return isWaitingForDoubleClick; }
    void ResetDoubleClickState();

    void OnPointerClick(PointerEvent& data) override;
    void OnPointerEnter(PointerEvent&) override { play(hovereventName); }
    void onDisable() override;

private:
    DESCRIBED;
    void onButton() override;
    void HandleClick(PointerEvent* data);
    engine::Routine waitForSecond(float window);
    float doubleTabWindow = 0.3f; // maximum seconds between the two clicks
    double lastClickTime = 0;
    int clickCount = 0;
    bool isWaitingForDoubleClick = false;
};

class PointerDownEvent : public ButtonTrigger, public engine::PointerDownHandler, public engine::PointerClickHandler {
public:
    void OnPointerDown(PointerEvent& data) override;
    void OnPointerClick(PointerEvent&) override {}

private:
    void onButton() override;
};

// --- The event system reports a release only to objects that handle presses or clicks, and the begin and end of a drag
// only to objects that handle drags. Therefore some triggers have empty handlers.

class PointerUpEvent : public RawEventTrigger,
                       public engine::PointerUpHandler,
                       public engine::PointerDownHandler,
                       public engine::PointerClickHandler {
public:
    void OnPointerUp(PointerEvent& data) override;
    void OnPointerDown(PointerEvent&) override {}
    void OnPointerClick(PointerEvent&) override {}
};
class PointerEnterEvent : public RawEventTrigger, public engine::PointerEnterHandler {
public:
    void OnPointerEnter(PointerEvent& data) override;
};
class PointerExitEvent : public RawEventTrigger, public engine::PointerExitHandler {
public:
    void OnPointerExit(PointerEvent& data) override;
};
class PointerDragEvent : public RawEventTrigger, public engine::DragHandler {
public:
    void OnDrag(PointerEvent& data) override { OnAction(&data); }
};
class PointerBeginDragEvent : public RawEventTrigger, public engine::BeginDragHandler, public engine::DragHandler {
public:
    void OnBeginDrag(PointerEvent& data) override;
    void OnDrag(PointerEvent&) override {}
};
class PointerEndDragEvent : public RawEventTrigger, public engine::EndDragHandler, public engine::DragHandler {
public:
    void OnEndDrag(PointerEvent& data) override;
    void OnDrag(PointerEvent&) override {}
};

// Vibrates the controller of the pointing hand when the pointer enters a control.
class ButtonVibrateEvent : public RawEventTrigger, public engine::PointerEnterHandler {
public:
    float frequency = 0.05f, amplitude = 0.2f;
    float duration = 0.075f; // seconds
    bool reset = true;       // replaces a vibration that is still running; otherwise the new one is skipped
    void OnPointerEnter(PointerEvent& data) override;
};

class GrabbableOnGrab : public RawEventTrigger {
public:
    void onStart() override;

private:
    void grabbed(Hestan::Grabber* grabber) { OnGrab(grabber); }
};

}
