/*
 * Runs HTTP requests on one background thread with curl's multi interface. `http::send` checks the
 * URL and queues a transfer; the thread prepares it, feeds its headers and body through callbacks,
 * and `finish` turns the outcome into a response that wakes waiting threads and completes the
 * task. Downloads to a file go into a partial file next to the target, which is renamed only after
 * success, so an interrupted one can continue later. Other threads only queue, cancel or read
 * progress; the curl handles of a running transfer belong to the background thread.
 */
#include "engine/net/http.h"

#include <curl/curl.h>

#include <algorithm>
#include <fstream>
#include <list>
#include <utility>

namespace engine {

namespace fs = std::filesystem;

// The state of one request. The background thread fills `response`, and other threads may read it
// once `done` is set. The atomics are what both sides use while the transfer is running.
struct HttpCall::Transfer {
    HttpRequest request;
    HttpResponse response;
    Task<HttpResponse>::Source source;
    std::atomic<uint64_t> received{0}, expected{0};
    std::atomic<bool> cancelled{false};

    CURL* curl = nullptr;
    curl_slist* headers = nullptr;
    char why[CURL_ERROR_SIZE] = "";
    // `ownFailure` holds the reason when a callback here stops the transfer. Curl would then only
    // report a write error, so `finish` prefers this text.
    std::string statusLine, ownFailure;
    std::ofstream file;
    uint64_t resumedBytes = 0; // from an earlier attempt
    bool bodyBegan = false;

    // Guards `done`, on which `HttpCall::wait` sleeps.
    std::mutex mutex;
    std::condition_variable changed;
    bool done = false;

    ~Transfer() { freeHandles(); }
    // The easy handle goes first, because it still refers to the header list. The pointers are
    // reset so that the destructor can call this again after `answer`.
    void freeHandles() {
        if (curl) curl_easy_cleanup(curl);
        curl_slist_free_all(headers);
        curl = nullptr;
        headers = nullptr;
    }

    // Without a limit in the request, an answer in memory may have 64 MiB and a file 1 GiB.
    uint64_t maxBytes() const {
        return request.maxBytes ? request.maxBytes : request.file.empty() ? 64 << 20 : 1 << 30;
    }
    fs::path partialFile() const { return request.file.string() + ".part"; }
    fs::path validatorFile() const { return request.file.string() + ".mark"; } // the partial file's ETag or date

    void prepare(CURLSH* shared);
    void prepareResume();
    bool beginBody();
    bool beginFile(bool isResumed);
    void dropFile(); // deletes an unfinished download that would fill the disk or make the next attempt fail, too
    void finish(CURLcode code);
    void fail(const std::string& why);
    void answer();

    // Runs a callback and catches its exceptions, because they must not pass through curl's C code.
    template <class Work> size_t guardCallback(size_t size, Work work) {
        try {
            if (work()) return size;
        } catch (const std::exception& error) {
            ownFailure = error.what();
        }
        // Any return value other than `size` makes curl abort the transfer.
        return CURL_WRITEFUNC_ERROR;
    }

    static size_t onHeader(char* data, size_t, size_t size, void* self) {
        auto& transfer = *static_cast<Transfer*>(self);
        return transfer.guardCallback(size, [&] {
            transfer.takeHeader({data, size});
            return true;
        });
    }

    void takeHeader(std::string_view line) {
        std::string text = trimmed(line);
        // Clearing here leaves only the last response's headers, so `beginBody` and `beginFile`
        // can't pick up a Content-Range or ETag from a redirect.
        if (text.starts_with("HTTP/")) { // begins the headers of a redirect or of the response
            response.headers.clear();
            statusLine = text;
        } else if (size_t colon = text.find(':'); colon != std::string::npos) {
            response.headers.emplace_back(text.substr(0, colon), trimmed(std::string_view(text).substr(colon + 1)));
        }
    }
    static size_t onBody(char* data, size_t, size_t size, void* self) {
        auto& transfer = *static_cast<Transfer*>(self);
        return transfer.guardCallback(size, [&] { return transfer.takeBody({data, size}); });
    }

