#pragma once

#include "engine/animation/animator.h"
#include "game/grab/prop_item.h"

class ExtensionsBehaviourTree;
class ShapeChangeProxy;
class TweezersController;

// A swelling and the like: an animation that goes as far as the tweezers squeeze, forwards and back. At its end it has
// burst, once and for all.
class ShapeChangeController : public engine::Component {
public:
    engine::Ref<ExtensionsBehaviourTree> enc;
    engine::Ref<engine::Animator> animator; // its state has a speed that follows the parameter "speed"
    std::string stateName = "allergy1";
    bool afterInit = false; // somebody has squeezed it
    float end = 0;          // where it shall go, 0 to 1
    float speed = 0, normalizedTime = 0;
    int shapeChangeInterval = 100; // milliseconds between two requests, at least
    int setSpeedTimes = 0;
    bool alreadyDestroyed = false; // it has burst

    void SetExtensionsBehaviourTree(ExtensionsBehaviourTree* bridge);
    void ChangeShape(float end, ShapeChangeProxy* whoChangedMe);
    void setSpeed(float speed);

    void onStart() override { setSpeed(0); }
    void onFrame() override;

private:
    DESCRIBED;
    void burst();
    int64_t lastShapeChangeTime = -1000000; // milliseconds, unscaled
    engine::Ref<ShapeChangeProxy> _whoChangedMe;
};

// On the tweezers: the swelling between their tips.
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
