/*
 * Moves vertices to the surface of a brush shape, stops them at limiting colliders and heals a
 * sculpted model back towards its rest shape. For a shape, the vertices inside its bound are
 * collected, a ray is cast for each along its normal, and the hits give the new positions, which
 * then pass through the limits. Physics queries and the search for bound vertices run on the main
 * thread through Plastrel_MainThreadDispatcher::ask, and a failed request leaves the vertices
 * unmoved by it. Rays and hits are in world space, while vertices are stored in model space, so
 * each step converts between them.
 */
#include "game/scripts/game_utility.h"
#include "game/sculpt/main_thread_dispatcher.h"
#include "game/sculpt/plastrel_thread.h"

using namespace engine;

// These are masks with bit 19 and bit 20 set, not layer numbers.
static constexpr uint32_t raiseLimitLayer = 1 << 19, lowerLimitLayer = 1 << 20;

// The hit at index k belongs to the ray at index k. The callers rely on this to find the vertex of
// a hit, and both call from inside a main thread request.
std::vector<Hit> RaycastJobSystem::PerformRaycasts(const Plastrel_Thread::Rays& rays, uint32_t mask) {
    std::vector<Hit> hits(rays.size());
    physics().rays(rays, hits, mask);
    return hits;
}

// --- rays through the vertices

std::optional<Plastrel_Thread::Rays> Plastrel_Thread::Kd_CalculateRays(const SculptingInputData& sid,
                                                                       const Vertices& starts, const Vertices& ends,
                                                                       bool isLocal) {
    // Each start needs its own end; lists of different lengths give no rays at all.
    if (starts.size() != ends.size()) return std::nullopt;
    Rays rays;
    rays.reserve(starts.size());
    bool isRaise = sid.addParams->brushState == BrushState::Raise; // the rays for raised vertices start outside
    auto placed = [&](const Vector3& v) {
        return isLocal ? Transformations::TransformPoint(sid.modelTransformData, v) : v;
    };
    for (size_t k = 0; k < starts.size(); ++k) {
        // Suppose a raised vertex goes from height 1 to 3 with the limit at 2: the ray runs from 3
        // down to 1 and meets the limit at 2. For other brush states the ray follows the movement
        // itself. Its length is the length of the move.
        Vector3 from = placed(isRaise ? ends[k] : starts[k]), to = placed(isRaise ? starts[k] : ends[k]);
        rays.push_back({from, normalized(to - from), distance(from, to)});
    }
    return rays;
}

// Casts through given vertices along their normals, one ray per index and in the same order. Brush
// states other than Raise and Lower give no rays.
std::optional<Plastrel_Thread::Rays> Plastrel_Thread::Kd_CalculateRays(const SculptingInputData& sid,
                                                                       const Indices& verticesIdx, bool isOrigin) {
    Plastrel_Model& model = *sid.modelInput;
    const AdditionalParams& brush = *sid.addParams;
    bool isRaise = brush.brushState == BrushState::Raise;
    if (!isRaise && brush.brushState != BrushState::Lower) return std::nullopt;
    size_t count = model.workingModelData->m_vertices.size();
    // Bake vertices are used only if they cover the whole working mesh, because the indices below
    // are not checked again. Otherwise isOrigin decides between the rest shape and the working
    // shape.
    const Vertices& positions = model.useBakeVertices && model.bakeVertices.size() >= count ? model.bakeVertices
                                : isOrigin                                                  ? model.atRest().m_vertices
                                           : model.workingModelData->m_vertices;
    const Vertices* normals = &model.workingModelData->m_normals;
    // Bake normals that are absent or too few fall back to the working normals chosen above.
    if (brush.sculptType == SculptType::VertexNormal) {
        if (brush.vertexNormalType == VertextNormalType::VertexOrigin) normals = &model.atRest().m_normals;
        if (brush.vertexNormalType == VertextNormalType::VertexBake && model.bakeModelNormalData &&
            model.bakeModelNormalData->m_normals.size() >= count)
            normals = &model.bakeModelNormalData->m_normals;
    }
    Rays rays;
    rays.reserve(verticesIdx.size());
    for (int k : verticesIdx) {
        Vector3 at = Transformations::TransformPoint(sid.modelTransformData, positions[size_t(k)]);
        Vector3 outwards = Transformations::TransformDirection(sid.modelTransformData, (*normals)[size_t(k)]);
        // Takes a vertex at height 0 with an upward normal of length 1 and a brush that spans -1
        // to 2. Raise starts at 10 and looks down, so it meets the brush at 2; Lower starts at -10
        // and looks up, so it meets it at -1. The first hit is thus the side of the brush to which
        // the vertex has to move.
        rays.push_back(isRaise ? RayQuery{at + outwards * 10.0f, -normalized(outwards)}
                               : RayQuery{at - outwards * 10.0f, normalized(outwards)});
    }
    return rays;
}

