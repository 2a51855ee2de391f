#include "engine/models/model.h"

#include "engine/content/preload.h"
#include "engine/graphics/skin_point.h"
#include "engine/reflect/describe.h"
#include "engine/scene/lists.h"

#include <algorithm>
#include <deque>
#include <set>

namespace engine {

// glTF is right-handed, so x is mirrored.
static Vector3 mirrored(const float* v) { return {-v[0], v[1], v[2]}; }
static Quaternion turned(const float* q) { return {q[3], q[0], -q[1], -q[2]}; }

size_t Model::find(const char* kind, const std::string& part) const {
    if (part.empty()) return 0;
    if (double number;
        part[0] == ':' && parseNumber(part.substr(1), number) && number >= 0 && number < double(file.count(kind)))
        return size_t(number);
    std::vector<std::string> names;
    for (size_t i = 0; i < file.count(kind); ++i) {
        names.push_back(file.item(kind, i).value("name", std::string()));
        if (names.back() == part) return i;
    }
    std::string near = nearestNames(part, names);
    if (near.empty() && names.size() <= 10)
        for (auto& name : names) near += (near.empty() ? "" : " or ") + name;
    file.fail(format("there is no {0} among its {1}{2}", part, kind, near.empty() ? "" : ", but " + near));
}

// Hands out a part that was created in advance, but only once: later requests create their own.
template <class T> static Keep<T> takeFrom(std::vector<Keep<T>>& made, size_t number) {
    return number < made.size() ? std::exchange(made[number], nullptr) : nullptr;
}

// --- meshes

static std::vector<Vector3> points(const Gltf& file, size_t accessor) {
    auto numbers = file.floats(accessor, 3);
    std::vector<Vector3> list(numbers.size() / 3);
    for (size_t i = 0; i < list.size(); ++i) list[i] = mirrored(&numbers[i * 3]);
    return list;
}

namespace {
struct MeshParts {
    std::vector<Vector3> vertices, normals;
    std::vector<Vector4> tangents;
    std::vector<Color> colors;
    std::array<std::vector<Vector2>, 8> uv;
    std::vector<FourBones> bones;
    struct Shape {
        std::vector<Vector3> positions, normals;
    };
    std::vector<Shape> shapes;
    std::vector<std::pair<Topology, std::vector<uint32_t>>> submeshes;

