/*
 * Finds the spot on a skinned mesh that is nearest to a point, in the shape that bones and blend
 * shapes give it now, and recomputes such a spot later from its triangle and corner shares. A
 * search builds a DeformedSkin, which first brings the mesh's stored SkinMap up to date and then
 * computes the bone matrices. measureReach turns the map's patches into lower bounds of distance,
 * and exact positions are computed just for patches that could still win. The matrices live in one
 * list per thread, so a second DeformedSkin on the same thread overwrites those of the first. Maps
 * and limb bones are cached between searches, and maps can be prepared ahead in a pool.
 */
#include "engine/graphics/skin_point.h"

#include "engine/scene/world.h"

#include <algorithm>
#include <numeric>

namespace engine {

// Divides a skin into small patches with bounding spheres, so that a search only has to deform the vertices of nearby
// patches.
struct SkinMap {
    // A group of at most 32 triangles, stored as ranges of the map's shared lists. A vertex used
    // by several patches is listed in each of them. `center` and `radius` are in mesh space,
    // before any bone moves them.
    struct Patch {
        uint32_t firstTriangle = 0, triangleCount = 0; // of `triangles`
        uint32_t firstVertex = 0, vertexCount = 0;     // of `vertices`
        uint32_t firstBone = 0, boneCount = 0;         // of `bones`
        uint32_t firstOwner = 0, ownerCount = 0;       // of `owners`
        Vector3 center{0};
        float radius = 0; // includes `shapes`
        float shapes = 0; // the furthest that all blend shapes together can move a vertex
    };
    struct Triangle {
        uint32_t number;     // index in the mesh
        // 16 bits are enough, because 32 triangles have at most 96 different corners.
        uint16_t corners[3]; // indices among the patch's vertices
        int owner;           // the bone with the largest weight
    };
    std::vector<Patch> patches;
    std::vector<Triangle> triangles;
    std::vector<uint32_t> vertices, firstWeights; // `firstWeights`: index of each mesh vertex's first weight
    // For each patch: the bones that move any of its vertices, and the owners of its triangles.
    std::vector<int> bones, owners;
    std::vector<Vector3> measured; // the mesh's vertices when the patches were last measured
    // `version` is the mesh version that the map was last updated to, and `form` the matching
    // result of formOf. A `version` of 0 means that no update has finished, which indexAhead
    // relies on.
    uint32_t version = 0, form = 0;

