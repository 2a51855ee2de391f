#pragma once

#include "game/sculpt/plastrel_model.h"

// Draws how far each vertex was moved into a picture by the model's texture coordinates, for its renderer to look at.
class Plastrel_BakeHeightmap : public engine::Component {
public:
    engine::Ref<engine::MeshFilter> meshFilter;
    engine::Ref<engine::SkinnedMeshRenderer> skinnedMeshRenderer;
    engine::Ref<engine::Renderer> renderer;
    engine::Keep<engine::Asset> computeShader;      // has to be there, no more
    engine::Keep<engine::Texture> heightmapTexture; // what the map shows at first
    int textureSize = 512;
    float maxDeformation = 0.1f; // the longest offset
    engine::Ref<Plastrel_Model> mode;
    engine::Keep<engine::RenderTexture> heightmap;
    engine::Keep<engine::Material> _blitMaterial;
    engine::Keep<engine::Mesh> copyMesh;

    engine::Routine StartBakeAsync();
    void bakeSoon(); // one at a time: a stroke asks in each frame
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
    engine::Routine bakeWhileAsked();
    void makeTarget();
    engine::Material* BlitMaterial();
    bool isAsked = false, isBaking = false;
};
