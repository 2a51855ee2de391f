#pragma once

#include "game/grab/prop_item.h"
#include "game/patient/extensions_behaviour_tree.h"

// On a snap zone of the patient or the player. Scenes connect the zone's events to these methods, which tell the
// scripts.
class SnapZoneEvent : public engine::Component {
public:
    engine::Ref<ExtensionsBehaviourTree> enc; // the patient's; null: the one on this object
    engine::Ref<PropItem> prop;               // the prop in the zone
    bool issendstart = true;                  // false: the next prop was in the zone from the start, and isn't reported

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
    bool findProp(); // updates `prop`; false if the zone is empty
    ExtensionsBehaviourTree* bridgeOfProp() const;
};
