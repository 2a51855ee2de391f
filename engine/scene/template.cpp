#include "engine/scene/template.h"

#include "engine/content/preload.h"
#include "engine/core/stepped_task.h"
#include "engine/reflect/help.h"
#include "engine/reflect/json.h"
#include "engine/scene/layer_names.h"
#include "engine/scene/prebuild.h"
#include "engine/scene/template_check.h"

#include <algorithm>

namespace engine {

size_t WiredCall::invoke(const Value* arguments, size_t count, Value* results, size_t wanted) {
    Object* object = target.get();
    if (!object) return 0;
    const Method* method = classOf(*object).method(operation);
    if (!method) {
        const Field* field = classOf(*object).field(operation);
        if (!field) throw Error("{0} has no operation {1}", classOf(*object).name, operation);
        field->write(object, hasConstant ? constant : count ? arguments[0] : Value());
        return 0;
    }
    Call call;
    call.self = call.owner = object;
    call.arguments = hasConstant ? &constant : arguments;
    call.count = hasConstant ? 1 : count;
    // An operation may take fewer arguments than the event passes.
    size_t most = 0;
    for (const Method* m = method; m; m = m->overload.get()) most = std::max(most, m->parameters.size());
    call.count = std::min(call.count, most);
    method->call(call);
    for (size_t i = 0; i < std::min(wanted, call.resultCount); ++i) results[i] = std::move(call.results[i]);
    return call.resultCount;
}

// Whether the operation or field can receive the value.
static bool accepts(const Class& type, const std::string& operation, const Value& value) {
    const Method* method = type.method(operation);
    if (!method) return type.field(operation)->type->fits(value);
    for (; method; method = method->overload.get())
        if (method->parameters.empty() || method->parameters[0]->fits(value)) return true;
    return false;
}

// The key under which a tree stores its file's name for error messages; the template's own name may differ.
static constexpr const char* fileKey = "(file)";

static const std::string unnamed = "Object";

static std::string unknownLayer(const Json& wanted) {
    std::vector<std::string> names;
    for (int i = 0; i < 32; ++i) names.push_back(Layers::name(i));
    return "there is no layer " + wanted.dump() +
           (wanted.is_string() ? similarNames(names, wanted.get<std::string>()) : "");
}

class TemplateReader : public JsonReader {
public:
    TemplateReader(World& world, Template& source, Pace& pace) : world(world), source(source), pace(pace) {
        file = source.tree().is_object() ? source.tree().value(fileKey, source.name) : source.name;
    }

    // Builds the template only to collect all its mistakes; a game stops at the first one.
    std::vector<std::string> check() {
        std::vector<std::string> found;
        mistakes = &found;
        SceneObject* made = nullptr;
        SteppedTask whole = source.isScene() ? buildAll("roots", source.tree(), nullptr)
                                             : build(source.tree(), nullptr, source.name, made);
        attempt([&] { whole.resume(pace); });
        fillFields().resume(pace);
        mistakes = nullptr;
        return found;
    }

    SteppedTask buildWhole(SceneObject* parent, SceneObject*& made) {
        co_await build(source.tree(), parent, source.name, made);
        co_await fillFields();
    }

    SteppedTask build(const Json& json, SceneObject* parent, const std::string& fallbackName, SceneObject*& made) {
        if (!json.is_object()) fail("wants an object with its name and components");
        if (json.contains("template")) {
            co_await buildNested(json, parent, made);
            co_return;
        }
        SceneObject& object = world.create(text(json, "name", fallbackName), parent);
        made = &object;
        object.building = true;
        object.activeInTree = false; // until all fields are set
        readPlace(json, object);
        if (auto list = json.find("components"); list != json.end()) {
            Step all(*this, "components");
            eachOf(*list, [&](const Json& entry) { addComponent(object, entry); });
        }
        co_await pace.step();
        if (json.contains("children")) co_await buildAll("children", json, &object);
        checkNames(json);
    }

