#include "engine/graphics/companion.h"

#include "engine/reflect/describe.h"

DESCRIBE(engine::CompanionMesh, engine::MeshRenderer) {}
DESCRIBE(engine::CompanionSkin, engine::SkinnedMeshRenderer) {}
