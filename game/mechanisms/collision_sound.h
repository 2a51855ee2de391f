#pragma once

#include "engine/physics/contact.h"
#include "game/grab/grabbable.h"

// A prop that knocks where it lands, or where a hand bumps it against something.
class CollisionSound : public engine::Component {
public:
    double startTime = 0;
    engine::Ref<engine::Collider> col;
    engine::Ref<Hestan::Grabbable> grab;
    bool RecentlyPlayedSound = false;
    float LastRelativeVelocity = 0; // metres a second, of the last contact that was heard

    void PlayBreakVoice();

    void onStart() override;
    void onContactBegin(const engine::Contact& contact) override;
    void onContactEnd(const engine::Contact& contact) override;

private:
    double lastTouch = -1; // a held thing that leans on a wall leaves it and comes back all the time
};