// --- limits

static Collider* limitOf(const SculptingInputData& sid) {
    const Plastrel_Model* model = sid.modelInput;
    if (!model) return nullptr;
    if (sid.addParams->brushState == BrushState::Raise)
        return model->enableRaiseLimit ? model->raiseLimitCollider.get() : nullptr;
    if (sid.addParams->brushState == BrushState::Lower)
        return model->enableLowerLimit ? model->lowerLimitCollider.get() : nullptr;
    return nullptr;
}

bool Plastrel_Thread::Kd_EnableLimit(const SculptingInputData& sid) { return limitOf(sid) != nullptr; }

// Stops vertices at the surface of the limiting collider. Only strokes with a limit wait for the main thread.
void Plastrel_Thread::Kd_CalculateVerticesLimit(const SculptingInputData& sid, const Vertices& preVerts,
                                                Vertices& postVerts) {
    if (sid.isLimited) {
        auto rays = Kd_CalculateRays(sid, preVerts, postVerts, true);
        // An empty entry means that no limit was met, and the vertex keeps its new position.
        std::vector<std::optional<Vector3>> stops(postVerts.size());
        uint32_t layer = sid.addParams->brushState == BrushState::Lower ? lowerLimitLayer : raiseLimitLayer;
        // The collider is looked up again inside the request, on the thread that uses it. Other
        // colliders may share the layer, so only hits on this model's own limit count.
        bool isKnown = rays && Plastrel_MainThreadDispatcher::ask([&] {
                           Collider* limit = limitOf(sid);
                           auto hits = RaycastJobSystem::PerformRaycasts(*rays, layer);
                           for (size_t k = 0; k < hits.size(); ++k)
                               if (limit && hits[k].collider == limit) stops[k] = hits[k].point;
                       });
        for (size_t k = 0; isKnown && k < stops.size(); ++k)
            if (stops[k]) postVerts[k] = Transformations::TransformPointInverse(sid.modelTransformData, *stops[k]);
    }
    // This check does not depend on isLimited and comes last, so it also judges positions that a
    // collider has just changed.
    if (!sid.modelInput->limitLower) return;
    const Vertices& normals = sid.modelInput->atRest().m_normals; // `limitLower`: no vertex may move inwards
    for (size_t k = 0; k < std::min({normals.size(), preVerts.size(), postVerts.size()}); ++k)
        if (dot(normals[k], postVerts[k] - preVerts[k]) < 0) postVerts[k] = preVerts[k];
}

// --- shapes

