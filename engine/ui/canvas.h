#pragma once

#include "engine/ui/rectangle.h"

namespace engine {

class Graphic;

enum class CanvasMode { Overlay, Camera, World };

// What a panel's graphics are drawn on: the screen, a plane ahead of a camera, or a place in the world.
class Canvas : public Component {
public:
    CanvasMode renderMode = CanvasMode::World;
    Ref<Camera> worldCamera;      // pointers look through it; in Camera mode it also shows the canvas
    float planeDistance = 100;    // metres ahead of that camera
    int sortingOrder = 0;         // higher ones lie in front, whatever their distance
    bool overrideSorting = false; // a canvas below another one with an order of its own
    bool pixelPerfect = false;
    int targetDisplay = 0;
    float scaleFactor = 1;              // pixels of the screen for a unit
    float referencePixelsPerUnit = 100; // how many pixels of a picture make a unit

    Canvas& root() const; // the outermost one
    bool isRoot() const { return &root() == this; }
    CanvasMode mode() const { return root().renderMode; }
    Camera* eventCamera() const; // none for an overlay
    Rectangle& rectangle();
    Rect pixelRect() const;
    void placeOnScreen();                            // in Overlay and Camera mode; the frame's layout does it
    static Canvas* above(const SceneObject& object); // the nearest one, or none
    bool drawsItself() const { return overrideSorting || isRoot(); }
    static void forceUpdate(); // layout and meshes of all, at once

    void onCreate() override;
    void onEnable() override;
    void onDisable() override;
    void onTreeChange() override;
};

// How large a unit of a screen's canvas is.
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
    // In the world: how finely plain labels are drawn. A letter has at most 500 pixels, so a large value makes it
    // smaller.
    float dynamicPixelsPerUnit = 1;

    void apply(Canvas& canvas);
    void onEnable() override;
    void onDisable() override;

private:
    float drawnFor = 1;
};

// Fades, silences or opens all below it.
class CanvasGroup : public Component {
public:
    float alpha = 1;
    bool interactable = true, blocksRaycasts = true;
    bool ignoreParentGroups = false;

    struct Effect {
        float alpha = 1;
        bool interactable = true, blocksRaycasts = true;
    };
    static Effect at(const SceneObject& object); // of all groups at and above it

    void onEnable() override;
    void onDisable() override;

private:
    friend class Panels;
    bool toldInteractable = true;
};

}
