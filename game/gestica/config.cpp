#include "game/gestica/config.h"

#include "engine/animation/reader.h"
#include "engine/core/log.h"
#include "engine/reflect/names.h"

#include <algorithm>

using namespace engine;

namespace Gestica {

float FloatAnimationData::GetValue(float t, float target) const {
    if (!Enabled) return 0;
    return StartValue + clamp01(Curve.evaluate(t)) * ((target == 0 ? EndValue : target) - StartValue);
}

float FloatAnimationData::GetCurveValues(float t) const { return Enabled ? Curve.evaluate(t) : 0; }

Vector3 Vector3AnimationData::GetComponentValues(float t, const Vector3& target) const {
    bool none = same(target, Vector3(0));
    if (SeparateComponents) {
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
    static int last = 0;
    Keep<FirstPersonAnimationConfig> made;
    if (type == Punch) made = make<FirstPersonPunchAnimationConfig>();
    else if (type == Stab) made = make<FirstPersonStabAnimationConfig>();
    else if (type == Hammer) made = make<FirstPersonHammerAnimationConfig>();
    else if (type == AnimationClip) made = make<FirstPersonAnimationClipAnimationConfig>();
    else if (type == Composite) made = make<FirstPersonCompositeAnimationConfig>();
    else made = make<FirstPersonAnimationConfig>();
    made->AnimationType = type;
    made->Name = nameOf(type) + std::to_string(++last);
    return made;
}

Keep<FirstPersonAnimationConfig> FirstPersonAnimationConfig::LoadConfig(const std::string& path) {
    return content().resource<FirstPersonAnimationConfig>(path);
}

Keep<FirstPersonAnimationConfig> FirstPersonAnimationConfig::DuplicateConfig(const std::string&) const {
    Keep<FirstPersonAnimationConfig> made(copy());
    made->name.clear();
    for (auto* event :
         {&made->OnAnimationStart, &made->OnAnimationEnd, &made->OnAnimationProgress, &made->OnAnimationRestore})
        event->removeAll();
    if (auto* clip = dynamic_cast<FirstPersonAnimationClipAnimationConfig*>(made.get()))
        clip->Settings.OnClipComplete.removeAll();
    return made;
}

template <class Config>
static void copySettings(const FirstPersonAnimationConfig& source, FirstPersonAnimationConfig& dest) {
    auto* from = dynamic_cast<const Config*>(&source);
    auto* to = dynamic_cast<Config*>(&dest);
    if (from && to) to->Settings = from->Settings;
}

void FirstPersonAnimationConfig::CopySubclassSettingsIfAny(const FirstPersonAnimationConfig* source,
                                                           FirstPersonAnimationConfig& dest) {
    if (!source) return;
    copySettings<FirstPersonPunchAnimationConfig>(*source, dest);
    copySettings<FirstPersonStabAnimationConfig>(*source, dest);
    copySettings<FirstPersonHammerAnimationConfig>(*source, dest);
    copySettings<FirstPersonAnimationClipAnimationConfig>(*source, dest);
}

// --- composite animations

float CompositeAnimationItem::GetEffectiveDuration() const {
    return CustomDuration > 0 ? CustomDuration : AnimationConfig ? AnimationConfig->DefaultDuration : 0.5f;
}
float CompositeAnimationItem::GetNormalizedDuration() const { return clamp01(EndTime - StartTime); }
bool CompositeAnimationItem::IsInTimeRange(float t) const { return Enabled && StartTime <= t && t <= EndTime; }

float CompositeAnimationItem::GetLocalTime(float t) const {
    float length = GetNormalizedDuration();
    // An item without duration ends at once.
    return length > 0 ? clamp01((clamp(t, StartTime, EndTime) - StartTime) / length) : 1;
}

float CompositeAnimationItem::GetBlendWeight(float t) const {
    if (!Enabled || t < 0 || t > 1) return 0;
    float weight = BlendWeight;
    if (FadeInRatio > 0 && t < FadeInRatio) weight *= t / FadeInRatio;
    if (FadeOutRatio > 0 && t > 1 - FadeOutRatio) weight *= 1 - (t - (1 - FadeOutRatio)) / FadeOutRatio;
    return weight;
}

void FirstPersonCompositeAnimationConfig::AddSubAnimation(FirstPersonAnimationConfig* config, float start, float end) {
    if (!config) return;
    SubAnimations.push_back({.AnimationConfig = config, .StartTime = clamp01(start), .EndTime = clamp01(end)});
    updateDuration();
}

void FirstPersonCompositeAnimationConfig::RemoveSubAnimation(int index) {
    if (index < 0 || size_t(index) >= SubAnimations.size()) return;
    SubAnimations.erase(SubAnimations.begin() + index);
    updateDuration();
}

void FirstPersonCompositeAnimationConfig::ClearSubAnimations() {
    SubAnimations.clear();
    updateDuration();
}

std::vector<CompositeAnimationItem> FirstPersonCompositeAnimationConfig::GetActiveAnimationsAt(float t) const {
    std::vector<CompositeAnimationItem> active;
    std::copy_if(SubAnimations.begin(), SubAnimations.end(), std::back_inserter(active),
                 [t](auto& item) { return item.IsInTimeRange(t); });
    return active;
}

void FirstPersonCompositeAnimationConfig::CreateSequence(const Configs& configs) {
    ClearSubAnimations();
    PlayInSequence = true;
    float slice = 1 / float(std::max<size_t>(configs.size(), 1));
    for (size_t i = 0; i < configs.size(); ++i) AddSubAnimation(configs[i], slice * float(i), slice * float(i + 1));
}

void FirstPersonCompositeAnimationConfig::CreateParallel(const Configs& configs) {
    ClearSubAnimations();
    PlayInSequence = false;
    for (auto& config : configs) AddSubAnimation(config);
}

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
        if (item.EndTime < item.StartTime) std::swap(item.StartTime, item.EndTime);
        item.StartTime = clamp01(item.StartTime);
        item.EndTime = clamp01(item.EndTime);
    }
}

