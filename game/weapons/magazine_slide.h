#pragma once

#include "engine/physics/body.h"
#include "game/grab/grabbable.h"
#include "game/render/outline.h"
#include "game/weapons/ammo_listener.h"
#include "game/weapons/grabber_area.h"

namespace Hestan {

// The magazine socket of a tool. A magazine slides in along the socket's y axis and locks at the end. A hand can pull
// it out, and a button of the tool ejects it. The body of a locked magazine is disabled, so that the magazine is part
// of the tool.
class MagazineSlide : public engine::Component {
public:
    engine::Ref<Grabbable> AttachedWeapon; // the tool
    float ClipSnapDistance = 0.075f;       // metres from the end at which the magazine locks
    float ClipUnsnapDistance = 0.15f;      // metres from the end at which the magazine is out
    float EjectForce = 1;                  // metres per second
    engine::Ref<Grabbable> HeldMagazine;
    float MagazineDistance = 0; // metres from the end

    virtual void AttachGrabbableMagazine(Grabbable* mag, engine::Collider* magCollider);
    void EjectMagazine();
    void OnGrabberEnter(); // a hand has reached the magazine
    void OnGrabberEmpty(); // the last hand has left the magazine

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
    void clearMagazine();
    void blockTool();
    void makeToolGrabbable();
    bool hasPassed(double since, float seconds) const;
    bool staysIn() const;
    engine::Pose targetPose() const;
    void notifyTool(void (AmmoListener::*what)());
    engine::Routine eject(engine::Ref<Grabbable> magazine);

    engine::Ref<Outline> HeldMagazineOutLine;
    engine::Ref<engine::Collider> HeldCollider;
    engine::Ref<GrabberArea> grabClipArea;
    engine::Ref<Grabbable> lastDetached;
    bool magazineInPlace = false, isHandNear = false, blocksTool = false;
    double lastEjectTime = 0;
};

}
