/*
 * Holds the data that music events carry for camera, emotes and lights. A camera or light payload
 * pairs each record with a `has` flag, and the record exists with default values even while its
 * flag is false. The static functions take the data out of an event without a cast by the caller,
 * and the preset classes look payloads up by name.
 */
#pragma once

#include "engine/audio/cues.h"

// Payloads of the events in a show's music. Scripts read them to control the stage. A copied payload shares its data,
// so changes to one also appear in the other.

enum class CameraMoveType { reset, inout, rotateAround };
enum class FlashMode { OnOff, Pulse, SinglePulse, Stop, LightTime, Gap, SetRange };
enum class ColorMode { Switch, Pulse, SetColor, Stop, SinglePulse };
enum class LaserMode { OpenClose, Routate, Stop };
enum class TransformMode { Swing, Round, Wave, Stop, SingleRound, HeavyBeat };
enum class BeamMode { SetBeam };
enum class FollowMode { Follow, Stop, FollowWithColor };

// A plain value, not counted like the other records, so a copied payload gets its own numbers.
struct CameraSwitchData {
    int lookat = 0, camera = 0;
};

// Base of the records with a curve. Copying a record copies the `shared_ptr`, so a change made to
// the curve in place shows in all copies.
struct CameraCurve : engine::Counted {
    std::shared_ptr<engine::Curve> curve = std::make_shared<engine::Curve>(); // shared by copies
    engine::Value getCurve() const;
    // Makes a new curve instead of assigning to `*curve`, which would change the copies too.
    // Copies made earlier keep the old curve.
    void setCurve(const engine::Curve& other) { curve = std::make_shared<engine::Curve>(other); }
};

struct CameraMoveData : CameraCurve {
    CameraMoveType type = CameraMoveType::reset;
    bool isOneWay = false;
    float speed = 0, limit = 0, time = 0;
    // The copy has its own numbers but the same curve, until one of the two calls `setCurve`.
    engine::Keep<CameraMoveData> Copy() const { return engine::make<CameraMoveData>(*this); }
};

struct CameraRotateData : CameraCurve {
    bool isOneWay = false;
    float speed = 0, limitAngle = 0, rotatetime = 0;
    engine::Keep<CameraRotateData> Copy() const { return engine::make<CameraRotateData>(*this); }
};

// Straight lines over the time from 0 to 1, one rising and one falling: at 0.25 they give 0.25 and
// 0.75.
struct Curves {
    static engine::Curve fadeIn() { return engine::Curve::linear(0, 0, 1, 1); }
    static engine::Curve fadeOut() { return engine::Curve::linear(0, 1, 1, 0); }
};

struct Flash : engine::Counted {
    FlashMode flashMode = FlashMode::OnOff;
    engine::Vector2 flashTime{0};
    float flashBetween = 0, lightTime = 0;
    int lightNum = 0;
    // A `vector<bool>` packs its bits, so a `bool&` can't be bound to an element.
    std::vector<bool> lightList;
    float pulseGap = 0, pulseSpeed = 0, pulseTime = 0, overLight = 0, pulseInTime = 0, pulseOutTime = 0;
    // Held by value, unlike the camera's curve, so copying a `Flash` copies its curves. Copied
    // payloads still share them, because they share the whole `Flash`.
    engine::Curve pulseInCurve = Curves::fadeIn(), pulseOutCurve = Curves::fadeOut();
    bool goback = false;
};

struct S_Color : engine::Counted {
    // A new record already has two entries, both opaque white.
    std::vector<engine::Color> colorlist{{1, 1, 1, 1}, {1, 1, 1, 1}};
    bool random = false;
    ColorMode colorMode = ColorMode::Switch;
    float colorHold = 0, colorBetween = 0, pulseGap = 0, pulseSpeed = 0, pulseTime = 0, pulseInTime = 0,
          pulseOutTime = 0;
    engine::Curve pulseInCurve = Curves::fadeIn(), pulseOutCurve = Curves::fadeOut();
    bool goback = false;
    engine::Color color{0, 0, 0, 0}, emission{0, 0, 0, 0};
};

struct Laser : engine::Counted {
    LaserMode laserMode = LaserMode::OpenClose;
    engine::Vector2 angleRange{0};
    float angleSpeed = 0, rotateLimit = 0, rotateSpeed = 0;
    bool goback = false;
    float fadeoutspeed = 0;
};

struct Transformation : engine::Counted {
    TransformMode transMode = TransformMode::Swing;
    bool goback = false;
    engine::Vector3 startEulerAngle{0}, endEulerAngle{0}, midStartEulerAngle{0}, midEndEulerAngle{0};
    float swingTime = 0;
    engine::Curve curve = Curves::fadeIn();
    float angle = 0, roundSpeed = 0, roundTime = 0, gapTime = 0, offset = 0, offset_mid = 0;
    bool reverse = false;
    float waveAngle = 0, angleSpeed = 0, waveSpeed = 0;
};

struct Beam : engine::Counted {
    BeamMode beamMode = BeamMode::SetBeam;
    float angle = 0, range = 0;
};

struct Follow : engine::Counted {
    FollowMode followMode = FollowMode::Follow;
    float followTime = 0;
    engine::Color followColor{1, 1, 1, 1};
    bool setBaseColor = false;
};

