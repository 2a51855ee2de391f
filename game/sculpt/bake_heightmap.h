#pragma once

#include "game/sculpt/plastrel_model.h"

// Renders the offset of each vertex into a heightmap, by the model's texture coordinates, and passes the map to the
// model's renderer.
class Plastrel_BakeHeightmap : public engine::Component {
public:
    engine::Ref<engine::MeshFilter> meshFilter;
    engine::Ref<engine::SkinnedMeshRenderer> skinnedMeshRenderer;
    engine::Ref<engine::Renderer> renderer;
    engine::Keep<engine::Asset> computeShader;      // must exist, but isn't used
    engine::Keep<engine::Texture> heightmapTexture; // initial content of `heightmap`
    int textureSize = 512;
    float maxDeformation = 0.1f; // length of the longest offset
    engine::Ref<Plastrel_Model> mode;
    engine::Keep<engine::RenderTexture> heightmap;
    engine::Keep<engine::Material> blitMaterial;
    engine::Keep<engine::Mesh> copyMesh;

    engine::Routine StartBakeAsync();
    void requestBake(); // bakes as soon as no other bake is running; a stroke calls this in each frame
    void BakeDeformationByBlit(float maxDeformation);
    float CalculateMaxDeformation(const Plastrel_Model* model) const;
    void SetHeightmapPropertyBlock();
    void SaveHeightmap(const std::string& path);
    void ReadExr();
    void CopyMesh();
    bool PreInit();
    void ReleaseResources();

    void onEnable() override;
    void onDestroy() override { ReleaseResources(); }

private:
    engine::Routine bakeWhileRequested();
    void makeTarget();
    engine::Material* BlitMaterial();
    bool isRequested = false, isBaking = false;
};
