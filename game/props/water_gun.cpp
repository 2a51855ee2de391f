#include "game/props/water_gun.h"

#include "engine/core/log.h"
#include "engine/physics/physics.h"
#include "game/base/ask.h"
#include "game/grab/grabber.h"
#include "game/props/marks.h"
#include "game/render/decal_projector_helper.h"
#include "game/scripts/observer.h"
#include "game/sound/audio_manager.h"

#include <algorithm>

using namespace engine;
using Hestan::ControllerHand;

static const char* const sound = "event:/gameplay/water_spray";
static constexpr int looksAreEvery = 2; // frames
static constexpr float reach = 10;      // metres

void WaterGunV2::onStart() {
    if (triggerTransform) initialTriggerPosition = triggerTransform->localPosition();
    if (waterShotParticle) {
        originColliderForce = waterShotParticle->colliderForce;
        waterShotParticle->stop();
    }
    propItem = object().get<PropItem>();
    if (!propItem) logError("WaterGunV2 requires a PropItem component to function properly.");
}

void WaterGunV2::OnGrab(Hestan::Grabber* grabber) {
    GrabbableEvents::OnGrab(grabber);
    handSide = grabber ? grabber->HandSide : ControllerHand::None;
    shotHandFrameDecay = 0;
}
void WaterGunV2::OnRelease() {
    GrabbableEvents::OnRelease();
    PullTrigger(0);
    ForceStopFire();
    handSide = ControllerHand::None;
}

void WaterGunV2::PullTrigger(float value) {
    if (triggerTransform) {
        Vector3 place = initialTriggerPosition;
        place[int(triggerMoveType)] += value * triggerSensitivity;
        triggerTransform->setLocalPosition(place);
    }
    bool fires = value > triggerValueThreshold && isActive();
    if (fires == isFiring) return;
    if (fires) fire();
    else ForceStopFire();
}
void WaterGunV2::fire() {
    isFiring = true;
    if (waterShotParticle) {
        waterShotParticle->object().setActive(true);
        waterShotParticle->play();
    }
    AudioManager::Instance().Play(sound, &object(), AudioPlayMode::Single);
    AudioManager::Instance().Set3DAttributes(sound, object());
}
void WaterGunV2::ForceStopFire() {
    if (waterShotParticle) {
        waterShotParticle->colliderForce = originColliderForce;
        waterShotParticle->stop(true, true);
        waterShotParticle->object().setActive(false);
    }
    if (std::exchange(isFiring, false)) AudioManager::Instance().Stop(sound, 1);
}

void WaterGunV2::onFrame() {
    if (forceUse) PullTrigger(1);
    if (!propItem || !isFiring || ++step < looksAreEvery) return;
    step = 0;
    look();
}

void WaterGunV2::look() {
    AudioManager::Instance().Set3DAttributes(sound, object());
    if (!waterPointTransform) return;
    Ref<WaterGunV2> self(this); // scripts may end it
    Found found = wet();
    if (found.body && self && propItem) ask(propItem->luaOnWaterGunHitNpc, propItem->luaObject);
    if (found.ground && self && propItem) ask(propItem->luaOnWaterGunHitGround, propItem->luaObject, found.groundPoint);
    if (!self || !isFiring) return;
    if (handSide != ControllerHand::None && input) input->VibrateController(vibrationIntensity, vibrationIntensity, 0.1f, handSide);
    if (found.hand) shotHandFrameDecay = 3;
    if (waterShotParticle) waterShotParticle->colliderForce = shotHandFrameDecay > 0 ? 0 : originColliderForce;
    if (shotHandFrameDecay > 0) --shotHandFrameDecay;
}

// Water goes through people and things, but not through what stands fast: who is behind a wall stays dry.
WaterGunV2::Found WaterGunV2::wet() {
    Found found;
    for (const Hit& hit : marks::hitsAlong(waterPointTransform->position(), waterPointTransform->forward(), reach, waterDetectLayer)) {
        if (!hit.collider || hit.object()->isBelow(object())) continue;
        SceneObject& struck = *hit.object();
        found.hand |= struck.tag() == "Hand";
        if (auto* mark = struck.get<DecalProjectorHelper>()) {
            mark->onHitByWaterGun();
            continue;
        }
        Ref<PropItem> prop = struck.get<PropItem>();
        if (hit.collider->isTrigger() && !prop) continue; // a place, not a thing
        if (struck.name().find("Ground") != std::string::npos) found.ground = true, found.groundPoint = hit.point;
        else found.body = true;
        bool isWall = !hit.collider->isTrigger() && !hit.body();
        if (prop && std::find(detectionTypes.begin(), detectionTypes.end(), prop->propType) != detectionTypes.end())
            ask(prop->luaOnWaterGunHit, prop->luaObject);
        if (isWall) break;
    }
    return found;
}

void WatergunCollider::onStart() {
    if (auto* jet = object().get<ParticleEffect>()) jet->onHit.add(*this, [this](Ref<SceneObject> other) { OnParticleCollision(other); });
}
void WatergunCollider::OnParticleCollision(SceneObject* other) {
    if (!other) return;
    if (other->name() == "cotton_bud_collider") return Observer::Instance().Dispatch(97001, {});
    if (other->tag() != "Hand") return;
    if (auto* grabber = other->inChildren<Hestan::Grabber>()) Observer::Instance().Dispatch(97002, {grabber});
}

DESCRIBE_ENUM(WaterGunV2::TriggerMoveType, X, Y, Z);
DESCRIBE(WaterGunV2, Hestan::GrabbableEvents) {
    field<&Self::waterShotParticle>("waterShotParticle");
    field<&Self::triggerTransform>("triggerTransform");
    field<&Self::triggerMoveType>("triggerMoveType");
    field<&Self::triggerSensitivity>("triggerSensitivity");
    field<&Self::triggerValueThreshold>("triggerValueThreshold");
    field<&Self::detectionTypes>("detectionTypes");
    field<&Self::waterPointTransform>("waterPointTransform");
    field<&Self::waterDetectLayer>("waterDetectLayer");
    field<&Self::vibrationIntensity>("vibrationIntensity");
    field<&Self::forceUse>("forceUse");
    method<&Self::PullTrigger>("PullTrigger");
    method<&Self::ForceStopFire>("ForceStopFire");
}
DESCRIBE(WatergunCollider, Component) { method<&Self::OnParticleCollision>("OnParticleCollision"); }
