/*
 * Sends a single HTTP request from a scene object made for it. `HttpGet` and `HttpPost` create the
 * object and start `ask`, while `onFrame` adds up the time and cancels a request that takes too
 * long. Both ways lead to `finish`, which calls the callback and destroys the object.
 */
#include "game/arrival/simple_http.h"

#include "game/base/logger.h"

using namespace engine;
using Varnholt::Logger;

SimpleHttp& SimpleHttp::newInstance() {
    SceneObject& object = World::current().create("SimpleHttp");
    object.survivesScenes = true;
    return object.add<SimpleHttp>();
}

void SimpleHttp::HttpGet(const std::string& url, std::map<std::string, std::string> formData, Bytes byteData,
                         HttpInfo::Done callback, float timeOut) {
    newInstance().StartHttp(
        {url, HTTP_TYPE::GET, std::move(formData), std::move(byteData), timeOut, std::move(callback)});
}

void SimpleHttp::HttpPost(const std::string& url, std::map<std::string, std::string> formData, Bytes byteData,
                          HttpInfo::Done callback, float timeOut) {
    newInstance().StartHttp(
        {url, HTTP_TYPE::POST, std::move(formData), std::move(byteData), timeOut, std::move(callback)});
}

Routine SimpleHttp::ask(HttpInfo info) {
    sentInfo = std::move(info);
    HttpRequest request{.url = sentInfo.url, .headers = {sentInfo.formData.begin(), sentInfo.formData.end()}};
    // `byteData` is sent only here; a GET request ignores it.
    if (sentInfo.type == HTTP_TYPE::POST) {
        request.method = "POST";
        request.body = sentInfo.byteData;
    }
    HttpResponse response{.result = HttpResult::ConnectionError};
    try {
        call = http::send(std::move(request));
        Task<HttpResponse> answer = call.task();
        response = co_await answer;
    } catch (const std::exception& failure) { // invalid address
        response.error = failure.what();
    }
    finish(&response, "complete");
}

void SimpleHttp::onFrame() {
    // `call` is empty until `ask` has sent the request, so the time before that doesn't count.
    if (!call) return;
    elapsed += world().clock.unscaledFrameTime;
    if (elapsed < sentInfo.timeOut) return;
    call.cancel();
    finish(nullptr, "timeout");
}

void SimpleHttp::finish(const HttpResponse* response, const char* moment) {
    call = {};
    // Emptied together with `call` before the callback runs, so neither can be used a second time.
    auto callback = std::exchange(sentInfo.callbackDel, nullptr);
    try {
        callback(response);
    } catch (const std::exception& failure) {
        std::string text = format("http {0} callback got exception {1}\n{2}", moment, failure.what(), thrownFrom());
        Logger::LogError(text);
        if (response) Logger::Log(text);
    }
    // This destroys the component as well, so no member may be used afterwards.
    object().destroyNow();
}

DESCRIBE(SimpleHttp, Component) {}
