#pragma once

#include "engine/graphics/renderer.h"

// Merges a mesh with several materials into one with a single material; colours and textures go into an atlas.
class OutputSubMesh : public engine::Component {
public:
    engine::Ref<engine::MeshFilter> meshFilter;
    std::string albedoMapName = "_BaseMap", colorName = "_BaseColor", emissionMapName = "_EmissionMap",
                emissionColorName = "_EmissionColor", emissionIntensity = "_EmissionIntensity";
    bool supportHDR = false;   // unused; kept for existing content
    int packTextureSize = 512; // pixels per side of the atlas

    void SeparateMesh(engine::MeshFilter* filter);
    void CombineMesh(engine::SceneObject* target);
    static engine::Keep<engine::Mesh> GetSubMeshVerex(const engine::Submesh& part, const engine::Mesh& mesh, int index);
    static engine::Keep<engine::Texture> OnePixel(const engine::Color& color);

    void onEnable() override;

private:
    struct Part {
        engine::Ref<engine::MeshFilter> filter;
        engine::Keep<engine::Mesh> mesh; // the part with one material
        engine::Keep<engine::Material> material;
        engine::Color emission{0, 0, 0, 0};
        engine::Rect region;
    };
    engine::Keep<engine::Texture> tinted(const engine::Material* material, const std::string& map,
                                         const engine::Color& tint) const;
    engine::Keep<engine::Texture> packEmission(const engine::Texture& atlas, const std::vector<Part>& parts,
                                               float maxEmission) const;
};
