/*
 * Builds vertex grids and triangle lists for five simple shapes and puts the result into an
 * object's MeshFilter. A GetPrimitive limits its resolutions with within, fills a Shape, joins the
 * vertices by index and ends with finished, which turns the lists into a Mesh. The component
 * reaches these builders through ProceduralPrimitives_Generate, called directly, by setModel, or
 * by onFrame when the snapshot in shown differs from values(). Once model is set, onFrame leaves
 * the mesh alone, so sculpted changes are not overwritten.
 */
#include "game/sculpt/procedural_primitives.h"

using namespace engine;

namespace {
// Entry i of vertices and entry i of uvs describe the same vertex, so both lists must grow
// together, as they do in add. Each face puts three indices into triangles.
struct Shape {
    Vertices vertices;
    std::vector<Vector2> uvs;
    std::vector<uint32_t> triangles;

    uint32_t add(const Vector3& position, const Vector2& uv) {
        vertices.push_back(position);
        uvs.push_back(uv);
        return uint32_t(vertices.size() - 1);
    }
    void face(uint32_t a, uint32_t b, uint32_t c) { triangles.insert(triangles.end(), {a, b, c}); }
    // Moves the vertices and uvs out, so a Shape can be finished only once. Normals and bounds
    // come last because they are derived from the positions and triangles.
    Keep<Mesh> finished(const std::string& name) {
        auto mesh = make<Mesh>();
        mesh->name = name;
        mesh->vertices = std::move(vertices);
        mesh->uv[0] = std::move(uvs);
        mesh->setTriangles(triangles);
        mesh->recalculateNormals();
        mesh->recalculateBounds();
        return mesh;
    }
};

// With (3, 2), as for planes and cubes, 1 gives 2, 3 stays 3 and 500 gives 200. The result is then
// at least 2, which keeps the divisor r - 1 above zero. The round shapes use (4, 3) and so get at
// least three steps around.
int within(int value, int least, int otherwise) { return value > 200 ? 200 : value < least ? otherwise : value; }
}

// Here width runs along x and length along z. For r = 3 the uvs are 0, 0.5 and 1, so a width of 2
// puts the columns at x = -1, 0 and 1.
Keep<Mesh> PlastrelGeometry_Plane::GetPrimitive(int resolution, float length, float width,
                                                const std::string& meshName) {
    uint32_t r = uint32_t(within(resolution, 3, 2));
    Shape shape;
    for (uint32_t i = 0; i < r; ++i)
        for (uint32_t j = 0; j < r; ++j) {
            Vector2 uv(float(j) / float(r - 1), float(i) / float(r - 1));
            shape.add({(uv.x - 0.5f) * width, 0, (uv.y - 0.5f) * length}, uv);
        }
    for (uint32_t k = 0; k < (r - 1) * (r - 1); ++k) {
        // k counts cells and q is the first corner of a cell. A row has one cell fewer than it has
        // vertices, so k / (r - 1) skips the last vertex of each finished row: for r = 3, k = 0,
        // 1, 2, 3 gives q = 0, 1, 3, 4.
        uint32_t q = k + k / (r - 1);
        shape.face(q + r, q + 1, q);
        shape.face(q + r, q + r + 1, q + 1);
    }
    return shape.finished(meshName);
}

Keep<Mesh> PlastrelGeometry_Cube::GetPrimitive(int resolution, float length, float width, float height,
                                               const std::string& meshName) {
    uint32_t r = uint32_t(within(resolution, 3, 2));
    Shape shape;
    // Each side is a grid of its own with r * r vertices. Neighbouring sides share none, even
    // along an edge, because their uvs there differ.
    for (uint32_t side = 0; side < 6; ++side) {
        for (uint32_t i = 0; i < r; ++i)
            for (uint32_t j = 0; j < r; ++j) {
                float u = float(i) / float(r - 1) - 0.5f, v = float(j) / float(r - 1) - 0.5f;
                Vector3 at = side == 0   ? Vector3(v * width, u * height, -length / 2)
                             : side == 1 ? Vector3(width / 2, u * height, v * length)
                             : side == 2 ? Vector3(v * width, u * height, length / 2)
                             : side == 3 ? Vector3(-width / 2, u * height, v * length)
                             : side == 4 ? Vector3(v * width, height / 2, u * length)
                                         : Vector3(v * width, -height / 2, u * length);
                shape.add(at, {v + 0.5f, u + 0.5f});
            }
        // Sides 2, 3 and 5 use the same row and column axes as their opposites 0, 1 and 4. With
        // the same corner order they would face inwards, so theirs is reversed.
        bool isBack = side == 2 || side == 3 || side == 5;
        for (uint32_t k = 0; k < (r - 1) * (r - 1); ++k) {
            // The first term skips the vertices of earlier sides. For r = 3, side 1 starts at 9,
            // and its cell k = 2 has q = 9 + 2 + 1 = 12.
            uint32_t q = side * r * r + k + k / (r - 1);
            if (isBack) shape.face(q + r, q, q + 1), shape.face(q + 1, q + r + 1, q + r);
            else shape.face(q + 1, q, q + r), shape.face(q + r, q + r + 1, q + 1);
        }
    }
    return shape.finished(meshName);
}

