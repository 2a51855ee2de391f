/*
 * Evaluates, creates, copies and loads the settings of first-person hand animations. Values are
 * computed from curves over a progress of 0 to 1, optionally towards a target given by the caller.
 * A composite config arranges other configs as items, each with a range on that same scale, and
 * its duration follows from them. Configs come from CreateConfig, as a duplicate, or from a JSON
 * file whose "type" chooses the class. The descriptions at the end tell the reader which fields
 * exist, so they must keep up with the classes.
 */
#include "game/gestica/config.h"

#include "engine/animation/reader.h"
#include "engine/core/log.h"
#include "engine/reflect/names.h"

#include <algorithm>

using namespace engine;

namespace Gestica {

// From StartValue 1 to EndValue 3, a curve value of 0.25 gives 1 + 0.25 * 2 = 1.5. A target of 0
// means that there is none, and EndValue is used. The curve is clamped, so it can't overshoot
// either end.
float FloatAnimationData::GetValue(float t, float target) const {
    if (!Enabled) return 0;
    return StartValue + clamp01(Curve.evaluate(t)) * ((target == 0 ? EndValue : target) - StartValue);
}

// Returns the bare curve: unlike in GetValue, values below 0 or above 1 remain.
float FloatAnimationData::GetCurveValues(float t) const { return Enabled ? Curve.evaluate(t) : 0; }

Vector3 Vector3AnimationData::GetComponentValues(float t, const Vector3& target) const {
    bool none = same(target, Vector3(0));
    if (SeparateComponents) {
        // Each component treats a 0 as "no target" by itself. With the target (1, 0, 0), x moves
        // to 1, but y and z move to their own EndValue. Without separate components the same
        // target brings y and z to 0.
        Vector3 to = none ? Vector3(0) : target;
        return {XComponent.GetValue(t, to.x), YComponent.GetValue(t, to.y), ZComponent.GetValue(t, to.z)};
    }
    return StartValue + ((none ? EndValue : target) - StartValue) * clamp01(Curve.evaluate(t));
}

Vector3 Vector3AnimationData::GetCurveValues(float t) const {
    if (SeparateComponents)
        return {XComponent.GetCurveValues(t), YComponent.GetCurveValues(t), ZComponent.GetCurveValues(t)};
    return Vector3(Curve.evaluate(t));
}

Keep<FirstPersonAnimationConfig> FirstPersonAnimationConfig::CreateConfig(FirstPersonAnimationType type,
                                                                          const std::string&) {
    using enum FirstPersonAnimationType;
    // One counter serves all types, so a punch and then a stab get the names Punch1 and Stab2.
    // Names stay distinct as long as the program runs.
    static int last = 0;
    Keep<FirstPersonAnimationConfig> made;
    if (type == Punch) made = make<FirstPersonPunchAnimationConfig>();
    else if (type == Stab) made = make<FirstPersonStabAnimationConfig>();
    else if (type == Hammer) made = make<FirstPersonHammerAnimationConfig>();
    else if (type == AnimationClip) made = make<FirstPersonAnimationClipAnimationConfig>();
    else if (type == Composite) made = make<FirstPersonCompositeAnimationConfig>();
    else made = make<FirstPersonAnimationConfig>();
    // Types without settings of their own, such as Swing or Reload, share the base class, so only
    // this field tells them apart.
    made->AnimationType = type;
    made->Name = nameOf(type) + std::to_string(++last);
    return made;
}

Keep<FirstPersonAnimationConfig> FirstPersonAnimationConfig::LoadConfig(const std::string& path) {
    return content().resource<FirstPersonAnimationConfig>(path);
}

Keep<FirstPersonAnimationConfig> FirstPersonAnimationConfig::DuplicateConfig(const std::string&) const {
    Keep<FirstPersonAnimationConfig> made(copy());
    // This is the asset's name; the field Name is a different one and isn't touched.
    made->name.clear();
    // Listeners were registered for the source. If they stayed, playing the duplicate would notify
    // them too.
    for (auto* event :
         {&made->OnAnimationStart, &made->OnAnimationEnd, &made->OnAnimationProgress, &made->OnAnimationRestore})
        event->removeAll();
    // Clip settings carry an event of their own, which the loop above doesn't reach.
    if (auto* clip = dynamic_cast<FirstPersonAnimationClipAnimationConfig*>(made.get()))
        clip->Settings.OnClipComplete.removeAll();
    return made;
}

template <class Config>
static void copySettings(const FirstPersonAnimationConfig& source, FirstPersonAnimationConfig& dest) {
    // Does nothing unless both configs are of this class, so settings never cross from one kind of
    // animation to another.
    auto* from = dynamic_cast<const Config*>(&source);
    auto* to = dynamic_cast<Config*>(&dest);
    if (from && to) to->Settings = from->Settings;
}

void FirstPersonAnimationConfig::CopySubclassSettingsIfAny(const FirstPersonAnimationConfig* source,
                                                           FirstPersonAnimationConfig& dest) {
    // At most one of the calls below has an effect, since a config has one of these classes or
    // none. The items of a composite aren't copied.
    if (!source) return;
    copySettings<FirstPersonPunchAnimationConfig>(*source, dest);
    copySettings<FirstPersonStabAnimationConfig>(*source, dest);
    copySettings<FirstPersonHammerAnimationConfig>(*source, dest);
    copySettings<FirstPersonAnimationClipAnimationConfig>(*source, dest);
}

// --- composite animations

float CompositeAnimationItem::GetEffectiveDuration() const {
    // A CustomDuration of 0 or less means that none is set. The config's default comes next, and
    // 0.5 serves an item without a config.
    return CustomDuration > 0 ? CustomDuration : AnimationConfig ? AnimationConfig->DefaultDuration : 0.5f;
}
// The share of the composite's timeline, not a time. A range whose end lies before its start
// counts as 0.
float CompositeAnimationItem::GetNormalizedDuration() const { return clamp01(EndTime - StartTime); }
// Both ends belong to the range, so of two items at 0–0.5 and 0.5–1, both are in range at exactly
// 0.5.
bool CompositeAnimationItem::IsInTimeRange(float t) const { return Enabled && StartTime <= t && t <= EndTime; }

float CompositeAnimationItem::GetLocalTime(float t) const {
    float length = GetNormalizedDuration();
    // An item without duration ends at once.
    return length > 0 ? clamp01((clamp(t, StartTime, EndTime) - StartTime) / length) : 1;
}

// Expects the item's local time, not that of the composite. With a BlendWeight of 1 and a
// FadeInRatio of 0.25, the weight at 0.1 is 0.4; with a FadeOutRatio of 0.2, it is 0.5 at 0.9.
// Where the fades overlap, both factors apply. A ratio of 0 skips its fade and thereby the
// division.
float CompositeAnimationItem::GetBlendWeight(float t) const {
    if (!Enabled || t < 0 || t > 1) return 0;
    float weight = BlendWeight;
    if (FadeInRatio > 0 && t < FadeInRatio) weight *= t / FadeInRatio;
    if (FadeOutRatio > 0 && t > 1 - FadeOutRatio) weight *= 1 - (t - (1 - FadeOutRatio)) / FadeOutRatio;
    return weight;
}

void FirstPersonCompositeAnimationConfig::AddSubAnimation(FirstPersonAnimationConfig* config, float start, float end) {
    if (!config) return;
    // The times are limited to 0–1 here, but not put in order; ValidateTimeRanges does that.
    SubAnimations.push_back({.AnimationConfig = config, .StartTime = clamp01(start), .EndTime = clamp01(end)});
    updateDuration();
}

void FirstPersonCompositeAnimationConfig::RemoveSubAnimation(int index) {
    if (index < 0 || size_t(index) >= SubAnimations.size()) return;
    // Later items move down by one, so an index that a caller has kept may now mean another item.
    SubAnimations.erase(SubAnimations.begin() + index);
    updateDuration();
}

void FirstPersonCompositeAnimationConfig::ClearSubAnimations() {
    SubAnimations.clear();
    updateDuration();
}

std::vector<CompositeAnimationItem> FirstPersonCompositeAnimationConfig::GetActiveAnimationsAt(float t) const {
    std::vector<CompositeAnimationItem> active;
    // The result holds copies of the items, in the order of the config. Changing them doesn't
    // change the composite, but they still refer to the same animation configs.
    std::copy_if(SubAnimations.begin(), SubAnimations.end(), std::back_inserter(active),
                 [t](auto& item) { return item.IsInTimeRange(t); });
    return active;
}

void FirstPersonCompositeAnimationConfig::CreateSequence(const Configs& configs) {
    ClearSubAnimations();
    // Set before the items are added, because CalculateAndSetDuration chooses by it between the
    // sum and the longest item.
    PlayInSequence = true;
    // Every config gets an equal share, whatever its own duration: four configs start at 0, 0.25,
    // 0.5 and 0.75. The minimum of 1 avoids a division by zero for an empty list.
    float slice = 1 / float(std::max<size_t>(configs.size(), 1));
    for (size_t i = 0; i < configs.size(); ++i) AddSubAnimation(configs[i], slice * float(i), slice * float(i + 1));
}

void FirstPersonCompositeAnimationConfig::CreateParallel(const Configs& configs) {
    ClearSubAnimations();
    PlayInSequence = false;
    // Without times, each item gets the default range of AddSubAnimation, so all of them run side
    // by side.
    for (auto& config : configs) AddSubAnimation(config);
}

// Two items of 0.4 and 0.6 with a SequenceInterval of 0.1 last 0.4 + 0.1 + 0.6 = 1.1 in sequence.
// In parallel, an item counts up to its EndTime: if the second ends at 0.5, it counts 0.3, and the
// first, ending at 1, decides with 0.4. Items that are disabled or have no config are left out.
void FirstPersonCompositeAnimationConfig::CalculateAndSetDuration() {
    float sum = 0, longest = 0;
    for (size_t i = 0; i < SubAnimations.size(); ++i) {
        const CompositeAnimationItem& item = SubAnimations[i];
        if (!item.Enabled || !item.AnimationConfig) continue;
        sum += item.GetEffectiveDuration() + (i + 1 < SubAnimations.size() ? SequenceInterval : 0);
        longest = std::max(longest, item.GetEffectiveDuration() * item.EndTime);
    }
    if (SubAnimations.empty()) DefaultDuration = 0.5f;
    else DefaultDuration = PlayInSequence ? sum : longest > 0 ? longest : 0.5f;
}

void FirstPersonCompositeAnimationConfig::ValidateTimeRanges() {
    for (auto& item : SubAnimations) {
        // Afterwards 0 <= StartTime <= EndTime <= 1 holds: 0.8 to 0.3 becomes 0.3 to 0.8, and -0.2
        // to 1.4 becomes 0 to 1.
        if (item.EndTime < item.StartTime) std::swap(item.StartTime, item.EndTime);
        item.StartTime = clamp01(item.StartTime);
        item.EndTime = clamp01(item.EndTime);
    }
}

void FirstPersonCompositeAnimationConfig::Validate() {
    // The class decides here, whatever AnimationType a file has given.
    AnimationType = FirstPersonAnimationType::Composite;
    updateDuration();
    ValidateTimeRanges();
}

// An example of a file: {"type": "Gestica.FirstPersonPunchAnimationConfig", "Hand": "Left", …}
static AssetReader
    readsConfigs(classOf<FirstPersonAnimationConfig>, {".json"}, [](const AssetFile& file) -> Keep<Asset> {
        Json json = parseJson(file.text(), file.address);
        AnimationReader reader(file.address);
        // A file without "type" yields the base class, which is enough for animations without
        // settings of their own.
        const Class* type = json.is_object() && json.contains("type") ? Class::find(json["type"].get<std::string>())
                                                                      : &classOf<FirstPersonAnimationConfig>();
        // The static_cast below checks nothing, so a class that isn't an animation config has to
        // be rejected here.
        if (!type || !type->isA(classOf<FirstPersonAnimationConfig>()))
            reader.fail("there is no such animation config");
        Keep<FirstPersonAnimationConfig> config(static_cast<FirstPersonAnimationConfig*>(type->create()));
        reader.readFields(*type, config.get(), json, {"type"});
        // Must follow readFields, because the duration and the ranges are worked out from the
        // items just read.
        if (auto* composite = dynamic_cast<FirstPersonCompositeAnimationConfig*>(config.get())) composite->Validate();
        return config;
    });

}

