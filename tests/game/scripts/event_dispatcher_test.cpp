/*
 * Checks how events reach their listeners and how event arguments change type. The first test uses
 * the shared dispatcher with a listener that edits the list while it is being run, and the string
 * heard records the order of calls. The second sets values on a lone argument object and reads
 * them back as other types.
 */
#include "game/scripts/event_dispatcher.h"
#include "tests/support/test_world.h"

using namespace engine;

TEST(EventDispatcher, ChangedListenersCountFromTheNextDispatch) {
    TestWorld world;
    EventDispatcher& events = EventDispatcher::Instance();
    std::string heard;
    EventListener b([&](GameEventArg& argument) { heard += "b" + argument.GetArg<std::string>(1); });
    EventListener a = EventListener([](GameEventArg&) {});
    a = EventListener([&](GameEventArg&) {
        heard += "a";
        events.UnRegister(7, a);
        events.Register(7, b);
    });
    // Nothing has been registered for 7 yet, so this adds nothing to heard.
    events.Dispatch(7);
    events.GetEvent(7).SetArg(1, "!");
    // Each run of a removes one a and adds one b, but the running dispatch still goes through a,
    // b, a. Afterwards three b remain.
    for (auto& listener : {a, b, a}) events.Register(7, listener);
    events.Dispatch(7);
    EXPECT_EQ(heard, "ab!a");
    heard.clear();
    events.UnRegister(7, a);
    events.Dispatch(7); // the first dispatch removed both copies of a
    EXPECT_EQ(heard, "b!b!b!");
    heard.clear();
    EventListener c([&](GameEventArg&) { heard += "c"; }), d([&](GameEventArg&) { heard += "d"; });
    for (auto& listener : {c, d, c}) events.Register(8, listener);
    events.UnRegister(8, c); // removes the newest copy
    events.Dispatch(8);
    EXPECT_EQ(heard, "cd");
}

TEST(EventDispatcher, ArgumentsAreConvertedWhenRead) {
    GameEventArg argument;
    argument.SetArg(3, 5);
    // Setting index 3 grows the list to 4 entries.
    EXPECT_EQ(argument.mArgList.size(), 4u);
    for (Value five : {Value(5), Value(5.0f), Value("5")}) {
        argument.SetArg(0, five);
        EXPECT_EQ(argument.GetArgInt(0), 5);
        EXPECT_EQ(argument.GetArgUint(0), 5u);
        EXPECT_EQ(argument.GetArgFloat(0), 5);
    }
    argument.SetArg(1, "TRUE");
    EXPECT_TRUE(argument.GetArgBool(1));
    EXPECT_THROW(argument.GetArgInt(1), Error);
    EXPECT_EQ(argument.GetArgInt(2), 0); // was never set
    EXPECT_EQ(argument.GetArgInt(7), 0);
    EXPECT_FALSE(argument.GetArgBool(7));
    EXPECT_THROW(argument.SetArg(-1, 5), Error);
    argument.SetArg(0, -5);
    EXPECT_EQ(argument.GetArgInt(0), -5);
    EXPECT_THROW(argument.GetArgUint(0), Error);
}
