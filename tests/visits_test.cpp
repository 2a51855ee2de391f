#include "engine/core/files.h"
#include "engine/core/text.h"

#include <gtest/gtest.h>

using namespace engine;

namespace {
struct Visits : testing::TestWithParam<std::string> {
    std::filesystem::path folder = files::temporaryFolder("visit"), root = folder / "root";
    ~Visits() override { std::filesystem::remove_all(folder); }
    int run(const std::string& command) {
        int status = std::system((command + " > " + (folder / "said").string() + " 2>&1").c_str());
        return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    }
    std::string output() const { return files::readText(folder / "said"); }
    int play(const std::filesystem::path& visit, const std::string& options = "") {
        return run(BUILD_FOLDER "/varnholt --no-window --fast --content " + root.string() + " --data " +
                   (folder / "data").string() + " --visit " + visit.string() + options);
    }
    void playThrough(const std::string& visit, const std::string& options = "") { // expects that the visit passes
        files::write(folder / "some.json", std::string_view(visit));
        EXPECT_EQ(play(folder / "some.json", options), 0) << output();
    }
    void SetUp() override {
        // For ctest, the content is packed once for all visits.
        if (const char* packed = std::getenv("PACKED")) root = packed;
        else ASSERT_EQ(run(BUILD_FOLDER "/varnholt-pack " SOURCE_FOLDER "/content " + root.string()), 0) << output();
    }
};

std::vector<std::string> all() {
    std::vector<std::string> names;
    for (auto& file : files::list(SOURCE_FOLDER "/visits", ".json", false)) names.push_back(file.stem().string());
    return names;
}
}

// Plays each file in visits/ with the real program. The file lists what must have happened.
TEST_P(Visits, MeetTheirExpectations) {
    EXPECT_EQ(play(SOURCE_FOLDER "/visits/" + GetParam() + ".json"), 0) << output();
    for (const char* complaint : {"error: ", "exception: "})
        EXPECT_EQ(output().find(complaint), std::string::npos) << output();
}
INSTANTIATE_TEST_SUITE_P(All, Visits, testing::ValuesIn(all()), [](auto& test) { return test.param; });

using VisitFiles = Visits;
TEST_F(VisitFiles, FailuresNameTheExpectationAndTheReason) {
    struct {
        const char *expect, *says;
    } cases[] = {
        {R"~({"by": 1, "that": "there is a moon", "lua": "the('moon')"})~", "1.0 s: it is not so that there is a moon"},
        {R"~({"by": 13, "that": "there is a moon", "lua": "the('moon')"})~", "there is no moon"},
        {R"~({"by": 13, "that": "a pen lies here", "lua": "the('pen')"}, {"from": 13, "to": 14, "that": "the pen flies", "lua": "the('pen').position.y > 2"})~",
         "a pen lies here\n13.0 s: it is not so that the pen flies"},
    };
    for (auto& c : cases) {
        files::write(folder / "some.json", R"({"scene": "scenes/props", "seconds": 14, "marks": [], "expect": [)" +
                                               std::string(c.expect) + "]}");
        EXPECT_EQ(play(folder / "some.json"), 2);
        EXPECT_NE(output().find(c.says), std::string::npos) << output();
    }
    files::write(folder / "some.json", std::string_view(R"({"scene": "scenes/porps", "seconds": 14, "marks": []})"));
    EXPECT_EQ(play(folder / "some.json"), 1);
    EXPECT_NE(output().find("there is no scene scenes/porps"), std::string::npos) << output();
}

// At 15 frames a second the next patient takes longest to prepare, and a teleport meanwhile uncovers the view.
TEST_F(VisitFiles, ViewStaysCoveredUntilTheNextPatientIsReady) {
    playThrough(R"~({"scene": "scenes/clinic", "seconds": 16, "marks": [], "expect": [
        {"by": 13, "that": "the player sees the room", "lua": "app.room.next and not engine.Camera.main.object:Find('ScreenFader').active"},
        {"by": 13, "that": "the ball lies elsewhere", "lua": "(function() the('rubber_ball').position = engine.Vector3(2, 0.1, 0) return true end)()"},
        {"by": 13, "that": "the next patient is called", "lua": "(function() app.room.next:SetActive(true) app.room.next:Find('Call'):GetComponent('engine.Button'):Press() return true end)()"},
        {"by": 14.5, "that": "the player teleports meanwhile", "lua": "not engine.IsAlive(app.room.patient) and (engine.FindComponent(Hestan.PlayerTeleport):TeleportPlayer(engine.Vector3(0, 0, 0), engine.Quaternion.Euler(0, 0, 0)) or true)"},
        {"from": 13.5, "to": 15.5, "that": "the view opens only when the ball is in its place and the patient is dressed", "lua": "engine.Camera.main.object:Find('ScreenFader'):GetComponent('engine.CanvasGroup').alpha == 1 or the('rubber_ball').position.x < 1.5 and app.room.patient:FindDeep('outfit')"},
        {"by": 15.9, "that": "the player sees the room", "lua": "not engine.Camera.main.object:Find('ScreenFader').active"}
    ]})~",
                " --rate 15");
}

