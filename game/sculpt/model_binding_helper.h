#pragma once

#include "game/sculpt/plastrel_model.h"
#include "game/sculpt/vertex_object.h"

class Plastrel_ModelBindingHelper;

// On the patient: connects the parts of the body with their skin, one after another.
class SculptingModelHelper : public engine::Component {
public:
    float hairTriggerDistance = 0.3f; // unused, kept for existing content
    bool InitExtended = false;        // unused, kept for existing content
    std::vector<engine::Ref<Plastrel_ModelBindingHelper>> modelBindingHelpers;
    engine::Event<> OnAllModelBindingHelpersInitialized;

    void AddModelBindingHelper(Plastrel_ModelBindingHelper* modelBindingHelper) {
        modelBindingHelpers.push_back(modelBindingHelper);
    }
    engine::Routine StartCoroutineInit();
    engine::Routine StartCoroutineInitEx(); // initializes the parts while their models are hidden
    void onStart() override { starting = start(StartCoroutineInit()); }
    void onEnable() override;

private:
    engine::Routine bindAll();
    engine::RoutineHandle starting;
    bool isBound = false; // true once all parts are bound
};

// On a part of the body: defines which skin a blow to this part bruises, and how strongly.
class Plastrel_ModelBindingHelper : public engine::Component {
public:
    using Transform = engine::SceneObject;

    engine::Ref<Plastrel_Model> model;
    engine::Ref<Transform> modelPivot, modelObject;
    engine::Gradient deformatonGradient;
    float deformationLimit = 0; // maximum swelling of a bruise, metres
    bool createCollider = false, recalculateNormals = true, useBakeVertices = false;
    float colliderIntensity = 1;
    bool isInitialized = false, isRunInitFinish = false;
    std::vector<engine::Ref<VertexObject>> vertexObjects; // objects that stay on the skin
    engine::Ref<SculptingModelHelper> sculptingModelHelper;
    engine::Keep<Plastrel_SculptingWeights> sculptingWeights;
    std::vector<engine::Keep<Plastrel_SubMesh>> subMeshList;
    bool NoAssignment = false;

    engine::Routine InitializeCoroutine();
    void onCreate() override;
    void onStart() override { isRunInitFinish = false; }

private:
    void findModel();
    void configureModel();
    bool isConfigured = false; // true once the model has this part's settings
};