    SteppedTask buildAll(const char* name, const Json& json, SceneObject* parent, bool extends = false) {
        auto list = json.find(name);
        if (list == json.end()) co_return;
        Step all(*this, name);
        if (!isList(*list)) co_return;
        for (size_t i = 0; i < list->size(); ++i) {
            Step one(*this, i);
            const Json& entry = (*list)[i];
            SceneObject* made = nullptr;
            try {
                if (extends && entry.is_object() && entry.contains("at")) co_await extendPart(*parent, entry);
                else co_await build(entry, parent, unnamed, made);
            } catch (...) {
                recordMistake();
            }
        }
    }

    // Sets the fields after all objects have been created, because they may refer to any of them.
    SteppedTask fillFields() {
        for (auto& waiting : waitingFields) {
            co_await pace.step();
            place = waiting.place;
            here = &waiting.component->object();
            for (auto& [name, value] : waiting.json->items())
                if (name != "type" && name != "enabled")
                    attempt([&] { readField(classOf(*waiting.component), waiting.component.get(), name, value); });
        }
        waitingFields.clear();
        place.clear();
    }

private:
    // Records the current exception, or rethrows it if mistakes are not collected.
    void recordMistake() {
        if (!mistakes) throw;
        try {
            throw;
        } catch (const Error& error) {
            mistakes->push_back(error.what());
        } catch (const std::exception& error) { // for example a text instead of a number
            mistakes->push_back(format("{0}, {1}: {2}", file, place, reasonOf(error)));
        }
    }

    template <class Part> void attempt(const Part& part) {
        try {
            part();
        } catch (...) {
            recordMistake();
        }
    }
    bool isList(const Json& json) {
        if (!json.is_array()) attempt([&] { fail("wants a list"); });
        return json.is_array();
    }
    template <class Read> void eachOf(const Json& list, const Read& read) {
        if (!isList(list)) return;
        for (size_t i = 0; i < list.size(); ++i) {
            Step one(*this, i);
            attempt([&] { read(list[i]); });
        }
    }

    void checkNames(const Json& json, std::string_view another = fileKey) {
        static const std::vector<std::string> known = {
            "name",       "tag",      "layer",    "active", "position",       "rotation", "scale",
            "components", "children", "template", "static", "survivesScenes", "comment"};
        for (auto& [name, value] : json.items()) {
            if (name == fileKey || name == another || std::find(known.begin(), known.end(), name) != known.end())
                continue;
            attempt([&] { fail("an object has no " + name + similarNames(known, name)); });
        }
    }

    void readPlace(const Json& json, SceneObject& object) {
        Vector3 position = object.localPosition(), scale = object.localScale();
        Quaternion rotation = object.localRotation();
        auto part = [&](const char* name, auto& value) {
            auto found = json.find(name);
            if (found == json.end()) return;
            Step step(*this, name);
            attempt([&] { read(typeOf<decltype(value)>(), &value, *found); });
        };
        part("position", position);
        part("rotation", rotation);
        part("scale", scale);
        object.setLocalPose(position, rotation);
        object.setLocalScale(scale);
        std::string tag = object.tag();
        part("tag", tag);
        if (tag != object.tag()) object.setTag(tag);
        part("static", object.isStatic);
        part("survivesScenes", object.survivesScenes);
        part("active", object.activeSelf);
        if (auto layer = json.find("layer"); layer != json.end()) {
            Step step(*this, "layer");
            int number = layer->is_string()   ? Layers::number(layer->get<std::string>())
                         : layer->is_number() ? layer->get<int>()
                                              : -1;
            if (number < 0) attempt([&] { fail(unknownLayer(*layer)); });
            else object.setLayer(number);
        }
    }

    // Adds components and children to an object, and changes fields of its existing components. An entry {"at": "Bip001
    // L Hand", …} changes the descendant with that name instead of adding a child.
    SteppedTask extend(SceneObject& object, const Json& json) {
        if (auto list = json.find("components"); list != json.end()) {
            Step all(*this, "components");
            // Each entry changes one existing component of its type; when none is left, it adds a new one.
            std::vector<Component*> present = object.components();
            eachOf(*list, [&](const Json& entry) {
                const Class& wanted = classFor(entry);
                auto known = std::find_if(present.begin(), present.end(),
                                          [&](Component* c) { return c && classOf(*c).isA(wanted); });
                if (known == present.end()) addComponent(object, entry);
                else readComponent(*std::exchange(*known, nullptr), entry);
            });
        }
        co_await pace.step();
        co_await buildAll("children", json, &object, true);
        // Not checked during a game, because unknown names in older content do no harm.
        if (mistakes) checkNames(json, "at");
    }