    bool takeBody(std::string_view data) {
        // The checks wait for the first piece of body, because the status and all headers are
        // known by then.
        if (!bodyBegan && !beginBody()) return false;
        received += data.size();
        // Checked for each piece, since the server may not have announced a length. The piece that
        // exceeds the limit is not stored.
        if (received > maxBytes()) {
            ownFailure = format("the answer is larger than {0} bytes", maxBytes());
            return false;
        }
        // The file is open only for a successful answer to a request with a file. The text of an
        // error page therefore ends up in `response.body`.
        if (!file.is_open()) {
            response.body.insert(response.body.end(), data.begin(), data.end());
        } else if (!file.write(data.data(), std::streamsize(data.size()))) {
            ownFailure = "cannot write " + partialFile().string();
            return false;
        }
        return true;
    }
    static int onProgress(void* self, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
        // A nonzero result makes curl abort the transfer.
        return static_cast<Transfer*>(self)->cancelled;
    }
};

std::string nameOf(HttpResult result) {
    // Indexed by the enum's value, so the order must match `HttpResult`, and a new value needs a
    // name here.
    static constexpr const char* names[] = {"InProgress", "Success", "ConnectionError", "ProtocolError",
                                            "DataProcessingError"};
    return names[int(result)];
}

// Ignores case, as HTTP header names do, and returns the first match. A missing header and an
// empty one both give an empty string.
std::string HttpResponse::header(std::string_view name) const {
    for (auto& [key, value] : headers)
        if (lowered(key) == lowered(name)) return value;
    return {};
}

fs::path http::systemAuthority(const fs::path& root) {
    // The paths are relative, because `root / file` would discard `root` if `file` were absolute.
    for (const char* file : {"etc/ssl/certs/ca-certificates.crt",                // Debian, Ubuntu, Arch
                             "etc/pki/ca-trust/extracted/pem/tls-ca-bundle.pem", // Fedora
                             "etc/ssl/ca-bundle.pem"}) {                         // openSUSE
        std::error_code none;
        if (fs::exists(root / file, none)) return root / file;
    }
    return {};
}

void HttpCall::Transfer::prepare(CURLSH* shared) {
    curl = curl_easy_init();
    // `curl_easy_setopt` is variadic and converts nothing, so each number must already have the
    // type that curl expects: hence `1L` and the casts to `long` and `curl_off_t`.
    auto set = [this](CURLoption option, auto value) { curl_easy_setopt(curl, option, value); };
    set(CURLOPT_ERRORBUFFER, why);
    set(CURLOPT_SHARE, shared);
    set(CURLOPT_COOKIEFILE, ""); // keeps cookies in memory
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_QUICK_EXIT, 1L); // otherwise a cancelled request waits for a DNS server that never answers
    set(CURLOPT_URL, request.url.c_str());
    set(CURLOPT_PROTOCOLS_STR, "http,https");
    set(CURLOPT_REDIR_PROTOCOLS_STR, lowered(request.url).starts_with("https") ? "https" : "http,https");
    set(CURLOPT_FOLLOWLOCATION, long(request.maxRedirects != 0));
    set(CURLOPT_MAXREDIRS, long(request.maxRedirects));
    set(CURLOPT_CONNECTTIMEOUT, 30L);
    set(CURLOPT_LOW_SPEED_LIMIT, 1L);
    set(CURLOPT_LOW_SPEED_TIME, 60L);
    // Curl takes 0 as no timeout. A timeout of 0.0004 seconds would be cut to 0 milliseconds, so
    // it is raised to 1.
    if (request.timeout > 0) set(CURLOPT_TIMEOUT_MS, std::max(1L, long(request.timeout * 1000)));
    fs::path authority = request.authority.empty() ? http::systemAuthority() : request.authority;
    if (!authority.empty()) set(CURLOPT_CAINFO, authority.c_str());

