/*
 * Builds one engine sequence from the steps in `m_Sequence` and plays it. Creation and pointer
 * events go through `playOn`, which compares them with `m_PlayType`; direct calls skip that check.
 * `play` stops the previous sequence, works out where each step will start, creates and links the
 * tweens, and puts the targets at their start values. `m_Tween` keeps the result for `Complete`
 * and `Kill`.
 */
#include "game/ui/tween_sequence.h"

#include "game/base/logger.h"

using namespace engine;

void TweenSequence::onCreate() {
    m_Selectable = object().get<Selectable>();
    // In reverse, because the first of several steps for a property determines its start value.
    for (size_t i = m_Sequence.size(); i-- > 0;)
        if (m_Sequence[i].UseFromValue) m_Sequence[i].show(m_Sequence[i].FromValue);
    playOn(PlayType::OnCreate);
}

void TweenSequence::OnPointerEnter(PointerEvent&) {
    isPointerInside = true;
    playOn(PlayType::OnPointerEnter);
}

void TweenSequence::OnPointerExit(PointerEvent&) {
    isPointerInside = false;
    playOn(PlayType::OnPointExit);
}

void TweenSequence::onDisable() { // a closed panel isn't notified when the pointer leaves
    // The flag is cleared before playing, so one hover gives at most one exit.
    if (std::exchange(isPointerInside, false) && !object().isBeingDestroyed()) playOn(PlayType::OnPointExit);
}

void TweenSequence::playOn(PlayType type) {
    // An object without a control counts as interactable, and `OnCreate` plays even if the control
    // is disabled.
    if (m_PlayType == type && (type == PlayType::OnCreate || !m_Selectable || m_Selectable->interactable()))
        PlayForward();
}

// Returns null if there are no steps, but the previous sequence is stopped even then.
Sequence* TweenSequence::play(bool reverse) {
    Kill();
    if (m_Sequence.empty()) return nullptr;
    // The target's value at the start of each step: the end value of the last previous step for the same property.
    std::vector<std::optional<Vector4>> expectedValues;
    // If step 0 moves x to 5 and step 2 moves x of the same target again, step 2 is expected to
    // start at 5, not at today's x. The inner loop runs forward, so the latest earlier step wins.
    for (const SequenceAnimation& step : m_Sequence) {
        expectedValues.push_back(step.value());
        for (size_t i = 0; i + 1 < expectedValues.size(); ++i)
            if (expectedValues.back() && m_Sequence[i].movesSameAs(step)) expectedValues.back() = m_Sequence[i].end();
    }
    // The tweens raise the events of the component and its steps, not copies, because scripts may add listeners while
    // they play. The copies serve once the component is destroyed, because the tweens play on.
    auto relay = [this](Event<>& from, auto find) {
        // `self` becomes null when the component is destroyed; the copy made here then takes over.
        from.add([self = Ref<TweenSequence>(this), find, copy = *find(*this)] {
            const Event<>* event = self ? find(*self) : nullptr;
            (event ? *event : copy).raise();
        });
    };
    m_Tween = tweens::sequence();
    std::vector<std::pair<const SequenceAnimation*, Vector4>> starts;
    for (size_t n = 0; n < m_Sequence.size(); ++n) {
        // In reverse, three steps are taken as 2, 1, 0. `expectedValues` stays in content order
        // and is therefore read with `i`.
        size_t i = reverse ? m_Sequence.size() - 1 - n : n;
        const SequenceAnimation& step = m_Sequence[i];
        Keep<Tween> tween = step.CreateTween(reverse, expectedValues[i]);
        if (!tween) {
            Varnholt::Logger::LogError("No tween for step {0}, kind {1}, target {2}", i,
                                       enumerationOf(typeid(AnimationKind))->nameOf(int64_t(step.AnimationType)),
                                       step.Target ? classOf(*step.Target).name : "null");
            // One unusable step doesn't stop the others from playing.
            continue;
        }
        // Finds the step by index at each event, because a pointer would dangle if `m_Sequence`
        // were reallocated. If the list has become too short, the copy is raised.
        auto ofStep = [i](Event<> SequenceAnimation::*event) {
            return [i, event](TweenSequence& of) {
                return i < of.m_Sequence.size() ? &(of.m_Sequence[i].*event) : nullptr;
            };
        };
        relay(tween->onStart, ofStep(&SequenceAnimation::OnPlay));
        relay(tween->onUpdate, ofStep(&SequenceAnimation::OnUpdate));
        relay(tween->onComplete, ofStep(&SequenceAnimation::OnComplete));
        auto* valueTween = dynamic_cast<ValueTween*>(tween.get());
        starts.emplace_back(&step, valueTween->from.value_or(*step.value()));
        if (step.AddType == AddType::Join) m_Tween->join(tween);
        else m_Tween->append(tween);
    }
    // `starts` is in playing order, so going backwards lets the first step played for a property
    // win. Fading 0 to 1 and then 1 to 0 shows 1, then 0, and the target waits at 0.
    for (size_t i = starts.size(); i-- > 0;) starts[i].first->show(starts[i].second);

    // Read at each play, so changed settings apply from the next play on.
    m_Tween->ease = m_Ease;
    m_Tween->update = m_UpdateType;
    m_Tween->unscaled = m_IgnoreTimeScale;
    m_Tween->loops = m_Loops;
    m_Tween->loopKind = m_LoopType;
    m_Tween->delay = m_Delay;
    relay(m_Tween->onStart, [](TweenSequence& of) { return &of.m_OnPlay; });
    relay(m_Tween->onUpdate, [](TweenSequence& of) { return &of.m_OnUpdate; });
    relay(m_Tween->onComplete, [](TweenSequence& of) { return &of.m_OnComplete; });
    // The component keeps ownership; the next play or `Kill` releases its hold on this sequence.
    return m_Tween;
}

void TweenSequence::Complete(bool withCallback) {
    if (m_Tween) m_Tween->complete(withCallback);
}

// Clearing the reference makes a later `Complete` do nothing.
void TweenSequence::Kill() {
    if (m_Tween) m_Tween->kill();
    m_Tween = nullptr;
}

DESCRIBE_ENUM(PlayType, None, OnCreate, OnPointerEnter, OnPointExit, OnPointDown, OnPointUp);
DESCRIBE(TweenSequence, engine::Component) {
    FIELDS(m_Sequence, m_SequenceName, m_PlayType, m_Delay, m_Ease, m_Loops, m_LoopType, m_UpdateType,
           m_IgnoreTimeScale);
    EVENTS(m_OnPlay, m_OnUpdate, m_OnComplete);
    METHODS(PlayForward, PlayReversed, Play, Complete, Kill);
}
