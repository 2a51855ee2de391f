#pragma once

#include <map>
#include <string>
#include <vector>

// What is no Lua, and what scripts name that nobody has: modules, files, classes, values. Each with its file and line.
// `texts` are all of a game, by their files: what one of them defines, others may use.
std::vector<std::string> mistakesInScripts(const std::map<std::string, std::string>& texts);

// What a script tells players, as far as one can see it: texts like "Well again!", and no errors, which begin small.
std::vector<std::string> sentencesIn(const std::string& script);
