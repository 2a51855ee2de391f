/*
 * Lets hands hold and pull the limbs of a patient's ragdoll, by changing how strongly its muscles
 * are pinned. Once the ragdoll is initialised, `prepare` records the masses and settings to which
 * a release returns. A grab enters the muscle in `muscleStack`, raises `hasCustomTarget` and
 * applies the grab settings; a release reverses this, but pin weights go fully back only when no
 * limb is held any more. Whenever the ragdoll raises `onBeforeBones`, the springs of held limbs
 * and the objects that show animated poses are updated. The last part gives scripts access to the
 * same settings objects that the C++ code uses.
 */
#include "game/patient/ragdoll_muscle_helper.h"

#include "engine/input/input.h"

#include <algorithm>

using namespace engine;

// Finds the ragdoll through the parent, so this object must be a child of the patient. Without a
// ragdoll nothing is attached, and later grabs, releases and queries by index return without
// effect.
void RagdollMuscleHelper::onStart() {
    if (SceneObject* patient = object().parent()) body = patient->inChildren<PatientRagdoll>(true);
    if (!body) return logError("{0} has no ragdoll beside it.", object().name());
    body->muscleSpring = muscleSpring;
    body->muscleDamper = muscleDamper;
    body->recoverTime = recoverDelta;
    // Added as a stored listener, which remains when a script assigns its own function to the event.
    auto relay = [this](Vector3 force, Vector3 point, bool isDead, bool isHit) {
        OnHitEvent.raise(force, point, isDead, isHit);
    };
    body->OnHitEvent.insert(life(), relay, {uintptr_t(this)}, true);
    body->onBeforeBones.add(*this, &RagdollMuscleHelper::showTargets);
    // The limbs are collected once, as references. One may be destroyed later, so the loops over
    // `rigidGrabs` test each entry.
    auto limbs = body->object().allInChildren<RigidGrab>(true);
    rigidGrabs.assign(limbs.begin(), limbs.end());
    // `PatientRagdoll::onStart` may still have to build the list of muscles. Preparing before that
    // would record no masses and find none of the muscles named in the settings.
    if (body->isInitialised()) prepare();
    else body->onInitialised.add(*this, &RagdollMuscleHelper::prepare);
}

// Must run once for a ragdoll, because masses are appended. `InitMuscleProps` goes first, so the
// thresholds and scales that it writes to the broadcasters are part of what
// `InitOriginMuscleProps` records and a release restores.
void RagdollMuscleHelper::prepare() {
    // A muscle without a body gets an entry of 0 too, so that positions in `masses` keep matching
    // the muscle indices.
    for (auto& muscle : body->muscles) masses.push_back(muscle->body ? muscle->body->mass() : 0);
    InitMuscleProps();
    InitOriginMuscleProps();
}

// --- settings

static MuscleCollisionBroadcaster* broadcaster(const Muscle& muscle) {
    return muscle.transform ? muscle.transform->get<MuscleCollisionBroadcaster>() : nullptr;
}

// Leaves the pin weight to the callers, because it depends on which limbs are held.
static void applySetting(const MuscleCollisionSetting& setting, Muscle& muscle) {
    if (auto* relay = broadcaster(muscle)) {
        relay->deathThreshold = setting.deathThreshold;
        relay->forceScale = setting.forceScale;
        relay->unPinScale = setting.unPinScale;
    }
    muscle.muscleDamper = setting.muscleDamper;
    muscle.maxForce = setting.maxForce;
    muscle.angularPinning = setting.angularPinning;
}

void RagdollMuscleHelper::InitOriginMuscleProps() {
    originMuscleProps.clear();
    if (!body) return;
    for (auto& muscle : body->muscles) {
        MuscleCollisionSetting& now = originMuscleProps.emplace_back();
        now.name = muscle->name;
        if (auto* relay = broadcaster(*muscle)) {
            now.deathThreshold = relay->deathThreshold;
            now.forceScale = relay->forceScale;
            now.unPinScale = relay->unPinScale;
        }
        // This value is not written back on a release, since `applySetting` does not touch the
        // collision scale.
        now.collisonUnpinScale = 0;
        now.muscleWeight = muscle->maxPinWeight; // the value to which `maxPinWeight` is restored
        now.muscleDamper = muscle->muscleDamper;
        now.maxForce = muscle->maxForce;
        now.angularPinning = muscle->angularPinning;
        now.customTarget = muscle->customTarget;
        now.muscle = muscle;
    }
}

