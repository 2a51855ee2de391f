#pragma once

// Lua as a C++ library, so that its errors run destructors. Debian 12's has C names, later ones have C++ names.
#ifdef LUA_HAS_CPP_NAMES
#include <lauxlib.h>
#include <lua.h>
#include <lualib.h>
#else
#include <lua.hpp>
#endif
