#pragma once

#include "engine/graphics/renderer.h"

namespace engine {

enum class LineAlignment { View, LocalZ };

// Draws a ribbon through points.
class LineRenderer : public Renderer {
public:
    std::vector<Vector3> positions{Vector3(0), Vector3(0, 0, 1)};
    bool useWorldSpace = true;
    bool loop = false;
    float startWidth = 1, endWidth = 1, widthMultiplier = 1;
    Curve widthCurve; // along the line, 0 to 1; without keys, `startWidth` and `endWidth` apply
    Color startColor{1, 1, 1, 1}, endColor{1, 1, 1, 1};
    Gradient gradient; // along the line; without keys, `startColor` and `endColor` apply
    LineAlignment alignment = LineAlignment::View;
    int capVertices = 0;

    int positionCount() const { return int(positions.size()); }
    void setPositionCount(int count) { positions.resize(size_t(std::max(count, 0))); }
    Vector3 position(int index) const { return positions.at(size_t(index)); }
    void setPosition(int index, const Vector3& position) { positions.at(size_t(index)) = position; }
    void setWidth(float width) { startWidth = endWidth = width, widthCurve = {}; }
    void setColor(const Color& color) { startColor = endColor = color, gradient = {}; }

    void build(Mesh& into, const Vector3& eye) const; // the ribbon as seen from `eye`, in world space
    Mesh* shownMesh(const Camera* = nullptr) override;
    Matrix shownMatrix() override { return Matrix(1); }
    Bounds bounds() override;
    Material& defaultMaterial() const override { return Material::sprite(); }

private:
    Keep<Mesh> shown;
};

// Draws a line for debugging, which disappears after `seconds`. Visible only while `DebugLines::shown` is set.
void debugLine(const Vector3& from, const Vector3& to, const Color& color = {1, 1, 1, 1}, float seconds = 0);
void debugRay(const Vector3& from, const Vector3& along, const Color& color = {1, 1, 1, 1}, float seconds = 0);
struct DebugLines {
    struct Line {
        Vector3 from, to;
        Color color;
        double until;
    };
    std::vector<Line> lines;
    bool shown = false;
};

}
