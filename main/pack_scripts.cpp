/*
 * Finds mistakes in Lua scripts by looking at their tokens, and picks out the strings that look
 * like sentences. mistakesInScripts compiles each script first and keeps the tokens of those that
 * pass. It then gathers the names that all of these define, and only afterwards checks each one
 * against the game's content, sounds, classes and enumerations. One machine serves all scripts: it
 * compiles them and answers whether a namespace has a member. sentencesIn uses the same Tokenizer,
 * but none of the checks.
 */
#include "main/pack_scripts.h"

#include "engine/content/content.h"
#include "engine/core/text.h"
#include "engine/reflect/help.h"
#include "engine/script/lua_api.h"
#include "engine/script/vm.h"

#include <algorithm>
#include <cstring>
#include <set>

using namespace engine;

namespace {
struct Token {
    // Keywords and numbers count as Name too, because they consist of the same characters.
    enum Kind { Name, Text, Symbol } kind = Symbol;
    // For a Text, this is what stands between the quotes, with escape sequences unchanged.
    std::string text;
    int line = 0;
    // A Text never matches, so the string "(" isn't taken for a bracket, nor "local" for the
    // keyword.
    bool is(std::string_view wanted) const { return kind != Text && text == wanted; }
};

// Splits a valid Lua script into tokens. White space, comments and long strings are left out.
class Tokenizer {
public:
    explicit Tokenizer(std::string_view text) : text(text) {
        while (at < text.size()) next();
    }
    std::vector<Token> all;

private:
    std::string_view text;
    size_t at = 0;
    int line = 1;

    static bool isNameCharacter(char c) { return std::isalnum(uint8_t(c)) || c == '_'; }
    // Jumps over white space, comments and strings must go through here, because it counts the
    // line breaks on the way. `end` may be npos, as for a comment on the last line; it then
    // becomes the end of the text.
    void skipTo(size_t end) {
        end = std::min(end, text.size());
        line += int(std::ranges::count(text.substr(at, end - at), '\n'));
        at = end;
    }

    // The end of the long string "[==[ … ]==]" that begins at `from`; npos if none does.
    size_t endOfLong(size_t from) const {
        if (from >= text.size() || text[from] != '[') return text.npos;
        size_t second = text.find_first_not_of('=', from + 1);
        if (second == text.npos || text[second] != '[') return text.npos;
        // For "[==[" at 0, `second` is 3, so two equals signs go into "]==]". A "]]" inside
        // doesn't end such a string.
        std::string end = "]" + std::string(second - from - 1, '=') + "]";
        return text.find(end, second) + end.size();
    }

    void next() {
        char c = text[at];
        bool isComment = text.substr(at).starts_with("--");
        if (std::isspace(uint8_t(c))) return skipTo(at + 1);
        // Must come before the test for line comments: "--[[" would otherwise end at the line
        // break, and the rest of the comment would be read as code.
        if (size_t end = endOfLong(isComment ? at + 2 : at); end != text.npos) return skipTo(end);
        if (isComment) return skipTo(text.find('\n', at));
        size_t end = at + 1;
        // A backslash takes the next character with it, so an escaped quote doesn't end the
        // string.
        if (c == '"' || c == '\'') {
            while (end < text.size() && text[end] != c) end += text[end] == '\\' ? 2 : 1;
            // Added before skipTo counts lines, so the token gets the line where the string
            // begins.
            all.push_back({Token::Text, std::string(text.substr(at + 1, end - at - 1)), line});
            return skipTo(end + 1);
        }
        // Names are taken whole, and so are runs of dots: ".." is one token and can't be confused
        // with the "." before a member. Other symbols are single characters, so "==" becomes two
        // tokens.
        while (end < text.size() && (isNameCharacter(c) ? isNameCharacter(text[end]) : c == '.' && text[end] == '.'))
            ++end;
        all.push_back({isNameCharacter(c) ? Token::Name : Token::Symbol, std::string(text.substr(at, end - at)), line});
        at = end;
    }
};

// The tokens of one script and the checks on them. It keeps references to the machine and the
// sounds, so both must outlive it. Call collectOwn on all scripts before the first check.
class Script {
public:
    Script(std::string_view text, const std::string& file, Vm& machine, const std::vector<std::string>& sounds)
        : file(file), tokens(Tokenizer(text).all), machine(machine), sounds(sounds) {}

    // Collects names that scripts define themselves: "near" in "function engine.near(…)" and "engine.near = …", a
    // variable "local dao", and the module of package.preload["fair.prizes"].
    void collectOwn(std::set<std::string>& names) const {
        for (size_t i = 0; i < tokens.size(); ++i) {
            if (token(i - 1).is("[") && (token(i - 2).is("preload") || token(i - 2).is("loaded")))
                names.insert(tokens[i].text);
            if (token(i - 1).is("local")) names.insert(tokens[i].text);
            if (!token(i - 1).is(".") && !token(i - 1).is(":")) continue;
            // A second "=" means a comparison, which defines nothing. In "function engine.near",
            // the keyword stands three tokens before "near".
            bool isWritten = token(i + 1).is("=") && !token(i + 2).is("=");
            if (isWritten || token(i - 3).is("function")) names.insert(tokens[i].text);
        }
    }

