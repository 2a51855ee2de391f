/*
 * Ties the record structs to the tables of the save file. Each description names a table, its key
 * and the column of each field, and `makeTables` hands these classes to the database one after
 * another. A new record therefore needs both a description and an entry in that list. The table
 * and column names are stored in existing files, so renaming one here would separate the record
 * from its saved data.
 */
#include "game/save/records.h"

using namespace engine;

namespace dao {

void makeTables(Database& database) {
    for (auto* type : {&classOf<MainPlayer>(), &classOf<TaskStatistic>(), &classOf<SignEvent>(), &classOf<UnlockItem>(),
                       &classOf<CabinetGridDayLimit>(), &classOf<NpcAttachItem>(), &classOf<AchievementType>(),
                       &classOf<AchievementList>()})
        database.createTable(*type);
}

// Without `automatic`, the code that stores a record chooses the id itself. Storing the same id
// again then concerns the existing row, and needs an update or `InsertOrReplace` rather than a
// plain insert.
static void key(Field& field, const char* column, bool automatic = false) {
    field.column = column;
    field.isKey = true;
    field.isAutomatic = automatic;
}

}

using namespace dao;
// The string in `field` is the name in the program, and `column` is the name in the file. Columns
// are spelled out in full, as in `cabinet_tab_owned_1` for `CabinetTabOwned1`.
DESCRIBE(dao::MainPlayer, Record) {
    target.table = "main_player";
    constructor<>();
    key(field<&Self::Id>("Id"), "id", true);
    field<&Self::Coin>("Coin").column = "coin";
    field<&Self::Reputation>("Reputation").column = "reputation";
    field<&Self::LastLoginAt>("LastLoginAt").column = "last_login_at";
    field<&Self::FinishPosHint>("FinishPosHint").column = "finish_pos_hint";
    field<&Self::IsVip>("IsVip").column = "is_vip";
    field<&Self::DonateCount>("DonateCount").column = "donate_count";
    field<&Self::PenaltyCount>("PenaltyCount").column = "penalty_count";
    field<&Self::DiscordReward>("DiscordReward").column = "discord_reward";
    field<&Self::CabinetTabOwned1>("CabinetTabOwned1").column = "cabinet_tab_owned_1";
    field<&Self::CabinetTabOwned2>("CabinetTabOwned2").column = "cabinet_tab_owned_2";
}

DESCRIBE(dao::TaskStatistic, Record) {
    target.table = "task_statistic";
    constructor<>();
    key(field<&Self::Id>("Id"), "id");
    field<&Self::Progress>("Progress").column = "progress";
}

DESCRIBE(dao::SignEvent, Record) {
    target.table = "sign_event";
    constructor<>();
    key(field<&Self::Id>("Id"), "id");
    field<&Self::Coin>("Coin").column = "coin";
    field<&Self::IsPenalty>("IsPenalty").column = "is_penalty";
    field<&Self::NpcType>("NpcType").column = "npc_type";
    field<&Self::IsDead>("IsDead").column = "is_dead";
    field<&Self::WaitPatientCount>("WaitPatientCount").column = "wait_patient_count";
    field<&Self::Finish>("Finish").column = "finish";
}

// The item's own id is the key, so there is one row for an item at most.
DESCRIBE(dao::UnlockItem, Record) {
    target.table = "unlock_item";
    constructor<>();
    key(field<&Self::ItemId>("ItemId"), "item_id");
    field<&Self::Unlock>("Unlock").column = "unlock";
}

DESCRIBE(dao::CabinetGridDayLimit, Record) {
    target.table = "cabinet_grid_day_limit";
    constructor<>();
    key(field<&Self::Id>("Id"), "id");
    field<&Self::DayLimit>("DayLimit").column = "day_limit";
}

DESCRIBE(dao::AchievementType, Record) {
    target.table = "achievement_type";
    constructor<>();
    key(field<&Self::Id>("Id"), "id");
    field<&Self::Value>("Value").column = "value";
    field<&Self::CreateAt>("CreateAt").column = "create_at";
    field<&Self::UpdateAt>("UpdateAt").column = "update_at";
}

// `type_id` is a plain column; nothing here ties it to a row of `achievement_type`.
DESCRIBE(dao::AchievementList, Record) {
    target.table = "achievement_list";
    constructor<>();
    key(field<&Self::Id>("Id"), "id");
    field<&Self::TypeId>("TypeId").column = "type_id";
    field<&Self::CreateAt>("CreateAt").column = "create_at";
    field<&Self::IsCheck>("IsCheck").column = "is_check";
}

// The key is automatic and separate from `item_id`, so the same item can be in the list more than
// once.
DESCRIBE(dao::NpcAttachItem, Record) {
    target.table = "npc_attach_item";
    constructor<>();
    key(field<&Self::Id>("Id"), "id", true);
    field<&Self::ItemId>("ItemId").column = "item_id";
}
