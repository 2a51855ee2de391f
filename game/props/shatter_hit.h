#pragma once

#include "engine/physics/contact.h"
#include "game/grab/grabbable.h"
#include "game/grab/prop_item.h"
#include "game/grab/velocity_tracker.h"
#include "game/patient/extensions_behaviour_tree.h"

// Notifies a prop's script when the prop's striking side hits something fast enough.
class ShatterHit : public engine::Component {
public:
    engine::Ref<ExtensionsBehaviourTree> enc; // null: uses the one on this object
    engine::Ref<Hestan::Grabbable> grabbale;
    engine::Ref<engine::Collider> hitTrigger; // the trigger of the striking side
    uint32_t hitLayerMask = 0;
    engine::Ref<Hestan::VelocityTracker> velocityTracker;
    std::vector<std::string> hitTags;
    float speedThreshold = 0; // minimum speed of a hit, metres per second; 0: any speed
    bool IsEnableHit = false;

    void AfterGrab(Hestan::Grabber* grabber);
    void onStart() override;
    void onTriggerEnter(engine::Collider& other) override;

private:
    bool isOfHolder(const engine::SceneObject& part) const; // true for parts of a hand that holds the prop
};

// Forwards the trigger and collision events of its object, except `triggerStay` and `colliderStay`, which are never
// raised.
class ItemCollisionTrigger : public engine::Component {
public:
    engine::Ref<engine::Collider> triggerCollider; // unused; kept for existing content
    engine::Event<engine::Collider*> triggerEnter, triggerExit, triggerStay;
    engine::Event<const engine::Contact&> colliderEnter, colliderExit, colliderStay;

    void ClearAllListeners();
    void onTriggerEnter(engine::Collider& other) override { triggerEnter.raise(&other); }
    void onTriggerExit(engine::Collider& other) override { triggerExit.raise(&other); }
    void onContactBegin(const engine::Contact& contact) override { colliderEnter.raise(contact); }
    void onContactEnd(const engine::Contact& contact) override { colliderExit.raise(contact); }
    void onDestroy() override { ClearAllListeners(); }
};

// An area where props are chopped up: calls back for each prop of the listed types that enters it.
class ChoppedUpController : public engine::Component {
public:
    std::vector<std::string> detectionLayers; // empty: all layers
    std::vector<PropType> detectionTypes;
    int layerValue = -1;
    engine::Callback<void()> onChoppedUpCallBack;

    void InitCallBack(engine::Callback<void()> callback) { onChoppedUpCallBack = std::move(callback); }
    void RemoveCallBack() { onChoppedUpCallBack = {}; }
    void onStart() override;
    void onTriggerEnter(engine::Collider& other) override;
};
