#pragma once

#include "game/props/on_body.h"

// A small cylinder with a mask: on the patient's mouth it helps to breathe, and one hears it.
class OxygenCylinderController : public engine::Component {
public:
    using Script = engine::Keep<engine::Function>;
    enum class OxygenCylinderState { None, Using, Idle };

    engine::Keep<engine::Table> LuaObject; // for the scripts' own use
    Script LuaStartUsing, LuaStopUsing;    // called with nothing

    OxygenCylinderState State() const { return _state; }
    bool IsAttached() const { return _isAttached; }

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
    void onDisable() override;

private:
    DESCRIBED;
    bool isMouthTaken(engine::SceneObject& npc) const;
    void silence();

    OxygenCylinderState _state = OxygenCylinderState::None;
    engine::Ref<Hestan::Grabbable> _grabbable;
    engine::Ref<Hestan::GrabbableRelayEvents> _grabbableEvents;
    OnBody body;
    bool _isAttached = false;
};