    // Changes an existing descendant.
    SteppedTask extendPart(SceneObject& object, const Json& json) {
        SceneObject* part = object.descendant(text(json, "at"));
        if (!part && lacksParts) co_return;
        if (!part) fail(object.name() + " has nothing named " + json["at"].dump() + butNamed(object, json["at"]));
        readPlace(json, *part);
        co_await extend(*part, json);
    }
    static std::string butNamed(SceneObject& object, const std::string& wanted) {
        std::vector<std::string> names;
        object.visit([&](SceneObject& part) { names.push_back(part.name()); });
        return similarNames(names, wanted);
    }

    SteppedTask buildNested(const Json& json, SceneObject* parent, SceneObject*& made) {
        Keep<Template> inner;
        attempt([&] {
            std::string address = text(json, "template");
            Step step(*this, "template");
            inner = static_cast<Template*>(asset(address, classOf<Template>()));
        });
        if (!inner) {
            co_await buildWithout(json, parent, made);
            co_return;
        }
        checkCycle(*inner);
        TemplateReader reader(world, *inner, pace);
        reader.outer = this;
        reader.file = text(json, "template"); // the file to name in errors
        // Discarded, because they are reported when the inner file itself is checked.
        std::vector<std::string> innerMistakes;
        if (mistakes) reader.mistakes = &innerMistakes;
        co_await reader.build(inner->tree(), parent, inner->name, made);
        lacksParts |= reader.lacksParts;
        if (json.contains("name")) made->setName(text(json, "name"));
        readPlace(json, *made);
        co_await reader.fillFields();
        co_await extend(*made, json);
    }

    void checkCycle(const Template& inner) {
        TemplateReader* at = this;
        while (at && &at->source != &inner) at = at->outer;
        if (!at) return;
        // Mistakes in other files are reported when those are checked. A cycle spans several files, so report it here
        // too.
        if (at != this && !at->outer && at->mistakes)
            at->mistakes->push_back(format("{0}: contains itself, by way of {1}", at->file, file));
        fail(at == this ? "contains itself" : "templates that contain each other");
    }

    // If a template is missing, create an empty object, so that the entries next to "template" are checked too.
    SteppedTask buildWithout(const Json& json, SceneObject* parent, SceneObject*& made) {
        made = &world.create(text(json, "name", unnamed), parent);
        lacksParts = true;
        readPlace(json, *made);
        co_await extend(*made, json);
    }

    const Class& classFor(const Json& json) {
        if (!json.is_object() || !json.contains("type")) fail("a component wants its \"type\"");
        std::string name = text(json, "type");
        const Class* type = Class::find(name);
        if (!type || !type->isComponent) fail("there is no component " + name + similarNames(Class::allNames(), name));
        return *type;
    }

    void addComponent(SceneObject& object, const Json& json) { readComponent(object.add(classFor(json)), json); }
    void readComponent(Component& component, const Json& json) {
        if (json.contains("enabled")) {
            if (!json["enabled"].is_boolean()) fail("enabled: wants true or false");
            component.setEnabled(json["enabled"].get<bool>());
        }
        waitingFields.push_back({&component, &json, place});
    }

    Asset* asset(const std::string& address, const Class& type) {
        Keep<Asset>& known = source.uses[address + "|" + type.name];
        PrebuiltObjects::Scope others(nullptr); // loading may create objects that don't belong to this instance
        if (!known) try {
                known = content().load(address, type);
            } catch (const Error& error) {
                // Syntax errors are reported when that file itself is checked; other errors may come from this address.
                bool isBroken = std::string_view(error.what()).starts_with(address + ", line ");
                if (!mistakes || !isBroken) fail(error.what());
            }
        return known;
    }

