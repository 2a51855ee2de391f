#pragma once

#include "engine/input/action.h"
#include "game/controls/input_bridge.h"

namespace Hestan {

enum class RotationMechanic { Snap, Smooth };

// Turns the player with the right stick: by a fixed angle at each push, or smoothly.
class PlayerRotation : public engine::Component {
public:
    bool AllowInput = true;
    std::vector<InputAxis> inputAxis{InputAxis::RightThumbStickAxis};
    engine::Keep<engine::InputAction> RotateAction;
    RotationMechanic RotationType = RotationMechanic::Snap;
    float SnapRotationAmount = 45; // degrees
    float SnapInputAmount = 0.75f;
    float SmoothTurnSpeed = 40; // degrees per second at full stick
    float SmoothTurnMinInput = 0.1f;
    engine::Ref<engine::SceneObject> uirobotmanager; // a menu that is hidden once the player is `dirpos` metres away
    float dirpos = 0;
    engine::Event<> beforeRotateAction; // with smooth rotation: raised in each frame with a turn
    engine::Event<> afterRotateAction;  // with smooth rotation: raised in each frame without a turn

    virtual float GetAxisInput();
    virtual void DoSnapRotation(float xInput);
    virtual bool RecentlySnapTurned();
    virtual void DoSmoothRotation(float xInput);
    void onFrame() override;
    void onDisable() override;

private:
    void turn();
    void endSmoothTurn();
    double recentSnapTurnTime = -1;
    float rotationAmount = 0, previousXInput = 0;
    bool isTurning = false; // smoothly
};

}
