#pragma once

#include "game/hands/character_ik.h"
#include "game/player/player_controller.h"

namespace Hestan {

// On the player's avatar: scales the avatar, its IK and the player's rig together, smoothed over a few frames.
class PlayerScale : public HestanIKPlayerScale {
public:
    float standBodyHeight = 1.8f;            // metres, at scale 1
    bool onGroundSafe = true;                // false after a teleport; nothing reads it yet
    bool updatePlayerScaleNextFrame = false; // true while the new scale waits for a rig above the avatar
    engine::Vector3 stageOffset{0};          // position of the avatar, multiplied by its scale
    bool resetPosition = true;               // false: neither place the avatar nor smooth its scale
    float ikScaleMlp = 1;
    int SmoothGroupSize = 5; // frames
    float scaleResult = 1, rootScale = 1;
    std::vector<float> smoothScaleList; // oldest first

    void SetScaleMulp(float bodyScale);
    void UpdateIKSolverScale(float ikscale);
    void UpdatePlayerHeight(bool isRequested);
    void ScaleRoot() override;
    float GetScaleMlp(float /*currentHeight*/) const { return scaleMlp; }

    void onCreate() override;
    void onAfterFrame() override;

private:
    HestanPlayerController* rig() const { return object().inParents<HestanPlayerController>(); }
    void updateRig(HestanPlayerController& rig);
    void onTeleported() { onGroundSafe = false; }
};

}
