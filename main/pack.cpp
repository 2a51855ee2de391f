#include "engine/audio/clip.h"
#include "engine/content/game_name.h"
#include "engine/content/preload.h"
#include "engine/core/cipher.h"
#include "engine/core/files.h"
#include "engine/core/log.h"
#include "engine/core/settings.h"
#include "engine/core/unfinished_files.h"
#include "engine/graphics/gl/programs.h"
#include "engine/graphics/material.h"
#include "engine/graphics/renderer.h"
#include "engine/input/action.h"
#include "engine/models/model.h"
#include "engine/net/http.h"
#include "engine/physics/body.h"
#include "engine/physics/collider.h"
#include "engine/physics/joint.h"
#include "engine/reflect/json.h"
#include "engine/scene/template_check.h"
#include "game/player/climbing.h"
#include "main/pack_files.h"
#include "main/pack_scripts.h"
#include "main/pack_tags.h"
#include "main/pack_texts.h"

#include <cstdio>
#include <cstring>
#include <map>
#include <set>
#include <sstream>

// Makes a content root from a folder like content/: one bundle for each folder in it, and a catalog.
//
//     ROOT/catalog.json             the catalog of the packaged content
//     ROOT/ab/*.bundle              the bundles, also for a server
//     ROOT/ab/catalog_VERSION.json  the catalog for a server, with its .hash
//     ROOT/ab/AssetCacheInfo.json   names and hashes of the packaged bundles
//     ROOT/version.bytes            the versions of application and content
//     ROOT/deployment.json          and other single files of the folder
using namespace engine;
namespace fs = std::filesystem;

static constexpr const char* help =
    "varnholt-pack SOURCE ROOT [--encrypt FOLDER,…] [--remote URL [--version VERSION] [--sign KEY.pem]]\n";

namespace {
struct Options {
    fs::path source, root, key;
    std::string remote, version = "1";
    std::vector<std::string> encrypted; // folders whose bundles are encrypted with the "bundleKey"
    bool encrypts(const std::string& name) const {
        return std::find(encrypted.begin(), encrypted.end(), name) != encrypted.end();
    }
};
}

static bool isInside(const fs::path& file, const fs::path& folder) {
    auto whole = [](const fs::path& path) { return fs::weakly_canonical(fs::absolute(path)); };
    return *whole(file).lexically_relative(whole(folder)).begin() != "..";
}

static Options readOptions(int count, char** words) {
    Options options;
    std::vector<std::string> folders;
    for (int i = 1; i < count; ++i) {
        std::string word = words[i];
        auto value = [&] {
            if (i + 1 == count) throw Error("{0} needs a value\n{1}", word, help);
            return words[++i];
        };
        if (!word.starts_with("--")) folders.push_back(word);
        else if (word == "--remote") options.remote = value();
        else if (word == "--version") options.version = value();
        else if (word == "--sign") options.key = value();
        else if (word == "--encrypt") options.encrypted = split(value(), ',');
        else throw Error("there is no option {0}\n{1}", word, help);
    }
    if (folders.size() != 2) throw Error("a source folder and a root are needed\n{0}", help);
    // An installed game with an incomplete address could never be updated, not even to correct the address.
    if (!options.remote.empty() && !Location::isRemote(options.remote))
        throw Error("--remote needs a complete address that begins with https://, not {0}", options.remote);
    if (options.version.empty() || options.version.find('/') != options.version.npos)
        throw Error("--version needs a name for files, such as 8, not \"{0}\"", options.version);
    options.source = folders[0];
    options.root = folders[1];
    if (!fs::is_directory(options.source)) throw Error("there is no folder {0}", folders[0]);
    if (!options.key.empty() && isInside(options.key, options.source))
        throw Error("{0} lies in {1}: players would get the key", options.key.string(), folders[0]);
    if (isInside(options.root, options.source))
        throw Error("{0} lies in {1}: the next time, it would be packed too", folders[1], folders[0]);
    return options;
}

// --- the authors' mistakes, which are all reported at once

using Mistakes = std::vector<std::string>;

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

