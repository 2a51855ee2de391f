/*
 * Places decal projectors on the surfaces around a prop and keeps their number within limits. A
 * pass casts one ray in each frame along the chosen axes; an accepted hit goes from `placeAlong`
 * to `placeOn`, which instantiates the template, parents it to the hit object and registers it.
 * Registration goes to the queue shared by one kind of prop or to the prop's own list, and then to
 * the queue of the whole world. The same projector can stand in several of these lists, and
 * scripts can destroy it too, so entries are checked before use.
 */
#include "game/props/projection_decal.h"

#include "engine/core/log.h"
#include "game/base/call_if_set.h"
#include "game/grab/grabbable.h"
#include "game/grab/rigid_grab.h"

#include <algorithm>

using namespace engine;

// --- limits

namespace {
// Removes a projector that a limit has pushed out, by destroying its object or by handing that
// object to the script function. With `byScripts` set but no function, it only logs an error and
// the projector stays in the scene.
struct Remover {
    bool byScripts;
    Keep<Table> table;
    Keep<Function> function;
    std::string_view who;

    void remove(DecalProjector& projector) const {
        if (!byScripts) projector.object().destroy();
        else if (function) callIfSet(function, table, &projector.object());
        else
            logError("Trying to destroy projector {0} in <{1}> but LuaDestroyProjector() is not set!",
                     projector.object().name(), who);
    }
};

bool stillExists(const Ref<DecalProjector>& projector) {
    return projector && !projector->isBeingDestroyed() && !projector->object().isBeingDestroyed();
}
}

struct ProjectorQueue {
    // Drops entries from the front until `limit` remain: with a limit of 2 and A, B, C queued, A
    // goes. A negative limit keeps everything, and 0 removes even the projector just added.
    // Entries whose projector is already gone still count until they reach the front, where they
    // are dropped without calling the remover.
    static void shorten(std::vector<PlacedProjector>& queue, int limit, const Remover& remover) {
        while (limit >= 0 && int(queue.size()) > limit) {
            PlacedProjector oldest = queue.front();
            queue.erase(queue.begin());
            if (stillExists(oldest.projector)) remover.remove(*oldest.projector);
            if (oldest.owner)
                std::erase_if(oldest.owner->_generatedProjectors, [&](auto& p) { return !p || p == oldest.projector; });
        }
    }
};

void ProjectorSharedCountLimitService::AddProjectorWithCountLimit(ProjectionDecalBase* owner,
                                                                  DecalProjector* projector) {
    if (!owner || !projector) return;
    // This path replaces `limitOwn`, so the prop's list is filled here for `ClearProjectors` and
    // `GeneratedProjectors`; `_maxCount` is not applied.
    owner->_generatedProjectors.emplace_back(projector);
    queue.push_back({owner, projector});
    ProjectorQueue::shorten(queue, MaxCount,
                            {IsDestroyByLua, LuaObject, LuaDestroyProjector, "ProjectorSharedCountLimitService"});
}

void ProjectionDecalBase::GlobalProjectorSharedCountLimitService::CheckGlobalCountLimit(ProjectionDecalBase* owner,
                                                                                        DecalProjector* projector) {
    // Here 0 also means no limit, unlike in `shorten`. Nothing is queued while the limit is off,
    // so projectors placed in that time are not counted if it is switched on later.
    if (*MaxCount <= 0) return;
    queue->push_back({owner, projector});
    ProjectorQueue::shorten(
        *queue, *MaxCount,
        {*IsDestroyByLua, *LuaObject, *LuaDestroyProjector, "GlobalProjectorSharedCountLimitService"});
}