// Rows run from the top, y = radius, downwards, and columns run around the y axis. Smaller angles
// leave the surface open: a verticalMax of 90 gives only the upper half.
Keep<Mesh> PlastrelGeometry_Sphere::GetPrimitive(int segments, int stack, float radius, int slicesMax, int verticalMax,
                                                 const std::string& meshName) {
    uint32_t s = uint32_t(within(segments, 4, 3)), t = uint32_t(within(stack, 4, 3));
    float vertical = float(verticalMax) * pi / 180, around = float(slicesMax) * pi / 180;
    // Brushes keep only vertices together whose positions are equal, so the last column of a full circle must be
    // exactly at the first one, and the last row exactly at the pole.
    auto ringRadius = [&](uint32_t a) {
        // As a float, the sine of pi is not quite 0, which would spread the last row into a tiny
        // ring. Row 0 needs no special case, because the sine of 0 is exact.
        return a == t && verticalMax % 180 == 0 ? 0 : std::sin(float(a) / float(t) * vertical) * radius;
    };
    auto angle = [&](uint32_t i) { return i == s && slicesMax % 360 == 0 ? 0 : float(i) / float(s) * around; };
    Shape shape;
    for (uint32_t a = 0; a <= t; ++a)
        for (uint32_t i = 0; i <= s; ++i) {
            float down = float(a) / float(t), out = ringRadius(a), theta = angle(i);
            shape.add({out * std::cos(theta), std::cos(down * vertical) * radius, out * std::sin(theta)},
                      {float(i) / float(s), 1 - down});
        }
    for (uint32_t d = 0; d < t; ++d)
        for (uint32_t i = 0; i < s; ++i) {
            // A row has s + 1 vertices, so p + s + 1 lies directly below p. For s = 4, d = 1, i =
            // 2, p is 7 and the two vertices below are 12 and 13.
            uint32_t p = d * (s + 1) + i;
            shape.face(p, p + 1, p + s + 1);
            shape.face(p + s + 1, p + 1, p + s + 2);
        }
    return shape.finished(meshName);
}

// radius reaches from the centre to the middle of the tube, and thickness is the radius of the
// tube itself. With 1 and 0.3, the ring extends from 0.7 to 1.3.
Keep<Mesh> PlastrelGeometry_Torus::GetPrimitive(int segments, int stack, float radius, float thickness,
                                                const std::string& meshName) {
    uint32_t s = uint32_t(within(segments, 4, 3)), t = uint32_t(within(stack, 4, 3));
    Shape shape;
    for (uint32_t j = 0; j <= s; ++j)
        for (uint32_t k = 0; k <= t; ++k) {
            // The remainders turn the last ring and the last point of a ring back to angle 0, so
            // they lie exactly on the first ones, while their uvs still reach 1.
            float alpha = float(j % s) / float(s) * 2 * pi, psi = float(k % t) / float(t) * 2 * pi;
            float out = radius + thickness * std::sin(psi);
            shape.add({out * std::cos(alpha), thickness * std::cos(psi), out * std::sin(alpha)},
                      {float(j) / float(s), float(k) / float(t)});
        }
    for (uint32_t j = 0; j <= s; ++j)
        for (uint32_t k = 0; k < t; ++k) {
            // A ring has t + 1 vertices; n is the vertex with the same k on the following ring.
            // For t = 24, j = 0, k = 0 the faces are 0, 25, 26 and 0, 26, 1.
            uint32_t c = j * (t + 1) + k, n = (j < s ? (j + 1) * (t + 1) : 0) + k;
            shape.face(c, n, n + 1);
            shape.face(c, n + 1, c + 1);
        }
    return shape.finished(meshName);
}

