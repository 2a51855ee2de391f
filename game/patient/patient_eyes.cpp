/*
 * Controls where the patient's eyes look, when the lids close, the colour of the eyes and the
 * placing of pupils. `EyeGazeEyelidController` steers the eye module by a status, with coroutines
 * for glances that alternate between hands and player. `EyelidController` watches targets near the
 * eyes and tells it when to pin or free the lids. The eye colours are handled independently by
 * `EyeGazeController`, and `Eyeball` takes a pupil out of the hand and passes itself to it.
 */
#include "game/patient/patient_eyes.h"

#include "engine/physics/collider.h"
#include "game/controls/input_bridge.h"
#include "game/grab/grabber.h"
#include "game/scripts/game_utility.h"

using namespace engine;
using Hestan::ControllerHand;

// --- gaze

using EarlySetting = EyeGazeEyelidController::BoolValueBeforeInitHasSet;
// Before `onStart` there is no eye module to switch. The third value, None, tells a setting that
// was never made from one that was switched off.
static EarlySetting earlySetting(bool enable) { return enable ? EarlySetting::True : EarlySetting::False; }

void EyeGazeEyelidController::onStart() {
    eyes = object().get<EyeModule>();
    if (!eyes) return;
    // An earlier `SetStatue` could only store the status, so the look target for Normal is set
    // now.
    if (eyeStatue == EYEStatue::Normal) SetStatue(EYEStatue::Normal);
    if (headEnableSetBeforeInit != EarlySetting::None) EnableHead(headEnableSetBeforeInit == EarlySetting::True);
    if (blinkEnableSetBeforeInit != EarlySetting::None) EnableBlink(blinkEnableSetBeforeInit == EarlySetting::True);
    // The order decides between early settings that overlap: the general one comes after head and
    // blink, but before the eyes, so an early `EnableEye` is applied last.
    if (allEnableSetBeforeInit != EarlySetting::None) EnableAll(allEnableSetBeforeInit == EarlySetting::True);
    if (eyeEnableSetBeforeInit != EarlySetting::None) EnableEye(eyeEnableSetBeforeInit == EarlySetting::True);
    // `ForceSetTarget` may have been called before the module was known; its target was kept for
    // this.
    if (eyeStatue == EYEStatue::ForceTarget) eyes->lookTarget = ForceTarget;
}

void EyeGazeEyelidController::EnableHead(bool enable) {
    if (eyes) eyes->headFollows = enable;
    else headEnableSetBeforeInit = earlySetting(enable);
}

void EyeGazeEyelidController::EnableEye(bool enable) {
    if (eyes) eyes->eyesFollow = enable;
    else eyeEnableSetBeforeInit = earlySetting(enable);
}

void EyeGazeEyelidController::EnableBlink(bool enable) {
    if (eyes) eyes->blinks = enable;
    else blinkEnableSetBeforeInit = earlySetting(enable);
}

void EyeGazeEyelidController::EnableAll(bool enable) {
    if (eyes) eyes->enableAll(enable);
    else allEnableSetBeforeInit = earlySetting(enable);
}

void EyeGazeEyelidController::SetTargetPlayer(Transform* player, Transform* leftHand, Transform* rightHand) {
    // The transforms are just stored. A running `lookAtBothHands` uses them from its next glance,
    // while `lookAtHand` keeps the hand it was started with, and Normal takes the player at the
    // next `SetStatue`.
    playerTr = player;
    playerLeftHand = leftHand;
    playerRightHand = rightHand;
}

void EyeGazeEyelidController::ForceSetTarget(Transform* target) {
    // In this status `grabItem` and `releaseItem` change nothing, so the target holds until the
    // status is set anew.
    eyeStatue = EYEStatue::ForceTarget;
    ForceTarget = target;
    stopLooking(); // otherwise the eyes would soon look elsewhere
    if (eyes) eyes->lookTarget = target;
}

