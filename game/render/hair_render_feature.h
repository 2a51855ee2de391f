#pragma once

#include "engine/graphics/pipeline.h"
#include "engine/scene/world.h"

// Draws special passes of shaders, such as those for hair: first its dense parts, then its fine ends.
class HairRenderFeature : public engine::RenderFeature {
public:
    enum class QueueType { Opaque, Transparent };
    struct FilterSettings {
        QueueType RenderQueueType = QueueType::Opaque;
        uint32_t LayerMask = ~0u;
        std::vector<std::string> PassNames{"HairRendererBase", "HairRenderer"};
    };
    struct PassSettings {
        std::string passTag = "HairRenderer";
        engine::PassPoint PassEvent = engine::PassPoint::AfterOpaque;
        int QueueMin = 2000, QueueMax = 5000;
        FilterSettings filterSettings;
    };
    PassSettings settings;
    static inline engine::PerWorld<engine::Ref<HairRenderFeature>> instance; // the feature that was created last

    void create() override;
    void addPasses(engine::PassList& passes, engine::Camera& camera) override;

private:
    engine::Keep<engine::RenderPass> pass;
};
