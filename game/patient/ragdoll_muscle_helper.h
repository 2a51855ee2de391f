#pragma once

#include "game/grab/grabbable.h"
#include "game/grab/rigid_grab.h"
#include "game/patient/patient_ragdoll.h"

// Pin weight of another muscle while a limb is grabbed.
struct OnGrabMuscleProp {
    std::string name;
    float muscleWeight = 0;
    engine::Ref<engine::Muscle> muscle;
};

struct MuscleCollisionSetting {
    MuscleCollisionSetting() = default;
    explicit MuscleCollisionSetting(float deathThreshold) : deathThreshold(deathThreshold) {}

    std::string name; // name of the muscle
    float deathThreshold = 10;
    float forceScale = 1, unPinScale = 1, collisonUnpinScale = 1;
    float muscleWeight = 1; // becomes the muscle's maximum pin weight
    float muscleDamper = 1, maxForce = 7.3f;
    bool angularPinning = true;
    engine::Ref<engine::SceneObject> customTarget;
    std::vector<OnGrabMuscleProp> onGrabMuscleProps;
    engine::Ref<engine::Muscle> muscle;
};

// Configures the muscles of the animated patient's ragdoll, and changes them while a hand holds a limb.
class RagdollMuscleHelper : public LimbBody {
public:
    using Muscle = engine::Muscle;

    int characterLayers = 8, ragdollLayers = 9; // unused, kept for existing content
    float muscleSpring = 30, muscleDamper = 1;  // stiffness and damping of the whole body
    float recoverDelta = 1;                     // seconds
    float massScale = 1;
    float grabTime = 0.5f; // unused, kept for existing content
    // The patient's hands. Their capsules don't block a hand that holds them.
    engine::Ref<engine::SceneObject> Lhand, Rhand;
    std::vector<MuscleCollisionSetting> muscleProps;       // settings while a limb is grabbed
    std::vector<MuscleCollisionSetting> originMuscleProps; // the original settings
    std::vector<engine::Ref<RigidGrab>> rigidGrabs;
    int hasCustomTarget = 0;                      // number of limbs that are held
    std::vector<engine::Ref<Muscle>> muscleStack; // held muscles, in the order in which they were grabbed
    engine::Event<std::string> OnDragGrabEvent, OnDragReleaseEvent;
    // Raised with the limb, the item that was pulled off it, and the hand.
    engine::Event<engine::SceneObject*, engine::SceneObject*, Hestan::Grabber*> OnPulledOff;

    void InitMuscleProps();
    void InitOriginMuscleProps();
    void ApplyMuscleProps(std::vector<MuscleCollisionSetting>& settings);
    Muscle* ApplyMuscleProp(MuscleCollisionSetting& setting);
    void SetCustomTarget(Muscle* muscle, engine::SceneObject* customTarget);
    void OnGrabbedEvent(Muscle* muscle, engine::SceneObject* grabberPoint);
    void OnReleaseEvent(Muscle* muscle);
    void RegisterPulledOffEvent(const engine::Keep<engine::Function>& callback);
    void UnregisterPulledOffEvent(const engine::Keep<engine::Function>& callback);
    void OnDisPulledOff(RigidGrab* rigidGrab, engine::SceneObject* equipment, Hestan::Grabber* grabber);
    void ReleaseAllGrab();
    bool IsRigidBeGrab();

    PatientRagdoll* ragdoll() const { return body; }

    // Queries and reports from the limbs, by muscle index.
    int muscleOf(const engine::SceneObject& limb) override;
    engine::SceneObject* animatedTarget(int muscle) override;
    engine::SceneObject* joint(int muscle) override;
    engine::SceneObject* customTarget(int muscle) override;
    engine::Vector3 force(int muscle) override;
    void hit(int muscle, float unPin, const engine::Vector3& force, const engine::Vector3& point) override;
    void OnGrabbedEvent(int muscle, engine::SceneObject& grabPoint) override { OnGrabbedEvent(at(muscle), &grabPoint); }
    void OnReleaseEvent(int muscle) override { OnReleaseEvent(at(muscle)); }
    bool hasPinnedMuscles() override { return hasCustomTarget > 0; }
    void OnDisPulledOff(engine::SceneObject& limb, engine::SceneObject& item, Hestan::Grabber* grabber) override {
        OnPulledOff.raise(&limb, &item, grabber);
    }

    void onStart() override;

private:
    Muscle* at(int index) const;
    Muscle* find(const std::string& name) const { return body ? body->find(name) : nullptr; }
    void prepare();
    void setHandPassable(const Muscle& muscle, bool passable);
    void placeTarget(engine::SceneObject& target, const Muscle& muscle);
    void showTargets();
    bool isLimp() const;
    void updateSprings(const engine::Pose& movement);

    engine::Ref<PatientRagdoll> body;
    std::vector<float> masses;                             // the muscles' masses, not multiplied by `massScale`
    engine::Pose lastPose;                                 // the patient's pose in the last frame
    std::vector<engine::Ref<engine::SceneObject>> targets; // by muscle index; created on demand
};