    for (auto& [name, value] : request.headers) headers = curl_slist_append(headers, (name + ": " + value).c_str());
    // A name without a value removes the header that curl would add by itself, so uploads don't
    // pause for a "100 Continue".
    headers = curl_slist_append(headers, "Expect:");
    // Curl doesn't copy the body, it reads from `request.body`, which must stay unchanged until
    // the transfer ends. A PUT with a body also comes through here; the custom method below then
    // only replaces the word POST.
    if (request.method == "POST" || !request.body.empty()) {
        set(CURLOPT_POST, 1L);
        set(CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(request.body.size()));
        set(CURLOPT_POSTFIELDS, reinterpret_cast<const char*>(request.body.data()));
    }
    // HEAD needs its own option, because with a mere custom method curl would wait for a body that
    // never comes.
    if (request.method == "HEAD") set(CURLOPT_NOBODY, 1L);
    else if (request.method != "GET" && request.method != "POST") set(CURLOPT_CUSTOMREQUEST, request.method.c_str());
    // Must come before the header list is handed to curl, because it appends to that list.
    if (!request.file.empty()) prepareResume();
    set(CURLOPT_HTTPHEADER, headers);

    set(CURLOPT_HEADERFUNCTION, onHeader);
    set(CURLOPT_HEADERDATA, this);
    set(CURLOPT_WRITEFUNCTION, onBody);
    set(CURLOPT_WRITEDATA, this);
    set(CURLOPT_XFERINFOFUNCTION, onProgress);
    set(CURLOPT_XFERINFODATA, this);
    set(CURLOPT_NOPROGRESS, 0L);
}

void HttpCall::Transfer::prepareResume() {
    std::error_code none;
    auto known = files::tryReadText(validatorFile());
    // Without a validator there is no way to tell whether the server's file is still the same, so
    // the download starts from the beginning.
    uint64_t size = request.resume && known ? fs::file_size(partialFile(), none) : 0;
    // A partial file of one byte would give `resumedBytes` 0, which means "not resumed" everywhere
    // else. With 1000 bytes, `resumedBytes` is 999 and the request asks for "bytes=999-".
    if (none || size < 2) return;
    // The last byte is requested again, because servers reject an empty range: the partial file may be complete if the
    // program was killed before it renamed it.
    resumedBytes = size - 1;
    headers = curl_slist_append(headers, format("Range: bytes={0}-", resumedBytes).c_str());
    // The server sends the whole file if it has changed.
    headers = curl_slist_append(headers, ("If-Range: " + *known).c_str());
}

// Runs once per transfer, at the first piece of body or from `finish` if there was none. On false,
// `ownFailure` holds the reason.
bool HttpCall::Transfer::beginBody() {
    bodyBegan = true;
    long status = 0;
    curl_easy_getinfo(curl, CURLINFO_RESPONSE_CODE, &status);
    curl_off_t length = -1;
    curl_easy_getinfo(curl, CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &length);
    bool isResumed = status == 206 && resumedBytes &&
                     response.header("Content-Range").starts_with(format("bytes {0}-", resumedBytes));
    // Appending a range that starts elsewhere would corrupt the file. A status of 200 is fine: the
    // server sends the whole file, and `beginFile` starts anew.
    if (status == 206 && resumedBytes && !isResumed) {
        ownFailure = "the server sent a different part of the file than requested";
        return false;
    }
    // Counts the kept bytes, so that the limit and the progress refer to the whole file. With 999
    // kept and a length of 1, `expected` becomes 1000.
    if (isResumed) received = resumedBytes;
    if (length > 0) expected = received + uint64_t(length);
    if (expected > maxBytes()) {
        ownFailure = format("the answer is larger than {0} bytes", maxBytes());
        return false;
    }
    // An error status leaves the partial file alone, so a later attempt can still continue it.
    return request.file.empty() || status < 200 || status >= 300 || beginFile(isResumed);
}

void HttpCall::Transfer::dropFile() {
    if (request.file.empty()) return;
    std::error_code none;
    file.close();
    fs::remove(partialFile(), none);
    fs::remove(validatorFile(), none);
}

