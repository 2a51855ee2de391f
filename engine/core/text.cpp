/*
 * Formats values as text, parses numbers and colors, and reads and writes UTF-8. `formatWords`
 * copies a pattern and lets a `Word` append itself wherever a placeholder gives its index;
 * `Word::append` picks the conversion by kind and sends numbers with a style through `styled`. The
 * functions that read UTF-8 share `nextPoint`, so they agree on where a code point ends and how
 * invalid bytes count. A `Word` only views its text, which must live until the formatting is done.
 */
#include "engine/core/text.h"

#include <charconv>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <ctime>

namespace engine {

// A named function, because the constructor for integers would make this a plain whole number.
Word Word::time(int64_t unixSeconds) {
    Word word;
    word.kind = Kind::Time;
    word.whole = unixSeconds;
    return word;
}

int64_t unixTime() {
    using namespace std::chrono;
    return duration_cast<std::chrono::seconds>(system_clock::now().time_since_epoch()).count();
}

std::string timeText(int64_t unixSeconds, std::string_view pattern) {
    time_t moment = time_t(unixSeconds);
    tm local{};
    localtime_r(&moment, &local);
    // In the same order as `values`. Case matters: MM is the month, mm the minute.
    static constexpr std::string_view marks[] = {"yyyy", "MM", "dd", "HH", "mm", "ss"};
    int values[] = {local.tm_year + 1900, local.tm_mon + 1, local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec};
    std::string result;
    for (size_t at = 0; at < pattern.size();) {
        size_t mark = 0;
        while (mark < 6 && pattern.substr(at, marks[mark].size()) != marks[mark]) ++mark;
        // No mark starts here, so the character is copied. Marks are found anywhere, even inside
        // words: the "ss" in "pass" would become the seconds.
        if (mark == 6) {
            result += pattern[at++];
            continue;
        }
        char digits[16];
        std::snprintf(digits, sizeof digits, mark == 0 ? "%04d" : "%02d", values[mark]);
        result += digits;
        at += marks[mark].size();
    }
    return result;
}

std::string numberText(double value, int decimals) {
    if (std::isnan(value)) return "NaN";
    if (std::isinf(value)) return value < 0 ? "-Infinity" : "Infinity";
    decimals = std::min(std::max(decimals, 0), 15);
    // printf rounds the exact binary value, so that 1.005 becomes 1.00. Labels need the rounded decimal value, 1.01.
    double unit = std::pow(10.0, decimals), scaled = std::abs(value) * unit;
    // The tiny extra term lifts values that binary storage left just below a half: 1.005 * 100 is
    // 100.49999999999999, which still reaches 101 here. From 1e15 on, a double has hardly any
    // fraction left to round.
    double whole = scaled < 1e15 ? std::floor(scaled + 0.5 + scaled * 2.5e-16) : scaled;
    char digits[400];
    int length = std::snprintf(digits, sizeof digits, "%.*f", decimals, whole / unit);
    std::string result(digits, size_t(length));
    // The sign is added last, so that a value rounded to zero has none: -0.001 with two decimals
    // is "0.00".
    return value < 0 && whole != 0 ? "-" + result : result;
}

// A template, because the shortest text depends on the type: 0.1f gives "0.1", but the same value
// as a double needs many more digits.
template <class Float> static std::string shortest(Float value) {
    if (std::isnan(value)) return "NaN";
    if (std::isinf(value)) return value < 0 ? "-Infinity" : "Infinity";
    char digits[64];
    double size = std::abs(double(value));
    // Very small and very large sizes use an exponent, which also keeps the text well within the
    // buffer. Zero is tested separately, as it would count as very small.
    auto form = size == 0 || (size >= 1e-5 && size < 1e15) ? std::chars_format::fixed : std::chars_format::scientific;
    return std::string(digits, std::to_chars(digits, digits + sizeof digits, value, form).ptr);
}
std::string numberText(double value) { return shortest(value); }

static std::string grouped(std::string number) {
    size_t end = number.find('.');
    if (end == std::string::npos) end = number.size();
    size_t first = number[0] == '-' ? 1 : 0;
    // Works from the decimal point to the left, so insertions don't move the places still to come.
    // "-1234567.50" becomes "-1234,567.50", then "-1,234,567.50"; `first` prevents a comma right
    // after the minus sign.
    for (size_t at = end; at > first + 3;) number.insert(at -= 3, 1, ',');
    return number;
}

// Needs a style that isn't empty, since it reads the first and last character; `Word::append`
// handles the empty one.
static std::string styled(double value, std::string_view style) {
    if (!std::isfinite(value)) return shortest(value);
    char letter = style[0];
    bool percent = style.back() == '%';
    // A pattern of digits: those after the point set the decimals, those before it the least
    // width. With "00.0%", 0.057 becomes 5.7, is padded to "05.7" and ends as "05.7%".
    if (letter == '0' || letter == '#' || letter == '.') {
        if (percent) style.remove_suffix(1);
        size_t point = style.find('.');
        int decimals = point == std::string_view::npos ? 0 : int(style.size() - point - 1);
        std::string text = numberText(percent ? value * 100 : value, decimals);
        size_t wanted = point == std::string_view::npos ? style.size() : point;
        // Without a point, `find` returns the largest size_t, so the minimum is the whole length.
        size_t whole = std::min(text.find('.'), text.size());
        if (wanted > whole && value >= 0) text.insert(0, wanted - whole, '0');
        return percent ? text + "%" : text;
    }
    int digits = 2;
    // If no number follows the letter, `from_chars` leaves the default of 2.
    if (style.size() > 1) std::from_chars(style.data() + 1, style.data() + style.size(), digits);
    char text[64];
    switch (letter) {
    case 'F':
    case 'f': return numberText(value, digits);
    case 'N':
    case 'n': return grouped(numberText(value, digits));
    case 'P':
    case 'p': return grouped(numberText(value * 100, digits)) + "%";
    case 'D':
    // Without digits the width is 1, not the default of 2, so "D" shows 5 as "5" and "D3" as
    // "005". The cast drops any fraction.
    case 'd': std::snprintf(text, sizeof text, "%0*lld", style.size() > 1 ? digits : 1, (long long)value); return text;
    case 'X':
    case 'x':
        // Goes through int64_t because converting a negative double straight to an unsigned type
        // is undefined. This way -1 becomes sixteen F digits.
        std::snprintf(text, sizeof text, letter == 'X' ? "%0*llX" : "%0*llx", style.size() > 1 ? digits : 1,
                      (unsigned long long)(int64_t)value);
        return text;
    default: return shortest(value);
    }
}

static void appendVector(std::string& to, const Vector4& v, int count, int decimals) {
    to += '(';
    for (int i = 0; i < count; ++i) (to += i ? ", " : "") += numberText(v[i], decimals);
    to += ')';
}

void Word::append(std::string& to, std::string_view style) const {
    // Used by vectors, quaternions and colors only; `styled` reads the digits for plain numbers
    // itself.
    int decimals = 2;
    if (style.size() > 1 && (style[0] == 'F' || style[0] == 'f'))
        std::from_chars(style.data() + 1, style.data() + style.size(), decimals);
    switch (kind) {
    case Kind::None: break;
    case Kind::Text: to += text; break;
    case Kind::Flag: to += whole ? "True" : "False"; break;
    case Kind::Whole: to += style.empty() ? std::to_string(whole) : styled(double(whole), style); break;
    // The number is stored as a double; the cast back to float restores its short form.
    case Kind::Float: to += style.empty() ? shortest(float(number)) : styled(number, style); break;
    case Kind::Number: to += style.empty() ? shortest(number) : styled(number, style); break;
    case Kind::Time: to += timeText(whole, style.empty() ? "yyyy-MM-dd HH:mm:ss" : style); break;
    case Kind::Vector2: appendVector(to, vector, 2, decimals); break;
    case Kind::Vector3: appendVector(to, vector, 3, decimals); break;
    case Kind::Quaternion: appendVector(to, vector, 4, style.empty() ? 5 : decimals); break;
    case Kind::Color:
        to += "RGBA";
        appendVector(to, vector, 4, style.empty() ? 3 : decimals);
        break;
    }
}

std::string formatWords(std::string_view pattern, const Word* words, size_t count) {
    std::string result;
    result.reserve(pattern.size() + count * 8);
    if (!count) return std::string(pattern);
    for (size_t at = 0; at < pattern.size(); ++at) {
        char c = pattern[at];
        // "{{" and "}}" each give one brace. This must be tested before looking for a placeholder,
        // or "{{0}}" would be filled in.
        bool doubled = at + 1 < pattern.size() && pattern[at + 1] == c;
        if ((c == '{' || c == '}') && doubled) {
            result += c;
            ++at;
            continue;
        }
        size_t end = c == '{' ? pattern.find('}', at) : std::string_view::npos;
        size_t index = 0;
        if (end != std::string_view::npos) {
            std::string_view slot = pattern.substr(at + 1, end - at - 1);
            // Only the first colon separates index and style, so a time pattern such as "HH:mm"
            // may contain more.
            size_t colon = std::min(slot.find(':'), slot.size());
            auto read = std::from_chars(slot.data(), slot.data() + colon, index);
            // The index must fill everything before the colon and name an existing argument;
            // "{name}" or "{7}" with two arguments stays in the text as it is.
            if (read.ec == std::errc() && read.ptr == slot.data() + colon && index < count) {
                words[index].append(result, colon < slot.size() ? slot.substr(colon + 1) : std::string_view());
                // The loop's own increment then steps over the closing brace.
                at = end;
                continue;
            }
        }
        result += c; // not a placeholder: keep the character, because logging must never fail
    }
    return result;
}

// Empty parts are kept: "a,,b" gives three parts, "a," gives two, and an empty text gives one
// empty part.
std::vector<std::string> split(std::string_view text, char at) {
    std::vector<std::string> parts;
    for (size_t start = 0;;) {
        size_t end = text.find(at, start);
        // For the last part `end` is npos, and `substr` cuts the excessive length to the rest of
        // the text.
        parts.emplace_back(text.substr(start, end - start));
        if (end == std::string_view::npos) return parts;
        start = end + 1;
    }
}
std::string replaceAll(std::string text, std::string_view what, std::string_view with) {
    // An empty `what` would be found at every position, and the loop would not end.
    if (what.empty()) return text;
    // Continues behind the inserted text, so replacing "a" with "aa" doesn't find its own result
    // again.
    for (size_t at = 0; (at = text.find(what, at)) != std::string::npos; at += with.size())
        text.replace(at, what.size(), with);
    return text;
}
std::string trimmed(std::string_view text) {
    size_t first = text.find_first_not_of(" \t\r\n");
    if (first == std::string_view::npos) return {};
    return std::string(text.substr(first, text.find_last_not_of(" \t\r\n") - first + 1));
}
std::string lowered(std::string_view text) {
    std::string result(text);
    for (char& c : result)
        if (c >= 'A' && c <= 'Z') c += 32;
    return result;
}
bool parseNumber(std::string_view text, double& value) {
    std::string clean = trimmed(text);
    // `from_chars` doesn't accept a leading plus sign.
    const char* start = clean.data() + (!clean.empty() && clean[0] == '+');
    auto read = std::from_chars(start, clean.data() + clean.size(), value);
    // The number must use up the whole text. "12px" returns false although `value` is already 12
    // by then, so use `value` only after true.
    return !clean.empty() && read.ec == std::errc() && read.ptr == clean.data() + clean.size();
}

bool parseColor(std::string_view text, Color& color) {
    static constexpr std::pair<std::string_view, uint32_t> names[] = {
        {"black", 0x000000},  {"white", 0xFFFFFF},    {"red", 0xFF0000},      {"green", 0x008000},  {"lime", 0x00FF00},
        {"blue", 0x0000FF},   {"yellow", 0xFFFF00},   {"orange", 0xFFA500},   {"purple", 0x800080}, {"cyan", 0x00FFFF},
        {"aqua", 0x00FFFF},   {"magenta", 0xFF00FF},  {"fuchsia", 0xFF00FF},  {"grey", 0x808080},   {"gray", 0x808080},
        {"silver", 0xC0C0C0}, {"brown", 0xA52A2A},    {"maroon", 0x800000},   {"navy", 0x000080},   {"olive", 0x808000},
        {"teal", 0x008080},   {"darkblue", 0x0000A0}, {"lightblue", 0xADD8E6}};
    uint32_t value = 0;
    if (!text.starts_with('#')) {
        // The names are stored in lower case, so this makes the search ignore case.
        std::string wanted = lowered(text);
        for (auto& [name, number] : names)
            if (name == wanted) {
                color = {float(number >> 16) / 255, float(number >> 8 & 255) / 255, float(number & 255) / 255, 1};
                return true;
            }
        return false;
    }
    text.remove_prefix(1);
    size_t digits = text.size();
    if (digits != 3 && digits != 4 && digits != 6 && digits != 8) return false;
    for (char c : text) {
        int digit = c >= '0' && c <= '9'   ? c - '0'
                    : c >= 'a' && c <= 'f' ? c - 'a' + 10
                    : c >= 'A' && c <= 'F' ? c - 'A' + 10
                                           : -1;
        if (digit < 0) return false;
        value = value << 4 | uint32_t(digit);
        // Short forms double each digit: "#F80" is read as FF8800.
        if (digits <= 4) value = value << 4 | uint32_t(digit);
    }
    // Without alpha digits the color is opaque: FF8800 becomes FF8800FF, so all forms end as red,
    // green, blue, alpha from the top byte down.
    if (digits == 3 || digits == 6) value = value << 8 | 255;
    color = {float(value >> 24) / 255, float(value >> 16 & 255) / 255, float(value >> 8 & 255) / 255,
             float(value & 255) / 255};
    return true;
}

// Reads one code point and advances `at`. For an invalid byte, returns U+FFFD and sets `valid` to false.
static char32_t nextPoint(std::string_view text, size_t& at, bool& valid) {
    // `at` must be inside the text. Until the sequence proves valid, only this byte is consumed,
    // so the next call starts right behind it: E2 82 41 gives U+FFFD twice, then "A".
    unsigned char lead = text[at++];
    if (lead < 0x80) return lead;
    // The number of bytes that follow. C0 and C1 could only start overlong forms, and 80 to BF
    // can't start a character, so they get 0.
    int more = lead >= 0xf0 && lead < 0xf5 ? 3 : lead >= 0xe0 ? 2 : lead >= 0xc2 ? 1 : 0;
    if (!more || lead >= 0xf5 || at + more > text.size()) return valid = false, 0xfffd;
    // Keeps the payload bits of the first byte: five, four or three for one, two or three
    // following bytes. C3 A9 gives 3, then 3 << 6 | 0x29 = E9.
    char32_t point = lead & (0x3f >> more);
    for (int i = 0; i < more; ++i) {
        unsigned char next = text[at + i];
        if ((next & 0xc0) != 0x80) return valid = false, 0xfffd;
        point = point << 6 | (next & 0x3f);
    }
    static constexpr char32_t least[] = {0, 0x80, 0x800, 0x10000};
    // Rejects overlong forms, such as E0 80 AF for "/", values beyond Unicode, and surrogates,
    // which belong to UTF-16.
    if (point < least[more] || point > 0x10ffff || (point >= 0xd800 && point < 0xe000)) return valid = false, 0xfffd;
    at += more;
    return point;
}

std::vector<char32_t> codePoints(std::string_view text) {
    std::vector<char32_t> points;
    // Enough for any text, because each code point takes at least one byte.
    points.reserve(text.size());
    bool valid = true;
    for (size_t at = 0; at < text.size();) points.push_back(nextPoint(text, at, valid));
    return points;
}

std::string fromCodePoints(const char32_t* points, size_t count) {
    std::string text;
    for (size_t i = 0; i < count; ++i) {
        char32_t p = points[i];
        if (p < 0x80) {
            text += char(p);
        } else if (p < 0x800) {
            // The reverse of `nextPoint`: E9 becomes C3 A9, with the upper bits in the first byte
            // and six bits in each later one.
            text += {char(0xc0 | p >> 6), char(0x80 | (p & 0x3f))};
        } else if (p < 0x10000) {
            text += {char(0xe0 | p >> 12), char(0x80 | (p >> 6 & 0x3f)), char(0x80 | (p & 0x3f))};
        } else {
            text += {char(0xf0 | p >> 18), char(0x80 | (p >> 12 & 0x3f)), char(0x80 | (p >> 6 & 0x3f)),
                     char(0x80 | (p & 0x3f))};
        }
    }
    return text;
}

// Counts code points, not visible characters: a letter followed by a combining accent counts as
// two.
size_t textLength(std::string_view text) {
    size_t count = 0;
    bool valid = true;
    for (size_t at = 0; at < text.size(); ++count) nextPoint(text, at, valid);
    return count;
}
// Copies the original bytes, so invalid ones are kept instead of becoming U+FFFD. For "aéb", first
// 1 and count 1 give bytes 1 and 2, the "é". A start beyond the end gives an empty text, and too
// large a count stops at the end.
std::string textPart(std::string_view text, size_t first, size_t count) {
    bool valid = true;
    size_t at = 0;
    while (first-- && at < text.size()) nextPoint(text, at, valid);
    size_t start = at;
    while (count-- && at < text.size()) nextPoint(text, at, valid);
    return std::string(text.substr(start, at - start));
}
bool isText(std::string_view bytes) {
    bool valid = true;
    // `nextPoint` never sets `valid` back to true, so the loop can stop at the first invalid byte.
    // An empty text is valid.
    for (size_t at = 0; at < bytes.size() && valid;) nextPoint(bytes, at, valid);
    return valid;
}

}