using namespace Gestica;
// Files refer to the values by these words, as "Hand": "Left" in the example above, so renaming
// one affects existing files.
DESCRIBE_ENUM(Gestica::FirstPersonAnimationType, None, Punch, Stab, Hammer, Swing, Block, Reload, Throw, AnimationClip,
              Composite, Custom1, Custom2, Custom3);
DESCRIBE_ENUM(Gestica::HandSide, Left, Right);
DESCRIBE_ENUM(Gestica::FirstPersonAnimationState, Idle, Playing, Paused, Stopping);
DESCRIBE_ENUM(Gestica::AnimationDirection, Forward, Backward, PingPong);
DESCRIBE_ENUM(Gestica::AnimationBlendMode, Override, Additive, Multiply);
DESCRIBE(Gestica::FloatAnimationData, Record) { FIELDS(Enabled, StartValue, EndValue, Curve); }

DESCRIBE(Gestica::Vector3AnimationData, Record) {
    FIELDS(Enabled, StartValue, EndValue, Curve, SeparateComponents, XComponent, YComponent, ZComponent,
           UseRelativeValues);
}

DESCRIBE(Gestica::PunchAnimationSettings, Record) {
    FIELDS(PunchDirection, InitialPositionOffset, MaxPunchDistance, UseCustomTrajectory, TrajectoryPoints,
           RecoilIntensity, EnableMultiStage, StageCount, StageInterval, EnableCollisionDetection, CollisionRadius,
           CollisionDistance, CollisionLayers, EnableTrailEffect, TrailDuration, EnableShockwaveEffect);
}

