#pragma once

#include "engine/core/zip.h"
#include "game/base/mono_singleton.h"

// Unpacks the application's package of bundles in the background, and writes zip archives.
class UnzipManager : public Varnholt::Framework::MonoSingleton<UnzipManager>,
                     public Varnholt::Framework::IInitializable {
public:
    using Path = std::filesystem::path;
    class ZipCallback {
    public:
        virtual ~ZipCallback() = default;
        virtual bool OnPreZip(const engine::ZipEntry&) { return true; } // false leaves the entry out
        virtual void OnPostZip(const engine::ZipEntry&) {}
        virtual void OnFinished(bool /*result*/) {}
    };

    Path zipPath, saveRoadDir;
    float progress = 0;                                                    // always 0
    engine::Callback<void()> onUnzipStart, onUnzipProgress, onUnzipFinish; // never called

    void Startup() override;
    bool IsInitialized() override { return initState == Varnholt::Framework::InitState::Inited; }
    // Unpacks the archive `zipPath` into `saveRoadDir`, and deletes the archive. `id` has no effect.
    void UnllZip(const std::string& id) { CoUnZip(id, zipPath, saveRoadDir); }
    void CoUnZip(const std::string& id, const Path& zipPath, const Path& saveRoadDir);

    // Packs files, and folders with all their content. If anything fails, deletes the archive and returns false.
    static bool Zip(const std::vector<std::string>& fileOrDirectoryArray, const std::string& outputPathName,
                    const std::string& password = {}, ZipCallback* zipCallback = nullptr);
    static bool ZipDirectory(const Path& path, const std::string& parentRelPath, engine::ZipWriter& zipOutputStream,
                             ZipCallback* zipCallback);
    static bool ZipFile(const Path& filePathName, const std::string& parentRelPath, engine::ZipWriter& zipOutputStream,
                        ZipCallback* zipCallback);

private:
    std::unique_ptr<engine::Worker> worker;
    bool isUnpackingContent = false; // true while an archive for the game's own content folder is being unpacked
};