void EyeGazeEyelidController::SetStatue(EYEStatue state) {
    eyeStatue = state;
    // None and ForceTarget are recorded without touching the current look; the target for the
    // latter comes from `ForceSetTarget`.
    if (!eyes || state == EYEStatue::None || state == EYEStatue::ForceTarget) return;
    stopLooking();
    if (state == EYEStatue::Normal) eyes->lookTarget = playerTr;
    else if (state == EYEStatue::GazeLeft) currentRoutine = start(lookAtHand(playerLeftHand));
    else if (state == EYEStatue::GazeRight) currentRoutine = start(lookAtHand(playerRightHand));
    else if (state == EYEStatue::GazeBoth) currentRoutine = start(lookAtBothHands());
    else eyes->enableAll(false);
}

// Restarts the routine, which deactivation has ended.
void EyeGazeEyelidController::onEnable() {
    // A handle that is set but not running means the routine was cut off. `stopLooking` clears the
    // handle, so a look that was ended on purpose isn't restarted.
    if (currentRoutine && !currentRoutine->isRunning()) SetStatue(eyeStatue);
}

void EyeGazeEyelidController::stopLooking() {
    if (currentRoutine) currentRoutine->stop();
    currentRoutine = nullptr;
}

static float lookTime(const EyeGazeEyelidController::RandRange& range) {
    // Equal limits give a fixed time without asking for a random number from an empty range.
    return std::abs(range.maxValue - range.minValue) > 1e-6f ? chance().range(range.minValue, range.maxValue)
                                                             : range.minValue;
}

Routine EyeGazeEyelidController::lookAtHand(Ref<Transform> hand) {
    while (eyes) {
        eyes->lookTarget = hand;
        co_await seconds(lookTime(GazeHandSingle));
        // The module may have disappeared during the wait, so it is tested again before use.
        if (!eyes) break;
        eyes->lookTarget = playerTr;
        co_await seconds(lookTime(GazePlayerSingle));
    }
}

Routine EyeGazeEyelidController::lookAtBothHands() {
    while (eyes) {
        // 0 stands for the left hand, 1 for the right and 2 for the player, whose glances have
        // their own range of durations. The same goal may come up twice in a row.
        int which = chance().range(0, 3);
        eyes->lookTarget = which == 0 ? playerLeftHand : which == 1 ? playerRightHand : playerTr;
        co_await seconds(lookTime(which == 2 ? GazePlayerBoth : GazeHandBoth));
    }
}

void EyeGazeEyelidController::grabItem(ControllerHand hand) {
    using enum EYEStatue;
    if (hand == ControllerHand::None) return;
    bool left = hand == ControllerHand::Left;
    // From Normal, a grab with the left hand leads to GazeLeft, and one with the right hand after
    // it to GazeBoth. A second grab with the same hand changes nothing, nor does a grab in None,
    // Disable or ForceTarget.
    if (eyeStatue == Normal) SetStatue(left ? GazeLeft : GazeRight);
    else if (eyeStatue == (left ? GazeRight : GazeLeft)) SetStatue(GazeBoth);
}

void EyeGazeEyelidController::releaseItem(ControllerHand hand) {
    using enum EYEStatue;
    if (hand == ControllerHand::None) return;
    bool left = hand == ControllerHand::Left;
    // The reverse path: when the left hand lets go in GazeBoth, the right one is still holding
    // something, so the gaze stays with it.
    if (eyeStatue == GazeBoth) SetStatue(left ? GazeRight : GazeLeft);
    else if (eyeStatue == (left ? GazeLeft : GazeRight)) SetStatue(Normal);
}

// --- lids

void EyeGazeEyelidController::pinLid(size_t index) {
    // A lid bone without a matching entry in `yanpipos` is skipped rather than pinned.
    if (index < yanpis.size() && index < yanpipos.size())
        eyes->boneOverrides.push_back({yanpis[index], yanpipos[index]});
}

void EyeGazeEyelidController::onOpenCloseEye(bool open) {
    if (!eyes) return;
    // Also drops the pins that `closeEye` has made for a single eye.
    eyes->boneOverrides.clear();
    for (size_t i = 0; !open && i < yanpis.size(); ++i) pinLid(i);
}

