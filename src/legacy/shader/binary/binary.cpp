// Saving and loading a legacy shader: the header of the file, and what a reader works out because
// the image behind it does not say it.
#include <utility>

#include "tzc/legacy/binary.h"

#include "legacy/shader/binary/image.h"
#include "legacy/shader/binary/version.h"
#include "legacy/shader/members/records.h"
#include "legacy/shader/merge/load_kernel.h"
#include "legacy/shader/operand.h"
#include "legacy/shader/refusal.h"
#include "legacy/shader/shader.h"
#include "support/destroyed.h"
#include "tzc/legacy/patch.h"

using namespace tzc;
using sl::Variant;

namespace {

struct Header {
    uint32_t signature;
    uint32_t version;
    uint32_t chipModel;
    uint32_t chipRevision;
    uint32_t compilerType;
    uint32_t compilerVersion;
    uint32_t flags;
    uint32_t clientApiVersion;
    uint32_t payloadSize;
};
static_assert(sizeof(Header) == 36);

constexpr uint32_t kNewestEsVersion = ztCOMPILER_VERSION(4, 0);
constexpr uint32_t kNewestDesktopVersion = ztCOMPILER_VERSION(4, 6);

// The four bytes of a version word, in the order of memory.
#define VERSION_BYTES(word) (word) & 0xff, (word) >> 8 & 0xff, (word) >> 16 & 0xff, (word) >> 24

ztSTATUS write(sl::Stream& io, const ztSHADER* shader, Variant variant,
               const sl::Renumbering& renumbering, uint32_t size) {
    const ztHW_CAPS* caps = ztGetHWCaps();
    Header header = {ztSHADER_MAGIC,     ztBINARY_VERSION,         caps->chipModel,
                     caps->chipRevision, shader->compilerType,     shader->compilerVersion,
                     shader->flags,      shader->clientApiVersion, size - uint32_t{sizeof header}};
    io.bytes(&header, sizeof header);
    sl::Image(io, const_cast<ztSHADER*>(shader), variant, &renumbering).transfer();
    return io.status();
}

ztSTATUS save(const ztSHADER* shader, Variant variant, void* buffer, uint32_t* size) {
    if (!shader) return sl::give(size, 0u);
    TZC_TRY(checkNotDestroyed(shader));
    if (!size) return ztSTATUS_INVALID_ARGUMENT;
    sl::Renumbering renumbering;
    TZC_TRY(renumbering.build(shader, variant));
    sl::Stream counter = sl::Stream::toWrite(nullptr, 0);
    TZC_TRY(write(counter, shader, variant, renumbering, 0));
    const bool fits = !buffer || *size >= counter.position();
    const uint32_t room = std::exchange(*size, counter.position());
    if (!fits)
        return TZC_REFUSE(ztSTATUS_BUFFER_TOO_SMALL, "the saved shader has %u bytes, and %u fit",
                          *size, room);
    if (!buffer) return ztSTATUS_OK;
    if (shader->type >= ztSHADER_TYPE_TCS && shader->type <= ztSHADER_TYPE_GEOMETRY)
        TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
                 "the %s shader is saved, but cannot be loaded: keep what it was built from",
                 sl::stageName(shader));
    sl::Stream writer = sl::Stream::toWrite(buffer, *size);
    return write(writer, shader, variant, renumbering, *size);
}

ztSTATUS checkSystem(const Header& header) {
    const ztHW_CAPS* caps = ztGetHWCaps();
    if (header.version != ztBINARY_VERSION)
        sl::printVersionMismatch(header.version);
    else if (header.chipModel != caps->chipModel)
        ztoOS_Print(
            "ztSHADER_LoadHeader: shader binary file's chipModel 0x%x doesn't match current "
            "chipModel 0x%x.",
            header.chipModel, caps->chipModel);
    else if (header.chipRevision != caps->chipRevision)
        ztoOS_Print(
            "ztSHADER_LoadHeader: shader binary file's chipRevision 0x%x doesn't match current "
            "chipRevision 0x%x.",
            header.chipRevision, caps->chipRevision);
    else
        return ztSTATUS_OK;
    return ztSTATUS_VERSION_MISMATCH;
}

