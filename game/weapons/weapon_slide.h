#pragma once

#include "engine/audio/source.h"
#include "engine/physics/joint.h"
#include "game/grab/grabbable.h"

namespace Hestan {

class RaycastWeapon;

// The slide of a pistol, or the plunger of a syringe, which a hand moves along the tool's z axis. Reaching the rear
// stop loads the tool. Content provides a drive that moves the slide forwards again, such as a joint's. At rest the
// slide's body is disabled, so that the slide is part of the tool and doesn't tremble.
class WeaponSlide : public engine::Component {
public:
    float MinLocalZ = -0.03f; // metres; the rear stop
    float MaxLocalZ = 0;      // metres; the front stop, where the slide rests
    bool LockedBack = false;
    engine::Keep<engine::AudioClip> SlideReleaseSound, LockedBackSound;
    bool ZeroMassWhenNotHeld = true; // keeps the slide from tipping over a tool that no hand holds

    virtual void LockBack();
    virtual void UnlockBack();
    virtual void LockSlidePosition(); // called before the player teleports
    virtual void UnlockSlidePosition();
    void place(const engine::Vector3& local); // called by a shot; the slide stays there for at least one physics step

    void onStart() override;
    void onEnable() override;
    void onDisable() override;
    void onFrame() override;
    void onStep() override;

private:
    bool isInHands() const;
    void setLoose(bool loose);
    engine::Vector3 onRail(float z) const { return {initial.position.x, initial.position.y, z}; }
    void reachRear();
    void reachFront();
    engine::Routine unfreeze();

    bool slidingBack = true; // true: the tool is loaded when the slide reaches the rear stop
    engine::Ref<RaycastWeapon> parentWeapon;
    engine::Ref<Grabbable> parentGrabbable, thisGrabbable;
    engine::Ref<engine::AudioSource> audioSource; // its clip has 0.2 s for moving back, then 0.15 s for moving forwards
    engine::Ref<engine::Body> rigid, tool;
    engine::Ref<engine::Joint> joint;               // connects the slide to the tool; may be null
    float initialMass = 1;                          // kilograms
    engine::Pose initial;                           // local
    std::optional<engine::Vector3> pendingPosition; // local; applied by the next physics step
    std::optional<engine::Vector3> lockedPosition;  // local; set while the player teleports
};

}
