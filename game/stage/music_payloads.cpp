/*
 * Gives scripts typed access to the payloads of music events, and loads and describes the presets.
 * The `Has` and `Get` functions go through a few templates that cast the event's payload and fall
 * back to false or to default data, so callers need no check for null or for another kind of
 * payload. Presets come from JSON files: a reader fills a new asset by means of the descriptions
 * at the end.
 */
#include "game/stage/music_payloads.h"

#include "engine/content/content.h"
#include "engine/reflect/describe.h"
#include "engine/reflect/json.h"

using namespace engine;

Value CameraCurve::getCurve() const { return placeOf(typeOf<Curve>(), curve); }

// Null for a missing event, for an event without a payload, and for a payload of another type:
// `dynamic_cast` passes null on and returns null on a mismatch.
template <class Payload> static Payload* payloadOf(MusicEvent* event) {
    return event ? dynamic_cast<Payload*>(event->payload.get()) : nullptr;
}

// `flag` is a pointer to a member, from which the compiler also deduces `Payload`.
template <class Payload> static bool has(MusicEvent* event, bool Payload::*flag) {
    Payload* payload = payloadOf<Payload>(event);
    return payload && payload->*flag;
}

// Returns the payload's own record, so a change made by the caller changes the payload, whereas
// changes to the default record reach no event. The matching flag isn't checked: `mMove` is
// returned even if `hasMove` is false.
template <class Payload, class Record> static Keep<Record> recordOf(MusicEvent* event, Keep<Record> Payload::*record) {
    Payload* payload = payloadOf<Payload>(event);
    return payload ? payload->*record : make<Record>();
}

using CameraEvents = CameraPayloadEventExtensions;
// `Event` in the parameter list is looked up in the class because it follows `CameraEvents::`. The
// pointer converts to true if the payload has the right type.
bool CameraEvents::HasCameraPayload(Event* event) { return payloadOf<CameraPayload>(event); }
bool CameraEvents::HasCameraSwitchPayload(Event* event) { return has(event, &CameraPayload::hasSwitchCamera); }
bool CameraEvents::HasCameraMovePayload(Event* event) { return has(event, &CameraPayload::hasMove); }
bool CameraEvents::HasCameraRotatePayload(Event* event) { return has(event, &CameraPayload::hasRotate); }
Keep<CameraMoveData> CameraEvents::GetCameraMoveValue(Event* event) { return recordOf(event, &CameraPayload::mMove); }
Keep<CameraRotateData> CameraEvents::GetCameraRotateValue(Event* event) {
    return recordOf(event, &CameraPayload::mRotate);
}

// Unlike the move and rotate data, this is returned by value, so the caller can't change the
// payload through it.
CameraSwitchData CameraEvents::GetCameraSwitchValue(Event* event) {
    auto* payload = payloadOf<CameraPayload>(event);
    return payload ? payload->mSwitch : CameraSwitchData();
}

bool EmotePayloadEventExtensions::HasEmotePayload(MusicEvent* event) { return payloadOf<EmotePayload>(event); }
int EmotePayloadEventExtensions::GetEmoteSwitchValue(MusicEvent* event) {
    auto* payload = payloadOf<EmotePayload>(event);
    // 0 can also be a payload's real value; `HasEmotePayload` tells the two cases apart.
    return payload ? payload->mSwitch : 0;
}

using LightEvents = LightPayloadEventExtensions;
bool LightEvents::HasLightPayload(Event* event) { return payloadOf<LightPayload>(event); }
// An event with no light payload gives false, the same as a payload that leaves the flag unset.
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
    // With two presets there are three names, so 0, 1 and 2 are valid, while -1 and 3 give an
    // empty optional. The sign is tested first because a negative index cast to `size_t` would
    // become huge.
    return index >= 0 && size_t(index) < names.size() ? std::optional(names[size_t(index)]) : std::nullopt;
}

int PayloadPreset::GetPresetIndex(const std::string& presetName) const {
    // Kept in a variable because each call builds a new list, and the iterators below must belong
    // to the same one.
    auto names = GetPresetNames();
    auto found = std::find(names.begin(), names.end(), presetName);
    return found == names.end() ? -1 : int(found - names.begin());
}

template <class Entry> static std::vector<std::string> namesOf(const std::vector<Entry>& presets) {
    // The extra first name shifts the indices: index 1 stands for `presets[0]`.
    std::vector<std::string> names{"custom"};
    for (const Entry& preset : presets) names.push_back(preset.presetName);
    return names;
}

