#pragma once

#include <map>
#include <string>
#include <vector>

// Returns syntax errors, and uses of modules, files, classes and enumeration values that don't exist, each with file
// and line. `texts` holds all scripts of a game by file name, because scripts may use each other's definitions.
std::vector<std::string> mistakesInScripts(const std::map<std::string, std::string>& texts);

// Returns the strings that look like texts for players, such as "Well again!". Error messages are left out, because
// they begin with a lowercase letter.
std::vector<std::string> sentencesIn(const std::string& script);
