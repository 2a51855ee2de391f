/*
 * Reads a Lua pattern once into a flat list of items, then matches that list by backtracking.
 * `find`, `match`, `gmatch` and `gsub` each build a `Search`, which owns the item list and the
 * captures, and try it at one text position after another until it fits. Within an attempt, plain
 * items are stepped through in a loop, while captures and repeats call the matcher again for the
 * rest of the list and undo their change if that fails. `Binding::openPatterns` puts the four
 * functions into Lua's string table, so that library must be open before.
 */
#include "engine/script/binding.h"

#include <bitset>
#include <cstring>

// string.find, match, gmatch and gsub, with the same results as the library's, which can't be interrupted: a pattern
// such as ".-.-.-x" may run for years. Here the time limit for calls applies.
namespace engine {

namespace {
using Letters = std::bitset<256>;

// A plain character, ".", "%a" and "[a-z]" all become a `Letter` with a set of bytes, so matching
// one of them is a single lookup.
struct Item { // an element of a pattern
    enum class Kind : uint8_t {
        Letter,
        Open,
        Position,
        Close,
        Balanced,
        Frontier,
        BackReference,
        TextEnd,
        Done,
        Fault
    };
    Kind kind = Kind::Letter;
    char repeat = 0;             // for `Letter`: ? * + - or 0
    char first = 0, last = 0;    // for %b: both characters; for %1: the digit
    const char* fault = nullptr; // only raised if a match gets this far
    // Used by `Letter` and `Frontier`; indexed with the byte as unsigned.
    Letters letters{};
};

// Errors in a pattern don't stop the reading with an exception. They become a `Fault` item, which
// the matcher raises when it arrives there: "a%" reports nothing for a text without an "a".
struct Pattern {
    Pattern(const char* text, size_t length) : at(text), end(text + length) {
        // Each `read` consumes at least one character and adds one item, and `Done` follows, so
        // the list never has to grow.
        items.reserve(length + 1);
        while (at < end) read();
        add(Item::Kind::Done);
    }
    std::vector<Item> items;

private:
    Item& add(Item::Kind kind) {
        items.emplace_back().kind = kind;
        return items.back();
    }
    // Moving to the end stops the constructor's loop, so nothing but `Done` follows a fault.
    void fail(const char* why) {
        add(Item::Kind::Fault).fault = why;
        at = end;
    }
    bool take(char letter) { return at < end && *at == letter && ++at; }

    void read() {
        // "()" captures a position. A "(" before anything else opens a capture whose length is set
        // by its `Close`.
        if (take('(')) return void(add(take(')') ? Item::Kind::Position : Item::Kind::Open));
        if (take(')')) return void(add(Item::Kind::Close));
        // Only a "$" at the very end is an anchor; elsewhere it is read as a letter.
        if (*at == '$' && at + 1 == end) return ++at, void(add(Item::Kind::TextEnd));
        if (*at != '%' || at + 1 == end) return readLetter();
        if (at[1] == 'b') return readBalanced();
        if (at[1] == 'f') return readFrontier();
        if (!isdigit(uint8_t(at[1]))) return readLetter();
        // "%0" gets here too. It becomes index -1 in the matcher, which rejects it.
        add(Item::Kind::BackReference).first = at[1];
        at += 2;
    }
    void readBalanced() {
        // "%bxy" takes four characters, counted from the "%".
        if (end - at < 4) return fail("malformed pattern (missing arguments to '%b')");
        Item& item = add(Item::Kind::Balanced);
        item.first = at[2], item.last = at[3];
        at += 4;
    }
    void readFrontier() {
        at += 2;
        if (at == end || *at != '[') return fail("missing '[' after '%f' in pattern");
        Letters letters;
        if (readSet(letters)) add(Item::Kind::Frontier).letters = letters;
    }

    // Reads one set of letters with its optional repeat sign. Only these items can repeat: after a
    // capture, "*" is read as a letter of its own.
    void readLetter() {
        Letters letters;
        if (*at == '[') {
            if (!readSet(letters)) return;
        } else if (*at == '.') {
            letters.set(), ++at;
        } else if (*at != '%') {
            letters.set(uint8_t(*at++));
        } else if (++at == end) {
            return fail("malformed pattern (ends with '%')");
        } else {
            letters = named(*at++);
        }
        Item& item = add(Item::Kind::Letter);
        item.letters = letters;
        // `strchr` also finds the zero at the end of its list, so without the test of `*at` a zero
        // character in the pattern would count as a repeat sign.
        if (at < end && *at && std::strchr("?*+-", *at)) item.repeat = *at++;
    }

