#include "game/net/address_family_helper.h"

#include "engine/core/log.h"

using namespace engine;

namespace Varnholt::Framework {

// Always selects IPv4, because the operating system translates addresses itself in networks that only support IPv6. An
// operating system that doesn't would need the translation here.
std::string AddressFamilyHelper::GetIPv6(const std::string& mHost, const std::string&) { return mHost + "&&ipv4"; }

AddressFamilyHelper::Address AddressFamilyHelper::getIPType(const std::string& serverIp,
                                                            const std::string& serverPort) {
    try {
        std::string answer = GetIPv6(serverIp, serverPort);
        size_t mark = answer.find("&&");
        if (mark != std::string::npos && answer.substr(mark + 2) == "ipv6") return {answer.substr(0, mark), true};
    } catch (const std::exception& failure) {
        logError("getIPType err : {0}\n{1}", failure.what(), thrownFrom());
    }
    return {serverIp};
}

}
