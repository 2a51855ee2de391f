/*
 * Builds one skinned mesh on an avatar's skeleton from the parts chosen in the tables of a scheme.
 * The first frame calls Init, which picks the skeleton and asks for a build; ChangeIndex asks for
 * one too. GenrateCombine only marks the mesh as outdated and starts the Rebuild routine, which
 * gathers meshes, materials and bones through collect and ChangeEquipCombine and then swaps the
 * renderer. The mark is cleared at the end, so a build that was interrupted is started again by
 * onEnable.
 */
#include "game/dressup/dress.h"

using namespace engine;

// The array follows the order of EquipPart, so Top, with the value 5, finds topsTable; both must
// be changed together. A value outside the array, even a negative one, which the cast makes huge,
// gives null.
AvatarTable* DressScheme::tableOf(EquipPart part) const {
    const Keep<AvatarTable>* all[] = {&eyesTable, &facesTable,   &hairsTable,   &pantsTable, &shoesTable,
                                      &topsTable, &eyebrowTable, &eyelashTable, &handTable,  &neckTable};
    return size_t(part) < std::size(all) ? all[int(part)]->get() : nullptr;
}

void Dress::onCreate() {
    Instance = Ref<Dress>(*this); // replaces an earlier instance
    events.on(*this, 5001, [this](bool mirror) { OnMirrorChange(mirror); });
}

// Makes the changes that were chosen while the avatar was inactive, or that its deactivation has interrupted.
void Dress::onEnable() {
    if (isOutdated) GenrateCombine();
}

void Dress::onFrame() {
    events.listen();
    if (!isInitialized) Init();
}

void Dress::Init() {
    avatar = maleSkeleton;
    isInitialized = true;
    GenrateCombine();
    // The plane counts as set if any of its four numbers differs from 0: (0, 0, 0, 2) passes
    // through the test of w.
    OnMirrorChange(!isZero(Vector3(Shader::globals().getVector("_ClipPlane"))) ||
                   Shader::globals().getVector("_ClipPlane").w != 0);
}

void Dress::ChangeIndex(EquipPart parttype, int index) {
    if (int(parttype) < 0 || parttype > EquipPart::Hand || chosen[int(parttype)] == index) return;
    chosen[int(parttype)] = index;
    GenrateCombine();
}

// Copies the choices only; they show after the next GenrateCombine.
void Dress::InitDressIdx(Dress& dress) { std::copy(std::begin(dress.chosen), std::end(dress.chosen), chosen); }

void Dress::ReCalculateBounds() {
    auto* renderer = avatar ? avatar->get<SkinnedMeshRenderer>() : nullptr;
    if (renderer && renderer->sharedMesh) renderer->sharedMesh->recalculateBounds();
}

void Dress::OnMirrorChange(bool mirror) {
    // Kept even if there is no renderer yet, because Rebuild passes it on again.
    isMirrored = mirror;
    auto* renderer = object().get<SkinnedMeshRenderer>();
    if (!renderer) return;
    for (auto& material : renderer->materials())
        if (material) material->setKeyword("_CLIP_PLANE_ON", mirror);
}

// --- combining the mesh

// Further changes are included in a rebuild that is already waiting.
void Dress::GenrateCombine() {
    isOutdated = true;
    if (!object().isActive() || (rebuilding && rebuilding->isRunning())) return;
    rebuilding = start(Rebuild());
}

Routine Dress::Rebuild() {
    scheme = maleAvatarTable;
    if (!avatar || !scheme) co_return;
    if (avatar->get<SkinnedMeshRenderer>()) co_await nextFrame(); // includes further changes of this frame
    // The avatar may have been destroyed during the wait.
    if (!avatar) co_return;
    Outfit outfit = collect(); // may throw; the old renderer is then still intact
    if (auto* old = avatar->get<SkinnedMeshRenderer>()) SceneObject::destroyNow(*old);
    auto& renderer = avatar->add<SkinnedMeshRenderer>();
    auto mesh = make<Mesh>();
    mesh->combine(outfit.entries, false, false);
    mesh->bounds = {{0, 0.97f, -0.016f}, {0.621f, 1, 0.2f}};
    renderer.sharedMesh = mesh;
    renderer.bones = outfit.bones;
    renderer.rootBone = avatar;
    renderer.setSharedMaterials(outfit.materials);
    // Nothing waits between collect() and this line, so no choice made meanwhile can be missed.
    isOutdated = false;
    OnMirrorChange(isMirrored);
}