    // Finds the closing bracket first, then fills the set from what lies between. In the example,
    // "%a" adds a class, "_" is single because the "-" after it is the last character, and "-"
    // then stands for itself. Returns false after adding a fault.
    bool readSet(Letters& letters) { // "[^%a_-]"
        ++at;
        bool isOther = take('^');
        const char* last = at; // a ']' at the start belongs to the set
        do {
            if (last == end) return fail("malformed pattern (missing ']')"), false;
            // Skips the character after "%", so that "%]" doesn't close the set.
            if (*last++ == '%' && last < end) ++last;
        } while (last == end || *last != ']');
        while (at < last) {
            if (*at == '%') {
                letters |= named(at[1]);
                at += 2;
            } else if (at[1] == '-' && at + 2 < last) {
                // The counter is an `int` because a byte would wrap around and never pass 255. A
                // reversed range such as "z-a" adds nothing.
                for (int letter = uint8_t(at[0]); letter <= uint8_t(at[2]); ++letter) letters.set(size_t(letter));
                at += 3;
            } else {
                letters.set(uint8_t(*at++));
            }
        }
        at = last + 1;
        if (isOther) letters.flip();
        return true;
    }

    // The table is built at the first use. Each entry starts as the character itself; then the
    // class names are overwritten, with the capital letter as the complement: "%D" is what "%d" is
    // not.
    static Letters named(char name) { // the class %a, or for %. the character itself
        static const auto all = [] {
            static constexpr std::pair<char, int (*)(int)> classes[] = {
                {'a', isalpha}, {'c', iscntrl}, {'d', isdigit}, {'g', isgraph}, {'l', islower},
                {'p', ispunct}, {'s', isspace}, {'u', isupper}, {'w', isalnum}, {'x', isxdigit}};
            std::array<Letters, 256> letters;
            for (size_t i = 0; i < 256; ++i) letters[i].set(i);
            letters['z'] = Letters(1); // the name of the zero character in older versions
            letters['Z'] = ~letters['z'];
            for (auto [name, isOne] : classes) {
                letters[size_t(name)].reset();
                for (int i = 0; i < 256; ++i) letters[size_t(name)][size_t(i)] = isOne(i) != 0;
                letters[size_t(toupper(name))] = ~letters[size_t(name)];
            }
            return letters;
        }();
        return all[uint8_t(name)];
    }
    const char *at, *end;
};

// Matches a pattern at given positions of a text.
class Search {
public:
    // Keeps pointers into the text, so the Lua string must stay on the stack or in an upvalue
    // while the search is in use.
    Search(lua_State* L, std::string_view text, std::string_view pattern)
        : L(L), begin(text.data()), end(begin + text.size()), pattern(pattern.data(), pattern.size()) {}

    // Tries one position only; callers move on. `steps` isn't reset, so many short attempts also
    // reach the check of the time limit.
    const char* from(const char* at) { // returns the end of the match, or null
        count = 0;
        return match(at, pattern.items.data());
    }

    // Pushes the captures, or the whole match if the pattern has none.
    int pushAll(const char* from, const char* to) {
        // Without a start, only real captures are pushed. `find` needs this, as it has already
        // pushed the places.
        int pushed = count || !from ? count : 1;
        luaL_checkstack(L, pushed, "too many captures");
        for (int i = 0; i < pushed; ++i) push(i, from, to);
        return pushed;
    }
    void push(int index, const char* from, const char* to) {
        // Index 0 without captures means the whole match, so "%1" works in a replacement for a
        // pattern that has none.
        if (index >= count && index != 0) luaL_error(L, "invalid capture index %%%d", index + 1);
        Capture capture = index < count ? captures[index] : Capture{from, to - from};
        // Happens for a pattern such as "(a", which reaches its end with the capture still open.
        if (capture.length == unfinished) luaL_error(L, "unfinished capture");
        if (capture.length == position) lua_pushinteger(L, capture.at - begin + 1);
        else lua_pushlstring(L, capture.at, size_t(capture.length));
    }

private:
    // Stored in place of a length; real lengths are never negative.
    static constexpr ptrdiff_t unfinished = -1, position = -2;
    // The depth limits the C++ stack that nested calls of `match` use. A long row of plain letters
    // costs no depth, because `matchHere` loops over it.
    static constexpr int maxDepth = 200, maxCaptures = 32;
    struct Capture {
        const char* at;
        ptrdiff_t length;
    };

