/*
 * Builds scenes and times how they are drawn, as a whole or in parts. `Clinic` is drawn by the
 * engine or by `Bare`, which records the engine's prepared meshes and programs once and then
 * replays them with plain OpenGL. A `Bare` therefore needs a finished `Clinic` that outlives it.
 * `ManyProps` compares ways to handle a large number of materials. The benchmarks that draw call
 * `glFinish` in each pass, so that the GPU's work is included, while those for marker lines and
 * skinning time CPU work without drawing.
 */
#include "engine/content/content.h"
#include "engine/core/log.h"
#include "engine/graphics/gl/display.h"
#include "engine/graphics/gl/painter.h"
#include "engine/graphics/light.h"
#include "engine/graphics/static_lines.h"
#include "engine/scene/world.h"
#include "game/render/outline.h"
#include "game/render/unique_material_manager.h"

#include <benchmark/benchmark.h>

// A frame with 100 props, a skinned patient and 20 lamps, compared with a bare loop that submits the same triangles
// with the same shaders, targets and passes. The small picture measures the CPU's part, the larger one the whole frame.
using namespace engine;

namespace {
struct Clinic {
    // The display refers to the world, so the world has to be declared first: it is then built
    // before the display and destroyed after it. The pointers below refer to components that live
    // in this world.
    World world;
    Display display;
    Camera* camera;
    std::vector<MeshRenderer*> props;
    SkinnedMeshRenderer* patient;
    // This is the current pipeline itself and not a copy, so the change in the constructor also
    // applies to scenes built later in the process.
    Keep<PipelineAsset> pipeline = &Quality::current().pipeline();

