#pragma once

#include "engine/content/catalog.h"
#include "engine/content/loading.h"
#include "engine/reflect/class.h"

#include <functional>
#include <set>

namespace engine {

class HttpCall;

class TextAsset : public Asset {
public:
    std::string text;
};
class ByteAsset : public Asset {
public:
    Bytes bytes;
};

// A settings asset whose `afterLoad` is called once its fields have been read from content.
class StoredAsset : public Asset {
public:
    virtual void afterLoad() {}
};

// Stores downloaded bundles and catalogs between runs. The game provides its own implementation; without one, every
// start downloads everything again. Bundles are identified by their key, independently of their source. All functions
// are called on the main thread.
class ContentStore {
public:
    virtual ~ContentStore() = default;
    virtual void start() {} // called before catalogs are loaded
    // Called for each bundle when the game starts. Deletes it if it is damaged.
    virtual void check(const std::string& /*key*/, const BundleOptions&) {}
    virtual bool has(const std::string& /*key*/, const BundleOptions&) { return false; }
    virtual std::filesystem::path place(const std::string& key, const BundleOptions&) = 0; // of a stored bundle
    virtual void drop(const std::string& /*key*/, const BundleOptions&) {} // deletes a bundle that can't be read
    // The file for a download. An interrupted download continues in this file later, also after a restart.
    virtual std::filesystem::path arrival(const std::string& key, const BundleOptions&) = 0;
    virtual void keep(const std::string& key, const BundleOptions&) = 0; // the download is complete and valid
    // Stores a newer catalog at `path`, and its hash beside it in ".hash". The next start reads them there.
    virtual void keepCatalog(const std::filesystem::path& path, const Catalog& catalog);
};

// Loads the game's content. Every asset has an address, "props/oximeter" or "models/clinic.glb". For a part of a file,
// its name follows a "#": "models/clinic.glb#Couch".
class Content {
public:
    // Blocks until the asset is loaded. Throws if it has to be downloaded and that takes too long. As long as an asset
    // is in use, further loads return the same object.
    Keep<Asset> load(const std::string& address, const Class& type);
    template <class T> Keep<T> load(const std::string& address) {
        return Keep<T>(static_cast<T*>(load(address, classOf<T>()).get()));
    }
    Bytes bytes(const std::string& address);
    bool has(const std::string& address);
    std::vector<std::string> list(const std::string& folder) const; // all addresses below it, sorted

    // Loads without blocking. `beginAll` loads the assets of several keys or labels, each once and in the order of the
    // catalogs.
    Keep<Loading> begin(const std::string& address, const Class& type);
    template <class T> Keep<Loading> begin(const std::string& address) { return begin(address, classOf<T>()); }
    Keep<Loading> beginAll(const std::vector<std::string>& keys, const Class& type);

    // Loads an asset that comes with the program, from "resources/". The path has no extension:
    // "Materials/OutlineMask".
    Keep<Asset> resource(const std::string& path, const Class& type); // null if it doesn't exist
    template <class T> Keep<T> resource(const std::string& path) {
        return Keep<T>(static_cast<T*>(resource(path, classOf<T>()).get()));
    }
    std::vector<Keep<Asset>> resources(const std::string& folder, const Class& type); // all assets of this type

    // Adds a folder with content. Its files are found by their path, with or without extension. If it contains a
    // "catalog.json", the folder is packed and the catalog lists its content.
    void addFolder(std::filesystem::path folder);
    void put(const std::string& address, Keep<Asset> asset); // for assets that are created at run time or by tests
    void clear();                                            // removes all folders, catalogs and settings

