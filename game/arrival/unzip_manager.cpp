/*
 * Unpacks the package that comes with the application into the content folder, and writes zip
 * archives. `Startup` compares the package's stamp with the stored one and, if they differ, has
 * `CoUnZip` unpack it on a worker thread. The result is posted to the main thread, which alone
 * changes the settings and `initState`. `Zip` is independent of this and runs on the caller's
 * thread: it walks through files and folders with `ZipDirectory` and `ZipFile`, which both add
 * their entries through `addEntry`.
 */
#include "game/arrival/unzip_manager.h"

#include "game/arrival/asset_bundle_cache_manager.h"
#include "game/base/logger.h"

#include <fstream>

using namespace engine;
using Varnholt::Logger;
namespace fs = std::filesystem;

// --- reading

static void unpack(const fs::path& from, const fs::path& to, std::stop_token stop) {
    ZipReader archive(from);
    Bytes buffer(2097152);
    while (archive.next()) {
        auto place = archive.placeIn(to);
        // Folders are created from the paths of their files, so an empty folder in the archive
        // isn't created.
        if (!place || archive.entry().isFolder()) continue;
        fs::create_directories(place->parent_path());
        std::ofstream file(*place, std::ios::binary);
        while (size_t count = archive.read(buffer.data(), buffer.size())) {
            file.write(reinterpret_cast<char*>(buffer.data()), std::streamsize(count));
            // Checked after each buffer of at most 2 MiB, so quitting needn't wait for the whole
            // archive.
            if (stop.stop_requested()) throw Error("the game is quitting");
        }
        file.close();
        if (!file) throw Error("cannot write {0}", place->string());
    }
}

// A read-only package can't be deleted after unpacking; its stamp prevents unpacking it again.
static constexpr const char* unpacked = "UnpackedPackage";
static std::string stampOf(const fs::path& file) {
    // A package of 2048 bytes gets "2048 " followed by its modification time in clock ticks. The
    // overloads with an error code return fixed values on failure, so a missing file gives a stamp
    // too and no exception.
    std::error_code none;
    return format("{0} {1}", uint64_t(fs::file_size(file, none)),
                  int64_t(fs::last_write_time(file, none).time_since_epoch().count()));
}

void UnzipManager::Startup() {
    zipPath = world().packagedFolder / "RemoteRes.zip";
    saveRoadDir = AssetBundleCacheManager::folder();
    std::error_code none;
    if (!fs::is_regular_file(zipPath, none) || world().settings->text(unpacked) == stampOf(zipPath)) {
        initState = Varnholt::Framework::InitState::Inited;
        return;
    }
    CoUnZip("", zipPath, saveRoadDir);
}

void UnzipManager::CoUnZip(const std::string&, const Path& zipPath, const Path& saveRoadDir) {
    // The game's own content folder is replaced once everything is unpacked. Other folders keep their files.
    bool isContent = saveRoadDir == AssetBundleCacheManager::folder();
    // The first call finds false, sets the flag and goes on; a second one finds true and returns.
    // The flag is reset on the main thread once the worker is done. Other folders don't touch it.
    if (isContent && std::exchange(isUnpackingContent, true)) return; // `Startup` may be called twice
    if (!worker) worker = std::make_unique<Worker>("unzip");
    // The worker uses copies of the paths and no members of the manager. It only hands `self` on
    // to the main thread, which checks whether the manager still exists.
    worker->post([zipPath, saveRoadDir, isContent, self = Ref<UnzipManager>(this)](std::stop_token stop) {
        // The stamp is taken before unpacking, so that a package replaced in the meantime isn't
        // recorded as unpacked.
        std::string failure, stamp = stampOf(zipPath);
        std::error_code none;
        fs::path target = isContent ? fs::path(saveRoadDir.string() + ".new") : fs::path(saveRoadDir);
        try {
            if (isContent) fs::remove_all(target);
            unpack(zipPath, target, stop);
        } catch (const std::exception& error) {
            failure = error.what();
            if (isContent) fs::remove_all(target, none);
        }
        mainThread().post([self, failure, stamp, target, zipPath, isContent]() mutable {
            if (!self) return;
            if (isContent) self->isUnpackingContent = false;
            // The stamp is stored only after the folder has been replaced. In the reverse order, a
            // failed replacement would make the next start skip the package.
            if (isContent && failure.empty()) try {
                    AssetBundleCacheManager::Instance()->replaceWith(target);
                    self->world().settings->set(unpacked, stamp);
                } catch (const std::exception& error) {
                    failure = error.what();
                }
            // Returns before the package is deleted and `initState` is set, so the package remains
            // for another attempt.
            if (!failure.empty()) {
                self->startupFailure = failure;
                return Logger::LogError("解压资源循环成功:失败" + failure);
            }
            std::error_code none;
            fs::remove(zipPath, none);
            self->initState = Varnholt::Framework::InitState::Inited;
        });
    });
}

