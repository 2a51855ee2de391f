#include "engine/animation/tween.h"

#include "engine/animation/numbers.h"
#include "engine/scene/world.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace engine {

// Advances all tweens of a world, each in its stage.
class TweenRunner {
public:
    explicit TweenRunner(World& world) : world(world) {
        auto runs = [this](Stage stage, TweenUpdate update) { this->world.at(stage, [this, update] { run(update); }); };
        runs(Stage::Tweens, TweenUpdate::Frame);
        runs(Stage::AfterFrame, TweenUpdate::AfterFrame);
        runs(Stage::StepStart, TweenUpdate::Step);
    }
    void add(Tween& tween) {
        if (std::exchange(tween.listed, true)) return;
        tweens.push_back(&tween);
    }
    void killAll(const Object& target, bool complete) {
        for (auto& tween : std::vector<Keep<Tween>>(tweens))
            if (tween && !tween->owned && tween->target == &target) tween->kill(complete);
    }

private:
    void run(TweenUpdate update) {
        const Clock& clock = world.clock;
        // Tweens that are created during this loop start in the next run.
        for (size_t i = 0, count = tweens.size(); i < count; ++i) {
            Keep<Tween> tween = tweens[i];
            if (!tween || tween->ended || tween->owned || tween->update != update) continue;
            float scaled = update == TweenUpdate::Step ? clock.step : clock.frameTime;
            float real = update == TweenUpdate::Step ? clock.step : clock.unscaledFrameTime;
            if (!guarded("a tween", [&] { tween->advance(tween->unscaled ? real : scaled); })) tween->ended = true;
        }
        std::erase_if(tweens, [](Keep<Tween>& tween) {
            if (!tween) return true; // destroyed by a script
            bool gone = tween->ended || tween->owned;
            if (gone) tween->listed = false;
            return gone;
        });
    }
    World& world;
    std::vector<Keep<Tween>> tweens;
};

template <class T> static Keep<T> started(Keep<T> tween) {
    World::current().part<TweenRunner>().add(*tween);
    return tween;
}

// --- one tween

float Tween::duration() const {
    return loops < 0 ? std::numeric_limits<float>::infinity()
                     : const_cast<Tween*>(this)->loopLength() * float(std::max(loops, 1));
}
float Tween::elapsed() const { return std::min(float(std::max(0.0, playedTime - delay)), duration()); }

void Tween::advance(float seconds) {
    if (ended || paused) return;
    if (isOrphan()) {
        ended = true;
        return;
    }
    goTo(playedTime + seconds, true);
    if (completed) ended = true;
}
void Tween::kill(bool completeFirst) {
    if (completeFirst) complete();
    ended = true;
}
void Tween::complete(bool withCallbacks) {
    if (ended || completed || isOrphan()) return; // a listener of `onUpdate` may call this again
    bool isEndless = loops < 0;
    if (isEndless) loops = shownLoop + 1;
    goTo(delay + double(duration()), withCallbacks);
    if (isEndless) loops = -1; // for `restart`
    if (completed) ended = true;
}
void Tween::restart() {
    ++restarts;
    ended = paused = false;
    if (begun) goTo(0, false);
    playedTime = 0;
    if (!owned) World::current().part<TweenRunner>().add(*this);
}

// The eased progress at a time within a loop, from 0 to 1.
float Tween::fraction(int loop, double at) {
    float length = loopLength(), t = length > 0 ? clamp01(float(at / length)) : 1;
    if (loopKind == LoopKind::BackAndForth && loop % 2) t = 1 - t;
    return curve.keys.empty() ? eased(ease, t) : curve.evaluate(t);
}
void Tween::showLoop(int loop, double from, double to, bool callbacks) {
    float offset = loopKind == LoopKind::Incremental ? float(loop) : 0;
    show(fraction(loop, from), fraction(loop, to),
         offset + sequenceOffset * (loopKind == LoopKind::Incremental ? float(std::max(loops, 1)) : 1), callbacks);
}