ztSTATUS takeType(ztSHADER* shader, const Header& header) {
    const uint32_t type = header.compilerType >> 16;
    if (shader->type != ztSHADER_TYPE_PRECOMPILED && shader->type != type) {
        ztoOS_Print("ztSHADER_LoadHeader: expected \"%s\" shader type does not exist in binary",
                    sl::stageName(shader));
        return ztSTATUS_INVALID_DATA;
    }
    shader->type = type;
    shader->compilerType = header.compilerType;

    const uint32_t language = sl::languageOf(shader);
    switch (type) {
        case ztSHADER_TYPE_VERTEX:
        case ztSHADER_TYPE_FRAGMENT:
        case ztSHADER_TYPE_LIBRARY:
            if (language == ztLANGUAGE_ES || language == ztLANGUAGE_GL || language == ztLANGUAGE_DX)
                return ztSTATUS_OK;
            break;
        case ztSHADER_TYPE_COMPUTE:
        case ztSHADER_TYPE_CL:
            if ((language == ztLANGUAGE_CL) == (type == ztSHADER_TYPE_CL)) return ztSTATUS_OK;
            break;
        default:
            ztoOS_Print("ztSHADER_LoadHeader: Invalid shader type %d", type);
            return ztSTATUS_INVALID_DATA;
    }
    ztoOS_Print("ztSHADER_LoadHeader: Invalid compiler type \"%c%c\"", language & 0xff,
                language >> 8);
    return ztSTATUS_INVALID_DATA;
}

// A graphics shader may be older than this library, but not newer. Any other must not be older than
// the version that the caller has set in the shader.
ztSTATUS checkCompilerVersion(const ztSHADER* shader, uint32_t stored) {
    const bool isDrawn =
        shader->type == ztSHADER_TYPE_VERTEX || shader->type == ztSHADER_TYPE_FRAGMENT;
    const uint32_t newest =
        sl::languageOf(shader) == ztLANGUAGE_GL ? kNewestDesktopVersion : kNewestEsVersion;
    if (isDrawn && stored > newest)
        ztoOS_Print(
            "ztSHADER_LoadHeader: shader binary file's compiler version of %u.%u.%u:%u is newer "
            "than current version %u.%u.%u:%u\n",
            VERSION_BYTES(stored), VERSION_BYTES(newest));
    else if (!isDrawn && shader->compilerVersion > stored)
        ztoOS_Print(
            "ztSHADER_LoadHeader: shader binary file's compiler version of %u.%u.%u:%u is older "
            "than current version %u.%u.%u:%u\nPlease recompile source",
            VERSION_BYTES(stored), VERSION_BYTES(shader->compilerVersion));
    else
        return ztSTATUS_OK;
    return ztSTATUS_INVALID_DATA;
}

// Storage and io blocks are not in every image.
void forgetMissingBlocks(ztSHADER* shader) {
    for (ztUNIFORM* uniform : uniformsOf(shader))
        if (sl::standsForStorageBlock(uniform) && !shader->storageBlockCount)
            uniform->blockIndex = -1;
    for (ztVARIABLE* variable : variablesOf(shader))
        if (!storageBlocksOf(shader).at(variable->ownerBlock) &&
            !ioBlocksOf(shader).at(variable->ownerBlock))
            variable->ownerBlock = -1;
    if (shader->ioBlockCount) return;
    for (ztATTRIBUTE* attribute : attributesOf(shader)) {
        attribute->ioBlockIndex = -1;
        attribute->flags &= ~uint32_t{ztATTRIBUTE_FLAG_BLOCK_MEMBER};
    }
    for (ztOUTPUT* output : outputsOf(shader)) {
        output->ioBlockIndex = -1;
        output->flags &= ~uint32_t{ztOUTPUT_FLAG_BLOCK_MEMBER};
    }
}

void restoreBlocks(ztSHADER* shader, Variant variant) {
    for (const ztOUTPUT* output : outputsOf(shader))
        if (ztIO_BLOCK* block = ioBlocksOf(shader).at(output->ioBlockIndex))
            block->description.isOutput = true;
    for (const ztUNIFORM_BLOCK* block : uniformBlocksOf(shader)) {
        if (sl::nameOf(block) == ztDEFAULT_UBO_NAME) shader->defaultUboIndex = block->index;
        // The other form says this index itself.
        if (variant == Variant::Kernel && sl::nameOf(block).starts_with(ztCONSTANT_UBO_NAME))
            shader->constantUboIndex = block->index;
    }
}

