#pragma once

#include "engine/scene/world.h"

namespace Varnholt {

// Where the remote services live; the start-up configuration fills these in.
struct URLSetting {
    static std::string START_UP_URL();
    static inline engine::PerWorld<std::string> SERVER_RESOURCE_URL, APP_DOWNLOAD_URL, LOGIN_URL, REPORT_ERROR_URL,
        SERVER_LIST_URL, NOTICE_URL;
};

}
