// A file is opened, locked, moved and closed within one call: the library-file lock keeps the other
// threads out, and the lock on the file the other processes.
#include "builtins/library/files.h"

#include "builtins/library/parts.h"
#include "config/gates.h"
#include "legacy/shader/memory.h"
#include "nur/binary/binary.h"
#include "support/destroyed.h"
#include "support/temporary_files.h"
#include "tzc/legacy/binary.h"
#include "tzc/legacy/shader.h"

using namespace tzc;

namespace {

// A row is found by isPatch and type together, as ztLIB_GLSL and ztLIB_CL occur both with and
// without isPatch. Where images make no difference, both columns hold the same name, so the lookup
// needs no special case.
struct FileName {
    bool isPatch;
    uint32_t type;
    const char* withImages;
    const char* without;
};

// clang-format off
constexpr FileName kFileNames[] = {
    {false, ztLIB_GLSL,           "kex_zt_img_builtin.lib", "kex_zt_noimg_builtin.lib"},
    {false, ztLIB_BLEND_EQUATION, "kex_blend_equation.lib", "kex_blend_equation.lib"},
    {false, ztLIB_DX,             "kex_dx_builtin.lib",     "kex_dx_builtin.lib"},
    {false, ztLIB_CL,             "kex_cl_img_builtin.lib", "kex_cl_noimg_builtin.lib"},
    {true,  ztLIB_GLSL,           "kex_zt_img_patch.lib",   "kex_zt_noimg_patch.lib"},
    {true,  ztLIB_CL,             "kex_cl_patch.lib",       "kex_cl_patch.lib"},
    {true,  ztLIB_CL_LONG,        "kex_cl_long_ulong.lib",  "kex_cl_long_ulong.lib"},
    {true,  ztLIB_CL_LONG_DIRECTIVE, "kex_cl_long_directive.lib", "kex_cl_long_directive.lib"},
    {true,  ztLIB_CL_BGRA,        "kex_cl_patch_BGRA.lib",  "kex_cl_patch_BGRA.lib"},
    {true,  ztLIB_CL_R,           "kex_cl_patch_R.lib",     "kex_cl_patch_R.lib"},
    {true,  ztLIB_BLEND,          "kex_blend_patch.lib",    "kex_blend_patch.lib"},
};
// clang-format on

// Where a shader's binary has its type, and the highest that there is.
constexpr uint32_t kShaderTypeOffset = 18;
constexpr uint32_t kLastShaderType = 12;

bool isOn(uint32_t option) {
    return ztGetOptimizerOption()[option];
}

// Closes the file on each way out, early returns included. The handle stays null until the file is
// open, and then there is nothing to close.
struct OpenFile {
    ~OpenFile() {
        if (handle) (void)ztoOS_Close(nullptr, handle);
    }
    void* handle = nullptr;
};

// Owns the bytes from the moment they are stored here, so a function that fails halfway through
// reading or saving needs no cleanup of its own.
struct FileContent {
    ~FileContent() { sl::release(bytes); }
    char* bytes = nullptr;
    uint32_t size = 0;
};

// A shared lock is for reading and an exclusive one for writing. After a failure the caller must
// not touch the content; it returns and leaves closing to OpenFile.
ztSTATUS lockFile(void* file, bool isShared) {
    if (!file) return ztSTATUS_FAILED;
    const ztSTATUS status = ztoOS_LockFile(nullptr, file, isShared);
    if (failed(status) && isShared) ztoOS_Print("_ProcessShLockLibFile:Failed to lock libfile ");
    if (failed(status) && !isShared) ztoOS_Print("_ProcessExLockLibFile:Failed to exlock libfile ");
    return status;
}

ztSTATUS _ProcessUnLockLibFile(void* file) {
    if (!file) return ztSTATUS_FAILED;
    const ztSTATUS status = ztoOS_UnlockFile(nullptr, file);
    if (failed(status)) ztoOS_Print("_ProcessUnLockLibFile:Failed to unlock libfile ");
    return status;
}

// `transfer` is the status of what was done under the lock.
ztSTATUS unlockAfter(ztSTATUS transfer, void* file) {
    // The transfer is over by now, because its status is an argument. The file is thus unlocked
    // even after a failed transfer, whose status then wins over that of the unlocking. A failed
    // unlock alone still makes the whole call fail.
    const ztSTATUS status = _ProcessUnLockLibFile(file);
    return failed(transfer) ? transfer : status;
}

// Finds the length by seeking to the end, then reads everything in one go. The buffer is handed
// over before the reading starts, so the caller has to free it even when this fails.
ztSTATUS readWhole(void* file, const char* path, char** buffer, uint32_t* size) {
    size_t length, count = 0;
    TZC_TRY(ztoOS_Seek(nullptr, file, 0, HEP_SEEK_END));
    TZC_TRY(ztoOS_GetPos(nullptr, file, &length));
    // An empty file is no library. The upper bound keeps the length within the 32 bits of `size`,
    // with room for the one byte more that is allocated.
    if (!length || length >= UINT32_MAX) return ztSTATUS_INVALID_DATA;
    char* bytes = hepAllocate<char>(length + 1);
    if (!bytes) {
        ztoOS_Print("ztSHADER_ReadBufferFromFile:Failed to allocate the mem to buffer ");
        return ztSTATUS_OUT_OF_MEMORY;
    }
    *buffer = bytes;
    // The terminator lies behind the content and is not counted in `size`.
    bytes[length] = 0;
    // Finding the length has left the position at the end, where there would be nothing to read.
    TZC_TRY(ztoOS_Seek(nullptr, file, 0, HEP_SEEK_SET));
    const ztSTATUS status = ztoOS_Read(nullptr, file, length, bytes, &count);
    *size = count;
    // A short read counts as a failure even if the system reports success: with 100 bytes expected
    // and 60 read, the result is ztSTATUS_INVALID_DATA.
    if (failed(status) || count != length) {
        ztoOS_Print("ERROR: Failed to read library shader file %s", path);
        return failed(status) ? status : ztSTATUS_INVALID_DATA;
    }
    if (isOn(ztOPTION_DUMP_CODEGEN_VERBOSE))
        ztoOS_Print("INFO: Successfully read library shader file %s", path);
    return ztSTATUS_OK;
}

// The shader must have been constructed with the type from the file, since that type decides which
// loader is used. A bad header is always answered with ztSTATUS_VERSION_MISMATCH, whatever the
// reason, while a failure behind the header keeps its own status.
ztSTATUS loadLegacyShader(ztSHADER* shader, const FileContent& file, const char* path) {
    uint32_t version;
    const auto load = shader->type == ztSHADER_TYPE_CL ? ztSHADER_LoadEx : ztSHADER_Load;
    const ztSTATUS header = ztSHADER_LoadHeader(shader, file.bytes, file.size, &version);
    const ztSTATUS status = failed(header) ? header : load(shader, file.bytes, file.size);
    if (failed(status))
        ztoOS_Print("ztSHADER_ReadShaderFromFile:Failed to extract the buffer to shader status=%d ",
                    status);
    if (failed(header)) return ztSTATUS_VERSION_MISMATCH;
    if (ztSHADER_DumpCodeGenVerbose(shader))
        ztoOS_Print("ztSHADER_ReadShaderFromFile:  %s,status=%d\n", path, status);
    return status;
}

// Null when the user has chosen none.
const char* chosenDirectory() {
    // Stays null if the variable is not set; the status is ignored for that reason.
    char* directory = nullptr;
    (void)ztoOS_GetEnv(nullptr, "KEX_LIB_SHADER_DIR", &directory);
    return directory;
}

ztSTATUS writeOwn(const ztSHADER* library, const char* path) {
    // Only in the default temporary directory must makeOwnFile() succeed before anything is
    // written. In a directory that the user has chosen, the path is used as it is.
    if (!chosenDirectory() && !makeOwnFile(path)) return ztSTATUS_FAILED;
    return ztSHADER_WriteShaderToFile(library, path);
}

ztSTATUS readOwn(const char* path, ztSHADER** library) {
    // The counterpart of writeOwn(): a file in the temporary directory is read only if isOwnFile()
    // accepts it. A refusal looks like a missing file to the caller, which then compiles the
    // library.
    if (!chosenDirectory() && !isOwnFile(path)) return ztSTATUS_FAILED;
    return ztSHADER_ReadShaderFromFile(path, library);
}

ztSTATUS writeLibrary(const ztSHADER* library, bool isPatch, bool hasImages, uint32_t type) {
    char path[ztLIB_PATH_SIZE];
    TZC_TRY(ztSHADER_GetTemporaryName(isPatch, hasImages, type, path));
    return writeOwn(library, path);
}

ztSTATUS readLibrary(bool isPatch, bool hasImages, uint32_t type, ztSHADER** library) {
    char path[ztLIB_PATH_SIZE];
    TZC_TRY(ztSHADER_GetTemporaryName(isPatch, hasImages, type, path));
    return readOwn(path, library);
}

// The path of the whole library's file and that of one function's part beside it. form() must
// succeed before either is used, and it makes the whole path first because the part's name is
// derived from it.
struct PartPaths {
    ztSTATUS form(bool hasImages, const char* function) {
        TZC_TRY(ztSHADER_GetTemporaryName(/*isPatch=*/false, hasImages, ztLIB_GLSL, whole));
        return namePartFile(whole, function, part) ? ztSTATUS_OK : ztSTATUS_FAILED;
    }
    char whole[ztLIB_PATH_SIZE];
    char part[ztLIB_PATH_SIZE];
};

// Does not look at the directory that the user may have chosen, unlike
// ztSHADER_GetTemporaryName(). That is why the NUR functions below check the ownership of their
// files without exception.
ztSTATUS getNurLibPath(const char* name, char* path) {
    TZC_TRY(tzcGetTemporaryDir(path));
    return ztAppendLibFileName(name, path);
}

}  // namespace