class CameraPayload : public engine::MusicPayload {
public:
    CameraSwitchData mSwitch;
    engine::Keep<CameraMoveData> mMove = engine::make<CameraMoveData>();
    engine::Keep<CameraRotateData> mRotate = engine::make<CameraRotateData>();
    bool hasSwitchCamera = false, hasMove = false, hasRotate = false;
    // The name that the preset lists have at index 0, so a new payload counts as made without a
    // preset.
    std::string presetName = "custom";
    // The flags, `mSwitch` and the name become separate, but both `Keep` members lead to the same
    // records as before. For a separate move, `mMove` has to be replaced by the result of its
    // `Copy`.
    engine::Keep<engine::MusicPayload> copy() const override { return engine::make<CameraPayload>(*this); }
    std::string displayName() const override { return "Camera"; }
};

class EmotePayload : public engine::MusicPayload {
public:
    int mSwitch = 0;
    // The class adds just a number, so a change to `mSwitch` in the copy doesn't reach the
    // original.
    engine::Keep<engine::MusicPayload> copy() const override { return engine::make<EmotePayload>(*this); }
    std::string displayName() const override { return "Emote"; }
};

class LightPayload : public engine::MusicPayload {
public:
    engine::Keep<Flash> mFlash = engine::make<Flash>();
    engine::Keep<S_Color> mColor = engine::make<S_Color>();
    engine::Keep<Laser> mLaser = engine::make<Laser>();
    engine::Keep<Transformation> mTransform = engine::make<Transformation>();
    engine::Keep<Follow> mFollow = engine::make<Follow>();
    engine::Keep<Beam> mBeam = engine::make<Beam>();
    // `notBeat` stands alone; the other six flags each belong to a record above.
    bool hasFlash = false, hasColor = false, hasLaser = false, hasTransform = false, hasFollow = false, hasBeam = false,
         notBeat = false;
    std::string presetName = "custom";
    // Shares all six records with the original. They have no `Copy` method, so a separate one has
    // to be made from the record itself, as in `make<Flash>(*mFlash)`.
    engine::Keep<engine::MusicPayload> copy() const override { return engine::make<LightPayload>(*this); }
    std::string displayName() const override { return "Light"; }
};

// --- the payload of an event; for events without one, these functions return false or default values

struct CameraPayloadEventExtensions {
    using Event = engine::MusicEvent;
    // True for a camera payload whatever its flags are; the three functions below also need their
    // flag to be set.
    static bool HasCameraPayload(Event* event);
    static bool HasCameraSwitchPayload(Event* event);
    static bool HasCameraMovePayload(Event* event);
    static bool HasCameraRotatePayload(Event* event);
    static engine::Keep<CameraMoveData> GetCameraMoveValue(Event* event);
    static engine::Keep<CameraRotateData> GetCameraRotateValue(Event* event);
    static CameraSwitchData GetCameraSwitchValue(Event* event);
};

struct EmotePayloadEventExtensions {
    static bool HasEmotePayload(engine::MusicEvent* event);
    static int GetEmoteSwitchValue(engine::MusicEvent* event);
};

struct LightPayloadEventExtensions {
    using Event = engine::MusicEvent;
    static bool HasLightPayload(Event* event);
    static bool NotBeatPayload(Event* event);
    static bool HasLightFlashPayload(Event* event);
    static bool HasLightColorPayload(Event* event);
    static bool HasLightTransformPayload(Event* event);
    static bool HasLightLaserPayload(Event* event);
    static bool HasLightFollowPayload(Event* event);
    static bool HasLightBeamPayload(Event* event);
    // Without a light payload each call makes a new default record, so two calls return different
    // objects.
    static engine::Keep<Flash> GetLightFlashValue(Event* event);
    static engine::Keep<S_Color> GetLightColorValue(Event* event);
    static engine::Keep<Transformation> GetLightTransformValue(Event* event);
    static engine::Keep<Laser> GetLightLaserValue(Event* event);
    static engine::Keep<Follow> GetLightFollowValue(Event* event);
    static engine::Keep<Beam> GetLightBeamValue(Event* event);
};

// --- presets: payloads with a name, to be used again. The first name is "custom", which stands for no preset

struct CameraPayloadPresetStruct {
    std::string presetName;
    engine::Keep<CameraPayload> cameraPayload;
};

struct LightPayloadPresetStruct {
    std::string presetName;
    engine::Keep<LightPayload> lightPayload;
};

// Turns the list of names from a subclass into a lookup in both directions. A subclass has to put
// "custom" first, as the two below do, since the indices count it.
class PayloadPreset : public engine::Asset {
public:
    virtual std::vector<std::string> GetPresetNames() const = 0;
    // Empty for an index below 0 or past the last name.
    std::optional<std::string> GetPresetName(int index) const;
    int GetPresetIndex(const std::string& presetName) const; // -1 if there is none
};

class CameraPayloadPreset : public PayloadPreset {
public:
    std::vector<CameraPayloadPresetStruct> cameraPayloadPresets;
    // Null unless an entry has this name, so callers have to expect null for "custom".
    engine::Keep<CameraPayload> GetCameraPayload(const std::string& presetName) const;
    std::vector<std::string> GetPresetNames() const override;
};

class LightPayloadPreset : public PayloadPreset {
public:
    std::vector<LightPayloadPresetStruct> lightPayloadPresets;
    engine::Keep<LightPayload> GetLightPayload(const std::string& presetName) const;
    std::vector<std::string> GetPresetNames() const override;
};

struct Emote {
    std::string emoteName;
    bool random = false;
};

// Not a `PayloadPreset`: an emote here has no payload to look up, and the names have no "custom"
// entry, so they can't be used with the index functions above.
class EmotePayloadPreset : public engine::Asset {
public:
    std::vector<Emote> emotes;
    std::vector<std::string> emoteNames() const;
};
