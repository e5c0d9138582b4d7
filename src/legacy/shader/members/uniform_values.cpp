// What a driver asks of one uniform, and the upload of its values.
#include "config/chip.h"
#include "legacy/shader/members/records.h"
#include "tzc/exe_hints.h"
#include "tzc/hints.h"
#include "tzc/options.h"

using namespace tzc;
using sl::give;

namespace {

constexpr uint32_t kComponentBytes = 4;

// Behind the last element that the code reads, another uniform may lie.
uint32_t rowsOf(const ztUNIFORM* uniform, uint32_t count) {
    const uint32_t length = uniform->usedArraySize ? uniform->usedArraySize : uniform->arrayLength;
    return std::min(count, length) * sl::typeInfoOf(uniform).rows;
}

// Uploads the values as one array element, neither transposed nor converted.
ztSTATUS bind(const ztUNIFORM* uniform, uint32_t address, uint32_t rows, const void* values) {
    const uint32_t columns = sl::typeInfoOf(uniform).components;
    return ztoSHADER_BindUniform(address, uniform->physical, columns, rows, /*arrays=*/1,
                                 /*isRowMajor=*/false, columns * kComponentBytes, kComponentBytes,
                                 values, /*convert=*/false, uniform->stageBits.shaderType);
}

ztSTATUS upload(const ztUNIFORM* uniform, uint32_t count, const void* values) {
    return bind(uniform, uniform->address, rowsOf(uniform, count), values);
}

// With the hints of the linked program the address can also be had where the full linker has placed
// the uniforms: it is counted from the first constant of the stage. On its chips that is also right
// for a program that was linked without it.
ztSTATUS upload(const ztUNIFORM* uniform, uint32_t count, const ztHINTS* hints,
                const void* values) {
    const ztHW_CAPS* caps = ztGetHWCaps();
    uint32_t address = uniform->address;
    const uint32_t rows = rowsOf(uniform, count);
    if (ztHW_HasFeature(caps, TZC_HW_FULL_LINKER) || usesFullLinker(caps)) {
        // A compute stage may lie on the vertex pipe.
        const uint32_t lastBase =
            hints->psConstAddress[0] ? hints->psConstAddress[0] : hints->vsConstAddress;
        const uint32_t bases[] = {hints->vsConstAddress, hints->hsConstAddress,
                                  hints->dsConstAddress, hints->gsConstAddress, lastBase};
        TZC_TRY(ztSHADER_ComputeUniformPhysicalAddress(bases, uniform, &address));
    }
    // In spite of its name TZC_ALLOC_UNIFIED gives each stage a part of its own of the constant
    // registers, or of the sampler slots. In the other modes the stages share them.
    const bool sharesBoth = hints->unifiedConstMode != TZC_ALLOC_UNIFIED &&
                            hints->unifiedSamplerMode != TZC_ALLOC_UNIFIED;
    // For constants of such a program the platform has another call, on chips with this feature.
    if (sharesBoth && ztHW_HasFeature(caps, TZC_HW_UNIFORM_BINDING))
        return bind(uniform, address, rows, values);
    return ztoSHADER_ProgramUniform(address, sl::typeInfoOf(uniform).components, rows, values,
                                    /*convert=*/false, uniform->stageBits.shaderType);
}

bool hasRegister(const ztUNIFORM* uniform) {
    return uniform->physical != -1 && !sl::isSampler(uniform);
}

// A link gives no register to what no code reads, and its value is not missed. Before the link
// nobody keeps a value, and the uniform does not know its stage.
ztSTATUS checkWithoutRegister(const ztUNIFORM* uniform) {
    if (!uniform->stageBits.shaderType)
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                          "'%s' gets a value before its shader is linked", uniform->name);
    if (!sl::isSampler(uniform) && uniform->category != ztUNIFORM_BLOCK_MEMBER) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                      "'%s' %s, and has no constant register for a value", uniform->name,
                      sl::isSampler(uniform) ? "is a sampler" : "lies in a block");
}

// A lookup by name gives null for what is not there.
ztSTATUS checkUpload(const ztUNIFORM* uniform, const void* values) {
    if (!uniform)
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "a uniform that is null gets a value");
    if (values) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "'%s' gets a value, and that is null",
                      uniform->name);
}

ztSTATUS checkUpload(const ztUNIFORM* uniform, const ztHINTS* hints, const void* values) {
    TZC_TRY(checkUpload(uniform, values));
    if (hints) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "'%s' gets a value, and the hints are null",
                      uniform->name);
}

uint32_t stageSlotOf(uint32_t shaderType) {
    switch (shaderType) {
        case ztSHADER_TYPE_VERTEX:
            return ztHINTS_STAGE_VERTEX;
        case ztSHADER_TYPE_TCS:
            return ztHINTS_STAGE_TESS_CONTROL;
        case ztSHADER_TYPE_TES:
            return ztHINTS_STAGE_TESS_EVALUATION;
        case ztSHADER_TYPE_GEOMETRY:
            return ztHINTS_STAGE_GEOMETRY;
        default:
            return ztHINTS_STAGE_FRAGMENT;
    }
}

}  // namespace