// At 15 frames a second, the mouse moves from the apple to the tweezers and clicks within one frame, but hands look for
// items only in every other frame. The dot must also stay off the player's own head while they run backwards.
TEST_F(VisitFiles, ClickTakesTheItemUnderTheDotInSlowFrames) {
    playThrough(R"~({"scene": "scenes/surgery", "seconds": 16, "expect": [
        {"by": 13.5, "that": "the hand has the tweezers", "lua": "held('tweezers')"},
        {"by": 14.9, "that": "the hand has the bottle", "lua": "held('bottle')"},
        {"from": 15.2, "to": 15.6, "that": "the dot is far away while the player runs backwards", "lua": "(require('gameplay.aim').spot - engine.Camera.main.object.position).length > 1"}
    ], "marks": [
        {"at": 0, "mouse": {"position": [640, 360], "buttons": []}},
        {"at": 12.5, "mouse": {"at": "apple"}},
        {"at": 12.99, "mouse": {"at": "apple"}},
        {"at": 13, "mouse": {"at": "tweezers", "buttons": ["Left"]}},
        {"at": 13.6, "mouse": {"at": "apple", "buttons": []}},
        {"at": 13.99, "mouse": {"at": "apple"}},
        {"at": 14, "mouse": {"at": "bottle", "buttons": ["Left"]}},
        {"at": 14.6, "mouse": {"at": "RagdollRoot/Bip001 Spine1"}},
        {"at": 15.1, "keys": ["LeftShift", "S"], "mouse": {"at": "RagdollRoot/Bip001 Spine1"}},
        {"at": 16, "mouse": {"at": "RagdollRoot/Bip001 Spine1"}}
    ]})~",
                " --rate 15");
}

// With the mouse, the right hand hangs in front of the trolley. The player can still take an item behind it, and the
// left hand puts an item on the trolley, not on the fingers, from which it would fall.
TEST_F(VisitFiles, OwnHandsDoNotBlockTheDot) {
    playThrough(R"~({"scene": "scenes/clinic", "seconds": 16.5, "expect": [
        {"by": 12, "that": "the oximeter is behind the right hand", "lua": "(function() the('oximeter').position = engine.Vector3(1.09, 0.85, 0.17) return true end)()"},
        {"by": 13.4, "that": "the hand has it", "lua": "held('oximeter')"},
        {"by": 14.9, "that": "the left hand has the eye mask", "lua": "held('eye_mask')"},
        {"from": 16.2, "to": 16.4, "that": "it lies on the trolley", "lua": "not held('eye_mask') and the('eye_mask').position.y > 0.8"}
    ], "marks": [
        {"at": 0, "mouse": {"position": [640, 360], "buttons": []}},
        {"at": 12.2, "mouse": {"at": "oximeter"}},
        {"at": 12.5, "keys": ["E"], "mouse": {"at": "oximeter"}},
        {"at": 13.5, "keys": [], "mouse": {"at": "oximeter"}},
        {"at": 13.8, "mouse": {"at": "eye_mask"}},
        {"at": 14, "keys": ["Q"], "mouse": {"at": "eye_mask"}},
        {"at": 14.9, "mouse": {"at": "eye_mask"}},
        {"at": 15.2, "mouse": {"at": "ice_lolly"}},
        {"at": 15.4, "keys": [], "mouse": {"at": "ice_lolly"}},
        {"at": 16.5, "mouse": {"at": "ice_lolly"}}
    ]})~");
}

// From close by, the dot lands between the cuff's dial and its edge, where it used to hit the arm.
TEST_F(VisitFiles, CuffIsTakenInsteadOfTheArmInIt) {
    playThrough(R"~({"scene": "scenes/clinic", "seconds": 13.9, "expect": [
        {"by": 12.5, "that": "the cuff is on the patient's arm, and the player is close by", "lua": "engine.Time.time > 12 and (function() the('b_00001_1/bpmonitor_node_l', Hestan.SnapZone):GrabGrabbable(the('blood_pressure_monitor', Hestan.Grabbable), true) app:put_player(engine.Vector3(0.43, 0, 0.24), engine.Quaternion.Euler(0, -20, 0)) return true end)()"},
        {"by": 13.8, "that": "the hand has the cuff's bulb", "lua": "held('blood_pressure_monitor')"}
    ], "marks": [
        {"at": 0, "mouse": {"position": [640, 360], "buttons": ["Right"]}},
        {"at": 12.6, "mouse": {"position": [640, 360]}},
        {"at": 13.1, "mouse": {"at": "blood_pressure_monitor"}},
        {"at": 13.3, "keys": ["E"], "mouse": {"at": "blood_pressure_monitor"}}
    ]})~");
}

