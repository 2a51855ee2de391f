#pragma once

#include "engine/graphics/decal.h"
#include "engine/scene/world.h"

enum class FadeMode { None, Linear, Curve };

// Orders decals, so that later ones are drawn over earlier ones. A decal can fade by itself or when a water gun hits
// it.
class DecalProjectorHelper : public engine::Component {
public:
    engine::Ref<engine::DecalProjector> projector; // on the same object
    bool destroyOnFadeout = false, fadeoutOnStart = false;
    bool isFading = false;
    FadeMode fadeMode = FadeMode::None;
    float fadeDelta = 1; // seconds
    engine::Curve animationCurve;
    float accumulatedTime = 0;

    int RenderOrder() const { return _renderOrder; } // 2000 and up
    void RenderOrder(int value) { _renderOrder = value; }
    int Priority() const { return _priority; } // 0 is the oldest
    void Priority(int priority) { _priority = priority; }
    static int AllDecalCount() { return int(allDecals->size()); }
    static void RemoveFirstDecal();

    void ProjectDecal(const engine::Vector3& position, const engine::Vector3& forward, const engine::Vector3& up,
                      const engine::Vector2& size, float depth);
    void ProjectDecal(const engine::Vector3& position, const engine::Quaternion& rotation, const engine::Vector2& size,
                      float depth);
    void ProjectDecalDefault(const engine::Vector3& position, const engine::Vector3& forward,
                             const engine::Vector3& up);
    void ProjectDecalDefault(const engine::Vector3& position, const engine::Quaternion& rotation);

    void StartFadeout();
    void FadeOutLinear();
    void FadeOutCurve();
    void onHitByWaterGun();

    void onEnable() override;
    void onStart() override;
    void onFrame() override;
    void onDestroy() override;

private:
    DESCRIBED;
    static inline engine::PerWorld<std::vector<engine::Ref<DecalProjectorHelper>>> allDecals; // the oldest first
    void registerDecal();
    void unregisterDecal();
    void applyRenderOrder();
    void fade();
    template <class Factor> void advanceFade(const Factor& factorAt);
    int _renderOrder = 2000, _priority = 0;
    engine::Ref<engine::Material> ownMaterial; // the projector's own copy of its material
};
