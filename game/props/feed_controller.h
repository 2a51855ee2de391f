#pragma once

#include "engine/animation/easing.h"
#include "game/grab/fix_joint.h"
#include "game/grab/grabbable.h"
#include "game/grab/pass_through.h"
#include "game/grab/prop_item.h"

// On food: tells the scripts when the patient should open the mouth, close it again, or chew. This happens
// only while a hand holds the food or its skewer.
class FeedController : public engine::Component {
public:
    using Transform = engine::SceneObject;

    engine::Ref<Transform> npc, mouthCenter;                   // the current patient, updated while the food is held
    float openMouthDistance = 0.2f, closeMouthDistance = 0.3f; // metres
    float chewDistance = 0.06f;                                // metres; 0: only `FlyToMouthAndEat` starts the chewing
    float trueDistance = 0;                                    // unused; kept for existing content
    engine::Callback<void()> OnMouthOpened, OnMouthClosed;
    engine::Callback<void(bool)> OnChewingStarted; // receives the value of `SetActiveChewing`
    bool SetActiveChewing = false;                 // true: the food stays visible while the patient chews
    float flyDuration = 0.25f;                     // seconds
    engine::Ease flyEaseType = engine::Ease::InOutQuad;

    bool BGrabing() const;
    void InitCallBack(engine::Callback<void()> onMouthOpened, engine::Callback<void()> onMouthClosed,
                      engine::Callback<void(bool)> onChewingStarted);
    void RemoveAllInityCallBack() { InitCallBack({}, {}, {}); }
    void FlyToMouthAndEat();
    void Recover();
    void OnReputOnCabinet();
    void BreakFixjoint();

    void onCreate() override;
    void onFrame() override;
    void onDisable() override { closeMouth(); }

private:
    DESCRIBED;
    bool findMouth();
    void closeMouth();
    void watchMouth();
    void BeforeGrab(Hestan::Grabber* grabber);
    void OnGrab(Hestan::Grabber* grabber);
    void OnRelease();
    void OnFixJoint2Grabbable(engine::SceneObject* tool);

    bool isNearMouth = false, isEaten = false, grabing = false, bFixJoint = false, isFlying = false;
    engine::Ref<Hestan::Grabbable> grabbable, fixJointGrabbable; // the food's grabbable, and its skewer's
    engine::Ref<FixJoint> joint;
    engine::ListenerKey jointKey{};
    std::vector<engine::Ref<engine::Collider>> colliders;
    engine::Ref<PropItem> propItem;
    engine::IgnoredCollisions handAndFood;
};