    // Matches the rest of the pattern from `item` on. An error skips the decrement, but it also
    // ends the whole search.
    const char* match(const char* at, const Item* item) {
        if (++depth > maxDepth) luaL_error(L, "pattern too complex");
        const char* found = matchHere(at, item);
        --depth;
        return found;
    }

    // Cases that leave the switch with `break` go on with the next item at the new `at`, or fail
    // if it is null. Cases that must try several ways return the result of a nested `match`.
    const char* matchHere(const char* at, const Item* item) {
        for (;; ++item) {
            if (++steps % 4096 == 0) endIfLate(L);
            switch (item->kind) {
            case Item::Kind::Done: return at;
            case Item::Kind::Fault: luaL_error(L, "%s", item->fault); break;
            case Item::Kind::TextEnd: return at == end ? at : nullptr;
            case Item::Kind::Open: return open(at, item, unfinished);
            case Item::Kind::Position: return open(at, item, position);
            case Item::Kind::Close: return close(at, item);
            case Item::Kind::Balanced: at = afterBalanced(at, *item); break;
            case Item::Kind::BackReference: at = afterCapture(at, item->first - '1'); break;
            case Item::Kind::Frontier:
                // The character before must be outside the set and the one here inside it. Both
                // ends of the text count as a zero character, so "%f[%a]" fits at the start of
                // "cat". The character before is also looked at if the search started in the
                // middle of the text.
                if (item->letters[at == begin ? 0 : uint8_t(at[-1])] || !item->letters[at == end ? 0 : uint8_t(*at)])
                    return nullptr;
                break;
            case Item::Kind::Letter:
                if (item->repeat == '*' || item->repeat == '+') return most(at, item);
                if (item->repeat == '-') return fewest(at, item);
                if (item->repeat == '?') {
                    // If the rest fails after taking the letter, `at` is unchanged and the loop
                    // goes on as if the item weren't there.
                    const char* found = fits(at, *item) ? match(at + 1, item + 1) : nullptr;
                    if (found) return found;
                    break;
                }
                at = fits(at, *item) ? at + 1 : nullptr;
                break;
            }
            if (!at) return nullptr;
        }
    }
    bool fits(const char* at, const Item& item) const { return at < end && item.letters[uint8_t(*at)]; }

    // Takes the longest run, then gives back one letter at a time until the rest fits. For "a*ab"
    // in "aab", two letters leave no "a" for the rest, so it succeeds with one. For "+" without a
    // fitting letter, `last` lies below `least` and nothing is tried.
    const char* most(const char* at, const Item* item) {
        const char *least = at + (item->repeat == '+'), *last = at;
        while (fits(last, *item)) ++last;
        for (; last >= least; --last)
            if (const char* found = match(last, item + 1)) return found;
        return nullptr;
    }
    // Tries the rest first and takes another letter only when that fails.
    const char* fewest(const char* at, const Item* item) {
        for (;; ++at) {
            if (const char* found = match(at, item + 1)) return found;
            if (!fits(at, *item)) return nullptr;
        }
    }
    const char* open(const char* at, const Item* item, ptrdiff_t length) {
        if (count == maxCaptures) luaL_error(L, "too many captures");
        captures[count++] = {at, length};
        const char* found = match(at, item + 1);
        // Captures opened further inside have already been removed by their own calls, so this
        // drops exactly the one added above.
        if (!found) --count;
        return found;
    }

    // Closes the innermost open capture: in "(a(b))" the first ")" ends the second capture.
    const char* close(const char* at, const Item* item) {
        int last = count - 1;
        while (last >= 0 && captures[last].length != unfinished) --last;
        if (last < 0) luaL_error(L, "invalid pattern capture");
        captures[last].length = at - captures[last].at;
        const char* found = match(at, item + 1);
        // Opens it again, so that another attempt further out can end it elsewhere.
        if (!found) captures[last].length = unfinished;
        return found;
    }

    const char* afterCapture(const char* at, int index) {
        if (index < 0 || index >= count || captures[index].length == unfinished)
            luaL_error(L, "invalid capture index %%%d", index + 1);
        ptrdiff_t length = captures[index].length;
        // A position capture has a negative length and therefore never matches as a back
        // reference.
        return length >= 0 && end - at >= length && std::memcmp(at, captures[index].at, size_t(length)) == 0
                   ? at + length
                   : nullptr;
    }

    // For "%b()" in "(a(b)c)d" the count goes 1, 2, 1, 0, and the result points at "d". The
    // closing character is compared first, so if both are the same, the next occurrence ends the
    // match.
    const char* afterBalanced(const char* at, const Item& item) {
        if (at == end || *at != item.first) return nullptr;
        for (int open = 1; ++at < end;) {
            if (*at == item.last) {
                if (--open == 0) return at + 1;
            } else if (*at == item.first) {
                ++open;
            }
        }
        return nullptr;
    }