void RagdollMuscleHelper::InitMuscleProps() {
    for (auto& setting : muscleProps) {
        // The muscles affected by a grab are looked up before the setting's own muscle, so they
        // are linked even if that one is missing and the rest of the setting is skipped.
        for (auto& other : setting.onGrabMuscleProps) {
            other.muscle = find(other.name);
            if (!other.muscle) logWarning("{0} has no muscle {1}.", object().name(), other.name);
        }
        setting.muscle = find(setting.name);
        if (!setting.muscle) {
            logWarning("{0} has no muscle {1}.", object().name(), setting.name);
            continue;
        }
        if (auto* relay = broadcaster(*setting.muscle)) {
            relay->deathThreshold = setting.deathThreshold;
            relay->forceScale = setting.forceScale;
            relay->unPinScale = setting.unPinScale;
            relay->collisionUnPinScale = setting.collisonUnpinScale;
        }
        setting.muscle->impulseMultiplier = 0.2f;
    }
}

// Matches settings to muscles by name; the first match counts. Muscles without a setting keep
// their values except for the mass, and an empty list changes nothing at all, not even masses.
void RagdollMuscleHelper::ApplyMuscleProps(std::vector<MuscleCollisionSetting>& settings) {
    if (settings.empty() || !body) return;
    for (auto& muscle : body->muscles) {
        // Scales the recorded mass and not the current one, so repeated calls do not add up: 2 kg
        // with a `massScale` of 1.5 gives 3 kg every time. Before `prepare` has run, `masses` is
        // empty and the bodies keep their mass.
        if (muscle->body && size_t(muscle->index) < masses.size())
            muscle->body->setMass(masses[size_t(muscle->index)] * massScale);
        auto setting = std::find_if(settings.begin(), settings.end(), [&](auto& s) { return s.name == muscle->name; });
        if (setting == settings.end()) continue;
        applySetting(*setting, *muscle);
        // A held muscle stays fully pinned to its target. While any limb is held, the others can
        // only get weaker: a muscle lowered to 0.3 by a grab stays at 0.3 although its original
        // weight is 1. With no limb held, the weight of the setting is taken as it is, which
        // brings back the 1.
        if (muscle->customTarget) muscle->maxPinWeight = 1;
        else if (hasCustomTarget < 1) muscle->maxPinWeight = setting->muscleWeight;
        else muscle->maxPinWeight = std::min(muscle->maxPinWeight, setting->muscleWeight);
        // `SetCustomTarget` compares this link with the grabbed muscle, so it has to be current
        // for the list in use.
        setting->muscle = muscle;
    }
}

// Works on the linked muscles and does not search by name, so an unlinked setting changes only its
// linked `onGrabMuscleProps` and returns null. Unlike `ApplyMuscleProps`, it sets pin weights
// regardless of held limbs, and leaves masses alone.
Muscle* RagdollMuscleHelper::ApplyMuscleProp(MuscleCollisionSetting& setting) {
    if (setting.muscle) {
        applySetting(setting, *setting.muscle);
        setting.muscle->maxPinWeight = setting.muscleWeight;
    }
    for (auto& other : setting.onGrabMuscleProps)
        if (other.muscle) other.muscle->maxPinWeight = other.muscleWeight;
    return setting.muscle;
}

// --- grabbing and releasing a limb

