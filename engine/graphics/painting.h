#pragma once

#include "engine/core/task.h"
#include "engine/graphics/renderer.h"

namespace engine {

// Beside a mesh: its picture is its own, can be painted on, and tells how much of the paint is left.
class Paintable : public Component {
public:
    std::string property = "_BaseMap"; // the material's picture that is painted on
    int size = 512;                    // texels across, where the material has no picture
    Color ground{1, 1, 1, 1};          // the same

    Texture* picture(); // made on first access; none without a renderer
    // A round dab at a place of the picture; the radius is a part of its width.
    void paint(const Vector2& uv, float radius, const Color& color);
    void paintLine(const Vector2& from, const Vector2& to, float radius, const Color& color);
    void clean();                       // takes off all that was painted
    int count(int channel);             // texels with at least half of red, green, blue or alpha: 0 to 3
    Vector2 uvAt(const Vector3& point); // of a point on the mesh, in the world

    void onStart() override;

private:
    Keep<Texture> copyOf(const Texture& given);
    static constexpr int tile = 64; // texels
    Task<Keep<Texture>> sheet;      // for the copy: so much fresh memory takes a frame's time, so the pool fetches it
    Keep<Texture> own, unpainted;
    std::vector<bool> paintedTiles; // row by row
    int counted[4] = {};            // with `countedVersion`
    uint32_t countedVersion = 0;
};

}
