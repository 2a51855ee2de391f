/*
 * Takes a clip-on device from a finger's snap zone through start-up and readings to pull-off.
 * `OnPutOn` hands the object from the zone to a hand bone and calls `Startup`, whose routine waits
 * first for `Shutdown` and later for `Prepared`, which the fill animation sets after three
 * seconds. In `Running`, `onFrame` asks the scripts for a reading about once a second. `OnPullOff`
 * detaches the object and calls `ShutDown`, which ends in `goDark` at once or after a delay. All
 * of them steer each other through `currentState`, so a new step must leave it in a value that the
 * waiting routines expect.
 */
#include "game/props/oximeter.h"

#include "engine/content/content.h"
#include "game/base/call_if_set.h"
#include "game/controls/input_bridge.h"
#include "game/grab/grabber.h"
#include "game/sound/audio_manager.h"

#include <cmath>

using namespace engine;
using Hestan::Grabbable;
using Hestan::Grabber;
using Hestan::SnapZone;

void OximeterController::onCreate() {
    item = object().get<Grabbable>();
    grabbableEvents = object().get<Hestan::GrabbableRelayEvents>();
    renderer = object().get<Renderer>();
}

void OximeterController::onStart() {
    if (grabbableEvents) grabbableEvents->onSnapZoneGetIn.add(*this, &OximeterController::OnPutOn);
    // Moves the state from `None` to `Shutdown`. `startUp` waits for that state, so without this
    // call the first start would never get past its first line.
    ShutDown(true);
    if (_maxSpoText) _maxSpoText->setColor(_lowRiskColor);
    if (_screenCanvas) _screenCanvas->sortingOrder = 1;
}

// An oximeter that was running kept its state while inactive, so `Startup` returns at once for it.
// One that `onDisable` has reset goes through the whole start-up again.
void OximeterController::onEnable() {
    if (isOnFinger) Startup(); // otherwise the display would stay dark on the finger
}

void OximeterController::onDisable() {
    // Deactivation stops the routines that start the oximeter up and shut it down; reset such an unfinished state.
    if (currentState != OximeterState::None && currentState != OximeterState::Running &&
        currentState != OximeterState::Shutdown)
        ShutDown(true);
}

// --- onto a finger

void OximeterController::OnPutOn(SnapZone* snapZone) {
    // The weak reference shows whether the zone still exists after the calls below, which can run
    // other code.
    Ref<SnapZone> zone(snapZone);
    if (!zone || !item) return;
    if (isOnFinger && object().parent() == &zone->object()) return; // the zone has raised the event twice
    zone->ReleaseAll();
    if (!isAlive()) return;
    // Only an answer equal to false refuses the finger. The script may also destroy the oximeter
    // or the zone, hence the checks that follow.
    bool refused = callIfSet(LuaCheckIsAttachable, LuaObject) == Value(false);
    if (!isAlive() || !zone) return;

    SceneObject& finger = zone->object();
    // A zone whose name contains "pinch_l_virtual" belongs to the left hand bone; any other name
    // selects the right one.
    bool isLeft = finger.name().find("pinch_l_virtual") != std::string::npos;
    // A refusal skips `putOn`. In both cases the zone has already let go, so the oximeter is
    // detached from its parent and neither marked as on a finger nor started.
    if (refused || !body.putOn(*item, finger, isLeft ? "Bip001 L Hand" : "Bip001 R Hand"))
        return object().setParent(nullptr);
    isOnFinger = true;
    vibrate(0.25f);
    Startup();
}

// Puts the oximeter into the zone from code. If that grab has already led to `OnPutOn` through the
// event, the second call returns early, provided that the oximeter is on the finger and still a
// child of the zone's object.
void OximeterController::OnPutOnPhone(SnapZone* snapZone) {
    Ref<SnapZone> zone(snapZone);
    if (!zone) return;
    zone->GrabGrabbable(item, false);
    if (isAlive()) OnPutOn(zone);
}

// --- in the player's hand

