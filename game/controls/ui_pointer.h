#pragma once

#include "engine/graphics/line.h"
#include "engine/scene/template.h"
#include "game/controls/pointer_events.h"
#include "game/controls/vr_ui_system.h"
#include "game/scripts/script_events.h"

namespace Hestan {

// The line from a hand to what its pointer hits, and the mark that lies there.
class UIPointer : public engine::Component {
public:
    ControllerHand ControllerSide = ControllerHand::Right;
    bool AutoUpdateUITransforms = true; // enters itself as that hand's pointer
    engine::Keep<engine::Template> cursor;
    engine::Ref<engine::SceneObject> _cursor;
    bool HidePointerIfNoObjectsFound = true;
    float FixedPointerLength = 0.5f, LineDistanceModifier = 0.8f; // of the stub that shows where nothing is hit, metres
    engine::Ref<engine::LineRenderer> lineRenderer;
    bool navisopen = false; // the scripts' guidance is on the screen

    virtual void UpdatePointer();
    virtual void HidePointer();
    float GetCastDistance() const;
    engine::Vector3 GetCastDirection() const { return object().forward(); }
    void SetLineRenderColor(const engine::Color& color);
    void join(VRUISystem& system); // as its hand's pointer

    void onCreate() override;
    void onEnable() override;
    void onFrame() override;
    void onDestroy() override { guidance.stop(); }

private:
    void updateUITransforms();
    bool isShownOn(const engine::PointerHit& hit) const;
    bool takesPointer(const engine::PointerHit& hit);

    engine::Ref<VRUISystem> uiSystem;
    engine::Ref<PointerEvents> selectedPointerEvents;
    ScriptEvents guidance; // 23001 closed, 23002 shown, 23003 hidden; 23004 and 23005: its robot comes and goes
};

}
