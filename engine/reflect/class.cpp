#include "engine/reflect/class.h"

#include "engine/core/thread.h"
#include "engine/reflect/extend.h"

#include <algorithm>
#include <cmath>
#include <deque>

namespace engine {

// --- the registry: a class is described when it is first used

static Registration*& firstRegistration() {
    static Registration* first = nullptr;
    return first;
}

Registration::Registration(std::string_view name, const std::type_info& info, const std::type_info& base,
                           void (*describe)(Class&))
    : name(replaceAll(std::string(name), "::", ".")), info(info), base(&base), describe(describe),
      next(firstRegistration()) {
    firstRegistration() = this;
}
Registration::Registration(std::string_view name, const std::type_info& info, std::string_view names,
                           std::vector<int64_t> values)
    : name(replaceAll(std::string(name), "::", ".")), info(info), valueNames(names), values(std::move(values)),
      next(firstRegistration()) {
    firstRegistration() = this;
}

MoreMembers*& MoreMembers::first() {
    static MoreMembers* first = nullptr;
    return first;
}

class Registry {
public:
    std::unordered_map<std::type_index, Registration*> waiting;
    std::unordered_map<std::type_index, Class*> byType;
    std::unordered_map<std::string, Registration*> byName, byShortName; // null if several classes have the short name
    std::deque<Class> classes;
    std::deque<Enumeration> enumerations;
    std::unordered_map<std::type_index, Enumeration*> enumerationsByType;
    std::unordered_map<std::string, Enumeration*> enumerationsByName;
    std::recursive_mutex mutex; // because other threads also look up classes

    Registry() { collect(); }

    void collect() {
        for (Registration*& r = firstRegistration(); r; r = r->next) {
            if (!r->base) {
                addEnumeration(*r);
                continue;
            }
            waiting[r->info] = r;
            byName[r->name] = r;
            std::string shortName = r->name.substr(r->name.rfind('.') + 1);
            auto [found, fresh] = byShortName.emplace(shortName, r);
            if (!fresh && found->second != r) found->second = nullptr;
        }
    }

    void addEnumeration(Registration& r) {
        Enumeration& e = enumerations.emplace_back();
        e.name = r.name;
        auto names = split(r.valueNames, ',');
        for (size_t i = 0; i < r.values.size(); ++i) e.values.emplace_back(trimmed(names[i]), r.values[i]);
        enumerationsByType[r.info] = &e;
        enumerationsByName[e.name] = &e;
    }

    const Class* find(const std::type_info& info) {
        std::lock_guard lock(mutex);
        if (auto found = byType.find(info); found != byType.end()) return found->second;
        auto found = waiting.find(info);
        return found == waiting.end() ? nullptr : &describe(*found->second);
    }

