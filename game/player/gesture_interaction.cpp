/*
 * Tells listeners when this zone starts or stops touching a zone of another player. `InitCallBack`
 * stores the two listeners and enables the component; `ReleaseCallBack` clears them and disables
 * it. Both trigger events pass through the same filter in `notify`, which picks out the touches
 * that count.
 */
#include "game/player/gesture_interaction.h"

#include "game/base/layers.h"

using namespace engine;

void GestureInteractionMono::Start() { HOTFIX(void, Start); }

void GestureInteractionMono::InitCallBack(OnTouch enter, OnTouch exit) {
    HOTFIX(void, InitCallBack, enter, exit);
    // Returns before anything is stored, so listeners from an earlier call stay in place.
    if (!playerInfo || !playerInfo->master) return;
    setEnabled(true);
    onTouchBegin = std::move(enter);
    onTouchEnd = std::move(exit);
}

void GestureInteractionMono::ReleaseCallBack() {
    HOTFIX(void, ReleaseCallBack);
    onTouchBegin = onTouchEnd = {};
    setEnabled(false);
}

void GestureInteractionMono::OnTriggerEnter(Collider& other) {
    HOTFIX(void, OnTriggerEnter, other);
    notify(onTouchBegin, other);
}
void GestureInteractionMono::OnTriggerExit(Collider& other) {
    HOTFIX(void, OnTriggerExit, other);
    notify(onTouchEnd, other);
}

void GestureInteractionMono::notify(const OnTouch& listener, Collider& other) {
    if (other.object().layer() != layers::interaction) return;
    PlayerInfo* player = other.object().inParents<PlayerInfo>();
    // Compares ids, so a touch between the player's own two hands doesn't count.
    if (!player || (playerInfo && player->playerId == playerInfo->playerId)) return;
    // Passes the type of the touched zone, not of this one: touching a `LeftHandBack` gives 4.
    if (auto* zone = other.object().get<GestureInteractionMono>()) listener(int(zone->gestureInteractionType), player);
}

DESCRIBE_ENUM(GestureInteractionType, RightHandPlam, LeftHandPlam, RightHandBack, LeftHandBack);
DESCRIBE(GestureInteractionMono, engine::Component) {
    FIELDS(gestureInteractionType, playerInfo);
    METHODS(Start, InitCallBack, ReleaseCallBack, OnTriggerEnter, OnTriggerExit);
}
