#pragma once

#include "engine/graphics/line.h"
#include "engine/graphics/pipeline.h"

namespace engine {

// A ribbon, and what it was built from: while that stays, and it does not turn to the eye, so does the ribbon.
class LineMesh : public Mesh {
public:
    bool fits(const LineRenderer& line) const;
    void remember(const LineRenderer& line);
    Bounds place;     // of the whole line, in the world
    int stoodFor = 0; // times that it was asked for
    bool isJoined = false;

private:
    struct Form {
        std::vector<Vector3> positions;
        Curve widthCurve;
        Gradient gradient;
        Color startColor, endColor;
        float startWidth = 0, endWidth = 0, widthMultiplier = 0;
        int capVertices = 0;
        uint32_t placeVersion = 0;
        bool useWorldSpace = false, loop = false;
    } form;
    bool isKnown = false;
};

// Lines that have stood still for a while are drawn together: a board full of writing is a handful of meshes.
class StillLines : public DrawSource {
public:
    explicit StillLines(World& world);
    ~StillLines() override;
    bool take(LineRenderer& line, LineMesh& mesh); // whether it is drawn here from now on
    void draw(Camera& camera, DrawList& list) override;

private:
    struct Look {           // what those of a group have in common
        Material* material; // none: the usual one
        uint32_t renderingLayers;
        int layer, sortingOrder;
        bool receiveShadows;
        bool operator==(const Look&) const = default;
        static Look of(const LineRenderer& line);
    };
    struct Member {
        Ref<LineRenderer> line;
        Keep<LineMesh> mesh;
    };
    struct Group {
        Look look;
        std::vector<Member> members;
        Keep<Mesh> mesh;
        bool isStale = true;
    };
    static bool belongs(const Member& member, const Group& group);
    World& world;
    std::vector<Group> groups;
};

}