void ProjectionDecalBase::limitOwn(DecalProjector& projector) {
    // Projectors that are gone are dropped first, so only existing ones count. Room is made before
    // the new one is added: with `_maxCount` 3 and three present, the oldest goes and the count
    // returns to 3.
    std::erase_if(_generatedProjectors, [](auto& known) { return !stillExists(known); });
    if (_maxCount > 0 && int(_generatedProjectors.size()) >= _maxCount) {
        Ref<DecalProjector> oldest = _generatedProjectors.front();
        _generatedProjectors.erase(_generatedProjectors.begin());
        Remover{_isDestroyByLua, LuaObject, LuaDestroyProjector, classOf(*this).name}.remove(*oldest);
    }
    _generatedProjectors.emplace_back(projector);
}

void ProjectionDecalBase::ClearProjectors() {
    for (auto& projector : std::exchange(_generatedProjectors, {}))
        if (projector) SceneObject::destroy(*projector);
}

// --- when to project

void ProjectionDecalBase::onStart() {
    if (_enableUpdateOnStart) EnableProjection();
    // The settings below are shared, so each prop that starts overwrites them: the last one to
    // start decides how old decals are removed for its kind and for the whole world.
    if (auto* service = SharedCountLimitService()) {
        service->IsDestroyByLua = _isDestroyByLua;
        service->LuaObject = LuaObject;
        service->LuaDestroyProjector = LuaDestroyProjector;
    }
    using Global = GlobalProjectorSharedCountLimitService;
    Global::IsDestroyByLua = _isDestroyByLua;
    Global::LuaObject = LuaObject;
    Global::LuaDestroyProjector = LuaDestroyProjector;
}

void ProjectionDecalBase::onEnable() { // continues a projection that disabling has interrupted
    if (projecting) EnableProjection();
}

void ProjectionDecalBase::EnableProjection() {
    if (!projecting || !projecting->isRunning()) projecting = start(keepProjecting());
}

void ProjectionDecalBase::DisableProjection() {
    if (auto running = std::exchange(projecting, nullptr)) running->stop();
}

void ProjectionDecalBase::DoProjection() {
    if (hasMoved()) start(place(chosenDirections()));
}

void ProjectionDecalBase::DoProjectionOnDirection(const Vector3& worldPosition) {
    start(place({normalized(worldPosition - object().position())}));
}

Routine ProjectionDecalBase::keepProjecting() {
    for (;;) {
        if (hasMoved()) {
            // Runs as its own routine, so that it finishes even if this one is stopped.
            Keep<RunningRoutine> pass = start(place(chosenDirections()));
            while (pass->isRunning()) co_await nextFrame();
        }
        co_await seconds(_updateInterval);
    }
}

// Takes the directions by value, because the routine outlives the temporary list of its caller.
// They stay as they were when the pass began, while `placeAlong` reads the prop's current position
// for each ray.
Routine ProjectionDecalBase::place(std::vector<Vector3> directions) {
    for (const Vector3& direction : directions) {
        placeAlong(direction);
        co_await nextFrame();
    }
}

// On true, also stores the pose and rebuilds the directions. Slow movement adds up, because a
// refused pose is not stored: three steps of 0.004 give 0.012, over the limit of 0.01. The first
// call is true wherever the prop is, since the zero quaternion gives a dot product of 0, a turn of
// 180 degrees.
bool ProjectionDecalBase::hasMoved() {
    Vector3 position = object().position();
    Quaternion rotation = object().rotation();
    // The dot product is the cosine of half the angle between the rotations; its sign is dropped
    // because q and -q are the same rotation. For example, 0.99996 gives about 1.02 degrees, which
    // counts as turned.
    float same = std::abs(glm::dot(rotation, lastRotation));
    float turned = same > 0.999999f ? 0 : 2 * std::acos(std::min(same, 1.0f)) * toDegrees;
    if (distance(position, lastPosition) <= 0.01f && turned <= 1) return false;
    lastPosition = position, lastRotation = rotation;
    rebuildDirections();
    return true;
}

void ProjectionDecalBase::rebuildDirections() {
    const SceneObject& o = object();
    worldDirections = {o.forward(), -o.forward(), o.up(), -o.up(), -o.right(), o.right()};
}

