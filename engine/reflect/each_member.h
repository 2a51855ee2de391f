#pragma once
#pragma GCC system_header // so that the compiler reports a misspelt member without a note for each macro below

// ENGINE_EACH_MEMBER(field, a, b) expands to field<&Self::a>("a"), field<&Self::b>("b"). A macro can't expand itself,
// so each member leaves the next one to a further scan; there are enough scans for 300 members.
#define ENGINE_EACH_MEMBER(describe, ...) ENGINE_SCAN(ENGINE_MEMBER(describe, __VA_ARGS__))
#define ENGINE_MEMBER(describe, member, ...) \
    describe<&Self::member>(#member) __VA_OPT__(, ENGINE_NEXT_MEMBER ENGINE_PARENTHESES(describe, __VA_ARGS__))
#define ENGINE_NEXT_MEMBER() ENGINE_MEMBER
#define ENGINE_PARENTHESES ()
#define ENGINE_SCAN(...) ENGINE_SCAN64(ENGINE_SCAN64(ENGINE_SCAN64(ENGINE_SCAN64(__VA_ARGS__))))
#define ENGINE_SCAN64(...) ENGINE_SCAN16(ENGINE_SCAN16(ENGINE_SCAN16(ENGINE_SCAN16(__VA_ARGS__))))
#define ENGINE_SCAN16(...) ENGINE_SCAN4(ENGINE_SCAN4(ENGINE_SCAN4(ENGINE_SCAN4(__VA_ARGS__))))
#define ENGINE_SCAN4(...) ENGINE_SCAN1(ENGINE_SCAN1(ENGINE_SCAN1(ENGINE_SCAN1(__VA_ARGS__))))
#define ENGINE_SCAN1(...) __VA_ARGS__
