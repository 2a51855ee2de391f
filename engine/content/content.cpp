/*
 * Finds assets by address in folders and packed catalogs, turns their bytes into objects and
 * remembers the loaded ones. `load` answers from created or loaded assets if it can; otherwise
 * `find` picks a file or a bundle's entry, and the private `read` hands it to a registered reader
 * or reads it as a settings asset. Settings can refer to other assets, so `load` is entered again
 * while it runs, and `beingRead` stops circular references. Folders are searched before catalogs,
 * both in the order in which they were added.
 */
#include "engine/content/content.h"

#include "engine/content/preload.h"
#include "engine/core/files.h"
#include "engine/core/log.h"
#include "engine/reflect/describe.h"
#include "engine/reflect/help.h"
#include "engine/reflect/json.h"

#include <algorithm>

namespace engine {

struct Reader {
    const Class& (*type)();
    std::vector<std::string> endings;
    AssetReader::Read read;
    bool knowsParts;
};
static std::vector<Reader>& readers() {
    static std::vector<Reader> list;
    return list;
}
AssetReader::AssetReader(const Class& (*type)(), std::vector<std::string> endings, Read read, bool knowsParts) {
    readers().push_back({type, std::move(endings), std::move(read), knowsParts});
}

Content& content() {
    static Content content;
    return content;
}

// The folder's own name becomes the catalog's id: "data/base" gives "base". It is also the key in
// `packed`, so packed folders need distinct names.
void Content::addFolder(std::filesystem::path folder) {
    auto text = files::tryReadText(folder / "catalog.json");
    if (!text) return folders.push_back(std::move(folder));
    auto catalog = Catalog::parse(std::move(*text), folder.filename().string());
    packed[catalog->id] = std::move(folder);
    theCatalogs.push_back(std::move(catalog));
}
// `asset` must not be null. `load` asks for created assets first, so this one hides a file with
// the same address.
void Content::put(const std::string& address, Keep<Asset> asset) {
    asset->name = asset->name.empty() ? address : asset->name;
    createdAssets[address] = std::move(asset);
}
void Content::clear() {
    // Preloaded assets are kept outside this object, so the assignment below doesn't reach them.
    clearPreloaded();
    *this = Content();
}

// --- finding

static bool fits(const Reader& reader, const Class& type) { return reader.type().isA(type) || type.isA(reader.type()); }

Content::Place Content::findExactly(const std::string& given) {
    std::string address = replaceAll(given, ":/", "/"); // "bank:/items/common" is in the folder bank/items
    for (auto& folder : folders) {
        auto path = files::inside(folder, address);
        if (!path) throw Error("{0} leads out of the content folder", address);
        std::error_code none;
        if (std::filesystem::is_regular_file(*path, none)) return {address, *path, {}};
    }
    // `Catalog::find` also returns what a label or a bundle's name stands for. Only an asset whose
    // own key is the address counts, so the label "props" alone finds nothing.
    for (auto& catalog : theCatalogs)
        for (auto& location : catalog->find(address))
            if (location->key == address && !location->bundle) return {address, {}, location};
    return {};
}

Content::Place Content::find(const std::string& address, const Class* type, bool isPart) {
    // Packed scripts have no extension. When a text is requested, "fair/shop" is therefore a script; when a template is
    // requested, it is the file fair/shop.json.
    bool isText =
        !type || type->isA(classOf<TextAsset>()) || type->isA(classOf<ByteAsset>()) || classOf<StoredFile>().isA(*type);
    // A request for a base class of `StoredFile`, such as `Asset`, counts as text too, so it tries
    // the address as it stands first.
    bool isExact = isText || std::filesystem::path(address).has_extension();
    if (isExact)
        if (auto place = findExactly(address)) return place;
    // With a type there are four rounds: fitting readers whose `knowsParts` equals `isPart`, the
    // other fitting ones, then all readers in the same two steps. Without a type only the last two
    // run.
    for (bool fitting : {true, false}) { // of "pen.png" and "pen.json", prefer the one that can be read as this type
        if (fitting && !type) continue;
        // Prefer models only for addresses of parts: "tent" is tent.json, but "tent#door" is in the model tent.glb.
        for (bool ofParts : {isPart, !isPart}) {
            for (auto& reader : readers()) {
                if (reader.knowsParts != ofParts || (fitting && !fits(reader, *type))) continue;
                for (auto& ending : reader.endings)
                    if (auto place = findExactly(address + ending)) return place;
            }
        }
    }
    for (auto ending : {".txt", ".lua", ".bytes", ".json"})
        if (auto place = findExactly(address + ending)) return place;
    // Without an extension the bare address comes last, so for a template fair/shop.json wins over
    // a file named "fair/shop".
    return isExact ? Place{} : findExactly(address);
}

// For content in files only the file is looked for: "models/clinic.glb#Door" is found even if the
// model has no such part.
bool Content::has(const std::string& address) {
    return createdAssets.contains(address) || find(address.substr(0, address.find('#')));
}

Bytes Content::read(const Place& place) {
    if (!place.location) return files::readBytes(place.file);
    return open(*place.location->dependencies.front())->read(place.location->address);
}
Bytes Content::bytes(const std::string& address) {
    Place place = find(address);
    if (!place) throw Error("there is no content at {0}", address);
    return read(place);
}

// --- reading

// Reads a settings asset: "type" names its class, and the other members are its fields.
class SettingsReader : public JsonReader {
public:
    Keep<Asset> make(const AssetFile& from, const Json& json, const Class& wanted) {
        file = from.address;
        if (!json.is_object()) fail("wants a \"type\" and fields");
        const Class* type = &wanted;
        if (auto named = json.find("type"); named != json.end()) {
            type = named->is_string() ? Class::find(named->get<std::string>()) : nullptr;
            if (!type) fail("there is no class " + named->dump());
        }
        if (type == &classOf<Asset>()) fail("wants a \"type\" that says what it is");
        if (!type->isA(classOf<Asset>()) || !type->create) fail(type->name + " is no settings asset");
        if (!type->isA(wanted)) fail("this is a " + type->name + ", not a " + wanted.name);
        // The `Keep` owns the object at once, so it is released if reading a field throws.
        Keep<Asset> asset(static_cast<Asset*>(type->create()));
        readFields(*type, asset.get(), json, {"type", "comment"});
        // Runs when the fields are set, including the assets they refer to, which `reference` has
        // loaded by then.
        if (auto* stored = dynamic_cast<StoredAsset*>(asset.get())) stored->afterLoad();
        return asset;
    }

protected:
    // Accepts "address" and {"asset": "address"}. The load is nested in that of the settings file,
    // so two files that refer to each other meet in `beingRead` and throw instead of recursing
    // without end.
    Value reference(const Type& type, const Json& json) override {
        std::string address = json.is_string()   ? json.get<std::string>()
                              : json.is_object() ? json.value("asset", std::string())
                                                 : "";
        const Class* wanted = type.objectClass ? type.objectClass() : nullptr;
        if (address.empty() || (wanted && !wanted->isA(classOf<Asset>()))) fail("wants {\"asset\": \"address\"}");
        return Value(content().load(address, wanted ? *wanted : classOf<Asset>()));
    }
};

static Keep<Asset> plainAsset(const AssetFile& file, const Class& type) {
    if (&type == &classOf<ByteAsset>()) {
        auto made = make<ByteAsset>();
        made->bytes = file.bytes;
        return made;
    }
    auto made = make<TextAsset>();
    made->text = file.text();
    return made;
}

bool isTree(const Json& json) {
    return json.is_object() && (json.contains("components") || json.contains("children") || json.contains("template") ||
                                json.contains("roots"));
}

Keep<Asset> Content::read(const Place& place, const std::string& address, const std::string& part, const Class& type) {
    if (&type == &classOf<StoredFile>()) {
        auto file = make<StoredFile>();
        file->name = place.name;
        file->path = place.file;
        if (place.location)
            file->bundle = open(*place.location->dependencies.front()), file->entry = place.location->address;
        return file;
    }
    // Only whole assets are taken from preloading, not parts. One that is still named after its
    // file gets the address that was asked for.
    if (Keep<Asset> ready = part.empty() ? takePreloaded(place.name, type) : nullptr) {
        if (ready->name == place.name) ready->name = address;
        return ready;
    }
    bool isJson = place.name.ends_with(".json"),
         isPlain = &type == &classOf<TextAsset>() || &type == &classOf<ByteAsset>();
    // Other files are read further down, once it is known that their reader wants bytes.
    AssetFile file{address, isJson || isPlain ? read(place) : Bytes(), part};
    if (isPlain) return plainAsset(file, type);
    Json json;
    const Class* named = nullptr; // the class in the file's "type", which is more precise than the extension
    if (isJson) {
        auto ready = takePreloadedJson(place.name);
        json = ready ? std::move(*ready) : parseJson(file.text(), address);
        if (auto found = json.is_object() ? json.find("type") : json.end(); found != json.end() && found->is_string())
            named = Class::find(found->get<std::string>());
        if (!named && isTree(json) && &type == &classOf<Asset>()) named = Class::find("engine.Template");
    }
    const Class* nodes = named && &type == &classOf<Asset>() ? Class::find("engine.GraphNode") : nullptr;
    bool isGraph = nodes && named->isA(*nodes); // "type" in a graph's file is the class of its root node
    // The file's class replaces the requested one only if it derives from it. Otherwise the
    // request stands, and a result of the wrong class is refused in `load`.
    const Class& wanted = isGraph ? *Class::find("engine.BehaviourGraph") : named && named->isA(type) ? *named : type;
    const Reader* best = nullptr;
    for (auto& reader : readers()) {
        if (!hasEnding(place.name, reader.endings) || !fits(reader, wanted) || (!part.empty() && !reader.knowsParts))
            continue;
        if (!best || &reader.type() == &wanted) best = &reader;
    }
    // A reader for a base class of `wanted` will do, but one for a subclass won't: a JSON file is
    // then read as settings, provided that `wanted` can be created.
    bool exact = best && (&best->type() == &wanted || wanted.isA(best->type()));
    if (!json.is_null() && !exact && part.empty() && wanted.create) return SettingsReader().make(file, json, wanted);
    if (!isJson && !(best && best->knowsParts)) {
        file.bytes = read(place);
        if (file.text().starts_with("\xef\xbb\xbf"))
            file.bytes.erase(file.bytes.begin(), file.bytes.begin() + 3); // the byte order mark of some editors
    }
    // In a graph's file `named` is the class of the root node and not the one that the reader
    // makes, so "type" stays in the text there.
    if (best && named == &best->type()) { // the reader of this class doesn't expect "type"
        json.erase("type");
        std::string rest = json.dump();
        file.bytes.assign(rest.begin(), rest.end());
    }
    if (best) return best->read(file);
    if (&type == &classOf<Asset>() && part.empty())
        return plainAsset(file, isText(file.text()) ? classOf<TextAsset>() : classOf<ByteAsset>());
    std::string endings;
    for (auto& reader : readers())
        if (&reader.type() == &type)
            for (auto& ending : reader.endings)
                endings += (endings.empty() ? ", whose files end in " : " or ") + ending;
    throw Error("{0} cannot be read as {1}{2}", place.name, withArticle(type.name), endings);
}

Keep<Asset> Content::load(const std::string& address, const Class& type) {
    auto made = createdAssets.find(address);
    // The class belongs to the key, because one file can be loaded as a text and as a template,
    // which are different objects.
    std::string key = address + "|" + type.name;
    Asset* known = made != createdAssets.end() ? made->second.get() : nullptr;
    // `loaded` doesn't keep assets alive. Once the last user lets go, the entry yields null and
    // the asset is read again.
    if (auto found = loaded.find(key); !known && found != loaded.end()) known = found->second;
    if (known) {
        // Created assets are stored without a requested class, so the cast in `load<T>` relies on
        // this test.
        if (!classOf(*known).isA(type))
            throw Error("{0} is {1}, not {2}", address, withArticle(classOf(*known).name), withArticle(type.name));
        return known;
    }
    size_t hash = address.find('#');
    std::string part = hash == std::string::npos ? "" : address.substr(hash + 1);
    Place place = find(address.substr(0, hash), &type, !part.empty());
    if (!place) throw Error("there is no content at {0}", address);
    // The same key for addresses with and without extension.
    std::string exact = place.name + (part.empty() ? "" : "#" + part) + "|" + type.name;
    // "pen" and "pen.json" share the exact key of pen.json, so the second one returns the first
    // one's object and records its own key for next time.
    if (auto found = loaded.find(exact); found != loaded.end() && found->second) return loaded[key] = found->second;
    // The part counts here, so reading "clinic.glb#Couch" may load "clinic.glb" itself without
    // being taken for a cycle.
    if (std::find(beingRead.begin(), beingRead.end(), exact) != beingRead.end())
        throw Error("{0} refers to itself", address);
    // Removes the entry even if reading throws. Nested loads have removed theirs by then, so the
    // last entry is this load's own.
    struct Mark {
        std::vector<std::string>& list;
        ~Mark() { list.pop_back(); }
    };
    beingRead.push_back(exact);
    Mark mark{beingRead};
    Keep<Asset> asset = read(place, part.empty() ? address : place.name, part, type);
    if (!asset || !classOf(*asset).isA(type)) throw Error("{0} holds no {1}", address, type.name);
    if (asset->name.empty()) asset->name = part.empty() ? std::filesystem::path(place.name).stem().string() : part;
    loaded[key] = loaded[exact] = asset;
    return asset;
}

Keep<Asset> Content::resource(const std::string& path, const Class& type) {
    std::string address = "resources/" + path;
    if (!createdAssets.contains(address) && !find(address, &type)) return nullptr;
    return load(address, type);
}

std::vector<std::string> Content::list(const std::string& folder) const {
    std::vector<std::string> names;
    // The slash keeps "props" from also listing "props2/pen.json".
    for (auto& [address, asset] : createdAssets)
        if (address.starts_with(folder + "/")) names.push_back(address);
    for (auto& root : folders)
        if (auto path = files::inside(root, folder))
            for (auto& file : files::list(*path)) names.push_back(file.lexically_relative(root).generic_string());
    for (auto& catalog : theCatalogs)
        for (auto& key : catalog->keys)
            if (key.starts_with(folder + "/")) names.push_back(key);
    // `unique` removes only neighbours, so equal addresses from several folders and catalogs must
    // first be sorted together.
    std::sort(names.begin(), names.end());
    names.erase(std::unique(names.begin(), names.end()), names.end());
    return names;
}

std::vector<Keep<Asset>> Content::resources(const std::string& folder, const Class& type) {
    std::vector<Keep<Asset>> found;
    for (auto& name : list("resources/" + folder)) {
        Place place = findExactly(name);
        // The class is found out without loading the asset: from "type" in a JSON file, from the
        // ending otherwise. A JSON file without a known "type" is left out.
        const Class* named = nullptr;
        if (name.ends_with(".json")) {
            Json json = parseJson(textOf(read(place)), name);
            if (auto type = json.is_object() ? json.find("type") : json.end(); type != json.end() && type->is_string())
                named = Class::find(type->get<std::string>());
        } else {
            for (auto& reader : readers())
                if (hasEnding(name, reader.endings) && reader.type().isA(type)) named = &reader.type();
        }
        if (named && named->isA(type)) found.push_back(load(name, type));
    }
    return found;
}

}

DESCRIBE(engine::TextAsset, engine::Asset) { field<&Self::text>("text"); }
DESCRIBE(engine::ByteAsset, engine::Asset) { field<&Self::bytes>("bytes"); }
DESCRIBE(engine::StoredAsset, engine::Asset) { method<&Self::afterLoad>("afterLoad"); }
