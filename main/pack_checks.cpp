#include "main/pack_checks.h"

#include "engine/audio/clip.h"
#include "engine/content/preload.h"
#include "engine/core/files.h"
#include "engine/core/log.h"
#include "engine/graphics/gl/programs.h"
#include "engine/graphics/material.h"
#include "engine/graphics/renderer.h"
#include "engine/input/action.h"
#include "engine/models/model.h"
#include "engine/physics/body.h"
#include "engine/physics/collider.h"
#include "engine/physics/joint.h"
#include "engine/reflect/help.h"
#include "engine/reflect/json.h"
#include "engine/scene/template_check.h"
#include "game/player/climbing.h"
#include "main/pack_scripts.h"
#include "main/pack_tags.h"

#include <map>
#include <set>
#include <sstream>

using namespace engine;
namespace fs = std::filesystem;

using Mistakes = std::vector<std::string>;

// --- any JSON file

// Reports names that an object has twice, such as two lists of "components": the parser keeps only the last one.
static void checkNames(const std::string& text, const std::string& file, Mistakes& mistakes) {
    std::istringstream stream(text);
    std::vector<std::set<std::string>> open; // names of the objects around the current position
    auto check = [&](int, Json::parse_event_t event, Json& parsed) {
        if (event == Json::parse_event_t::object_start) open.emplace_back();
        if (event == Json::parse_event_t::object_end) open.pop_back();
        if (event != Json::parse_event_t::key || open.back().insert(parsed.get<std::string>()).second) return true;
        auto line = 1 + std::count(text.begin(), text.begin() + ptrdiff_t(stream.tellg()), '\n');
        mistakes.push_back(
            format("{0}, line {1}: this object has \"{2}\" twice", file, line, parsed.get<std::string>()));
        return true;
    };
    std::ignore = Json::parse(stream, check, true, true);
}

// Calls back for each object in the file, with its place.
static void forEachObject(const Json& json, const std::string& place, const auto& call) {
    if (json.is_object()) call(json, place);
    if (!json.is_structured()) return;
    for (auto& [name, value] : json.items()) forEachObject(value, place.empty() ? name : place + "/" + name, call);
}

static void checkReferences(const Json& json, const std::string& file, Mistakes& mistakes) {
    forEachObject(json, "", [&](const Json& object, const std::string& place) {
        for (const char* name : {"asset", "template"}) {
            auto found = object.find(name);
            if (found != object.end() && found->is_string() && !content().has(found->get<std::string>()))
                mistakes.push_back(
                    format("{0}, {1}/{2}: there is no content at {3}", file, place, name, found->get<std::string>()));
        }
    });
}

// Checks the scenes that event listeners load. The game would notice a wrong name only when the event occurs.
static void checkScenes(const Json& json, const std::string& file, Mistakes& mistakes) {
    forEachObject(json, "", [&](const Json& listener, const std::string& place) {
        const Json call = listener.value("call", Json()), value = listener.value("value", Json());
        if ((call != "LoadScene" && call != "TransitionToScene") || !value.is_string()) return;
        std::string scene = "scenes/" + value.get<std::string>();
        if (!content().has(scene))
            mistakes.push_back(format("{0}, {1}/value: there is no content at {2}", file, place, scene));
    });
}

// --- sound banks

namespace {
struct Sounds { // of all banks
    std::vector<std::string> events, buses = {"bus:/"};
};
}

static Sounds soundsOf(const fs::path& banks) {
    Sounds sounds;
    for (auto& path : files::list(banks, ".json")) {
        Json bank = Json::parse(files::readText(path), nullptr, false, true);
        if (!bank.is_object()) continue;
        for (auto& [name, event] : bank["events"].items()) sounds.events.push_back(name);
        for (auto& bus : bank["buses"])
            if (bus.is_string()) sounds.buses.push_back(bus);
    }
    return sounds;
}

// Checks the clips and buses that a sound bank names. The game would notice a wrong name only when the sound is played.
static void checkBank(const Json& json, const std::string& file, const Sounds& sounds, Mistakes& mistakes) {
    static const Class& type = *Class::find("engine.SoundBank");
    JsonReader reader;
    reader.file = file;
    reader.readFields(type, type.makeRecord().get(), json);
    Json events = json.value("events", Json::object());
    for (auto& [name, event] : events.items()) {
        for (auto& clip : event.value("clips", Json::array())) {
            try {
                content().load<AudioClip>(clip.get<std::string>());
            } catch (const Error& error) {
                mistakes.push_back(format("{0}, events/{1}: {2}", file, name, error.what()));
            }
        }
        std::string bus = event.value("bus", "bus:/");
        if (std::ranges::find(sounds.buses, bus) == sounds.buses.end())
            mistakes.push_back(format("{0}, events/{1}: no bank has the bus {2}{3}", file, name, bus,
                                      similarNames(sounds.buses, bus)));
    }
}

