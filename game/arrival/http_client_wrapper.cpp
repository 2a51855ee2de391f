/*
 * Sends HTTP requests for scripts and reports details of this device. The post and texture methods
 * build an `HttpRequest` and pass it to `send`, which starts it and leaves `deliver` waiting for
 * the answer. `deliver` then calls the script with both the request and the response. The two
 * queries for the external address take their server from the deployment's settings; one blocks,
 * the other waits in a routine.
 */
#include "game/arrival/http_client_wrapper.h"

#include "engine/net/socket.h"
#include "engine/platform/platform.h"

using namespace engine;

namespace Varnholt {

// Each read decodes the body again, so a caller that needs the picture repeatedly should keep the
// result.
Keep<Texture> WebResponse::texture() const {
    try {
        return Texture::decode(answer.body, "downloaded");
    } catch (const std::exception& failure) {
        logError("{0}", failure.what());
        return nullptr;
    }
}

// Takes the request as a `Keep` by value, which holds it until the callback has returned, even if
// the script drops the one it got from `send`.
static Task<void> deliver(Keep<WebRequest> request, HttpClientWrapper::Done callback) {
    Task<HttpResponse> sent = request->call.task();
    HttpResponse answer = co_await sent;
    auto response = make<WebResponse>();
    response->answer = std::move(answer);
    guarded("the callback of a request", [&] { callback(request.get(), response.get()); });
}

static Keep<WebRequest> send(const char* operation, HttpRequest request, HttpClientWrapper::Done callback) {
    auto sent = make<WebRequest>();
    // Copied here because `request` is moved from below.
    sent->url = request.url;
    try {
        sent->call = http::send(std::move(request));
    } catch (const std::exception& failure) {
        logError("{0} error: {1}", operation, failure.what());
        return nullptr;
    }
    // Not awaited: it continues by itself while the caller uses the returned request to poll the
    // progress or cancel.
    deliver(sent, std::move(callback));
    return sent;
}

static HttpRequest post(const std::string& url, const char* type, const std::string& body) {
    return {.url = url, .method = "POST", .headers = {{"Content-Type", type}}, .body = Bytes(body.begin(), body.end())};
}

Keep<WebRequest> HttpClientWrapper::PostRequest(const std::string& url, const std::string& json, Done callback) {
    return send("PostRequest", post(url, "application/json", json), std::move(callback));
}

Keep<WebRequest> HttpClientWrapper::PostProtobufRequest(const std::string& url, const std::string& rawData,
                                                        Done callback) {
    return send("PostProtobufRequest", post(url, "application/x-protobuf", rawData), std::move(callback));
}

void HttpClientWrapper::PostRequestTexture(const std::string& url, Done callback) {
    send("PostRequestTexture", {.url = url}, std::move(callback));
}

// --- this device

std::string HttpClientWrapper::GetIpAddress() { return localAddress(); }

std::string HttpClientWrapper::GetExtranetIp() {
    try {
        HttpCall call = http::send({.url = deployment().text("ownAddressUrl"), .timeout = 3});
        // Removes both line-break characters wherever they occur, so "abc\r\n" gives "abc". A bad
        // answer and an exception both give an empty string.
        return call.wait().isGood() ? replaceAll(replaceAll(call.wait().text(), "\r", ""), "\n", "") : "";
    } catch (const std::exception&) {
        return "";
    }
}

Routine HttpClientWrapper::GetLocalIPAddress(Callback<void(std::optional<std::string>)> callback) {
    HttpResponse answer;
    try {
        Task<HttpResponse> sent = http::send({.url = deployment().text("ownAddressUrl2"), .timeout = 5}).task();
        answer = co_await sent;
    } catch (const std::exception& failure) {
        // Turning the exception into an error text lets the routine go on to the callback, which
        // is thus called after a failure too.
        answer.error = failure.what();
    }
    if (!answer.isGood()) logError("Error getting external IP address: {0}", answer.error);
    callback(answer.isGood() ? std::optional(answer.text()) : std::nullopt);
}

std::string HttpClientWrapper::GetDeviceId() { return World::current().part<Platform>().deviceId; }
std::string HttpClientWrapper::GetSystemLanguage() { return World::current().part<Platform>().language; }

}

using namespace Varnholt;
DESCRIBE(Varnholt::WebRequest, Object) {
    readOnly<&Self::url>("url");
    PROPERTIES(isDone, progress);
    METHODS(cancel);
}

DESCRIBE(Varnholt::WebResponse, Object) {
    PROPERTIES(isSuccess, status, text, error, texture);
    METHODS(header);
}

DESCRIBE(Varnholt::HttpClientWrapper, Object) {
    PROPERTIES(Instance);
    method<&Self::PostRequest>("PostRequest").defaults(nullptr);
    method<&Self::PostProtobufRequest>("PostProtobufRequest").defaults(nullptr);
    method<&Self::PostRequestTexture>("PostRequestTexture").defaults(nullptr);
    METHODS(GetIpAddress, GetExtranetIp);
    method<&Self::GetLocalIPAddress>("GetLocalIPAddress").defaults(nullptr);
    METHODS(GetDeviceId, GetSystemLanguage);
}
