/*
 * Provides small helpers for name hashes, cloth coefficients, texture names, random numbers and
 * deletion. DestroySceneObject wraps the deletion in a call and offers it to the current
 * DelayedDestruction, which keeps it until destroyAll; without one, the call runs at once.
 */
#include "game/dressup/dress_utils.h"

#include "engine/animation/animator.h"
#include "engine/graphics/pipeline.h"

using namespace engine;

namespace Vestiary {

int DressUtils::StringToHash(const std::string& str) { return Animator::idOf(str); }

void DressUtils::ConvertData(const ClothSkinningCoefficient& coefficient, Vector2& pair) {
    // The collision distance goes into x and the maximum distance into y. The overload below reads
    // them in the same order, so change both together.
    pair = {coefficient.collisionSphereDistance, coefficient.maxDistance};
}

void DressUtils::ConvertData(const Vector2& pair, ClothSkinningCoefficient& coefficient) {
    coefficient.maxDistance = pair.y;
    coefficient.collisionSphereDistance = pair.x;
}

// The engine has a single pipeline, whose shaders use the light pipeline's texture names.
DressUtils::PipelineType DressUtils::DetectPipeline() { return PipelineType::LightPipeline; }

std::string DressUtils::TranslatedSRPTextureName(const std::string& BuiltinName) {
    if (pipeline == PipelineType::NotSet) pipeline = DetectPipeline();
    if (pipeline != PipelineType::LightPipeline && pipeline != PipelineType::FullPipeline) return BuiltinName;
    return BuiltinName == "_MainTex" ? "_BaseMap" : BuiltinName == "_MetallicMap" ? "_MaskMap" : BuiltinName;
}

void DressUtils::DestroySceneObject(Object* obj) {
    if (!obj) return;
    std::function<void()> destroy;
    if (auto* object = dynamic_cast<SceneObject*>(obj)) {
        // A scene object or component is tested again when the call runs, because it may be gone
        // after the delay. An asset is held by a Keep, so it lives until then.
        destroy = [object = Ref<SceneObject>(object)] {
            if (object) object->destroy();
        };
    } else if (auto* component = dynamic_cast<Component*>(obj)) {
        destroy = [component = Ref<Component>(component)] {
            if (component) SceneObject::destroy(*component);
        };
    } else if (auto* asset = dynamic_cast<Counted*>(obj)) {
        destroy = [asset = Keep<Counted>(asset)] {
            if (auto* target = dynamic_cast<RenderTexture*>(asset.get())) target->release();
            if (asset) asset->destroy();
        };
    } else {
        return;
    }
    // add receives a copy, so destroy can still be called here when it returns false.
    if (!DelayedDestruction::add(destroy)) destroy();
}

float DressUtils::GaussianRandom(float mean, float dev) {
    // The logarithm of 0 is infinite, so the first number is kept at 1e-9 or above. This also
    // limits the result to about 6.4 times dev from the mean.
    float first = std::max(chance().value(), 1e-9f), second = chance().value();
    return std::sqrt(-2 * std::log(first)) * std::sin(6.2831855f * second) * dev + mean;
}

int DressUtils::GetCardinality(const std::vector<bool>& bitArray) {
    return int(std::count(bitArray.begin(), bitArray.end(), true));
}

std::string DressUtils::GetAssetFolder(const std::string& path) {
    size_t last = path.rfind('/');
    // Without the last slash: a/b/c.png gives a/b, and c.png gives an empty string.
    return last == path.npos ? "" : path.substr(0, last);
}

bool DelayedDestruction::add(std::function<void()> destroy) {
    if (!current) return false;
    current->destroyers.push_back(std::move(destroy));
    return true;
}

void DelayedDestruction::destroyAll() {
    // Moved out first, so that a second destroyAll doesn't run the same calls again.
    auto all = std::exchange(destroyers, {});
    current = outer; // so that objects destroyed by these calls are not delayed again
    for (auto& destroy : all) destroy();
    current = this;
}

}

using Vestiary::DressUtils;
DESCRIBE_ENUM(Vestiary::DressUtils::PipelineType, Unsupported, BuiltInPipeline, LightPipeline, FullPipeline, NotSet);
DESCRIBE(Vestiary::DressUtils, Record) {
    METHODS(StringToHash, TranslatedSRPTextureName, DetectPipeline, DestroySceneObject, DestroyAvatar, GaussianRandom,
            GetCardinality, GetAssetFolder);
}
