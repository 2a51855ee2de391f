/*
 * Gives values of many kinds a single type by keeping a kind tag beside a union and running by
 * hand the construction, copying and destruction that the tag calls for. Objects are held through
 * their life record, so a value notices when its object is gone and then counts as none. Counted
 * objects are also kept alive by an owner count. Places build on this: they form chains from a
 * part to its whole, and the address is worked out from the root on each access.
 */
#include "engine/reflect/value.h"

#include "engine/reflect/class.h"
#include "engine/reflect/help.h"

#include <array>
#include <cmath>
#include <typeinfo>

namespace engine {

namespace {
struct Nature {
    // Null in an unused slot, so it matches no class.
    const std::type_info* type;
    Value::Kind kind;
    bool isCounted;
};
}

// Caches the result for each class, because the four casts take 200 instructions and scripts use objects all the time.
static Nature natureOf(Object& object) {
    // One table per thread needs no lock. Classes whose type addresses share a slot overwrite each
    // other, which costs only a new set of casts, because the stored type is compared before use.
    static thread_local std::array<Nature, 256> known{};
    const std::type_info& type = typeid(object);
    Nature& nature = known[(reinterpret_cast<uintptr_t>(&type) >> 4) % known.size()];
    if (nature.type == &type) return nature;
    Value::Kind kind = dynamic_cast<Function*>(&object) ? Value::Kind::Function
                       : dynamic_cast<Table*>(&object)  ? Value::Kind::Table
                       : dynamic_cast<Place*>(&object)  ? Value::Kind::Place
                                                        : Value::Kind::Object;
    return nature = {&type, kind, dynamic_cast<Counted*>(&object) != nullptr};
}

// A null or dead object leaves the kind at None, with no count taken.
Value::Value(engine::Object* object) {
    if (!object || !object->isAlive()) return;
    Nature nature = natureOf(*object);
    kind_ = nature.kind;
    data.object = {object, object->life(), nature.isCounted};
    // Each object value holds one reference to the life record, which `clear` gives back. Only
    // counted objects also get an owner, so a value never keeps other objects alive.
    object->life()->refer();
    if (nature.isCounted) object->life()->owners.fetch_add(1, std::memory_order_relaxed);
}

// Expects that this value holds nothing that needs release, since it overwrites the union;
// assignment calls `clear` first.
void Value::copy(const Value& other) {
    kind_ = other.kind_;
    if (kind_ == Kind::Text) {
        new (&data.text) std::string(other.data.text);
    } else if (kind_ >= Kind::Object) {
        data.object = other.data.object;
        data.object.life->refer();
        if (data.object.isCounted) data.object.life->owners.fetch_add(1, std::memory_order_relaxed);
    } else {
        data.vector = other.data.vector; // also copies numbers and classes, because `vector` is larger than they are
    }
}

void Value::take(Value& other) noexcept {
    kind_ = other.kind_;
    if (kind_ == Kind::Text) {
        new (&data.text) std::string(std::move(other.data.text));
        other.data.text.~basic_string();
    } else if (kind_ >= Kind::Object) {
        // The counts move along with the pointer, so neither changes here.
        data.object = other.data.object;
    } else {
        data.vector = other.data.vector;
    }
    // Without this, the destructor of `other` would release the same text or object again.
    other.kind_ = Kind::None;
}

void Value::clear() noexcept {
    Kind kind = kind_;
    // Set before the release, because deleting the target can run code that reaches this value,
    // which then finds it empty.
    kind_ = Kind::None;
    if (kind == Kind::Text) {
        data.text.~basic_string();
    } else if (kind >= Kind::Object) {
        Held held = data.object;
        if (held.isCounted && held.life->owners.fetch_sub(1, std::memory_order_acq_rel) == 1) delete held.target;
        // Comes after the delete, so that this value's reference to the life record lasts until
        // the object is gone.
        held.life->forget();
    }
}

int64_t Value::whole() const {
    if (kind_ == Kind::Whole || kind_ == Kind::Flag) return data.whole;
    // The limit lies below 2^63, so the cast can't overflow. It cuts towards zero, so 2.9 gives 2
    // and -2.9 gives -2; NaN fails the comparison and gives 0.
    return kind_ == Kind::Number && std::abs(data.number) < 9e18 ? int64_t(data.number) : 0;
}
const std::string& Value::text() const {
    static const std::string none;
    return kind_ == Kind::Text ? data.text : none;
}
Function* Value::function() const {
    // The static cast relies on `natureOf`, which picks this kind only after a dynamic cast to
    // Function succeeds. A destroyed function gives null.
    return kind_ == Kind::Function ? static_cast<engine::Function*>(object()) : nullptr;
}
Table* Value::table() const { return kind_ == Kind::Table ? static_cast<engine::Table*>(object()) : nullptr; }
Place* Value::place() const { return kind_ == Kind::Place ? static_cast<engine::Place*>(object()) : nullptr; }

bool Value::operator==(const Value& other) const {
    // Two integers are compared as integers, because as doubles 2^53 and 2^53 + 1 would be equal.
    // A mixed pair is compared as doubles, so 3 equals 3.0. Flags aren't numbers, so true differs
    // from 1.
    if (isNumber() && other.isNumber())
        return kind_ == Kind::Whole && other.kind_ == Kind::Whole ? data.whole == other.data.whole
                                                                  : number() == other.number();
    // A destroyed object equals None and any other destroyed object.
    if (isNone() || other.isNone()) return isNone() && other.isNone();
    if (kind_ != other.kind_) return false;
    switch (kind_) {
    case Kind::None: return true;
    case Kind::Flag: return data.whole == other.data.whole;
    case Kind::Text: return data.text == other.data.text;
    case Kind::Class: return data.type == other.data.type;
    case Kind::Object:
    case Kind::Function:
    case Kind::Table:
    case Kind::Place: return object() == other.object();
    default: return vector() == other.vector();
    }
}

std::string Value::describe() const {
    if (isNone()) return kind_ == Kind::None ? "none" : "a destroyed object";
    switch (kind_) {
    case Kind::None: return "none";
    case Kind::Flag: return data.whole ? "true" : "false";
    case Kind::Whole: return "the number " + std::to_string(data.whole);
    case Kind::Number: return "the number " + numberText(data.number);
    case Kind::Text:
        return "the text \"" + (data.text.size() > 60 ? textPart(data.text, 0, 57) + "..." : data.text) + "\"";
    case Kind::Vector2:
    case Kind::Vector3:
    case Kind::Vector4: return "a vector";
    case Kind::Quaternion: return "a rotation";
    case Kind::Color: return "a colour";
    case Kind::Class: return "the class " + data.type->name;
    case Kind::Function: return "a function";
    case Kind::Table: return "a table";
    case Kind::Place: return withArticle(place()->type.describe());
    case Kind::Object: return withArticle(classOf(*object()).name);
    }
    return {};
}

Keep<Place> Place::field(const Type& type, Keep<Place> whole, ptrdiff_t offset) {
    Keep<Place> part(new Place(type, nullptr, static_cast<engine::Object*>(nullptr)));
    // The part keeps its whole alive as a Place, but has no owner itself; the check for a
    // destroyed owner happens at the root of the chain.
    part->whole = std::move(whole);
    part->offset = offset;
    return part;
}
Keep<Place> Place::entry(const Type& type, Keep<Place> list, size_t index) {
    Keep<Place> part = field(type, std::move(list), 0);
    part->index = index;
    return part;
}
void* Place::at() {
    // `hasOwner` tells a place whose owner has gone from one that never had an owner, such as a
    // copy in a box.
    if (hasOwner && !owner) throw Error("the object that this {0} belongs to is destroyed", type.describe());
    if (!whole) return address;
    // Recurses up to the root. For entry 2 of a list at offset 16 in a component, the entry asks
    // the field, which adds 16 to the root's address, and the list type then finds entry 2.
    if (index == noIndex) return static_cast<char*>(whole->at()) + offset;
    void* list = whole->at();
    // Checked on each access, because the list may have become shorter since this place was made.
    if (index >= whole->type.list->length(list)) throw Error("this entry is no longer in its list");
    return whole->type.list->at(list, index);
}

}
