#include "engine/animation/ik.h"

#include "engine/animation/animator.h"
#include "engine/scene/world.h"

#include <algorithm>
#include <cmath>

namespace engine {

static void turn(SceneObject& bone, const Quaternion& by) { bone.setRotation(by * bone.rotation()); }

void reach(SceneObject& upper, SceneObject& lower, SceneObject& end, const Vector3& wanted, float weight,
           const Vector3& bend) {
    Vector3 a = upper.position(), b = lower.position(), c = end.position();
    float ab = distance(a, b), bc = distance(b, c);
    Vector3 target = lerp(c, wanted, weight), direction = target - a;
    if (weight <= 0 || ab < 1e-5f || bc < 1e-5f || isZero(direction)) return;
    float far = clamp(length(direction), std::abs(ab - bc) + 1e-4f * ab, (ab + bc) * 0.9999f);
    direction = normalized(direction);

    // Point the whole limb at the target, then bend it until its length fits.
    turn(upper, fromTo(c - a, direction));
    Vector3 side = projectOnPlane(lower.position() - a, direction);
    if (length(side) < 0.01f * ab) side = projectOnPlane(isZero(bend) ? end.forward() : bend, direction);
    if (isZero(side)) side = projectOnPlane(std::abs(direction.y) < 0.9f ? up : right, direction);
    float along = (ab * ab + far * far - bc * bc) / (2 * far);
    Vector3 joint = a + direction * along + normalized(side) * std::sqrt(std::max(0.0f, ab * ab - along * along));
    turn(upper, fromTo(lower.position() - a, joint - a));
    turn(lower, fromTo(end.position() - lower.position(), a + direction * far - lower.position()));
}

TargetAxes TargetAxes::of(const HumanBones& bones) {
    using enum HumanBone;
    TargetAxes axes;
    if (!bones.root) return axes;
    Quaternion figure = bones.root->rotation();
    if (bones.head) axes.head = inverse(figure) * bones.head->rotation();
    for (int side = 0; side < 2; ++side) {
        SceneObject *forearm = bones[side ? RightForearm : LeftForearm], *hand = bones[side ? RightHand : LeftHand];
        if (forearm && hand)
            axes.hands[side] =
                inverse(lookRotation(hand->position() - forearm->position(), figure * up)) * hand->rotation();
        if (SceneObject* foot = bones[side ? RightFoot : LeftFoot])
            axes.feet[side] = inverse(figure) * foot->rotation();
    }
    return axes;
}

void FullBodyIk::onCreate() { findBones(); }
void FullBodyIk::findBones() {
    if (!bones.pelvis) bones = HumanBones::detect(object());
    if (!bones.root) bones.root = object();
    if (!bones.pelvis || !bones.head) return;
    rest.clear();
    for (int i = int(HumanBone::Pelvis); i < int(HumanBone::Count); ++i) // other code animates fingers and faces
        if (SceneObject* bone = bones[HumanBone(i)])
            rest.push_back({bone, {bone->localPosition(), bone->localRotation()}});
    axes = TargetAxes::of(bones);
    headAtRest = bones.root->toLocal(bones.head->position());
    pelvisAtRest = bones.root->toLocal(bones.pelvis->position());
}

float FullBodyIk::restingHeight() const {
    return bones.root ? bones.root->toWorld(headAtRest).y - bones.root->position().y : 0;
}

void FullBodyIk::solve() {
    if (!isReady()) findBones(); // the bones may have been added later
    if (!isReady()) return;
    Animator* animator = object().inChildren<Animator>();
    bool isAnimated = animator && animator->isActive() && animator->controller; // the animation moves the legs
    if (!isAnimated)
        for (auto& [bone, pose] : rest)
            if (bone) bone->setLocalPose(pose.position, pose.rotation);

    stand = bones.root->position();
    if (headTarget && movesRoot) turnRoot();
    if (headTarget && (movesRoot || !isAnimated)) followHead();
    Pose feet[2];
    SceneObject* foot[2] = {bones.leftFoot, bones.rightFoot};
    for (int side = 0; side < 2; ++side)
        if (foot[side]) feet[side] = {foot[side]->position() + stand - bones.root->position(), foot[side]->rotation()};
    if (headTarget || pelvisTarget) placeTorso();
    if (!isAnimated && headTarget) moveFeet(feet);
    placeLeg(0, leftLegTarget, feet[0]);
    placeLeg(1, rightLegTarget, feet[1]);
    for (int side = 0; side < 2; ++side) {
        SceneObject* target = side ? rightArmTarget : leftArmTarget;
        if (target && !isAnimated) stretchArm(side, target->position());
        placeArm(side, target);
    }
    onSolved.raise();
}

// Turns the root when the head looks past the shoulder.
void FullBodyIk::turnRoot() {
    constexpr float maxTurn = 40; // degrees
    SceneObject& root = *bones.root;
    Vector3 ahead = projectOnPlane(headTarget->forward(), up);
    if (length(ahead) <= 0.3f) return; // a head that looks straight up or down has no horizontal direction
    float offset = signedAngle(projectOnPlane(root.forward(), up), ahead, up);
    float excess = std::abs(offset) - maxTurn;
    if (excess > 0) root.setRotation(angleAxis(offset > 0 ? excess : -excess, up) * root.rotation());
}

// Moves the body when the head leans out too far. A bow keeps the feet in place, and lowers the head.
void FullBodyIk::followHead() {
    SceneObject& root = *bones.root;
    if (!movesRoot) { // the body keeps its offset from the root
        Vector3 offset = projectOnPlane(lastStand - root.position(), up);
        if (length(offset) < scale) stand += offset;
    }
    Vector3 lean = projectOnPlane(headTarget->position() - root.toWorld(headAtRest) + root.position() - stand, up);
    bool isBow = dot(lean, root.forward()) > 0.5f * length(lean);
    float bow = isBow ? bowedBack(0) * (1 - walking) : 0, maxLean = (movesRoot ? 0.2f : 0.03f) * scale;
    float excess = length(lean) - std::max(maxLean, bow);
    if (excess > 0) stand += normalized(lean) * excess;
    if (movesRoot) root.setPosition(stand);
}

// The horizontal length of the back of a body that bows to the height of its head, with the hips `lowered` metres below
// their height at rest.
float FullBodyIk::bowedBack(float lowered) const {
    Vector3 hips = bones.root->toWorld(pelvisAtRest);
    float back = distance(bones.root->toWorld(headAtRest), hips), height = headTarget->position().y - hips.y + lowered;
    return std::sqrt(std::max(back * back - height * height, 0.0f));
}

void FullBodyIk::placeTorso() {
    SceneObject &root = *bones.root, &pelvis = *bones.pelvis, &head = *bones.head;
    if (pelvisTarget) {
        pelvis.setPosition(pelvisTarget->position());
        pelvis.setRotation(pelvisTarget->rotation() * inverse(root.rotation()) * pelvis.rotation());
    }
    if (!headTarget) return;
    Vector3 goal = headTarget->position();
    if (!pelvisTarget) {
        // The back leans out to the head, and the knees bend to reach the height. The hips stay above the feet, or
        // behind them in a bow, which keeps the balance and the legs straight.
        float back = distance(head.position(), pelvis.position());
        Vector3 upright = root.toWorld(headAtRest) - root.position(), lean = projectOnPlane(goal - upright - stand, up);
        if (float out = length(lean); out > 0.01f * scale) {
            constexpr float maxBalance = 0.8f; // metres behind the feet for each metre by which the head leans out
            float behind = std::min(bowedBack(0) - out, maxBalance * out);
            float lowered = behind * behind / (1.7f * scale); // because the legs lean back, too
            lean *= clamp(bowedBack(lowered) / out, 1, 1 + maxBalance);
        }
        lean = clampLength(lean, back * 0.97f);
        Vector3 level = projectOnPlane(root.toWorld(headAtRest) - root.toWorld(pelvisAtRest), up) + lean;
        float height = std::sqrt(std::max(back * back - dot(level, level), 0.04f * back * back));
        pelvis.setPosition(goal - level - up * height);
    }
    // Bend the spine evenly until the head reaches its target.
    SceneObject* chain[] = {bones.neck, bones.chest, bones.spine, pelvisTarget ? nullptr : &pelvis};
    for (int round = 0; round < 12 && distance(head.position(), goal) > 1e-4f; ++round)
        for (SceneObject* bone : chain) {
            if (!bone || bone == &head) continue;
            Vector3 at = bone->position();
            turn(*bone, slerp(noRotation, fromTo(head.position() - at, goal - at), 0.5f));
        }
    if (!pelvisTarget) pelvis.setPosition(pelvis.position() + goal - head.position());
    head.setRotation(headTarget->rotation() * axes.head);
}

// Keeps a foot in place until the body has moved too far away. `feet` contains the poses directly below the body, and
// receives the actual ones.
void FullBodyIk::moveFeet(Pose (&feet)[2]) {
    constexpr float maxTurn = 35, lift = 0.05f, fastest = 12; // degrees, metres, metres per second
    const Clock& clock = world().clock;
    float passed = std::exchange(lastWalkFrame, clock.frame) == clock.frame ? 0 : clock.frameTime;
    Vector3 movement = projectOnPlane(stand - std::exchange(lastStand, stand), up);
    // Teleports are faster than any walk. Slow motion doesn't slow down the player's head, so this uses real time.
    bool hasJumped = length(movement) > std::max(fastest * clock.unscaledFrameTime, 0.1f) * scale;
    if (hasJumped) bodyVelocity = Vector3(0);
    else if (passed > 0) bodyVelocity = movement / passed;
    float speed = length(bodyVelocity) / scale, duration = 0.35f / (1 + 0.25f * speed);
    walking = moveTowards(walking, speed > 0.4f ? 1.0f : 0.0f, 3 * passed);
    // The distance at which a foot starts its step. It decreases with speed, because the foot falls further behind
    // while it waits for the other one. At rest the feet stand side by side.
    float maxDistance = scale * (speed > 0.05f ? clamp(0.16f - 0.1f * speed, 0.03f, 0.16f) : 0.03f);
    const bool stood[2] = {steps[0].progress >= 1, steps[1].progress >= 1};
    for (int side = 0; side < 2; ++side) {
        Foot &foot = steps[side], &other = steps[1 - side];
        const Pose wanted = feet[side];
        Vector3 offset = wanted.position - foot.stands.position;
        if (!foot.isKnown || hasJumped || length(offset) > scale) {
            foot = {wanted, wanted, wanted, 1, true};
            offset = Vector3(0);
        }
        foot.stands.position.y = wanted.position.y;
        float behind = length(projectOnPlane(offset, up));
        if (speed > 0.05f && dot(offset, bodyVelocity) < 0) behind = 0; // the body hasn't passed the foot yet
        bool isTooFar = behind > maxDistance || angle(foot.stands.rotation, wanted.rotation) > maxTurn;
        if (stood[side] && stood[1 - side] && other.progress >= 1 && isTooFar && passed > 0) {
            foot.from = foot.stands;
            foot.progress = 0;
        }
        if (foot.progress < 1) {
            foot.progress = std::min(foot.progress + passed / duration, 1.0f);
            foot.to = {wanted.position + clampLength(bodyVelocity * duration * 0.5f, 0.3f * scale), wanted.rotation};
            foot.stands = {lerp(foot.from.position, foot.to.position, smoothStep(0, 1, foot.progress)),
                           slerp(foot.from.rotation, foot.to.rotation, foot.progress)};
            foot.stands.position.y = wanted.position.y;
        }
        feet[side] = foot.stands;
        feet[side].position.y += lift * scale * std::sin(pi * foot.progress);
        liftHeel(side, feet[side]);
    }
}

// Lifts the heel when the foot is so far behind that the leg can't reach it flat on the ground.
void FullBodyIk::liftHeel(int side, Pose& foot) const {
    using enum HumanBone;
    SceneObject *thigh = bones[side ? RightThigh : LeftThigh], *calf = bones[side ? RightCalf : LeftCalf];
    SceneObject* ankle = bones[side ? RightFoot : LeftFoot];
    if (!thigh || !calf || !ankle) return;
    Vector3 hip = thigh->position(), level = projectOnPlane(foot.position - hip, up);
    float leg = (distance(hip, calf->position()) + distance(calf->position(), ankle->position())) * 0.999f;
    float lowest = hip.y - std::sqrt(std::max(leg * leg - dot(level, level), 0.0f)), lifted = lowest - foot.position.y;
    if (lifted <= 0) return;
    foot.position.y = lowest;
    foot.rotation =
        angleAxis(std::asin(std::min(lifted / (0.18f * scale), 0.9f)) * toDegrees, bones.root->right()) * foot.rotation;
}

// Lengthens an arm that is too short for its target, because players can have longer arms than their figure.
void FullBodyIk::stretchArm(int side, const Vector3& target) {
    using enum HumanBone;
    constexpr float longest = 1.35f; // times the figure's own length
    SceneObject *upper = bones[side ? RightUpperArm : LeftUpperArm], *lower = bones[side ? RightForearm : LeftForearm];
    SceneObject* hand = bones[side ? RightHand : LeftHand];
    if (!upper || !lower || !hand) return;
    float own = distance(upper->position(), lower->position()) + distance(lower->position(), hand->position());
    float stretch = std::min(distance(upper->position(), target) * 1.001f / own, longest);
    if (!(stretch > 1)) return;
    for (SceneObject* bone : {lower, hand}) bone->setLocalPosition(bone->localPosition() * stretch);
}

void FullBodyIk::placeArm(int side, SceneObject* target) {
    using enum HumanBone;
    SceneObject *upper = bones[side ? RightUpperArm : LeftUpperArm], *lower = bones[side ? RightForearm : LeftForearm];
    SceneObject* hand = bones[side ? RightHand : LeftHand];
    if (!target || !upper || !lower || !hand) return;
    Vector3 down = bones.root->rotation() * Vector3(side ? 0.3f : -0.3f, -1, -0.5f), shoulder = upper->position();
    reach(*upper, *lower, *hand, target->position(), 1, down);
    // Turns the elbow towards its position with a straight wrist. A hanging elbow would be wrong for a hand behind the
    // head, for example.
    Vector3 forearm = target->forward() * distance(lower->position(), hand->position());
    Vector3 along = normalized(hand->position() - shoulder);
    Vector3 wanted = hand->position() - forearm - shoulder + down * (0.3f * distance(shoulder, lower->position()));
    turn(*upper, angleAxis(signedAngle(projectOnPlane(lower->position() - shoulder, along),
                                       projectOnPlane(wanted, along), along),
                           along));
    hand->setRotation(target->rotation() * axes.hands[side]);
}

void FullBodyIk::placeLeg(int side, SceneObject* target, const Pose& stood) {
    using enum HumanBone;
    SceneObject *upper = bones[side ? RightThigh : LeftThigh], *lower = bones[side ? RightCalf : LeftCalf];
    SceneObject* foot = bones[side ? RightFoot : LeftFoot];
    if (!upper || !lower || !foot) return;
    reach(*upper, *lower, *foot, target ? target->position() : stood.position, 1, bones.root->forward()); // knees ahead
    foot->setRotation(target ? target->rotation() * axes.feet[side] : stood.rotation);
}

}

DESCRIBE(engine::FullBodyIk, engine::Component) {
    field<&Self::bones>("references");
    FIELDS(headTarget, pelvisTarget, leftArmTarget, rightArmTarget, leftLegTarget, rightLegTarget, scale, movesRoot);
    event<&Self::onSolved>("OnPostUpdate");
    method<&Self::solve>("Solve");
}
