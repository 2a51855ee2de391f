#pragma once

#include "game/props/marks.h"

#include <optional>

// Leaves marks as `DecalBase` does, and tells its owner of each new one and of each one that has to go.
class PropDecal : public engine::Component {
public:
    using SceneObject = engine::SceneObject;
    using Told = engine::Callback<void(SceneObject*)>;

    engine::Keep<engine::Template> decalObj;
    uint32_t layers = engine::allLayers;
    float delay = 0.5f;                        // seconds between two marks
    int maxNum = 0;                            // of this prop; 0: any number
    bool useExtend = false;                    // marks by `CalculateCrossSection`, not by touch
    engine::Ref<engine::Collider> hitCollider; // its middle and forward axis aim the line through the prop
    float anglez = 0;                          // degrees
    bool noDelay = true;                       // false: a mark is hidden until `ShowHitObj`
    bool drawGizmos = false;
    bool useGlobalMaxNum = false;
    Told OnHitCallBack, OnDestroyCallBack;
    bool lua_destroy = false; // old marks go to `OnDestroyCallBack`, which removes them
    bool issetlayer = false;
    uint32_t LayerMaskIndex = 0; // the marks' rendering layers
    static inline engine::PerWorld<marks::List> GlobalDecals;
    static inline engine::PerWorld<int> GlobalMaxNum{10};

    void InitCallBack(Told OnHitCallBack, Told OnDestroyCallBack);
    void RemoveCallBack();
    void CalculateCrossSection();
    SceneObject* CreateCrossSection();
    void ShowHitObj();
    void Update(); // each frame
    void OnCollisionEnter(const engine::Contact& contact);

    void onFrame() override { Update(); }
    void onContactBegin(const engine::Contact& contact) override { OnCollisionEnter(contact); }

private:
    SceneObject& CreateDecal(const SectionHit& where);
    void add(marks::List& list, int most, SceneObject& decal);

    float cooldown = 0;
    marks::List decals;
    std::optional<SectionHit> sectionHit;
    engine::Ref<SceneObject> hitObj; // not shown yet
};
