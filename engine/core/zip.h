#pragma once

#include "engine/core/files.h"

#include <memory>
#include <string>

namespace engine {

struct ZipEntry {
    std::string name; // the path in the archive, UTF-8, with "/" between folders; that of a folder ends with "/"
    uint64_t size = 0;
    bool isFolder() const { return name.ends_with('/'); }
};

// Reads an archive entry by entry, and each entry in parts, so that callers can spread the work over several frames.
class ZipReader {
public:
    explicit ZipReader(const std::filesystem::path& file); // throws if it isn't an archive; can't read encrypted ones
    ~ZipReader();
    ZipReader(ZipReader&&) noexcept;

    bool next(); // moves to the first or next entry; false after the last one
    const ZipEntry& entry() const { return current; }
    size_t read(uint8_t* to, size_t capacity); // returns 0 at the entry's end; throws if its checksum is wrong
    // Returns the path for the entry in this folder, or nullopt if its name leads out of the folder.
    std::optional<std::filesystem::path> placeIn(const std::filesystem::path& folder) const;

private:
    void closeEntry();
    void* archive = nullptr;
    ZipEntry current;
    bool begun = false, open = false;
    uint64_t taken = 0;
};

// Writes an archive with deflate level 6. Without a call of `finish`, the destructor deletes the file.
class ZipWriter {
public:
    explicit ZipWriter(std::filesystem::path file, std::string password = {});
    ~ZipWriter();
    void addFolder(const std::string& name);
    void add(const std::string& name, const Bytes& content);
    void finish();

private:
    std::filesystem::path file;
    std::string password;
    void* archive = nullptr;
};

}
