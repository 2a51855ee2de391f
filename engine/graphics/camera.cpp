/*
 * Turns a camera's settings and the pose of its object into view and projection matrices, and
 * converts points between world, viewport and screen. The size in pixels comes from the target or
 * else from the screen record that each world has, and it leads through the pixel rectangle to the
 * aspect and so to the projection. Conversions between world and screen pass through viewport
 * space, where x and y run from 0 to 1 across the view and z stays a distance along the forward
 * axis. The eyes' poses and tangents are stored beside the screen size and combined with the
 * object's pose on request. The end of the code registers the camera for reflection.
 */
#include "engine/graphics/camera.h"

#include "engine/graphics/drawing.h"
#include "engine/scene/world.h"

#include <algorithm>

namespace engine {

struct Screen {
    Vector2 size{1280, 720};
    // The eyes start 0.063 metres apart. Their tangents stay zero until someone writes them
    // through `eyeView`, and zero makes `eyeProjectionMatrix` use the camera's own projection.
    EyeView eyes[2] = {{{{-0.0315f, 0, 0}}}, {{{0.0315f, 0, 0}}}};
};
static PerWorld<Screen> screen;
Vector2 screenSize() { return screen->size; }
// A size of at least one pixel keeps `setPixelRect` from dividing by zero when the camera draws to
// the screen.
void setScreenSize(int width, int height) { screen->size = {std::max(width, 1), std::max(height, 1)}; }
// The comparison serves as the index: `Right` gives 1, and every other value, even `None` or
// `Both`, gives the left eye. Callers that can receive those two must handle them first, as
// `eyePose` and `eyeProjectionMatrix` do.
EyeView& eyeView(Eye eye) { return screen->eyes[eye == Eye::Right]; }
float eyeDistance() { return distance(screen->eyes[0].pose.position, screen->eyes[1].pose.position); }

Camera* Camera::main() {
    for (SceneObject* object : World::current().allByTag("MainCamera"))
        if (Camera* camera = object->get<Camera>(); camera && camera->isActive()) return camera;
    return nullptr;
}

Vector2 Camera::targetSize() const { return target ? Vector2(target->width(), target->height()) : screenSize(); }
Rect Camera::pixelRect() const {
    Vector2 size = targetSize();
    // A viewport of {0.5, 0, 0.5, 1} on a target of 1280 by 720 gives {640, 0, 640, 720}.
    return {viewport.x * size.x, viewport.y * size.y, viewport.width * size.x, viewport.height * size.y};
}

void Camera::setPixelRect(const Rect& pixels) {
    // Pixels are stored as fractions of the present target size, so the rectangle scales along if
    // the target or the screen changes its size later.
    Vector2 size = targetSize();
    viewport = {pixels.x / size.x, pixels.y / size.y, pixels.width / size.x, pixels.height / size.y};
}

float Camera::aspect() const {
    // A positive aspect of its own wins over the viewport's. An empty viewport gives 1, which
    // keeps zero and infinity out of the projection.
    if (ownAspect > 0) return ownAspect;
    Rect pixels = pixelRect();
    return pixels.width > 0 && pixels.height > 0 ? pixels.width / pixels.height : 1;
}

static Matrix viewFrom(const Pose& from) {
    // Inverts the pose: a point p becomes back * (p - position), here split into a rotation and a
    // moved origin. The scale is fixed at 1, so scaling the camera's object doesn't distort the
    // view.
    Quaternion back = inverse(from.rotation);
    return placement(back * -from.position, back, Vector3(1));
}

static Matrix perspectiveWithin(const Vector4& edges, float near, float far) {
    float width = edges.y - edges.x, height = edges.w - edges.z;
    Matrix m{0};
    m[0][0] = 2 / width, m[1][1] = 2 / height;
    // Matrices are indexed by column, then row. The last 1 copies z into w, so that the division
    // by w makes distant things smaller; depth then runs from -1 at `near` to 1 at `far`. The
    // first two entries shift a lopsided view: with edges -1 and 0.5 the width is 1.5, and a
    // tangent of -1 lands at -1.333 + 0.333 = -1, the left border.
    m[2] = {-(edges.x + edges.y) / width, -(edges.z + edges.w) / height, (far + near) / (far - near), 1};
    m[3][2] = -2 * far * near / (far - near);
    return m;
}

// Returns the edges of a single view for both eyes, from the midpoint between them. It includes all directions in which
// either eye looks, but ignores the distance between the eyes.
static Vector4 edgesOfBothEyes() {
    // Starting at zero keeps the straight forward direction inside the result. If the tangents are
    // zero and the eyes aren't turned, the result stays zero, which `eyeProjectionMatrix` takes as
    // a sign to use the camera's own projection.
    Vector4 all(0);
    for (Eye which : {Eye::Left, Eye::Right}) {
        const EyeView& eye = eyeView(which);
        for (float x : {eye.tangents.x, eye.tangents.y})
            for (float y : {eye.tangents.z, eye.tangents.w}) {
                // A turned eye moves its corners, so they are rotated and brought back to distance
                // 1. A corner at tangent 1 (45 degrees) of an eye turned outwards by 10 degrees
                // ends at about 1.43, the tangent of 55 degrees. The lower limit for z avoids a
                // division by zero or a flipped sign for corners that point sideways or backwards.
                Vector3 corner = eye.pose.rotation * Vector3(x, y, 1);
                corner /= std::max(corner.z, 0.05f);
                all = {std::min(all.x, corner.x), std::max(all.y, corner.x), std::min(all.z, corner.y),
                       std::max(all.w, corner.y)};
            }
    }
    return all;
}

Pose Camera::eyePose(Eye which) const {
    // The eye's pose is relative to the camera, so it goes on the right of the product. `None` and
    // `Both` give the camera's own pose, the midpoint between the eyes.
    return which == Eye::Left || which == Eye::Right ? object().pose() * eyeView(which).pose : object().pose();
}
Matrix Camera::viewMatrix() const { return viewFrom(object().pose()); }
Matrix Camera::eyeViewMatrix(Eye which) const { return viewFrom(eyePose(which)); }
Matrix Camera::eyeProjectionMatrix(Eye which) const {
    Vector4 edges = which == Eye::None ? Vector4(0) : which == Eye::Both ? edgesOfBothEyes() : eyeView(which).tangents;
    // An orthographic camera ignores the tangents, because they describe angles and its view has
    // none.
    if (orthographic || edges == Vector4(0)) return projectionMatrix();
    float near = std::max(nearClip, 0.001f);
    return perspectiveWithin(edges, near, std::max(farClip, near + 0.001f));
}

Matrix Camera::projectionMatrix() const {
    // A perspective needs a near plane in front of the camera, whereas an orthographic view may
    // start at or behind it. The far plane is kept at least 0.001 beyond the near one, because the
    // depth formula divides by their difference.
    float near = orthographic ? nearClip : std::max(nearClip, 0.001f), far = std::max(farClip, near + 0.001f);
    // The namespace must be written out, because the member `orthographic` hides the function of
    // that name. The field of view stays below 180 degrees, where the tangent of its half would
    // become infinite.
    return orthographic ? engine::orthographic(std::max(orthographicSize, 1e-4f), aspect(), near, far)
                        : perspective(clamp(fieldOfView, 0.001f, 179), aspect(), near, far);
}

// --- points; z is the distance along the camera's forward axis

Vector3 Camera::worldToViewportPoint(const Vector3& point) const {
    Vector4 seen = viewMatrix() * Vector4(point, 1), shown = projectionMatrix() * seen;
    // Replacing a tiny w keeps the result finite. The returned z comes from camera space instead
    // of the projected depth, so a negative z tells callers that the point lies behind the camera.
    float w = std::abs(shown.w) < 1e-9f ? 1e-9f : shown.w;
    return {shown.x / w * 0.5f + 0.5f, shown.y / w * 0.5f + 0.5f, seen.z};
}

Vector3 Camera::viewportToWorldPoint(const Vector3& viewport) const {
    Matrix projection = projectionMatrix();
    // Reverses the projection for a known distance: w follows from z, and then x and y are solved
    // from their own rows. With a scale of 1 and w equal to z, viewport x = 1 at distance 10 gives
    // x = 1 and w = 10, thus 10 metres to the right. Taking w from the matrix lets the same
    // formula serve orthographic views, too.
    float x = viewport.x * 2 - 1, y = viewport.y * 2 - 1, w = projection[2][3] * viewport.z + projection[3][3];
    Vector3 seen((x * w - projection[2][0] * viewport.z - projection[3][0]) / projection[0][0],
                 (y * w - projection[2][1] * viewport.z - projection[3][1]) / projection[1][1], viewport.z);
    return object().position() + object().rotation() * seen;
}

Vector3 Camera::screenToViewportPoint(const Vector3& point) const {
    Rect pixels = pixelRect();
    // The lower limits prevent a division by zero for an empty pixel rectangle. Points outside the
    // rectangle aren't clamped and give values below 0 or above 1.
    return {(point.x - pixels.x) / std::max(pixels.width, 1e-6f), (point.y - pixels.y) / std::max(pixels.height, 1e-6f),
            point.z};
}

Vector3 Camera::worldToScreenPoint(const Vector3& point) const {
    Vector3 at = worldToViewportPoint(point);
    Rect pixels = pixelRect();
    // With a pixel rectangle of {640, 0, 640, 720}, the middle of the view (0.5, 0.5) becomes
    // (960, 360).
    return {pixels.x + at.x * pixels.width, pixels.y + at.y * pixels.height, at.z};
}

Vector3 Camera::screenToWorldPoint(const Vector3& point) const {
    return viewportToWorldPoint(screenToViewportPoint(point));
}

Ray Camera::viewportPointToRay(const Vector3& viewport) const {
    // The ray starts at the near clip distance, and a second point one metre deeper gives its
    // direction. This needs no separate case for orthographic cameras, whose rays run parallel.
    // The z of the argument is ignored.
    Vector3 from = viewportToWorldPoint({viewport.x, viewport.y, nearClip});
    Vector3 to = viewportToWorldPoint({viewport.x, viewport.y, nearClip + 1});
    return {from, normalized(to - from)};
}
Ray Camera::screenPointToRay(const Vector3& point) const { return viewportPointToRay(screenToViewportPoint(point)); }

void Camera::render() { Drawing::current().drawCamera(*this); }

}

