/*
 * Loads and stores whole files, with streams for reading and POSIX calls for writing. Both readers
 * share one template that sizes its buffer before reading; replacing and appending share one loop
 * that closes the descriptor itself when it fails. A replacement is written to a temporary file
 * beside the target, then flushed, closed and renamed, in that order. The remaining functions
 * resolve names within a folder, list folders and make temporary ones.
 */
#include "engine/core/files.h"

#include "engine/core/error.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <fstream>

namespace engine::files {

namespace fs = std::filesystem;

template <class Content> static Content readAll(const fs::path& path) {
    std::error_code none;
    if (fs::is_directory(path, none)) throw Error("cannot read {0}: it is a folder", path.string());
    // Opening at the end lets `tellg` report the size, so the buffer is allocated once.
    std::ifstream file(path, std::ios::binary | std::ios::ate);
    if (!file) throw Error("cannot read {0}: {1}", path.string(), std::strerror(errno));
    // Parentheses matter: braces would make a list of two elements instead of a zero-filled
    // buffer.
    Content content(size_t(file.tellg()), 0);
    file.seekg(0);
    if (!file.read(reinterpret_cast<char*>(content.data()), std::streamsize(content.size())) && !content.empty())
        throw Error("cannot read {0}", path.string());
    return content;
}

std::string readText(const fs::path& path) { return readAll<std::string>(path); }
Bytes readBytes(const fs::path& path) { return readAll<Bytes>(path); }
std::optional<std::string> tryReadText(const fs::path& path) {
    std::error_code none;
    // A missing file or a folder gives nullopt, but a regular file that cannot be read still
    // throws.
    if (!fs::is_regular_file(path, none)) return std::nullopt;
    return readText(path);
}

static void writeAll(int file, std::string_view content, const fs::path& path) {
    while (!content.empty()) {
        ssize_t written = ::write(file, content.data(), content.size());
        // A signal interrupted the call before it wrote anything, so try the same bytes again.
        if (written < 0 && errno == EINTR) continue;
        if (written < 0) {
            // Closing may change `errno`, so keep the reason first. The caller must not close the
            // file again after this throw.
            int why = errno;
            ::close(file);
            throw Error("cannot write {0}: {1}", path.string(), std::strerror(why));
        }
        content.remove_prefix(size_t(written));
    }
}

void write(const fs::path& path, std::string_view content) {
    static std::atomic<unsigned> last;
    if (path.has_parent_path()) fs::create_directories(path.parent_path());
    fs::path temporary = path; // `removeUnfinished` relies on its name
    // The process id and the counter keep writers in other processes and threads apart, as in
    // "a.txt.new812-3". Staying in the target's folder lets the rename replace the target in one
    // step.
    temporary += ".new" + std::to_string(::getpid()) + "-" + std::to_string(++last);
    int file = ::open(temporary.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0644);
    if (file < 0) throw Error("cannot write {0}: {1}", path.string(), std::strerror(errno));
    std::error_code none;
    try {
        writeAll(file, content, path);
        // Flush before renaming, or the new name could reach the disk ahead of the content. EINVAL
        // means that this kind of file cannot be flushed, which is accepted.
        int failure = ::fsync(file) == 0 ? 0 : errno;
        ::close(file);
        if (failure && failure != EINVAL) throw Error("cannot write {0}: {1}", path.string(), std::strerror(failure));
        fs::rename(temporary, path);
    } catch (...) {
        fs::remove(temporary, none);
        throw;
    }
}
void write(const fs::path& path, const Bytes& content) {
    write(path, std::string_view(reinterpret_cast<const char*>(content.data()), content.size()));
}
void append(const fs::path& path, std::string_view content) {
    int file = ::open(path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0644);
    if (file < 0) throw Error("cannot write {0}: {1}", path.string(), std::strerror(errno));
    writeAll(file, content, path);
    ::close(file);
}

std::optional<fs::path> inside(const fs::path& folder, std::string_view name) {
    // Normalizing turns "a/../b" into "b" and "a/../../b" into "../b", so a leading ".." reveals a
    // name that climbs out.
    fs::path relative = fs::path(std::string(name)).lexically_normal();
    if (name.empty() || name.find('\0') != name.npos || name.find('\\') != name.npos || relative.is_absolute() ||
        *relative.begin() == "..")
        return std::nullopt;
    std::error_code failure;
    fs::path root = fs::weakly_canonical(folder, failure), target = fs::weakly_canonical(folder / relative, failure);
    if (failure) return std::nullopt;
    // Compares whole path elements, so "/data2" is not below "/data". A root with a trailing slash
    // ends in an empty element, which may differ.
    auto [rootEnd, targetAt] = std::mismatch(root.begin(), root.end(), target.begin(), target.end());
    bool below = rootEnd == root.end() || (std::next(rootEnd) == root.end() && rootEnd->empty());
    return below ? std::optional(folder / relative) : std::nullopt;
}

std::vector<fs::path> list(const fs::path& folder, std::string_view ending, bool recursive) {
    std::vector<fs::path> found;
    auto look = [&](auto entries) {
        for (auto& entry : entries) {
            std::string name = entry.path().filename().string();
            if (entry.is_regular_file() && name.ends_with(ending)) found.push_back(entry.path());
        }
    };
    if (fs::is_directory(folder)) {
        if (recursive) look(fs::recursive_directory_iterator(folder));
        else look(fs::directory_iterator(folder));
    }
    // Directory iteration has no defined order.
    std::sort(found.begin(), found.end());
    return found;
}

fs::path temporaryFolder(std::string_view name) {
    // `mkdtemp` replaces the six X's in place, so it needs a string it can modify.
    std::string pattern = (fs::temp_directory_path() / (std::string(name) + "-XXXXXX")).string();
    if (!::mkdtemp(pattern.data())) throw Error("cannot make a temporary folder: {0}", std::strerror(errno));
    return pattern;
}

}