// While the key is held, the needle stays in the patient and neither pushes nor pulls them off the stool. A syringe
// that is released as soon as the needle is out isn't thrown.
TEST_F(VisitFiles, InjectedPatientStaysSeated) {
    for (const char* place : {"Bip001 Spine1", "Bip001 L Foot"}) {
        playThrough(replaceAll(R"~({"scene": "scenes/surgery", "seconds": 27.3, "expect": [
            {"from": 14, "to": 23.1, "that": "the needle is in the patient, who stays seated", "lua": "the('syringe', PunctureController).IsPunctured and (the('RagdollRoot/Bip001 Pelvis').position - engine.Vector3(0, 0.62, 0.96)).length < 0.04"},
            {"from": 24, "to": 24.9, "that": "the hand has the syringe again, and the patient is still seated", "lua": "held('syringe') and not the('syringe', PunctureController).IsPunctured and the('RagdollRoot/Bip001 Head').position.y > 1.1"},
            {"from": 27, "to": 27.2, "that": "the syringe lies within the player's reach", "lua": "not held('syringe') and (the('syringe').position - engine.Camera.main.object.position).length < 2.5"}
        ], "marks": [
            {"at": 0, "mouse": {"position": [640, 360], "buttons": []}},
            {"at": 11.6, "mouse": {"at": "syringe"}},
            {"at": 11.8, "keys": ["E"], "mouse": {"at": "syringe"}},
            {"at": 13, "mouse": {"at": "PLACE"}},
            {"at": 13.2, "keys": ["E", "F"]},
            {"at": 23.2, "keys": ["E"]},
            {"at": 25.4, "keys": ["E", "F"]},
            {"at": 26.2, "keys": ["E"], "mouse": {"at": "PLACE"}},
            {"at": 26.3, "keys": [], "mouse": {"at": "PLACE", "offset": [-0.9, 1.1, 0]}}
        ]})~",
                               "PLACE", std::string("RagdollRoot/") + place));
    }
}

// The player turns round in front of the patient, or walks away from a needle in the leg, while the key is held.
TEST_F(VisitFiles, InjectedPatientStaysSeatedWhenThePlayerTurnsOrLeaves) {
    for (auto [place, walks, looks] :
         {std::tuple{"Bip001 Spine1", "", "PlayerStart"}, {"Bip001 L Foot", R"(, "S")", "stool"}}) {
        std::string visit = R"~({"scene": "scenes/surgery", "seconds": 18, "expect": [
            {"by": 15.3, "that": "the needle is in the patient", "lua": "the('syringe', PunctureController).IsPunctured"},
            {"from": 14.5, "to": 17.9, "that": "the patient stays on the stool", "lua": "(the('RagdollRoot/Bip001 Pelvis').position - the('stool').position).length < 0.75"},
            {"by": 17.9, "that": "the hand has the syringe again", "lua": "held('syringe') and not the('syringe', PunctureController).IsPunctured"}
        ], "marks": [
            {"at": 0, "mouse": {"position": [640, 360], "buttons": []}},
            {"at": 11.6, "mouse": {"position": [640, 360], "buttons": ["Right"]}},
            {"at": 12.2, "mouse": {"at": "syringe"}},
            {"at": 12.4, "keys": ["E"], "mouse": {"at": "syringe"}},
            {"at": 13.2, "keys": ["E", "W"], "mouse": {"at": "PLACE"}},
            {"at": 14.4, "keys": ["E"], "mouse": {"at": "PLACE"}},
            {"at": 14.8, "keys": ["E", "F"], "mouse": {"at": "PLACE"}},
            {"at": 15.2, "keys": ["E", "F"WALKS], "mouse": {"at": "PLACE"}},
            {"at": 16.7, "keys": ["E", "F"], "mouse": {"at": "LOOKS", "offset": [-1, 1, 0]}},
            {"at": 17.3, "keys": ["E"]}
        ]})~";
        visit = replaceAll(replaceAll(replaceAll(visit, "PLACE", std::string("RagdollRoot/") + place), "WALKS", walks),
                           "LOOKS", looks);
        playThrough(visit);
    }
}

