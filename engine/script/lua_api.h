#pragma once

// Lua compiled as C++, so that its errors run destructors. Debian 12 exports its functions with C names, later releases
// with C++ names.
#ifdef LUA_HAS_CPP_NAMES
#include <lauxlib.h>
#include <lua.h>
#include <lualib.h>
#else
#include <lua.hpp>
#endif

#include <string_view>

namespace engine {

// Removes the byte order mark that some editors write at the start of a UTF-8 file. Lua would report it as a syntax
// error.
inline std::string_view withoutMark(std::string_view text) {
    return text.starts_with("\xef\xbb\xbf") ? text.substr(3) : text;
}

}