    // Cuts or fills the lists to the same length, because one primitive may have data that another one lacks.
    template <class T> void append(std::vector<T>& list, std::vector<T> more, size_t first, size_t count) {
        if (more.empty()) {
            if (!list.empty()) list.resize(first + count);
            return;
        }
        list.resize(first);
        more.resize(count);
        list.insert(list.end(), more.begin(), more.end());
    }
    void read(const Gltf& file, const Json& primitive);
    void readTargets(const Gltf& file, const Json& primitive, size_t first, size_t count);
};
}

// Converts strips and fans to single triangles, and reverses the winding.
static std::vector<uint32_t> separateTriangles(std::vector<uint32_t> from, int mode) {
    if (mode == 4) {
        from.resize(from.size() / 3 * 3);
    } else {
        std::vector<uint32_t> all;
        for (size_t i = 2; i < from.size(); ++i) {
            size_t odd = i & 1;
            if (mode == 5) all.insert(all.end(), {from[i - 2 + odd], from[i - 1 - odd], from[i]});
            else all.insert(all.end(), {from[0], from[i - 1], from[i]});
        }
        from = std::move(all);
    }
    for (size_t i = 0; i < from.size(); i += 3) std::swap(from[i + 1], from[i + 2]);
    return from;
}

// Returns the four largest weights of each vertex, or nothing for a mesh without bones.
static std::vector<FourBones> readBones(const Gltf& file, const Json& attributes, size_t count) {
    std::vector<std::vector<BoneWeight>> all(count);
    int sets = 0;
    for (;; ++sets) {
        auto jointData = Gltf::index(attributes, ("JOINTS_" + std::to_string(sets)).c_str()),
             weightData = Gltf::index(attributes, ("WEIGHTS_" + std::to_string(sets)).c_str());
        if (!jointData || !weightData) break;
        auto joints = file.integers(*jointData, 4);
        auto weights = file.floats(*weightData, 4);
        if (joints.size() != weights.size()) file.fail("a mesh has more joints than weights, or fewer");
        for (size_t i = 0; i < std::min(joints.size(), count * 4); ++i) {
            if (joints[i] > 65535) file.fail("a mesh uses a joint that does not exist");
            if (weights[i] > 0) all[i / 4].push_back({int(joints[i]), weights[i]});
        }
    }
    if (!sets) return {};
    std::vector<FourBones> largest(count);
    for (size_t i = 0; i < count; ++i) {
        auto& list = all[i];
        std::stable_sort(list.begin(), list.end(), [](auto& a, auto& b) { return a.weight > b.weight; });
        list.resize(std::min<size_t>(list.size(), 4));
        float sum = 0;
        for (auto& one : list) sum += one.weight;
        for (size_t k = 0; k < list.size(); ++k)
            largest[i].bones[k] = list[k].bone, largest[i].weights[k] = list[k].weight / sum;
    }
    return largest;
}

void MeshParts::read(const Gltf& file, const Json& primitive) {
    const Json& attributes = primitive.at("attributes");
    auto accessor = [&](const std::string& name) { return Gltf::index(attributes, name.c_str()); };
    if (!accessor("POSITION")) file.fail("a mesh has no positions");
    size_t first = vertices.size();
    auto places = points(file, *accessor("POSITION"));
    size_t count = places.size();
    vertices.insert(vertices.end(), places.begin(), places.end());
    append(normals, accessor("NORMAL") ? points(file, *accessor("NORMAL")) : std::vector<Vector3>(), first, count);

    std::vector<Vector4> along;
    if (auto from = accessor("TANGENT")) {
        auto numbers = file.floats(*from, 4);
        for (size_t i = 0; i < numbers.size(); i += 4) along.emplace_back(mirrored(&numbers[i]), -numbers[i + 3]);
    }
    append(tangents, std::move(along), first, count);
    for (size_t set = 0; set < uv.size(); ++set) {
        std::vector<Vector2> list;
        if (auto from = accessor("TEXCOORD_" + std::to_string(set))) {
            auto numbers = file.floats(*from, 2);
            for (size_t i = 0; i < numbers.size(); i += 2) list.emplace_back(numbers[i], 1 - numbers[i + 1]);
        }
        append(uv[set], std::move(list), first, count);
    }
    if (auto from = accessor("COLOR_0")) {
        size_t width = file.item("accessors", *from).value("type", std::string()) == "VEC3" ? 3 : 4;
        auto numbers = file.floats(*from, width);
        std::vector<Color> list;
        for (size_t i = 0; i < numbers.size(); i += width)
            list.push_back({numbers[i], numbers[i + 1], numbers[i + 2], width == 4 ? numbers[i + 3] : 1});
        if (colors.empty()) colors.assign(first, Color{1, 1, 1, 1});
        append(colors, std::move(list), first, count);
    } else if (!colors.empty()) {
        colors.resize(first + count, Color{1, 1, 1, 1});
    }
    append(bones, readBones(file, attributes, count), first, count);
    readTargets(file, primitive, first, count);

    std::vector<uint32_t> indices;
    if (auto from = Gltf::index(primitive, "indices")) indices = file.integers(*from, 1);
    else
        for (size_t i = 0; i < count; ++i) indices.push_back(uint32_t(i));
    for (uint32_t& index : indices) {
        if (index >= count) file.fail(format("a mesh uses vertex {0} of {1}", index, count));
        index += uint32_t(first);
    }
    int mode = primitive.value("mode", 4);
    if (mode == 0) submeshes.emplace_back(Topology::Points, std::move(indices));
    else if (mode == 1) submeshes.emplace_back(Topology::Lines, std::move(indices));
    else if (mode >= 4 && mode <= 6)
        submeshes.emplace_back(Topology::Triangles, separateTriangles(std::move(indices), mode));
    else file.fail(format("its drawing mode {0} isn't supported", mode));
}

void MeshParts::readTargets(const Gltf& file, const Json& primitive, size_t first, size_t count) {
    auto targets = primitive.find("targets");
    if (targets != primitive.end() && targets->size() > shapes.size()) shapes.resize(targets->size());
    for (size_t i = 0; i < shapes.size(); ++i) {
        std::vector<Vector3> positions, normals;
        if (targets != primitive.end() && i < targets->size()) {
            if (auto from = Gltf::index((*targets)[i], "POSITION")) positions = points(file, *from);
            if (auto from = Gltf::index((*targets)[i], "NORMAL")) normals = points(file, *from);
        }
        append(shapes[i].positions, std::move(positions), first, count);
        append(shapes[i].normals, std::move(normals), first, count);
    }
}

static std::optional<size_t> firstSkin(const Gltf& file, size_t mesh) {
    for (size_t i = 0; i < file.count("nodes"); ++i)
        if (const Json& node = file.item("nodes", i); Gltf::index(node, "mesh") == mesh && node.contains("skin"))
            return Gltf::index(node, "skin");
    return {};
}

static std::string shapeName(const Json& mesh, size_t number) {
    static const Json::json_pointer place("/extras/targetNames");
    if (mesh.contains(place))
        if (const Json& names = mesh[place]; number < names.size() && names[number].is_string())
            return names[number].get<std::string>();
    return "shape" + std::to_string(number);
}

static std::vector<Matrix> readBindPoses(const Gltf& file, const Json& skin) {
    size_t joints = skin.at("joints").size();
    std::vector<Matrix> poses(joints, Matrix(1));
    auto matrices = Gltf::index(skin, "inverseBindMatrices");
    if (!matrices) return poses;
    auto numbers = file.floats(*matrices, 16);
    if (numbers.size() < joints * 16) file.fail("a skin lacks bind poses");
    for (size_t joint = 0; joint < joints; ++joint)
        for (int k = 0; k < 16; ++k) {
            bool flips = (k / 4 == 0) != (k % 4 == 0);
            poses[joint][k / 4][k % 4] = flips ? -numbers[joint * 16 + size_t(k)] : numbers[joint * 16 + size_t(k)];
        }
    return poses;
}

Keep<Mesh> Model::mesh(const std::string& part) const {
    size_t colon = part.starts_with(':') ? part.find(':', 1) : std::string::npos;
    size_t number = find("meshes", part.substr(0, colon));
    if (auto ready = colon == std::string::npos ? takeFrom(made.meshes, number) : nullptr) {
        if (made.skins[number]) keepMap(*ready, std::exchange(made.skins[number], nullptr));
        return ready;
    }
    auto skinIndex = colon == std::string::npos ? firstSkin(file, number) : find("skins", part.substr(colon));
    const Json& from = file.item("meshes", number);
    MeshParts parts;
    for (const Json& primitive : from.at("primitives")) parts.read(file, primitive);
    auto mesh = make<Mesh>();
    mesh->name = from.value("name", std::string());
    size_t count = parts.vertices.size();
    mesh->vertices = std::move(parts.vertices);
    mesh->colors = std::move(parts.colors);
    for (size_t i = 0; i < parts.uv.size(); ++i) mesh->uv[i] = std::move(parts.uv[i]);
    mesh->setSubmeshCount(int(parts.submeshes.size()));
    for (size_t i = 0; i < parts.submeshes.size(); ++i)
        mesh->setIndices(parts.submeshes[i].second, parts.submeshes[i].first, int(i));
    if (std::find(parts.normals.begin(), parts.normals.end(), Vector3(0)) != parts.normals.end() ||
        parts.normals.empty()) {
        mesh->recalculateNormals(); // for vertices without a normal
        auto& made = mesh->normals.write();
        for (size_t i = 0; i < parts.normals.size(); ++i)
            if (parts.normals[i] != Vector3(0)) made[i] = parts.normals[i];
    } else {
        mesh->normals = std::move(parts.normals);
    }
    if (!parts.tangents.empty()) mesh->tangents = std::move(parts.tangents);

    if (!parts.bones.empty() && skinIndex) {
        std::vector<Matrix> poses = readBindPoses(file, file.item("skins", *skinIndex));
        for (auto& bones : parts.bones)
            for (int bone : bones.bones)
                if (size_t(bone) >= poses.size()) file.fail("a mesh uses a joint that does not exist");
        mesh->setFourBones(parts.bones);
        mesh->bindPoses = std::move(poses);
    }
    for (size_t i = 0; i < parts.shapes.size(); ++i) {
        auto& shape = parts.shapes[i];
        shape.positions.resize(count);
        mesh->addBlendShapeFrame(shapeName(from, i), 100, std::move(shape.positions), std::move(shape.normals));
    }
    mesh->recalculateBounds();
    return mesh;
}

// --- materials and textures

static std::string addressOf(const Gltf& file, size_t index) { return file.name + "#:" + std::to_string(index); }

Keep<Texture> Model::texture(const std::string& part) const {
    size_t number = find("images", part);
    if (auto ready = takeFrom(made.textures, number)) return ready;
    return Texture::decode(file.picture(number), file.item("images", number).value("name", std::string()));
}

// True if a material uses the image as colours. Some files use the same image for colours and for data.
static bool isColour(const Gltf& file, size_t image) {
    auto shows = [&](const Json& at, const char* name) {
        auto info = at.find(name);
        return info != at.end() &&
               Gltf::index(file.item("textures", Gltf::index(*info, "index").value_or(0)), "source") == image;
    };
    for (const Json& material : file.list("materials"))
        if (shows(material, "emissiveTexture") ||
            shows(material.value("pbrMetallicRoughness", Json::object()), "baseColorTexture"))
            return true;
    return false;
}

static constexpr float clearness = 0.8f; // fraction of the background's light that passes through clear glass

Keep<Material> Model::material(const std::string& part) const {
    const Json& from = file.item("materials", find("materials", part));
    const Json extensions = from.value("extensions", Json::object());
    bool isUnlit = extensions.contains("KHR_materials_unlit");
    auto material = Material::of(isUnlit ? "Unlit" : "Lit");
    material->name = from.value("name", std::string());
    const Json surface = from.value("pbrMetallicRoughness", Json::object());
    auto color = [&](const Json& at, const char* name, std::vector<float> usual) {
        auto numbers = at.value(name, usual);
        numbers.resize(4, 1);
        return toGamma({numbers[0], numbers[1], numbers[2], numbers[3]});
    };
    auto picture = [&](const Json& at, const char* name, const char* property, bool isData) {
        auto info = at.find(name);
        if (info == at.end()) return;
        const Json& entry = file.item("textures", Gltf::index(*info, "index").value_or(0));
        auto source = Gltf::index(entry, "source");
        if (!source) return;
        auto texture = content().load<Texture>(addressOf(file, *source));
        if (isData && isColour(file, *source)) texture = texture->copy();
        if (isData) texture->setLinear(true);
        if (auto sampler = Gltf::index(entry, "sampler")) {
            const Json& how = file.item("samplers", *sampler);
            auto wrap = [&](const char* axis) {
                int kind = how.value(axis, 10497);
                return kind == 33071 ? WrapMode::Clamp : kind == 33648 ? WrapMode::Mirror : WrapMode::Repeat;
            };
            texture->wrapU = wrap("wrapS"), texture->wrapV = wrap("wrapT");
            if (how.value("magFilter", 9729) == 9728) texture->filter = FilterMode::Point;
        }
        if (int set = info->value("texCoord", 0); set == 1 && !isUnlit)
            material->setFloat(std::string(property) + "Uv", 1);
        else if (set != 0)
            logWarning("{0}: the {1} of {2} uses texture coordinates {3}, which aren't supported", file.name, name,
                       material->name, set);
        const Json more = info->value("extensions", Json::object()).value("KHR_texture_transform", Json());
        if (more.is_object()) {
            auto scale = more.value("scale", std::vector<float>{1, 1}),
                 offset = more.value("offset", std::vector<float>{0, 0});
            // A material has a single scale and offset for all its textures.
            if (scale.size() == 2 && offset.size() == 2)
                material->setVector("_BaseMap_ST", {scale[0], scale[1], offset[0], 1 - scale[1] - offset[1]});
        }
        material->setTexture(property, texture);
    };
    material->setColor("_BaseColor", color(surface, "baseColorFactor", {1, 1, 1, 1}));
    material->setFloat("_Metallic", surface.value("metallicFactor", 1.0f));
    material->setFloat("_Smoothness", 1 - surface.value("roughnessFactor", 1.0f));
    float strength =
        extensions.value("KHR_materials_emissive_strength", Json::object()).value("emissiveStrength", 1.0f);
    auto glow = from.value("emissiveFactor", std::vector<float>{0, 0, 0});
    for (float& part : glow) part *= strength;
    material->setColor("_EmissionColor", color({{"glow", glow}}, "glow", {0, 0, 0}));
    picture(surface, "baseColorTexture", "_BaseMap", false);
    picture(surface, "metallicRoughnessTexture", "_MetallicRoughnessMap", true);
    picture(from, "normalTexture", "_BumpMap", true);
    picture(from, "occlusionTexture", "_OcclusionMap", true);
    picture(from, "emissiveTexture", "_EmissionMap", false);
    if (from.contains("occlusionTexture"))
        material->setFloat("_OcclusionStrength", from["occlusionTexture"].value("strength", 1.0f));
    if (from.contains("normalTexture")) material->setFloat("_BumpScale", from["normalTexture"].value("scale", 1.0f));
    if (from.value("doubleSided", false)) material->setFloat("_Cull", 0);
    std::string alpha = from.value("alphaMode", std::string("OPAQUE"));
    if (alpha == "MASK") {
        material->setFloat("_AlphaClip", 1);
        material->setFloat("_Cutoff", from.value("alphaCutoff", 0.5f));
    } else if (alpha == "BLEND") {
        material->setFloat("_Surface", 1);
    }
    float transmission =
        extensions.value("KHR_materials_transmission", Json::object()).value("transmissionFactor", 0.0f);
    if (transmission > 0) { // modelling programs export glass as an opaque material that transmits light
        Color glass = material->getColor("_BaseColor");
        glass.a *= 1 - clearness * std::min(transmission, 1.0f);
        material->setColor("_BaseColor", glass);
        material->setFloat("_Surface", 1);
    }
    return material;
}

// --- the tree

struct Model::Tree {
    const Gltf& file;
    std::vector<size_t> parents;
    std::vector<std::string> names;
    static constexpr size_t none = size_t(-1);

