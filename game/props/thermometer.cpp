/*
 * Measures the temperature of whatever the laser hits and moves the shown number towards it. While
 * `isActive` is set, `onFrame` runs `measure`: a ray finds an item or a patient, `reading` takes
 * its temperature, and `trueTemperature` is that value lowered by distance. The scripts receive it
 * before `updateDisplay` runs, because the `thermometryState` that they set picks the beep.
 * `updateDisplay` then steps `currentTemperature` and times how long it stays stable.
 */
#include "game/props/thermometer.h"

#include "engine/graphics/camera.h"
#include "game/base/call_if_set.h"
#include "game/grab/grabber.h"
#include "game/patient/extensions_behaviour_tree.h"
#include "game/sound/audio_manager.h"

#include <cmath>

using namespace engine;

static const Color black{0, 0, 0, 1}, red{1, 0, 0, 1};
static constexpr int bodyTemperature = 10001; // id of the temperature in the patient's scripts

void ThermometerController::onCreate() {
    if (screenCanvas) screenCanvas->worldCamera = Camera::main();
    OpenLine(false);
    if (!grabbable) grabbable = object().get<Hestan::Grabbable>();
}

// Enabling does not start a measurement; that needs `Activate`. The default of 20 lies below the
// normal range, so the text keeps its colour.
void ThermometerController::onEnable() {
    isActive = false;
    currentTemperature = trueTemperature = reading = defaultTemperature;
    OpenLine(false);
    UpdateTextColor();
    ShowTemperature();
}

void ThermometerController::Activate() {
    isActive = true;
    PlayWarningSound(WarningLevel::Normal);
}

void ThermometerController::Deactivate() {
    isActive = false;
    OpenLine(false);
    hitObjectName.clear();
    stableDuration = 0;
    // The display jumps to the last target value, which stays readable after switching off.
    currentTemperature = trueTemperature;
    SetHitId(0);
    stableAlarm = hitObject = hitPatient = false;
    if (isNormal()) ChangeTextColor(black);
    ShowTemperature();
}

void ThermometerController::onFrame() {
    if (!world().isQuitting()) measure();
    auto* hand = grabbable ? grabbable->GetPrimaryGrabber() : nullptr;
    if (!hand || !triggerTransform) return;
    Vector3 angles = triggerTransform->localEulerAngles();
    angles.z = minAngle + hand->GetGrabInput(Hestan::GrabButton::Trigger) * (maxAngle - minAngle);
    triggerTransform->setLocalEulerAngles(angles);
}

void ThermometerController::measure() {
    if (!isActive || !laserStart) return OpenLine(false);
    OpenLine(true);
    hitObject = hitPatient = false;
    Vector3 from = laserStart->position();
    Hit hit = physics().ray(from, laserStart->forward(), maxThermometryDistance, validLayers, Triggers::Ignore);
    if (hit) {
        SceneObject& found = *hit.object();
        hitObjectName = found.name();
        setLine(true, from, hit.point);
        if (laserEnd) laserEnd->setActive(true);
        if (auto* spot = laserEnd ? laserEnd->childAt(0) : nullptr) spot->setPosition(hit.point);
        // An item wins over a patient, so something attached to a patient shows its own
        // temperature.
        if (auto* item = found.inParents<PropItem>()) {
            hitObject = true;
            reading = item->Temperature;
            SetHitId(item->GetId());
        } else {
            // Without an answer from the patient's scripts, the frame ends here and the display
            // stays as it was.
            if (!measurePatient(found) || !isAlive()) return;
        }
    }
    if (hitObject || hitPatient) {
        // The full reading counts up to `maxExactDistance`, then falls linearly to 0. At 1.25 m,
        // `beyond` is 0.75 / 1.5 = 0.5, so 37 degrees become 18.5. The bound of 0.001 avoids a
        // division by zero if both distances are equal.
        float beyond = (hit.distance - maxExactDistance) / std::max(maxThermometryDistance - maxExactDistance, 0.001f);
        trueTemperature = reading * (1 - clamp(beyond, 0.0f, 1.0f));
    } else {
        // Also reached after hitting something that is neither item nor patient: the full-length
        // beam, now in local space, replaces the line set above.
        setLine(false, laserStart->localPosition(), {0, 0, maxThermometryDistance});
        if (laserEnd) laserEnd->setActive(false);
        trueTemperature = reading = defaultTemperature;
        SetHitId(0);
    }
    callIfSet(luaFunctionGetTemperatureState, LuaObject, double(trueTemperature));
    if (!isAlive() || !isActive) return; // the scripts may have switched it off
    updateDisplay();
    UpdateTextColor();
    ShowTemperature();
}

