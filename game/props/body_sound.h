#pragma once

#include "engine/physics/collider.h"

// Plays the sound of the body part that a stethoscope's head touches. If it touches several parts, the first one plays
// until the head leaves it, then the next.
class BodySound {
public:
    struct Touch {
        engine::Ref<engine::Collider> part;
        std::string event;
    };
    void touch(engine::Collider& part, const std::string& event);
    void leave(engine::Collider& part);
    // Call each frame while the stethoscope is in use; the sound plays at `from`.
    void listen(engine::SceneObject& from);
    void stop();    // the next `listen` starts the sound again
    void silence(); // nothing plays until the head touches a part again
    bool isPlaying() const { return !playingSound.empty(); }
    engine::Collider* heard() const { return heardPart; }

private:
    std::vector<Touch> touches; // oldest first
    engine::Ref<engine::Collider> heardPart;
    std::string playingSound; // empty while nothing plays
};
