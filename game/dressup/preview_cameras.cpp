/*
 * Draws a character into textures, once as a mirror and once as a portrait. The mirror camera
 * stands on the forward side of its panel and looks back through it; a target change or reset
 * places the camera first and then lets aimAt set the near plane and the point that TurnLeft
 * circles. The portrait camera stays at a fixed offset and gives out copies of its picture. Both
 * components release their render textures when destroyed.
 */
#include "game/dressup/preview_cameras.h"

#include "engine/graphics/drawing.h"
#include "game/render/graph_setting.h"

using namespace engine;

namespace Varnholt {

// --- the mirror

void CreateRTAndCamera::onEnable() {
    objectStateManager = object().get<ObjectStateManager::ObjectStateManager>();
    rawImage = object().get<RawImage>();
    zoomType = ZoomType::Normal;
    // The texture in onStart is made from this size, so it must be known by then.
    if (auto* own = object().get<Rectangle>()) width = int(own->size().x), height = int(own->size().y);
    if (!lookAtTarget) lookAtTarget = world().create("LookAtTarget");
}

void CreateRTAndCamera::onStart() {
    renderTexture = make<RenderTexture>(std::max(width, 1), std::max(height, 1), 24);
    if (!mirrorCamera) {
        // ownCamera is set only for a camera made here, so onDestroy can tell it from one that was
        // assigned.
        ownCamera = world().create("RT Camera");
        mirrorCamera = ownCamera->add<Camera>();
        mirrorCamera->data.postProcessing = false; // the player's camera adjusts the colours of the panel
    }
    mirrorCamera->object().setForward(-object().forward());
    mirrorCamera->object().setLocalPosition(Vector3(0));
    mirrorCamera->target = renderTexture;
    if (rawImage) rawImage->setTexture(renderTexture);
    SwitchQualityLevel(Framework::GraphSetting::Instance().qualityLevel());
    // Places the camera for a target that was set before the camera existed.
    ResetCamera();
}

void CreateRTAndCamera::onDestroy() {
    if (renderTexture) renderTexture->release();
    renderTexture = nullptr;
    if (ownCamera) ownCamera->destroy(); // without a target texture it would draw onto the player's screen
    else if (mirrorCamera) mirrorCamera->setEnabled(false);
    if (lookAtTarget) lookAtTarget->destroy();
}

// Signed distance along the panel's forward direction; a sideways offset doesn't count.
float CreateRTAndCamera::ahead(const SceneObject& of) const {
    return dot(of.position() - object().position(), object().forward());
}

// Must run after the camera was moved, because it reads the camera's height. In Normal zoom the
// near plane lies at `distance`. When setTarget puts the camera 2.5 ahead of the panel, that plane
// passes through the panel, and nothing in front of it is drawn.
void CreateRTAndCamera::aimAt(const SceneObject& at, float distance) {
    mirrorCamera->nearClip = zoomType == ZoomType::Zoom ? 0.03f : distance;
    if (!lookAtTarget) return;
    Vector3 point = at.position();
    // The point is level with the camera before the offset is added; the offset turns with the
    // target.
    point.y = mirrorCamera->object().position().y;
    lookAtTarget->setPosition(point + at.rotation() * (zoomType == ZoomType::Zoom ? zoomOffset : normalOffset));
}

// The target is kept even without a camera. Unlike ResetCamera, this leaves the camera's direction
// as it is.
void CreateRTAndCamera::setTarget(SceneObject* wanted) {
    target = wanted;
    if (!mirrorCamera || !target) return;
    // With posOffsrt 0.5 and a target 2 behind the panel, ahead is -2 and the distance 2.5.
    float distance = posOffsrt + std::abs(ahead(*target));
    mirrorCamera->object().setPosition(object().position() + object().forward() * distance);
    logInfo("distance: {0}", distance);
    aimAt(*target, distance);
}

void CreateRTAndCamera::ResetCamera() {
    if (!mirrorCamera || !target) return;
    float distance = posOffsrt + std::abs(ahead(*target));
    mirrorCamera->object().setPosition(object().position() + object().forward() * distance);
    mirrorCamera->object().setForward(-object().forward());
    aimAt(*target, distance);
}

// Starts from the object and not from the panel, so the camera is straight in front of it, and
// posOffsrt isn't added.
void CreateRTAndCamera::LookatTarget(SceneObject& at) {
    if (!mirrorCamera) return logError("mirrorCamera == null");
    float distance = std::abs(ahead(at));
    mirrorCamera->object().setPosition(at.position() + object().forward() * distance);
    mirrorCamera->object().setForward(-object().forward());
    aimAt(at, distance);
}

void CreateRTAndCamera::TurnLeft(float angle) {
    if (mirrorCamera && lookAtTarget) mirrorCamera->object().turnAround(lookAtTarget->position(), up, angle);
}
// A point at the world origin counts as not placed yet.
bool CreateRTAndCamera::IsTargetValid() const { return lookAtTarget && !same(lookAtTarget->position(), Vector3(0)); }
void CreateRTAndCamera::SwitchQualityLevel(int level) {
    // Levels other than 0 and 2 use Level1.
    if (objectStateManager) objectStateManager->EnterState(level == 0 ? "Level0" : level == 2 ? "Level2" : "Level1");
}
void CreateRTAndCamera::SetFOV(float fov) {
    if (mirrorCamera) mirrorCamera->fieldOfView = fov;
}

// --- the portrait

Keep<RenderTexture> DressAvatarCamera::newTexture() const {
    // At least one pixel each way, even before a size is set.
    return make<RenderTexture>(std::max(width * solution, 1), std::max(height * solution, 1), 24);
}

void DressAvatarCamera::onStart() {
    SceneObject& holder = world().create("RT Camera", &object());
    holder.setForward(-object().forward());
    holder.setLocalPosition({0, cameraHeight, cameraDistance});
    dressCamera = holder.add<Camera>();
    dressCamera->cullingMask = layerMask;
    dressCamera->clearFlags = ClearFlags::Color;
    dressCamera->background = {0, 0, 0, 1};
    dressCamera->data.postProcessing = false; // the player's camera adjusts the colours of the panel
    dressCamera->target = renderTexture = newTexture();
}

// Before onStart this only stores the size, which onStart then uses. Later the old texture is
// released and the camera gets the new one.
void DressAvatarCamera::SetSize(int newWidth, int newHeight) {
    width = newWidth, height = newHeight;
    if (!dressCamera) return;
    if (renderTexture) renderTexture->release();
    dressCamera->target = renderTexture = newTexture();
}

// Returns null before onStart. The copy doesn't change with later frames and outlives SetSize.
Keep<Texture> DressAvatarCamera::GetCameraTexture() {
    if (!renderTexture) return nullptr;
    auto copy = make<Texture>(renderTexture->width(), renderTexture->height(), PixelFormat::RGB8, false);
    Drawing::current().read(renderTexture, *copy);
    return copy;
}

void DressAvatarCamera::onDestroy() {
    if (renderTexture) renderTexture->release();
    renderTexture = nullptr;
}

}

DESCRIBE_ENUM(Varnholt::ZoomType, Normal, Zoom);
DESCRIBE(Varnholt::CreateRTAndCamera, Component) {
    FIELDS(target, rawImage, solution, posOffsrt, normalOffset, zoomOffset, zoomType, mirrorCamera, objectStateManager);
    PROPERTIES(MirrorCamera);
    // Setting this property runs setTarget, so it also moves the camera.
    property<&Self::Target, &Self::setTarget>("Target");
    property<&Self::CameraAnchor, &Self::setCameraAnchor>("CameraAnchor");
    method<&Self::onEnable>("OnEnable");
    METHODS(IsTargetValid, SwitchZoomType, SwitchQualityLevel, SetFOV, LookatTarget, ResetCamera, TurnLeft, TurnRight);
}

DESCRIBE(Varnholt::DressAvatarCamera, Component) {
    FIELDS(solution, cameraDistance, cameraHeight, layerMask);
    PROPERTIES(DressCamera);
    METHODS(GetCameraTexture, SetSize);
}
