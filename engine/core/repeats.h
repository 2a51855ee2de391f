#pragma once

#include "engine/core/log.h"

#include <algorithm>
#include <chrono>
#include <mutex>
#include <vector>

namespace engine {

// Keeps errors that repeat each frame from filling the log. A repeated error is logged again after one second, then
// after two, four and so on up to a minute, with the number of its repetitions.
class Repeats {
    using Time = std::chrono::steady_clock::time_point;
    struct Entry {
        LogLine line;
        Time logged, last;
        std::chrono::seconds interval{1};
        int repetitions = 0;
        LogLine summary() {
            LogLine counted = line;
            // Only the first line is the message: a script's trace may follow it.
            size_t end = std::min(counted.text.find('\n'), counted.text.size());
            counted.text.insert(end, format(" ({0} times more)", std::exchange(repetitions, 0)));
            return counted;
        }
    };
    static constexpr size_t capacity = 32;
    std::mutex mutex;
    std::vector<Entry> entries;

public:
    void forget() { // for a new log handler, which has not received the errors yet
        std::lock_guard lock(mutex);
        entries.clear();
    }

    // Returns the lines to write instead of this one. They include summaries of other errors that have stopped
    // meanwhile.
    std::vector<LogLine> pass(LogLine line) {
        using namespace std::chrono;
        std::lock_guard lock(mutex);
        Time now = steady_clock::now();
        std::vector<LogLine> lines;
        std::erase_if(entries, [&](Entry& entry) {
            if (now - entry.last <= 1s) return false;
            if (entry.repetitions) lines.push_back(entry.summary());
            return true;
        });
        if (line.level == LogLevel::Error || line.level == LogLevel::Exception) {
            auto found = std::find_if(entries.begin(), entries.end(),
                                      [&](auto& k) { return k.line.level == line.level && k.line.text == line.text; });
            if (found != entries.end()) {
                found->last = now;
                ++found->repetitions;
                if (now - found->logged < found->interval) return lines;
                found->logged = now;
                found->interval = std::min(found->interval * 2, std::chrono::seconds(60));
                lines.push_back(found->summary());
                return lines;
            }
            if (entries.size() < capacity) entries.push_back({line, now, now});
        }
        lines.push_back(std::move(line));
        return lines;
    }
};

}
