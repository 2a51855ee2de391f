#pragma once

#include "engine/ui/rectangle.h"

namespace engine {

class Graphic;

enum class CanvasMode { Overlay, Camera, World };

// The surface that shows a panel's graphics: the screen, a plane in front of a camera, or a rectangle in the world.
class Canvas : public Component {
public:
    CanvasMode renderMode = CanvasMode::World;
    Ref<Camera> worldCamera;      // the camera for pointer rays; in Camera mode it also shows the canvas
    float planeDistance = 100;    // distance from `worldCamera` in metres, in Camera mode
    int sortingOrder = 0;         // higher canvases are drawn in front, regardless of their distance
    bool overrideSorting = false; // gives a nested canvas its own `sortingOrder`
    bool pixelPerfect = false;
    int targetDisplay = 0;
    float scaleFactor = 1;              // screen pixels per unit
    float referencePixelsPerUnit = 100; // sprite pixels per unit

    Canvas& root() const; // the outermost canvas above this one
    bool isRoot() const { return &root() == this; }
    CanvasMode mode() const { return root().renderMode; }
    Camera* eventCamera() const; // null for an overlay
    Rectangle& rectangle();
    Rect pixelRect() const;
    void placeOnScreen();                            // for Overlay and Camera mode; called by the frame's layout
    static Canvas* above(const SceneObject& object); // the nearest canvas, or null
    bool drawsItself() const { return overrideSorting || isRoot(); }
    static void forceUpdate(); // updates the layout and meshes of all canvases immediately

    void onCreate() override;
    void onEnable() override;
    void onDisable() override;
    void onTreeChange() override;
};

// Sets the scale factor of a canvas on the screen.
class CanvasScaler : public Component {
public:
    enum class Mode { ConstantPixelSize, ScaleWithScreenSize, ConstantPhysicalSize };
    enum class Match { WidthOrHeight, Expand, Shrink };
    Mode uiScaleMode = Mode::ConstantPixelSize;
    float scaleFactor = 1;
    Vector2 referenceResolution{800, 600};
    Match screenMatchMode = Match::WidthOrHeight;
    float matchWidthOrHeight = 0; // 0 follows the width, 1 the height
    float referencePixelsPerUnit = 100;
    // Pixels per unit for plain labels on a canvas in the world. Their font size is limited to 500 pixels, so a larger
    // value lowers the limit in units.
    float dynamicPixelsPerUnit = 1;

    void apply(Canvas& canvas);
    void onEnable() override;
    void onDisable() override;

private:
    float appliedPixelsPerUnit = 1;
};

// Controls the opacity of everything below its object, and whether it reacts to pointers.
class CanvasGroup : public Component {
public:
    float alpha = 1;
    bool interactable = true, blocksRaycasts = true;
    bool ignoreParentGroups = false;

    struct Effect {
        float alpha = 1;
        bool interactable = true, blocksRaycasts = true;
    };
    static Effect at(const SceneObject& object); // the combined effect of the groups on the object and above it

    void onEnable() override;
    void onDisable() override;

private:
    friend class Panels;
    bool wasInteractable = true;
};

}
