#pragma once

#include "engine/graphics/renderer.h"
#include "engine/ui/graphic.h"

namespace engine {

// What the toolkit keeps for a world: which groups wait for their layout, and which meshes for their turn.
class Panels {
public:
    explicit Panels(World& world);
    static Panels& of(const Component& component) { return component.world().part<Panels>(); }

    void layOut();
    void draw(); // the meshes of all canvases, where something has changed
    void placeScreens();

    std::vector<Ref<SceneObject>> waiting; // for their layout
    SceneObject* layingOut = nullptr;

private:
    World& world;
};

// Draws a canvas, or a graphic that stands in the world alone: one mesh, with a submesh for each change of texture, clip
// or material.
class CanvasRenderer : public Renderer {
public:
    struct Item {
        Ref<Graphic> graphic;
        Matrix matrix{1}; // into the canvas's space
        float alpha = 1;
        bool takesRays = true;
        Rect bounds;      // there
        int clip = -1, mask = 0;
        uint32_t place = 0;
    };
    struct Clip {
        Rect rect;
        Vector2 softness{0};
        bool operator==(const Clip&) const = default;
    };

    static CanvasRenderer* of(const Graphic& graphic); // none when nothing draws it
    Canvas* canvas() const { return object().get<Canvas>(); }
    void update();
    void markChanged() { isChanged = true; }
    const std::vector<Item>& drawn() const { return items; }
    Mesh* overlayMesh() const { return mesh; }
    bool isOverlay() const;

    Mesh* shownMesh() override;
    Bounds bounds() override;

private:
    struct Walk;
    bool isStale() const;
    void collect();
    void collect(SceneObject& object, const Walk& walk);
    void buildMesh();

    std::vector<Item> items;
    std::vector<Clip> clips;
    struct Group {
        Ref<Component> component;
        float alpha;
        Vector4 padding;
    };
    std::vector<Group> groups; // what its fields were when the items were gathered
    Keep<Mesh> mesh;
    bool isChanged = true;
};

}
