/*
 * Supplies a world's ambient settings, captures reflections, and describes the fields of lights,
 * surroundings and probes. A probe renders one face of a cube map per call of `onBeforeRender`
 * and, after the sixth, hands the result to the current `Surroundings`. Without an own component,
 * a world gets defaults, so callers always receive an object.
 */
#include "engine/graphics/light.h"

#include "engine/graphics/camera.h"
#include "engine/graphics/drawing.h"
#include "engine/scene/world.h"

namespace engine {

static PerWorld<std::shared_ptr<Surroundings>> defaults;
// The defaults are created at first use and then shared within the world, so changes made through
// the reference last.
Surroundings& Surroundings::current() {
    if (auto* own = World::current().first<Surroundings>()) return *own;
    if (!*defaults) *defaults = std::make_shared<Surroundings>();
    return **defaults;
}

void ReflectionProbe::onBeforeRender() {
    if (nextFace == 6 || !Drawing::current().works()) return;
    if (!captured) captured = make<CubeMap>(resolution, PixelFormat::RGBAHalf);
    capture(nextFace++);
    // Handed over only when all six faces are filled, so that nothing reflects an unfinished cube
    // map.
    if (nextFace == 6) Surroundings::current().reflections = captured;
}

void ReflectionProbe::capture(int face) {
    SceneObject& eye = world().create("Reflections");
    auto& camera = eye.add<Camera>();
    camera.setEnabled(false); // drawn only by `render` below
    // With a square target, 90 degrees cover exactly one face.
    camera.fieldOfView = 90, camera.nearClip = 0.05f;
    camera.cullingMask = cullingMask;
    camera.data.postProcessing = false;
    camera.target = make<RenderTexture>(resolution, resolution, 24, PixelFormat::RGBAHalf, true);
    Vector3 axis(0);
    // Faces 0 to 5 look along +x, -x, +y, -y, +z, -z; face 3 sets axis[1] to -1.
    axis[face / 2] = face % 2 ? -1.0f : 1.0f;
    // For the faces that look up or down, `up` would be parallel to the view and leave the
    // rotation undefined.
    Quaternion turned = lookRotation(axis, face / 2 == 1 ? forward : up);
    eye.setPose(object().position(), turned);
    camera.render();
    Texture seen(resolution, resolution, PixelFormat::RGBAFloat, false, true),
        picture(resolution, resolution, PixelFormat::RGBAFloat, false, true);
    seen.setWrap(WrapMode::Clamp);
    Drawing::current().read(camera.target, seen);
    for (int y = 0; y < resolution; ++y)
        for (int x = 0; x < resolution; ++x) {
            // The faces of a cube map are seen from outside, with the first row at the top.
            float s = (float(x) + 0.5f) / float(resolution) * 2 - 1, t = (float(y) + 0.5f) / float(resolution) * 2 - 1;
            const Vector3 directions[] = {{1, -t, -s}, {-1, -t, s}, {s, 1, t}, {s, -1, -t}, {s, -t, 1}, {-s, -t, -1}};
            Vector3 local = inverse(turned) * directions[face];
            // Dividing by z projects the direction onto the rendered picture: straight ahead, (0,
            // 0, 1), becomes its centre, (0.5, 0.5).
            picture.setPixel(x, y, seen.sample({local.x / local.z * 0.5f + 0.5f, local.y / local.z * 0.5f + 0.5f}));
        }
    captured->setFace(face, picture);
    eye.destroy();
}
}

using namespace engine;
DESCRIBE_ENUM(engine::LightType, Spot, Directional, Point);
DESCRIBE_ENUM(engine::LightShadows, None, Hard, Soft);
DESCRIBE(engine::Light, engine::Component) {
    field<&Self::type>("lightType"); // in content, "type" is the name of the class
    FIELDS(color, intensity, range, spotAngle, innerSpotAngle, shadows, shadowStrength, shadowBias, shadowNormalBias,
           cullingMask);
    field<&Self::renderingLayers>("renderingLayerMask");
}
DESCRIBE(engine::Surroundings, engine::Component) {
    FIELDS(sky, horizon, ground, ambientIntensity, reflectionIntensity, reflections, fog, fogColor, fogStart, fogEnd,
           exposure);
    PROPERTIES(current);
}
DESCRIBE(engine::ReflectionProbe, engine::Component) { FIELDS(resolution, cullingMask); }