    const Class& describe(Registration& r) {
        if (auto found = byType.find(r.info); found != byType.end()) return *found->second;
        const Class* base = *r.base == typeid(Record) ? nullptr : find(*r.base);
        if (*r.base != typeid(Record) && !base)
            throw Error("{1}, the base class of {0}, is not described", r.name, typeName(*r.base));
        Class& target = classes.emplace_back();
        target.name = r.name;
        target.info = &r.info;
        target.base = base;
        if (base) target.lineage = base->lineage;
        target.lineage.push_back(&target);
        byType[r.info] = &target;
        r.describe(target);
        for (MoreMembers* more = MoreMembers::first(); more; more = more->next)
            if (more->info == r.info) more->describe(target);
        return target;
    }
};

static Registry& registry() {
    static Registry registry;
    return registry;
}

const Class* Class::of(const std::type_info& info) { return registry().find(info); }
const Class& Class::require(const std::type_info& info) {
    if (const Class* found = of(info)) return *found;
    throw Error("{0} is not described", typeName(info));
}

const Class* Class::find(std::string_view name) {
    std::lock_guard lock(registry().mutex);
    std::string key = replaceAll(std::string(name), "::", ".");
    auto full = registry().byName.find(key);
    if (full != registry().byName.end()) return &registry().describe(*full->second);
    auto brief = registry().byShortName.find(key);
    if (brief == registry().byShortName.end()) return nullptr;
    if (!brief->second) {
        std::string all;
        for (auto& each : allNames())
            if (each.ends_with("." + key)) all += (all.empty() ? "" : " or ") + each;
        throw Error("several classes are called {0}: is it {1}?", name, all);
    }
    return &registry().describe(*brief->second);
}

std::vector<const Class*> Class::all() {
    std::vector<const Class*> list;
    for (auto& [name, registration] : registry().byName) list.push_back(registry().find(registration->info));
    std::sort(list.begin(), list.end(), [](auto a, auto b) { return a->name < b->name; });
    return list;
}

std::vector<std::string> Class::allNames() {
    std::vector<std::string> names;
    for (auto& [name, registration] : registry().byName) names.push_back(name);
    std::sort(names.begin(), names.end());
    return names;
}

const Class& classOf(const Object& object) {
    Life* life = object.life();
    if (!life->description) {
        const Class* found = Class::of(typeid(object));
        life->description = found ? found : &classOf<Object>();
    }
    return *static_cast<const Class*>(life->description);
}

std::string_view Class::shortName() const { return std::string_view(name).substr(name.rfind('.') + 1); }

const Field* Class::field(std::string_view wanted) const {
    for (const Class* c = this; c; c = c->base)
        if (auto found = c->fieldsByName.find(wanted); found != c->fieldsByName.end()) return found->second;
    return nullptr;
}
const Method* Class::method(std::string_view wanted) const {
    for (const Class* c = this; c; c = c->base)
        if (auto found = c->methodsByName.find(wanted); found != c->methodsByName.end()) return found->second;
    return nullptr;
}
std::vector<const Field*> Class::allFields() const {
    std::vector<const Field*> list;
    for (const Class* c : lineage)
        for (auto& field : c->fields) list.push_back(field.get());
    return list;
}

const int64_t* Enumeration::find(std::string_view wanted) const {
    for (auto& [name, value] : values)
        if (name == wanted) return &value;
    return nullptr;
}
std::string Enumeration::nameOf(int64_t wanted) const {
    for (auto& [name, value] : values)
        if (value == wanted) return name;
    return std::to_string(wanted);
}
const Enumeration* enumerationOf(const std::type_info& info) {
    auto found = registry().enumerationsByType.find(info);
    return found == registry().enumerationsByType.end() ? nullptr : found->second;
}
const Enumeration* findEnumeration(std::string_view name) {
    auto found = registry().enumerationsByName.find(std::string(name));
    return found == registry().enumerationsByName.end() ? nullptr : found->second;
}
std::vector<const Enumeration*> allEnumerations() {
    std::vector<const Enumeration*> list;
    for (auto& enumeration : registry().enumerations) list.push_back(&enumeration);
    return list;
}

// --- describing

Field& ClassEditor::addField(std::string_view name, const Type& type) {
    auto& field = *target.fields.emplace_back(std::make_unique<Field>());
    field.name = name;
    field.type = &type;
    target.fieldsByName[field.name] = &field;
    return field;
}

Method& ClassEditor::addMethod(std::string_view name, std::unique_ptr<Method> method) {
    Method& added = *method;
    added.name = name;
    if (auto found = target.methodsByName.find(name); found != target.methodsByName.end()) {
        Method* last = found->second;
        while (last->overload) last = last->overload.get();
        last->overload = std::move(method);
    } else {
        target.methods.push_back(std::move(method));
        target.methodsByName[added.name] = &added;
    }
    return added;
}
void ClassEditor::MethodEditor::set(std::vector<Value> values) {
    if (values.size() > method.parameters.size()) throw Error("{0} has more defaults than parameters", method.name);
    method.defaults = std::move(values);
}

// --- reading, writing, calling

Value Field::read(void* self, Object* owner) const {
    if (get) return get(self);
    void* where = at(self);
    if (!type->inPlace()) return type->read(where);
    return Value(Keep<Place>(new Place(*type, where, isStatic ? nullptr : owner)));
}
void Field::write(void* self, const Value& value) const {
    if (!canWrite) throw Error("{0} can only be read", name);
    try {
        if (set) set(self, value);
        else if (isProperty) throw Error("it can only be read");
        else type->write(at(self), value);
    } catch (const Error& error) {
        throw Error("{0}: {1}", name, error.what());
    }
}

static int fit(const Method& method, const Call& call) {
    size_t fixed = method.parameters.size() - method.takesRest;
    if (call.count > fixed) {
        for (size_t i = fixed; i < call.count && !method.takesRest; ++i)
            if (!call.arguments[i].isNone()) return 0;
    } else if (call.count < method.minArguments()) {
        return 0;
    }
    int sum = 1;
    for (size_t i = 0; i < fixed && i < call.count; ++i) {
        int one = method.parameters[i]->fits(call.arguments[i]);
        // Fractions are accepted here, so that they raise an error instead of selecting an overload for texts.
        if (!one && method.parameters[i]->kind == Type::Kind::Whole && call.arguments[i].isNumber()) one = 1;
        if (!one) return 0;
        sum += one == 2 ? 3 : 1;
    }
    return sum;
}

void Method::call(Call& call) const {
    const Method* chosen = this;
    if (overload) {
        int best = 0;
        size_t nearest = 0;
        for (const Method* m = this; m; m = m->overload.get()) {
            int sum = fit(*m, call);
            size_t spare = m->parameters.size() > call.count ? m->parameters.size() - call.count : 0;
            // Of two equal matches, prefer the one that needs fewer default values.
            if (sum > best || (sum && sum == best && spare < nearest)) best = sum, nearest = spare, chosen = m;
        }
        if (!best) {
            std::string got;
            for (size_t i = 0; i < call.count; ++i) got += (i ? ", " : "") + call.arguments[i].describe();
            throw Error("{0} does not accept these arguments: ({1})", name, got);
        }
    }
    size_t wanted = chosen->parameters.size();
    if (call.count >= wanted && !chosen->takesRest) return chosen->invoke(call);
    if (call.count < chosen->minArguments())
        throw Error("{0} wants {1} arguments, got {2}", name, chosen->minArguments(), call.count);
    Value filled[16];
    if (wanted > std::size(filled)) throw Error("{0} has too many parameters", name);
    const Value* given = call.arguments;
    size_t fixed = wanted - chosen->takesRest;
    for (size_t i = 0; i < fixed; ++i)
        filled[i] = i < call.count ? given[i] : chosen->defaults[i - chosen->minArguments()];
    if (chosen->takesRest) {
        auto rest = std::make_shared<Rest>();
        for (size_t i = fixed; i < call.count; ++i) rest->push_back(given[i]);
        filled[fixed] = placeOf(typeOf<Rest>(), rest);
    }
    call.arguments = filled;
    chosen->invoke(call);
    call.arguments = given;
}

Value readMember(Object& object, std::string_view name) {
    if (const Field* field = classOf(object).field(name)) return field->read(&object, &object);
    throw Error("{0} has no field {1}", classOf(object).name, name);
}
Value callMember(Object& object, std::string_view name, std::span<const Value> arguments) {
    const Method* method = classOf(object).method(name);
    if (!method) throw Error("{0} has no operation {1}", classOf(object).name, name);
    Call call;
    call.self = call.owner = &object;
    call.arguments = arguments.data();
    call.count = arguments.size();
    method->call(call);
    return std::move(call.results[0]);
}

// --- hot fixes

static HotfixSlot*& firstHotfix() {
    static HotfixSlot* first = nullptr;
    return first;
}
HotfixSlot::HotfixSlot(const std::type_info& owner, const char* operation)
    : owner(owner), operation(operation), next(std::exchange(firstHotfix(), this)) {}

static HotfixSlot* findHotfix(const Class& type, std::string_view operation) {
    for (HotfixSlot* slot = firstHotfix(); slot; slot = slot->next)
        if (slot->owner == *type.info && operation == slot->operation) return slot;
    return nullptr;
}
std::vector<std::string> hotfixesOf(const Class& type) {
    std::vector<std::string> names;
    for (HotfixSlot* slot = firstHotfix(); slot; slot = slot->next)
        if (slot->owner == *type.info) names.push_back(slot->operation);
    std::sort(names.begin(), names.end());
    return names;
}

void setHotfix(const Class& type, std::string_view operation, Keep<Function> function) {
    HotfixSlot* slot = findHotfix(type, operation);
    if (!slot) {
        for (const Class* base = type.base; base; base = base->base)
            if (findHotfix(*base, operation))
                throw Error("{0} inherits {1} from {2}: replace it there", type.name, operation, base->name);
        auto replaceable = hotfixesOf(type);
        if (replaceable.empty()) throw Error("{0} has no operation that can be replaced", type.name);
        std::string known =
            type.method(operation) ? "{0}.{1} can't be replaced" : "{0} has no operation {1} to replace";
        std::string near = nearestNames(operation, replaceable);
        throw Error(near.empty() ? known : known + "; {2} can", type.name, operation, near);
    }
    slot->isFilled = bool(function);
    slot->function = std::move(function);
}

void clearHotfixes() {
    for (HotfixSlot* slot = firstHotfix(); slot; slot = slot->next) {
        slot->isFilled = false;
        slot->function = nullptr;
    }
}
bool hotfixApplies(const HotfixSlot& slot, const void* self) {
    return mainThread().isHere() && slot.function &&
           std::find(slot.running.begin(), slot.running.end(), self) == slot.running.end();
}

// --- suggestions for unknown names

// The edit distance: 2 for each letter that differs, is missing or is swapped with its neighbour; 1 for a wrong case.
static int distance(std::string_view a, std::string_view b) {
    std::vector<std::vector<int>> cost(a.size() + 1, std::vector<int>(b.size() + 1));
    for (size_t i = 0; i <= a.size(); ++i) {
        for (size_t j = 0; j <= b.size(); ++j) {
            if (!i || !j) {
                cost[i][j] = 2 * int(i + j);
                continue;
            }
            char x = a[i - 1], y = b[j - 1];
            int other = x == y ? 0 : std::tolower(uint8_t(x)) == std::tolower(uint8_t(y)) ? 1 : 2;
            cost[i][j] = std::min({cost[i - 1][j] + 2, cost[i][j - 1] + 2, cost[i - 1][j - 1] + other});
            if (i > 1 && j > 1 && x == b[j - 2] && y == a[i - 2])
                cost[i][j] = std::min(cost[i][j], cost[i - 2][j - 2] + 2);
        }
    }
    return cost[a.size()][b.size()];
}

std::string nearestNames(std::string_view wanted, const std::vector<std::string>& names) {
    std::vector<std::pair<int, std::string_view>> near;
    for (auto& name : names) {
        int letters = int(std::max(wanted.size(), name.size())), far = distance(wanted, name);
        bool isPart = wanted.size() > 3 && lowered(name).find(lowered(wanted)) != std::string::npos;
        if (isPart || far <= letters * 2 / 3) near.emplace_back(isPart ? std::min(far, 4) : far, name);
    }
    std::sort(near.begin(), near.end());
    near.erase(std::unique(near.begin(), near.end()), near.end());
    std::string text;
    for (size_t i = 0; i < std::min<size_t>(near.size(), 3); ++i) {
        if (near[i].first > near[0].first * 3 / 2) break; // much less similar than the best one
        text += (i ? " or " : "") + std::string(near[i].second);
    }
    return text;
}

}

DESCRIBE(engine::Object, engine::Record) {}
DESCRIBE(engine::Asset, engine::Object) { field<&Asset::name>("name"); }
