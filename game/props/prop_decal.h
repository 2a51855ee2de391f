#pragma once

#include "game/props/section_hit.h"

#include <optional>

// Leaves decals as `DecalBase` does, and notifies its owner of new decals and of old ones to remove.
class PropDecal : public engine::Component {
public:
    using SceneObject = engine::SceneObject;
    using DecalCallback = engine::Callback<void(SceneObject*)>;

    engine::Keep<engine::Template> decalObj;
    uint32_t layers = engine::allLayers;
    float delay = 0.5f;                        // minimum seconds between two decals
    int maxNum = 0;                            // maximum number of decals of this prop; 0: no limit
    bool useExtend = false;                    // true: `CalculateCrossSection` places the decals; false: collisions do
    engine::Ref<engine::Collider> hitCollider; // its forward axis, through the centre, is the prop's ray
    float anglez = 0;    // degrees; if not 0, a decal's z angle is the prop's z angle minus `anglez`
    bool noDelay = true; // false: a new decal is hidden until `ShowHitObj` is called
    bool drawGizmos = false;
    bool useGlobalMaxNum = false;
    DecalCallback OnHitCallBack, OnDestroyCallBack;
    bool lua_destroy = false; // true: `OnDestroyCallBack` has to remove old decals
    bool issetlayer = false;
    uint32_t LayerMaskIndex = 0; // rendering layers of the decals, used if `issetlayer` is true
    static inline engine::PerWorld<marks::List> GlobalDecals;
    static inline engine::PerWorld<int> GlobalMaxNum{10};

    void InitCallBack(DecalCallback OnHitCallBack, DecalCallback OnDestroyCallBack);
    void RemoveCallBack();
    void CalculateCrossSection();
    SceneObject* CreateCrossSection();
    void ShowHitObj();
    void Update(); // called each frame
    void OnCollisionEnter(const engine::Contact& contact);

    void onFrame() override { Update(); }
    void onContactBegin(const engine::Contact& contact) override { OnCollisionEnter(contact); }

private:
    SceneObject& CreateDecal(const SectionHit& where);
    void add(marks::List& list, int limit, SceneObject& decal);

    float cooldown = 0;
    marks::List decals;
    std::optional<SectionHit> sectionHit;
    engine::Ref<SceneObject> latestDecal; // shown by `ShowHitObj`
};
