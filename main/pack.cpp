/*
 * Packs a source folder into a content root and makes only those bundles again whose files or keys
 * have changed. `pack` loads the deployment settings first, because their keys are part of the
 * stamps. It then groups the files by top folder, takes over what the last run's record still
 * vouches for, and packs the rest. The catalogs follow, since they need the bundle entry of each
 * group, then the single files, and the record last. Errors pass up to `main`, which prints them
 * and returns 1.
 */
#include "engine/content/content.h"
#include "engine/content/game_name.h"
#include "engine/core/cipher.h"
#include "engine/core/files.h"
#include "engine/core/log.h"
#include "engine/core/settings.h"
#include "engine/core/unfinished_files.h"
#include "engine/net/http.h"
#include "engine/reflect/json.h"
#include "main/pack_checks.h"
#include "main/pack_files.h"
#include "main/pack_texts.h"

#include <cstdio>
#include <map>
#include <set>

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
    // `weakly_canonical` also accepts paths whose end doesn't exist yet, such as a root that is
    // still to be made.
    auto whole = [](const fs::path& path) { return fs::weakly_canonical(fs::absolute(path)); };
    // The relative path of content/out in content is "out", so it is inside; that of a
    // neighbouring folder starts with "..". A folder also counts as inside itself, because the
    // path is then ".".
    return *whole(file).lexically_relative(whole(folder)).begin() != "..";
}