Indices Plastrel_Thread::Kd_CalBoundVertices(const SculptingInputData& sid) {
    const Plastrel_Model& model = *sid.modelInput;
    const Vertices& vertices = model.workingModelData->m_vertices;
    const Vertices& posed =
        model.useBakeVertices && model.bakeVertices.size() >= vertices.size() ? model.bakeVertices : vertices;
    // Stays empty when the mask does not restrict anything. Otherwise it has one flag per vertex,
    // set for those in the first submesh; Positive keeps the flagged vertices and other restricted
    // areas keep the rest.
    std::vector<uint8_t> listed;
    if (model.hasMaskTex && model.maskArea != MaskArea::All) {
        listed.assign(vertices.size(), 0);
        if (!model.subMeshes.empty() && model.subMeshes[0].vertexIndices)
            for (int i : *model.subMeshes[0].vertexIndices)
                if (i >= 0 && size_t(i) < listed.size()) listed[size_t(i)] = 1;
    }
    Indices inside;
    for (size_t i = 0; i < vertices.size(); ++i) {
        if (!listed.empty() && bool(listed[i]) != (model.maskArea == MaskArea::Positive)) continue;
        Vector3 world = Transformations::TransformPoint(sid.modelTransformData, posed[i]);
        if (sid.shapeBound->IsInside(sid.addParams->goBrush->toLocal(world))) inside.push_back(int(i));
    }
    return inside;
}

// Returns the new positions without writing them to the working model, but it does update the hair
// offsets and the sculpting state. No result means that the brush or shape is absent, or that the
// main thread request failed.
std::optional<Vertices> Plastrel_Thread::Kd_ProcessShape(SculptingInputData& sid) {
    if (!sid.addParams->goBrush || !sid.shapeBound) return std::nullopt;
    Plastrel_Model& model = *sid.modelInput;
    const Vertices& before = model.workingModelData->m_vertices;
    Indices bound;
    std::optional<Rays> rays;
    std::vector<Hit> hits;
    bool isKnown = Plastrel_MainThreadDispatcher::ask([&] {
        // The brush may have gone between the first check and the moment the main thread gets
        // here. The lists then stay empty and no vertex moves.
        if (!sid.addParams->goBrush) return;
        bound = Kd_CalBoundVertices(sid);
        rays = Kd_CalculateRays(sid, bound, false);
        if (rays) hits = RaycastJobSystem::PerformRaycasts(*rays, 1u << sid.addParams->goBrush->layer());
    });
    if (!isKnown) return std::nullopt;
    Vertices result = before;
    bool hasMoved = false;
    const Vertices &stored = model.storedModelData->m_vertices, &normals = model.atRest().m_normals;
    for (size_t j = 0; j < hits.size(); ++j) {
        if (hits[j].collider.identityOrNull() == nullptr) continue;
        size_t k = size_t(bound[j]);
        Vector3 posed = model.useBakeVertices && k < model.bakeVertices.size() ? model.bakeVertices[k] : before[k];
        Vector3 world = Transformations::TransformPoint(sid.modelTransformData, posed);
        // The hit lies further along the ray than the vertex. For Raise with the brush surface at
        // 2 and the vertex at 3, both the offset and the direction point down, so the product is
        // positive.
        if (dot(hits[j].point - world, (*rays)[j].direction) > 0) continue; // the vertex is already outside the shape
        // Applies the move found on the posed shape to the unposed vertex. If the vertex is at 1,
        // its posed position at 4 and the hit at 5, the result is 2. Without bake vertices this is
        // simply the hit point.
        result[k] = before[k] + Transformations::TransformPointInverse(sid.modelTransformData, hits[j].point) - posed;
        // A vertex may not end up below the stored shape, measured along its rest normal.
        if (dot(result[k] - stored[k], normals[k]) < 0) result[k] = stored[k];
        // This offset is added to the rest position in Kd_FullRestoreVertices, so healing stops at
        // this shape.
        if (k < model.hairModelData.size()) model.hairModelData[k] = result[k] - stored[k];
        hasMoved |= distance(before[k], result[k]) > 0.001f;
    }
    if (hasMoved) {
        // Remembers which brush moved the model last. When another brush moves nothing, the state
        // is held for that one pass and the memory is cleared; if the next pass moves nothing
        // either, hasMoved stays false.
        model.sculptingBrush = sid.addParams->goBrush;
    } else if (model.is_sculpting && model.sculptingBrush && model.sculptingBrush != sid.addParams->goBrush) {
        hasMoved = true; // two tools take turns, and the next stroke shows whether the other one has ended
        model.sculptingBrush = nullptr;
    }
    sid.hasMoved |= hasMoved; // later passes may have nothing left to move
    model.is_sculpting = sid.hasMoved;
    Kd_CalculateVerticesLimit(sid, before, result);
    return result;
}

