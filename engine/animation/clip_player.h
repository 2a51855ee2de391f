#pragma once

#include "engine/animation/clip.h"
#include "engine/core/event.h"
#include "engine/scene/component.h"

#include <map>
#include <memory>

namespace engine {

class AnimatedTree;

// Plays clips by name, without a state machine.
class ClipPlayer : public Component {
public:
    enum class CullingMode { AlwaysAnimate, BasedOnRenderers };

    ClipPlayer();
    ~ClipPlayer() override;

    Keep<Clip> clip; // the default clip
    std::vector<Keep<Clip>> clips;
    bool playAutomatically = true;
    float speed = 1;
    CullingMode cullingMode = CullingMode::AlwaysAnimate;

    void addClip(Clip& clip, const std::string& name);
    Clip* find(const std::string& name) const;
    // Plays a clip, `clip` by default, and stops all others. Returns false if there is no such clip.
    bool play(const std::string& name = {});
    bool crossFade(const std::string& name, float seconds = 0.3f);
    void stop();
    bool isPlaying(const std::string& name = {}) const;
    float time() const; // seconds, in the clip that was started last
    void advance(float seconds);

    void onCreate() override;
    void onStart() override;
    void onAnimate(bool inStep);

private:
    struct Playing {
        Keep<Clip> clip;
        double time = 0;           // seconds
        float fade = 0, faded = 0; // duration of the fade-in, and how much of it has passed; seconds
    };
    bool isOver(const Playing& one) const;
    std::map<std::string, Keep<Clip>> named;
    std::vector<Playing> playing; // newest last
    std::unique_ptr<AnimatedTree> tree;
};

}