// The pointer leads into the vector, so it is valid only until the vector changes. If names
// repeat, the first entry wins. "custom" isn't added here, so it finds nothing unless an entry has
// that name.
template <class Entry> static const Entry* presetNamed(const std::vector<Entry>& presets, const std::string& name) {
    for (const Entry& preset : presets)
        if (preset.presetName == name) return &preset;
    return nullptr;
}

std::vector<std::string> CameraPayloadPreset::GetPresetNames() const { return namesOf(cameraPayloadPresets); }
std::vector<std::string> LightPayloadPreset::GetPresetNames() const { return namesOf(lightPayloadPresets); }
Keep<CameraPayload> CameraPayloadPreset::GetCameraPayload(const std::string& presetName) const {
    auto* preset = presetNamed(cameraPayloadPresets, presetName);
    // The payload is the preset's own and not a copy: whoever changes it changes the preset. Null
    // stands for an unknown name.
    return preset ? preset->cameraPayload : nullptr;
}

Keep<LightPayload> LightPayloadPreset::GetLightPayload(const std::string& presetName) const {
    auto* preset = presetNamed(lightPayloadPresets, presetName);
    return preset ? preset->lightPayload : nullptr;
}

// No "custom" comes first here, so an index into this list is also one into `emotes`.
std::vector<std::string> EmotePayloadPreset::emoteNames() const {
    std::vector<std::string> names;
    for (const Emote& emote : emotes) names.push_back(emote.emoteName);
    return names;
}

// Serves all three preset classes: the description of `Preset` tells the reader which fields to
// fill from the JSON text.
template <class Preset> static Keep<Asset> readPreset(const AssetFile& file) {
    auto preset = make<Preset>();
    JsonReader reader;
    reader.file = file.address;
    reader.readFields(classOf<Preset>(), preset.get(), parseJson(file.text(), file.address));
    return preset;
}

// These three readers accept the same extension and differ in the class they produce.
static AssetReader readsCameras(classOf<CameraPayloadPreset>, {".json"}, readPreset<CameraPayloadPreset>);
static AssetReader readsLights(classOf<LightPayloadPreset>, {".json"}, readPreset<LightPayloadPreset>);
static AssetReader readsEmotes(classOf<EmotePayloadPreset>, {".json"}, readPreset<EmotePayloadPreset>);

// --- descriptions

DESCRIBE_ENUM(CameraMoveType, reset, inout, rotateAround);
// The lists repeat the enumerators of the header, so a new mode has to be added in both places.
DESCRIBE_ENUM(FlashMode, OnOff, Pulse, SinglePulse, Stop, LightTime, Gap, SetRange);
DESCRIBE_ENUM(ColorMode, Switch, Pulse, SetColor, Stop, SinglePulse);
DESCRIBE_ENUM(LaserMode, OpenClose, Routate, Stop);
DESCRIBE_ENUM(TransformMode, Swing, Round, Wave, Stop, SingleRound, HeavyBeat);
DESCRIBE_ENUM(BeamMode, SetBeam);
DESCRIBE_ENUM(FollowMode, Follow, Stop, FollowWithColor);

DESCRIBE(CameraSwitchData, Record) { FIELDS(lookat, camera); }