Dress::Outfit Dress::collect() const {
    Outfit outfit;
    using enum EquipPart;
    for (EquipPart part : {Eye, Eyebrow, Eyelash, Face, Hair, Neck, Top, Hand, Pant, Shoes}) {
        AvatarTable* table = scheme->tableOf(part);
        // A negative choice becomes a huge number, so the range test below skips that part.
        size_t index = size_t(chosen[int(part)]);
        if (table && index < table->resList.size() && table->resList[index].gameObject)
            ChangeEquipCombine(*table->resList[index].gameObject, outfit);
    }
    return outfit;
}

void Dress::ChangeEquipCombine(Template& resgo, Outfit& outfit) const {
    std::unordered_map<std::string, Ref<SceneObject>> bones; // the first bone of each name
    avatar->visit([&](SceneObject& at) {
        if (at.isActive()) bones.emplace(at.name(), at);
    });
    // Its destructor removes the copy on every way out, including an exception.
    struct Temporary {
        SceneObject& root;
        ~Temporary() { root.destroyNow(); }
    } temporary{World::current().create("Aside")};
    temporary.root.setActive(false); // inactive, because the copy is only inspected
    SceneObject& copy = resgo.instantiate(World::current(), &temporary.root);
    // The copy hangs below an inactive root, so whether a renderer is shown has to be judged from
    // each object's own flag, walking up until the root is reached.
    auto isShown = [&](SceneObject* at) {
        while (at != &temporary.root && at->isActiveSelf()) at = at->parent();
        return at == &temporary.root;
    };
    auto boneOf = [&](const Ref<SceneObject>& bone) {
        auto found = bone ? bones.find(bone->name()) : bones.end();
        return found != bones.end() ? found->second : Ref<SceneObject>();
    };
    for (auto* renderer : copy.allInChildren<SkinnedMeshRenderer>(true)) {
        if (!isShown(&renderer->object()) || !renderer->isEnabled() || !renderer->sharedMesh) continue;
        auto materials = renderer->materials();
        outfit.materials.insert(outfit.materials.end(), materials.begin(), materials.end());
        Ref<SceneObject> rootBone = boneOf(renderer->rootBone);
        for (int part = 0; part < renderer->sharedMesh->submeshCount(); ++part) {
            outfit.entries.push_back({renderer->sharedMesh, part, renderer->object().matrix()});
            for (auto& bone :
                 renderer->bones) { // all bones again, because Mesh::combine adds all bind poses for each submesh
                Ref<SceneObject> own = boneOf(bone);
                // A bone the avatar lacks is replaced, not left out, to keep bones and bind poses
                // in step: first by the renderer's root bone, then by the avatar. A mesh with 2
                // submeshes and 30 bones adds 60 entries.
                outfit.bones.push_back(own ? own : rootBone ? rootBone : avatar);
            }
        }
    }
}

DESCRIBE_ENUM(EquipPart, Eye, Face, Hair, Pant, Shoes, Top, Eyebrow, Eyelash, Hand, Neck);
DESCRIBE(Elements, Record) { FIELDS(gameObject, sourcePath); }

DESCRIBE(AvatarTable, StoredAsset) { field<&Self::resList>("resList"); }
DESCRIBE(DressScheme, StoredAsset) {
    FIELDS(eyesTable, facesTable, hairsTable, pantsTable, shoesTable, topsTable, eyebrowTable, eyelashTable, handTable,
           neckTable);
}

DESCRIBE(Dress, Component) {
    FIELDS(Instance, maleSkeleton, maleAvatarTable);
    using enum EquipPart;
    property<&Self::index<Eye>>("EyesIdx");
    property<&Self::index<Face>>("FaceIdx");
    property<&Self::index<Hair>>("HairIdx");
    property<&Self::index<Pant>>("PantIdx");
    property<&Self::index<Shoes>>("ShoesIdx");
    property<&Self::index<Top>>("TopIdx");
    property<&Self::index<Eyebrow>>("EyebrowIdx");
    property<&Self::index<Eyelash>>("EyelashIdx");
    property<&Self::index<Hand>>("HandIdx");
    property<&Self::index<Neck>>("NeckIdx");
    METHODS(Init, ChangeIndex, InitDressIdx, ReCalculateBounds, GenrateCombine);
}