    // --- downloads
    std::function<std::string(const Location&)> transform; // returns the URL of a bundle or catalog
    std::shared_ptr<ContentStore> store;
    std::filesystem::path catalogFolder; // for downloaded catalogs; empty: they are not stored
    // Starts the store and selects the newest catalogs whose bundles are all on this device, so that the game can be
    // played without a network. If there are none, selects the newest available ones and waits longer for them.
    // `isProgramNewer`: prefers the catalogs that came with the program to those that an older version has downloaded.
    Task<void> start(bool isProgramNewer = false);
    Task<std::vector<std::string>> findUpdates(); // ids of catalogs that are newer on the server
    // Downloads the newer versions of these catalogs, all or none. The game uses the current ones until
    // `switchToNewest`.
    Task<void> update(std::vector<std::string> catalogIds);
    // Switches to the newer catalogs, now or at the next start. Does nothing and returns false while one of their
    // bundles is missing. Assets in use stay loaded, because scripts look up those that the game's objects use.
    bool switchToNewest(bool now);
    const std::vector<std::shared_ptr<Catalog>>& catalogs() const { return theCatalogs; } // the catalogs in use
    std::vector<std::shared_ptr<Catalog>> newest() const; // newest known versions of the catalogs in use
    bool isWhole(const Catalog& catalog) const;           // all its bundles are on this device
    bool knowsBundle(const std::string& hash) const;      // a catalog contains it, in use or not
    std::vector<Keep<Location>> locations(const std::vector<std::string>& keys) const;
    // The next three functions use the newest catalogs, even before `switchToNewest`. `missing` returns the bundles
    // that have to be downloaded.
    std::vector<Keep<Location>> missing(const std::vector<std::string>& keys) const;
    uint64_t downloadSize(const std::vector<std::string>& keys) const;
    Keep<Loading> download(const std::vector<std::string>& keys); // into the store

private:
    struct Place { // a file, or an entry of a bundle
        std::string name;
        std::filesystem::path file;
        Keep<Location> location;
        explicit operator bool() const { return !name.empty(); }
    };
    Place find(const std::string& address, const Class* type = nullptr, bool isPart = false);
    Place findExactly(const std::string& address);
    Bytes read(const Place& place);
    Keep<Asset> read(const Place& place, const std::string& address, const std::string& part, const Class& type);

    std::string resolved(const Location& location) const {
        return !location.source.empty() ? location.source : transform ? transform(location) : location.address;
    }
    void storeSources(const Catalog& catalog) const;
    void checkBundles(const Catalog& catalog) const;
    // A bundle that is being loaded.
    struct Arrival {
        std::filesystem::path file;     // where it is or will be stored; empty: it isn't stored
        std::shared_ptr<HttpCall> call; // the download; null if the bundle is on this device
        struct Result {
            std::shared_ptr<Bundle> bundle;
            std::string failure;
        };
        // Usable on any thread; waits for the download.
        Result open(const BundleOptions& options, const std::string& key) const;
    };
    std::shared_ptr<Bundle> open(Location& location);
    Arrival findOrDownload(const Location& location);
    enum class Purpose { Use, Store };
    void finishAttempt(const Location& location, const Arrival& arrival, const Arrival::Result& result, int& attempts,
                       Purpose purpose);
    Task<void> fetch(Keep<Location> location, Keep<Loading> loading, Purpose purpose);
    using Catalogs = std::vector<std::shared_ptr<Catalog>>;
    static std::vector<Keep<Location>> bundlesOf(const std::vector<std::string>& keys, const Catalogs& catalogs);
    void checkFreeSpace(const std::vector<Keep<Location>>& bundles) const;
    bool isHere(const Location& bundle) const;
    Task<void> load(Keep<Loading> loading, std::vector<std::string> keys);
    Task<void> fetchAll(Keep<Loading> loading, std::vector<Keep<Location>> bundles);
    Task<std::string> fetchCatalog(std::string remote, std::string ending, double timeout);
    Task<std::shared_ptr<Catalog>> newer(std::shared_ptr<Catalog> present, double timeout);
    std::shared_ptr<Catalog> storedVersionOf(const Catalog& catalog) const;

    std::vector<std::filesystem::path> folders;
    std::map<std::string, Ref<Asset>> loaded;
    std::map<std::string, Keep<Asset>> createdAssets;
    std::vector<std::string> beingRead;
    Catalogs theCatalogs;
    Catalogs coming;                                           // newer catalogs whose bundles may still be missing
    Catalogs fromNextStart;                                    // complete catalogs that are used from the next start on
    std::map<std::string, std::filesystem::path> packed;       // folder of a catalog's local bundles, by its id
    std::map<std::string, std::shared_ptr<Bundle>> opened;     // by hash
    std::map<std::string, std::shared_ptr<HttpCall>> arriving; // by hash
    std::set<std::string> unstored;                            // hashes of bundles that could not be stored
};
Content& content();

// Registers how a type of asset is read from a file:
//     static AssetReader readsMeshes(classOf<Mesh>, {".glb"}, [](const AssetFile& file) { … });
struct AssetFile {
    std::string address;
    Bytes bytes;
    std::string part; // the address after its "#"
    std::string_view text() const { return {reinterpret_cast<const char*>(bytes.data()), bytes.size()}; }
};
struct AssetReader {
    using Read = std::function<Keep<Asset>(const AssetFile& file)>;
    // A reader with `knowsParts` gets no bytes, because it takes the part from the asset of the whole file.
    AssetReader(const Class& (*type)(), std::vector<std::string> endings, Read read, bool knowsParts = false);
};

}
