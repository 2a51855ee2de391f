#pragma once

#include "game/props/section_hit.h"

#include <optional>

// Base class of props that leave decals, such as stickers and plasters: at the point of a collision, or where a ray
// through the prop hits a listed surface. The oldest decals are removed when there are too many.
class DecalBase : public engine::Component {
public:
    using SceneObject = engine::SceneObject;
    using LimitCountMethod = engine::Callback<void(SceneObject*)>;

    engine::Keep<engine::Template> DecalObj;
    uint32_t Layers = engine::allLayers;
    float Delay = 0.5f; // minimum seconds between two decals
    bool TriggerOnCollision = false;
    engine::Ref<engine::Collider> HitCollider; // its forward axis, through the centre, is the prop's ray
    float Anglez = 0;    // degrees; if not 0, a decal's z angle is the prop's z angle minus `Anglez`
    bool NoDelay = true; // false: a new decal is hidden until `ShowHitObj` is called
    bool DrawGizmos = false;
    bool IsSetLayer = false;
    uint32_t LayerMaskIndex = 0; // rendering layers of the decals, used if `IsSetLayer` is true
    int MaxNum = 0;              // maximum number of decals of this prop; 0: no limit
    bool UseGlobalMaxNum = false;
    std::vector<std::string> ProjectableWhiteList; // names of the surfaces that the ray may mark
    std::vector<float> WhitListProjectDepths;      // metres, one for each name in `ProjectableWhiteList`
    engine::Callback<void()> OnHitCallBack;

    // Returns the function that enforces the limit for all props of a kind; empty if there is none.
    virtual LimitCountMethod LimitGlobalCount() = 0;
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

    float cooldown = 0;
    std::optional<SectionHit> sectionHit;
    engine::Ref<SceneObject> latestDecal; // shown by `ShowHitObj`
    marks::List decals;
    std::map<std::string, float> depthsByName;
    static constexpr float defaultDepth = 0.3f; // metres
    float projectDepth = defaultDepth;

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
        static inline engine::PerWorld<marks::List> allDecals;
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

// Settings of a penlight's light spot, for scripts.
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
