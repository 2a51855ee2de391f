#pragma once

#include "engine/graphics/mesh.h"

namespace engine {

// Cuts a mesh into about so many closed pieces, where chance wants it. Each keeps its place and its submeshes; a cut
// face belongs to the submesh that was cut there, and what was open gets a lid.
std::vector<Keep<Mesh>> fracture(const Mesh& mesh, int pieces, Random& random);

}