std::vector<Vector3> ProjectionDecalBase::chosenDirections() const {
    // Each entry belongs to the `RayDirection` with the same index, and its digits are indices
    // into `worldDirections`: `FBLR` is 10, so "0145" gives forward, back, left and right. A value
    // outside the table gives no directions.
    static constexpr std::string_view axes[] = {"0",  "1",  "2",    "3",    "4",    "5",     "01",
                                                "23", "45", "0123", "0145", "2345", "012345"};
    std::vector<Vector3> directions;
    if (size_t(_rayDirection) < std::size(axes))
        for (char axis : axes[size_t(_rayDirection)]) directions.push_back(worldDirections[size_t(axis - '0')]);
    return directions;
}

// --- where to place a decal

bool ProjectionDecalBase::accepts(const Hit& hit) const {
    if (!hit || hit.object() == &object()) return false;
    return _projectableNodeNames.empty() || std::find(_projectableNodeNames.begin(), _projectableNodeNames.end(),
                                                      hit.object()->name()) != _projectableNodeNames.end();
}

std::optional<Hit> ProjectionDecalBase::CanProjectOnObject(const Vector3& worldPoint) {
    Vector3 from = object().position();
    Hit hit = physics().ray(from, normalized(worldPoint - from), _rayDistance, _layerMask);
    return accepts(hit) ? std::optional(hit) : std::nullopt;
}

void ProjectionDecalBase::placeAlong(const Vector3& direction) {
    Hit hit = physics().ray(object().position(), direction, _rayDistance, _layerMask);
    if (!accepts(hit)) return;
    if (_setRenderingLayer) {
        // The value waits in `renderingLayers` until `placeOn` uses it. The hands are tested last,
        // so they get 3 even where the limb test chose 4; an object that is neither leaves the
        // value unchanged.
        if (auto* limb = hit.object()->get<RigidGrab>()) renderingLayers = limb->IsEquipGrabbablesEmpty() ? 3 : 4;
        const std::string& name = hit.object()->name();
        if (name == "Bip001 L Hand" || name == "Bip001 R Hand") renderingLayers = 3;
    }
    placeOn(hit);
}

// Returns the axis of the collider that points into the face on which the point lies.
static Vector3 intoFace(Collider& collider, const Vector3& point) {
    SceneObject& object = collider.object();
    Vector3 center, size;
    if (auto* box = dynamic_cast<BoxCollider*>(&collider)) {
        center = box->center(), size = box->size();
    } else if (auto* sphere = dynamic_cast<SphereCollider*>(&collider)) {
        center = sphere->center(), size = Vector3(2 * sphere->radius());
    } else if (auto* capsule = dynamic_cast<CapsuleCollider*>(&collider)) {
        center = capsule->center(), size = Vector3(2 * capsule->radius());
        size[capsule->direction()] = capsule->height();
    } else {
        center = object.toLocal(collider.bounds().center), size = 2.0f * collider.bounds().extents;
    }
    // Scales the point so that the faces lie at -1 and 1. For a box of size (2, 1, 0.2) hit at
    // (0.3, 0.5, 0.02) from its centre, n is (0.3, 1, 0.2), so y wins and the result is -up. The
    // lower bound on the half size prevents a division by zero for flat colliders.
    Vector3 n = (object.toLocal(point) - center) / glm::max(size / 2.0f, Vector3(1e-6f)), away = glm::abs(n);
    float largest = std::max({away.x, away.y, away.z});
    if (away.x > 0.3f && away.x == largest) return n.x > 0 ? -object.right() : object.right();
    if (away.y > 0.3f && away.y == largest) return n.y > 0 ? -object.up() : object.up();
    return n.z > 0 ? -object.forward() : object.forward();
}

