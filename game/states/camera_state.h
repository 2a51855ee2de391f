/*
 * Declares a state that holds a camera and a list of settings for it. In each entry, type and
 * subType together say which setting is meant and which value member counts. EnterState applies
 * the list, and the Create methods extend it.
 */
#pragma once

#include "engine/graphics/pipeline.h"
#include "game/states/object_state_manager.h"

namespace Varnholt::ObjectStateManager {

enum class MainPropertyType { RenderType, ProjectionType, Rendering, Stack, Environment, Output };
// The sub-types of each `MainPropertyType`; `RenderType` and `Stack` have none.
enum class ProjectionType { FieldOfViewAxis, FieldOfView, OrthographicSize, NearClipPlane, FarClipPlane };
enum class RenderingType {
    Renderer,
    PostProcessing,
    AntiAliasing,
    StopNaNs,
    Dithering,
    RenderShadows,
    Priority,
    OpaqueTexture,
    DepthTexture,
    CullingMask,
    OcclussionCulling
};
enum class EnvironmentType { BackgroundType, BackgroundColor, UpdateMode, VolumeMask, VolumeTrigger };
enum class OutputType {
    TargetTexture,
    TargetDisplay,
    TargetEye,
    ViewportRect,
    HDRRendering,
    MASS,
    AllowDynamicResolution
};

// Has a separate member for each kind of value, and those that the sub-type does not use are
// ignored: BackgroundColor reads colorValue, whatever intValue holds.
struct MainProperty {
    MainPropertyType type = MainPropertyType::RenderType;
    int subType = 0; // a `ProjectionType`, `RenderingType`, `EnvironmentType` or `OutputType`, depending on `type`
    int thirdType = 0;
    // Serves for plain numbers, enum values, bit masks and the choices 0 to 2 of HDRRendering and
    // MASS.
    int intValue = 0;
    float floatValue = 0;
    bool boolValue = false;
    engine::Color colorValue{1, 1, 1, 1};
    engine::Ref<engine::SceneObject> transformValue;
    engine::Keep<engine::RenderTexture> renderTextureValue;
    engine::Keep<engine::Asset> scriptableObjectValue;
    engine::Rect rectValue{0, 0, 1, 1};
};

class CameraState : public BaseObjectState {
public:
    engine::Ref<engine::Camera> camera;
    bool enable = true;
    // The property that `CreateCameraProperty` reads from the camera.
    MainPropertyType mainPropertyType = MainPropertyType::RenderType;
    std::vector<MainProperty> mainProperties;
    // Written to the camera before the entries, and decides which projection value
    // CreateProjectionTypeProperty records.
    bool isOrthographic = false;
    // The result points into the camera, so it must not be kept longer than the camera exists.
    engine::CameraData* cameraData() const { return camera ? &camera->data : nullptr; }

    void EnterState() override;
    void ApplyPropertyValue(const MainProperty& property);
    // This method and the four after it need a camera; ApplyPropertyValue tests for one before it
    // calls them.
    void ApplyRenderType(const MainProperty& property);
    void ApplyProjectionType(const MainProperty& property);
    void ApplyRenderingType(const MainProperty& property);
    void ApplyEnvironmentType(const MainProperty& property);
    void ApplyOutputType(const MainProperty& property);

    // For scene editors: adds a property with the camera's current value.
    void CreateCameraProperty();
    void CreateRenderTypeProperty();
    void CreateProjectionTypeProperty();
    // Sets only the type here and in the next two methods, so subType 0 selects Renderer,
    // BackgroundType or TargetTexture.
    void CreateRenderingTypeProperty() { mainProperties.push_back({.type = MainPropertyType::Rendering}); }
    void CreateEnvironmentTypeProperty() { mainProperties.push_back({.type = MainPropertyType::Environment}); }
    void CreateOutputTypeProperty() { mainProperties.push_back({.type = MainPropertyType::Output}); }
};

}
