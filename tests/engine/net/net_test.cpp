/*
 * Checks the ciphers, checksums and ZIP archives, the HTTP client and the sockets. The HTTP tests
 * talk to an httplib server that runs on its own thread in this process, so flags that a test
 * changes while its handlers run are atomic. Handlers imitate slow, broken, endless or changed
 * answers, and the test then looks at the response and at the files left in a temporary folder.
 * The socket tests stay on the local machine, and a replaced `getaddrinfo` lets one host name
 * hang.
 */
#include "engine/core/zip.h"
#include "engine/net/http.h"
#include "engine/net/socket.h"

#include <gtest/gtest.h>
#include <httplib.h>

#include <dlfcn.h>
#include <netdb.h>

using namespace engine;

namespace {
// A local HTTP server that runs during a test.
struct Server : httplib::Server {
    // The members are initialised in this order: the comma expression sets the timeout, then binds
    // and yields the port, and after that the thread starts to listen on the bound socket.
    // Swapping the two members would listen before binding.
    int port = (set_keep_alive_timeout(1), bind_to_any_port("127.0.0.1"));
    std::thread thread{[this] { listen_after_bind(); }};
    // `stop` makes `listen_after_bind` return. Without the join, destroying the running thread
    // would end the program.
    ~Server() {
        stop();
        thread.join();
    }
    std::string at(const std::string& path) const { return "http://127.0.0.1:" + std::to_string(port) + path; }
};
}

// Replaces the system's lookup in this program. For "nowhere.test" it waits, as if no DNS server answered.
extern "C" int getaddrinfo(const char* host, const char* port, const addrinfo* wanted, addrinfo** found) {
    // The host may be null in a valid call, and a string_view must not be made from null, so that
    // is tested first.
    if (host && std::string_view(host) == "nowhere.test") {
        std::this_thread::sleep_for(std::chrono::seconds(20));
        return EAI_AGAIN;
    }
    // RTLD_NEXT finds the next definition after the one in this program, which is the system's. A
    // plain lookup by name could return this function again and recurse.
    static auto system = reinterpret_cast<decltype(&getaddrinfo)>(::dlsym(RTLD_NEXT, "getaddrinfo"));
    return system(host, port, wanted, found);
}

static std::string hexOf(const Bytes& bytes) { return hexText(bytes); }

TEST(Cipher, MatchesPublishedTestVectors) {
    Bytes key;
    for (uint8_t i = 0; i < 32; ++i) key.push_back(i);
    Bytes plain;
    for (int i = 0; i < 16; ++i) plain.push_back(uint8_t(i * 0x11));
    // Compares the first 16 bytes. A plain text of exactly one block gets a whole block of
    // padding, which follows them.
    EXPECT_EQ(hexOf(encrypt(Cipher::Aes256Ecb, plain, key)).substr(0, 32), "8ea2b7ca516745bfeafc49904b496089");
    EXPECT_EQ(hexOf(md5(viewOf("abc"))), "900150983cd24fb0d6963f7d28e17f72");
    EXPECT_EQ(hexOf(sha256(viewOf("abc"))).substr(0, 16), "ba7816bf8f01cfea");
    EXPECT_EQ(crc32(viewOf("123456789")), 0xcbf43926u);
    // This is the check value of the CRC-16 with polynomial 0x1021 and start value 0. Other
    // variants in common use give a different result for the same nine digits.
    EXPECT_EQ(crc16(viewOf("123456789")), 0x31c3);
    Bytes text{'P', 'l', 'a', 'i', 'n', 't', 'e', 'x', 't'};
    // Works in place: `text` holds the cipher text afterwards.
    rc4(text, viewOf("Key"));
    EXPECT_EQ(hexOf(text), "bbf316e8d940af0ad3");
    // 16 bytes are five groups of three and one byte left over, hence the two padding signs.
    EXPECT_EQ(base64(viewOf("any carnal pleas")), "YW55IGNhcm5hbCBwbGVhcw==");
    // The padding ends the first group, yet another group follows.
    EXPECT_THROW(fromBase64("YW5=" + std::string("Y===")), Error);
}

