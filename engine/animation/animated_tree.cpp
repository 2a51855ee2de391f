#include "engine/animation/animated_tree.h"

#include "engine/animation/numbers.h"
#include "engine/scene/lists.h"
#include "engine/scene/template.h"

#include <algorithm>
#include <cmath>

namespace engine {

static Vector4 asVector(const Quaternion& q) { return {q.x, q.y, q.z, q.w}; }
static Quaternion asRotation(const Vector4& v) { return normalized(Quaternion(v.w, v.x, v.y, v.z)); }

// Finds an object by its path, or by the last name in it, because the clip may come from a file with another hierarchy.
SceneObject* AnimatedTree::find(const std::string& path) const {
    if (path.empty()) return root;
    if (SceneObject* found = root->child(path)) return found;
    std::string_view last = std::string_view(path).substr(path.rfind('/') + 1);
    return last == root->name() ? root.get() : root->descendant(last);
}

int AnimatedTree::partFor(const Channel& channel) {
    Part part;
    part.kind = channel.kind == Channel::Kind::Angles ? Channel::Kind::Rotation : channel.kind;
    part.object = find(channel.path);
    if (!part.object) return -1;
    std::string name = format("{0} {1} {2} {3}", uintptr_t(part.object.identityOrNull()), int(part.kind),
                              channel.component, channel.field);
    if (auto known = byName.find(name); known != byName.end() && parts[size_t(known->second)].object)
        return known->second;

    if (part.kind == Channel::Kind::Field) {
        const Class* type = channel.component.empty() ? &classOf<SceneObject>() : Class::find(channel.component);
        if (!type) return -1;
        part.component = type->isComponent ? static_cast<Object*>(part.object->get(*type)) : part.object.get();
        part.field = type->field(channel.field);
        if (!part.component || !part.field || !part.field->canWrite || !numberCount(part.field->type->kind)) return -1;
    } else if (part.kind == Channel::Kind::BlendShape) {
        // This folder doesn't depend on engine/graphics, so it uses the renderer through its class description.
        const Class* type = Class::find("engine.SkinnedMeshRenderer");
        Component* face = type ? part.object->get(*type) : nullptr;
        Object* mesh = face ? readMember(*face, "sharedMesh").object() : nullptr;
        Value shape(channel.field);
        part.shape = mesh ? int(callMember(*mesh, "GetBlendShapeIndex", {&shape, 1}).whole()) : -1;
        if (part.shape < 0) return -1;
        part.component = face;
    }
    part.initial = part.pose = read(part); // a layer above the first may be the only one that animates it
    parts.push_back(std::move(part));
    return byName[name] = int(parts.size()) - 1;
}

const AnimatedTree::Bound& AnimatedTree::bind(const Clip& clip) {
    Bound& known = bound[&clip];
    if (known.clip && known.parts.size() == clip.channels.size()) return known;
    known = {const_cast<Clip*>(&clip), {}};
    for (const Channel& channel : clip.channels) known.parts.push_back(partFor(channel));
    return known;
}

void AnimatedTree::add(const Clip& clip, float time, float weight) {
    if (!(weight > 0) || !root) return;
    const Bound& known = bind(clip);
    for (size_t i = 0; i < clip.channels.size(); ++i) {
        if (known.parts[i] < 0) continue;
        Part& part = parts[size_t(known.parts[i])];
        Vector4 value = clip.channels[i].at(time);
        if (clip.channels[i].kind == Channel::Kind::Angles) value = asVector(euler(Vector3(value)));
        if (part.kind == Channel::Kind::Rotation && glm::dot(value, part.weight > 0 ? part.sum : part.initial) < 0)
            value = -value;
        part.sum += value * weight;
        part.weight += weight;
    }
}

const std::vector<char>& AnimatedTree::allowed(int layer, const std::vector<std::string>& mask) {
    if (masks.size() <= size_t(layer)) masks.resize(size_t(layer) + 1);
    auto& list = masks[size_t(layer)];
    if (list.size() == parts.size()) return list;
    std::vector<SceneObject*> tops;
    for (auto& path : mask)
        if (SceneObject* top = find(path)) tops.push_back(top);
    for (size_t i = list.size(); i < parts.size(); ++i)
        list.push_back(mask.empty() || std::any_of(tops.begin(), tops.end(), [&](auto* top) {
                           return parts[i].object && parts[i].object->isBelow(*top);
                       }));
    return list;
}

void AnimatedTree::finishLayer(int layer, float weight, const std::vector<std::string>& mask) {
    if (!root) return;
    auto& may = allowed(layer, mask);
    for (size_t i = 0; i < parts.size(); ++i) {
        Part& part = parts[i];
        float share = may[i] ? std::min(part.weight, 1.0f) : 0;
        if (layer == 0) part.pose = part.initial;
        if (share > 0) {
            Vector4 value = part.sum / part.weight;
            bool turns = part.kind == Channel::Kind::Rotation;
            if (turns && glm::dot(value, part.pose) < 0) value = -value;
            part.pose += (value - part.pose) * share * (layer == 0 ? 1 : clamp01(weight));
            if (turns) part.pose = asVector(asRotation(part.pose));
        }
        part.sum = Vector4(0);
        part.weight = 0;
    }
}

Vector4 AnimatedTree::read(const Part& part) const {
    switch (part.kind) {
    case Channel::Kind::Position: return Vector4(part.object->localPosition(), 0);
    case Channel::Kind::Rotation:
    case Channel::Kind::Angles: return asVector(part.object->localRotation());
    case Channel::Kind::Scale: return Vector4(part.object->localScale(), 0);
    case Channel::Kind::BlendShape: {
        Value shape(part.shape);
        return Vector4(float(callMember(*part.component, "GetBlendShapeWeight", {&shape, 1}).number()) / 100, 0, 0, 0);
    }
    case Channel::Kind::Field: return toNumbers(part.field->read(part.component.get(), part.component));
    }
    return Vector4(0);
}

void AnimatedTree::write(Part& part, std::vector<Component*>& changed) {
    switch (part.kind) {
    case Channel::Kind::Position: return part.object->setLocalPosition(Vector3(part.pose));
    case Channel::Kind::Rotation:
    case Channel::Kind::Angles: return part.object->setLocalRotation(asRotation(part.pose));
    case Channel::Kind::Scale: return part.object->setLocalScale(Vector3(part.pose));
    case Channel::Kind::BlendShape: {
        const Value weight[] = {part.shape, part.pose.x * 100};
        if (part.component) callMember(*part.component, "SetBlendShapeWeight", weight);
        return;
    }
    case Channel::Kind::Field:
        if (!part.component || read(part) == part.pose) return;
        part.field->write(part.component.get(), fromNumbers(part.pose, part.field->type->kind));
        auto* component = dynamic_cast<Component*>(part.component.get());
        if (component) addOnce(changed, component);
    }
}

void AnimatedTree::write() {
    std::vector<Component*> changed;
    for (size_t i = 0; i < parts.size(); ++i)
        if (Part& part = parts[i]; part.object && !guarded("an animated field", [&] { write(part, changed); }))
            part.object = nullptr; // don't try again after an error
    for (Component* component : changed)
        if (component->isAlive()) guarded("a change by an animation", [&] { component->onAnimated(); });
}

bool callOperation(SceneObject& receiver, const std::string& name, const Value& value) {
    bool isCalled = false;
    for (Component* c : std::vector<Component*>(receiver.components())) {
        if (!classOf(*c).method(name)) continue;
        auto call = make<WiredCall>();
        call->target = c;
        call->operation = name;
        call->constant = value;
        call->hasConstant = !value.isNone();
        isCalled = true;
        guarded("a call of an animation", [&] { call->invoke(nullptr, 0, nullptr, 0); });
    }
    return isCalled;
}

void callEvents(const Clip& clip, double before, double after, SceneObject& receiver) {
    if (clip.events.empty() || after == before) return;
    bool isBack = after < before; // played backwards: later events are called first
    if (isBack) std::swap(before, after);
    Ref<SceneObject> alive = receiver;
    bool repeats = clip.loops && clip.length > 0;
    double first = repeats ? std::floor(before / clip.length) : 0, last = repeats ? std::floor(after / clip.length) : 0;
    first = std::max(first, last - 100);
    auto events = clip.events;
    if (isBack) std::reverse(events.begin(), events.end());
    for (int i = 0; i <= int(last - first); ++i) {
        double loop = isBack ? last - i : first + i;
        for (const ClipEvent& event : events) {
            double at = loop * clip.length + event.time;
            // At the boundary of two loops, events at the clip's end belong to the first loop, and events at its start
            // to the second.
            bool isLate = isBack ? event.time > 0 : clip.length > 0 && event.time >= clip.length;
            if (!alive || (isLate ? at <= before || at > after : at < before || at >= after)) continue;
            if (!callOperation(receiver, event.call, event.value))
                logWarning("{0} has no component with {1}, which the clip {2} calls", receiver.name(), event.call,
                           clip.name);
        }
    }
}

}
