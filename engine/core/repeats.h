#pragma once

#include "engine/core/log.h"

#include <algorithm>
#include <chrono>
#include <mutex>
#include <vector>

namespace engine {

// What fails each frame would fill the log: an error that comes again at once is told after a second, then after two,
// four and so on up to a minute, with how often it came.
class Repeats {
    using Time = std::chrono::steady_clock::time_point;
    struct Known {
        LogLine line;
        Time told, last;
        std::chrono::seconds patience{1};
        int again = 0;
        LogLine summary() {
            LogLine told = line;
            size_t end = std::min(told.text.find('\n'), told.text.size()); // a script's trace stands below
            told.text.insert(end, format(" ({0} times more)", std::exchange(again, 0)));
            return told;
        }
    };
    static constexpr size_t most = 32;
    std::mutex mutex;
    std::vector<Known> list;

public:
    void forget() { // a new handler has heard nothing yet
        std::lock_guard lock(mutex);
        list.clear();
    }
    // The lines to write in place of this one; also of others that have come to rest meanwhile.
    std::vector<LogLine> pass(LogLine line) {
        using namespace std::chrono;
        std::lock_guard lock(mutex);
        Time now = steady_clock::now();
        std::vector<LogLine> lines;
        std::erase_if(list, [&](Known& known) {
            if (now - known.last <= 1s) return false;
            if (known.again) lines.push_back(known.summary());
            return true;
        });
        if (line.level == LogLevel::Error || line.level == LogLevel::Exception) {
            auto found = std::find_if(list.begin(), list.end(),
                                      [&](auto& k) { return k.line.level == line.level && k.line.text == line.text; });
            if (found != list.end()) {
                found->last = now;
                ++found->again;
                if (now - found->told < found->patience) return lines;
                found->told = now;
                found->patience = std::min(found->patience * 2, std::chrono::seconds(60));
                lines.push_back(found->summary());
                return lines;
            }
            if (list.size() < most) list.push_back({line, now, now});
        }
        lines.push_back(std::move(line));
        return lines;
    }
};

}
