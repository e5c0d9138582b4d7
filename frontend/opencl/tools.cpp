// OpenCL C to SPIR-V, by clang and the LLVM translator. They run without a shell and leave no file.
// Optimising is the compiler's work: all they do is keep variables out of memory.
#include <spawn.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstring>
#include <sstream>

#include "opencl.h"

namespace frontend {
namespace {

constexpr std::string_view kExtensionLine = "#pragma OPENCL EXTENSION cl_kex_asm : enable";

// The translator drops the sign of a texel. Calls that do nothing say where there is one.
constexpr std::string_view kSignedTexels =
    "int4 kex_read_signed(int4); int4 kex_write_signed(int4);\n"
    "#pragma clang diagnostic push\n"
    "#pragma clang diagnostic ignored \"-Wpedantic\"\n"
    "#define read_imagei(...) kex_read_signed(read_imagei(__VA_ARGS__))\n"
    "#pragma clang diagnostic pop\n"
    "#define write_imagei(image, at, texel) write_imagei(image, at, kex_write_signed(texel))\n";
// SPIR-V says nothing of a dimension that is not there.
constexpr std::string_view kWorkSizes =
    "#define get_global_offset(axis) ((uint)(axis) < 3 ? get_global_offset(axis) : 0)\n"
    "#line 1\n";

// What the text of the built-in libraries may call, on one line: each stands for one instruction.
std::string extensionDeclarations() {
    std::string text =
        "uint4 kex_asm_longlo(ulong4); uint4 kex_asm_longhi(ulong4);"
        "ulong4 kex_asm_mov_long(uint4 low, uint4 high);";
    for (const auto& [end, texel] :
         {std::pair<std::string, std::string>{"f", "float4"}, {"i", "int4"}, {"ui", "uint4"}}) {
        text += texel + " kex_asm_image_rd_3d_" + end + "(uint4 image, int3 at);";
        text += "void kex_asm_image_wr_" + end + "(uint4 image, int2 at, " + texel + ");";
        text += "void kex_asm_image_wr_3d_" + end + "(uint4 image, int3 at, " + texel + ");";
    }
    return text;
}

[[noreturn]] void fail(const std::string& what, int error) {
    throw Error(Error::BadSource, what + ": " + std::strerror(error));
}

class MemoryFile {
  public:
    explicit MemoryFile(std::string_view bytes = "") {
        if (handle < 0) fail("no file in memory", errno);
        for (size_t done = 0; done < bytes.size();) {
            const ssize_t count = pwrite(handle, bytes.data() + done, bytes.size() - done, done);
            if (count < 0) fail("no room in memory", errno);
            done += count;
        }
    }
    MemoryFile(const MemoryFile&) = delete;
    ~MemoryFile() { close(handle); }

    std::string contents() const {
        std::string bytes;
        char part[1 << 14];
        for (ssize_t count; (count = pread(handle, part, sizeof part, bytes.size())) > 0;)
            bytes.append(part, count);
        return bytes;
    }

    const int handle = memfd_create("opencl", MFD_CLOEXEC);
};

// What the tool makes of its input.
std::string runTool(std::vector<std::string> words, std::string_view input, Error::Kind failure) {
    const MemoryFile in(input), out, log;
    std::vector<char*> arguments;
    for (std::string& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);

    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_adddup2(&files, in.handle, STDIN_FILENO);
    posix_spawn_file_actions_adddup2(&files, out.handle, STDOUT_FILENO);
    posix_spawn_file_actions_adddup2(&files, log.handle, STDERR_FILENO);
    pid_t tool;
    const int error = posix_spawnp(&tool, arguments[0], &files, nullptr, arguments.data(), environ);
    posix_spawn_file_actions_destroy(&files);
    if (error) fail(words[0] + " does not start", error);

    int status;
    while (waitpid(tool, &status, 0) < 0)
        if (errno != EINTR) fail(words[0] + " is lost", errno);
    if (status == 0) return out.contents();
    std::string complaint = log.contents();
    while (complaint.ends_with('\n')) complaint.pop_back();
    throw Error(failure, complaint.empty() ? words[0] + " has failed" : complaint);
}

// Options come from applications, and others than these could make clang load or write files.
void addOptions(std::string_view options, std::vector<std::string>& words) {
    std::istringstream in{std::string(options)};
    for (std::string option, value; in >> option;) {
        if (option.starts_with("-cl-kex-")) continue;
        if ((option == "-D" || option == "-I") && in >> value) option += value;
        const bool hasValue = option.starts_with("-D") || option.starts_with("-I");
        if (!(hasValue && option.size() > 2) && !option.starts_with("-cl-") && option != "-w" &&
            option != "-Werror")
            throw Error(Error::BadSource, "unknown option " + option);
        words.push_back(option);
    }
}

}  // namespace

Spirv compileOpenCl(std::string_view text, std::string_view options) {
    std::string source = std::string(kSignedTexels).append(kWorkSizes).append(text);
    if (const size_t at = source.find(kExtensionLine); at != source.npos)
        source.replace(at, kExtensionLine.size(), extensionDeclarations());

    std::vector<std::string> clang = {"clang", "-c", "-emit-llvm", "--target=spir", "-O0"};
    addOptions("-cl-std=CL1.2 -cl-kernel-arg-info -cl-single-precision-constant", clang);
    addOptions(options, clang);
    // By the newer rule a function that is only inline would have no code.
    clang.push_back("-fgnu89-inline");
    clang.insert(clang.end(), {"-Xclang", "-disable-O0-optnone", "-Xclang", "-fpreserve-vec3-type",
                               "-fno-discard-value-names", "-xcl", "-", "-o", "-"});
    std::vector<std::string> translator = {"llvm-spirv-14",
                                           "--spirv-debug-info-version=ocl-100",
                                           "--preserve-ocl-kernel-arg-type-metadata-through-string",
                                           "-",
                                           "-o",
                                           "-"};
    // A debugger wants the variables with the lines that assign to them.
    if (ztGetOptimizerOption()[ztOPTION_DEBUG_LEVEL])
        clang.push_back("-g");
    else
        translator.push_back("--spirv-mem2reg");
    const std::string bytes =
        runTool(translator, runTool(clang, source, Error::BadSource), Error::NotTranslated);
    Spirv words(bytes.size() / sizeof(uint32_t));
    bytes.copy(reinterpret_cast<char*>(words.data()), words.size() * sizeof(uint32_t));
    return words;
}

ztSTATUS compileOpenClForLibrary(void*, uint32_t length, const char* text, const char* options,
                                 ztSHADER** shader, char** log) {
    return legacy::answerCallback(
        [&] {
            return translateOpenCl(
                compileOpenCl({text, strnlen(text, length)}, options ? options : ""));
        },
        shader, log);
}

}  // namespace frontend
