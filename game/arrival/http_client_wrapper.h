#pragma once

#include "engine/graphics/texture.h"
#include "engine/net/http.h"
#include "engine/scene/routine.h"
#include "game/base/singleton.h"

namespace Varnholt {

// A request that a script has sent, and its answer.
class WebRequest : public engine::Counted {
public:
    std::string url;
    engine::HttpCall call;
    bool isDone() const { return call.isDone(); }
    float progress() const { return call.progress(); }
    void cancel() { call.cancel(); } // its callback hears of it
};
class WebResponse : public engine::Counted {
public:
    engine::HttpResponse answer;
    bool isSuccess() const { return answer.isGood(); }
    int status() const { return answer.status; }
    std::string text() const { return answer.text(); } // for scripts the bytes too
    std::string error() const { return answer.error; }
    std::string header(const std::string& name) const { return answer.header(name); }
    engine::Keep<engine::Texture> texture() const; // none when it is no picture
};

// What scripts talk to servers with, and ask about this device.
class HttpClientWrapper : public Singleton<HttpClientWrapper> {
public:
    using Done = engine::Callback<void(WebRequest*, WebResponse*)>; // on the main thread
    static HttpClientWrapper& Instance() { return instance(); }

    // None, and no callback, for what could not be sent.
    engine::Keep<WebRequest> PostRequest(const std::string& url, const std::string& json, Done callback);
    engine::Keep<WebRequest> PostProtobufRequest(const std::string& url, const std::string& rawData, Done callback);
    void PostRequestTexture(const std::string& url, Done callback);

    std::string GetIpAddress();  // of the first network card that is up
    std::string GetExtranetIp(); // blocks for 3 seconds at most
    engine::Routine GetLocalIPAddress(engine::Callback<void(std::optional<std::string>)> callback);
    std::string GetDeviceId();
    std::string GetSystemLanguage();
};

}
