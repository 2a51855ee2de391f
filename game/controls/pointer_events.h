#pragma once

#include "engine/ui/pointer.h"

namespace Hestan {

// Raises events for pointer input on a UI element or collider. Content and scripts can subscribe to them.
class PointerEvents : public engine::Component,
                      public engine::PointerClickHandler,
                      public engine::PointerEnterHandler,
                      public engine::PointerExitHandler,
                      public engine::PointerDownHandler,
                      public engine::PointerUpHandler {
public:
    using PointerEventDataEvent = engine::Event<engine::PointerEvent*>;
    float MaxDistance = 100; // metres; clicks, enters and presses from farther away are ignored
    bool Enabled = true;     // unused, kept for existing content
    PointerEventDataEvent OnPointerClickEvent, OnPointerEnterEvent, OnPointerExitEvent, OnPointerDownEvent,
        OnPointerUpEvent;
    double coldTime = 0.5; // unscaled time of the last click; further clicks are ignored for half a second

    void OnPointerClick(engine::PointerEvent& data) override { OnPointerClick(&data); }
    void OnPointerEnter(engine::PointerEvent& data) override { OnPointerEnter(&data); }
    void OnPointerExit(engine::PointerEvent& data) override { OnPointerExit(&data); }
    void OnPointerDown(engine::PointerEvent& data) override { OnPointerDown(&data); }
    void OnPointerUp(engine::PointerEvent& data) override { OnPointerUp(&data); }
    // Without `data` when a script clicks without a pointer.
    virtual void OnPointerClick(engine::PointerEvent* data);
    virtual void OnPointerEnter(engine::PointerEvent* data);
    virtual void OnPointerExit(engine::PointerEvent* data) { OnPointerExitEvent.raise(data); }
    virtual void OnPointerDown(engine::PointerEvent* data);
    virtual void OnPointerUp(engine::PointerEvent* data) { OnPointerUpEvent.raise(data); }
    virtual bool DistanceExceeded(engine::PointerEvent* data);
    void ClearAllListeners();
    void onDestroy() override { ClearAllListeners(); }
};

}
