#pragma once

#include "engine/graphics/texture.h"
#include "engine/scene/object.h"

namespace engine {

enum class ClearFlags { Skybox = 1, Color = 2, Depth = 3, Nothing = 4 };
enum class CameraKind { Base, Overlay };
enum class CameraOption { Off, On, FromPipeline };
enum class AntiAliasing { None, Fast, Smooth }; // in addition to multisampling
enum class Eye { None, Left, Right, Both };

// The view of one eye through a headset.
struct EyeView {
    Pose pose; // relative to the midpoint between the eyes
    // Tangents of the angles to the left, right, lower and upper edge of the view; zero: the camera's own projection.
    Vector4 tangents{0};
};

// Rendering options of a camera.
struct CameraData {
    CameraKind kind = CameraKind::Base; // an overlay draws over the picture of the preceding base camera
    int rendererIndex = -1;             // in the pipeline's `renderers`; -1: the default one
    bool postProcessing = true;
    AntiAliasing antiAliasing = AntiAliasing::None;
    bool shadows = true;
    CameraOption depthTexture = CameraOption::FromPipeline, opaqueTexture = CameraOption::FromPipeline;
    bool stopNaN = false, dithering = false; // no effect; accepted for existing content
    uint32_t volumeMask = ~0u;               // layers of the volumes that apply
    Ref<SceneObject> volumeTrigger;          // no effect; accepted for existing content
};

// Draws the world as seen from its object. Screen points are in pixels from the lower left corner; their z is the
// distance from the camera.
class Camera : public Component {
public:
    float fieldOfView = 60; // vertical, degrees
    bool orthographic = false;
    float orthographicSize = 5; // half the height of the view, metres
    float nearClip = 0.1f, farClip = 100;
    float depth = 0; // cameras with a lower depth draw first
    uint32_t cullingMask = ~0u;
    ClearFlags clearFlags = ClearFlags::Skybox;
    Color background{0.19f, 0.3f, 0.47f, 0};
    Rect viewport{0, 0, 1, 1};  // part of the target, 0 to 1
    Keep<RenderTexture> target; // null: the screen
    int display = 0;
    Eye eye = Eye::Both;
    bool hdr = true, msaa = true, dynamicResolution = false;
    bool occlusionCulling = true; // no effect; accepted for existing content
    uint32_t textureMode = 0;     // bits: 1 depth texture; 2 (normals) and 4 (motion) have no effect
    CameraData data;

    static Camera* main(); // the first active camera with the tag "MainCamera", or null

    Vector2 targetSize() const;
    Rect pixelRect() const;
    void setPixelRect(const Rect& pixels);
    float aspect() const;
    void setAspect(float aspect) { ownAspect = aspect; } // 0: that of the viewport
    Matrix viewMatrix() const;                           // world to camera, z forward
    Matrix projectionMatrix() const;
    // The pose and matrices of the left or right eye. `Eye::None` stands for the camera itself; the projection for
    // `Eye::Both` covers what either eye sees.
    Pose eyePose(Eye eye) const;
    Matrix eyeViewMatrix(Eye eye) const;
    Matrix eyeProjectionMatrix(Eye eye) const;

    Ray screenPointToRay(const Vector3& screen) const;
    Ray viewportPointToRay(const Vector3& viewport) const;
    Vector3 screenToWorldPoint(const Vector3& screen) const;
    Vector3 worldToScreenPoint(const Vector3& point) const;
    Vector3 worldToViewportPoint(const Vector3& point) const;
    Vector3 viewportToWorldPoint(const Vector3& viewport) const;
    Vector3 screenToViewportPoint(const Vector3& screen) const;

    void render(); // draws immediately, into the camera's target

private:
    float ownAspect = 0;
};

// Size of the player's screen in pixels; set by the display.
Vector2 screenSize();
void setScreenSize(int width, int height);
EyeView& eyeView(Eye eye); // the view of the left or right eye; set by the headset
float eyeDistance();       // metres between the eyes

}
