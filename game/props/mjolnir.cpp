/*
 * Charges a hammer held above the player's head, gives it power for a limited time, and lets it
 * electrify one patient at a time. `onFrame` runs both countdowns. The active state of
 * `ThunderSurroundEffect` is the powered state itself: `playThunder` switches it on, `stopThunder`
 * off, and a touch without it does nothing. Electrification ends when the hammer moves away, its
 * power runs out or it is disabled.
 */
#include "game/props/mjolnir.h"

#include "engine/physics/collider.h"
#include "game/base/layers.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"
#include "game/scripts/game_utility.h"
#include "game/scripts/observer.h"

using namespace engine;

void MjolnirHelper::onCreate() {
    if (!enc) enc = object().get<ExtensionsBehaviourTree>();
    if (!PlayerHead) PlayerHead = world().find("IKHMDTarget");
    chargingLeft = ChargingDuration;
    amplitude = MinAmplitude;
}

void MjolnirHelper::onDisable() {
    stopThunder();
    endElectrification();
}

Hestan::ControllerHand MjolnirHelper::holder() const {
    auto* hand = grabbable ? grabbable->GetPrimaryGrabber() : nullptr;
    return hand ? hand->HandSide : Hestan::ControllerHand::None;
}

void MjolnirHelper::onFrame() {
    if (world().clock.frameTime <= 0) return; // the hand also moves while the game is paused
    if (isPowerful()) {
        powerLeft -= world().clock.frameTime;
        if (powerLeft <= 0) {
            stopThunder();
            endElectrification();
        }
    } else if (isOverHead && grabbable && grabbable->BeingHeld) {
        // `isOverHead` is still the previous frame's result here, as it is measured below. A
        // hammer released above the head keeps its partial charge; lowering it restarts the
        // charge.
        charge();
    }
    if (PlayerHead) {
        isOverHead = object().position().y - PlayerHead->position().y >= OverHeadHeight;
        if (!isOverHead) {
            chargingLeft = ChargingDuration;
            amplitude = MinAmplitude;
        }
    }
    if (IsElectric &&
        (!collider_transform || distance(collider_transform->position(), object().position()) >= collider_dis))
        endElectrification();
}

void MjolnirHelper::charge() {
    chargingLeft -= world().clock.frameTime;
    if (chargingLeft < 0) return playThunder();
    if (grabbableHaptics) grabbableHaptics->ContinuouslyDoHaptics(holder(), amplitude);
    // The step is per frame: with the defaults at 90 frames per second, the amplitude grows from
    // 0.1 to about 2.8 in 3 seconds.
    amplitude += AmplitudeStep;
}

void MjolnirHelper::playThunder() {
    if (isPowerful()) return;
    chargingLeft = ChargingDuration; // the next thunder has to charge from the start
    amplitude = MinAmplitude;
    powerLeft = PowerDuration;
    if (ThunderSurroundEffect) ThunderSurroundEffect->setActive(true);
    if (grabbableHaptics) grabbableHaptics->StopDoHaptics(holder(), FinalAmplitude, DurationAfterCharging);
    if (enc) enc->PlayThunderEffect(ThunderPoint);
}

void MjolnirHelper::stopThunder() {
    if (ThunderSurroundEffect) ThunderSurroundEffect->setActive(false);
}

void MjolnirHelper::onTriggerEnter(Collider& other) {
    SceneObject& touched = other.object();
    if (!isPowerful() || IsElectric || touched.layer() != layers::ragdoll || touched.name() == "headcolliderexclude")
        return;
    IsElectric = true;
    collider_transform = touched;
    // The 0.2 m margin keeps the contact from ending at once: touched at 0.3 m between the
    // origins, it ends at 0.5 m.
    collider_dis = distance(touched.position(), object().position()) + 0.2f;
    SceneObject* patient = GameUtility::FindGameObjectInParents(touched, "b_00001_1_container(Clone)");
    SceneObject* figure = patient ? patient->child("b_00001_1") : nullptr;
    npc = figure ? figure->get<ExtensionsBehaviourTree>() : nullptr;
    if (npc) npc->NpcStruckByLightning();
}

void MjolnirHelper::endElectrification() {
    IsElectric = false;
    collider_transform = nullptr;
    // `npc` is emptied before the call, so ending twice notifies the patient once.
    if (auto struck = std::exchange(npc, nullptr)) struck->NpcStruckByLightningOff();
}

void CoinTest::onTriggerEnter(Collider& other) {
    if (other.object().tag() != "Hammer") return;
    // The coin reports the hit before it deactivates its own object.
    Observer::Instance().Dispatch(666666);
    object().setActive(false);
}

DESCRIBE(MjolnirHelper, Component) {
    FIELDS(enc, grabbable, grabbableHaptics, MinAmplitude, AmplitudeStep, FinalAmplitude, DurationAfterCharging,
           PlayerHead, OverHeadHeight, ChargingDuration, PowerDuration, ThunderPoint, ThunderSurroundEffect,
           IsElectric);
}
DESCRIBE(CoinTest, Component) {}
