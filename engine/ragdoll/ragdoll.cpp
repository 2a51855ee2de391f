#include "engine/ragdoll/ragdoll.h"

#include <algorithm>
#include <cmath>

using namespace engine;

DESCRIBE_ENUM(engine::RagdollController::State, Alive, Dead, Frozen);
DESCRIBE_ENUM(engine::RagdollController::Mode, Active, Kinematic, Disabled);
DESCRIBE(engine::Muscle, engine::Object) {
    field<&Self::name>("name");
    field<&Self::transform>("transform");
    field<&Self::body>("body");
    field<&Self::joint>("joint");
    field<&Self::target>("target");
    field<&Self::customTarget>("customTarget");
    readOnly<&Self::index>("index");
    readOnly<&Self::isInitialised>("isInitialised");
    field<&Self::maxPinWeight>("maxPinWeight");
    field<&Self::muscleWeight>("muscleWeight");
    field<&Self::muscleDamper>("muscleDamper");
    field<&Self::maxForce>("maxForce");
    field<&Self::angularPinning>("angularPinning");
    field<&Self::pinWeightMultiplier>("pinWeightMultiplier");
    field<&Self::impulseMultiplier>("impulseMultiplier");
    field<&Self::accumulatedForce>("accumulatedForce");
    property<&Self::animatedPosition>("animatedPosition");
    property<&Self::animatedRotation>("animatedRotation");
}
DESCRIBE(engine::MuscleHit, engine::Record) {
    field<&Self::muscleIndex>("muscleIndex");
    field<&Self::unPin>("unPin");
    field<&Self::force>("force");
    field<&Self::position>("position");
}
DESCRIBE(engine::RagdollBehaviour, engine::Component) {
    field<&Self::controller>("controller");
    field<&Self::spread>("spread");
    method<&Self::MuscleHit>("MuscleHit").defaults(false);
}
DESCRIBE(engine::RagdollController, engine::Component) {
    field<&Self::targetRoot>("targetRoot");
    field<&Self::muscles>("muscles").isStored = false;
    field<&Self::behaviours>("behaviours");
    field<&Self::muscleSpring>("muscleSpring");
    field<&Self::muscleDamper>("muscleDamper");
    field<&Self::pinWeight>("pinWeight");
    field<&Self::recoverTime>("recoverTime");
    field<&Self::state>("state");
    property<&Self::mode, &Self::setMode>("mode").isStored = true;
    property<&Self::isInitialised>("isInitialised");
    property<&Self::isSwitchingMode>("isSwitchingMode");
    property<&Self::isSwitchingToAlive>("isSwitchingToAlive");
    event<&Self::onInitialised>("onInitialised");
    event<&Self::onBeforeBones>("onBeforeBones");
    method<&Self::resurrect>("Resurrect");
    method<&Self::teleport>("Teleport");
    method<&Self::find>("Find");
}
DESCRIBE(engine::MuscleRelay, engine::Component) {
    field<&Self::controller>("controller");
    field<&Self::muscleIndex>("muscleIndex");
    field<&Self::collisionUnPinScale>("collisionUnPinScale");
    field<&Self::hitThreshold>("hitThreshold");
}