// The further addresses into the default block, in the order in which they were made. The writer
// has put their offsets where other uniforms have values.
void restoreAddressChains(ztSHADER* shader) {
    for (ztUNIFORM* uniform : uniformsOf(shader)) {
        const ztUNIFORM_BLOCK* block = uniformBlocksOf(shader).at(uniform->blockIndex);
        if (uniform->category != ztUNIFORM_BLOCK_ADDRESS || !uniform->initializer[0] || !block)
            continue;
        uniform->addressChainOffset = std::exchange(uniform->initializer[0], 0);
        // The chain begins at the block's own address, which is no further one.
        ztUNIFORM* last = sl::uniformByNumber(shader, block->uniformIndex);
        if (!last || last->initializer[0] || last->addressChainOffset) continue;
        while (last->addressChainNext) last = last->addressChainNext;
        last->addressChainNext = uniform;
    }
}

// Which components of its register the uniform has, for an upload and for the code of a pipeline.
void restorePlacement(const ztSHADER* shader, ztUNIFORM* uniform) {
    uniform->stageBits.shaderType = shader->type;
    if (uniform->physical == -1 || uniform->address == -1 || sl::isSampler(uniform)) return;
    const uint32_t own = sl::firstComponents(sl::typeInfoOf(uniform).components),
                   first = uniform->address >> 2 & 3;
    uniform->swizzle = uniform->flags & ztUNIFORM_FLAG_HAS_BOUNDS
                           ? +ztSL_SWIZZLE_XYZW
                           : ztSL_ConvertEnable2PackedSwizzle(own << first & ztSL_ENABLE_XYZW);
}

// A shader that blends already has the sampler for it.
void restoreBlendModes(ztSHADER* shader) {
    const auto readsTarget = [](const ztUNIFORM* uniform) {
        return sl::nameOf(uniform) == "#sh_blend_sampler";
    };
    if (uniformsOf(shader).find(readsTarget)) return;
    for (const ztOUTPUT* output : outputsOf(shader))
        shader->blendModeQualifier |= output->layoutQualifier & ztBLEND_ALL;
}

// Works out what the image leaves out, from what it has:
//
//     equations by which it is to blend       those of its outputs
//     links to blocks that are not in it      none
//     further addresses of a block            the offsets that stand in place of their values
//     the place of a uniform's components     its address and its type
//     how an input's components are blended   all as the input itself
//     how many labels were given out          the lowest, as they count from 0xffffffff downwards
//     lengths of a kernel program's arrays    all their dimensions
void restore(ztSHADER* shader, Variant variant) {
    forgetMissingBlocks(shader);
    restoreBlendModes(shader);
    restoreBlocks(shader, variant);
    restoreAddressChains(shader);
    for (ztUNIFORM* uniform : uniformsOf(shader)) restorePlacement(shader, uniform);
    for (ztATTRIBUTE* attribute : attributesOf(shader))
        std::ranges::fill(attribute->componentModes, attribute->shaderMode);
    for (const ztFUNCTION* routine : routinesOf(shader))
        shader->functionLabelCount = std::max(shader->functionLabelCount, 0 - routine->label);
    if (variant == Variant::Graphics) return;
    // The variables of a kernel program count the elements of all dimensions.
    const auto flatten = [](ztVARIABLE* variable) {
        variable->arrayLength = sl::elementCountOf(variable);
    };
    for (ztVARIABLE* variable : variablesOf(shader)) flatten(variable);
    for (const ztFUNCTION* routine : routinesOf(shader))
        for (ztVARIABLE* local : localVariablesOf(routine)) flatten(local);
}

// Of a shader that does not hold together. Its bytes may be damaged. Or whoever built it has left a
// kernel without an end, or without room for its arguments. Once a kernel is loaded, the arguments
// have their places and the room is gone.
ztSTATUS refuseUnsound(const ztSHADER* shader) {
    const bool isLoaded = shader->flags & ztSHADER_FLAG_LOADED_KERNEL;
    for (const ztKERNEL_FUNCTION* kernel : kernelsOf(shader)) {
        if (isLoaded) break;
        if (kernel->function.codeLength) TZC_TRY(sl::checkBody(kernel));
        TZC_TRY(sl::checkRoom(shader, kernel));
    }
    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                      "the stored %s shader is damaged, or was built wrongly",
                      sl::stageName(shader));
}