void FirstPersonCompositeAnimationConfig::Validate() {
    AnimationType = FirstPersonAnimationType::Composite;
    updateDuration();
    ValidateTimeRanges();
}

// {"type": "Gestica.FirstPersonPunchAnimationConfig", "Hand": "Left", …}
static AssetReader
    readsConfigs(classOf<FirstPersonAnimationConfig>, {".json"}, [](const AssetFile& file) -> Keep<Asset> {
        Json json = parseJson(file.text(), file.address);
        AnimationReader reader(file.address);
        const Class* type = json.is_object() && json.contains("type") ? Class::find(json["type"].get<std::string>())
                                                                      : &classOf<FirstPersonAnimationConfig>();
        if (!type || !type->isA(classOf<FirstPersonAnimationConfig>()))
            reader.fail("there is no such animation config");
        Keep<FirstPersonAnimationConfig> config(static_cast<FirstPersonAnimationConfig*>(type->create()));
        reader.readFields(*type, config.get(), json, {"type"});
        if (auto* composite = dynamic_cast<FirstPersonCompositeAnimationConfig*>(config.get())) composite->Validate();
        return config;
    });

}

using namespace Gestica;
DESCRIBE_ENUM(Gestica::FirstPersonAnimationType, None, Punch, Stab, Hammer, Swing, Block, Reload, Throw, AnimationClip,
              Composite, Custom1, Custom2, Custom3);
DESCRIBE_ENUM(Gestica::HandSide, Left, Right);
DESCRIBE_ENUM(Gestica::FirstPersonAnimationState, Idle, Playing, Paused, Stopping);
DESCRIBE_ENUM(Gestica::AnimationDirection, Forward, Backward, PingPong);
DESCRIBE_ENUM(Gestica::AnimationBlendMode, Override, Additive, Multiply);
DESCRIBE(Gestica::FloatAnimationData, Record) {
    field<&Self::Enabled>("Enabled");
    field<&Self::StartValue>("StartValue");
    field<&Self::EndValue>("EndValue");
    field<&Self::Curve>("Curve");
}

DESCRIBE(Gestica::Vector3AnimationData, Record) {
    field<&Self::Enabled>("Enabled");
    field<&Self::StartValue>("StartValue");
    field<&Self::EndValue>("EndValue");
    field<&Self::Curve>("Curve");
    field<&Self::SeparateComponents>("SeparateComponents");
    field<&Self::XComponent>("XComponent");
    field<&Self::YComponent>("YComponent");
    field<&Self::ZComponent>("ZComponent");
    field<&Self::UseRelativeValues>("UseRelativeValues");
}

