/*
 * Connects parts of the body with models that can be sculpted. A part registers itself in
 * onCreate; SculptingModelHelper then runs InitializeCoroutine for one part after another and
 * raises its event after the last. A part finds or adds the model, hands over its settings once,
 * and waits until the model is initialized. Parts and models can disappear during these waits, so
 * they are checked again afterwards.
 */
#include "game/sculpt/model_binding_helper.h"

#include "game/mechanisms/ragdoll_helper.h"
#include "game/sculpt/plastrel_thread.h"

using namespace engine;

// --- the whole body

Routine SculptingModelHelper::bindAll() {
    // Works on a copy, because a part that registers during a wait could invalidate the iterators
    // of the original list.
    std::vector<Ref<Plastrel_ModelBindingHelper>> parts = modelBindingHelpers;
    for (auto& part : parts) {
        if (!part) continue;
        auto binding = start(part->InitializeCoroutine());
        co_await binding;
    }
}

Routine SculptingModelHelper::StartCoroutineInit() {
    if (modelBindingHelpers.empty()) co_return;
    auto binding = start(bindAll());
    co_await binding;
    isBound = true;
    OnAllModelBindingHelpersInitialized.raise();
}

// Binds the remaining parts after the patient was deactivated in the meantime.
void SculptingModelHelper::onEnable() {
    // Until onStart has run, `starting` is empty and nothing happens here. A second run visits the
    // bound parts again, but isConfigured keeps them from being set up twice.
    if (starting && !starting->isRunning() && !isBound) starting = start(StartCoroutineInit());
}

Routine SculptingModelHelper::StartCoroutineInitEx() {
    if (modelBindingHelpers.empty()) co_return;
    struct Hidden {
        std::vector<Ref<Renderer>> renderers;
        // Also runs if the routine is destroyed during a wait, so the renderers don't stay hidden.
        // Renderers that were disabled before aren't in the list and stay disabled.
        ~Hidden() {
            for (auto& renderer : renderers)
                if (renderer) renderer->setEnabled(true);
        }
    };
    {
        Hidden hidden;
        for (auto& part : modelBindingHelpers)
            if (part && part->modelObject)
                for (Renderer* renderer : part->modelObject->allInChildren<Renderer>(true))
                    if (renderer->isEnabled()) hidden.renderers.push_back(renderer), renderer->setEnabled(false);
        auto binding = start(bindAll());
        co_await binding;
        co_await frameEnd();
    }
    // The block above has ended, so the listeners find the renderers enabled again.
    OnAllModelBindingHelpersInitialized.raise();
}

// --- one part of the body

void Plastrel_ModelBindingHelper::onCreate() {
    isInitialized = false;
    if (!sculptingModelHelper) sculptingModelHelper = object().inParents<SculptingModelHelper>();
    if (sculptingModelHelper) sculptingModelHelper->AddModelBindingHelper(this);
    else logWarning("{0} can't be bruised: no object above it has a SculptingModelHelper", object().name());
}

Routine Plastrel_ModelBindingHelper::InitializeCoroutine() {
    co_await frameEnd();
    if (!isConfigured) {
        // A part with a model assigned beforehand, or with NoAssignment, ends here without setting
        // isRunInitFinish.
        if (!modelObject || model || NoAssignment) co_return;
        findModel();
        configureModel();
        isConfigured = true;
    }
    while (model && !model->isInitialized) co_await frameEnd();
    // The loop above also ends when the model is gone, so this case must be told apart from
    // success.
    if (!model) {
        logWarning("{0} can't be bruised: {1} has no mesh to sculpt", object().name(),
                   modelObject ? modelObject->name() : "a destroyed object");
        co_return;
    }
    isRunInitFinish = true;
}

void Plastrel_ModelBindingHelper::findModel() {
    model = modelObject->get<Plastrel_Model>();
    if (model) return;
    model = modelObject->add<Plastrel_Model>();
    // The lambda keeps its own copy of the reference, because it outlives the loop.
    for (auto& follower : vertexObjects)
        if (follower)
            model->UpdateVertices.add(*follower,
                                      [follower](const Vertices& vertices) { follower->UpdateVertices(vertices); });
}

void Plastrel_ModelBindingHelper::configureModel() {
    {
        SculptingPause pause(world()); // a blow may be changing the model
        model->pivot = modelPivot ? modelPivot : modelObject;
        model->createCollider = createCollider;
        model->deformationGradient = deformatonGradient;
        model->hitDeformationLimit = deformationLimit;
        model->colliderIntensity = colliderIntensity;
        model->recalculateNormals = recalculateNormals;
        model->useBakeVertices = useBakeVertices;
        // An empty list leaves the model's list as it is.
        if (!subMeshList.empty()) model->subMeshList = subMeshList;
        if (sculptingWeights) model->sculptingWeights = sculptingWeights->weights;
    }
    if (auto* ragdoll = object().inParents<Hestan::RagdollHelper>())
        model->RegisterRagdollHelper(&ragdoll->object(), true);
}

DESCRIBE(SculptingModelHelper, Component) {
    FIELDS(hairTriggerDistance, InitExtended);
    readOnly<&Self::modelBindingHelpers>("modelBindingHelpers");
    EVENTS(OnAllModelBindingHelpersInitialized);
}
DESCRIBE(Plastrel_ModelBindingHelper, Component) {
    FIELDS(model, modelPivot, modelObject, deformatonGradient, deformationLimit, createCollider, recalculateNormals,
           useBakeVertices, colliderIntensity);
    readOnly<&Self::isRunInitFinish>("isRunInitFinish");
    FIELDS(vertexObjects, sculptingModelHelper, sculptingWeights, subMeshList, NoAssignment);
}
