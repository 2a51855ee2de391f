/*
 * Fetches the server's version record at startup and, on demand, downloads and unpacks the first
 * package. `CheckVersionInfo` ends either in `CompareVersion`, which marks the service as
 * initialized, or in an error event. `beginDownload` starts `DownloadAndExtract`, which awaits
 * `ExtractZipFile`; both report failures through `fail`. The two paths share `initState` and the
 * data folder, where a missing "version.bytes" counts as a first start.
 */
#include "game/arrival/uncomporess_resource.h"

#include "engine/core/zip.h"
#include "engine/net/http.h"
#include "engine/reflect/json.h"
#include "engine/ui/label.h"
#include "game/arrival/asset_bundle_cache_manager.h"
#include "game/base/logger.h"
#include "game/base/url_setting.h"
#include "game/base/version_extends.h"

#include <fstream>

using namespace engine;
using Varnholt::Logger;
namespace fs = std::filesystem;

void UncomporessResource::Init() {
    // An address that is already set, for example by a script through the `_url` field, is kept.
    if (_url.empty())
        _url = Varnholt::URLSetting::address("firstPackageHost", "http://{0}:40000/cdnandroid/RemoteRes.zip");
}

// Throws for a refused address, so callers use it inside `try`, where the refusal becomes an
// ordinary failure text. The header asks caches on the way to check with the server, since an old
// version record would hide an update.
static HttpRequest uncachedRequest(const std::string& url) {
    if (!Varnholt::URLSetting::isSafeForContent(url))
        throw Error("{0} is neither HTTPS nor the deployment's own host", url);
    http::clearCookies();
    return {.url = url, .headers = {{"Cache-Control", "no-cache"}}};
}

// --- versions

// Throws unless the answer contains all three texts, because a captive portal answers any request.
static VersionInfo readVersion(const HttpResponse& response) {
    std::string text = response.text();
    VersionInfo info{VersionExtends::member(text, "appversion"), VersionExtends::member(text, "resversion"),
                     VersionExtends::member(text, "remoteurl")};
    if (info.appversion.empty() || info.resversion.empty() || info.remoteurl.empty())
        throw Error("the answer is not a version record");
    return info;
}

Routine UncomporessResource::CheckVersionInfo() {
    recordStartupStep(11);
    if (world().part<Platform>().reachability() == Reachability::None) {
        // A missing network doesn't end the routine. Listeners are told, and the request is still
        // tried in the next frame, so `FirstAddressError` may follow.
        DisconnectNet.raise();
        co_await nextFrame();
    }
    Logger::Log("Fetching version info.");
    onGetVersionInfo.raise("Checking resource version...");
    std::string failure;
    HttpResult result = HttpResult::ConnectionError;
    try {
        HttpRequest request = uncachedRequest(Updater::Instance().VersionURL);
        request.timeout = 10;
        Task<HttpResponse> asked = http::send(std::move(request)).task();
        HttpResponse response = co_await asked;
        result = response.result;
        failure = response.error;
        if (response.isGood()) {
            // Set before parsing: if `readVersion` throws, the message below shows this code and
            // not that of a successful request.
            result = HttpResult::DataProcessingError;
            versionInfo = readVersion(response);
        }
    } catch (const std::exception& error) {
        failure = error.what();
    }
    isServerUnreachable = !failure.empty();
    if (failure.empty()) {
        Logger::Log("Online version info: " + versionInfo.appversion + " " + versionInfo.resversion + " " +
                    versionInfo.remoteurl);
        CompareVersion();
    } else {
        Logger::LogError("网络连接错误: " + failure);
        FirstAddressError.raise(
            format(Label::translated("Connection error:{0}，check network or contact customer support.(code:{1})"),
                   failure, nameOf(result)));
    }
}

// Marks the service as initialized whatever the comparison finds; the result only decides whether
// old text files are deleted. With "1.2" stored and "1.3" on the server they are deleted, with
// "1.3" in both places they stay.
void UncomporessResource::CompareVersion() {
    recordStartupStep(12);
    std::error_code none;
    // Bundles aren't deleted here: `Updater::ClearCache` does so once their replacements have been downloaded, and an
    // interrupted update reuses those that it already has.
    if (!fs::exists(world().dataFolder / "version.bytes", none)) {
        Logger::Log("First time opening, initiating extraction.");
        ClearPersistentDataPath();
    } else if (VersionExtends::member(VersionExtends::GetVersionInfo(), "appversion") != versionInfo.appversion) {
        Logger::LogError("App version mismatch, initiating extraction.");
        ClearPersistentDataPath();
    } else {
        Logger::Log("App version is up to date, no extraction needed.");
    }
    initState = Varnholt::Framework::InitState::Inited;
}

// Keeps log files: until the first update, this runs at every start, and players often restart the game before they
// report a problem.
void UncomporessResource::ClearPersistentDataPath() {
    std::error_code none;
    // "notes.txt" is deleted, "log_1.txt" stays. A file that can't be removed is skipped without
    // an error.
    for (auto& file : files::list(world().dataFolder, ".txt", false))
        if (!file.filename().string().starts_with("log_")) fs::remove(file, none);
}

