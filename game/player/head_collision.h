#pragma once

#include "engine/physics/collider.h"
#include "game/render/screen_fader.h"

namespace Hestan {

// On a ball that follows the head: darkens the view while the head is inside an object, so that the player can't look
// through it.
class HeadCollisionFade : public engine::Component {
public:
    float FadeDistance = 0.1f;      // metres between ball and head while the ball touches an object, otherwise 0
    float FadeOutDistance = 0.045f; // metres from which on the view darkens
    float MinFade = 0.5f, MaxFade = 0.95f;
    float FadeSpeed = 1; // per second
    bool CheckOnlyIfHMDActive = false, IgnoreHeldGrabbables = true;
    engine::Ref<engine::SceneObject> DistanceTransform; // the tracked head

    void onStart() override;
    void onAfterFrame() override;
    void onContactBegin(const engine::Contact& contact) override;
    void onContactEnd(const engine::Contact& contact) override;
    void onDisable() override;

private:
    DESCRIBED;
    bool isIgnored(const engine::Contact& contact) const;
    bool isAtHead(const engine::Collider& touched) const;
    engine::Ref<ScreenFader> fader;
    int cols = 0; // size of `collisions`
    float currentFade = 0, lastFade = 0;
    std::vector<engine::Ref<engine::Collider>> collisions;
};

// On a ball that follows the head but collides with walls: moves the view back when the head is in a wall.
class HeadCollisionMove : public engine::Component {
public:
    bool CollisionEnabled = true, OnlyCollideAgainstWorld = true;
    std::string worldTag = "World";
    engine::Ref<engine::SceneObject> cameraRig, centerEyeAnchor;
    bool isWallBetween(const engine::Vector3& from, const engine::Vector3& to) const;
    void onStep() override { keepBeforeWalls(); }
    void onFrame() override;
    void onContactStay(const engine::Contact& contact) override;

private:
    bool isWall(const engine::Collider* collider) const;
    void keepBeforeWalls();
    void pushBack(const engine::Vector3& normal, float depth);
};

// Moves its object, a ball, to the player's head, as far as collisions allow.
class HeadFollower : public engine::Component {
public:
    engine::Ref<engine::SceneObject> head;
    void onStart() override;
    void onStep() override;

private:
    engine::Vector3 reachablePosition() const;
    bool isFree(const engine::Vector3& position) const;
};

}