// A patient who is pulled by a leg falls, but not one whose leg is only held.
TEST_F(VisitFiles, PullingALegMakesThePatientFall) {
    playThrough(R"~({"scene": "scenes/clinic", "seconds": 15, "expect": [
        {"from": 12.5, "to": 13.4, "that": "the hand has the patient's leg, and the patient stays up", "lua": "held('RagdollRoot/Bip001 L Calf') and app.room.company:stands()"},
        {"by": 14.8, "that": "the patient falls", "lua": "not app.room.company:stands()"}
    ], "marks": [
        {"at": 0, "mouse": {"position": [640, 360], "buttons": []}},
        {"at": 12, "mouse": {"at": "RagdollRoot/Bip001 L Foot"}},
        {"at": 12.3, "keys": ["E"], "mouse": {"at": "RagdollRoot/Bip001 L Foot"}},
        {"at": 13.5, "keys": ["E", "S"]}
    ]})~");
}

// A standing patient walks along when led by any part of the body, also close to a player whose hand hangs down.
TEST_F(VisitFiles, LedPatientWalksAlong) {
    for (auto [limb, place] : {std::pair{"Pelvis", "0.05, -0.12"}, {"L Forearm", "-0.12, -0.04"}}) {
        std::string visit = R"~({"scene": "scenes/patient", "seconds": 19, "expect": [
            {"by": 13, "that": "the hand holds the patient", "lua": "held('RagdollRoot/Bip001 LIMB')"},
            {"from": 13, "to": 18.9, "that": "the patient stands on the floor", "lua": "the('RagdollRoot/Bip001 L Foot').position.y < 0.35 and the('RagdollRoot/Bip001 Head').position.y > 1.2"},
            {"by": 18, "that": "the patient has come along", "lua": "app.room.figure.position.z < 0.95"},
            {"from": 18, "to": 18.9, "that": "the patient stands in front of the player, not inside", "lua": "(app.room.figure.position - the('PlayerController').position).length > 0.45"}
        ], "marks": [
            {"at": 0, "headset": {"position": [0, 1.6, 0], "rotation": [20, 0, 0]}, "leftController": {"position": [-0.3, 1, 0]}, "rightController": {"position": [0.3, 1, 0], "rotation": [0, 0, 0]}},
            {"at": 11.2, "rightController": {}},
            {"at": 11.9, "rightController": {"at": "RagdollRoot/Bip001 LIMB", "offset": [0, 0, -0.25], "rotation": [0, 0, 0]}},
            {"at": 12.3, "rightController": {"at": "RagdollRoot/Bip001 LIMB", "offset": [0, PLACE], "rotation": [0, 0, 0]}},
            {"at": 12.5, "rightController": {"grip": 1}},
            {"at": 13, "rightController": {}},
            {"at": 14, "rightController": {"position": [0.3, 1.2, 0]}},
            {"at": 17, "rightController": {"position": [0.3, 1, 0]}}
        ]})~";
        files::write(folder / "some.json", replaceAll(replaceAll(visit, "LIMB", limb), "PLACE", place));
        EXPECT_EQ(play(folder / "some.json"), 0) << limb << output();
    }
}

// An item that is released over the patient's arm must not get stuck at their side.
TEST_F(VisitFiles, ItemReleasedOverAnArmFallsToTheFloor) {
    playThrough(R"~({"scene": "scenes/fun", "seconds": 16, "expect": [
        {"by": 13.5, "that": "the hand has the water gun", "lua": "held('water_gun')"},
        {"by": 15.8, "that": "it lies on the floor", "lua": "the('water_gun').position.y < 0.2"}
    ], "marks": [
        {"at": 0, "mouse": {"position": [640, 360], "buttons": []}},
        {"at": 12, "mouse": {"at": "water_gun"}},
        {"at": 12.3, "keys": ["E"], "mouse": {"at": "water_gun"}},
        {"at": 13.2, "mouse": {"at": "RagdollRoot/Bip001 L UpperArm"}},
        {"at": 13.6, "keys": [], "mouse": {"at": "RagdollRoot/Bip001 L UpperArm"}}
    ]})~");
}

// The hand is still on its way to or from the patient when it releases the item.
TEST_F(VisitFiles, ItemReleasedWhileUsedOnAPatientIsNotThrown) {
    playThrough(R"~({"scene": "scenes/fun", "seconds": 15.5, "expect": [
        {"by": 13.5, "that": "the hand has the stickers", "lua": "held('sticker_roll')"},
        {"from": 15, "to": 15.4, "that": "the stickers have fallen down in front of the patient", "lua": "the('sticker_roll').position.y < 0.1 and (the('sticker_roll').position - engine.Vector3(0, 0, 0.9)).length < 0.7"}
    ], "marks": [
        {"at": 0, "mouse": {"position": [640, 360], "buttons": []}},
        {"at": 12, "mouse": {"at": "sticker_roll"}},
        {"at": 12.3, "keys": ["E"], "mouse": {"at": "sticker_roll"}},
        {"at": 13.2, "mouse": {"at": "RagdollRoot/Bip001 L UpperArm"}},
        {"at": 13.6, "keys": ["E", "F"], "mouse": {"at": "RagdollRoot/Bip001 L UpperArm"}},
        {"at": 13.9, "keys": [], "mouse": {"at": "RagdollRoot/Bip001 L UpperArm"}}
    ]})~");
}

