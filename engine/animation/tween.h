#pragma once

#include "engine/animation/easing.h"
#include "engine/core/event.h"
#include "engine/core/maths.h"
#include "engine/reflect/value.h"

#include <functional>
#include <optional>

namespace engine {

class SceneObject;
class Sequence;

enum class LoopKind { Restart, BackAndForth, Incremental };
enum class TweenUpdate { Frame, AfterFrame, Step, Manual };

// Moves a value from where it is to somewhere else, in its own time:
//
//     auto flight = tweens::position(tray, shelf, 0.25f);
//     flight->ease = Ease::InOutQuad;
//     flight->onComplete.add(*this, &Porter::Arrived);
//
// It starts with the next tween stage, so its settings may follow its making. It ends by itself, and without a word
// when its target is destroyed; the handle may outlive it.
class Tween : public Counted {
public:
    // --- settings, until it starts
    Ease ease = Ease::OutQuad;
    Curve curve;     // in place of `ease` when it has keys
    float delay = 0; // seconds, once
    int loops = 1;   // below 0: for ever
    LoopKind loopKind = LoopKind::Restart;
    TweenUpdate update = TweenUpdate::Frame;
    bool unscaled = false; // does not follow the time scale
    Ref<Object> target;    // it ends with this one

    Event<> onStart, onUpdate, onComplete;

    void play() { paused = false; }
    void pause() { paused = true; }
    void kill(bool complete = false);         // stays where it is, or jumps to its end first
    void complete(bool withCallbacks = true); // jumps to the end and ends; an endless one ends its present loop
    void restart();                           // from the start, also after its end
    void advance(float seconds);              // the only thing that moves one with manual update

    bool isActive() const { return !ended; } // neither complete nor killed
    bool isPlaying() const { return !ended && !paused; }
    float elapsed() const;  // seconds without the delay, all loops counted
    float duration() const; // of all loops; infinite for an endless one
    virtual float loopLength() = 0;

protected:
    friend class Sequence;
    friend class TweenRunner;
    Tween() = default;
    virtual void begin() {} // takes the start values
    // Fractions of one loop, eased; `offset` is how often the whole change was made before.
    virtual void show(float before, float after, float offset, bool callbacks) = 0;
    virtual bool isOrphan() const { return target.lifeOrNone() && !target; }
    void goTo(double position, bool callbacks);

    bool begun = false, ended = false;
    int restarts = 0; // whoever was moving it then has nothing more to do

private:
    float fraction(int loop, double at);
    void showLoop(int loop, double from, double to, bool callbacks);

    double position = 0; // seconds since it was started, the delay counted
    bool paused = false, completed = false, listed = false;
    bool owned = false; // by a sequence, which moves it
    float outer = 0;    // the offset that its sequence gives it
    int shownLoop = 0;
    double shownAt = 0;
};

// What a tween does with numbers: read once at its start, written each time.
class ValueTween : public Tween {
public:
    using Getter = std::function<Vector4()>;
    using Setter = std::function<void(const Vector4&)>;
    ValueTween(Getter get, Setter set, Vector4 to, float duration)
        : to(to), length(duration), get(std::move(get)), set(std::move(set)) {}

    Vector4 to{0};
    float length = 1; // seconds; units a second when `speedBased`
    bool speedBased = false;
    bool relative = false;                                         // `to` counts from the value at the start
    bool snapping = false;                                         // whole numbers only
    std::optional<Vector4> from;                                   // in place of the value at the start
    std::function<float(const Vector4&, const Vector4&)> distance; // for `speedBased`, when it is not the plain one

    float loopLength() override;

protected:
    void begin() override;
    void show(float before, float after, float offset, bool callbacks) override;

    Getter get;
    Setter set;
    Vector4 start{0}, change{0};
    float seconds = 0;
};

// Several tweens, pauses and calls on one time line, which may have an ease, loops and a delay of its own.
class Sequence : public Tween {
public:
    Sequence() { ease = Ease::Linear; }

    Sequence& append(Keep<Tween> tween); // after all that was added before
    Sequence& join(Keep<Tween> tween);   // together with the one that was added last
    Sequence& insert(float at, Keep<Tween> tween);
    Sequence& appendInterval(float seconds);
    Sequence& appendCall(std::function<void()> call);
    Sequence& insertCall(float at, std::function<void()> call);

    float loopLength() override { return length; }

protected:
    void show(float before, float after, float offset, bool callbacks) override;
    bool isOrphan() const override;

private:
    struct Part {
        float at = 0;
        Keep<Tween> tween;
        std::function<void()> call;
        bool passed = false;
    };
    void add(float at, Keep<Tween> tween);
    std::vector<Part> parts; // by time
    float length = 0, lastAt = 0;
};

// They run from the next tween stage on.
namespace tweens {

Keep<ValueTween> value(std::function<float()> get, std::function<void(float)> set, float to, float seconds);
Keep<ValueTween> vector(ValueTween::Getter get, ValueTween::Setter set, Vector4 to, float seconds);
// A described field of any object: a number, a vector, a colour, a whole number.
Keep<ValueTween> field(Object& object, const std::string& name, const Value& to, float seconds);

Keep<ValueTween> position(SceneObject& object, Vector3 to, float seconds);
Keep<ValueTween> localPosition(SceneObject& object, Vector3 to, float seconds);
Keep<ValueTween> localScale(SceneObject& object, Vector3 to, float seconds);
Keep<ValueTween> rotation(SceneObject& object, const Quaternion& to, float seconds); // the shortest way
Keep<ValueTween> localRotation(SceneObject& object, const Quaternion& to, float seconds);
Keep<ValueTween> angles(SceneObject& object, Vector3 degrees, float seconds); // Euler angles as they are, also past 360
Keep<ValueTween> localAngles(SceneObject& object, Vector3 degrees, float seconds);
// In so many arcs of that height.
Keep<Tween> jump(SceneObject& object, Vector3 to, float height, int jumps, float seconds);

Keep<Sequence> sequence();
Keep<Tween> call(float afterSeconds, std::function<void()> call, bool unscaled = false);

void killAll(const Object& target, bool complete = false); // those bound to it

}

}