void OximeterController::OnGrab() {
    // If the player also holds the patient's hand, release it and grab the oximeter again, so that only one hand
    // pulls at it.
    auto* limb = body.bone ? body.bone->get<Grabbable>() : nullptr;
    // `limb` is null while no bone holds the oximeter; then nothing is dropped and just the hand's
    // side is recorded.
    Ref<Grabber> holder = limb ? limb->GetPrimaryGrabber() : nullptr;
    Ref<Grabber> hand = item ? item->GetPrimaryGrabber() : nullptr;
    if (holder) {
        limb->DropItem(holder);
        if (hand) {
            item->DropItem(hand);
            hand->GrabGrabbable(item, false, nullptr);
        }
    }
    // Looked up anew, because the drop and grab above may have changed the holder. Without a
    // holder, `handSide` keeps its last value.
    hand = item ? item->GetPrimaryGrabber() : nullptr;
    if (hand) handSide = hand->HandSide;
}

void OximeterController::OnRelease() {
    if (isOnFinger) item->RemoteGrabbable = item->EnableTeleportGrab = true;
}

void OximeterController::OnPullOff() {
    isOnFinger = false;
    if (item) body.comeOff(*item);
    play("event:/gameplay/pull");
    // A start-up that hasn't finished is cut off at once. From `Running`, the last reading stays
    // visible for the three seconds of `shutDown`.
    ShutDown(currentState == OximeterState::Preparing || currentState == OximeterState::Prepared);
    callIfSet(LuaOnPutOn, LuaObject);
}

// --- on and off

void OximeterController::Startup() {
    // `Closing` doesn't count as on, so the oximeter can be put on again during a delayed
    // shutdown; the new routine then waits for its end. The second test keeps repeated calls from
    // adding more waiting routines.
    bool isOn = currentState == OximeterState::Preparing || currentState == OximeterState::Prepared ||
                currentState == OximeterState::Running;
    if (isOn || (startingUp && startingUp->isRunning())) return;
    startingUp = start(startUp());
}

Routine OximeterController::startUp() {
    co_await until([this] { return currentState == OximeterState::Shutdown; });
    currentState = OximeterState::Preparing;
    play("event:/gameplay/tip");
    // The grabbable stays off until the fill animation is over. If start-up is stopped before
    // that, `goDark` switches it on again.
    if (item) item->setEnabled(false);
    ShowCellBar();
    ShowStartupScreen();
    // Back to white, because the cells and the label may still have the risk colour of an earlier
    // reading.
    SetDisplayColor({1, 1, 1, 1});
    PlayFillBarAnimation();
    co_await until([this] { return currentState == OximeterState::Prepared; });
    if (item) item->setEnabled(true);
    HideStartupDecorations();
    ShowSpoText();
    currentState = OximeterState::Running;
}

void OximeterController::ShutDown(bool isImmediate) {
    // This also stops a `startUp` that is still waiting, which would otherwise light the display
    // after the oximeter has come off. An earlier delayed shutdown is stopped too, so its three
    // seconds begin again.
    stopSequences();
    // Leaving `Running` ends the readings right away, even if the display goes dark later.
    currentState = OximeterState::Closing;
    if (isImmediate || !object().isActive()) goDark(); // an inactive object runs no routines
    else shuttingDown = start(shutDown());
}

Routine OximeterController::shutDown() {
    co_await seconds(3);
    goDark();
}

void OximeterController::goDark() {
    HideSpoText();
    HideMaxSpoText();
    HideCellBar();
    HideStartupDecorations();
    if (item) item->setEnabled(true);
    // The scripts get the last reading as an argument, so the next session must begin with the
    // defaults: -1 for `DeathRate` and 0 for `BloodOxygenValue`.
    lastReading = {};
    // One second counts as already elapsed, so the first frame in `Running` takes a reading
    // without delay.
    sinceReading = 1;
    // Lets a `startUp` go on that was requested during the delayed shutdown.
    currentState = OximeterState::Shutdown;
}

// Each handle is emptied before its routine or tween is stopped, so code that runs during the stop
// no longer finds it.
void OximeterController::stopSequences() {
    for (auto* routine : {&startingUp, &shuttingDown})
        if (auto running = std::exchange(*routine, nullptr)) running->stop();
    for (auto* tween : {&filling, &fillEnd})
        if (auto running = std::exchange(*tween, nullptr)) running->kill();
}

