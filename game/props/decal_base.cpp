/*
 * Places decals where a prop touches a surface or where a line through the prop meets listed
 * surfaces. Both ways share `cooldown` and end in `CreateDecal`, which stamps the decal and then
 * applies either a local or a global count limit. For the line, `CalculateCrossSection` passes
 * each hit through `sectionHit` to `CreateCrossSection`. A separate helper at the end finds a
 * point on the surface of one given collider.
 */
#include "game/props/decal_base.h"

#include "engine/core/log.h"
#include "game/grab/grabbable.h"
#include "game/grab/rigid_grab.h"

#include <algorithm>

using namespace engine;

void DecalBase::onStart() {
    depthsByName.clear();
    // The two lists are matched by index: with three names and two depths, the third name gets
    // `defaultDepth`. The map is built only here, so later changes to the lists don't reach it.
    for (size_t i = 0; i < ProjectableWhiteList.size(); ++i)
        depthsByName[ProjectableWhiteList[i]] =
            i < WhitListProjectDepths.size() ? WhitListProjectDepths[i] : defaultDepth;
}

void DecalBase::onFrame() { cooldown -= world().clock.frameTime; }

void DecalBase::onContactBegin(const Contact& contact) {
    if (!TriggerOnCollision || !isActive() || cooldown > 0 || !DecalObj || contact.points.empty()) return;
    const ContactPoint& last = contact.points.back();
    SceneObject* surface = last.otherCollider ? &last.otherCollider->object() : nullptr;
    if (!surface || !(surface->layerBit() & Layers) || !marks::acceptsDecals(*surface)) return;
    // Starts only after the surface has been accepted, so a rejected contact doesn't delay the
    // next one.
    cooldown = Delay;
    CreateDecal(last.position, marks::rotationInto(last.normal), surface, object().eulerAngles().z);
    OnHitCallBack();
}

// Dereferences `DecalObj`, so callers must check it first.
SceneObject& DecalBase::CreateDecal(const Vector3& targetPoint, const Quaternion& rotation, SceneObject* parent,
                                    float angle) {
    SectionHit where(targetPoint, rotation, parent, angle);
    SceneObject& decal =
        marks::Stamp{*DecalObj, where, Anglez, NoDelay, IsSetLayer ? &LayerMaskIndex : nullptr, projectDepth}.put();
    // The limit removes the oldest entry before adding the new decal, so with a local limit of 1
    // the returned decal is still the one that remains.
    limitCount(decal);
    return decal;
}

// --- limits

void DecalBase::limitCount(SceneObject& decal) {
    if (!UseGlobalMaxNum) return LocalCountLimit(&decal);
    try {
        // The `try` covers both obtaining the limit and running it. An exception or an empty
        // function leads to the error message and the local limit.
        if (LimitCountMethod limit = LimitGlobalCount()) return limit(&decal);
    } catch (const std::exception&) {}
    logError("UseGlobalMaxNum is enabled but LimitGlobalCount is not implemented in the derived class!");
    LocalCountLimit(&decal);
}

static void addWithLimit(marks::List& list, int limit, SceneObject* added) {
    // Destroyed decals must go first: they would use up places, and `front()` is dereferenced
    // below. With a limit of 3 and three live decals, the oldest is destroyed and the count stays
    // at 3.
    marks::removeDestroyed(list);
    if (limit > 0 && int(list.size()) >= limit) {
        list.front()->destroy();
        list.erase(list.begin());
    }
    list.emplace_back(added);
}

void DecalBase::LocalCountLimit(SceneObject* decalObj) {
    // With `MaxNum` at 0 or below, decals are unlimited and aren't recorded at all.
    if (MaxNum > 0) addWithLimit(decals, MaxNum, decalObj);
}

void DecalSticker::DecalStickerCountLimitService::LimitCount(SceneObject* decalObj) {
    addWithLimit(*allDecals, *GlobalMaxNum, decalObj);
}

// --- a ray through the prop

void DecalBase::AddPointIfUnique(const Hit& hit, std::vector<Hit>& hits) {
    if (std::none_of(hits.begin(), hits.end(),
                     [&](const Hit& known) { return distance(known.point, hit.point) < 0.001f; }))
        hits.push_back(hit);
}