    // The comma expression adds the content folder before the display is built.
    explicit Clinic(int width, bool twoEyes = false)
        : display((content().addFolder("content"), world),
                  {.width = width, .height = width * 9 / 16, .twoEyes = twoEyes}) {
        pipeline->ambientOcclusion = 0; // the bare loop has no such pass
        SceneObject& eye = world.create("Camera");
        eye.setPosition({0, 1.6f, -4});
        camera = &eye.add<Camera>();
        // The bare loop clears its target to a colour too, so neither side draws a sky.
        camera->clearFlags = ClearFlags::Color;
        auto& sun = world.create("Sun").add<Light>();
        sun.object().setEulerAngles({60, 30, 0});
        sun.type = LightType::Directional, sun.shadows = LightShadows::Soft;
        std::vector<Keep<Mesh>> shapes{Mesh::box(Vector3(0.3f)), Mesh::sphere(0.2f), Mesh::capsule(0.1f, 0.5f),
                                       Mesh::cylinder(0.1f, 0.4f)};
        std::vector<Keep<Material>> materials;
        for (int i = 0; i < 30; ++i) materials.push_back(Material::plain({float(i) / 30, 0.5f, 0.5f, 1}));
        // Four shapes and thirty materials repeat over the props. They give 60 combinations, as
        // both counts repeat together after 60.
        for (int i = 0; i < 100; ++i) {
            auto& prop = world.create("Thing").add<MeshRenderer>();
            prop.object().setPosition({float(i % 10) * 0.5f - 2.3f, 0.4f, float(i / 10) * 0.5f});
            prop.setSharedMesh(shapes[size_t(i % 4)]);
            prop.setSharedMaterial(materials[size_t(i % 30)]);
            props.push_back(&prop);
        }
        // The lamps hang 1.6 above the centres of the props and have a range of 1.8. At that
        // height they reach sqrt(1.8² - 1.6²) = 0.82 sideways, so a lamp lights a few props and
        // not the whole room.
        for (int i = 0; i < 20; ++i) {
            auto& lamp = world.create("Lamp").add<Light>();
            lamp.object().setPosition({float(i % 5) * 2 - 4, 2, float(i / 5) * 2});
            lamp.range = 1.8f;
        }
        auto mesh = Mesh::sphere(0.5f, 140); // 10,000 vertices on 60 bones
        patient = &world.create("Patient").add<SkinnedMeshRenderer>();
        std::vector<FourBones> weights(mesh->vertices.size());
        // Each vertex follows four bones, and the weights add up to 1. The bone numbers wrap
        // around: vertex 58 uses bones 58, 59, 0 and 1. The spread has nothing to do with the
        // shape, since just the amount of work matters here.
        for (size_t i = 0; i < weights.size(); ++i)
            weights[i] = {{int(i % 60), int((i + 1) % 60), int((i + 2) % 60), int((i + 3) % 60)},
                          {0.4f, 0.3f, 0.2f, 0.1f}};
        mesh->setFourBones(weights);
        // With identity bind poses, a vertex is moved by the bones' own matrices. As the bones
        // share one place, the sphere moves up by 1.5 without changing its form.
        mesh->bindPoses = std::vector<Matrix>(60, Matrix(1));
        for (int i = 0; i < 60; ++i) patient->bones.push_back(world.create("Bone"));
        patient->sharedMesh = mesh;
        patient->setSharedMaterial(Material::plain({0.9f, 0.7f, 0.6f, 1}));
        for (auto& bone : patient->bones) bone->setPosition({0, 1.5f, 0});
        // Runs a frame so that the new objects are up to date before anything is drawn or
        // recorded.
        world.frame(0.01f);
    }
};

// Draws the same scene with bare OpenGL calls, which are prepared in advance and submitted in a fixed order.
struct Bare {
    struct Call {
        GLuint program, arrays;
        GLint firstObject;
        GLsizei indices;
        GLenum indexType;
        // Runs parallel to `floats`, which says whether 1 or 4 components of the vector are used.
        std::vector<std::pair<GLint, Vector4>> values; // of the material's uniforms
        std::vector<GLint> floats;
    };
    // The members below are initialised from `clinic`, so it has to stay declared before them.
    Clinic& clinic;
    Keep<Material> shadow = make<Material>(Shader::parse("@pass Shadow\n@state _ColorMask 0\n", "Shadow").get()),
                   final = Material::of("Final");
    Keep<RenderTexture> color, screen;
    std::vector<Call> shadowCalls, colorCalls;
    std::vector<gl::ObjectValues> objects;
    gl::ObjectBuffer places;
    gl::Name map{gl::Kind::Texture}, mapTarget{gl::Kind::Framebuffer}, frameBuffer{gl::Kind::Buffer};
    // A copy of the painter's values. `setView` replaces its three matrices, and the other values
    // stay as they were when this object was built.
    gl::FrameValues frame = gl::Painter::get().frame;
    Matrix lightView = placement({0, 0, 0}, euler(-60, 0, 0), Vector3(1)),
           lightProjection = orthographic(7, 1, -25, 25);
    // The mesh is skinned once, here. `draw` uploads this result again in each frame.
    Mesh* patient = clinic.patient->shownMesh();
    int size = clinic.pipeline->shadowMapSize;

    // Copies the GL names and uniform values for one draw. Later changes to the material don't
    // reach the recorded call. Uniforms other than float and vec4 are not recorded.
    Call callOf(Mesh& mesh, Material& material) {
        const gl::MeshSide& side = *gl::readyMesh(mesh);
        const gl::Program& program = *gl::readyMaterial(material, 0).program;
        Call call{
            program.program, side.arrays, program.firstObject, GLsizei(mesh.indices().size()), side.indexType, {}, {}};
        for (const gl::Uniform& uniform : program.uniforms) {
            if (uniform.type == GL_FLOAT)
                call.values.push_back({uniform.location, Vector4(material.getFloat(uniform.property))}),
                    call.floats.push_back(1);
            if (uniform.type == GL_FLOAT_VEC4)
                call.values.push_back({uniform.location, material.getVector(uniform.property)}),
                    call.floats.push_back(4);
        }
        return call;
    }