    // Finds "../Tray" from the object whose component is read, and "/Boot/UIRoot" anywhere in the world.
    SceneObject* follow(const std::string& path) {
        if (path.starts_with('/')) {
            if (PrebuiltObjects::current)
                fail("it refers to " + path + ", which may be another object when the instance is used");
            return world.find(path.substr(1));
        }
        SceneObject* at = here;
        for (std::string_view rest = path; at && !rest.empty();) {
            std::string_view part = rest.substr(0, rest.find('/'));
            rest.remove_prefix(std::min(part.size() + 1, rest.size()));
            if (part == "..") at = at->parent();
            else if (!part.empty() && part != ".") at = at->child(part);
        }
        if (!at && !lacksParts) fail("there is no object " + path);
        return at;
    }

    Value reference(const Type& type, const Json& json) override {
        const Class* wanted = type.objectClass ? type.objectClass() : nullptr;
        if (json.contains("asset")) {
            std::string address = text(json, "asset");
            const Class* kind = json.contains("type") ? Class::find(text(json, "type")) : wanted;
            return Value(asset(address, kind ? *kind : classOf<Asset>()));
        }
        std::string path = json.is_string() ? json.get<std::string>() : text(json, "ref");
        if (path.empty()) fail("wants {\"ref\": \"path\"} or {\"asset\": \"address\"}");
        if (mistakes && json.is_string() && wanted && wanted->isA(classOf<Asset>()) && wanted != &classOf<Template>())
            fail("wants {\"asset\": " + json.dump() + "}");
        SceneObject* object = follow(path);
        if (!object) { // not an error, because a script may set the field later
            if (!mistakes) logWarning("{0}, {1}: there is no object {2}", file, place, path);
            return {};
        }
        if (json.is_object() && json.contains("type")) wanted = Class::find(text(json, "type"));
        if (!wanted || wanted == &classOf<SceneObject>() || wanted == &classOf<Object>()) return Value(object);
        if (wanted == &classOf<Template>()) return Value(Template::of(*object));
        Component* component = object->get(*wanted);
        if (!component) fail(object->name() + " has no " + wanted->name);
        return Value(component);
    }

    void listeners(const Type& type, void* event, const Json& json) override {
        if (!json.is_array()) fail("wants a list of listeners");
        for (size_t i = 0; i < json.size(); ++i) {
            Step step(*this, i);
            const Json& entry = json[i];
            if (!entry.contains("call")) fail("a listener wants a \"target\" and a \"call\"");
            if (mistakes) checkListener(entry);
            auto call = make<WiredCall>();
            call->operation = text(entry, "call");
            std::string path = text(entry, "target", ".");
            SceneObject* object = follow(path);
            if (!object && mistakes) continue; // the surrounding scene may contain it
            if (!object) fail("there is no object " + path);
            auto knows = [&](Object& o) {
                return classOf(o).method(call->operation) || classOf(o).field(call->operation);
            };
            if (entry.contains("type")) {
                const Class* wanted = Class::find(text(entry, "type"));
                call->target = wanted ? object->get(*wanted) : nullptr;
            } else {
                for (Component* c : object->components())
                    if (!call->target && knows(*c)) call->target = c;
                if (!call->target && knows(*object)) call->target = object;
            }
            if (!call->target || !knows(*call->target)) {
                std::string near = similarNames(classOf(*object), call->operation);
                for (Component* c : object->components())
                    if (near.empty()) near = similarNames(classOf(*c), call->operation);
                fail(object->name() + " has no operation " + call->operation + near);
            }
            if (entry.contains("value")) {
                call->hasConstant = true;
                read(typeOf<Value>(), &call->constant, entry["value"]);
                if (mistakes && !accepts(classOf(*call->target), call->operation, call->constant))
                    fail(call->operation + " doesn't accept " + call->constant.describe());
            }
            type.event->add(event, call->target->life(), Keep<Function>(call), true);
        }
    }

    void checkListener(const Json& entry) {
        static const std::vector<std::string> known = {"target", "type", "call", "value", "comment"};
        for (auto& [name, value] : entry.items()) {
            if (std::ranges::find(known, name) != known.end()) continue;
            attempt([&] { fail("a listener has no " + name + similarNames(known, name)); });
        }
    }

    bool special(const Type& type, void* at, const Json& json) override {
        return readLayerNames(*this, type, at, json);
    }

