#pragma once

#include "engine/physics/collider.h"

// What a stethoscope's head hears: the sound of the part of the body that it touched first, as long as it stays there.
// When that one is left or gone, whatever the head still touches begins to sound.
class BodySound {
public:
    struct Touch {
        engine::Ref<engine::Collider> part;
        std::string event;
    };
    void touch(engine::Collider& part, const std::string& event);
    void leave(engine::Collider& part);
    void listen(engine::SceneObject& from); // each frame while somebody listens; it sounds there
    void stop();                            // it may go on when somebody listens again
    void silence();                         // until the head touches something anew
    bool isPlaying() const { return !_playingSound.empty(); }
    engine::Collider* heard() const { return _collider; }

private:
    std::vector<Touch> touches; // in the order in which they began
    engine::Ref<engine::Collider> _collider;
    std::string _playingSound; // empty while nothing plays
};
