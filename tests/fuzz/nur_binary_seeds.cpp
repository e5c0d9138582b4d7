/* Writes the files of some shaders into a folder, for the fuzzer to start from. */
#include <fstream>
#include <iostream>

#include "bed/nur/random/shader.h"
#include "fuzz/nur_binary_names.h"
#include "nur/stored_shader.h"

static bool write(const std::string& path, const ShaderPtr& shader) {
    std::string file = saveShader(shader.get());
    replaceFirst(file, builtinTypeNames(), kNamesMark);
    std::ofstream stream(path, std::ios::binary);
    stream << file;
    return stream.good();
}

int main(int argc, char** argv) {
    if (argc != 2) {
        std::cerr << "usage: " << argv[0] << " FOLDER\n";
        return 2;
    }
    const std::string folder = argv[1];
    const bool written =
        write(folder + "/nur_binary_empty", readShader("VK:vertex")) &&
        write(folder + "/nur_binary_small",
              readShader("VK:vertex\nint global i;\nfunction @main(void)() {\nMOV i, 3\nRET\n}")) &&
        write(folder + "/nur_binary_rich", readShader(kRichShader)) &&
        write(folder + "/nur_binary_full", tzc::test::makeStoredShader()) &&
        write(folder + "/nur_binary_random", makeRandomShader(2, {.instCount = 20, .level = 4}));
    if (!written) std::cerr << "cannot write to " << folder << "\n";
    return written ? 0 : 1;
}
