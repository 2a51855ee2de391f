/*
 * Turns the command line into `Options`. `read` goes through the words once: flags set a field
 * directly, while options with a value are looked up in a table of functions that convert and
 * store it. What depends on several options, such as where the content is, is checked after the
 * loop, so their order on the command line doesn't matter. Invalid input throws an Error that
 * names the option or shows the help.
 */
#include "main/options.h"

#include "engine/core/error.h"

#include <functional>
#include <map>

using engine::Error;

std::string Options::help() {
    return "varnholt --content ROOT [--data DIR] [--no-window] [--visit FILE | --devices FILE] [--seconds N] [--fast [--rate N]]\n"
           "         [--picture FILE.png [--every K] [--at T,T,…] [--size 1280x720] [--both-eyes]]\n"
           "varnholt --describe [CLASS]   prints what scripts and scenes can do with this class, or lists all classes\n";
}

static double number(const std::string& option, const std::string& text) {
    double value = 0;
    // The range is tested in the negated form so that NaN, for which both comparisons are false,
    // is refused too. 0 passes; -1 and 1e9 don't.
    if (!engine::parseNumber(text, value) || !(value >= 0 && value < 1e9))
        throw Error("{0} needs a number of seconds, not \"{1}\"", option, text);
    return value;
}

static double frameRate(const std::string& text) {
    double value = 0;
    // Below 10, frames would be longer than `World::maxFrameTime`, and the game would lose time.
    if (!engine::parseNumber(text, value) || !(value >= 10 && value <= 1000))
        throw Error("--rate needs 10 to 1000 frames per second, not \"{0}\"", text);
    return value;
}

static void readSize(const std::string& text, Options& options) {
    int read = 0;
    // `%n` stores how many characters were read. For "1280x720p" these are 8 of 9, so the trailing
    // letter makes the size invalid.
    bool isSize = std::sscanf(text.c_str(), "%dx%d%n", &options.width, &options.height, &read) == 2 &&
                  size_t(read) == text.size();
    options.isSizeGiven = true;
    if (!isSize || std::min(options.width, options.height) < 1 || std::max(options.width, options.height) > 8192)
        throw Error("--size needs width and height, such as 1280x720, not \"{0}\"", text);
}

// Returns the program's folder if it is a content root. Players start the installed game there, without options.
static std::filesystem::path contentBesideProgram() {
    // Errors go to `none` instead of being thrown. If the link can't be read, the folder is empty,
    // and so is the result.
    std::error_code none;
    std::filesystem::path folder = std::filesystem::read_symlink("/proc/self/exe", none).parent_path();
    return std::filesystem::exists(folder / "catalog.json", none) ? folder : std::filesystem::path();
}

Options Options::read(int count, char** words) {
    Options options;
    const std::map<std::string, std::function<void(const std::string&)>> valued = {
        {"--content", [&](auto& text) { options.content = text; }},
        {"--data", [&](auto& text) { options.data = text; }},
        {"--visit", [&](auto& text) { options.visit = text; }},
        {"--devices", [&](auto& text) { options.devices = text; }},
        {"--picture", [&](auto& text) { options.picture = text; }},
        {"--seconds", [&](auto& text) { options.seconds = number("--seconds", text); }},
        {"--rate", [&](auto& text) { options.rate = frameRate(text); }},
        {"--every", [&](auto& text) { options.every = number("--every", text); }},
        {"--at",
         [&](auto& text) {
             // "1,2.5" adds two moments. A repeated `--at` adds to the list, whereas other
             // repeated options replace the earlier value.
             for (auto& moment : engine::split(text, ',')) options.moments.push_back(number("--at", moment));
         }},
        {"--size", [&](auto& text) { readSize(text, options); }},
    };
    for (int i = 1; i < count; ++i) {
        std::string word = words[i];
        if (word == "--no-window") {
            options.window = false;
        } else if (word == "--both-eyes") {
            options.bothEyes = true;
        } else if (word == "--describe") {
            // Takes the next word whatever it is, even one that looks like an option. As the last
            // word, `--describe` stores an empty name.
            options.describe = i + 1 < count ? words[++i] : "";
        } else if (word == "--fast") {
            options.fast = true;
        } else if (auto found = valued.find(word); found != valued.end()) {
            // Steps onto the value, so that the loop doesn't read it as an option itself.
            if (++i == count) throw Error("{0} needs a value", word);
            found->second(words[i]);
        } else {
            throw Error("there is no option {0}\n{1}", word, help());
        }
    }
    if (options.content.empty()) options.content = contentBesideProgram();
    // Describing classes needs no content, so this is the one case in which the folder may stay
    // empty.
    if (options.content.empty() && !options.describe) throw Error("there is no game beside this program\n{0}", help());
    if (!options.visit.empty() && !options.devices.empty())
        throw Error("--devices cannot be combined with --visit, which has its own devices");
    return options;
}