    void check(const std::set<std::string>& ownNames, std::vector<std::string>& into) {
        // The private methods read these two pointers, so they must be set before any of those is
        // called.
        own = &ownNames, mistakes = &into;
        // This needs a pass of its own: a HasContent anywhere in the script, even below the load,
        // makes the address optional.
        for (size_t i = 0; i < tokens.size(); ++i)
            if (isArgumentOf("HasContent", i)) optional.insert(tokens[i].text);
        for (size_t i = 0; i < tokens.size(); ++i) {
            if (tokens[i].kind == Token::Text) checkText(i);
            // Only the first name of a chain starts a check; checkName follows the rest itself.
            if (tokens[i].kind == Token::Name && !token(i - 1).is(".") && !token(i - 1).is(":")) checkName(i);
        }
    }

private:
    std::string file;
    std::vector<Token> tokens;
    Vm& machine; // has the game's functions and classes for scripts
    const std::vector<std::string>& sounds;
    std::set<std::string> optional; // addresses that the script checks with `HasContent`
    const std::set<std::string>* own = nullptr;
    std::vector<std::string>* mistakes = nullptr;

    // Callers may pass i - 1 or i - 3 near the start: the unsigned index wraps round to a huge
    // one, which also gives the empty token.
    const Token& token(size_t i) const { // an empty token before the first and after the last one
        static const Token none;
        return i < tokens.size() ? tokens[i] : none;
    }
    // For missing content, the message has to end with the address: nearestFile in pack_checks.cpp
    // searches for "there is no content at " and takes all that follows as the wanted file. Such
    // calls therefore pass no `names`.
    void tell(const Token& where, const std::string& missing, const std::string& wanted = {},
              const std::vector<std::string>& names = {}) {
        mistakes->push_back(
            format("{0}:{1}: there is no {2}{3}", file, where.line, missing, similarNames(names, wanted)));
    }

    // Index of the called function's name, if this token is the call's first argument.
    size_t functionOf(size_t i) const { return token(i - 1).is("(") ? i - 2 : i - 1; }

    // True if this token is a string and the first argument of a call of `function`. Concatenated strings don't count.
    bool isArgumentOf(std::string_view function, size_t i) const {
        return token(i).kind == Token::Text && token(functionOf(i)).is(function) && !token(i + 1).is("..");
    }
    bool isArgumentOfMember(std::string_view owner, std::initializer_list<std::string_view> functions, size_t i) const {
        // In engine.Load("a"), functionOf gives the index of Load; the owner is two tokens before
        // it, beyond the dot or colon.
        return token(functionOf(i) - 2).is(owner) &&
               std::ranges::any_of(functions, [&](auto function) { return isArgumentOf(function, i); });
    }

    void checkText(size_t i) {
        static const std::set<std::string> standardModules = {"string", "table",     "math",    "utf8", "os",
                                                              "debug",  "coroutine", "package", "_G"};
        const std::string& text = tokens[i].text;
        // For example, "fair.prizes" becomes "scripts/fair/prizes.lua".
        std::string module = "scripts/" + replaceAll(text, ".", "/") + ".lua";
        if (isArgumentOf("require", i) && !standardModules.contains(text) && !own->contains(text) &&
            !content().has(module))
            tell(tokens[i], "content at " + module);
        bool isAddress = isArgumentOfMember("engine", {"Instantiate", "Load", "EnterScene"}, i) ||
                         isArgumentOfMember("app", {"enter", "prepare"}, i) ||
                         isArgumentOfMember("AssetLoadExtension", {"LoadSceneAsync", "LoadSceneSync"}, i);
        if (isAddress && !optional.contains(text) && !content().has(text)) tell(tokens[i], "content at " + text);
        // If any script defines a member of this name, the call may be meant for that one, so it
        // isn't checked.
        auto isForGame = [&](const char* function) { return isArgumentOf(function, i) && !own->contains(function); };
        bool isScene = isForGame("LoadScene") || isForGame("TransitionToScene");
        // HasContent gets the whole address, so HasContent("scenes/dao") is what makes
        // LoadScene("dao") optional.
        if (isScene && !optional.contains("scenes/" + text) && !content().has("scenes/" + text))
            tell(tokens[i], "content at scenes/" + text);
        bool isBank = isForGame("LoadBank") || isForGame("LoadBanksync");
        if (isBank && !optional.contains(text) && !content().has(text))
            tell(tokens[i], "content at " + replaceAll(text, ":/", "/"));
        // Text without "event:/" is left alone, because Play may be called for other things than
        // sounds.
        for (auto function : {"Play", "PlayAtPosition", "SetTimelinePositionAndPlay"})
            if (isForGame(function) && text.starts_with("event:/") && std::ranges::find(sounds, text) == sounds.end())
                tell(tokens[i], "sound " + text, text, sounds);
        for (auto function : {"GetComponent", "GetComponents", "GetComponentInChildren", "GetComponentsInChildren",
                              "GetComponentInParent", "AddComponent"})
            if (isArgumentOf(function, i) && !own->contains(function) && !Class::find(text))
                tell(tokens[i], "class " + text, text, Class::allNames());
    }

