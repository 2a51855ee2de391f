#pragma once

#include "engine/graphics/line.h"
#include "engine/scene/template.h"
#include "game/controls/pointer_events.h"
#include "game/controls/vr_ui_system.h"
#include "game/scripts/script_events.h"

namespace Hestan {

// Draws a hand's pointer: a line to the point that it hits, and a cursor there.
class UIPointer : public engine::Component {
public:
    ControllerHand ControllerSide = ControllerHand::Right;
    bool AutoUpdateUITransforms = true; // true: registers itself as the pointer of its hand
    engine::Keep<engine::Template> cursor;
    engine::Ref<engine::SceneObject> _cursor;
    bool HidePointerIfNoObjectsFound = true;
    float FixedPointerLength = 0.5f;   // metres; length of the line when nothing is hit
    float LineDistanceModifier = 0.8f; // factor for `FixedPointerLength`
    engine::Ref<engine::LineRenderer> lineRenderer;
    bool navisopen = false; // true while the scripts' guidance is shown

    virtual void UpdatePointer();
    virtual void HidePointer();
    float GetCastDistance() const;
    engine::Vector3 GetCastDirection() const { return object().forward(); }
    void SetLineRenderColor(const engine::Color& color);
    void registerAt(VRUISystem& system); // registers this as the pointer of its hand

    void onCreate() override;
    void onEnable() override;
    void onFrame() override;
    void onDestroy() override { guidance.stop(); }

private:
    void updateUITransforms();
    bool isShownOn(const engine::PointerHit& hit) const;
    bool acceptsPointer(const engine::PointerHit& hit);

    engine::Ref<VRUISystem> uiSystem;
    engine::Ref<PointerEvents> selectedPointerEvents;
    // Script events: 23001 guidance closed, 23002 guidance shown, 23003 guidance hidden, 23004 its robot shown, 23005
    // its robot hidden.
    ScriptEvents guidance;
};

}
