#pragma once

#include "engine/animation/clip.h"
#include "engine/core/event.h"
#include "engine/scene/component.h"

#include <map>
#include <memory>

namespace engine {

class AnimatedTree;

// An item on a timeline. It plays a clip on an object, shows an object, or calls an operation.
struct TimelineItem {
    float start = 0;    // seconds
    float length = 0;   // seconds; 0: a clip plays once, and an object stays visible
    std::string object; // path below the timeline player's object, or a name in its `bindings`
    Keep<Clip> clip;
    std::string call;   // an operation of one of the object's components
    Value value;        // argument for `call`
    bool shows = false; // the object is active during this item and inactive otherwise
};
class Timeline : public Asset {
public:
    float length = 0; // seconds; 0: until the end of the last item
    bool loops = false;
    std::vector<TimelineItem> items;
    float end() const;
};

class TimelinePlayer : public Component {
public:
    TimelinePlayer();
    ~TimelinePlayer() override;

    Keep<Timeline> timeline;
    std::map<std::string, Ref<SceneObject>> bindings;
    bool playAutomatically = false;
    bool unscaled = false;
    float speed = 1;
    Event<TimelinePlayer*> onStopped; // raised by `stop`, or in the frame in which the timeline ends

    void play();                      // plays from the current time, or from the start if it has ended
    void pause() { playing = false; } // pauses without raising `onStopped`
    void stop();                      // stops and returns to the start
    // Takes effect in the next frame, or with `evaluate`.
    void setTime(float seconds) { now = seconds, isOver = false; }
    float time() const { return float(now); }
    void evaluate(); // applies the current time immediately, without calling operations
    void advance(float seconds);
    bool isPlaying() const { return playing; }

    void onCreate() override;
    void onStart() override;
    void onDisable() override { stop(); }
    void onAnimate(bool inStep);

private:
    SceneObject* find(const std::string& name) const;
    void callFrom(double before, double after);
    AnimatedTree& treeOf(SceneObject& object);

    double now = 0;
    bool playing = false, isOver = false; // `isOver`: it has reached its end
    std::vector<std::pair<Ref<SceneObject>, std::unique_ptr<AnimatedTree>>> trees;
};

}
