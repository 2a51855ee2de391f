#pragma once

#include "engine/core/maths.h"
#include "engine/core/object.h"

#include <span>

namespace engine {

// Triangles as plain data, wherever they come from: a mesh collider takes its form from one, and a drawn mesh is one.
class Surface : public Asset {
public:
    virtual std::span<const Vector3> points() const = 0;
    virtual std::span<const uint32_t> triangles() const = 0; // three indices each; (A, B, C) faces (B - A) x (C - A)
};

// The plain one, for forms that are made at run time.
class PointSurface : public Surface {
public:
    PointSurface() = default;
    PointSurface(std::vector<Vector3> points, std::vector<uint32_t> triangles)
        : corners(std::move(points)), indices(std::move(triangles)) {}
    std::span<const Vector3> points() const override { return corners; }
    std::span<const uint32_t> triangles() const override { return indices; }
    std::vector<Vector3> corners;
    std::vector<uint32_t> indices;
};

}
