/*
 * Applies one pass of a brush or a blow to the working vertices of a model. Kd_ProcessVertices()
 * checks the input, chooses between heightmap stamp, smoothing, shape and `Pass`, then closes the
 * seams and may recalculate the normals. `Pass` first collects the vertices within the radius;
 * brush() moves them by stepOf(), while bruise() raises severity, colour and swelling. Positions
 * are stored in the model's space, but stepOf() computes in world space and converts the step
 * back.
 */
#include "game/sculpt/plastrel_thread.h"

#include <algorithm>
#include <cstring>

using namespace engine;

static constexpr float passStrength = 0.05f; // fraction of a brush's strength that one pass applies

// --- one vertex

Vector3 Plastrel_Thread::Kd_ProcessSculptingType(const SculptingInputData& sid, const Vector3& v, int vertexIdx,
                                                 bool isMirror) {
    const AdditionalParams& brush = *sid.addParams;
    Plastrel_Model& model = *sid.modelInput;
    switch (brush.sculptType) {
    case SculptType::VertexNormal: {
        // The current normals serve as the default, also for VertexBake as long as no baked
        // normals exist. For a missing normal the direction is zero, so the vertex isn't pushed
        // anywhere.
        const Vertices* normals = &model.workingModelData->m_normals;
        if (brush.vertexNormalType == VertextNormalType::VertexOrigin) normals = &model.atRest().m_normals;
        if (brush.vertexNormalType == VertextNormalType::VertexBake && model.bakeModelNormalData)
            normals = &model.bakeModelNormalData->m_normals;
        return size_t(vertexIdx) < normals->size() ? sid.modelTransformData.rot * (*normals)[size_t(vertexIdx)]
                                                   : Vector3(0);
    }
    case SculptType::VertexDirection: return Transformations::TransformDirection(sid.modelTransformData, normalized(v));
    case SculptType::SurfaceNormal: return isMirror ? sid.mirrorNormalVector : sid.normalVector;
    case SculptType::CustomDirection:
        return isMirror ? Transformations::MirrorVector(brush.customDir, sid.surfaceNormal) : brush.customDir;
    case SculptType::CustomObjectForwardDirection:
        return isMirror ? Transformations::MirrorVector(brush.customDirObjVec, sid.surfaceNormal)
                        : brush.customDirObjVec;
    }
    return Vector3(0);
}

static Vector3 noiseBy(NoiseDirections directions, const Vector3& n, const Vector3& from, const Vector3& pivot) {
    float a = float(Math3D::GetRandomNumber(-0.01, 0.01)), b = float(Math3D::GetRandomNumber(-0.01, 0.01)),
          c = float(Math3D::GetRandomNumber(-0.01, 0.01));
    switch (directions) {
    case NoiseDirections::XYZ: return {a, b, c};
    case NoiseDirections::XZ: return {a, 0, c};
    case NoiseDirections::XY: return {a, b, 0};
    case NoiseDirections::YZ: return {0, b, c};
    case NoiseDirections::Z: return {0, 0, c};
    case NoiseDirections::Y: return {0, b, 0};
    case NoiseDirections::X: return {a, 0, 0};
    // Along the line to the pivot, by up to a hundredth of the distance before the strength is
    // applied; a negative number moves the vertex away.
    case NoiseDirections::Centrical: return (pivot - from) * a;
    case NoiseDirections::VertexNormal: return n * a;
    }
    return Vector3(0);
}

// Finds the nearest vertex at another position; copies of the vertex don't count.
struct NearestOther {
    // `position` begins at the vertex itself, so with no other vertex around the result is no
    // movement.
    Vector3 from, position = from;
    float leastSquare = std::numeric_limits<float>::infinity();
    uint32_t index = 0; // the lower index wins if two vertices are equally near
    void consider(const Vector3& other, uint32_t otherIndex) {
        Vector3 apart = other - from;
        float square = dot(apart, apart);
        // The bound corresponds to a distance of about 0.00001; anything nearer counts as a copy.
        // The rule for ties makes the result independent of the order of the calls, which differs
        // between nearestOther() and Surroundings.
        if (square >= 9.99999944e-11f && (square < leastSquare || (square == leastSquare && otherIndex < index)))
            leastSquare = square, position = other, index = otherIndex;
    }
};