// From close by, the patient blocks the idle hand, which hangs in the view, until the hand takes them.
TEST_F(VisitFiles, PatientCanBeTakenByTheChestFromCloseBy) {
    playThrough(R"~({"scene": "scenes/fun", "phone": [1080, 2340], "seconds": 17, "expect": [
        {"by": 15.5, "that": "the hand has the patient by the chest", "lua": "held('RagdollRoot/Bip001 Spine1')"},
        {"from": 15.5, "to": 16.9, "that": "the patient stays in place", "lua": "(the('RagdollRoot/Bip001 Head').position - engine.Vector3(0, 1.5, 1.2)).length < 0.15"}
    ], "marks": [
        {"at": 0, "touches": {}},
        {"at": 11.7, "touches": {"0": "Dot"}},
        {"at": 12.3, "touches": {"0": {"at": "RagdollRoot/Bip001 Head", "with": "CenterEyeAnchor"}}},
        {"at": 12.4, "touches": {}},
        {"at": 12.6, "touches": {"0": "Phone(Clone)/Joystick"}},
        {"at": 12.7, "touches": {"0": {"at": "Phone(Clone)/Joystick", "offset": [0, 150, 0]}}},
        {"at": 13.8, "touches": {"0": {"at": "Phone(Clone)/Joystick", "offset": [0, 150, 0]}}},
        {"at": 13.9, "touches": {}},
        {"at": 14, "touches": {"0": "Dot"}},
        {"at": 14.6, "touches": {"0": {"at": "RagdollRoot/Bip001 Spine1", "with": "CenterEyeAnchor", "offset": [0, 0.05, 0.13]}}},
        {"at": 15, "touches": {"0": {"at": "RagdollRoot/Bip001 Spine1", "with": "CenterEyeAnchor", "offset": [0, 0.05, 0.13]}}},
        {"at": 15.1, "touches": {}},
        {"at": 15.2, "touches": {"0": "Phone(Clone)/RightHand"}},
        {"at": 15.3, "touches": {}}
    ]})~");
}

// From close by, the idle hand in the view touches the patient's arm, but must still take the hammer.
TEST_F(VisitFiles, HandNearAPatientTakesTheItemUnderTheDot) {
    playThrough(R"~({"scene": "scenes/fun", "seconds": 16, "expect": [
        {"by": 15.8, "that": "the hand has the hammer", "lua": "held('reflex_hammer')"}
    ], "marks": [
        {"at": 0, "mouse": {"position": [640, 360], "buttons": []}},
        {"at": 11.8, "mouse": {"position": [640, 360], "buttons": ["Right"]}},
        {"at": 12.3, "mouse": {"at": "RagdollRoot/Bip001 Spine1"}},
        {"at": 12.4, "keys": ["W"], "mouse": {"at": "RagdollRoot/Bip001 Spine1"}},
        {"at": 13.5, "keys": [], "mouse": {"at": "RagdollRoot/Bip001 Spine1"}},
        {"at": 14.2, "mouse": {"at": "reflex_hammer"}},
        {"at": 14.6, "keys": ["E"], "mouse": {"at": "reflex_hammer"}}
    ]})~");
}

// The needle is pressed deep into the leg or the belly and slowly drawn out.
TEST_F(VisitFiles, PatientStaysSeatedWhenANeedleIsDrawnOut) {
    for (auto [turn, before, deep, out] :
         {std::tuple{"90, 0, 0", "-0.52, 0.85, 0.3", "-0.52, 0.5, 0.3", "-0.52, 1.05, 0.3"},
          {"0, 0, 0", "-0.62, 0.74, 0.2", "-0.62, 0.74, 0.55", "-0.62, 0.74, 0"}}) {
        std::string visit = R"~({"scene": "scenes/surgery", "seconds": 18.5, "expect": [
            {"from": 14, "to": 15.5, "that": "the needle is in the patient, who is still on the stool, neither in it nor behind it", "lua": "the('syringe', PunctureController).IsPunctured and (the('RagdollRoot/Bip001 Pelvis').position - the('stool').position).length < 0.64"},
            {"from": 17, "to": 18.4, "that": "the needle is out, and the patient is still seated", "lua": "held('syringe') and not the('syringe', PunctureController).IsPunctured and the('RagdollRoot/Bip001 Head').position.y > 1.1"}
        ], "marks": [
            {"at": 0, "headset": {"position": [0, 1.6, 0], "rotation": [20, 0, 0]}, "leftController": {"position": [-0.3, 1, 0]}, "rightController": {"position": [0.3, 1, 0], "rotation": [0, 0, 0]}},
            {"at": 11.2, "rightController": {}},
            {"at": 11.9, "rightController": {"at": "syringe"}},
            {"at": 12, "rightController": {"grip": 1}},
            {"at": 12.9, "rightController": {"at": "trolley", "with": "syringe/syringe_tip", "offset": [BEFORE], "rotation": [TURN]}},
            {"at": 13.7, "rightController": {"at": "trolley", "with": "syringe/syringe_tip", "offset": [DEEP], "rotation": [TURN]}},
            {"at": 15.5, "rightController": {}},
            {"at": 17, "rightController": {"at": "trolley", "with": "syringe/syringe_tip", "offset": [OUT], "rotation": [TURN]}}
        ]})~";
        visit = replaceAll(replaceAll(replaceAll(replaceAll(visit, "BEFORE", before), "DEEP", deep), "OUT", out),
                           "TURN", turn);
        playThrough(visit);
    }
}

