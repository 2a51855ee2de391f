#pragma once

#include "engine/graphics/painting.h"

class MeshVertexBaker;

// A patch on the patient's skin: each of its vertices follows one of the body.
class MeshVertexAlign : public engine::Component {
public:
    engine::Ref<MeshVertexBaker> baker;
    engine::Ref<engine::MeshFilter> meshFilter;
    engine::Ref<engine::SkinnedMeshRenderer> skinnedMeshRenderer; // the body's
    std::vector<int> vertexIndexMap;                              // for each own vertex that of the body, or -1
    engine::Keep<engine::Mesh> originMesh, mesh;                  // the body's, and its own
    bool inited = false;

    void SetDictionary(const engine::Vector3& rotation, float distance); // while it is made
    void MyUpdate();
    static engine::Vector3 rotated(engine::Vector3 vertex, const engine::Vector3& degrees);

private:
    void takeMesh();
};

// Shows one of the patient's patches, and keeps it on the skin as that moves.
class MeshVertexBaker : public engine::Component {
public:
    engine::Ref<engine::SceneObject> body;
    engine::Ref<engine::SkinnedMeshRenderer> skinnedMeshRenderer;
    std::vector<engine::Ref<MeshVertexAlign>> aligns;
    engine::Keep<engine::Mesh> bakemesh;
    std::vector<engine::Vector3> vertices, normals; // the body's, in the last frame
    engine::Ref<engine::Paintable> texelCounter;    // of the chosen patch
    int index = 0;
    bool created = false;

    int CreateIllness(); // the chosen one, or -1
    void Cure();
    int GetDirty(); // texels that are left
    engine::SceneObject* GetDirtyObj();
    engine::SkinnedMeshRenderer* GetSkinnedMeshRenderer();

    void onStart() override;
    void onAfterFrame() override;

private:
    void bakeBody();
    MeshVertexAlign* chosen() const;
};

struct ColorList {
    std::vector<engine::Color> colors; // one a slot
};
class MeshColorData : public engine::Asset {
public:
    engine::Keep<engine::Material> unionmaterial;          // in place of all, where there is one
    std::vector<engine::Keep<engine::Material>> materials; // that the colours were made for
    std::vector<ColorList> colorlists;
};

// Gives the materials of a mesh other colours.
class MeshColor : public engine::Component {
public:
    engine::Keep<MeshColorData> data;
    std::vector<ColorList> colorlists; // to choose from
    std::vector<int> indexs;           // for each slot the place in the data's lists

    void UseColorList(const std::vector<engine::Color>& colors);
    void UseColorList(const std::vector<engine::Color>& colors, engine::Renderer* targetRenderer);
    void onCreate() override;

private:
    void findSlots();
};
