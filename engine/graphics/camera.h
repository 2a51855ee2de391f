#pragma once

#include "engine/graphics/texture.h"
#include "engine/scene/object.h"

namespace engine {

enum class ClearFlags { Skybox = 1, Color = 2, Depth = 3, Nothing = 4 };
enum class CameraKind { Base, Overlay };
enum class CameraOption { Off, On, FromPipeline };
enum class AntiAliasing { None, Fast, Smooth }; // on top of the samples of each pixel
enum class Eye { None, Left, Right, Both };

// How an eye looks through a headset.
struct EyeView {
    Pose pose;        // from the middle between the eyes
    Vector4 reach{0}; // tangents of the angles to its left, right, lower and upper edge; 0: as wide as the camera sees
};

// What the pipeline wants to know of a camera beyond its view.
struct CameraData {
    CameraKind kind = CameraKind::Base; // an overlay draws onto what the base before it drew
    int rendererIndex = -1;             // of the pipeline's renderers; -1: its default
    bool postProcessing = true;
    AntiAliasing antiAliasing = AntiAliasing::None;
    bool shadows = true;
    CameraOption depthTexture = CameraOption::FromPipeline, opaqueTexture = CameraOption::FromPipeline;
    bool stopNaN = false, dithering = false; // kept for content
    uint32_t volumeMask = 1;
    Ref<SceneObject> volumeTrigger;
};

// Sees the world. Screen points count pixels from the lower left corner; their z is the distance from the camera.
class Camera : public Component {
public:
    float fieldOfView = 60; // vertical, degrees
    bool orthographic = false;
    float orthographicSize = 5; // half the height
    float nearClip = 0.1f, farClip = 100;
    float depth = 0; // cameras draw by rising depth
    uint32_t cullingMask = ~0u;
    ClearFlags clearFlags = ClearFlags::Skybox;
    Color background{0.19f, 0.3f, 0.47f, 0};
    Rect viewport{0, 0, 1, 1};  // of its target, 0 to 1
    Keep<RenderTexture> target; // none: the screen
    int display = 0;
    Eye eye = Eye::Both;
    bool hdr = true, msaa = true, dynamicResolution = false;
    bool occlusionCulling = true; // kept for content
    uint32_t textureMode = 0;     // bits: 1 depth; 2 normals and 4 motion are kept for content
    CameraData data;

    static Camera* main(); // the first active one with the tag "MainCamera"

    Vector2 targetSize() const;
    Rect pixelRect() const;
    void setPixelRect(const Rect& pixels);
    float aspect() const;
    void setAspect(float aspect) { ownAspect = aspect; } // 0: as its target
    Matrix viewMatrix() const;                           // world to camera, z forward
    Matrix projectionMatrix() const;
    // The same for the left or the right eye; for none it is the camera's own, and `Both` is all that either sees.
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

    void render(); // at once, into its target

private:
    float ownAspect = 0;
};

// The player's screen in pixels; the display writes it.
Vector2 screenSize();
void setScreenSize(int width, int height);
EyeView& eyeView(Eye eye); // of the left or the right one; a headset writes it
float eyeDistance();       // metres between them

}