DESCRIBE(Gestica::PunchAnimationSettings, Record) {
    field<&Self::PunchDirection>("PunchDirection");
    field<&Self::InitialPositionOffset>("InitialPositionOffset");
    field<&Self::MaxPunchDistance>("MaxPunchDistance");
    field<&Self::UseCustomTrajectory>("UseCustomTrajectory");
    field<&Self::TrajectoryPoints>("TrajectoryPoints");
    field<&Self::RecoilIntensity>("RecoilIntensity");
    field<&Self::EnableMultiStage>("EnableMultiStage");
    field<&Self::StageCount>("StageCount");
    field<&Self::StageInterval>("StageInterval");
    field<&Self::EnableCollisionDetection>("EnableCollisionDetection");
    field<&Self::CollisionRadius>("CollisionRadius");
    field<&Self::CollisionDistance>("CollisionDistance");
    field<&Self::CollisionLayers>("CollisionLayers");
    field<&Self::EnableTrailEffect>("EnableTrailEffect");
    field<&Self::TrailDuration>("TrailDuration");
    field<&Self::EnableShockwaveEffect>("EnableShockwaveEffect");
}

DESCRIBE(Gestica::StabAnimationSettings, Record) {
    field<&Self::StabDirection>("StabDirection");
    field<&Self::InitialPositionOffset>("InitialPositionOffset");
    field<&Self::MaxStabDistance>("MaxStabDistance");
    field<&Self::HoldTime>("HoldTime");
    field<&Self::StabInSpeed>("StabInSpeed");
    field<&Self::StabOutSpeed>("StabOutSpeed");
}

DESCRIBE(Gestica::HammerAnimationSettings, Record) {
    field<&Self::ArcHeight>("ArcHeight");
    field<&Self::DownwardDistance>("DownwardDistance");
    field<&Self::InitialPositionOffset>("InitialPositionOffset");
    field<&Self::LiftPhaseRatio>("LiftPhaseRatio");
    field<&Self::SmashPhaseRatio>("SmashPhaseRatio");
    field<&Self::RecoverPhaseRatio>("RecoverPhaseRatio");
    field<&Self::ImpactForce>("ImpactForce");
    field<&Self::ImpactShakeDuration>("ImpactShakeDuration");
    field<&Self::HammerRotationStart>("HammerRotationStart");
    field<&Self::HammerRotationEnd>("HammerRotationEnd");
}

DESCRIBE(Gestica::AnimationClipSettings, Record) {
    field<&Self::AnimationClip>("AnimationClip");
    field<&Self::UseRelativePose>("UseRelativePose");
    field<&Self::RestoreToInitialPosition>("RestoreToInitialPosition");
    field<&Self::InitialPositionOffset>("InitialPositionOffset");
    field<&Self::InitialRotationOffset>("InitialRotationOffset");
    field<&Self::InitialScaleOffset>("InitialScaleOffset");
    field<&Self::PlaybackSpeed>("PlaybackSpeed");
    field<&Self::StartFromBeginning>("StartFromBeginning");
    field<&Self::StartTimeOffset>("StartTimeOffset");
    field<&Self::FadeInDuration>("FadeInDuration");
    field<&Self::FadeOutDuration>("FadeOutDuration");
    field<&Self::BlendWeight>("BlendWeight");
    field<&Self::OnClipComplete>("OnClipComplete");
}

