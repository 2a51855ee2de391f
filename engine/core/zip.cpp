/*
 * Reads and writes ZIP archives through minizip. On the reading side, `next` moves to an entry and
 * opens it, and `read` hands out its content until it returns 0, which is also where length and
 * checksum are verified. On the writing side, `add` compresses an entry in memory, encrypts it if
 * there is a password, and lets minizip store the result unchanged. `finish` has to come last,
 * because it writes the directory that readers need.
 */
#include "engine/core/zip.h"

#include "engine/core/cipher.h"
#include "engine/core/error.h"

#include <minizip/unzip.h>
#include <minizip/zip.h>
#include <zlib.h>

#include <ctime>
#include <utility>

namespace engine {

ZipReader::ZipReader(const std::filesystem::path& file) {
    archive = unzOpen64(file.c_str());
    if (!archive) throw Error("{0} is no zip archive, or is damaged", file.string());
}
ZipReader::ZipReader(ZipReader&& other) noexcept
    : archive(std::exchange(other.archive, nullptr)), current(std::move(other.current)), begun(other.begun),
      open(std::exchange(other.open, false)), taken(other.taken) {}
ZipReader::~ZipReader() {
    if (open) unzCloseCurrentFile(archive);
    if (archive) unzClose(archive);
}

void ZipReader::closeEntry() {
    // `open` is cleared before the error can be thrown, so neither `next` nor the destructor
    // closes the entry again. minizip compares the checksum only if the whole entry has been read.
    if (!std::exchange(open, false)) return;
    if (unzCloseCurrentFile(archive) == UNZ_CRCERROR) throw Error("{0} is damaged in its archive", current.name);
}

bool ZipReader::next() {
    if (std::exchange(open, false)) unzCloseCurrentFile(archive); // the caller may not have read the whole entry
    int result = begun ? unzGoToNextFile(archive) : unzGoToFirstFile(archive);
    begun = true;
    if (result == UNZ_END_OF_LIST_OF_FILE) return false;
    unz_file_info64 info;
    // `current` still describes the previous entry here, so the message names the last one that
    // was reached.
    if (result != UNZ_OK || unzGetCurrentFileInfo64(archive, &info, nullptr, 0, nullptr, 0, nullptr, 0) != UNZ_OK)
        throw Error("the archive is damaged after {0}", current.name.empty() ? "its beginning" : current.name);
    std::string name(info.size_filename, '\0');
    unzGetCurrentFileInfo64(archive, nullptr, name.data(), name.size(), nullptr, 0, nullptr, 0);
    current = {std::move(name), info.uncompressed_size};
    taken = 0;
    if (current.isFolder()) return true;
    if (unzOpenCurrentFile(archive) != UNZ_OK) throw Error("{0} cannot be read from its archive", current.name);
    open = true;
    return true;
}

size_t ZipReader::read(uint8_t* to, size_t capacity) {
    if (!open) return 0;
    // The limit keeps the count within the `int` that minizip returns. `capacity` must be above 0,
    // because a result of 0 counts as the end of the entry.
    int got = unzReadCurrentFile(archive, to, unsigned(std::min<size_t>(capacity, 1u << 30)));
    if (got < 0) throw Error("{0} is damaged in its archive", current.name);
    taken += uint64_t(got);
    if (taken > current.size) throw Error("{0} is larger than its archive says", current.name);
    // With 100 bytes and a capacity of 64, the calls return 64, 36 and 0. Only the last one checks
    // the checksum, so callers have to read until they get 0.
    if (got == 0) {
        if (taken < current.size) throw Error("{0} is cut short in its archive", current.name);
        closeEntry();
    }
    return size_t(got);
}

std::optional<std::filesystem::path> ZipReader::placeIn(const std::filesystem::path& folder) const {
    return files::inside(folder, current.name);
}

ZipWriter::ZipWriter(std::filesystem::path where, std::string password)
    : file(std::move(where)), password(std::move(password)) {
    archive = zipOpen64(file.c_str(), APPEND_STATUS_CREATE);
    if (!archive) throw Error("cannot write {0}", file.string());
}
ZipWriter::~ZipWriter() {
    if (!archive) return;
    zipClose(archive, nullptr);
    std::error_code none;
    std::filesystem::remove(file, none);
}

void ZipWriter::addFolder(const std::string& name) { add(name.ends_with('/') ? name : name + '/', {}); }

// The traditional encryption of the ZIP format. Other programs can't read what minizip's own implementation writes.
class ZipCipher {
public:
    explicit ZipCipher(const std::string& password) {
        for (char c : password) updateKeys(uint8_t(c));
    }
    uint8_t encrypt(uint8_t plain) {
        // The mask comes from the keys before they advance, and they advance with the plain byte.
        // The product stays below 2^32, because `t` is at most 0xffff.
        uint32_t t = (keys[2] & 0xffff) | 2;
        uint8_t secret = uint8_t(plain ^ uint8_t(t * (t ^ 1) >> 8));
        updateKeys(plain);
        return secret;
    }

private:
    static uint32_t crc(uint32_t before, uint8_t byte) {
        return uint32_t(get_crc_table()[(before ^ byte) & 0xff]) ^ before >> 8;
    }
    void updateKeys(uint8_t byte) {
        // Each key uses the new value of the one before it, so the order matters. The
        // multiplication wraps at 2^32.
        keys[0] = crc(keys[0], byte);
        keys[1] = (keys[1] + (keys[0] & 0xff)) * 134775813 + 1;
        keys[2] = crc(keys[2], uint8_t(keys[1] >> 24));
    }
    uint32_t keys[3] = {0x12345678, 0x23456789, 0x34567890};
};

static Bytes deflated(const Bytes& content) {
    z_stream stream{};
    // Negative window bits give a bare deflate stream without zlib's header and trailer, as ZIP
    // entries need it.
    if (deflateInit2(&stream, 6, Z_DEFLATED, -MAX_WBITS, 8, Z_DEFAULT_STRATEGY) != Z_OK) throw Error("cannot compress");
    Bytes packed(deflateBound(&stream, content.size()));
    stream.next_in = const_cast<Bytef*>(content.data());
    stream.avail_in = uInt(content.size());
    stream.next_out = packed.data();
    stream.avail_out = uInt(packed.size());
    int result = deflate(&stream, Z_FINISH);
    packed.resize(stream.total_out);
    deflateEnd(&stream);
    if (result != Z_STREAM_END) throw Error("cannot compress");
    return packed;
}

void ZipWriter::add(const std::string& name, const Bytes& content) {
    // The limit leaves room below 2^32 for content that grows when packed and for the 12 bytes of
    // the encryption head, since zlib and minizip get these sizes as 32-bit numbers.
    if (content.size() > 0xf0000000) throw Error("{0} is too large for an archive", name);
    constexpr unsigned long madeOnUnix = 3 << 8 | 20, utf8Names = 1 << 11, encrypted = 1;
    std::time_t now = std::time(nullptr);
    std::tm local{};
    localtime_r(&now, &local);
    zip_fileinfo info{};
    using Part = decltype(info.tmz_date.tm_sec); // signed or unsigned, depending on the version of minizip
    info.tmz_date = {Part(local.tm_sec),  Part(local.tm_min), Part(local.tm_hour),
                     Part(local.tm_mday), Part(local.tm_mon), Part(local.tm_year + 1900)};
    bool isEncrypted = !password.empty() && !name.ends_with('/');
    uint32_t crc = crc32(content);
    Bytes packed = deflated(content);
    if (isEncrypted) {
        // The head goes through the same cipher run as the data, so it must be in front before the
        // loop starts.
        Bytes head = randomBytes(12);
        head.back() = uint8_t(crc >> 24); // readers use this byte to check the password
        packed.insert(packed.begin(), head.begin(), head.end());
        ZipCipher cipher(password);
        for (uint8_t& byte : packed) byte = cipher.encrypt(byte);
    }
    // The 1 after the level selects raw mode: minizip neither compresses nor encrypts. That is why
    // closing the entry needs the size and checksum of the plain content.
    int result = zipOpenNewFileInZip4_64(archive, name.c_str(), &info, nullptr, 0, nullptr, 0, nullptr, Z_DEFLATED, 6,
                                         1, -MAX_WBITS, DEF_MEM_LEVEL, Z_DEFAULT_STRATEGY, nullptr, 0, madeOnUnix,
                                         isEncrypted ? utf8Names | encrypted : utf8Names, 0);
    if (result == ZIP_OK) result = zipWriteInFileInZip(archive, packed.data(), unsigned(packed.size()));
    if (result == ZIP_OK) result = zipCloseFileInZipRaw64(archive, content.size(), crc);
    if (result != ZIP_OK) throw Error("cannot write {0} into {1}", name, file.string());
}

void ZipWriter::finish() {
    // The handle is given up even if closing fails, so the destructor doesn't close it again.
    if (zipClose(std::exchange(archive, nullptr), nullptr) == ZIP_OK) return;
    std::error_code none;
    std::filesystem::remove(file, none);
    throw Error("cannot finish {0}", file.string());
}

}
