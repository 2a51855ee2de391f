#pragma once

#include "engine/graphics/pipeline.h"
#include "engine/ui/graphic.h"

#include <unordered_set>

namespace engine {

// How a mask cuts: where its picture is not transparent.
struct MaskShape {
    Rect place;            // in the space of the mask's object
    Keep<Texture> texture; // none: all of the place
    Rect uv{0, 0, 1, 1};
    Vector4 border{0}, uvBorder{0}; // left, bottom, right, top, as parts of the place and of the picture
    static MaskShape of(Graphic& graphic);
    bool operator==(const MaskShape&) const = default;
};

// How a canvas is drawn, or a graphic that stands in the world alone: one mesh, with a submesh for each change of
// texture, clip or material. A frame in which nothing has changed only looks at version numbers.
class CanvasDrawing : public Counted {
public:
    explicit CanvasDrawing(Component& root) : root(root) {}

    struct Clip {
        Rect rect; // in the canvas's space
        Vector2 softness{0};
        // Of a mask that is turned or has a picture: the innermost one cuts by its shape, those around it by their
        // rectangle.
        bool hasShape = false;
        Matrix toShape{1}; // from the canvas to 0 to 1 within its place
        MaskShape shape;
        bool operator==(const Clip&) const = default;
    };
    struct Item {
        Ref<Graphic> graphic;
        Matrix matrix{1}; // into the canvas's space
        float alpha = 1;
        bool takesRays = true;
        int clip = -1; // in `clips`
        uint32_t place = 0;
        uint32_t firstPart = 0, endPart = 0; // in `parts`
        Rect bounds;                         // on the canvas's plane, where it lies flat
        bool isFlat = false;
        bool looksLike(const Item& other) const {
            return graphic == other.graphic && matrix == other.matrix && alpha == other.alpha && clip == other.clip;
        }
    };
    struct Batch {
        Keep<Material> material;
        PropertyBlock block;
        Matrix matrix{
            1}; // a graphic with a material of its own is drawn in its own space: its shader may count on that
    };

    struct Part { // one of a graphic's meshes within the whole
        Keep<Texture> texture;
        bool isText;
        uint32_t firstVertex, room; // texts have some to spare: "9" becomes "10"
        uint32_t firstIndex;        // in the submesh
        int batch;
    };

    const Ref<Component> root; // the canvas or the graphic
    Canvas* canvas() const { return dynamic_cast<Canvas*>(root.get()); }
    bool isOverlay() const;
    int sortingOrder() const;
    void update();
    void draw(DrawList& list, float distance) const; // from the camera

    bool isShown = false; // the panels look at it
    bool isGone = false;  // its root is, or belongs to another one
    uint64_t number = 0;  // older ones are drawn first
    bool isChanged = true;
    std::vector<Ref<Graphic>> redrawn; // who only shows something else at its place
    std::vector<Item> items;           // in drawing order
    std::vector<Clip> clips;
    std::vector<Batch> batches;
    std::vector<Part> parts;
    Keep<Mesh> mesh;

private:
    struct Inherited {
        Matrix matrix{1};
        float alpha = 1;
        bool takesRays = true;
        int clip = -1;
    };
    bool isStale() const;
    bool gather(); // the items; whether they look as before
    bool patch(Graphic& graphic);
    Inherited fromGroupsAbove();
    void add(Graphic& graphic, const Inherited& from);
    void collect(SceneObject& object, Inherited from);
    int clipFor(const Rectangle& rectangle, const Matrix& matrix, const RectMask* mask, Graphic* shape, int outer);
    void buildMesh();

    // Groups and masks have plain fields: what they were when the items were gathered.
    struct Watched {
        Ref<Component> component;
        Vector4 values, more;
    };
    static Watched watch(Component& component);
    std::vector<Watched> watched;
};

// What the toolkit keeps for a world.
class Panels : public DrawSource {
public:
    explicit Panels(World& world);
    ~Panels() override;

    void layOut();
    void prepare(); // the meshes of all canvases, where something has changed
    void draw(Camera& camera, DrawList& list) override;
    void drawScreen(DrawList& list, Vector2 size) override;

    CanvasDrawing* drawingOf(const SceneObject& object); // that of the canvas above it; none without one
    CanvasDrawing& drawingWithRoot(Component& root);
    static void changed(const SceneObject& object); // something that is drawn there
    static void redrawn(Graphic& graphic);          // only its own vertices
    static void remeasure(Graphic& graphic);        // if it wants another size now, its neighbours move

    World& world;
    std::vector<Keep<CanvasDrawing>> drawings;
    // A room full of things has a canvas on each, and most are switched off: they cost nothing.
    std::unordered_map<const Component*, CanvasDrawing*> byRoot;
    std::vector<CanvasDrawing*> shown;     // those that were switched on when it was looked at them last
    bool canvasesChanged = true;           // one was switched on or off
    std::vector<Ref<SceneObject>> waiting; // for their layout
    std::unordered_set<Ref<SceneObject>, SameObject<SceneObject>, SameObject<SceneObject>> isWaiting;
    SceneObject* layingOut = nullptr;
    std::vector<Ref<Graphic>> fading, toMeasure;
    // How much room objects wanted along each axis when they were arranged last: least, preferred, flexible.
    std::unordered_map<Ref<SceneObject>, std::array<Vector3, 2>, SameObject<SceneObject>, SameObject<SceneObject>>
        wanted;
    Material& material(); // of all graphics that have none of their own

private:
    const std::vector<Ref<Canvas>>& canvases(); // that are switched on
    std::vector<Ref<Canvas>> activeCanvases;
    void forgetGone();
    size_t knownDrawings = 0;
    uint64_t drawingsSoFar = 0;
    void measureChanged();
    size_t knownSizes = 0;
    void tellGroups(); // buttons below a group that has changed its mind
    Keep<Material> common;
};

}