void OximeterController::PlayFillBarAnimation() {
    if (filling) filling->kill();
    if (fillEnd) fillEnd->kill();
    scaleCells(0);
    auto cells = tweens::sequence();
    // Cell `i` appears after 0.1 * `i` seconds. With five cells, the last appears at 0.4 s and all
    // vanish at 0.6 s, so the full bar is visible for 0.2 s before the next round.
    for (size_t i = 0; i < _cellImages.size(); ++i)
        cells->insertCall(0.1f * float(i), [cell = _cellImages[i]] {
            if (cell) cell->object().setLocalScale(Vector3(1));
        });
    cells->insertCall(0.1f * float(_cellImages.size()) + 0.1f, [this] { scaleCells(0); });
    cells->loops = -1;
    cells->target = this;
    filling = cells;
    // Ends the repeating animation after three seconds with all cells at full size. This is the
    // step that `startUp` waits for.
    fillEnd = tweens::call(
        3,
        [this] {
            if (!filling || !filling->isActive()) return;
            filling->kill();
            scaleCells(1);
            // The animation can also be played outside a start-up; the check then keeps a running
            // or closed oximeter from being set to `Prepared`.
            if (currentState == OximeterState::Preparing) currentState = OximeterState::Prepared;
        },
        true);
    fillEnd->target = this;
}

// --- the reading

void OximeterController::onFrame() {
    // Needed in every state, because the collisions with the patient are restored some time after
    // the oximeter has come off.
    body.update();
    if (currentState != OximeterState::Running || world().isQuitting())
        return; // when quitting, the scripts are already gone
    sinceReading += world().clock.frameTime;
    if (sinceReading >= 1) {
        // The excess over one second is dropped: with frames of 0.3 s, a reading comes every 1.2
        // s.
        sinceReading = 0;
        readValue();
    }
    bool isPaused = world().clock.frameTime <= 0;
    // Signals the pull while a hand holds the oximeter on the finger. Each frame renews a short
    // pulse, so without the pause check it would go on during a pause.
    if (isOnFinger && item && item->BeingHeld && !isPaused) vibrate(0.1f);
}

void OximeterController::readValue() {
    Value answer = callIfSet(LuaGetOximeterData, LuaObject, toValue(lastReading));
    if (!isAlive() || currentState != OximeterState::Running) return; // the scripts may have switched it off
    Keep<Table> reading = answer.table();
    // Without a table, the previous reading and display remain, and the next attempt follows a
    // second later.
    if (!reading) return logError("获取血氧数据失败");
    auto number = [&](const char* key) { return float(reading->get(key).number()); };
    lastReading.DeathRate = number("death_rate");
    float value = lastReading.BloodOxygenValue = number("blood_oxygen_value");
    bool isChanged = reading->get("is_changed").flag();
    std::string risk = reading->get("death_risk").text();
    lastReading.IsVampire = reading->get("is_vampire").flag();

    // The text is rounded, so 97.6 reads "98", but the unrounded value decides which of the two
    // labels is visible.
    if (_spoText) _spoText->setText(std::to_string(std::lround(value)));
    show(_maxSpoText, value >= 100);
    show(_spoText, value < 100);
    // Readings come every second; without this condition the beep would sound each time.
    if (isChanged) showRisk(risk);
}

// Looks the name up in a table of colours and beep levels. An unknown name leaves the colour as it
// is and makes no sound.
void OximeterController::showRisk(const std::string& risk) {
    struct {
        std::string_view name;
        Color color;
        int beep;
    } const risks[] = {{"low", _lowRiskColor, 1},
                       {"mid", _midiumRiskColor, 2},
                       {"high", _highRiskColor, 3},
                       {"vampire", {1, 1, 1, 1}, 1}};
    for (auto& known : risks)
        if (known.name == risk) {
            SetDisplayColor(known.color);
            PlayBeepSound(known.beep);
        }
}

// --- display and sound

