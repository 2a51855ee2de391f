#pragma once

#include "engine/graphics/mesh.h"

namespace engine {

// Cuts a closed mesh into about so many closed pieces, where chance wants it. Each keeps its place and its submeshes; a cut
// face belongs to the submesh that was cut there. What is open stays open where it was.
std::vector<Keep<Mesh>> fracture(const Mesh& mesh, int pieces, Random& random);

}