void EyeGazeEyelidController::closeEye(size_t first, bool close) {
    if (!eyes) return;
    // Two neighbouring bones belong to one call: with `first` at 2 these are 2 and 3.
    for (size_t i = first; i < first + 2 && i < yanpis.size(); ++i) {
        // The old pin is removed in both cases. This frees the lid when opening, and prevents
        // duplicates when an eye is closed twice.
        std::erase_if(eyes->boneOverrides, [&](auto& fixed) { return fixed.bone == yanpis[i]; });
        if (close) pinLid(i);
    }
}

void EyelidController::onStart() {
    eyelidController = object().get<EyeGazeEyelidController>();
    left_eye = GameUtility::RecursiveSearchChildren(&object(), "yanqiu_l_root");
    right_eye = GameUtility::RecursiveSearchChildren(&object(), "yanqiu_r_root");
}

void EyelidController::SetTargetTransform(Transform* target) {
    targets.push_back(target);
    // Keeps the two latest targets: after A and B, adding C leaves B and C.
    if (targets.size() > 2) targets.erase(targets.begin());
}

void EyelidController::SetTargetNull(Transform* target) {
    auto found = std::find(targets.begin(), targets.end(), target);
    // Removes one entry, so a target that was added twice remains once.
    if (found != targets.end()) targets.erase(found);
}

// One eye is enough for Close, but Away needs both eyes to agree; what lies in between is reported
// as Between. With a threshold of 0.1 m, a target in the cone closes the lids at 0.1 m and counts
// as away beyond 0.11 m, so at 0.105 m nothing changes.
EyelidController::Place EyelidController::placeOf(const Vector3& target) const {
    constexpr float band = 0.01f; // metres; keeps the eyelids from trembling at the edge
    bool away = true;
    for (auto& eye : {left_eye, right_eye}) {
        Vector3 offset = target - eye->position();
        // A target at the eye itself has no usable direction, so a zero vector replaces the tiny
        // offset.
        float distance = length(offset), aside = angle(eye->forward(), distance < 1e-5f ? Vector3(0) : offset);
        // `coneAngle` is the full opening: 60 allows 30 degrees to each side.
        bool inCone = aside <= coneAngle / 2;
        if (inCone && distance <= distanceThreshold) return Place::Close;
        away &= !inCone || distance > distanceThreshold + band;
    }
    return away ? Place::Away : Place::Between;
}

void EyelidController::onFrame() {
    if (!left_eye || !right_eye || !eyelidController) return;
    // Starts from the last state, which therefore survives if all targets are Between.
    open = preOpen;
    std::erase_if(targets, [](auto& target) { return !target; });
    if (targets.empty()) open = OpenStatue::Open;
    for (auto& target : targets) {
        Place place = placeOf(target->position());
        if (place == Place::Away) open = OpenStatue::Open;
        if (place != Place::Close) continue;
        // Close outranks the other results, whatever the order of the targets, so the search can
        // end here.
        open = OpenStatue::Close;
        break;
    }
}

void EyelidController::onAfterFrame() {
    // `std::exchange` returns the previous state while storing the new one, so the lids are
    // touched only on a change. Calling this in every frame would undo what `closeEye` has set for
    // one eye.
    if (open != std::exchange(preOpen, open) && eyelidController)
        eyelidController->onOpenCloseEye(open == OpenStatue::Open);
}

// --- colours

void EyeGazeController::findEyes() {
    if (hasBoth()) return;
    auto find = [&](const char* name) -> Renderer* {
        SceneObject* eye = GameUtility::RecursiveSearchChildren(&object(), name);
        return eye ? eye->get<Renderer>() : nullptr;
    };
    left.renderer = find("l_eye");
    right.renderer = find("r_eye");
}

void EyeGazeController::onStart() {
    findEyes();
    // The left eye's colour serves as the normal colour of both eyes.
    if (left.renderer && left.renderer->material()) init_eye_color = left.renderer->material()->getColor("_BaseColor");
}

void EyeGazeController::colorStep(Eye& eye, const Color& goal) {
    Material* material = hasBoth() ? eye.renderer->material() : nullptr;
    if (!material) return;
    Color now = material->getColor("_BaseColor");
    // Each step covers a part of what remains, so the goal is approached but hardly reached; this
    // test ends the fading.
    if (GameUtility::IsColorApproximatelyEqual(now, goal)) return;
    // With a speed of 2 and a frame of 0.02 s, 4 % of the remaining difference is covered. The
    // clamp keeps a long frame from overshooting the goal.
    float amount = clamp01(color_speed * world().clock.frameTime);
    material->setColor("_BaseColor", lerp(now, goal, amount));
}

