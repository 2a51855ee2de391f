/*
 * Runs the helper functions of GameUtility against a small test world: physics, files, settings,
 * scene objects, colours, materials and splines. The tests call the helpers from C++, from Lua
 * scripts in a Vm, or both, and then look at the world, the disk or the log. File paths start in
 * the world's data folder, which the C++ checks and the scripts share. Hotfixes made by a script
 * also change what later C++ calls do, so the test that makes them has to clear them.
 */
#include "engine/graphics/material.h"
#include "engine/script/vm.h"
#include "game/scripts/game_utility.h"
#include "tests/support/test_world.h"

using namespace engine;

TEST(GameUtility, AToolCanIgnoreCollisionsWithALimb) {
    TestWorld world;
    SceneObject &limb = world.create("Limb"), &finger = world.create("Finger", &limb), &tool = world.create("Oximeter");
    finger.add<BoxCollider>();
    limb.add<BoxCollider>().setTrigger(true);
    // Drops the tool from 1.5 for one second and returns its final height. About 1 means that it
    // landed on a box, while a free fall ends near -3.4. The velocity is reset because the speed
    // of the previous fall would otherwise carry over. The body has to be added before the first
    // call.
    auto fall = [&] {
        tool.setPosition({0, 1.5f, 0});
        tool.get<Body>()->setVelocity(Vector3(0));
        world.run(1);
        return tool.position().y;
    };
    tool.add<Body>();
    tool.add<BoxCollider>();
    // Only the finger's box can hold the tool, because the limb's own collider is a trigger.
    EXPECT_NEAR(fall(), 1, 0.02f);
    // The call names the limb, but it must reach the collider of its child for the tool to fall
    // through.
    GameUtility::IgnoreCollision(tool, limb, true);
    EXPECT_LT(fall(), -1);
    EXPECT_FALSE(tool.get<Collider>()->ignores(*limb.get<Collider>())); // triggers still detect the tool
    finger.setActive(false);                                            // inactive colliders are found, too
    GameUtility::IgnoreCollision(tool, limb, false);
    finger.setActive(true);
    EXPECT_NEAR(fall(), 1, 0.02f);

    GameUtility::IgnoreCollision2(tool, limb, true, false); // includes pairs with one trigger
    EXPECT_TRUE(tool.get<Collider>()->ignores(*limb.get<Collider>()));
    // The tool lands again, so this call has left the finger's collider alone.
    EXPECT_NEAR(fall(), 1, 0.02f);
}

TEST(GameUtility, PhysicsPausedTwiceContinuesAfterOneResume) {
    TestWorld world;
    SceneObject& ball = world.create("Ball");
    ball.add<Body>();
    ball.add<SphereCollider>();
    GameUtility::PausePhysics(true);
    // Pausing is a switch and not a counter: one resume below ends both pauses.
    GameUtility::PausePhysics(true);
    world.run(1);
    EXPECT_GT(ball.position().y, -0.001f);
    GameUtility::PausePhysics(false);
    world.run(1);
    // One second of free fall from 0 covers about 4.9, which leaves some margin.
    EXPECT_LT(ball.position().y, -4);
}

