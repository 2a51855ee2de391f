#pragma once

#include "engine/graphics/line.h"
#include "engine/graphics/pipeline.h"

namespace engine {

// The ribbon of a line with the settings from which it was built. It stays valid until one of them changes. The ribbon
// of a line that faces the camera is never valid, because it depends on the view.
class LineMesh : public Mesh {
public:
    bool isValidFor(const LineRenderer& line) const;
    void remember(const LineRenderer& line);
    Bounds lineBounds;      // of the whole line, in world space
    int unchangedDraws = 0; // number of draws since the last change
    bool isJoined = false;

private:
    struct Form {
        std::vector<Vector3> positions;
        Curve widthCurve;
        Gradient gradient;
        Color startColor, endColor;
        float startWidth = 0, endWidth = 0, widthMultiplier = 0;
        int capVertices = 0;
        uint32_t transformVersion = 0;
        bool useWorldSpace = false, loop = false;
    } form;
    bool isKnown = false;
};

// Draws lines that haven't changed for a while in groups: a board full of writing becomes a handful of meshes.
class StaticLines : public DrawSource {
public:
    explicit StaticLines(World& world);
    ~StaticLines() override;
    bool take(LineRenderer& line, LineMesh& mesh); // true if this class draws the line from now on
    void draw(Camera& camera, DrawList& list) override;

private:
    struct Look {           // the same for all lines of a group
        Material* material; // null: the default material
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
