#include "engine/core/cipher.h"
#include "engine/core/files.h"
#include "game/base/logger.h"
#include "game/scripts/game_utility.h"

#include <fnmatch.h>

using namespace engine;
using Varnholt::Logger;
namespace fs = std::filesystem;

#define HOTFIX_HERE(Result, operation, ...) HOTFIX_STATIC(GameUtility, Result, operation, __VA_ARGS__)
using MaybeText = std::optional<std::string>;
using MaybeTexts = std::optional<std::vector<std::string>>;

// Resolves a path relative to the data folder. Throws for paths outside the game's folders, because scripts can be
// downloaded.
static std::string resolved(const std::string& path, bool onlyReads = false) {
    if (path.empty()) return path;
    World& world = World::current();
    fs::path whole = fs::weakly_canonical(fs::absolute(world.dataFolder) / path);
    for (auto& folder : {world.dataFolder, onlyReads ? world.packagedFolder : world.dataFolder}) {
        fs::path below =
            folder.empty() ? fs::path() : whole.lexically_relative(fs::weakly_canonical(fs::absolute(folder)));
        if (!below.empty() && *below.begin() != "..") return (fs::absolute(world.dataFolder) / path).string();
    }
    throw Error("{0} lies outside the game's folders", path);
}

// Runs `work`. If that throws, logs `failure` with the paths and the reason as arguments, and returns false or null.
template <class Work, class... Paths>
static auto safely(std::string_view failure, const Work& work, const Paths&... paths) {
    try {
        return work();
    } catch (const std::exception& error) {
        Logger::LogError(failure, paths..., error.what());
        return decltype(work())();
    }
}

// Makes the file readable and writable, because copied files may be neither.
static void clearAttributes(const fs::path& file) {
    std::error_code ignored;
    fs::permissions(file, fs::perms::owner_read | fs::perms::owner_write, fs::perm_options::add, ignored);
}

static bool isFile(const std::string& path) {
    std::error_code none;
    return fs::exists(path, none) && !fs::is_directory(path, none);
}

static bool writeFile(std::string_view failure, const std::string& path, const MaybeText& content) {
    if (path.empty()) return false;
    return safely(
        failure,
        [&] {
            // Unlike an empty text, null leaves the file unchanged.
            if (!content) throw Error("there is nothing to write");
            files::write(resolved(path), *content);
            return true;
        },
        path);
}

static MaybeText readFile(std::string_view failure, const std::string& path) {
    if (path.empty()) return {};
    return safely(
        failure,
        [&] {
            std::string file = resolved(path, true);
            if (!isFile(file)) return MaybeText();
            clearAttributes(file);
            return MaybeText(files::readText(file));
        },
        path);
}

static MaybeText withoutByteOrderMark(MaybeText text) {
    if (text && text->starts_with("\xEF\xBB\xBF")) text->erase(0, 3);
    return text;
}

bool GameUtility::SafeWriteAllBytes(const std::string& outFile, const MaybeText& outBytes) {
    HOTFIX_HERE(bool, SafeWriteAllBytes, outFile, outBytes);
    return writeFile("SafeWriteAllBytes failed! path = {0} with err = {1}", outFile, outBytes);
}

bool GameUtility::SafeWriteAllLines(const std::string& outFile, const MaybeTexts& outLines) {
    HOTFIX_HERE(bool, SafeWriteAllLines, outFile, outLines);
    MaybeText text;
    if (outLines) text = "";
    for (auto& line : outLines.value_or(Texts())) *text += line + "\n";
    return writeFile("SafeWriteAllLines failed! path = {0} with err = {1}", outFile, text);
}

bool GameUtility::SafeWriteAllText(const std::string& outFile, const std::string& text) {
    HOTFIX_HERE(bool, SafeWriteAllText, outFile, text);
    return writeFile("SafeWriteAllText failed! path = {0} with err = {1}", outFile, text);
}

MaybeText GameUtility::SafeReadAllBytes(const std::string& inFile) {
    HOTFIX_HERE(MaybeText, SafeReadAllBytes, inFile);
    return readFile("SafeReadAllBytes failed! path = {0} with err = {1}", inFile);
}