static Vector3 nearestOther(const Vertices& vertices, const Vector3& v) {
    NearestOther nearest{v};
    for (uint32_t i = 0; i < vertices.size(); ++i) nearest.consider(vertices[i], i);
    return nearest.position;
}

// Finds the nearest vertex at another position for each vertex below a brush, while the vertices move. The vertices
// around the brush are sorted along the longest axis of their bounding box, so that only a few have to be compared.
class Surroundings {
public:
    Surroundings(const Vertices& vertices, const Vector3& centre, float reach)
        : vertices(vertices), centre(centre), reach(reach) {
        Vector3 low(std::numeric_limits<float>::infinity()), high = -low;
        // Only vertices within `reach` are sorted in; nearestTo() finds out whether that was
        // enough.
        for (uint32_t i = 0; i < vertices.size(); ++i)
            if (distance(vertices[i], centre) <= reach)
                order.push_back({0, i}), low = glm::min(low, vertices[i]), high = glm::max(high, vertices[i]);
        Vector3 size = high - low;
        axis = size.x >= size.y && size.x >= size.z ? 0 : size.y >= size.z ? 1 : 2;
        // The keys stay as they are while the vertices move. addMove() records by how much they
        // can be wrong.
        for (auto& [at, i] : order) at = vertices[i][axis];
        std::ranges::sort(order);
    }
    Vector3 nearestTo(const Vector3& v) const {
        NearestOther nearest{v};
        auto middle = std::ranges::lower_bound(order, v[axis], {}, &std::pair<float, uint32_t>::first);
        auto consider =
            [&](const std::pair<float, uint32_t>& one) { // returns false if no vertex beyond it can be nearer
                // Since a vertex may have moved by `furthest` after sorting, its true distance
                // along the axis can be smaller than its key says. With a key 0.5 away and
                // `furthest` 0.1 it is at least 0.4; if a vertex at 0.3 is known, the search in
                // this direction ends.
                float apart = std::abs(one.first - v[axis]) - furthest;
                if (apart > 0 && apart * apart > nearest.leastSquare) return false;
                nearest.consider(vertices[one.second], one.second);
                return true;
            };
        for (auto up = middle; up != order.end() && consider(*up);) ++up;
        for (auto down = middle; down != order.begin() && consider(*std::prev(down));) --down;
        // The result is only certain if no vertex outside `reach` can be nearer.
        bool isSure = distance(v, centre) + std::sqrt(nearest.leastSquare) + furthest <= reach;
        // For example, with `reach` 1.25, a vertex 0.9 from the centre, a neighbour at 0.1 and
        // `furthest` 0.05, the sum is 1.05 and the neighbour is certain. Otherwise all vertices
        // are compared, which is slower but exact.
        return isSure ? nearest.position : nearestOther(vertices, v);
    }
    // Must follow each move of a vertex, or the search could stop too early.
    void addMove(const Vector3& offset) { furthest = std::max(furthest, length(offset)); }

private:
    const Vertices& vertices;
    Vector3 centre;
    float reach, furthest = 0; // longest distance that a vertex has moved
    int axis = 0;
    std::vector<std::pair<float, uint32_t>> order;
};

