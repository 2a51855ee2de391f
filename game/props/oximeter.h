#pragma once

#include "engine/animation/tween.h"
#include "engine/graphics/renderer.h"
#include "engine/ui/canvas.h"
#include "engine/ui/image.h"
#include "engine/ui/label.h"
#include "game/props/on_body.h"

// A reading, as scripts get the last one.
struct OximeterData {
    float DeathRate = -1, BloodOxygenValue = 0;
    bool IsVampire = false;
};

// A pulse oximeter: clipped onto a finger it starts up, and then shows once a second what the scripts say.
class OximeterController : public engine::Component {
public:
    using Script = engine::Keep<engine::Function>;
    enum class OximeterState { None, Preparing, Prepared, Running, Closing, Shutdown };

    engine::Keep<engine::Table> LuaObject; // first argument of the functions
    Script LuaGetOximeterData;             // also gets the last reading; returns a table with the new one
    Script LuaCheckIsAttachable;           // false refuses a finger
    Script LuaOnPutOn;                     // it was pulled off

    bool IsAttachFinger() const { return _isAttachFinger; }
    OximeterState State() const { return _state; }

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
    engine::Ref<engine::Label> _spoText, _maxSpoText; // the value, and what stands there from 100 on
    std::vector<engine::Ref<engine::Image>> _cellImages;
    engine::Color _lowRiskColor{0, 1, 0, 1}, _midiumRiskColor{1, 235 / 255.0f, 4 / 255.0f, 1},
        _highRiskColor{1, 0, 0, 1};

    OximeterState _state = OximeterState::None;
    bool _isAttachFinger = false;
    OximeterData _oximeterData;
    engine::Ref<Hestan::Grabbable> _grabbable;
    engine::Ref<Hestan::GrabbableRelayEvents> _grabbableEvents;
    engine::Ref<engine::Renderer> _meshRenderer;
    float _updateDataTimer = 1; // seconds since the last reading
    OnBody body;                // the hand's bone, and whose it is
    Hestan::ControllerHand _handSide = Hestan::ControllerHand::Left;

    // A pull-off ends whatever of these still runs.
    engine::RoutineHandle startingUp, shuttingDown;
    engine::Keep<engine::Tween> filling, filled;
    std::string facePicture;                                    // the one that was asked for last
    std::map<std::string, engine::Keep<engine::Texture>> faces; // those shown so far, as each comes back
};

// On a finger's snap zone.
class OximeterDetectPoint : public engine::Component {
public:
    void OnSnap(Hestan::Grabbable*) {}
    void OnDetach(Hestan::Grabbable*) {}
    void onCreate() override;

private:
    DESCRIBED;
    engine::Ref<Hestan::SnapZone> _snapZone;
};
