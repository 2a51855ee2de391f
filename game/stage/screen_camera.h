#pragma once

#include "engine/animation/timeline.h"
#include "engine/scene/world.h"

// A shot of the stage's cameras.
struct ScreenCameraSet {
    int id = 0; // a shot with a lower id interrupts one with a higher id
    std::string name;
    engine::Keep<engine::Timeline> timelineAsset;
    bool playerCamera = false; // true: the shot can move the player's camera
    bool randomPool = false;   // chosen at random when no other shot is playing
    void StartCamera();
};

class ScreenCameraController : public engine::Component {
public:
    static inline engine::PerWorld<engine::Ref<ScreenCameraController>> Instance; // the last one created

    bool debug = false;
    engine::Ref<engine::TimelinePlayer> playableDirector;
    std::vector<ScreenCameraSet> screenCameraSets;
    std::vector<engine::Vector3> playerPositions;
    engine::Ref<engine::SceneObject> playerCamera;
    int playing = 0, lastPlay = 0; // ids of the current and the last shot, or 0

    void StartCamera(int id, int position); // positions count from 1; 0 leaves the player's camera where it is
    void NextCamera();
    std::string GetPlayingCameraName() const;
    void OnTimelineStopped(engine::TimelinePlayer* player);

    void onCreate() override { Instance = this; }
    void onEnable() override;
    void onStart() override;

private:
    const ScreenCameraSet* find(int id) const;
    bool hasStarted = false;
    bool replaces = false; // true while a requested shot replaces the current one
};