TEST(Cipher, RestoresThePlainTextAndRefusesInvalidInput) {
    std::string key32(32, 'k'), key16(16, 'k'), start(16, 's');
    for (Cipher cipher : {Cipher::Aes256Ecb, Cipher::Aes128Cbc, Cipher::Aes128Cfb}) {
        ByteView key = viewOf(cipher == Cipher::Aes256Ecb ? key32 : key16),
                 from = cipher == Cipher::Aes256Ecb ? ByteView() : viewOf(start);
        // The sizes lie around the block size of 16, where mistakes in the padding would show.
        for (size_t size : {0, 1, 15, 16, 17, 1000}) {
            Bytes plain(size, 'x'), secret = encrypt(cipher, plain, key, from);
            // Padding adds 1 to 16 bytes: 0 and 15 become 16, 16 and 17 become 32, and 1000
            // becomes 1008. This holds for CFB too, although that mode could do without padding.
            EXPECT_EQ(secret.size(), size / 16 * 16 + 16);
            EXPECT_EQ(decrypt(cipher, secret, key, from), plain);
        }
        // 17 bytes aren't whole blocks, and an empty text can't be a result of `encrypt`, which
        // returns at least one block.
        EXPECT_THROW(decrypt(cipher, Bytes(17), key, from), Error);
        EXPECT_THROW(decrypt(cipher, {}, key, from), Error);
        EXPECT_THROW(encrypt(cipher, Bytes(1), viewOf("short"), from), Error);
    }
}

TEST(Zip, ReadsEntriesAndKeepsThemInTheFolder) {
    auto folder = files::temporaryFolder("zip");
    Bytes letters(100000, 'a');
    // The password also begins the file's name, so the loop leaves two archives, one of them
    // opena.zip.
    for (std::string password : {"open", ""}) {
        ZipWriter writer(folder / (password + "a.zip"), password);
        writer.addFolder("图");
        writer.add("图/long.txt", letters);
        // The writer accepts this name. It is the reader's `placeIn` that must refuse it, because
        // the path leads out of the folder.
        writer.add("../out.txt", {'x'});
        writer.finish();
    }
    ZipReader reader(folder / "a.zip");
    ASSERT_TRUE(reader.next());
    EXPECT_EQ(reader.entry().name, "图/");
    ASSERT_TRUE(reader.next());
    Bytes got, piece(4096);
    // `read` returns 0 at the end of the entry. With pieces of 4096 bytes, the 100000 letters need
    // at least 25 calls.
    while (size_t count = reader.read(piece.data(), piece.size()))
        got.insert(got.end(), piece.begin(), piece.begin() + ptrdiff_t(count));
    EXPECT_EQ(got, letters);
    EXPECT_TRUE(reader.placeIn(folder));
    ASSERT_TRUE(reader.next());
    EXPECT_FALSE(reader.placeIn(folder));
    EXPECT_FALSE(reader.next());
    // Other programs can open the encrypted archive, but only with its password.
    std::string openWithPython =
        "python3 -c 'import sys, zipfile; z = zipfile.ZipFile(sys.argv[1]); assert z.read(\"图/long.txt\", pwd=sys.argv[2].encode()) == b\"a\" * 100000' ";
    // A Python script that raises an exception ends with a status other than 0, so a wrong
    // password or different content shows in the result of `system`.
    EXPECT_EQ(std::system((openWithPython + (folder / "opena.zip").string() + " open").c_str()), 0);
    EXPECT_NE(std::system((openWithPython + (folder / "opena.zip").string() + " shut 2> /dev/null").c_str()), 0);

    Bytes damaged = files::readBytes(folder / "a.zip");
    // A ZIP archive keeps its directory at the end, so the first half has lost it, and the
    // constructor must notice that.
    damaged.resize(damaged.size() / 2);
    files::write(folder / "half.zip", damaged);
    EXPECT_THROW(ZipReader(folder / "half.zip"), Error);
    std::filesystem::remove_all(folder);
}

