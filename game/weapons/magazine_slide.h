#pragma once

#include "engine/physics/body.h"
#include "game/grab/grabbable.h"
#include "game/render/outline.h"
#include "game/weapons/ammo_listener.h"
#include "game/weapons/grabber_area.h"

namespace Hestan {

// The socket of a tool: a magazine slides up along its y axis and locks when it is home. A hand at it pulls the
// magazine out, and the tool's button throws it out. While it is locked its body is switched off: it is a part of the
// tool.
class MagazineSlide : public engine::Component {
public:
    engine::Ref<Grabbable> AttachedWeapon; // the tool
    float ClipSnapDistance = 0.075f;       // metres from home at which it locks
    float ClipUnsnapDistance = 0.15f;      // at which it is out
    float EjectForce = 1;                  // metres a second
    engine::Ref<Grabbable> HeldMagazine;
    float MagazineDistance = 0; // from home, metres

    virtual void AttachGrabbableMagazine(Grabbable* mag, engine::Collider* magCollider);
    void EjectMagazine();
    void OnGrabberEnter(); // a hand comes to the magazine
    void OnGrabberEmpty(); // the last one is gone

    void onStart() override;
    void onStep() override;
    void onAfterFrame() override;
    void onTriggerEnter(engine::Collider& collider) override;
    void onDisable() override;

private:
    DESCRIBED;
    void giveToHand();
    void attachMagazine();
    Grabbable* detachMagazine();
    void forget();
    void makeToolGrabbable();
    bool isRested(double since, float seconds) const;
    engine::Pose home() const;
    void tellTool(void (AmmoListener::*what)());
    engine::Routine eject(engine::Ref<Grabbable> magazine);

    engine::Ref<Outline> HeldMagazineOutLine;
    engine::Ref<engine::Collider> HeldCollider;
    engine::Ref<GrabberArea> grabClipArea;
    engine::Ref<Grabbable> lastOut;
    bool magazineInPlace = false, lockedInPlace = false, blocksTool = false;
    double lastEjectTime = 0;
};

}
