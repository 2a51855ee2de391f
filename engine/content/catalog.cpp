/*
 * Turns a catalog's JSON text into `Location` objects that are found by key, and signs and
 * verifies such texts. `parse` first reads plain records by means of the descriptions below, then
 * builds the locations of the bundles and after them those of the assets, because assets name
 * their bundles by index. `verify` works on the raw text and isn't called by `parse`. The game's
 * name must be appended before signing, because the signature covers only what precedes it.
 */
#include "engine/content/catalog.h"

#include "engine/content/game_name.h"
#include "engine/core/files.h"
#include "engine/core/settings.h"
#include "engine/core/signature.h"
#include "engine/reflect/describe.h"
#include "engine/reflect/json.h"

#include <algorithm>

namespace engine {

struct CatalogBundle : BundleOptions {
    std::string key, address;
};
struct CatalogAsset {
    std::string key, name, type;
    // Indices into `CatalogFile::bundles`. The bundle that holds the asset comes first, because
    // `Content::read` opens the front dependency.
    std::vector<int> bundles;
    std::vector<std::string> labels;
};
struct CatalogFile {
    std::string remote;
    int64_t signedAt = 0; // seconds since 1970
    std::vector<CatalogBundle> bundles;
    std::vector<CatalogAsset> assets;
};

}

DESCRIBE(engine::CatalogBundle, engine::Record) {
    FIELDS(key, address, hash, crc, size);
    field<&Self::isEncrypted>("encrypted");
    FIELDS(retryCount, redirectLimit, timeout);
}
DESCRIBE(engine::CatalogAsset, engine::Record) { FIELDS(key, name, type, bundles, labels); }
DESCRIBE(engine::CatalogFile, engine::Record) { FIELDS(remote, signedAt, bundles, assets); }
DESCRIBE(engine::Location, engine::Object) { FIELDS(address, key, type); }

namespace engine {

// A key enters `keys` only with its first location, so a label shared by three assets is listed
// once and finds three locations.
void Catalog::add(const std::string& key, const Keep<Location>& location) {
    auto& list = locations[key];
    if (list.empty()) keys.push_back(key);
    list.push_back(location);
}

const std::vector<Keep<Location>>& Catalog::find(const std::string& key) const {
    static const std::vector<Keep<Location>> nothing;
    auto found = locations.find(key);
    return found == locations.end() ? nothing : found->second;
}

static void check(const CatalogBundle& bundle, const std::string& id) {
    bool hasHash = bundle.hash.size() == 32 && std::all_of(bundle.hash.begin(), bundle.hash.end(),
                                                           [](char c) { return std::isxdigit(uint8_t(c)); });
    if (!hasHash) throw Error("{0}: the bundle {1} wants a hash of 32 digits", id, bundle.key);
    std::filesystem::path nowhere = "/nowhere"; // any folder, because only the names are checked
    // The key is checked for remote bundles too; their address is a URL and not a path, so it is
    // exempt.
    if (!files::inside(nowhere, bundle.key) ||
        (!Location::isRemote(bundle.address) && !files::inside(nowhere, bundle.address)))
        throw Error("{0}: the bundle {1} leads out of the content folder", id, bundle.key);
}

// The game's name and the signature follow the catalog as comments, so that one file and one hash cover everything, and
// older versions can read the file.
static constexpr std::string_view gameMark = "\n// game ", signatureMark = "\n// signed ";

std::string gameName() { return deployment().text("dataFolder", "varnholt"); }
std::string withGameName(const std::string& catalog) { return catalog + std::string(gameMark) + gameName(); }

std::string Catalog::sign(const std::string& text, const std::filesystem::path& privateKey) {
    return text + std::string(signatureMark) + base64(engine::sign(viewOf(text), privateKey));
}
void Catalog::verify(std::string_view text, const std::string& id) {
    if (size_t mark = text.rfind(gameMark); mark != text.npos) { // catalogs of older releases have none
        std::string_view name = text.substr(mark + gameMark.size());
        name = name.substr(0, name.find('\n'));
        if (name != gameName())
            throw Error("the catalog {0} belongs to another game, {1}: this one is {2}", id, name, gameName());
    }
    std::string key = deployment().text("catalogKey");
    if (key.empty()) return;
    size_t end = text.rfind(signatureMark);
    if (end == text.npos) throw Error("the catalog {0} is not signed", id);
    // The signed part ends just before the last mark, which is exactly the text that `sign`
    // received. A changed byte, even in the game's name, makes this fail.
    if (!isSigned(viewOf(text.substr(0, end)), fromBase64(trimmed(text.substr(end + signatureMark.size()))), key))
        throw Error("the catalog {0} is signed by somebody else, or was changed", id);
}

std::shared_ptr<Catalog> Catalog::parse(std::string text, std::string id) {
    auto catalog = std::make_shared<Catalog>();
    JsonReader reader;
    reader.file = id;
    CatalogFile file;
    reader.read(typeOf<CatalogFile>(), &file, parseJson(text, id));

    std::vector<Keep<Location>> bundles;
    for (auto& bundle : file.bundles) {
        check(bundle, id);
        auto location = make<Location>();
        location->address = bundle.address;
        location->key = bundle.key;
        // Copies only the inherited `BundleOptions`. Having a value here also marks the location
        // as a bundle, which `Content::findExactly` skips.
        location->bundle = bundle;
        bundles.push_back(location);
    }
    for (auto& asset : file.assets) {
        auto location = make<Location>();
        location->address = asset.name.empty() ? asset.key : asset.name;
        location->key = asset.key;
        location->type = asset.type;
        // `Content::read` takes the front dependency without a test, so the list must not be
        // empty.
        if (asset.bundles.empty()) throw Error("{0}: {1} is in no bundle", id, asset.key);
        for (int index : asset.bundles) {
            // With two bundles, 0 and 1 are valid. The sign is tested before the cast, which would
            // turn -1 into a huge number.
            if (index < 0 || size_t(index) >= bundles.size())
                throw Error("{0}: {1} wants bundle {2} of {3}", id, asset.key, index, bundles.size());
            // The asset shares the bundle's object, so a `source` that is set on it later is seen
            // from here as well.
            location->dependencies.push_back(bundles[size_t(index)]);
        }
        catalog->add(asset.key, location);
        for (auto& label : asset.labels) catalog->add(label, location);
    }
    for (auto& bundle : bundles) catalog->add(bundle->key, bundle);
    catalog->remote = file.remote;
    // Covers the whole text with its name and signature, and must be computed before `text` is
    // moved from below.
    catalog->hash = bundleHash(viewOf(text));
    catalog->id = std::move(id);
    catalog->text = std::move(text);
    return catalog;
}

}
