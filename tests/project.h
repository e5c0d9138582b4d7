#pragma once

#include <filesystem>

// Where the sources lie, for tests that read files of the project.
std::filesystem::path projectRoot();
