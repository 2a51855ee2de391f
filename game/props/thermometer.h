#pragma once

#include "engine/graphics/line.h"
#include "engine/ui/canvas.h"
#include "engine/ui/label.h"
#include "game/grab/grabbable.h"

// An infrared thermometer: its laser finds what it is held at, the display walks to that one's temperature, and once a
// patient's reading has settled it beeps, the more urgently the worse.
class ThermometerController : public engine::Component {
public:
    using Transform = engine::SceneObject;
    enum class WarningLevel { Normal, Fever, SeriousFever };

    engine::Ref<engine::Label> screenIntegerText, screenDecimalText, screenUnitText;
    bool isActive = false;         // measures
    float defaultTemperature = 20; // while it is held at nothing
    float temperatureStep = 0.3f;  // the most that the display changes in a frame, of which a headset has 72 a second
    float maxThermometryDistance = 2, maxExactDistance = 0.5f; // metres; beyond the second one the reading weakens
    float stableThreshold = 1;                                 // seconds until it beeps
    engine::Ref<Hestan::Grabbable> grabbable;
    engine::Ref<engine::Canvas> screenCanvas;
    engine::Ref<engine::LineRenderer> line;
    engine::Ref<Transform> laserStart, laserEnd; // the first child of the second one marks the spot
    float lineFadePercentage = 0.5f;
    uint32_t validLayers = engine::defaultLayers; // that the laser ends at
    engine::Ref<Transform> triggerTransform;
    float minAngle = 0, maxAngle = -26.873f;           // degrees of the trigger
    float currentTemperature = 0, trueTemperature = 0; // shown, and where that walks to
    int thermometryState = 0; // the scripts' answer: 10002 and 10003 are fever, 10001 and 10004 serious

    engine::Keep<engine::Table> LuaObject;
    engine::Keep<engine::Function> luaFunctionGetTemperatureState; // also gets the reading, each frame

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
    void walkDisplay();
    bool isNormal() const { return currentTemperature >= 24 && currentTemperature < 38; }

    float reading = 0; // as near as the laser gets it
    bool hitObject = false, hitPatient = false;
    float stableDuration = 0; // seconds
    int stableTemperature = 0;
    bool stableAlarm = false; // it has beeped for this reading
    int lastHitId = 0, hitId = 0;
    std::string hitObjectName, _patienName = "b_00001_1_container(Clone)";
    bool isMissing = false; // the patient's scripts have no answer, and the log knows
};