    void update(const Mesh& mesh);             // brings the map up to date; throws if the mesh is faulty
    static uint32_t formOf(const Mesh& mesh) { // changes with everything but the vertices' positions
        return mesh.indices().version + mesh.bonesPerVertex.version + mesh.boneWeights.version;
    }

private:
    void build(const Mesh& mesh);
    void measure(const Mesh& mesh); // updates the patches whose vertices have moved
    void split(const Mesh& mesh, std::span<uint32_t> list, const std::vector<Vector3>& middles);
    void addPatch(const Mesh& mesh, std::span<const uint32_t> list);
    int ownerOf(const Mesh& mesh, const uint32_t* corners) const;
    void measure(const Mesh& mesh, Patch& patch);
};

// Rebuilds the patches but leaves their spheres unmeasured. Clearing `measured` makes the
// following call of measure see a different vertex count and measure all patches.
void SkinMap::build(const Mesh& mesh) {
    patches.clear(), triangles.clear(), vertices.clear(), bones.clear(), owners.clear(), measured.clear();
    firstWeights.assign(mesh.vertices.size(), 0);
    bool hasBones = mesh.bonesPerVertex.size() == mesh.vertices.size();
    // A running sum, because the weights of all vertices stand in one list. If the first three
    // vertices have 2, 4 and 1 bones, their weights start at 0, 2 and 6. Without matching bone
    // data the entries stay 0, and the other methods don't read them.
    for (size_t v = 1; hasBones && v < firstWeights.size(); ++v)
        firstWeights[v] = firstWeights[v - 1] + mesh.bonesPerVertex[v - 1];

    auto corners = mesh.triangles();
    std::vector<uint32_t> all(corners.size() / 3);
    std::iota(all.begin(), all.end(), 0);
    std::vector<Vector3> middles;
    for (uint32_t t : all)
        middles.push_back(
            (mesh.vertices[corners[t * 3]] + mesh.vertices[corners[t * 3 + 1]] + mesh.vertices[corners[t * 3 + 2]]) /
            3.0f);
    split(mesh, all, middles);
}

// Halves the list until a part has at most 32 triangles, reordering it in place. 100 triangles
// become 50 and 50, then four patches of 25.
void SkinMap::split(const Mesh& mesh, std::span<uint32_t> list, const std::vector<Vector3>& middles) {
    constexpr size_t maxTriangles = 32;
    if (list.size() <= maxTriangles) {
        if (!list.empty()) addPatch(mesh, list);
        return;
    }
    // Starts at the first middle with no extent, since a box that started at the origin would
    // include a place where there may be no triangle.
    Bounds box{middles[list[0]], Vector3(0)};
    for (uint32_t t : list) box.include(middles[t]);
    int axis = box.extents.x > box.extents.y && box.extents.x > box.extents.z ? 0
               : box.extents.y > box.extents.z                                ? 1
                                                                              : 2;
    // Splits by count rather than at the middle of the box. Neither half can then be empty, so the
    // recursion ends even if all the middles coincide.
    auto half = list.begin() + ptrdiff_t(list.size() / 2);
    // Only needs the smaller middles before `half` and the larger ones after it, which costs less
    // than sorting the list.
    std::nth_element(list.begin(), half, list.end(),
                     [&](uint32_t a, uint32_t b) { return middles[a][axis] < middles[b][axis]; });
    split(mesh, {list.begin(), half}, middles);
    split(mesh, {half, list.end()}, middles);
}

// Appends one patch to the shared lists. Its ranges are contiguous because a patch is finished
// before the next one begins.
void SkinMap::addPatch(const Mesh& mesh, std::span<const uint32_t> list) {
    Patch patch;
    patch.firstTriangle = uint32_t(triangles.size()), patch.triangleCount = uint32_t(list.size());
    patch.firstVertex = uint32_t(vertices.size()), patch.firstBone = uint32_t(bones.size());
    auto corners = mesh.triangles();
    for (uint32_t t : list) {
        Triangle& triangle = triangles.emplace_back(Triangle{t, {}, ownerOf(mesh, &corners[t * 3])});
        for (int i = 0; i < 3; ++i) {
            // Looked up anew for each corner, because push_back can move the list and invalidate
            // the iterator.
            auto first = vertices.begin() + patch.firstVertex;
            auto found = std::find(first, vertices.end(), corners[t * 3 + size_t(i)]);
            // Must come before the push_back: a vertex that wasn't found gets the index at which
            // it is about to be added. Triangles (7, 8, 9) and (9, 8, 12) give the vertices 7, 8,
            // 9, 12 and the corners 0, 1, 2 and 2, 1, 3.
            triangle.corners[i] = uint16_t(found - first);
            if (found == vertices.end()) vertices.push_back(corners[t * 3 + size_t(i)]);
        }
    }
    patch.vertexCount = uint32_t(vertices.size()) - patch.firstVertex;
    // The distinct owners let measureReach skip a patch without looking at its triangles. An owner
    // of -1 is listed too.
    patch.firstOwner = uint32_t(owners.size());
    for (const Triangle& triangle : std::span(triangles).subspan(patch.firstTriangle))
        if (std::find(owners.begin() + patch.firstOwner, owners.end(), triangle.owner) == owners.end())
            owners.push_back(triangle.owner);
    patch.ownerCount = uint32_t(owners.size()) - patch.firstOwner;
    if (mesh.bonesPerVertex.size() == mesh.vertices.size())
        for (size_t i = patch.firstVertex; i < vertices.size(); ++i)
            for (uint32_t k = 0; k < mesh.bonesPerVertex[vertices[i]]; ++k) {
                int bone = mesh.boneWeights[firstWeights[vertices[i]] + k].bone;
                if (std::find(bones.begin() + patch.firstBone, bones.end(), bone) == bones.end()) bones.push_back(bone);
            }
    patch.boneCount = uint32_t(bones.size()) - patch.firstBone;
    // Takes the farthest movement in any frame of each shape and adds these up, as if the shapes
    // all pushed the same way. Shapes that move a vertex by up to 0.02 and 0.03 give 0.05. The sum
    // is a bound as long as no shape is applied beyond its full strength.
    for (const BlendShape& shape : mesh.blendShapes) {
        float farthest = 0;
        for (const BlendShapeFrame& frame : shape.frames)
            for (size_t i = patch.firstVertex; i < vertices.size(); ++i)
                if (vertices[i] < frame.positions.size())
                    farthest = std::max(farthest, length(frame.positions[vertices[i]]));
        patch.shapes += farthest;
    }
    patches.push_back(patch);
}

// Adds up each candidate bone's weights over the three corners; the candidates are the bones of
// the first corner. With weights of 0.6, 0 and 0.5 for bone 3, and 0.4, 1 and 0.5 for bone 4, the
// sums are 1.1 and 1.9, so bone 4 is the owner. Returns -1 without bone data or without a positive
// weight.
int SkinMap::ownerOf(const Mesh& mesh, const uint32_t* corners) const {
    if (mesh.bonesPerVertex.size() != mesh.vertices.size()) return -1;
    float largest = 0;
    int owner = -1;
    auto shareOf = [&](int bone) {
        float share = 0;
        for (int i = 0; i < 3; ++i)
            for (uint32_t k = 0; k < mesh.bonesPerVertex[corners[i]]; ++k)
                if (auto& weight = mesh.boneWeights[firstWeights[corners[i]] + k]; weight.bone == bone)
                    share += weight.weight;
        return share;
    };
    for (uint32_t k = 0; k < mesh.bonesPerVertex[corners[0]]; ++k) {
        int bone = mesh.boneWeights[firstWeights[corners[0]] + k].bone;
        // On a tie, the bone that is listed first stays the owner.
        if (float share = shareOf(bone); share > largest) largest = share, owner = bone;
    }
    return owner;
}

// Puts the sphere around the middle of the vertices' box. There is at least one vertex, because
// split adds no empty patch.
void SkinMap::measure(const Mesh& mesh, Patch& patch) {
    auto mine = std::span(vertices).subspan(patch.firstVertex, patch.vertexCount);
    Bounds box{mesh.vertices[mine[0]], Vector3(0)};
    for (uint32_t v : mine) box.include(mesh.vertices[v]);
    patch.center = box.center, patch.radius = 0;
    for (uint32_t v : mine) patch.radius = std::max(patch.radius, distance(box.center, mesh.vertices[v]));
    // Blend shapes move vertices after this measurement, so the sphere needs room for them or a
    // search could skip a patch that bulges towards the point.
    patch.radius += patch.shapes;
}

void SkinMap::measure(const Mesh& mesh) {
    const auto& now = mesh.vertices.list();
    // True after build and on first use, when there are no earlier positions to compare with.
    if (measured.size() != now.size()) {
        for (Patch& patch : patches) measure(mesh, patch);
        measured = now;
        return;
    }
    std::vector<uint8_t> moved(now.size());
    bool any = false;
    // Marks the vertices first, since one that lies on the border of several patches has to update
    // each of their spheres.
    for (size_t v = 0; v < now.size(); ++v)
        if (now[v] != measured[v]) any = true, moved[v] = 1, measured[v] = now[v];
    if (!any) return;
    for (Patch& patch : patches) { // only changed patches, because a bruise moves few vertices
        auto mine = std::span(vertices).subspan(patch.firstVertex, patch.vertexCount);
        if (std::ranges::any_of(mine, [&](uint32_t v) { return moved[v] != 0; })) measure(mesh, patch);
    }
}

// Does nothing if the version is unchanged, so it can be called before each search.
void SkinMap::update(const Mesh& mesh) {
    uint32_t now = mesh.version();
    if (version == now) return;
    // Checked before anything is indexed, because build and measure use the mesh's indices without
    // checking them.
    if (std::string why = mesh.validationError(); !why.empty())
        throw Error("{0} can't be searched: {1}", mesh.name, why);
    // This inner `now` is the form and hides the version of the same name, which is stored below.
    if (uint32_t now = formOf(mesh); std::exchange(form, now) != now) build(mesh);
    measure(mesh); // enough when only vertices have moved, as for a bruise
    // Set last, so that after an exception the next call tries again instead of taking the map as
    // up to date.
    version = now;
}

// Patients with the same mesh share a map.
static std::shared_ptr<SkinMap>& storedMap(Mesh& mesh) {
    struct Known {
        Ref<Mesh> mesh;
        std::shared_ptr<SkinMap> map;
    };
    static PerWorld<std::vector<Known>> maps;
    auto& list = *maps;
    auto found = std::ranges::find_if(list, [&](auto& known) { return known.mesh == &mesh; });
    if (found != list.end()) return found->map;
    // Drops entries whose mesh is gone, just before the list grows.
    std::erase_if(list, [](auto& known) { return !known.mesh; });
    // The returned reference points into the list, so it must be used before another mesh is
    // added.
    return list.emplace_back(Known{mesh, std::make_shared<SkinMap>()}).map;
}

// Updating writes to the shared map without a lock, so two threads must not do this for the same
// mesh at once.
static const SkinMap& mapOf(Mesh& mesh) {
    SkinMap& map = *storedMap(mesh);
    map.update(mesh);
    return map;
}

// Works on a map of its own and leaves the stored ones alone, so it can run outside the main
// thread. For a faulty mesh the map stays empty, with a version of 0.
std::shared_ptr<SkinMap> indexSkin(const Mesh& mesh) {
    auto map = std::make_shared<SkinMap>();
    if (mesh.validationError().empty()) map->update(mesh); // otherwise the first touch reports the fault
    return map;
}
void keepMap(Mesh& mesh, std::shared_ptr<SkinMap> map) { storedMap(mesh) = std::move(map); }
// Indexes a copy in the pool while the mesh itself stays free to change, then stores the result if
// it still fits.
Task<void> indexAhead(Ref<Mesh> mesh) {
    uint32_t version = mesh->version();
    // The copy is made here, before the work is handed over, so the pool thread never reads the
    // live mesh.
    auto indexing = inPool([copy = mesh->copy()] { return indexSkin(*copy); });
    auto map = co_await indexing;
    bool isValid = map->version; // otherwise the first search reports the fault
    // During the wait the world may have ended, or the mesh may have been removed or changed. The
    // map would then describe old vertices.
    if (!isValid || !World::exists() || !mesh || mesh->version() != version) co_return;
    // Equal versions before and after mean that the copy has the mesh's content, so the map can
    // take over the mesh's own counters. With the copy's counters, the next update could index
    // everything again.
    map->version = version, map->form = SkinMap::formOf(*mesh); // the copy counts its changes anew
    keepMap(*mesh, map);
}

// Marks the bones from the limb's own to the next limb; all bones if none has the limb's name.
static std::vector<bool> findBones(const SkinnedMeshRenderer& skin, SceneObject& limb) {
    // The class is found by name, because this folder doesn't depend on engine/physics.
    static const Class* body = Class::find("engine.Body");
    // Names of the other limbs found from this one, at which its own part of the skin ends. If the
    // class isn't found, the list stays empty and nothing ends the part.
    std::vector<const std::string*> others;
    limb.visit([&](SceneObject& part) {
        if (&part != &limb && body && part.get(*body)) others.push_back(&part.name());
    });
    auto isOther = [&](const std::string& name) {
        return std::ranges::any_of(others, [&](auto* other) { return *other == name; });
    };
    std::vector<bool> mine(skin.bones.size());
    // Climbs from each bone until it meets the limb's name or another limb's. For an upper arm, a
    // twist bone directly below it is marked, but a hand's bone meets the forearm first and isn't.
    // Names are compared because the limb and the visible bone can be different objects.
    for (size_t i = 0; i < mine.size(); ++i)
        for (SceneObject* bone = skin.bones[i]; bone && !isOther(bone->name()); bone = bone->parent())
            if (bone->name() == limb.name()) {
                mine[i] = true;
                break;
            }
    if (std::ranges::find(mine, true) == mine.end()) mine.assign(mine.size(), true);
    return mine;
}

// Remembers the result of findBones for a limb together with the skin's list of bones, so a skin
// that gets other bones gets a new entry. The returned reference is valid until the next call that
// adds an entry.
static const std::vector<bool>& bonesOf(const SkinnedMeshRenderer& skin, SceneObject& limb) {
    struct Known {
        Ref<SceneObject> limb;
        std::vector<Ref<SceneObject>> bones;
        std::vector<bool> mine;
    };
    static PerWorld<std::vector<Known>> limbs; // cache of the limbs touched so far
    auto& list = *limbs;
    for (Known& known : list)
        if (known.limb == &limb && known.bones == skin.bones) return known.mine;
    std::erase_if(list, [](auto& known) { return !known.limb; });
    constexpr size_t maxLimbs = 200;
    // Keeps the cache from growing without end. Limbs still in use are simply worked out again.
    if (list.size() >= maxLimbs) list.clear();
    return list.emplace_back(Known{limb, skin.bones, findBones(skin, limb)}).mine;
}

namespace {
// The current shape of a skin, computed only for the vertices that are requested.
struct DeformedSkin {
    const Mesh& mesh;
    const SkinMap& map;
    // Refers to the thread's shared list, so finish with one DeformedSkin before creating the
    // next.
    std::vector<Matrix>& pose;
    std::vector<std::pair<const BlendShape*, float>> shapes; // the active blend shapes and their weights

