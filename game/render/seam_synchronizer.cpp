/*
 * Finds mesh vertices that share a position and pulls such pairs together when they later lie
 * slightly apart. InitModelVertices copies the vertices of the source mesh, RegisterSeams pairs
 * the indices of equal positions, and TryCloseSeams moves the pairs in the copy and writes it back
 * to the mesh. The seams are indices into that copy, so it must be filled before they are
 * registered.
 */
#include "game/render/seam_synchronizer.h"

#include "engine/core/log.h"
#include "engine/scene/world.h"

#include <tuple>

using namespace engine;

int& SeamInfo::operator[](int index) {
    if (index != 0 && index != 1) throw Error("Invalid SeamInfo index addressed: {0}!", index);
    return index ? _vertex1 : _vertex0;
}

void SeamSynchronizer::onStart() {
    if (!_autoRegisterSeams) return;
    if (_modelVertices.empty()) InitModelVertices(); // stored vertices are kept
    RegisterSeams();
}

void SeamSynchronizer::onFrame() {
    _timer += world().clock.frameTime;
    if (_timer < 1) return;
    // The timer restarts from zero and drops the excess: 0.98 + 0.05 = 1.03 starts one pass, and a
    // frame of three seconds also starts just one.
    _timer = 0;
    TryCloseSeams();
}

void SeamSynchronizer::InitModelVertices() {
    if (!_sourceRenderer) _sourceRenderer = object().get<SkinnedMeshRenderer>();
    if (!_sourceRenderer || !_sourceRenderer->sharedMesh)
        return logError("Source SkinnedMeshRenderer does not have a mesh.");
    _modelVertices = _sourceRenderer->sharedMesh->vertices;
}

void SeamSynchronizer::RegisterSeams() {
    _seams.clear();
    std::map<std::tuple<float, float, float>, std::vector<int>> places;
    for (int i = 0; i < int(_modelVertices.size()); ++i) {
        const Vector3& at = _modelVertices[size_t(i)];
        auto& earlier = places[{at.x, at.y, at.z}];
        // Positions must be exactly equal here. Vertices 0, 4 and 9 at one place give the pairs
        // (4, 0), (9, 0) and (9, 4).
        for (int other : earlier) _seams.emplace_back(i, other);
        earlier.push_back(i);
    }
}

void SeamSynchronizer::TryCloseSeams() {
    if (_seams.empty()) return logWarning("No seams registered to close.");
    int closed = 0;
    for (const SeamInfo& seam : _seams) {
        // Seams that point outside the vertex list are skipped before the list is accessed.
        if (std::max(seam.Vertex0(), seam.Vertex1()) >= int(_modelVertices.size()) ||
            std::min(seam.Vertex0(), seam.Vertex1()) < 0)
            continue;
        Vector3 &a = _modelVertices[size_t(seam.Vertex0())], &b = _modelVertices[size_t(seam.Vertex1())];
        // A distance of 0 passes too, so pairs that are already closed add to the count.
        if (distance(a, b) >= _seamClosingDistance) continue;
        a = b = (a + b) * 0.5f;
        ++closed;
    }
    if (_sourceRenderer && _sourceRenderer->sharedMesh) _sourceRenderer->sharedMesh->vertices = _modelVertices;
    logInfo("Attempting to close seams... Processed {0} seams.", closed);
}

// Returns a copy, unlike operator[], whose reference lets C++ callers write to the seam.
static int vertexAt(SeamInfo& seam, int index) { return seam[index]; }

DESCRIBE(SeamInfo, Record) {
    constructor<int, int>();
    FIELDS(_vertex0, _vertex1);
    property<Args<>::of(&Self::Vertex0), Args<int>::of(&Self::Vertex0)>("Vertex0");
    property<Args<>::of(&Self::Vertex1), Args<int>::of(&Self::Vertex1)>("Vertex1");
    extension<vertexAt>("Get");
    METHODS(GetHashCode);
}

DESCRIBE(SeamSynchronizer, Component) {
    FIELDS(_sourceRenderer, _autoRegisterSeams, _seamClosingDistance, _modelVertices, _seams, _timer);
    METHODS(InitModelVertices, RegisterSeams, TryCloseSeams);
    method<&Self::onFrame>("Update");
}