// --- healing

// Reduces a value to 70 %, and small values to 0.
static float healed(float value) {
    // Without the cut-off, the value would only approach 0, and the test for a value above 0 below
    // would keep the bruise colour.
    return GameUtility::IsVectorsApproximatelyEqual(Vector3(value, 0, 0), Vector3(0)) ? 0 : value * 0.7f;
}

bool Plastrel_Thread::Kd_FullRestoreVertices(SculptingInputData* sid) {
    if (!sid) {
        logError("Sculpting Input Data is null");
        return false;
    }
    Plastrel_Model* model = sid->modelInput;
    if (!model || !model->workingModelData || !model->initialModelData) return false;
    SculptingPause pause(model->world());
    model->bendFor(*sid);
    ModelData &working = *model->workingModelData, &initial = model->atRest();
    const Vertices& posed = model->useBakeVertices && model->bakeVertices.size() >= working.m_vertices.size()
                                ? model->bakeVertices
                                : working.m_vertices;
    auto isColored = [&](size_t k) { return k < working.m_colors.size() && k < initial.m_colors.size(); };
    size_t count = std::min(working.m_vertices.size(), initial.m_vertices.size());
    // Colour stages need a gradient and a stored value for each vertex handled; otherwise colours
    // fade directly.
    bool hasStages = !model->deformationGradient.keys.empty() && working.m_vertColIncreases.size() >= count;
    for (size_t k = 0; k < count; ++k) {
        // Taken before the vertex changes, because the posed list may be the working list itself.
        // Both radius tests below use this position.
        Vector3 at = Transformations::TransformPoint(sid->modelTransformData, posed[k]);
        // Only v is a reference; rest is a copy, so adding the hair offset does not alter the rest
        // model.
        Vector3 &v = working.m_vertices[k], rest = initial.m_vertices[k];
        if (k < model->hairModelData.size()) rest += model->hairModelData[k];
        if (distance(at, sid->worldPoint) <= sid->radius) {
            v = distance(v, rest) < 0.001f ? rest : v + (rest - v) * 0.3f;
            // Must come before the colour, which is chosen from the reduced value.
            if (k < working.m_vertColIncreases.size())
                working.m_vertColIncreases[k] = healed(working.m_vertColIncreases[k]);
            if (hasStages && isColored(k)) // a bruise heals through its earlier colours
                working.m_colors[k] = working.m_vertColIncreases[k] > 0
                                          ? model->deformationGradient.evaluate(working.m_vertColIncreases[k])
                                          : initial.m_colors[k];
            else if (isColored(k))
                working.m_colors[k] = GameUtility::IsColorApproximatelyEqual(working.m_colors[k], initial.m_colors[k])
                                          ? initial.m_colors[k]
                                          : lerp(working.m_colors[k], initial.m_colors[k], 0.3f);
        }
        // The mirrored side heals completely at once.
        if (sid->enableMirror && distance(at, sid->mirrorWorldPoint) <= sid->radius) {
            // Runs after the gradual step, so a vertex within both radii ends up fully healed.
            v = rest;
            if (k < working.m_vertColIncreases.size()) working.m_vertColIncreases[k] = 0;
            if (isColored(k)) working.m_colors[k] = initial.m_colors[k];
        }
    }
    // Seams are closed before the normals are computed, so the normals match the final positions.
    Kd_CloseSeams(*sid);
    if (model->recalculateNormals)
        working.m_normals =
            AlternativeNormals::RecalculateNormals({working.m_vertices, working.m_triangles}, model->normalsAngle);
    return true;
}
