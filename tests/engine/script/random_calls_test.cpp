/*
 * Calls the described methods and sets the described fields of the engine's classes through Lua,
 * with arguments drawn from a pool of ordinary and extreme values. The test starts
 * `makeRandomCalls` as a child process in a temporary folder and passes if it exits with 0. Each
 * call is noted through file descriptor 3 before it runs, so the parent can name the last one
 * after a crash.
 */
#include "engine/script/vm.h"
#include "tests/support/program.h"
#include "tests/support/test_world.h"

#include <fcntl.h>
#include <sched.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>

using namespace engine;

static std::vector<Value> possibleArguments(World& world, Vm& vm) {
    std::vector<Value> values = {Value(),
                                 Value(true),
                                 Value(false),
                                 Value(0),
                                 Value(-1),
                                 Value(1),
                                 Value(7),
                                 Value(INT64_MAX),
                                 Value(INT32_MAX),
                                 Value(INT32_MIN),
                                 Value(0.5),
                                 Value(-1e30),
                                 Value(NAN),
                                 Value(INFINITY),
                                 Value(""),
                                 Value("Boot/UIRoot"),
                                 Value("../../etc"),
                                 Value(std::string(3000, 'x')),
                                 Value("\xff\xfe"),
                                 Value(Vector3(1, 2, 3)),
                                 Value(Vector3(NAN)),
                                 Value(Quaternion(0, 0, 0, 0)),
                                 Value(Color{1, 0, 0, 1}),
                                 Value(classOf<Component>())};
    // Tables and functions belong to `vm`, so the calls must run in it too.
    values.push_back(vm.run("return {1, 2, x = 3}"));
    values.push_back(vm.run("return function(...) return ... end"));
    values.push_back(vm.run("return function() error('no') end"));
    for (SceneObject* root : world.roots()) values.push_back(Value(root));
    return values;
}

// Calls all described operations and fields with random arguments. Runs in its own process, because some operations
// delete folders or quit the game.
static int makeRandomCalls(const std::vector<std::string>& arguments) {
    uint64_t seed = std::stoull(arguments.at(0));
    int rounds = std::stoi(arguments.at(1));
    TestWorld world;
    theLog().setHandler(nullptr);
    Random random(seed);
    Vm vm;
    std::vector<std::pair<const Class*, Value>> subjects;
    for (const Class* type : Class::all()) {
        // Stays empty for a class that fits none of the branches; its members are then called on
        // the class itself.
        Value subject;
        guarded(type->name, [&] {
            if (type->isComponent && type->create) subject = Value(world.create(type->name).add(*type));
            else if (type == &classOf<SceneObject>()) subject = Value(world.create("Subject"));
            else if (type->isRecord && type->makeRecord) subject = placeOf(*type->recordType, type->makeRecord());
            else if (type->create && type->isA(classOf<Asset>())) subject = Value(type->create());
        });
        subjects.emplace_back(type, subject);
    }
    // Built after the subjects, so that the roots include the objects that carry the components.
    std::vector<Value> values = possibleArguments(world, vm);
    for (auto& [type, subject] : subjects)
        if (subject) values.push_back(subject);
    // A negative n writes a field and reads it back; otherwise n is the number of arguments
    // besides the subject, from 0 to 4.
    auto call = vm.compile(R"(local subject, name, n, a, b, c, d = ...
        if n < 0 then subject[name] = a return subject[name] end
        if n == 0 then return subject[name](subject) end
        if n == 1 then return subject[name](subject, a) end
        if n == 2 then return subject[name](subject, a, b) end
        if n == 3 then return subject[name](subject, a, b, c) end
        return subject[name](subject, a, b, c, d))",
                           "random");

    // The upper bound isn't included, or the last index would be past the end. For the same reason
    // `range(0, 5)` below gives at most 4.
    auto any = [&]() -> const Value& { return values[size_t(random.range(0, int(values.size())))]; };
    size_t made = 0;
    for (int round = 0; round < rounds; ++round) {
        for (auto& [type, subject] : subjects) {
            std::vector<std::pair<const std::string*, bool>> members;
            for (auto& method : type->methods) members.emplace_back(&method->name, false);
            for (auto& field : type->fields) members.emplace_back(&field->name, true);
            for (auto& [name, isField] : members) {
                Value self = subject ? subject : Value(*type);
                // Records the call in a file, so that the test can report it after a crash.
                std::string note = type->name + "." + *name + "\n";
                (void)!::pwrite(3, note.data(), note.size(), 0);
                (void)!::ftruncate(3, off_t(note.size()));
                try {
                    call->call(self, *name, isField ? -1 : random.range(0, 5), any(), any(), any(), any());
                } catch (const std::exception&) { // errors that a script can catch are fine
                }
                ++made;
            }
        }
        world.lines.clear();
        vm.tick();
        // Lets the world act on what the calls of this round have changed, such as objects marked
        // for destruction.
        world.frames(1);
    }
    std::printf("%zu calls\n", made);
    // `_exit` doesn't write out buffered output, so this has to come first.
    std::fflush(stdout);
    ::_exit(0); // threads that some call started may still run
}

static TestProgram randomCalls("random-calls", makeRandomCalls);

TEST(Scripts, RandomCallsNeverCrashTheGame) {
    auto folder = files::temporaryFolder("varnholt-calls");
    // The child may run as another user and has to write here.
    std::filesystem::permissions(folder, std::filesystem::perms::all);
    pid_t child = startProgram("random-calls", {"1", "12"}, nullptr, [&] {
        // Without the folder the child must not go on, because some calls delete folders.
        if (::chdir(folder.c_str())) ::_exit(9);
        ::setenv("HOME", folder.c_str(), 1);
        ::setenv("TMPDIR", folder.c_str(), 1);
        // Opened before privileges are dropped and moved to the number that `makeRandomCalls`
        // uses. Writing at offset 0 and cutting the file to the length of the note keeps just the
        // latest call, without the end of a longer one.
        int last = ::open("last-call", O_RDWR | O_CREAT, 0666);
        ::dup2(last, 3);
        // The order matters: a new network namespace and a change of group need the rights that
        // `setuid` gives up.
        if (::getuid() == 0) { // drop network access, then privileges
            (void)!::unshare(CLONE_NEWNET);
            if (::setgid(65534) || ::setuid(65534)) ::_exit(9);
        }
        ::alarm(240);
    });
    int status = 0;
    ::waitpid(child, &status, 0);
    // A crash or the alarm after 240 seconds ends the child by a signal, which makes WIFEXITED
    // false.
    EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) == 0)
        << "status " << status << " in " << files::tryReadText(folder / "last-call").value_or("");
    std::filesystem::remove_all(folder);
}
