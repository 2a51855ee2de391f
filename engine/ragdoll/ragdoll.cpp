#include "engine/ragdoll/ragdoll.h"

#include <algorithm>
#include <cmath>

using namespace engine;

DESCRIBE_ENUM(engine::RagdollController::State, Alive, Dead, Frozen);
DESCRIBE_ENUM(engine::RagdollController::Mode, Active, Kinematic, Disabled);
DESCRIBE_ENUM(engine::RagdollController::Posture, Standing, SittingDown, Sitting, StandingUp, Fallen, Rising);
DESCRIBE(engine::Muscle, engine::Object) {
    FIELDS(name, transform, body, joint, target, customTarget);
    readOnly<&Self::index>("index");
    readOnly<&Self::isInitialised>("isInitialised");
    FIELDS(maxPinWeight, muscleWeight, muscleDamper, maxForce, angularPinning, pinWeightMultiplier, impulseMultiplier,
           accumulatedForce);
    readOnly<&Self::pull>("pull");
    PROPERTIES(animatedPosition, animatedRotation);
}
DESCRIBE(engine::MuscleHit, engine::Record) { FIELDS(muscleIndex, unPin, force, position); }
DESCRIBE(engine::RagdollBehaviour, engine::Component) {
    FIELDS(controller, spread);
    method<&Self::MuscleHit>("MuscleHit").defaults(false);
}
DESCRIBE(engine::RagdollController, engine::Component) {
    FIELDS(targetRoot);
    field<&Self::muscles>("muscles").isStored = false;
    FIELDS(behaviours, muscleSpring, muscleDamper, pinWeight, recoverTime, state);
    property<&Self::mode, &Self::setMode>("mode").isStored = true;
    PROPERTIES(isInitialised, isSwitchingMode, isSwitchingToAlive);
    EVENTS(onInitialised, onBeforeBones);
    method<&Self::resurrect>("Resurrect");
    FIELDS(risesByItself, restBeforeRise);
    PROPERTIES(posture, isBalanced);
    EVENTS(onPosture);
    method<&Self::sit>("Sit");
    FIELDS(legRoom);
    method<&Self::standUp>("StandUp");
    method<&Self::fall>("Fall");
    method<&Self::rise>("Rise");
    method<&Self::teleport>("Teleport");
    method<&Self::find>("Find");
}
DESCRIBE(engine::MuscleRelay, engine::Component) { FIELDS(controller, muscleIndex, collisionUnPinScale, hitThreshold); }

