#pragma once

#include "engine/ui/rectangle.h"

namespace engine {

// Requested sizes along an axis. Negative values are unspecified.
struct LayoutSize {
    float min = -1, preferred = -1, flexible = -1;
};

// Interface of components that request a size for their object: labels, images, layout groups, layout elements.
struct LayoutSource {
    virtual LayoutSize layoutSize(int axis) = 0;
    virtual int layoutPriority() { return 0; } // the highest priority that specifies a value wins

protected:
    ~LayoutSource() = default;
};
LayoutSize layoutSize(const SceneObject& object, int axis); // combines all components; never negative
void relayout(SceneObject& object);                         // schedules it for this frame's layout stage
void relayoutNow(SceneObject& object);                      // lays out the object and its descendants immediately
void relayoutChanged(World& world);                         // schedules objects whose layout settings have changed

// Detects changed layout settings by comparing them once a frame, because writing to a plain field sends no
// notification.
class LayoutSettings {
public:
    bool haveChanged() {
        auto now = settings();
        return std::exchange(lastSettings, now) != now;
    }

protected:
    using Settings = std::array<float, 13>;
    virtual Settings settings() const = 0;
    ~LayoutSettings() = default;

private:
    Settings lastSettings{};
};

// Sets the sizes that its object requests, in place of those of its label or image.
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

// Arranges its children. A layout takes four passes: measure and arrange horizontally, then vertically.
class LayoutGroup : public Component, public LayoutSource, public LayoutSettings {
public:
    Padding padding;
    Alignment childAlignment = Alignment::UpperLeft;

    virtual void measure(int axis) = 0; // sets `requested` from the children; inner groups come first
    virtual void arrange(int axis) = 0; // places the children; outer groups come first

    LayoutSize layoutSize(int axis) override { return requested[axis]; }
    void collectChildren();
    // `position` is the distance from the group's left or upper edge.
    void place(Rectangle& child, int axis, float position, float size);
    void place(Rectangle& child, int axis, float position); // keeps the child's size

    void onEnable() override;
    void onDisable() override;
    void onSizeChange() override;
    void onTreeChange() override;

protected:
    Settings settings() const override;
    float alignedStart(int axis, float used) const; // position of the first child, according to `childAlignment`
    LayoutSize requested[2];
    std::vector<Rectangle*> list;
};

// A row or a column.
class LineLayout : public LayoutGroup {
public:
    explicit LineLayout(int along = 0) : along(along) {}
    float spacing = 0;
    // Also sets the children's sizes, not only their positions.
    bool childControlWidth = true, childControlHeight = true;
    bool childForceExpandWidth = true, childForceExpandHeight = true;
    bool childScaleWidth = false, childScaleHeight = false;
    bool reverseArrangement = false;

    void measure(int axis) override;
    void arrange(int axis) override;

private:
    struct Request {
        float min, preferred, flexible;
    };
    Request requestOf(Rectangle& child, int axis) const;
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

// Resizes its own rectangle to the minimum or preferred size of its content.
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