// Checks the clips and buses that a sound bank names. The game would notice a wrong name only when the sound is played.
static void checkBank(const Json& json, const std::string& file, const fs::path& banks, Mistakes& mistakes) {
    static const Class& type = *Class::find("engine.SoundBank");
    JsonReader reader;
    reader.file = file;
    reader.readFields(type, type.makeRecord().get(), json);
    std::set<std::string> buses = {"bus:/"}; // of all sound banks
    for (auto& path : files::list(banks, ".json")) {
        Json bank = Json::parse(files::readText(path), nullptr, false, true);
        if (bank.is_object() && bank.contains("buses"))
            for (auto& bus : bank["buses"]) buses.insert(bus.is_string() ? bus.get<std::string>() : "");
    }
    Json events = json.value("events", Json::object());
    for (auto& [name, event] : events.items()) {
        for (auto& clip : event.value("clips", Json::array())) {
            try {
                content().load<AudioClip>(clip.get<std::string>());
            } catch (const Error& error) {
                mistakes.push_back(format("{0}, events/{1}: {2}", file, name, error.what()));
            }
        }
        std::string bus = event.value("bus", "bus:/"), near = nearestNames(bus, {buses.begin(), buses.end()});
        if (!buses.contains(bus))
            mistakes.push_back(format("{0}, events/{1}: no bank has the bus {2}{3}", file, name, bus,
                                      near.empty() ? "" : ", but " + near));
    }
}

static std::vector<std::string> soundsOf(const fs::path& banks) {
    std::vector<std::string> sounds;
    for (auto& path : files::list(banks, ".json")) {
        Json bank = Json::parse(files::readText(path), nullptr, false, true);
        if (!bank.is_object() || !bank.contains("events")) continue;
        for (auto& [name, event] : bank["events"].items()) sounds.push_back(name);
    }
    return sounds;
}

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

