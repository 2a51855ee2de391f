/*
 * Changes one part of a UI element's value and leaves the rest as it was. The position and colour
 * setters read the current value, replace one component and write the whole value back through the
 * element. The size functions copy between a vector and two layout fields, with x as the width and
 * y as the height.
 */
#pragma once

#include "engine/ui/graphic.h"
#include "engine/ui/layout.h"

// Functions that read or write single values of UI elements, for example only the x coordinate of a position.
struct UIExtension {
    using Vector2 = engine::Vector2;
    using LayoutElement = engine::LayoutElement;
    static void SetAnchoredPositionX(engine::Rectangle& rect, float x) {
        rect.setAnchoredPosition({x, rect.anchoredPosition().y});
    }
    static void SetAnchoredPositionY(engine::Rectangle& rect, float y) {
        rect.setAnchoredPosition({rect.anchoredPosition().x, y});
    }
    static void SetAnchoredPosition3DZ(engine::Rectangle& rect, float z) {
        // Takes x and y from the current 2D position, so that only the depth changes.
        rect.setAnchoredPosition3D({rect.anchoredPosition(), z});
    }

    static void SetColorAlpha(engine::Graphic& graphic, float alpha) {
        // Works on a copy; the graphic changes only when `setColor` gets it back.
        engine::Color color = graphic.color();
        color.a = alpha;
        graphic.setColor(color);
    }

    static void SetFlexibleSize(LayoutElement& element, Vector2 size) {
        element.flexibleWidth = size.x, element.flexibleHeight = size.y;
    }
    static void SetMinSize(LayoutElement& element, Vector2 size) {
        element.minWidth = size.x, element.minHeight = size.y;
    }
    static void SetPreferredSize(LayoutElement& element, Vector2 size) {
        element.preferredWidth = size.x, element.preferredHeight = size.y;
    }
    static Vector2 GetFlexibleSize(const LayoutElement& element) {
        return {element.flexibleWidth, element.flexibleHeight};
    }
    static Vector2 GetMinSize(const LayoutElement& element) { return {element.minWidth, element.minHeight}; }
    static Vector2 GetPreferredSize(const LayoutElement& element) {
        return {element.preferredWidth, element.preferredHeight};
    }
};