DESCRIBE(Gestica::FirstPersonAnimationConfig, Asset) {
    field<&Self::AnimationType>("AnimationType");
    field<&Self::Name>("Name");
    field<&Self::Hand>("Hand");
    field<&Self::DefaultDuration>("DefaultDuration");
    field<&Self::DontStop>("DontStop");
    field<&Self::CanInterrupt>("CanInterrupt");
    field<&Self::Priority>("Priority");
    field<&Self::StartOffset>("StartOffset");
    field<&Self::AnimationCurve>("AnimationCurve");
    field<&Self::PositionAnimation>("PositionAnimation");
    field<&Self::RotationAnimation>("RotationAnimation");
    field<&Self::ScaleAnimation>("ScaleAnimation");
    field<&Self::HandPoseOverride>("HandPoseOverride");
    field<&Self::EnableTarget>("EnableTarget");
    field<&Self::StopOnHit>("StopOnHit");
    field<&Self::TargetOffset>("TargetOffset");
    field<&Self::CameraSpaceTargetOffset>("CameraSpaceTargetOffset");
    field<&Self::UseRaycast>("UseRaycast");
    field<&Self::RaycastLayerMask>("RaycastLayerMask");
    field<&Self::RaycastMaxDistance>("RaycastMaxDistance");
    field<&Self::ShowRaycastDebug>("ShowRaycastDebug");
    field<&Self::Loop>("Loop");
    field<&Self::RestoreToInitialPositionOnComplete>("RestoreToInitialPositionOnComplete");
    field<&Self::RestoreDuration>("RestoreDuration");
    field<&Self::RestoreCurve>("RestoreCurve");
    field<&Self::EnableCameraShake>("EnableCameraShake");
    field<&Self::CameraShakeIntensity>("CameraShakeIntensity");
    field<&Self::CameraShakeDuration>("CameraShakeDuration");
    field<&Self::CameraShakeFrequency>("CameraShakeFrequency");
    field<&Self::StartSound>("StartSound");
    field<&Self::EndSound>("EndSound");
    field<&Self::SoundVolume>("SoundVolume");
    event<&Self::OnAnimationStart>("OnAnimationStart");
    event<&Self::OnAnimationEnd>("OnAnimationEnd");
    event<&Self::OnAnimationProgress>("OnAnimationProgress");
    event<&Self::OnAnimationRestore>("OnAnimationRestore");
    method<&Self::CreateConfig>("CreateConfig").defaults("");
    method<&Self::LoadConfig>("LoadConfig");
    method<&Self::DuplicateConfig>("DuplicateConfig").defaults("");
}

DESCRIBE(Gestica::FirstPersonPunchAnimationConfig, Gestica::FirstPersonAnimationConfig) {
    field<&Self::Settings>("Settings");
}
DESCRIBE(Gestica::FirstPersonStabAnimationConfig, Gestica::FirstPersonAnimationConfig) {
    field<&Self::Settings>("Settings");
}
DESCRIBE(Gestica::FirstPersonHammerAnimationConfig, Gestica::FirstPersonAnimationConfig) {
    field<&Self::Settings>("Settings");
}
DESCRIBE(Gestica::FirstPersonAnimationClipAnimationConfig, Gestica::FirstPersonAnimationConfig) {
    field<&Self::Settings>("Settings");
}

DESCRIBE(Gestica::CompositeAnimationItem, Record) {
    field<&Self::AnimationConfig>("AnimationConfig");
    field<&Self::StartTime>("StartTime");
    field<&Self::EndTime>("EndTime");
    field<&Self::PlaybackSpeed>("PlaybackSpeed");
    field<&Self::IntensityMultiplier>("IntensityMultiplier");
    field<&Self::Enabled>("Enabled");
    field<&Self::BlendWeight>("BlendWeight");
    field<&Self::FadeInRatio>("FadeInRatio");
    field<&Self::FadeOutRatio>("FadeOutRatio");
    field<&Self::CustomDuration>("CustomDuration");
    field<&Self::WaitForPrevious>("WaitForPrevious");
}

DESCRIBE(Gestica::FirstPersonCompositeAnimationConfig, Gestica::FirstPersonAnimationConfig) {
    field<&Self::SubAnimations>("SubAnimations");
    field<&Self::PlayInSequence>("PlayInSequence");
    field<&Self::SequenceInterval>("SequenceInterval");
    field<&Self::AutoCalculateDuration>("AutoCalculateDuration");
    field<&Self::AllowOverlap>("AllowOverlap");
    field<&Self::GlobalTimeScale>("GlobalTimeScale");
    method<&Self::AddSubAnimation>("AddSubAnimation").defaults(0.0f, 1.0f);
    method<&Self::RemoveSubAnimation>("RemoveSubAnimation");
    method<&Self::ClearSubAnimations>("ClearSubAnimations");
    method<&Self::CreateSequence>("CreateSequence");
    method<&Self::CreateParallel>("CreateParallel");
}
