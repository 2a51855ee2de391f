/*
 * Puts decals on surfaces that the prop touches or points at. `useExtend` picks the source,
 * contacts or calls of `CalculateCrossSection`; both wait for the same cooldown and end in
 * `CreateDecal`, which stamps the decal and enters it in the lists whose limits are on.
 * `OnHitCallBack` gets the new decal afterwards, when an older one over the limit has already been
 * dealt with.
 */
#include "game/props/prop_decal.h"

using namespace engine;

void PropDecal::InitCallBack(DecalCallback OnHitCallBack, DecalCallback OnDestroyCallBack) {
    this->OnHitCallBack = std::move(OnHitCallBack);
    this->OnDestroyCallBack = std::move(OnDestroyCallBack);
}

void PropDecal::RemoveCallBack() { OnHitCallBack = {}, OnDestroyCallBack = {}; }
void PropDecal::Update() { cooldown -= world().clock.frameTime; }

void PropDecal::OnCollisionEnter(const Contact& contact) {
    if (useExtend || !isActive() || cooldown > 0 || !decalObj || contact.points.empty()) return;
    const ContactPoint& last = contact.points.back();
    SceneObject* surface = last.otherCollider ? &last.otherCollider->object() : nullptr;
    if (!surface || !(surface->layerBit() & layers) || !marks::acceptsDecals(*surface)) return;
    // Starts only after the surface has been accepted, so a refused contact does not delay the
    // next.
    cooldown = delay;
    OnHitCallBack(
        &CreateDecal(SectionHit(last.position, marks::rotationInto(last.normal), surface, object().eulerAngles().z)));
}

SceneObject& PropDecal::CreateDecal(const SectionHit& where) {
    SceneObject& decal = marks::Stamp{*decalObj, where, anglez, noDelay, issetlayer ? &LayerMaskIndex : nullptr}.put();
    // A decal may be in both lists and be destroyed through either, so `add` first drops the
    // destroyed ones.
    if (useGlobalMaxNum && *GlobalMaxNum > 0) add(*GlobalDecals, *GlobalMaxNum, decal);
    if (maxNum > 0) add(decals, maxNum, decal);
    return decal;
}

void PropDecal::add(marks::List& list, int limit, SceneObject& decal) {
    marks::removeDestroyed(list);
    Ref<SceneObject> oldest;
    if (int(list.size()) >= limit) {
        oldest = list.front();
        list.erase(list.begin());
    }
    list.emplace_back(decal); // before the callback, because the owner may read or change the list
    if (!oldest) return;
    if (lua_destroy) OnDestroyCallBack(oldest);
    else oldest->destroy();
}

void PropDecal::CalculateCrossSection() {
    if (!useExtend || !isActive() || cooldown > 0 || !decalObj) return;
    // Unlike a refused contact, a ray that misses also costs the full delay.
    cooldown = delay;
    Vector3 origin = marks::centreOf(object(), hitCollider),
            axis = hitCollider ? hitCollider->object().forward() : object().forward();
    // Looks backwards along the axis first, and forwards only if nothing was hit within 1.
    Hit hit = physics().ray(origin, -axis, 1, layers);
    if (!hit) hit = physics().ray(origin, axis, 1, layers);
    if (!hit) return;
    sectionHit = SectionHit(hit.point, marks::rotationInto(hit.normal), hit.object(), object().eulerAngles().z);
    latestDecal = CreateCrossSection();
    OnHitCallBack(latestDecal);
}

SceneObject* PropDecal::CreateCrossSection() {
    if (!sectionHit || !decalObj) return nullptr;
    // Taking the hit out makes it good for one decal; a second call returns null until a new hit
    // is stored.
    return &CreateDecal(*std::exchange(sectionHit, std::nullopt));
}

void PropDecal::ShowHitObj() {
    if (Ref<SceneObject> hidden = std::exchange(latestDecal, nullptr)) hidden->setActive(true);
}

DESCRIBE(PropDecal, Component) {
    FIELDS(decalObj, layers, delay, maxNum, useExtend, hitCollider, anglez, noDelay, drawGizmos, useGlobalMaxNum);
    EVENTS(OnHitCallBack, OnDestroyCallBack);
    FIELDS(lua_destroy, issetlayer, LayerMaskIndex, GlobalDecals, GlobalMaxNum);
    METHODS(InitCallBack, RemoveCallBack, CalculateCrossSection, CreateCrossSection, ShowHitObj, Update,
            OnCollisionEnter);
}
