#pragma once

#include "engine/scene/world.h"

namespace Varnholt {

// Where the remote services live; the start-up configuration fills these in.
struct URLSetting {
    static std::string START_UP_URL();
    static inline engine::PerWorld<std::string> SERVER_RESOURCE_URL, APP_DOWNLOAD_URL, LOGIN_URL, REPORT_ERROR_URL,
        SERVER_LIST_URL, NOTICE_URL;

    // The deployment names each service's host under a key; `pattern` is the rest of its address. Empty without a host.
    static std::string address(const std::string& hostKey, std::string_view pattern);
    // Scripts and bundles come over HTTPS; over plain HTTP only from the host that the deployment names
    // "plainHttpHost".
    static bool isSafeForContent(std::string_view url);
};

}