static void describeCurve(Field& field) { // by reference, so that changes by scripts also appear in the copies
    // The getter returns a general `Value`, so the description has to be told that a curve is
    // inside.
    field.type = &typeOf<Curve>();
    field.isStored = true;
}
DESCRIBE(CameraMoveData, Object) {
    FIELDS(type, isOneWay, speed, limit, time);
    describeCurve(property<&Self::getCurve, &Self::setCurve>("curve"));
    METHODS(Copy);
}
DESCRIBE(CameraRotateData, Object) {
    FIELDS(isOneWay, speed, limitAngle, rotatetime);
    // Uses the same inherited accessors as the move data, but under the name `rotatecurve` instead
    // of `curve`.
    describeCurve(property<&Self::getCurve, &Self::setCurve>("rotatecurve"));
    METHODS(Copy);
}
DESCRIBE(Flash, Object) {
    FIELDS(flashMode, flashTime, flashBetween, lightTime, lightNum, lightList, pulseGap, pulseSpeed, pulseTime,
           overLight, pulseInTime, pulseOutTime, pulseInCurve, pulseOutCurve, goback);
}
DESCRIBE(S_Color, Object) {
    FIELDS(colorlist, random, colorMode, colorHold, colorBetween, pulseGap, pulseSpeed, pulseTime, pulseInTime,
           pulseOutTime, pulseInCurve, pulseOutCurve, goback, color, emission);
}
DESCRIBE(Laser, Object) { FIELDS(laserMode, angleRange, angleSpeed, rotateLimit, rotateSpeed, goback, fadeoutspeed); }
DESCRIBE(Transformation, Object) {
    FIELDS(transMode, goback, startEulerAngle, endEulerAngle, midStartEulerAngle, midEndEulerAngle, swingTime, curve,
           angle, roundSpeed, roundTime, gapTime, offset, offset_mid, reverse, waveAngle, angleSpeed, waveSpeed);
}
DESCRIBE(Beam, Object) { FIELDS(beamMode, angle, range); }
DESCRIBE(Follow, Object) { FIELDS(followMode, followTime, followColor, setBaseColor); }

DESCRIBE(CameraPayload, MusicPayload) {
    FIELDS(mSwitch, mMove, mRotate, hasSwitchCamera, hasMove, hasRotate, presetName);
    // A second name for the same member. It isn't stored, so the data is saved once, as `mSwitch`.
    field<&Self::mSwitch>("ISwitch").isStored = false;
    field<&Self::mMove>("IMove").isStored = false;
    field<&Self::mRotate>("IRotate").isStored = false;
}
DESCRIBE(EmotePayload, MusicPayload) {
    FIELDS(mSwitch);
    field<&Self::mSwitch>("ISwitch").isStored = false;
}
DESCRIBE(LightPayload, MusicPayload) {
    FIELDS(mFlash, mColor, mLaser, mTransform, mFollow, mBeam, hasFlash, hasColor, hasLaser, hasTransform, hasFollow,
           hasBeam, notBeat, presetName);
    // Here too, each record gets a second, unstored name that leads to the same member.
    field<&Self::mFlash>("IFlash").isStored = false;
    field<&Self::mColor>("IColor").isStored = false;
    field<&Self::mLaser>("ILaser").isStored = false;
    field<&Self::mTransform>("ITransform").isStored = false;
    field<&Self::mFollow>("IFollow").isStored = false;
    field<&Self::mBeam>("IBeam").isStored = false;
}

DESCRIBE(CameraPayloadEventExtensions, Record) {
    METHODS(HasCameraPayload, HasCameraSwitchPayload, HasCameraMovePayload, HasCameraRotatePayload, GetCameraMoveValue,
            GetCameraRotateValue, GetCameraSwitchValue);
}
DESCRIBE(EmotePayloadEventExtensions, Record) { METHODS(HasEmotePayload, GetEmoteSwitchValue); }
DESCRIBE(LightPayloadEventExtensions, Record) {
    METHODS(HasLightPayload, NotBeatPayload, HasLightFlashPayload, HasLightColorPayload, HasLightTransformPayload,
            HasLightLaserPayload, HasLightFollowPayload, HasLightBeamPayload, GetLightFlashValue, GetLightColorValue,
            GetLightTransformValue, GetLightLaserValue, GetLightFollowValue, GetLightBeamValue);
}

DESCRIBE(CameraPayloadPresetStruct, Record) { FIELDS(presetName, cameraPayload); }
DESCRIBE(LightPayloadPresetStruct, Record) { FIELDS(presetName, lightPayload); }
// `GetPresetNames` is virtual, so a call through this description reaches the list of the derived
// class.
DESCRIBE(PayloadPreset, Asset) { METHODS(GetPresetNames, GetPresetName, GetPresetIndex); }
DESCRIBE(CameraPayloadPreset, PayloadPreset) {
    FIELDS(cameraPayloadPresets);
    METHODS(GetCameraPayload);
}
DESCRIBE(LightPayloadPreset, PayloadPreset) {
    FIELDS(lightPayloadPresets);
    METHODS(GetLightPayload);
}
DESCRIBE(Emote, Record) { FIELDS(emoteName, random); }
DESCRIBE(EmotePayloadPreset, Asset) {
    FIELDS(emotes);
    // A property and not a field, since `emoteNames` builds the list from `emotes` at each call.
    PROPERTIES(emoteNames);
}