namespace engine {

// --- setup

// Saves the bones' rest poses, which match those of the bodies. `onStart` would be too late, because the animation may
// run before it.
void RagdollController::onCreate() {
    if (targetRoot)
        targetRoot->visit([&](SceneObject& bone) {
            restPoses.emplace_back(bone, Pose{bone.localPosition(), bone.localRotation()});
        });
}

void RagdollController::onStart() {
    if (muscles.empty())
        for (Body* body : object().allInChildren<Body>()) {
            auto muscle = make<Muscle>();
            muscle->name = body->object().name();
            muscle->transform = body->object();
            muscle->target = targetRoot ? (targetRoot->name() == muscle->name ? targetRoot.get()
                                                                              : targetRoot->descendant(muscle->name))
                                        : nullptr;
            muscles.push_back(muscle);
        }
    if (behaviours.empty())
        for (RagdollBehaviour* behaviour : object().allInChildren<RagdollBehaviour>()) behaviours.push_back(behaviour);
    if (!watchesAnimation) { // the animation continues from its own poses, not from the displayed ones
        watchesAnimation = true;
        Ref<RagdollController> self = this;
        world().at(
            Stage::Tweens,
            [self] {
                if (self) self->restoreAnimatedPose();
            },
            -1000);
    }
    auto swapPoses = [this] {
        for (auto& [bone, pose] : restPoses) {
            if (!bone || bone == targetRoot) continue;
            Pose present{bone->localPosition(), bone->localRotation()};
            bone->setLocalPose(pose.position, pose.rotation);
            pose = present;
        }
    };
    swapPoses();
    initialise();
    swapPoses();
}

// Scripts may have destroyed muscles, or removed them from the list. A destroyed one is replaced with an empty one,
// because other components store the indices.
void RagdollController::updateIndices() {
    for (size_t i = 0; i < muscles.size(); ++i)
        if (!muscles[i]) (muscles[i] = make<Muscle>())->index = int(i);
    if (muscles.empty() || muscles.back()->index + 1 == int(muscles.size())) return;
    std::vector<int> parents;
    for (auto& muscle : muscles) {
        auto parent = std::ranges::find(muscles, muscle->parent, [](auto& other) { return other->index; });
        parents.push_back(parent == muscles.end() ? -1 : int(parent - muscles.begin()));
    }
    for (size_t i = 0; i < muscles.size(); ++i) muscles[i]->index = int(i), muscles[i]->parent = parents[i];
}

void RagdollController::initialise() {
    lastRootPose = object().pose();
    character.reset(targetRoot ? targetRoot->pose() : lastRootPose);
    for (size_t i = 0; i < muscles.size(); ++i) {
        Muscle& muscle = *muscles[i];
        muscle.index = int(i);
        if (!muscle.transform) throw Error("the muscle {0} of {1} has no body", muscle.name, object().name());
        muscle.body = muscle.transform->getOrAdd<Body>();
        muscle.parent = -1;
        for (SceneObject* o = muscle.transform->parent(); o && muscle.parent < 0; o = o->parent())
            for (size_t k = 0; k < i; ++k)
                if (muscles[k]->transform == o) muscle.parent = int(k);
        muscle.animated = muscle.target ? muscle.target->pose() : muscle.transform->pose();
        muscle.track.reset(character.latest().inverse() * muscle.animated);
        muscle.offset = muscle.animated.inverse() * muscle.transform->pose();
        muscle.aim = muscle.previousAim = muscle.transform->pose();
        if (muscle.parent < 0) continue;
        Muscle& above = *muscles[size_t(muscle.parent)];
        muscle.joint = muscle.transform->getOrAdd<ConfigurableJoint>();
        muscle.joint->setConnectedBody(above.body);
        muscle.joint->xMotion = muscle.joint->yMotion = muscle.joint->zMotion = JointMotion::Locked;
        muscle.joint->rotationDriveMode = ConfigurableSettings::DriveMode::Slerp;
        muscle.restPose = above.transform->pose().inverse() * muscle.transform->pose();
        muscle.length = above.length + length(muscle.restPose.position);
    }
    if (muscles.empty()) return;
    Pose place = muscles[0]->transform->pose();
    hipsUp = inverse(place.rotation) * (character.latest().rotation * up);
    hipsAhead = inverse(place.rotation) * (character.latest().rotation * forward);
    hipsHeight = place.position.y - character.latest().position.y;
}

// Joints that are enabled again take the current rotation as their rest rotation. So this moves the bodies to their
// rest poses for a moment.
void RagdollController::resetJoints() {
    std::vector<Pose> present;
    for (auto& muscle : muscles) present.push_back(muscle->exists() ? muscle->transform->pose() : Pose());
    for (auto& muscle : muscles) {
        if (!muscle->exists() || !muscle->joint || muscle->parent < 0 || !muscles[size_t(muscle->parent)]->exists())
            continue;
        muscle->transform->setPose(muscles[size_t(muscle->parent)]->transform->pose() * muscle->restPose);
        muscle->joint->reset();
    }
    for (size_t i = 0; i < muscles.size(); ++i)
        if (muscles[i]->exists()) muscles[i]->transform->setPose(present[i]);
}

// --- frames

// Moving this object moves the bodies below it, so this moves their targets too.
void RagdollController::followRoot() {
    Pose now = object().pose();
    if (now.position == lastRootPose.position && now.rotation == lastRootPose.rotation) return;
    Pose change = now * std::exchange(lastRootPose, now).inverse();
    character.transformBy(change);
    lastFreePosition = (change * Pose{lastFreePosition}).position;
    for (auto& muscle : muscles) muscle->animated = change * muscle->animated;
}

// Moves the bodies along when the character is teleported; otherwise they would fly after it.
void RagdollController::carryBodies(const Pose& change) {
    std::vector<Pose> poses;
    for (auto& muscle : muscles) poses.push_back(muscle->exists() ? change * muscle->transform->pose() : Pose());
    for (size_t i = 0; i < muscles.size(); ++i)
        if (muscles[i]->exists()) muscles[i]->transform->setPose(poses[i]);
}

static bool isElsewhere(const Pose& from, const Pose& to) {
    return distance(from.position, to.position) > 1e-4f || angle(from.rotation, to.rotation) > 0.1f;
}

// True for motions that are too fast for running or turning.
static bool isJump(const Pose& from, const Pose& to, float seconds) {
    constexpr float fastest = 12, fastestTurn = 1000; // metres and degrees per second
    return distance(from.position, to.position) > std::max(fastest * seconds, 0.05f) ||
           angle(from.rotation, to.rotation) > std::max(fastestTurn * seconds, 10.0f);
}

void RagdollController::readTargets() {
    const Clock& clock = world().clock;
    if (targetRoot) {
        Pose now = targetRoot->pose(), former = character.latest();
        if (isDown() ? isElsewhere(former, now) : isJump(former, now, clock.frameTime)) {
            carryBodies(now * former.inverse());
            lastFreePosition = (now * former.inverse() * Pose{lastFreePosition}).position;
            character.reset(now);
        }
        if (isDown()) followBody();
        character.add(targetRoot->pose(), clock.time, clock.frameTime);
    }
    Pose away = character.latest().inverse();
    for (auto& muscle : muscles) {
        if (!muscle->target) continue;
        muscle->animated = muscle->target->pose();
        muscle->track.add(away * muscle->animated, clock.time, clock.frameTime);
    }
}

void RagdollController::onAfterFrame() {
    const Clock& clock = world().clock;
    simulatedTime = clock.time - clock.blend * double(clock.step);
    updateIndices();
    followRoot();
    readTargets();
    if (!restPoses.empty()) { // the bodies begin at the first animated pose
        placeBodies();
        ignoreOverlaps(true);
    }
    restPoses.clear();
    updateIgnoredColliders();
    keepBalance();
    reportPosture();
    onBeforeBones.raise();
    if (theMode == Mode::Disabled || !initialised) return;
    for (auto& muscle : muscles) {
        if (!muscle->target || !muscle->exists()) continue;
        SceneObject& bone = *muscle->target;
        muscle->animatedLocalPose = {bone.localPosition(), bone.localRotation()};
        Pose pose = muscle->transform->pose() * muscle->offset.inverse();
        bone.setPose(pose);
        muscle->shownLocalPose = {bone.localPosition(), bone.localRotation()};
        muscle->isShown = true;
    }
}

void RagdollController::restoreAnimatedPose() {
    for (auto& muscle : muscles) {
        if (!muscle || !std::exchange(muscle->isShown, false) || !muscle->target) continue;
        SceneObject& bone = *muscle->target;
        // Skips bones that other code has moved since they were displayed.
        if (bone.localPosition() == muscle->shownLocalPose.position &&
            bone.localRotation() == muscle->shownLocalPose.rotation)
            bone.setLocalPose(muscle->animatedLocalPose.position, muscle->animatedLocalPose.rotation);
    }
}

void RagdollController::onDisable() {
    if (!world().isQuitting()) restoreAnimatedPose();
}

// --- state changes

void RagdollController::setMode(Mode mode) {
    if (theMode == mode) return;
    Mode former = std::exchange(theMode, mode);
    switchingMode = true;
    if (mode != Mode::Active && !isBalanced()) thePosture = Posture::Standing;
    for (auto& muscle : muscles) {
        if (!muscle->exists()) continue;
        for (Collider* collider : muscle->transform->all<Collider>()) collider->setEnabled(mode != Mode::Disabled);
        if (mode == Mode::Disabled) muscle->body->setKinematic(true);
    }
    if (former == Mode::Disabled) placeBodies();
}

void RagdollController::placeBodies() {
    for (auto& muscle : muscles) {
        if (!muscle->exists()) continue;
        muscle->track.reset(character.latest().inverse() * muscle->animated);
        muscle->transform->setPose(muscle->animated * muscle->offset);
        muscle->body->setVelocity(Vector3(0));
        muscle->body->setAngularVelocity(Vector3(0));
    }
}

void RagdollController::resurrect() {
    state = lastState = State::Alive;
    switchingToAlive = true;
    releasePins();
    if (isInAir() || (isLying() && risesByItself && offsetToRoom() != Vector3(0)))
        fall(); // gets up later, where there is room
    else if (isLying()) getUp();
    else if (!isBalanced()) thePosture = Posture::Standing;
}

void RagdollController::teleport(const Vector3& position, const Quaternion& rotation) {
    restoreAnimatedPose();
    if (targetRoot) targetRoot->setPose(position, rotation);
    character.reset({position, rotation});
    if (seat.identityOrNull() && !(seat && isAtSeat(position))) { // the seat may just have been destroyed
        leaveSeat();
        thePosture = Posture::Standing;
    }
    if (thePosture == Posture::Fallen) thePosture = Posture::Standing;
    readTargets();
    placeBodies();
    if (Muscle* muscle = hips()) { // a lying character may have its hips in a wall; its position is on the free side
        bool lies = (rotation * up).y < 0.6f;
        lastFreePosition = lies ? position + up * 0.1f : muscle->body->worldCenterOfMass();
    }
    ignoreOverlaps(false);
}

Muscle* RagdollController::find(std::string_view name) const {
    for (auto& muscle : muscles)
        if (muscle && muscle->name == name) return muscle;
    return nullptr;
}

}