void ProjectionDecalBase::placeOn(const Hit& hit) {
    if (!_projectorTemplate) return logWarning("ProjectorTemplate is not assigned!");
    Pose pose{hit.point, marks::rotationInto(-intoFace(*hit.collider, hit.point))};
    SceneObject& placed = _projectorTemplate->instantiate(world(), nullptr, &pose);
    placed.setParent(hit.object());
    Vector3 angles = placed.eulerAngles();
    float turned = (_freeRotation ? object().eulerAngles().z : angles.z) + _projectionRotationOffset;
    placed.setEulerAngles({angles.x, angles.y, _mirrorProjection ? -turned : turned});
    placed.setPosition(placed.position() + placed.forward() * _projectionDepthOffset);

    Ref<DecalProjector> projector = placed.get<DecalProjector>();
    if (!projector) return logWarning("{0} has no projector", placed.name());
    constexpr float depth = 0.1f; // metres
    projector->size.z = depth;
    // Resets to 1, so that the layers chosen for this surface do not pass to the next decal.
    if (_setRenderingLayer) projector->renderingLayers = std::exchange(renderingLayers, 1);

    auto* service = _enableSharedCountLimit ? SharedCountLimitService() : nullptr;
    if (service) service->AddProjectorWithCountLimit(this, projector);
    else limitOwn(*projector);
    GlobalProjectorSharedCountLimitService::CheckGlobalCountLimit(this, projector);
    // Applying the limits can run scripts, which may destroy the prop, and a shared limit of 0
    // removes the new projector itself; hence both checks.
    if (isAlive() && projector) callIfSet(LuaOnProjectionCallBack, LuaObject, &projector->object());
    logInfo("Generated projector at {0} with diameter {1}", hit.point, depth);
}

DESCRIBE(ProjectorSharedCountLimitServiceBase, Object) {
    FIELDS(IsDestroyByLua, LuaObject, LuaDestroyProjector);
    METHODS(AddProjectorWithCountLimit);
}
DESCRIBE(ProjectorSharedCountLimitService, ProjectorSharedCountLimitServiceBase) { field<&Self::MaxCount>("MaxCount"); }
DESCRIBE(ProjectionDecalBase::GlobalProjectorSharedCountLimitService, Record) {
    FIELDS(MaxCount, IsDestroyByLua, LuaObject, LuaDestroyProjector);
    PROPERTIES(CurrentCount);
    METHODS(CheckGlobalCountLimit);
}
DESCRIBE_ENUM(ProjectionDecalBase::RayDirection, Forward, Backward, Up, Down, Left, Right, FB, UD, LR, FBUD, FBLR, UDLR,
              All);
DESCRIBE(ProjectionDecalBase, Component) {
    FIELDS(_rayDirection, _rayDistance, _layerMask, _updateInterval, _enableUpdateOnStart, _projectorTemplate,
           _projectionDepthOffset, _projectionRotationOffset, _freeRotation, _mirrorProjection, _maxCount,
           _enableSharedCountLimit, _setRenderingLayer, _projectableNodeNames, _isDestroyByLua, _showDebugRays,
           _rayColor, LuaObject, LuaOnProjectionCallBack, LuaDestroyProjector);
    PROPERTIES(SharedCountLimitService, RayLayerMask);
    property<&Self::RenderingLayerMaskIndex, &Self::SetRenderingLayerMaskIndex>("RenderingLayerMaskIndex");
    readOnly<&Self::_generatedProjectors>("GeneratedProjectors");
    METHODS(EnableProjection, DisableProjection, DoProjection, DoProjectionOnDirection, ClearProjectors, SetRayDistance,
            CanProjectOnObject);
}
// These kinds differ only in their limit: `ProjectionDecalOf` holds a separate service for each,
// so the shared limit of one kind does not push out decals of another.
DESCRIBE(ProjectionDecalBandaid, ProjectionDecalBase) {}
DESCRIBE(ProjectionDecalCupping, ProjectionDecalBase) {}
DESCRIBE(ProjectionDecalPoop, ProjectionDecalBase) {}
DESCRIBE(ProjectionDecalScalpel, ProjectionDecalBase) {}
DESCRIBE(ProjectionDecalSticker, ProjectionDecalBase) {}