ztSTATUS ztSHADER_ComputeUniformPhysicalAddress(const uint32_t bases[5], const ztUNIFORM* uniform,
                                                uint32_t* address) {
    if (!bases || !uniform) return ztSTATUS_INVALID_ARGUMENT;
    const uint32_t component =
        static_cast<uint32_t>(uniform->physical) * 4 + (uniform->swizzle & 3);
    return give(address,
                bases[stageSlotOf(uniform->stageBits.shaderType)] + component * kComponentBytes);
}

ztSTATUS ztUNIFORM_GetType(const ztUNIFORM* uniform, uint32_t* type, uint32_t* arrayLength) {
    return ztUNIFORM_GetTypeEx(uniform, type, nullptr, nullptr, arrayLength);
}
ztSTATUS ztUNIFORM_GetTypeEx(const ztUNIFORM* uniform, uint32_t* type, uint32_t* category,
                             uint32_t* precision, uint32_t* arrayLength) {
    if (!uniform) return ztSTATUS_INVALID_ARGUMENT;
    if (type) *type = uniform->type;
    if (category) *category = sl::typeInfoOf(uniform).category;
    if (precision) *precision = uniform->precision;
    return give(arrayLength, uniform->arrayLength);
}
ztSTATUS ztUNIFORM_GetFlags(const ztUNIFORM* uniform, uint32_t* flags) {
    if (!uniform) return ztSTATUS_INVALID_ARGUMENT;
    return give(flags, uniform->flags);
}
ztSTATUS ztUNIFORM_SetFlags(ztUNIFORM* uniform, uint32_t flags) {
    if (!uniform) return ztSTATUS_INVALID_ARGUMENT;
    uniform->flags = flags;
    return ztSTATUS_OK;
}
ztSTATUS ztUNIFORM_GetName(const ztUNIFORM* uniform, uint32_t* length, const char** name) {
    if (!uniform) return ztSTATUS_INVALID_ARGUMENT;
    return sl::giveName(uniform, length, name);
}
ztSTATUS ztUNIFORM_GetIndex(const ztUNIFORM* uniform, uint16_t* number) {
    if (!uniform) return ztSTATUS_INVALID_ARGUMENT;
    return give(number, uniform->index);
}
ztSTATUS ztUNIFORM_GetSampler(const ztUNIFORM* uniform, uint32_t* sampler) {
    if (!uniform) return ztSTATUS_INVALID_ARGUMENT;
    if (!sl::isSampler(uniform)) return ztSTATUS_NOT_A_SAMPLER;
    return give(sampler, uniform->binding != -1 ? uniform->binding : uniform->physical);
}
ztSTATUS ztUNIFORM_GetFormat(const ztUNIFORM* uniform, uint32_t* format, int32_t* isPointer) {
    if (!uniform) return ztSTATUS_INVALID_ARGUMENT;
    if (format) *format = sl::dataFormatOf(uniform);
    return give(isPointer, +uniform->stageBits.isPointer);
}
ztSTATUS ztUNIFORM_SetFormat(ztUNIFORM* uniform, uint32_t format, int32_t isPointer) {
    if (!uniform) return ztSTATUS_INVALID_ARGUMENT;
    sl::dataFormatOf(uniform) = format;
    uniform->stageBits.isPointer = isPointer;
    return ztSTATUS_OK;
}
uint32_t ztUNIFORM_GetModelViewProjMatrix(const ztUNIFORM* uniform) {
    if (!uniform) return 0;
    return uniform->modelViewProj;
}

ztSTATUS ztUNIFORM_SetValue(const ztUNIFORM* uniform, uint32_t count, const int32_t* values) {
    TZC_TRY(checkUpload(uniform, values));
    return hasRegister(uniform) ? upload(uniform, count, values) : checkWithoutRegister(uniform);
}
ztSTATUS ztUNIFORM_SetValueF(const ztUNIFORM* uniform, uint32_t count, const float* values) {
    TZC_TRY(checkUpload(uniform, values));
    return hasRegister(uniform) ? upload(uniform, count, values) : checkWithoutRegister(uniform);
}
ztSTATUS ztUNIFORM_SetValue_Ex(const ztUNIFORM* uniform, uint32_t count, const ztHINTS* hints,
                               const int32_t* values) {
    TZC_TRY(checkUpload(uniform, hints, values));
    return hasRegister(uniform) ? upload(uniform, count, hints, values)
                                : checkWithoutRegister(uniform);
}
ztSTATUS ztUNIFORM_SetValueF_Ex(const ztUNIFORM* uniform, uint32_t count, const ztHINTS* hints,
                                const float* values) {
    TZC_TRY(checkUpload(uniform, hints, values));
    return hasRegister(uniform) ? upload(uniform, count, hints, values)
                                : checkWithoutRegister(uniform);
}
