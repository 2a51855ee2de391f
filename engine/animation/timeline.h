#pragma once

#include "engine/animation/clip.h"
#include "engine/core/event.h"
#include "engine/scene/component.h"

#include <map>
#include <memory>

namespace engine {

class AnimatedTree;

// One thing that happens on a time line: a clip on an object, an object that is shown, a call.
struct TimelineItem {
    float start = 0, length = 0; // seconds; without a length a clip plays once, and an object stays shown
    std::string object;          // its path below the player's object, or a name in the player's `bindings`
    Keep<Clip> clip;
    std::string call;   // an operation of one of the object's components
    Value value;        // for it
    bool shows = false; // the object is active exactly while a showing item lasts
};
class Timeline : public Asset {
public:
    float length = 0; // 0: up to the end of the last item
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
    Event<TimelinePlayer*> onStopped; // inside the call that stops it, or in the frame in which it ends

    void play();                      // from the present time, or from the start after its end
    void pause() { playing = false; } // without a notice
    void stop();                      // and back to the start
    void setTime(float seconds) { now = seconds, isOver = false; } // shows with the next frame, or with `evaluate`
    float time() const { return float(now); }
    void evaluate(); // shows the present time at once, without calls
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
    bool playing = false, isOver = false; // it ran to its end
    std::vector<std::pair<Ref<SceneObject>, std::unique_ptr<AnimatedTree>>> trees;
};

}