    struct Waiting {
        Ref<Component> component;
        const Json* json;
        std::string place;
    };
    World& world;
    Template& source;
    Pace& pace;
    SceneObject* here = nullptr;
    std::vector<Waiting> waitingFields;
    TemplateReader* outer = nullptr;              // reader of the template that contains this one
    std::vector<std::string>* mistakes = nullptr; // set while only checking
    bool lacksParts = false;                      // a nested template could not be read
};

std::vector<std::string> checkTemplate(Template& content, World& world) {
    Pace pace;
    return TemplateReader(world, content, pace).check();
}

bool readLayerNames(JsonReader& reader, const Type& type, void* at, const Json& json) {
    if (type.kind != Type::Kind::Whole || !json.is_array()) return false;
    uint32_t mask = 0;
    for (auto& name : json) {
        int layer = name.is_string() ? Layers::number(name.get<std::string>()) : -1;
        if (layer < 0) reader.fail(unknownLayer(name));
        mask |= 1u << layer;
    }
    type.write(at, type.size == 4 && type.fits(Value(int64_t(mask))) ? Value(int64_t(int32_t(mask)))
                                                                     : Value(int64_t(mask)));
    return true;
}

// Copies an object and all below it, with the stored fields. References within the tree refer to the copies. Hidden
// objects belong to the component that has made them, so the copy's component makes its own.
class Copier {
public:
    explicit Copier(World& world) : world(world) {}

    SceneObject& copy(const SceneObject& from, SceneObject* parent) {
        SceneObject& to = world.create(from.name(), parent);
        to.building = true;
        to.activeInTree = false;
        to.setLocalPose(from.localPosition(), from.localRotation());
        to.setLocalScale(from.localScale());
        to.setTag(from.tag());
        to.setLayer(from.layer());
        to.isStatic = from.isStatic;
        to.activeSelf = from.activeSelf;
        copies[&from] = &to;
        // Omits components and children that are about to be destroyed, unless all of the original is.
        for (Component* c : from.components()) {
            if (c->isBeingDestroyed() && !from.isBeingDestroyed()) continue;
            Component& twin = to.add(classOf(*c));
            twin.setEnabled(c->isEnabled());
            copies[c] = &twin;
        }
        for (SceneObject* child : from.children())
            if (!child->ending && !child->isHidden) copy(*child, &to);
        return to;
    }

    void copyFields() {
        for (auto& [from, to] : copies) {
            if (classOf(*from).isComponent) copyFields(const_cast<Object*>(from), to);
        }
    }

private:
    void copyFields(Object* from, Object* to) {
        for (const Field* field : classOf(*from).allFields()) {
            if (field->isStatic || !field->isStored || !field->canWrite) continue;
            if (field->isProperty) field->write(to, copied(field->read(from, from)));
            else copyAt(*field->type, field->at(from), field->at(to));
        }
    }

    // Copies a property's value. Lists, maps and records get copies of their objects.
    Value copied(const Value& value) {
        Place* place = value.place();
        if (!place) return redirected(value);
        std::shared_ptr<void> twin = place->type.make();
        copyAt(place->type, place->at(), twin.get());
        return placeOf(place->type, twin);
    }

    Value redirected(const Value& value) {
        Object* object = value.kind() == Value::Kind::Object ? value.object() : nullptr;
        if (!object) return value;
        if (auto found = copies.find(object); found != copies.end()) return Value(found->second);
        auto* component = dynamic_cast<Component*>(object);
        auto* part = component ? &component->object() : dynamic_cast<SceneObject*>(object);
        if (part && part->isHidden) return Value();
        // Counted objects in fields belong to the tree and are copied too, unless they are assets.
        const Class& type = classOf(*object);
        bool isOwned = dynamic_cast<Counted*>(object) && !dynamic_cast<Asset*>(object);
        if (!isOwned || !type.create || *type.info != typeid(*object)) return value;
        auto [twin, isNew] = ownedCopies.try_emplace(object);
        if (!isNew) return twin->second;
        Value made(type.create());
        twin->second = made;
        copyFields(object, made.object());
        return made;
    }