bool HttpCall::Transfer::beginFile(bool isResumed) {
    std::error_code none;
    // Done before measuring the free space, so that the room of the old partial file counts as
    // free.
    if (!isResumed) fs::remove(partialFile(), none);
    uint64_t left = expected > received ? expected - received : 0, room = http::freeSpace(request.file);
    if (left > room) {
        ownFailure =
            format("there is no room for {0}: {1} bytes are missing", request.file.filename().string(), left - room);
        return false;
    }
    if (request.file.has_parent_path()) fs::create_directories(request.file.parent_path());
    // Cuts off the last byte, which the server sends again.
    if (isResumed) fs::resize_file(partialFile(), resumedBytes);
    file.open(partialFile(), std::ios::binary | (isResumed ? std::ios::app : std::ios::trunc));
    if (!file) {
        ownFailure = "cannot write " + partialFile().string();
        return false;
    }
    std::string tag = response.header("ETag");
    // A weak ETag ("W/") doesn't promise identical bytes, and If-Range doesn't allow it, so the
    // date is used instead.
    if (tag.empty() || tag.starts_with("W/")) tag = response.header("Last-Modified");
    // A validator left from an earlier attempt would describe other content than the new partial
    // file.
    if (tag.empty()) fs::remove(validatorFile(), none);
    else files::write(validatorFile(), tag);
    return true;
}

// Decides the result, with the first matching reason winning: cancelled, own failure, curl's
// error, HTTP status. After a cancellation or a lost connection the partial file and its validator
// stay, so that the next attempt can resume.
void HttpCall::Transfer::finish(CURLcode code) {
    long status = 0;
    curl_easy_getinfo(curl, CURLINFO_RESPONSE_CODE, &status);
    response.status = int(status);
    // An empty response still has to create its file.
    if (code == CURLE_OK && !bodyBegan && status >= 200 && status < 300 && !beginBody()) code = CURLE_WRITE_ERROR;
    bool hadFile = file.is_open();
    if (hadFile) {
        file.close();
        // Closing writes the buffered rest, so a full disk may show only now.
        if (!file && ownFailure.empty()) ownFailure = "cannot write " + partialFile().string();
    }
    constexpr long rangeNotSatisfiable = 416; // the partial file doesn't match the server's file any more
    if (status == rangeNotSatisfiable || !ownFailure.empty()) dropFile();

    if (cancelled) {
        response.result = HttpResult::ConnectionError;
        response.error = "cancelled";
    } else if (!ownFailure.empty()) {
        response.result = HttpResult::DataProcessingError;
        response.error = ownFailure;
    } else if (code != CURLE_OK) {
        response.result = HttpResult::ConnectionError;
        response.error = *why ? why : curl_easy_strerror(code);
    } else if (status >= 300) {
        response.result = HttpResult::ProtocolError;
        response.error = statusLine;
    } else {
        response.result = HttpResult::Success;
        std::error_code failure;
        if (hadFile) fs::rename(partialFile(), request.file, failure);
        if (hadFile && failure) {
            response.result = HttpResult::DataProcessingError;
            response.error = format("cannot write {0}: {1}", request.file.string(), failure.message());
        }
        if (hadFile) dropFile(); // after a successful rename, only the validator is left
    }
    answer();
}

// Ends a transfer after an exception. It still has to answer, or `wait` would block forever.
void HttpCall::Transfer::fail(const std::string& why) {
    response.result = HttpResult::DataProcessingError;
    response.error = why;
    dropFile();
    answer();
}
// The last step of each transfer, also of failed ones: the task always succeeds, and
// `response.result` tells the outcome. It frees the easy handle, so `end` has to take that out of
// the multi handle before.
void HttpCall::Transfer::answer() {
    freeHandles();
    {
        std::lock_guard lock(mutex);
        done = true;
    }
    changed.notify_all();
    source.succeed(response);
}