// Warns about properties that a material's shader doesn't declare. They are no mistake, because scripts may read them.
static void checkMaterial(const Material& material, const std::string& file) {
    if (material.shader() == &Shader::placeholder()) return; // its own shader is missing, which is reported already
    std::vector<std::string> names = {"_AlphaClip"};
    for (Property property : gl::renderStateProperties()) names.push_back(property.name());
    for (auto& slot : material.shader()->properties)
        for (auto* suffix : {"", "_ST"}) names.push_back(slot.property.name() + suffix);
    for (auto& value : material.values.all()) {
        std::string name = value.property.name(), near = nearestNames(name, names);
        if (std::ranges::find(names, name) == names.end())
            logWarning("{0}: {1} has no property {2}{3}", file, material.shader()->name, name,
                       near.empty() ? "" : ", but " + near);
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
static void check(const fs::path& source, const std::string& name, Mistakes& mistakes) {
    bool isJson = name.ends_with(".json");
    try {
        if (!isJson) {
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
            return checkBank(json, name, source / "bank", mistakes);
        checkJson(json, name, mistakes);
        if (json.is_object() && json.value("VoiceSecretKey", Json("")) != "")
            mistakes.push_back(
                name + ": players would get the VoiceSecretKey; in deployment.json, \"voiceSecretKey\" isn't released");
    } catch (const Error& error) {
        bool isNamed = isJson || std::string_view(error.what()).starts_with(name);
        mistakes.push_back((isNamed ? "" : name + ": ") + error.what());
    } catch (const Json::exception& error) { // for example a number instead of a text
        mistakes.push_back(name + ": " + reasonOf(error));
    }
}

static Mistakes allMistakes(const fs::path& source, const std::vector<std::string>& names) {
    Mistakes mistakes;
    ErrorCollector errors;
    std::map<std::string, std::string> scripts;
    for (auto& name : names) {
        if (name.find('#') != name.npos)
            mistakes.push_back(name + ": it needs another name, because a # in an address begins the name of a part");
        else if (!isText(name)) mistakes.push_back(name + ": its name isn't UTF-8, maybe because of an old archive");
        else if (name.ends_with(".lua")) scripts[name] = files::readText(source / name);
        else check(source, name, mistakes);
    }
    for (auto& list : {errors.lines, mistakesInScripts(scripts, soundsOf(source / "bank"))})
        mistakes.insert(mistakes.end(), list.begin(), list.end());
    return mistakes;
}

// --- bundles

struct Group { // a folder of the source, which becomes one bundle
    std::vector<fs::path> files;
    std::string stamp; // hash that changes with any of the files
};

// Scripts are requested by their module's path, without "scripts/" and ".lua".
static std::string keyOf(const std::string& name) {
    bool isScript = name.starts_with("scripts/") && name.ends_with(".lua");
    return isScript ? name.substr(8, name.size() - 12) : name;
}

static std::map<std::string, Group> findGroups(const Options& options) {
    std::map<std::string, Group> groups;
    for (auto& path : files::list(options.source)) {
        auto relative = path.lexically_relative(options.source);
        if (std::next(relative.begin()) == relative.end() || isForAuthors(relative)) continue;
        Group& group = groups[relative.begin()->string()];
        group.files.push_back(path);
        group.stamp += relative.generic_string() +
                       format("|{0}|{1}|", fs::file_size(path), fs::last_write_time(path).time_since_epoch().count());
    }
    for (auto& name : options.encrypted)
        if (!groups.contains(name)) throw Error("--encrypt {0}: {1} has no such folder", name, options.source.string());
    for (auto& [name, group] : groups) {
        if (name == "scripts") group.stamp += deployment().text("scriptKey");
        if (options.encrypts(name))
            group.stamp += "|" + deployment().text("bundleKey") + deployment().text("bundleStart");
        group.stamp = hexText(sha256(viewOf(group.stamp)));
    }
    return groups;
}

// Returns a hint with the most similar address if the mistake is about missing content; empty otherwise.
static std::string nearestAddress(const std::string& mistake, const std::map<std::string, Group>& groups,
                                  const Options& options) {
    static constexpr std::string_view before = "there is no content at ";
    size_t at = mistake.rfind(before);
    if (at == mistake.npos) return "";
    std::string wanted = mistake.substr(at + before.size());
    std::vector<std::string> names;
    for (auto& [folder, group] : groups) {
        for (auto& path : group.files) {
            fs::path own = path.lexically_relative(options.source);
            std::string whole = own.generic_string(), stem = own.replace_extension().generic_string();
            if (stem == wanted) return ", but " + whole; // exists, but with an unknown ending
            names.push_back(fs::path(wanted).has_extension() ? whole : stem);
        }
    }
    std::string near = nearestNames(wanted, names);
    return near.empty() ? "" : ", but " + near;
}

static Json makeBundle(const std::string& name, const Group& group, const Options& options) {
    std::vector<std::pair<std::string, Bytes>> entries;
    for (auto& path : group.files) {
        std::string own = path.lexically_relative(options.source).generic_string(), key = keyOf(own);
        if (key == own) {
            entries.emplace_back(key, files::readBytes(path));
        } else {
            std::string text = encryptScript(files::readText(path));
            entries.emplace_back(key, Bytes(text.begin(), text.end()));
        }
    }
    Bytes bundle = Bundle::pack(entries);
    uint32_t crc = crc32(bundle);
    if (options.encrypts(name)) bundle = encryptBundle(bundle);
    files::write(options.root / "ab" / (name + ".bundle"), bundle);
    Json json = {{"key", name + ".bundle"},
                 {"address", "ab/" + name + ".bundle"},
                 {"hash", bundleHash(bundle)},
                 {"crc", crc},
                 {"size", bundle.size()}};
    if (options.encrypts(name)) json["encrypted"] = true;
    return json;
}

static void writeIfOther(const fs::path& path, const std::string& text) {
    if (files::tryReadText(path) != text) files::write(path, text);
}

static std::string signedCatalog(const Options& options, std::string catalog) {
    std::string id = "catalog_" + options.version;
    if (!options.key.empty()) catalog = Catalog::sign(catalog, options.key);
    else if (!deployment().text("catalogKey").empty())
        throw Error("deployment.json has a \"catalogKey\", but this is not signed: add --sign KEY.pem");
    try {
        Catalog::verify(catalog, id); // players' games would reject it, too
    } catch (const Error& error) {
        throw Error("{0}. Does {1} match the \"catalogKey\" in deployment.json?", error.what(), options.key.string());
    }
    return catalog;
}

// Warns about unknown settings, because a misspelt one would go unnoticed: without its "catalogKey", for example, the
// game accepts content from anybody.
static void checkSettings(const fs::path& file) {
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
    for (auto& [name, value] : settings.items()) {
        std::string near = nearestNames(name, known);
        if (std::ranges::find(known, name) == known.end())
            logWarning("deployment.json: there is no setting {0}{1}", name, near.empty() ? "" : ", but " + near);
    }
}

// Returns the file's text without the voice service's key. Players who had it could speak as anybody.
static std::string forPlayers(const fs::path& file) {
    std::string text = files::readText(file);
    if (file.filename() != "deployment.json") return text;
    Json settings = parseJson(text, "deployment.json");
    return settings.erase("voiceSecretKey") ? settings.dump(4) : text;
}

// The version of the application, which authors set in SOURCE/version.bytes.
static std::string applicationVersion(const fs::path& source) {
    auto text = files::tryReadText(source / "version.bytes");
    if (!text) return "1.0.0";
    Json version = parseJson(*text, "version.bytes");
    if (!version.is_object() || !version.contains("appversion") || !version["appversion"].is_string())
        throw Error("version.bytes: wants {\"appversion\": \"1.1.0\"}");
    return version["appversion"];
}

static void pack(const Options& options) {
    checkSettings(options.source / "deployment.json");
    std::string application = applicationVersion(options.source);
    deployment().load(options.source / "deployment.json");
    content().addFolder(options.source);
    files::removeUnfinished(options.root);
    fs::path packedRecord = options.root / ".packed.json";
    Json before = Json::object(), now = Json::object();
    if (auto text = files::tryReadText(packedRecord))
        guarded("reading what was packed before", [&] { before = parseJson(*text, ".packed.json"); });

    auto groups = findGroups(options);
    std::set<std::string> packed; // the groups whose bundles are complete and up to date
    for (auto& [name, group] : groups) {
        auto known = before.find(name);
        if (known == before.end() || known->value("stamp", std::string()) != group.stamp) continue;
        auto bundle = files::tryReadText(options.root / "ab" / (name + ".bundle"));
        if (bundle && bundleHash(viewOf(*bundle)) == known->at("bundle").at("hash")) packed.insert(name);
    }
    bool isSame = before.size() == groups.size() && packed.size() == groups.size();
    if (!isSame) { // check all files, because unchanged ones may refer to removed ones
        std::vector<std::string> names;
        for (auto& [name, group] : groups)
            for (auto& path : group.files) names.push_back(path.lexically_relative(options.source).generic_string());
        checkTags(options.source);
        Mistakes mistakes = allMistakes(options.source, names);
        std::string all;
        for (auto& mistake : mistakes) all += "\n  " + mistake + nearestAddress(mistake, groups, options);
        if (!mistakes.empty()) throw Error("nothing was packed:{0}", all);
        for (auto& line : missingTexts(options.source)) std::printf("%s\n", line.c_str());
    }

    Json catalog = {{"bundles", Json::array()}, {"assets", Json::array()}}, keys = Json::array(),
         hashes = Json::array();
    for (auto& [name, group] : groups) {
        Json bundle;
        if (packed.contains(name)) {
            bundle = before[name]["bundle"];
        } else {
            bundle = makeBundle(name, group, options);
            std::printf("%s: %zu files\n", name.c_str(), group.files.size());
        }
        now[name] = {{"stamp", group.stamp}, {"bundle", bundle}};
        size_t index = catalog["bundles"].size();
        for (auto& path : group.files) {
            std::string own = path.lexically_relative(options.source).generic_string(), key = keyOf(own);
            Json asset = {{"key", key}, {"bundles", {index}}};
            if (key != own) asset["labels"] = {"luascripts"};
            catalog["assets"].push_back(std::move(asset));
        }
        keys.push_back(bundle["key"]);
        hashes.push_back(bundle["hash"]);
        catalog["bundles"].push_back(std::move(bundle));
    }
    for (auto& [name, old] : before.items())
        if (!groups.contains(name)) fs::remove(options.root / "ab" / (name + ".bundle"));

    std::string former = files::tryReadText(options.root / "catalog.json").value_or("{}");
    bool hadReadmes = former.find("/README.md\"") != std::string::npos;
    std::string remoteCatalog = options.remote + "/catalog_" + options.version;
    if (!options.remote.empty()) catalog["remote"] = remoteCatalog;
    if (!options.key.empty()) {
        // Players refuse a catalog that was signed before theirs, even if only this machine's clock was ahead.
        Json last = Json::parse(former, nullptr, false);
        catalog["signedAt"] = std::max(unixTime(), last.is_object() ? last.value("signedAt", int64_t(0)) + 1 : 0);
    }
    writeIfOther(options.root / "catalog.json", catalog.dump());
    writeIfOther(options.root / "ab/AssetCacheInfo.json", Json{{"keys", keys}, {"values", hashes}}.dump(4));
    if (!options.remote.empty()) {
        for (auto& bundle : catalog["bundles"])
            bundle["address"] = options.remote + "/" + http::forUrl(bundle["key"].get<std::string>());
        std::string text = signedCatalog(options, withGameName(catalog.dump()));
        writeIfOther(options.root / "ab" / ("catalog_" + options.version + ".json"), text);
        writeIfOther(options.root / "ab" / ("catalog_" + options.version + ".hash"), bundleHash(viewOf(text)));
    }
    for (auto& path : files::list(options.source, {}, false)) {
        fs::path name = path.filename(), installed = options.root / name;
        if (isForAuthors(name) && hadReadmes)
            fs::remove(installed); // an earlier version of this program copied the authors' README for players
        else if (name != "version.bytes" && !isForAuthors(name)) writeIfOther(installed, forPlayers(path));
    }
    writeIfOther(options.root / "version.bytes",
                 Json{{"appversion", application}, {"resversion", options.version}}.dump());
    files::write(packedRecord, now.dump());
}

int main(int count, char** words) {
    try {
        if (count == 2 && std::string_view(words[1]) == "--help") return std::fputs(help, stdout), 0;
        pack(readOptions(count, words));
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "varnholt-pack: %s\n", error.what());
        return 1;
    }
}