    // `hasListeners` is true in elements of lists: these are first copied with the listeners of the original.
    void copyAt(const Type& type, void* from, void* to, bool hasListeners = false) {
        switch (type.kind) {
        case Type::Kind::Object:
        case Type::Kind::Any: return type.write(to, redirected(type.read(from)));
        case Type::Kind::Record:
            for (const Field* field : type.objectClass()->allFields())
                if (!field->isProperty && !field->isStatic && field->canWrite)
                    copyAt(*field->type, field->at(from), field->at(to), hasListeners);
            return;
        case Type::Kind::List: {
            const Type& element = type.list->element();
            type.write(to, placeOf(type, std::shared_ptr<void>(std::shared_ptr<void>(), from)));
            if (element.kind != Type::Kind::Object && element.kind != Type::Kind::Record) return;
            for (size_t i = 0; i < type.list->length(from); ++i)
                copyAt(element, type.list->at(from, i), type.list->at(to, i), true);
            return;
        }
        case Type::Kind::Map:
            type.write(to, placeOf(type, std::shared_ptr<void>(std::shared_ptr<void>(), from)));
            if (type.map->element().kind != Type::Kind::Object) return;
            for (const Value& key : type.map->keys(to))
                if (Value held = type.map->get(to, key); !held.isNone()) type.map->set(to, key, redirected(held));
            return;
        case Type::Kind::Event:
            if (hasListeners) type.write(to, placeOf(type, type.make()));
            return copyListeners(type, from, to);
        default:
            if (type.inPlace()) type.write(to, placeOf(type, std::shared_ptr<void>(std::shared_ptr<void>(), from)));
            else type.write(to, type.read(from));
        }
    }

    void copyListeners(const Type& type, void* from, void* to) {
        for (Keep<Function>& function : type.event->stored(from)) {
            auto* wired = dynamic_cast<WiredCall*>(function.get());
            if (!wired) continue;
            auto twin = make<WiredCall>();
            twin->target = redirected(Value(wired->target)).object();
            twin->operation = wired->operation;
            twin->constant = redirected(wired->constant);
            twin->hasConstant = wired->hasConstant;
            if (twin->target) type.event->add(to, twin->target->life(), Keep<Function>(twin), true);
        }
    }

