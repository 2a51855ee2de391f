#include "engine/content/content.h"
#include "engine/core/log.h"

#include <set>

// Catalogs and bundles that come over the network.
namespace engine {

// --- bundles

std::shared_ptr<Bundle> Content::openStored(Location& location) {
    auto& options = *location.bundle;
    auto& bundle = opened[options.hash];
    if (bundle) return bundle;
    std::string address = resolved(location);
    if (!Location::isRemote(address)) {
        for (auto& catalog : theCatalogs) {
            bool isOurs = false;
            for (auto& own : catalog->find(location.key)) isOurs |= own.get() == &location;
            auto path = isOurs ? files::inside(packed[catalog->id], address) : std::nullopt;
            if (path) return bundle = Bundle::open(*path, options);
        }
        throw Error("there is no bundle at {0}", address);
    }
    if (!store || !store->has(address, options)) return nullptr;
    try {
        return bundle = Bundle::open(store->place(address), options);
    } catch (const std::exception& error) { // damaged on this device: a new one will do
        logWarning("{0}; it is downloaded again", error.what());
        return nullptr;
    }
}

HttpCall Content::ask(const Location& location) {
    HttpCall& call = arriving[location.bundle->hash];
    if (call) return call;
    HttpRequest request;
    request.url = resolved(location);
    request.timeout = float(location.bundle->timeout);
    request.mostRedirects = location.bundle->redirectLimit;
    if (location.bundle->size) request.mostBytes = location.bundle->size;
    return call = http::send(std::move(request));
}

// Whether the bundle is here now; else the next attempt may follow.
bool Content::take(Location& location, const HttpResponse& response, int& attempts) {
    auto& options = *location.bundle;
    arriving.erase(options.hash);
    if (opened[options.hash]) return true; // somebody else took it
    std::string address = resolved(location);
    std::string why = response.error;
    if (response.isGood()) {
        try {
            opened[options.hash] = Bundle::open(response.body, options, location.key);
            if (store) store->save(address, options, response.body);
            return true;
        } catch (const std::exception& error) {
            why = error.what();
        }
    }
    bool mayHelp = response.isGood() || response.result == HttpResult::ConnectionError || response.status >= 500;
    if (mayHelp && ++attempts <= options.retryCount) return false;
    throw Error("Unable to load asset bundle from : {0} ({1})", address, why);
}

std::shared_ptr<Bundle> Content::open(Location& location) {
    if (auto bundle = openStored(location)) return bundle;
    for (int attempts = 0; !take(location, HttpResponse(ask(location).wait()), attempts);) {}
    return opened[location.bundle->hash];
}
Task<void> Content::fetch(Keep<Location> location) {
    if (openStored(*location)) co_return;
    int attempts = 0;
    for (bool done = false; !done;) {
        HttpCall call = ask(*location);
        auto response = co_await call.task();
        done = take(*location, response, attempts);
    }
}

// --- loads without waiting

Task<void> Content::load(Keep<Loading> loading, std::vector<std::string> keys) {
    Task<void> turn = Task<void>::finished();
    co_await turn; // never done inside the call that began it
    try {
        for (auto& bundle : missing(keys)) {
            Task<void> arrival = fetch(bundle);
            co_await arrival;
            if (loading->isDone() || !loading->isValid()) co_return;
        }
    } catch (const std::exception& error) {
        std::string why = error.what(); // no second round of attempts
        loading->work = [why] { throw Error("{0}", why); };
    }
    loading->finish();
}

Keep<Loading> Content::begin(const std::string& address, const Class& type) {
    auto loading = make<Loading>(address);
    loading->work = [this, raw = loading.get(), address, &type] { raw->results = {load(address, type)}; };
    load(loading, {address.substr(0, address.find('#'))});
    return loading;
}

Keep<Loading> Content::beginAll(const std::vector<std::string>& keys, const Class& type) {
    auto loading = make<Loading>(keys.empty() ? "" : keys.front());
    loading->work = [this, raw = loading.get(), keys, &type] {
        std::vector<Keep<Asset>> results;
        std::set<std::string> seen;
        for (auto& key : keys) {
            auto found = locations({key});
            if (found.empty() && seen.insert(key).second) results.push_back(load(key, type));
            for (auto& location : found)
                if (!location->bundle && seen.insert(location->key).second) results.push_back(load(location->key, type));
        }
        raw->results = std::move(results);
    };
    load(loading, keys);
    return loading;
}

std::vector<Keep<Location>> Content::locations(const std::vector<std::string>& keys) const {
    std::vector<Keep<Location>> found;
    std::set<Location*> seen;
    for (auto& key : keys)
        for (auto& catalog : theCatalogs)
            for (auto& location : catalog->find(key))
                if (seen.insert(location.get()).second) found.push_back(location);
    return found;
}

std::vector<Keep<Location>> Content::missing(const std::vector<std::string>& keys) {
    std::vector<Keep<Location>> found;
    std::set<std::string> seen;
    auto look = [&](const Keep<Location>& bundle) {
        std::string address = resolved(*bundle);
        bool isHere = !Location::isRemote(address) || (store && store->has(address, *bundle->bundle));
        if (!isHere && seen.insert(bundle->key).second) found.push_back(bundle);
    };
    for (auto& location : locations(keys)) {
        if (location->bundle) look(location);
        for (auto& bundle : location->dependencies) look(bundle);
    }
    return found;
}
uint64_t Content::downloadSize(const std::vector<std::string>& keys) {
    uint64_t size = 0;
    for (auto& bundle : missing(keys)) size += bundle->bundle->size;
    return size;
}

Task<void> Content::fetchAll(Keep<Loading> loading, std::vector<Keep<Location>> bundles) {
    Task<void> turn = Task<void>::finished();
    co_await turn;
    try {
        for (auto& bundle : bundles) {
            Task<void> arrival = fetch(bundle);
            co_await arrival;
            opened.erase(bundle->bundle->hash); // it was only to be stored
            if (loading->isDone() || !loading->isValid()) co_return;
        }
        loading->work = [] {};
    } catch (const std::exception& error) {
        std::string why = error.what();
        loading->work = [why] { throw Error("{0}", why); };
    }
    loading->finish();
}

Keep<Loading> Content::download(const std::vector<std::string>& keys) {
    auto loading = make<Loading>(keys.empty() ? "" : keys.front());
    auto bundles = missing(keys);
    loading->work = [this, bundles] {
        for (auto& bundle : bundles) open(*bundle);
    };
    loading->measure = [this, bundles] {
        double all = 0, here = 0;
        for (auto& bundle : bundles) {
            double size = double(bundle->bundle->size);
            all += size;
            auto call = arriving.find(bundle->bundle->hash);
            if (call != arriving.end()) here += std::min(size, double(call->second.received()));
            else if (store && store->has(resolved(*bundle), *bundle->bundle)) here += size;
        }
        return all > 0 ? float(here / all) : 0;
    };
    fetchAll(loading, bundles);
    return loading;
}

// --- catalogs

void ContentStore::keepCatalog(const std::filesystem::path& path, const Catalog& catalog) {
    files::write(path, catalog.text);
    files::write(std::filesystem::path(path).replace_extension(".hash"), catalog.hash);
}

Task<std::string> Content::fetchCatalog(std::string remote, std::string ending) {
    Location location;
    location.address = location.key = remote + ending;
    location.type = "catalog";
    HttpRequest request;
    request.url = resolved(location);
    request.timeout = 30;
    request.mostBytes = 64 << 20;
    request.headers = {{"Cache-Control", "no-cache"}};
    HttpCall call = http::send(std::move(request));
    auto response = co_await call.task();
    if (!response.isGood()) throw Error("{0} cannot be read: {1}", location.address, response.error);
    co_return response.text();
}

Task<std::shared_ptr<Catalog>> Content::newer(std::shared_ptr<Catalog> present) {
    Task<std::string> asked = fetchCatalog(present->remote, ".hash");
    std::string hash = co_await asked;
    hash = trimmed(hash);
    if (hash == present->hash) co_return nullptr;
    Task<std::string> sent = fetchCatalog(present->remote, ".json");
    std::string text = co_await sent;
    auto catalog = Catalog::parse(std::move(text), present->id);
    if (catalog->hash != hash) throw Error("the catalog {0} is damaged: its digest differs", present->id);
    if (catalog->remote.empty()) catalog->remote = present->remote;
    co_return catalog;
}

void Content::replace(const std::shared_ptr<Catalog>& newer) {
    for (auto& catalog : theCatalogs)
        if (catalog->id == newer->id) catalog = newer;
    if (catalogFolder.empty()) return;
    auto path = catalogFolder / (newer->id + ".json");
    if (store) store->keepCatalog(path, *newer);
}

Task<void> Content::start() {
    if (store) store->start();
    for (auto& catalog : theCatalogs) {
        auto path = catalogFolder / (catalog->id + ".json");
        auto hash = catalogFolder.empty() ? std::nullopt : files::tryReadText(std::filesystem::path(path).replace_extension(".hash"));
        if (!hash || catalog->remote.empty()) continue;
        guarded("the catalog of the last run", [&] {
            auto kept = Catalog::parse(files::readText(path), catalog->id);
            if (kept->hash != *hash) throw Error("{0} is damaged: its digest differs", path.string());
            if (kept->remote.empty()) kept->remote = catalog->remote;
            catalog = kept;
        });
    }
    auto present = theCatalogs;
    for (auto& catalog : present) {
        if (catalog->remote.empty()) continue;
        try {
            Task<std::shared_ptr<Catalog>> looking = newer(catalog);
            auto found = co_await looking;
            if (found) replace(found);
        } catch (const std::exception& error) {
            logWarning("{0}; the catalog that is here serves", error.what());
        }
    }
}

Task<std::vector<std::string>> Content::findUpdates() {
    std::vector<std::string> ids;
    auto present = theCatalogs;
    for (auto& catalog : present) {
        if (catalog->remote.empty()) continue;
        Task<std::string> asked = fetchCatalog(catalog->remote, ".hash");
        std::string hash = co_await asked;
        if (trimmed(hash) != catalog->hash) ids.push_back(catalog->id);
    }
    co_return ids;
}

Task<void> Content::update(std::vector<std::string> catalogIds) {
    std::vector<std::shared_ptr<Catalog>> found;
    auto present = theCatalogs;
    for (auto& catalog : present) {
        if (std::find(catalogIds.begin(), catalogIds.end(), catalog->id) == catalogIds.end()) continue;
        Task<std::shared_ptr<Catalog>> looking = newer(catalog);
        auto made = co_await looking;
        if (made) found.push_back(made);
    }
    for (auto& catalog : found) replace(catalog);
}

}