void RagdollMuscleHelper::SetCustomTarget(Muscle* muscle, SceneObject* target) {
    if (!muscle) return;
    if (!target) {
        muscle->customTarget = nullptr; // cleared first, so that this muscle also gets its original pin weight back
        return ApplyMuscleProps(originMuscleProps);
    }
    // The general settings come first, because the weights for this particular grab, set below,
    // must override them.
    ApplyMuscleProps(muscleProps);
    muscle->customTarget = target;
    muscle->maxPinWeight = 1;
    for (auto& setting : muscleProps) {
        if (setting.muscle != muscle) continue;
        // Muscles that are held themselves are left out, or a second grab would weaken the limb in
        // the other hand.
        for (auto& other : setting.onGrabMuscleProps)
            if (other.muscle && !other.muscle->customTarget) other.muscle->maxPinWeight = other.muscleWeight;
        return;
    }
}

// Turns the capsules of a grabbed hand into triggers, so that they do not push against what holds
// it, and makes them solid again on release. Muscles other than the two named hands are ignored.
void RagdollMuscleHelper::setHandPassable(const Muscle& muscle, bool passable) {
    const std::string& name = muscle.name;
    SceneObject* hand = name == "Bip001 L Hand" ? Lhand.get() : name == "Bip001 R Hand" ? Rhand.get() : nullptr;
    if (!hand) return;
    for (auto* capsule : hand->allInChildren<CapsuleCollider>()) capsule->setTrigger(passable);
}

void RagdollMuscleHelper::OnGrabbedEvent(Muscle* muscle, SceneObject* grabberPoint) {
    if (!muscle || !body) return;
    setHandPassable(*muscle, true);
    // Grabbing a muscle again only replaces its target. Counting it twice would keep
    // `hasCustomTarget` above 0 after the release, and the original weights would not come back.
    if (std::find(muscleStack.begin(), muscleStack.end(), muscle) == muscleStack.end()) {
        ++hasCustomTarget;
        muscleStack.push_back(muscle);
    }
    SetCustomTarget(muscle, grabberPoint);
    // Follows `SetCustomTarget`, which has just set this weight to 1 if there is a target, so the
    // whole body starts the grab with full multipliers.
    for (auto& other : body->muscles) other->pinWeightMultiplier = muscle->maxPinWeight;
    OnDragGrabEvent.raise(muscle->name);
}

void RagdollMuscleHelper::OnReleaseEvent(Muscle* muscle) {
    if (!muscle || !body) return;
    setHandPassable(*muscle, false);
    // Has to precede the restoring of weights, since it uses those of the grab. A multiplier of 1
    // falls to 0.8 at a weight of 1 and to 0.4 at a weight of 0.5; a lower one is kept, because
    // this never raises it.
    for (auto& other : body->muscles)
        other->pinWeightMultiplier = std::min(other->pinWeightMultiplier, other->maxPinWeight / 5 * 4);
    // The count goes down only if the muscle was really in the stack, and before
    // `SetCustomTarget`, so that the last release finds 0 and restores the full weights.
    if (std::erase(muscleStack, muscle)) --hasCustomTarget;
    SetCustomTarget(muscle, nullptr);
    // Restoring the originals also replaced the damping, force and threshold settings of a grab
    // that continues. If A and then B were grabbed and B is released, the settings for A are
    // therefore applied again.
    if (hasCustomTarget > 0 && !muscleStack.empty()) {
        Ref<Muscle> last = muscleStack.back();
        SetCustomTarget(last, last->customTarget);
    }
    OnDragReleaseEvent.raise(muscle->name);
}

// Only marks the held limbs as ready to be pulled off. The stack and the count do not change until
// `OnReleaseEvent` is called.
void RagdollMuscleHelper::ReleaseAllGrab() {
    for (auto& limb : rigidGrabs)
        if (limb && limb->onGrab) limb->canBePulledOff = true;
}

bool RagdollMuscleHelper::IsRigidBeGrab() {
    return std::any_of(rigidGrabs.begin(), rigidGrabs.end(), [](auto& limb) { return limb && limb->onGrab; });
}

using PulledOff = Event<SceneObject*, SceneObject*, Hestan::Grabber*>;
void RagdollMuscleHelper::RegisterPulledOffEvent(const Keep<Function>& callback) {
    typeOf<PulledOff>().event->add(&OnPulledOff, nullptr, callback, false);
}

