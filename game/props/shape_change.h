#pragma once

#include "engine/animation/animator.h"
#include "game/grab/prop_item.h"

class ExtensionsBehaviourTree;
class ShapeChangeProxy;
class TweezersController;

// A swelling or another part that tweezers can squeeze. The squeeze controls how far its animation plays, forwards and
// back. At the end of the animation it bursts, and stays burst.
class ShapeChangeController : public engine::Component {
public:
    engine::Ref<ExtensionsBehaviourTree> enc;
    engine::Ref<engine::Animator> animator; // needs a parameter "speed" that sets its state's speed
    std::string stateName = "allergy1";
    bool afterInit = false; // true after the first squeeze
    float end = 0;          // where the animation stops, 0 to 1
    float speed = 0, normalizedTime = 0;
    int shapeChangeInterval = 100; // minimum milliseconds between two changes
    int setSpeedTimes = 0;         // unused; kept for existing content
    bool alreadyDestroyed = false; // true after the part has burst

    void SetExtensionsBehaviourTree(ExtensionsBehaviourTree* bridge);
    void ChangeShape(float end, ShapeChangeProxy* whoChangedMe);
    void setSpeed(float speed);

    void onStart() override { setSpeed(0); }
    void onFrame() override;

private:
    DESCRIBED;
    void burst();
    int64_t lastShapeChangeTime = -1000000; // milliseconds, unscaled
    engine::Ref<ShapeChangeProxy> latestTweezers;
};

// On the tweezers: passes on their squeeze to the swelling between their tips.
class ShapeChangeProxy : public engine::Component {
public:
    engine::Ref<PropItem> propItem;
    engine::Ref<TweezersController> controller;
    engine::Ref<ShapeChangeController> closestClampable;

    void SetClosestClampable(engine::SceneObject* clamped) {
        closestClampable = clamped ? clamped->get<ShapeChangeController>() : nullptr;
    }
    void RemoveClosestClampable() { closestClampable = nullptr; }
    void ShapeChange(float normalizedTime);
    void closestClampableOnDestroy();
};
