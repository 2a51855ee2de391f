/*
 * Gives graphics tests a world with a camera, an off-screen display and helpers to fill the scene
 * and judge colours. A test puts up objects and lights, calls render, and then reads `picture`
 * through colorAt. The camera starts 3 units in front of the origin, looking at it before a black
 * background.
 */
#pragma once

#include "engine/graphics/gl/display.h"
#include "engine/graphics/light.h"
#include "tests/support/test_world.h"

namespace engine {

// Renders a scene off-screen; tests then check the picture.
struct Studio : testing::Test {
    explicit Studio(int width = 160, int height = 120, bool isES = true) : width(width), height(height), isES(isES) {
        eye.setTag("MainCamera");
        eye.setPosition({0, 0, -3});
        camera.clearFlags = ClearFlags::Color;
        camera.background = {0, 0, 0, 1};
    }
    int width, height;
    bool isES;
    bool hasContent = (content().addFolder(SOURCE_FOLDER "/content"), true);
    TestWorld world;
    // Members are created in the order of declaration: the display needs the world and the size
    // above it, and the camera needs the world. `picture` is released before the display.
    Display display{world, {.width = width, .height = height, .isES = isES}};
    SceneObject& eye = world.create("Camera");
    Camera& camera = eye.add<Camera>();
    Keep<Texture> picture;

    Light& sun(const Vector3& angles) {
        SceneObject& object = world.create("Sun");
        object.setEulerAngles(angles);
        Light& light = object.add<Light>();
        light.type = LightType::Directional, light.shadows = LightShadows::Soft;
        return light;
    }
    MeshRenderer& put(Keep<Mesh> mesh, Keep<Material> material, const Vector3& at) {
        SceneObject& object = world.create("Thing");
        object.setPosition(at);
        auto& renderer = object.add<MeshRenderer>();
        renderer.setSharedMesh(mesh);
        renderer.setSharedMaterial(material);
        return renderer;
    }
    static Keep<Material> unlit(const Color& color) {
        auto material = Material::of("Unlit");
        material->setColor("_BaseColor", color);
        // Becomes 1 for an alpha below 1, such as 0.5, and otherwise 0.
        material->setFloat("_Surface", color.a < 1);
        return material;
    }
    void render() {
        world.frames(1);
        picture = display.picture();
    }
    // Needs a call of render first, and a camera that hasn't moved since.
    Color colorAt(const Vector3& point) { // colour of the picture at this position in the world
        Vector3 at = camera.worldToScreenPoint(point);
        return picture->pixel(int(at.x), int(at.y));
    }
    static float brightness(const Color& c) { return (c.r + c.g + c.b) / 3; }
    static bool isRed(const Color& c) { return c.r > 0.6f && c.g < 0.3f && c.b < 0.3f; }
    static bool isGreen(const Color& c) { return c.g > 0.6f && c.r < 0.3f && c.b < 0.3f; }
    // Magenta (1, 0, 1) passes; white doesn't, as its green isn't below half its red.
    static bool isPlaceholder(const Color& c) { return c.r > 0.4f && c.b > 0.4f && c.g < c.r / 2; }
};

}