// --- writing

bool UnzipManager::Zip(const std::vector<std::string>& fileOrDirectoryArray, const std::string& outputPathName,
                       const std::string& password, ZipCallback* zipCallback) {
    // Stops at the first path that fails or is neither a file nor a folder, and finishes the
    // archive only if all were added. `OnFinished` is called in either case, even for an empty
    // output name.
    bool result = !outputPathName.empty();
    try {
        if (result) {
            ZipWriter archive(outputPathName, password);
            for (auto& path : fileOrDirectoryArray) {
                std::error_code none;
                result = fs::is_directory(path, none)      ? ZipDirectory(path, "", archive, zipCallback)
                         : fs::is_regular_file(path, none) ? ZipFile(path, "", archive, zipCallback)
                                                           : false;
                if (!result) break;
            }
            if (result) archive.finish();
        }
    } catch (const std::exception& failure) {
        Logger::LogError("{0} could not be written: {1}", outputPathName, failure.what());
        result = false;
    }
    if (zipCallback) zipCallback->OnFinished(result);
    return result;
}

// Adds an entry, unless the callback refuses it. Returns false if it could not be added.
template <class Add> static bool addEntry(const ZipEntry& entry, UnzipManager::ZipCallback* callback, Add add) {
    // A refused entry counts as success, so packing goes on. Refusing a folder leaves out
    // everything in it, because `add` is what visits its content.
    if (callback && !callback->OnPreZip(entry)) return true;
    try {
        if (!add()) return false;
    } catch (const std::exception& failure) {
        Logger::LogError("{0} could not be packed: {1}", entry.name, failure.what());
        return false;
    }
    if (callback) callback->OnPostZip(entry);
    return true;
}

static std::string nameBelow(const std::string& parent, const fs::path& path) {
    // "a/notes/" has no file name, so its parent path "a/notes" is used, which gives "notes", or
    // "x/notes" below the parent "x".
    fs::path whole = path.has_filename() ? path : path.parent_path(); // "notes/" refers to the folder "notes"
    return parent.empty() ? whole.filename().string() : parent + "/" + whole.filename().string();
}

bool UnzipManager::ZipDirectory(const Path& path, const std::string& parentRelPath, ZipWriter& zipOutputStream,
                                ZipCallback* zipCallback) {
    std::string name = nameBelow(parentRelPath, path);
    // The content is added inside the callback, so `OnPostZip` for a folder follows those of its
    // files. A folder "a" with "b.txt" and a subfolder "c" gives "a/", "a/b.txt" and "a/c/", in
    // this order.
    return addEntry({name + "/"}, zipCallback, [&] {
        zipOutputStream.addFolder(name + "/");
        for (auto& file : files::list(path, {}, false))
            if (!ZipFile(file, name, zipOutputStream, zipCallback)) return false;
        for (auto& entry : fs::directory_iterator(path))
            if (entry.is_directory() && !ZipDirectory(entry.path(), name, zipOutputStream, zipCallback)) return false;
        return true;
    });
}

bool UnzipManager::ZipFile(const Path& filePathName, const std::string& parentRelPath, ZipWriter& zipOutputStream,
                           ZipCallback* zipCallback) {
    std::error_code none;
    // The size is only information for the callback; the archive gets the name and the bytes read
    // below.
    ZipEntry entry{nameBelow(parentRelPath, filePathName), fs::file_size(filePathName, none)};
    return addEntry(entry, zipCallback, [&] {
        zipOutputStream.add(entry.name, files::readBytes(filePathName));
        return true;
    });
}

DESCRIBE(UnzipManager, Varnholt::Framework::ServiceBase) {
    PROPERTIES(Instance, IsInitialized);
    readOnly<&Self::progress>("progress");
    METHODS(Startup, UnllZip);
}
