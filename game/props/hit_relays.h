#pragma once

#include "engine/physics/contact.h"
#include "game/grab/grabbable.h"
#include "game/grab/prop_item.h"
#include "game/grab/velocity_tracker.h"
#include "game/patient/extensions_behaviour_tree.h"

// Tells a prop's script that its striking side has hit something, fast enough.
class ShatterHit : public engine::Component {
public:
    engine::Ref<ExtensionsBehaviourTree> enc; // none: the one beside it
    engine::Ref<Hestan::Grabbable> grabbale;
    engine::Ref<engine::Collider> hitTrigger; // the striking side
    uint32_t hitLayerMask = 0;
    engine::Ref<Hestan::VelocityTracker> velocityTracker;
    std::vector<std::string> hitTags;
    float speedThreshold = 0; // metres a second; 0: any speed
    bool IsEnableHit = false;

    void AfterGrab(Hestan::Grabber* grabber);
    void onStart() override;
    void onTriggerEnter(engine::Collider& other) override;

private:
    bool isOfHolder(const engine::SceneObject& part) const; // of a hand that has it
};

// Passes on what touches its object.
class ItemCollisionTrigger : public engine::Component {
public:
    engine::Ref<engine::Collider> triggerCollider;
    engine::Event<engine::Collider*> triggerEnter, triggerExit, triggerStay;
    engine::Event<const engine::Contact&> colliderEnter, colliderExit, colliderStay;

    void ClearAllListeners();
    void onTriggerEnter(engine::Collider& other) override { triggerEnter.raise(&other); }
    void onTriggerExit(engine::Collider& other) override { triggerExit.raise(&other); }
    void onContactBegin(const engine::Contact& contact) override { colliderEnter.raise(contact); }
    void onContactEnd(const engine::Contact& contact) override { colliderExit.raise(contact); }
    void onDestroy() override { ClearAllListeners(); }
};

// A place where props are chopped up.
class ChoppedUpController : public engine::Component {
public:
    std::vector<std::string> detectionLayers; // none: all
    std::vector<PropType> detectionTypes;
    int layerValue = -1;
    engine::Callback<void()> onChoppedUpCallBack;

    void InitCallBack(engine::Callback<void()> callback) { onChoppedUpCallBack = std::move(callback); }
    void RemoveCallBack() { onChoppedUpCallBack = {}; }
    void onStart() override;
    void onTriggerEnter(engine::Collider& other) override;
};
