#pragma once

#include "engine/core/task.h"
#include "engine/graphics/skin_point.h"

namespace engine {

// Gives the renderer of its object a texture of its own that can be painted on, and measures how much paint is on it.
class Paintable : public Component {
public:
    int slot = 0;                      // index of the renderer's material to paint on
    std::string property = "_BaseMap"; // the material's property with the texture
    int size = 512;                    // width and height in texels, if the material has no texture
    Color ground{1, 1, 1, 1};          // colour of the texture, if the material has none

    Texture* picture(); // created on first access; null without a renderer
    // Paints a disc at a texture coordinate; the radius is a fraction of the texture's width.
    void paint(const Vector2& uv, float radius, const Color& color);
    void paintLine(const Vector2& from, const Vector2& to, float radius, const Color& color);
    // Draws a line on a skin between two places on it, `radius` metres to each side. The line continues where the
    // texture's parts meet, and stays equally wide where the texture is stretched.
    void paintOnSkin(const SkinPoint& from, const SkinPoint& to, float radius, const Color& color);
    void clean(); // removes all paint
    // Number of texels in which a channel (0 red, 1 green, 2 blue, 3 alpha) is at least half of its maximum.
    int count(int channel);
    Vector2 uvAt(const Vector3& point); // texture coordinate of the mesh where it is nearest to a point in world space

    void onStart() override;

private:
    struct Stroke { // a straight piece of a line on a skin, in world space
        Vector3 from, to, normal;
        float radius;
        Color color;
    };
    void paintTriangle(const Stroke& stroke, const SkinTriangle& triangle);
    void markPainted(int left, int low, int right, int high); // in texels, without `right` and `high`
    static constexpr int tile = 64;                           // texels
    // An empty texture for the painted copy. The thread pool creates it, because allocating it takes a whole frame.
    Task<Keep<Texture>> sheet;
    Keep<Texture> own, unpainted;
    std::vector<bool> paintedTiles; // row by row
    int counted[4] = {};            // for each channel, at `countedVersion`
    uint32_t countedVersion = 0;
};

}
