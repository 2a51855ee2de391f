#pragma once

#include "engine/graphics/camera.h"
#include "engine/physics/physics.h"
#include "engine/reflect/own_list.h"
#include "engine/ui/rectangle.h"

namespace Palmvane::Interaction {

// Casts a ray through the middle of the screen, which replaces the pointing hand for phone players. Scripts choose the
// hit that counts; without a listener for `OnCheckRaycast` no ray is cast.
class CenterRaycastInteraction : public engine::Component {
public:
    using Object = engine::SceneObject;
    static inline engine::PerWorld<engine::Ref<CenterRaycastInteraction>> Instance;

    std::vector<engine::Hit> raycastHits = std::vector<engine::Hit>(10); // latest hits; unused entries are empty
    uint32_t interactLayerMask = 0, assistantLayerMask = 0, ragdollLayerMask = 0;
    engine::Vector3 lastRayDirection{0};
    float maxDistance = 20; // metres
    bool debugLogHitInfo = false;
    bool debugDrawRay = true, debugUseBtn = false, debugStopUseBtn = false; // unused, kept for existing content
    engine::Event<Object*, const engine::Hit&> OnCenterHit;
    engine::Event<Object*> OnCenterMiss;
    // The listener sets `LastHit` and `lastHasHit`.
    engine::Event<engine::OwnList<std::vector<engine::Hit>>> OnCheckRaycast;
    engine::Hit LastHit;
    bool lastHasHit = false;
    std::unordered_map<engine::Ref<Object>, engine::Vector3, engine::SameObject<Object>, engine::SameObject<Object>>
        AssistantHitObject;
    std::vector<engine::Ref<Object>> RagdollHitObject;
    // The ray goes through this element instead of the middle of the screen.
    engine::Ref<engine::Rectangle> referenceRectTransform;

    Object* LastHitObject() const { return lastHitObject; }
    void SetAssistantLayerMask(int layer) { assistantLayerMask |= 1u << (layer & 31); }
    void AddAssistantLayers(uint32_t layerMask) { assistantLayerMask |= layerMask; }
    void ResetAssistantLayerMask() { assistantLayerMask = originalAssistantLayerMask; }
    std::vector<engine::Ref<Object>> GetAssistantHitObjects() const;
    std::optional<engine::Vector3> GetAssistantHitPoint(Object* object) const;

    void onCreate() override;
    void onFrame() override;
    void onDisable() override;
    void onDestroy() override;

private:
    DESCRIBED;
    engine::Vector2 aimPoint() const;
    size_t cast(const engine::Ray& ray, uint32_t layers);
    void aimAt(Object* object);

    engine::Ref<engine::Camera> mainCamera;
    engine::Ref<Object> lastHitObject;
    uint32_t originalAssistantLayerMask = 0;
};

}
