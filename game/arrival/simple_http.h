#pragma once

#include "engine/net/http.h"
#include "engine/scene/routine.h"
#include "engine/scene/world.h"

enum class HTTP_TYPE { GET, POST };

struct HttpInfo {
    // Called with the response, also after an error, or with null after a timeout.
    using Done = engine::Callback<void(const engine::HttpResponse*)>;
    std::string url;
    HTTP_TYPE type = HTTP_TYPE::GET;
    std::map<std::string, std::string> formData; // sent as header fields
    engine::Bytes byteData;
    float timeOut = 10; // real seconds for the whole request
    Done callbackDel;
};

// Sends one HTTP request. Its object is destroyed after the callback.
class SimpleHttp : public engine::Component {
public:
    static SimpleHttp& newInstance();
    static void HttpGet(const std::string& url, std::map<std::string, std::string> formData, engine::Bytes byteData,
                        HttpInfo::Done callback, float timeOut = 10);
    static void HttpPost(const std::string& url, std::map<std::string, std::string> formData, engine::Bytes byteData,
                         HttpInfo::Done callback, float timeOut = 10);
    void StartHttp(HttpInfo info) { start(ask(std::move(info))); }
    void onFrame() override;

private:
    engine::Routine ask(HttpInfo info);
    void finish(const engine::HttpResponse* response, const char* moment);
    HttpInfo sentInfo;
    engine::HttpCall call;
    float elapsed = 0;
};
