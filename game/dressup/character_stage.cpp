/*
 * Places an object on a character's body and arranges a preview stage with a character, a scene
 * and a backdrop. BodyObjectPosition fills its places from a BodyObjectData when it starts and
 * links each back to itself; SetPosition on a place then creates the one shared object and
 * attaches it. The other methods of a place adjust that object and do nothing until it exists.
 * CameraStage registers itself as the instance that BackGroundPicture uses to show itself.
 */
#include "game/dressup/character_stage.h"

#include "engine/physics/collider.h"
#include "game/base/layers.h"
#include "game/scripts/game_utility.h"
#include "game/scripts/scene_object_extension.h"

using namespace engine;

namespace VhTools {

// --- objects on a body

SceneObject* ObjectPosition::placed() const {
    // Null while nothing is created, without an owner, or if the owner allows multiple objects.
    // The methods below depend on this check.
    return bodyObjectPosition && !bodyObjectPosition->multiple ? bodyObjectPosition->_bodyObject.get() : nullptr;
}

void ObjectPosition::SetPosition() {
    if (!bodyObjectPosition || bodyObjectPosition->multiple) return;
    BodyObjectPosition& owner = *bodyObjectPosition;
    // Created on first use and then shared by all places of the owner, so SetPosition on another
    // place moves the same object there.
    if (!owner._bodyObject) {
        if (!owner._object) return logError("BodyObjectPosition._bodyObject is null");
        owner._bodyObject = owner._object->instantiate(owner.world());
        // Needed only once, as the object is reused; it keeps these colliders from touching the
        // body.
        for (Collider* collider : owner._bodyObject->all<Collider>()) collider->setEnabled(false);
    }
    if (!parent) return logError("Parent is null");
    owner._bodyObject->setParent(parent, false);
    // The pose is relative to the parent, so it has to be set after the parent.
    owner._bodyObject->setLocalPose(position, euler(rotation));
    if (type == BodyObjectType::Decal) ChangeMaterial();
    if (type == BodyObjectType::Model) ChangeAnim();
}

void ObjectPosition::ReadPosition() {
    // The reverse of ChangePosition and ChangeRotation: takes over a pose that was changed on the
    // object itself.
    if (SceneObject* item = placed()) position = item->localPosition(), rotation = item->localEulerAngles();
}

void ObjectPosition::SetParent() {
    // The name is updated even if nothing is placed, because onStart finds the parent again by
    // this name.
    name = parent ? parent->name() : "";
    SceneObject* item = placed();
    if (!item) return;
    item->setParent(parent, false);
    item->setLocalPose(position, euler(rotation));
}

void ObjectPosition::ChangePosition() {
    if (SceneObject* item = placed()) item->setLocalPosition(position);
}
void ObjectPosition::ChangeRotation() {
    if (SceneObject* item = placed()) item->setLocalEulerAngles(rotation);
}

void ObjectPosition::ChangeAnim() {
    SceneObject* item = placed();
    if (!item || stateName.empty() || animationName.empty()) return;
    auto* animator = item->get<Animator>();
    if (!animator) return logError("Animator is null");
    // Without a clip or a controller the present animation simply goes on; only a missing animator
    // is reported.
    if (!animationClip || !animator->controller) return;
    // The replacement goes into a new override around the current controller and must be in place
    // before the fade to the state begins.
    auto own = make<OverrideController>(*animator->controller);
    own->set(animationName, animationClip);
    animator->controller = own;
    animator->crossFade(stateName, 0.1f);
}

void ObjectPosition::ChangeMaterial() {
    SceneObject* item = placed();
    auto* projector = item ? item->get<DecalProjector>() : nullptr;
    if (projector && material) projector->material = material;
}

void BodyObjectData::SetDefault() {
    for (ObjectPosition& place : objectPositions) {
        place.type = type, place.stateName = stateName, place.animationName = animationName;
        // Clears the references to objects in a scene. The name stays, and
        // BodyObjectPosition::onStart uses it to find the parent again.
        place.parent = nullptr, place.bodyObjectPosition = nullptr;
    }
}

void BodyObjectPosition::onStart() {
    if (!bodyObjectData) return logError("BodyObjectData is null");
    _object = bodyObjectData->_object;
    multiple = bodyObjectData->multiple;
    objectPositions = bodyObjectData->objectPositions;
    for (ObjectPosition& place : objectPositions) {
        place.type = bodyObjectData->type;
        place.stateName = bodyObjectData->stateName;
        place.animationName = bodyObjectData->animationName;
        // Without this link, placed() returns null and SetPosition does nothing.
        place.bodyObjectPosition = this;
        // A place without a name gets no parent here, and SetPosition logs an error until one is
        // set.
        if (!place.name.empty()) place.parent = HierarchyExtension::FindChildRecursive(object(), place.name);
    }
}

// --- the stage

void BackGroundPicture::SetTexture() const {
    // Has no effect until a CameraStage has started.
    if (CameraStage* stage = CameraStage::instance.get()) stage->SetTexture(*this);
}

void CameraStage::onStart() {
    // If several stages start, the latest one is used.
    instance = Ref<CameraStage>(*this);
    HidePlayerHand();
}

void CameraStage::ResetNPCPosition() {
    if (!previewNPC) return;
    // The character is created once; later calls only put it back in its pose.
    if (!npc) {
        npc = previewNPC->instantiate(world());
        npc->setName("NPC");
    }
    npc->setLocalPose(NPCPosition, euler(NPCRotation));
}

void CameraStage::ShowScene() {
    if (!scene) scene = world().find("scene001");
    if (!scene) throw Error("there is no scene001 to show or hide");
    // Searched only once, since the search takes active objects only: after hiding them, a new
    // search would miss them and they could not be shown again.
    if (sceneObjects.empty()) SearchSceneObjects(*scene);
    for (auto& item : sceneObjects)
        if (item) item->setActive(showScene);
}

void CameraStage::SearchSceneObjects(SceneObject& transform) {
    for (SceneObject* child : transform.children()) {
        // Collects active objects without children or a collider. Objects with children are only
        // searched, even inactive ones, and never switched themselves, so colliders in the scene
        // keep working while it is hidden.
        if (child->isActiveSelf() && child->children().empty() && !child->get<Collider>())
            sceneObjects.push_back(*child);
        else if (!child->children().empty()) SearchSceneObjects(*child);
    }
}

// Changes layers only and deactivates nothing, so the visibility depends on the layers that a
// camera draws. Names that aren't found are skipped.
void CameraStage::HidePlayerHand() {
    for (auto name : {"player01_lefthand_1", "player01_righthand_1", "DebugMenu"})
        if (SceneObject* found = world().find(name); found)
            SceneObjectExtension::SetLayerRecursively(*found, layers::player);
}

void CameraStage::SetTexture(const BackGroundPicture& picture) {
    if (bgMaterail) {
        bgMaterail->setTexture("_BaseMap", picture.texture);
        // Without a picture the backdrop is a green screen.
        bgMaterail->setColor("_BaseColor", picture.texture ? Color{1, 1, 1, 1} : Color{0, 1, 0, 1});
    }
    // The material is already updated at this point, so the picture changes even without a
    // backdrop object to scale and move.
    if (!bg) return;
    bg->setLocalScale({picture.size, 1});
    // The offset shifts the backdrop sideways and up, and `distance` sets its depth in the
    // parent's space.
    bg->setLocalPosition({picture.offset, distance});
}

}

