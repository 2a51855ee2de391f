#pragma once

#include "engine/animation/animator.h"
#include "engine/graphics/renderer.h"

// Notifies the scripts once when the dancer's dance has ended.
class DanceEvent : public engine::Component {
public:
    static inline engine::PerWorld<bool> isover; // true after a dance has ended; for scripts
    engine::Ref<engine::Animator> anim;
    float timer = 0;
    bool isreturnscene = false;                              // set by scripts; true: the scene is left 15 s later
    bool isruntime = false;                                  // true once the end of the dance was reported
    engine::Event<engine::Object*, engine::Value> showscore; // raised with the sender and an empty value

    void ShowActionEvent(); // called by the dance's clips
    void onCreate() override;
    void onFrame() override;
};

// Alternates the picture on the stage's screen with the score panel, every 10 s while `ischange` is set.
class MapChange : public engine::Component {
public:
    static inline engine::PerWorld<bool> ischange; // set by scripts, cleared at the end of the dance
    engine::Keep<engine::Material> screen_sec, pingmu;
    std::vector<engine::Keep<engine::Material>> materials, newmaterials;
    engine::Ref<engine::SceneObject> silderpanel;
    float timer = 0;
    int currentIndex = 0;

    void OnShowScore(engine::Object* sender, engine::Value args);
    void onStart() override;
    void onFrame() override;
};