    explicit Tree(const Gltf& file) : file(file), parents(file.count("nodes"), none) {
        for (size_t i = 0; i < parents.size(); ++i)
            for (size_t child : children(i)) {
                if (child >= parents.size() || parents[child] != none) file.fail("its nodes don't form a tree");
                parents[child] = i;
            }
        for (size_t i = 0; i < parents.size(); ++i) {
            size_t steps = 0;
            for (size_t at = i; at != none; at = parents[at])
                if (++steps > 200) file.fail("its nodes are nested too deep");
            std::string name = replaceAll(file.item("nodes", i).value("name", std::string()), "/", "_");
            names.push_back(name.empty() || name == "." || name == ".." ? "node" + std::to_string(i) : name);
        }
        // Clips and skins refer to nodes by name, so it has to be unique among siblings.
        std::set<std::pair<size_t, std::string>> taken;
        for (size_t i = 0; i < parents.size(); ++i)
            for (std::string first = names[i]; !taken.emplace(parents[i], names[i]).second;)
                names[i] = first + "_" + std::to_string(i);
    }
    std::vector<size_t> children(size_t node) const {
        return file.item("nodes", node).value("children", std::vector<size_t>());
    }
    std::vector<size_t> roots() const {
        size_t scene = Gltf::index(file.json, "scene").value_or(0);
        if (file.count("scenes")) return file.item("scenes", scene).value("nodes", std::vector<size_t>());
        std::vector<size_t> list;
        for (size_t i = 0; i < parents.size(); ++i)
            if (parents[i] == none) list.push_back(i);
        return list;
    }
    // The path from one object to another, as in content: "../Spine/Head".
    std::string path(size_t from, size_t to) const {
        std::vector<size_t> above;
        for (size_t at = from; at != none; at = parents[at]) above.push_back(at);
        std::string down;
        size_t at = to;
        for (; at != none; at = parents[at]) {
            if (std::find(above.begin(), above.end(), at) != above.end()) break;
            down = names[at] + (down.empty() ? "" : "/") + down;
        }
        std::string up;
        size_t steps = size_t(std::find(above.begin(), above.end(), at) - above.begin());
        for (size_t i = 0; i < steps; ++i) up += i ? "/.." : "..";
        if (up.empty()) return down.empty() ? "." : down;
        return down.empty() ? up : up + "/" + down;
    }

