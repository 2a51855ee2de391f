#pragma once

#include "engine/physics/contact.h"
#include "game/grab/grabbable.h"

// Plays a sound when the prop lands on a surface, or when a hand knocks it against one.
class CollisionSound : public engine::Component {
public:
    double startTime = 0;
    engine::Ref<engine::Collider> col;
    engine::Ref<Hestan::Grabbable> grab;
    std::string DropSound = "event:/items/water_bottel/drop"; // of the bank "bank:/items/common"
    bool RecentlyPlayedSound = false;
    float LastRelativeVelocity = 0; // metres per second, of the last contact that made a sound

    void PlayBreakVoice();

    void onStart() override;
    void onContactBegin(const engine::Contact& contact) override;
    void onContactEnd(const engine::Contact& contact) override;

private:
    double lastTouch = -1; // game time at which the last contact with a surface ended
};