template <class Nearest> static Vector3 stepOf(const SculptingInputData& sid, const Vector3& v, const Vector3& o,
                                               const Vector3& n, int vertexIdx, bool isMirror,
                                               const Nearest& nearestTo) {
    const AdditionalParams& brush = *sid.addParams;
    const TransformModelData& transform = sid.modelTransformData;
    const Vector3 world = Transformations::TransformPoint(transform, v);
    // Brushes that add a step use the unlimited `force`. Those that go towards a goal use
    // `fraction`, so that they don't overshoot it.
    const float force = sid.intensity, fraction = clamp(force, 0, 1);
    // Unless the type is Linear, the effect fades towards the rim: radius 0.2 and distance 0.15
    // give 0.05 * 0.05 = 0.0025, against 0.05 at any distance for Linear.
    auto falloff = [&](const Vector3& from) {
        return brush.radiusType == RadiusType::Linear ? passStrength
                                                      : (sid.radius - distance(world, from)) * passStrength;
    };
    Vector3 moved = world;
    switch (brush.brushState) {
    case BrushState::Raise:
    case BrushState::Lower: {
        float step = force * falloff(isMirror ? sid.mirrorWorldPoint : sid.worldPoint);
        moved += Plastrel_Thread::Kd_ProcessSculptingType(sid, v, vertexIdx, isMirror) *
                 (brush.brushState == BrushState::Lower ? -step : step);
        break;
    }
    case BrushState::Revert:
        if (distance(world, sid.worldPoint) < sid.radius)
            moved += (Transformations::TransformPoint(transform, o) - world) * fraction;
        break;
    case BrushState::Grab: moved += brush.grabDirection * (force * falloff(sid.worldPoint) / 64.42f); break;
    case BrushState::Noise:
        moved += noiseBy(brush.noiseDirections, transform.rot * n, world, transform.pos) * force;
        break;
    case BrushState::Stylize:
        moved = Transformations::TransformPoint(transform, Math3D::CustomLerp(v, nearestTo(v), fraction));
        break;
    // The target height counts from the model's position: with the model at 1, a target of 0.5 and
    // a fraction of 0.25, a vertex at 1.1 rises by a quarter of 0.4 to 1.2.
    case BrushState::SetHeight: moved.y += (transform.pos.y + brush.targetHeight - moved.y) * fraction; break;
    default: return Vector3(0);
    }
    // A step that ends beyond the limit is dropped as a whole, not shortened.
    if (brush.distanceLimit &&
        distance(moved, Transformations::TransformPoint(transform, o)) > std::abs(brush.distanceLimitUnits))
        return Vector3(0);
    Vector3 step = Transformations::TransformPointInverse(transform, moved) - v;
    return isFinite(step) ? step : Vector3(0); // not finite if the model has no scale along an axis
}

// Computes the step of a single vertex without a Pass; Stylize then compares all vertices, because
// there is no sorted neighbourhood to use.
Vector3 Plastrel_Thread::Kd_ProcessVertex(const SculptingInputData& sid, const Vector3& v, const Vector3& o,
                                          const Vector3& n, int vertexIdx, bool isMirror) {
    return stepOf(sid, v, o, n, vertexIdx, isMirror, [&](const Vector3& from) {
        return nearestOther(sid.modelInput->workingModelData->m_vertices, from);
    });
}

// --- one pass

