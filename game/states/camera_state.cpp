/*
 * Puts a stored list of settings onto a camera when a state is entered, and can add new entries to
 * that list. Entering sets the on/off switch first, then the projection mode, then the entries.
 * Each entry is dispatched twice: its main type picks a method, and there its sub-type picks the
 * camera member to write and the value of the entry to read. The methods that create entries
 * append to the same list that entering reads.
 */
#include "game/states/camera_state.h"

using namespace engine;

namespace Varnholt::ObjectStateManager {

// Without a camera the state does nothing, and with enable false it only switches the camera off.
// Entries are applied in list order, so the later of two entries for one setting wins: fields of
// view of 60 and then 40 leave 40.
void CameraState::EnterState() {
    if (!camera) return;
    camera->setEnabled(enable);
    if (!enable) return;
    camera->orthographic = isOrthographic;
    for (auto& property : mainProperties) ApplyPropertyValue(property);
}

// Tests the camera once for the methods it calls, which use it without a test of their own. A type
// outside the enum matches no case and changes nothing.
void CameraState::ApplyPropertyValue(const MainProperty& property) {
    if (!camera) return;
    switch (property.type) {
    case MainPropertyType::RenderType: return ApplyRenderType(property);
    case MainPropertyType::ProjectionType: return ApplyProjectionType(property);
    case MainPropertyType::Rendering: return ApplyRenderingType(property);
    case MainPropertyType::Environment: return ApplyEnvironmentType(property);
    case MainPropertyType::Output: return ApplyOutputType(property);
    case MainPropertyType::Stack: return;
    }
}

// The number is cast without a range check, so it must be a value of CameraKind, such as
// CreateRenderTypeProperty stores.
void CameraState::ApplyRenderType(const MainProperty& p) { camera->data.kind = CameraKind(p.intValue); }

// FieldOfViewAxis and FieldOfView write the same member, so the later entry wins if the list has
// both.
void CameraState::ApplyProjectionType(const MainProperty& p) {
    switch (ProjectionType(p.subType)) {
    case ProjectionType::FieldOfViewAxis:
    case ProjectionType::FieldOfView: camera->fieldOfView = p.floatValue; break;
    case ProjectionType::OrthographicSize: camera->orthographicSize = p.floatValue; break;
    case ProjectionType::NearClipPlane: camera->nearClip = p.floatValue; break;
    case ProjectionType::FarClipPlane: camera->farClip = p.floatValue; break;
    }
}

void CameraState::ApplyRenderingType(const MainProperty& p) {
    CameraData& data = camera->data;
    switch (RenderingType(p.subType)) {
    // An intValue of 3 selects index 2, and 0 gives -1.
    case RenderingType::Renderer: data.rendererIndex = p.intValue - 1; break; // 0 is the pipeline's default renderer
    case RenderingType::PostProcessing: data.postProcessing = p.boolValue; break;
    case RenderingType::AntiAliasing: data.antiAliasing = AntiAliasing(p.intValue); break;
    case RenderingType::StopNaNs: data.stopNaN = p.boolValue; break;
    case RenderingType::Dithering: data.dithering = p.boolValue; break;
    case RenderingType::RenderShadows: data.shadows = p.boolValue; break;
    case RenderingType::Priority: camera->depth = float(p.intValue); break;
    case RenderingType::OpaqueTexture: data.opaqueTexture = CameraOption(p.intValue); break;
    case RenderingType::DepthTexture: data.depthTexture = CameraOption(p.intValue); break;
    // The cast keeps the bits, so an intValue of -1 becomes a mask with all 32 bits set.
    case RenderingType::CullingMask: camera->cullingMask = uint32_t(p.intValue); break;
    case RenderingType::OcclussionCulling: camera->occlusionCulling = p.boolValue; break;
    }
}

void CameraState::ApplyEnvironmentType(const MainProperty& p) {
    switch (EnvironmentType(p.subType)) {
    case EnvironmentType::BackgroundType: camera->clearFlags = ClearFlags(p.intValue); break;
    case EnvironmentType::BackgroundColor: camera->background = p.colorValue; break;
    case EnvironmentType::UpdateMode: break;
    case EnvironmentType::VolumeMask: camera->data.volumeMask = uint32_t(p.intValue); break;
    case EnvironmentType::VolumeTrigger: camera->data.volumeTrigger = p.transformValue; break;
    }
}

// 0 is off, 1 is on, and 2 is the pipeline's setting; other choices change nothing.
static void applyChoice(bool& target, int choice, bool asPipeline) {
    // If the pipeline's setting is off, choices 0, 1 and 2 give false, true and false, while -1 or
    // 3 leaves the target as it was.
    if (choice >= 0 && choice <= 2) target = choice == 2 ? asPipeline : choice == 1;
}

// The pipeline is looked up on each call, so choice 2 copies the setting in force at that moment.
// The camera does not follow a later change of quality through this state until the state is
// entered again.
void CameraState::ApplyOutputType(const MainProperty& p) {
    PipelineAsset& pipeline = Quality::current().pipeline();
    switch (OutputType(p.subType)) {
    case OutputType::TargetTexture: camera->target = p.renderTextureValue; break;
    case OutputType::TargetDisplay: camera->display = p.intValue; break;
    case OutputType::TargetEye: camera->eye = Eye(p.intValue); break;
    case OutputType::ViewportRect: camera->viewport = p.rectValue; break;
    case OutputType::HDRRendering: applyChoice(camera->hdr, p.intValue, pipeline.hdr); break;
    // One sample means no multisampling, so a pipeline with 1 sample gives false and one with 4
    // gives true.
    case OutputType::MASS: applyChoice(camera->msaa, p.intValue, pipeline.msaaSamples > 1); break;
    case OutputType::AllowDynamicResolution: camera->dynamicResolution = p.boolValue; break;
    }
}

// Appends an entry and never replaces one, so two calls with the same type leave two entries.
void CameraState::CreateCameraProperty() {
    if (!camera) return;
    switch (mainPropertyType) {
    case MainPropertyType::RenderType: return CreateRenderTypeProperty();
    case MainPropertyType::ProjectionType: return CreateProjectionTypeProperty();
    case MainPropertyType::Rendering: return CreateRenderingTypeProperty();
    case MainPropertyType::Environment: return CreateEnvironmentTypeProperty();
    case MainPropertyType::Output: return CreateOutputTypeProperty();
    case MainPropertyType::Stack: return;
    }
}

void CameraState::CreateRenderTypeProperty() {
    // Stores the kind as the number that ApplyRenderType casts back.
    if (camera) mainProperties.push_back({.type = MainPropertyType::RenderType, .intValue = int(camera->data.kind)});
}

// The state's own isOrthographic decides, not the camera's flag, so the entry fits the projection
// that EnterState will set. If it is false and the camera's field of view is 60, the entry gets
// subType 1 and floatValue 60.
void CameraState::CreateProjectionTypeProperty() {
    if (!camera) return;
    mainProperties.push_back(
        {.type = MainPropertyType::ProjectionType,
         .subType = int(isOrthographic ? ProjectionType::OrthographicSize : ProjectionType::FieldOfView),
         .floatValue = isOrthographic ? camera->orthographicSize : camera->fieldOfView});
}

}