void DecalBase::CalculateCrossSection() {
    if (!isActive() || cooldown > 0 || !DecalObj) return;
    // Starts even if neither ray hits a listed object.
    cooldown = Delay;
    Vector3 origin = marks::centreOf(object(), HitCollider),
            axis = HitCollider ? HitCollider->object().forward() : object().forward();
    std::vector<Hit> found;
    auto isListed = [&](const Hit& hit) {
        return std::find(ProjectableWhiteList.begin(), ProjectableWhiteList.end(), hit.object()->name()) !=
               ProjectableWhiteList.end();
    };
    // Both rays are cast before any decal is created, so new decals and callbacks can't affect the
    // search. Unlisted objects are passed over, and two hits less than 0.001 apart give one decal.
    for (const Vector3& direction : {-axis, axis}) {
        auto hits = marks::hitsAlong(origin, direction, 1, Layers);
        if (auto hit = std::find_if(hits.begin(), hits.end(), isListed); hit != hits.end())
            AddPointIfUnique(*hit, found);
    }
    for (const Hit& hit : found) {
        if (!hit.collider) continue; // a script has destroyed it
        SceneObject& surface = *hit.object();
        // The layer and depth must be chosen before `CreateCrossSection`, because `CreateDecal`
        // reads both members.
        if (auto* limb = surface.get<RigidGrab>(); limb && IsSetLayer)
            LayerMaskIndex = limb->IsEquipGrabbablesEmpty() ? 3 : 4;
        if (auto depth = depthsByName.find(surface.name()); depth != depthsByName.end()) projectDepth = depth->second;
        sectionHit = SectionHit(hit.point, marks::rotationInto(hit.normal), &surface, object().eulerAngles().z);
        latestDecal = CreateCrossSection();
        OnHitCallBack();
    }
}

SceneObject* DecalBase::CreateCrossSection() {
    if (!sectionHit || !DecalObj) return nullptr;
    // Taking the hit out of `sectionHit` means it yields only one decal; another call without a
    // new hit returns null.
    SectionHit hit = *std::exchange(sectionHit, std::nullopt);
    return &CreateDecal(hit.point, hit.rotation, hit.transform, hit.angle);
}

void DecalBase::ShowHitObj() {
    // Forgets the decal as it shows it, so a second call does nothing. After two hits, only the
    // later decal is shown.
    if (Ref<SceneObject> hidden = std::exchange(latestDecal, nullptr)) hidden->setActive(true);
}

// --- cupping

bool CuppingRaycast::RaycastToColliderSurface(const Vector3& origin, Collider* other, float maxDistance,
                                              Vector3& hitPoint, Vector3& hitNormal) {
    // Gives the outputs defined values for all the failing returns below.
    hitPoint = Vector3(0), hitNormal = up;
    if (!other) return false;
    Vector3 direction = other->closestPoint(origin) - origin;
    // Closer than 0.01 (squared: 0.0001), the direction would be unreliable. The ray then points
    // away from the centre of the bounds, or up if the origin is there too.
    if (dot(direction, direction) < 1e-4f) {
        direction = origin - other->bounds().center;
        if (dot(direction, direction) < 1e-4f) direction = up;
    }
    Hit hit = physics().ray(origin, normalized(direction), maxDistance);
    // Another collider hit instead counts as a failure, as does a surface beyond `maxDistance`.
    if (!hit || hit.collider != other) return false;
    hitPoint = hit.point, hitNormal = hit.normal;
    return true;
}

DESCRIBE(DecalBase, Component) {
    FIELDS(DecalObj, Layers, Delay, TriggerOnCollision, HitCollider, Anglez, NoDelay, DrawGizmos, IsSetLayer,
           LayerMaskIndex, MaxNum, UseGlobalMaxNum, ProjectableWhiteList, WhitListProjectDepths);
    EVENTS(OnHitCallBack);
    METHODS(CalculateCrossSection, CreateCrossSection, ShowHitObj);
}
DESCRIBE(DecalSticker, DecalBase) {}
DESCRIBE(DecalSticker::DecalStickerCountLimitService, Record) {
    FIELDS(GlobalMaxNum);
    METHODS(LimitCount);
}
DESCRIBE(DecalBandaid, DecalBase) {}
DESCRIBE(CuppingRaycast, Component) { method<&Self::RaycastToColliderSurface>("RaycastToColliderSurface"); }
DESCRIBE(PenlightDecalHelper, Component) {
    FIELDS(maxScale, minScale, maxAlpha, minAlpha, maxDistance, projectionDepth);
    PROPERTIES(MaxScale, MinScale, MaxAlpha, MinAlpha, MaxDistance, ProjectionDepth);
}
