#pragma once

#include "engine/net/http.h"
#include "engine/scene/routine.h"
#include "engine/scene/world.h"

enum class HTTP_TYPE { GET, POST };

struct HttpInfo {
    // With the finished request, whatever came of it; with none when the time was over.
    using Done = engine::Callback<void(const engine::HttpResponse*)>;
    std::string url;
    HTTP_TYPE type = HTTP_TYPE::GET;
    std::map<std::string, std::string> formData; // header fields
    engine::Bytes byteData;
    float timeOut = 10; // real seconds, for all of it
    Done callbackDel;
};

// One request and its one answer, on an object that lives as long.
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
    HttpInfo m_info;
    engine::HttpCall m_www;
    float m_during = 0;
};
