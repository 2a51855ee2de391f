#pragma once

#include "engine/physics/collider.h"
#include "game/player/player_info.h"

enum class GestureInteractionType { RightHandPlam = 1, LeftHandPlam, RightHandBack, LeftHandBack };

// Detects when a zone of the player's hand touches another player's, for a clap or a fist bump. Only the player of this
// device gets callbacks.
class GestureInteractionMono : public engine::Component {
public:
    using OnTouch = engine::Callback<void(int, PlayerInfo*)>; // touched zone of the other player, and that player
    GestureInteractionType gestureInteractionType = GestureInteractionType::RightHandPlam;
    engine::Ref<PlayerInfo> playerInfo;

    void Start();
    void InitCallBack(OnTouch enter, OnTouch exit);
    void ReleaseCallBack();
    void OnTriggerEnter(engine::Collider& other);
    void OnTriggerExit(engine::Collider& other);

    void onStart() override { Start(); }
    void onTriggerEnter(engine::Collider& other) override { OnTriggerEnter(other); }
    void onTriggerExit(engine::Collider& other) override { OnTriggerExit(other); }

private:
    void notify(const OnTouch& listener, engine::Collider& other);
    OnTouch onTouchBegin, onTouchEnd;
};
