#include "game/render/lod_group_recombine.h"

#include "engine/core/log.h"
#include "engine/graphics/companion.h"
#include "engine/graphics/pipeline.h"

using namespace engine;

namespace Varnholt::GamePlay {

// A part's renderers by level of detail, the finest first. A level that shows nothing is null; the last entry never is.
using Part = std::vector<Ref<Renderer>>;

static bool showsNothing(const Renderer& renderer) {
    auto* skin = dynamic_cast<const SkinnedMeshRenderer*>(&renderer);
    return skin ? !skin->sharedMesh : renderer.sharedMaterials().empty();
}

// Disables all renderers of a part; levelOf enables those that are needed.
static Part take(LodGroup& group) {
    Part part;
    for (Renderer* renderer : group.object().allInChildren<Renderer>(true)) {
        if (isCompanion(*renderer)) continue; // an outline is shown together with its source
        renderer->setEnabled(false);
        part.push_back(showsNothing(*renderer) ? nullptr : renderer);
    }
    group.setEnabled(false);
    while (!part.empty() && !part.back()) part.pop_back();
    return part;
}

// A part without this level uses its next coarser one, or its last one; otherwise the part would be missing.
static LodLevel levelOf(const std::vector<Part>& parts, size_t index, float screenHeight) {
    LodLevel level{screenHeight, {}};
    for (const Part& part : parts) {
        if (part.empty()) continue;
        size_t at = std::min(index, part.size() - 1);
        while (!part[at]) ++at;
        part[at]->setEnabled(true);
        level.renderers.push_back(part[at]);
    }
    return level;
}

void LODGroupRecombine::Recombine() {
    std::vector<LodGroup*> groups = object().allInChildren<LodGroup>();
    if (groups.size() < 2) return;
    lODGroup = object().getOrAdd<LodGroup>();
    std::vector<Part> parts;
    size_t levelCount = 2;
    for (LodGroup* group : groups)
        if (group != lODGroup) levelCount = std::max(levelCount, parts.emplace_back(take(*group)).size());
    logInfo("renderers count:{0}", levelCount);

    constexpr size_t coarse = 3;
    size_t fine = size_t(std::max(Quality::current().level(), 0));
    lODGroup->setLevels({levelOf(parts, fine, Lod0TransitionHeight), levelOf(parts, coarse, Lod1TransitionHeight)});
    lODGroup->recalculateBounds();
}

void LODGroupRecombine::EnableLod(bool enable) {
    if (lODGroup) lODGroup->force(enable ? -1 : 1);
}

}

DESCRIBE(Varnholt::GamePlay::LODGroupRecombine, Component) {
    FIELDS(lODGroup, Lod0TransitionHeight, Lod1TransitionHeight, Lod2TransitionHeight);
    METHODS(Recombine, EnableLod);
}
