/* Writes the files of some shaders into a folder, for the fuzzer to start from. */
#include "bed/nur/random/shader.h"
#include "fuzz/nur_binary_names.h"
#include "fuzz/seed_files.h"
#include "nur/stored_shader.h"

// Saves each shader and puts kNamesMark where the built-in type names stand, the reverse of what
// the fuzzer does before it loads a file. Only the first match is replaced, and a file without the
// names is written as it is.
static std::string fileOf(const ShaderPtr& shader) {
    std::string file = saveShader(shader.get());
    replaceFirst(file, builtinTypeNames(), kNamesMark);
    return file;
}

int main(int argc, char** argv) {
    const SeedFiles files(argc, argv, "nur_binary");
    files.write("empty", fileOf(readShader("VK:vertex")));
    files.write(
        "small",
        fileOf(readShader("VK:vertex\nint global i;\nfunction @main(void)() {\nMOV i, 3\nRET\n}")));
    files.write("rich", fileOf(readShader(kRichShader)));
    files.write("full", fileOf(tzc::test::makeStoredShader()));
    files.write("random", fileOf(makeRandomShader(2, {.instCount = 20, .level = 4})));
}