void Tween::goTo(double to, bool callbacks) {
    int mine = restarts;
    auto isOff = [&] { return ended || restarts != mine; };
    playedTime = to;
    if (!begun) {
        if (to < delay) return;
        begun = true;
        begin();
        if (callbacks) onStart.raise();
        if (isOff()) return;
    }
    double length = loopLength(), at = std::max(0.0, to - delay);
    bool isOver = loops >= 0 && at >= length * std::max(loops, 1) - 1e-6;
    int loop = 0;
    if (isOver || length <= 0) { // without a length, all loops are over immediately
        isOver = true;
        loop = std::max(loops, 1) - 1;
        at = length;
    } else {
        loop = int(std::min(at / length, 2e9));
        at -= loop * length;
    }
    if (std::abs(loop - shownLoop) > 100) { // skip loops in between after a long frame, or if they are very short
        shownLoop = loop;
        shownAt = 0;
    }
    while (shownLoop < loop && !ended) {
        showLoop(shownLoop, shownAt, length, callbacks);
        if (isOff()) return;
        ++shownLoop;
        if (loopKind != LoopKind::BackAndForth) showLoop(shownLoop, length, 0, false);
        shownAt = 0;
    }
    while (shownLoop > loop) {
        showLoop(shownLoop, shownAt, 0, false);
        --shownLoop;
        if (loopKind != LoopKind::BackAndForth) showLoop(shownLoop, 0, length, false);
        shownAt = length;
    }
    if (ended) return;
    showLoop(loop, shownAt, at, callbacks);
    if (restarts != mine) return;
    shownAt = at;
    bool wasCompleted = std::exchange(completed, isOver);
    if (!callbacks || wasCompleted) return;
    onUpdate.raise();
    if (isOver && !isOff()) onComplete.raise();
}

// --- numbers

float ValueTween::loopLength() {
    if (begun) return seconds;
    if (!speedBased) return length;
    Vector4 first = from ? *from : get(), last = relative ? first + to : to;
    float far = distance ? distance(first, last) : glm::length(last - first);
    return length > 0 ? far / length : 0;
}

void ValueTween::begin() {
    begun = false;
    seconds = std::max(0.0f, loopLength());
    begun = true;
    start = from ? *from : get();
    change = relative ? to : to - start;
}

void ValueTween::show(float, float after, float offset, bool) {
    if (target.identityOrNull() && !target) return;
    Vector4 value = start + change * (after + offset);
    if (snapping)
        for (int i = 0; i < 4; ++i) value[i] = float(roundEven(double(value[i])));
    set(value);
}

// --- sequences

void Sequence::add(double at, Keep<Tween> tween) {
    if (!tween || tween == this) throw Error("a sequence can only contain other tweens");
    tween->owned = true;
    if (tween->loops < 0) tween->loops = 1; // the tweens after an endless one would never start
    lastAt = at;
    length = std::max(length, at + tween->delay + tween->duration());
    auto place =
        std::upper_bound(parts.begin(), parts.end(), at, [](double time, const Part& part) { return time < part.at; });
    parts.insert(place, {at, std::move(tween), nullptr});
}
Sequence& Sequence::append(Keep<Tween> tween) { return add(length, std::move(tween)), *this; }
Sequence& Sequence::join(Keep<Tween> tween) { return add(lastAt, std::move(tween)), *this; }
Sequence& Sequence::insert(float at, Keep<Tween> tween) { return add(std::max(0.0f, at), std::move(tween)), *this; }
Sequence& Sequence::appendInterval(float seconds) {
    lastAt = length;
    length += std::max(0.0f, seconds);
    return *this;
}
Sequence& Sequence::appendCall(std::function<void()> call) { return insertCall(float(length), std::move(call)); }
Sequence& Sequence::insertCall(float at, std::function<void()> call) {
    at = std::max(0.0f, at);
    length = std::max(length, double(at));
    auto place =
        std::upper_bound(parts.begin(), parts.end(), at, [](double time, const Part& part) { return time < part.at; });
    parts.insert(place, {at, nullptr, std::move(call)});
    return *this;
}

// True if the targets of all its tweens are destroyed.
bool Sequence::isOrphan() const {
    if (Tween::isOrphan()) return true;
    bool any = false;
    for (const Part& part : parts) {
        if (!part.tween) continue;
        if (!part.tween->isOrphan()) return false;
        any = true;
    }
    return any;
}