MaybeTexts GameUtility::SafeReadAllLines(const std::string& inFile) {
    HOTFIX_HERE(MaybeTexts, SafeReadAllLines, inFile);
    MaybeText text = withoutByteOrderMark(readFile("SafeReadAllLines failed! path = {0} with err = {1}", inFile));
    if (!text) return {};
    auto lines = split(replaceAll(replaceAll(*text, "\r\n", "\n"), "\r", "\n"), '\n');
    if (!lines.empty() && lines.back().empty()) lines.pop_back(); // the empty rest after the last line break
    return lines;
}

MaybeText GameUtility::SafeReadAllText(const std::string& inFile) {
    HOTFIX_HERE(MaybeText, SafeReadAllText, inFile);
    return withoutByteOrderMark(readFile("SafeReadAllText failed! path = {0} with err = {1}", inFile));
}

bool GameUtility::SafeClearDir(const std::string& folderPath) {
    HOTFIX_HERE(bool, SafeClearDir, folderPath);
    if (folderPath.empty()) return true;
    return safely(
        "SafeClearDir failed! path = {0} with err = {1}",
        [&] {
            if (fs::exists(resolved(folderPath))) DeleteDirectory(folderPath);
            fs::create_directories(resolved(folderPath));
            return true;
        },
        folderPath);
}

bool GameUtility::SafeDeleteDir(const std::string& folderPath) {
    HOTFIX_HERE(bool, SafeDeleteDir, folderPath);
    return safely(
        "SafeDeleteDir failed! path = {0} with err: {1}",
        [&] {
            if (fs::exists(resolved(folderPath))) DeleteDirectory(folderPath);
            return true;
        },
        folderPath);
}

bool GameUtility::SafeDeleteFile(const std::string& filePath) {
    HOTFIX_HERE(bool, SafeDeleteFile, filePath);
    return safely(
        "SafeDeleteFile failed! path = {0} with err: {1}",
        [&] {
            if (isFile(resolved(filePath))) fs::remove(resolved(filePath));
            return true;
        },
        filePath);
}

bool GameUtility::SafeRenameFile(const std::string& sourceFileName, const std::string& destFileName) {
    HOTFIX_HERE(bool, SafeRenameFile, sourceFileName, destFileName);
    if (sourceFileName.empty()) return false;
    return safely(
        "SafeRenameFile failed! path = {0} with err: {1}",
        [&] {
            std::string from = resolved(sourceFileName), to = resolved(destFileName);
            if (!isFile(from)) return true;
            clearAttributes(from);
            std::error_code failure;
            fs::rename(from, to, failure); // replaces an existing file
            if (!failure) return true;
            if (failure != std::errc::cross_device_link) throw fs::filesystem_error("rename", from, to, failure);
            files::write(to, files::readBytes(from));
            return fs::remove(from);
        },
        sourceFileName);
}

bool GameUtility::SafeCopyFile(const std::string& fromFile, const std::string& toFile) {
    HOTFIX_HERE(bool, SafeCopyFile, fromFile, toFile);
    if (fromFile.empty()) return false;
    return safely(
        "SafeCopyFile failed! formFile = {0}, toFile = {1}, with err = {2}",
        [&] {
            std::string from = resolved(fromFile, true);
            if (!isFile(from)) return false;
            files::write(resolved(toFile), files::readText(from));
            return true;
        },
        fromFile, toFile);
}

void GameUtility::DeleteDirectory(const std::string& dirPath) {
    HOTFIX_HERE(void, DeleteDirectory, dirPath);
    for (auto& entry : fs::directory_iterator(resolved(dirPath)))
        if (entry.is_directory() && !entry.is_symlink()) DeleteDirectory(entry.path().string());
        else fs::remove(entry.path());
    fs::remove(resolved(dirPath));
}

