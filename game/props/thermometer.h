#pragma once

#include "engine/graphics/line.h"
#include "engine/ui/canvas.h"
#include "engine/ui/label.h"
#include "game/grab/grabbable.h"

// An infrared thermometer. Its laser finds the target, and the display moves towards the target's temperature. When a
// patient's reading is stable, the thermometer beeps, more urgently for a higher fever.
class ThermometerController : public engine::Component {
public:
    using Transform = engine::SceneObject;
    enum class WarningLevel { Normal, Fever, SeriousFever };

    engine::Ref<engine::Label> screenIntegerText, screenDecimalText, screenUnitText;
    bool isActive = false;            // true while it measures
    float defaultTemperature = 20;    // shown without a target
    float temperatureStep = 0.3f;     // maximum change of the display per frame, at 72 frames per second
    float maxThermometryDistance = 2; // metres
    float maxExactDistance = 0.5f;    // metres; beyond it, the reading drops with the distance
    float stableThreshold = 1;        // seconds that a reading must be stable before the beep
    engine::Ref<Hestan::Grabbable> grabbable;
    engine::Ref<engine::Canvas> screenCanvas;
    engine::Ref<engine::LineRenderer> line;
    engine::Ref<Transform> laserStart;
    engine::Ref<Transform> laserEnd; // its first child marks the point that the laser hits
    float lineFadePercentage = 0.5f;
    uint32_t validLayers = engine::defaultLayers; // layers that the laser can hit
    engine::Ref<Transform> triggerTransform;
    float minAngle = 0, maxAngle = -26.873f; // angles of the released and the fully pulled trigger, degrees
    float currentTemperature = 0;            // temperature on the display
    float trueTemperature = 0;               // temperature towards which the display moves
    int thermometryState = 0; // set by the scripts: 10002 and 10003 mean fever, 10001 and 10004 serious fever

    engine::Keep<engine::Table> LuaObject;
    engine::Keep<engine::Function> luaFunctionGetTemperatureState; // called each frame with `LuaObject` and the reading

    void Activate();
    void Deactivate();
    void OpenLine(bool open);
    void SetHitId(int id);
    void ShowTemperature();
    void ChangeTextColor(engine::Color color);
    void UpdateTextColor();
    void PlayWarningSound(WarningLevel level);
    void setLine(bool useWorldSpace, const engine::Vector3& start, const engine::Vector3& end);

    void onCreate() override;
    void onEnable() override;
    void onFrame() override;
    void onDisable() override { Deactivate(); }

private:
    DESCRIBED;
    void measure();
    bool measurePatient(engine::SceneObject& hit);
    void updateDisplay();
    bool isNormal() const { return currentTemperature >= 24 && currentTemperature < 38; }

    float reading = 0; // temperature of the target, before distance lowers it
    bool hitObject = false, hitPatient = false;
    float stableDuration = 0; // seconds
    int stableTemperature = 0;
    bool stableAlarm = false; // true: the thermometer has beeped for the current reading
    int lastHitId = 0, hitId = 0;
    std::string hitObjectName, _patienName = "b_00001_1_container(Clone)";
    bool isMissingLogged = false; // a missing answer of the patient's scripts is logged only once
};