using namespace engine;
DESCRIBE_ENUM(engine::ClearFlags, Skybox, Color, Depth, Nothing);
DESCRIBE_ENUM(engine::CameraKind, Base, Overlay);
DESCRIBE_ENUM(engine::CameraOption, Off, On, FromPipeline);
DESCRIBE_ENUM(engine::AntiAliasing, None, Fast, Smooth);
DESCRIBE_ENUM(engine::Eye, None, Left, Right, Both);
DESCRIBE(engine::CameraData, engine::Record) {
    FIELDS(kind, rendererIndex, postProcessing, antiAliasing, shadows, depthTexture, opaqueTexture, stopNaN, dithering,
           volumeMask, volumeTrigger);
}
DESCRIBE(engine::Camera, engine::Component) {
    FIELDS(fieldOfView, orthographic, orthographicSize);
    field<&Self::nearClip>("nearClipPlane");
    field<&Self::farClip>("farClipPlane");
    FIELDS(depth, cullingMask, clearFlags);
    field<&Self::background>("backgroundColor");
    field<&Self::viewport>("rect");
    // The pixel rectangle isn't stored: writing it changes `viewport`, the same state that "rect"
    // exposes.
    property<&Self::pixelRect, &Self::setPixelRect>("pixelRect");
    // Reading gives the effective aspect, but writing sets a fixed one. Writing back the value
    // just read therefore detaches the aspect from the viewport until 0 is set.
    property<&Self::aspect, &Self::setAspect>("aspect");
    field<&Self::target>("targetTexture");
    field<&Self::display>("targetDisplay");
    field<&Self::eye>("stereoTargetEye");
    field<&Self::hdr>("allowHDR");
    field<&Self::msaa>("allowMSAA");
    field<&Self::dynamicResolution>("allowDynamicResolution");
    field<&Self::occlusionCulling>("useOcclusionCulling");
    field<&Self::textureMode>("depthTextureMode");
    FIELDS(data);
    PROPERTIES(main);
    method<&Self::screenPointToRay>("ScreenPointToRay");
    method<&Self::viewportPointToRay>("ViewportPointToRay");
    method<&Self::screenToWorldPoint>("ScreenToWorldPoint");
    method<&Self::worldToScreenPoint>("WorldToScreenPoint");
    method<&Self::worldToViewportPoint>("WorldToViewportPoint");
    method<&Self::viewportToWorldPoint>("ViewportToWorldPoint");
    method<&Self::screenToViewportPoint>("ScreenToViewportPoint");
    method<&Self::render>("Render");
}
