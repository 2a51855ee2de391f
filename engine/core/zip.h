#pragma once

#include "engine/core/files.h"

#include <memory>
#include <string>

namespace engine {

struct ZipEntry {
    std::string name; // UTF-8, with "/" between folders and at a folder's end
    uint64_t size = 0, packedSize = 0;
    bool isFolder() const { return name.ends_with('/'); }
};

// Goes through an archive entry by entry, in pieces, so that a caller can spread the work.
class ZipReader {
public:
    explicit ZipReader(const std::filesystem::path& file); // throws for what is no archive; reads no enciphered ones
    ~ZipReader();
    ZipReader(ZipReader&&) noexcept;

    bool next(); // to the first entry, then to the next; false after the last one
    const ZipEntry& entry() const { return present; }
    size_t read(uint8_t* to, size_t most); // 0 at the entry's end; throws when its checksum is wrong
    // Where the entry belongs below a folder, or none when its name would lead out of it.
    std::optional<std::filesystem::path> placeIn(const std::filesystem::path& folder) const;

private:
    void closeEntry();
    void* archive = nullptr;
    ZipEntry present;
    bool begun = false, open = false;
    uint64_t taken = 0;
};

// Writes with deflate level 6. An archive that was not finished is removed.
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
