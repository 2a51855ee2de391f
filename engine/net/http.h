#pragma once

#include "engine/core/files.h"
#include "engine/core/task.h"

namespace engine {

struct HttpRequest {
    std::string url; // http or https
    std::string method = "GET";
    std::vector<std::pair<std::string, std::string>> headers = {};
    Bytes body = {};
    float timeout = 0;               // s for all of it; 0: as long as something arrives at least once a minute
    int mostRedirects = 32;          // 0: none are followed
    std::filesystem::path file = {}; // the answer goes here, and appears only once it is complete
    bool resume = false;    // goes on where an earlier download to `file` broke off, if the server still has the same
    uint64_t mostBytes = 0; // 0: 1 GB in a file, 64 MB in memory
    std::filesystem::path authority = {}; // who signs the server's certificate, where it is none of the system's
};

enum class HttpResult { InProgress, Success, ConnectionError, ProtocolError, DataProcessingError };
std::string nameOf(HttpResult result);

struct HttpResponse {
    HttpResult result = HttpResult::InProgress;
    int status = 0;    // 200, 404; 0 without an answer
    std::string error; // in words; empty when it went well
    std::vector<std::pair<std::string, std::string>> headers;
    Bytes body; // empty when it went to a file
    bool isGood() const { return result == HttpResult::Success; }
    std::string text() const { return {body.begin(), body.end()}; }
    std::string header(std::string_view name) const; // whatever its case
};

// A request on its way. Copies mean the same one; it goes on when all are dropped.
class HttpCall {
public:
    // Never fails: what went wrong stands in the response.
    Task<HttpResponse> task() const;
    const HttpResponse& wait() const; // blocks, without running anything else meanwhile
    bool isDone() const { return task().isDone(); }
    float progress() const; // of the answer, 0 to 1; 0 while its length is unknown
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
HttpCall send(HttpRequest request); // throws at once for what is no address
void clearCookies();
uint64_t freeSpace(const std::filesystem::path& file); // bytes that a download may take there
}

}
