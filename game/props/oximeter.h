#pragma once

#include "engine/animation/tween.h"
#include "engine/graphics/renderer.h"
#include "engine/ui/canvas.h"
#include "engine/ui/image.h"
#include "engine/ui/label.h"
#include "game/props/on_body.h"

// A reading of blood oxygen, as passed to the scripts.
struct OximeterData {
    float DeathRate = -1, BloodOxygenValue = 0;
    bool IsVampire = false;
};

// A pulse oximeter: it starts up when clipped onto a finger, then shows a new reading from the scripts every second.
class OximeterController : public engine::Component {
public:
    using Script = engine::Keep<engine::Function>;
    enum class OximeterState { None, Preparing, Prepared, Running, Closing, Shutdown };

    engine::Keep<engine::Table> LuaObject; // first argument of the script functions
    Script LuaGetOximeterData;   // called with `LuaObject` and the last reading; returns a table with the new one
    Script LuaCheckIsAttachable; // returns false to refuse a finger
    Script LuaOnPutOn;           // called when the oximeter is pulled off, despite the name

    bool IsAttachFinger() const { return isOnFinger; }
    OximeterState State() const { return currentState; }

    void OnPutOn(Hestan::SnapZone* snapZone);
    void OnPutOnPhone(Hestan::SnapZone* snapZone);
    void OnGrab();
    void OnRelease();
    void OnPullOff();

    void Startup();
    void ShutDown(bool isImmediate);

    void SetDisplayColor(engine::Color color);
    void PlayBeepSound(int level); // 1 to 3
    void ShowSpoText() { show(_spoText, true); }
    void HideSpoText() { show(_spoText, false); }
    void ShowMaxSpoText() { show(_maxSpoText, true); }
    void HideMaxSpoText() { show(_maxSpoText, false); }
    void ShowCellBar() { showCells(true); }
    void HideCellBar() { showCells(false); }
    void ShowStartupScreen();
    void HideStartupDecorations();
    void PlayFillBarAnimation();

    void onCreate() override;
    void onStart() override;
    void onFrame() override;
    void onEnable() override;
    void onDisable() override;

private:
    DESCRIBED;
    engine::Routine startUp();
    engine::Routine shutDown();
    void goDark();
    void stopSequences();
    void readValue();
    void showRisk(const std::string& risk);
    void showFace(const std::string& picture);
    void showCells(bool shown);
    void scaleCells(float scale);
    void vibrate(float seconds);
    void play(const std::string& sound);
    static void show(engine::Component* part, bool shown);

    // --- the display
    engine::Ref<engine::Canvas> _screenCanvas;
    engine::Ref<engine::Label> _spoText;    // shows values below 100
    engine::Ref<engine::Label> _maxSpoText; // shows values from 100 on
    std::vector<engine::Ref<engine::Image>> _cellImages;
    engine::Color _lowRiskColor{0, 1, 0, 1}, _midiumRiskColor{1, 235 / 255.0f, 4 / 255.0f, 1},
        _highRiskColor{1, 0, 0, 1};

    OximeterState currentState = OximeterState::None;
    bool isOnFinger = false;
    OximeterData lastReading;
    engine::Ref<Hestan::Grabbable> item;
    engine::Ref<Hestan::GrabbableRelayEvents> grabbableEvents;
    engine::Ref<engine::Renderer> renderer;
    float sinceReading = 1; // seconds since the last reading
    OnBody body;            // attaches the oximeter to the patient's hand
    Hestan::ControllerHand handSide = Hestan::ControllerHand::Left;

    // Routines and animations that are stopped when the oximeter is pulled off.
    engine::RoutineHandle startingUp, shuttingDown;
    engine::Keep<engine::Tween> filling, fillEnd;
    std::string facePicture; // path of the picture requested last
    // Pictures shown so far, kept because each is needed again.
    std::map<std::string, engine::Keep<engine::Texture>> faces;
};

// Marks the snap zone of a finger.
class OximeterDetectPoint : public engine::Component {
public:
    void OnSnap(Hestan::Grabbable*) {}
    void OnDetach(Hestan::Grabbable*) {}
    void onCreate() override;

private:
    DESCRIBED;
    engine::Ref<Hestan::SnapZone> _snapZone;
};
