#pragma once

#include "engine/ragdoll/cloth.h"

namespace Vestiary {

// Helpers for all dress-up code.
struct DressUtils {
    enum class PipelineType { Unsupported, BuiltInPipeline, LightPipeline, FullPipeline, NotSet };

    // Hash of the name of a bone, item or overlay. It must never change, because stored data contains it.
    static int StringToHash(const std::string& str);
    static void ConvertData(const engine::ClothSkinningCoefficient& coefficient, engine::Vector2& pair);
    static void ConvertData(const engine::Vector2& pair, engine::ClothSkinningCoefficient& coefficient);

    static PipelineType DetectPipeline();
    static inline PipelineType pipeline = PipelineType::NotSet; // detected at the first use
    // Returns the name that the current pipeline's shaders use for this texture.
    static std::string TranslatedSRPTextureName(const std::string& BuiltinName);

    // Destroys the object. While an avatar changes clothes, this happens only after the new outfit is complete.
    static void DestroySceneObject(engine::Object* obj);
    static void DestroyAvatar(engine::Object* obj) { DestroySceneObject(obj); }

    static float GaussianRandom(float mean, float dev);
    static int GetCardinality(const std::vector<bool>& bitArray);
    static std::string GetAssetFolder(const std::string& path);
};

// Delays the destruction of an old outfit until the new one is complete. If the change fails, nothing is destroyed.
class DelayedDestruction {
public:
    DelayedDestruction() : outer(std::exchange(current, this)) {}
    ~DelayedDestruction() { current = outer; }
    DelayedDestruction(const DelayedDestruction&) = delete;
    static bool add(std::function<void()> destroy); // false when no change is in progress
    void destroyAll();

private:
    static inline DelayedDestruction* current = nullptr;
    DelayedDestruction* outer;
    std::vector<std::function<void()>> destroyers;
};

}
