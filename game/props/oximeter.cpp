#include "game/props/oximeter.h"

#include "engine/content/content.h"
#include "game/base/ask.h"
#include "game/controls/input_bridge.h"
#include "game/grab/grabber.h"
#include "game/sound/audio_manager.h"

#include <cmath>

using namespace engine;
using Hestan::Grabbable;
using Hestan::Grabber;
using Hestan::SnapZone;

void OximeterController::onCreate() {
    _grabbable = object().get<Grabbable>();
    _grabbableEvents = object().get<Hestan::GrabbableRelayEvents>();
    _meshRenderer = object().get<Renderer>();
}
void OximeterController::onStart() {
    if (_grabbableEvents) _grabbableEvents->onSnapZoneGetIn.add(*this, &OximeterController::OnPutOn);
    ShutDown(true);
    if (_maxSpoText) _maxSpoText->setColor(_lowRiskColor);
    if (_screenCanvas) _screenCanvas->sortingOrder = 1;
}
void OximeterController::onEnable() {
    if (_isAttachFinger) Startup(); // else it would be dark on the finger for good
}
void OximeterController::onDisable() {
    // Its routines end with the object's activity: nothing may stay half started.
    if (_state != OximeterState::None && _state != OximeterState::Running && _state != OximeterState::Shutdown)
        ShutDown(true);
}

// --- onto a finger

void OximeterController::OnPutOn(SnapZone* snapZone) {
    Ref<OximeterController> self(this);
    Ref<SnapZone> zone(snapZone);
    if (!zone || !_grabbable) return;
    if (_isAttachFinger && object().parent() == &zone->object()) return; // told twice
    zone->ReleaseAll();
    if (!self) return;
    bool refused = ask(LuaCheckIsAttachable, LuaObject) == Value(false);
    if (!self || !zone) return;

    SceneObject& finger = zone->object();
    bool isLeft = finger.name().find("pinch_l_virtual") != std::string::npos;
    if (refused || !body.putOn(*_grabbable, finger, isLeft ? "Bip001 L Hand" : "Bip001 R Hand"))
        return object().setParent(nullptr);
    _isAttachFinger = true;
    vibrate(0.25f);
    Startup();
}
void OximeterController::OnPutOnPhone(SnapZone* snapZone) {
    Ref<SnapZone> zone(snapZone);
    Ref<OximeterController> self(this);
    if (!zone) return;
    zone->GrabGrabbable(_grabbable, false);
    if (self) OnPutOn(zone);
}

// --- in the player's hand

void OximeterController::OnGrab() {
    // Who takes it off a hand that the player holds lets go of that hand, and takes it anew without the hand's pull.
    auto* limb = body.bone ? body.bone->get<Grabbable>() : nullptr;
    Ref<Grabber> holder = limb ? limb->GetPrimaryGrabber() : nullptr;
    Ref<Grabber> hand = _grabbable ? _grabbable->GetPrimaryGrabber() : nullptr;
    if (holder) {
        limb->DropItem(holder);
        if (hand) {
            _grabbable->DropItem(hand);
            hand->GrabGrabbable(_grabbable, false, nullptr);
        }
    }
    hand = _grabbable ? _grabbable->GetPrimaryGrabber() : nullptr;
    if (hand) _handSide = hand->HandSide;
}
void OximeterController::OnRelease() {
    if (_isAttachFinger) _grabbable->RemoteGrabbable = _grabbable->EnableTeleportGrab = true;
}
void OximeterController::OnPullOff() {
    Ref<OximeterController> self(this);
    _isAttachFinger = false;
    if (_grabbable) body.comeOff(*_grabbable); // from here on the patient's hand is none of its business
    play("event:/gameplay/pull");
    ShutDown(_state == OximeterState::Preparing || _state == OximeterState::Prepared);
    ask(LuaOnPutOn, LuaObject);
}

// --- on and off

void OximeterController::Startup() {
    bool isOn =
        _state == OximeterState::Preparing || _state == OximeterState::Prepared || _state == OximeterState::Running;
    if (isOn || (startingUp && startingUp->isRunning())) return;
    startingUp = start(startUp());
}
Routine OximeterController::startUp() {
    co_await until([this] { return _state == OximeterState::Shutdown; });
    _state = OximeterState::Preparing;
    play("event:/gameplay/tip");
    if (_grabbable) _grabbable->setEnabled(false);
    ShowCellBar();
    ShowStartupScreen();
    SetDisplayColor({1, 1, 1, 1});
    PlayFillBarAnimation();
    co_await until([this] { return _state == OximeterState::Prepared; });
    if (_grabbable) _grabbable->setEnabled(true);
    HideStartupDecorations();
    ShowSpoText();
    _state = OximeterState::Running;
}

void OximeterController::ShutDown(bool isImmediate) {
    stopSequences();
    _state = OximeterState::Closing;
    if (isImmediate) goDark();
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
    if (_grabbable) _grabbable->setEnabled(true);
    _oximeterData = {};
    _updateDataTimer = 1;
    _state = OximeterState::Shutdown;
}
void OximeterController::stopSequences() {
    for (auto* routine : {&startingUp, &shuttingDown})
        if (auto running = std::exchange(*routine, nullptr)) running->stop();
    for (auto* tween : {&filling, &filled})
        if (auto running = std::exchange(*tween, nullptr)) running->kill();
}

