#pragma once

#include "game/mechanisms/grabbable_haptics.h"
#include "game/patient/extensions_behaviour_tree.h"

// On the hammer: it charges while held above the player's head, then releases thunder. While its power lasts, it
// electrifies a patient that it touches.
class MjolnirHelper : public engine::Component {
public:
    using Transform = engine::SceneObject;
    engine::Ref<ExtensionsBehaviourTree> enc; // the hammer's own
    engine::Ref<Hestan::Grabbable> grabbable;
    engine::Ref<Hestan::GrabbableHaptics> grabbableHaptics;
    float MinAmplitude = 0.1f, AmplitudeStep = 0.01f; // vibration while charging: initial value, increase per frame
    float FinalAmplitude = 2, DurationAfterCharging = 0.5f;
    engine::Ref<Transform> PlayerHead;
    float OverHeadHeight = 0.2f;                    // metres
    float ChargingDuration = 3, PowerDuration = 10; // seconds
    engine::Ref<Transform> ThunderPoint;
    engine::Ref<Transform> ThunderSurroundEffect; // active while the hammer has its power
    bool IsElectric = false;

    void onCreate() override;
    void onEnable() override { chargingLeft = ChargingDuration; }
    void onFrame() override;
    void onDisable() override;
    void onTriggerEnter(engine::Collider& other) override;

private:
    DESCRIBED;
    bool isPowerful() const { return ThunderSurroundEffect && ThunderSurroundEffect->isActive(); }
    void charge();
    void playThunder();
    void stopThunder();
    void endElectrification();
    Hestan::ControllerHand holder() const;

    float chargingLeft = 3, powerLeft = 10; // seconds
    bool isOverHead = false;
    float amplitude = 0.1f;
    engine::Ref<ExtensionsBehaviourTree> npc;  // the electrified patient
    engine::Ref<Transform> collider_transform; // the part of the patient that was touched
    float collider_dis = 0; // metres between the hammer and the touched part at which the electrification ends
};

class CoinTest : public engine::Component {
public:
    void onTriggerEnter(engine::Collider& other) override;
};
