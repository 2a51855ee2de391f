#pragma once

#include "engine/content/bundle.h"
#include "engine/core/object.h"

#include <optional>

namespace engine {

// The location of an asset or a bundle, found by its key. The address is a path, a URL, or the asset's name in its
// bundle.
class Location : public Counted {
public:
    std::string address, key;
    std::string type; // class of the asset, "engine.Template"; may be empty
    // The address from which a bundle is downloaded. It is set when the catalog is loaded, so that later changes of
    // `Content::transform` don't affect it.
    std::string source;
    std::vector<Keep<Location>> dependencies; // bundles that it needs, beginning with its own
    std::optional<BundleOptions> bundle;      // only for a bundle
    bool isRemote() const { return isRemote(address); }
    static bool isRemote(std::string_view address) {
        return address.starts_with("https://") || address.starts_with("http://");
    }
};

// The list of available content: maps each key (an address, a label, a bundle's name) to locations.
//
//     {"remote": "https://…/catalog", "bundles": [{"key": "props.bundle", "address": "ab/props.bundle", "hash": "…",
//      "crc": 1, "size": 5120}], "assets": [{"key": "props/pen.json", "bundles": [0], "labels": ["props"]}]}
class Catalog {
public:
    static std::shared_ptr<Catalog> parse(std::string text, std::string id); // throws an Error that names the entry
    // Checks a downloaded catalog: throws if it belongs to another game, or if the deployment has a "catalogKey" and
    // the signature doesn't match it. This also protects the bundles, because the catalog contains their hashes.
    static void verify(std::string_view text, const std::string& id);
    static std::string sign(const std::string& text,
                            const std::filesystem::path& privateKey); // returns the text with its signature

    std::string id, text;
    std::string hash;              // of the text, 32 digits; also in the file "….hash" beside the catalog
    std::string remote;            // address of newer versions, without ".json" or ".hash"; may be empty
    std::vector<std::string> keys; // in the file's order
    const std::vector<Keep<Location>>& find(const std::string& key) const; // empty for an unknown key

private:
    void add(const std::string& key, const Keep<Location>& location);
    std::map<std::string, std::vector<Keep<Location>>> locations;
};

}
