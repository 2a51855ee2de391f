#pragma once

#include "engine/core/maths.h"
#include "engine/net/socket.h"
#include "engine/reflect/json.h"
#include "engine/scene/component.h"

#include <deque>
#include <mutex>
#include <thread>

// Receives frames from a face capture program over TCP, one JSON object per line.
class FaceCaptureStream {
public:
    FaceCaptureStream(std::string host, int port) : host(std::move(host)), port(port) {}
    ~FaceCaptureStream();
    bool reconnects = true;  // true: connects again when the connection is lost
    bool dropsFrames = true; // true: keeps only the latest frame; false: queues all frames

    void connect();
    bool isConnected() const { return connected; }
    engine::Json takeFrame(); // the next frame, or the previous one if none has arrived

private:
    void listen(std::stop_token stop);
    void readFrames(engine::TcpSocket& socket, std::stop_token stop);
    void addFrame(const std::string& line);

    std::string host;
    int port;
    std::atomic<bool> connected = false;
    std::mutex lock;
    std::deque<engine::Json> frames;
    engine::Json latest;
    engine::WakeUp end;
    std::jthread thread;
};

// Animates the face of a figure with frames from a face capture program.
class FaceCaptureClient : public engine::Component {
public:
    std::string hostAddress = "127.0.0.1";
    int port = 5000;
    bool connectOnStart = true, reconnectOnLostConnection = true, dropPackets = true;
    bool m_ParseAdditionalData = false; // logs the additional controls in each frame

    void show(const engine::Json& frame);

    void onStart() override;
    void onFrame() override;

private:
    void turnBones(const engine::Json& frame);
    engine::SceneObject* bone(const char* name) const;
    std::unique_ptr<FaceCaptureStream> stream;
};
