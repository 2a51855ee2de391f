#include "game/sculpt/geometry.h"

#include <numeric>

using namespace engine;

std::vector<int> placesOf(const Vertices& vertices) {
    std::vector<uint32_t> order(vertices.size());
    std::iota(order.begin(), order.end(), 0u);
    std::sort(order.begin(), order.end(), [&](uint32_t a, uint32_t b) {
        const Vector3 &p = vertices[a], &q = vertices[b];
        return p.x != q.x ? p.x < q.x : p.y != q.y ? p.y < q.y : p.z != q.z ? p.z < q.z : a < b;
    });
    std::vector<int> places(vertices.size(), -1);
    int count = 0;
    for (size_t i = 0; i < order.size(); ++i) {
        const Vector3& p = vertices[order[i]];
        for (size_t j = i; j-- > 0 && places[order[i]] < 0;) {
            const Vector3& q = vertices[order[j]];
            if (!nearlyEqual(p.x, q.x)) break;
            if (nearlyEqual(p.y, q.y) && nearlyEqual(p.z, q.z)) places[order[i]] = places[order[j]];
            else if (p.x == q.x && p.y - q.y > 1e-5f * std::max(1.0f, std::abs(p.y))) break; // sorted by y where x is the same
        }
        if (places[order[i]] < 0) places[order[i]] = count++;
    }
    return places;
}

// Lists of neighbours, one after another, each without repetitions and in the order in which the triangles name them.
static void connect(const Indices& triangles, size_t count, const std::vector<int>* as, std::vector<int>& list, std::vector<int>& ends) {
    auto id = [&](int vertex) { return as ? (*as)[size_t(vertex)] : vertex; };
    ends.assign(count + 1, 0);
    for (int v : triangles) ends[size_t(id(v)) + 1] += 2;
    std::partial_sum(ends.begin(), ends.end(), ends.begin());
    std::vector<int> all(size_t(ends.back())), filled(ends.begin(), ends.end() - 1);
    for (size_t t = 0; t + 2 < triangles.size(); t += 3) {
        int corners[3] = {id(triangles[t]), id(triangles[t + 1]), id(triangles[t + 2])};
        for (int c = 0; c < 3; ++c)
            for (int other = 1; other < 3; ++other) all[size_t(filled[size_t(corners[c])]++)] = corners[(c + other) % 3];
    }
    list.clear();
    list.reserve(all.size() / 2);
    int begin = 0;
    for (size_t v = 0; v < count; ++v) {
        int end = ends[v + 1], first = int(list.size());
        for (int i = begin; i < end; ++i) {
            int other = all[size_t(i)];
            if (other != int(v) && std::find(list.begin() + first, list.end(), other) == list.end()) list.push_back(other);
        }
        begin = end;
        ends[v + 1] = int(list.size());
    }
}

Neighbours::Neighbours(const Vertices& vertices, const Indices& triangles) : groups(placesOf(vertices)) {
    int most = groups.empty() ? -1 : *std::max_element(groups.begin(), groups.end());
    connect(triangles, vertices.size(), nullptr, byVertex, vertexEnds);
    connect(triangles, size_t(most + 1), &groups, byGroup, groupEnds);
}
