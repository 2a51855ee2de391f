/*
 * Draws the renderers that match the feature's queue range, layers and shader pass names as an
 * extra pass of the pipeline. One pass object is made in create and handed over again by each
 * addPasses, so create must run first. The pass reads the settings whenever it draws, so edits to
 * them take effect without creating the feature again.
 */
#include "game/render/hair_render_feature.h"

using namespace engine;

namespace {
class HairPass : public RenderPass {
public:
    explicit HairPass(HairRenderFeature& feature) : feature(feature) {}
    void draw(PassContext& context) override {
        if (!feature) return;
        const HairRenderFeature::PassSettings& from = feature->settings;
        filter.queueFrom = from.QueueMin, filter.queueTo = from.QueueMax;
        filter.layers = from.filterSettings.LayerMask;
        // Blended surfaces need the far ones drawn first.
        filter.backToFront = from.filterSettings.RenderQueueType == HairRenderFeature::QueueType::Transparent;
        // The names are copied only after a change, which spares copying a vector of strings on
        // each draw.
        if (filter.passes != from.filterSettings.PassNames) filter.passes = from.filterSettings.PassNames;
        context.drawRenderers(filter);
    }

private:
    Ref<HairRenderFeature> feature;
    PassContext::Filter filter;
};
}

void HairRenderFeature::create() {
    instance = Ref<HairRenderFeature>(this);
    pass = make<HairPass>(*this);
}

void HairRenderFeature::addPasses(PassList& passes, Camera&) {
    pass->point = settings.PassEvent;
    passes.add(*pass);
}

DESCRIBE_ENUM(HairRenderFeature::QueueType, Opaque, Transparent);
DESCRIBE(HairRenderFeature::FilterSettings, Record) { FIELDS(RenderQueueType, LayerMask, PassNames); }

DESCRIBE(HairRenderFeature::PassSettings, Record) { FIELDS(passTag, PassEvent, QueueMin, QueueMax, filterSettings); }

DESCRIBE(HairRenderFeature, RenderFeature) { FIELDS(settings, instance); }
