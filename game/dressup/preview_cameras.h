#pragma once

#include "engine/graphics/camera.h"
#include "engine/ui/image.h"
#include "game/states/object_state_manager.h"

namespace Varnholt {

enum class ZoomType { Normal, Zoom };

// Turns an image on a panel into a mirror: a camera behind the image looks at the target in front of it.
class CreateRTAndCamera : public engine::Component {
public:
    engine::Ref<engine::RawImage> rawImage;
    int solution = 1;
    float posOffsrt = -0.5f; // metres, added to the camera's distance
    // Offset from the target to the point that the camera orbits, in the target's local space, for each zoom type.
    engine::Vector3 normalOffset{0}, zoomOffset{0, 0, -0.12f};
    ZoomType zoomType = ZoomType::Normal;
    engine::Ref<engine::Camera> mirrorCamera;
    engine::Ref<ObjectStateManager::ObjectStateManager> objectStateManager;

    engine::Camera* MirrorCamera() const { return mirrorCamera; }
    engine::SceneObject* Target() const { return target; }
    void setTarget(engine::SceneObject* target);
    engine::SceneObject* CameraAnchor() const { return cameraAnchor; }
    void setCameraAnchor(engine::SceneObject* anchor) { cameraAnchor = anchor; }
    bool IsTargetValid() const;
    void SwitchZoomType(bool isZoom) { zoomType = isZoom ? ZoomType::Zoom : ZoomType::Normal; }
    void SwitchQualityLevel(int level);
    void SetFOV(float fov);
    void LookatTarget(engine::SceneObject& target);
    void ResetCamera();
    void TurnLeft(float angle);
    void TurnRight(float angle) { TurnLeft(-angle); }

    void onEnable() override;
    void onStart() override;
    void onDestroy() override;

private:
    DESCRIBED;
    float ahead(const engine::SceneObject& of) const; // metres in front of the image's plane
    void aimAt(const engine::SceneObject& target, float distance);
    engine::Ref<engine::SceneObject> target, lookAtTarget, cameraAnchor, ownCamera;
    int width = 256, height = 256;
    engine::Keep<engine::RenderTexture> renderTexture;
};

// Renders a portrait of an avatar, which includes all objects on the layers of `layerMask`.
class DressAvatarCamera : public engine::Component {
public:
    int solution = 1; // pixels for each unit of the size
    float cameraDistance = 2, cameraHeight = 0.88f;
    uint32_t layerMask = 512;

    engine::Camera* DressCamera() const { return dressCamera; }
    engine::Keep<engine::Texture> GetCameraTexture();
    void SetSize(int width, int height);
    void onStart() override;
    void onDestroy() override;

private:
    engine::Keep<engine::RenderTexture> newTexture() const;
    int width = 218, height = 348;
    engine::Ref<engine::Camera> dressCamera;
    engine::Keep<engine::RenderTexture> renderTexture;
};

}
