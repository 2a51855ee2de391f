#pragma once

#include "engine/graphics/texture.h"
#include "engine/net/http.h"
#include "engine/scene/routine.h"
#include "game/base/singleton.h"

namespace Varnholt {

// A request that a script has sent.
class WebRequest : public engine::Counted {
public:
    std::string url;
    engine::HttpCall call;
    bool isDone() const { return call.isDone(); }
    float progress() const { return call.progress(); }
    void cancel() { call.cancel(); } // the request's callback is still called
};
class WebResponse : public engine::Counted {
public:
    engine::HttpResponse answer;
    bool isSuccess() const { return answer.isGood(); }
    int status() const { return answer.status; }
    std::string text() const { return answer.text(); } // the body, which may be binary
    std::string error() const { return answer.error; }
    std::string header(const std::string& name) const { return answer.header(name); }
    engine::Keep<engine::Texture> texture() const; // null if the answer isn't a picture
};

// HTTP requests and information about this device, for scripts.
class HttpClientWrapper : public Singleton<HttpClientWrapper> {
public:
    using Done = engine::Callback<void(WebRequest*, WebResponse*)>; // on the main thread
    static HttpClientWrapper& Instance() { return instance(); }

    // Returns null, and never calls back, if the request can't be sent.
    engine::Keep<WebRequest> PostRequest(const std::string& url, const std::string& json, Done callback);
    engine::Keep<WebRequest> PostProtobufRequest(const std::string& url, const std::string& rawData, Done callback);
    void PostRequestTexture(const std::string& url, Done callback);

    std::string GetIpAddress();  // of the first active network interface
    std::string GetExtranetIp(); // the external address; blocks for 3 seconds at most
    // Passes the external address to the callback without blocking; passes null after an error.
    engine::Routine GetLocalIPAddress(engine::Callback<void(std::optional<std::string>)> callback);
    std::string GetDeviceId();
    std::string GetSystemLanguage();
};

}
