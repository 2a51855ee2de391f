#include "engine/ui/letter_shape.h"

#include "engine/core/maths.h"

#include <algorithm>
#include <cmath>

#include <ft2build.h>
#include FT_OUTLINE_H

namespace engine {

namespace {
// The outline as short line segments, in pixels.
struct Lines {
    struct Line {
        Vector2 from, to;
    };
    std::vector<Line> all;
    Vector2 pen{0};

    static Vector2 of(const FT_Vector* v) { return {float(v->x) / 64, float(v->y) / 64}; }
    static Lines& in(void* self) { return *static_cast<Lines*>(self); }
    void add(Vector2 to) {
        if (to != pen) all.push_back({pen, to});
        pen = to;
    }

    // Adds segments that deviate less than a twentieth of a pixel from the curve.
    template <class Curve> void bend(float reach, Curve at) {
        int count = std::clamp(int(std::ceil(std::sqrt(reach * 6))), 1, 32);
        for (int i = 1; i <= count; ++i) add(at(float(i) / float(count)));
    }

    static int moveTo(const FT_Vector* to, void* self) {
        in(self).pen = of(to);
        return 0;
    }

    static int lineTo(const FT_Vector* to, void* self) {
        in(self).add(of(to));
        return 0;
    }

    static int curveTo(const FT_Vector* by, const FT_Vector* to, void* self) {
        Vector2 a = in(self).pen, b = of(by), c = of(to);
        in(self).bend(length(a - 2.0f * b + c),
                      [&](float t) { return a * (1 - t) * (1 - t) + b * 2.0f * t * (1 - t) + c * t * t; });
        return 0;
    }

    static int doubleCurveTo(const FT_Vector* by, const FT_Vector* then, const FT_Vector* to, void* self) {
        Vector2 a = in(self).pen, b = of(by), c = of(then), d = of(to);
        float reach = 3 * std::max(length(a - 2.0f * b + c), length(b - 2.0f * c + d));
        in(self).bend(reach, [&](float t) {
            float u = 1 - t;
            return a * u * u * u + b * 3.0f * u * u * t + c * 3.0f * u * t * t + d * t * t * t;
        });
        return 0;
    }
};
}

std::optional<LetterShape> LetterShape::of(const FT_Outline_& outline, int spread) {
    Lines lines;
    static const FT_Outline_Funcs funcs{Lines::moveTo, Lines::lineTo, Lines::curveTo, Lines::doubleCurveTo, 0, 0};
    auto& given = const_cast<FT_Outline&>(outline);
    if (FT_Outline_Decompose(&given, &funcs, &lines) || lines.all.empty()) return {};

    FT_BBox box;
    FT_Outline_Get_CBox(&given, &box);
    LetterShape shape;
    shape.left = int(box.xMin >> 6) - spread;
    shape.top = int((box.yMax + 63) >> 6) + spread;
    shape.width = int((box.xMax + 63) >> 6) + spread - shape.left;
    shape.height = shape.top - int(box.yMin >> 6) + spread;
    size_t count = size_t(shape.width) * size_t(shape.height);
    std::vector<float> nearest(count, float(spread * spread)); // squared distances
    std::vector<int8_t> windingChanges(count + 1);             // changes of the winding number, from left to right

    for (auto [from, to] : lines.all) {
        // The middle of the upper left pixel is at (0, 0).
        Vector2 a{from.x - float(shape.left) - 0.5f, float(shape.top) - from.y - 0.5f};
        Vector2 b{to.x - float(shape.left) - 0.5f, float(shape.top) - to.y - 0.5f};
        Vector2 direction = b - a;
        float part = 1 / dot(direction, direction);
        int left = std::max(0, int(std::ceil(std::min(a.x, b.x))) - spread),
            right = std::min(shape.width - 1, int(std::max(a.x, b.x)) + spread);
        int first = std::max(0, int(std::ceil(std::min(a.y, b.y))) - spread),
            last = std::min(shape.height - 1, int(std::max(a.y, b.y)) + spread);
        for (int y = first; y <= last; ++y) {
            float* row = nearest.data() + y * shape.width;
            float up = float(y) - a.y;
            for (int x = left; x <= right; ++x) {
                float along = float(x) - a.x, t = (along * direction.x + up * direction.y) * part;
                t = std::min(std::max(t, 0.0f), 1.0f);
                float dx = along - direction.x * t, dy = up - direction.y * t;
                row[x] = std::min(row[x], dx * dx + dy * dy);
            }
        }
        if (a.y == b.y) continue;
        int down = b.y > a.y ? 1 : -1;
        int begin = int(std::ceil(std::min(a.y, b.y))), end = int(std::ceil(std::max(a.y, b.y)));
        for (int y = begin; y < end; ++y) {
            int x = int(std::ceil(a.x + (float(y) - a.y) * direction.x / direction.y));
            windingChanges[size_t(y * shape.width + std::clamp(x, 0, shape.width - 1))] += int8_t(down);
        }
    }

    shape.pixels.resize(count);
    for (int y = 0, i = 0; y < shape.height; ++y) {
        int winding = 0;
        for (int x = 0; x < shape.width; ++x, ++i) {
            winding += windingChanges[size_t(i)];
            if (std::abs(winding) > 1) return {};
            float distance = std::sqrt(nearest[size_t(i)]) * (winding ? 1.0f : -1.0f);
            shape.pixels[size_t(i)] = uint8_t(std::clamp(128 + distance * 128 / float(spread), 0.0f, 255.0f));
        }
    }
    return shape;
}

}