    lua_State* L;
    const char *begin, *end;
    Pattern pattern;
    Capture captures[maxCaptures];
    int count = 0, depth = 0;
    unsigned steps = 0;
};
}

// A number is converted to a string in its stack slot. The view is valid while that value stays
// there.
static std::string_view textAt(lua_State* L, int index) {
    size_t length = 0;
    const char* text = luaL_checklstring(L, index, &length);
    return {text, length};
}
// Returns an index from 0; negative arguments count from the end.
static size_t startAt(lua_State* L, int index, size_t length) {
    lua_Integer start = luaL_optinteger(L, index, 1);
    if (start > 0) return size_t(start) - 1;
    // With length 5, -2 gives 3, and -9 gives 0. A start beyond the end is passed on, for the
    // caller to handle.
    return start == 0 || start < -lua_Integer(length) ? 0 : length - size_t(-start);
}
// Also removes the "^" from the pattern. `gmatch` doesn't call this, so there "^" is an ordinary
// letter.
static bool isAnchored(std::string_view& pattern) {
    bool is = pattern.starts_with('^');
    if (is) pattern.remove_prefix(1);
    return is;
}

static int search(lua_State* L, bool wantsPlaces) {
    std::string_view text = textAt(L, 1), pattern = textAt(L, 2);
    size_t start = startAt(L, 3, text.size());
    // A start right at the end is allowed, because an empty match can still fit there.
    if (start > text.size()) return lua_pushnil(L), 1;
    const char *at = text.data() + start, *end = text.data() + text.size();
    // Plain text needs no items: "lo" in "hello" is found at offset 3, which gives the places 4
    // and 5.
    if (wantsPlaces && (lua_toboolean(L, 4) || pattern.find_first_of("^$*+?.([%-") == pattern.npos)) {
        auto* found = static_cast<const char*>(memmem(at, size_t(end - at), pattern.data(), pattern.size()));
        if (!found) return lua_pushnil(L), 1;
        lua_pushinteger(L, found - text.data() + 1);
        lua_pushinteger(L, found - text.data() + lua_Integer(pattern.size()));
        return 2;
    }
    bool isOnlyHere = isAnchored(pattern);
    Search search(L, text, pattern);
    do {
        const char* to = search.from(at);
        // In this loop `continue` goes to the condition below, which moves to the next position.
        // The condition lets `at` reach `end` for one last attempt, and an anchored pattern gets
        // only the first.
        if (!to) continue;
        if (!wantsPlaces) return search.pushAll(at, to);
        lua_pushinteger(L, at - text.data() + 1);
        lua_pushinteger(L, to - text.data());
        return 2 + search.pushAll(nullptr, nullptr);
    } while (at++ < end && !isOnlyHere);
    return lua_pushnil(L), 1;
}
static int find(lua_State* L) { return search(L, true); }
static int match(lua_State* L) { return search(L, false); }

// Each call reads the pattern again; only the upvalues carry state from one match to the next.
static int nextMatch(lua_State* L) { // upvalues: text, pattern, next position, end of the last match
    std::string_view text = textAt(L, lua_upvalueindex(1));
    Search search(L, text, textAt(L, lua_upvalueindex(2)));
    const char *begin = text.data(), *last = begin + lua_tointeger(L, lua_upvalueindex(4));
    for (const char* at = begin + lua_tointeger(L, lua_upvalueindex(3)); at <= begin + text.size(); ++at) {
        const char* to = search.from(at);
        // Skips an empty match where the last one ended. "a*" in "baac" therefore gives "", "aa"
        // and "", and the loop can't stay in one place.
        if (!to || to == last) continue;
        for (int upvalue : {3, 4}) {
            lua_pushinteger(L, to - begin);
            lua_replace(L, lua_upvalueindex(upvalue));
        }
        return search.pushAll(at, to);
    }
    return 0;
}

static int gmatch(lua_State* L) {
    std::string_view text = textAt(L, 1);
    // Called for its effect: a wrong argument fails here and not at the first step of the loop,
    // and a number becomes a string.
    textAt(L, 2);
    // A start beyond the text is cut to one past its end, so the first call of the iterator finds
    // nothing.
    size_t start = std::min(startAt(L, 3, text.size()), text.size() + 1);
    // Leaves just text and pattern, which become the first two of the four upvalues.
    lua_settop(L, 2);
    lua_pushinteger(L, lua_Integer(start));
    // No match can end at -1, so an empty first match isn't skipped.
    lua_pushinteger(L, -1);
    lua_pushcclosure(L, nextMatch, 4);
    return 1;
}

// Appends a replacement such as "%1: %%", with the captures filled in.
static void addText(lua_State* L, luaL_Buffer& result, Search& search, const char* from, const char* to) {
    std::string_view text = textAt(L, 3);
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] != '%') {
            luaL_addchar(&result, text[i]);
        } else if (++i < text.size() && text[i] == '%') {
            luaL_addchar(&result, '%');
        } else if (i < text.size() && text[i] == '0') {
            luaL_addlstring(&result, from, size_t(to - from));
        } else if (i < text.size() && isdigit(uint8_t(text[i]))) {
            search.push(text[i] - '1', from, to);
            luaL_tolstring(L, -1, nullptr); // a position capture is a number
            // Removes the original capture below the string, because the buffer needs the stack as
            // it was, with only the value to add on top.
            lua_remove(L, -2);
            luaL_addvalue(&result);
        } else {
            luaL_error(L, "invalid use of '%%' in replacement string");
        }
    }
}

