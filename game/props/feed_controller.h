#pragma once

#include "engine/animation/easing.h"
#include "game/grab/fix_joint.h"
#include "game/grab/grabbable.h"
#include "game/grab/passing.h"
#include "game/grab/prop_item.h"

// On food: tells the scripts when the patient's mouth should open for it, close again, or chew. The food is in a hand,
// or on a skewer that is.
class FeedController : public engine::Component {
public:
    using Transform = engine::SceneObject;

    engine::Ref<Transform> npc, mouthCenter; // as the food last saw them
    float openMouthDistance = 0.2f, closeMouthDistance = 0.3f,
          chewDistance = 0.06f; // metres; 0: nobody chews by distance
    float trueDistance = 0;     // for scripts
    engine::Callback<void()> OnMouthOpened, OnMouthClosed;
    engine::Callback<void(bool)> OnChewingStarted; // with `SetActiveChewing`
    bool SetActiveChewing = false;                 // the food is still there while the patient chews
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
    engine::Ref<Hestan::Grabbable> grabbable, fixJointGrabbable; // itself, and its skewer
    engine::Ref<FixJoint> joint;
    engine::ListenerKey jointKey{};
    std::vector<engine::Ref<engine::Collider>> colliders;
    engine::Ref<PropItem> propItem;
    Passing handAndFood;
};
