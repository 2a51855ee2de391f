#include "engine/audio/lip_sync.h"

#include "engine/audio/source.h"

#include <span>

namespace engine {

// This folder doesn't depend on engine/graphics, so it uses the face through its class description.
static void shapeFace(const Ref<Component>& face, std::span<const FaceShape> shapes, float amount) {
    Object* mesh = face ? readMember(*face, "sharedMesh").object() : nullptr;
    if (!mesh) return;
    for (auto& shape : shapes) {
        const Value name[] = {shape.name};
        const Value weight[] = {callMember(*mesh, "GetBlendShapeIndex", name), shape.weight * amount};
        if (weight[0].whole() >= 0) callMember(*face, "SetBlendShapeWeight", weight);
    }
}

static float shapeWeight(const Ref<Component>& face, const std::string& shape) { // 0 to 1
    Object* mesh = face ? readMember(*face, "sharedMesh").object() : nullptr;
    if (!mesh) return 0;
    const Value name[] = {shape}, index[] = {callMember(*mesh, "GetBlendShapeIndex", name)};
    return index[0].whole() < 0 ? 0 : float(callMember(*face, "GetBlendShapeWeight", index).number()) / 100;
}

// --- the mouth

void LipSync::onAfterFrame() {
    float frameTime = world().clock.frameTime;
    AudioSource* own = analysis ? nullptr : object().get<AudioSource>();
    // Speech rarely exceeds a fifth of full scale.
    float loudness = analysis ? analysis() : own ? own->loudness() * 5 : 0;
    float goal = isFinite(loudness) && loudest > 0 ? clamp01(loudness / loudest) : 0;
    if (goal < 0.02f) goal = 0; // ignore breathing
    float next = moveTowards(theOpenness, goal, speed * frameTime);
    if (next == theOpenness || !isFinite(next)) return;
    theOpenness = next;
    shapeFace(face, mouth, theOpenness);
}
void LipSync::onDisable() {
    if (theOpenness > 0) shapeFace(face, mouth, theOpenness = 0);
}

// --- the eyes

static BoneOverride poseOf(SceneObject& bone) {
    return {bone, bone.localPosition(), bone.localRotation(), bone.localScale()};
}
static void put(SceneObject& bone, const BoneOverride& pose) {
    bone.setLocalPose(pose.position, pose.rotation);
    bone.setLocalScale(pose.scale);
}

SceneObject& EyeModule::take(SceneObject& bone, List& list) {
    if (std::none_of(list.begin(), list.end(), [&](auto& t) { return t.bone == &bone; }))
        list.push_back({bone, poseOf(bone), {}});
    return bone;
}
// Restores the poses from before this module turned the bones, unless an animation has moved them since.
void EyeModule::restore(List& list) {
    for (auto& t : list) {
        if (!t.bone) continue;
        BoneOverride now = poseOf(*t.bone);
        if (same(now.position, t.after.position) && same(now.rotation, t.after.rotation) &&
            same(now.scale, t.after.scale))
            put(*t.bone, t.before);
    }
    list.clear();
}
void EyeModule::storePoses(List& list) {
    for (auto& t : list) t.after = poseOf(*t.bone);
}

void EyeModule::onStart() {
    untilBlink = blinkEvery;
    object().add<HeadTurn>().eyes = this;
    Vector3 ahead = leftEye ? leftEye->forward() : rightEye ? rightEye->forward() : object().forward();
    if (!head) return;
    headAhead = head->directionToLocal(ahead);
    Vector3 sum{0};
    int count = 0;
    for (auto& eye : {leftEye, rightEye})
        if (eye) sum += eye->position() - head->position(), ++count;
    if (count) headEyes = head->directionToLocal(sum / float(count));
}

// Turns a bone so that its line of sight meets the target. The line starts at `from`, beside the bone, and turns with
// the bone. So the point that has to reach the target is the one on the line at the target's distance from the bone.
void EyeModule::turn(SceneObject* bone, List& list, const Vector3& ahead, const Vector3& from, Quaternion& kept,
                     const std::optional<Vector3>& target, float limit, float maxStep) {
    if (!bone) return;
    Quaternion goal = noRotation;
    if (target) {
        Vector3 there = bone->directionToLocal(*target - bone->position());
        float along = dot(from, ahead), reach = along * along + dot(there, there) - dot(from, from);
        if (!isZero(there))
            goal = rotateTowards(noRotation, fromTo(from + ahead * (std::sqrt(std::max(reach, 0.0f)) - along), there),
                                 limit);
    }
    kept = rotateTowards(kept, goal, maxStep);
    if (same(kept, noRotation)) return;
    take(*bone, list).setLocalRotation(normalized(bone->localRotation() * kept));
}

void EyeModule::blink(float seconds) {
    untilBlink -= seconds;
    if (!blinks) untilBlink = std::max(untilBlink, 0.0f);
    else if (untilBlink < -blinkLength) untilBlink = blinkEvery * chance().range(0.5f, 1.5f);
    // The lids are closed in the middle of a blink, and open at its start and end.
    closed = untilBlink < 0 ? clamp01(1 - std::abs(-untilBlink / blinkLength * 2 - 1)) : 0;
    if (closed <= 0) return;
    for (auto& lid : closedLids) {
        if (!lid.bone) continue;
        SceneObject& bone = take(*lid.bone, turned);
        bone.setLocalPose(lerp(bone.localPosition(), lid.position, closed),
                          slerp(bone.localRotation(), lid.rotation, closed));
    }
}

// Turns the eyelids with the eyes; otherwise eyes that look down would show their white above the iris, as if in fear.
// Lids that are partly closed turn less, so that they don't pass each other.
void EyeModule::followGaze() {
    Vector3 gaze = leftTurn * forward + rightTurn * forward;
    float down = std::atan2(-gaze.y, gaze.z) * toDegrees;
    if (lidBones.empty() || std::abs(down) < 0.1f) return;
    float squint = squinted();
    for (size_t i = 0; i < closedShapes.size(); ++i) {
        float open = 1 - clamp01(std::max(closed, squint + shapeWeight(face, closedShapes[i].name)));
        auto follow = [&](const std::vector<Ref<SceneObject>>& lids, float amount) {
            if (i >= lids.size() || !lids[i]) return;
            SceneObject& lid = take(*lids[i], turned);
            lid.setLocalRotation(lid.localRotation() * angleAxis(down * amount * open, right));
        };
        follow(lidBones, 0.7f); // fractions of the eye's rotation
        follow(lowerLidBones, 0.5f);
    }
}

void EyeModule::pin(float seconds) {
    constexpr float glide = 0.1f; // seconds, as fast as a lid moves
    for (auto& fixed : boneOverrides) {
        auto known = std::find_if(pins.begin(), pins.end(), [&](auto& pin) { return pin.pose.bone == fixed.bone; });
        if (known == pins.end()) pins.push_back({fixed, 0});
        else known->pose = fixed;
    }
    for (auto& [pose, weight] : pins) {
        bool isFixed = std::any_of(boneOverrides.begin(), boneOverrides.end(),
                                   [&](auto& fixed) { return fixed.bone == pose.bone; });
        weight = moveTowards(weight, isFixed ? 1.0f : 0.0f, seconds / glide);
        if (!pose.bone || weight <= 0) continue;
        BoneOverride now = poseOf(take(*pose.bone, turned));
        put(*pose.bone, {pose.bone, lerp(now.position, pose.position, weight),
                         slerp(now.rotation, pose.rotation, weight), lerp(now.scale, pose.scale, weight)});
    }
    std::erase_if(pins, [](auto& pin) { return !pin.pose.bone || pin.weight <= 0; });
}

// Returns how far facial expressions close the lids, 0 to 1.
float EyeModule::squinted() const {
    float sum = 0;
    for (auto& shape : squints) sum += shape.weight / 100 * shapeWeight(face, shape.name);
    return sum;
}

// Closes the lids for a blink. Pinned bones and facial expressions may already close them, and all effects add up, so
// the shapes only contribute the difference. It is negative when a squinting eye is closed by its bones.
void EyeModule::shapeLids() {
    float squint = closed > 0 || !pins.empty() ? squinted() : 0;
    lidWeights.resize(closedShapes.size());
    for (size_t i = 0; i < closedShapes.size(); ++i) {
        float pinned = 0;
        for (auto& pin : pins)
            if (i < lidBones.size() && pin.pose.bone == lidBones[i]) pinned = pin.weight;
        float weight = std::max({closed, squint, pinned}) - squint - pinned;
        if (weight != std::exchange(lidWeights[i], weight)) shapeFace(face, {&closedShapes[i], 1}, weight);
    }
}

// The target of the eyes `headDelay` seconds ago.
std::optional<Vector3> EyeModule::targetOfHead() {
    double now = world().clock.time;
    recentTargets.emplace_back(now, headFollows && lookTarget ? std::optional(lookTarget->position()) : std::nullopt);
    while (recentTargets.size() > 1 && recentTargets[1].first <= now - double(headDelay)) recentTargets.pop_front();
    return recentTargets.front().second;
}

// The target, with small jumps around it, because eyes never rest on one spot of a face.
std::optional<Vector3> EyeModule::targetOfEyes() {
    if (!eyesFollow || !lookTarget) return {};
    Vector3 target = lookTarget->position();
    if (restless <= 0 || !leftEye) return target;
    // Pseudo-random numbers, evenly distributed between 0 and 1.
    auto scattered = [&](float step) { return float(std::fmod(double(jumps) * double(step), 1.0)); };
    if (world().clock.time >= nextJump) {
        ++jumps;
        nextJump = world().clock.time + double(0.4f + 1.4f * scattered(0.7549f));
    }
    float reach = distance(target, leftEye->position()) * std::tan(restless * toRadians) * scattered(0.6180f),
          around = 2.4f * float(jumps % 1000);
    return target + object().right() * (reach * std::cos(around)) + object().up() * (reach * std::sin(around));
}

void EyeModule::turnHead() {
    if (std::exchange(headFrame, world().clock.frame) == world().clock.frame) return;
    restore(turnedHead);
    turn(head, turnedHead, headAhead, headEyes, headTurn, targetOfHead(), headLimit,
         headSpeed * world().clock.frameTime);
    storePoses(turnedHead);
}

void EyeModule::onAfterFrame() {
    float seconds = world().clock.frameTime;
    turnHead(); // unless `HeadTurn` has done it in this frame
    restore(turned);
    auto target = targetOfEyes();
    turn(leftEye, turned, forward, Vector3(0), leftTurn, target, eyeLimit, eyeSpeed * seconds);
    turn(rightEye, turned, forward, Vector3(0), rightTurn, target, eyeLimit, eyeSpeed * seconds);
    blink(seconds);
    followGaze();
    pin(seconds);
    shapeLids();
    storePoses(turned);
}

void EyeModule::onDisable() {
    restore(turned);
    restore(turnedHead);
    pins.clear();
    recentTargets.clear();
    headTurn = leftTurn = rightTurn = noRotation;
    closed = 0;
    shapeLids();
}

}

DESCRIBE(engine::FaceShape, engine::Record) { FIELDS(name, weight); }
DESCRIBE(engine::BoneOverride, engine::Record) { FIELDS(bone, position, rotation, scale); }
DESCRIBE(engine::LipSync, engine::Component) {
    FIELDS(face, mouth, loudest, speed, analysis);
    PROPERTIES(openness);
}
DESCRIBE(engine::HeadTurn, engine::Component) {}
DESCRIBE(engine::EyeModule, engine::Component) {
    FIELDS(lookTarget, headFollows, eyesFollow, blinks, boneOverrides, head, leftEye, rightEye, eyeLimit, headLimit,
           eyeSpeed, headSpeed, headDelay, restless, face, closedShapes, lidBones, lowerLidBones, squints, closedLids,
           blinkEvery, blinkLength);
    method<&Self::enableAll>("EnableAll");
}
