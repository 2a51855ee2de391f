#pragma once

#include "engine/scene/world.h"

namespace Varnholt {

// The addresses of remote services. The start-up service's answer sets most of them.
struct URLSetting {
    static std::string START_UP_URL();
    static inline engine::PerWorld<std::string> SERVER_RESOURCE_URL, APP_DOWNLOAD_URL, LOGIN_URL, REPORT_ERROR_URL,
        SERVER_LIST_URL, NOTICE_URL;

    // Returns the pattern with the deployment's host for this key inserted; empty if the deployment has no such host.
    static std::string address(const std::string& hostKey, std::string_view pattern);
    // Scripts and bundles need HTTPS. Returns false for plain HTTP, except from the deployment's "plainHttpHost".
    static bool isSafeForContent(std::string_view url);
};

}
