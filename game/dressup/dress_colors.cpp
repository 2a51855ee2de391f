/*
 * Changes the look of a worn avatar: skin, eyes, lenses, hair, make-up, lashes, tattoos and
 * garment colours. Skin and hair colours go into blocks on the renderers, while eyes, lash colour
 * and tattoos work on the avatar's own material copies, and make-up edits the overlays in the
 * tables. Because a combine puts other materials on the renderers, the chosen colours and the
 * tattoo are kept in members, and ComebineMeshComplete applies them again afterwards. Garment
 * colours take another path: a routine multiplies them into the vertex colours of a copied mesh,
 * spread over several frames.
 */
#include "game/dressup/dress_data.h"
#include "game/dressup/runtime_dress_data_manager.h"
#include "game/dressup/skinned_mesh_combiner.h"

using namespace engine;

// An avatar's colours. Some are drawn into its texture atlas when its meshes are combined again; the others are set on
// materials, and are restored afterwards.
namespace Vestiary {

// Finds the word anywhere in the name, so copies with a suffix still match; null gives false.
static bool isNamed(const Material* material, std::string_view part) {
    return material && material->name.find(part) != std::string::npos;
}

// --- skin and lashes

// There are several renderers named "body" when each item has its own renderer.
template <class Call> void DressData::eachBody(int lod, Call&& call) {
    if (level(lod))
        for (auto& renderer : levels[lod].renderers.value_or(Renderers()))
            if (renderer && renderer->object().name() == "body") call(*renderer);
}

void DressData::SetLODSkinColor(int lod, const Color& color) {
    if (SkinnedMeshRenderer* face = GetRendererByName("face", lod)) {
        // The keyword goes to the shared material, while the colour below goes into this
        // renderer's own block.
        if (Material* skin = face->sharedMaterial()) skin->setKeyword("_EFFECTMASKMAP", true);
        face->writeBlock(0).setColor("_BaseColor", color);
    }
    eachBody(lod, [&](SkinnedMeshRenderer& body) {
        // The return leaves only the lambda: the first matching material of this body is coloured,
        // and eachBody goes on with the next body.
        for (int i = 0; i < int(body.sharedMaterials().size()); ++i)
            if (isNamed(body.sharedMaterial(i), "body")) return body.writeBlock(i).setColor("_BaseColor", color);
    });
}

void DressData::SetSkinColor(const Color& color) {
    SkinnedMeshCombiner& meshes = combiner();
    Color wanted = color; // `color` may refer to skinColor
    if (!meshes.useLOD) SetLODSkinColor(meshes.defaultLOD, wanted);
    for (int l = 0; l < 4 && meshes.useLOD; ++l) SetLODSkinColor(l, wanted);
    skinColor = wanted;
}

void DressData::SetEyeLashColor(const Color& color) {
    eyeLashColor = Color(color);
    for (int l = 0; l < 4; ++l) {
        SkinnedMeshRenderer* face = GetRendererByName("face", l);
        for (int i = 0; face && i < int(face->sharedMaterials().size()); ++i) {
            if (!isNamed(face->sharedMaterial(i), "eyelash")) continue;
            // material() makes a copy, so that other avatars keep their colour.
            face->material(i)->setColor("_BaseColor", eyeLashColor);
            break;
        }
    }
}

// --- eyes

// Changes the avatar's own copy of each eye material. After a combine, the eyes show the original again; unless it
// belongs to other eyes, the new copy continues with the settings of the former one.
template <class Call> void DressData::eachEye(Call&& call) {
    for (int l = 0; l < 4; ++l) {
        SkinnedMeshRenderer* eye = GetRendererByName("eye", l);
        // The shared material is read first, because material() may put a copy in its place; a
        // difference between the two then shows that a new copy was made.
        Keep<Material> shown = eye ? eye->sharedMaterial() : nullptr, own = eye ? eye->material() : nullptr;
        if (!own) continue;
        Level& at = levels[l];
        if (own != shown) {
            // originalEyes and eyes are set in the same pass, so a match means that the former
            // copy exists.
            if (at.originalEyes == shown) own->copyFrom(*at.eyes);
            at.originalEyes = shown;
        }
        at.eyes = own;
    }
    // A level without an eye renderer still gets the call if it has a copy from before, so the
    // setting isn't lost at the next combine.
    for (Level& at : levels)
        if (at.eyes) call(*at.eyes);
}

void DressData::SetEyeColor(const Color& color, const std::string& colorName) {
    eyeColor = Color(color);
    eyeColorName = std::string(colorName);
    // One colour is kept for each property name, so setting a second property doesn't drop the
    // first when the colours are applied again.
    eyeColors[eyeColorName] = eyeColor;
    eachEye([&](Material& eye) { eye.setColor(eyeColorName, eyeColor); });
}

void DressData::SetEyeMap(Texture* texture, const std::string& textureName) {
    firstLenses = nullptr; // the stored lenses don't replace this later choice
    eachEye([&](Material& eye) { eye.setTexture(textureName, texture); });
}
void DressData::setEyes(const std::string& property, float value) {
    eachEye([&](Material& eye) { eye.setFloat(property, value); });
}

void DressData::putOnLenses(OverlayDataAsset& lenses) {
    if (!lenses.material) return;
    auto& channels = lenses.material->channels;
    // Texture k belongs to channel k, and the shorter list sets the end: with 4 channels and 3
    // textures, the last channel keeps its map. A null texture also leaves its map alone.
    for (size_t k = 0; k < std::min(channels.size(), lenses.textureList.size()); ++k)
        if (lenses.textureList[k]) SetEyeMap(lenses.textureList[k], channels[k].materialPropertyName);
}

// Index of the eyes in an avatar's tables.
static constexpr int eyeTable = 18;
static DressSlotDataAsset& itemAt(DressData::Tables& tables, int index) {
    auto* table = index >= 0 && size_t(index) < tables.size() ? &tables[size_t(index)] : nullptr;
    if (!table || table->slotDataAssets.empty() || !table->slotDataAssets.front())
        throw Error("there is no item in table {0}", index);
    return *table->slotDataAssets.front();
}

void DressData::PutOnContacts(OverlayDataAsset* overlayDataAsset, int) {
    if (!overlayDataAsset) return;
    // With eyes on show the lenses change at once; otherwise the first overlay of the eye item is
    // replaced, for a later combine to draw.
    if (IsEyeRendererValid()) return putOnLenses(*overlayDataAsset);
    itemAt(levels[0].tables, eyeTable).overlayList.at(0) = make<OverlayData>(overlayDataAsset);
}

void DressData::ResetContacts() {
    if (eyeTable >= levels[0].tables.size() || levels[0].tables[eyeTable].slotDataAssets.empty()) return;
    // Going back means applying the first overlay of the eye item, as its textures replace those
    // of the lenses.
    if (auto& own = itemAt(levels[0].tables, eyeTable).overlayList.at(0); OverlayData::IsValid(own))
        putOnLenses(*own->asset);
}

// --- hair

void DressData::SetHairColor(const Color& color) {
    SceneObject* point = virtualPointGroup ? virtualPointGroup->FindVirtualPoint("tofa_virtual") : nullptr;
    if (!point) return logError("tofa_virtual is null");
    SceneObject* hair = wornAt(*point);
    if (!hair) return logError("tofa_virtual has no child");
    // Stored only once the hair is found, so a failed call leaves the former colour.
    hairColor = Color(color);
    for (Renderer* renderer : hair->allInChildren<Renderer>(true))
        for (int i = 0; i < int(renderer->sharedMaterials().size()); ++i)
            renderer->writeBlock(i).setColor("_BaseColor", hairColor);
}

// --- make-up

void DressData::paintLevel(int lod, MakeupType type, const Color& color) {
    Level* at = level(lod);
    if (!at || at->makeup.empty()) return;
    auto table = std::find_if(at->makeup.begin(), at->makeup.end(), [&](auto& one) { return one.makeupType == type; });
    // No tables at all is normal and returns above, but a missing kind among existing tables is an
    // error.
    if (table == at->makeup.end()) throw Error("level {0} has no make-up of this kind", lod);
    if (table->overlayList.empty()) return;
    OverlayColorData& colors = *table->overlayList.front()->colorData;
    colors.channelMask.at(0) = color;
    if (type == MakeupType::Blush) colors.channelAdditiveMask.at(0) = color;
}

void DressData::paint(MakeupType type, const Color& color) {
    for (int l = 0; l < 4; ++l) paintLevel(l, type, color);
}

static MakeupOverlayTable& tableAt(DressData::MakeupTables& tables, int typeIndex) {
    if (typeIndex < 0 || size_t(typeIndex) >= tables.size())
        throw Error("there are {0} make-up tables, but no table {1}", tables.size(), typeIndex);
    return tables[size_t(typeIndex)];
}

void DressData::PutOnLODMakeup(int lod, OverlayDataAsset* overlayDataAsset, int typeIndex) {
    Level* at = level(lod);
    if (!overlayDataAsset || !at || at->makeup.empty()) return;
    Overlays& list = tableAt(at->makeup, typeIndex).overlayList;
    // Gives an empty list its first place, which the next line fills; in a longer list only the
    // first overlay is replaced.
    if (list.empty()) list.emplace_back();
    list.front() = make<OverlayData>(overlayDataAsset);
}

void DressData::PutOnMakeup(OverlayDataAsset* overlayDataAsset, int typeIndex) {
    for (int l = 0; l < 4; ++l) PutOnLODMakeup(l, overlayDataAsset, typeIndex);
}

void DressData::PutOffLODFacialPaint(int lod, int typeIndex, int overlayIndex) {
    Level* at = level(lod);
    if (!at || at->makeup.empty()) return;
    Overlays& list = tableAt(at->makeup, typeIndex).overlayList;
    if (overlayIndex < 0) return list.clear();
    if (size_t(overlayIndex) >= list.size())
        throw Error("there are {0} overlays, but no overlay {1}", list.size(), overlayIndex);
    // Later overlays move down by one: after removing 1 from 0, 1, 2, the former 2 has index 1.
    list.erase(list.begin() + overlayIndex);
}

void DressData::PutOffFacialPaint(int typeIndex, int overlayIndex) {
    for (int l = 0; l < 4; ++l) PutOffLODFacialPaint(l, typeIndex, overlayIndex);
}

void DressData::PutOnLODEyeLash(int, OverlayDataAsset* overlayDataAsset, int typeIndex) {
    if (!overlayDataAsset) return;
    DressSlotDataAsset& item = itemAt(levels[0].tables, typeIndex);
    Overlays& list = item.overlayList;
    // Must be asked before the list changes, since the two lists differ afterwards.
    bool isForAll = item.secondaryOverlayList == list; // lower qualities show the same overlays
    auto isLash = [](auto& overlay) {
        return OverlayData::IsValid(overlay) && overlay->asset->name.find("eyelash") != std::string::npos;
    };
    auto found = std::find_if(list.begin(), list.end(), isLash);
    if (found == list.end()) found = list.insert(list.end(), nullptr);
    *found = make<OverlayData>(overlayDataAsset);
    if (isForAll) item.secondaryOverlayList = list;
}

void DressData::PutOnEyeLash(OverlayDataAsset* overlayDataAsset, int typeIndex) {
    for (int l = 0; l < 4; ++l) PutOnLODEyeLash(l, overlayDataAsset, typeIndex);
}

// --- tattoos: the skin's detail texture

template <class Call> void DressData::eachBodyMaterial(int lod, Call&& call) {
    eachBody(lod, [&](SkinnedMeshRenderer& body) {
        // Unlike the skin colour, a tattoo goes to every matching material, through material(),
        // which gives this avatar its own copy.
        for (int i = 0; i < int(body.sharedMaterials().size()); ++i)
            if (isNamed(body.sharedMaterial(i), "body")) call(*body.material(i));
    });
}

void DressData::PutOnTattoo(OverlayDataAsset* overlayDataAsset, int) {
    if (!overlayDataAsset) return;
    wornTattoo = overlayDataAsset;
    for (int l = 0; l < 4; ++l)
        eachBodyMaterial(l, [&](Material& skin) {
            // The rectangle isn't an area here: x and y hold the scale, width and height the
            // offset.
            const Rect& scaleAndOffset = overlayDataAsset->rect;
            skin.setTexture("_DetailBaseMap", overlayDataAsset->textureList.at(0));
            skin.setTextureScale("_DetailBaseMap", {scaleAndOffset.x, scaleAndOffset.y});
            skin.setTextureOffset("_DetailBaseMap", {scaleAndOffset.width, scaleAndOffset.height});
            skin.setKeyword("_DETAIL", true);
        });
}

void DressData::PutOffTattoo(int) {
    wornTattoo = nullptr;
    for (int l = 0; l < 4; ++l)
        eachBodyMaterial(l, [](Material& skin) {
            skin.setTexture("_DetailBaseMap", nullptr);
            skin.setKeyword("_DETAIL", false);
        });
}

// --- after a combine

void DressData::ComebineMeshComplete(int) {
    SetSkinColor(skinColor);
    eyeColors[eyeColorName] = eyeColor;
    eachEye([&](Material& eye) {
        for (auto& [name, color] : eyeColors) eye.setColor(name, color);
    });
    // Comes after the colours, and the member is emptied first because SetEyeMap clears it too;
    // the exchanged value lives until the statement ends.
    if (firstLenses) putOnLenses(*std::exchange(firstLenses, nullptr));
    SetEyeLashColor(eyeLashColor);
    if (wornTattoo) PutOnTattoo(wornTattoo, 0);
}

// --- one colour for each submesh of a garment

void DressData::ApplyColorsToSubMeshes(SkinnedMeshRenderer* renderer, Table* luaTargetColors) {
    if (!renderer || !renderer->sharedMesh) return logError("Apply cloth color failed. Skinned renderer '' is null.");
    std::vector<Color> colors;
    // Lua counts from 1, so entry 1 colours submesh 0.
    for (size_t i = 1; luaTargetColors && i <= luaTargetColors->length(); ++i)
        colors.push_back(TypeOf<Color>::from(luaTargetColors->get(Value(i))));
    // The copy keeps the change away from other renderers of this mesh.
    renderer->sharedMesh = renderer->sharedMesh->copy();
    // This component's own routines would end while the avatar is hidden.
    RuntimeDressDataManager::Instance().start(ColorSubMeshes(renderer->sharedMesh, colors, [this] {
        if (OnApplyColorsToSubMeshesFinished) OnApplyColorsToSubMeshesFinished();
    }));
}

// The arguments are taken by value, because the routine outlives the call that started it and a
// reference could dangle after the first wait.
Routine DressData::ColorSubMeshes(Keep<Mesh> mesh, std::vector<Color> colors, std::function<void()> finished) {
    constexpr size_t batch = 500; // vertices per frame
    if (mesh->colors.empty() || mesh->colors.size() != mesh->vertices.size()) {
        logError("Mesh colors are null or do not match vertex count.");
        co_return;
    }
    std::vector<Color> working = mesh->colors;
    // Spans all submeshes: a vertex that two of them share gets the colour of the first only,
    // instead of being multiplied twice.
    std::vector<bool> isColored(working.size());
    size_t processed = 0;
    for (int part = 0; part < mesh->submeshCount(); ++part) {
        if (size_t(part) >= colors.size())
            throw Error("{0} has {1} submeshes, but there are only {2} colours", mesh->name, mesh->submeshCount(),
                        colors.size());
        Color target = toLinear(colors[size_t(part)]);
        std::vector<bool> isSeen(working.size());
        std::vector<uint32_t> corners = mesh->triangles(part);
        for (uint32_t corner : corners) {
            if (isSeen[corner]) continue;
            isSeen[corner] = true;
            if (!isColored[corner]) {
                Color& c = working[corner];
                // An existing 0.5 and a target of 0.4 give 0.2, so shading in the vertex colours
                // survives the tint.
                c = {c.r * target.r, c.g * target.g, c.b * target.b, c.a * target.a};
                isColored[corner] = true;
            }
            // With 1200 vertices to visit, it shows the work so far and waits after 500 and 1000;
            // the last 200 are written after the loops.
            if (++processed % batch) continue;
            mesh->colors = working;
            co_await nextFrame();
        }
    }
    mesh->colors = working;
    finished();
}

void DressData::PrepareMaterials(SceneObject& goObj) {
    for (Renderer* renderer : goObj.allInChildren<Renderer>(true)) {
        auto materials = renderer->sharedMaterials();
        for (auto& material : materials) {
            // A copy named skin_tmp is skipped by a second call, so materials aren't copied over
            // and over.
            if (!material || isNamed(material, "tmp")) continue;
            std::string name = material->name + "_tmp";
            material = material->copy();
            material->name = name;
        }
        renderer->setSharedMaterials(std::move(materials));
    }
}

}
