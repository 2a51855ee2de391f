#pragma once

#include "engine/ui/label.h"

namespace engine {

// Boxes, labels and buttons for developers. Get it with world.part<OnScreen>(). Each item is visible for one frame, so
// add it again in every `onGui`. Rectangles are in pixels from the upper left corner of the screen.
class OnScreen {
public:
    explicit OnScreen(World& world);

    struct Item {
        Rect rect;
        std::string text; // may contain tags of labels
        Color color{1, 1, 1, 1}, background{0, 0, 0, 0};
        float size = 12;
        Alignment alignment = Alignment::MiddleLeft;
    };
    void show(Item item) { pending.push_back(std::move(item)); }
    void label(const Rect& rect, std::string text) { show({rect, std::move(text)}); }
    void box(const Rect& rect, std::string text = {});
    void square(const Rect& rect, const Color& color) { show({rect, {}, {}, color}); }
    // Returns true in the frame in which the button is clicked or tapped.
    bool button(const Rect& rect, std::string text, float textSize = 12);

    // Stacks lines in a box; long texts take several lines.
    class Column {
    public:
        Column(OnScreen& screen, const Rect& area, bool hasBox = true);
        void label(std::string text, float size = 12, Alignment alignment = Alignment::MiddleLeft,
                   const Color& color = {1, 1, 1, 1});
        bool button(std::string text, float height = 24);
        // Returns the index of the clicked text, or `chosen` if none was clicked.
        int toolbar(int chosen, const std::vector<std::string>& texts);
        void space(float pixels) { area.y += pixels, area.height -= pixels; }

    private:
        Rect take(float height);
        OnScreen& screen;
        Rect area; // the remaining area
    };

    const std::vector<Item>& items() const { return shown; } // the items of the last frame

private:
    void layOut();
    bool isClicked(const Rect& rect) const;
    World& world;
    std::vector<Item> pending, shown;
    Ref<SceneObject> canvas;
};

}