// Equal radii give a cylinder, and a topRadius of 0 gives a pointed cone.
Keep<Mesh> PlastrelGeometry_Cone::GetPrimitive(int resolution, float height, float topRadius, float botRadius,
                                               const std::string& meshName) {
    uint32_t n = uint32_t(within(resolution, 4, 3));
    float half = height / 2;
    auto angle = [&](uint32_t step) { return 2 * pi * float(step) / float(n); };
    auto ring = [&](uint32_t step, float radius, float y) { // ends exactly where it begins
        return Vector3(std::cos(angle(step % n)) * radius, y, std::sin(angle(step % n)) * radius);
    };
    auto onPicture = [&](uint32_t step) {
        return Vector2(0.5f + 0.5f * std::cos(angle(step)), 0.5f + 0.5f * std::sin(angle(step)));
    };
    // The faces below rely on this order: bottom centre 0, bottom rim 1 to n, top centre n + 1,
    // top rim n + 2 to 2n + 1, then the side. For n = 18 the top centre is 19, the top rim 20 to
    // 37 and the side 38 to 75.
    Shape shape;
    shape.add({0, -half, 0}, {0.5f, 0.5f});
    for (uint32_t k = 1; k <= n; ++k) shape.add(ring(k, botRadius, -half), onPicture(k));
    shape.add({0, half, 0}, {0.5f, 0.5f});
    for (uint32_t v = n + 2; v <= 2 * n + 1; ++v) shape.add(ring(v - n - 1, topRadius, half), onPicture(v));
    // The side repeats both rims with its own vertices, because its uvs unroll around it instead
    // of lying in a disc. Each step adds the top vertex first, then the bottom one.
    for (uint32_t c = 0; c <= n; ++c) { // the last pair is at the position of the first, and closes the side
        float u = float(c) / float(n);
        shape.add(ring(c, topRadius, half), {u, 1});
        shape.add(ring(c, botRadius, -half), {u, 0});
    }
    for (uint32_t k = 1; k < n; ++k) shape.face(0, k, k + 1);
    // Closes the fan from the last rim vertex to the first, since n + 1 is already the top centre.
    shape.face(0, n, 1);
    for (uint32_t v = n + 2; v <= 2 * n; ++v) shape.face(v + 1, v, n + 1);
    shape.face(n + 2, 2 * n + 1, n + 1);
    // Makes n quads, each from one pair and the next. For n = 18, side runs from 38 to 72, and the
    // last quad ends at vertex 75.
    for (uint32_t side = 2 * n + 2; side <= 4 * n; side += 2) {
        shape.face(side + 2, side + 1, side);
        shape.face(side + 2, side + 3, side + 1);
    }
    return shape.finished(meshName);
}

// --- the component

void Plastrel_ProceduralPrimitives::onCreate() {
    if (!meshComponent) meshComponent = object().get<MeshFilter>();
    if (!model) model = object().get<Plastrel_Model>();
}

// A new setting that affects the shape must be added here, with the array size raised, or onFrame
// will not notice when it changes.
std::array<float, 21> Plastrel_ProceduralPrimitives::values() const {
    return {float(primitiveType),
            priv_planeLength,
            priv_planeWidth,
            float(priv_planeRes),
            priv_cubeLength,
            priv_cubeWidth,
            priv_cubeHeight,
            float(priv_cubeRes),
            priv_sphereRadius,
            float(priv_sphereSegments),
            float(priv_sphereStack),
            float(priv_sphereHorizSlice),
            float(priv_sphereVertSlice),
            priv_torusThickness,
            priv_torusRadius,
            float(priv_torusSegments),
            float(priv_torusStack),
            priv_coneHeight,
            priv_coneTopRadius,
            priv_coneBotRadius,
            float(priv_coneResolution)};
}

void Plastrel_ProceduralPrimitives::onFrame() {
    // Applies even if updateEveryFrame is off, but only until the first generation fills shown.
    bool isMissing = !shown && meshComponent && !meshComponent->sharedMesh; // scenes store no generated meshes
    // An empty shown differs from any values, so with updateEveryFrame on the first frame
    // generates too.
    if (!model && (isMissing || (updateEveryFrame && shown != values()))) ProceduralPrimitives_Generate(primitiveType);
}

