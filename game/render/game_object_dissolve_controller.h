#pragma once

#include "engine/animation/tween.h"
#include "engine/graphics/particles.h"
#include "engine/scene/routine.h"
#include "engine/scene/world.h"

// Dissolves objects and lets them reappear: a glowing edge moves over them.
class GameObjectDissolveController : public engine::Component {
public:
    enum class DissolveType { Verticle, Vertex }; // by height, or by the red of the vertex colours

    engine::Ref<engine::ParticleEffect> visualEffect; // particles along the edge
    int dissolveIndex = 0;                            // key in `allControllers`
    bool initOnEnable = true, hasCollectMaterial = false;
    bool createMaterial = false;                           // copies even materials that no other renderer uses
    float showDelay = 0;                                   // seconds before `ShowSelf` begins
    std::vector<engine::Ref<engine::SceneObject>> targets; // empty: the component's own object
    DissolveType type = DissolveType::Verticle;
    bool dissolveReverce = false;
    engine::Keep<engine::Texture> noiseTexture2D;
    engine::Color dissolveColor{0, 0, 0, 0};
    engine::Vector4 dissolveST{1, 1, 1, 1}; // tiling and offset of the noise
    float currentHeight = 1000, dissolveLerpDistance = 0.1f;
    float dissolveVertexPower = 10, currentColorIncrement = -10;
    float maxColorIncrement = 1; // unused; kept for existing content
    float currrentVFXParticleEdge = -10;

    static inline engine::PerWorld<std::map<int, engine::Ref<GameObjectDissolveController>>> allControllers;
    static inline engine::PerWorld<int> currentDissolveIndex;

    // Animates currentHeight by `value`, or currentColorIncrement to `value`, depending on `type`.
    void ShowSelf(float value, float time, std::function<void()> action = {});
    void ShowSelfNow(float value);
    void ShowVFXEffect(float value, float time, std::function<void()> action = {});
    void SendVFXEvent(const std::string& eventName);
    void SetMaterialMesh(engine::SkinnedMeshRenderer* skin);
    void CollectMaterials();
    void StartDissolve();

    void onEnable() override;
    void onBeforeRender() override;
    void onDisable() override;
    void onDestroy() override;

private:
    struct Slot { // a material slot whose material was replaced by a copy
        engine::Ref<engine::Renderer> renderer;
        int index = 0;
        engine::Keep<engine::Material> original, copy;
    };
    void collect(engine::Renderer& renderer);
    void animate(float value, float time, std::function<void()> action);
    engine::Routine animateLater(float value, float time, std::function<void()> action);
    void writeProperties();

    std::vector<engine::Keep<engine::Material>> materials;
    std::vector<Slot> slots;
    engine::Keep<engine::ValueTween> currentTween, vfxTween;
};