// Appends the replacement for a match. Returns false if the match stays unchanged.
static bool addReplacement(lua_State* L, luaL_Buffer& result, Search& search, const char* from, const char* to) {
    // A number as replacement is treated as text.
    int kind = lua_type(L, 3);
    if (kind == LUA_TFUNCTION) {
        lua_pushvalue(L, 3);
        lua_call(L, search.pushAll(from, to), 1);
    } else if (kind == LUA_TTABLE) {
        // The key is the first capture, or the whole match if there are none.
        search.push(0, from, to);
        lua_gettable(L, 3);
    } else {
        return addText(L, result, search, from, to), true;
    }
    if (!lua_toboolean(L, -1)) {
        // Must come before adding to the buffer, which may keep a value of its own on top of the
        // stack.
        lua_pop(L, 1);
        luaL_addlstring(&result, from, size_t(to - from));
        return false;
    }
    if (!lua_isstring(L, -1)) luaL_error(L, "invalid replacement value (a %s)", luaL_typename(L, -1));
    luaL_addvalue(&result);
    return true;
}

// Arguments are read by their absolute index throughout, because the buffer may put values above
// them.
static int gsub(lua_State* L) {
    std::string_view text = textAt(L, 1), pattern = textAt(L, 2);
    int kind = lua_type(L, 3);
    if (kind != LUA_TNUMBER && kind != LUA_TSTRING && kind != LUA_TFUNCTION && kind != LUA_TTABLE)
        luaL_typeerror(L, 3, "string/function/table");
    // The default is the largest possible number of matches: an empty pattern fits "abc" four
    // times.
    lua_Integer most = luaL_optinteger(L, 4, lua_Integer(text.size()) + 1), count = 0;
    bool isOnlyHere = isAnchored(pattern), isChanged = false;
    Search search(L, text, pattern);
    const char *at = text.data(), *end = at + text.size(), *last = nullptr;
    luaL_Buffer result;
    luaL_buffinit(L, &result);
    while (count < most) {
        const char* to = search.from(at);
        // An empty match where the last one ended doesn't count; one character is copied instead.
        // Replacing "a*" by "x" in "baac" gives "xbxcx" and 3.
        if (to && to != last) {
            ++count;
            isChanged |= addReplacement(L, result, search, at, to);
            at = last = to;
        } else if (at < end) {
            luaL_addchar(&result, *at++);
        } else {
            break;
        }
        if (isOnlyHere) break;
    }
    if (isChanged) {
        // Adds what remains after the limit or an anchored pattern ended the loop early.
        luaL_addlstring(&result, at, size_t(end - at));
        luaL_pushresult(&result);
    } else {
        // Nothing was replaced, so the original string is returned and the buffer is dropped. The
        // count can still be above 0, if a function or table returned nil or false for each match.
        lua_pushvalue(L, 1);
    }
    lua_pushinteger(L, count);
    return 2;
}

void Binding::openPatterns(lua_State* L) {
    lua_getglobal(L, LUA_STRLIBNAME);
    for (auto [name, function] : std::initializer_list<std::pair<const char*, lua_CFunction>>{
             {"find", find}, {"match", match}, {"gmatch", gmatch}, {"gsub", gsub}}) {
        lua_pushcfunction(L, function);
        lua_setfield(L, -2, name);
    }
    lua_pop(L, 1);
}

}
