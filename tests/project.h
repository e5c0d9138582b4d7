#pragma once

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

// Where the sources lie, for tests that read files of the project.
std::filesystem::path projectRoot();

inline std::string projectText(const std::string& path) {
    std::ifstream file(projectRoot() / path);
    return {std::istreambuf_iterator<char>(file), {}};
}
