#pragma once

#include <map>
#include <string>
#include <vector>

// Returns syntax errors, and uses of modules, files, classes, enumeration values and sounds that don't exist, each with
// file and line. `texts` holds all scripts of a game by file name, because scripts may use each other's definitions.
// `sounds` are the events of all sound banks.
std::vector<std::string> mistakesInScripts(const std::map<std::string, std::string>& texts,
                                           const std::vector<std::string>& sounds);

// Returns the strings that look like texts for players, such as "Well again!". Error messages are left out, because
// they begin with a lowercase letter.
std::vector<std::string> sentencesIn(const std::string& script);
