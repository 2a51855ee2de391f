/*
 * Brings bundles and catalogs to this device and chooses the catalogs that the game uses. A bundle
 * goes from `findOrDownload`, which yields a file or a running call, through `Arrival::open` to
 * `finishAttempt`, which puts it into `opened` or lets the caller try again; `open` does this
 * blocking, `fetch` as a coroutine. The loads share `arriving`, `opened`, `unstored` and
 * `firstSent`, which are keyed by the bundle's hash. A newer catalog goes to `coming`; `start` may
 * use it at once, and `switchToNewest` stores it when all its bundles are here.
 */
#include "engine/content/content.h"
#include "engine/core/files.h"
#include "engine/core/log.h"
#include "engine/core/settings.h"
#include "engine/net/http.h"
#include "engine/reflect/json.h"

#include <set>

// Downloads of catalogs and bundles.
namespace engine {

using RealClock = std::chrono::steady_clock;
static double secondsSince(RealClock::time_point begun) {
    return std::chrono::duration<double>(RealClock::now() - begun).count();
}

static constexpr double longTimeout = 30; // seconds
static constexpr double shortTimeout = 3; // seconds; used while the picture is frozen or black

// --- bundles

// Start of the first attempt of each running download, by hash.
static std::map<std::string, RealClock::time_point> firstSent;

// Finds the bundle on this device or starts its download.
Content::Arrival Content::findOrDownload(const Location& location) {
    auto& options = *location.bundle;
    std::string address = resolved(location);
    if (!Location::isRemote(address)) {
        for (auto& catalog : theCatalogs) {
            bool isOurs = false;
            // Compares the objects, not the keys, because several catalogs may list the same key,
            // and `packed` has one entry per catalog.
            for (auto& own : catalog->find(location.key)) isOurs |= own.get() == &location;
            if (auto path = isOurs ? files::inside(packed[catalog->id], address) : std::nullopt) return {*path, {}};
        }
        throw Error("there is no bundle at {0}", address);
    }
    // No call is returned here; `finishAttempt` takes this to mean that the bundle was already on
    // this device.
    if (store && store->has(location.key, options)) return {store->place(location.key, options), {}};

    HttpRequest request;
    request.url = address;
    request.timeout = float(options.timeout);
    request.maxRedirects = options.redirectLimit;
    if (options.size) request.maxBytes = options.size;
    // Without a file the response stays in memory, and `Arrival::open` reads the bundle from its
    // body. This happens without a store, and after a failed write that `finishAttempt` has noted
    // in `unstored`.
    if (store && !unstored.contains(options.hash)) request.file = store->arrival(location.key, options);
    request.resume = true;
    std::filesystem::path file = request.file;
    auto call = arriving.find(options.hash);
    if (call == arriving.end()) {
        auto sent = std::make_shared<HttpCall>(http::send(std::move(request)));
        call = arriving.emplace(options.hash, sent).first;
        // `try_emplace` keeps the time of the first attempt through retries. A blocking load that
        // comes 10 s after it fails at once if the bundle is still on its way, instead of freezing
        // the picture for another 3 s.
        firstSent.try_emplace(options.hash, RealClock::now());
    }
    return {file, call->second};
}

// Returns errors in the result instead of throwing, so that it can run in the pool and leave the
// decision to `finishAttempt`. If the call is still running, `wait` blocks until it ends.
Content::Arrival::Result Content::Arrival::open(const BundleOptions& options, const std::string& key) const {
    try {
        if (call && !call->wait().isGood()) return {nullptr, call->wait().error};
        return {file.empty() ? Bundle::open(call->wait().body, options, key) : Bundle::open(file, options), ""};
    } catch (const std::exception& error) {
        return {nullptr, error.what()};
    }
}

// Evaluates an attempt to load a bundle. Afterwards the bundle is open, or the caller may try again. Throws if another
// attempt would not help.
void Content::finishAttempt(const Location& location, const Arrival& arrival, const Arrival::Result& result,
                            int& attempts, Purpose purpose) {
    auto& options = *location.bundle;
    if (opened[options.hash]) return; // another load has already opened it
    std::string address = resolved(location);
    if (!arrival.call) {
        // A file that came with the game is not tried again, since the next attempt would read the
        // same bytes. A stored one is dropped, so that the next `findOrDownload` downloads it;
        // this does not count as an attempt.
        if (result.bundle) opened[options.hash] = result.bundle;
        else if (!Location::isRemote(address)) throw Error("{0}", result.failure);
        else logWarning("{0}; it is downloaded again", result.failure), store->drop(location.key, options);
        return;
    }
    // Several loads can wait for the same download. The first one that continues stores the bundle or removes the file.
    auto current = arriving.find(options.hash);
    // Compares the calls, because `arriving` may by now hold a new attempt for the same hash,
    // which has to stay.
    bool isFirst = current != arriving.end() && current->second == arrival.call;
    if (isFirst) arriving.erase(current);
    if (result.bundle) {
        firstSent.erase(options.hash);
        opened[options.hash] = result.bundle;
        if (isFirst && !arrival.file.empty()) guarded("storing a bundle", [&] { store->keep(location.key, options); });
        return;
    }
    std::error_code none;
    // Left to the first load, because a later one could delete what a new attempt is writing
    // there.
    if (isFirst) std::filesystem::remove(arrival.file, none);
    const HttpResponse& response = arrival.call->wait();
    if (response.result == HttpResult::DataProcessingError && !arrival.file.empty()) { // the disk may be full
        if (purpose == Purpose::Store)
            throw Error("{0} could not be stored on this device: {1}", location.key, response.error);
        // From now on `findOrDownload` keeps this bundle in memory. `attempts` stays as it is, so
        // the next try is not lost to a full disk.
        if (unstored.insert(options.hash).second) logWarning("{0}; it is not stored", response.error);
        return; // the game can use it without storing it
    }
    // A good response gets here if its bundle could not be opened. A status of 503 is worth
    // another attempt, 404 is not.
    bool mayHelp = response.isGood() || response.result == HttpResult::ConnectionError || response.status >= 500;
    // With a `retryCount` of 2 the first two failures return and the third throws; with 0 the
    // first one throws.
    if (mayHelp && ++attempts <= options.retryCount) return;
    firstSent.erase(options.hash);
    throw Error("Unable to load asset bundle from : {0} ({1})", address, result.failure);
}

// Waits only for a short time, because a blocking load freezes the picture. After that the load fails, but the download
// continues, so that a later load finds the bundle.
static void waitFor(const HttpCall& call, RealClock::time_point sent, const std::string& key) {
    while (!call.isDone()) {
        if (secondsSince(sent) > shortTimeout) throw Error("{0} has not arrived yet", key);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
}

std::shared_ptr<Bundle> Content::open(Location& location) {
    auto& options = *location.bundle;
    // `opened[...]` creates an empty entry for a new hash, so an entry alone does not mean that
    // the bundle is open; its pointer must not be null.
    for (int attempts = 0; !opened[options.hash];) {
        Arrival arrival = findOrDownload(location);
        if (arrival.call) waitFor(*arrival.call, firstSent[options.hash], location.key);
        finishAttempt(location, arrival, arrival.open(options, location.key), attempts, Purpose::Use);
    }
    return opened[options.hash];
}

// Takes its arguments by value, because it goes on after its caller has returned. Ends without an
// error when `loading` is released.
Task<void> Content::fetch(Keep<Location> location, Keep<Loading> loading, Purpose purpose) {
    constexpr uint64_t small = 1 << 20; // opening it here is faster than passing it to another thread
    BundleOptions options = *location->bundle;
    std::string key = location->key;
    for (int attempts = 0; loading->isValid() && !opened[options.hash];) {
        Arrival arrival = findOrDownload(*location);
        if (arrival.call) {
            Task<HttpResponse> answer = arrival.call->task();
            co_await answer;
        }
        Arrival::Result result;
        // A bundle of 300 KB is opened here, one of 5 MB in the pool. A size of 0 means unknown
        // and also goes to the pool.
        if (options.size && options.size < small) {
            result = arrival.open(options, key);
        } else {
            Task<Arrival::Result> opening = inPool([arrival, options, key] { return arrival.open(options, key); });
            result = co_await opening;
        }
        // Skipped after a `release`. The call of an ordinary load then stays in `arriving`, where
        // the next load finds it.
        if (loading->isValid()) finishAttempt(*location, arrival, result, attempts, purpose);
    }
}

// --- asynchronous loads

Task<void> Content::load(Keep<Loading> loading, std::vector<std::string> keys) {
    Task<void> turn = Task<void>::finished();
    co_await turn; // so that the load never ends inside the call that began it
    try {
        auto bundles = bundlesOf(keys, theCatalogs);
        for (auto& bundle : bundles) {
            Task<void> arrival = fetch(bundle, loading, Purpose::Use);
            co_await arrival;
            // During the download `wait` may have ended the load, or `release` may have given it
            // up.
            if (loading->isDone() || !loading->isValid()) co_return;
        }
    } catch (const std::exception& error) {
        std::string why = error.what(); // `work` now only reports the error, instead of trying again
        loading->work = [why] { throw Error("{0}", why); };
    }
    loading->finish();
}

Keep<Loading> Content::begin(const std::string& address, const Class& type) {
    auto loading = make<Loading>(address);
    // Captures a plain pointer, because `loading` owns this function; a `Keep` would form a cycle
    // that lasts until `work` is cleared.
    loading->work = [this, raw = loading.get(), address, &type] { raw->results = {load(address, type)}; };
    // Only the part before `#` is looked up: `models/pen.glb#lid` needs the bundles of
    // `models/pen.glb`.
    load(loading, {address.substr(0, address.find('#'))});
    return loading;
}

Keep<Loading> Content::beginAll(const std::vector<std::string>& keys, const Class& type) {
    auto loading = make<Loading>(keys.empty() ? "" : keys.front());
    // A key may stand for several locations, and several keys for the same one; `seen` lets each
    // in once, at its first place. A key that no catalog has goes to `load` as it stands, and
    // locations of bundles are skipped.
    loading->work = [this, raw = loading.get(), keys, &type] {
        std::vector<Keep<Asset>> results;
        std::set<std::string> seen;
        for (auto& key : keys) {
            auto found = locations({key});
            if (found.empty() && seen.insert(key).second) results.push_back(load(key, type));
            for (auto& location : found)
                if (!location->bundle && seen.insert(location->key).second)
                    results.push_back(load(location->key, type));
        }
        raw->results = std::move(results);
    };
    load(loading, keys);
    return loading;
}

static std::vector<Keep<Location>> find(const std::vector<std::string>& keys,
                                        const std::vector<std::shared_ptr<Catalog>>& catalogs) {
    std::vector<Keep<Location>> found;
    // Compares objects: a location with two keys is returned once, but the same key in two
    // catalogs gives two locations.
    std::set<Location*> seen;
    for (auto& key : keys)
        for (auto& catalog : catalogs)
            for (auto& location : catalog->find(key))
                if (seen.insert(location.get()).second) found.push_back(location);
    return found;
}
std::vector<Keep<Location>> Content::locations(const std::vector<std::string>& keys) const {
    return engine::find(keys, theCatalogs);
}

std::vector<Keep<Location>> Content::bundlesOf(const std::vector<std::string>& keys, const Catalogs& catalogs) {
    std::vector<Keep<Location>> found;
    std::set<std::string> seen;
    auto add = [&](const Keep<Location>& bundle) {
        // Here the key counts, so a bundle that several catalogs list comes once, as the first of
        // them describes it.
        if (seen.insert(bundle->key).second) found.push_back(bundle);
    };
    for (auto& location : engine::find(keys, catalogs)) {
        if (location->bundle) add(location);
        for (auto& bundle : location->dependencies) add(bundle);
    }
    return found;
}
bool Content::isHere(const Location& bundle) const {
    return !Location::isRemote(resolved(bundle)) || (store && store->has(bundle.key, *bundle.bundle));
}
std::vector<Keep<Location>> Content::missing(const std::vector<std::string>& keys) const {
    // Asks the newest catalogs rather than those in use, so that the bundles of an update can be
    // downloaded before the switch.
    auto found = bundlesOf(keys, newest());
    std::erase_if(found, [this](auto& bundle) { return isHere(*bundle); });
    return found;
}
uint64_t Content::downloadSize(const std::vector<std::string>& keys) const {
    uint64_t size = 0;
    // Counts whole bundles, even if a part has already arrived; `checkFreeSpace` subtracts such
    // parts.
    for (auto& bundle : missing(keys)) size += bundle->bundle->size;
    return size;
}

// Throws if the bundles don't all fit on the disk, so that it isn't filled with only some of them.
void Content::checkFreeSpace(const std::vector<Keep<Location>>& bundles) const {
    constexpr double megabyte = 1 << 20;
    uint64_t wanted = 0;
    std::filesystem::path place;
    for (auto& bundle : bundles) {
        auto file = store ? store->arrival(bundle->key, *bundle->bundle) : std::filesystem::path();
        if (file.empty()) continue;
        place = file;
        std::error_code isNew;
        uint64_t size = bundle->bundle->size, begun = std::filesystem::file_size(file += ".part", isNew);
        // With 20 of 50 MB there, 30 are wanted. `min` keeps the unsigned difference from wrapping
        // if the part is larger than the bundle. On an error `file_size` returns the largest
        // possible value, which would make the bundle count as complete, so `isNew` is checked.
        wanted += size - (isNew ? 0 : std::min(size, begun));
    }
    // Also returns here when there is no store, so that `freeSpace` is not asked about an empty
    // path.
    if (wanted == 0) return;
    uint64_t room = http::freeSpace(place);
    if (room < wanted)
        throw Error("{0:F1} MB could not be stored on this device: {1:F1} MB are free", double(wanted) / megabyte,
                    double(room) / megabyte);
}

Task<void> Content::fetchAll(Keep<Loading> loading, std::vector<Keep<Location>> bundles) {
    constexpr size_t atOnce = 3; // the next ones are downloaded while one is checked
    Task<void> turn = Task<void>::finished();
    co_await turn;
    std::string why;
    try {
        checkFreeSpace(bundles);
        std::vector<Task<void>> underWay;
        for (size_t i = 0; i < bundles.size(); ++i) {
            // `underWay.size()` is also the index of the next bundle. Of five bundles, 0 to 2
            // start at once, 3 when 0 is finished, and 4 when 1 is.
            while (underWay.size() < std::min(i + atOnce, bundles.size()))
                underWay.push_back(fetch(bundles[underWay.size()], loading, Purpose::Store));
            Task<void> next = underWay[i];
            co_await next;
            if (loading->isDone() || !loading->isValid()) co_return;
            if (auto gone = opened.extract(bundles[i]->bundle->hash)) // the bundle is only stored, not used now
                runInPool([bundle = std::move(gone.mapped())] {});    // freeing much memory takes a while
            // `fetch` also succeeds if the bundle was opened but not kept, so its return does not
            // prove that the bundle is stored.
            if (!isHere(*bundles[i])) throw Error("{0} could not be stored on this device", bundles[i]->key);
        }
    } catch (const std::exception& error) {
        why = error.what();
    }
    // Replaces the `work` of `download`, which would open every bundle once more. `finish` now
    // only records success, or `why` as the failure.
    loading->work = [why] {
        if (!why.empty()) throw Error("{0}", why);
    };
    loading->finish();
}

Keep<Loading> Content::download(const std::vector<std::string>& keys) {
    auto loading = make<Loading>(keys.empty() ? "" : keys.front());
    // Worked out once, so that the functions below speak of the same bundles even if the catalogs
    // change. If nothing is missing, the list is empty and the load succeeds.
    auto bundles = missing(keys);
    unstored.clear(); // there may be free space again
    // An open bundle may be in memory only. If it stayed in `opened`, `fetch` would return at once
    // without storing it.
    for (auto& bundle : bundles) opened.erase(bundle->bundle->hash);
    loading->work = [this, bundles] {
        for (auto& bundle : bundles) { // runs in `wait`, which blocks until everything is downloaded
            for (int attempts = 0; !opened[bundle->bundle->hash];) {
                Arrival arrival = findOrDownload(*bundle);
                // Unlike in `Content::open`, no `waitFor` limits the time: `arrival.open` blocks
                // until the call ends.
                finishAttempt(*bundle, arrival, arrival.open(*bundle->bundle, bundle->key), attempts, Purpose::Use);
            }
            if (!isHere(*bundle)) throw Error("{0} could not be stored on this device", bundle->key);
        }
    };
    loading->measure = [this, bundles] {
        double all = 0, here = 0;
        for (auto& bundle : bundles) {
            double size = double(bundle->bundle->size);
            all += size;
            auto call = arriving.find(bundle->bundle->hash);
            // With bundles of 30 and 10 MB, the first half received and the second here, the
            // result is (15 + 10) / 40 = 0.625. `min` keeps it from exceeding 1 if more arrives
            // than the catalog says.
            if (call != arriving.end()) here += std::min(size, double(call->second->received()));
            else if (isHere(*bundle)) here += size;
        }
        return all > 0 ? float(here / all) : 0;
    };
    loading->cancel = [this, bundles] {
        for (auto& bundle : bundles) {
            firstSent.erase(bundle->bundle->hash);
            // Taken out of `arriving` as well, so that a later load starts a new call instead of
            // joining the cancelled one.
            if (auto call = arriving.extract(bundle->bundle->hash)) call.mapped()->cancel();
        }
    };
    fetchAll(loading, bundles);
    return loading;
}

// --- catalogs

void ContentStore::keepCatalog(const std::filesystem::path& path, const Catalog& catalog) {
    // The text goes first. If the program ends between the two writes, the old digest does not
    // match the new text, and `storedVersionOf` refuses the pair.
    files::write(path, catalog.text);
    files::write(std::filesystem::path(path).replace_extension(".hash"), catalog.hash);
}

// Replaces in place, so a catalog keeps its position and with it its turn when `find` goes through
// the list.
static void addOrReplace(std::vector<std::shared_ptr<Catalog>>& list, const std::shared_ptr<Catalog>& catalog) {
    for (auto& present : list)
        if (present->id == catalog->id) return void(present = catalog);
    list.push_back(catalog);
}
std::vector<std::shared_ptr<Catalog>> Content::newest() const {
    Catalogs all = theCatalogs;
    // `coming` is last, so its catalogs win over those in `fromNextStart`.
    for (auto* newer : {&fromNextStart, &coming})
        for (auto& catalog : *newer) addOrReplace(all, catalog);
    return all;
}

// Stops at the first bundle that fails the check. A catalog without bundles passes.
template <class Check> static bool allBundles(const Catalog& catalog, Check check) {
    for (auto& key : catalog.keys)
        for (auto& location : catalog.find(key))
            if (location->bundle && !check(*location)) return false;
    return true;
}
bool Content::isWhole(const Catalog& catalog) const {
    return allBundles(catalog, [this](const Location& bundle) { return isHere(bundle); });
}
void Content::checkBundles(const Catalog& catalog) const {
    allBundles(catalog, [this](const Location& bundle) {
        if (store && Location::isRemote(resolved(bundle))) store->check(bundle.key, *bundle.bundle);
        return true;
    });
}
// The check is negated: `allBundles` returns false as soon as one bundle has this hash.
bool Content::knowsBundle(const std::string& hash) const {
    for (auto* catalogs : {&theCatalogs, &fromNextStart, &coming})
        for (auto& catalog : *catalogs)
            if (!allBundles(*catalog, [&](const Location& bundle) { return bundle.bundle->hash != hash; })) return true;
    return false;
}
// Stores the download address of each bundle, because `transform` may change while the catalog is in use.
void Content::storeSources(const Catalog& catalog) const {
    allBundles(catalog, [this](Location& bundle) {
        bundle.source.clear();
        bundle.source = resolved(bundle);
        return true;
    });
}

// Wraps an address as a location, so that `resolved` can be used for catalogs as for bundles.
static Location catalogFile(const std::string& address) {
    Location location;
    location.address = location.key = address;
    location.type = "catalog";
    return location;
}
static Task<std::string> fetchText(std::string url, double timeout) {
    HttpRequest request;
    request.url = url;
    // What is left of a shared time limit can be negative: if the first request took 3.2 of 3 s,
    // the second still gets 0.1 s.
    request.timeout = float(std::max(0.1, timeout));
    request.maxBytes = 64 << 20;
    // Makes caches on the way ask the server before they answer; an old `.hash` would hide an
    // update.
    request.headers = {{"Cache-Control", "no-cache"}};
    HttpCall call = http::send(std::move(request));
    auto response = co_await call.task();
    if (!response.isGood()) throw Error("{0} cannot be read: {1}", url, response.error);
    co_return response.text();
}
Task<std::string> Content::fetchCatalog(std::string remote, std::string ending, double timeout) {
    return fetchText(resolved(catalogFile(remote + ending)), timeout);
}

// A catalog without this entry counts as 0, and so as older than one with a positive time.
static int64_t signedAt(const Catalog& catalog) {
    return parseJson(catalog.text, catalog.id).value("signedAt", int64_t(0));
}

// Returns null if the present catalog is to stay, and throws if the newer one cannot be fetched or
// fails a check. Both requests share `timeout`.
Task<std::shared_ptr<Catalog>> Content::newer(std::shared_ptr<Catalog> present, double timeout) {
    auto begun = RealClock::now();
    Task<std::string> asked = fetchCatalog(present->remote, ".hash", timeout);
    std::string hash = co_await asked;
    hash = trimmed(hash);
    if (hash == present->hash) co_return nullptr;
    // Errors name this address instead of the catalog, because the installed catalog of the same name is undamaged.
    std::string url = resolved(catalogFile(present->remote + ".json"));
    Task<std::string> sent = fetchText(url, timeout - secondsSince(begun));
    std::string text = co_await sent;
    Catalog::verify(text, url);
    auto catalog = Catalog::parse(std::move(text), url);
    // `addOrReplace` goes by the id; with another one the new catalog would stand beside the
    // present one instead of replacing it.
    catalog->id = present->id;
    // This also fails if the server changes to another release between the two requests.
    if (catalog->hash != hash) throw Error("the catalog {0} is damaged: its digest differs", url);
    // Catalogs of older releases have valid signatures too. Refuse them, because an attacker on the server could use
    // them to bring back old faults.
    if (!deployment().text("catalogKey").empty() && signedAt(*catalog) < signedAt(*present)) {
        logWarning("the catalog {0} was signed before the present one, which stays in use", url);
        co_return nullptr;
    }
    // Without a `remote`, `start` and `findUpdates` would skip this catalog from then on.
    if (catalog->remote.empty()) catalog->remote = present->remote;
    storeSources(*catalog);
    co_return catalog;
}

// --- selection of catalogs

std::shared_ptr<Catalog> Content::storedVersionOf(const Catalog& catalog) const {
    auto path = catalogFolder / (catalog.id + ".json");
    std::shared_ptr<Catalog> kept;
    guarded("the catalog of the last run", [&] {
        // The digest file decides whether there is a stored catalog; to retire one, `start`
        // removes only that file.
        auto hash = catalogFolder.empty() ? std::nullopt
                                          : files::tryReadText(std::filesystem::path(path).replace_extension(".hash"));
        if (!hash || catalog.remote.empty()) return;
        std::string text = files::readText(path);
        Catalog::verify(text, catalog.id);
        auto read = Catalog::parse(std::move(text), catalog.id);
        if (read->hash != *hash) throw Error("{0} is damaged: its digest differs", path.string());
        if (read->remote.empty()) read->remote = catalog.remote;
        kept = read;
    });
    return kept;
}

Task<void> Content::start(bool isProgramNewer) {
    if (store) store->start();
    coming.clear();
    fromNextStart.clear();
    for (auto& catalog : theCatalogs) {
        auto first = storedVersionOf(*catalog), second = catalog;
        for (auto& each : {first, second})
            if (each) checkBundles(*each);
        if (!first) continue;
        if (isProgramNewer) std::swap(first, second);
        // `first` is the preferred catalog: the stored one, or after a program update the one
        // already in the list. It is passed over only if it lacks bundles while the other has all
        // of its own.
        bool isFirst = isWhole(*first) || !isWhole(*second);
        std::error_code none;
        if (isProgramNewer && isFirst)
            std::filesystem::remove(catalogFolder / (catalog->id + ".hash"), none); // the stored one is no longer used
        catalog = isFirst ? first : second;
    }
    for (auto& catalog : theCatalogs) storeSources(*catalog);

    auto begun = RealClock::now();
    // A copy, because the loop replaces entries of `theCatalogs`, and other code can run during
    // `co_await`.
    auto present = theCatalogs;
    for (auto& catalog : present) {
        if (catalog->remote.empty()) continue;
        if (!Location::isRemote(resolved(catalogFile(catalog->remote)))) continue; // the deployment names no server
        bool isPlayable = isWhole(*catalog);
        // Playable catalogs share 3 s, counted from `begun`: if the first check took 2 s, the
        // second gets 1 s. A catalog that lacks bundles gets the full 30 s, since it cannot be
        // played as it is.
        double timeout = isPlayable ? shortTimeout - secondsSince(begun) : longTimeout;
        try {
            if (timeout <= 0)
                throw Error("{0} is not checked for a newer catalog: the others took too long", catalog->remote);
            Task<std::shared_ptr<Catalog>> looking = newer(catalog, timeout);
            auto found = co_await looking;
            if (!found) continue;
            addOrReplace(coming, found);
            // Used at once if its bundles are all here, or if the present one lacks some anyway.
            // Otherwise it waits in `coming` for its download and `switchToNewest`.
            if (!isPlayable || isWhole(*found)) addOrReplace(theCatalogs, found);
        } catch (const std::exception& error) {
            logWarning("{0}; the present catalog stays in use", error.what());
        }
    }
}

Task<std::vector<std::string>> Content::findUpdates() {
    std::vector<std::string> ids;
    auto present = theCatalogs;
    // A catalog that waits for the next start is not reported again; one that is still in `coming`
    // is.
    for (auto& catalog : fromNextStart) addOrReplace(present, catalog);
    for (auto& catalog : present) {
        if (catalog->remote.empty()) continue;
        Task<std::string> asked = fetchCatalog(catalog->remote, ".hash", longTimeout);
        std::string hash = co_await asked;
        if (trimmed(hash) != catalog->hash) ids.push_back(catalog->id);
    }
    co_return ids;
}

Task<void> Content::update(std::vector<std::string> catalogIds) {
    Catalogs found, known = newest();
    for (auto& catalog : known) {
        if (std::find(catalogIds.begin(), catalogIds.end(), catalog->id) == catalogIds.end()) continue;
        Task<std::shared_ptr<Catalog>> looking = newer(catalog, longTimeout);
        auto made = co_await looking;
        if (made) found.push_back(made);
    }
    // Done after all requests have succeeded, so an error leaves `coming` as it was.
    for (auto& catalog : found) addOrReplace(coming, catalog);
}

// Switches all catalogs in `coming` or none: if one lacks a bundle, it returns false and changes
// nothing. With nothing in `coming` it returns true.
bool Content::switchToNewest(bool now) {
    for (auto& catalog : coming)
        if (!isWhole(*catalog)) return false;
    for (auto& catalog : std::exchange(coming, {})) {
        // `start` may already have put this very object into use; then it only has to be stored.
        bool isPlayed = std::find(theCatalogs.begin(), theCatalogs.end(), catalog) != theCatalogs.end();
        if (!isPlayed) addOrReplace(now ? theCatalogs : fromNextStart, catalog);
        // Done whatever `now` is, so that `storedVersionOf` finds the catalog at the next start.
        if (store && !catalogFolder.empty()) store->keepCatalog(catalogFolder / (catalog->id + ".json"), *catalog);
    }
    return true;
}

}