void OximeterController::PlayFillBarAnimation() {
    if (filling) filling->kill();
    if (filled) filled->kill();
    scaleCells(0);
    auto cells = tweens::sequence();
    for (size_t i = 0; i < _cellImages.size(); ++i)
        cells->insertCall(0.1f * float(i), [cell = _cellImages[i]] {
            if (cell) cell->object().setLocalScale(Vector3(1));
        });
    cells->insertCall(0.1f * float(_cellImages.size()) + 0.1f, [this] { scaleCells(0); });
    cells->loops = -1;
    cells->target = this;
    filling = cells;
    filled = tweens::call(
        3,
        [this] {
            if (!filling || !filling->isActive()) return;
            filling->kill();
            scaleCells(1);
            _state = OximeterState::Prepared;
        },
        true);
    filled->target = this;
}

// --- the reading

void OximeterController::onFrame() {
    body.update();
    if (_state != OximeterState::Running || world().isQuitting()) return; // the scripts have gone by then
    _updateDataTimer += world().clock.frameTime;
    if (_updateDataTimer >= 1) {
        _updateDataTimer = 0;
        readValue();
    }
    if (_isAttachFinger && _grabbable && _grabbable->BeingHeld) vibrate(0.1f);
}
void OximeterController::readValue() {
    Ref<OximeterController> self(this);
    Value answer = ask(LuaGetOximeterData, LuaObject, toValue(_oximeterData));
    if (!self) return;
    Keep<Table> reading = answer.table();
    if (!reading) return logError("获取血氧数据失败");
    auto number = [&](const char* key) { return float(reading->get(key).number()); };
    _oximeterData.DeathRate = number("death_rate");
    float value = _oximeterData.BloodOxygenValue = number("blood_oxygen_value");
    bool isChanged = reading->get("is_changed").flag();
    std::string risk = reading->get("death_risk").text();
    _oximeterData.IsVampire = reading->get("is_vampire").flag();

    if (_spoText) _spoText->setText(std::to_string(std::lround(value)));
    show(_maxSpoText, value >= 100);
    show(_spoText, value < 100);
    if (isChanged) showRisk(risk);
}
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

// --- what one sees and hears

void OximeterController::SetDisplayColor(Color color) {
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
void OximeterController::showFace(const std::string& picture) {
    facePicture = picture;
    Keep<Loading> loading = content().begin<Texture>(picture);
    auto put = [self = Ref<OximeterController>(this), picture](Loading* done) {
        if (!self || !self->_meshRenderer || self->facePicture != picture) return;
        Material* face = self->_meshRenderer->sharedMaterial(1);
        Keep<Texture> texture = static_cast<Texture*>(done->result());
        if (texture && face) face->setTexture("_BaseMap", texture);
        self->faces[picture] = texture;
    };
    if (loading->isDone()) put(loading);
    else loading->onDone.add(put);
}
void OximeterController::showCells(bool shown) {
    for (auto& cell : _cellImages) show(cell, shown);
}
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
void OximeterController::vibrate(float length) {
    Hestan::InputBridge::Instance().VibrateController(0.3f, 0.3f, length, _handSide);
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
    field<&Self::DeathRate>("DeathRate");
    field<&Self::BloodOxygenValue>("BloodOxygenValue");
    field<&Self::IsVampire>("IsVampire");
}
DESCRIBE(OximeterController, Component) {
    field<&Self::_screenCanvas>("_screenCanvas");
    field<&Self::_spoText>("_spoText");
    field<&Self::_maxSpoText>("_maxSpoText");
    field<&Self::_cellImages>("_cellImages");
    field<&Self::_lowRiskColor>("_lowRiskColor");
    field<&Self::_midiumRiskColor>("_midiumRiskColor");
    field<&Self::_highRiskColor>("_highRiskColor");
    field<&Self::LuaObject>("LuaObject");
    field<&Self::LuaGetOximeterData>("LuaGetOximeterData");
    field<&Self::LuaCheckIsAttachable>("LuaCheckIsAttachable");
    field<&Self::LuaOnPutOn>("LuaOnPutOn");
    property<&Self::IsAttachFinger>("IsAttachFinger");
    property<&Self::State>("State");
    method<&Self::OnPutOn>("OnPutOn");
    method<&Self::OnPutOnPhone>("OnPutOnPhone");
    method<&Self::OnGrab>("OnGrab");
    method<&Self::OnRelease>("OnRelease");
    method<&Self::OnPullOff>("OnPullOff");
    method<&Self::Startup>("Startup");
    method<&Self::ShutDown>("ShutDown");
    method<&Self::SetDisplayColor>("SetDisplayColor");
    method<&Self::PlayBeepSound>("PlayBeepSound");
    method<&Self::ShowSpoText>("ShowSpoText");
    method<&Self::HideSpoText>("HideSpoText");
    method<&Self::ShowMaxSpoText>("ShowMaxSpoText");
    method<&Self::HideMaxSpoText>("HideMaxSpoText");
    method<&Self::ShowCellBar>("ShowCellBar");
    method<&Self::HideCellBar>("HideCellBar");
    method<&Self::ShowStartupScreen>("ShowStartupScreen");
    method<&Self::HideStartupDecorations>("HideStartupDecorations");
    method<&Self::PlayFillBarAnimation>("PlayFillBarAnimation");
}
DESCRIBE(OximeterDetectPoint, Component) {
    field<&Self::_snapZone>("_snapZone");
    method<&Self::OnSnap>("OnSnap");
    method<&Self::OnDetach>("OnDetach");
}
