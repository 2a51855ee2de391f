#pragma once

#include "engine/graphics/renderer.h"
#include "engine/scene/template.h"
#include "game/sculpt/model_data.h"

// Attaches objects such as warts and splinters to vertices of a face, where they stay while the face moves.
class VertexObject : public engine::Component {
public:
    using Transform = engine::SceneObject;
    engine::Ref<Transform> face;
    engine::Ref<engine::SkinnedMeshRenderer> skinnedRenderer;
    engine::Ref<engine::Component> ragdollMuscles; // unused; kept for existing content
    Indices vertexIDs;                             // vertices that can have an object
    engine::Keep<engine::Template> vertexObject;
    bool create = false;
    engine::Vector2 sizerange{1, 1}, numrange{1, 1};
    float deathsize = 0.1f;          // unused; kept for existing content
    std::vector<int> vertexIndexMap; // for each vertex of the face, its index in `originMesh`; -1: none
    engine::Keep<engine::Mesh> originMesh;
    bool created = false;

    void SetDictionary();
    // Creates the objects on the first call. Returns null if there is no face, or all objects were removed.
    std::optional<std::vector<engine::Ref<Transform>>> CreatObjects();
    void CureIndexObj(int index);                  // stops moving the object
    void UpdateVertices(const Vertices& vertices); // called with the vertices of the sculpted model
    void LateUpdate();
    void onAfterFrame() override { LateUpdate(); }

private:
    engine::SkinnedMeshRenderer* renderer();
    Indices usedvertexIDS;
    std::vector<engine::Ref<Transform>> vertexObjects;
    engine::Keep<engine::Mesh> bakemesh, ownMesh;
};