void Sequence::show(float before, float after, float offset, bool callbacks) {
    // In double precision, because the last tween of a long sequence would otherwise miss its end.
    double now = clamp01(after) * length;
    auto visit = [&, mine = restarts](Part& part) {
        if (ended || restarts != mine) return;
        if (part.call) {
            bool passed = now >= part.at && (after > 0 || before <= after);
            if (std::exchange(part.passed, passed) != passed && callbacks) guarded("a sequence's call", part.call);
            return;
        }
        if (!part.tween) return; // destroyed by a script
        Tween& tween = *part.tween;
        // A tween that has ended, or is back at its start, doesn't write its value, because other tweens on this
        // timeline may change the same object.
        bool rests =
            now < part.at ? tween.playedTime <= 0 : tween.completed && now >= part.at + tween.delay + tween.duration();
        if (rests || tween.ended || tween.isOrphan()) return;
        tween.sequenceOffset = offset;
        tween.goTo(std::max(0.0, now - part.at), callbacks);
    };
    if (after >= before) {
        for (size_t i = 0; i < parts.size(); ++i) visit(parts[i]);
    } else {
        for (size_t i = parts.size(); i-- > 0;) visit(parts[i]);
    }
}

// --- common tweens

namespace tweens {

Keep<ValueTween> vector(ValueTween::Getter get, ValueTween::Setter set, Vector4 to, float seconds) {
    return started(make<ValueTween>(std::move(get), std::move(set), to, seconds));
}
Keep<ValueTween> value(std::function<float()> get, std::function<void(float)> set, float to, float seconds) {
    return vector([get = std::move(get)] { return Vector4(get(), 0, 0, 0); },
                  [set = std::move(set)](const Vector4& v) { set(v.x); }, Vector4(to, 0, 0, 0), seconds);
}
Keep<ValueTween> field(Object& object, const std::string& name, const Value& to, float seconds) {
    const Field* field = classOf(object).field(name);
    if (!field || !numberCount(field->type->kind) || !field->canWrite)
        throw Error("{0} has no {1} that could be tweened", classOf(object).name, name);
    Ref<Object> self = object;
    auto tween = vector([=] { return toNumbers(field->read(self.get(), self)); },
                        [=](const Vector4& v) { field->write(self.get(), fromNumbers(v, field->type->kind)); },
                        toNumbers(to), seconds);
    tween->target = object;
    return tween;
}

static Keep<ValueTween> place(SceneObject& object, Vector3 to, float seconds, Vector3 (*get)(SceneObject&),
                              void (*set)(SceneObject&, const Vector3&)) {
    Ref<SceneObject> self = object;
    auto tween = vector([=] { return Vector4(get(*self), 0); }, [=](const Vector4& v) { set(*self, Vector3(v)); },
                        Vector4(to, 0), seconds);
    tween->target = object;
    return tween;
}
Keep<ValueTween> position(SceneObject& object, Vector3 to, float seconds) {
    return place(
        object, to, seconds, [](SceneObject& o) { return o.position(); },
        [](SceneObject& o, const Vector3& v) { o.setPosition(v); });
}
Keep<ValueTween> localPosition(SceneObject& object, Vector3 to, float seconds) {
    return place(
        object, to, seconds, [](SceneObject& o) { return o.localPosition(); },
        [](SceneObject& o, const Vector3& v) { o.setLocalPosition(v); });
}
Keep<ValueTween> localScale(SceneObject& object, Vector3 to, float seconds) {
    return place(
        object, to, seconds, [](SceneObject& o) { return o.localScale(); },
        [](SceneObject& o, const Vector3& v) { o.setLocalScale(v); });
}
Keep<ValueTween> angles(SceneObject& object, Vector3 to, float seconds) {
    return place(
        object, to, seconds, [](SceneObject& o) { return o.eulerAngles(); },
        [](SceneObject& o, const Vector3& v) { o.setEulerAngles(v); });
}
Keep<ValueTween> localAngles(SceneObject& object, Vector3 to, float seconds) {
    return place(
        object, to, seconds, [](SceneObject& o) { return o.localEulerAngles(); },
        [](SceneObject& o, const Vector3& v) { o.setLocalEulerAngles(v); });
}

// Creates a tween for values that can't be interpolated as plain numbers. `show` receives the start value and the
// progress from 0 to 1.
template <class T, class Get, class Show>
static Keep<ValueTween> progress(SceneObject& object, float seconds, Get get, Show show) {
    Ref<SceneObject> self = object;
    auto first = std::make_shared<T>();
    auto tween = vector([=] { return *first = get(*self), Vector4(0); },
                        [=](const Vector4& v) { show(*self, *first, v.x); }, Vector4(1, 0, 0, 0), seconds);
    tween->target = object;
    return tween;
}
Keep<ValueTween> rotation(SceneObject& object, const Quaternion& to, float seconds) {
    return progress<Quaternion>(
        object, seconds, [](SceneObject& o) { return o.rotation(); },
        [to](SceneObject& o, const Quaternion& from, float t) { o.setRotation(slerpUnclamped(from, to, t)); });
}
Keep<ValueTween> localRotation(SceneObject& object, const Quaternion& to, float seconds) {
    return progress<Quaternion>(
        object, seconds, [](SceneObject& o) { return o.localRotation(); },
        [to](SceneObject& o, const Quaternion& from, float t) { o.setLocalRotation(slerpUnclamped(from, to, t)); });
}
Keep<Tween> jump(SceneObject& object, Vector3 to, float height, int jumps, float seconds) {
    return progress<Vector3>(
        object, seconds, [](SceneObject& o) { return o.position(); },
        [=](SceneObject& o, const Vector3& from, float t) {
            float arc = t * float(std::max(jumps, 1));
            arc -= std::floor(arc);
            o.setPosition(lerpUnclamped(from, to, t) + up * (4 * height * arc * (1 - arc)));
        });
}

Keep<Sequence> sequence() { return started(make<Sequence>()); }
Keep<Tween> call(float afterSeconds, std::function<void()> call, bool unscaled) {
    auto made = sequence();
    made->appendInterval(afterSeconds).appendCall(std::move(call));
    made->unscaled = unscaled;
    return made;
}
void killAll(const Object& target, bool complete) { World::current().part<TweenRunner>().killAll(target, complete); }

}

}