DESCRIBE(Gestica::StabAnimationSettings, Record) {
    FIELDS(StabDirection, InitialPositionOffset, MaxStabDistance, HoldTime, StabInSpeed, StabOutSpeed);
}

DESCRIBE(Gestica::HammerAnimationSettings, Record) {
    FIELDS(ArcHeight, DownwardDistance, InitialPositionOffset, LiftPhaseRatio, SmashPhaseRatio, RecoverPhaseRatio,
           ImpactForce, ImpactShakeDuration, HammerRotationStart, HammerRotationEnd);
}

DESCRIBE(Gestica::AnimationClipSettings, Record) {
    FIELDS(AnimationClip, UseRelativePose, RestoreToInitialPosition, InitialPositionOffset, InitialRotationOffset,
           InitialScaleOffset, PlaybackSpeed, StartFromBeginning, StartTimeOffset, FadeInDuration, FadeOutDuration,
           BlendWeight, OnClipComplete);
}

// The classes below inherit these fields and list only what they add.
DESCRIBE(Gestica::FirstPersonAnimationConfig, Asset) {
    FIELDS(AnimationType, Name, Hand, DefaultDuration, DontStop, CanInterrupt, Priority, StartOffset, AnimationCurve,
           PositionAnimation, RotationAnimation, ScaleAnimation, HandPoseOverride, EnableTarget, StopOnHit,
           TargetOffset, CameraSpaceTargetOffset, UseRaycast, RaycastLayerMask, RaycastMaxDistance, ShowRaycastDebug,
           Loop, RestoreToInitialPositionOnComplete, RestoreDuration, RestoreCurve, EnableCameraShake,
           CameraShakeIntensity, CameraShakeDuration, CameraShakeFrequency, StartSound, EndSound, SoundVolume);
    EVENTS(OnAnimationStart, OnAnimationEnd, OnAnimationProgress, OnAnimationRestore);
    method<&Self::CreateConfig>("CreateConfig").defaults("");
    METHODS(LoadConfig);
    method<&Self::DuplicateConfig>("DuplicateConfig").defaults("");
}

