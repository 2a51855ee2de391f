#pragma once

#include "game/hands/character_ik.h"
#include "game/player/player_controller.h"

namespace Hestan {

// On the player's shown body: ties its size, that of its solver and that of the player's rig together. A change takes a
// few frames.
class PlayerScale : public HestanIKPlayerScale {
public:
    float standBodyHeight = 1.8f; // metres, at scale 1
    bool onGroundSafe = true;
    bool updatePlayerScaleNextFrame = false; // there was no rig above when the scale was set
    engine::Vector3 stageOffset{0};          // of the body, times its scale
    bool resetPosition = true;               // else it is neither placed nor smoothed
    float ikScaleMlp = 1;
    int SmoothGroupSize = 5; // frames
    float scaleResult = 1, rootScale = 1;
    std::vector<float> smoothScaleList; // oldest first

    void SetScaleMulp(float bodyScale);
    void UpdateIKSolverScale(float ikscale);
    void UpdatePlayerHeight(bool isAsked);
    void ScaleRoot() override;
    float GetScaleMlp(float /*currentHeight*/) const { return scaleMlp; }

    void onCreate() override;
    void onAfterFrame() override;

private:
    HestanPlayerController* rig() const { return object().inParents<HestanPlayerController>(); }
    void tell(HestanPlayerController& rig);
    void onTeleported() { onGroundSafe = false; }
};

}
