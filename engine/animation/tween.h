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

// Changes a value gradually to a target value. Scripts write `engine.Tween.Move(tray, place, 0.25).ease =
// engine.Ease.InOutQuad`, C++ code `tweens::position(tray, place, 0.25f)->ease = Ease::InOutQuad`.
//
// A tween starts in the next tween stage, so settings can be changed after its creation. When its target is destroyed,
// it ends without raising an event. References to an ended tween stay valid.
class Tween : public Counted {
public:
    // --- settings, which can be changed until it starts
    Ease ease = Ease::OutQuad;
    Curve curve;     // replaces `ease` if it has keys
    float delay = 0; // seconds before the first loop
    int loops = 1;   // below 0: endless
    LoopKind loopKind = LoopKind::Restart;
    TweenUpdate update = TweenUpdate::Frame;
    bool unscaled = false; // ignores the time scale
    Ref<Object> target;    // the tween ends when this object is destroyed

    Event<> onStart, onUpdate, onComplete;

    void play() { paused = false; }
    void pause() { paused = true; }
    void kill(bool complete = false); // ends the tween; its value stays as it is, or jumps to the end if `complete`
    void complete(bool withCallbacks = true); // jumps to the end, or to the end of the current loop if endless
    void restart();                           // plays from the start, also after its end
    void advance(float seconds);              // needed for tweens with `TweenUpdate::Manual`

    bool isActive() const { return !ended; } // neither completed nor killed
    bool isPlaying() const { return !ended && !paused; }
    float elapsed() const;  // seconds over all loops, without the delay
    float duration() const; // seconds over all loops; infinite if endless
    virtual float loopLength() = 0;

protected:
    friend class Sequence;
    friend class TweenRunner;
    Tween() = default;
    virtual void begin() {} // reads the start values
    // Applies the change between two eased fractions of a loop. `offset` is the number of finished incremental loops;
    // each has added the whole change to the value.
    virtual void show(float before, float after, float offset, bool callbacks) = 0;
    virtual bool isOrphan() const { return target.identityOrNull() && !target; }
    void goTo(double time, bool callbacks);

    bool begun = false, ended = false;
    int restarts = 0; // lets a running `goTo` detect that a callback has restarted the tween

private:
    float fraction(int loop, double at);
    void showLoop(int loop, double from, double to, bool callbacks);

    double playedTime = 0; // seconds since the start, including the delay
    bool paused = false, completed = false, listed = false;
    bool owned = false;       // true if a sequence contains and advances it
    float sequenceOffset = 0; // the `offset` of the sequence that contains it
    int shownLoop = 0;
    double shownAt = 0;
};

// A tween of up to four numbers. It reads the value at its start and writes it in each update.
class ValueTween : public Tween {
public:
    using Getter = std::function<Vector4()>;
    using Setter = std::function<void(const Vector4&)>;
    ValueTween(Getter get, Setter set, Vector4 to, float duration)
        : to(to), length(duration), get(std::move(get)), set(std::move(set)) {}

    Vector4 to{0};
    float length = 1; // seconds, or units per second if `speedBased`
    bool speedBased = false;
    bool relative = false;       // `to` is relative to the start value
    bool snapping = false;       // rounds to whole numbers
    std::optional<Vector4> from; // replaces the start value
    // The distance between two values, for `speedBased`; by default the length of their difference.
    std::function<float(const Vector4&, const Vector4&)> distance;

    float loopLength() override;

protected:
    void begin() override;
    void show(float before, float after, float offset, bool callbacks) override;

    Getter get;
    Setter set;
    Vector4 start{0}, change{0};
    float seconds = 0;
};

// Tweens, pauses and calls on one timeline, which can have its own ease, loops and delay.
class Sequence : public Tween {
public:
    Sequence() { ease = Ease::Linear; }

    Sequence& append(Keep<Tween> tween); // adds a tween after everything added so far
    Sequence& join(Keep<Tween> tween);   // adds a tween that starts together with the last one
    Sequence& insert(float at, Keep<Tween> tween);
    Sequence& appendInterval(float seconds);
    Sequence& appendCall(std::function<void()> call);
    Sequence& insertCall(float at, std::function<void()> call);

    float loopLength() override { return float(length); }

protected:
    void show(float before, float after, float offset, bool callbacks) override;
    bool isOrphan() const override;

private:
    struct Part {
        double at = 0;
        Keep<Tween> tween;
        std::function<void()> call;
        bool passed = false;
    };
    void add(double at, Keep<Tween> tween);
    std::vector<Part> parts; // sorted by time
    double length = 0, lastAt = 0;
};

// These functions create tweens, which start in the next tween stage.
namespace tweens {

Keep<ValueTween> value(std::function<float()> get, std::function<void(float)> set, float to, float seconds);
Keep<ValueTween> vector(ValueTween::Getter get, ValueTween::Setter set, Vector4 to, float seconds);
// Changes a described field of any object: a number, a vector or a colour.
Keep<ValueTween> field(Object& object, const std::string& name, const Value& to, float seconds);

Keep<ValueTween> position(SceneObject& object, Vector3 to, float seconds);
Keep<ValueTween> localPosition(SceneObject& object, Vector3 to, float seconds);
Keep<ValueTween> localScale(SceneObject& object, Vector3 to, float seconds);
Keep<ValueTween> rotation(SceneObject& object, const Quaternion& to, float seconds); // along the shortest path
Keep<ValueTween> localRotation(SceneObject& object, const Quaternion& to, float seconds);
// Euler angles, which may exceed 360 degrees to turn further than once round.
Keep<ValueTween> angles(SceneObject& object, Vector3 degrees, float seconds);
Keep<ValueTween> localAngles(SceneObject& object, Vector3 degrees, float seconds);
// Moves an object in a number of jumps with this height.
Keep<Tween> jump(SceneObject& object, Vector3 to, float height, int jumps, float seconds);

Keep<Sequence> sequence();
Keep<Tween> call(float afterSeconds, std::function<void()> call, bool unscaled = false);

// Ends all tweens with this target, except those in sequences.
void killAll(const Object& target, bool complete = false);

}

}
