#pragma once

#include "engine/ui/pointer.h"

namespace Hestan {

// Passes on what the pointer does to an element or a collider, to listeners wired in content or added by scripts.
class PointerEvents : public engine::Component,
                      public engine::PointerClickHandler,
                      public engine::PointerEnterHandler,
                      public engine::PointerExitHandler,
                      public engine::PointerDownHandler,
                      public engine::PointerUpHandler {
public:
    using PointerEventDataEvent = engine::Event<engine::PointerEvent*>;
    float MaxDistance = 100; // metres; farther away it takes no click, enter or down
    bool Enabled = true;     // for the scripts
    PointerEventDataEvent OnPointerClickEvent, OnPointerEnterEvent, OnPointerExitEvent, OnPointerDownEvent,
        OnPointerUpEvent;
    double coldTime = 0.5; // game time of the last click; the next one counts half a second later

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
