#pragma once

#include "engine/graphics/renderer.h"
#include "engine/scene/template.h"
#include "game/sculpt/model_data.h"

// Things that stick to vertices of a face and stay on them while it moves: warts, splinters. Scripts say which.
class VertexObject : public engine::Component {
public:
    using Transform = engine::SceneObject;
    engine::Ref<Transform> face;
    engine::Ref<engine::SkinnedMeshRenderer> skinnedRenderer;
    engine::Ref<engine::Component> ragdollMuscles;
    Indices vertexIDs; // where they may be
    engine::Keep<engine::Template> vertexObject;
    bool create = false;
    engine::Vector2 sizerange{1, 1}, numrange{1, 1};
    float deathsize = 0.1f;
    std::vector<int> vertexIndexMap; // for each vertex of the face the one of `originMesh`; -1: none
    engine::Keep<engine::Mesh> originMesh;
    bool created = false;

    void SetDictionary();
    std::optional<std::vector<engine::Ref<Transform>>> CreatObjects(); // none without a face, and once all are gone
    void CureIndexObj(int index);                                      // it is no longer ours
    void UpdateVertices(const Vertices& vertices);                     // of the sculpted model
    void LateUpdate();
    void onAfterFrame() override { LateUpdate(); }

private:
    engine::SkinnedMeshRenderer* renderer();
    Indices usedvertexIDS;
    std::vector<engine::Ref<Transform>> vertexObjects;
    engine::Keep<engine::Mesh> bakemesh;
};
