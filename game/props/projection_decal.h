#pragma once

#include "engine/scene/routine.h"
#include "game/props/section_hit.h"

#include <optional>

class ProjectionDecalBase;

// Limits the number of projected decals of one kind of prop. The oldest ones are removed first, by the scripts or by
// destroying them.
class ProjectorSharedCountLimitServiceBase : public engine::Object {
public:
    bool IsDestroyByLua = false;
    engine::Keep<engine::Table> LuaObject;
    engine::Keep<engine::Function> LuaDestroyProjector;
    virtual void AddProjectorWithCountLimit(ProjectionDecalBase* projectionDecalBase,
                                            engine::DecalProjector* projector) = 0;
};

struct PlacedProjector {
    engine::Ref<ProjectionDecalBase> owner;
    engine::Ref<engine::DecalProjector> projector;
};

class ProjectorSharedCountLimitService : public ProjectorSharedCountLimitServiceBase {
public:
    int MaxCount = 10; // below 0: no limit
    void AddProjectorWithCountLimit(ProjectionDecalBase* projectionDecalBase,
                                    engine::DecalProjector* projector) override;

private:
    std::vector<PlacedProjector> queue; // oldest first
};

// Casts rays from a prop along some of its axes, and projects a decal onto each surface that they hit.
class ProjectionDecalBase : public engine::Component {
public:
    using SceneObject = engine::SceneObject;
    enum class RayDirection { Forward, Backward, Up, Down, Left, Right, FB, UD, LR, FBUD, FBLR, UDLR, All };

    // Limits the number of decals of all kinds of props together.
    struct GlobalProjectorSharedCountLimitService {
        static inline engine::PerWorld<int> MaxCount{-1}; // 0 and below: no limit
        static inline engine::PerWorld<bool> IsDestroyByLua;
        static inline engine::PerWorld<engine::Keep<engine::Table>> LuaObject;
        static inline engine::PerWorld<engine::Keep<engine::Function>> LuaDestroyProjector;
        static int CurrentCount() { return int(queue->size()); }
        static void CheckGlobalCountLimit(ProjectionDecalBase* projectionDecalBase, engine::DecalProjector* projector);

    private:
        static inline engine::PerWorld<std::vector<PlacedProjector>> queue;
    };

    engine::Keep<engine::Table> LuaObject;
    // Called with `LuaObject` and the decal's object.
    engine::Keep<engine::Function> LuaOnProjectionCallBack, LuaDestroyProjector;

    // The limit shared by all props of this kind; null if there is none.
    virtual ProjectorSharedCountLimitService* SharedCountLimitService() { return nullptr; }
    void EnableProjection();
    void DisableProjection();
    void DoProjection();
    void DoProjectionOnDirection(const engine::Vector3& worldPosition);
    void ClearProjectors();
    void SetRayDistance(float distance) { _rayDistance = distance; }
    uint32_t RayLayerMask() const { return _layerMask; }
    uint32_t RenderingLayerMaskIndex() const { return renderingLayers; }
    void SetRenderingLayerMaskIndex(uint32_t mask) { renderingLayers = mask; }
    std::optional<engine::Hit> CanProjectOnObject(const engine::Vector3& worldPoint);
    const std::vector<engine::Ref<engine::DecalProjector>>& GeneratedProjectors() const { return _generatedProjectors; }

    void onCreate() override { rebuildDirections(); }
    void onStart() override;
    void onEnable() override;

protected:
    DESCRIBED;
    friend class ProjectorSharedCountLimitService;
    friend struct ProjectorQueue;
    ProjectionDecalBase() = default;

    RayDirection _rayDirection = RayDirection::All;
    float _rayDistance = 0.12f; // metres
    uint32_t _layerMask = engine::allLayers;
    float _updateInterval = 0.5f; // seconds
    bool _enableUpdateOnStart = false;
    engine::Keep<engine::Template> _projectorTemplate;
    float _projectionDepthOffset = -0.02f; // moves a decal along its forward axis, metres
    float _projectionRotationOffset = 0;   // added to the decal's rotation, degrees
    bool _freeRotation = false;            // true: decals have the prop's rotation about z
    bool _mirrorProjection = false;
    int _maxCount = -1; // maximum number of decals of this prop; 0 and below: no limit
    bool _enableSharedCountLimit = false;
    bool _setRenderingLayer = true;
    std::vector<std::string> _projectableNodeNames; // names of the objects that accept a decal; empty: all
    bool _isDestroyByLua = false;
    bool _showDebugRays = true;
    engine::Color _rayColor{1, 0, 0, 1};

private:
    bool hasMoved();
    void rebuildDirections();
    std::vector<engine::Vector3> chosenDirections() const;
    engine::Routine keepProjecting();
    engine::Routine place(std::vector<engine::Vector3> directions);
    bool accepts(const engine::Hit& hit) const;
    void placeAlong(const engine::Vector3& direction);
    void placeOn(const engine::Hit& hit);
    void limitOwn(engine::DecalProjector& projector);

    engine::Vector3 lastPosition{0};
    engine::Quaternion lastRotation{0, 0, 0, 0};
    engine::RoutineHandle projecting;
    std::array<engine::Vector3, 6> worldDirections{};                      // forward, back, up, down, left, right
    std::vector<engine::Ref<engine::DecalProjector>> _generatedProjectors; // oldest first
    uint32_t renderingLayers = 1;
};

template <class Kind> class ProjectionDecalOf : public ProjectionDecalBase {
public:
    ProjectorSharedCountLimitService* SharedCountLimitService() override {
        if (!*limitService) *limitService = engine::make<ProjectorSharedCountLimitService>();
        return *limitService;
    }

private:
    static inline engine::PerWorld<engine::Keep<ProjectorSharedCountLimitService>> limitService;
};
class ProjectionDecalBandaid : public ProjectionDecalOf<ProjectionDecalBandaid> {};
class ProjectionDecalCupping : public ProjectionDecalOf<ProjectionDecalCupping> {};
class ProjectionDecalPoop : public ProjectionDecalOf<ProjectionDecalPoop> {};
class ProjectionDecalScalpel : public ProjectionDecalOf<ProjectionDecalScalpel> {};
class ProjectionDecalSticker : public ProjectionDecalOf<ProjectionDecalSticker> {};
