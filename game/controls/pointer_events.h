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

    void OnPointerClick(engine::PointerEvent& data) override;
    void OnPointerEnter(engine::PointerEvent& data) override;
    void OnPointerExit(engine::PointerEvent& data) override { OnPointerExitEvent.raise(&data); }
    void OnPointerDown(engine::PointerEvent& data) override;
    void OnPointerUp(engine::PointerEvent& data) override { OnPointerUpEvent.raise(&data); }
    virtual bool DistanceExceeded(engine::PointerEvent* data);
    void ClearAllListeners();
    void onDestroy() override { ClearAllListeners(); }
};

}
