/*
 * Keeps decals in a shared list whose order decides how they are drawn, and fades them out by
 * themselves or under water. Registration puts a decal at the end of the list and gives it its own
 * material with a matching render queue; removal moves the later ones down. The fade that runs in
 * `onFrame` and the hits of the water gun both go through `fade`, so they advance the same
 * accumulated time.
 */
#include "game/render/decal_projector_helper.h"

using namespace engine;

void DecalProjectorHelper::onEnable() { registerDecal(); } // before the first frame is drawn

void DecalProjectorHelper::onStart() {
    // Repeating this is harmless, since a listed decal only has its order applied again. It also
    // registers a decal whose projector was missing in `onEnable`.
    registerDecal();
    if (fadeoutOnStart) isFading = true;
    accumulatedTime = 0;
}

void DecalProjectorHelper::registerDecal() {
    projector = object().get<DecalProjector>();
    if (!projector) return;
    if (std::find(allDecals->begin(), allDecals->end(), this) == allDecals->end()) {
        // The count is taken before the decal is added: the first gets priority 0 and order 2000,
        // the third 2 and 2002.
        _priority = AllDecalCount();
        _renderOrder = 2000 + _priority;
        allDecals->push_back(this);
    }
    applyRenderOrder();
}

void DecalProjectorHelper::onDestroy() { unregisterDecal(); }

void DecalProjectorHelper::applyRenderOrder() {
    static const Property drawOrder("_DrawOrder");
    if (!projector || !projector->material) return;
    // Decals with a common material would all take the order written last, so each gets a copy.
    // Remembering it avoids copying on every call, while a newly assigned material is copied
    // again.
    if (ownMaterial != projector->material.get()) {
        projector->material = projector->material->copy();
        ownMaterial = projector->material;
    }
    projector->material->setRenderQueue(_renderOrder);
    projector->material->setFloat(drawOrder, float(_renderOrder));
}

// Removes the decal from the list. All later decals move down by one in priority and drawing order.
void DecalProjectorHelper::unregisterDecal() {
    auto& all = *allDecals;
    auto at = std::find(all.begin(), all.end(), this);
    if (at == all.end()) return;
    // `erase` returns the element after the removed one. If priority 1 of 0 to 3 goes, 2 and 3
    // become 1 and 2, so priorities keep matching the positions in the list.
    for (at = all.erase(at); at != all.end(); ++at) {
        DecalProjectorHelper* later = *at;
        if (!later) continue;
        --later->_priority, --later->_renderOrder;
        later->applyRenderOrder();
    }
}

// The decal leaves the list at once, so that the next call removes another one.
void DecalProjectorHelper::RemoveFirstDecal() {
    if (allDecals->empty()) return;
    // Taken before `unregisterDecal` changes the front of the list.
    Ref<DecalProjectorHelper> first = allDecals->front();
    first->unregisterDecal();
    first->object().destroy();
}

void DecalProjectorHelper::ProjectDecal(const Vector3& position, const Vector3& forward, const Vector3& up,
                                        const Vector2& size, float depth) {
    ProjectDecal(position, lookRotation(forward, up), size, depth);
}

void DecalProjectorHelper::ProjectDecal(const Vector3& position, const Quaternion& rotation, const Vector2& size,
                                        float depth) {
    ProjectDecalDefault(position, rotation);
    if (!projector) projector = object().get<DecalProjector>(); // it may not have started yet
    if (projector) projector->size = {size, depth};
}

void DecalProjectorHelper::ProjectDecalDefault(const Vector3& position, const Vector3& forward, const Vector3& up) {
    ProjectDecalDefault(position, lookRotation(forward, up));
}
void DecalProjectorHelper::ProjectDecalDefault(const Vector3& position, const Quaternion& rotation) {
    object().setPose(position, rotation);
}

// Starts from the beginning, even if water has already faded the decal partly.
void DecalProjectorHelper::StartFadeout() { accumulatedTime = 0, isFading = true; }

template <class Factor> void DecalProjectorHelper::advanceFade(const Factor& factorAt) {
    if (!projector) return;
    accumulatedTime += world().clock.frameTime;
    // With a `fadeDelta` of 2 and 0.5 accumulated, t is 0.25 and the linear factor 0.75. A
    // duration of 0 or less ends the fade in this call.
    float t = fadeDelta > 0 ? accumulatedTime / fadeDelta : 1;
    projector->fadeFactor = factorAt(t);
    if (t < 1) return;
    isFading = false;
    if (destroyOnFadeout) object().destroy();
}

void DecalProjectorHelper::FadeOutLinear() {
    advanceFade([](float t) { return 1 - clamp01(t); });
}
void DecalProjectorHelper::FadeOutCurve() {
    // The curve gets t unclamped, so the last step may evaluate it slightly beyond 1.
    advanceFade([&](float t) { return animationCurve.evaluate(t); });
}

void DecalProjectorHelper::fade() {
    // With `FadeMode::None` no time accumulates, so the decal neither fades nor gets destroyed,
    // even under water.
    if (fadeMode == FadeMode::Linear) FadeOutLinear();
    else if (fadeMode == FadeMode::Curve) FadeOutCurve();
}

void DecalProjectorHelper::onFrame() {
    if (isFading) fade();
}

void DecalProjectorHelper::onHitByWaterGun() {
    // From the first hit on, the decal fades only while it is being hit. Each hit adds the time of
    // one frame, and the jet hits every second frame, so a `fadeDelta` of 2 s takes about 4 s of
    // water.
    isFading = false;
    fade();
}

DESCRIBE_ENUM(FadeMode, None, Linear, Curve);
DESCRIBE(DecalProjectorHelper, Component) {
    FIELDS(destroyOnFadeout, fadeoutOnStart, isFading, fadeMode, fadeDelta, animationCurve, accumulatedTime, projector);
    field<&Self::_renderOrder>("_renderOrder").isStored = false; // each copy gets its own value
    field<&Self::_priority>("_priority").isStored = false;
    property<Args<>::of(&Self::RenderOrder), Args<int>::of(&Self::RenderOrder)>("RenderOrder");
    property<Args<>::of(&Self::Priority), Args<int>::of(&Self::Priority)>("Priority");
    PROPERTIES(AllDecalCount);
    METHODS(RemoveFirstDecal);
    // The overloads share one name, so each has to be selected by its argument types.
    method<Args<const Vector3&, const Vector3&, const Vector3&, const Vector2&, float>::of(&Self::ProjectDecal)>(
        "ProjectDecal");
    method<Args<const Vector3&, const Quaternion&, const Vector2&, float>::of(&Self::ProjectDecal)>("ProjectDecal");
    method<Args<const Vector3&, const Vector3&, const Vector3&>::of(&Self::ProjectDecalDefault)>("ProjectDecalDefault");
    method<Args<const Vector3&, const Quaternion&>::of(&Self::ProjectDecalDefault)>("ProjectDecalDefault");
    METHODS(StartFadeout, FadeOutLinear, FadeOutCurve, onHitByWaterGun);
}