TEST_F(VisitFiles, SwabComesOutWhenJerkedSideways) {
    playThrough(R"~({"scene": "scenes/surgery", "seconds": 16, "expect": [
        {"by": 14.6, "that": "the swab is in the nostril", "lua": "the('swab', NasalSwabController).wasInsert"},
        {"from": 15.5, "to": 15.9, "that": "the swab is out, and in the hand", "lua": "not the('swab', NasalSwabController).wasInsert and (the('swab').position - the('rightphysichand').position).length < 0.2"}
    ], "marks": [
        {"at": 0, "headset": {"position": [0, 1.6, 0], "rotation": [20, 0, 0]}, "leftController": {"position": [-0.3, 1, 0]}, "rightController": {"position": [0.3, 1, 0], "rotation": [0, 0, 0]}},
        {"at": 11.2, "rightController": {}},
        {"at": 11.9, "rightController": {"at": "swab"}},
        {"at": 12, "rightController": {"grip": 1}},
        {"at": 13.4, "rightController": {"at": "nostril_l", "with": "swab/swab_tip", "offset": [0, -0.08, -0.06], "rotation": [-50, 0, 0]}},
        {"at": 14, "rightController": {"at": "nostril_l", "with": "swab/swab_tip", "rotation": [-50, 0, 0]}},
        {"at": 14.7, "rightController": {}},
        {"at": 14.85, "rightController": {"position": [0.2, 1.3, -0.1]}}
    ]})~");
}

// A bottle on a syringe passes through the patient together with the needle, and an apple on the needle passes through
// the hand. Afterwards both must collide again.
TEST_F(VisitFiles, ItemsFromASyringeCollideAgain) {
    for (
        auto [expect, marks] :
        {std::tuple{
             R"~({"by": 12.6, "that": "the syringe gets the bottle", "lua": "held('syringe') and (the('syringe/Seat', Hestan.SnapZone):GrabGrabbable(the('bottle', Hestan.Grabbable), true) or true)"},
            {"by": 14.2, "that": "the needle is in the patient's leg, and the bottle still on the syringe", "lua": "the('syringe', PunctureController).IsPunctured and the('syringe/Seat', Hestan.SnapZone).HeldItem"},
            {"from": 16, "to": 16.4, "that": "the patient collides with the bottle", "lua": "not the('syringe', PunctureController).IsPunctured and not the('bottle', engine.Collider):Ignores(the('RagdollRoot/Bip001 L Thigh', engine.Collider))"})~",
             R"~({"at": 12.9, "rightController": {"at": "trolley", "with": "syringe/syringe_tip", "offset": [-0.52, 0.85, 0.3], "rotation": [90, 0, 0]}},
            {"at": 13.7, "rightController": {"at": "trolley", "with": "syringe/syringe_tip", "offset": [-0.52, 0.5, 0.3], "rotation": [90, 0, 0]}},
            {"at": 14.3, "rightController": {"secondaryButton": true}},
            {"at": 14.6, "rightController": {"secondaryButton": false}},
            {"at": 15.5, "rightController": {"position": [0.2, 1.2, 0]}})~"},
         {
             R"~({"by": 14.9, "that": "the apple hangs on the needle", "lua": "the('apple', Hestan.Grabbable).attachToGrabbable and held('syringe')"},
            {"from": 16, "to": 16.4, "that": "the apple collides with the hand that has released both", "lua": "not held('syringe') and not the('rightphysichand/Bip001 R Finger42', engine.Collider):Ignores(the('apple', engine.Collider))"})~",
             R"~({"at": 13.2, "rightController": {"at": "apple", "with": "syringe/syringe_tip", "offset": [0, 0.12, 0], "rotation": [90, 0, 0]}},
            {"at": 13.9, "rightController": {"at": "apple", "with": "syringe/syringe_tip", "offset": [0, 0.03, 0], "rotation": [90, 0, 0]}},
            {"at": 15, "rightController": {"grip": 0}})~"}}) {
        std::string visit = R"~({"scene": "scenes/surgery", "seconds": 16.5, "expect": [EXPECT], "marks": [
            {"at": 0, "headset": {"position": [0, 1.6, 0], "rotation": [20, 0, 0]}, "leftController": {"position": [-0.3, 1, 0]}, "rightController": {"position": [0.3, 1, 0], "rotation": [0, 0, 0]}},
            {"at": 11.2, "rightController": {}},
            {"at": 11.9, "rightController": {"at": "syringe"}},
            {"at": 12, "rightController": {"grip": 1}},
            MARKS
        ]})~";
        playThrough(replaceAll(replaceAll(visit, "EXPECT", expect), "MARKS", marks));
    }
}