// The thread that runs all transfers.
class HttpThread {
public:
    HttpThread() {
        curl_global_init(CURL_GLOBAL_DEFAULT);
        multi = curl_multi_init();
        shared = curl_share_init();
        // Needs no locks, because only this thread uses it.
        curl_share_setopt(shared, CURLSHOPT_SHARE, CURL_LOCK_DATA_COOKIE);
        // Started last, because `run` uses both handles at once.
        thread = std::jthread([this](std::stop_token stop) { run(stop); });
    }

    ~HttpThread() {
        // The thread must have ended before the handles are freed, since it still ends the running
        // transfers. Without the wake-up, the join could take up to a second.
        thread.request_stop();
        wake();
        thread.join();
        curl_multi_cleanup(multi);
        curl_share_cleanup(shared);
    }
    void add(std::shared_ptr<HttpCall::Transfer> transfer) {
        std::lock_guard lock(mutex);
        queued.push_back(std::move(transfer));
        wake();
    }
    void clearCookies() {
        std::lock_guard lock(mutex);
        forgetCookies = true;
        wake();
    }
    // One of the few curl functions that may be called while another thread uses the same multi
    // handle.
    void wake() { curl_multi_wakeup(multi); }

private:
    void run(std::stop_token stop) {
        nameThisThread("http");
        while (!stop.stop_requested()) {
            startQueued();
            int left = 0;
            curl_multi_perform(multi, &left);
            while (CURLMsg* message = curl_multi_info_read(multi, &left))
                if (message->msg == CURLMSG_DONE) end(message->easy_handle, message->data.result);
            endCancelled();
            // A wake-up that comes before this call makes it return at once, so nothing queued in
            // the meantime has to wait for the timeout.
            curl_multi_poll(multi, nullptr, 0, 1000, nullptr);
        }
        // Iterates over a copy, because `end` erases from `running`.
        for (auto& transfer : std::vector(running.begin(), running.end())) {
            transfer->cancelled = true;
            end(transfer->curl, CURLE_ABORTED_BY_CALLBACK);
        }
    }

    void endCancelled() {
        for (auto& transfer : std::vector(running.begin(), running.end()))
            if (transfer->cancelled) end(transfer->curl, CURLE_ABORTED_BY_CALLBACK);
    }

    void startQueued() {
        std::vector<std::shared_ptr<HttpCall::Transfer>> added;
        bool forget;
        {
            std::lock_guard lock(mutex);
            // Takes the whole queue at once, so that the lock isn't held while transfers are
            // prepared.
            added.swap(queued);
            forget = std::exchange(forgetCookies, false);
        }
        if (forget) {
            // Cookies live in the share and can only be changed through an easy handle attached to
            // it. This happens before the new transfers start, so they begin without the old
            // cookies.
            CURL* any = curl_easy_init();
            curl_easy_setopt(any, CURLOPT_SHARE, shared);
            curl_easy_setopt(any, CURLOPT_COOKIELIST, "ALL");
            curl_easy_cleanup(any);
        }
        endCancelled(); // first, because a new transfer may continue the file of a cancelled one
        for (auto& transfer : added) {
            try {
                transfer->prepare(shared);
            } catch (const std::exception& error) { // for example if the partial file can't be read
                transfer->fail(error.what());
                // It never enters `running`, as it has already been answered.
                continue;
            }
            curl_multi_add_handle(multi, transfer->curl);
            running.push_back(transfer);
        }
    }

    void end(CURL* curl, CURLcode code) {
        auto found =
            std::find_if(running.begin(), running.end(), [&](auto& transfer) { return transfer->curl == curl; });
        if (found == running.end()) return;
        // A copy of the pointer, because `running` may hold the last reference and `finish` still
        // needs the transfer.
        auto transfer = *found;
        running.erase(found);
        curl_multi_remove_handle(multi, curl);
        try {
            transfer->finish(code);
        } catch (const std::exception& error) { // for example if a folder can't be created
            transfer->fail(error.what());
        }
    }

    CURLM* multi;
    CURLSH* shared;
    std::mutex mutex;
    std::vector<std::shared_ptr<HttpCall::Transfer>> queued;
    bool forgetCookies = false;
    std::list<std::shared_ptr<HttpCall::Transfer>> running;
    std::jthread thread;
};
static HttpThread& httpThread() {
    static HttpThread thread;
    return thread;
}

