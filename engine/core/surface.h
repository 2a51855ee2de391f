#pragma once

#include "engine/core/maths.h"
#include "engine/core/object.h"

#include <span>

namespace engine {

// A triangle mesh as plain data. Mesh colliders take their shape from it, and rendered meshes derive from it.
class Surface : public Asset {
public:
    virtual std::span<const Vector3> points() const = 0;
    // Three indices each. The normal of (A, B, C) is (B - A) x (C - A).
    virtual std::span<const uint32_t> triangles() const = 0;
};

// A surface that owns its points, for shapes that are generated at run time.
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