TEST(GameUtility, FilesAreWrittenReadAndDeleted) {
    TestWorld world;
    std::string folder = world.dataFolder.string() + "/saved", file = folder + "/deep/Note.LUA",
                other = folder + "/other.txt";
    // Neither "saved" nor "deep" exists yet, so the write has to create both folders. The text
    // starts with a UTF-8 byte order mark and mixes two kinds of line ends for the checks below.
    EXPECT_TRUE(GameUtility::SafeWriteAllText(file, "\xEF\xBB\xBFone\r\ntwo\n"));
    // An ordinary user can't open a file without permissions, so the reads below succeed only if
    // the helper restores access first.
    std::filesystem::permissions(file, std::filesystem::perms::none);
    // Reading as text drops the byte order mark but keeps the line ends. Reading as lines splits
    // at both kinds and adds no empty line after the last one.
    EXPECT_EQ(GameUtility::SafeReadAllText(file), "one\r\ntwo\n");
    EXPECT_EQ(GameUtility::SafeReadAllLines(file), std::vector<std::string>({"one", "two"}));
    // The hash covers the bytes on disk, including the mark that reading as text drops.
    EXPECT_EQ(GameUtility::GetFileMD5Hash(file), GameUtility::GetMD5Hash("\xEF\xBB\xBFone\r\ntwo\n"));
    EXPECT_EQ(GameUtility::GetMD5Hash("abc"), "900150983cd24fb0d6963f7d28e17f72");
    // An empty text gives no hash at all, not the hash of zero bytes.
    EXPECT_EQ(GameUtility::GetMD5Hash(""), std::nullopt);
    EXPECT_EQ(GameUtility::SafeReadAllText(folder + "/none"), std::nullopt);

    EXPECT_TRUE(GameUtility::SafeWriteAllLines(other, std::vector<std::string>{"a", "b"}));
    // The file's extension is compared in lower case, so ".lua" finds Note.LUA.
    EXPECT_EQ(GameUtility::GetSpecifyFilesInFolder(folder, std::vector<std::string>{".lua"}),
              std::vector<std::string>({file}));
    // With true the list names the extensions to leave out. The listed ".LUA" is not lowered
    // itself and so matches neither file, which leaves both in the result.
    EXPECT_EQ(GameUtility::GetSpecifyFilesInFolder(folder, std::vector<std::string>{".LUA"}, true)->size(), 2u);
    EXPECT_EQ(GameUtility::GetSpecifyFilesInFolder(folder, "*.txt"), std::vector<std::string>({other}));
    // Renaming a missing file counts as success and must not touch the target, whose text is
    // checked next.
    EXPECT_TRUE(GameUtility::SafeRenameFile(folder + "/none", other));
    EXPECT_EQ(GameUtility::SafeReadAllText(other), "a\nb\n");
    EXPECT_TRUE(GameUtility::SafeCopyFile(other, folder + "/new/copy.txt"));
    // Unlike the rename of a missing file, this one replaces the existing target.
    EXPECT_TRUE(GameUtility::SafeRenameFile(file, other));
    EXPECT_TRUE(GameUtility::SafeReadAllText(other)->starts_with("one"));
    // The file was moved away above, so there is nothing to copy.
    EXPECT_FALSE(GameUtility::SafeCopyFile(file, other));
    // A missing file is an ordinary result: the failed read and the failed copy above logged
    // nothing.
    EXPECT_TRUE(world.lines.empty());

    // A regular file stands where a folder is needed, so the write fails, and this time it is
    // logged with its path.
    EXPECT_FALSE(GameUtility::SafeWriteAllText(other + "/below a file", "x"));
    EXPECT_EQ(world.logged("SafeWriteAllText failed! path = " + other + "/below a file with err = "), 1u);

    std::filesystem::create_directory_symlink(folder, folder + "/new/back"); // only the link is deleted, not its target
    EXPECT_TRUE(GameUtility::SafeDeleteDir(folder + "/new"));
    EXPECT_TRUE(std::filesystem::exists(other));
    // Clearing removes the contents but keeps the folder itself, otherwise is_empty would throw.
    EXPECT_TRUE(GameUtility::SafeClearDir(folder));
    EXPECT_TRUE(std::filesystem::is_empty(folder));
    EXPECT_TRUE(GameUtility::SafeDeleteDir(folder + "/none"));
}

