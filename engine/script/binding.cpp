#include "engine/script/binding.h"

#include "engine/core/log.h"
#include "engine/reflect/help.h"
#include "engine/scene/component.h"
#include "engine/scene/world.h"
#include "engine/ui/label.h"

#include <set>

namespace engine {

template <class T> static T* boxAs(lua_State* L, int index, Box::Kind kind) {
    Box* found = Binding::box(L, index);
    return found && found->kind == kind ? static_cast<T*>(found) : nullptr;
}
// The key in a call of `__index` or `__newindex`, for messages.
static std::string keyText(lua_State* L) {
    return lua_type(L, 2) == LUA_TSTRING ? lua_tostring(L, 2) : Binding::get(L, 2).describe();
}

// Converts a value before its target's address is determined, because a table's metamethods may move or destroy the
// target.
static Value converted(const Type& type, Value value) {
    if (!value.table() || !type.make || !type.write) return value;
    auto box = type.make();
    type.write(box.get(), value);
    return type.inPlace() ? placeOf(type, box) : type.read(box.get());
}

// The arguments of a call, without a heap allocation.
struct Arguments {
    static constexpr int most = 24;
    alignas(Value) std::byte memory[most * sizeof(Value)];
    int count;
    Arguments(lua_State* L, int first) : count(std::max(0, lua_gettop(L) - first + 1)) {
        if (count > most) throw Error("too many arguments");
        for (int i = 0; i < count; ++i) new (values() + i) Value(Binding::get(L, first + i));
    }
    ~Arguments() {
        for (int i = 0; i < count; ++i) values()[i].~Value();
    }
    Value* values() { return reinterpret_cast<Value*>(memory); }
};

static int pushResults(lua_State* L, Call& call) {
    for (size_t i = 0; i < call.resultCount; ++i) Binding::push(L, call.results[i]);
    return int(call.resultCount);
}

// --- hints for misspelt names: these read as nil, and only using that nil is an error

static std::string placeOfScript(lua_State* L) {
    lua_Debug info;
    for (int level = 1; lua_getstack(L, level, &info) && lua_getinfo(L, "Sl", &info); ++level)
        if (info.currentline > 0) return std::string(info.short_src) + ":" + std::to_string(info.currentline);
    return {};
}
void Binding::pushPlace(lua_State* L) {
    std::string place = placeOfScript(L);
    lua_pushstring(L, place.empty() ? "" : (place + ": ").c_str());
}

static std::string nearestTo(const std::string& missing) {
    // For a global such as "Engine", compare only the first parts of names.
    bool isFirst = missing.find('.') == missing.npos;
    std::set<std::string> names;
    auto add = [&](const std::string& name) { names.insert(isFirst ? name.substr(0, name.find('.')) : name); };
    for (auto& name : Class::allNames()) add(name);
    for (auto* enumeration : allEnumerations()) add(enumeration->name);
    if (const Class* functions = Class::find("engine.Functions"))
        for (auto& function : functions->methods) add("engine." + function->name);
    return nearestNames(missing, {names.begin(), names.end()});
}

// Explains why no object was found for "Desk/Tray": it is inactive, or has another name.
static std::string whyNotFound(std::string_view path) {
    std::string_view wanted = path.substr(path.rfind('/') + 1);
    std::set<std::string> names;
    bool isInactive = false;
    for (SceneObject* root : World::current().roots())
        root->visit([&](SceneObject& object) {
            names.insert(object.name());
            isInactive |= object.name() == wanted && !object.isActive();
        });
    if (isInactive) return ", but there is an inactive one";
    return names.contains(std::string(wanted)) ? "" : similarNames({names.begin(), names.end()}, wanted);
}

std::string Binding::whatWasMissing(lua_State* L) {
    const std::string& missing = vmOf(L).missing;
    if (missing.empty() || vmOf(L).missingAt != placeOfScript(L)) return {};
    const std::string& object = vmOf(L).missingObject;
    if (!object.empty()) return "; " + missing + whyNotFound(object);
    if (missing.find(' ') != missing.npos) return "; " + missing;
    if (missing == "self") return "; only functions that are defined with a colon have a self";
    std::string near = nearestTo(missing);
    return near.empty() ? "" : "; there is no " + missing + ", but " + near;
}
static bool hasNone(const Call& call) {
    return std::any_of(call.arguments, call.arguments + call.count,
                       [](const Value& value) { return value.kind() == Value::Kind::None; });
}
void Binding::noteMissing(lua_State* L, std::string what, std::string object) {
    vmOf(L).missing = std::move(what);
    vmOf(L).missingObject = std::move(object);
    vmOf(L).missingAt = placeOfScript(L);
}
static void noteIfMissing(lua_State* L, const Method& method, const Call& call) {
    bool isObject = method.result && method.result().kind == Type::Kind::Object;
    if (!isObject || call.resultCount != 1 || !call.results[0].isNone() || call.count == 0) return;
    std::string name = call.arguments[0].text();
    if (name.empty()) return;
    Binding::noteMissing(L, method.name + " has found no \"" + name + "\"", method.name == "Find" ? name : "");
}

static int invoke(lua_State* L, const Method& method, void* self, Object* owner, int firstArgument,
                  Place* place = nullptr) {
    Arguments arguments(L, firstArgument);
    if (place) {
        for (int i = 0; !method.overload && i < arguments.count && size_t(i) < method.parameters.size(); ++i)
            arguments.values()[i] = converted(*method.parameters[size_t(i)], arguments.values()[i]);
        self = place->at();
    }
    Call call;
    call.self = self;
    call.owner = owner;
    call.arguments = arguments.values();
    call.count = size_t(arguments.count);
    try {
        method.call(call);
    } catch (const ScriptError&) {
        throw;
    } catch (const Error& error) {
        call.arguments = arguments.values(); // the call may have replaced them
        call.count = size_t(arguments.count);
        std::string why = error.what(), missing = hasNone(call) ? Binding::whatWasMissing(L) : "";
        bool isNamed = why.starts_with(method.name);
        if (isNamed && missing.empty()) throw;
        throw Error("{0}{1}{2}", isNamed ? "" : method.name + ": ", why, missing);
    } catch (const std::out_of_range&) { // the standard library's message wouldn't help
        throw Error("{0}: an index or a number is out of range", method.name);
    }
    noteIfMissing(L, method, call);
    return pushResults(L, call);
}

// Upvalues: the method and its class.
static int callMethod(lua_State* L) {
    auto& method = *static_cast<const Method*>(lua_touserdata(L, lua_upvalueindex(1)));
    auto& type = *static_cast<const Class*>(lua_touserdata(L, lua_upvalueindex(2)));
    if (method.isStatic) { // may be called through an object: obj:Find(…) means Class.Find(…)
        auto* box = boxAs<ObjectBox>(L, 1, Box::Kind::Object);
        bool throughObject = box && box->type->isA(type) && size_t(lua_gettop(L)) > method.parameters.size();
        return invoke(L, method, nullptr, nullptr, throughObject ? 2 : 1);
    }
    if (type.isRecord) {
        auto* box = boxAs<PlaceBox>(L, 1, Box::Kind::Place);
        if (!box || box->place->type.objectClass == nullptr || !box->place->type.objectClass()->isA(type))
            throw Error("{0} wants {1} before the colon", method.name, withArticle(type.name));
        return invoke(L, method, nullptr, nullptr, 2, box->place.get());
    }
    auto* box = boxAs<ObjectBox>(L, 1, Box::Kind::Object);
    if (!box || !box->type->isA(type)) {
        for (const Method* other = method.overload.get(); other; other = other->overload.get())
            if (other->isStatic && size_t(lua_gettop(L)) <= other->parameters.size())
                return invoke(L, *other, nullptr, nullptr, 1); // the class has a static method of the same name
        throw Error("{0} wants {1} before the colon, got {2}", method.name, withArticle(type.name),
                    Binding::get(L, 1).describe());
    }
    Object* self = box->alive();
    if (!self) throw Error("{0}: this {1} is destroyed", method.name, box->type->name);
    return invoke(L, method, self, self, 2);
}

static void pushMethod(lua_State* L, const Method& method, const Class& type) {
    lua_pushlightuserdata(L, const_cast<Method*>(&method));
    lua_pushlightuserdata(L, const_cast<Class*>(&type));
    lua_pushcclosure(L, Binding::guard<callMethod>, 2);
}

// Finds a member and stores it in the table `cache`, for the next access: a method as a function, a field as its
// address.
static bool findMember(lua_State* L, const Class& type, int cache) {
    if (lua_type(L, 2) != LUA_TSTRING) return false;
    std::string_view name = lua_tostring(L, 2);
    if (const Field* field = type.field(name)) {
        lua_pushlightuserdata(L, const_cast<Field*>(field));
    } else if (const Method* method = type.method(name)) {
        const Class* owner = &type;
        while (owner->base && owner->base->method(name) == method) owner = owner->base;
        pushMethod(L, *method, *owner);
    } else {
        return false;
    }
    lua_pushvalue(L, 2);
    lua_pushvalue(L, -2);
    lua_rawset(L, cache);
    return true;
}

static int readField(lua_State* L, const Field& field, void* self, Object* owner) {
    void* at = field.at(self);
    if (at) {
        switch (field.type->kind) { // fast path for the most frequent types
        case Type::Kind::Flag: lua_pushboolean(L, *static_cast<bool*>(at)); return 1;
        case Type::Kind::Number:
            lua_pushnumber(L, field.type->size == 4 ? double(*static_cast<float*>(at)) : *static_cast<double*>(at));
            return 1;
        case Type::Kind::Vector3:
            Binding::pushVector(L, Value::Kind::Vector3, Vector4(*static_cast<Vector3*>(at), 0));
            return 1;
        default: break;
        }
    }
    Binding::push(L, field.read(self, owner));
    return 1;
}

static int indexObject(lua_State* L) {
    auto* box = boxAs<ObjectBox>(L, 1, Box::Kind::Object);
    if (!box) throw Error("this is no object of the game");
    lua_pushvalue(L, 2);
    int found = lua_rawget(L, lua_upvalueindex(1));
    if (found == LUA_TNIL) {
        lua_pop(L, 1);
        if (!findMember(L, *box->type, lua_upvalueindex(1)))
            throw Error("{0} has no {1}{2}", withArticle(box->type->name), keyText(L),
                        similarNames(*box->type, keyText(L)));
        found = lua_type(L, -1);
    }
    if (found == LUA_TFUNCTION) return 1;
    auto& field = *static_cast<const Field*>(lua_touserdata(L, -1));
    Object* self = box->alive();
    if (!self) throw Error("{0}: this {1} is destroyed", field.name, box->type->name);
    return readField(L, field, self, self);
}

static int writeObject(lua_State* L) {
    auto* box = boxAs<ObjectBox>(L, 1, Box::Kind::Object);
    if (!box) throw Error("this is no object of the game");
    const Field* field = lua_type(L, 2) == LUA_TSTRING ? box->type->field(lua_tostring(L, 2)) : nullptr;
    if (!field)
        throw Error("{0} has no field {1}{2}", withArticle(box->type->name), keyText(L),
                    similarNames(*box->type, keyText(L)));
    Object* self = box->alive();
    if (!self) throw Error("{0}: this {1} is destroyed", field->name, box->type->name);
    if (lua_isnil(L, 3) && field->type->kind == Type::Kind::Text && box->type->isA(classOf<Label>()))
        logWarning("{0}: a label's {1} becomes nil{2}", placeOfScript(L), field->name, Binding::whatWasMissing(L));
    field->write(self, converted(*field->type, Binding::get(L, 3)));
    return 0;
}

static int endObject(lua_State* L) {
    auto* box = boxAs<ObjectBox>(L, 1, Box::Kind::Object);
    if (!box) return 0;
    box->magic = 0;
    if (box->isCounted && box->life->owners.fetch_sub(1, std::memory_order_acq_rel) == 1) delete box->target;
    box->life->forget();
    return 0;
}

static int nameObject(lua_State* L) {
    auto* box = boxAs<ObjectBox>(L, 1, Box::Kind::Object);
    if (!box) return lua_pushliteral(L, "?"), 1;
    Object* self = box->alive();
    std::string text = self ? box->type->name : "destroyed " + box->type->name;
    auto* component = dynamic_cast<Component*>(self);
    Object* named = component ? &component->object() : self;
    if (const Field* name = named ? classOf(*named).field("name") : nullptr)
        text = name->read(named, named).text() + " (" + text + ")";
    lua_pushlstring(L, text.data(), text.size());
    return 1;
}

static void setFunction(lua_State* L, const char* name, lua_CFunction function) {
    lua_pushcfunction(L, function);
    lua_setfield(L, -2, name);
}
static void lockMetatable(lua_State* L) {
    lua_pushboolean(L, 0);
    lua_setfield(L, -2, "__metatable");
}

void Binding::pushObjectMetatable(lua_State* L, const Class& type) {
    if (lua_rawgetp(L, LUA_REGISTRYINDEX, &type) != LUA_TNIL) return;
    lua_pop(L, 1);
    lua_createtable(L, 0, 6);
    lua_newtable(L);
    lua_pushcclosure(L, guard<indexObject>, 1);
    lua_setfield(L, -2, "__index");
    setFunction(L, "__newindex", guard<writeObject>);
    setFunction(L, "__gc", guard<endObject>);
    setFunction(L, "__tostring", guard<nameObject>);
    lockMetatable(L);
    lua_pushvalue(L, -1);
    lua_rawsetp(L, LUA_REGISTRYINDEX, &type);
}

// --- lists, maps, records, events

static PlaceBox& placeAt(lua_State* L, int index) {
    auto* box = boxAs<PlaceBox>(L, index, Box::Kind::Place);
    if (!box) throw Error("this wants a list, a record or an event before the colon");
    return *box;
}

// Pushes an entry or a field: as a reference if it can be changed in place, otherwise as a copy.
static int pushPart(lua_State* L, const Type& type, Keep<Place> part) {
    Binding::push(L, type.inPlace() ? Value(part) : type.read(part->at()));
    return 1;
}

static int raiseEvent(lua_State* L) {
    PlaceBox& box = placeAt(L, 1);
    if (!box.place->type.event) throw Error("{0} cannot be called", withArticle(box.place->type.describe()));
    Arguments arguments(L, 2);
    const Type::EventAccess& event = *box.place->type.event;
    for (size_t i = 0; i < std::min(event.argumentCount, size_t(arguments.count)); ++i)
        arguments.values()[i] = converted(*event.argument(i), arguments.values()[i]);
    Binding::push(L, event.call(box.place->at(), arguments.values(), size_t(arguments.count)));
    return 1;
}

static int placeAdd(lua_State* L) {
    PlaceBox& box = placeAt(L, 1);
    const Type& type = box.place->type;
    Value value = Binding::get(L, 2);
    if (type.list) value = converted(type.list->element(), value);
    void* at = box.place->at();
    if (type.list) {
        type.list->insert(at, type.list->length(at), value);
    } else if (type.event) {
        if (!value.function()) wants("a function", value);
        type.event->add(at, nullptr, Keep<Function>(value.function()), false);
    } else {
        throw Error("nothing can be added to {0}", withArticle(type.describe()));
    }
    return 0;
}

static size_t listIndex(const Type& type, void* at, const Value& value, size_t beyond) {
    int64_t index = wholeWithin(value, INT64_MIN, INT64_MAX);
    size_t length = type.list->length(at);
    if (index < 1 || size_t(index) > length + beyond)
        throw Error("there is no entry {0} in a list of {1}", index, length);
    return size_t(index) - 1;
}

static int placeRemove(lua_State* L) {
    PlaceBox& box = placeAt(L, 1);
    const Type& type = box.place->type;
    void* at = box.place->at();
    Value value = Binding::get(L, 2);
    if (type.list) {
        type.list->erase(at, lua_isnoneornil(L, 2) && type.list->length(at) ? type.list->length(at) - 1
                                                                            : listIndex(type, at, value, 0));
    } else if (type.event) {
        if (value.function()) type.event->remove(at, Keep<Function>(value.function()));
    } else if (type.map) {
        type.map->set(at, value, Value());
    }
    return 0;
}

static int placeInsert(lua_State* L) {
    PlaceBox& box = placeAt(L, 1);
    const Type& type = box.place->type;
    if (!type.list) throw Error("only lists support insert");
    Value value = converted(type.list->element(), Binding::get(L, 3));
    void* at = box.place->at();
    type.list->insert(at, listIndex(type, at, Binding::get(L, 2), 1), value);
    return 0;
}

static int placeClear(lua_State* L) {
    PlaceBox& box = placeAt(L, 1);
    const Type& type = box.place->type;
    if (type.list) type.list->clear(box.place->at());
    else if (type.map) type.map->clear(box.place->at());
    else if (type.event) type.event->removeAll(box.place->at());
    return 0;
}

static bool placeOperation(lua_State* L, const char* name) {
    static constexpr std::pair<const char*, lua_CFunction> operations[] = {
        {"add", Binding::guard<placeAdd>},         {"remove", Binding::guard<placeRemove>},
        {"insert", Binding::guard<placeInsert>},   {"clear", Binding::guard<placeClear>},
        {"removeAll", Binding::guard<placeClear>}, {"raise", Binding::guard<raiseEvent>}};
    for (auto& [known, function] : operations)
        if (std::string_view(known) == name) return lua_pushcfunction(L, function), true;
    return false;
}

static int indexPlace(lua_State* L) {
    PlaceBox& box = placeAt(L, 1);
    Keep<Place> place = box.place;
    const Type& type = place->type;
    void* at = place->at();
    if (type.kind == Type::Kind::Record) {
        const Class& record = *type.objectClass();
        std::string name = keyText(L);
        if (const Field* field = record.field(name)) {
            if (field->type->inPlace() && !field->isProperty && !field->isStatic)
                return pushPart(L, *field->type, Place::field(*field->type, place, field->offset));
            return readField(L, *field, at, nullptr);
        }
        const Method* method = record.method(name);
        if (!method) throw Error("{0} has no {1}{2}", withArticle(record.name), name, similarNames(record, name));
        pushMethod(L, *method, record);
        return 1;
    }
    if (lua_type(L, 2) == LUA_TSTRING &&
        !(type.map && type.map->key().kind == Type::Kind::Text && !type.map->get(at, Binding::get(L, 2)).isNone()) &&
        placeOperation(L, lua_tostring(L, 2)))
        return 1;
    if (type.list) {
        if (!lua_isinteger(L, 2)) {
            if (lua_isnumber(L, 2)) throw Error("a list wants whole numbers");
            return lua_pushnil(L), 1;
        }
        lua_Integer index = lua_tointeger(L, 2);
        if (index < 1 || size_t(index) > type.list->length(at)) return lua_pushnil(L), 1;
        const Type& element = type.list->element();
        if (element.inPlace()) return pushPart(L, element, Place::entry(element, place, size_t(index - 1)));
        Binding::push(L, type.list->get(at, size_t(index - 1)));
        return 1;
    }
    if (type.map) return Binding::push(L, type.map->get(at, Binding::get(L, 2))), 1;
    throw Error("an event has no {0}", keyText(L));
}

static int writePlace(lua_State* L) {
    PlaceBox& box = placeAt(L, 1);
    const Type& type = box.place->type;
    Value value = Binding::get(L, 3);
    const Field* field = nullptr;
    if (type.kind == Type::Kind::Record) {
        field = type.objectClass()->field(keyText(L));
        if (!field)
            throw Error("{0} has no field {1}{2}", withArticle(type.objectClass()->name), keyText(L),
                        similarNames(*type.objectClass(), keyText(L)));
    }
    if (field || type.list || type.map)
        value = converted(field ? *field->type : type.list ? type.list->element() : type.map->element(), value);
    void* at = box.place->at();
    if (field) {
        field->write(at, value);
    } else if (type.list) {
        size_t index = listIndex(type, at, Binding::get(L, 2), 1), length = type.list->length(at);
        bool last = index + 1 == length;
        if (index == length) type.list->insert(at, index, value);
        else if (value.isNone() && last && type.list->element().kind != Type::Kind::Object) type.list->erase(at, index);
        else type.list->set(at, index, value);
    } else if (type.map) {
        type.map->set(at, Binding::get(L, 2), value);
    } else {
        throw Error("an event takes listeners with :add(f)");
    }
    return 0;
}

static int placeLength(lua_State* L) {
    PlaceBox& box = placeAt(L, 1);
    const Type& type = box.place->type;
    void* at = box.place->at();
    lua_pushinteger(L, lua_Integer(type.list ? type.list->length(at) : type.map ? type.map->length(at) : 0));
    return 1;
}

static bool hasKey(PlaceBox& box, const Value& key) {
    const Type& type = box.place->type;
    void* at = box.place->at();
    if (type.list) return size_t(key.whole()) <= type.list->length(at);
    if (!type.map) return true;
    if (key.isNone()) return false; // an object that was destroyed during the loop
    auto keys = type.map->keys(at);
    return std::find(keys.begin(), keys.end(), key) != keys.end();
}
static int nextPart(lua_State* L) { // upvalues: a table of the keys, and the number of keys already visited
    for (;;) {
        lua_Integer index = lua_tointeger(L, lua_upvalueindex(2)) + 1;
        lua_pushinteger(L, index);
        lua_replace(L, lua_upvalueindex(2));
        if (lua_rawgeti(L, lua_upvalueindex(1), index) == LUA_TNIL) return 1;
        lua_pushvalue(L, -1);
        lua_gettable(L, 1);
        // As in a table, the loop skips entries that it has removed.
        if (!lua_isnil(L, -1) || hasKey(placeAt(L, 1), Binding::get(L, -2))) return 2;
        lua_pop(L, 2);
    }
}

static int pairsOfPlace(lua_State* L) {
    PlaceBox& box = placeAt(L, 1);
    const Type& type = box.place->type;
    lua_newtable(L);
    lua_Integer count = 0;
    if (type.list) {
        for (size_t i = 0; i < type.list->length(box.place->at()); ++i) {
            lua_pushinteger(L, ++count);
            lua_rawseti(L, -2, count);
        }
    } else if (type.map) {
        for (const Value& key : type.map->keys(box.place->at())) {
            if (key.isNone()) continue; // a destroyed object; nil would end the loop
            Binding::push(L, key);
            lua_rawseti(L, -2, ++count);
        }
    } else if (type.kind == Type::Kind::Record) {
        for (const Field* field : type.objectClass()->allFields()) {
            lua_pushstring(L, field->name.c_str());
            lua_rawseti(L, -2, ++count);
        }
    }
    lua_pushinteger(L, 0);
    lua_pushcclosure(L, Binding::guard<nextPart>, 2);
    lua_pushvalue(L, 1);
    lua_pushnil(L);
    return 3;
}

static int samePlace(lua_State* L) {
    auto *a = boxAs<PlaceBox>(L, 1, Box::Kind::Place), *b = boxAs<PlaceBox>(L, 2, Box::Kind::Place);
    lua_pushboolean(L, a && b && a->place->at() == b->place->at());
    return 1;
}
static int endPlace(lua_State* L) {
    if (auto* box = boxAs<PlaceBox>(L, 1, Box::Kind::Place)) {
        box->magic = 0;
        box->place.~Keep();
    }
    return 0;
}
static int namePlace(lua_State* L) {
    lua_pushstring(L, placeAt(L, 1).place->type.describe().c_str());
    return 1;
}

// --- classes: Hestan.Grabbable, with its statics, enumerations and constructor

static bool pushNamed(lua_State* L, const std::string& name) {
    if (const Enumeration* enumeration = findEnumeration(name)) {
        lua_createtable(L, 0, int(enumeration->values.size()));
        for (auto& [value, number] : enumeration->values) {
            lua_pushinteger(L, number);
            lua_setfield(L, -2, value.c_str());
        }
        return true;
    }
    const Class* type = Class::find(name);
    if (!type || type->name != name) return false;
    Binding::pushClass(L, *type);
    return true;
}

static int indexClass(lua_State* L) {
    auto* box = boxAs<ClassBox>(L, 1, Box::Kind::Class);
    if (!box) throw Error("this is no class of the game");
    lua_pushvalue(L, 2);
    if (lua_rawget(L, lua_upvalueindex(1)) != LUA_TNIL) return 1;
    lua_pop(L, 1);
    const Class& type = *box->type;
    std::string name = keyText(L);
    if (const Field* field = type.field(name); field && field->isStatic) return readField(L, *field, nullptr, nullptr);
    bool found = false;
    if (const Method* method = type.method(name)) {
        pushMethod(L, *method, type);
        found = true;
    }
    for (const Class* c = &type; c && !found; c = c->base) {
        for (auto& [constant, value] : c->constants)
            if (!found && constant == name) Binding::push(L, value), found = true;
        if (!found) found = pushNamed(L, c->name + "." + name);
    }
    if (!found) throw Error("{0} has no {1}{2}", type.name, name, similarNames(type, name));
    lua_pushvalue(L, 2);
    lua_pushvalue(L, -2);
    lua_rawset(L, lua_upvalueindex(1));
    return 1;
}

static int writeClass(lua_State* L) {
    auto* box = boxAs<ClassBox>(L, 1, Box::Kind::Class);
    const Field* field = box && lua_type(L, 2) == LUA_TSTRING ? box->type->field(lua_tostring(L, 2)) : nullptr;
    if (!field || !field->isStatic)
        throw Error("{0} has no static field {1}", box ? box->type->name : "this", keyText(L));
    field->write(nullptr, converted(*field->type, Binding::get(L, 3)));
    return 0;
}

static int construct(lua_State* L) {
    auto* box = boxAs<ClassBox>(L, 1, Box::Kind::Class);
    if (!box) throw Error("this is no class of the game");
    const Class& type = *box->type;
    bool named = lua_gettop(L) == 2 && lua_istable(L, 2) && lua_rawlen(L, 2) == 0; // {field = value, …}
    if (type.constructor && !named) {
        if (type.constructor->name.empty())
            type.constructor->name = type.name; // its error messages begin with this name
        return invoke(L, *type.constructor, nullptr, nullptr, 2);
    }
    if (type.isComponent) throw Error("{0} is made with object:AddComponent", withArticle(type.name));
    if (lua_gettop(L) > 1 && !lua_istable(L, 2))
        throw Error("{0} is made without arguments, or from a table", type.name);
    Value made;
    if (type.isRecord && type.makeRecord) made = placeOf(*type.recordType, type.makeRecord());
    else if (type.create && (type.constructor || type.isA(classOf<Asset>()))) made = Value(type.create());
    else throw Error("{0} cannot be made by scripts", withArticle(type.name));
    if (lua_istable(L, 2)) {
        Value fields = Binding::get(L, 2);
        for (auto& [name, value] : fields.table()->pairs()) {
            const Field* field = type.field(name.text());
            if (!field) throw Error("{0} has no field {1}", type.name, name.text());
            field->write(made.place() ? made.place()->at() : made.object(), value);
        }
    }
    Binding::push(L, made);
    return 1;
}

static int sameClass(lua_State* L) {
    auto *a = boxAs<ClassBox>(L, 1, Box::Kind::Class), *b = boxAs<ClassBox>(L, 2, Box::Kind::Class);
    lua_pushboolean(L, a && b && a->type == b->type);
    return 1;
}
static int nameClass(lua_State* L) {
    auto* box = boxAs<ClassBox>(L, 1, Box::Kind::Class);
    lua_pushstring(L, box ? box->type->name.c_str() : "?");
    return 1;
}

void Binding::pushClass(lua_State* L, const Class& type) {
    // Each class has one userdata. Its registry key is the address of `type.size`, because the address of `type` is the
    // key of its objects' metatable.
    if (lua_rawgetp(L, LUA_REGISTRYINDEX, &type.size) != LUA_TNIL) return;
    lua_pop(L, 1);
    new (lua_newuserdatauv(L, sizeof(ClassBox), 0)) ClassBox{{Box::mark, Box::Kind::Class}, &type};
    lua_createtable(L, 0, 6);
    lua_newtable(L);
    lua_pushcclosure(L, guard<indexClass>, 1);
    lua_setfield(L, -2, "__index");
    setFunction(L, "__newindex", guard<writeClass>);
    setFunction(L, "__call", guard<construct>);
    setFunction(L, "__eq", guard<sameClass>);
    setFunction(L, "__tostring", guard<nameClass>);
    lockMetatable(L);
    lua_setmetatable(L, -2);
    lua_pushvalue(L, -1);
    lua_rawsetp(L, LUA_REGISTRYINDEX, &type.size);
}

static void setNamespace(lua_State* L, const std::string& prefix) { // for the table on top of the stack
    lua_createtable(L, 0, 1);
    lua_pushstring(L, prefix.c_str());
    lua_pushcclosure(L, Binding::guard<Binding::indexNamespace>, 1);
    lua_setfield(L, -2, "__index");
    lua_setmetatable(L, -2);
}

static bool isNamespace(const std::string& prefix) {
    static const std::set<std::string> all = [] { // cached, because each access to an undefined global needs it
        auto names = Class::allNames();
        for (auto* enumeration : allEnumerations()) names.push_back(enumeration->name);
        std::set<std::string> prefixes;
        for (auto& name : names)
            for (size_t dot = 0; (dot = name.find('.', dot)) != name.npos;) prefixes.insert(name.substr(0, ++dot));
        return prefixes;
    }();
    return all.contains(prefix);
}

// Finds a class when a script first uses its name.
int Binding::indexNamespace(lua_State* L) {
    if (!lua_istable(L, 1) || lua_type(L, 2) != LUA_TSTRING) return 0; // scripts can call this with any arguments
    std::string name = std::string(lua_tostring(L, lua_upvalueindex(1))) + lua_tostring(L, 2);
    const Class* functions = Class::find("engine.Functions");
    const Method* function = name.starts_with("engine.") && functions ? functions->method(lua_tostring(L, 2)) : nullptr;
    if (function) {
        pushMethod(L, *function, *functions);
    } else if (!pushNamed(L, name)) {
        if (!isNamespace(name + ".")) {
            noteMissing(L, name);
            return 0;
        }
        lua_newtable(L);
        setNamespace(L, name + ".");
    }
    lua_pushvalue(L, 2);
    lua_pushvalue(L, -2);
    lua_rawset(L, 1);
    return 1;
}

// --- globals

static int print(lua_State* L) {
    Running running(L); // `__tostring` may be a script function
    std::string line;
    for (int i = 1; i <= lua_gettop(L); ++i) {
        size_t length = 0;
        const char* text = luaL_tolstring(L, i, &length);
        line.append(i > 1 ? "\t" : "").append(text, length);
        lua_pop(L, 1);
    }
    theLog().write(LogLevel::Info, line);
    return 0;
}

static int hotfix(lua_State* L) {
    auto* box = boxAs<ClassBox>(L, 1, Box::Kind::Class);
    if (!box || lua_type(L, 2) != LUA_TSTRING)
        throw Error("hotfix wants a class, an operation's name, and a function or nil");
    Value function = Binding::get(L, 3);
    if (!function.isNone() && !function.function()) throw Error("hotfix wants a function or nil");
    setHotfix(*box->type, lua_tostring(L, 2), Keep<Function>(function.function()));
    return 0;
}

// Throws if a module requires itself, directly or through others; it would be loaded again without end.
static void checkCycle(lua_State* L, const std::string& name) {
    std::string path;
    lua_Debug info;
    for (int level = 1; lua_getstack(L, level, &info) && lua_getinfo(L, "S", &info); ++level) {
        if (std::string_view(info.what) != "main") continue;
        std::string reader = *info.source ? info.source + 1 : ""; // without the '@'
        if (reader == name) {
            std::string others = path.empty() ? "" : ", by way of " + path;
            throw Error("{0} requires itself{1}: move one of these calls of require into a function", name, others);
        }
        path = path.empty() ? reader : reader + " and " + path;
    }
}

// Finds a module for `require`.
static int findModule(lua_State* L) {
    Vm& vm = Binding::vmOf(L);
    std::string name = luaL_checkstring(L, 1);
    auto text = vm.loader ? vm.loader(name) : std::nullopt;
    if (!text) {
        lua_pushstring(L, ("\n\tno script " + name).c_str());
        return 1;
    }
    checkCycle(L, name);
    std::string_view source = withoutMark(*text);
    if (luaL_loadbufferx(L, source.data(), source.size(), ("@" + name).c_str(), "t") != LUA_OK)
        throw Error("{0}", lua_tostring(L, -1));
    lua_pushstring(L, name.c_str());
    return 2;
}

static int loadText(lua_State* L) { // only source text, because damaged bytecode could do anything
    Running running(L);             // a script function may return the text in parts
    if (lua_isfunction(L, 1)) {
        std::string text;
        for (;;) {
            lua_pushvalue(L, 1);
            lua_call(L, 0, 1);
            const char* piece = lua_tostring(L, -1);
            if (!piece || !*piece) break;
            text += piece;
            if (text.size() > Binding::vmOf(L).maxMemory) throw Error("this text is too long to load");
            lua_pop(L, 1);
        }
        lua_pushlstring(L, text.data(), text.size());
        lua_replace(L, 1);
    }
    bool hasEnvironment = !lua_isnone(L, 4);
    size_t length = 0;
    const char* text = luaL_checklstring(L, 1, &length);
    int status = luaL_loadbufferx(L, text, length, luaL_optstring(L, 2, "=load"), "t");
    if (status != LUA_OK) return lua_pushnil(L), lua_insert(L, -2), 2;
    if (hasEnvironment) {
        lua_pushvalue(L, 4);
        if (!lua_setupvalue(L, -2, 1)) lua_pop(L, 1);
    }
    return 1;
}

static int libraryFunction(lua_State* L, int upvalue) { return lua_tocfunction(L, lua_upvalueindex(upvalue))(L); }

// Hides the locals and upvalues of C++ functions from scripts, because they contain raw pointers.
static int inspectScriptsOnly(lua_State* L) { // upvalue: the library's function
    lua_State* thread = lua_isthread(L, 1) ? lua_tothread(L, 1) : L;
    int first = thread == L && !lua_isthread(L, 1) ? 1 : 2;
    lua_Debug info;
    bool isNative = lua_iscfunction(L, first);
    if (lua_isnumber(L, first) && lua_getstack(thread, int(lua_tointeger(L, first)), &info) &&
        lua_getinfo(thread, "S", &info))
        isNative |= *info.what == 'C';
    return isNative ? 0 : libraryFunction(L, 1);
}

// Hides C++ functions that only Lua calls, such as metamethods, because unexpected arguments would crash the game.
static int infoWithoutNative(lua_State* L) { // upvalue: the library's function
    int results = libraryFunction(L, 1);
    if (!lua_istable(L, -1)) return results;
    lua_getfield(L, -1, "func");
    bool isNative = lua_iscfunction(L, -1);
    lua_pop(L, 1);
    if (isNative) lua_pushnil(L), lua_setfield(L, -2, "func");
    return results;
}

// Adds a hint about a misspelt name to errors that Lua itself raises, such as "attempt to index a nil value".
static int traceback(lua_State* L) { // upvalue: the library's function
    size_t length = 0;
    const char* text = lua_type(L, 1) == LUA_TSTRING ? lua_tolstring(L, 1, &length) : nullptr;
    if (text && std::string_view(text, length).find("a nil value") != std::string_view::npos) {
        lua_pushstring(L, Binding::whatWasMissing(L).c_str());
        lua_pushvalue(L, 1);
        lua_insert(L, -2);
        lua_concat(L, 2);
        lua_replace(L, 1);
    }
    return libraryFunction(L, 1);
}

// Refuses very long lists, because the library's loops can't be interrupted. A metamethod or an argument can claim any
// length.
static void checkLength(lua_State* L, lua_Integer length) {
    constexpr lua_Integer most = 1 << 27; // about a second
    if (length > most) luaL_error(L, "a list of %I entries is too long", static_cast<LUAI_UACINT>(length));
}
static void checkRange(lua_State* L, lua_Integer first, lua_Integer last) {
    if (last > first)
        checkLength(L, lua_Integer(lua_Unsigned(last) - lua_Unsigned(first) > INT64_MAX ? INT64_MAX : last - first));
}
static int changeList(lua_State* L) { // insert, remove; upvalue: the library's function
    if (lua_istable(L, 1) && lua_getmetatable(L, 1)) {
        lua_pop(L, 1);
        checkLength(L, luaL_len(L, 1));
    }
    return libraryFunction(L, 1);
}
static int moveEntries(lua_State* L) { // upvalue: the library's function
    checkRange(L, luaL_checkinteger(L, 2), luaL_checkinteger(L, 3));
    return libraryFunction(L, 1);
}
static int joinEntries(lua_State* L) { // upvalue: the library's function
    if (lua_istable(L, 1))
        checkRange(L, luaL_optinteger(L, 3, 1), lua_isnoneornil(L, 4) ? luaL_len(L, 1) : luaL_checkinteger(L, 4));
    return libraryFunction(L, 1);
}
static int isBefore(lua_State* L) { // upvalue: the script's comparison function, or nil
    static unsigned count = 0;
    if (++count % 4096 == 0) endIfLate(L);
    if (lua_isnil(L, lua_upvalueindex(1))) return lua_pushboolean(L, lua_compare(L, 1, 2, LUA_OPLT)), 1;
    lua_pushvalue(L, lua_upvalueindex(1));
    lua_insert(L, 1);
    lua_call(L, 2, 1);
    return 1;
}

static int sortEntries(lua_State* L) { // upvalue: the library's function
    // Longer lists are sorted by `isBefore`, which can be interrupted but takes twice as long.
    constexpr lua_Integer fewEnough = 1 << 20;
    bool isOrder = lua_isnoneornil(L, 2) || lua_isfunction(L, 2);
    if (lua_istable(L, 1) && isOrder && luaL_len(L, 1) > fewEnough) {
        lua_settop(L, 2);
        lua_pushcclosure(L, isBefore, 1);
    }
    return libraryFunction(L, 1);
}

// Returns an empty result immediately, because the library would loop over all repetitions of an empty text.
static int repeatText(lua_State* L) { // upvalue: the library's function
    size_t length = 0, between = 0;
    luaL_checklstring(L, 1, &length);
    luaL_optlstring(L, 3, "", &between);
    if (length + between == 0) return lua_pushliteral(L, ""), 1;
    return libraryFunction(L, 1);
}

// --- coroutines: `Running` tracks the running one, to which the time limit applies

static int runThread(lua_State* L) { // for resume and close; upvalue: the library's function
    lua_State* thread = lua_tothread(L, 1);
    if (!thread) return libraryFunction(L, 1);
    Running running(thread);
    return libraryFunction(L, 1);
}
// Upvalues: the thread, which the library's function expects first, and that function.
static int runWrapped(lua_State* L) {
    Running running(lua_tothread(L, lua_upvalueindex(1)));
    return libraryFunction(L, 2);
}
static int wrapThread(lua_State* L) {
    int results = libraryFunction(L, 1);
    lua_CFunction resume = lua_tocfunction(L, -1);
    lua_getupvalue(L, -1, 1);
    lua_pushcfunction(L, resume);
    lua_pushcclosure(L, runWrapped, 2);
    return results;
}

// --- finalizers: Lua disables hooks while `__gc` runs, so an endless one could not be aborted. Therefore Lua never
// sees the `__gc` of a script. Instead, each such table has a guard, which is collected together with the table. It
// calls the current `__gc` on a new thread, where the time limit applies.

static const char guardsKey = 0; // table -> its guard

static int endGuarded(lua_State* L) {
    lua_settop(L, 1);
    lua_rawgetp(L, LUA_REGISTRYINDEX, &guardsKey);
    lua_getiuservalue(L, 1, 1);
    lua_pushvalue(L, 3);
    lua_pushnil(L);
    lua_rawset(L, 2); // removes the guard, so that the table can get another one
    bool isCalled = luaL_getmetafield(L, 3, "__gc") != LUA_TNIL &&
                    (lua_isfunction(L, 4) || luaL_getmetafield(L, 4, "__call") != LUA_TNIL);
    if (!isCalled) return 0;
    lua_State* thread = lua_newthread(L);
    lua_pushvalue(L, 4);
    lua_pushvalue(L, 3);
    lua_xmove(L, thread, 2);
    Running running(thread, Binding::vmOf(L).maxCallTime);
    int given = 0, status = lua_resume(thread, L, 1, &given);
    if (status == LUA_OK || status == LUA_YIELD) return 0;
    const char* why = lua_tostring(thread, -1);
    logError("a finalizer failed: {0}", why ? why : "");
    return 0;
}

static void openGuards(lua_State* L) {
    lua_newtable(L);
    lua_createtable(L, 0, 1);
    lua_pushliteral(L, "k");
    lua_setfield(L, -2, "__mode");
    lua_setmetatable(L, -2);
    lua_rawsetp(L, LUA_REGISTRYINDEX, &guardsKey);
    luaL_newmetatable(L, "guard");
    setFunction(L, "__gc", endGuarded);
    lua_pop(L, 1);
}

static void guardTable(lua_State* L, int table) {
    lua_rawgetp(L, LUA_REGISTRYINDEX, &guardsKey);
    lua_pushvalue(L, table);
    if (lua_rawget(L, -2) == LUA_TNIL) {
        lua_pushvalue(L, table);
        lua_newuserdatauv(L, 0, 1);
        lua_pushvalue(L, table);
        lua_setiuservalue(L, -2, 1);
        luaL_setmetatable(L, "guard");
        lua_rawset(L, -4);
    }
    lua_pop(L, 2);
}

static int setMetatable(lua_State* L) { // upvalues: the library's function, "__gc"
    lua_settop(L, 2);
    bool isOpen = lua_istable(L, 1) && lua_istable(L, 2) && luaL_getmetafield(L, 1, "__metatable") == LUA_TNIL;
    if (isOpen) lua_pushvalue(L, lua_upvalueindex(2));
    if (!isOpen || lua_rawget(L, 2) == LUA_TNIL) return lua_settop(L, 2), libraryFunction(L, 1);
    guardTable(L, 1);
    auto setFinalizer = [L](int value) {
        lua_pushvalue(L, lua_upvalueindex(2));
        lua_pushvalue(L, value);
        lua_rawset(L, 2);
    };
    lua_pushnil(L);
    setFinalizer(4); // hides `__gc` from the library for a moment
    lua_pushvalue(L, 2);
    lua_setmetatable(L, 1);
    setFinalizer(3);
    return lua_settop(L, 1), 1;
}

// The script debugger's hook. The time limit replaces the hooks of threads, and then restores this one.
static struct {
    lua_Hook call = nullptr;
    int mask = 0, count = 0;
} debuggersHook;
static int setHook(lua_State* L) { // upvalue: the library's function
    if (!Binding::vmOf(L).isDebugged) return luaL_error(L, "hooks are for the script debugger");
    lua_State* thread = lua_isthread(L, 1) ? lua_tothread(L, 1) : L;
    int results = libraryFunction(L, 1);
    debuggersHook = {lua_gethook(thread), lua_gethookmask(thread), lua_gethookcount(thread)};
    return results;
}
void Binding::restoreHook(lua_State* L) {
    if (vmOf(L).isDebugged) lua_sethook(L, debuggersHook.call, debuggersHook.mask, debuggersHook.count);
    else lua_sethook(L, nullptr, 0, 0);
}

static void wrapOver(lua_State* L, const char* library, const char* name, lua_CFunction ours) {
    lua_getglobal(L, library);
    lua_getfield(L, -1, name);
    lua_pushcclosure(L, ours, 1);
    lua_setfield(L, -2, name);
    lua_pop(L, 1);
}

static void keepOnly(lua_State* L, const char* library, std::initializer_list<std::string_view> names) {
    lua_getglobal(L, library);
    std::vector<std::string> gone;
    for (lua_pushnil(L); lua_next(L, -2); lua_pop(L, 1))
        if (lua_type(L, -2) == LUA_TSTRING && std::find(names.begin(), names.end(), lua_tostring(L, -2)) == names.end())
            gone.push_back(lua_tostring(L, -2));
    for (auto& name : gone) {
        lua_pushnil(L);
        lua_setfield(L, -2, name.c_str());
    }
    lua_pop(L, 1);
}

void Binding::open(Vm&, lua_State* L) {
    for (auto [name, library] :
         std::initializer_list<std::pair<const char*, lua_CFunction>>{{LUA_GNAME, luaopen_base},
                                                                      {LUA_LOADLIBNAME, luaopen_package},
                                                                      {LUA_COLIBNAME, luaopen_coroutine},
                                                                      {LUA_TABLIBNAME, luaopen_table},
                                                                      {LUA_OSLIBNAME, luaopen_os},
                                                                      {LUA_STRLIBNAME, luaopen_string},
                                                                      {LUA_MATHLIBNAME, luaopen_math},
                                                                      {LUA_UTF8LIBNAME, luaopen_utf8},
                                                                      {LUA_DBLIBNAME, luaopen_debug}}) {
        luaL_requiref(L, name, library, 1);
        lua_pop(L, 1);
    }
    // Lua seeds `math.random` with the time and an address, so no run could be repeated.
    lua_getglobal(L, LUA_MATHLIBNAME);
    lua_getfield(L, -1, "randomseed");
    lua_pushinteger(L, chance().bits());
    lua_call(L, 1, 0);
    lua_pop(L, 1);
    // Scripts are downloaded. They may read clocks and their own stack, but not access files, processes or Lua's
    // internals.
    keepOnly(L, LUA_OSLIBNAME, {"clock", "date", "difftime", "time"});
    keepOnly(L, LUA_DBLIBNAME, {"traceback", "getinfo", "getlocal", "getupvalue", "sethook", "gethook"});
    for (const char* name : {"getlocal", "getupvalue"}) wrapOver(L, LUA_DBLIBNAME, name, inspectScriptsOnly);
    wrapOver(L, LUA_DBLIBNAME, "getinfo", infoWithoutNative);
    wrapOver(L, LUA_DBLIBNAME, "sethook", setHook);
    wrapOver(L, LUA_DBLIBNAME, "traceback", traceback);
    for (const char* name : {"resume", "close"}) wrapOver(L, LUA_COLIBNAME, name, runThread);
    wrapOver(L, LUA_COLIBNAME, "wrap", wrapThread);
    openGuards(L);
    lua_getglobal(L, "setmetatable");
    lua_pushliteral(L, "__gc");
    lua_pushcclosure(L, setMetatable, 2);
    lua_setglobal(L, "setmetatable");
    for (const char* name : {"insert", "remove"}) wrapOver(L, LUA_TABLIBNAME, name, changeList);
    wrapOver(L, LUA_TABLIBNAME, "move", moveEntries);
    wrapOver(L, LUA_TABLIBNAME, "concat", joinEntries);
    wrapOver(L, LUA_TABLIBNAME, "sort", sortEntries);
    wrapOver(L, LUA_STRLIBNAME, "rep", repeatText);
    openPatterns(L);
    keepOnly(L, LUA_LOADLIBNAME, {"loaded", "preload", "searchers", "config", "path"});
    for (const char* name : {"dofile", "loadfile"}) {
        lua_pushnil(L);
        lua_setglobal(L, name);
    }
    lua_getglobal(L, LUA_STRLIBNAME);
    lua_pushnil(L);
    lua_setfield(L, -2, "dump");
    lua_getglobal(L, LUA_LOADLIBNAME);
    lua_getfield(L, -1, "searchers");
    lua_pushcfunction(L, guard<findModule>);
    lua_rawseti(L, -2, 2);
    for (int i = 3; i <= 4; ++i) {
        lua_pushnil(L);
        lua_rawseti(L, -2, i);
    }
    lua_settop(L, 0);

    lua_register(L, "print", guard<print>);
    lua_register(L, "hotfix", guard<hotfix>);
    lua_register(L, "load", guard<loadText>);

    luaL_newmetatable(L, "place");
    for (auto [name, function] :
         std::initializer_list<std::pair<const char*, lua_CFunction>>{{"__index", guard<indexPlace>},
                                                                      {"__newindex", guard<writePlace>},
                                                                      {"__len", guard<placeLength>},
                                                                      {"__pairs", guard<pairsOfPlace>},
                                                                      {"__eq", guard<samePlace>},
                                                                      {"__gc", guard<endPlace>},
                                                                      {"__tostring", guard<namePlace>},
                                                                      {"__call", guard<raiseEvent>}})
        setFunction(L, name, function);
    lockMetatable(L);
    lua_pushglobaltable(L);
    setNamespace(L, "");
    openVectors(L);
}

}
