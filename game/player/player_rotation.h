#pragma once

#include "engine/input/action.h"
#include "game/controls/input_bridge.h"

namespace Hestan {

enum class RotationMechanic { Snap, Smooth };

// Turns the player with the right stick: by a fixed angle at each push, or steadily.
class PlayerRotation : public engine::Component {
public:
    bool AllowInput = true;
    std::vector<InputAxis> inputAxis{InputAxis::RightThumbStickAxis};
    engine::Keep<engine::InputAction> RotateAction;
    RotationMechanic RotationType = RotationMechanic::Snap;
    float SnapRotationAmount = 45; // degrees
    float SnapInputAmount = 0.75f;
    float SmoothTurnSpeed = 40; // degrees a second at full stick
    float SmoothTurnMinInput = 0.1f;
    engine::Ref<engine::SceneObject> uirobotmanager; // a menu that goes once the player is `dirpos` metres away
    float dirpos = 0;
    engine::Event<> beforeRotateAction, afterRotateAction; // of steady turns: while turning, and while not

    virtual float GetAxisInput();
    virtual void DoSnapRotation(float xInput);
    virtual bool RecentlySnapTurned();
    virtual void DoSmoothRotation(float xInput);
    void onFrame() override;

private:
    void turn();
    double recentSnapTurnTime = -1;
    float rotationAmount = 0, previousXInput = 0;
};

}
