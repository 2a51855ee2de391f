#include "engine/reflect/help.h"

#include "engine/reflect/describe.h"
#include "engine/reflect/json.h"

#include <algorithm>
#include <charconv>

namespace engine {

static std::span<const Remark>& remarks() {
    static std::span<const Remark> all;
    return all;
}
Remarks::Remarks(std::span<const Remark> all) { remarks() = all; }

static Remark remarkOf(std::string_view owner, std::string_view member = {}) {
    for (auto& remark : remarks())
        if (owner == remark.owner && member == remark.member) return remark;
    return {"", "", "", ""};
}

// --- lines of the help

static void addLine(std::string& text, std::string line, std::string_view remark) {
    constexpr size_t column = 56;
    if (!remark.empty())
        line += std::string(line.size() < column ? column - line.size() : 2, ' ') + std::string(remark);
    text += line + "\n";
}

// --- signatures of functions, taken from the C++ name of their type, "std::function<void (dao::MainPlayer)>"

// Splits "A, B<C, D>" at its outer commas.
static std::vector<std::string_view> partsOf(std::string_view list) {
    std::vector<std::string_view> parts;
    size_t from = 0;
    int depth = 0;
    for (size_t i = 0; i <= list.size(); ++i) {
        char c = i < list.size() ? list[i] : ',';
        depth += (c == '<' || c == '(') - (c == '>' || c == ')');
        if (c != ',' || (depth && i < list.size())) continue;
        if (i > from) parts.push_back(list.substr(from, i - from));
        from = i + 1;
    }
    return parts;
}

static std::string kindNamed(std::string_view code) {
    while (code.starts_with(' ')) code.remove_prefix(1);
    if (code.starts_with("const ")) code.remove_prefix(6);
    for (std::string_view tail : {"&", "*", " const", " "})
        if (code.ends_with(tail)) return kindNamed(code.substr(0, code.size() - tail.size()));
    size_t open = std::min(code.find('<'), code.size());
    std::string_view outer = code.substr(0, open),
                     inner = open < code.size() ? code.substr(open + 1, code.rfind('>') - open - 1) : "";
    auto part = [&](size_t index) { return kindNamed(partsOf(inner).at(index)); };
    if (outer == "std::function") {
        size_t bracket = inner.size(); // will be the opening bracket of the arguments, which come last
        int depth = 0;
        do --bracket, depth += (inner[bracket] == ')') - (inner[bracket] == '(');
        while (depth);
        std::string arguments, result = kindNamed(inner.substr(0, bracket));
        for (auto argument : partsOf(inner.substr(bracket + 1, inner.size() - bracket - 2)))
            arguments += (arguments.empty() ? "" : ", ") + kindNamed(argument);
        return "function(" + arguments + ")" + (result.empty() ? "" : " -> " + result);
    }
    if (outer == "std::optional") return part(0) + " or nil";
    if (outer == "std::vector") return "list of " + part(0);
    if (outer == "std::map" || outer == "std::unordered_map") return "map of " + part(1);
    if (outer == "engine::Ref" || outer == "engine::Keep") return part(0);
    if (outer == "engine::Task") return "engine.Awaitable" + (inner == "void" ? "" : " of " + part(0));
    if (outer.ends_with("basic_string") || outer.ends_with("basic_string_view")) return "text";
    if (outer == "glm::vec") return "vector";
    if (outer == "glm::qua") return "rotation";
    if (outer == "void") return "";
    if (outer == "bool") return "flag";
    if (outer == "float" || outer == "double") return "number";
    for (std::string_view whole : {"int", "long", "short", "char"})
        if (outer.ends_with(whole) && outer.find(':') == outer.npos) return "whole number";
    if (outer == "engine::Color") return "colour";
    if (outer == "engine::Function") return "function";
    if (outer == "engine::Table") return "table";
    std::string name = replaceAll(std::string(code), "::", ".");
    if (findEnumeration(name)) return name;
    const Class* type = Class::find(name);
    return type ? type->name : "value";
}

static std::string kindOf(const Type& type) {
    if (type.kind == Type::Kind::Function || type.kind == Type::Kind::Any) return kindNamed(typeName(*type.info));
    if (type.kind != Type::Kind::Event) return type.describe();
    std::string arguments;
    for (size_t i = 0; i < type.event->argumentCount; ++i)
        arguments += (i ? ", " : "") + kindOf(*type.event->argument(i));
    return "(" + arguments + ")";
}

static std::string shown(const Value& value) {
    if (value.kind() == Value::Kind::Text) return "\"" + value.text() + "\"";
    if (value.kind() == Value::Kind::Flag) return value.flag() ? "true" : "false";
    if (value.isNumber()) return TypeOf<std::string>::from(value);
    return value.isNone() ? "nil" : value.describe();
}

static std::string shortest(float number) { // 0.1; a double would show the rounding error of the float
    char text[32];
    return {text, std::to_chars(text, std::end(text), number).ptr};
}

static void shorten(Json& json) {
    if (json.is_number_float()) json = std::stod(shortest(json.get<float>()));
    else if (json.is_structured())
        for (Json& part : json) shorten(part);
}

// The default value of a field, read from a new object. Of the properties, only plain values that content sets can be
// read from an object that isn't in use.
static std::string defaultOf(const Field& field, void* fresh) {
    void* at = fresh || field.isStatic ? field.at(fresh) : nullptr;
    std::shared_ptr<void> copy;
    if (field.isProperty && field.isStored && fresh && field.type->kind <= Type::Kind::Enumeration) {
        copy = field.type->make();
        field.type->write(copy.get(), field.get(fresh));
        at = copy.get();
    }
    if (!at || field.locate || field.type->inPlace() || !field.type->read) return {};
    Value value = field.type->read(at);
    if (value.isNone()) return {};
    if (field.type->kind == Type::Kind::Number && field.type->size == sizeof(float))
        return shortest(float(value.number()));
    auto names = field.type->kind == Type::Kind::Enumeration ? enumerationOf(*field.type->info) : nullptr;
    if (names) return names->nameOf(value.whole());
    Json json = toJson(*field.type, at);
    shorten(json);
    return json.is_structured() ? json.dump() : shown(value);
}

// Returns the parameter names of this overload from "hand;hand,amplitude". `Method::parameters` may or may not contain
// output parameters such as ">hitInfo".
static std::vector<std::string> namesFor(const Method& method, std::string_view overloads) {
    size_t wanted = method.parameters.size();
    for (auto& overload : split(overloads, ';')) {
        auto names = split(overload, ',');
        size_t results =
            size_t(std::count_if(names.begin(), names.end(), [](auto& name) { return name.starts_with('>'); }));
        if (names.size() == wanted || names.size() - results == wanted) return names;
    }
    return {};
}

static std::string signatureOf(const Method& method, std::vector<std::string> names) {
    std::string text, results = method.result ? kindOf(method.result()) : "";
    bool hasOutputs = names.size() > method.parameters.size(); // then ">hitInfo" is listed as a result
    for (auto& name : names) {
        if (!name.starts_with('>')) continue;
        name.erase(0, 1);
        if (hasOutputs) results += (results.empty() ? "" : ", ") + std::exchange(name, "");
    }
    if (hasOutputs) std::erase(names, "");
    for (size_t i = 0; i < method.parameters.size(); ++i) {
        bool isRest = method.takesRest && i + 1 == method.parameters.size();
        text += (i ? ", " : "") + (i < names.size() && !names[i].empty() ? names[i] + ": " : std::string());
        text += isRest ? "…" : kindOf(*method.parameters[i]);
        if (!isRest && i >= method.minArguments()) text += " = " + shown(method.defaults[i - method.minArguments()]);
    }
    return "(" + text + ")" + (results.empty() ? "" : " -> " + results);
}

// --- classes

static void describeMembers(std::string& text, const Class& type, const Class& asked, void* fresh) {
    std::string fields, events, operations;
    for (auto& field : type.fields) {
        std::string_view remark = remarkOf(type.name, field->name).text;
        if (field->type->kind == Type::Kind::Event) {
            addLine(events, "  " + field->name + kindOf(*field->type), remark);
            continue;
        }
        std::string line = "  " + field->name + ": " + kindOf(*field->type), start = defaultOf(*field, fresh);
        if (!start.empty()) line += " = " + start;
        if (field->isStatic) line += ", static";
        if (!field->canWrite) line += ", read-only";
        addLine(fields, line, remark);
    }
    auto replaceable = hotfixesOf(type);
    for (auto& first : type.methods) {
        Remark remark = remarkOf(type.name, first->name);
        bool canFix = std::erase(replaceable, first->name);
        auto comments = split(remark.text, '\n'); // one line per overload if they differ
        for (const Method* method = first.get(); method; method = method->overload.get()) {
            std::string line = std::string("  ") + (method->isStatic ? "." : ":") + method->name +
                               signatureOf(*method, namesFor(*method, remark.more));
            addLine(operations, line + (canFix ? " *" : ""), comments.front());
            if (comments.size() > 1) comments.erase(comments.begin());
        }
    }
    if (&type != &asked && !(fields + events + operations).empty()) text += "\nFrom " + type.name + "\n";
    if (!fields.empty()) text += "\nFields\n" + fields;
    if (!events.empty()) text += "\nEvents and their arguments\n" + events;
    if (!operations.empty()) text += "\nOperations (* hotfix can replace it)\n" + operations;
    std::string others;
    for (auto& name : replaceable) others += (others.empty() ? "" : ", ") + name;
    if (!others.empty()) text += "\nOther operations that hotfix can replace\n  " + others + "\n";
}

static std::string describeClass(const Class& type) {
    Remark remark = remarkOf(type.name);
    std::string text = type.name;
    if (type.base) text += ", a kind of " + type.base->name;
    text += *remark.more ? " (" + std::string(remark.more) + ")\n" : "\n";
    if (*remark.text) text += std::string(remark.text) + "\n";
    std::string constants;
    for (auto& [name, value] : type.constants) constants += "  " + name + " = " + shown(value) + "\n";
    for (auto* names : allEnumerations()) {
        if (!names->name.starts_with(type.name + ".")) continue;
        constants += "  " + names->name.substr(type.name.size() + 1) + ":";
        for (auto& [name, number] : names->values) constants += " " + name + " " + std::to_string(number);
        constants += "\n";
    }
    if (!constants.empty()) text += "\nValues\n" + constants;
    if (type.constructor) {
        text += "\nMade with\n";
        for (const Method* m = type.constructor.get(); m; m = m->overload.get())
            text += "  " + type.name + signatureOf(*m, {}) + "\n";
    }

    std::shared_ptr<void> record = type.makeRecord ? type.makeRecord() : nullptr;
    std::unique_ptr<Object> object(type.create ? type.create() : nullptr);
    for (auto at = type.lineage.rbegin(); at != type.lineage.rend(); ++at)
        describeMembers(text, **at, type, type.isRecord ? record.get() : object.get());
    return text;
}

static std::string describeAll() {
    std::map<std::string, std::string> folders;
    for (const Class* type : Class::all()) {
        Remark remark = remarkOf(type->name);
        addLine(folders[std::filesystem::path(remark.more).parent_path()], "  " + type->name, remark.text);
    }
    std::string text;
    for (auto& [folder, classes] : folders)
        text += (text.empty() ? "" : "\n") + (folder.empty() ? "elsewhere" : folder) + "\n" + classes;
    return text;
}

std::string similarNames(const std::vector<std::string>& names, std::string_view wanted) {
    std::string near = nearestNames(wanted, names);
    return near.empty() ? "" : ", but " + near;
}

std::string similarNames(const Class& type, std::string_view wanted) {
    std::vector<std::string> names;
    for (const Class* own : type.lineage) {
        for (auto& field : own->fields) names.push_back(field->name);
        for (auto& method : own->methods) names.push_back(method->name);
    }
    return similarNames(names, wanted);
}

std::string withArticle(std::string_view name) {
    bool isAbbreviation = name.starts_with("UI") || name.starts_with("URL"); // "a UIPointer", but "an Updater"
    bool hasVowel = !name.empty() && std::string_view("AEIOUaeio").find(name[0]) != std::string_view::npos;
    return (hasVowel && !isAbbreviation ? "an " : "a ") + std::string(name);
}

// Scripts use vectors, rotations and colours like classes, but they are plain values. The functions that are called by
// their names, such as engine.Vector3.Cross, are in described classes.
struct PlainType {
    std::string_view name, parts, properties, functions;
};
static constexpr PlainType plainTypes[] = {
    {"engine.Vector2", "x, y", ", length, normalized", ""},
    {"engine.Vector3", "x, y, z", ", length, normalized", "engine.VectorMaths"},
    {"engine.Vector4", "x, y, z, w", ", length, normalized", ""},
    {"engine.Quaternion", "x, y, z, w", ", eulerAngles, normalized", "engine.TurnMaths"},
    {"engine.Color", "r, g, b, a", "", ""},
};

static const PlainType* findPlainType(std::string_view name) {
    for (auto& type : plainTypes)
        if (name == type.name || name == type.name.substr(sizeof "engine." - 1)) return &type;
    return nullptr;
}

static std::string describePlainType(const PlainType& type) {
    std::string text =
        format("{0}, a value that scripts receive as a copy\n\nFields\n  {1}{2}\n\nMade with\n  {0}({1})\n", type.name,
               type.parts, type.properties);
    if (const Class* functions = Class::find(type.functions)) describeMembers(text, *functions, *functions, nullptr);
    return text;
}

// The help for "DropItem", "Hestan.Grabbable.DropItem" or "engine.Find", for each class that has the member.
static std::string describeMember(std::string_view name) {
    size_t dot = name.find_last_of(".:");
    std::string_view owner = name.substr(0, dot == name.npos ? 0 : dot), member = name.substr(dot + 1);
    if (owner == "engine") owner = "engine.Functions";
    if (auto* plain = findPlainType(owner); plain && !plain->functions.empty()) owner = plain->functions;
    std::string text;
    for (const Class* type : Class::all()) {
        if (!owner.empty() && type->name != owner) continue;
        for (const Class* from :
             owner.empty() ? std::vector{type} : std::vector(type->lineage.rbegin(), type->lineage.rend())) {
            std::string all, own;
            describeMembers(all, *from, *from, nullptr);
            for (auto& line : split(all, '\n')) {
                size_t start = line.find_first_not_of(" .:"), end = line.find_first_of(":(", start);
                if (line.starts_with("  ") && start != line.npos && line.substr(start, end - start) == member)
                    own += line + "\n";
            }
            if (!own.empty()) text += from->name + "\n" + own;
        }
    }
    return text;
}

std::string describe(std::string_view name) {
    if (name.empty()) return describeAll();
    if (name == "engine") name = "engine.Functions";
    if (auto* names = findEnumeration(name)) {
        std::string text = names->name + "\n";
        for (auto& [value, number] : names->values) text += "  " + value + " = " + std::to_string(number) + "\n";
        return text;
    }
    if (const Class* type = Class::find(name)) return describeClass(*type);
    if (auto* plain = findPlainType(name)) return describePlainType(*plain);
    if (std::string member = describeMember(name); !member.empty()) return member;
    // "Hestan.GrabPhysics.None" is in the help of its enumeration.
    if (size_t dot = name.rfind('.'); dot != name.npos)
        if (auto* names = findEnumeration(name.substr(0, dot)); names && names->find(name.substr(dot + 1)))
            return describe(names->name);
    std::vector<std::string> names = Class::allNames();
    for (auto* enumeration : allEnumerations()) names.push_back(enumeration->name);
    for (auto& type : plainTypes) names.emplace_back(type.name);
    std::string near = nearestNames(name, names);
    throw Error(near.empty() ? "there is no class {0}" : "there is no class {0}; is it {1}?", name, near);
}

}
