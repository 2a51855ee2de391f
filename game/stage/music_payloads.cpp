#include "game/stage/music_payloads.h"

#include "engine/content/content.h"
#include "engine/reflect/describe.h"
#include "engine/reflect/json.h"

using namespace engine;

Value CameraCurve::getCurve() const { return placeOf(typeOf<Curve>(), curve); }

template <class Payload> static Payload* payloadOf(MusicEvent* event) {
    return event ? dynamic_cast<Payload*>(event->payload.get()) : nullptr;
}

template <class Payload> static bool has(MusicEvent* event, bool Payload::*flag) {
    Payload* payload = payloadOf<Payload>(event);
    return payload && payload->*flag;
}

template <class Payload, class Record> static Keep<Record> recordOf(MusicEvent* event, Keep<Record> Payload::*record) {
    Payload* payload = payloadOf<Payload>(event);
    return payload ? payload->*record : make<Record>();
}

using CameraEvents = CameraPayloadEventExtensions;
bool CameraEvents::HasCameraPayload(Event* event) { return payloadOf<CameraPayload>(event); }
bool CameraEvents::HasCameraSwitchPayload(Event* event) { return has(event, &CameraPayload::hasSwitchCamera); }
bool CameraEvents::HasCameraMovePayload(Event* event) { return has(event, &CameraPayload::hasMove); }
bool CameraEvents::HasCameraRotatePayload(Event* event) { return has(event, &CameraPayload::hasRotate); }
Keep<CameraMoveData> CameraEvents::GetCameraMoveValue(Event* event) { return recordOf(event, &CameraPayload::mMove); }
Keep<CameraRotateData> CameraEvents::GetCameraRotateValue(Event* event) {
    return recordOf(event, &CameraPayload::mRotate);
}

CameraSwitchData CameraEvents::GetCameraSwitchValue(Event* event) {
    auto* payload = payloadOf<CameraPayload>(event);
    return payload ? payload->mSwitch : CameraSwitchData();
}

bool EmotePayloadEventExtensions::HasEmotePayload(MusicEvent* event) { return payloadOf<EmotePayload>(event); }
int EmotePayloadEventExtensions::GetEmoteSwitchValue(MusicEvent* event) {
    auto* payload = payloadOf<EmotePayload>(event);
    return payload ? payload->mSwitch : 0;
}

using LightEvents = LightPayloadEventExtensions;
bool LightEvents::HasLightPayload(Event* event) { return payloadOf<LightPayload>(event); }
bool LightEvents::NotBeatPayload(Event* event) { return has(event, &LightPayload::notBeat); }
bool LightEvents::HasLightFlashPayload(Event* event) { return has(event, &LightPayload::hasFlash); }
bool LightEvents::HasLightColorPayload(Event* event) { return has(event, &LightPayload::hasColor); }
bool LightEvents::HasLightTransformPayload(Event* event) { return has(event, &LightPayload::hasTransform); }
bool LightEvents::HasLightLaserPayload(Event* event) { return has(event, &LightPayload::hasLaser); }
bool LightEvents::HasLightFollowPayload(Event* event) { return has(event, &LightPayload::hasFollow); }
bool LightEvents::HasLightBeamPayload(Event* event) { return has(event, &LightPayload::hasBeam); }
Keep<Flash> LightEvents::GetLightFlashValue(Event* event) { return recordOf(event, &LightPayload::mFlash); }
Keep<S_Color> LightEvents::GetLightColorValue(Event* event) { return recordOf(event, &LightPayload::mColor); }
Keep<Transformation> LightEvents::GetLightTransformValue(Event* event) {
    return recordOf(event, &LightPayload::mTransform);
}

Keep<Laser> LightEvents::GetLightLaserValue(Event* event) { return recordOf(event, &LightPayload::mLaser); }
Keep<Follow> LightEvents::GetLightFollowValue(Event* event) { return recordOf(event, &LightPayload::mFollow); }
Keep<Beam> LightEvents::GetLightBeamValue(Event* event) { return recordOf(event, &LightPayload::mBeam); }

// --- presets

std::optional<std::string> PayloadPreset::GetPresetName(int index) const {
    auto names = GetPresetNames();
    return index >= 0 && size_t(index) < names.size() ? std::optional(names[size_t(index)]) : std::nullopt;
}

