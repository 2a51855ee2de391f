#include "engine/core/files.h"
#include "engine/script/vm.h"
#include "game/save/data_manager.h"

#include <benchmark/benchmark.h>
#include <sqlite3.h>

// The save API compared with the bare SQLite library, with the same statements and the same durability.
using namespace engine;

static constexpr int records = 2000;
static const char* upsert =
    "\r\ninsert into task_statistic (id, progress) \r\nvalues (?, ?) \r\non CONFLICT(id) do update set "
    "\r\n    progress = excluded.progress;\r\n";

static void save_bare(benchmark::State& state) {
    auto folder = files::temporaryFolder("bench");
    sqlite3* file = nullptr;
    sqlite3_open((folder / "game.db").c_str(), &file);
    sqlite3_exec(file, "create table task_statistic (id integer primary key not null, progress integer)", nullptr,
                 nullptr, nullptr);
    sqlite3_stmt *store = nullptr, *read = nullptr;
    sqlite3_prepare_v2(file, upsert, -1, &store, nullptr);
    sqlite3_prepare_v2(file, "select * from task_statistic", -1, &read, nullptr);
    for (auto _ : state) {
        for (int i = 0; i < records; ++i) {
            sqlite3_bind_int(store, 1, i % 40);
            sqlite3_bind_int(store, 2, i);
            sqlite3_step(store);
            sqlite3_reset(store);
            while (sqlite3_step(read) == SQLITE_ROW) benchmark::DoNotOptimize(sqlite3_column_int(read, 1));
            sqlite3_reset(read);
        }
    }
    sqlite3_finalize(store);
    sqlite3_finalize(read);
    sqlite3_close(file);
    std::filesystem::remove_all(folder);
}
BENCHMARK(save_bare)->Unit(benchmark::kMillisecond)->UseRealTime();

static void save_ours(benchmark::State& state) {
    World world;
    world.dataFolder = files::temporaryFolder("bench");
    DataManager::GetTaskStatisticDataAsync([](auto) {}).wait();
    for (auto _ : state) {
        DataManager::Done last;
        for (int i = 0; i < records; ++i) {
            DataManager::SaveTaskStatisticDataAsync(dao::TaskStatistic{i % 40, i});
            last = DataManager::GetTaskStatisticDataAsync([](auto rows) { benchmark::DoNotOptimize(rows.size()); });
        }
        last.wait();
    }
    std::filesystem::remove_all(world.dataFolder);
}
BENCHMARK(save_ours)->Unit(benchmark::kMillisecond)->UseRealTime();

// Main-thread time of one save call from a script.
static void save_scriptCall(benchmark::State& state) {
    World world;
    world.dataFolder = files::temporaryFolder("bench");
    Vm vm;
    auto call =
        vm.compile("r = r or dao.TaskStatistic() r.Progress = 5 DataManager.SaveTaskStatisticDataAsync(r)", "save");
    for (auto _ : state) call->call();
    AwaitableSqlConnMgr::instance().Dispose();
    mainThread().drain();
    std::filesystem::remove_all(world.dataFolder);
}
BENCHMARK(save_scriptCall)->Iterations(3000);

// Time to update one achievement, and to read all of them, in a database that holds thousands.
static void save_largeDatabase(benchmark::State& state) {
    theLog().filter = LogLevel::Error;
    World world;
    world.dataFolder = files::temporaryFolder("bench");
    DataManager::Done last;
    for (int i = 0; i < state.range(0); ++i)
        last = DataManager::InsertAchievementListAsync(dao::AchievementList{i + 1});
    last.wait();
    auto meanMilliseconds = [&](auto call) {
        constexpr int times = 20;
        double start = world.realTime();
        for (int i = 0; i < times; ++i) call().wait();
        return (world.realTime() - start) * 1000 / times;
    };
    for (auto _ : state) {
        state.counters["ms to update"] = meanMilliseconds([] { return DataManager::CheckAchievementAsync(1); });
        state.counters["ms to read"] = meanMilliseconds([] {
            return DataManager::GetAchievementListAsync([](auto rows) { benchmark::DoNotOptimize(rows.size()); });
        });
    }
    std::filesystem::remove_all(world.dataFolder);
}
BENCHMARK(save_largeDatabase)
    ->Arg(1000)
    ->Arg(4000)
    ->Arg(16000)
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