void OximeterController::SetDisplayColor(Color color) {
    // `_maxSpoText` is left out: it keeps the low-risk colour from `onStart`, whatever the risk.
    for (auto& cell : _cellImages)
        if (cell) cell->setColor(color);
    if (_spoText) _spoText->setColor(color);
}

void OximeterController::PlayBeepSound(int level) {
    if (level == 1) play("event:/gameplay/thermometer_one");
    if (level == 2) play("event:/gameplay/thermometer_two");
    if (level == 3) play("event:/gameplay/thermometer_three");
}

void OximeterController::ShowStartupScreen() { showFace("Assets/Res/element/pro/oximeter/textures/oximeter_mask.jpg"); }
void OximeterController::HideStartupDecorations() { showFace("Assets/Res/element/pro/oximeter/textures/oximeter.jpg"); }
// Loading may take a while, and another picture may be requested meanwhile. `facePicture` holds
// the latest request, so a picture that arrives late is dropped instead of covering the newer one.
void OximeterController::showFace(const std::string& picture) {
    facePicture = picture;
    Keep<Loading> loading = content().begin<Texture>(picture);
    auto put = [self = Ref<OximeterController>(this), picture](Loading* done) {
        if (!self || !self->renderer || self->facePicture != picture) return;
        Material* face = self->renderer->sharedMaterial(1);
        Keep<Texture> texture = static_cast<Texture*>(done->result());
        if (texture && face) face->setTexture("_BaseMap", texture);
        self->faces[picture] = texture;
    };
    // A picture that is already loaded is put on at once; otherwise the same function runs when
    // loading ends.
    if (loading->isDone()) put(loading);
    else loading->onDone.add(put);
}

void OximeterController::showCells(bool shown) {
    for (auto& cell : _cellImages) show(cell, shown);
}

// The fill animation hides cells by scale, while `showCells` switches their objects on and off. A
// cell is visible only if both allow it.
void OximeterController::scaleCells(float scale) {
    for (auto& cell : _cellImages)
        if (cell) cell->object().setLocalScale(Vector3(scale));
}

void OximeterController::show(Component* part, bool shown) {
    if (part) part->object().setActive(shown);
}

void OximeterController::play(const std::string& sound) {
    AudioManager::Instance().Play(sound, &object(), AudioManager::PlayMode::Single);
}

// Uses the side that `OnGrab` recorded last, or the left before the first grab.
void OximeterController::vibrate(float length) {
    Hestan::InputBridge::Instance().VibrateController(0.3f, 0.3f, length, handSide);
}

void OximeterDetectPoint::onCreate() {
    _snapZone = object().inParents<SnapZone>();
    if (!_snapZone) return;
    _snapZone->OnSnapEvent.add(*this, &OximeterDetectPoint::OnSnap);
    _snapZone->OnDetachEvent.add(*this, &OximeterDetectPoint::OnDetach);
}

DESCRIBE_ENUM(OximeterController::OximeterState, None, Preparing, Prepared, Running, Closing, Shutdown);
DESCRIBE(OximeterData, Record) {
    constructor<>();
    constructor<float, float, bool>();
    FIELDS(DeathRate, BloodOxygenValue, IsVampire);
}
DESCRIBE(OximeterController, Component) {
    FIELDS(_screenCanvas, _spoText, _maxSpoText, _cellImages, _lowRiskColor, _midiumRiskColor, _highRiskColor,
           LuaObject, LuaGetOximeterData, LuaCheckIsAttachable, LuaOnPutOn);
    PROPERTIES(IsAttachFinger, State);
    METHODS(OnPutOn, OnPutOnPhone, OnGrab, OnRelease, OnPullOff, Startup, ShutDown, SetDisplayColor, PlayBeepSound,
            ShowSpoText, HideSpoText, ShowMaxSpoText, HideMaxSpoText, ShowCellBar, HideCellBar, ShowStartupScreen,
            HideStartupDecorations, PlayFillBarAnimation);
}
DESCRIBE(OximeterDetectPoint, Component) {
    FIELDS(_snapZone);
    METHODS(OnSnap, OnDetach);
}