TEST(Http, ReturnsAnswersAndDescribesFailures) {
    Server server;
    // Returns the body followed by a header, which proves with one text that both arrived.
    server.Post("/echo", [](auto& request, auto& response) {
        response.set_content(request.body + request.get_header_value("X-Hand"), "text/plain");
    });
    server.Get("/round", [](auto&, auto& response) { response.set_redirect("/round"); });
    server.Get("/slow", [](auto&, auto&) { std::this_thread::sleep_for(std::chrono::milliseconds(600)); });
    server.Get("/big", [](auto&, auto& response) { response.set_content(std::string(5000, 'b'), "text/plain"); });

    auto echo =
        http::send({.url = server.at("/echo"), .method = "POST", .headers = {{"X-Hand", "left"}}, .body = {'h', 'i'}})
            .wait();
    EXPECT_TRUE(echo.isGood());
    EXPECT_EQ(echo.text(), "hileft");
    // The URL below contains a space and a character outside ASCII as they are, in the path and
    // partly in the query. The client has to escape them so that the server finds the handler.
    server.Get("/my props/钟", [](auto& request, auto& response) {
        response.set_content(request.get_param_value("for"), "text/plain");
    });
    EXPECT_EQ(http::send({.url = server.at("/my props/钟?for=Ann Lee")}).wait().text(), "Ann Lee");
    struct Case {
        HttpRequest request;
        HttpResult result;
    };
    // In order: a missing page, a redirect to itself, an answer after 0.6 s with a limit of 0.1 s,
    // 5000 bytes with a limit of 4000, and a port where nothing listens.
    for (auto& [request, result] : {Case{{.url = server.at("/nothing")}, HttpResult::ProtocolError},
                                    Case{{.url = server.at("/round"), .maxRedirects = 3}, HttpResult::ConnectionError},
                                    Case{{.url = server.at("/slow"), .timeout = 0.1f}, HttpResult::ConnectionError},
                                    Case{{.url = server.at("/big"), .maxBytes = 4000}, HttpResult::DataProcessingError},
                                    Case{{.url = "http://127.0.0.1:1/"}, HttpResult::ConnectionError}}) {
        auto response = http::send(request).wait();
        EXPECT_EQ(response.result, result) << request.url;
        EXPECT_FALSE(response.error.empty());
    }
    // An unusable URL is the caller's mistake, so `send` throws at once instead of returning a
    // response with an error. Accepting file addresses would let a URL read local files.
    for (const char* url : {"", "no address", "file:///etc/passwd", "ftp://a/b"})
        EXPECT_THROW(http::send({.url = url}), Error) << url;
    // `wait` must still return after `cancel`, with a response that names the reason.
    auto cancelled = http::send({.url = server.at("/slow")});
    cancelled.cancel();
    EXPECT_EQ(cancelled.wait().error, "cancelled");
}

TEST(Http, FindsTheCertificatesOfEachDistribution) {
    std::filesystem::path root = files::temporaryFolder("system");
    EXPECT_EQ(http::systemAuthority(root), "");
    // Files from earlier rounds stay, so each new file must take precedence over those before it.
    // In the last round all three exist, and the third path is returned.
    for (const char* file : {"etc/ssl/ca-bundle.pem", "etc/pki/ca-trust/extracted/pem/tls-ca-bundle.pem",
                             "etc/ssl/certs/ca-certificates.crt"}) {
        files::write(root / file, std::string_view("certificates"));
        EXPECT_EQ(http::systemAuthority(root), root / file);
    }
    std::filesystem::remove_all(root);
}