static Options readOptions(int count, char** words) {
    Options options;
    std::vector<std::string> folders;
    for (int i = 1; i < count; ++i) {
        std::string word = words[i];
        // Advances `i`, so that the loop skips the value. It must be called exactly once for an
        // option that has one.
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
    // The version becomes part of names such as catalog_8.json, where a slash would lead into
    // another folder.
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

// --- bundles

namespace {
struct Group {                      // a folder of the source, which becomes one bundle
    std::vector<std::string> files; // their paths in the source
    std::string stamp;              // hash that changes with any of the files
    Json bundle;                    // its entry in the catalog; null until it is packed
};
}
using Groups = std::map<std::string, Group>;

// Scripts are requested by their module's path, without "scripts/" and ".lua".
static std::string keyOf(const std::string& name) {
    bool isScript = name.starts_with("scripts/") && name.ends_with(".lua");
    // The 12 characters are the prefix's 8 and the ending's 4: "scripts/ui/menu.lua" has 19, so 7
    // remain, "ui/menu".
    return isScript ? name.substr(8, name.size() - 12) : name;
}

static Groups findGroups(const Options& options) {
    Groups groups;
    for (auto& path : files::list(options.source)) {
        auto relative = path.lexically_relative(options.source);
        // Files directly in the source have a path of one part and belong to no bundle; `pack`
        // writes them separately.
        if (std::next(relative.begin()) == relative.end() || isForAuthors(relative)) continue;
        Group& group = groups[relative.begin()->string()];
        group.files.push_back(relative.generic_string());
        // Size and modification time stand for the contents, which aren't read here. A file that
        // is added, removed or renamed changes the stamp through its path.
        group.stamp += group.files.back() +
                       format("|{0}|{1}|", fs::file_size(path), fs::last_write_time(path).time_since_epoch().count());
    }
    // A misspelt folder must stop the run, or its bundle would silently be packed without
    // encryption.
    for (auto& name : options.encrypted)
        if (!groups.contains(name)) throw Error("--encrypt {0}: {1} has no such folder", name, options.source.string());
    for (auto& [name, group] : groups) {
        // The keys shape the packed bytes, so a new key must give a new stamp although no file has
        // changed. Adding a folder to `--encrypt`, or taking it out, changes its stamp in the same
        // way.
        if (name == "scripts") group.stamp += deployment().text("scriptKey");
        if (options.encrypts(name))
            group.stamp += "|" + deployment().text("bundleKey") + deployment().text("bundleStart");
        // Only this hash gets into the record, so the keys don't appear there.
        group.stamp = hexText(sha256(viewOf(group.stamp)));
    }
    return groups;
}

// Takes over the undamaged bundles that the last run has made of the same files. `record` has their stamps and their
// entries in the catalog.
static void reuseBundles(Groups& groups, const Json& record, const fs::path& root) {
    for (auto& [name, group] : groups) {
        auto known = record.find(name);
        // The group's `bundle` stays null here, which tells `pack` to make it.
        if (known == record.end() || known->value("stamp", std::string()) != group.stamp) continue;
        auto bundle = files::tryReadText(root / "ab" / (name + ".bundle"));
        // The stamp speaks only for the source files. Hashing the bundle on disk also finds one
        // that was damaged or replaced since the last run.
        if (bundle && known->at("bundle").at("hash") == bundleHash(viewOf(*bundle))) group.bundle = known->at("bundle");
    }
}

static void checkFiles(const Groups& groups, const fs::path& source) {
    std::vector<std::string> names;
    for (auto& [name, group] : groups) names.insert(names.end(), group.files.begin(), group.files.end());
    std::string mistakes;
    // Collects the mistakes before throwing, so that one run shows them together. Missing texts,
    // in contrast, are only printed and don't stop the packing.
    for (auto& mistake : mistakesIn(source, names)) mistakes += "\n  " + mistake;
    if (!mistakes.empty()) throw Error("nothing was packed:{0}", mistakes);
    for (auto& line : missingTexts(source)) std::printf("%s\n", line.c_str());
}

static void makeBundle(const std::string& name, Group& group, const Options& options) {
    std::vector<std::pair<std::string, Bytes>> entries;
    for (auto& file : group.files) {
        fs::path path = options.source / file;
        std::string key = keyOf(file);
        if (key == file) {
            entries.emplace_back(key, files::readBytes(path));
        } else {
            // Scripts are encrypted one by one, whether or not their folder is listed in
            // `--encrypt`, which adds encryption of the whole bundle.
            std::string text = encryptScript(files::readText(path));
            entries.emplace_back(key, Bytes(text.begin(), text.end()));
        }
    }
    Bytes bundle = Bundle::pack(entries);
    // Must come before the encryption: `crc` describes the plain bundle, whereas `hash` and `size`
    // below describe the bytes as they are written.
    uint32_t crc = crc32(bundle);
    if (options.encrypts(name)) bundle = encryptBundle(bundle);
    files::write(options.root / "ab" / (name + ".bundle"), bundle);
    group.bundle = {{"key", name + ".bundle"},
                    {"address", "ab/" + name + ".bundle"},
                    {"hash", bundleHash(bundle)},
                    {"crc", crc},
                    {"size", bundle.size()}};
    if (options.encrypts(name)) group.bundle["encrypted"] = true;
    std::printf("%s: %zu files\n", name.c_str(), group.files.size());
}

// --- catalogs

static void writeIfOther(const fs::path& path, const std::string& text) {
    // A missing file gives an empty optional, which differs from any text, so it is written. An
    // equal file isn't touched and keeps its modification time.
    if (files::tryReadText(path) != text) files::write(path, text);
}

// Players refuse a catalog that was signed before theirs, even if only this machine's clock was ahead.
static int64_t signingTime(const fs::path& lastCatalog) {
    // A missing or malformed catalog doesn't throw here. It parses to a value that isn't an
    // object, and the clock alone decides.
    Json last = Json::parse(files::tryReadText(lastCatalog).value_or(""), nullptr, false);
    // If the last catalog was signed at 1000 and the clock now says 990, the result is 1001; at
    // 1200, it is 1200.
    return std::max(unixTime(), last.is_object() ? last.value("signedAt", int64_t(0)) + 1 : 0);
}

static std::string signedCatalog(const Options& options, std::string catalog) {
    std::string id = "catalog_" + options.version;
    // Needs the loaded deployment settings. Without a key file, the catalog goes on unsigned only
    // if the settings have no "catalogKey" either.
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

static void writeCatalogs(const Groups& groups, const Options& options) {
    Json bundles = Json::array(), assets = Json::array(), keys = Json::array(), hashes = Json::array();
    for (auto& [name, group] : groups) {
        // Assets refer to their bundle by its position in the array, so exactly one bundle must be
        // added for each group, after its files.
        size_t index = bundles.size();
        for (auto& file : group.files) {
            std::string key = keyOf(file);
            Json asset = {{"key", key}, {"bundles", {index}}};
            if (key != file) asset["labels"] = {"luascripts"};
            assets.push_back(std::move(asset));
        }
        bundles.push_back(group.bundle);
        keys.push_back(group.bundle["key"]);
        hashes.push_back(group.bundle["hash"]);
    }
    Json catalog = {{"bundles", bundles}, {"assets", assets}};
    std::string name = "catalog_" + options.version;
    if (!options.remote.empty()) catalog["remote"] = options.remote + "/" + name;
    // Must read the last catalog before the next line overwrites it, or the earlier signing time
    // would be lost.
    if (!options.key.empty()) catalog["signedAt"] = signingTime(options.root / "catalog.json");
    writeIfOther(options.root / "catalog.json", catalog.dump());
    writeIfOther(options.root / "ab/AssetCacheInfo.json", Json{{"keys", keys}, {"values", hashes}}.dump(4));
    if (options.remote.empty()) return;
    // The root's own catalog is already written with addresses like ab/ui.bundle. From here on,
    // the copy for the server gets complete addresses instead.
    for (auto& bundle : catalog["bundles"])
        bundle["address"] = options.remote + "/" + http::forUrl(bundle["key"].get<std::string>());
    std::string text = signedCatalog(options, withGameName(catalog.dump()));
    writeIfOther(options.root / "ab" / (name + ".json"), text);
    // Hashes the final text, with the game's name and the signature, because that is what the
    // server's file contains.
    writeIfOther(options.root / "ab" / (name + ".hash"), bundleHash(viewOf(text)));
}

// --- single files

// Returns the file's text without the voice service's key. Players who had it could speak as anybody.
static std::string forPlayers(const fs::path& file) {
    std::string text = files::readText(file);
    if (file.filename() != "deployment.json") return text;
    Json settings = parseJson(text, "deployment.json");
    // Text without the key is returned unchanged, byte for byte; otherwise the remaining settings
    // are formatted anew.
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
    // Must come before `findGroups`, `makeBundle` and `signedCatalog`, which use the keys from
    // these settings.
    deployment().load(options.source / "deployment.json");
    content().addFolder(options.source);
    files::removeUnfinished(options.root);
    fs::path recordFile = options.root / ".packed.json"; // see `reuseBundles`
    // Without a record, `before` stays an empty object, so no bundle is reused and all groups are
    // packed.
    Json before = Json::object(), now = Json::object();
    if (auto text = files::tryReadText(recordFile))
        guarded("reading what was packed before", [&] { before = parseJson(*text, ".packed.json"); });

    Groups groups = findGroups(options);
    reuseBundles(groups, before, options.root);
    // The count alone would miss an exchange: if folder b gives way to c beside a, there are still
    // two, but c has no bundle yet.
    bool isChanged = before.size() != groups.size() ||
                     std::ranges::any_of(groups, [](auto& entry) { return entry.second.bundle.is_null(); });
    if (isChanged) checkFiles(groups, options.source); // all of them: unchanged ones may refer to removed ones
    for (auto& [name, group] : groups) {
        if (group.bundle.is_null()) makeBundle(name, group, options);
        now[name] = {{"stamp", group.stamp}, {"bundle", group.bundle}};
    }
    // A folder that has gone from the source would otherwise leave its bundle in the root.
    for (auto& [name, old] : before.items())
        if (!groups.contains(name)) fs::remove(options.root / "ab" / (name + ".bundle"));
    writeCatalogs(groups, options);
    // version.bytes is left out because the root's file also needs the content's version and is
    // composed below.
    for (auto& path : files::list(options.source, {}, false))
        if (fs::path name = path.filename(); name != "version.bytes" && !isForAuthors(name))
            writeIfOther(options.root / name, forPlayers(path));
    writeIfOther(options.root / "version.bytes",
                 Json{{"appversion", application}, {"resversion", options.version}}.dump());
    // Written last: if a run fails, the old record remains. A bundle that was already replaced no
    // longer matches its hash there, so the next run makes it again.
    files::write(recordFile, now.dump());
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
