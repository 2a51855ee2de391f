#pragma once

#include "engine/graphics/pipeline.h"
#include "engine/ui/graphic.h"

#include <unordered_set>

namespace engine {

// The shape of a mask: the part of its sprite that isn't transparent.
struct MaskShape {
    Rect place;            // in the space of the mask's object
    Keep<Texture> texture; // null: the whole rectangle
    Rect uv{0, 0, 1, 1};
    Vector4 border{0}, uvBorder{0}; // left, bottom, right, top, as fractions of `place` and `uv`
    static MaskShape of(Graphic& graphic);
    bool operator==(const MaskShape&) const = default;
};

// The mesh of a canvas, or of a graphic without a canvas. It has a submesh for each change of texture, clip or
// material. In frames without changes, only version numbers are compared.
class CanvasDrawing : public Counted {
public:
    explicit CanvasDrawing(Component& root) : root(root) {}

    struct Clip {
        Rect rect; // in the canvas's space
        Vector2 softness{0};
        // True for a rotated mask or one with a sprite. Only the innermost mask clips by its shape, those around it by
        // their rectangle.
        bool hasShape = false;
        Matrix toShape{1}; // maps the canvas's space to the mask's rectangle, 0 to 1
        MaskShape shape;
        bool operator==(const Clip&) const = default;
    };
    struct Item {
        Ref<Graphic> graphic;
        Matrix matrix{1}; // to the canvas's space
        float alpha = 1;
        bool receivesRaycasts = true, isMaskable = true;
        int clip = -1; // index in `clips`, or -1
        uint32_t transformVersion = 0;
        uint32_t firstPart = 0, endPart = 0; // range in `parts`
        Rect bounds;                         // on the canvas's plane, if `isFlat`
        bool isFlat = false;
        bool looksLike(const Item& other) const {
            return graphic == other.graphic && matrix == other.matrix && alpha == other.alpha && clip == other.clip;
        }
    };
    struct Batch {
        Keep<Material> material;
        PropertyBlock block;
        // A graphic with its own material is drawn in its own space, because its shader may depend on that.
        Matrix matrix{1};
    };

    // One mesh of a graphic within the mesh of the whole canvas.
    struct Part {
        Keep<Texture> texture;
        bool isText;
        uint32_t firstVertex, room; // `room`: reserved vertices, with spare ones for texts that grow from "9" to "10"
        uint32_t firstIndex;        // in the submesh
        int batch;
    };

    const Ref<Component> root; // the canvas or the graphic
    Canvas* canvas() const { return dynamic_cast<Canvas*>(root.get()); }
    bool isOverlay() const;
    int sortingOrder() const;
    void update();
    void draw(DrawList& list, float distance) const; // `distance`: from the camera

    bool isShown = false; // listed in `Panels::shown`
    bool isGone = false;  // the root was destroyed or belongs to another canvas now
    uint64_t number = 0;  // order of creation, which is also the drawing order
    bool isChanged = true;
    std::vector<Ref<Graphic>> redrawn; // graphics of which only the vertices have changed
    std::vector<Item> items;           // in drawing order
    std::vector<Clip> clips;
    std::vector<Batch> batches;
    std::vector<Part> parts;
    Keep<Mesh> mesh;

private:
    struct Inherited {
        Matrix matrix{1};
        float alpha = 1;
        bool receivesRaycasts = true;
        int clip = -1;
    };
    bool isStale() const;
    bool gather(); // collects the items; true if they look as before
    bool patch(Graphic& graphic);
    Inherited fromGroupsAbove();
    void add(Graphic& graphic, const Inherited& from);
    void collect(SceneObject& object, Inherited from);
    int clipFor(const Rectangle& rectangle, const Matrix& matrix, const RectMask* mask, Graphic* shape, int outer);
    void buildMesh();

    // Field values of a group, mask or nested canvas when the items were collected, to detect changes.
    struct Watched {
        Ref<Component> component;
        Vector4 values, more;
    };
    static Watched watch(Component& component);
    std::vector<Watched> watched;
};

struct PanelPlace;

// Lays out and draws all canvases of a world.
class Panels : public DrawSource {
public:
    explicit Panels(World& world);
    ~Panels() override;

    void layOut();
    void prepare(); // updates the meshes of changed canvases
    void draw(Camera& camera, DrawList& list) override;
    void drawScreen(DrawList& list, Vector2 size) override;
    // The canvases in the world, with the distances by which a camera sorts them. Valid until the next call.
    const std::vector<PanelPlace>& placesFor(const Camera& camera);

    CanvasDrawing* drawingOf(const SceneObject& object); // the drawing of the canvas above the object, or null
    CanvasDrawing& drawingWithRoot(Component& root);
    static void changed(const SceneObject& object); // call when what is drawn at this object has changed
    static void redrawn(Graphic& graphic);          // call when only the graphic's vertices have changed
    static void remeasure(Graphic& graphic);        // schedules a layout if the graphic requests another size now

    World& world;
    std::vector<Keep<CanvasDrawing>> drawings;
    // Drawings by their root. Most canvases in a scene are inactive and cost nothing, because each frame visits only
    // `shown`.
    std::unordered_map<const Component*, CanvasDrawing*> byRoot;
    std::vector<CanvasDrawing*> shown;     // drawings whose root was active in the last frame
    bool canvasesChanged = true;           // a canvas was enabled or disabled
    std::vector<Ref<SceneObject>> waiting; // objects to lay out
    std::unordered_set<Ref<SceneObject>, SameObject<SceneObject>, SameObject<SceneObject>> waitingSet;
    SceneObject* layingOut = nullptr;
    std::vector<Ref<Graphic>> fading, toMeasure;
    // Sizes that objects requested in their last layout, for each axis: minimum, preferred, flexible.
    std::unordered_map<Ref<SceneObject>, std::array<Vector3, 2>, SameObject<SceneObject>, SameObject<SceneObject>>
        requestedSizes;
    Material& material(); // shared by all graphics without their own material

private:
    const std::vector<Ref<Canvas>>& canvases(); // the active canvases
    std::vector<PanelPlace> places;
    std::vector<Ref<Canvas>> activeCanvases;
    void removeGoneDrawings();
    size_t knownDrawings = 0;
    uint64_t drawingsSoFar = 0;
    void measureChanged();
    size_t knownSizes = 0;
    void refreshGroupedControls(); // updates controls below canvas groups whose `interactable` has changed
    Keep<Material> common;
};

}