TEST(Http, ResumesInterruptedDownloads) {
    Server server;
    std::string first;
    for (int i = 0; i < 50000; ++i) first += std::to_string(i);
    // The same characters in reverse, so both versions have the same length. A file made of parts
    // of both could be detected only by its content.
    const std::string second(first.rbegin(), first.rend());
    std::atomic<bool> breaks = true, isNewer = false;
    server.Get("/file", [&](auto& request, auto& response) {
        const std::string& content = isNewer ? second : first;
        std::string tag = isNewer ? "\"two\"" : "\"one\"";
        // Sends the requested range back, so that the test can see from where the client resumed.
        response.set_header("Asked", request.get_header_value("Range"));
        response.set_header("ETag", tag);
        if (breaks) {
            response.set_content_provider(content.size(), "text/plain",
                                          [&content](size_t offset, size_t, httplib::DataSink& sink) {
                                              // Two pieces of 50000 bytes go out, then the
                                              // provider fails and the connection breaks with
                                              // 100000 bytes delivered.
                                              if (offset >= 100000) return false;
                                              sink.write(content.data() + offset, 50000);
                                              return true;
                                          });
        } else {
            // A range is honoured only if the client's tag still fits. Otherwise the range is
            // removed from the request, and httplib sends the whole content.
            bool isSame = request.get_header_value("If-Range") == tag;
            if (!isSame) const_cast<httplib::Request&>(request).ranges.clear();
            response.set_content(content, "text/plain");
        }
    });
    auto folder = files::temporaryFolder("http");
    HttpRequest request{.url = server.at("/file"), .file = folder / "file", .resume = true};
    EXPECT_FALSE(http::send(request).wait().isGood());
    EXPECT_FALSE(std::filesystem::exists(request.file)); // never an incomplete file
    breaks = false;
    HttpResponse rest = http::send(request).wait();
    EXPECT_TRUE(rest.isGood());
    EXPECT_EQ(files::readText(request.file), first);
    // 100000 bytes were stored, but the request repeats the last of them. A range must begin
    // inside the file, so this also works when the stored part is already complete, as in the next
    // case.
    EXPECT_EQ(rest.header("Asked"), "bytes=99999-");

    // The program was killed before it renamed the complete file.
    std::filesystem::rename(request.file, request.file.string() + ".part");
    files::write(request.file.string() + ".mark", std::string_view("\"one\""));
    EXPECT_EQ(http::send(request).wait().error, "");
    EXPECT_EQ(files::readText(request.file), first);

    breaks = true; // when the file has changed on the server, the download starts again
    // Leaves a partial download of the first version. The next request sends that version's tag,
    // which no longer fits, and so gets the second version from its start.
    http::send(request).wait();
    breaks = false;
    isNewer = true;
    EXPECT_TRUE(http::send(request).wait().isGood());
    EXPECT_EQ(files::readText(request.file), second);
    std::filesystem::remove_all(folder);
}

// The cancelled download may still hold data that it has not written to the file.
TEST(Http, ResumesRightAfterACancelledDownload) {
    Server server;
    std::string content;
    for (int i = 0; i < 30000; ++i) content += std::to_string(i);
    std::atomic<bool> stalls = true;
    server.Get("/file", [&](auto&, auto& response) {
        response.set_header("ETag", "\"one\"");
        if (!stalls) return response.set_content(content, "text/plain");
        response.set_content_provider(content.size(), "text/plain", [&](size_t at, size_t, httplib::DataSink& sink) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            // Sends 500 bytes per millisecond up to 10000. After that it sends nothing but keeps
            // the connection open as long as `stalls` is set, so the download can't finish before
            // it is cancelled.
            return at < 10000 ? sink.write(content.data() + at, 500) : stalls.load();
        });
    });
    auto folder = files::temporaryFolder("http");
    // What the cancelled download still does depends on timing, so several rounds are tried, each
    // with its own file.
    for (int i = 0; i < 5; ++i) {
        HttpRequest request{.url = server.at("/file"), .file = folder / std::to_string(i), .resume = true};
        stalls = true;
        HttpCall stopped = http::send(request);
        while (stopped.received() < 10000) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        // Nobody waits for the stopped call before the same file is requested again; that overlap
        // is what the test is about.
        stopped.cancel();
        stalls = false;
        ASSERT_TRUE(http::send(request).wait().isGood());
        ASSERT_EQ(files::readText(request.file), content) << "download " << i;
    }
    std::filesystem::remove_all(folder);
}

