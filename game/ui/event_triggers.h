#pragma once

#include "engine/scene/routine.h"
#include "engine/ui/button.h"
#include "game/grab/grabbable_events.h"

// Each turns one kind of event on its object into a call of a view-model. They count real time: menus work while the
// game stands still.
namespace Orvane::EventTrigger {

using engine::PointerEvent;

class RawEventTrigger : public engine::Component {
public:
    std::string eventName; // the sound of a click
    float codeTime = 0.5f; // seconds after an event in which another one is refused
    double lastTime = 0;   // of the latest event that was not
    engine::Callback<void(PointerEvent*)> OnAction;
    engine::Callback<void(Hestan::Grabber*)> OnGrab;

protected:
    double now() const { return world().clock.unscaledTime; }
    bool isReady(const char* refusal) const; // else it warns with this
    bool accept(const char* refusal);        // and remembers the time
    void play(const std::string& event);
};

// On an object with a button the button's click counts, and comes without pointer data.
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
    std::string hovereventName, eventPath; // the sounds are the path and a name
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
    std::string hovereventName; // a whole path
    std::string eventPath;      // ahead of the name of a click's sound

    void SetDoubleTabWindow(float window) { doubleTabWindow = engine::clamp(window, 0.1f, 2); }
    float GetDoubleTabWindow() const { return doubleTabWindow; }
    bool IsWaitingForDoubleClick() const { return isWaitingForDoubleClick; }
    void ResetDoubleClickState();

    void OnPointerClick(PointerEvent& data) override;
    void OnPointerEnter(PointerEvent&) override { play(hovereventName); }

private:
    DESCRIBED;
    void onButton() override;
    void HandleClick(PointerEvent* data);
    engine::Routine waitForSecond(float window);
    float doubleTabWindow = 0.3f; // seconds between the two clicks, at most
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

// --- these also take the events without which theirs would not come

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

// The hand that points feels where a control begins.
class ButtonVibrateEvent : public RawEventTrigger, public engine::PointerEnterHandler {
public:
    float frequency = 0.05f, amplitude = 0.2f, duration = 0.075f; // seconds
    bool reset = true;                                            // in place of a vibration that still runs
    void OnPointerEnter(PointerEvent& data) override;
};

class GrabbableOnGrab : public RawEventTrigger {
public:
    void onStart() override;

private:
    void grabbed(Hestan::Grabber* grabber) { OnGrab(grabber); }
};

}