// --- the first package

void UncomporessResource::beginDownload() {
    // The handle stays set after a successful run, so its presence alone doesn't show that a
    // routine is active.
    if (!installation || !installation->isRunning()) installation = start(DownloadAndExtract());
}

// Called from within the routine that failed, which may still count as running. `installation`
// must therefore be cleared before the event, or a `beginDownload` by a listener would have no
// effect.
void UncomporessResource::fail(const std::string& what, const std::string& why) {
    Logger::LogError(what + " failed: " + why);
    installation = nullptr; // a listener may start the next attempt
    onDownloadFail.raise(why);
}

Routine UncomporessResource::DownloadAndExtract() {
    co_await nextFrame(); // until `beginDownload` has set `installation`, because the download can fail at once
    Logger::Log("Starting download of initial resources.");
    savePath = world().dataFolder / FileName;
    extractPath = AssetBundleCacheManager::folder();
    std::string failure;
    try {
        ClearPersistentDataPath();
        HttpRequest request = uncachedRequest(_url);
        request.file = savePath;
        // The failure path below leaves the partial file in place, so the next attempt can
        // continue it.
        request.resume = true;
        // 16 GiB. The cast comes before the shift because the result doesn't fit into 32 bits.
        request.maxBytes = uint64_t(16) << 30;
        HttpCall call = http::send(std::move(request));
        // Polls once per frame, since awaiting the call would leave no chance to report progress.
        // After the loop the call is done, so `wait` has nothing left to wait for.
        while (!call.isDone()) {
            onDownProgress.raise(call.progress());
            co_await nextFrame();
        }
        failure = call.wait().error;
    } catch (const std::exception& error) {
        failure = error.what();
    }
    if (failure.empty()) {
        Logger::Log("File successfully downloaded and saved to " + savePath.string());
        onDownloadSuccess.raise();
        // Awaited, so that `installation` keeps running during the extraction and `beginDownload`
        // can't start a second routine on the same files.
        co_await ExtractZipFile(savePath, extractPath);
    } else {
        fail("Download", failure);
    }
}

// Takes its paths by value because the routine is suspended between buffers, when a caller's
// references could already be invalid.
Routine UncomporessResource::ExtractZipFile(fs::path archivePath, fs::path outPath) {
    double startTime = world().realTime();
    std::string failure;
    std::error_code none;
    fs::path newFolder = outPath.string() + ".new"; // the current content is kept until the new one is complete
    try {
        fs::remove_all(newFolder);
        double total = double(fs::file_size(archivePath)), written = 0;
        ZipReader archive(archivePath);
        Bytes buffer(BufferSize);
        while (archive.next()) {
            auto place = archive.placeIn(newFolder);
            if (!place) continue; // the entry's path leads out of the folder
            fs::create_directories(archive.entry().isFolder() ? *place : place->parent_path());
            if (archive.entry().isFolder()) continue;
            std::ofstream file(*place, std::ios::binary);
            while (size_t count = archive.read(buffer.data(), buffer.size())) {
                file.write(reinterpret_cast<char*>(buffer.data()), std::streamsize(count));
                written += double(count);
                onUncompressProgress.raise(float(written / total));
                // One buffer per frame keeps the game responsive. At 4 MiB per buffer, 1 GiB of
                // content takes at least 256 frames.
                co_await nextFrame();
            }
            // Closing writes what the stream still buffers, so a full disk may show only now; the
            // check has to follow it.
            file.close();
            if (!file) throw Error("cannot write {0}", place->string());
        }
        AssetBundleCacheManager::Instance()->replaceWith(newFolder); // with the package's own record
        if (!content().catalogFolder.empty()) fs::remove_all(content().catalogFolder);
        // Comes last, after the new content is in place. Without this file, `CompareVersion`
        // treats the next start as a first one, until the file is written again.
        fs::remove(world().dataFolder / "version.bytes", none);
    } catch (const std::exception& error) {
        failure = error.what();
    }
    fs::remove(archivePath, none); // even if it is damaged, so that the next attempt downloads it again
    if (!failure.empty()) {
        fs::remove_all(newFolder, none);
        fail("Extraction", failure);
        co_return;
    }
    Logger::Log("Extracted zip file in {0} seconds.", world().realTime() - startTime);
    Logger::Log("Successfully extracted resources.");
    // Initializes the service even if the request for the version has failed.
    initState = Varnholt::Framework::InitState::Inited;
    onExtracted.raise();
}

DESCRIBE(UncomporessResource, Varnholt::Framework::ServiceBase) {
    PROPERTIES(Instance, IsInitialized);
    EVENTS(onUncompressProgress, onDownProgress, FirstAddressError, onDownloadFail, onGetVersionInfo, DisconnectNet,
           onDownloadSuccess, onExtracted);
    FIELDS(_url);
    METHODS(Startup, GetVersionInfo);
    // Scripts use the routine's name but reach `beginDownload`, so repeated calls don't start
    // parallel downloads.
    method<&Self::beginDownload>("DownloadAndExtract");
}
