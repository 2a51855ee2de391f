#pragma once

#include "engine/ragdoll/cloth.h"

namespace Vestiary {

// What all of dress-up leans on.
struct DressUtils {
    enum class PipelineType { Unsupported, BuiltInPipeline, LightPipeline, FullPipeline, NotSet };

    // The number by which bones, items and overlays know each other: stored ones rely on it, so it never changes.
    static int StringToHash(const std::string& str);
    static void ConvertData(const engine::ClothSkinningCoefficient& coefficient, engine::Vector2& pair);
    static void ConvertData(const engine::Vector2& pair, engine::ClothSkinningCoefficient& coefficient);

    static PipelineType DetectPipeline();
    static inline PipelineType pipeline = PipelineType::NotSet; // asked for once
    static std::string
    TranslatedSRPTextureName(const std::string& BuiltinName); // as the present pipeline's shaders call it

    // Ends with the frame; while a `Replaced` is open, only once the new look stands.
    static void DestroySceneObject(engine::Object* obj);
    static void DestroyAvatar(engine::Object* obj) { DestroySceneObject(obj); }

    static float GaussianRandom(float mean, float dev);
    static int GetCardinality(const std::vector<bool>& bitArray);
    static std::string GetAssetFolder(const std::string& path);
};

// What a change of clothes puts aside. It ends when the new look stands; if that fails, all of it is still there.
class Replaced {
public:
    Replaced() : outer(std::exchange(present, this)) {}
    ~Replaced() { present = outer; }
    Replaced(const Replaced&) = delete;
    static bool add(std::function<void()> end); // false: nobody is changing
    void end();

private:
    static inline Replaced* present = nullptr;
    Replaced* outer;
    std::vector<std::function<void()>> ends;
};

}