// ---- names

ztSTATUS ztSHADER_GetTemporaryName(uint32_t isPatch, uint32_t hasImages, uint32_t type,
                                   char* path) {
    const char* directory = chosenDirectory();
    // The directory gets less room than the whole path has, which leaves space for the slash and
    // the file name. So `path` must have ztLIB_PATH_SIZE bytes, not just those of the directory.
    TZC_TRY(directory ? ztoOS_StrCopySafe(path, TZC_TEMPORARY_DIR_SIZE, directory)
                      : tzcGetTemporaryDir(path));
    for (const FileName& name : kFileNames) {
        // The flag comes as an integer, and !! turns any nonzero value into 1 before it is
        // compared with a bool.
        if (name.isPatch == !!isPatch && name.type == type)
            return ztAppendLibFileName(hasImages ? name.withImages : name.without, path);
    }
    if (isPatch)
        ztoOS_Print("ztSHADER_GetTemporaryName:Failed to get the Patch BUILTIN LIBTYPE");
    else
        ztoOS_Print("ztSHADER_GetTemporaryName:Failed to get the BUILTIN LIBTYPE");
    return ztAppendLibFileName("", path);  // the directory, which nobody can open as a file
}

// Expects a terminated directory in `path` and extends it in place. The limit is the size of the
// whole buffer, not what is left of it. A null name fails before anything is changed.
ztSTATUS ztAppendLibFileName(const char* name, char* path) {
    if (!name) return ztSTATUS_FAILED;
    TZC_TRY(ztoOS_StrCatSafe(path, ztLIB_PATH_SIZE, "/"));
    return ztoOS_StrCatSafe(path, ztLIB_PATH_SIZE, name);
}