using namespace Varnholt::ObjectStateManager;
DESCRIBE_ENUM(Varnholt::ObjectStateManager::MainPropertyType, RenderType, ProjectionType, Rendering, Stack, Environment,
              Output);
DESCRIBE_ENUM(Varnholt::ObjectStateManager::ProjectionType, FieldOfViewAxis, FieldOfView, OrthographicSize,
              NearClipPlane, FarClipPlane);
DESCRIBE_ENUM(Varnholt::ObjectStateManager::RenderingType, Renderer, PostProcessing, AntiAliasing, StopNaNs, Dithering,
              RenderShadows, Priority, OpaqueTexture, DepthTexture, CullingMask, OcclussionCulling);
DESCRIBE_ENUM(Varnholt::ObjectStateManager::EnvironmentType, BackgroundType, BackgroundColor, UpdateMode, VolumeMask,
              VolumeTrigger);
DESCRIBE_ENUM(Varnholt::ObjectStateManager::OutputType, TargetTexture, TargetDisplay, TargetEye, ViewportRect,
              HDRRendering, MASS, AllowDynamicResolution);
DESCRIBE(Varnholt::ObjectStateManager::MainProperty, Record) {
    FIELDS(type, subType, thirdType, intValue, floatValue, boolValue, colorValue, transformValue, renderTextureValue,
           scriptableObjectValue, rectValue);
}
// Of the methods that create entries only CreateCameraProperty is listed; it reaches the others
// through mainPropertyType.
DESCRIBE(Varnholt::ObjectStateManager::CameraState, BaseObjectState) {
    constructor<>();
    FIELDS(camera, enable, mainPropertyType, mainProperties, isOrthographic);
    METHODS(CreateCameraProperty);
}
