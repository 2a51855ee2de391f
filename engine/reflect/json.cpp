#include "engine/reflect/json.h"

#include "engine/reflect/help.h"
#include "engine/reflect/types.h"

#include <algorithm>
#include <charconv>

namespace engine {

Json parseJson(std::string_view text, std::string_view file) {
    constexpr int maxDepth = 200;
    int depth = 0, line = 1;
    bool inText = false;
    for (size_t i = 0; i < text.size(); ++i) { // check the nesting first, because the parser is recursive
        char c = text[i];
        if (c == '\n') ++line;
        if (inText) {
            if (c == '\\') ++i;
            else if (c == '"') inText = false;
        } else if (c == '/') { // a comment
            size_t end = text.substr(i, 2) == "/*"
                             ? text.find("*/", i + 2)
                             : text.find_first_of({"\n\r\0", 3}, i); // where a line comment ends for the parser
            if (end == text.npos) break;
            line += int(std::count(text.begin() + ptrdiff_t(i), text.begin() + ptrdiff_t(end), '\n'));
            i = text[end] == '*' ? end + 1 : end - 1;
        } else if (c == '"') {
            inText = true;
        } else if (c == '[' || c == '{') {
            if (++depth > maxDepth) throw Error("{0}, line {1}: nested too deep", file, line);
        } else if (c == ']' || c == '}') {
            --depth;
        }
    }
    try {
        return Json::parse(text, nullptr, true, true);
    } catch (const Json::parse_error& error) {
        size_t at = std::min(error.byte, text.size());
        auto lines = 1 + std::count(text.begin(), text.begin() + ptrdiff_t(at), '\n');
        std::string why = error.what();
        if (size_t colon = why.find(": "); colon != std::string::npos)
            why = why.substr(colon + 2); // omit the parser's own position
        for (std::string_view value : {"unexpected string", "unexpected number", "unexpected true", "unexpected false",
                                       "unexpected '{'", "unexpected '['"})
            if (why.find(value) != why.npos && (why.ends_with("expected '}'") || why.ends_with("expected ']'")))
                why += ". Is a comma missing before it?";
        bool isClosedAfterComma =
            why.find("value - unexpected ']'") != why.npos || why.find("key - unexpected '}'") != why.npos;
        if (isClosedAfterComma) why += ". Is there a comma too many before it?";
        if (why.find("key - unexpected '{'") != why.npos) why += ". Is a } missing before it?";
        // Word processors replace quotation marks; the parser's message would end in the middle of such a character.
        bool isSpecial = at > 0 && uint8_t(text[at - 1]) >= 0x80 && why.find("invalid literal") != why.npos;
        if (isSpecial) why = "there is a special character outside of \"straight quotes\"";
        throw Error("{0}, line {1}: {2}", file, lines, why);
    } catch (const Json::exception&) { // the parser doesn't report the line
        throw Error("{0}: there is a number that is too large", file);
    }
}

std::string reasonOf(const std::exception& error) {
    std::string why = error.what();
    size_t end = why.starts_with("[json.") ? why.find("] ") : why.npos;
    return end == why.npos ? why : why.substr(end + 2);
}

std::string JsonReader::text(const Json& json, const char* name, std::string_view fallback) {
    auto found = json.find(name);
    if (found == json.end()) return std::string(fallback);
    if (found->is_string()) return found->get<std::string>();
    Step step(*this, name);
    fail("wants a text");
}

std::string JsonReader::location() const { return file + (file.empty() || place.empty() ? "" : ", ") + place; }
void JsonReader::fail(std::string_view why) const { throw Error("{0}: {1}", location(), why); }

static Value plainValue(const Json& json) {
    if (json.is_boolean()) return Value(json.get<bool>());
    bool isLarge = json.is_number_unsigned() && json.get<uint64_t>() > uint64_t(INT64_MAX);
    if (json.is_number_integer() && !isLarge) return Value(json.get<int64_t>());
    if (json.is_number()) return Value(json.get<double>());
    if (json.is_string()) return Value(json.get<std::string>());
    return {};
}

static Value vectorValue(JsonReader& reader, Type::Kind kind, const Json& json) {
    size_t parts = kind == Type::Kind::Vector2 ? 2 : kind == Type::Kind::Vector3 ? 3 : 4;
    std::string wanted =
        kind == Type::Kind::Quaternion ? "wants 3 angles in degrees" : "wants " + std::to_string(parts) + " numbers";
    if (json.is_string()) {
        Color color;
        if (kind == Type::Kind::Color && parseColor(json.get<std::string>(), color)) return Value(color);
        reader.fail(wanted);
    }
    // A rotation may be given as three angles, a colour without its alpha, and a vector as one number for all parts.
    bool angles = kind == Type::Kind::Quaternion && json.is_array() && json.size() == 3;
    bool opaque = kind == Type::Kind::Color && json.is_array() && json.size() == 3;
    float numbers[4] = {0, 0, 0, 1};
    if (json.is_number() && kind != Type::Kind::Quaternion) {
        for (size_t i = 0; i < parts && !(kind == Type::Kind::Color && i == 3); ++i) numbers[i] = json.get<float>();
    } else if (json.is_array() && (json.size() == parts || angles || opaque)) {
        for (size_t i = 0; i < json.size(); ++i) {
            if (!json[i].is_number()) reader.fail("wants numbers");
            numbers[i] = json[i].get<float>();
        }
    } else {
        reader.fail(wanted);
    }
    auto [x, y, z, w] = numbers;
    switch (kind) {
    case Type::Kind::Vector2: return Value(Vector2(x, y));
    case Type::Kind::Vector3: return Value(Vector3(x, y, z));
    case Type::Kind::Vector4: return Value(Vector4(x, y, z, w));
    case Type::Kind::Color: return Value(Color{x, y, z, w});
    default: return Value(angles ? euler(x, y, z) : normalized(Quaternion(w, x, y, z)));
    }
}

// Instead of a reference to an object that isn't a component, JSON may contain the object itself with its fields.
// Returns the class of that object, or null for a reference, which has a "ref" or an "asset". The second result is true
// if "type" names the class; otherwise "type" is one of the fields.
static std::pair<const Class*, bool> classToMake(const Type& type, const Json& json) {
    auto textOf = [&](const char* name) {
        return json.contains(name) && json[name].is_string() ? json[name].get<std::string>() : "";
    };
    if (!json.is_object() || !textOf("ref").empty() || !textOf("asset").empty()) return {};
    const Class *wanted = type.objectClass(), *named = Class::find(textOf("type"));
    bool isNamed = named && (!wanted || named->isA(*wanted));
    if (isNamed) wanted = named;
    else if (json.contains("type") && wanted && !wanted->field("type")) return {};
    return {wanted && wanted->create && !wanted->isComponent ? wanted : nullptr, isNamed};
}

void JsonReader::read(const Type& type, void* at, const Json& json) {
    if (special(type, at, json)) return;
    try {
        switch (type.kind) {
        case Type::Kind::Flag:
        case Type::Kind::Whole:
        case Type::Kind::Number:
        case Type::Kind::Text:
            if (json.is_structured() || json.is_null()) fail("wants " + withArticle(type.describe()));
            if (type.kind == Type::Kind::Text && !json.is_string()) fail("wants a text");
            type.write(at, plainValue(json));
            return;
        case Type::Kind::Enumeration: {
            if (!json.is_array()) return type.write(at, plainValue(json));
            int64_t bits = 0; // combined flags
            const Enumeration* names = enumerationOf(*type.info);
            for (auto& name : json) {
                const int64_t* bit = names && name.is_string() ? names->find(name.get<std::string>()) : nullptr;
                if (!bit) fail("no value of " + type.describe() + ": " + name.dump());
                bits |= *bit;
            }
            return type.write(at, Value(bits));
        }
        case Type::Kind::Vector2:
        case Type::Kind::Vector3:
        case Type::Kind::Vector4:
        case Type::Kind::Quaternion:
        case Type::Kind::Color: return type.write(at, vectorValue(*this, type.kind, json));
        case Type::Kind::Any: return type.write(at, json.is_structured() ? reference(type, json) : plainValue(json));
        case Type::Kind::Class: return type.write(at, plainValue(json));
        case Type::Kind::Object:
            if (json.is_null()) return type.write(at, Value());
            if (auto [shared, isNamed] = classToMake(type, json); shared) {
                Value made(shared->create());
                readFields(*shared, made.object(), json, {isNamed ? "type" : ""});
                // `Content` does the same for assets in their own files.
                if (shared->method("afterLoad")) callMember(*made.object(), "afterLoad");
                return type.write(at, made);
            }
            return type.write(at, reference(type, json));
        case Type::Kind::Function:
        case Type::Kind::Table: fail("only scripts can fill this");
        case Type::Kind::List: {
            if (!json.is_array()) fail("wants a list");
            type.list->clear(at);
            const Type& element = type.list->element();
            for (size_t i = 0; i < json.size(); ++i) {
                Step step(*this, i);
                auto box = element.make();
                read(element, box.get(), json[i]);
                type.list->insert(at, i, element.inPlace() ? placeOf(element, box) : element.read(box.get()));
            }
            return;
        }
        case Type::Kind::Map: {
            if (!json.is_object()) fail("wants names with values");
            type.map->clear(at);
            const Type& element = type.map->element();
            for (auto& [key, value] : json.items()) {
                Step step(*this, key);
                auto box = element.make();
                read(element, box.get(), value);
                Value name(key);
                if (type.map->key().kind == Type::Kind::Whole) {
                    int64_t number = 0;
                    const char* end = key.data() + key.size();
                    auto [readEnd, failure] = std::from_chars(key.data(), end, number);
                    if (readEnd != end || failure != std::errc()) fail("this name must be a whole number");
                    name = Value(number);
                }
                type.map->set(at, name, element.inPlace() ? placeOf(element, box) : element.read(box.get()));
            }
            return;
        }
        case Type::Kind::Record:
            if (!json.is_object()) fail("wants " + withArticle(type.describe()) + " with its fields");
            return readFields(*type.objectClass(), at, json);
        case Type::Kind::Event: return listeners(type, at, json);
        }
    } catch (const Error& error) {
        if (std::string_view(error.what()).starts_with(location())) throw; // it names a location in this value
        fail(error.what());
    }
}

void JsonReader::readField(const Class& type, void* self, std::string_view name, const Json& json) {
    Step step(*this, name);
    const Field* field = type.field(name);
    if (!field) fail(type.name + " has no such field" + similarNames(type, name));
    if (void* at = field->at(self)) return read(*field->type, at, json);
    if (field->type->kind == Type::Kind::Object) { // `value` keeps the asset alive until the field does
        Value value = json.is_null() ? Value() : reference(*field->type, json);
        try {
            return field->write(self, value);
        } catch (const Error& error) {
            fail(error.what());
        }
    }
    auto box = field->type->make();
    read(*field->type, box.get(), json);
    try {
        field->write(self, field->type->inPlace() ? placeOf(*field->type, box) : field->type->read(box.get()));
    } catch (const Error& error) {
        fail(error.what());
    }
}

void JsonReader::readFields(const Class& type, void* self, const Json& json,
                            std::initializer_list<std::string_view> known) {
    for (auto& [name, value] : json.items())
        if (std::find(known.begin(), known.end(), name) == known.end()) readField(type, self, name, value);
}

Value JsonReader::reference(const Type&, const Json&) { fail("references are not supported here"); }
void JsonReader::listeners(const Type&, void*, const Json&) { fail("listeners are not supported here"); }

Json fieldsToJson(const Class& type, void* self) {
    Json json = Json::object();
    for (const Field* field : type.allFields()) {
        if (field->isStatic || !field->isStored) continue;
        void* at = field->at(self);
        if (!at) continue;
        Json value = toJson(*field->type, at);
        if (!value.is_discarded()) json[field->name] = std::move(value);
    }
    return json;
}

Json toJson(const Type& type, void* at) {
    auto discarded = Json(Json::value_t::discarded);
    switch (type.kind) {
    case Type::Kind::List: {
        Json list = Json::array();
        const Type& element = type.list->element();
        for (size_t i = 0; i < type.list->length(at); ++i) {
            void* entry = type.list->at(at, i);
            if (entry) list.push_back(toJson(element, entry));
            else list.push_back(type.list->get(at, i).flag());
        }
        return list;
    }
    case Type::Kind::Map: {
        Json map = Json::object();
        for (const Value& key : type.map->keys(at)) {
            Value value = type.map->get(at, key);
            auto box = type.map->element().make();
            type.map->element().write(box.get(), value);
            map[TypeOf<std::string>::from(key)] = toJson(type.map->element(), box.get());
        }
        return map;
    }
    case Type::Kind::Record: return fieldsToJson(*type.objectClass(), at);
    case Type::Kind::Event:
    case Type::Kind::Object:
    case Type::Kind::Function:
    case Type::Kind::Table:
    case Type::Kind::Class: return discarded;
    default: break;
    }
    Value value = type.read(at);
    Vector4 v = value.vector();
    switch (value.kind()) {
    case Value::Kind::Flag: return value.flag();
    case Value::Kind::Whole: return value.whole();
    case Value::Kind::Number: return value.number();
    case Value::Kind::Text: return value.text();
    case Value::Kind::Vector2: return Json::array({v.x, v.y});
    case Value::Kind::Vector3: return Json::array({v.x, v.y, v.z});
    case Value::Kind::Vector4:
    case Value::Kind::Quaternion:
    case Value::Kind::Color: return Json::array({v.x, v.y, v.z, v.w});
    case Value::Kind::None: return nullptr;
    default: return discarded;
    }
}

}
