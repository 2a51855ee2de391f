#pragma once

#include "game/sculpt/plastrel_model.h"
#include "game/sculpt/vertex_object.h"

class Plastrel_ModelBindingHelper;

// On the patient, above the parts of the body: they get their skin one after another.
class SculptingModelHelper : public engine::Component {
public:
    float hairTriggerDistance = 0.3f; // kept for content
    bool InitExtended = false;        // kept for content
    std::vector<engine::Ref<Plastrel_ModelBindingHelper>> modelBindingHelpers;
    engine::Event<> OnAllModelBindingHelpersInitialized;

    void AddModelBindingHelper(Plastrel_ModelBindingHelper* modelBindingHelper) {
        modelBindingHelpers.push_back(modelBindingHelper);
    }
    engine::Routine StartCoroutineInit();
    engine::Routine StartCoroutineInitEx(); // meanwhile nobody sees the models
    void onStart() override { start(StartCoroutineInit()); }

private:
    engine::Routine bindAll();
};

// On a part of the body: says which skin a blow to it bruises, and how badly.
class Plastrel_ModelBindingHelper : public engine::Component {
public:
    using Transform = engine::SceneObject;

    engine::Ref<Plastrel_Model> model;
    engine::Ref<Transform> modelPivot, modelObject;
    engine::Gradient deformatonGradient;
    float deformationLimit = 0; // metres that the worst bruise swells
    bool createCollider = false, recalculateNormals = true, useBakeVertices = false;
    float colliderIntensity = 1;
    bool isInitialized = false, isRunInitFinish = false;
    std::vector<engine::Ref<VertexObject>> vertexObjects; // they stay on the skin
    engine::Ref<SculptingModelHelper> sculptingModelHelper;
    engine::Keep<Plastrel_SculptingWeights> sculptingWeights;
    std::vector<engine::Keep<Plastrel_SubMesh>> subMeshList;
    bool NoAssignment = false;

    engine::Routine InitializeCoroutine();
    void onCreate() override;
    void onStart() override { isRunInitFinish = false; }

private:
    void findModel();
    void hand();
};
