#pragma once

#include "engine/animation/clip_player.h"
#include "engine/input/action.h"
#include "engine/physics/trigger_box.h"

namespace Hestan {

// On a seat with a trigger box: seats the player on an action, and lets him stand up when he pushes a stick.
class SitDownResponse : public engine::TriggerResponse {
public:
    enum class ReferenceType { ObjectReference, ObjectName, CollisionObject };

    engine::Ref<engine::SceneObject> animationTarget; // who sits
    std::string targetObjectName;
    std::string animatorParameter = "interaction"; // an integer of his animator: his pose; -1 is none
    int animatorParameterValue = 0;
    bool stopAnim = false;
    engine::Keep<engine::Clip> animationClip; // played by him whenever the box answers
    ReferenceType referenceType = ReferenceType::ObjectReference;
    engine::Keep<engine::InputAction> startAction, endAction;
    engine::Vector3 sitPositionOffset{0}; // metres, in the world
    engine::Vector3 directorEuler{0};     // where the seat faces; degrees
    float sitRadiusOffset = 0;            // metres along the way he faces
    float zoneAngle = 0;                  // who comes from within it sits as he came; degrees
    float trackingYOffset = 0;            // metres that the view is lifted
    bool isStand = true;

    bool ExecuteAction(engine::SceneObject* collisionObject) override;
    void Validation() override;
    void onFrame() override;
    void onDisable() override;

private:
    engine::SceneObject* chooseTarget(engine::SceneObject* collisionObject);
    void playClip(engine::SceneObject& target);
    void sit(engine::SceneObject& target);
    void standUp();
    void setColliders(bool on);
    void lift(float by);
    void setPose(int value);
    engine::Vector3 facing(const engine::Vector3& person) const;
    engine::Ref<engine::SceneObject> seated, trackingSpace;
    std::vector<engine::Ref<engine::Collider>> switchedOff;
    engine::Ref<engine::TriggerBox> box;
};

}