using namespace VhTools;
DESCRIBE_ENUM(VhTools::BodyObjectType, Model, Decal, Prop);
DESCRIBE(VhTools::ObjectPosition, Record) {
    // type, stateName and animationName are not listed, because onStart copies them from the
    // BodyObjectData into each place.
    FIELDS(name, parent, position, rotation, animationClip, material, bodyObjectPosition);
    METHODS(SetPosition, ReadPosition, SetParent, ChangePosition, ChangeRotation, ChangeAnim, ChangeMaterial);
}

DESCRIBE(VhTools::BodyObjectData, StoredAsset) {
    FIELDS(_object, type);
    field<&Self::type>("objectType"); // in content "type" names the class
    FIELDS(multiple, stateName, animationName, objectPositions);
    METHODS(SetDefault);
}

DESCRIBE(VhTools::BodyObjectPosition, Component) {
    FIELDS(_object, bodyObjectData, objectPositions, _bodyObject, multiple, _objects);
}

DESCRIBE(VhTools::BackGroundPicture, Record) {
    FIELDS(texture, size, offset);
    METHODS(SetTexture);
}

DESCRIBE(VhTools::CameraStage, Component) {
    // The created character and the collected scene objects are not listed; ResetNPCPosition and
    // ShowScene build them when needed.
    FIELDS(bgMaterail, bg, distance, scene, showScene, previewNPC, NPCPosition, NPCRotation, backgroundPictures);
    METHODS(ResetNPCPosition, ShowScene, SearchSceneObjects, HidePlayerHand, SetTexture);
}

// The BodyMaker types from here on are described by fields alone, without methods.
DESCRIBE(BodyMaker::BoneSet, Record) {
    FIELDS(bone, moveWeight, rotateWeight, scaleWeight, originPos, originRot, originScale);
}

DESCRIBE(BodyMaker::Controller::LimitComponent, Record) { FIELDS(enable, min, max); }

DESCRIBE(BodyMaker::Controller, Record) {
    FIELDS(boneSets, moveX, moveY, moveZ, rotateX, rotateY, rotateZ, scaleX, scaleY, scaleZ);
}

DESCRIBE(BodyMaker::BodySlider, Record) { FIELDS(key, name, controllers, value, min, max, output); }

DESCRIBE(BodyMaker::SliderGroup, Record) { FIELDS(part, name, foldout, ChangeCount, count, sliders); }

DESCRIBE(BodyMaker::BodyMaker, Component) {
    FIELDS(controllerSettingPath, sliderSettingExcelPath, sliderValueOutputPath, bodys);
}
