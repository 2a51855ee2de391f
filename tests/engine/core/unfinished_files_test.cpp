/*
 * Kills a child process in the middle of a write and checks that the cleanup removes its remnant
 * but spares a file with a similar ending.
 */
#include "engine/core/files.h"
#include "engine/core/unfinished_files.h"
#include "tests/support/test_world.h"

#include <sys/resource.h>

#include <csignal>

using namespace engine;

TEST(UnfinishedFiles, OfAKilledProgramAreRemoved) {
    auto folder = files::temporaryFolder("files");
    files::write(folder / "saved/old.new", std::string_view("the player's own file"));
    // EXPECT_EXIT runs this in a child process, so the limits do not reach the test program.
    auto writeTooMuch = [&] {
        std::signal(SIGXFSZ, SIG_DFL);
        rlimit core{0, 0}, size{1000, 1000};
        ::setrlimit(RLIMIT_CORE, &core);
        ::setrlimit(RLIMIT_FSIZE, &size); // the system kills the program while it writes
        files::write(folder / "saved/settings.json", std::string(2000, 'x'));
    };
    EXPECT_EXIT(writeTooMuch(), testing::KilledBySignal(SIGXFSZ), "");
    // The player's file and the remnant.
    ASSERT_EQ(files::list(folder).size(), 2u);
    files::removeUnfinished(folder);
    EXPECT_EQ(files::list(folder), std::vector{folder / "saved/old.new"});
    std::filesystem::remove_all(folder);
}