// --- scenes and templates

static void collectNames(const std::vector<SceneObject*>& objects, std::vector<std::string>& names) {
    for (SceneObject* object : objects) {
        names.push_back(object->name());
        collectNames(object->children(), names);
    }
}

// Warns if an object's name looks like a misspelt PlayerStart. That is no mistake, because scenes don't need a start.
static void checkStart(const World& world, const std::string& scene) {
    static const std::string start = "PlayerStart";
    std::vector<std::string> names;
    collectNames(world.roots(), names);
    if (std::ranges::find(names, start) != names.end()) return;
    std::string near = nearestNames(start, names);
    if (!near.empty()) logWarning("{0}: there is no {1}, but {2}; players stay where they were", scene, start, near);
}

// Warns about visible objects that nothing collides with, and about items that can't be carried. They are no mistakes,
// because scripts may add the missing component.
static void checkShapes(const World& world, const std::string& file) {
    for (SceneObject* root : world.roots()) {
        for (auto* collider : root->allInChildren<MeshCollider>(true)) {
            auto* shown = collider->object().get<MeshFilter>();
            if (!collider->mesh() && shown && shown->sharedMesh)
                logWarning("{0}: without a \"mesh\", the engine.MeshCollider of {1} has no effect", file,
                           collider->object().name());
        }
        for (auto* body : root->allInChildren<Body>(true)) {
            SceneObject& item = body->object();
            bool canFall = !body->isKinematic() && body->usesGravity() && !item.get<Joint>();
            if (canFall && !item.allInChildren<Renderer>(true).empty() && item.allInChildren<Collider>(true).empty())
                logWarning("{0}: {1} has no collider and falls through the floor", file, item.name());
        }
        for (auto* item : root->allInChildren<Hestan::Grabbable>(true)) {
            bool isFixed = item->GrabPhysics == Hestan::GrabPhysics::None || dynamic_cast<Hestan::Climbable*>(item);
            if (!isFixed && !item->object().inParents<Body>())
                logWarning("{0}: {1} has no engine.Body, so hands can't move it", file, item->object().name());
        }
    }
}

// Whether one of the lists in this object holds components, also if its name isn't "components", but misspelt.
static bool hasComponents(const Json& json) {
    auto isComponent = [](const Json& entry) {
        const Class* type = entry.contains("type") && entry["type"].is_string()
                                ? Class::find(entry["type"].get<std::string>())
                                : nullptr;
        return type && type->isComponent;
    };
    return json.is_object() && std::ranges::any_of(json, [&](const Json& list) {
               return list.is_array() && std::ranges::any_of(list, [&](const Json& entry) {
                          return isComponent(entry) || hasComponents(entry);
                      });
           });
}

// --- files

// Loads the file as the game would: as a template, or as an asset of a described class.
static void checkJson(const Json& json, const std::string& file, Mistakes& mistakes) {
    World world;
    auto has = [&](const char* name) { return json.is_object() && json.contains(name); };
    if ((isTree(json) || hasComponents(json)) && !has("type")) {
        for (auto& mistake : checkTemplate(*content().load<Template>(file), world)) mistakes.push_back(mistake);
        if (file.starts_with("scenes/")) checkStart(world, file);
        checkShapes(world, file);
        return;
    }
    size_t before = mistakes.size();
    checkReferences(json, file, mistakes);
    const Class* type =
        has("type") && json["type"].is_string() ? Class::find(json["type"].get<std::string>()) : nullptr;
    if (file.ends_with(".action.json")) type = &classOf<InputAction>();
    if (file.ends_with(".actions.json")) type = &classOf<InputActionSet>();
    if (type && type->isA(classOf<Asset>()) && mistakes.size() == before) content().load(file, *type);
}

// Warns about properties that a material's shader doesn't declare. They are no mistake, because scripts may read them.
static void checkMaterial(const Material& material, const std::string& file) {
    if (material.shader() == &Shader::placeholder()) return; // its own shader is missing, which is reported already
    std::vector<std::string> names = {"_AlphaClip"};
    for (Property property : gl::renderStateProperties()) names.push_back(property.name());
    for (auto& slot : material.shader()->properties)
        for (auto* suffix : {"", "_ST"}) names.push_back(slot.property.name() + suffix);
    for (auto& value : material.values.all()) {
        std::string name = value.property.name();
        if (std::ranges::find(names, name) == names.end())
            logWarning("{0}: {1} has no property {2}{3}", file, material.shader()->name, name,
                       similarNames(names, name));
    }
}

