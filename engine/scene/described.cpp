#include "engine/scene/template.h"

// The members of objects and components that scripts and content can use.
using namespace engine;

static std::vector<Ref<Component>> refs(const std::vector<Component*>& found) { return {found.begin(), found.end()}; }
static Component* getComponent(SceneObject& o, const Class& type) { return o.get(type); }
static Component* addComponent(SceneObject& o, const Class& type) { return &o.add(type); }
static Component* inChildren(SceneObject& o, const Class& type, bool inactiveToo) {
    return o.inChildren(type, inactiveToo);
}
static Component* inParents(SceneObject& o, const Class& type) { return o.inParents(type); }
static std::vector<Ref<Component>> all(SceneObject& o, const Class& type) { return refs(o.all(type)); }
static std::vector<Ref<Component>> allInChildren(SceneObject& o, const Class& type, bool inactiveToo) {
    return refs(o.allInChildren(type, inactiveToo));
}
static void destroyNow(SceneObject& o) { o.destroyNow(); }
static std::vector<Ref<SceneObject>> children(SceneObject& o) { return {o.children().begin(), o.children().end()}; }

DESCRIBE(engine::SceneObject, engine::Object) {
    property<&Self::name, &Self::setName>("name");
    property<&Self::tag, &Self::setTag>("tag");
    property<&Self::layer, &Self::setLayer>("layer");
    property<&Self::isActiveSelf, &Self::setActive>("active");
    property<&Self::isActive>("activeInTree");
    PROPERTIES(parent, childCount, path);
    property<&Self::position, &Self::setPosition>("position");
    property<&Self::rotation, &Self::setRotation>("rotation");
    property<&Self::eulerAngles, &Self::setEulerAngles>("eulerAngles");
    property<&Self::localPosition, &Self::setLocalPosition>("localPosition");
    property<&Self::localRotation, &Self::setLocalRotation>("localRotation");
    property<&Self::localEulerAngles, &Self::setLocalEulerAngles>("localEulerAngles");
    property<&Self::localScale, &Self::setLocalScale>("localScale");
    PROPERTIES(worldScale);
    property<&Self::forward, &Self::setForward>("forward");
    PROPERTIES(up, right);
    FIELDS(isStatic, survivesScenes);

    method<&Self::setActive>("SetActive");
    method<&Self::setParent>("SetParent").defaults(true);
    method<&Self::siblingIndex>("GetSiblingIndex");
    method<&Self::setSiblingIndex>("SetSiblingIndex");
    method<&Self::child>("Find");
    method<&Self::descendant>("FindDeep");
    method<&Self::childAt>("GetChild");
    method<&Self::root>("Root");
    method<&Self::setLayerOfTree>("SetLayerOfTree");
    method<&Self::isBelow>("IsBelow");
    method<Args<>::of(&Self::destroy)>("Destroy");
    method<&Self::destroyAfter>("Destroy");
    extension<destroyNow>("DestroyNow");
    extension<getComponent>("GetComponent");
    extension<addComponent>("AddComponent");
    extension<inChildren>("GetComponentInChildren").defaults(false);
    extension<inParents>("GetComponentInParent");
    extension<all>("GetComponents");
    extension<allInChildren>("GetComponentsInChildren").defaults(false);
    extension<children>("GetChildren");
    method<&Self::lookAt>("LookAt").defaults(Vector3(0, 1, 0));
    method<&Self::turn>("Rotate").defaults(false);
    method<&Self::turnAround>("RotateAround");
    method<&Self::move>("Translate").defaults(false);
    method<&Self::toWorld>("TransformPoint");
    method<&Self::toLocal>("InverseTransformPoint");
    method<&Self::directionToWorld>("TransformDirection");
    method<&Self::directionToLocal>("InverseTransformDirection");
}

DESCRIBE(engine::Component, engine::Object) {
    PROPERTIES(object);
    property<&Self::isEnabled, &Self::setEnabled>("enabled").isStored = false;
    property<&Self::isActive>("isActiveAndEnabled");
    method<&Self::start>("StartRoutine");
    method<&Self::stopRoutines>("StopRoutines");
}