// Scripts are downloaded, so they may access only the game's own files.
TEST(GameUtility, ScriptsCannotAccessFilesOutsideTheGamesFolders) {
    TestWorld world;
    auto outside = files::temporaryFolder("player"), packaged = files::temporaryFolder("game");
    world.packagedFolder = packaged;
    files::write(outside / "letter.txt", std::string_view("dear"));
    files::write(packaged / "rules.txt", std::string_view("fair"));
    files::write(world.dataFolder / "notes.txt", std::string_view("mine"));
    std::filesystem::create_directory_symlink(outside, world.dataFolder / "way");
    std::string letter = (outside / "letter.txt").string(),
                around = (world.dataFolder / ".." / outside.filename() / "letter.txt").string();
    // The same file is reached in three ways: by its absolute path, through ".." and through a
    // link inside the data folder. A check of the path's beginning alone would stop only the
    // first, so the path has to be resolved before it is compared.
    for (std::string path : {letter, around, (world.dataFolder / "way/letter.txt").string()}) {
        EXPECT_EQ(GameUtility::SafeReadAllText(path), std::nullopt) << path;
        EXPECT_EQ(GameUtility::SafeReadAllBytes(path), std::nullopt) << path;
        EXPECT_FALSE(GameUtility::SafeWriteAllText(path, "taken")) << path;
        EXPECT_FALSE(GameUtility::SafeDeleteFile(path)) << path;
        EXPECT_FALSE(GameUtility::SafeCopyFile(path, (world.dataFolder / "copy.txt").string())) << path;
        // Here the source is allowed and only the target lies outside, so both ends of a rename
        // have to be checked.
        EXPECT_FALSE(GameUtility::SafeRenameFile((world.dataFolder / "notes.txt").string(), path)) << path;
        EXPECT_THROW(GameUtility::GetFileMD5Hash(path), Error) << path;
    }
    // A relative path starts at the data folder. The matching hash also shows that the refused
    // renames left the file in place.
    EXPECT_EQ(GameUtility::GetFileMD5Hash("notes.txt"), GameUtility::GetMD5Hash("mine"));
    EXPECT_FALSE(GameUtility::SafeClearDir(outside.string()));
    EXPECT_FALSE(GameUtility::SafeDeleteDir(outside.string()));
    // Functions without "Safe" in their name report a refusal by throwing, where the others return
    // false.
    EXPECT_THROW(GameUtility::DeleteDirectory(outside.string()), Error);
    EXPECT_THROW(GameUtility::GetAllDirsInFolder("/"), Error);
    EXPECT_EQ(files::readText(outside / "letter.txt"), "dear");
    // The packaged folder can be read but not written.
    EXPECT_EQ(GameUtility::SafeReadAllText((packaged / "rules.txt").string()), "fair");
    EXPECT_FALSE(GameUtility::SafeWriteAllText((packaged / "rules.txt").string(), "unfair"));
    EXPECT_EQ(GameUtility::SafeReadAllText((world.dataFolder / "notes.txt").string()), "mine");
    Vm vm;
    // The log would overwrite the file.
    EXPECT_THROW(vm.run("Varnholt.LoggerHelper.Instance.logFileName = '" + letter + "'"), ScriptError);
    std::filesystem::remove_all(outside);
    std::filesystem::remove_all(packaged);
}

TEST(GameUtility, ScriptsStoreSettingsAndWritingNilKeepsTheFile) {
    TestWorld world;
    Vm vm;
    // A failed assert leaves vm.run as an error and so fails the test. Numbers keep their Lua
    // kind, so 1 comes back as an integer. A table can't be stored and raises an error, hence the
    // pcall. Writing nil is refused and keeps the old text, whereas an empty table is a valid list
    // of no lines and empties the file.
    vm.run(R"(
        local S, U = engine.Settings, GameUtility
        S.Set("hand", 1) S.Set("height", 1.75) S.Set("name", "Ann")
        assert(S.Get("hand") == 1 and math.type(S.Get("hand")) == "integer")
        assert(S.Get("height") == 1.75 and S.Get("name") == "Ann")
        assert(S.Get("none", 7) == 7 and S.Get("none") == nil)
        S.Remove("hand")
        assert(not S.Has("hand") and not pcall(S.Set, "table", {}))

        assert(U.SafeWriteAllText("note.txt", "kept"))
        assert(not U.SafeWriteAllBytes("note.txt", nil) and not U.SafeWriteAllLines("note.txt", nil))
        assert(U.SafeReadAllText("note.txt") == "kept")
        assert(U.SafeCopyFile("note.txt", "saved/a.txt") and U.SafeRenameFile("saved/a.txt", "saved/b.txt"))
        assert(U.SafeReadAllText("saved/b.txt") == "kept" and U.SafeDeleteDir("saved") and not U.SafeReadAllText("saved/b.txt"))
        assert(U.SafeWriteAllLines("note.txt", {}) and U.SafeReadAllText("note.txt") == "")
    )");
    EXPECT_EQ(world.settings->number("height"), 1.75);
    // One line for each of the two nil writes. The empty table isn't counted.
    EXPECT_EQ(world.logged("there is nothing to write"), 2u);
}