    explicit Bare(Clinic& clinic) : clinic(clinic) {
        Vector2 pixels = screenSize();
        color = make<RenderTexture>(int(pixels.x), int(pixels.y), 24, PixelFormat::RGBAHalf, true);
        // Has to be set before `draw` asks for the framebuffer of this texture.
        color->samples = clinic.pipeline->msaaSamples;
        screen = make<RenderTexture>(int(pixels.x), int(pixels.y));
        // Adds one entry to each of the three lists, so position n means the same object in all of
        // them. `submit` relies on this when it counts up the object index.
        auto add = [&](Mesh& mesh, Material& material, const Matrix& matrix) {
            objects.push_back(gl::ObjectValues::of(matrix));
            objects.back().lights = 15;
            shadowCalls.push_back(callOf(mesh, *shadow));
            colorCalls.push_back(callOf(mesh, material));
        };
        for (MeshRenderer* prop : clinic.props)
            add(*prop->sharedMesh(), *prop->sharedMaterial(), prop->object().matrix());
        // The skinned vertices already contain the placement by the bones, so the patient gets the
        // identity matrix.
        add(*patient, *clinic.patient->sharedMaterial(), Matrix(1));
        // Binding a texture affects the active unit, so the unit is chosen first.
        glActiveTexture(GL_TEXTURE0 + gl::shadowUnit);
        glBindTexture(GL_TEXTURE_2D, map);
        glTexStorage2D(GL_TEXTURE_2D, 1, GL_DEPTH_COMPONENT24, size, size);
        // Makes the shader's lookup return the result of a depth comparison and not the depth.
        // With linear filtering, results of neighbouring texels can be blended, which softens the
        // edges of shadows.
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_COMPARE_MODE, GL_COMPARE_REF_TO_TEXTURE);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
        glBindFramebuffer(GL_FRAMEBUFFER, mapTarget);
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_TEXTURE_2D, map, 0);
    }

    void setView(const Matrix& view, const Matrix& projection) {
        // The view has to be applied to a point first, so it stands on the right.
        frame.view = view, frame.projection = projection, frame.viewProjection = projection * view;
        glBindBuffer(GL_UNIFORM_BUFFER, frameBuffer);
        // Giving the buffer new storage lets the driver keep the old contents for draws that
        // haven't finished. This runs twice per frame, once for each pass.
        glBufferData(GL_UNIFORM_BUFFER, sizeof frame, &frame, GL_STREAM_DRAW);
        glBindBufferBase(GL_UNIFORM_BUFFER, gl::frameBinding, frameBuffer);
    }
    void submit(const std::vector<Call>& calls, int first) {
        GLuint program = 0;
        for (const Call& call : calls) {
            // Switches the program just when it differs from the previous call's, which helps when
            // neighbouring calls share one.
            if (program != call.program) glUseProgram(program = call.program);
            for (size_t i = 0; i < call.values.size(); ++i) {
                if (call.floats[i] == 1) glUniform1f(call.values[i].first, call.values[i].second.x);
                else glUniform4fv(call.values[i].first, 1, &call.values[i].second.x);
            }
            // Tells the shader which entry of the object buffer to read. If `first` is 200, the
            // third call gets 202.
            glUniform1i(call.firstObject, first++);
            glBindVertexArray(call.arrays);
            // The null pointer means that the indices start at the beginning of the buffer bound
            // in the vertex array.
            glDrawElements(GL_TRIANGLES, call.indices, call.indexType, nullptr);
        }
    }
    void draw() {
        // Upload the patient's vertices and normals as in a real frame, but without computing them.
        for (int list : {0, 1}) {
            // This local `places` hides the member of the same name. List 0 takes the vertices and
            // list 1 the normals.
            auto& places = list ? patient->normals : patient->vertices;
            glBindBuffer(GL_ARRAY_BUFFER, gl::readyMesh(*patient)->lists[list]);
            glBufferData(GL_ARRAY_BUFFER, GLsizeiptr(places.size() * sizeof(Vector3)), places.data(), GL_DYNAMIC_DRAW);
        }
        // Both passes use the same range of the object buffer, so it is filled once per frame.
        int first = places.add(objects.data(), objects.size());
        glActiveTexture(GL_TEXTURE0 + gl::objectsUnit);
        glBindTexture(GL_TEXTURE_BUFFER, places.texture());
        glEnable(GL_DEPTH_TEST), glDepthMask(GL_TRUE), glDepthFunc(GL_LEQUAL), glDisable(GL_BLEND);

        glActiveTexture(GL_TEXTURE0 + gl::shadowUnit);
        // The previous frame left the shadow map bound for reading. It is released here, because
        // reading a texture while drawing into it is undefined in OpenGL.
        glBindTexture(GL_TEXTURE_2D, 0);
        glBindFramebuffer(GL_FRAMEBUFFER, mapTarget);
        glViewport(0, 0, size, size);
        glClear(GL_DEPTH_BUFFER_BIT);
        // Both sides of a triangle are drawn into the shadow map. Culling comes back on for the
        // colour pass.
        glDisable(GL_CULL_FACE);
        setView(lightView, lightProjection);
        submit(shadowCalls, first);

        // The shadow unit is still the active one, so the finished map goes where the colour
        // shaders read it.
        glBindTexture(GL_TEXTURE_2D, map);
        glBindFramebuffer(GL_FRAMEBUFFER, gl::framebufferOf(*color));
        glViewport(0, 0, color->width(), color->height());
        // `glClear` obeys the colour mask, so the mask has to be open before the clear.
        glColorMask(1, 1, 1, 1);
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
        glEnable(GL_CULL_FACE);
        setView(clinic.camera->viewMatrix(), clinic.camera->projectionMatrix());
        submit(colorCalls, first);

        // The calls above changed OpenGL's state without the painter. It has to drop what it
        // remembers before `blit`, or it could skip a change that is needed.
        gl::Painter::get().forgetState();
        gl::Painter::get().blit(color, screen, final, 0); // the same final pass as in our own frame
    }
};
}

