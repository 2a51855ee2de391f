#pragma once

#include "engine/graphics/painting.h"

class MeshVertexBaker;

// A patch on the patient's skin. Each of its vertices follows a vertex of the body.
class MeshVertexAlign : public engine::Component {
public:
    engine::Ref<MeshVertexBaker> baker;
    engine::Ref<engine::MeshFilter> meshFilter;
    engine::Ref<engine::SkinnedMeshRenderer> skinnedMeshRenderer; // the body's renderer
    std::vector<int> vertexIndexMap;       // for each vertex of the patch, the body's vertex or -1
    engine::Keep<engine::Mesh> originMesh; // the body's mesh
    engine::Keep<engine::Mesh> mesh;       // the patch's mesh
    bool inited = false;

    // Fills `vertexIndexMap` when the patch is made.
    void SetDictionary(const engine::Vector3& rotation, float distance);
    void MyUpdate();
    static engine::Vector3 rotated(engine::Vector3 vertex, const engine::Vector3& degrees);

private:
    void prepareMesh();
};

// Shows one of the patient's patches, and keeps it on the skin while the body moves.
class MeshVertexBaker : public engine::Component {
public:
    engine::Ref<engine::SceneObject> body;
    engine::Ref<engine::SkinnedMeshRenderer> skinnedMeshRenderer;
    std::vector<engine::Ref<MeshVertexAlign>> aligns;
    engine::Keep<engine::Mesh> bakemesh;
    std::vector<engine::Vector3> vertices, normals; // the body's vertices and normals in the last frame
    engine::Ref<engine::Paintable> texelCounter;    // counts the dirty texels of the chosen patch
    int index = 0;
    bool created = false;

    int CreateIllness(); // chooses a random patch and returns its index, or -1 without patches
    void Cure();
    int GetDirty(); // number of texels that are still dirty
    engine::SceneObject* GetDirtyObj();
    engine::SkinnedMeshRenderer* GetSkinnedMeshRenderer();

    void onStart() override;
    void onAfterFrame() override;

private:
    void bakeBody();
    MeshVertexAlign* chosen() const;
};

struct ColorList {
    std::vector<engine::Color> colors; // one per material slot
};

class MeshColorData : public engine::Asset {
public:
    engine::Keep<engine::Material> unionmaterial;          // replaces all materials unless it is null
    std::vector<engine::Keep<engine::Material>> materials; // the materials that the colours belong to
    std::vector<ColorList> colorlists;
};

// Changes the colours of a mesh's materials.
class MeshColor : public engine::Component {
public:
    engine::Keep<MeshColorData> data;
    std::vector<ColorList> colorlists; // the lists to choose from
    std::vector<int> indexs;           // for each material slot, its index in the lists of `data`

    void UseColorList(const std::vector<engine::Color>& colors);
    void UseColorList(const std::vector<engine::Color>& colors, engine::Renderer* targetRenderer);
    void onCreate() override;

private:
    void findSlots();
};
