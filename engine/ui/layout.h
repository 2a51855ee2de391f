#pragma once

#include "engine/ui/rectangle.h"

namespace engine {

// How much room something wants along an axis. Below 0: it has no opinion.
struct LayoutSize {
    float min = -1, preferred = -1, flexible = -1;
};

// Components that know how much room their object wants: labels, images, groups, layout elements.
struct LayoutSource {
    virtual LayoutSize layoutSize(int axis) = 0;
    virtual int layoutPriority() { return 0; } // the highest with an opinion counts

protected:
    ~LayoutSource() = default;
};
LayoutSize layoutSize(const SceneObject& object, int axis); // never below 0
void relayout(SceneObject& object);                         // at this frame's layout stage
void relayoutNow(SceneObject& object);                      // it and all below it, at once
void relayoutChanged(World& world);                         // where a setting has changed

// Plain fields shape a layout, and whoever writes one need not say so: they are compared once a frame.
class LayoutSettings {
public:
    bool haveChanged() {
        auto now = settings();
        return std::exchange(told, now) != now;
    }

protected:
    using Settings = std::array<float, 13>;
    virtual Settings settings() const = 0;
    ~LayoutSettings() = default;

private:
    Settings told{};
};

// Says what its object wants, whatever stands on it.
class LayoutElement : public Component, public LayoutSource, public LayoutSettings {
public:
    bool ignoreLayout = false;
    float minWidth = -1, minHeight = -1, preferredWidth = -1, preferredHeight = -1, flexibleWidth = -1,
          flexibleHeight = -1;
    int priority = 1;

    LayoutSize layoutSize(int axis) override;
    int layoutPriority() override { return priority; }
    void onEnable() override;
    void onDisable() override;

private:
    Settings settings() const override;
};

struct Padding {
    float left = 0, right = 0, top = 0, bottom = 0;
    float before(int axis) const { return axis == 0 ? left : top; }
    float along(int axis) const { return axis == 0 ? left + right : top + bottom; }
};

// Places its children. Four passes: measure across, arrange across, measure upright, arrange upright.
class LayoutGroup : public Component, public LayoutSource, public LayoutSettings {
public:
    Padding padding;
    Alignment childAlignment = Alignment::UpperLeft;

    virtual void measure(int axis) = 0; // fills `wants` from the children, innermost groups first
    virtual void arrange(int axis) = 0; // outermost groups first

    LayoutSize layoutSize(int axis) override { return wants[axis]; }
    void collectChildren();
    // From the group's left or upper edge.
    void place(Rectangle& child, int axis, float position, float size);
    void place(Rectangle& child, int axis, float position); // its size stays

    void onEnable() override;
    void onDisable() override;
    void onSizeChange() override;
    void onTreeChange() override;

protected:
    Settings settings() const override;
    float freeStart(int axis, float used) const; // where the first child begins, by the alignment
    LayoutSize wants[2];
    std::vector<Rectangle*> list;
};

// A row or a column.
class LineLayout : public LayoutGroup {
public:
    explicit LineLayout(int along = 0) : along(along) {}
    float spacing = 0;
    bool childControlWidth = true, childControlHeight = true; // sets their sizes, not only their places
    bool childForceExpandWidth = true, childForceExpandHeight = true;
    bool childScaleWidth = false, childScaleHeight = false;
    bool reverseArrangement = false;

    void measure(int axis) override;
    void arrange(int axis) override;

private:
    struct Wish {
        float min, preferred, flexible;
    };
    Wish wishOf(Rectangle& child, int axis) const;
    Settings settings() const override;
    int along;
};
class HorizontalLayout : public LineLayout {
public:
    HorizontalLayout() : LineLayout(0) {}
};
class VerticalLayout : public LineLayout {
public:
    VerticalLayout() : LineLayout(1) {}
};

class GridLayout : public LayoutGroup {
public:
    enum class Corner { UpperLeft, UpperRight, LowerLeft, LowerRight };
    enum class Axis { Horizontal, Vertical };
    enum class Constraint { Flexible, FixedColumnCount, FixedRowCount };
    Vector2 cellSize{100}, spacing{0};
    Corner startCorner = Corner::UpperLeft;
    Axis startAxis = Axis::Horizontal;
    Constraint constraint = Constraint::Flexible;
    int constraintCount = 2;

    void measure(int axis) override;
    void arrange(int axis) override;

private:
    Settings settings() const override;
};

// Gives its own rectangle the size that its content wants.
class SizeFitter : public Component, public LayoutSettings {
public:
    enum class Fit { Unconstrained, MinSize, PreferredSize };
    Fit horizontalFit = Fit::Unconstrained, verticalFit = Fit::Unconstrained;
    void fit(int axis);
    void onEnable() override;
    void onDisable() override;
    void onSizeChange() override;

private:
    Settings settings() const override { return {float(horizontalFit), float(verticalFit)}; }
};

class AspectFitter : public Component, public LayoutSettings {
public:
    enum class Mode { None, WidthControlsHeight, HeightControlsWidth, FitInParent, EnvelopeParent };
    Mode aspectMode = Mode::None;
    float aspectRatio = 1;
    void fit();
    void onEnable() override;
    void onSizeChange() override;

private:
    Settings settings() const override { return {float(aspectMode), aspectRatio}; }
};

}
