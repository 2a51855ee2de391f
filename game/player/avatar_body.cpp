/*
 * Ties the player's full-body avatar to tracked targets and mirrors its pose onto copies.
 * `StartBind` looks up the targets by name, connects the hand controllers to the avatar's hands
 * and subscribes to the solver; after that, `OnPostUpdate` passes the solved bones to each copy,
 * while finger poses reach the copies through the hand posers' own event. Copies should therefore
 * be created after binding, when the posers are known. Separately, a dress-up mannequin turns
 * towards the camera and repeats the player's hand positions, and a small component applies stored
 * offsets by node name.
 */
#include "game/player/avatar_body.h"

#include "engine/graphics/camera.h"

#include <regex>

using namespace engine;

namespace Hestan {

// --- targets

void IKTargetReference::FindAllIkTargets() {
    ikTargets.clear();
    std::regex pattern(_regexPattern);
    // Descends before testing the child itself, so deeper matches are listed first, and
    // `GetIKTarget` returns the first entry of a name. The pattern may match any part of the name.
    // The lambda receives itself as `self` because it can't refer to its own name while its type
    // is being deduced.
    auto search = [&](auto& self, SceneObject& below) -> void {
        for (SceneObject* child : below.children()) {
            self(self, *child);
            if (std::regex_search(child->name(), pattern)) ikTargets.push_back({child->name(), child});
        }
    };
    search(search, object());
}

// Searches only the list, so `FindAllIkTargets` must have run, or the list must have been stored,
// before this is called.
SceneObject* IKTargetReference::GetIKTarget(const std::string& name) {
    for (auto& entry : ikTargets)
        if (entry.name == name) return entry.target;
    logError("Target not exit with name:{0}", name);
    return nullptr;
}

// --- copies

void DummyController::StartInit(FullBodyIk* masterIK) {
    playerIk = masterIK;
    ownIk = object().get<FullBodyIk>();
    if (ownIk) ownIk->setEnabled(false); // because `UpdatePose` sets the copy's bones
    // Yields null if the copy lacks this hand, and `UpdateHandPose` then skips it.
    auto poser = [this](const char* name) {
        SceneObject* hand = object().descendant(name);
        return hand ? hand->get<HandPoser>() : nullptr;
    };
    leftHandPoser = poser("LeftHandAnimationReference");
    rightHandPoser = poser("RightHandAnimationReference");
}

void DummyController::UpdatePose() {
    if (!playerIk || !ownIk) return;
    for (int i = 0; i < int(HumanBone::Count); ++i) {
        SceneObject *from = playerIk->bones[HumanBone(i)], *to = ownIk->bones[HumanBone(i)];
        if (!from || !to) continue;
        // Local values keep the copy standing where it was placed. A bone missing on either side
        // is skipped, and the toes take over the position but keep their own rotation.
        to->setLocalPosition(from->localPosition());
        if (HumanBone(i) != HumanBone::LeftToes && HumanBone(i) != HumanBone::RightToes)
            to->setLocalRotation(from->localRotation());
    }
}

void DummyController::UpdateHandPose(HandPoser* master) {
    if (!master) return;
    // Any device other than the right controller counts as the left hand.
    HandPoser* own = master->TrackingDevice == TrackableDevice::RightController ? rightHandPoser : leftHandPoser;
    if (!own) return;
    auto copy = [](SceneObject* from, SceneObject* to) {
        if (from && to) to->setLocalRotation(from->localRotation());
    };
    copy(master->WristJoint, own->WristJoint);
    // Pointers to members let one loop address the same finger on both hands.
    for (auto finger : {&HandPoser::ThumbJoints, &HandPoser::IndexJoints, &HandPoser::MiddleJoints,
                        &HandPoser::RingJoints, &HandPoser::PinkyJoints}) {
        auto &from = master->*finger, &to = own->*finger;
        // Joints are paired by index up to the shorter list: with four on one hand and three on
        // the other, the first three are copied.
        for (size_t i = 0; i < std::min(from.size(), to.size()); ++i) copy(from[i], to[i]);
    }
}

// --- the body

void PlayerSkinBindingHelper::StartBind() {
    // The value is set as the position itself, not added to it; zero leaves the object where it
    // is.
    if (length(offset) > 0) object().setPosition(offset);
    SceneObject* parent = object().parent();
    reference = parent ? parent->get<IKTargetReference>() : nullptr;
    FullBodyIk* body = ik();
    if (!reference || !body) return;
    body->headTarget = reference->GetIKTarget("IKEyeTarget");
    body->leftArmTarget = reference->GetIKTarget("IKLeftTarget");
    body->rightArmTarget = reference->GetIKTarget("IKRightTarget");
    // The controllers are found by climbing from the arm targets, so these must be assigned first.
    auto controllerAbove = [](const Ref<SceneObject>& target) {
        return target ? target->inParents<HandController>() : nullptr;
    };
    lhandController = controllerAbove(body->leftArmTarget);
    rhandController = controllerAbove(body->rightArmTarget);
    // Trackers are optional. A missing one leaves the existing target in place, whereas the head
    // and arm targets above become null if they aren't found.
    std::pair<const char*, Ref<SceneObject>*> trackers[] = {{"TrackerLeftFoot", &body->leftLegTarget},
                                                            {"TrackerRightFoot", &body->rightLegTarget},
                                                            {"TrackerHip", &body->pelvisTarget}};
    for (auto& [name, target] : trackers)
        if (SceneObject* tracker = reference->GetIKTarget(name)) *target = tracker;
    bindHand(lhandController, body->bones.leftHand, "LeftHandAnimationReference");
    bindHand(rhandController, body->bones.rightHand, "RightHandAnimationReference");

    body->setEnabled(true);
    body->solve();
    // Avoids a second subscription when the body is bound again.
    body->onSolved.remove(*this, &PlayerSkinBindingHelper::OnPostUpdate);
    body->onSolved.add(*this, &PlayerSkinBindingHelper::OnPostUpdate);
}

void PlayerSkinBindingHelper::bindHand(HandController* controller, SceneObject* hand, const char* reference) {
    if (!controller || !hand) return;
    // Without this child the controller keeps its previous animator and posers. The grabber below
    // is looked up independently and replaced only if one is found.
    if (SceneObject* animated = hand->child(reference)) {
        controller->HandAnimator = animated->get<Animator>();
        controller->handPoser = animated->get<HandPoser>();
        controller->autoPoser = animated->get<AutoPoser>();
    }
    SceneObject* grabber = hand->child("GrabberOffset/Grabber");
    if (auto* found = grabber ? grabber->get<Grabber>() : nullptr) controller->grabber = found;
}

// Yields nothing until `StartBind` has found the controllers and `bindHand` has given them posers.
std::vector<HandPoser*> PlayerSkinBindingHelper::handPosers() const {
    std::vector<HandPoser*> posers;
    for (auto& controller : {lhandController, rhandController})
        if (controller && controller->handPoser) posers.push_back(controller->handPoser);
    return posers;
}

DummyController* PlayerSkinBindingHelper::CreateDummyAvatar(const Vector3& position, const Quaternion& rotation,
                                                            SceneObject* parent) {
    if (!dummyReference) return nullptr;
    Pose pose{position, rotation};
    auto* dummy =
        dummyReference->instantiate(world(), parent ? parent : object().parent(), &pose).get<DummyController>();
    if (!dummy) return nullptr;
    // Needed before the first update, because `UpdatePose` does nothing until both skeletons are
    // known.
    dummy->StartInit(ik());
    // The copy listens to both hands and picks the matching one in `UpdateHandPose`.
    for (HandPoser* poser : handPosers()) poser->AfterDoPsseUpdate.add(*dummy, &DummyController::UpdateHandPose);
    dummyControllers.push_back(dummy);
    return dummy;
}

void PlayerSkinBindingHelper::RemoveDummyAvatar(DummyController* dummy) {
    if (!dummy) return;
    std::erase(dummyControllers, dummy);
    // Unsubscribes with the same object and method that `CreateDummyAvatar` registered, before the
    // copy is destroyed.
    for (HandPoser* poser : handPosers()) poser->AfterDoPsseUpdate.remove(*dummy, &DummyController::UpdateHandPose);
    dummy->object().destroy();
}

void PlayerSkinBindingHelper::OnPostUpdate() {
    // Loops over a snapshot, so that a change to `dummyControllers` during the updates can't
    // invalidate the iteration. Copies destroyed elsewhere show up as null references.
    for (auto& dummy : std::vector<Ref<DummyController>>(dummyControllers))
        if (dummy) dummy->UpdatePose();
}
void PlayerSkinBindingHelper::onDestroy() {
    // By default the copies are siblings of this object, not children, so they wouldn't disappear
    // along with it.
    for (auto& dummy : dummyControllers)
        if (dummy) dummy->object().destroy();
}

// --- the dress-up mannequin

void DressIKDummy::onStart() {
    if (Camera* camera = Camera::main()) cam = camera->object();
    // An unassigned player causes all four references to be looked up, replacing any that were
    // set.
    if (!PlayerTransform) {
        PlayerTransform = world().findByTag("Player");
        HeadFollow = world().find("CenterEyeAnchor");
        LeftHandFollow = world().find("LeftControllerAnchor");
        RightHandFollow = world().find("RightControllerAnchor");
    }
    leftHandDummy = world().create("leftDummy", &object());
    rightHandDummy = world().create("rightHandDummy", &object());
    lookatDummy = world().create("lookatDummy", &object());
    // Being children of the player, these helpers turn a hand's world pose into one relative to
    // the player.
    leftHandOnPlayer = world().create("leftHandOnPlayer", PlayerTransform);
    rightHandOnPlayer = world().create("rightHandOnPlayer", PlayerTransform);
}

void DressIKDummy::onAfterFrame() {
    if (!HeadFollow || !PlayerTransform || !cam) return;
    object().lookAt(cam->position());
    // Keeps only the turn about the vertical axis, so the mannequin stays upright when the camera
    // is higher or lower: (20, 135, 0) becomes (0, 135, 0).
    object().setEulerAngles({0, object().eulerAngles().y, 0});
    if (lookatDummy) lookatDummy->setPose(cam->position(), object().rotation());
    auto follow = [this](SceneObject* hand, SceneObject* onPlayer, SceneObject* dummy, Vector3& place, Quaternion& turn,
                         const Vector3& handOffset) {
        if (!hand || !onPlayer || !dummy) return;
        // Setting the world pose and then reading the local one does the conversion, so the order
        // matters.
        onPlayer->setPose(hand->pose());
        place = onPlayer->localPosition();
        turn = onPlayer->localRotation();
        // A hand at (0.3, 1.2, 0.4) from the player with an offset of (0, -0.1, 0) lands at (0.3,
        // 1.1, 0.4) in the eye bone's space, or in the mannequin's own if no bone is set. The
        // rotation follows the mannequin in both cases.
        Vector3 at = ThisEyeBone ? ThisEyeBone->toWorld(place + handOffset) : object().toWorld(place + handOffset);
        dummy->setPose(at, object().rotation() * turn);
    };
    follow(LeftHandFollow, leftHandOnPlayer, leftHandDummy, leftHandLocalPos, leftHandLocalRot, LeftHandsOffset);
    follow(RightHandFollow, rightHandOnPlayer, rightHandDummy, rightHandLocalPos, rightHandLocalRot, RightHandsOffset);
}

void AttachNodeOffset::UpdatePositionAndRotation(const std::string& attachNodeName, SceneObject* target) {
    // The three lists are read in parallel, so the shortest sets the limit: with three names,
    // three positions and two rotations, the third name is ignored.
    size_t count = std::min({_attachNodeNames.size(), _offsetLocalPositions.size(), _offsetLocalRotations.size()});
    // The first entry with the name wins, and an unknown name changes nothing.
    for (size_t i = 0; i < count; ++i)
        if (_attachNodeNames[i] == attachNodeName)
            return (target ? *target : object())
                .setLocalPose(_offsetLocalPositions[i], euler(_offsetLocalRotations[i]));
}

}

