/*
 * Poses two animated bodies with inverse kinematics and fits a full body to the player's height.
 * Both animated bodies find their bones in `onStart` and add `reachTargets` to the animator's
 * `onIk`, and that callback turns the followed objects into goals for the limbs and the gaze.
 * `IKDummy` works in two stages: `onAfterFrame` turns the body and stores the hands' relative
 * poses, and `reachTargets` later reads them. Scaling is independent of both, and happens only on
 * a key or button press.
 */
#include "game/hands/character_ik.h"

#include "engine/graphics/camera.h"
#include "game/controls/input_bridge.h"

using namespace engine;

namespace Hestan {

// Clears the goals of head and limbs; otherwise a disabled body would keep reaching for the player's last position.
static void clearGoals(Animator* animator) {
    // `onDisable` calls this even if `onStart` found no animator.
    if (!animator) return;
    for (Limb limb : {Limb::LeftHand, Limb::RightHand, Limb::LeftFoot, Limb::RightFoot})
        animator->setGoalWeights(limb, 0, 0);
    animator->setLookAtWeight(0);
}

// --- the player's body

void CharacterIK::onStart() {
    animator = object().get<Animator>();
    if (!animator) return;
    headBone = animator->bone(HumanBone::Head);
    leftHandJoint = animator->bone(HumanBone::LeftHand);
    rightHandJoint = animator->bone(HumanBone::RightHand);
    leftShoulderJoint = animator->bone(HumanBone::LeftShoulder);
    rightShoulderJoint = animator->bone(HumanBone::RightShoulder);
    animator->onIk.add(*this, &CharacterIK::reachTargets);
}

// Writes a scale in both cases, so that a part returns as soon as its flag is cleared. A shown
// bone gets scale 1, whatever scale it had before. Bones below a shrunken one shrink with it, so
// hiding an arm hides its hand too.
void CharacterIK::onFrame() {
    auto hide = [](SceneObject* bone, bool isHidden, const Vector3& hiddenScale) {
        if (bone) bone->setLocalScale(isHidden ? hiddenScale : Vector3(1));
    };
    hide(headBone, HideHead, Vector3(0));
    hide(leftShoulderJoint, HideLeftArm, hideBoneScale);
    hide(rightShoulderJoint, HideRightArm, hideBoneScale);
    hide(leftHandJoint, HideLeftHand, Vector3(0));
    hide(rightHandJoint, HideRightHand, Vector3(0));
    hide(HipsJoint, HideLegs, Vector3(0));
}

void CharacterIK::onDisable() { clearGoals(animator); }

void CharacterIK::reachTargets(int) {
    if (!isActive() || !animator) return;
    std::pair<Limb, SceneObject*> hands[] = {{Limb::LeftHand, FollowLeftController},
                                             {Limb::RightHand, FollowRightController}};
    // Sets the weights to zero instead of just returning, because goals from an earlier call would
    // otherwise stay in force.
    if (!IKActive) {
        for (auto& [limb, target] : hands) animator->setGoalWeights(limb, 0, 0);
        return animator->setLookAtWeight(0);
    }
    if (FollowHead) {
        animator->setLookAtWeight(1);
        animator->setLookAtPosition(FollowHead->position());
    }
    for (auto& [limb, target] : hands) {
        if (!target) continue;
        animator->setGoalWeights(limb, 1, 1);
        animator->setGoalPosition(limb, target->position());
        animator->setGoalRotation(limb, target->rotation());
    }
    for (auto& [limb, target] :
         {std::pair<Limb, SceneObject*>{Limb::LeftFoot, FollowLeftFoot}, {Limb::RightFoot, FollowRightFoot}}) {
        if (!target) continue;
        // The weight is also written while the feet are inactive, which releases them from their
        // last goal. Only x and z follow the target: with `FootYPosition` 0, a target at (1, 0.4,
        // 2) gives the goal (1, 0, 2).
        animator->setGoalPositionWeight(limb, IKFeetActive ? 1 : 0);
        Vector3 place = target->position();
        if (IKFeetActive) animator->setGoalPosition(limb, {place.x, FootYPosition, place.z});
    }
}

// --- the second body

SceneObject* IKDummy::SetParentAndLocalPosRot(const std::string& transformName, SceneObject* parentToSet) {
    // Creates a new object on each call; it doesn't move an existing one.
    return &world().create(transformName, parentToSet);
}

void IKDummy::onStart() {
    if (Camera* camera = Camera::main()) cam = camera->object();
    animator = object().get<Animator>();
    if (animator) {
        headBone = animator->bone(HumanBone::Head);
        animator->onIk.add(*this, &IKDummy::reachTargets);
    }
    // If `PlayerTransform` is preset, nothing is looked up, so the head and both hand anchors must
    // be preset as well. If it isn't, the lookup replaces whatever they held.
    if (!PlayerTransform) {
        PlayerTransform = world().findByTag("Player");
        HeadFollow = world().find("CenterEyeAnchor");
        LeftHandFollow = world().find("LeftControllerAnchor");
        RightHandFollow = world().find("RightControllerAnchor");
    }
    // Each hand has one helper below this body and one below the player. `Hand::follow` carries a
    // pose from one parent to the other through them.
    leftHand.dummy = SetParentAndLocalPosRot("leftDummy", &object());
    rightHand.dummy = SetParentAndLocalPosRot("rightHandDummy", &object());
    lookatDummy = SetParentAndLocalPosRot("lookatDummy", &object());
    leftHand.onPlayer = SetParentAndLocalPosRot("leftHandOnPlayer", PlayerTransform);
    rightHand.onPlayer = SetParentAndLocalPosRot("rightHandOnPlayer", PlayerTransform);
}

void IKDummy::onAfterFrame() {
    if (!HeadFollow || !PlayerTransform || !cam) return;
    object().lookAt(cam->position());
    // `lookAt` also tilts the body when the camera is higher or lower. Keeping only the y angle
    // leaves it upright. This must precede the next step, which uses the body's rotation.
    object().setLocalEulerAngles({0, object().localEulerAngles().y, 0});
    if (lookatDummy) lookatDummy->setPose(cam->position(), object().rotation());
    leftHand.follow(LeftHandFollow);
    rightHand.follow(RightHandFollow);
}

void IKDummy::onDisable() { clearGoals(animator); }

// Gives the hand the same pose relative to this body as the player's hand has relative to the player.
void IKDummy::Hand::follow(SceneObject* anchor) {
    if (!anchor || !dummy || !onPlayer) return;
    // Setting the world pose and reading back the local one converts the anchor into the player's
    // space. With an unrotated, unscaled player at (1, 0, 0), an anchor at (1.2, 1, 0.3) gives
    // `localPos` (0.2, 1, 0.3).
    onPlayer->setPose(anchor->pose());
    localPos = onPlayer->localPosition();
    localRot = onPlayer->localRotation();
    dummy->setLocalPose(localPos, localRot);
}

void IKDummy::reachTargets(int) {
    if (!isActive() || !animator || !cam) return;
    animator->setLookAtWeight(1);
    animator->setLookAtPosition(cam->position());
    reachWith(Limb::LeftHand, leftHand, LeftHandsOffset);
    reachWith(Limb::RightHand, rightHand, RightHandsOffset);
}

void IKDummy::reachWith(Limb limb, const Hand& hand, const Vector3& offset) {
    if (!ThisEyeBone || !hand.dummy) return;
    animator->setGoalWeights(limb, 1, 1);
    // `localPos` is measured from the player's origin but applied from the eye bone, and `offset`
    // bridges the two. For example, (0.2, 1, 0.3) with an offset of (0, -1.6, 0) becomes (0.2,
    // -0.6, 0.3), which is below the eyes.
    animator->setGoalPosition(limb, ThisEyeBone->toWorld(hand.localPos + offset));
    animator->setGoalRotation(limb, object().rotation() * hand.dummy->localRotation());
}

// --- the body's height

void HestanIKPlayerScale::onAfterFrame() {
    if (!InputBridge::Instance().GetControllerBindingValue(ScalePlayerInput) &&
        !world().part<Input>().keys.wentDown(Key::Enter))
        return;
    if (!ik || !ik->headTarget || !ik->bones.root) return;
    SceneObject& root = *ik->bones.root;
    // Not the head's current height, because `ik` has already moved the head to its target.
    float height = ik->restingHeight(), wantedHeight = ik->headTarget->position().y - root.position().y;
    // A resting height of 1.6 and a wanted height of 1.8 enlarge the root by 1.125 when `scaleMlp`
    // is 1. The limits prevent a division by almost zero, and a collapsed or inverted body when
    // the target is level with the root or below it.
    if (height > 0.01f && wantedHeight > 0.01f)
        root.setLocalScale(root.localScale() * (wantedHeight / height * scaleMlp));
}

}

using namespace Hestan;
DESCRIBE(Hestan::CharacterIK, Component) {
    FIELDS(FollowLeftController, FollowRightController, FollowLeftFoot, FollowRightFoot, FollowHead, FootYPosition,
           IKActive, IKFeetActive, HideHead, HideLeftArm, HideRightArm, HideLeftHand, HideRightHand, HideLegs,
           HipsJoint, hideBoneScale);
}
DESCRIBE(Hestan::IKDummy, Component) {
    FIELDS(ThisEyeBone, PlayerTransform, HeadFollow, RightHandFollow, LeftHandFollow, LeftHandsOffset,
           RightHandsOffset);
}
DESCRIBE(Hestan::HestanIKPlayerScale, Component) {
    FIELDS(ik, scaleMlp, ScalePlayerInput);
    METHODS(ScaleRoot);
}