// Returns false if the object is a patient whose scripts return no temperature.
bool ThermometerController::measurePatient(SceneObject& hit) {
    // The search goes up to the ancestor named `_patienName`, down to its figure, then up to the
    // behaviour tree. If a link is missing, the result is true with `hitPatient` still false,
    // which `measure` treats as no target.
    SceneObject* patient = hit.parent();
    while (patient && patient->name() != _patienName) patient = patient->parent();
    SceneObject* figure = patient ? patient->child("b_00001_1") : nullptr;
    Ref<ExtensionsBehaviourTree> bridge = figure ? figure->inParents<ExtensionsBehaviourTree>() : nullptr;
    if (!bridge || !bridge->IsPatient) return true;
    hitPatient = true;
    SetHitId(bridge->GetUID());
    Value answer = bridge->luaObject ? bridge->luaObject->call("get_npc_base_value", bodyTemperature) : Value();
    if (answer.isNone()) {
        if (!std::exchange(isMissingLogged, true))
            logError("TemperatureMeasurement, npc's temperature is null"); // once, not in each frame
        return false;
    }
    isMissingLogged = false;
    // An answer that is not a number leaves the previous `reading` in use.
    if (answer.isNumber()) reading = float(answer.number());
    else logWarning("Thermometer hit npc {0}, {1}", answer.describe(), int(answer.kind()));
    return true;
}

void ThermometerController::updateDisplay() {
    // A slow frame counts as several, so that the display changes equally fast at all frame rates.
    float frames = std::max(std::round(world().clock.frameTime * 72), 1.0f);
    // At 36 frames per second, a frame counts as 2, so the step is 0.6 degrees instead of 0.3.
    float step = temperatureStep * frames;
    // While the display is still moving, the stability timer neither runs nor restarts.
    if (std::abs(trueTemperature - currentTemperature) > step) {
        currentTemperature += trueTemperature > currentTemperature ? step : -step;
        return;
    }
    currentTemperature = trueTemperature;
    // Stable means the same patient as in the previous frame and the same whole degree: 37.2 and
    // 37.9 match, 38.1 does not. After the beep, `stableAlarm` lets the degree change without
    // restarting the timer.
    bool isStable = hitPatient && hitId == lastHitId && (int(trueTemperature) == stableTemperature || stableAlarm);
    stableDuration = isStable ? stableDuration + world().clock.frameTime : 0;
    if (stableDuration >= stableThreshold && !stableAlarm) {
        bool isSerious = thermometryState == 10001 || thermometryState == 10004,
             isFever = thermometryState == 10002 || thermometryState == 10003;
        PlayWarningSound(isSerious ? WarningLevel::SeriousFever : isFever ? WarningLevel::Fever : WarningLevel::Normal);
        stableAlarm = true;
    }
    if (stableDuration < 0.0001f) stableAlarm = false;
    stableTemperature = int(currentTemperature);
}

// --- display and sound

void ThermometerController::OpenLine(bool open) {
    if (line) line->setEnabled(open);
    if (laserEnd && !open) laserEnd->setActive(false);
}

void ThermometerController::setLine(bool useWorldSpace, const Vector3& start, const Vector3& end) {
    if (!line) return;
    line->useWorldSpace = useWorldSpace;
    line->positions = {start, end};
    if (Material* beam = line->material()) beam->setFloat("_FadeStart", std::max(lineFadePercentage, 0.0f));
}

// `measure` relies on one call per frame, so that `lastHitId` is the previous frame's target. A
// second call with the same id would make a new target look unchanged.
void ThermometerController::SetHitId(int id) {
    lastHitId = hitId;
    hitId = id;
}

void ThermometerController::ShowTemperature() {
    // Digits are cut off, not rounded: 36.58 gives "36" and ".5". For -0.5, `whole` is 0 and has
    // no sign, so the minus is added separately.
    int whole = int(currentTemperature), tenths = std::abs(int(currentTemperature * 10)) % 10;
    if (screenIntegerText)
        screenIntegerText->setText((currentTemperature < 0 && whole == 0 ? "-" : "") + std::to_string(whole));
    if (screenDecimalText) screenDecimalText->setText("." + std::to_string(tenths));
}

void ThermometerController::ChangeTextColor(Color color) {
    for (auto& text : {screenIntegerText, screenDecimalText, screenUnitText})
        if (text) text->setColor(color);
}

void ThermometerController::UpdateTextColor() {
    // An abnormal value without a patient leaves the colour alone, so a hot item does not turn the
    // text red.
    if (isNormal()) ChangeTextColor(black);
    else if (hitPatient) ChangeTextColor(red);
}

void ThermometerController::PlayWarningSound(WarningLevel level) {
    // The order must match `WarningLevel`, whose value is the index.
    const char* sounds[] = {"event:/gameplay/thermometer_one", "event:/gameplay/thermometer_two",
                            "event:/gameplay/thermometer_three"};
    AudioManager::Instance().Play(sounds[int(level)], &object(), AudioManager::PlayMode::Single);
}

DESCRIBE_ENUM(ThermometerController::WarningLevel, Normal, Fever, SeriousFever);
DESCRIBE(ThermometerController, Component) {
    FIELDS(screenIntegerText, screenDecimalText, screenUnitText, isActive, defaultTemperature, temperatureStep,
           maxThermometryDistance, maxExactDistance, stableThreshold, grabbable, screenCanvas, line, laserStart,
           laserEnd, lineFadePercentage, validLayers, triggerTransform, minAngle, maxAngle, currentTemperature,
           trueTemperature, thermometryState, _patienName, LuaObject, luaFunctionGetTemperatureState);
    METHODS(Activate, Deactivate, OpenLine, SetHitId, ShowTemperature, ChangeTextColor, UpdateTextColor,
            PlayWarningSound, setLine);
    method<&Self::onEnable>("OnEnable");
    method<&Self::onDisable>("OnDisable");
}