void RagdollMuscleHelper::UnregisterPulledOffEvent(const Keep<Function>& callback) {
    typeOf<PulledOff>().event->remove(&OnPulledOff, callback);
}

// The limb may be null, and listeners then receive null as the first object.
void RagdollMuscleHelper::OnDisPulledOff(RigidGrab* limb, SceneObject* equipment, Hestan::Grabber* grabber) {
    OnPulledOff.raise(limb ? &limb->object() : nullptr, equipment, grabber);
}

// --- queries and reports from the limbs

Muscle* RagdollMuscleHelper::at(int index) const {
    // The range check on which the queries below rely. With 15 muscles, 0 to 14 are valid, while
    // -1 and 15 give null, as does a helper without a ragdoll.
    return body && index >= 0 && size_t(index) < body->muscles.size() ? body->muscles[size_t(index)].get() : nullptr;
}

// The index is assigned in `PatientRagdoll::onStart`, so the answer is of use only after that.
int RagdollMuscleHelper::muscleOf(const SceneObject& limb) {
    auto* relay = limb.get<MuscleCollisionBroadcaster>();
    return relay ? relay->muscleIndex : noMuscle;
}

SceneObject* RagdollMuscleHelper::joint(int index) {
    Muscle* muscle = at(index);
    return muscle ? muscle->transform.get() : nullptr;
}

SceneObject* RagdollMuscleHelper::customTarget(int index) {
    Muscle* muscle = at(index);
    return muscle ? muscle->customTarget.get() : nullptr;
}

Vector3 RagdollMuscleHelper::force(int index) {
    Muscle* muscle = at(index);
    return muscle ? muscle->accumulatedForce + muscle->pull : Vector3(0);
}

// Goes straight to the behaviours and so bypasses `MuscleCollisionBroadcaster::Hit`: such a blow
// is not counted towards death, and the pause after `hit_time` does not block it.
void RagdollMuscleHelper::hit(int index, float unPin, const Vector3& force, const Vector3& point) {
    if (!body) return;
    // Loops over a copy, because a behaviour may change the list while it handles the blow.
    for (auto& behaviour : std::vector(body->behaviours))
        if (behaviour) behaviour->MuscleHit({index, unPin, force, point}, false);
}

// Requires a ragdoll. The callers reach this only after `at` has found a muscle, or from the
// ragdoll's own event.
bool RagdollMuscleHelper::isLimp() const {
    return body->state != RagdollController::State::Alive || body->posture() == RagdollController::Posture::Fallen;
}

// The bones show the ragdoll's pose, so a separate object holds a limb's animated pose. For a limp body this is the
// limb's own pose, which stays the same while a hand holds the limb.
void RagdollMuscleHelper::placeTarget(SceneObject& target, const Muscle& muscle) {
    if (!isLimp()) target.setPose(muscle.animatedPose());
    else if (!muscle.customTarget && muscle.exists()) target.setPose(muscle.transform->pose());
}

// Creates the object on first use, and again if it has been destroyed. It is placed at once, so
// that the caller need not wait for the next `showTargets`.
SceneObject* RagdollMuscleHelper::animatedTarget(int index) {
    Muscle* muscle = at(index);
    if (!muscle) return nullptr;
    // Asking for index 5 first makes six entries, five of them empty, which is why `showTargets`
    // tests each one.
    if (targets.size() <= size_t(index)) targets.resize(size_t(index) + 1);
    auto& target = targets[size_t(index)];
    if (!target) {
        target = world().create(muscle->name + " Target", object().parent());
        placeTarget(*target, *muscle);
    }
    return target;
}

