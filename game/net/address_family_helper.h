#pragma once

#include <string>

namespace Varnholt::Framework {

// Tells which address of a server to use in the network that this device is in.
class AddressFamilyHelper {
public:
    struct Address {
        std::string text;
        bool isIPv6 = false;
    };
    static Address getIPType(const std::string& serverIp, const std::string& serverPort);
    static std::string GetIPv6(const std::string& mHost, const std::string& mPort); // "10.0.0.1&&ipv4"
};

}
