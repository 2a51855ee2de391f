#pragma once

#include "game/arrival/updater.h"

// Requests the current version from the server, deletes files of an older application, and can download the first
// package, an archive with the bundles that most players need.
class UncomporessResource : public Varnholt::Framework::MonoSingleton<UncomporessResource>,
                            public Varnholt::Framework::IInitializable {
public:
    static constexpr const char* FileName = "RemoteRes.zip";
    static constexpr size_t BufferSize = 4194304;

    engine::Event<float> onDownProgress;       // 0 to 1
    engine::Event<float> onUncompressProgress; // unpacked bytes / size of the archive, so it may exceed 1
    engine::Event<std::string> FirstAddressError, onDownloadFail, onGetVersionInfo;
    engine::Event<> DisconnectNet, onDownloadSuccess, onExtracted;
    std::string _url; // address of the first package; by default on the deployment's "firstPackageHost"
    std::filesystem::path savePath, extractPath;
    VersionInfo versionInfo;
    bool isServerUnreachable = false; // the last request for the version has failed

    void Init() override;
    void Startup() override { start(CheckVersionInfo()); }
    // True once the current version is known. The first package may still be missing.
    bool IsInitialized() override { return initState == Varnholt::Framework::InitState::Inited; }

    engine::Routine CheckVersionInfo();
    void CompareVersion();
    void ClearPersistentDataPath();
    engine::Routine DownloadAndExtract();
    engine::Routine ExtractZipFile(std::filesystem::path archivePath, std::filesystem::path outPath);
    void beginDownload(); // has no effect while the package is being downloaded or unpacked
    const VersionInfo& GetVersionInfo() const { return versionInfo; }

private:
    void fail(const std::string& what, const std::string& why);
    engine::RoutineHandle installation; // the running download or extraction
};