// A real hand feels no resistance and moves on into the patient.
TEST_F(VisitFiles, BottlePressedOnAPatientLiesStill) {
    playThrough(R"~({"scene": "scenes/surgery", "seconds": 16, "expect": [
        {"from": 14.5, "to": 15.9, "that": "the bottle lies still on the patient's chest", "lua": "held('bottle') and the('bottle').position.z < 0.9 and the('bottle', engine.Body).angularVelocity.length < 4"}
    ], "marks": [
        {"at": 0, "headset": {"position": [0, 1.6, 0], "rotation": [20, 0, 0]}, "leftController": {"position": [-0.3, 1, 0]}, "rightController": {"position": [0.3, 1, 0], "rotation": [0, 0, 0]}},
        {"at": 11.2, "rightController": {}},
        {"at": 11.6, "rightController": {"at": "bottle", "offset": [0, 0.14, 0]}},
        {"at": 12, "rightController": {"at": "bottle"}},
        {"at": 12.2, "rightController": {"grip": 1}},
        {"at": 12.9, "rightController": {"at": "trolley", "with": "bottle", "offset": [-0.57, 0.98, 0.15], "rotation": [0, 0, 0]}},
        {"at": 13.7, "rightController": {"at": "trolley", "with": "bottle", "offset": [-0.57, 0.98, 0.5], "rotation": [0, 0, 0]}}
    ]})~");
}

// The hammer arrives quickly, but must not swing around its target.
TEST_F(VisitFiles, HammerHeldToAnArmWithAKeyLiesStill) {
    playThrough(R"~({"scene": "scenes/fun", "seconds": 18, "expect": [
        {"by": 13.2, "that": "the hand has the hammer", "lua": "held('reflex_hammer')"},
        {"from": 15, "to": 17.9, "that": "the hammer lies still on the patient's arm", "lua": "the('reflex_hammer', engine.Body).velocity.length < 0.3 and (the('reflex_hammer').position - the('RagdollRoot/Bip001 L UpperArm').position).length < 0.3"}
    ], "marks": [
        {"at": 0, "mouse": {"position": [640, 360], "buttons": []}},
        {"at": 12, "mouse": {"at": "reflex_hammer"}},
        {"at": 12.3, "keys": ["E"], "mouse": {"at": "reflex_hammer"}},
        {"at": 13.2, "mouse": {"at": "RagdollRoot/Bip001 L UpperArm", "offset": [0.05, -0.1, -0.02]}},
        {"at": 13.6, "keys": ["E", "F"]}
    ]})~");
}

// A thin item would otherwise rock from edge to edge.
TEST_F(VisitFiles, SwabPressedOnAThighLiesStill) {
    playThrough(R"~({"scene": "scenes/surgery", "seconds": 16.4, "expect": [
        {"from": 15.2, "to": 16.3, "that": "the swab lies still on the patient's thigh", "lua": "held('swab') and the('swab', engine.Body).angularVelocity.length < 0.5"}
    ], "marks": [
        {"at": 0, "headset": {"position": [0, 1.6, 0], "rotation": [20, 0, 0]}, "leftController": {"position": [-0.3, 1, 0]}, "rightController": {"position": [0.3, 1.35, 0.1], "rotation": [0, 0, 0]}},
        {"at": 11.3, "headset": {}, "rightController": {}},
        {"at": 11.7, "headset": {"at": "swab", "from": [0, 0.5, -0.4]}, "rightController": {"at": "swab", "offset": [0, 0.4, 0]}},
        {"at": 12.15, "rightController": {"at": "swab"}},
        {"at": 12.4, "rightController": {"grip": 1}},
        {"at": 12.7, "rightController": {"at": "swab", "offset": [0, 0.3, 0]}},
        {"at": 13.6, "headset": {"at": "RagdollRoot/Bip001 L Thigh", "from": [-0.25, 0.45, -0.5]}, "rightController": {"at": "RagdollRoot/Bip001 L Thigh", "with": "swab/swab_tip", "offset": [0, 0.23, -0.2], "rotation": [90, 0, 0]}},
        {"at": 14.1, "headset": {}, "rightController": {"at": "RagdollRoot/Bip001 L Thigh", "with": "swab/swab_tip", "offset": [0, -0.07, -0.2], "rotation": [90, 0, 0]}}
    ]})~");
}

