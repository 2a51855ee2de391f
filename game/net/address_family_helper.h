#pragma once

#include <string>

namespace Varnholt::Framework {

// Selects the address at which the current network can reach a server.
class AddressFamilyHelper {
public:
    struct Address {
        std::string text;
        bool isIPv6 = false;
    };
    static Address getIPType(const std::string& serverIp, const std::string& serverPort);
    static std::string GetIPv6(const std::string& mHost, const std::string& mPort); // returns "10.0.0.1&&ipv4"
};

}