DESCRIBE_ENUM(engine::LoopKind, Restart, BackAndForth, Incremental);
DESCRIBE_ENUM(engine::TweenUpdate, Frame, AfterFrame, Step, Manual);
DESCRIBE(engine::Tween, engine::Object) {
    FIELDS(ease, curve, delay, loops, loopKind, update, unscaled, target);
    event<&Self::onStart>("OnStart");
    event<&Self::onUpdate>("OnUpdate");
    event<&Self::onComplete>("OnComplete");
    method<&Self::play>("Play");
    method<&Self::pause>("Pause");
    method<&Self::kill>("Kill").defaults(false);
    method<&Self::complete>("Complete").defaults(true);
    method<&Self::restart>("Restart");
    method<&Self::advance>("Advance");
    method<&Self::isActive>("IsActive");
    method<&Self::isPlaying>("IsPlaying");
    method<&Self::elapsed>("Elapsed");
    method<&Self::duration>("Duration");
    // Functions with which scripts start tweens: engine.Tween.Move(tray, shelf, 0.25)
    method<&engine::tweens::value>("Value");
    method<&engine::tweens::field>("Field");
    method<&engine::tweens::position>("Move");
    method<&engine::tweens::localPosition>("LocalMove");
    method<&engine::tweens::localScale>("Scale");
    method<&engine::tweens::rotation>("Rotate");
    method<&engine::tweens::localRotation>("LocalRotate");
    method<&engine::tweens::angles>("Angles");
    method<&engine::tweens::localAngles>("LocalAngles");
    method<&engine::tweens::jump>("Jump");
    method<&engine::tweens::sequence>("Sequence");
    method<&engine::tweens::call>("Call").defaults(false);
    method<&engine::tweens::killAll>("KillAll").defaults(false);
}
DESCRIBE(engine::ValueTween, engine::Tween) { FIELDS(to, length, speedBased, relative, snapping, from); }
DESCRIBE(engine::Sequence, engine::Tween) {
    method<&Self::append>("Append");
    method<&Self::join>("Join");
    method<&Self::insert>("Insert");
    method<&Self::appendInterval>("AppendInterval");
    method<&Self::appendCall>("AppendCall");
    method<&Self::insertCall>("InsertCall");
}