int PayloadPreset::GetPresetIndex(const std::string& presetName) const {
    auto names = GetPresetNames();
    auto found = std::find(names.begin(), names.end(), presetName);
    return found == names.end() ? -1 : int(found - names.begin());
}

template <class Entry> static std::vector<std::string> namesOf(const std::vector<Entry>& presets) {
    std::vector<std::string> names{"custom"};
    for (const Entry& preset : presets) names.push_back(preset.presetName);
    return names;
}

template <class Entry> static const Entry* presetNamed(const std::vector<Entry>& presets, const std::string& name) {
    for (const Entry& preset : presets)
        if (preset.presetName == name) return &preset;
    return nullptr;
}

std::vector<std::string> CameraPayloadPreset::GetPresetNames() const { return namesOf(cameraPayloadPresets); }
std::vector<std::string> LightPayloadPreset::GetPresetNames() const { return namesOf(lightPayloadPresets); }
Keep<CameraPayload> CameraPayloadPreset::GetCameraPayload(const std::string& presetName) const {
    auto* preset = presetNamed(cameraPayloadPresets, presetName);
    return preset ? preset->cameraPayload : nullptr;
}

Keep<LightPayload> LightPayloadPreset::GetLightPayload(const std::string& presetName) const {
    auto* preset = presetNamed(lightPayloadPresets, presetName);
    return preset ? preset->lightPayload : nullptr;
}

std::vector<std::string> EmotePayloadPreset::emoteNames() const {
    std::vector<std::string> names;
    for (const Emote& emote : emotes) names.push_back(emote.emoteName);
    return names;
}

template <class Preset> static Keep<Asset> readPreset(const AssetFile& file) {
    auto preset = make<Preset>();
    JsonReader reader;
    reader.file = file.address;
    reader.readFields(classOf<Preset>(), preset.get(), parseJson(file.text(), file.address));
    return preset;
}

static AssetReader readsCameras(classOf<CameraPayloadPreset>, {".json"}, readPreset<CameraPayloadPreset>);
static AssetReader readsLights(classOf<LightPayloadPreset>, {".json"}, readPreset<LightPayloadPreset>);
static AssetReader readsEmotes(classOf<EmotePayloadPreset>, {".json"}, readPreset<EmotePayloadPreset>);

// --- descriptions

DESCRIBE_ENUM(CameraMoveType, reset, inout, rotateAround);
DESCRIBE_ENUM(FlashMode, OnOff, Pulse, SinglePulse, Stop, LightTime, Gap, SetRange);
DESCRIBE_ENUM(ColorMode, Switch, Pulse, SetColor, Stop, SinglePulse);
DESCRIBE_ENUM(LaserMode, OpenClose, Routate, Stop);
DESCRIBE_ENUM(TransformMode, Swing, Round, Wave, Stop, SingleRound, HeavyBeat);
DESCRIBE_ENUM(BeamMode, SetBeam);
DESCRIBE_ENUM(FollowMode, Follow, Stop, FollowWithColor);

DESCRIBE(CameraSwitchData, Record) {
    field<&Self::lookat>("lookat");
    field<&Self::camera>("camera");
}