// Puts the function's name in front of the ending: "/tmp/kex_zt_noimg_builtin.lib" and "abs" give
// "/tmp/kex_zt_noimg_builtinabs.lib". `whole` must end in ".lib", as the names of the GLSL library
// do, because that many characters are cut off unchecked.
bool tzc::namePartFile(std::string_view whole, std::string_view function, std::span<char> file) {
    constexpr std::string_view kEnding = ".lib";
    const auto isPlain = [](char c) {
        // Setting bit 0x20 turns a capital into its small letter, as 'K' (0x4B) into 'k' (0x6B),
        // so one range covers both. Slashes and dots do not pass, which keeps the part in the
        // directory of the whole library.
        return c == '_' || (c >= '0' && c <= '9') || ((c | 0x20) >= 'a' && (c | 0x20) <= 'z');
    };
    whole.remove_suffix(kEnding.size());
    // The >= leaves a byte for the terminator: the 25, 3 and 4 characters of the example above
    // make 32 and need a buffer of at least 33. Nothing has been written to `file` when this
    // refuses.
    if (function.size() >= kPartNameSize ||
        whole.size() + function.size() + kEnding.size() >= file.size() ||
        !std::ranges::all_of(function, isPlain))
        return false;
    auto end = file.begin();
    for (const std::string_view piece : {whole, function, kEnding})
        end = std::ranges::copy(piece, end).out;
    *end = 0;
    return true;
}

// ---- bytes

