#pragma once

#include "engine/core/maths.h"

#include <string>
#include <string_view>
#include <vector>

namespace engine {

// One argument of `format`.
class Word {
public:
    enum class Kind { None, Text, Whole, Number, Float, Flag, Time, Vector2, Vector3, Quaternion, Color };

    Word() = default;
    Word(const char* text) : kind(Kind::Text), text(text ? text : "") {}
    Word(std::string_view text) : kind(Kind::Text), text(text) {}
    Word(const std::string& text) : kind(Kind::Text), text(text) {}
    template <class Flag>
    requires std::is_same_v<Flag, bool> Word(Flag flag) : kind(Kind::Flag), whole(flag) {}
    Word(float number) : kind(Kind::Float), number(number) {}
    Word(double number) : kind(Kind::Number), number(number) {}
    template <class Integer>
    requires(std::is_integral_v<Integer> && !std::is_same_v<Integer, bool>) Word(Integer whole)
        : kind(Kind::Whole), whole(int64_t(whole)) {}
    Word(const Vector2& v) : kind(Kind::Vector2), vector(v, 0, 0) {}
    Word(const Vector3& v) : kind(Kind::Vector3), vector(v, 0) {}
    Word(const Quaternion& q) : kind(Kind::Quaternion), vector(q.x, q.y, q.z, q.w) {}
    Word(const Color& c) : kind(Kind::Color), vector(c.r, c.g, c.b, c.a) {}
    static Word time(int64_t unixSeconds); // shown as local time

    void append(std::string& to, std::string_view style) const;

private:
    Kind kind = Kind::None;
    std::string_view text;
    int64_t whole = 0;
    double number = 0;
    Vector4 vector{0};
};

// Replaces placeholders such as "{0}", "{1:F2}" and "{2:yyyy-MM-dd HH:mm:ss}". Styles: F, N, P, D, X with digits; "0",
// "0.00", "0.0%"; time patterns. Numbers have a decimal point in every locale, booleans become True and False, and "{{"
// is a brace. Without arguments, the text is not changed.
std::string formatWords(std::string_view pattern, const Word* words, size_t count);

// An object instead of a function, because calls with arguments from `std` would also find `std::format`.
struct Formatter {
    template <class... Words> std::string operator()(std::string_view pattern, const Words&... words) const {
        if constexpr (sizeof...(words) == 0) {
            return std::string(pattern);
        } else {
            const Word list[] = {Word(words)...};
            return formatWords(pattern, list, sizeof...(words));
        }
    }
};
inline constexpr Formatter format;

std::string numberText(double value, int decimals); // rounds halves away from zero
std::string numberText(double value);               // the shortest text that reads back as the same number
std::string timeText(int64_t unixSeconds, std::string_view pattern = "yyyy-MM-dd HH:mm:ss");
int64_t unixTime();

std::vector<std::string> split(std::string_view text, char at);
std::string replaceAll(std::string text, std::string_view what, std::string_view with);
std::string trimmed(std::string_view text);
std::string lowered(std::string_view text); // ASCII letters
bool parseNumber(std::string_view text, double& value);
bool parseColor(std::string_view text, Color& color); // "#F80", "#FF8800", with alpha "#FF880080", or "orange"

// Functions for UTF-8 that count in code points. Invalid bytes are read as U+FFFD.
std::vector<char32_t> codePoints(std::string_view text);
std::string fromCodePoints(const char32_t* points, size_t count);
size_t textLength(std::string_view text);
std::string textPart(std::string_view text, size_t first, size_t count = size_t(-1));
bool isText(std::string_view bytes); // valid UTF-8

}
