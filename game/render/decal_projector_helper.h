#pragma once

#include "engine/graphics/decal.h"
#include "engine/scene/world.h"

enum class FadeMode { None, Linear, Curve };

// A decal among others: later ones lie over earlier ones, and it fades by itself or as the water gun washes it off.
class DecalProjectorHelper : public engine::Component {
public:
    engine::Ref<engine::DecalProjector> projector; // the one beside it
    bool destroyOnFadeout = false, fadeoutOnStart = false;
    bool isFading = false;
    FadeMode fadeMode = FadeMode::None;
    float fadeDelta = 1; // seconds
    engine::Curve animationCurve;
    float accumulatedTime = 0;

    int RenderOrder() const { return _renderOrder; } // 2000 and up
    void RenderOrder(int order) { _renderOrder = order; }
    int Priority() const { return _priority; } // 0 is the oldest
    void Priority(int priority) { _priority = priority; }
    static int AllDecalCount() { return int(_allDecals->size()); }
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
    static inline engine::PerWorld<std::vector<engine::Ref<DecalProjectorHelper>>> _allDecals; // the oldest first
    void joinOthers();
    void leaveOthers();
    void order();
    void fade();
    template <class Factor> void step(const Factor& factorAt);
    int _renderOrder = 2000, _priority = 0;
    engine::Ref<engine::Material> own; // the projector's, copied
};
