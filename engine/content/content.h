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

// Settings that have something to put right once their fields are filled from content.
class StoredAsset : public Asset {
public:
    virtual void afterLoad() {}
};

// Keeps downloaded bundles and catalogs between runs. The game puts its own in place; without one all is downloaded
// anew. A bundle is known by its key, wherever it comes from. Called on the main thread.
class ContentStore {
public:
    virtual ~ContentStore() = default;
    virtual void start() {} // before catalogs are looked for
    virtual void check(const std::string& /*key*/, const BundleOptions&) {
    } // at a start, before it counts: what is damaged is dropped
    virtual bool has(const std::string& /*key*/, const BundleOptions&) { return false; }
    virtual std::filesystem::path place(const std::string& key, const BundleOptions&) = 0; // of one that it has
    virtual void drop(const std::string& /*key*/, const BundleOptions&) {}                 // one that cannot be read
    // Where a download goes; one that breaks off goes on there later, also after a restart.
    virtual std::filesystem::path arrival(const std::string& key, const BundleOptions&) = 0;
    virtual void keep(const std::string& key, const BundleOptions&) = 0; // what arrived there is sound
    // A newer catalog was taken; `path` is where the next start looks for it, with its hash in ".hash" beside it.
    virtual void keepCatalog(const std::filesystem::path& path, const Catalog& catalog);
};

// What the game is fed: everything has an address, "props/oximeter" or "models/clinic.glb". A part of a file follows
// a "#": "models/clinic.glb#Couch".
class Content {
public:
    // Blocks until it is there, download included; what is loaded stays the same object while somebody keeps it.
    Keep<Asset> load(const std::string& address, const Class& type);
    template <class T> Keep<T> load(const std::string& address) {
        return Keep<T>(static_cast<T*>(load(address, classOf<T>()).get()));
    }
    Bytes bytes(const std::string& address);
    bool has(const std::string& address);
    std::vector<std::string> list(const std::string& folder) const; // addresses below it, sorted

    // The same without waiting. All of several keys or labels: each asset once, in the catalogs' order.
    Keep<Loading> begin(const std::string& address, const Class& type);
    template <class T> Keep<Loading> begin(const std::string& address) { return begin(address, classOf<T>()); }
    Keep<Loading> beginAll(const std::vector<std::string>& keys, const Class& type);

    // What comes with the program lies under "resources/"; without an ending: "Materials/OutlineMask".
    Keep<Asset> resource(const std::string& path, const Class& type); // none when there is none
    template <class T> Keep<T> resource(const std::string& path) {
        return Keep<T>(static_cast<T*>(resource(path, classOf<T>()).get()));
    }
    std::vector<Keep<Asset>> resources(const std::string& folder, const Class& type); // all that can be read as one

    // A folder whose files are found by their path in it, with or without their ending. One that holds a "catalog.json"
    // is a packed one, and its catalog says what there is.
    void addFolder(std::filesystem::path folder);
    void put(const std::string& address, Keep<Asset> asset); // made at run time, or by a test
    void clear();                                            // forgets all folders, catalogs and settings

    // --- what comes over the network
    std::function<std::string(const Location&)> transform; // the address to fetch, for bundles and catalogs
    std::shared_ptr<ContentStore> store;
    std::filesystem::path catalogFolder; // where downloaded catalogs are kept; empty: nowhere
    // Starts the store, and takes the newest catalogs whose bundles are all here, so that nothing that happens to the
    // network takes the game away. Only where there are none such does it take the newest that can be had, and wait
    // long for them. `isProgramNewer`: what came with it goes before what an older one had downloaded.
    Task<void> start(bool isProgramNewer = false);
    Task<std::vector<std::string>> findUpdates(); // ids of catalogs that are newer elsewhere
    // Fetches these, all or nothing. They stay apart until `takeNewer`, while the present ones serve the game.
    Task<void> update(std::vector<std::string> catalogIds);
    // Once all their bundles are here: now, or else from the next start on. False, and nothing happens, while one is
    // missing.
    bool takeNewer(bool now);
    const std::vector<std::shared_ptr<Catalog>>& catalogs() const {
        return theCatalogs;
    }                                                     // those that the game is played with
    std::vector<std::shared_ptr<Catalog>> newest() const; // the same, each in its newest known version
    bool isWhole(const Catalog& catalog) const;           // all its bundles are here
    bool knowsBundle(const std::string& hash) const;      // some catalog names it, in use or not
    std::vector<Keep<Location>> locations(const std::vector<std::string>& keys) const;
    // Of the newest catalogs, in use or not:
    std::vector<Keep<Location>> missing(const std::vector<std::string>& keys) const; // remote bundles that they need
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
    void fixSources(const Catalog& catalog) const;
    void checkBundles(const Catalog& catalog) const;
    // A bundle on its way into memory.
    struct Arrival {
        std::filesystem::path file;     // where it lies or goes to; empty: it is not stored
        std::shared_ptr<HttpCall> call; // none when it is here already
        struct Result {
            std::shared_ptr<Bundle> bundle;
            std::string failure;
        };
        Result open(const BundleOptions& options, const std::string& key) const; // any thread; waits for the call
    };
    std::shared_ptr<Bundle> open(Location& location);
    Arrival bring(const Location& location);
    enum class Purpose { Use, Store };
    void settle(const Location& location, const Arrival& arrival, const Arrival::Result& result, int& attempts,
                Purpose purpose);
    Task<void> fetch(Keep<Location> location, Keep<Loading> loading, Purpose purpose);
    using Catalogs = std::vector<std::shared_ptr<Catalog>>;
    static std::vector<Keep<Location>> bundlesOf(const std::vector<std::string>& keys, const Catalogs& catalogs);
    void checkRoom(const std::vector<Keep<Location>>& bundles) const;
    bool isHere(const Location& bundle) const;
    Task<void> load(Keep<Loading> loading, std::vector<std::string> keys);
    Task<void> fetchAll(Keep<Loading> loading, std::vector<Keep<Location>> bundles);
    Task<std::string> fetchCatalog(std::string remote, std::string ending, double patience);
    Task<std::shared_ptr<Catalog>> newer(std::shared_ptr<Catalog> present, double patience);
    std::shared_ptr<Catalog> ofLastRun(const Catalog& catalog) const;

    std::vector<std::filesystem::path> folders;
    std::map<std::string, Ref<Asset>> loaded;
    std::map<std::string, Keep<Asset>> own;
    std::vector<std::string> beingRead;
    Catalogs theCatalogs;
    Catalogs coming;                                           // their bundles may still be on their way
    Catalogs fromNextStart;                                    // whole, but the game is played with others
    std::map<std::string, std::filesystem::path> packed;       // where the local bundles of a catalog lie
    std::map<std::string, std::shared_ptr<Bundle>> opened;     // by hash
    std::map<std::string, std::shared_ptr<HttpCall>> arriving; // by hash
    std::set<std::string> unstored;                            // hashes of those that could not be written
};
Content& content();

// The room that owns a kind of asset says how it is read from a file:
//     static AssetReader readsMeshes(classOf<Mesh>, {".glb"}, [](const AssetFile& file) { … });
struct AssetFile {
    std::string address;
    Bytes bytes;
    std::string part; // what follows "#"
    std::string_view text() const { return {reinterpret_cast<const char*>(bytes.data()), bytes.size()}; }
};
struct AssetReader {
    using Read = std::function<Keep<Asset>(const AssetFile& file)>;
    // Who knows parts gets no bytes: it takes the part from an asset that holds the whole file.
    AssetReader(const Class& (*type)(), std::vector<std::string> endings, Read read, bool knowsParts = false);
};

}