ztSTATUS read(ztSHADER* shader, Variant variant, const void* buffer, uint32_t size) {
    TZC_TRY(ztSHADER_LoadHeader(shader, buffer, size, nullptr));
    sl::Stream io = sl::Stream::toRead(buffer, size);
    io.advance(sizeof(Header));
    sl::Image(io, shader, variant, nullptr).transfer();
    if (!io.require(io.left() == 0)) {
        if (io.status() == ztSTATUS_OUT_OF_MEMORY) return io.status();
        const bool isKernel = variant == Variant::Kernel;
        ztoOS_Print("ztSHADER_Load%s: the shader is damaged, %sor was stored by ztSHADER_Save%s\n",
                    isKernel ? "Ex" : "", isKernel ? "has no kernels, " : "", isKernel ? "" : "Ex");
        return io.status();
    }
    restore(shader, variant);
    const ztSTATUS status = sl::checkLoaded(shader, variant);
    if (status == ztSTATUS_INVALID_DATA) return refuseUnsound(shader);
    TZC_TRY(status);

    ztKERNEL_FUNCTION* loaded = kernelsOf(shader).find([&](const ztKERNEL_FUNCTION* kernel) {
        return shader->flags & ztSHADER_FLAG_LOADED_KERNEL &&
               kernel->function.flags & ztFUNCTION_FLAG_LOADED_KERNEL;
    });
    return loaded ? sl::selectKernel(shader, loaded) : ztSTATUS_OK;
}

ztSTATUS load(ztSHADER* shader, Variant variant, const void* buffer, uint32_t size) {
    if (!shader) return ztSTATUS_FAILED;
    TZC_TRY(checkNotDestroyed(shader));
    sl::cleanUp(shader);
    const ztSTATUS status = read(shader, variant, buffer, size);
    if (failed(status)) sl::cleanUp(shader);
    return status;
}

}  // namespace

ztSTATUS ztSHADER_Save(const ztSHADER* shader, void* buffer, uint32_t* size) {
    if (shader && !isDestroyed(shader) && shader->kernelFunctionCount && buffer)
        TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
                 "ztSHADER_Save leaves out the kernels of a program, which "
                 "ztSHADER_SaveEx stores");
    return save(shader, Variant::Graphics, buffer, size);
}
ztSTATUS ztSHADER_SaveEx(const ztSHADER* shader, void* buffer, uint32_t* size) {
    return save(shader, Variant::Kernel, buffer, size);
}
ztSTATUS ztSHADER_Load(ztSHADER* shader, const void* buffer, uint32_t size) {
    return load(shader, Variant::Graphics, buffer, size);
}
ztSTATUS ztSHADER_LoadEx(ztSHADER* shader, const void* buffer, uint32_t size) {
    return load(shader, Variant::Kernel, buffer, size);
}

ztSTATUS ztSHADER_LoadHeader(ztSHADER* shader, const void* buffer, uint32_t size,
                             uint32_t* version) {
    TZC_TRY(checkAlive(shader));
    Header header;
    if (!buffer || size < sizeof header)
        return TZC_REFUSE(ztSTATUS_INVALID_DATA, "a stored shader has at least %zu bytes",
                          sizeof header);
    std::memcpy(&header, buffer, sizeof header);
    if (header.signature != ztSHADER_MAGIC) {
        ztoOS_Print("ztSHADER_LoadHeader: Signature does not match with 'SHDR'");
        return ztSTATUS_INVALID_DATA;
    }
    if (version) *version = header.version;
    TZC_TRY(checkSystem(header));
    TZC_TRY(takeType(shader, header));
    TZC_TRY(checkCompilerVersion(shader, header.compilerVersion));
    shader->compilerVersion = header.compilerVersion;
    shader->flags = header.flags;
    shader->clientApiVersion = header.clientApiVersion;

    const uint32_t payloadSize = size - sizeof header;
    if (header.payloadSize == payloadSize) return ztSTATUS_OK;
    ztoOS_Print("ztSHADER_LoadHeader: shader binary size %u does not match actual file size %u",
                payloadSize, header.payloadSize);
    return ztSTATUS_INVALID_DATA;
}

void tzc::sl::printVersionMismatch(uint32_t version) {
    ztoOS_Print(
        "ztSHADER_LoadHeader: shader binary file's version of %u.%u.%u:%u is not compatible "
        "with current version %u.%u.%u:%u\nPlease recompile source.",
        VERSION_BYTES(version), VERSION_BYTES(ztBINARY_VERSION));
}
