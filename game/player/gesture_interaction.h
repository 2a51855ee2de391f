#pragma once

#include "engine/physics/collider.h"
#include "game/player/player_info.h"

enum class GestureInteractionType { RightHandPlam = 1, LeftHandPlam, RightHandBack, LeftHandBack };

// A zone of a player's hand that notices another player's: a clap, a fist bump. Only the player of this device listens.
class GestureInteractionMono : public engine::Component {
public:
    using OnTouch = engine::Callback<void(int, PlayerInfo*)>; // which zone of the other player, and who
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
    void tell(const OnTouch& listener, engine::Collider& other);
    OnTouch entered, left;
};
