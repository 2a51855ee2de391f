#pragma once

#include "game/grab/grabbable.h"
#include "game/grab/rigid_grab.h"
#include "game/patient/patient_ragdoll.h"

// Another muscle's hold while a limb is grabbed.
struct OnGrabMuscleProp {
    std::string name;
    float muscleWeight = 0;
    engine::Ref<engine::Muscle> muscle;
};

struct MuscleCollisionSetting {
    MuscleCollisionSetting() = default;
    explicit MuscleCollisionSetting(float deathThreshold) : deathThreshold(deathThreshold) {}

    std::string name; // the muscle's
    float deathThreshold = 10;
    float forceScale = 1, unPinScale = 1, collisonUnpinScale = 1;
    float muscleWeight = 1; // becomes the most that the muscle is pinned
    float muscleDamper = 1, maxForce = 7.3f;
    bool angularPinning = true;
    engine::Ref<engine::SceneObject> customTarget;
    std::vector<OnGrabMuscleProp> onGrabMuscleProps;
    engine::Ref<engine::Muscle> muscle;
};

// On the animated patient: tunes the muscles of its ragdoll, and changes them while a hand holds a limb.
class RagdollMuscleHelper : public LimbBody {
public:
    using Muscle = engine::Muscle;

    int characterLayers = 8, ragdollLayers = 9;
    float muscleSpring = 30, muscleDamper = 1; // of the whole body
    float recoverDelta = 1;                    // seconds
    float massScale = 1;
    float grabTime = 0.5f;
    engine::Ref<engine::SceneObject> Lhand, Rhand; // their capsules let a hand through that holds them
    std::vector<MuscleCollisionSetting> muscleProps, originMuscleProps; // while grabbed; as they were before
    std::vector<engine::Ref<RigidGrab>> rigidGrabs;
    bool comesUpToHand = false;                   // that holds him, as he leaves his seat
    bool staysAtHand = false;                     // each limb that one holds
    int hasCustomTarget = 0;                      // limbs that are held
    std::vector<engine::Ref<Muscle>> muscleStack; // in the order in which they were taken
    engine::Event<std::string> OnDragGrabEvent, OnDragReleaseEvent;
    engine::Event<engine::SceneObject*, engine::SceneObject*, Hestan::Grabber*> OnPulledOff; // limb, item, hand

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

    // What the limbs ask, by muscle index.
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
    void setHandOpen(const Muscle& muscle, bool open);
    void placeTarget(engine::SceneObject& target, const Muscle& muscle);
    void showTargets();
    bool isLimp() const;
    void lead(const engine::Pose& way);

    engine::Ref<PatientRagdoll> body;
    std::vector<float> masses;                             // before any scale
    engine::Pose stood;                                    // in the last frame
    std::vector<engine::Ref<engine::SceneObject>> targets; // one for each limb that was asked for
};