static void check(const fs::path& source, const std::string& name, const Sounds& sounds, Mistakes& mistakes) {
    try {
        if (!name.ends_with(".json")) {
            content().load<Asset>(name);
            if (name.ends_with(".material")) checkMaterial(*content().load<Material>(name), name);
            if (name.ends_with(".glb") || name.ends_with(".gltf"))
                content().load<Model>(name)->makeParts(); // otherwise the model's parts would only be read when shown
            return;
        }
        std::string text = files::readText(source / name);
        Json json = parseJson(text, name);
        checkNames(text, name, mistakes);
        checkScenes(json, name, mistakes);
        if (name.starts_with("bank/") && json.is_object() && !json.contains("type") && !isTree(json))
            return checkBank(json, name, sounds, mistakes);
        checkJson(json, name, mistakes);
        if (json.is_object() && json.value("VoiceSecretKey", Json("")) != "")
            mistakes.push_back(
                name + ": players would get the VoiceSecretKey; in deployment.json, \"voiceSecretKey\" isn't released");
    } catch (const Error& error) {
        bool isNamed = std::string_view(error.what()).starts_with(name);
        mistakes.push_back((isNamed ? "" : name + ": ") + error.what());
    } catch (const Json::exception& error) { // for example a number instead of a text
        mistakes.push_back(name + ": " + reasonOf(error));
    }
}

// --- the whole game

namespace {
// Collects logged errors as mistakes: the game only logs a damaged picture or material, and shows a placeholder.
class ErrorCollector : public LogHandler {
public:
    ErrorCollector() {
        theLog().setHandler(std::shared_ptr<LogHandler>(this, [](auto*) {}));
    }
    ~ErrorCollector() override { theLog().setHandler(previousHandler); }
    void write(const LogLine& line) override {
        if (line.level == LogLevel::Info || line.level == LogLevel::Warning) return previousHandler->write(line);
        // A repeated line begins with the first one and ends with "(2 times more)".
        bool isKnown = std::ranges::any_of(lines, [&](auto& known) { return line.text.starts_with(known); });
        if (!isKnown) lines.push_back(line.text);
    }
    Mistakes lines;

private:
    std::shared_ptr<LogHandler> previousHandler = theLog().handler();
};
}

// Returns the most similar file as a hint if the mistake is about missing content; empty otherwise.
static std::string nearestFile(const std::string& mistake, const std::vector<std::string>& names) {
    static constexpr std::string_view before = "there is no content at ";
    size_t at = mistake.rfind(before);
    if (at == mistake.npos) return "";
    std::string wanted = mistake.substr(at + before.size());
    std::vector<std::string> addresses;
    for (auto& name : names) {
        std::string stem = fs::path(name).replace_extension().generic_string();
        if (stem == wanted) return ", but " + name; // exists, but with an unknown ending
        addresses.push_back(fs::path(wanted).has_extension() ? name : stem);
    }
    return similarNames(addresses, wanted);
}

std::vector<std::string> mistakesIn(const fs::path& source, const std::vector<std::string>& names) {
    checkTags(source);
    Mistakes mistakes;
    ErrorCollector errors;
    Sounds sounds = soundsOf(source / "bank");
    std::map<std::string, std::string> scripts;
    for (auto& name : names) {
        if (name.find('#') != name.npos)
            mistakes.push_back(name + ": it needs another name, because a # in an address begins the name of a part");
        else if (!isText(name)) mistakes.push_back(name + ": its name isn't UTF-8, maybe because of an old archive");
        else if (name.ends_with(".lua")) scripts[name] = files::readText(source / name);
        else check(source, name, sounds, mistakes);
    }
    for (auto& list : {errors.lines, mistakesInScripts(scripts, sounds.events)})
        mistakes.insert(mistakes.end(), list.begin(), list.end());
    for (auto& mistake : mistakes) mistake += nearestFile(mistake, names);
    return mistakes;
}

void checkSettings(const fs::path& file) {
    static const std::vector<std::string> known = {
        "scriptKey",         "bundleKey",      "bundleStart",      "packetKey",
        "packetStart",       "catalogKey",     "voiceSecretKey",   "contentHost",
        "versionUrl",        "plainHttpHost",  "firstPackageHost", "startUpHost",
        "startUpUrl",        "statisticsHost", "statisticsScheme", "ownAddressUrl",
        "ownAddressUrl2",    "webStoreLink",   "iosStoreLink",     "dataFolder",
        "productName",       "companyName",    "bundleId",         "scriptDebuggerAddress",
        "scriptDebuggerPort"};
    auto text = files::tryReadText(file);
    Json settings = text ? parseJson(*text, "deployment.json") : Json::object();
    for (auto& [name, value] : settings.items())
        if (std::ranges::find(known, name) == known.end())
            logWarning("deployment.json: there is no setting {0}{1}", name, similarNames(known, name));
}