    Json build(size_t node) const;
    void addTransform(const Json& from, Json& to) const;
    Json renderer(size_t node, size_t mesh) const;
    Bounds bounds(size_t mesh) const;
    Json collider(size_t mesh) const;
    Json levels(size_t node) const;
};

void Model::Tree::addTransform(const Json& from, Json& to) const {
    std::vector<float> position = from.value("translation", std::vector<float>{0, 0, 0});
    std::vector<float> rotation = from.value("rotation", std::vector<float>{0, 0, 0, 1});
    std::vector<float> scale = from.value("scale", std::vector<float>{1, 1, 1});
    if (auto m = from.value("matrix", std::vector<float>()); m.size() == 16) {
        glm::mat3 turn(m[0], m[1], m[2], m[4], m[5], m[6], m[8], m[9], m[10]);
        position = {m[12], m[13], m[14]};
        for (int i = 0; i < 3; ++i) {
            scale[size_t(i)] = glm::length(turn[i]) * (i == 0 && glm::determinant(turn) < 0 ? -1.0f : 1.0f);
            if (scale[size_t(i)] != 0) turn[i] /= scale[size_t(i)];
        }
        Quaternion q = glm::quat_cast(turn);
        rotation = {q.x, q.y, q.z, q.w};
    }
    if (position.size() != 3 || rotation.size() != 4 || scale.size() != 3)
        file.fail("a node's translation, rotation and scale need 3, 4 and 3 numbers");
    Vector3 at = mirrored(position.data());
    Quaternion turn = turned(rotation.data());
    to["position"] = {at.x, at.y, at.z};
    to["rotation"] = {turn.x, turn.y, turn.z, turn.w};
    if (scale != std::vector<float>{1, 1, 1}) to["scale"] = scale;
}

Json Model::Tree::renderer(size_t node, size_t mesh) const {
    const Json& from = file.item("nodes", node);
    Json materials = Json::array();
    for (const Json& primitive : file.item("meshes", mesh).at("primitives")) {
        auto material = Gltf::index(primitive, "material");
        materials.push_back(material ? Json{{"asset", addressOf(file, *material)}} : Json());
    }
    Json made = {{"type", "engine.MeshRenderer"}, {"sharedMaterials", materials}};
    bool hasShapes = file.item("meshes", mesh).at("primitives").at(0).contains("targets");
    if (!from.contains("skin") && !hasShapes) return made;
    made["type"] = "engine.SkinnedMeshRenderer";
    made["sharedMesh"] = {{"asset", addressOf(file, mesh)}};
    auto weights = from.value("weights", file.item("meshes", mesh).value("weights", std::vector<float>()));
    for (float& weight : weights) weight *= 100;
    if (!weights.empty()) made["blendShapeWeights"] = weights;
    if (auto skin = Gltf::index(from, "skin")) {
        if (skin != firstSkin(file, mesh))
            made["sharedMesh"]["asset"] = addressOf(file, mesh) + ":" + std::to_string(*skin);
        Json bones = Json::array();
        for (size_t joint : file.item("skins", *skin).at("joints").get<std::vector<size_t>>()) {
            if (joint >= parents.size()) file.fail("a skin has a joint that doesn't exist");
            bones.push_back({{"ref", path(node, joint)}});
        }
        if (!bones.empty()) made["rootBone"] = bones[0];
        made["bones"] = std::move(bones);
    }
    return made;
}

Bounds Model::Tree::bounds(size_t mesh) const {
    Bounds bounds;
    bool isFirst = true;
    for (const Json& primitive : file.item("meshes", mesh).at("primitives"))
        for (const Vector3& point : points(file, Gltf::index(primitive.at("attributes"), "POSITION").value_or(0))) {
            if (std::exchange(isFirst, false)) bounds = {point, Vector3(0)};
            bounds.include(point);
        }
    return bounds;
}

// Blender adds a number to the names of copies: "tent_collider.001".
static bool isColliderName(std::string_view name) {
    size_t end = name.find_last_not_of("0123456789");
    if (end != name.npos && end + 1 < name.size() && name[end] == '.') name = name.substr(0, end);
    return name.ends_with("_collider");
}

// Creates a box collider around the mesh. Our modelling scripts align such meshes with the node's axes.
Json Model::Tree::collider(size_t mesh) const {
    auto [center, extents] = bounds(mesh);
    Vector3 size = extents * 2.0f;
    return {
        {"type", "engine.BoxCollider"}, {"center", {center.x, center.y, center.z}}, {"size", {size.x, size.y, size.z}}};
}

Json Model::Tree::levels(size_t node) const {
    Json list = Json::array();
    for (int level = 1;; ++level) {
        auto found = std::find(names.begin(), names.end(), names[node] + "_LOD" + std::to_string(level));
        if (found == names.end()) break;
        if (list.empty()) list.push_back({{"renderers", {{{"ref", "."}}}}});
        list.push_back({{"renderers", {{{"ref", path(node, size_t(found - names.begin()))}}}}});
    }
    float height = 0.5f; // fraction of the screen, halved for each further level; the last level is always shown
    for (size_t i = 0; i + 1 < list.size(); ++i, height /= 2) list[i]["screenRelativeTransitionHeight"] = height;
    return list;
}

Json Model::Tree::build(size_t node) const {
    const Json& from = file.item("nodes", node);
    Json made = {{"name", names[node]}};
    addTransform(from, made);
    Json components = Json::array();
    if (auto mesh = Gltf::index(from, "mesh")) {
        bool isCollider = isColliderName(names[node]);
        if (isCollider && Class::find("engine.BoxCollider")) components.push_back(collider(*mesh));
        if (!isCollider) {
            Json shown = renderer(node, *mesh);
            if (!shown.contains("sharedMesh"))
                components.push_back(
                    {{"type", "engine.MeshFilter"}, {"sharedMesh", {{"asset", addressOf(file, *mesh)}}}});
            components.push_back(std::move(shown));
            if (Json list = levels(node); !list.empty()) {
                auto [center, extents] = bounds(*mesh);
                components.push_back({{"type", "engine.LodGroup"},
                                      {"levels", std::move(list)},
                                      {"size", 2 * std::max({extents.x, extents.y, extents.z})},
                                      {"localReferencePoint", {center.x, center.y, center.z}}});
            }
        }
    }
    if (!components.empty()) made["components"] = std::move(components);
    for (size_t child : children(node)) made["children"].push_back(build(child));
    return made;
}

Keep<Template> Model::tree(const std::string& part) const {
    size_t node = part.empty() ? 0 : find("nodes", part);
    if (part.empty() && made.whole) return made.whole;
    if (auto ready = made.trees.find(node); !part.empty() && ready != made.trees.end() && ready->second)
        return ready->second;
    Tree tree(file);
    std::vector<size_t> roots = part.empty() ? tree.roots() : std::vector{node};
    for (size_t root : roots)
        if (root >= tree.parents.size()) file.fail("its scene has a node that doesn't exist");
    std::string stem = std::filesystem::path(file.name).stem().string();
    if (roots.size() == 1) return Template::of(tree.build(roots[0]), stem);
    Json all = {{"name", stem}, {"children", Json::array()}};
    for (size_t root : roots) all["children"].push_back(tree.build(root));
    return Template::of(std::move(all), stem);
}

// --- clips

// glTF doesn't say which clips loop, but those that do usually end as they began.
static bool endsAsItBegan(const Clip& clip) {
    bool moves = false;
    for (const Channel& channel : clip.channels) {
        Vector4 first = channel.at(0), last = channel.at(clip.length);
        if (channel.kind == Channel::Kind::Rotation && glm::dot(first, last) < 0) last = -last;
        if (glm::distance(first, last) > 1e-3f) return false;
        moves |= channel.times.size() > 1;
    }
    return moves;
}

Keep<Clip> Model::clip(const std::string& part) const {
    size_t number = find("animations", part);
    if (auto ready = takeFrom(made.clips, number)) return ready;
    const Json& from = file.item("animations", number);
    Tree tree(file);
    std::vector<size_t> roots = tree.roots();
    auto clip = make<Clip>();
    clip->name = from.value("name", std::string());
    for (const Json& channel : from.at("channels")) {
        const Json& target = channel.at("target");
        auto node = Gltf::index(target, "node");
        if (!node) continue;
        if (*node >= tree.parents.size()) file.fail("a clip moves a node that doesn't exist");
        const Json& samplers = from.at("samplers");
        const Json& sampler = samplers.at(Gltf::index(channel, "sampler").value_or(0));
        Channel made;
        bool ownRoot = roots.size() == 1; // the root node is the template's own object
        if (!ownRoot) made.path = tree.names[*node];
        else if (*node != roots[0]) made.path = tree.path(roots[0], *node);
        if (!ownRoot)
            for (size_t at = tree.parents[*node]; at != Tree::none; at = tree.parents[at])
                made.path = tree.names[at] + "/" + made.path;
        std::string between = sampler.value("interpolation", std::string("LINEAR"));
        made.between = between == "STEP"          ? Channel::Between::Step
                       : between == "CUBICSPLINE" ? Channel::Between::Smooth
                                                  : Channel::Between::Linear;
        made.times = file.floats(Gltf::index(sampler, "input").value_or(0), 1);
        size_t output = Gltf::index(sampler, "output").value_or(0);
        std::string kind = target.value("path", std::string());
        if (!made.times.empty()) clip->length = std::max(clip->length, made.times.back());

        if (kind == "weights") {
            auto all = file.floats(output, 1);
            auto mesh = Gltf::index(file.item("nodes", *node), "mesh");
            if (!mesh || made.times.empty()) continue;
            size_t keys = made.times.size() * (made.between == Channel::Between::Smooth ? 3 : 1),
                   shapes = all.size() / keys;
            for (size_t shape = 0; shape < shapes; ++shape) {
                Channel one = made;
                one.kind = Channel::Kind::BlendShape;
                one.field = shapeName(file.item("meshes", *mesh), shape);
                for (size_t key = 0; key < keys; ++key) one.values.push_back(all[key * shapes + shape]);
                clip->channels.push_back(std::move(one));
            }
            continue;
        }
        made.kind = kind == "rotation" ? Channel::Kind::Rotation
                    : kind == "scale"  ? Channel::Kind::Scale
                                       : Channel::Kind::Position;
        size_t width = made.kind == Channel::Kind::Rotation ? 4 : 3;
        made.values = file.floats(output, width);
        for (size_t i = 0; i < made.values.size(); i += width) {
            if (made.kind == Channel::Kind::Position) made.values[i] = -made.values[i];
            if (made.kind == Channel::Kind::Rotation)
                made.values[i + 1] = -made.values[i + 1], made.values[i + 2] = -made.values[i + 2];
        }
        clip->channels.push_back(std::move(made));
    }
    clip->check();
    // A clip that ends as it began loops, unless its extras say otherwise, as for the press of a button.
    clip->loops = from.value("extras", Json::object()).value("loops", endsAsItBegan(*clip));
    return clip;
}

// --- creating all parts in advance

void Model::makeParts() {
    Made all;
    for (size_t i = 0; i < file.count("meshes"); ++i) {
        all.meshes.push_back(mesh(":" + std::to_string(i)));
        all.skins.push_back(all.meshes.back()->bindPoses.empty() ? nullptr : indexSkin(*all.meshes.back()));
    }
    for (size_t i = 0; i < file.count("images"); ++i) all.textures.push_back(texture(":" + std::to_string(i)));
    for (size_t i = 0; i < file.count("animations"); ++i) all.clips.push_back(clip(":" + std::to_string(i)));
    all.whole = tree("");
    for (size_t node : Tree(file).roots()) all.trees[node] = tree(":" + std::to_string(node));
    made = std::move(all);
}

// --- loading

// Keeps the last few models, because their parts are usually requested one after another.
static Keep<Model> openModel(const std::string& address) {
    static auto& recent = *new std::deque<Keep<Model>>;
    auto model = content().load<Model>(address);
    addOnce(recent, model);
    if (recent.size() > 4) recent.pop_front();
    return model;
}

template <auto part> static Keep<Asset> loadPart(const AssetFile& file) {
    try {
        return ((*openModel(file.address)).*part)(file.part);
    } catch (const Json::exception& error) {
        throw Error("{0}: {1}", file.address, reasonOf(error));
    }
}

static const std::vector<std::string> endings{".glb", ".gltf"};
static AssetReader treeReader(classOf<Template>, endings, loadPart<&Model::tree>, true);
static AssetReader readsMeshes(classOf<Mesh>, endings, loadPart<&Model::mesh>, true);
static AssetReader readsMaterials(classOf<Material>, endings, loadPart<&Model::material>, true);
static AssetReader readsTextures(classOf<Texture>, endings, loadPart<&Model::texture>, true);
static AssetReader readsClips(classOf<Clip>, endings, loadPart<&Model::clip>, true);
static AssetReader readsModels(classOf<Model>, endings, [](const AssetFile& file) -> Keep<Asset> {
    return make<Model>(file.bytes, file.address);
});
static PreloadReader modelReader(
    {".glb"},
    [](const AssetFile& file) -> Keep<Asset> {
        auto model = make<Model>(file.bytes, file.address);
        model->makeParts();
        return model;
    },
    PreloadReader::Shared);

}

DESCRIBE(engine::Model, engine::Asset) {}
