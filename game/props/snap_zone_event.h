#pragma once

#include "game/grab/prop_item.h"
#include "game/patient/extensions_behaviour_tree.h"

// On a snap zone of the patient or the player: content wires the zone's events to these reports for the scripts.
class SnapZoneEvent : public engine::Component {
public:
    engine::Ref<ExtensionsBehaviourTree> enc; // the patient's; else the one on this object
    engine::Ref<PropItem> prop;               // the one in the zone
    bool issendstart = true; // false: the next thing that comes was there from the start, and isn't reported

    void PlayerWearXRayGlasses();
    void PlayerTakeOffXRayGlasses();
    void PlayerWearStethoscope();
    void PlayerTakeOffStethoscope();

    void OnPropSnapEvent();
    void OnPropDetachEvent();
    void OnPropEnterEar(bool isRight);
    void OnPropLeaveEar(bool isRight);
    void PlayPullSound();
    void CallLuaAttachFunction(bool attach);
    void CancelKinematic();
    void CallLuaDeactivate();
    void OnStartEventDIS() { issendstart = false; }
    void OnDogEat(engine::Collider* collider);

    void onCreate() override;

private:
    bool takeProp(); // the one that is in the zone now
    ExtensionsBehaviourTree* bridgeOfProp() const;
};