namespace {
using Four = float __attribute__((vector_size(16)));
using FourFlags = int __attribute__((vector_size(16)));
// Bundles what brush() and bruise() share for one call. It holds references into the model, so the
// model's data objects must stay alive while it exists.
struct Pass {
    explicit Pass(SculptingInputData& sid)
        : sid(sid), model(*sid.modelInput), working(*model.workingModelData), initial(model.atRest()),
          count(working.m_vertices.size()),
          posed(model.useBakeVertices && model.bakeVertices.size() >= count ? model.bakeVertices : working.m_vertices) {
        // With a uniform scale, distances are compared in the model's own space. That saves a matrix for each vertex.
        const Vector3& s = sid.modelTransformData.sca;
        // Needs a positive scale; a mirrored or uneven one takes the slower way through world
        // space.
        isUniform = s.x > 0 && nearlyEqual(s.x, s.y) && nearlyEqual(s.x, s.z);
        scale = isUniform ? s.x : 1;
        centre = Transformations::TransformPointInverse(sid.modelTransformData, sid.worldPoint);
    }
    // Returns the vertices within the brush's radius, in order. This loop takes most of a pass's time, because nearly
    // all vertices of a mesh are farther away.
    std::vector<uint32_t> reached(size_t below) const {
        // There is room for each index, because the loops write an index first and only count it
        // if the vertex is near enough. That avoids a branch for each vertex.
        std::vector<uint32_t> near(below);
        size_t found = 0;
        // A radius of 0.1 at scale 2 is 0.05 in the model's space. The square of a negative radius
        // would be positive and select vertices, so -1 is used for it.
        float localRadius = sid.radius / scale, square = localRadius < 0 ? -1 : localRadius * localRadius;
        const Vector3* v = posed.data();
        if (isUniform)
            for (size_t i = 0; i < below; i += block) {
                // reachesAny() reads a full block of 64 vertices, so a shorter rest at the end
                // goes straight to the single comparison.
                if (i + block <= below && !reachesAny(v + i, square)) continue;
                for (size_t k = i; k < std::min(i + block, below); ++k) {
                    near[found] = uint32_t(k);
                    found += squareTo(v[k]) <= square;
                }
            }
        else
            for (size_t i = 0; i < below; ++i) near[found] = uint32_t(i), found += away(i) <= sid.radius;
        near.resize(found);
        return near;
    }
    static constexpr size_t block = 64;
    float squareTo(const Vector3& v) const {
        float x = v.x - centre.x, y = v.y - centre.y, z = v.z - centre.z;
        return x * x + y * y + z * z;
    }
    // True if the brush reaches any vertex of a block. Compares four vertices at once; their coordinates fill three
    // vectors of four numbers.
    bool reachesAny(const Vector3* v, float square) const {
        const Vector3& c = centre;
        // The twelve numbers of four vertices lie in the order xyzx, yzxy, zxyz; the centre is
        // laid out the same way for the subtraction.
        const Four middle[3] = {{c.x, c.y, c.z, c.x}, {c.y, c.z, c.x, c.y}, {c.z, c.x, c.y, c.z}};
        FourFlags found{};
        for (size_t k = 0; k < block; k += 4) {
            Four a, b, d;
            // The copies read across the borders of the vertices, so a Vector3 has to consist of
            // exactly three adjacent floats.
            std::memcpy(&a, &v[k].x, sizeof a);
            std::memcpy(&b, &v[k + 1].y, sizeof b);
            std::memcpy(&d, &v[k + 2].z, sizeof d);
            a -= middle[0], b -= middle[1], d -= middle[2];
            a *= a, b *= b, d *= d;
            // Sorts the squares by axis. Indices 0 to 3 choose from the first vector and 4 to 7
            // from the second: x comes from a[0], a[3], b[2] and d[1], the x of vertices 0 to 3.
            Four x = __builtin_shuffle(__builtin_shuffle(a, b, FourFlags{0, 3, 6, 0}), d, FourFlags{0, 1, 2, 5});
            Four y = __builtin_shuffle(__builtin_shuffle(a, b, FourFlags{1, 4, 7, 0}), d, FourFlags{0, 1, 2, 6});
            Four z = __builtin_shuffle(__builtin_shuffle(a, b, FourFlags{2, 5, 0, 0}), d, FourFlags{0, 1, 4, 7});
            // A comparison sets all bits of a lane where it holds, so any bit left in `found`
            // means a hit.
            found |= x + y + z <= square;
        }
        return found[0] | found[1] | found[2] | found[3];
    }
    // Returns the distance between the brush and a vertex, in world space.
    float away(size_t i) const {
        return isUniform ? distance(posed[i], centre) * scale
                         : distance(Transformations::TransformPoint(sid.modelTransformData, posed[i]), sid.worldPoint);
    }
    bool isProtected(size_t i) const { return i < model.verticesMask.size() && model.verticesMask[i]; }
    void brush();
    void bruise();
    std::vector<uint8_t> maskedOut() const;

