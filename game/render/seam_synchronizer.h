/*
 * Declares a pair of vertex indices with arithmetic for each component, and the component that
 * keeps such pairs together. The component holds a working copy of the vertices and the list of
 * pairs that index into it.
 */
#pragma once

#include "engine/graphics/renderer.h"

// Two vertices with the same original position.
struct SeamInfo {
    int _vertex0 = 0, _vertex1 = 0;
    SeamInfo() = default;
    SeamInfo(int vertex0, int vertex1) : _vertex0(vertex0), _vertex1(vertex1) {}
    int Vertex0() const { return _vertex0; }
    void Vertex0(int vertex) { _vertex0 = vertex; }
    int Vertex1() const { return _vertex1; }
    void Vertex1(int vertex) { _vertex1 = vertex; }
    // Accepts 0 or 1 and throws an Error for other values.
    int& operator[](int index);

    SeamInfo operator-() const { return {-_vertex0, -_vertex1}; }
    SeamInfo operator+(const SeamInfo& other) const { return {_vertex0 + other._vertex0, _vertex1 + other._vertex1}; }
    SeamInfo operator-(const SeamInfo& other) const { return *this + -other; }
    SeamInfo operator*(const SeamInfo& other) const { return {_vertex0 * other._vertex0, _vertex1 * other._vertex1}; }
    SeamInfo operator*(int factor) const { return *this * SeamInfo(factor, factor); }
    friend SeamInfo operator*(int factor, const SeamInfo& seam) { return seam * factor; }
    // Division truncates toward zero, (7, -7) / 2 = (3, -3), and a zero divisor gives (0, 0)
    // instead of undefined behaviour.
    SeamInfo operator/(int divisor) const {
        return divisor ? SeamInfo(_vertex0 / divisor, _vertex1 / divisor) : SeamInfo();
    }
    bool operator==(const SeamInfo&) const = default;
    // The shift makes the order count: (1, 2) gives 1 ^ 8 = 9, but (2, 1) gives 2 ^ 4 = 6. It is
    // done unsigned so that large or negative indices are well defined.
    int GetHashCode() const { return _vertex0 ^ int(uint32_t(_vertex1) << 2); }
};

// Keeps a sculpted skin closed: once a second, vertices of a seam that are slightly apart are moved to their midpoint.
class SeamSynchronizer : public engine::Component {
public:
    void InitModelVertices();
    void RegisterSeams();
    void TryCloseSeams();

    void onStart() override;
    void onFrame() override;

private:
    DESCRIBED;
    engine::Ref<engine::SkinnedMeshRenderer> _sourceRenderer;
    bool _autoRegisterSeams = false;
    // Exclusive limit: a pair exactly this far apart stays open.
    float _seamClosingDistance = 0.01f; // metres
    std::vector<engine::Vector3> _modelVertices;
    std::vector<SeamInfo> _seams;
    float _timer = 0;
};