Task<HttpResponse> HttpCall::task() const { return transfer->source.task(); }
// Also returns after a failure or a cancellation, so callers have to look at `result`.
const HttpResponse& HttpCall::wait() const {
    std::unique_lock lock(transfer->mutex);
    transfer->changed.wait(lock, [this] { return transfer->done; });
    return transfer->response;
}
float HttpCall::progress() const {
    uint64_t all = transfer->expected;
    // Without an announced length, progress stays 0 until the end and then jumps to 1. With 250 of
    // 1000 bytes it is 0.25.
    return all ? std::min(1.0f, float(double(transfer->received) / double(all))) : isDone() ? 1.0f : 0.0f;
}
uint64_t HttpCall::received() const { return transfer->received; }
void HttpCall::cancel() const {
    // Only sets the flag; the background thread ends the transfer and answers with the error
    // "cancelled".
    transfer->cancelled = true;
    httpThread().wake();
}

template <class Condition> static std::string encoded(std::string_view text, const Condition& needsCode) {
    std::string result;
    for (size_t i = 0; i < text.size(); ++i) {
        // Unsigned, so that bytes from 0x80 on give valid indices below. A space (0x20) becomes
        // "%20".
        auto c = uint8_t(text[i]);
        if (needsCode(i, c)) result += {'%', "0123456789ABCDEF"[c >> 4], "0123456789ABCDEF"[c & 15]};
        else result += text[i];
    }
    return result;
}

// Encodes characters that a URL can't contain, such as the space in the name of a content folder.
static std::string completed(const std::string& url) {
    size_t host = url.find("://"), path = host == url.npos ? url.npos : url.find('/', host + 3);
    return encoded(url, [path](size_t i, uint8_t c) { return i > path && (c == ' ' || c >= 0x80); });
}
std::string http::forUrl(std::string_view name) {
    // Encodes the characters that `completed` leaves alone because they have a meaning in a URL:
    // "50%#1" becomes "50%25%231". Slashes stay, so a name may contain folders. Apply it once
    // only, since a second pass would encode the "%" again.
    return encoded(name, [](size_t, uint8_t c) { return c == '%' || c == '?' || c == '#'; });
}

HttpCall http::send(HttpRequest request) {
    // Comes first, because creating the thread also initializes curl.
    auto& thread = httpThread();
    request.url = completed(request.url);
    CURLU* parts = curl_url();
    CURLUcode fault = curl_url_set(parts, CURLUPART_URL, request.url.c_str(), 0);
    char* scheme = nullptr;
    if (!fault) curl_url_get(parts, CURLUPART_SCHEME, &scheme, 0);
    bool known = scheme && std::string_view(scheme).starts_with("http");
    curl_free(scheme);
    curl_url_cleanup(parts);
    // A bad URL throws here, in the caller's thread; later failures arrive in the response.
    if (!known)
        throw Error("this URL can't be requested: {0}",
                    fault ? curl_url_strerror(fault) : "only http and https are supported");
    auto transfer = std::make_shared<HttpCall::Transfer>();
    transfer->request = std::move(request);
    thread.add(transfer);
    return HttpCall(transfer);
}
void http::clearCookies() { httpThread().clearCookies(); }
uint64_t http::freeSpace(const fs::path& file) {
    constexpr uint64_t reserve = 8 << 20; // left for the player's progress and the log
    std::error_code failure;
    // The target's folder may not exist yet, so the closest existing parent is measured.
    fs::path folder = fs::absolute(file, failure).parent_path();
    while (!fs::exists(folder, failure) && folder.has_relative_path()) folder = folder.parent_path();
    auto space = fs::space(folder, failure);
    if (failure) return UINT64_MAX; // unknown, so don't prevent the download
    // Gives 0 instead of wrapping around to a huge number if less than the reserve is available.
    return space.available - std::min<uint64_t>(space.available, reserve);
}

}