ztSTATUS ztSHADER_WriteBufferToFile(const void* buffer, uint32_t size, const char* path) {
    if (!path) return ztSTATUS_FAILED;
    // Declared before the file, so it is destroyed after it: the file is closed while other
    // threads are still kept out.
    const LibFileLock lock;
    TZC_TRY(lock.status);
    OpenFile file;
    if (const ztSTATUS status = ztoOS_Open(nullptr, path, HEP_OPEN_WRITE, &file.handle);
        failed(status)) {
        ztoOS_Print("ztSHADER_WriteBufferToFile: Failed to open the file %s for writing", path);
        return status;
    }
    TZC_TRY(lockFile(file.handle, /*isShared=*/false));
    const ztSTATUS status = ztoOS_Write(nullptr, file.handle, size, buffer);
    if (failed(status))
        ztoOS_Print("ztSHADER_WriteBufferToFile: Failed to write the buffer to file %s", path);
    return unlockAfter(status, file.handle);
}

ztSTATUS ztSHADER_ReadBufferFromFile(const char* path, char** buffer, uint32_t* size) {
    // On success the caller owns the buffer, and after a failed read it may own one too, so it
    // should start with a null pointer and release whatever is there.
    if (!path || !buffer || !size) return ztSTATUS_FAILED;
    const LibFileLock lock;
    TZC_TRY(lock.status);
    OpenFile file;
    if (const ztSTATUS status = ztoOS_Open(nullptr, path, HEP_OPEN_READ, &file.handle);
        failed(status)) {
        // A missing file is usual before a library is first compiled, so it is only mentioned when
        // dumps are on.
        if (isOn(ztOPTION_DUMP_CODEGEN) || isOn(ztOPTION_DUMP_CODEGEN_VERBOSE))
            ztoOS_Print("ztSHADER_ReadBufferFromFile: Cannot open the library file: %s\n", path);
        return status;
    }
    // Readers in several processes may hold this lock together, but not beside a writer's
    // exclusive one.
    TZC_TRY(lockFile(file.handle, /*isShared=*/true));
    return unlockAfter(readWhole(file.handle, path, buffer, size), file.handle);
}

// ---- legacy shaders

ztSTATUS ztSHADER_WriteShaderToFile(const ztSHADER* shader, const char* path) {
    TZC_TRY(checkAlive(shader));
    if (!path) return ztSTATUS_FAILED;
    // One choice serves both calls below, as the size has to come from the same function that
    // later fills the buffer. ReadShaderFromFile makes the matching choice by the type in the
    // file.
    const auto save = shader->type == ztSHADER_TYPE_CL ? ztSHADER_SaveEx : ztSHADER_Save;
    FileContent file;
    // Without a buffer, this only asks for the size.
    if (const ztSTATUS status = save(shader, nullptr, &file.size); failed(status)) {
        ztoOS_Print("ztSHADER_WriteShaderToFile: Failed to get the buffer size of Shader");
        return status;
    }
    if (const ztSTATUS status = sl::allocate(file.size, &file.bytes); failed(status)) {
        ztoOS_Print("ztSHADER_WriteShaderToFile: Failed to allocate memory for buffer");
        return status;
    }
    if (const ztSTATUS status = save(shader, file.bytes, &file.size); failed(status)) {
        ztoOS_Print("ztSHADER_WriteShaderToFile: Failed to save the shader to buffer status=%d",
                    status);
        return status;
    }
    TZC_TRY(ztSHADER_WriteBufferToFile(file.bytes, file.size, path));
    if (isOn(ztOPTION_DUMP_CODEGEN_VERBOSE))
        ztoOS_Print("INFO:  Successfully write the library shader file %s\n", path);
    return ztSTATUS_OK;
}

