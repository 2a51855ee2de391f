#include "main/pack_scripts.h"

#include "engine/content/content.h"
#include "engine/core/text.h"
#include "engine/reflect/class.h"
#include "engine/script/lua_api.h"
#include "engine/script/vm.h"

#include <algorithm>
#include <cstring>
#include <set>

using namespace engine;

namespace {
struct Word {
    enum Kind { Name, Text, Sign } kind = Sign;
    std::string text;
    int line = 0;
    bool is(std::string_view wanted) const { return kind != Text && text == wanted; }
};

// A script that Lua understands, without its spaces, comments and long texts.
class Words {
public:
    explicit Words(std::string_view text) : text(text) {
        while (at < text.size()) next();
    }
    std::vector<Word> all;

private:
    std::string_view text;
    size_t at = 0;
    int line = 1;

    static bool isLetter(char c) { return std::isalnum(uint8_t(c)) || c == '_'; }
    void skipTo(size_t end) {
        end = std::min(end, text.size());
        line += int(std::ranges::count(text.substr(at, end - at), '\n'));
        at = end;
    }
    // The end of "[==[ … ]==]", if one begins here.
    size_t endOfLong(size_t from) const {
        if (from >= text.size() || text[from] != '[') return text.npos;
        size_t second = text.find_first_not_of('=', from + 1);
        if (second == text.npos || text[second] != '[') return text.npos;
        std::string end = "]" + std::string(second - from - 1, '=') + "]";
        return text.find(end, second) + end.size();
    }
    void next() {
        char c = text[at];
        bool isComment = text.substr(at).starts_with("--");
        if (std::isspace(uint8_t(c))) return skipTo(at + 1);
        if (size_t end = endOfLong(isComment ? at + 2 : at); end != text.npos) return skipTo(end);
        if (isComment) return skipTo(text.find('\n', at));
        size_t end = at + 1;
        if (c == '"' || c == '\'') {
            while (end < text.size() && text[end] != c) end += text[end] == '\\' ? 2 : 1;
            all.push_back({Word::Text, std::string(text.substr(at + 1, end - at - 1)), line});
            return skipTo(end + 1);
        }
        while (end < text.size() && (isLetter(c) ? isLetter(text[end]) : c == '.' && text[end] == '.')) ++end;
        all.push_back({isLetter(c) ? Word::Name : Word::Sign, std::string(text.substr(at, end - at)), line});
        at = end;
    }
};

class Script {
public:
    Script(std::string_view text, const std::string& file, Vm& machine)
        : file(file), words(Words(text).all), machine(machine) {}

    // What scripts give a meaning of their own: "near" in "function engine.near(…)" and "engine.near = …", a variable
    // "local dao", and the module of package.preload["fair.prizes"].
    void collectOwn(std::set<std::string>& names) const {
        for (size_t i = 0; i < words.size(); ++i) {
            if (word(i - 1).is("[") && (word(i - 2).is("preload") || word(i - 2).is("loaded")))
                names.insert(words[i].text);
            if (word(i - 1).is("local")) names.insert(words[i].text);
            if (!word(i - 1).is(".") && !word(i - 1).is(":")) continue;
            bool isWritten = word(i + 1).is("=") && !word(i + 2).is("=");
            if (isWritten || word(i - 3).is("function")) names.insert(words[i].text);
        }
    }
    void check(const std::set<std::string>& ownNames, std::vector<std::string>& into) {
        own = &ownNames, mistakes = &into;
        for (size_t i = 0; i < words.size(); ++i)
            if (gets("HasContent", i)) optional.insert(words[i].text);
        for (size_t i = 0; i < words.size(); ++i) {
            if (words[i].kind == Word::Text) checkText(i);
            if (words[i].kind == Word::Name && !word(i - 1).is(".") && !word(i - 1).is(":")) checkName(i);
        }
    }

private:
    std::string file;
    std::vector<Word> words;
    Vm& machine;                    // knows what the game gives to scripts
    std::set<std::string> optional; // content that the script asks for before it uses it
    const std::set<std::string>* own = nullptr;
    std::vector<std::string>* mistakes = nullptr;

    const Word& word(size_t i) const { // also before the first and after the last
        static const Word none;
        return i < words.size() ? words[i] : none;
    }
    void tell(const Word& where, const std::string& missing, const std::string& wanted = {},
              const std::vector<std::string>& names = {}) {
        std::string near = nearestNames(wanted, names);
        mistakes->push_back(
            format("{0}:{1}: there is no {2}{3}", file, where.line, missing, near.empty() ? "" : ", but " + near));
    }