void GameUtility::CheckFileAndCreateDirWhenNeeded(const std::string& filePath) {
    HOTFIX_HERE(void, CheckFileAndCreateDirWhenNeeded, filePath);
    CheckDirAndCreateWhenNeeded(fs::path(filePath).parent_path().string());
}

void GameUtility::CheckDirAndCreateWhenNeeded(const std::string& folderPath) {
    HOTFIX_HERE(void, CheckDirAndCreateWhenNeeded, folderPath);
    if (!folderPath.empty()) fs::create_directories(resolved(folderPath));
}

template <class Condition> static std::vector<std::string> below(const std::string& folder, const Condition& wanted) {
    std::vector<std::string> found;
    for (auto& entry : fs::recursive_directory_iterator(resolved(folder, true)))
        if (wanted(entry)) found.push_back(entry.path().string());
    std::sort(found.begin(), found.end());
    return found;
}

MaybeTexts GameUtility::GetSpecifyFilesInFolder(const std::string& path, const MaybeTexts& extensions, bool exclude) {
    HOTFIX_HERE(MaybeTexts, GetSpecifyFilesInFolder, path, extensions, exclude);
    if (path.empty()) return {};
    return below(path, [&](const fs::directory_entry& entry) {
        if (entry.is_directory()) return false;
        if (!extensions) return true;
        bool isListed = std::find(extensions->begin(), extensions->end(), GetFileExtension(entry.path().string())) !=
                        extensions->end();
        return isListed != exclude;
    });
}

MaybeTexts GameUtility::GetSpecifyFilesInFolder(const std::string& path, const std::string& pattern) {
    HOTFIX_HERE(MaybeTexts, GetSpecifyFilesInFolder, path, pattern);
    if (path.empty()) return {};
    bool isAll = pattern == "*.*"; // also matches files without an extension
    return below(path, [&](const fs::directory_entry& entry) {
        return !entry.is_directory() && (isAll || fnmatch(pattern.c_str(), entry.path().filename().c_str(), 0) == 0);
    });
}

MaybeTexts GameUtility::GetAllFilesInFolder(const std::string& path) {
    HOTFIX_HERE(MaybeTexts, GetAllFilesInFolder, path);
    return GetSpecifyFilesInFolder(path);
}

std::vector<std::string> GameUtility::GetAllDirsInFolder(const std::string& path) {
    HOTFIX_HERE(std::vector<std::string>, GetAllDirsInFolder, path);
    return below(path, [](const fs::directory_entry& entry) { return entry.is_directory(); });
}

std::string GameUtility::GetFileExtension(const std::string& path) {
    HOTFIX_HERE(std::string, GetFileExtension, path);
    size_t dot = path.find_last_of("./\\");
    return dot == path.npos || path[dot] != '.' || dot + 1 == path.size() ? "" : lowered(path.substr(dot));
}

std::string GameUtility::FormatToEnginePath(const std::string& path) {
    HOTFIX_HERE(std::string, FormatToEnginePath, path);
    return replaceAll(path, "\\", "/");
}

std::string GameUtility::FormatToSysFilePath(const std::string& path) {
    HOTFIX_HERE(std::string, FormatToSysFilePath, path);
    return replaceAll(path, "/", "\\");
}

MaybeText GameUtility::FullPathToAssetPath(const std::string& full_path) {
    HOTFIX_HERE(MaybeText, FullPathToAssetPath, full_path);
    std::string path = FormatToEnginePath(full_path), folder = World::current().packagedFolder.generic_string();
    if (folder.empty() || !path.starts_with(folder)) return {};
    return "Assets" + replaceAll(path, folder, "");
}

MaybeText GameUtility::GetMD5Hash(const std::string& input) {
    HOTFIX_HERE(MaybeText, GetMD5Hash, input);
    if (input.empty()) return {};
    return hexText(md5(viewOf(input)));
}

MaybeText GameUtility::GetFileMD5Hash(const std::string& filename) {
    HOTFIX_HERE(MaybeText, GetFileMD5Hash, filename);
    std::string file = resolved(filename, true);
    if (!isFile(file)) return {};
    return hexText(md5(files::readBytes(file)));
}
