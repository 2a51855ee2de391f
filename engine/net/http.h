#pragma once

#include "engine/core/files.h"
#include "engine/core/task.h"

namespace engine {

struct HttpRequest {
    std::string url; // http or https
    std::string method = "GET";
    std::vector<std::pair<std::string, std::string>> headers = {};
    Bytes body = {};
    float timeout = 0;     // seconds for the whole request; 0: no limit while data arrives at least once a minute
    int maxRedirects = 32; // 0: redirects are not followed
    std::filesystem::path file = {}; // stores the response in this file, which appears once it is complete
    bool resume = false;   // continues an interrupted download to `file`, unless the server's file has changed
    uint64_t maxBytes = 0; // limit for the response; 0: 1 GB in a file, 64 MB in memory
    std::filesystem::path authority = {}; // CA certificate for the server; empty: those of the system
};

enum class HttpResult { InProgress, Success, ConnectionError, ProtocolError, DataProcessingError };
std::string nameOf(HttpResult result);

struct HttpResponse {
    HttpResult result = HttpResult::InProgress;
    int status = 0;    // HTTP status such as 404; 0 without a response
    std::string error; // message; empty after a success
    std::vector<std::pair<std::string, std::string>> headers;
    Bytes body; // empty if it was stored in a file
    bool isGood() const { return result == HttpResult::Success; }
    std::string text() const { return {body.begin(), body.end()}; }
    std::string header(std::string_view name) const; // ignores case
};

// A running request. Copies refer to the same request, which continues even if all of them are destroyed.
class HttpCall {
public:
    // Never fails: the response contains the error.
    Task<HttpResponse> task() const;
    const HttpResponse& wait() const; // blocks; on the main thread, posted functions don't run meanwhile
    bool isDone() const { return task().isDone(); }
    float progress() const; // of the response, 0 to 1; 0 while its length is unknown
    uint64_t received() const;
    void cancel() const;

    struct Transfer;
    explicit HttpCall(std::shared_ptr<Transfer> transfer) : transfer(std::move(transfer)) {}
    HttpCall() = default;
    explicit operator bool() const { return transfer != nullptr; }

private:
    std::shared_ptr<Transfer> transfer;
};

namespace http {
HttpCall send(HttpRequest request); // throws if the URL is invalid
// Encodes the characters of a file's name that have another meaning in a URL: "50% off" becomes "50%25 off".
std::string forUrl(std::string_view name);
void clearCookies();
// Returns the file with the system's CA certificates; empty if it isn't known. A release contains the libcurl of the
// system it was built on, which only looks where that system keeps them.
std::filesystem::path systemAuthority(const std::filesystem::path& root = "/");
uint64_t freeSpace(const std::filesystem::path& file); // maximum bytes for a download to this file
}

}
