#pragma once

#include "engine/animation/timeline.h"
#include "engine/scene/world.h"

// A shot of the stage's cameras.
struct ScreenCameraSet {
    int id = 0; // lower ones interrupt higher ones
    std::string name;
    engine::Keep<engine::Timeline> timelineAsset;
    bool playerCamera = false; // the player's camera moves for it
    bool randomPool = false;   // comes by itself, between those that were asked for
    void StartCamera();
};

class ScreenCameraController : public engine::Component {
public:
    static inline engine::PerWorld<engine::Ref<ScreenCameraController>> Instance; // the last one made

    bool debug = false;
    engine::Ref<engine::TimelinePlayer> playableDirector;
    std::vector<ScreenCameraSet> screenCameraSets;
    std::vector<engine::Vector3> playerPositions;
    engine::Ref<engine::SceneObject> playerCamera;
    int playing = 0, lastPlay = 0; // ids; 0: none
    std::vector<int> randomPool;

    void StartCamera(int id, int position); // positions count from 1; 0 leaves the player's camera where it is
    void NextCamera();
    std::string GetPlayingCameraName() const;
    void OnTimelineStopped(engine::TimelinePlayer* player);

    void onCreate() override { Instance = this; }
    void onEnable() override;
    void onStart() override;
    void onDisable() override { randomPool.clear(); }

private:
    const ScreenCameraSet* find(int id) const;
    bool hasBegun = false;
    bool replaces = false; // a shot that was asked for takes the place of the present one
};
