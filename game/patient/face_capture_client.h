#pragma once

#include "engine/core/maths.h"
#include "engine/net/socket.h"
#include "engine/reflect/json.h"
#include "engine/scene/component.h"

#include <deque>
#include <mutex>
#include <thread>

// Hears what a camera sees of a face: one JSON object a line, over TCP.
class FaceCaptureStream {
public:
    FaceCaptureStream(std::string host, int port) : host(std::move(host)), port(port) {}
    ~FaceCaptureStream();
    bool reconnects = true;  // when the connection is lost
    bool dropsFrames = true; // only the latest one counts; else each has its turn

    void connect();
    bool isConnected() const { return connected; }
    engine::Json takeFrame(); // the next one, or the one before when none has come

private:
    void listen(std::stop_token stop);
    void hear(engine::TcpSocket& socket, std::stop_token stop);
    void keep(const std::string& line);

    std::string host;
    int port;
    std::atomic<bool> connected = false;
    std::mutex lock;
    std::deque<engine::Json> frames;
    engine::Json latest;
    engine::WakeUp end;
    std::jthread thread;
};

// Gives a figure the face that somebody makes before a camera.
class FaceCaptureClient : public engine::Component {
public:
    std::string hostAddress = "127.0.0.1";
    int port = 5000;
    bool connectOnStart = true, reconnectOnLostConnection = true, dropPackets = true;
    bool m_ParseAdditionalData = false; // logs the secondary controls each frame

    void show(const engine::Json& frame);

    void onStart() override;
    void onFrame() override;

private:
    void turnBones(const engine::Json& frame);
    engine::SceneObject* bone(const char* name) const;
    std::unique_ptr<FaceCaptureStream> stream;
};
