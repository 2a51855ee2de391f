#include "engine/scene/object.h"

#include "engine/scene/lists.h"
#include "engine/scene/prebuilt_objects.h"

#include <algorithm>
#include <cmath>

namespace engine {

SceneObject::SceneObject(World& world, std::string name) : theWorld(world), theName(std::move(name)) {}
SceneObject::~SceneObject() = default;

void SceneObject::setName(std::string name) {
    theWorld.index(*this, false);
    theName = std::move(name);
    theWorld.index(*this, true);
}
void SceneObject::setTag(std::string tag) {
    theWorld.index(*this, false);
    theTag = tag.empty() ? "Untagged" : std::move(tag);
    theWorld.index(*this, true);
}
void SceneObject::setLayer(int layer) {
    if (layer < 0 || layer > 31) throw Error("a layer is a number from 0 to 31, not {0}", layer);
    theLayer = layer;
    if (watched) listAsMoved();
}
void SceneObject::setLayerOfTree(int layer) {
    visit([&](SceneObject& object) { object.setLayer(layer); });
}

// --- the tree

SceneObject& SceneObject::root() {
    SceneObject* object = this;
    while (object->theParent) object = object->theParent;
    return *object;
}
SceneObject* SceneObject::child(std::string_view path) const {
    size_t slash = path.find('/');
    std::string_view name = path.substr(0, slash);
    for (SceneObject* c : theChildren) {
        if (c->theName != name) continue;
        if (slash == std::string_view::npos) return c;
        if (SceneObject* found = c->child(path.substr(slash + 1))) return found;
    }
    return nullptr;
}

SceneObject* SceneObject::descendant(std::string_view name) const {
    for (SceneObject* c : theChildren) {
        if (c->theName == name) return c;
        if (SceneObject* found = c->descendant(name)) return found;
    }
    return nullptr;
}
int SceneObject::childCount() const {
    return int(std::count_if(theChildren.begin(), theChildren.end(), [](SceneObject* c) { return !c->ending; }));
}
bool SceneObject::isBelow(const SceneObject& other) const {
    for (const SceneObject* o = this; o; o = o->theParent)
        if (o == &other) return true;
    return false;
}
std::string SceneObject::path() const { return theParent ? theParent->path() + "/" + theName : theName; }

void SceneObject::forgetChild(SceneObject& child) { eraseFromBack(theChildren, &child); }

void SceneObject::notifyTreeChange() {
    visit([](SceneObject& object) {
        for (size_t i = 0; i < object.theComponents.size(); ++i) {
            Component& c = *object.theComponents[i];
            if (c.overrides(Callbacks::Tree) && c.created) guarded("a change of the tree", [&] { c.onTreeChange(); });
        }
    });
}
void SceneObject::notifySizeChange() {
    for (size_t i = 0; i < theComponents.size(); ++i) {
        Component& c = *theComponents[i];
        if (c.overrides(Callbacks::Size) && c.created) guarded("a change of size", [&] { c.onSizeChange(); });
    }
}

void SceneObject::setParent(SceneObject* parent, bool keepWorldPose) {
    if (parent == theParent || !isAlive()) return; // a destroyed object stays out of the tree
    if (parent && parent->isBelow(*this)) throw Error("{0} cannot be moved below itself", theName);
    if (parent && !parent->isAlive()) throw Error("{0} cannot be moved below a destroyed object", theName);
    Vector3 position = this->position(), size = worldScale();
    Quaternion rotation = this->rotation();
    if (watchedBelow && theParent) theParent->countWatched(-watchedBelow);
    if (theParent) theParent->forgetChild(*this);
    else std::erase(theWorld.theRoots, this);
    theParent = parent;
    if (parent) parent->theChildren.push_back(this);
    else theWorld.theRoots.push_back(this);
    if (watchedBelow && theParent) theParent->countWatched(watchedBelow);
    if (keepWorldPose) {
        if (parent) {
            Vector3 above = parent->worldScale();
            for (int i = 0; i < 3; ++i)
                if (std::abs(above[i]) > 1e-9f && isFinite(size[i] / above[i])) scale[i] = size[i] / above[i];
        } else {
            scale = size;
        }
        place(position, rotation, false);
    }
    dirty = false; // otherwise `touch` would skip everything below
    touch(true);
    updateActive();
    notifyTreeChange();
}

int SceneObject::siblingIndex() const {
    auto& siblings = theParent ? theParent->theChildren : theWorld.theRoots;
    return int(std::find(siblings.begin(), siblings.end(), this) - siblings.begin());
}
void SceneObject::setSiblingIndex(int index) {
    if (!isAlive() || index == siblingIndex()) return;
    auto& siblings = theParent ? theParent->theChildren : theWorld.theRoots;
    std::erase(siblings, this);
    siblings.insert(siblings.begin() + std::clamp(index, 0, int(siblings.size())), this);
    notifyTreeChange();
}

void SceneObject::setActive(bool active) {
    if (activeSelf == active) return;
    activeSelf = active;
    updateActive();
}

void SceneObject::updateActive() {
    bool now = activeSelf && (!theParent || theParent->activeInTree);
    if (now == activeInTree || building) return;
    // Set all flags before the first callback, so that callbacks see the new state everywhere.
    std::vector<Ref<Component>> changed;
    auto spread = [&](auto& self, SceneObject& object) -> void {
        object.activeInTree = now;
        for (Component* c : object.theComponents) changed.push_back(c);
        for (SceneObject* c : object.theChildren)
            if (c->activeSelf && c->activeInTree != now) self(self, *c);
    };
    spread(spread, *this);
    for (auto& ref : changed) {
        Component* c = ref.get();
        if (!c || c->object().activeInTree != now) continue;
        if (now) {
            c->owner->activate(*c);
        } else {
            // Stops the routines that `c` has started. Those that `c` defines, but another component has started,
            // continue.
            if (c->hasRoutines) c->stopRoutines();
            theWorld.disable(*c);
        }
    }
}

// Creates and enables a component if its object is active.
void SceneObject::activate(Component& c) {
    if (!activeInTree || c.dead) return;
    Ref<Component> alive(c);
    if (!c.created) {
        c.created = true;
        guarded("the creation of a " + classOf(c).name, [&] { c.onCreate(); });
    }
    if (!alive || !c.enabledFlag || c.running || !activeInTree) return;
    c.running = true;
    guarded("switching on a " + classOf(c).name, [&] { c.onEnable(); });
    if (!alive || !c.running) return;
    if (!c.started) theWorld.toStart.push_back(&c);
    else if (!c.listed) theWorld.addToPhases(c);
}

bool SceneObject::isBeingDestroyed() const {
    for (const SceneObject* o = this; o; o = o->theParent)
        if (o->ending) return true;
    return false;
}
void SceneObject::destroy() {
    if (ending || !isAlive()) return;
    ending = true;
    theWorld.endingObjects.push_back(this);
}
void SceneObject::destroyAfter(float seconds) {
    if (seconds <= 0) return destroy();
    theWorld.endingLater.emplace_back(theWorld.clock.time + seconds, this);
}
void SceneObject::destroyNow() { theWorld.destroy(*this); }

// --- components

Component& SceneObject::add(const Class& type, const std::function<void(Component&)>& configure) {
    if (!isAlive()) throw Error("{0} is destroyed, so no {1} can be added", theName, type.name);
    if (!type.isComponent || !type.create) throw Error("{0} is no component that can be added", type.name);
    auto* c = static_cast<Component*>(type.create());
    c->owner = this;
    c->callbacks = type.callbacks;
    c->rank = theWorld.rankOf(type);
    PrebuiltObjects* prebuilt = PrebuiltObjects::current;
    c->serial = ++(prebuilt ? prebuilt->componentCount : theWorld.lastSerial);
    c->life()->description = &type;
    theComponents.push_back(c);
    for (const Class* base : type.lineage)
        if (!prebuilt) theWorld.byClass[base].push_back(c);
    if (configure) configure(*c);
    if (!building) activate(*c);
    return *c;
}

Component* SceneObject::get(const Class& type) const {
    for (Component* c : theComponents)
        if (!c->dead && classOf(*c).isA(type)) return c;
    return nullptr;
}
Component* SceneObject::inChildren(const Class& type, bool inactiveToo) const {
    if (!inactiveToo && !activeInTree) return nullptr;
    if (Component* found = get(type)) return found;
    for (SceneObject* c : theChildren)
        if (Component* found = c->inChildren(type, inactiveToo)) return found;
    return nullptr;
}
Component* SceneObject::inParents(const Class& type) const {
    for (const SceneObject* o = this; o; o = o->theParent)
        if (Component* found = o->get(type)) return found;
    return nullptr;
}
std::vector<Component*> SceneObject::all(const Class& type) const {
    std::vector<Component*> found;
    for (Component* c : theComponents)
        if (!c->dead && classOf(*c).isA(type)) found.push_back(c);
    return found;
}
std::vector<Component*> SceneObject::allInChildren(const Class& type, bool inactiveToo) const {
    std::vector<Component*> found;
    auto look = [&](auto& self, const SceneObject& object) -> void {
        if (!inactiveToo && !object.activeInTree) return;
        for (Component* c : object.theComponents)
            if (!c->dead && classOf(*c).isA(type)) found.push_back(c);
        for (SceneObject* c : object.theChildren) self(self, *c);
    };
    look(look, *this);
    return found;
}
void SceneObject::destroy(Component& c) {
    if (c.ending || c.dead) return;
    c.ending = true;
    c.world().endingComponents.push_back(&c);
}
void SceneObject::destroyNow(Component& c) { c.world().destroy(c); }

// --- transform

static void checkFinite(bool fine, const SceneObject& object) {
    if (!fine) throw Error("the position, rotation and scale of {0} must be finite", object.name());
}

const Matrix& SceneObject::matrix() const {
    if (dirty) {
        worldMatrix = placement(localPose.position, localPose.rotation, scale);
        if (theParent) {
            const Matrix& above = theParent->matrix();
            worldMatrix = above * worldMatrix;
            // If the parents' scales make the result not finite, use the parent's matrix.
            if (!isFinite(Vector3(worldMatrix[0] + worldMatrix[1] + worldMatrix[2] + worldMatrix[3])))
                worldMatrix = above;
        }
        dirty = false;
    }
    return worldMatrix;
}

Matrix SceneObject::inverseMatrix() const {
    const Matrix& m = matrix();
    if (std::abs(glm::determinant(glm::mat3(m))) > 1e-20f) return glm::inverse(m);
    // An axis with a scale of 0 has no inverse; the coordinates along it become 0.
    Vector3 factors(0);
    for (int axis = 0; axis < 3; ++axis)
        if (std::abs(scale[axis]) > 1e-9f) factors[axis] = 1 / scale[axis];
    Quaternion back = inverse(localPose.rotation);
    Matrix own = placement(Vector3(0), noRotation, factors) * placement(back * -localPose.position, back, Vector3(1));
    return theParent ? own * theParent->inverseMatrix() : own;
}
Vector3 SceneObject::toLocal(const Vector3& point) const { return transformPoint(inverseMatrix(), point); }
Vector3 SceneObject::position() const { return theParent ? Vector3(matrix()[3]) : localPose.position; }
Quaternion SceneObject::rotation() const {
    if (!theParent) return localPose.rotation;
    Quaternion turn = localPose.rotation;
    for (const SceneObject* o = theParent; o; o = o->theParent) turn = o->localPose.rotation * turn;
    return normalized(turn); // normalizing once is enough, because all factors are normalized
}
Vector3 SceneObject::worldScale() const {
    if (!theParent) return scale;
    glm::mat3 m = glm::mat3_cast(inverse(rotation())) * glm::mat3(matrix());
    return {m[0][0], m[1][1], m[2][2]};
}

// Marks the world transforms of this object and all below it as changed. If `written`, physics also moves their bodies.
void SceneObject::touch(bool written) {
    if (dirty && !(written && watchedBelow)) return;
    dirty = true;
    ++version;
    if (written && watched) listAsMoved();
    for (SceneObject* c : theChildren) c->touch(written);
}

// Changes nothing and returns false if the local position would not be finite.
bool SceneObject::place(const Vector3& position, const Quaternion& rotation, bool written) {
    Vector3 local = theParent ? theParent->toLocal(position) : position;
    if (!isFinite(local)) return false;
    localPose = {local, normalized(theParent ? inverse(theParent->rotation()) * rotation : rotation)};
    touch(written);
    return true;
}
void SceneObject::setPosition(const Vector3& position) {
    Vector3 local = theParent ? theParent->toLocal(position) : position;
    checkFinite(isFinite(position) && isFinite(local), *this);
    localPose.position = local;
    touch(true);
}
void SceneObject::setRotation(const Quaternion& rotation) {
    checkFinite(isFinite(rotation), *this);
    localPose.rotation = theParent ? normalized(inverse(theParent->rotation()) * rotation) : normalized(rotation);
    touch(true);
}
void SceneObject::setPose(const Vector3& position, const Quaternion& rotation) {
    checkFinite(isFinite(position) && isFinite(rotation), *this);
    checkFinite(place(position, rotation, true), *this);
}
void SceneObject::setLocalPosition(const Vector3& position) {
    checkFinite(isFinite(position), *this);
    localPose.position = position;
    touch(true);
}
void SceneObject::setLocalRotation(const Quaternion& rotation) {
    checkFinite(isFinite(rotation), *this);
    localPose.rotation = normalized(rotation);
    touch(true);
}
void SceneObject::setLocalPose(const Vector3& position, const Quaternion& rotation) {
    checkFinite(isFinite(position) && isFinite(rotation), *this);
    localPose = {position, normalized(rotation)};
    touch(true);
}
void SceneObject::setLocalScale(const Vector3& size) {
    checkFinite(isFinite(size), *this);
    scale = size;
    touch(true);
}
void SceneObject::showAt(const Vector3& position, const Quaternion& rotation) {
    if (isFinite(position) && isFinite(rotation)) place(position, rotation, false);
}

void SceneObject::setForward(const Vector3& direction) {
    if (!isZero(direction)) setRotation(lookRotation(direction));
}
void SceneObject::lookAt(const Vector3& point, const Vector3& upwards) {
    Vector3 direction = point - position();
    if (!isZero(direction)) setRotation(lookRotation(direction, upwards));
}
void SceneObject::turn(const Vector3& degrees, bool inWorld) {
    setRotation(inWorld ? euler(degrees) * rotation() : rotation() * euler(degrees));
}
void SceneObject::turnAround(const Vector3& point, const Vector3& axis, float degrees) {
    Quaternion by = angleAxis(degrees, axis);
    setPose(point + by * (position() - point), by * rotation());
}
void SceneObject::move(const Vector3& by, bool inWorld) { setPosition(position() + (inWorld ? by : rotation() * by)); }

void SceneObject::countWatched(int change) {
    for (SceneObject* o = this; o; o = o->theParent) o->watchedBelow += change;
}
void SceneObject::watchTransform(bool watch) {
    if (watched == watch) return;
    watched = watch;
    countWatched(watch ? 1 : -1);
    if (watch) listAsMoved();
}
void SceneObject::listAsMoved() {
    if (listedAsMoved) return;
    listedAsMoved = true;
    theWorld.moved.push_back(this);
}

}