// Updates the springs that pull the held limbs. A limb is pulled further than the hand moves, because the body resists.
// While the patient walks or turns, the spring moves along, so that only the hand's own movement pulls. A limp limb
// follows the hand exactly, and a patient who gets up rises towards it.
void RagdollMuscleHelper::updateSprings(const Pose& movement) {
    using enum RagdollController::Posture;
    // Without a headset the player's hand is far from a patient who leaves the seat.
    bool isHandNear = body->posture() == StandingUp && world().part<Input>().device(InputDevice::Head);
    bool getsUp = !isLimp() && (isHandNear || body->posture() == Rising);
    for (auto& held : muscleStack) {
        auto* spring = held && held->customTarget ? held->customTarget->get<SpringController>() : nullptr;
        if (!spring) continue;
        // Lowers the stiffness to that of the plain spring, which removes the extra pull. A value
        // that is already lower stays.
        if (isLimp() || getsUp) spring->controlStiffness = std::min(spring->controlStiffness, spring->springStiffness);
        // Moving the grab position to the animated one makes the spring pull from where the limb
        // should be, so the hand leads the rising body.
        if (getsUp) spring->setGrabPosition(held->animatedPosition());
        else if (!isLimp()) spring->moveAlong(movement);
    }
}

void RagdollMuscleHelper::showTargets() {
    Pose now = object().pose();
    // The pose now, times the inverse of the previous one, is the movement since the last call:
    // from x = 2 to x = 2.5 it is a shift of 0.5. The exchange also stores the new pose, so this
    // must happen exactly once per call.
    updateSprings(now * std::exchange(lastPose, now).inverse());
    for (size_t i = 0; i < targets.size(); ++i)
        if (Muscle* muscle = at(int(i)); muscle && targets[i]) placeTarget(*targets[i], *muscle);
    // Raised last, so that listeners see springs and targets that are already up to date.
    BeforeUpdate.raise();
}

// Returns the script's own settings, not a copy, so that they keep the muscles that are assigned to them.
template <class T> static T& inPlace(const Value& value, T& copy) {
    // The cast is valid only for exactly this type, hence the comparison. Other values are
    // converted into `copy`, which belongs to the caller because the returned reference may point
    // to it.
    if (Place* place = value.place(); place && *place->type.info == typeid(T)) return *static_cast<T*>(place->at());
    return copy = TypeOf<T>::from(value);
}

static void applyAll(RagdollMuscleHelper& helper, const Value& settings) {
    std::vector<MuscleCollisionSetting> copy;
    helper.ApplyMuscleProps(inPlace(settings, copy));
}

static Muscle* applyOne(RagdollMuscleHelper& helper, const Value& setting) {
    MuscleCollisionSetting copy;
    return helper.ApplyMuscleProp(inPlace(setting, copy));
}

DESCRIBE(OnGrabMuscleProp, Record) { FIELDS(name, muscleWeight, muscle); }
DESCRIBE(MuscleCollisionSetting, Record) {
    constructor<float>();
    FIELDS(name, deathThreshold, forceScale, unPinScale, collisonUnpinScale, muscleWeight, muscleDamper, maxForce,
           angularPinning, customTarget, onGrabMuscleProps, muscle);
}
DESCRIBE(RagdollMuscleHelper, LimbBody) {
    FIELDS(characterLayers, ragdollLayers, muscleSpring, muscleDamper, recoverDelta, massScale, grabTime, Lhand, Rhand,
           muscleProps, originMuscleProps, rigidGrabs, hasCustomTarget, muscleStack);
    EVENTS(OnDragGrabEvent, OnDragReleaseEvent, OnPulledOff);
    METHODS(InitMuscleProps, InitOriginMuscleProps);
    // Scripts reach these two methods through the wrappers above, under the original names, so
    // that muscle links written by `ApplyMuscleProps` arrive in the script's own list.
    extension<applyAll>("ApplyMuscleProps");
    extension<applyOne>("ApplyMuscleProp");
    METHODS(SetCustomTarget);
    method<Args<Muscle*, SceneObject*>::of(&Self::OnGrabbedEvent)>("OnGrabbedEvent");
    method<Args<Muscle*>::of(&Self::OnReleaseEvent)>("OnReleaseEvent");
    METHODS(RegisterPulledOffEvent, UnregisterPulledOffEvent);
    method<Args<RigidGrab*, SceneObject*, Hestan::Grabber*>::of(&Self::OnDisPulledOff)>("OnDisPulledOff");
    METHODS(ReleaseAllGrab, IsRigidBeGrab);
}