TEST(Http, ReportsFailedStorageAndLeavesNoFile) {
    Server server;
    std::atomic<int> sent = 0;
    server.Get("/small", [](auto&, auto& response) { response.set_content("small", "text/plain"); });
    server.Get("/long", [](auto&, auto& response) {
        response.set_header("ETag", "\"long\"");
        // Chunked, so the client isn't told a total size, and the data has no end. The download
        // must stop by itself when it passes `maxBytes`.
        response.set_chunked_content_provider(
            "text/plain", [](size_t, httplib::DataSink& sink) { return sink.write("0123456789", 10); });
    });
    server.Get("/endless", [&](auto&, auto& response) {
        // Announces 2^60 bytes, more than the disk has room for. With `maxBytes` at its maximum,
        // the lack of space is what must end the download.
        response.set_content_provider(size_t(1) << 60, "text/plain", [&](size_t, size_t, httplib::DataSink& sink) {
            ++sent;
            return sink.write("0123456789", 10);
        });
    });
    auto folder = files::temporaryFolder("http");
    files::write(folder / "a file", std::string_view("x"));
    auto below = http::send({.url = server.at("/small"), .file = folder / "a file/below/it"})
                     .wait(); // part of the path is a file
    EXPECT_EQ(below.result, HttpResult::DataProcessingError);
    EXPECT_FALSE(below.error.empty());
    std::filesystem::create_directory(folder / "taken"); // a folder with the file's name
    EXPECT_EQ(http::send({.url = server.at("/small"), .file = folder / "taken"}).wait().result,
              HttpResult::DataProcessingError);
    auto huge =
        http::send({.url = server.at("/endless"), .file = folder / "huge", .resume = true, .maxBytes = UINT64_MAX})
            .wait();
    EXPECT_EQ(huge.result, HttpResult::DataProcessingError);
    EXPECT_NE(huge.error.find("there is no room for huge"), std::string::npos) << huge.error;
    EXPECT_EQ(http::send({.url = server.at("/long"), .file = folder / "long", .resume = true, .maxBytes = 100000})
                  .wait()
                  .result,
              HttpResult::DataProcessingError);
    // The one file left is "a file", written above. A remaining ".part" or ".mark" of a failed
    // download would raise the count.
    EXPECT_EQ(files::list(folder).size(), 1u);
    std::filesystem::remove_all(folder);
}

TEST(Socket, SendsAndReceivesWithoutBlocking) {
    // Port 0 lets the system choose a free port, which `port` then returns.
    TcpListener listener(0, "127.0.0.1");
    EXPECT_FALSE(listener.accept());
    // The system completes the connection before `accept` is called, so one thread can play both
    // sides.
    TcpSocket client = TcpSocket::connect("127.0.0.1", listener.port());
    ASSERT_TRUE(listener.waitToReceive(2));
    auto server = listener.accept();
    ASSERT_TRUE(server);
    uint8_t buffer[16];
    EXPECT_EQ(server->receive(buffer).state, Socket::State::Nothing);
    client.send(viewOf("hello"));
    ASSERT_TRUE(server->waitToReceive(2));
    auto got = server->receive(buffer);
    EXPECT_EQ(textOf({buffer, got.count}), "hello");
    // The end of the stream must count as something to receive, or this wait would last its full
    // 10 seconds and fail.
    std::thread waiting([&] { EXPECT_TRUE(server->waitToReceive(10)); });
    client.shutDown();
    waiting.join();
    EXPECT_EQ(server->receive(buffer).state, Socket::State::Ended);
    // The other side is never accepted or read, so the buffers fill up; with a time limit of 0,
    // `send` must throw instead of blocking.
    TcpSocket ignored = TcpSocket::connect("127.0.0.1", listener.port());
    EXPECT_THROW(ignored.send(Bytes(100000000), 0), SocketError); // more than the system buffers
    int port = listener.port();
    listener.close();
    EXPECT_THROW(TcpSocket::connect("127.0.0.1", port, 1), Error);

    UdpSocket receiver(0, "127.0.0.1");
    UdpSocket sender = UdpSocket::connect("localhost", receiver.port()); // often has an IPv6 address, too
    EXPECT_TRUE(sender.send(viewOf("dot")));
    ASSERT_TRUE(receiver.waitToReceive(2));
    EXPECT_EQ(receiver.receive(buffer).count, 3u);
}

TEST(Socket, StopsWaitingForALookup) {
    auto begun = std::chrono::steady_clock::now();
    EXPECT_THROW(TcpSocket::connect("nowhere.test", 80, 0.1f), SocketError);
    std::stop_source stop;
    std::jthread connects(
        [&] { EXPECT_THROW(TcpSocket::connect("nowhere.test", 80, 60, stop.get_token()), SocketError); });
    // Gives the thread time to get into the lookup, so that the stop request meets a wait that has
    // begun.
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    stop.request_stop();
    connects.join();
    // The replaced lookup sleeps for 20 seconds, so finishing within 5 proves that neither the
    // time limit nor the stop request waited for it.
    EXPECT_LT(std::chrono::steady_clock::now() - begun, std::chrono::seconds(5));
}
