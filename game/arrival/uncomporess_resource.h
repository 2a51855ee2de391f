#pragma once

#include "game/arrival/updater.h"

// Asks the server which version is current, clears what an older application left, and can fetch a first package with
// the bundles that most players need.
class UncomporessResource : public Varnholt::Framework::MonoSingleton<UncomporessResource>,
                            public Varnholt::Framework::IInitializable {
public:
    static constexpr const char* FileName = "RemoteRes.zip";
    static constexpr size_t BufferSize = 4194304;

    engine::Event<float> onUncompressProgress, onDownProgress;
    engine::Event<std::string> FirstAddressError, onDownloadFail, onGetVersionInfo;
    engine::Event<> DisconnectNet, onDownloadSuccess, onExtracted;
    std::string _url; // of the first package; the deployment names its host
    std::filesystem::path _savePath, _extractPath;
    VersionInfo versionInfo;

    void Init() override;
    void Startup() override { start(CheckVersionInfo()); }
    // The version is known. It says nothing of the first package.
    bool IsInitialized() override { return initState == Varnholt::Framework::InitState::Inited; }

    engine::Routine CheckVersionInfo();
    void CompareVersion();
    void ClearPersistentDataPath();
    engine::Routine DownloadAndExtract();
    engine::Routine ExtractZipFile(std::filesystem::path archivePath, std::filesystem::path outPath);
    void beginDownload() { start(DownloadAndExtract()); }
    const VersionInfo& GetVersionInfo() const { return versionInfo; }
};
