#pragma once

#include "engine/core/files.h"

#include <span>

namespace engine {

using ByteView = std::span<const uint8_t>;
inline ByteView viewOf(std::string_view text) { return {reinterpret_cast<const uint8_t*>(text.data()), text.size()}; }
inline std::string_view textOf(ByteView bytes) { return {reinterpret_cast<const char*>(bytes.data()), bytes.size()}; }

}