using namespace Hestan;
DESCRIBE(Hestan::IKReference, Record) {
    constructor<>();
    FIELDS(name, target);
}
DESCRIBE(Hestan::IKTargetReference, Component) {
    FIELDS(ikTargets, _buttonName, _regexPattern);
    METHODS(FindAllIkTargets, GetIKTarget);
}
DESCRIBE(Hestan::DummyController, Component) {}
DESCRIBE(Hestan::PlayerSkinBindingHelper, Component) {
    FIELDS(reference, dummyReference, offset);
    // Copies exist only while the program runs, so the list isn't saved with the component.
    field<&Self::dummyControllers>("dummyControllers").isStored = false;
    METHODS(StartBind, AddDummyAvatar);
    // The default belongs to the last parameter, so the parent can be left out.
    method<&Self::CreateDummyAvatar>("CreateDummyAvatar").defaults(nullptr);
    METHODS(RemoveDummyAvatar, OnPostUpdate);
}
DESCRIBE(Hestan::DressIKDummy, Component) {
    FIELDS(ThisEyeBone, PlayerTransform, HeadFollow, LeftHandFollow, RightHandFollow, LeftHandsOffset,
           RightHandsOffset);
}
DESCRIBE(Hestan::AttachNodeOffset, Component) {
    FIELDS(_attachNodeNames, _offsetLocalPositions, _offsetLocalRotations);
    method<&Self::UpdatePositionAndRotation>("UpdatePositionAndRotation").defaults(nullptr);
}
