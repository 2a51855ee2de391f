#pragma once

#include "engine/animation/clip_player.h"
#include "engine/input/action.h"
#include "engine/physics/trigger_box.h"

namespace Hestan {

// On a seat with a trigger box: seats the player on an input action, and lets them stand up when they push a stick.
// While the player sits, the colliders of the parent object are disabled, but not those of its other children.
class SitDownResponse : public engine::TriggerResponse {
public:
    enum class ReferenceType { ObjectReference, ObjectName, CollisionObject };

    engine::Ref<engine::SceneObject> animationTarget; // the object to seat
    std::string targetObjectName;
    // Integer parameter of the animator that selects the pose; -1: no pose.
    std::string animatorParameter = "interaction";
    int animatorParameterValue = 0;
    bool stopAnim = false;
    engine::Keep<engine::Clip> animationClip; // played on the object to seat while the trigger box responds
    ReferenceType referenceType = ReferenceType::ObjectReference;
    engine::Keep<engine::InputAction> startAction, endAction;
    engine::Vector3 sitPositionOffset{0}; // metres, in world space
    engine::Vector3 directorEuler{0};     // degrees; direction that the seat faces
    // Metres along the direction that the seated player faces. Negative values move players back, at most to the seat.
    float sitRadiusOffset = 0;
    // Degrees around the seat's direction. A player who approaches within this angle then faces where they came from;
    // others face the seat's direction.
    float zoneAngle = 0;
    float trackingYOffset = 0; // metres that the view is raised while seated
    bool isStand = true;

    // For controls on a phone's screen, which replace the actions.
    bool CanSitDown() const; // whether a standing player is in the trigger box
    void SitDown();
    void StandUp();

    bool ExecuteAction(engine::SceneObject* collisionObject) override;
    void Validation() override;
    void onFrame() override;
    void onDisable() override;

private:
    engine::SceneObject* visitor() const; // the first object in the trigger box, or null
    engine::SceneObject* chooseTarget(engine::SceneObject* collisionObject);
    void playClip(engine::SceneObject& target);
    void sit(engine::SceneObject& target);
    void setColliders(bool on);
    void lift(float by);
    void setPose(int value);
    engine::Vector3 facing(const engine::Vector3& towardsPerson) const;
    engine::Ref<engine::SceneObject> seated, trackingSpace;
    float raised = 0; // metres by which the view was raised; `trackingYOffset` may have changed since
    std::vector<engine::Ref<engine::Collider>> disabledColliders;
    engine::Ref<engine::TriggerBox> box;
};

}
