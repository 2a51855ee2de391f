/*
 * Builds service addresses from the deployment's settings and decides which URLs may deliver
 * content.
 */
#include "game/base/url_setting.h"

#include "engine/core/text.h"

using namespace engine;

namespace Varnholt {

std::string URLSetting::START_UP_URL() {
    return deployment().text("startUpUrl", address("startUpHost", "https://{0}/startup"));
}

std::string URLSetting::address(const std::string& hostKey, std::string_view pattern) {
    std::string host = deployment().text(hostKey);
    return host.empty() ? "" : format(pattern, host);
}

bool URLSetting::isSafeForContent(std::string_view url) {
    constexpr std::string_view plain = "http:", slashes = "//";
    // Compared in lower case, so that "HTTP:" is caught as well.
    if (lowered(url.substr(0, plain.size())) != plain) return true;
    url.remove_prefix(plain.size());
    if (!url.starts_with(slashes)) return false; // some HTTP clients would accept fewer slashes
    url.remove_prefix(slashes.size());
    std::string host = deployment().text("plainHttpHost");
    return !host.empty() && url.substr(0, url.find_first_of("/?#")) == host;
}

}

using namespace Varnholt;
DESCRIBE(Varnholt::URLSetting, Record) {
    FIELDS(SERVER_RESOURCE_URL, APP_DOWNLOAD_URL, LOGIN_URL, REPORT_ERROR_URL, SERVER_LIST_URL, NOTICE_URL);
}
