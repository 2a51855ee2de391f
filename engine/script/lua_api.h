#pragma once

// Lua as a C++ library, so that its errors run destructors. Debian 12's has C names, later ones have C++ names.
#ifdef LUA_HAS_CPP_NAMES
#include <lauxlib.h>
#include <lua.h>
#include <lualib.h>
#else
#include <lua.hpp>
#endif

#include <string_view>

namespace engine {

// Some editors begin a file with an invisible mark that says "UTF-8", and Lua would take it for a word.
inline std::string_view withoutMark(std::string_view text) {
    return text.starts_with("\xef\xbb\xbf") ? text.substr(3) : text;
}

}
