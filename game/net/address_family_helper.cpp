#include "game/net/address_family_helper.h"

#include "engine/core/log.h"

using namespace engine;

namespace Varnholt::Framework {

// Networks that know IPv6 alone translate names themselves here; a device whose system does not would ask it at this
// point.
std::string AddressFamilyHelper::GetIPv6(const std::string& mHost, const std::string&) { return mHost + "&&ipv4"; }

AddressFamilyHelper::Address AddressFamilyHelper::getIPType(const std::string& serverIp,
                                                            const std::string& serverPort) {
    try {
        std::string told = GetIPv6(serverIp, serverPort);
        size_t mark = told.find("&&");
        if (mark != std::string::npos && told.substr(mark + 2) == "ipv6") return {told.substr(0, mark), true};
    } catch (const std::exception& failure) {
        logError("getIPType err : {0}\n{1}", failure.what(), thrownFrom());
    }
    return {serverIp};
}

}