    explicit DeformedSkin(SkinnedMeshRenderer& skin)
        : mesh(*skin.sharedMesh), map(mapOf(*skin.sharedMesh)), pose(poses()) {
        // Starts each entry with the object's own matrix, which remains where a bone is missing.
        // There is at least one entry, because vertices without bones use pose[0].
        pose.assign(std::max<size_t>(mesh.bindPoses.size(), 1), skin.object().matrix());
        // The bind pose takes a vertex from mesh space to the bone's space, and the bone's matrix
        // takes it from there to the world.
        for (size_t i = 0; i < std::min(mesh.bindPoses.size(), skin.bones.size()); ++i)
            if (skin.bones[i]) pose[i] = skin.bones[i]->matrix() * mesh.bindPoses[i];
        // Only the last frame counts, scaled in proportion: a weight of 50 with a last frame at
        // 100 adds half of that frame's movement.
        for (int i = 0; i < mesh.blendShapeCount(); ++i)
            if (float weight = skin.blendShapeWeight(i); weight != 0 && !mesh.blendShapes[size_t(i)].frames.empty())
                shapes.emplace_back(&mesh.blendShapes[size_t(i)],
                                    weight / mesh.blendShapes[size_t(i)].frames.back().weight);
    }
    // Blend shapes are defined on the rest pose, so they have to be added before the bones bend
    // the vertex.
    Vector3 place(uint32_t vertex) const {
        Vector3 rest = mesh.vertices[vertex];
        for (auto& [shape, share] : shapes)
            if (auto& moves = shape->frames.back().positions; vertex < moves.size()) rest += moves[vertex] * share;
        return bend(vertex, Vector4(rest, 1));
    }
    // The 0 as fourth component keeps the bones' translation out of a direction. The result isn't
    // of unit length, and the mesh must have normals; placeOn takes care of both.
    Vector3 normal(uint32_t vertex) const { return bend(vertex, Vector4(mesh.normals[vertex], 0)); }