    size_t called(size_t i) const { return word(i - 1).is("(") ? i - 2 : i - 1; }
    // Whether this text, and nothing that is put together, is the first that such a function gets.
    bool gets(std::string_view function, size_t i) const {
        return word(i).kind == Word::Text && word(called(i)).is(function) && !word(i + 1).is("..");
    }
    bool getsOf(std::string_view owner, std::initializer_list<std::string_view> functions, size_t i) const {
        return word(called(i) - 2).is(owner) &&
               std::ranges::any_of(functions, [&](auto function) { return gets(function, i); });
    }

    void checkText(size_t i) {
        static const std::set<std::string> ofLua = {"string", "table",     "math",    "utf8", "os",
                                                    "debug",  "coroutine", "package", "_G"};
        const std::string& text = words[i].text;
        std::string module = "scripts/" + replaceAll(text, ".", "/") + ".lua";
        if (gets("require", i) && !ofLua.contains(text) && !own->contains(text) && !content().has(module))
            tell(words[i], "content at " + module);
        bool isAddress =
            getsOf("engine", {"Instantiate", "Load", "EnterScene"}, i) || getsOf("app", {"enter", "prepare"}, i);
        if (isAddress && !optional.contains(text) && !content().has(text)) tell(words[i], "content at " + text);
        bool isBank = (gets("LoadBank", i) && !own->contains("LoadBank")) ||
                      (gets("LoadBanksync", i) && !own->contains("LoadBanksync"));
        if (isBank && !optional.contains(text) && !content().has(text))
            tell(words[i], "content at " + replaceAll(text, ":/", "/"));
        for (auto function : {"GetComponent", "GetComponents", "GetComponentInChildren", "GetComponentsInChildren",
                              "GetComponentInParent", "AddComponent"})
            if (gets(function, i) && !own->contains(function) && !Class::find(text))
                tell(words[i], "class " + text, text, Class::allNames());
    }

    // "Hestan.Grabbable", "AudioManager.PlayMode.Single": what a namespace holds, and an enumeration's values.
    void checkName(size_t i) {
        std::string name = words[i].text;
        if (own->contains(name)) return;
        for (i += 2; word(i - 1).is(".") && word(i).kind == Word::Name && !own->contains(words[i].text); i += 2) {
            const std::string& part = words[i].text;
            std::string whole = name + "." + part;
            if (auto* enumeration = findEnumeration(name)) {
                std::string values;
                for (auto& [value, number] : enumeration->values) values += (values.empty() ? ", but " : ", ") + value;
                if (!enumeration->find(part)) tell(words[i], whole + values);
                return;
            }
            bool isInNamespace = !Class::find(name) && std::ranges::any_of(described(), [&](auto& one) {
                return one.starts_with(name + ".");
            });
            if (isInNamespace && machine.run("return " + whole).isNone()) tell(words[i], whole, whole, described());
            if (!isInNamespace && !findEnumeration(whole)) return;
            name = whole;
        }
    }
    static const std::vector<std::string>& described() {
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

std::vector<std::string> mistakesInScripts(const std::map<std::string, std::string>& texts) {
    std::vector<std::string> mistakes;
    Vm machine;
    std::vector<Script> scripts;
    for (auto& [file, whole] : texts) {
        std::string_view text = withoutMark(whole);
        try {
            machine.compile(text, file);
            scripts.emplace_back(text, file, machine);
        } catch (const Error& error) {
            mistakes.push_back((text.starts_with('\x1b') ? file + ": " : "") +
                               error.what()); // names the file and the line
        }
    }
    std::set<std::string> own;
    for (auto& script : scripts) script.collectOwn(own);
    for (auto& script : scripts) script.check(own, mistakes);
    return mistakes;
}

std::vector<std::string> sentencesIn(const std::string& script) {
    std::vector<std::string> sentences;
    Words words(script);
    for (auto& word : words.all) {
        size_t end = word.text.find_first_not_of("abcdefghijklmnopqrstuvwxyz'", 1);
        bool begins = word.kind == word.Text && !word.text.empty() && std::isupper(uint8_t(word.text[0])) &&
                      end != word.text.npos;
        if (!begins || !std::strchr(" ,:!", word.text[end]) || word.text.find(' ') >= word.text.size() - 1) continue;
        std::string text = word.text;
        for (size_t at; (at = text.find("\\n")) != text.npos;) text.replace(at, 2, "\n");
        sentences.push_back(text);
    }
    return sentences;
}
