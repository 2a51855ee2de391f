#pragma once

#include "engine/core/files.h"
#include "engine/core/text.h"

#include <map>

struct DataUtils {
    static engine::Bytes StringToBytes(const std::string& str) { return {str.begin(), str.end()}; }
    static engine::Bytes StringToUTFBytes(const std::string& str) { return StringToBytes(str); }
    static std::string BytesToString(const engine::Bytes& bytes) {
        return engine::trimmed({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
    }
    static void CopyBytes(engine::Bytes& copyTo, size_t offsetTo, const engine::Bytes& copyFrom, size_t offsetFrom,
                          size_t count);
    // Parses a query like "a=1&b=2" without percent-decoding. The first of repeated names counts. Null if empty.
    static std::optional<std::map<std::string, std::string>> HttpGetInfo(const std::string& info);
};