TEST(GameUtility, ScriptsUseAndReplaceTheFunctions) {
    TestWorld world;
    Vm vm;
    // The search for "Hand" returns the direct child although the deeper one was created first, so
    // near levels come first. GetLocalPosition and GetLocalRotation express the first object in
    // the frame of the second: the patient is turned by 90 degrees about y, so a hand 2 along the
    // world's x lies at (0, 0, 2). The ray hits the sphere around x = 2 at 1.5, its radius being
    // 0.5. Hotfixes come last because the checks before them need the original Raycast. Inside its
    // hotfix, GetCSTime calls the original and not itself.
    vm.run(R"(
        local U = GameUtility
        local patient = engine.Create("Patient")
        local arm = engine.Create("Arm", patient)
        local deep = engine.Create("Hand", arm)
        local hand = engine.Create("Hand", patient)
        assert(U.RecursiveSearchChildren(patient, "Hand") == hand)
        assert(U.RecursiveSearchChildren(patient, "Arm/Hand") == deep)
        assert(U.RecursiveSearchChildren(patient, "Patient") == nil)
        assert(U.RecursiveSearchChildren(nil, "Hand") == nil)
        assert(U.FindGameObjectInParents(deep, "Patient") == patient and U.GetTopmostParent(deep) == patient)

        local layers = U.RecordLayers(patient)
        U.SetGameObjectLayer(patient, 9)
        assert(deep.layer == 9)
        U.RestoreLayers(layers)
        assert(deep.layer == 0)

        U.SetPosition(patient, U.CreateVector3(0, 1, 0))
        U.SetEulerAngles(patient, U.CreateVector3(0, 90, 0))
        U.SetPosition(deep, U.CreateVector3(2, 1, 0))
        assert(U.DistanceBetweenPoints(U.GetLocalPosition(deep, patient), engine.Vector3(0, 0, 2)) < 0.001)
        assert(math.abs(U.GetLocalEulerAngles(arm, deep).y) < 0.01)
        local tilted = engine.Create("Tilted")
        U.SetRotation(tilted, U.CreateQuaternionEuler(90, 0, 0))
        assert(U.DistanceBetweenPoints(U.GetLocalRotation(patient, tilted) * engine.Vector3(0, 0, 1), engine.Vector3(1, 0, 0)) < 0.001)
        assert(U.DistanceBetweenPoints(U.GetLocalRotation(patient, tilted) * engine.Vector3(0, 1, 0), engine.Vector3(0, 0, -1)) < 0.001)

        deep:AddComponent("engine.SphereCollider")
        local hit, point, object = U.Raycast(engine.Vector3(0, 1, 0), engine.Vector3(5, 1, 0), -1)
        assert(hit and object == deep and math.abs(point.x - 1.5) < 0.01)
        local again, info = U.RayCastUtil(engine.Vector3(0, 1, 0), engine.Vector3(1, 0, 0), 5, -1)
        assert(again and math.abs(info.distance - 1.5) < 0.01)
        U.RemoveComponentImmediateIfExists(deep, "engine.SphereCollider")
        hit, point, object = U.Raycast(engine.Vector3(0, 1, 0), engine.Vector3(5, 1, 0), -1)
        assert(not hit and object == nil and point == engine.Vector3(0, 0, 0))

        hotfix(GameUtility, "Raycast", function(from, to, mask) return true, to, patient end)
        hotfix(GameUtility, "GetMD5Hash", function(text) return "of " .. text end)
        hotfix(GameUtility, "GetCSTime", function(self) return self:GetCSTime() + 100 end)
        assert(GameUtility():GetCSTime() >= 100)
        U.Destroy(hand)
        assert(U.IsNull(hand) and not U.IsNull(deep))
        assert(#U.GetAllDirsInFolder(".") >= 0)
    )");
    EXPECT_EQ(world.logged("RecursiveSearchChildren: parent is null"), 1u);
    Vector3 point;
    Ref<SceneObject> object;
    // This C++ call runs the Lua replacement, whose three results become the return value, point
    // and object. That is why the point equals the end of the ray although nothing is there.
    EXPECT_TRUE(GameUtility::Raycast({0, 0, 0}, {0, 0, 7}, 1, point, object));
    EXPECT_EQ(point, Vector3(0, 0, 7));
    EXPECT_EQ(object->name(), "Patient");
    EXPECT_EQ(GameUtility::GetMD5Hash("x"), "of x");
    // The replacement works only while its VM is open; afterwards the original answers again.
    vm.close();
    EXPECT_NE(GameUtility::GetMD5Hash("x"), "of x");
    clearHotfixes();
}

TEST(GameUtility, ColoursAreComparedAndMaterialsCopiedOrHidden) {
    TestWorld world;
    auto near = [](const char* a, const char* b) {
        return GameUtility::IsColorApproximatelyEqual(GameUtility::HexToColor(a), GameUtility::HexToColor(b));
    };
    // Alpha is left out of the comparison and the leading # is optional. One step in a channel,
    // 1/255, already counts as different.
    EXPECT_TRUE(near("#FF8800", "FF880011"));
    EXPECT_FALSE(near("#FF8800", "FF8801"));
    EXPECT_EQ(GameUtility::HexToColor("FF880080").a, 128 / 255.f);
    // The two distances lie on either side of a tolerance of 0.001.
    EXPECT_TRUE(GameUtility::IsVectorsApproximatelyEqual({0, 0, 0}, {0, 0.0009f, 0}));
    EXPECT_FALSE(GameUtility::IsVectorsApproximatelyEqual({0, 0, 0}, {0, 0.0011f, 0}));

    content().addFolder(std::filesystem::path(SOURCE_FOLDER) / "content");
    SceneObject &patient = world.create("Patient"), &head = world.create("Head", &patient);
    auto& renderer = head.add<MeshRenderer>();
    Keep<Material> skin = Material::plain({1, 1, 1, 1}), hair = Material::plain({0, 0, 0, 1});
    // Only the first material gets the keyword, so the second shows that others are left alone.
    skin->setKeyword("_SKIN", true);
    renderer.setSharedMaterials({skin, hair});
    auto copies = GameUtility::CloneMaterials(renderer);
    ASSERT_TRUE(copies && copies->size() == 2);
    EXPECT_NE((*copies)[0], skin);
    EXPECT_TRUE((*copies)[0]->isKeywordOn("_SKIN"));
    // The renderer sits on the head, so the call has to look through the patient's children.
    GameUtility::MakeShaderInvisible(patient, "_SKIN");
    EXPECT_EQ(renderer.sharedMaterial(0)->shader()->name, "Pipeline/Effect/inVisible");
    EXPECT_EQ(renderer.sharedMaterial(1)->shader(), hair->shader());

    auto& path = patient.add<SplineContainer>();
    path.spline.knots = {SplineKnot{}, SplineKnot{.position = {0, 0, 1}, .tangentOut = {0, 1, 0}}};
    GameUtility::ModifyKnotPosition(path, 1, {3, 0, 1});
    // The path has knots 0 and 1, so index 2 is ignored without an error.
    GameUtility::ModifyKnotPosition(path, 2, {9, 9, 9});
    EXPECT_EQ(path.spline.knots[1].position, Vector3(3, 0, 1));
    // Moving a knot must keep its tangents.
    EXPECT_EQ(path.spline.knots[1].tangentOut, Vector3(0, 1, 0));
}
