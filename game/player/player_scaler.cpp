/*
 * Scales a list of objects with the right stick or the keys H (smaller) and J (larger), by 1 per
 * second and within 0.1 to 2. If both keys are held, shrinking wins.
 */
#include "game/player/player_scaler.h"

#include "engine/input/input.h"
#include "game/controls/input_bridge.h"

using namespace engine;

namespace Hestan {

void PlayerScaler::onFrame() {
    float stick = InputBridge::Instance().RightThumbstickAxis.y, passed = world().clock.frameTime;
    auto& keys = world().part<Input>().keys;
    if (stick < -0.5f || keys.isHeld(Key::H)) Scale -= passed;
    else if (stick > 0.5f || keys.isHeld(Key::J)) Scale += passed;
    Scale = clamp(Scale, 0.1f, 2);
    for (auto& scaled : ScaleObjects)
        if (scaled) scaled->setLocalScale(Vector3(Scale));
}

}

DESCRIBE(Hestan::PlayerScaler, Component) { FIELDS(ScaleObjects, Scale, scaleSpeed); }
