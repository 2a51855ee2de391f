#pragma once

#include "engine/audio/source.h"
#include "engine/physics/joint.h"
#include "game/grab/grabbable.h"

namespace Hestan {

class RaycastWeapon;

// The slide of a pistol, or the plunger of a syringe: a hand draws it along the tool's z axis. At its rear stop it
// loads. Whatever brings it back, such as a joint's drive, is content's. Where it rests its body is switched off: so it
// is a part of the tool, and nothing trembles.
class WeaponSlide : public engine::Component {
public:
    float MinLocalZ = -0.03f, MaxLocalZ = 0; // metres: the rear stop, and the front one, where it rests
    bool LockedBack = false;
    engine::Keep<engine::AudioClip> SlideReleaseSound, LockedBackSound;
    bool ZeroMassWhenNotHeld = true; // of the tool: a slide would pull it over

    virtual void LockBack();
    virtual void UnlockBack();
    virtual void LockSlidePosition(); // while the player is put elsewhere
    virtual void UnlockSlidePosition();
    void place(const engine::Vector3& local); // by a shot; it stays there for a step at least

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
    void playSoundInterval(float from, float to, float volume);
    engine::Routine unfreeze();

    bool slidingBack = true; // it will load at the rear stop
    engine::Ref<RaycastWeapon> parentWeapon;
    engine::Ref<Grabbable> parentGrabbable, thisGrabbable;
    engine::Ref<engine::AudioSource> audioSource; // the sound of a whole stroke: 0.2 s back, 0.15 s ahead
    engine::Ref<engine::Body> rigid, tool;
    engine::Ref<engine::Joint> joint;             // to the tool, if there is one
    float initialMass = 1;                        // kilograms
    engine::Pose initial;                         // local
    std::optional<engine::Vector3> wanted;        // local; until a step has put it there
    std::optional<engine::Vector3> _lockPosition; // while it is frozen
};

}