static void clinic_bare(benchmark::State& state) {
    Clinic clinic(int(state.range(0)));
    Bare bare(clinic);
    for (auto _ : state) {
        bare.draw();
        // Waits for the GPU. Without this, just the submission would be timed.
        glFinish();
    }
}
static void clinic_ours(benchmark::State& state) {
    Clinic clinic(int(state.range(0)));
    float turn = 0;
    for (auto _ : state) {
        // Moving a bone makes the mesh be skinned again.
        clinic.patient->bones[0]->setPosition({0, 1.5f, turn += 1e-4f});
        clinic.display.draw();
        glFinish();
    }
    state.counters["calls"] = clinic.display.counts().calls;
    state.counters["shadow calls"] = clinic.display.counts().shadowCalls;
}
// A whiteboard with 2000 pieces of marker lines, 20 points each.
static void board_fullOfWriting(benchmark::State& state) {
    Clinic clinic(int(state.range(0)));
    SceneObject& board = clinic.world.create("MarkerLineHolder");
    for (int i = 0; i < 2000; ++i) {
        auto& piece = clinic.world.create("DrawLine", &board).add<LineRenderer>();
        piece.alignment = LineAlignment::LocalZ, piece.capVertices = 5;
        piece.setWidth(0.004f);
        piece.positions.clear();
        // Forty pieces stand in a row, 0.04 apart, and each is 19 x 0.0018 = 0.034 long, so
        // neighbours don't touch. The 50 rows are 0.02 apart and the waves rise 0.004 at most.
        for (int point = 0; point < 20; ++point)
            piece.positions.push_back({float(i % 40) * 0.04f - 0.8f + float(point) * 0.0018f,
                                       float(i / 40) * 0.02f + 1 + 0.004f * std::sin(float(point)), 3});
    }
    for (int i = 0; i < 40; ++i) clinic.display.draw(); // until `StaticLines` draws the lines
    auto lines = clinic.world.all<LineRenderer>();
    DrawList list;
    for (auto _ : state) { // the lines' cost in a frame, except for drawing the triangles
        for (LineRenderer* line : lines) {
            benchmark::DoNotOptimize(line->bounds());
            benchmark::DoNotOptimize(line->shownMesh(clinic.camera));
        }
        // Emptied in each pass, so that the counter at the end gives the calls of one frame and
        // not a sum.
        list.items.clear();
        clinic.world.part<StaticLines>().draw(*clinic.camera, list);
    }
    state.counters["calls"] = double(list.items.size());
}
BENCHMARK(board_fullOfWriting)->Arg(64)->Unit(benchmark::kMillisecond);
// Real time, because the thread's CPU time would miss much of the wait in `glFinish`.
BENCHMARK(clinic_bare)->Arg(64)->Arg(640)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(clinic_ours)->Arg(64)->Arg(640)->UseRealTime()->Unit(benchmark::kMillisecond);

