#pragma once

#include "engine/graphics/renderer.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"
#include "game/player/smooth_locomotion.h"

// The pointer of an eye test. While it is held, it reports the names of the boxes that its tip is in, or "empty".
class VisionStickController : public engine::Component {
public:
    std::vector<engine::Ref<Hestan::PlayerBound>> BoxBounds;
    bool IsStartCheck = false;
    engine::Ref<engine::SceneObject> targetTransform; // tip of the pointer
    float CheckInterval = 0.15f;                      // seconds between two checks
    engine::Event<const std::string&> OnCheckSuccess;

    void OnGrab(Hestan::Grabber* grabber);
    void OnRelease();

    void onCreate() override;
    void onFrame() override;

private:
    void paint(const engine::Color& color);
    double lastCheckTime = 0;
    engine::Ref<engine::Renderer> renderer;
};