    SculptingInputData& sid;
    Plastrel_Model& model;
    ModelData &working, &initial;
    // Has to be declared before `posed`, whose initializer reads it.
    size_t count;
    const Vertices& posed; // the vertices in the skin's current pose, if brushes use it
    bool isUniform;
    float scale;
    Vector3 centre;
};

std::vector<uint8_t> Pass::maskedOut() const {
    // An empty list means that the mask excludes nothing.
    if (!model.hasMaskTex || model.maskArea == MaskArea::All) return {};
    bool wantsInside = model.maskArea == MaskArea::Positive;
    // Starts with the answer for vertices outside the first submesh and then flips those that
    // belong to it. For the positive area all begin as 1 and the submesh's vertices become 0.
    std::vector<uint8_t> out(count, wantsInside);
    if (!model.subMeshes.empty() && model.subMeshes[0].vertexIndices)
        for (int i : *model.subMeshes[0].vertexIndices)
            if (i >= 0 && size_t(i) < count) out[size_t(i)] = !wantsInside;
    return out;
}

void Pass::brush() {
    std::vector<uint8_t> out = maskedOut();
    size_t whole = std::min(count, std::min(initial.m_vertices.size(), working.m_normals.size()));
    std::optional<Surroundings> around; // only the Stylize brush needs them
    auto begin = [&](const Vector3& point) {
        if (sid.addParams->brushState != BrushState::Stylize) return;
        // Only then does the radius translate into the space of the sorted vertices; otherwise all
        // of them are included.
        bool hasLocalRadius = isUniform && &posed == &working.m_vertices;
        // The extra quarter takes in neighbours just beyond the rim, to spare nearestTo() the full
        // search there.
        around.emplace(working.m_vertices, Transformations::TransformPointInverse(sid.modelTransformData, point),
                       hasLocalRadius ? 1.25f * sid.radius / scale : std::numeric_limits<float>::infinity());
    };
    auto move = [&](size_t i, bool mirrored) {
        if (isProtected(i) || (!out.empty() && out[i])) return;
        Vector3& v = working.m_vertices[i];
        Vector3 step = stepOf(sid, v, initial.m_vertices[i], working.m_normals[i], int(i), mirrored,
                              [&](const Vector3& from) { return around->nearestTo(from); });
        v += step;
        if (around) around->addMove(step);
    };
    Vertices before; // the original positions, to find the vertices on the mirrored side
    // `posed` may be the very list that the first side changes. Without the copy, a vertex near
    // the mirror plane could drop out of the mirrored side or slip into it.
    if (sid.enableMirror) before.assign(posed.begin(), posed.begin() + ptrdiff_t(whole));
    begin(sid.worldPoint);
    // reached() completes its list before the first vertex moves, so the moves can't change the
    // selection.
    for (uint32_t i : reached(whole)) move(i, false);
    if (!sid.enableMirror) return;
    // The neighbourhood is built anew: `furthest` covers a single move, and a vertex reached by
    // both sides moves twice.
    begin(sid.mirrorWorldPoint);
    for (size_t i = 0; i < whole; ++i)
        if (distance(Transformations::TransformPoint(sid.modelTransformData, before[i]), sid.mirrorWorldPoint) <=
            sid.radius)
            move(i, true);
}

void Pass::bruise() {
    sid.processedVertexCount = int(count);
    sid.affectedVertexCount = 0;
    sid.maxColorIncrease = 0;
    sculptingProgress = 0;
    float swollen = 0;
    const bool hasColors = !model.deformationGradient.keys.empty();
    Vertices& stored = model.storedModelData->m_vertices;
    const std::vector<float>& limits = model.swellingLimits();
    size_t whole = std::min({count, model.sculptingWeights.size(), initial.m_vertices.size(), initial.m_normals.size(),
                             working.m_vertColIncreases.size()});
    for (uint32_t i : reached(whole)) {
        sculptingProgress = float(i) / float(count);
        float far = away(i), weight = model.sculptingWeights[i];
        if (weight <= 0) continue;
        ++sid.affectedVertexCount;
        float falloff =
            sid.addParams->radiusType == RadiusType::Linear ? passStrength : (sid.radius - far) * passStrength;
        float& severity = working.m_vertColIncreases[i];
        // Blows add up until 1. With weight 0.5, intensity 4 and falloff 0.05, a severity of 0.2
        // rises by 0.1 to 0.3.
        severity = clamp(severity + weight * sid.intensity * falloff, 0, 1);
        if (hasColors && i < working.m_colors.size())
            working.m_colors[i] = model.deformationGradient.evaluate(severity);
        sid.maxColorIncrease = std::max(sid.maxColorIncrease, severity);
        // A protected vertex still changes its colour, but keeps its position.
        if (isProtected(i) || model.hitDeformationLimit <= 0) continue;
        // The height follows from the total severity and isn't added to the present position, so
        // repeated blows can't exceed the limit: 0.02 at severity 0.3 gives 0.006, or less if the
        // vertex has a lower limit of its own.
        float high = std::min(model.hitDeformationLimit * severity, i < limits.size() ? limits[i] : 0);
        Vector3 rest = initial.m_vertices[i] + initial.m_normals[i] * high;
        // The stored shape leaves out the offsets in `hairModelData`; the working vertices include
        // them.
        if (i < stored.size()) stored[i] = rest;
        working.m_vertices[i] = i < model.hairModelData.size() ? rest + model.hairModelData[i] : rest;
        swollen += high;
    }
    sculptingProgress = 0;
    if (sid.affectedVertexCount > 0) sid.avgDeformation = swollen / float(sid.affectedVertexCount);
}
}

// Copies the result into the existing memory if possible, because the main thread and scripts may be reading the list.
static void take(Vertices& vertices, Vertices result) {
    if (vertices.size() == result.size()) std::copy(result.begin(), result.end(), vertices.begin());
    else vertices = std::move(result);
}