    // Checks members of a namespace, such as "Hestan.Grabbable", and values of an enumeration, such as
    // "AudioManager.PlayMode.Single".
    void checkName(size_t i) {
        std::string name = tokens[i].text;
        if (own->contains(name)) return;
        // Each round moves on by a dot and a name. For "AudioManager.PlayMode.Single", the first
        // round only finds that "AudioManager.PlayMode" is an enumeration, and the second looks
        // for "Single" in it. A part that scripts define ends the walk.
        for (i += 2; token(i - 1).is(".") && token(i).kind == Token::Name && !own->contains(tokens[i].text); i += 2) {
            const std::string& part = tokens[i].text;
            std::string whole = name + "." + part;
            if (auto* enumeration = findEnumeration(name)) {
                std::string values;
                for (auto& [value, number] : enumeration->values) values += (values.empty() ? ", but " : ", ") + value;
                if (!enumeration->find(part)) tell(tokens[i], whole + values);
                return;
            }
            // The added dot makes sure that a whole name matches: "Hest" isn't the namespace of
            // "Hestan.Grabbable".
            bool isInNamespace = !Class::find(name) && std::ranges::any_of(described(), [&](auto& one) {
                return one.starts_with(name + ".");
            });
            // The machine decides, not the list: described() only tells what is a namespace and
            // supplies similar names. `whole` consists of names and dots, so this merely reads a
            // value.
            if (isInNamespace && machine.run("return " + whole).isNone()) tell(tokens[i], whole, whole, described());
            // What follows a class or an unknown name can't be judged here.
            if (!isInNamespace && !findEnumeration(whole)) return;
            name = whole;
        }
    }

    static const std::vector<std::string>& described() {
        // Built once, at the first call, so classes and enumerations must be registered by then.
        // The methods of engine.Functions are listed as scripts call them, directly under
        // "engine.".
        static const std::vector<std::string> names = [] {
            auto all = Class::allNames();
            for (auto value : {"Vector2", "Vector3", "Vector4", "Quaternion", "Color"})
                all.push_back(std::string("engine.") + value);
            for (auto* enumeration : allEnumerations()) all.push_back(enumeration->name);
            for (auto& function : Class::find("engine.Functions")->methods) all.push_back("engine." + function->name);
            return all;
        }();
        return names;
    }
};
}

std::vector<std::string> mistakesInScripts(const std::map<std::string, std::string>& texts,
                                           const std::vector<std::string>& sounds) {
    std::vector<std::string> mistakes;
    Vm machine;
    std::vector<Script> scripts;
    for (auto& [file, whole] : texts) {
        std::string_view text = withoutMark(whole);
        try {
            // Throws for an invalid script, which then gets no tokens and no further checks, just
            // this one mistake.
            machine.compile(text, file);
            scripts.emplace_back(text, file, machine, sounds);
        } catch (const Error& error) {
            // The message contains file and line, except for compiled scripts.
            mistakes.push_back((text.starts_with('\x1b') ? file + ": " : "") + error.what());
        }
    }
    // Two loops, because a script may use names that a later file defines.
    std::set<std::string> own;
    for (auto& script : scripts) script.collectOwn(own);
    for (auto& script : scripts) script.check(own, mistakes);
    return mistakes;
}

// Replaces escaped quotes, backslashes and line breaks. Other escape sequences stay.
static std::string unescape(std::string text) {
    // After a replacement, the loop steps over the character that remains. So an escaped backslash
    // followed by "n" becomes a backslash and "n", not a line break.
    for (size_t i = 0; i + 1 < text.size(); ++i) {
        if (text[i] != '\\') continue;
        if (text[i + 1] == 'n') text.replace(i, 2, "\n");
        else if (std::strchr("\"'\\", text[i + 1])) text.erase(i, 1);
    }
    return text;
}

std::vector<std::string> sentencesIn(const std::string& script) {
    std::vector<std::string> sentences;
    Tokenizer tokens(script);
    for (auto& token : tokens.all) {
        // The end of the first word. In "Welcome back" it is the space at 7; "PlayerStart" stops
        // at the "S" and is no sentence, and a single word such as "Welcome" gives npos.
        size_t end = token.text.find_first_not_of("abcdefghijklmnopqrstuvwxyz'", 1);
        bool startsLikeSentence = token.kind == token.Text && !token.text.empty() &&
                                  std::isupper(uint8_t(token.text[0])) && end != token.text.npos;
        // There must also be a space before the last character, so "Welcome!" and "Welcome " are
        // left out. Without any space, find returns npos, which is larger than every index.
        if (!startsLikeSentence || !std::strchr(" ,:!", token.text[end]) ||
            token.text.find(' ') >= token.text.size() - 1)
            continue;
        sentences.push_back(unescape(token.text));
    }
    return sentences;
}
