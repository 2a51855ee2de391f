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
    m_info = std::move(info);
    HttpRequest request{.url = m_info.url, .headers = {m_info.formData.begin(), m_info.formData.end()}};
    if (m_info.type == HTTP_TYPE::POST) {
        request.method = "POST";
        request.body = m_info.byteData;
    }
    HttpResponse response{.result = HttpResult::ConnectionError};
    try {
        m_www = http::send(std::move(request));
        Task<HttpResponse> answer = m_www.task();
        response = co_await answer;
    } catch (const std::exception& failure) { // no address at all
        response.error = failure.what();
    }
    finish(&response, "complete");
}

void SimpleHttp::onFrame() {
    if (!m_www) return;
    m_during += world().clock.unscaledFrameTime;
    if (m_during < m_info.timeOut) return;
    m_www.cancel();
    finish(nullptr, "timeout");
}

void SimpleHttp::finish(const HttpResponse* response, const char* moment) {
    m_www = {};
    auto callback = std::exchange(m_info.callbackDel, nullptr);
    try {
        callback(response);
    } catch (const std::exception& failure) {
        std::string text = format("http {0} callback got exception {1}\n{2}", moment, failure.what(), thrownFrom());
        Logger::LogError(text);
        if (response) Logger::Log(text);
    }
    object().destroyNow();
}

DESCRIBE(SimpleHttp, Component) {}