// An object from a scene has no mesh yet, because scenes store only the shape's settings.
void Plastrel_ProceduralPrimitives::setModel(Plastrel_Model& sculptable) {
    // Cleared so that ProceduralPrimitives_Generate returns before it registers a model that is
    // still starting.
    model = nullptr;
    auto* filter = object().get<MeshFilter>();
    if (filter && !filter->sharedMesh) ProceduralPrimitives_Generate(primitiveType);
    model = sculptable;
}

void Plastrel_ProceduralPrimitives::ProceduralPrimitives_Generate(PrimitiveType shape) {
    primitiveType = shape;
    // Taken after primitiveType is set, so the snapshot holds the new type and onFrame does not
    // build the same mesh again.
    shown = values();
    if (!meshComponent) meshComponent = object().get<MeshFilter>();
    if (!meshComponent) return;
    Keep<Mesh> mesh;
    switch (shape) {
    case PrimitiveType::Plane: // unlike that of a cube, its length is measured along x
        mesh = PlastrelGeometry_Plane::GetPrimitive(priv_planeRes, priv_planeWidth, priv_planeLength, "Plane");
        break;
    case PrimitiveType::Cube:
        mesh =
            PlastrelGeometry_Cube::GetPrimitive(priv_cubeRes, priv_cubeLength, priv_cubeWidth, priv_cubeHeight, "Cube");
        break;
    case PrimitiveType::Sphere:
        mesh = PlastrelGeometry_Sphere::GetPrimitive(priv_sphereSegments, priv_sphereStack, priv_sphereRadius,
                                                     priv_sphereHorizSlice, priv_sphereVertSlice, "Sphere");
        break;
    case PrimitiveType::Torus:
        mesh = PlastrelGeometry_Torus::GetPrimitive(priv_torusSegments, priv_torusStack, priv_torusRadius,
                                                    priv_torusThickness, "Torus");
        break;
    case PrimitiveType::Cone:
        mesh = PlastrelGeometry_Cone::GetPrimitive(priv_coneResolution, priv_coneHeight, priv_coneTopRadius,
                                                   priv_coneBotRadius, "Cone");
        break;
    }
    // Must be read before setMesh replaces it, for the comparison with the collider's mesh.
    Keep<Mesh> former = meshComponent->sharedMesh;
    meshComponent->setMesh(mesh);
    auto* collider = object().get<MeshCollider>(); // in a scene it can't refer to a generated mesh
    // A collider with a different mesh of its own keeps it.
    if (collider && (!collider->mesh() || collider->mesh().get() == former.get())) collider->setMesh(mesh);
    if (!model) return;
    // Must follow setMesh, so that the model finds the new mesh in place.
    model->RegisterModel(true);
    model->RefreshMeshCollider();
    model->ClearHistory();
}

// The MeshFilter has to be there before ProceduralPrimitives_Generate runs, as that returns early
// without one. The material is a copy, so changes to it stay with this object.
SceneObject& Plastrel_ProceduralPrimitives::generate() {
    SceneObject& object = World::current().create("ProceduralPrimitive");
    object.add<MeshFilter>();
    auto& renderer = object.add<MeshRenderer>();
    object.add<Plastrel_ProceduralPrimitives>().ProceduralPrimitives_Generate(PrimitiveType::Plane);
    renderer.setSharedMaterial(Material::standard().copy());
    return object;
}

DESCRIBE_ENUM(Plastrel_ProceduralPrimitives::PrimitiveType, Plane, Cube, Sphere, Torus, Cone);
DESCRIBE(Plastrel_ProceduralPrimitives, Component) {
    FIELDS(primitiveType, updateEveryFrame, model, priv_planeLength, priv_planeWidth, priv_planeRes, priv_cubeLength,
           priv_cubeWidth, priv_cubeHeight, priv_cubeRes, priv_sphereRadius, priv_sphereSegments, priv_sphereStack,
           priv_sphereHorizSlice, priv_sphereVertSlice, priv_torusThickness, priv_torusRadius, priv_torusSegments,
           priv_torusStack, priv_coneHeight, priv_coneTopRadius, priv_coneBotRadius, priv_coneResolution);
    METHODS(ProceduralPrimitives_Generate);
    // Gives the static generate the same registered name as the method that takes a shape.
    method<&Self::generate>("ProceduralPrimitives_Generate");
}