namespace engine {

// --- the beginning

// The character may be animated before this starts, but the bodies fit its bones at rest.
void RagdollController::onCreate() {
    if (targetRoot) targetRoot->visit([&](SceneObject& bone) { atRest.emplace_back(bone, Pose{bone.localPosition(), bone.localRotation()}); });
}

void RagdollController::onStart() {
    if (muscles.empty())
        for (Body* body : object().allInChildren<Body>()) {
            auto muscle = make<Muscle>();
            muscle->name = body->object().name();
            muscle->transform = body->object();
            muscle->target = targetRoot ? (targetRoot->name() == muscle->name ? targetRoot.get() : targetRoot->descendant(muscle->name)) : nullptr;
            muscles.push_back(muscle);
        }
    if (behaviours.empty())
        for (RagdollBehaviour* behaviour : object().allInChildren<RagdollBehaviour>()) behaviours.push_back(behaviour);
    if (!watchesAnimation) { // the animation goes on from its own bones, not from the shown ones
        watchesAnimation = true;
        Ref<RagdollController> self = this;
        world().at(Stage::Tweens, [self] { if (self) self->takeBack(); }, -1000);
    }
    auto swapPoses = [this] {
        for (auto& [bone, pose] : atRest) {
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

void RagdollController::initialise() {
    root = object().pose();
    if (targetRoot) model = targetRoot->pose();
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
        muscle.before = muscle.animated;
        muscle.offset = muscle.animated.inverse() * muscle.transform->pose();
        if (muscle.parent < 0) continue;
        Muscle& above = *muscles[size_t(muscle.parent)];
        muscle.joint = muscle.transform->getOrAdd<ConfigurableJoint>();
        muscle.joint->setConnectedBody(above.body);
        muscle.joint->xMotion = muscle.joint->yMotion = muscle.joint->zMotion = JointMotion::Locked;
        muscle.joint->rotationDriveMode = ConfigurableSettings::DriveMode::Slerp;
        muscle.rest = above.transform->pose().inverse() * muscle.transform->pose();
    }
}

// Joints that are switched on again take the present turn for their rest, whatever lies or sits there now.
void RagdollController::rejoin() {
    std::vector<Pose> present;
    for (auto& muscle : muscles) present.push_back(muscle->transform->pose());
    for (auto& muscle : muscles) {
        if (!muscle->joint) continue;
        muscle->transform->setPose(muscles[size_t(muscle->parent)]->transform->pose() * muscle->rest);
        muscle->joint->reset();
    }
    for (size_t i = 0; i < muscles.size(); ++i) muscles[i]->transform->setPose(present[i]);
}

// --- each step

// A share that a step of 20 ms makes good, for a step of another length.
static float inStep(float share, float step) { return 1 - std::pow(1 - share, step / 0.02f); }

static float hold(const Muscle& muscle) { return clamp01(muscle.maxPinWeight) * clamp01(muscle.pinWeightMultiplier); }

void RagdollController::onStep() {
    float step = world().clock.step;
    // A script may have taken some away.
    std::erase_if(muscles, [](auto& muscle) { return !muscle || !muscle->transform; });
    for (auto& muscle : muscles)
        if (muscle->parent >= int(muscles.size())) muscle->parent = -1;
    followRoot();
    if (std::exchange(rejoins, false)) rejoin();
    if (theMode == Mode::Disabled) return;
    bool still = theMode == Mode::Kinematic || state == State::Frozen;
    for (auto& muscle : muscles) {
        if (!muscle || !muscle->body) continue;
        if (muscle->body->isKinematic() != still) muscle->body->setKinematic(still);
        if (theMode == Mode::Kinematic && state != State::Frozen) {
            Pose aim = muscle->animated * muscle->offset;
            muscle->body->moveTo(aim.position);
            muscle->body->turnTo(aim.rotation);
        } else if (!still) {
            drive(*muscle, step);
        }
        muscle->before = muscle->animated;
        muscle->isInitialised = true;
    }
    if (lastState != State::Alive && state == State::Alive) resurrect();
    lastState = state;
    switchingMode = false;
    if (switchingToAlive && std::all_of(muscles.begin(), muscles.end(), [](auto& m) { return m->pinWeightMultiplier > 0.99f; })) switchingToAlive = false;
    if (std::exchange(initialised, true)) return;
    onInitialised.raise();
}

void RagdollController::drive(Muscle& muscle, float step) {
    bool alive = state == State::Alive;
    if (muscle.joint && muscle.parent >= 0) {
        const Muscle& above = *muscles[size_t(muscle.parent)];
        Quaternion turn = inverse((above.animated * above.offset).rotation) * (muscle.animated * muscle.offset).rotation;
        // The joint counts from the turn that it began with, in its own axes.
        muscle.joint->targetRotation = muscle.joint->inFrame(turn * inverse(muscle.rest.rotation));
        float weight = alive ? std::max(muscle.muscleWeight, 0.0f) : 0;
        muscle.joint->slerpDrive = {muscleSpring * weight, muscleDamper * std::max(muscle.muscleDamper, 0.0f), muscle.maxForce};
    }
    Body& body = *muscle.body;
    if (muscle.accumulatedForce != Vector3(0)) body.addForce(std::exchange(muscle.accumulatedForce, Vector3(0)));
    // Whoever holds a limb holds it dead or alive.
    float weight = muscle.customTarget ? inStep(hold(muscle), step) : alive ? inStep(hold(muscle) * clamp01(pinWeight), step) : 0;
    if (weight <= 0) return;

    Pose aim = muscle.customTarget ? muscle.customTarget->pose() : muscle.animated * muscle.offset, now = body.simulatedPose();
    Pose former = muscle.customTarget ? aim : muscle.before * muscle.offset;
    float haste = inStep(0.35f, step); // of the way
    Vector3 wanted = (aim.position - former.position) / step + clampLength((aim.position - now.position) * (haste / step), 5);
    Vector3 change = wanted - body.velocityAt(now.position);
    if (body.usesGravity()) change -= world().part<Physics>().gravity * step;
    body.addForce(change * weight, ForceMode::VelocityChange);
    if (!alive) // a limp body does not come along by itself: the pull reaches further than the limb
        for (auto [above, share] = std::pair(muscle.parent, weight / 2); above >= 0; above = muscles[size_t(above)]->parent, share /= 2)
            muscles[size_t(above)]->body->addForce(change * share, ForceMode::VelocityChange);
    if (!muscle.angularPinning) return;
    float degrees;
    Vector3 axis;
    toAngleAxis(aim.rotation * inverse(now.rotation), degrees, axis);
    Vector3 turning = axis * (deltaAngle(0, degrees) * toRadians * haste / step);
    body.addTorque((turning - body.angularVelocity()) * weight, ForceMode::VelocityChange);
}

// --- each frame

// A moved root carries the bodies with it, so what they aim at moves along.
void RagdollController::followRoot() {
    Pose now = object().pose();
    if (now.position == root.position && now.rotation == root.rotation) return;
    Pose way = now * std::exchange(root, now).inverse();
    model = way * model;
    for (auto& muscle : muscles) {
        muscle->animated = way * muscle->animated;
        muscle->before = way * muscle->before;
    }
}
// The character was put elsewhere: its body goes along, instead of flying after it.
void RagdollController::carryBodies(const Pose& way) {
    for (auto& muscle : muscles) muscle->before = way * muscle->before;
    std::vector<Pose> poses;
    for (auto& muscle : muscles) poses.push_back(way * muscle->transform->pose());
    for (size_t i = 0; i < muscles.size(); ++i) muscles[i]->transform->setPose(poses[i]);
}
void RagdollController::readTargets() {
    if (targetRoot) {
        Pose now = targetRoot->pose(), former = std::exchange(model, now);
        constexpr float mostWay = 1, mostTurn = 45; // metres and degrees that somebody walks and turns in a frame
        bool jumped = distance(now.position, former.position) > mostWay || angle(now.rotation, former.rotation) > mostTurn;
        if (jumped && state == State::Alive) carryBodies(now * former.inverse());
    }
    for (auto& muscle : muscles)
        if (muscle->target) muscle->animated = muscle->target->pose();
}

void RagdollController::onAfterFrame() {
    followRoot();
    readTargets();
    if (!atRest.empty()) placeBodies(); // the first animated pose is where it begins
    atRest.clear();
    onBeforeBones.raise();
    if (theMode == Mode::Disabled || !initialised) return;
    for (auto& muscle : muscles) {
        if (!muscle->target || !muscle->transform) continue;
        SceneObject& bone = *muscle->target;
        muscle->own = {bone.localPosition(), bone.localRotation()};
        Pose pose = muscle->transform->pose() * muscle->offset.inverse();
        bone.setPose(pose);
        muscle->shown = {bone.localPosition(), bone.localRotation()};
        muscle->isShown = true;
    }
}
void RagdollController::takeBack() {
    for (auto& muscle : muscles) {
        if (!muscle || !std::exchange(muscle->isShown, false) || !muscle->target) continue;
        SceneObject& bone = *muscle->target;
        // What somebody wrote meanwhile stays.
        if (bone.localPosition() == muscle->shown.position && bone.localRotation() == muscle->shown.rotation)
            bone.setLocalPose(muscle->own.position, muscle->own.rotation);
    }
}
void RagdollController::onDisable() {
    if (!world().isQuitting()) takeBack();
}

// --- changes of state

void RagdollController::setMode(Mode mode) {
    if (theMode == mode) return;
    Mode former = std::exchange(theMode, mode);
    switchingMode = true;
    for (auto& muscle : muscles) {
        if (!muscle || !muscle->body) continue;
        for (Collider* collider : muscle->transform->all<Collider>()) collider->setEnabled(mode != Mode::Disabled);
        if (mode == Mode::Disabled) muscle->body->setKinematic(true);
    }
    if (former == Mode::Disabled) placeBodies();
}
void RagdollController::placeBodies() {
    for (auto& muscle : muscles) {
        if (!muscle || !muscle->transform) continue;
        muscle->transform->setPose(muscle->animated * muscle->offset);
        muscle->before = muscle->animated;
        muscle->body->setVelocity(Vector3(0));
        muscle->body->setAngularVelocity(Vector3(0));
    }
}
void RagdollController::resurrect() {
    state = lastState = State::Alive;
    switchingToAlive = true;
    for (auto& muscle : muscles) muscle->pinWeightMultiplier = 0;
}
void RagdollController::teleport(const Vector3& position, const Quaternion& rotation) {
    takeBack();
    if (targetRoot) targetRoot->setPose(position, rotation);
    readTargets();
    placeBodies();
}
Muscle* RagdollController::find(std::string_view name) const {
    for (auto& muscle : muscles)
        if (muscle && muscle->name == name) return muscle;
    return nullptr;
}

// --- hits

void RagdollBehaviour::onCreate() {
    if (!controller) controller = object().inParents<RagdollController>();
}
void RagdollBehaviour::MuscleHit(const engine::MuscleHit& hit, bool noUnPin) {
    if (!controller || hit.muscleIndex < 0 || size_t(hit.muscleIndex) >= controller->muscles.size()) return;
    auto& muscles = controller->muscles;
    Muscle& struck = *muscles[size_t(hit.muscleIndex)];
    if (!noUnPin)
        for (auto& muscle : muscles) {
            bool near = muscle->parent == struck.index || struck.parent == muscle->index;
            float share = muscle->index == struck.index ? 1 : near ? spread : spread * spread;
            muscle->pinWeightMultiplier = clamp01(muscle->pinWeightMultiplier - hit.unPin * share);
        }
    if (struck.body) struck.body->addForceAt(hit.force * struck.impulseMultiplier, hit.position, ForceMode::Impulse);
}
void RagdollBehaviour::onStep() {
    if (!controller) return;
    bool alive = controller->state == RagdollController::State::Alive;
    float gain = world().clock.step / std::max(controller->recoverTime, 0.01f);
    for (auto& muscle : controller->muscles)
        if (alive || muscle->customTarget) muscle->pinWeightMultiplier = std::min(1.0f, muscle->pinWeightMultiplier + gain);
}

Muscle* MuscleRelay::muscle() const {
    return controller && muscleIndex >= 0 && size_t(muscleIndex) < controller->muscles.size() ? controller->muscles[size_t(muscleIndex)].get() : nullptr;
}
void MuscleRelay::onContactBegin(const Contact& contact) {
    float strength = length(contact.impulse);
    if (!controller || strength <= hitThreshold || controller->mode() != RagdollController::Mode::Active) return;
    if (contact.body)
        for (auto& muscle : controller->muscles)
            if (muscle->body == contact.body) return; // it touches itself
    // The contact itself has pushed already: only the hold is lost.
    MuscleHit hit{muscleIndex, (strength - hitThreshold) * 0.1f * collisionUnPinScale, Vector3(0), contact.points.empty() ? object().position() : contact.points[0].position};
    for (auto& behaviour : controller->behaviours)
        if (behaviour) behaviour->MuscleHit(hit, false);
}

}
