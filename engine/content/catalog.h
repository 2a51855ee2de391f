#pragma once

#include "engine/content/bundle.h"
#include "engine/core/object.h"

#include <optional>

namespace engine {

// Where something lies. Asked for by its key; its address is a path or a URL, or the name that it has in its bundle.
class Location : public Counted {
public:
    std::string address, key;
    std::string type;   // "engine.Template"; may be empty
    std::string source; // of a bundle, once its catalog counts or comes: where it is fetched, whatever
                        // `Content::transform` says later
    std::vector<Keep<Location>> dependencies; // the bundles that it needs, its own first
    std::optional<BundleOptions> bundle;      // of a bundle
    bool isRemote() const { return isRemote(address); }
    static bool isRemote(std::string_view address) {
        return address.starts_with("https://") || address.starts_with("http://");
    }
};

// Says what content there is: each key (an address, a label, a bundle's name) leads to locations.
//
//     {"remote": "https://…/catalog", "bundles": [{"key": "props.bundle", "address": "ab/props.bundle", "hash": "…",
//      "crc": 1, "size": 5120}], "assets": [{"key": "props/pen.json", "bundles": [0], "labels": ["props"]}]}
class Catalog {
public:
    static std::shared_ptr<Catalog> parse(std::string text, std::string id); // throws an Error that names the place
    // For one that came over the network: once the deployment names a "catalogKey", it has to be signed with that key.
    // The catalog holds the digests of all bundles, so this vouches for whatever arrives. Throws when it does not.
    static void verify(std::string_view text, const std::string& id);
    static std::string sign(const std::string& text,
                            const std::filesystem::path& privateKey); // the text with its signature

    std::string id, text;
    std::string hash;              // of the text, 32 digits: what "….hash" beside it holds
    std::string remote;            // where newer ones are, without ".json" or ".hash"; empty: nowhere
    std::vector<std::string> keys; // in the file's order
    const std::vector<Keep<Location>>& find(const std::string& key) const; // empty when it is not known

private:
    void add(const std::string& key, const Keep<Location>& location);
    std::map<std::string, std::vector<Keep<Location>>> locations;
};

}