    // The same blend that bend applies, but as a matrix, for callers that need to invert it or
    // move more than one point.
    Matrix matrix(uint32_t vertex) const { // from mesh to world space
        if (!hasBones(vertex)) return pose[0];
        Matrix sum(0);
        eachBone(vertex, [&](const Matrix& bone, float weight) { sum += bone * weight; });
        return sum;
    }

private:
    static std::vector<Matrix>& poses() {
        static thread_local std::vector<Matrix> list; // reused, so that a touch allocates no memory
        return list;
    }
    bool hasBones(uint32_t vertex) const {
        return mesh.bonesPerVertex.size() == mesh.vertices.size() && mesh.bonesPerVertex[vertex] &&
               !mesh.bindPoses.empty();
    }
    template <class Add> void eachBone(uint32_t vertex, const Add& add) const {
        for (uint32_t k = 0; k < mesh.bonesPerVertex[vertex]; ++k) {
            const BoneWeight& weight = mesh.boneWeights[map.firstWeights[vertex] + k];
            // Skips bones without a matrix. A negative index becomes a huge size_t and is skipped
            // as well.
            if (size_t(weight.bone) < pose.size()) add(pose[size_t(weight.bone)], weight.weight);
        }
    }
    Vector3 bend(uint32_t vertex, const Vector4& rest) const {
        if (!hasBones(vertex)) return Vector3(pose[0] * rest);
        Vector4 sum(0);
        // Transforms the vector by each bone and adds up the results, which takes less work than
        // adding whole matrices first.
        eachBone(vertex, [&](const Matrix& bone, float weight) { sum += bone * rest * weight; });
        return Vector3(sum);
    }
};
}

// Returns the corner shares of the triangle's point nearest to `p`. It tests the corners and edges
// in turn, and what remains lies over the inside. For a = (0, 0, 0), b = (1, 0, 0), c = (0, 1, 0)
// and p = (0.5, -1, 0), d1 is 0.5, d3 is -0.5 and vc is -1, so edge ab gives the shares 0.5, 0.5,
// 0.
Vector3 nearestShares(const Vector3& p, const Vector3& a, const Vector3& b, const Vector3& c) {
    Vector3 ab = b - a, ac = c - a, ap = p - a;
    float d1 = dot(ab, ap), d2 = dot(ac, ap);
    if (d1 <= 0 && d2 <= 0) return {1, 0, 0};
    Vector3 bp = p - b;
    float d3 = dot(ab, bp), d4 = dot(ac, bp);
    if (d3 >= 0 && d4 <= d3) return {0, 1, 0};
    float vc = d1 * d4 - d3 * d2;
    if (vc <= 0 && d1 >= 0 && d3 < 0) return {1 - d1 / (d1 - d3), d1 / (d1 - d3), 0}; // if a and b are equal, d3 is 0
    Vector3 cp = p - c;
    float d5 = dot(ab, cp), d6 = dot(ac, cp);
    if (d6 >= 0 && d5 <= d6) return {0, 0, 1};
    float vb = d5 * d2 - d1 * d6;
    if (vb <= 0 && d2 >= 0 && d6 <= 0) return {1 - d2 / (d2 - d6), 0, d2 / (d2 - d6)};
    // The divisor is the squared length of bc. If b and c are equal, one of the cases above has
    // already returned.
    float va = d3 * d6 - d5 * d4, along = (d4 - d3) / ((d4 - d3) + (d5 - d6));
    if (va <= 0 && d4 - d3 >= 0 && d5 - d6 >= 0) return {0, 1 - along, along};
    // va, vb and vc are in proportion to the areas opposite a, b and c, so dividing by their sum
    // gives shares that add up to 1.
    float whole = va + vb + vc;
    if (whole <= 0) return {1, 0, 0}; // a degenerate triangle
    return {va / whole, vb / whole, vc / whole};
}

static SkinPoint placeOn(const DeformedSkin& skin, int triangle, const Vector3& shares) {
    const Mesh& mesh = skin.mesh;
    auto triangles = mesh.triangles();
    // A kept place can outlast its mesh, so an index beyond the current triangles gives an empty
    // result instead of a read past the end.
    if (triangle < 0 || size_t(triangle) * 3 + 2 >= triangles.size()) return {};
    bool hasNormals = mesh.normals.size() == mesh.vertices.size(), hasUv = mesh.uv[0].size() == mesh.vertices.size();
    SkinPoint now{triangle, shares};
    Vector3 corners[3];
    for (int i = 0; i < 3; ++i) {
        uint32_t vertex = triangles[size_t(triangle) * 3 + size_t(i)];
        corners[i] = skin.place(vertex);
        now.point += corners[i] * shares[i];
        if (hasNormals) now.normal += skin.normal(vertex) * shares[i];
        if (hasUv) now.uv += mesh.uv[0][vertex] * shares[i];
    }
    // Blending normals shortens them, hence the normalizing. Without normals, the winding of the
    // bent triangle decides the direction.
    now.normal = normalized(hasNormals ? now.normal : cross(corners[1] - corners[0], corners[2] - corners[0]));
    return now;
}

// Uses only the triangle and shares of `place`; its old point and normal don't matter.
SkinPoint currentPlace(SkinnedMeshRenderer& skin, const SkinPoint& place) {
    if (!skin.sharedMesh || place.triangle < 0) return {};
    return placeOn(DeformedSkin(skin), place.triangle, place.shares);
}

// Blends the matrices of the three corners by their shares. SkinPatch::toRest inverts the result
// to get from the current pose back to the rest pose. Blend shapes aren't part of it. The triangle
// must exist in the mesh: unlike placeOn, this doesn't check it.
Matrix deformationAt(SkinnedMeshRenderer& skin, const SkinPoint& place) {
    DeformedSkin deformed(skin);
    auto triangles = deformed.mesh.triangles();
    Matrix sum(0);
    for (int i = 0; i < 3; ++i)
        sum += deformed.matrix(triangles[size_t(place.triangle) * 3 + size_t(i)]) * place.shares[i];
    return sum;
}

// Gives the matrix from the limb's space to where its visible bone is. Falls back to the limb's
// own matrix if no bone has its name, or if the limb is that bone.
Matrix visibleMatrix(const SkinnedMeshRenderer& skin, const SceneObject& limb) {
    auto own = std::ranges::find_if(skin.bones, [&](auto& bone) { return bone && bone->name() == limb.name(); });
    if (own == skin.bones.end() || own->get() == &limb) return limb.matrix();
    // A character's build scales the bones, but not the limbs.
    return placement((*own)->position(), (*own)->rotation(), limb.worldScale());
}

// A bone that the list doesn't cover counts as included. This lets triangles without an owner take
// part, and an empty list means the whole skin.
static bool isAmong(const std::vector<bool>& mine, int bone) {
    return bone < 0 || size_t(bone) >= mine.size() || mine[size_t(bone)];
}

// Computes a lower bound of each patch's distance from `point`, and returns the nearest patch. A patch lies within the
// box around the positions to which each of its bones alone would move it.
static size_t measureReach(const DeformedSkin& skin, const std::vector<bool>& mine, const Vector3& point,
                           std::vector<float>& reach) {
    const SkinMap& map = skin.map;
    // One scale, from the x axis of pose[0], serves all radii, so the bound relies on bones and
    // axes being scaled alike.
    float scale = length(Vector3(skin.pose[0][0]));
    size_t nearest = 0;
    // Patches without a triangle of the wanted bones keep an infinite distance, so the searches
    // pass over them.
    reach.assign(map.patches.size(), std::numeric_limits<float>::infinity());
    for (size_t i = 0; i < map.patches.size(); ++i) {
        const SkinMap::Patch& patch = map.patches[i];
        auto owners = std::span(map.owners).subspan(patch.firstOwner, patch.ownerCount);
        if (std::ranges::none_of(owners, [&](int bone) { return isAmong(mine, bone); })) continue;
        Vector3 low(1e30f), high(-1e30f);
        // Runs at least once, so that a patch without bones is placed by pose[0].
        for (uint32_t k = 0; k < std::max(patch.boneCount, 1u); ++k) {
            size_t bone = patch.boneCount ? size_t(map.bones[patch.firstBone + k]) : 0;
            const Matrix& m = skin.pose[bone < skin.pose.size() ? bone : 0];
            Vector3 center = Vector3(m[0]) * patch.center.x + Vector3(m[1]) * patch.center.y +
                             Vector3(m[2]) * patch.center.z + Vector3(m[3]);
            low = glm::min(low, center), high = glm::max(high, center);
        }
        // Blended weights that add up to 1 keep the bent centre inside the box, and no vertex is
        // farther from it than the scaled radius. A point 0.30 from the box of a patch with radius
        // 0.05 gets 0.25. Near or inside a patch the value can be negative.
        reach[i] = distance(point, glm::clamp(point, low, high)) - patch.radius * scale;
        if (reach[i] < reach[nearest]) nearest = i;
    }
    return nearest;
}

// `point` is in the limb's space, the result in the world. Returns an empty place if there is no
// mesh or no triangle that belongs to the limb.
SkinPoint nearestSkinPoint(SkinnedMeshRenderer& renderer, SceneObject& limb, const Vector3& point) {
    if (!renderer.sharedMesh || renderer.sharedMesh->vertices.empty()) return {};
    DeformedSkin skin(renderer);
    const SkinMap& map = skin.map;
    const std::vector<bool>& mine = bonesOf(renderer, limb);
    auto isMine = [&](const SkinMap::Triangle& triangle) { return isAmong(mine, triangle.owner); };
    Vector3 wanted = transformPoint(visibleMatrix(renderer, limb), point);

    SkinPoint best;
    best.distance = std::numeric_limits<float>::infinity();
    static thread_local std::vector<Vector3> places;
    static thread_local std::vector<float> reach;
    // Bends each vertex of the patch once, then compares its triangles, which refer to `places` by
    // their small corner indices.
    auto look = [&](const SkinMap::Patch& patch) {
        auto triangles = std::span(map.triangles).subspan(patch.firstTriangle, patch.triangleCount);
        places.clear();
        for (uint32_t vertex : std::span(map.vertices).subspan(patch.firstVertex, patch.vertexCount))
            places.push_back(skin.place(vertex));
        for (const SkinMap::Triangle& triangle : triangles) {
            // Needed even in a patch that was let through, since one patch can hold triangles of
            // several owners.
            if (!isMine(triangle)) continue;
            const Vector3 &a = places[triangle.corners[0]], &b = places[triangle.corners[1]],
                          &c = places[triangle.corners[2]];
            Vector3 shares = nearestShares(wanted, a, b, c);
            float away = distance(a * shares.x + b * shares.y + c * shares.z, wanted);
            if (away < best.distance) best.triangle = int(triangle.number), best.shares = shares, best.distance = away;
        }
    };
    size_t first = measureReach(skin, mine, wanted, reach);
    if (!map.patches.empty()) look(map.patches[first]); // starting with the nearest patch excludes most of the others
    // If the first patch gave 0.01, one whose lower bound is 0.04 can't contain anything nearer
    // and is never bent.
    for (size_t i = 0; i < map.patches.size(); ++i)
        if (i != first && reach[i] < best.distance) look(map.patches[i]);
    if (best.triangle < 0) return {};
    // placeOn returns a new SkinPoint that doesn't know the distance, so it is saved here and put
    // back.
    float away = best.distance;
    best = placeOn(skin, best.triangle, best.shares);
    best.distance = away;
    return best;
}

// Returns whole patches that may reach into the sphere around `point`, which is in world space.
// Some triangles can therefore lie beyond `radius`, and a caller that needs an exact limit has to
// test them. They come in the order of the patches, not of the mesh.
std::vector<SkinTriangle> trianglesNear(SkinnedMeshRenderer& renderer, const Vector3& point, float radius) {
    std::vector<SkinTriangle> found;
    if (!renderer.sharedMesh || renderer.sharedMesh->vertices.empty()) return found;
    DeformedSkin skin(renderer);
    const SkinMap& map = skin.map;
    static thread_local std::vector<float> reach;
    // The empty list of bones lets the triangles of all limbs take part.
    measureReach(skin, {}, point, reach);
    for (size_t i = 0; i < map.patches.size(); ++i) {
        if (reach[i] > radius) continue;
        const SkinMap::Patch& patch = map.patches[i];
        for (auto& triangle : std::span(map.triangles).subspan(patch.firstTriangle, patch.triangleCount)) {
            SkinTriangle& now = found.emplace_back(SkinTriangle{triangle.number, {}});
            for (int k = 0; k < 3; ++k)
                now.corners[k] = skin.place(map.vertices[patch.firstVertex + triangle.corners[k]]);
        }
    }
    return found;
}

}

using namespace engine;
DESCRIBE(engine::SkinPoint, engine::Record) { FIELDS(triangle, shares, point, normal, uv, distance); }
