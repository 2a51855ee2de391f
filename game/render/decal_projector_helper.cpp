#include "game/render/decal_projector_helper.h"

using namespace engine;

void DecalProjectorHelper::onEnable() { joinOthers(); } // the first picture has it on top already
void DecalProjectorHelper::onStart() {
    joinOthers();
    if (fadeoutOnStart) isFading = true;
    accumulatedTime = 0;
}
void DecalProjectorHelper::joinOthers() {
    projector = object().get<DecalProjector>();
    if (!projector) return;
    if (std::find(_allDecals->begin(), _allDecals->end(), this) == _allDecals->end()) {
        _priority = AllDecalCount();
        _renderOrder = 2000 + _priority;
        _allDecals->push_back(this);
    }
    order();
}
void DecalProjectorHelper::onDestroy() { leaveOthers(); }

void DecalProjectorHelper::order() {
    static const Property drawOrder("_DrawOrder");
    if (!projector || !projector->material) return;
    if (own != projector->material.get()) {
        projector->material = projector->material->copy();
        own = projector->material;
    }
    projector->material->setRenderQueue(_renderOrder);
    projector->material->setFloat(drawOrder, float(_renderOrder));
}
// Those that came later close up.
void DecalProjectorHelper::leaveOthers() {
    auto& all = *_allDecals;
    auto at = std::find(all.begin(), all.end(), this);
    if (at == all.end()) return;
    for (at = all.erase(at); at != all.end(); ++at) {
        DecalProjectorHelper* later = *at;
        if (!later) continue;
        --later->_priority, --later->_renderOrder;
        later->order();
    }
}
// It leaves the list at once, so that whoever makes room removes another one each time.
void DecalProjectorHelper::RemoveFirstDecal() {
    if (_allDecals->empty()) return;
    Ref<DecalProjectorHelper> first = _allDecals->front();
    first->leaveOthers();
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

void DecalProjectorHelper::StartFadeout() { accumulatedTime = 0, isFading = true; }

template <class Factor> void DecalProjectorHelper::step(const Factor& factorAt) {
    if (!projector) return;
    accumulatedTime += world().clock.frameTime;
    float t = fadeDelta > 0 ? accumulatedTime / fadeDelta : 1;
    projector->fadeFactor = factorAt(t);
    if (t < 1) return;
    isFading = false;
    if (destroyOnFadeout) object().destroy();
}
void DecalProjectorHelper::FadeOutLinear() {
    step([](float t) { return 1 - clamp01(t); });
}
void DecalProjectorHelper::FadeOutCurve() {
    step([&](float t) { return animationCurve.evaluate(t); });
}
void DecalProjectorHelper::fade() {
    if (fadeMode == FadeMode::Linear) FadeOutLinear();
    else if (fadeMode == FadeMode::Curve) FadeOutCurve();
}
void DecalProjectorHelper::onFrame() {
    if (isFading) fade();
}
void DecalProjectorHelper::onHitByWaterGun() {
    isFading = false;
    fade();
}

DESCRIBE_ENUM(FadeMode, None, Linear, Curve);
DESCRIBE(DecalProjectorHelper, Component) {
    field<&Self::destroyOnFadeout>("destroyOnFadeout");
    field<&Self::fadeoutOnStart>("fadeoutOnStart");
    field<&Self::isFading>("isFading");
    field<&Self::fadeMode>("fadeMode");
    field<&Self::fadeDelta>("fadeDelta");
    field<&Self::animationCurve>("animationCurve");
    field<&Self::accumulatedTime>("accumulatedTime");
    field<&Self::projector>("projector");
    field<&Self::_renderOrder>("_renderOrder").isStored = false; // a copy takes one of its own
    field<&Self::_priority>("_priority").isStored = false;
    property<Args<>::of(&Self::RenderOrder), Args<int>::of(&Self::RenderOrder)>("RenderOrder");
    property<Args<>::of(&Self::Priority), Args<int>::of(&Self::Priority)>("Priority");
    property<&Self::AllDecalCount>("AllDecalCount");
    method<&Self::RemoveFirstDecal>("RemoveFirstDecal");
    method<Args<const Vector3&, const Vector3&, const Vector3&, const Vector2&, float>::of(&Self::ProjectDecal)>(
        "ProjectDecal");
    method<Args<const Vector3&, const Quaternion&, const Vector2&, float>::of(&Self::ProjectDecal)>("ProjectDecal");
    method<Args<const Vector3&, const Vector3&, const Vector3&>::of(&Self::ProjectDecalDefault)>("ProjectDecalDefault");
    method<Args<const Vector3&, const Quaternion&>::of(&Self::ProjectDecalDefault)>("ProjectDecalDefault");
    method<&Self::StartFadeout>("StartFadeout");
    method<&Self::FadeOutLinear>("FadeOutLinear");
    method<&Self::FadeOutCurve>("FadeOutCurve");
    method<&Self::onHitByWaterGun>("onHitByWaterGun");
}
