/*
 * Turns a list of positions into a flat ribbon mesh in world space and queues timed debug lines.
 * `shownMesh` keeps the last mesh for as long as `isValidFor` accepts it; otherwise it calls
 * `build` with the viewer's position and then lets the mesh remember the renderer's state. `build`
 * first filters the points, then writes vertex pairs through `Ribbon`, and finally derives the
 * indices from the number of pairs. `bounds` prefers the box stored with a valid mesh and
 * estimates one from the positions otherwise.
 */
#include "engine/graphics/line.h"

#include "engine/graphics/camera.h"
#include "engine/graphics/static_lines.h"
#include "engine/scene/world.h"

namespace engine {

// Writes a pair of vertices for each point of a ribbon, one on each edge. Round caps consist of further pairs.
class Ribbon {
public:
    Ribbon(Mesh& mesh)
        : vertices(mesh.vertices.write()), normals(mesh.normals.write()), colors(mesh.colors.write()),
          uv(mesh.uv[0].write()) {
        vertices.clear(), normals.clear(), colors.clear(), uv.clear();
    }
    void pair(const Vector3& middle, const Vector3& side, const Vector3& normal, const Color& color, float along) {
        // The order of the two edges must match the indices in `build`: even vertices lie on the
        // minus side, odd ones on the plus side.
        vertices.push_back(middle - side), vertices.push_back(middle + side);
        normals.insert(normals.end(), 2, normal);
        colors.insert(colors.end(), 2, color);
        uv.push_back({along, 0}), uv.push_back({along, 1});
    }
    std::vector<Vector3>&vertices, &normals;
    std::vector<Color>& colors;
    std::vector<Vector2>& uv;
};

void LineRenderer::build(Mesh& into, const Vector3& eye) const {
    // Kept per thread so that repeated builds reuse the memory; that is why both lists are cleared
    // first.
    static thread_local std::vector<Vector3> points;
    static thread_local std::vector<float> lengths;
    points.clear(), lengths.clear();
    const Matrix& matrix = object().matrix();
    auto add = [&](const Vector3& position) {
        Vector3 point = useWorldSpace ? position : transformPoint(matrix, position);
        if (!isFinite(point)) return;
        // A repeated point is dropped because the segment to it would have no direction to
        // normalize. It also means that `whole` is above zero once there are two points.
        if (!points.empty() && same(points.back(), point)) return;
        lengths.push_back(points.empty() ? 0 : lengths.back() + distance(points.back(), point));
        points.push_back(point);
    };
    for (const Vector3& position : positions) add(position);
    // Closing repeats the first position at the end, so a closed triangle has four points. The
    // test for `isClosed` below relies on this.
    if (loop && positions.size() > 2) add(positions[0]);

    Ribbon ribbon(into);
    if (points.size() >= 2) {
        float whole = lengths.back();
        auto facing = [&](const Vector3& at) {
            return alignment == LineAlignment::View ? normalized(eye - at) : -object().forward();
        };
        auto width = [&](float along) {
            return (widthCurve.keys.empty() ? lerp(startWidth, endWidth, along) : widthCurve.evaluate(along)) *
                   widthMultiplier;
        };
        auto color = [&](float along) {
            return gradient.keys.empty() ? lerp(startColor, endColor, along) : gradient.evaluate(along);
        };
        // One end of the ribbon, or of a part of it that continues in another direction.
        auto end = [&](size_t i, const Vector3& direction, bool first) {
            float along = lengths[i] / whole, half = width(along) / 2;
            Vector3 normal = facing(points[i]), side = normalized(cross(normal, direction));
            for (int step = 0; step <= capVertices; ++step) {
                // The angle stays below 90 degrees, so a cap ends in a short edge and not in a
                // point. With `capVertices` 1 the last end gets pairs at 0 and 45 degrees, the
                // first end at 45 and 0; with 0 there is a single pair at full width.
                float turn = float(first ? capVertices - step : step) / float(capVertices + 1) * pi / 2;
                ribbon.pair(points[i] + direction * (half * std::sin(turn) * (first ? -1.0f : 1.0f)),
                            side * (half * std::cos(turn)), normal, color(along), along);
            }
        };
        bool isClosed = loop && points.size() > 3;
        size_t last = points.size() - 1;
        Vector3 start = normalized(points[1] - points[0]);
        // In a closed line the first point takes the last segment as its predecessor, and the last
        // point takes the first segment as its successor. Both then get the same mitre and the
        // seam closes.
        Vector3 before = isClosed ? normalized(points[last] - points[last - 1]) : start;
        for (size_t i = 0; i <= last; ++i) {
            Vector3 after = i < last ? normalized(points[i + 1] - points[i]) : isClosed ? start : before;
            bool isSharp = dot(before, after) < -0.5f; // a joint without a gap would form a spike
            // A sharp joint finishes one piece with the old direction and begins another with the
            // new one, both at the same point.
            if (isSharp || (!isClosed && (i == 0 || i == last))) {
                if (i > 0) end(i, before, false);
                if (i < last) end(i, after, true);
            } else {
                Vector3 direction = normalized(before + after), normal = facing(points[i]);
                // The divisor is the cosine of half the turn, which keeps the ribbon's width
                // constant along both segments. A 90 degree turn at width 1 gives 0.5 / 0.707 =
                // 0.707. Since sharper turns than 120 degrees are handled above, the divisor
                // doesn't fall below about 0.5.
                float along = lengths[i] / whole, half = width(along) / 2 / dot(direction, after);
                ribbon.pair(points[i], normalized(cross(normal, direction)) * half, normal, color(along), along);
            }
            before = after;
        }
    }
    // The indices depend only on the number of points.
    size_t quads = ribbon.vertices.size() / 2, wanted = quads ? (quads - 1) * 6 : 0;
    if (into.indices().size() != wanted) {
        std::vector<uint32_t> triangles;
        for (uint32_t i = 0; i + 1 < quads; ++i) {
            uint32_t a = i * 2;
            triangles.insert(triangles.end(), {a, a + 2, a + 1, a + 1, a + 2, a + 3});
        }
        into.setTriangles(triangles);
    }
    into.recalculateBounds();
}

Mesh* LineRenderer::shownMesh(const Camera* seenBy) {
    if (positions.size() < 2) return nullptr;
    if (!shown) {
        shown = make<LineMesh>();
        shown->isDynamic = true;
    }
    auto& mesh = static_cast<LineMesh&>(*shown);
    // When `StaticLines` takes the mesh, null is returned, so this renderer has nothing of its own
    // to show.
    if (mesh.isValidFor(*this)) return world().part<StaticLines>().take(*this, mesh) ? nullptr : shown.get();
    if (!seenBy) seenBy = Camera::main();
    // Without any camera, the eye is put beside the object, against the constant `forward`, so
    // that `build` still gets a viewpoint.
    build(*shown, seenBy ? seenBy->object().position() : object().position() - forward);
    mesh.remember(*this);
    return shown;
}

Bounds LineRenderer::bounds() {
    if (shown && static_cast<LineMesh&>(*shown).isValidFor(*this)) return static_cast<LineMesh&>(*shown).lineBounds;
    if (positions.empty()) return {object().position(), Vector3(0)};
    Bounds whole{positions[0], Vector3(0)};
    for (const Vector3& position : positions) whole.include(position);
    if (!useWorldSpace) whole = whole.transformed(object().matrix());
    float widest = std::max(startWidth, endWidth);
    for (const Keyframe& key : widthCurve.keys) widest = std::max(widest, key.value);
    // Adds the full width on each side, not half of it, because a mitre in `build` can stretch the
    // half width to twice its length.
    whole.extents += Vector3(widest * widthMultiplier);
    return whole;
}

void debugLine(const Vector3& from, const Vector3& to, const Color& color, float seconds) {
    World& world = World::current();
    // Stores the world time at which the line expires, not the duration.
    world.part<DebugLines>().lines.push_back({from, to, color, world.clock.time + seconds});
}

void debugRay(const Vector3& from, const Vector3& along, const Color& color, float seconds) {
    debugLine(from, from + along, color, seconds);
}

}

using namespace engine;
DESCRIBE_ENUM(engine::LineAlignment, View, LocalZ);
DESCRIBE(engine::LineRenderer, engine::Renderer) {
    FIELDS(positions, useWorldSpace, loop, startWidth, endWidth, widthMultiplier, widthCurve, startColor, endColor);
    field<&Self::gradient>("colorGradient");
    FIELDS(alignment);
    field<&Self::capVertices>("numCapVertices");
    property<&Self::positionCount, &Self::setPositionCount>("positionCount");
    method<&Self::position>("GetPosition");
    method<&Self::setPosition>("SetPosition");
    method<&Self::setWidth>("SetWidth");
}
