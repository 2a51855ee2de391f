#include "engine/graphics/mesh.h"

namespace engine {

// A grid of (columns + 1) by (rows + 1) vertices, each placed by `vertex(u, v, position, normal)`.
template <class Place>
static void addGrid(Mesh& mesh, std::vector<uint32_t>& triangles, int columns, int rows, Place vertex) {
    if (columns < 1 || columns > 1000) throw Error("a shape can't have {0} segments", columns);
    uint32_t base = uint32_t(mesh.vertices.size());
    for (int row = 0; row <= rows; ++row)
        for (int column = 0; column <= columns; ++column) {
            Vector2 at(float(column) / float(columns), float(row) / float(rows));
            Vector3 position(0), normal(0);
            vertex(at.x, at.y, position, normal);
            mesh.vertices.write().push_back(position);
            mesh.normals.write().push_back(normal);
            mesh.uv[0].write().push_back(at);
        }
    for (int row = 0; row < rows; ++row)
        for (int column = 0; column < columns; ++column) {
            uint32_t a = base + uint32_t(row * (columns + 1) + column), b = a + 1, c = a + uint32_t(columns) + 1,
                     d = c + 1;
            triangles.insert(triangles.end(), {a, c, b, b, c, d});
        }
}

static Keep<Mesh> finished(Keep<Mesh> mesh, const std::vector<uint32_t>& triangles, const char* name) {
    mesh->name = name;
    mesh->setTriangles(triangles);
    mesh->recalculateTangents();
    return mesh;
}

Keep<Mesh> Mesh::box(const Vector3& size) {
    auto mesh = make<Mesh>();
    std::vector<uint32_t> triangles;
    for (int face = 0; face < 6; ++face) {
        Vector3 normal(0);
        normal[face / 2] = face % 2 ? -1.0f : 1.0f;
        Vector3 upwards = face / 2 == 1 ? forward : up;
        Vector3 side = cross(normal, upwards); // to the right, as seen from outside
        addGrid(*mesh, triangles, 1, 1, [&](float u, float v, Vector3& p, Vector3& n) {
            p = (normal * 0.5f + side * (u - 0.5f) + upwards * (v - 0.5f)) * size;
            n = normal;
        });
    }
    return finished(mesh, triangles, "Cube");
}

Keep<Mesh> Mesh::capsule(float radius, float height, int segments) {
    auto mesh = make<Mesh>();
    std::vector<uint32_t> triangles;
    float straight = std::max(height / 2 - radius, 0.0f);
    int rows = std::max(segments / 2, 4) | 1; // the middle row is the straight part
    addGrid(*mesh, triangles, segments, rows, [&](float u, float v, Vector3& p, Vector3& n) {
        int row = int(std::lround(v * float(rows))), half = rows / 2;
        bool above = row > half;
        float latitude = (float(above ? row - 1 - half : row - half) / float(half)) * pi / 2;
        float longitude = u * 2 * pi;
        n = Vector3(std::cos(latitude) * std::cos(longitude), std::sin(latitude),
                    std::cos(latitude) * std::sin(longitude));
        p = n * radius + Vector3(0, above ? straight : -straight, 0);
    });
    return finished(mesh, triangles, "Capsule");
}

Keep<Mesh> Mesh::sphere(float radius, int segments) {
    auto mesh = make<Mesh>();
    std::vector<uint32_t> triangles;
    addGrid(*mesh, triangles, segments, std::max(segments / 2, 2), [&](float u, float v, Vector3& p, Vector3& n) {
        float latitude = (v - 0.5f) * pi, longitude = u * 2 * pi;
        n = Vector3(std::cos(latitude) * std::cos(longitude), std::sin(latitude),
                    std::cos(latitude) * std::sin(longitude));
        p = n * radius;
    });
    return finished(mesh, triangles, "Sphere");
}

Keep<Mesh> Mesh::cylinder(float radius, float height, int segments) {
    auto mesh = make<Mesh>();
    std::vector<uint32_t> triangles;
    auto rim = [&](float u) { return Vector3(std::cos(u * 2 * pi), 0, std::sin(u * 2 * pi)); };
    addGrid(*mesh, triangles, segments, 1, [&](float u, float v, Vector3& p, Vector3& n) {
        n = rim(u);
        p = n * radius + Vector3(0, (v - 0.5f) * height, 0);
    });
    for (float end : {-1.0f, 1.0f})
        addGrid(*mesh, triangles, segments, 1, [&](float u, float v, Vector3& p, Vector3& n) {
            n = Vector3(0, end, 0);
            p = rim(u) * (end > 0 ? 1 - v : v) * radius + n * (height / 2);
        });
    return finished(mesh, triangles, "Cylinder");
}

Keep<Mesh> Mesh::plane(float size) {
    auto mesh = make<Mesh>();
    std::vector<uint32_t> triangles;
    addGrid(*mesh, triangles, 10, 10, [&](float u, float v, Vector3& p, Vector3& n) {
        p = Vector3(u - 0.5f, 0, v - 0.5f) * size;
        n = up;
    });
    return finished(mesh, triangles, "Plane");
}

Keep<Mesh> Mesh::quad() {
    auto mesh = make<Mesh>();
    std::vector<uint32_t> triangles;
    addGrid(*mesh, triangles, 1, 1, [&](float u, float v, Vector3& p, Vector3& n) {
        p = Vector3(u - 0.5f, v - 0.5f, 0);
        n = -forward;
    });
    return finished(mesh, triangles, "Quad");
}

Mesh& Mesh::placeholder() {
    static Keep<Mesh> box = [] {
        auto made = Mesh::box(Vector3(0.2f));
        made->name = "placeholder";
        return made;
    }();
    return *box;
}

}
