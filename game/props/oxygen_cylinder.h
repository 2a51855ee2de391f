#pragma once

#include "game/props/on_body.h"
#include "game/props/tool_noise.h"

// A small oxygen cylinder with a mask. On the patient's mouth it helps them breathe, and the breath can be heard.
class OxygenCylinderController : public engine::Component {
public:
    using Script = engine::Keep<engine::Function>;
    enum class OxygenCylinderState { None, Using, Idle };

    engine::Keep<engine::Table> LuaObject; // for scripts; not passed to the functions below
    Script LuaStartUsing, LuaStopUsing;    // called without arguments

    OxygenCylinderState State() const { return currentState; }
    bool IsAttached() const { return isAttached; }

    void OnPutOn(Hestan::SnapZone* snapZone);
    void OnPullOff();
    void StartUsing();
    void StopUsing();
    void ReattachToNPC();
    void DetachFromNPC();

    void onCreate() override;
    void onStart() override;
    void onFrame() override;
    void onEnable() override;
    void onDisable() override { breath.end(); }

private:
    DESCRIBED;
    bool isMouthTaken(engine::SceneObject& npc) const;

    OxygenCylinderState currentState = OxygenCylinderState::None;
    engine::Ref<Hestan::Grabbable> item;
    engine::Ref<Hestan::GrabbableRelayEvents> grabbableEvents;
    OnBody body;
    ToolNoise breath{"event:/gameplay/steth_breath"};
    bool isAttached = false;
};
