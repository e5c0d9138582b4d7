#include "legacy/link/image_samplers.h"

#include <utility>

#include "config/chip.h"
#include "config/gates.h"
#include "hep.h"
#include "legacy/shader/dump/dump.h"
#include "legacy/shader/opcodes.h"
#include "legacy/shader/operand.h"
#include "legacy/shader/views.h"
#include "support/try.h"
#include "tzc/legacy/link.h"

using namespace tzc;

namespace {

constexpr uint32_t kNameSize = 256;

// What was moved into the operand. Functions that take images are inlined, so the code in front of
// it has what the last call gave them.
sl::Source originOf(const ztSHADER* kernel, uint32_t index, sl::Source source) {
    while (source.isTemp() && index-- > 0) {
        const ztSL_INSTRUCTION& inst = kernel->code[index];
        if (sl::roleOf(inst) != sl::Role::Written || inst.target.index != source.index) continue;
        if (inst.opcode != ztSL_MOV) break;
        source = sl::sourceOf(inst, 0);
    }
    return source;
}

ztSTATUS addPair(ztSHADER* kernel, ztKERNEL_FUNCTION* function, const ztUNIFORM* image,
                 const ztIMAGE_SAMPLER& pair) {
    char name[kNameSize];
    uint32_t length = 0;
    TZC_TRY(ztoOS_PrintStrSafe(name, sizeof name, &length, "sampler#%s#%d", image->name,
                               function->imageSamplerCount));
    const uint32_t type = image->type == ztTYPE_IMAGE_3D_T ? ztTYPE_SAMPLER_3D : ztTYPE_SAMPLER_2D;
    ztUNIFORM* uniform;
    TZC_TRY(ztSHADER_AddUniform(kernel, name, type, /*arrayLength=*/1, image->precision, &uniform));
    uniform->flags = ztUNIFORM_FLAG_COMPILER_MADE;
    uniform->category = ztUNIFORM_SAMPLER_FOR_CL_IMAGE;
    sl::dataFormatOf(uniform) = ztSL_UINT;
    uniform->parent = image->index;
    uniform->auxHalf = function->imageSamplerCount;
    if (pair.isConstantSampler)
        uniform->initializer[0] = pair.sampler;
    else
        uniform->pairedSampler = pair.sampler;
    return ztKERNEL_FUNCTION_AddImageSampler(function, pair.image, pair.isConstantSampler,
                                             pair.sampler);
}

// Gives the place of the pair in the function's list, where it is added if it is new. The two lists
// go in step: its uniform has the same place behind `firstPair`.
ztSTATUS findPair(ztSHADER* kernel, ztKERNEL_FUNCTION* function, uint32_t firstPair,
                  const sl::Source& imageSource, const sl::Source& sampler, uint32_t* number) {
    const ztUNIFORM* image =
        imageSource.isUniform() ? sl::uniformByNumber(kernel, imageSource.number()) : nullptr;
    if (!image || (!sampler.isConstant() && !sampler.isUniform())) return ztSTATUS_INVALID_DATA;
    const ztIMAGE_SAMPLER pair = {static_cast<uint8_t>(image->index), sampler.isConstant(),
                                  sampler.isConstant() ? sampler.bits() : sampler.number()};
    for (*number = 0; *number < function->imageSamplerCount; ++*number) {
        const ztIMAGE_SAMPLER& known = function->imageSamplers[*number];
        // The uniform has the image's whole number, of which the pair keeps 8 bits.
        if (kernel->uniforms[firstPair + *number]->parent == image->index &&
            known.isConstantSampler == pair.isConstantSampler && known.sampler == pair.sampler)
            return ztSTATUS_OK;
    }
    return addPair(kernel, function, image, pair);
}

// Whether the read stays one of an image. Then the pair is for the driver alone, which finds it in
// the function's list. Later chips read integers so when the sampler is a constant; each of the
// three features is the mark of some of them.
bool staysImageRead(const ztSL_INSTRUCTION& read, const sl::Source& sampler, uint32_t flags) {
    const ztHW_CAPS* caps = ztGetHWCaps();
    return sampler.isConstant() && read.source[0].format != ztSL_FLOAT &&
           !(flags & ztLINK_CL_LIBRARY) &&
           (ztHW_HasFeature(caps, TZC_HW_TEMP_REGS_121) ||
            ztHW_HasFeature(caps, TZC_HW_KEEP_IMAGE_READ) || ztHW_HasFeature(caps, TZC_HW_TEXLD_U));
}

}  // namespace

ztSTATUS _ztLinkPairImageSamplers(ztSHADER* kernel, uint32_t flags) {
    ztKERNEL_FUNCTION* function = kernel->currentKernelFunction;
    if (!function) return ztSTATUS_INVALID_DATA;
    bool hasPairs = false;
    const uint32_t firstPair = kernel->uniformCount;
    const auto code = codeOf(kernel);
    for (uint32_t index = 0; index + 1 < code.size(); ++index) {
        ztSL_INSTRUCTION& read = code[index + 1];
        if (code[index].opcode != ztSL_IMAGE_SAMPLER ||
            (read.opcode != ztSL_IMAGE_RD && read.opcode != ztSL_IMAGE_RD_3D))
            continue;
        // Not before: an earlier link has left its pairs, and none of these reads.
        if (!std::exchange(hasPairs, true)) function->imageSamplerCount = 0;
        const sl::Source image = originOf(kernel, index, sl::sourceOf(code[index], 0));
        const sl::Source sampler = originOf(kernel, index, sl::sourceOf(code[index], 1));
        uint32_t pair;
        TZC_TRY(findPair(kernel, function, firstPair, image, sampler, &pair));
        code[index] = {};
        if (staysImageRead(read, sampler, flags)) {
            sl::setSource(read, 0, image.as(read.source[0].format));
        } else {
            read.opcode = ztSL_TEXLD;
            sl::setSource(read, 0, sl::read(kernel->uniforms[firstPair + pair]));
        }
    }
    if (hasPairs && ztSHADER_DumpOptimizerVerbose(kernel))
        sl::dumpTitled("Change image_rd to texld", kernel);
    return ztSTATUS_OK;
}