static bool stamp(const SculptingInputData& sid, ModelData& working) {
    auto& brush = sid.addParams->heightmapBrush;
    if (!brush || brush->pixelData.empty()) return false;
    HeightmapAttributes ha;
    ha.transPos = sid.modelTransformData.pos;
    ha.transRot = sid.modelTransformData.rot;
    ha.transSca = sid.modelTransformData.sca;
    ha.vertices = working.m_vertices;
    ha.brushPos = sid.worldPoint, ha.brushDir = sid.normalVector, ha.brushWorldEulerAngles = sid.brushWorldEuler;
    ha.brushSize = sid.radius, ha.brushIntens = -sid.intensity;
    if (auto result = GeometryModification::StampHeightmap(&ha, &brush->pixelData, sid.modelInput))
        take(working.m_vertices, std::move(*result));
    return true;
}

static void smooth(const SculptingInputData& sid, Plastrel_Model& model) {
    SculptingAttributes atr{
        .worldPoint = sid.worldPoint, .radius = sid.radius, .transformModelData = sid.modelTransformData};
    Vertices& vertices = model.workingModelData->m_vertices;
    if (sid.addParams->smoothingType == SmoothingType::LaplacianFilter)
        take(vertices, LaplacianFilterSmoothing::LaplacianFilter(vertices, model.neighbours(), sid.intensity, atr));
    if (sid.addParams->smoothingType == SmoothingType::HCFilter)
        take(vertices, HCFilterSmoothing::HCFilter(vertices, model.neighbours(), atr, sid.intensity));
}

bool Plastrel_Thread::Kd_ProcessVertices(SculptingInputData* sid) {
    if (!sid) {
        logError("Sculpting Input Data is null");
        return false;
    }
    Plastrel_Model* model = sid->modelInput;
    if (!model || !model->workingModelData || !model->initialModelData) return false;
    // A value that isn't finite would spread into the positions of the vertices.
    if (!isFinite(sid->worldPoint) || !isFinite(sid->radius) || !isFinite(sid->intensity)) return false;
    auto begun = std::chrono::steady_clock::now();
    model->bendFor(*sid);
    ModelData& working = *model->workingModelData;
    BrushState state = sid->addParams->brushState;
    if (state == BrushState::Heightmap) {
        if (!stamp(*sid, working)) return false;
    } else if (state == BrushState::Smooth) {
        smooth(*sid, *model);
    } else if ((state == BrushState::Raise || state == BrushState::Lower) && sid->shapeBrushEnabled) {
        if (auto result = Kd_ProcessShape(*sid)) take(working.m_vertices, std::move(*result));
    } else {
        Pass pass(*sid);
        if (sid->isCustomHit) pass.bruise();
        else pass.brush();
        Kd_CalculateVerticesLimit(*sid, model->atRest().m_vertices, working.m_vertices);
    }
    // Comes before the normals, so that these are computed from the closed seams.
    Kd_CloseSeams(*sid);
    // Larger meshes keep their normals in this pass.
    if (model->recalculateNormals && model->alternativeNormalsRecalculation &&
        working.m_normals.size() <= Plastrel_Model::maxNormalsInPass)
        take(working.m_normals,
             AlternativeNormals::RecalculateNormals({working.m_vertices, working.m_triangles}, model->normalsAngle));
    if (sid->isCustomHit)
        sid->timeThreadProcessing =
            std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - begun).count();
    return true;
}

void Plastrel_Thread::Kd_CloseSeams(const SculptingInputData& sid) {
    if (!sid.autoCloseSeams || !sid.modelInput || !sid.modelInput->workingModelData ||
        !sid.modelInput->workingModelData->m_seams)
        return;
    Vertices& vertices = sid.modelInput->workingModelData->m_vertices;
    const auto& stay = sid.modelInput->verticesMask;
    // The pairs are handled in order: with {1, 2} and {2, 3}, vertex 2 moves to 1 and then 3 to
    // the same place, if none of them is protected.
    for (auto [a, b] : *sid.modelInput->workingModelData->m_seams) {
        if (size_t(std::max(a, b)) >= vertices.size()) continue;
        // If one of the two vertices is protected, the other one moves to it.
        if (size_t(b) < stay.size() && stay[size_t(b)]) vertices[size_t(a)] = vertices[size_t(b)];
        else vertices[size_t(b)] = vertices[size_t(a)];
    }
}