void EyeGazeController::RedEye(bool isLeft) {
    if (!hasBoth()) return;
    Eye& eye = isLeft ? left : right;
    eye.red = true;
    // Each call makes one step towards red and restarts the countdown, so the caller has to repeat
    // it in order to reach the full colour.
    eye.timer = RESET_TIME;
    colorStep(eye, target_red);
}

void EyeGazeController::ResetEye(bool isLeft) { colorStep(isLeft ? left : right, init_eye_color); }
void EyeGazeController::onFrame() {
    if (!hasBoth()) return;
    for (Eye* eye : {&left, &right}) {
        if (!eye->red) {
            colorStep(*eye, init_eye_color);
            continue;
        }
        // While the countdown runs, the colour stays as the last `RedEye` left it. The fade back
        // begins in the frame after it ends.
        eye->timer -= world().clock.frameTime;
        if (eye->timer <= 0) eye->red = false, eye->timer = 0;
    }
}

void EyeGazeController::setTexture(Eye& eye, Texture* texture) {
    // Needs just the one eye, unlike the colours, which change only when both renderers were
    // found.
    Material* material = eye.renderer ? eye.renderer->material() : nullptr;
    if (material) material->setTexture("_BaseMap", texture);
}

Texture* EyeGazeController::texture(Eye& eye) {
    Material* material = eye.renderer ? eye.renderer->material() : nullptr;
    return material ? material->getTexture("_BaseMap") : nullptr;
}

// --- pupils

void Eyeball::onTriggerEnter(Collider& other) {
    // The object needs both "pupil" in its name and the component; other colliders are ignored.
    auto* pupil =
        other.object().name().find("pupil") == std::string::npos ? nullptr : other.object().get<PupilController>();
    if (!pupil) return;
    // Letting go may run handlers that destroy the pupil, so it is held by a reference that can be
    // tested afterwards.
    Ref<PupilController> put = pupil;
    auto* grabbable = pupil->GrabbableComp.get();
    Ref<Hestan::Grabber> hand = grabbable && grabbable->BeingHeld ? grabbable->GetPrimaryGrabber() : nullptr;
    if (hand) {
        Hestan::InputBridge::Instance().VibrateController(0.2f, 0.2f, 0.2f, hand->HandSide);
        // The hand lets go before the pupil is put on, so that hand and eye don't both hold it.
        hand->TryRelease();
    }
    if (put) put->PutOnPupil(this);
}

DESCRIBE_ENUM(EyeGazeEyelidController::EYEStatue, None, Normal, GazeLeft, GazeRight, GazeBoth, Disable, ForceTarget);
DESCRIBE(EyeGazeEyelidController::RandRange, Record) { FIELDS(minValue, maxValue); }
DESCRIBE(EyeGazeEyelidController, Component) {
    FIELDS(yanpis, yanpipos, GazePlayerSingle, GazeHandSingle, GazePlayerBoth, GazeHandBoth);
    PROPERTIES(CurrentEyeStatue);
    METHODS(SetStatue, SetTargetPlayer, ForceSetTarget, EnableHead, EnableEye, EnableBlink, EnableAll, onOpenCloseEye,
            CloseLeftEye, CloseRightEye, grabItem, releaseItem);
}
DESCRIBE(EyelidController, Component) {
    FIELDS(targets, distanceThreshold, closeSpeed, coneAngle, drawGizmos);
    METHODS(SetTargetTransform, SetTargetNull);
}
DESCRIBE(EyeGazeController, Component) {
    FIELDS(color_speed, drawGizmos);
    METHODS(RedEye, ResetEye, SetLeftEyeTexture, SetRightEyeTexture, GetLeftEyeTexture, GetRightEyeTexture);
}
DESCRIBE(PupilController, Component) {
    FIELDS(GrabbableComp);
    EVENTS(PutOnPupilCallBack);
    METHODS(InitCallBack, PutOnPupil);
}
DESCRIBE(Eyeball, Component) {}