// A hand that has pressed an item deep into the patient is inside the patient when it releases the item.
TEST_F(VisitFiles, HandReturnsAfterReleasingAnItemInAPatient) {
    playThrough(R"~({"scene": "scenes/patient", "seconds": 17, "expect": [
        {"by": 14.5, "that": "the hand has the hammer at the patient's chest", "lua": "held('reflex_hammer') and the('rightphysichand').position.z > 1"},
        {"from": 16.7, "to": 16.9, "that": "the hand is back at the player", "lua": "not held('reflex_hammer') and the('rightphysichand').position.z < 0.4"}
    ], "marks": [
        {"at": 0, "headset": {"position": [0, 1.6, 0], "rotation": [20, 0, 0]}, "leftController": {"position": [-0.3, 1, 0]}, "rightController": {"position": [0.3, 1, 0], "rotation": [0, 0, 0]}},
        {"at": 11.2, "rightController": {}},
        {"at": 11.7, "rightController": {"at": "reflex_hammer", "offset": [0, 0.14, 0]}},
        {"at": 12.1, "rightController": {"at": "reflex_hammer"}},
        {"at": 12.3, "rightController": {"grip": 1}},
        {"at": 12.7, "rightController": {"position": [0.1, 1.35, 0.2]}},
        {"at": 13.6, "rightController": {"at": "RagdollRoot/Bip001 Spine1", "with": "reflex_hammer/Contact", "offset": [0, 0.05, -0.28], "rotation": [0, 0, 0]}},
        {"at": 14.1, "rightController": {"at": "RagdollRoot/Bip001 Spine1", "with": "reflex_hammer/Contact", "offset": [0, 0.05, 0.02], "rotation": [0, 0, 0]}},
        {"at": 14.7, "rightController": {"grip": 0}},
        {"at": 16, "rightController": {}},
        {"at": 16.4, "rightController": {"position": [0.3, 1, 0]}}
    ]})~");
}

// On a phone, the hand moves to the patient's head by itself and returns with the mask.
TEST_F(VisitFiles, ItemTakenOffAPatientStaysInTheHand) {
    playThrough(R"~({"scene": "scenes/clinic", "phone": [1080, 2340], "seconds": 17.5, "expect": [
        {"from": 12, "to": 12.01, "that": "the patient wears the mask", "lua": "(function() the('b_00001_1/glasses_virtual', Hestan.SnapZone):GrabGrabbable(the('eye_mask', Hestan.Grabbable), true) return the('eye_mask', Hestan.Grabbable).attachToGrabbable end)()"},
        {"by": 15, "that": "the hand has the mask", "lua": "held('eye_mask')"},
        {"from": 17, "to": 17.2, "that": "the mask is in the hand", "lua": "held('eye_mask') and (the('eye_mask').position - the('rightphysichand').position).length < 0.3"}
    ], "marks": [
        {"at": 0, "touches": {}},
        {"at": 12.3, "touches": {"0": "Dot"}},
        {"at": 13.1, "touches": {"0": {"at": "eye_mask", "with": "CenterEyeAnchor"}}},
        {"at": 13.5, "touches": {"0": {"at": "eye_mask", "with": "CenterEyeAnchor"}}},
        {"at": 13.6, "touches": {}},
        {"at": 13.9, "touches": {"0": "Phone(Clone)/RightHand"}},
        {"at": 14, "touches": {}},
        {"at": 15.2, "touches": {"0": "Dot"}},
        {"at": 16, "touches": {"0": {"at": "trolley", "with": "CenterEyeAnchor"}}},
        {"at": 16.4, "touches": {"0": {"at": "trolley", "with": "CenterEyeAnchor"}}},
        {"at": 16.5, "touches": {}}
    ]})~");
}

// A failure outside all scripts destroys the world while a room is still open. The room must not log errors about that.
TEST_F(VisitFiles, RoomsEndWithoutErrorsWhenTheGameFails) {
    for (const char* name : {"patient", "touch_buttons"}) {
        files::write(folder / "some.json",
                     R"({"seconds": 13, "pictures": [12], "marks": [], "scene": "scenes/)" + std::string(name) + "\"}");
        EXPECT_EQ(play(folder / "some.json", " --picture /dev/null/no.png"), 1);
        EXPECT_EQ(output().find("leave: "), std::string::npos) << output();
    }
}