DESCRIBE(Gestica::FirstPersonPunchAnimationConfig, Gestica::FirstPersonAnimationConfig) { FIELDS(Settings); }
DESCRIBE(Gestica::FirstPersonStabAnimationConfig, Gestica::FirstPersonAnimationConfig) { FIELDS(Settings); }
DESCRIBE(Gestica::FirstPersonHammerAnimationConfig, Gestica::FirstPersonAnimationConfig) { FIELDS(Settings); }
DESCRIBE(Gestica::FirstPersonAnimationClipAnimationConfig, Gestica::FirstPersonAnimationConfig) { FIELDS(Settings); }

DESCRIBE(Gestica::CompositeAnimationItem, Record) {
    FIELDS(AnimationConfig, StartTime, EndTime, PlaybackSpeed, IntensityMultiplier, Enabled, BlendWeight, FadeInRatio,
           FadeOutRatio, CustomDuration, WaitForPrevious);
}

DESCRIBE(Gestica::FirstPersonCompositeAnimationConfig, Gestica::FirstPersonAnimationConfig) {
    FIELDS(SubAnimations, PlayInSequence, SequenceInterval, AutoCalculateDuration, AllowOverlap, GlobalTimeScale);
    // The defaults are the start and the end: an item added without them spans the whole timeline.
    method<&Self::AddSubAnimation>("AddSubAnimation").defaults(0.0f, 1.0f);
    METHODS(RemoveSubAnimation, ClearSubAnimations, CreateSequence, CreateParallel);
}
