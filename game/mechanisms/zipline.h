#pragma once

#include "engine/audio/source.h"
#include "game/grab/grabbable_events.h"

namespace Hestan {

// A trolley that runs along a line while its trigger or a button is held.
class Zipline : public GrabbableEvents {
public:
    engine::Ref<engine::SceneObject> ZiplineStart, ZiplineEnd;
    float ZiplineSpeed = 1;        // metres per second; without `UseLinearMovement`, smoothing rate per second
    bool UseLinearMovement = true; // false: the trolley slows down towards the end
    void OnTrigger(float triggerValue) override;
    void OnButton1() override;
    void OnButton2() override;
    void onStart() override;
    void onFrame() override;

private:
    void moveTowards(engine::SceneObject* end, bool forwards);
    double lastMoveTime = -1;
    bool movingForward = true;
    engine::Ref<engine::AudioSource> audioSource;
};

}
