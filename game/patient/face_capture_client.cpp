/*
 * Receives face tracking frames as lines of JSON over TCP and poses a face with them. A background
 * thread runs listen, which connects and reconnects, while readFrames cuts the bytes into lines
 * and addFrame parses them into a queue. onFrame takes one frame at a time from that queue, and
 * show turns it into blend shape weights and bone rotations. The queue and the latest frame are
 * shared between the threads under a lock.
 */
#include "game/patient/face_capture_client.h"

#include "engine/graphics/renderer.h"
#include "engine/scene/world.h"

using namespace engine;

// --- the stream

FaceCaptureStream::~FaceCaptureStream() {
    // The stop is requested first, so that the thread, once woken from its wait by the bell, finds
    // it and doesn't reconnect. The jthread joins when it is destroyed, so members the thread uses
    // must be declared before it.
    thread.request_stop();
    end.ring();
}

void FaceCaptureStream::connect() {
    // A thread that has finished stays joinable, so a stream starts just one in its lifetime.
    if (!thread.joinable()) thread = std::jthread([this](std::stop_token stop) { listen(std::move(stop)); });
}

void FaceCaptureStream::listen(std::stop_token stop) {
    do {
        try {
            TcpSocket socket = TcpSocket::connect(host, port, 5, stop);
            connected = true;
            readFrames(socket, stop);
        } catch (const std::exception& e) {
            if (!stop.stop_requested()) logWarning("no face capture from {0}:{1}: {2}", host, port, e.what());
        }
        connected = false;
        // Waits about a second, 20 times 50 ms, in short steps, so that the destructor's join
        // isn't held up for the whole pause.
        for (int i = 0; i < 20 && reconnects && !stop.stop_requested(); ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
    } while (reconnects && !stop.stop_requested());
}

void FaceCaptureStream::readFrames(TcpSocket& socket, std::stop_token stop) {
    constexpr size_t maxFrameSize = 1 << 20; // bytes
    std::string line;
    std::vector<uint8_t> buffer(16384);
    while (!stop.stop_requested()) {
        if (!socket.waitToReceive(end)) return;
        auto got = socket.receive(buffer);
        if (got.state == Socket::State::Ended) return;
        // A chunk may hold part of a frame or several, so the unfinished rest stays in line:
        // "ab\ncd" followed by "e\n" gives the frames ab and cde.
        for (size_t i = 0; i < got.count; ++i) {
            if (buffer[i] != '\n') line += char(buffer[i]);
            else addFrame(std::exchange(line, {}));
        }
        // Limits memory when no newline comes. The error ends this connection, and listen logs it.
        if (line.size() > maxFrameSize) throw Error("the frame is too long");
    }
}

void FaceCaptureStream::addFrame(const std::string& line) {
    Json frame;
    try {
        frame = parseJson(line, "a frame");
    } catch (const std::exception&) { // invalid, or nested so deeply that copying it would overflow the stack
        return;
    }
    if (!frame.is_object()) return;
    constexpr size_t maxFrames = 120; // maximum length of the queue
    // Taken only after parsing, so a long frame doesn't make takeFrame wait.
    std::lock_guard guard(lock);
    // When 120 frames are waiting, the next one replaces them all, so the display jumps to the
    // present instead of lagging behind.
    if (dropsFrames || frames.size() >= maxFrames) frames.clear();
    frames.push_back(std::move(frame));
}

// With nothing new in the queue the latest frame is returned again; before the first one the
// result is empty, which onFrame skips.
Json FaceCaptureStream::takeFrame() {
    std::lock_guard guard(lock);
    if (!frames.empty()) {
        latest = std::move(frames.front());
        frames.pop_front();
    }
    return latest;
}

// --- the face

namespace {
struct Shape {
    int index;
    float weight; // 0 to 100
};

struct Values { // by name; missing ones are 0
    explicit Values(const Json& frame) : list(frame.contains("animationValues") ? frame["animationValues"] : none) {}
    float operator()(const char* name) const {
        auto found = list.is_object() ? list.find(name) : list.end();
        return found != list.end() && found->is_number() ? found->get<float>() : 0;
    }
    // Gives list something lasting to refer to when a frame has no values. Otherwise list refers
    // into the frame, which must outlive this object.
    static inline const Json none = Json::object();
    const Json& list;
};

float square(float value) { return value * value; }

// Mixes the named controls into weights by shape index. Sums and differences can leave the range 0
// to 100, so show clamps them.
std::vector<Shape> shapesOf(const Values& v) {
    float leftSmile = v("mouth_leftMouth_smile"), rightSmile = v("mouth_rightMouth_smile");
    // A smile takes away from the blink: blink 0.8 with a full smile leaves 0.3, a weight of 30.
    float leftBlink = v("eyes_leftEye_blink") - 0.5f * square(leftSmile),
          rightBlink = v("eyes_rightEye_blink") - 0.5f * square(rightSmile);
    // Blinking lowers the brows only when both eyes close, so a wink leaves them alone.
    bool both = leftBlink > 0 && rightBlink > 0;
    float closed = v("mouth_phoneme_mbp"), jaw = v("jaw_open") - closed * closed * closed;
    float oo = v("mouth_phoneme_oo"), round = (square(oo) + 0.5f * square(v("mouth_down"))) * 0.5f * 75;
    // Falls as the mouth moves sideways, which fades the shapes multiplied by it: mouth_left 0.5
    // leaves 0.75. Negative controls count as 0.
    float centred = 1 - square(std::max(v("mouth_left"), 0.0f)) - square(std::max(v("mouth_right"), 0.0f));
    float down = v("eyes_lookDown") * 100, left = v("eyes_lookLeft") * 100, right = v("eyes_lookRight") * 100,
          up = v("eyes_lookUp") * 100;
    return {
        {10, down},
        {11, left},
        {12, right},
        {13, up},
        {14, down},
        {15, left},
        {16, right},
        {17, up},
        {20, leftBlink * 100},
        {22, rightBlink * 100},
        {29, v("eyes_leftEye_wide") * 100},
        {30, v("eyes_rightEye_wide") * 100},
        {7, v("brows_midBrows_down") * 50},
        {1, v("brows_leftBrow_down") * 50},
        {2, v("brows_rightBrow_down") * 50},
        {4, v("brows_midBrows_up") * 100},
        {5, (v("brows_leftBrow_up") - (both ? 0.5f * leftBlink : 0)) * 100},
        {6, (v("brows_rightBrow_up") - (both ? 0.5f * rightBlink : 0)) * 100},
        {64, jaw * 100},
        {63, v("jaw_left") * 100},
        {65, v("jaw_right") * 100},
        {114, leftSmile * 100},
        {115, rightSmile * 100},
        {34, v("mouth_down") * 25},
        {35, v("mouth_up") * 75},
        {85, v("mouth_left") * 100},
        {89, v("mouth_right") * 100},
        {47, v("mouth_rightMouth_frown") * 100},
        {46, v("mouth_leftMouth_frown") * 100},
        {107, v("mouth_leftMouth_narrow") * 100},
        {108, v("mouth_rightMouth_narrow") * 100},
        {32, square(leftSmile) * 35},
        {33, square(rightSmile) * 35},
        {117, (square(v("brows_leftBrow_down")) + square(v("mouth_up"))) * 50},
        {118, (square(v("brows_rightBrow_down")) + square(v("mouth_up"))) * 50},
        {125, round},
        {126, round},
        {102, centred * oo * 90},
        {106, centred * oo * 20},
        {48, v("mouth_phoneme_ch") * 100},
        {86, closed * 100},
        {72, centred * v("mouth_leftMouth_stretch") * 100},
        {73, centred * v("mouth_rightMouth_stretch") * 100},
        {83, centred * (v("mouth_lowerLip_left_down") - 0.5f * leftSmile * jaw) * 100},
        {84, centred * (v("mouth_lowerLip_right_down") - 0.5f * rightSmile * jaw) * 100},
        {134, centred * v("mouth_upperLip_left_up") * 100},
        {135, centred * v("mouth_upperLip_right_up") * 100},
    };
}

// A missing or short array gives zeros, and so does each element that is no number.
Vector3 vectorIn(const Json& frame, const char* name) {
    Vector3 read{0};
    if (!frame.contains(name) || !frame[name].is_array() || frame[name].size() < 3) return read;
    for (int i = 0; i < 3; ++i)
        if (frame[name][size_t(i)].is_number()) read[i] = frame[name][size_t(i)].get<float>();
    return read;
}
}

void FaceCaptureClient::onStart() {
    stream = std::make_unique<FaceCaptureStream>(hostAddress, port);
    // The stream's thread reads these settings, so they are set before connect starts it.
    stream->reconnects = reconnectOnLostConnection;
    stream->dropsFrames = dropPackets;
    if (connectOnStart) stream->connect();
}

void FaceCaptureClient::onFrame() {
    if (!stream->isConnected()) return;
    if (Json frame = stream->takeFrame(); !frame.empty()) show(frame);
}

void FaceCaptureClient::show(const Json& frame) {
    auto meshes = object().allInChildren<SkinnedMeshRenderer>(true);
    auto shapes = shapesOf(Values(frame));
    // Meshes may have fewer shapes than the list names; one with 100 shapes skips index 134.
    for (auto* mesh : meshes)
        for (auto [index, weight] : shapes)
            if (mesh->sharedMesh && index < mesh->sharedMesh->blendShapeCount())
                mesh->setBlendShapeWeight(index, std::clamp(weight, 0.0f, 100.0f));
    if (!meshes.empty()) turnBones(frame);
    if (!m_ParseAdditionalData) return;
    auto text = [&](const char* name) { return frame.contains(name) ? frame[name].dump() : std::string(); };
    logInfo(
        "Additional controls:\ncameraWorldTransform: {0}\nheadLocalTransform:  {1}\nheadWorldTransform:  {2}\nuvs: {3}\n",
        text("cameraWorldTransform"), text("headLocalTransform"), text("headWorldTransform"), text("uvs"));
}

// Prefers the object itself, then a direct child, then a deeper descendant. Null means there is no
// such bone, and turnBones leaves it out.
SceneObject* FaceCaptureClient::bone(const char* name) const {
    if (object().name() == name) return &object();
    SceneObject* near = object().child(name);
    return near ? near : object().descendant(name);
}

void FaceCaptureClient::turnBones(const Json& frame) {
    Values v(frame);
    // Opposite controls cancel out. At rest the pitch is 90 degrees, and a full look down makes it
    // 115.
    Quaternion look =
        euler((v("eyes_lookDown") - v("eyes_lookUp")) * 25 + 90, (v("eyes_lookRight") - v("eyes_lookLeft")) * 30, 0);
    for (auto* name : {"def:l_eye", "def:r_eye"})
        if (SceneObject* eye = bone(name)) eye->setRotation(look);
    Vector3 turn = vectorIn(frame, "headRot") * toDegrees, position = vectorIn(frame, "headPos");
    // Rounds to hundredths of a degree, so 12.3456 becomes 12.35.
    for (int i = 0; i < 3; ++i) turn[i] = std::nearbyint(turn[i] * 100) / 100;
    // The turn is spread over three bones, a quarter to the chest and half each to neck and head,
    // on top of fixed offsets. With turn.y at 40 their y angles are -10, -20 and 160.
    if (SceneObject* chest = bone("def:sternumRoot")) {
        chest->setLocalRotation(euler(0.25f * turn.x + 13.859f, -0.25f * turn.y, -0.25f * turn.z));
        chest->setLocalPosition({position.x / 50, position.y / 50 + 100, position.z / 75 * 0.25f});
    }
    if (SceneObject* neck = bone("def:neck_1"))
        neck->setLocalRotation(euler(0.5f * turn.x - 2.18f, -0.5f * turn.y, -0.5f * turn.z));
    if (SceneObject* head = bone("def:head"))
        head->setLocalRotation(euler(11.68f - 0.5f * turn.x, 180 - 0.5f * turn.y, 0.5f * turn.z));
}

DESCRIBE(FaceCaptureClient, Component) {
    FIELDS(hostAddress, port, connectOnStart, reconnectOnLostConnection, dropPackets, m_ParseAdditionalData);
}
