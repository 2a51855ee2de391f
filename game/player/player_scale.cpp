/*
 * Applies a body scale to the avatar, its IK and the player's rig. `SetScaleMulp` stores the scale
 * and passes it on at once, or sets a flag so that `onAfterFrame` retries until it finds a rig
 * above the avatar. `onAfterFrame` also places the avatar and gives the root bone the mean of the
 * recent scales.
 */
#include "game/player/player_scale.h"

#include "game/controls/player_movement.h"

#include <numeric>

using namespace engine;

namespace Hestan {

void PlayerScale::onCreate() { PlayerMovement::afterTeleport->add(*this, &PlayerScale::onTeleported); }

void PlayerScale::SetScaleMulp(float bodyScale) {
    if (!isFinite(bodyScale) || bodyScale <= 0) return;
    scaleResult = bodyScale;
    // Without IK there is no root bone to smooth and no rig to adapt, so the object itself takes
    // the scale.
    if (!ik) return object().setLocalScale(Vector3(bodyScale));
    HestanPlayerController* player = rig();
    updatePlayerScaleNextFrame = !player;
    if (!player) return;
    updateRig(*player);
    UpdateIKSolverScale(scaleResult);
}

void PlayerScale::updateRig(HestanPlayerController& player) {
    player.modelStandHeight = standBodyHeight;
    player.modelCurrentHeight = standBodyHeight * scaleResult;
    // With a body of 1.8, a scale of 0.5, a player height of 1.8 and `scaleMlp` 1, the rig's scale
    // is 0.9 / 1.8 = 0.5. A player height of 0 gives no finite result, and the rig keeps its old
    // scale.
    float scale = scaleMlp * player.modelCurrentHeight / player.playerHeight;
    if (isFinite(scale) && scale > 0) player.camRigScaleValue = scale;
}

void PlayerScale::UpdateIKSolverScale(float ikscale) {
    if (ik) ik->scale = ikScaleMlp * ikscale;
}
void PlayerScale::UpdatePlayerHeight(bool isRequested) {
    if (HestanPlayerController* player = rig()) player->UpdatePlayerHeight(isRequested);
}

void PlayerScale::ScaleRoot() {
    if (!ik || !ik->headTarget || !ik->bones.root) return;
    SceneObject& root = *ik->bones.root;
    float scale = scaleMlp * ((ik->headTarget->position().y - root.position().y) / (standBodyHeight * scaleResult));
    if (!isFinite(scale) || scale <= 0) return;
    rootScale = scale;
    root.setLocalScale(Vector3(rootScale));
}

void PlayerScale::onAfterFrame() {
    HestanPlayerController* player = rig();
    if (updatePlayerScaleNextFrame) {
        if (player) updateRig(*player);
        updatePlayerScaleNextFrame = !player;
        UpdateIKSolverScale(scaleResult);
    }
    if (!resetPosition || (player && !player->allowPlayerHeightAdjust)) return;
    Vector3 place = stageOffset * scaleResult;
    object().setLocalPosition(player ? player->cameraDelta + place : place);
    smoothScaleList.push_back(scaleResult);
    // With a group of 5, a jump from 1 to 2 shows as 1.2 in the first frame and as 2 in the fifth.
    // A group size of 0 empties the list, hence the check before the division.
    if (int(smoothScaleList.size()) > SmoothGroupSize) smoothScaleList.erase(smoothScaleList.begin());
    if (smoothScaleList.empty() || !ik || !ik->bones.root) return;
    float sum = std::accumulate(smoothScaleList.begin(), smoothScaleList.end(), 0.0f);
    ik->bones.root->setLocalScale(Vector3(sum / float(smoothScaleList.size())));
}

}

using namespace Hestan;
DESCRIBE(Hestan::PlayerScale, Hestan::HestanIKPlayerScale) {
    FIELDS(standBodyHeight, stageOffset, resetPosition, ikScaleMlp, SmoothGroupSize);
    METHODS(SetScaleMulp);
}
