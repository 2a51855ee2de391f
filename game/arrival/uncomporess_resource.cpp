#include "game/arrival/uncomporess_resource.h"

#include "engine/core/zip.h"
#include "engine/net/http.h"
#include "engine/reflect/json.h"
#include "game/arrival/asset_bundle_cache_manager.h"
#include "game/base/logger.h"
#include "game/base/url_setting.h"
#include "game/base/version_extends.h"

#include <fstream>

using namespace engine;
using Varnholt::Logger;
namespace fs = std::filesystem;

void UncomporessResource::Init() {
    if (_url.empty())
        _url = Varnholt::URLSetting::address("firstPackageHost", "http://{0}:40000/cdnandroid/RemoteRes.zip");
}

static HttpRequest fresh(const std::string& url) {
    if (!Varnholt::URLSetting::isSafeForContent(url))
        throw Error("{0} is neither HTTPS nor the deployment's own host", url);
    http::clearCookies();
    return {.url = url, .headers = {{"Cache-Control", "no-cache"}}};
}

// --- versions

// A hotel's login page answers too: only a record with all its texts is one.
static VersionInfo readVersion(const HttpResponse& response) {
    std::string text = response.text();
    VersionInfo info{VersionExtends::member(text, "appversion"), VersionExtends::member(text, "resversion"),
                     VersionExtends::member(text, "remoteurl")};
    if (info.appversion.empty() || info.resversion.empty() || info.remoteurl.empty())
        throw Error("the answer is no version record");
    return info;
}

Routine UncomporessResource::CheckVersionInfo() {
    recordStartupStep(11);
    if (world().part<Platform>().reachability() == Reachability::None) {
        DisconnectNet.raise();
        co_await nextFrame();
    }
    Logger::Log("Fetching version info.");
    onGetVersionInfo.raise("Checking resource version...");
    std::string failure;
    HttpResult result = HttpResult::ConnectionError;
    try {
        HttpRequest request = fresh(Updater::Instance().VersionURL);
        request.timeout = 10;
        Task<HttpResponse> asked = http::send(std::move(request)).task();
        HttpResponse response = co_await asked;
        result = response.result;
        failure = response.error;
        if (response.isGood()) {
            result = HttpResult::DataProcessingError;
            versionInfo = readVersion(response);
        }
    } catch (const std::exception& error) {
        failure = error.what();
    }
    if (failure.empty()) {
        Logger::Log("Online version info: " + versionInfo.appversion + " " + versionInfo.resversion + " " +
                    versionInfo.remoteurl);
        CompareVersion();
    } else {
        Logger::LogError("网络连接错误: " + failure);
        FirstAddressError.raise(format("Connection error:{0}，check network or contact customer support.(code:{1})",
                                       failure, nameOf(result)));
    }
}

void UncomporessResource::CompareVersion() {
    recordStartupStep(12);
    std::error_code none;
    // The content itself goes bundle by bundle once its replacement is here (`Updater::ClearCache`), also that of an
    // update that was broken off: it goes on where it was.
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

// Sessions' logs stay: until a first update has come this happens at every start, and whoever asks for help has started
// the game again.
void UncomporessResource::ClearPersistentDataPath() {
    std::error_code none;
    for (auto& file : files::list(world().dataFolder, ".txt", false))
        if (!file.filename().string().starts_with("log_")) fs::remove(file, none);
}

// --- the first package

Routine UncomporessResource::DownloadAndExtract() {
    Logger::Log("Starting download of initial resources.");
    _savePath = world().dataFolder / FileName;
    _extractPath = AssetBundleCacheManager::folder();
    std::string failure;
    try {
        ClearPersistentDataPath();
        HttpRequest request = fresh(_url);
        request.file = _savePath;
        request.resume = true;
        request.mostBytes = uint64_t(16) << 30;
        HttpCall call = http::send(std::move(request));
        while (!call.isDone()) {
            onDownProgress.raise(call.progress());
            co_await nextFrame();
        }
        failure = call.wait().error;
    } catch (const std::exception& error) {
        failure = error.what();
    }
    if (failure.empty()) {
        Logger::Log("File successfully downloaded and saved to " + _savePath.string());
        onDownloadSuccess.raise();
        start(ExtractZipFile(_savePath, _extractPath));
    } else {
        Logger::LogError("Download failed: " + failure);
        onDownloadFail.raise(failure);
    }
}

Routine UncomporessResource::ExtractZipFile(fs::path archivePath, fs::path outPath) {
    double begun = world().realTime();
    std::string failure;
    std::error_code none;
    fs::path beside = outPath.string() + ".new"; // what is played stays until all of it is here
    try {
        fs::remove_all(beside);
        double total = double(fs::file_size(archivePath)), written = 0;
        ZipReader archive(archivePath);
        Bytes buffer(BufferSize);
        while (archive.next()) {
            auto place = archive.placeIn(beside);
            if (!place) continue; // its name leads elsewhere
            fs::create_directories(archive.entry().isFolder() ? *place : place->parent_path());
            if (archive.entry().isFolder()) continue;
            std::ofstream file(*place, std::ios::binary);
            while (size_t count = archive.read(buffer.data(), buffer.size())) {
                file.write(reinterpret_cast<char*>(buffer.data()), std::streamsize(count));
                written += double(count);
                onUncompressProgress.raise(float(written / total));
                co_await nextFrame();
            }
            file.close();
            if (!file) throw Error("cannot write {0}", place->string());
        }
        AssetBundleCacheManager::Instance()->replaceWith(beside); // with the record that the package brought
        if (!content().catalogFolder.empty()) fs::remove_all(content().catalogFolder);
        fs::remove(world().dataFolder / "version.bytes", none);
    } catch (const std::exception& error) {
        failure = error.what();
    }
    fs::remove(archivePath, none); // a damaged one too: the next attempt wants a new one
    if (!failure.empty()) {
        fs::remove_all(beside, none);
        Logger::LogError("Extraction failed: " + failure);
        onDownloadFail.raise(failure);
        co_return;
    }
    Logger::Log("Extracted zip file in {0} seconds.", world().realTime() - begun);
    Logger::Log("Successfully extracted resources.");
    initState = Varnholt::Framework::InitState::Inited;
    onExtracted.raise();
}

DESCRIBE(UncomporessResource, Varnholt::Framework::ServiceBase) {
    property<&Self::Instance>("Instance");
    property<&Self::IsInitialized>("IsInitialized");
    event<&Self::onUncompressProgress>("onUncompressProgress");
    event<&Self::onDownProgress>("onDownProgress");
    event<&Self::FirstAddressError>("FirstAddressError");
    event<&Self::onDownloadFail>("onDownloadFail");
    event<&Self::onGetVersionInfo>("onGetVersionInfo");
    event<&Self::DisconnectNet>("DisconnectNet");
    event<&Self::onDownloadSuccess>("onDownloadSuccess");
    event<&Self::onExtracted>("onExtracted");
    field<&Self::_url>("_url");
    method<&Self::Startup>("Startup");
    method<&Self::GetVersionInfo>("GetVersionInfo");
    method<&Self::beginDownload>("DownloadAndExtract");
}
