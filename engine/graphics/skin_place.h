#pragma once

#include "engine/graphics/renderer.h"

namespace engine {

// A place on a skin, which stays on the same spot of the body.
struct SkinPlace {
    int triangle = -1;           // of all that the mesh has; -1: there is none
    Vector3 shares{0};           // of the triangle's corners
    Vector3 point{0}, normal{0}; // in the world, as the body is bent now
    Vector2 uv{0};
    float distance = 0; // metres from the point that was asked for
};

// Where somebody touched it: the nearest place to a point in a limb's own space, on what hangs on the bone of that
// limb's name, up to the next limb. On all of the skin, if it has no such bone. A touch costs some microseconds.
SkinPlace nearestPlace(SkinnedMeshRenderer& skin, SceneObject& limb, const Vector3& point);
// Where a place is now, however the body has bent since.
SkinPlace placeNow(SkinnedMeshRenderer& skin, const SkinPlace& place);

// The first touch of a skin has to get to know all of it, which takes milliseconds. Any thread can do that ahead, while
// nobody writes the mesh; the main thread then keeps it for the touches.
struct SkinMap;
std::shared_ptr<SkinMap> mapSkin(const Mesh& mesh);
void keepMap(Mesh& mesh, std::shared_ptr<SkinMap> map);

}
