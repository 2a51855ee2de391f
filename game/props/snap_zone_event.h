#pragma once

#include "game/grab/prop_item.h"
#include "game/patient/extensions_behaviour_tree.h"

// Forwards the events of a snap zone on the patient or the player to the scripts. Scenes connect the events to these
// methods.
class SnapZoneEvent : public engine::Component {
public:
    engine::Ref<ExtensionsBehaviourTree> enc; // the patient's component; null: uses the one on this object
    engine::Ref<PropItem> prop;               // the prop in the zone
    bool issendstart = true;                  // false: the zone's initial prop isn't reported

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