static void describeCurve(Field& field) { // by reference, so that changes by scripts also appear in the copies
    field.type = &typeOf<Curve>();
    field.isStored = true;
}
DESCRIBE(CameraMoveData, Object) {
    field<&Self::type>("type");
    field<&Self::isOneWay>("isOneWay");
    field<&Self::speed>("speed");
    field<&Self::limit>("limit");
    field<&Self::time>("time");
    describeCurve(property<&Self::getCurve, &Self::setCurve>("curve"));
    method<&Self::Copy>("Copy");
}
DESCRIBE(CameraRotateData, Object) {
    field<&Self::isOneWay>("isOneWay");
    field<&Self::speed>("speed");
    field<&Self::limitAngle>("limitAngle");
    field<&Self::rotatetime>("rotatetime");
    describeCurve(property<&Self::getCurve, &Self::setCurve>("rotatecurve"));
    method<&Self::Copy>("Copy");
}
DESCRIBE(Flash, Object) {
    field<&Self::flashMode>("flashMode");
    field<&Self::flashTime>("flashTime");
    field<&Self::flashBetween>("flashBetween");
    field<&Self::lightTime>("lightTime");
    field<&Self::lightNum>("lightNum");
    field<&Self::lightList>("lightList");
    field<&Self::pulseGap>("pulseGap");
    field<&Self::pulseSpeed>("pulseSpeed");
    field<&Self::pulseTime>("pulseTime");
    field<&Self::overLight>("overLight");
    field<&Self::pulseInTime>("pulseInTime");
    field<&Self::pulseOutTime>("pulseOutTime");
    field<&Self::pulseInCurve>("pulseInCurve");
    field<&Self::pulseOutCurve>("pulseOutCurve");
    field<&Self::goback>("goback");
}
DESCRIBE(S_Color, Object) {
    field<&Self::colorlist>("colorlist");
    field<&Self::random>("random");
    field<&Self::colorMode>("colorMode");
    field<&Self::colorHold>("colorHold");
    field<&Self::colorBetween>("colorBetween");
    field<&Self::pulseGap>("pulseGap");
    field<&Self::pulseSpeed>("pulseSpeed");
    field<&Self::pulseTime>("pulseTime");
    field<&Self::pulseInTime>("pulseInTime");
    field<&Self::pulseOutTime>("pulseOutTime");
    field<&Self::pulseInCurve>("pulseInCurve");
    field<&Self::pulseOutCurve>("pulseOutCurve");
    field<&Self::goback>("goback");
    field<&Self::color>("color");
    field<&Self::emission>("emission");
}
DESCRIBE(Laser, Object) {
    field<&Self::laserMode>("laserMode");
    field<&Self::angleRange>("angleRange");
    field<&Self::angleSpeed>("angleSpeed");
    field<&Self::rotateLimit>("rotateLimit");
    field<&Self::rotateSpeed>("rotateSpeed");
    field<&Self::goback>("goback");
    field<&Self::fadeoutspeed>("fadeoutspeed");
}
DESCRIBE(Transformation, Object) {
    field<&Self::transMode>("transMode");
    field<&Self::goback>("goback");
    field<&Self::startEulerAngle>("startEulerAngle");
    field<&Self::endEulerAngle>("endEulerAngle");
    field<&Self::midStartEulerAngle>("midStartEulerAngle");
    field<&Self::midEndEulerAngle>("midEndEulerAngle");
    field<&Self::swingTime>("swingTime");
    field<&Self::curve>("curve");
    field<&Self::angle>("angle");
    field<&Self::roundSpeed>("roundSpeed");
    field<&Self::roundTime>("roundTime");
    field<&Self::gapTime>("gapTime");
    field<&Self::offset>("offset");
    field<&Self::offset_mid>("offset_mid");
    field<&Self::reverse>("reverse");
    field<&Self::waveAngle>("waveAngle");
    field<&Self::angleSpeed>("angleSpeed");
    field<&Self::waveSpeed>("waveSpeed");
}
DESCRIBE(Beam, Object) {
    field<&Self::beamMode>("beamMode");
    field<&Self::angle>("angle");
    field<&Self::range>("range");
}
DESCRIBE(Follow, Object) {
    field<&Self::followMode>("followMode");
    field<&Self::followTime>("followTime");
    field<&Self::followColor>("followColor");
    field<&Self::setBaseColor>("setBaseColor");
}

