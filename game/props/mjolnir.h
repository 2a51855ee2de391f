#pragma once

#include "game/mechanisms/grabbable_haptics.h"
#include "game/patient/extensions_behaviour_tree.h"

// On the hammer: held above the head it charges, bursts into thunder, and for a while electrifies a patient that it
// touches.
class MjolnirHelper : public engine::Component {
public:
    using Transform = engine::SceneObject;
    engine::Ref<ExtensionsBehaviourTree> enc; // the hammer's own
    engine::Ref<Hestan::Grabbable> grabbable;
    engine::Ref<Hestan::GrabbableHaptics> grabbableHaptics;
    float MinAmplitude = 0.1f, AmplitudeStep = 0.01f; // the hand feels it charge, more with each frame
    float FinalAmplitude = 2, DurationAfterCharging = 0.5f;
    engine::Ref<Transform> PlayerHead;
    float OverHeadHeight = 0.2f;                                // metres
    float ChargingDuration = 3, PowerDuration = 10;             // seconds
    engine::Ref<Transform> ThunderPoint, ThunderSurroundEffect; // while the second one is active it has its power
    bool IsElectric = false;

    void onCreate() override;
    void onEnable() override { _coolTime = ChargingDuration; }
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

    float _coolTime = 3, _powerRest = 10; // seconds left until the burst, and of the power
    bool _overHead = false;
    float _currentAmplitude = 0.1f;
    engine::Ref<ExtensionsBehaviourTree> npc;  // the electrified patient
    engine::Ref<Transform> collider_transform; // the part of it that was touched
    float collider_dis = 0;                    // farther away it ends, metres
};

class CoinTest : public engine::Component {
public:
    void onTriggerEnter(engine::Collider& other) override;
};
