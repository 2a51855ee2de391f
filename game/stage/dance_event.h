#pragma once

#include "engine/animation/animator.h"
#include "engine/graphics/renderer.h"

// On the dancer: notices the end of the dance and tells the scripts, once.
class DanceEvent : public engine::Component {
public:
    static inline engine::PerWorld<bool> isover; // some dance has ended; for the scripts
    engine::Ref<engine::Animator> anim;
    float timer = 0;
    bool isreturnscene = false;                              // set by the rules: 15 s later the scene is left
    bool isruntime = false;                                  // the end was told
    engine::Event<engine::Object*, engine::Value> showscore; // sender, nothing

    void ShowActionEvent(); // from the dance's clips
    void onCreate() override;
    void onFrame() override;
};

// The stage's screen: takes turns with the score panel while `ischange` is set, every 10 s.
class MapChange : public engine::Component {
public:
    static inline engine::PerWorld<bool> ischange; // set by the rules, until the dance is over
    engine::Keep<engine::Material> screen_sec, pingmu;
    std::vector<engine::Keep<engine::Material>> materials, newmaterials;
    engine::Ref<engine::SceneObject> silderpanel;
    float timer = 0;
    int currentIndex = 0;

    void OnShowScore(engine::Object* sender, engine::Value args);
    void onStart() override;
    void onFrame() override;
};