DESCRIBE(CameraPayload, MusicPayload) {
    field<&Self::mSwitch>("mSwitch");
    field<&Self::mMove>("mMove");
    field<&Self::mRotate>("mRotate");
    field<&Self::hasSwitchCamera>("hasSwitchCamera");
    field<&Self::hasMove>("hasMove");
    field<&Self::hasRotate>("hasRotate");
    field<&Self::presetName>("presetName");
    field<&Self::mSwitch>("ISwitch").isStored = false;
    field<&Self::mMove>("IMove").isStored = false;
    field<&Self::mRotate>("IRotate").isStored = false;
}
DESCRIBE(EmotePayload, MusicPayload) {
    field<&Self::mSwitch>("mSwitch");
    field<&Self::mSwitch>("ISwitch").isStored = false;
}
DESCRIBE(LightPayload, MusicPayload) {
    field<&Self::mFlash>("mFlash");
    field<&Self::mColor>("mColor");
    field<&Self::mLaser>("mLaser");
    field<&Self::mTransform>("mTransform");
    field<&Self::mFollow>("mFollow");
    field<&Self::mBeam>("mBeam");
    field<&Self::hasFlash>("hasFlash");
    field<&Self::hasColor>("hasColor");
    field<&Self::hasLaser>("hasLaser");
    field<&Self::hasTransform>("hasTransform");
    field<&Self::hasFollow>("hasFollow");
    field<&Self::hasBeam>("hasBeam");
    field<&Self::notBeat>("notBeat");
    field<&Self::presetName>("presetName");
    field<&Self::mFlash>("IFlash").isStored = false;
    field<&Self::mColor>("IColor").isStored = false;
    field<&Self::mLaser>("ILaser").isStored = false;
    field<&Self::mTransform>("ITransform").isStored = false;
    field<&Self::mFollow>("IFollow").isStored = false;
    field<&Self::mBeam>("IBeam").isStored = false;
}

DESCRIBE(CameraPayloadEventExtensions, Record) {
    method<&Self::HasCameraPayload>("HasCameraPayload");
    method<&Self::HasCameraSwitchPayload>("HasCameraSwitchPayload");
    method<&Self::HasCameraMovePayload>("HasCameraMovePayload");
    method<&Self::HasCameraRotatePayload>("HasCameraRotatePayload");
    method<&Self::GetCameraMoveValue>("GetCameraMoveValue");
    method<&Self::GetCameraRotateValue>("GetCameraRotateValue");
    method<&Self::GetCameraSwitchValue>("GetCameraSwitchValue");
}
DESCRIBE(EmotePayloadEventExtensions, Record) {
    method<&Self::HasEmotePayload>("HasEmotePayload");
    method<&Self::GetEmoteSwitchValue>("GetEmoteSwitchValue");
}
DESCRIBE(LightPayloadEventExtensions, Record) {
    method<&Self::HasLightPayload>("HasLightPayload");
    method<&Self::NotBeatPayload>("NotBeatPayload");
    method<&Self::HasLightFlashPayload>("HasLightFlashPayload");
    method<&Self::HasLightColorPayload>("HasLightColorPayload");
    method<&Self::HasLightTransformPayload>("HasLightTransformPayload");
    method<&Self::HasLightLaserPayload>("HasLightLaserPayload");
    method<&Self::HasLightFollowPayload>("HasLightFollowPayload");
    method<&Self::HasLightBeamPayload>("HasLightBeamPayload");
    method<&Self::GetLightFlashValue>("GetLightFlashValue");
    method<&Self::GetLightColorValue>("GetLightColorValue");
    method<&Self::GetLightTransformValue>("GetLightTransformValue");
    method<&Self::GetLightLaserValue>("GetLightLaserValue");
    method<&Self::GetLightFollowValue>("GetLightFollowValue");
    method<&Self::GetLightBeamValue>("GetLightBeamValue");
}

DESCRIBE(CameraPayloadPresetStruct, Record) {
    field<&Self::presetName>("presetName");
    field<&Self::cameraPayload>("cameraPayload");
}
DESCRIBE(LightPayloadPresetStruct, Record) {
    field<&Self::presetName>("presetName");
    field<&Self::lightPayload>("lightPayload");
}
DESCRIBE(PayloadPreset, Asset) {
    method<&Self::GetPresetNames>("GetPresetNames");
    method<&Self::GetPresetName>("GetPresetName");
    method<&Self::GetPresetIndex>("GetPresetIndex");
}
DESCRIBE(CameraPayloadPreset, PayloadPreset) {
    field<&Self::cameraPayloadPresets>("cameraPayloadPresets");
    method<&Self::GetCameraPayload>("GetCameraPayload");
}
DESCRIBE(LightPayloadPreset, PayloadPreset) {
    field<&Self::lightPayloadPresets>("lightPayloadPresets");
    method<&Self::GetLightPayload>("GetLightPayload");
}
DESCRIBE(Emote, Record) {
    field<&Self::emoteName>("emoteName");
    field<&Self::random>("random");
}
DESCRIBE(EmotePayloadPreset, Asset) {
    field<&Self::emotes>("emotes");
    property<&Self::emoteNames>("emoteNames");
}
