#pragma once

#include "game/props/marks.h"

#include <optional>

// Stickers and plasters leave a mark where they touch something, or where a line through them meets a listed surface.
// The oldest marks go when there are too many.
class DecalBase : public engine::Component {
public:
    using SceneObject = engine::SceneObject;
    using LimitCountMethod = engine::Callback<void(SceneObject*)>;

    engine::Keep<engine::Template> DecalObj;
    uint32_t Layers = engine::allLayers;
    float Delay = 0.5f; // seconds between two marks
    bool TriggerOnCollision = false;
    engine::Ref<engine::Collider> HitCollider; // its middle and forward axis aim the line through the prop
    float Anglez = 0;                          // degrees
    bool NoDelay = true;                       // false: a mark is hidden until `ShowHitObj`
    bool DrawGizmos = false;
    bool IsSetLayer = false;
    uint32_t LayerMaskIndex = 0; // the marks' rendering layers
    int MaxNum = 0;              // marks of this prop; 0: any number
    bool UseGlobalMaxNum = false;
    std::vector<std::string> ProjectableWhiteList; // what a line through the prop may mark
    std::vector<float> WhitListProjectDepths;      // metres, for each of them
    engine::Callback<void()> OnHitCallBack;

    virtual LimitCountMethod LimitGlobalCount() = 0; // of all props of a kind; empty: there is none
    virtual void CalculateCrossSection();
    SceneObject* CreateCrossSection();
    void ShowHitObj();

    void onStart() override;
    void onFrame() override;
    void onContactBegin(const engine::Contact& contact) override;

protected:
    DESCRIBED;
    SceneObject& CreateDecal(const engine::Vector3& targetPoint, const engine::Quaternion& rotation,
                             SceneObject* parent, float angle);
    virtual void LocalCountLimit(SceneObject* decalObj);
    static void AddPointIfUnique(const engine::Hit& hit, std::vector<engine::Hit>& hits);

    float _cooldown = 0;
    std::optional<SectionHit> _sectionHit;
    engine::Ref<SceneObject> _hitObj; // not shown yet
    marks::List _decals;
    std::map<std::string, float> _projectDepthDict;
    static constexpr float usualDepth = 0.3f; // metres
    float _projectDepth = usualDepth;

private:
    void limitCount(SceneObject& decal);
};

class DecalSticker : public DecalBase {
public:
    // All stickers share one limit.
    struct DecalStickerCountLimitService {
        static inline engine::PerWorld<int> GlobalMaxNum{10};
        static void LimitCount(SceneObject* decalObj);

    private:
        static inline engine::PerWorld<marks::List> _globalDecals;
    };
    LimitCountMethod LimitGlobalCount() override { return &DecalStickerCountLimitService::LimitCount; }
};

class DecalBandaid : public DecalBase {
public:
    LimitCountMethod LimitGlobalCount() override { return {}; }
};

// Finds where a cupping cup sits on a surface.
class CuppingRaycast : public engine::Component {
public:
    bool RaycastToColliderSurface(const engine::Vector3& origin, engine::Collider* other, float maxDistance,
                                  engine::Vector3& hitPoint, engine::Vector3& hitNormal);
};

// What scripts want to know of a penlight's spot.
class PenlightDecalHelper : public engine::Component {
public:
    float maxScale = 2, minScale = 0.1f, maxAlpha = 1, minAlpha = 0.5f;
    float maxDistance = 8, projectionDepth = 20; // metres
    float MaxScale() const { return maxScale; }
    float MinScale() const { return minScale; }
    float MaxAlpha() const { return maxAlpha; }
    float MinAlpha() const { return minAlpha; }
    float MaxDistance() const { return maxDistance; }
    float ProjectionDepth() const { return projectionDepth; }
};