ztSTATUS ztSHADER_ReadShaderFromFile(const char* path, ztSHADER** shader) {
    if (!path || !shader) return ztSTATUS_INVALID_ARGUMENT;
    // A shader that is already there is kept, and the file is not even opened. Callers that want
    // the file's content must pass in a null pointer.
    if (*shader) return ztSTATUS_OK;
    FileContent file;
    TZC_TRY(ztSHADER_ReadBufferFromFile(path, &file.bytes, &file.size));
    uint16_t type;
    // The type takes bytes 18 and 19, so a file of 19 bytes is refused and one of 20 gets as far
    // as the check of its type.
    if (file.size < kShaderTypeOffset + sizeof type) return ztSTATUS_VERSION_MISMATCH;
    // Copied rather than read through a cast pointer, which would break the aliasing rules.
    std::memcpy(&type, file.bytes + kShaderTypeOffset, sizeof type);
    // Checked before a shader is constructed from it: 12 still passes, 13 does not.
    if (type > kLastShaderType) {
        ztoOS_Print("ztSHADER_ReadShaderFromFile:Failed to get the shadre type=%d ", type);
        return ztSTATUS_VERSION_MISMATCH;
    }
    ztSHADER* loaded;
    TZC_TRY(ztSHADER_Construct(type, &loaded));
    const ztSTATUS status = loadLegacyShader(loaded, file, path);
    // The caller's pointer is set only after a complete load; a shader that is half loaded is
    // destroyed here.
    if (failed(status))
        (void)ztSHADER_Destroy(loaded);
    else
        *shader = loaded;
    return status;
}

ztSTATUS ztSHADER_WriteBuiltinLibToFile(const ztSHADER* library, uint32_t hasImages,
                                        uint32_t type) {
    return writeLibrary(library, /*isPatch=*/false, hasImages, type);
}
ztSTATUS ztSHADER_ReadBuiltinLibFromFile(uint32_t hasImages, uint32_t type, ztSHADER** library) {
    return readLibrary(/*isPatch=*/false, hasImages, type, library);
}
ztSTATUS ztSHADER_WritePatchLibToFile(const ztSHADER* library, uint32_t hasImages, uint32_t type) {
    return writeLibrary(library, /*isPatch=*/true, hasImages, type);
}
ztSTATUS ztSHADER_ReadPatchLibFromFile(uint32_t hasImages, uint32_t type, ztSHADER** library) {
    return readLibrary(/*isPatch=*/true, hasImages, type, library);
}

ztSTATUS tzc::writeBuiltinPart(const ztSHADER* part, bool hasImages, const char* function) {
    PartPaths paths;
    TZC_TRY(paths.form(hasImages, function));
    return writeOwn(part, paths.part);
}
ztSTATUS tzc::readBuiltinPart(bool hasImages, const char* function, ztSHADER** part) {
    PartPaths paths;
    TZC_TRY(paths.form(hasImages, function));
    // An outdated part is treated like a missing one: the caller then extracts the function from
    // the whole library again and writes a new part.
    if (!isUpToDate(paths.part, paths.whole)) return ztSTATUS_FAILED;
    return readOwn(paths.part, part);
}

// ---- NUR shaders

ztSTATUS ztSHADER_WriteNurLibToFile(const char* name, const NUR_Shader* library) {
    char path[ztLIB_PATH_SIZE];
    TZC_TRY(getNurLibPath(name, path));
    // Comes before the shader is turned into bytes, so that work is not done for a file that
    // cannot be written.
    if (!makeOwnFile(path)) return ztSTATUS_FAILED;
    void* bytes = nullptr;
    FileContent file;
    TZC_TRY(tzcSaveShaderToBinary(library, &bytes, &file.size));
    // From here on `file` releases the bytes, also when the writing fails.
    file.bytes = static_cast<char*>(bytes);
    return ztSHADER_WriteBufferToFile(file.bytes, file.size, path);
}

ztSTATUS ztSHADER_ReadNurLibFromFile(const char* name, NUR_Shader** library) {
    *library = nullptr;
    char path[ztLIB_PATH_SIZE];
    TZC_TRY(getNurLibPath(name, path));
    if (!isOwnFile(path)) return ztSTATUS_FAILED;
    FileContent file;
    TZC_TRY(ztSHADER_ReadBufferFromFile(path, &file.bytes, &file.size));
    // Only refers to the bytes, which `file` still owns and releases on return.
    TZC_IO_BUFFER bytes = {.capacity = file.size, .data = reinterpret_cast<uint8_t*>(file.bytes)};
    return loadShader(&bytes, library);
}

// Here `source` is also a file name in the temporary directory, not a text. If either path cannot
// be formed, the library counts as outdated.
bool tzc::isNurLibUpToDate(const char* name, const char* source) {
    char path[ztLIB_PATH_SIZE], sourcePath[ztLIB_PATH_SIZE];
    return !failed(getNurLibPath(name, path)) && !failed(getNurLibPath(source, sourcePath)) &&
           isUpToDate(path, sourcePath);
}