static void clinic_oursForTwoEyes(benchmark::State& state) {
    Clinic clinic(int(state.range(0)), true);
    for (auto _ : state) {
        clinic.display.draw();
        glFinish();
    }
    // Dividing by 2.0 keeps the half if the total is odd.
    state.counters["calls per eye"] = clinic.display.counts().calls / 2.0;
}
BENCHMARK(clinic_oursForTwoEyes)->Arg(64)->Arg(640)->UseRealTime()->Unit(benchmark::kMillisecond);

static void skin_10000Vertices(benchmark::State& state) {
    Clinic clinic(64);
    float turn = 0;
    for (auto _ : state) {
        // The bone has to move in each pass, or there would be no reason to skin the mesh again.
        clinic.patient->bones[0]->setPosition({0, 1.5f, turn += 1e-4f});
        benchmark::DoNotOptimize(clinic.patient->shownMesh());
    }
    state.counters["vertices"] = double(clinic.patient->sharedMesh->vertices.size());
}
BENCHMARK(skin_10000Vertices)->Unit(benchmark::kMillisecond);

// 400 props with 300 materials that differ only in colour: unchanged, merged, and with outlines on 20 props.
namespace {
struct ManyProps {
    World world;
    // As in `Clinic`, the folder is added before the display is built, and the world is declared
    // first.
    Display display{(content().addFolder(BENCH_CONTENT), world), {.width = 640, .height = 360}};
    std::vector<SceneObject*> props;
    ManyProps() {
        theLog().filter = LogLevel::Error;
        world.create("Camera").add<Camera>().object().setPosition({0, 0, -9});
        auto& sun = world.create("Sun").add<Light>();
        sun.object().setEulerAngles({50, 30, 0});
        sun.type = LightType::Directional, sun.shadows = LightShadows::Soft;
        std::vector<Keep<Mesh>> shapes{Mesh::box(Vector3(0.3f)), Mesh::sphere(0.2f), Mesh::capsule(0.1f, 0.4f),
                                       Mesh::cylinder(0.15f, 0.4f)};
        std::vector<Keep<Material>> materials;
        // No two colours are equal: the three remainders repeat together after 7 x 11 x 13 = 1001
        // materials, and there are 300.
        for (int i = 0; i < 300; ++i)
            materials.push_back(Material::plain({float(i % 7) / 6, float(i % 11) / 10, float(i % 13) / 12, 1}));
        for (int i = 0; i < 400; ++i) {
            auto& prop = world.create("Thing").add<MeshRenderer>();
            prop.object().setPosition({float(i % 20) * 0.5f - 4.75f, float(i / 20) * 0.45f - 4.3f, 0});
            prop.setSharedMesh(shapes[size_t(i % 4)]);
            // Props 300 to 399 use the first 100 materials again. As 300 is divisible by 4, they
            // also have the same shapes as props 0 to 99.
            prop.setSharedMaterial(materials[size_t(i % 300)]);
            props.push_back(&prop.object());
        }
        world.frame(0.01f);
    }
    void measure(benchmark::State& state) {
        // Merged materials and outlines are added after the constructor's frame, so two more
        // frames let them take effect before the timing starts.
        world.frame(0.01f), world.frame(0.01f);
        for (auto _ : state) {
            display.draw();
            glFinish();
        }
        state.counters["calls"] = display.counts().calls;
    }
};
}
static void manyProps_unchanged(benchmark::State& state) { ManyProps().measure(state); }
static void manyProps_merged(benchmark::State& state) {
    ManyProps scene;
    auto& merger = scene.world.create("Merger").add<MaterialMonitor::UniqueMaterialManager>();
    // The analysis comes first, since the optimisation works on the scene that was analysed.
    merger.AnalyzeCurrentScene();
    merger.ApplyOptimization();
    scene.measure(state);
}
static void manyProps_with20Outlines(benchmark::State& state) {
    ManyProps scene;
    // Index 21 x i runs along the diagonal of the 20 by 20 grid, from 0 to 399, and takes each of
    // the four shapes five times.
    for (int i = 0; i < 20; ++i) scene.props[size_t(i * 20 + i)]->add<Outline>();
    scene.measure(state);
}
// Reports the CPU time of the whole process, other threads included, next to the real time.
BENCHMARK(manyProps_unchanged)->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(manyProps_merged)->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(manyProps_with20Outlines)->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMillisecond);
