#pragma once

#include "engine/content/content.h"
#include "engine/graphics/renderer.h"
#include "engine/scene/singleton_component.h"
#include "engine/scene/template.h"
#include "game/scripts/script_events.h"

enum class EquipPart { Eye, Face, Hair, Pant, Shoes, Top, Eyebrow, Eyelash, Hand, Neck };

struct Elements {
    engine::Keep<engine::Template> gameObject;
    std::string sourcePath;
};
// The choices for one part of an avatar.
class AvatarTable : public engine::StoredAsset {
public:
    std::vector<Elements> resList;
};
class DressScheme : public engine::StoredAsset {
public:
    engine::Keep<AvatarTable> eyesTable, facesTable, hairsTable, pantsTable, shoesTable, topsTable, eyebrowTable,
        eyelashTable, handTable, neckTable;
    AvatarTable* tableOf(EquipPart part) const;
};

// Combines an avatar's ten parts, each chosen from a table, into one mesh without an atlas.
class Dress : public engine::Component {
public:
    static inline engine::SingletonComponent<Dress> Instance;
    engine::Ref<engine::SceneObject> maleSkeleton; // gets the renderer of the combined mesh
    engine::Keep<DressScheme> maleAvatarTable;

    template <EquipPart part> int index() const { return chosen[int(part)]; }
    void Init();
    void ChangeIndex(EquipPart parttype, int index);
    void InitDressIdx(Dress& dress);
    void ReCalculateBounds();
    void GenrateCombine();
    void OnMirrorChange(bool mirror); // turns clipping at a mirror's plane on or off

    void onCreate() override;
    void onEnable() override;
    void onFrame() override;
    void onDestroy() override { events.stop(); }

private:
    struct Outfit {
        std::vector<engine::Mesh::Part> entries;
        std::vector<engine::Keep<engine::Material>> materials;
        std::vector<engine::Ref<engine::SceneObject>> bones;
    };
    Outfit collect() const;
    void ChangeEquipCombine(engine::Template& resgo, Outfit& outfit) const;
    engine::Routine Rebuild();

    engine::Ref<engine::SceneObject> avatar;
    engine::Keep<DressScheme> scheme;
    int chosen[10] = {};
    bool isInitialized = false, isMirrored = false;
    bool isOutdated = false; // true: the mesh doesn't show all choices yet
    engine::RoutineHandle rebuilding;
    ScriptEvents events;
};