    World& world;
    std::unordered_map<const Object*, Object*> copies;
    std::unordered_map<const Object*, Value> ownedCopies;
};

Keep<Template> Template::parse(std::string_view text, std::string name) {
    Json json = parseJson(text, name);
    return of(std::move(json), std::move(name));
}
Keep<Template> Template::of(Json json, std::string name) {
    auto made = make<Template>();
    if (json.is_object()) json[fileKey] = name;
    made->name = std::move(name);
    made->hasRoots = json.is_object() && json.contains("roots");
    if (json.is_object() && json.contains("name") && json["name"].is_string()) // otherwise building it fails
        made->name = json["name"].get<std::string>();
    made->json = std::make_shared<const Json>(std::move(json));
    return made;
}
const Json& Template::tree() const {
    static const Json none;
    return json ? *json : none;
}
Keep<Template> Template::of(SceneObject& original) {
    auto made = make<Template>();
    made->name = original.name();
    made->original = original;
    return made;
}

// Runs the creation callbacks, parents first, and then enables the components.
void World::finishBuilding(SceneObject& root) {
    // If the tree was built in advance, register its objects in the world now.
    if (PrebuiltObjects* prebuilt = std::exchange(PrebuiltObjects::current, nullptr)) {
        if (!root.theParent) theRoots.push_back(&root);
        for (SceneObject* object : prebuilt->objects) {
            object->sceneName = activeScene;
            index(*object, true);
        }
        std::vector<Component*> components(prebuilt->componentCount);
        root.visit([&](SceneObject& object) {
            for (Component* c : object.theComponents) components[c->serial - 1] = c;
        });
        std::erase(components, nullptr);
        for (Component* c : components) {
            c->serial = ++lastSerial;
            for (const Class* type : classOf(*c).lineage) byClass[type].push_back(c);
        }
    }
    std::vector<Ref<Component>> all;
    root.visit([&](SceneObject& object) {
        object.building = false;
        object.activeInTree = object.activeSelf && (!object.theParent || object.theParent->activeInTree);
        for (Component* c : object.theComponents) all.push_back(c);
    });
    for (auto& c : all)
        if (c) c->object().activate(*c);
}

struct PrebuiltInstance::Work {
    Work(World& world, Template& source, SceneObject*& made)
        : reader(world, source, pace), whole(reader.buildWhole(nullptr, made)) {}
    Pace pace;
    TemplateReader reader;
    SteppedTask whole;
};
PrebuiltInstance::PrebuiltInstance(World& world, Keep<Template> from) : source(std::move(from)) {
    if (source->isScene()) throw Error("{0} is a scene, not a template", source->name);
    work = std::make_unique<Work>(world, *source, made);
}
PrebuiltInstance::~PrebuiltInstance() {
    work = nullptr;
    PrebuiltObjects::Scope mine(&prebuilt);
    if (made) made->destroyNow();
}
bool PrebuiltInstance::build(int parts) {
    PrebuiltObjects::Scope mine(&prebuilt);
    work->pace.left = parts;
    return work->whole.resume(work->pace);
}

SceneObject& Template::instantiate(World& world, SceneObject* parent, const Pose* pose) {
    // The creation callbacks may create further instances. One that creates its own object again would never end.
    constexpr int maxDepth = 32;
    static int depth = 0;
    if (depth == maxDepth) throw Error("{0} creates itself again and again", name);
    struct Level {
        Level() { ++depth; }
        ~Level() { --depth; }
    } level;
    auto ahead = parent ? nullptr : takePrebuilt(world, *this);
    PrebuiltObjects::Scope scope(ahead ? &ahead->prebuilt : nullptr);
    SceneObject* made = ahead ? std::exchange(ahead->made, nullptr) : nullptr;
    try {
        if (!original && tree().is_null()) throw Error("{0} cannot be copied: the original object is destroyed", name);
        if (hasRoots) throw Error("{0} is a scene, not a template", name);
        if (original) {
            Copier copier(world);
            made = &copier.copy(*original, nullptr);
            copier.copyFields();
            if (parent) made->setParent(parent, false); // last, because the parent may be inside the copied tree
        } else if (!made) {
            Pace pace;
            TemplateReader(world, *this, pace).buildWhole(parent, made).resume(pace);
        }
        made->setName((original ? original->name() : name) + "(Clone)");
        if (pose) made->setPose(*pose);
    } catch (...) {
        if (made) made->destroyNow();
        throw;
    }
    world.finishBuilding(*made);
    return *made;
}

std::vector<Ref<SceneObject>> Template::load(World& world, const std::string& sceneName, bool inPlaceOfOthers) {
    if (!hasRoots) throw Error("{0} is no scene: it has no \"roots\"", name);
    std::vector<Ref<SceneObject>> others;
    if (inPlaceOfOthers) others.assign(world.roots().begin(), world.roots().end());
    std::string former = std::exchange(world.activeScene, sceneName);
    std::vector<Ref<SceneObject>> made;
    Pace pace;
    TemplateReader reader(world, *this, pace);
    SceneObject* latest = nullptr;
    try {
        JsonReader::Step all(reader, "roots");
        const Json& roots = tree()["roots"];
        for (size_t i = 0; i < roots.size(); ++i) {
            JsonReader::Step one(reader, i);
            latest = nullptr;
            reader.build(roots[i], nullptr, unnamed, latest).resume(pace);
            made.push_back(latest);
        }
        reader.fillFields().resume(pace);
    } catch (...) {
        if (latest) latest->destroyNow();
        for (auto& root : made)
            if (root) root->destroyNow();
        world.activeScene = former;
        throw;
    }
    for (auto& root : others)
        if (root && !root->survivesScenes) root->destroyNow();
    for (auto& root : made)
        if (root) world.finishBuilding(*root);
    for (auto& root : made)
        if (root) world.onSceneLoaded.raise(*root);
    return made;
}

static AssetReader readsTemplates(classOf<Template>, {".json"}, [](const AssetFile& file) -> Keep<Asset> {
    return Template::parse(file.text(), file.address);
});
static PreloadReader treeReader(
    {".json"},
    [](const AssetFile& file) -> Keep<Asset> {
        Json json = parseJson(file.text(), file.address);
        return isTree(json) && !json.contains("type") ? Template::of(std::move(json), file.address) : nullptr;
    },
    PreloadReader::Shared);

}

DESCRIBE(engine::Template, engine::Asset) {}
