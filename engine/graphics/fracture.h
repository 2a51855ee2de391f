#pragma once

#include "engine/graphics/mesh.h"

namespace engine {

// Cuts a mesh at random planes into up to `pieces` closed meshes. Vertices keep their positions and submeshes. A cut
// face belongs to the submesh that was cut there, and holes in the mesh are closed.
std::vector<Keep<Mesh>> fracture(const Mesh& mesh, int pieces, Random& random);

}
