// The checks and rewrites that only compute shaders and kernels need.
#include "config/chip.h"
#include "config/gates.h"
#include "legacy/link/blocks/blocks.h"
#include "legacy/link/link.h"
#include "legacy/shader/code/calls.h"
#include "legacy/shader/emitter.h"
#include "legacy/shader/refusal.h"
#include "nur/code/group_place.h"
#include "tzc/legacy/dump.h"

using namespace tzc;

namespace {

constexpr uint32_t kNameSize = 256;

// Gives null when no block carries the shared flag, so both callers test the result before they
// read its size or uniform.
const ztSTORAGE_BLOCK* sharedBlockOf(const ztSHADER* shader) {
    return storageBlocksOf(shader).find([](const ztSTORAGE_BLOCK* block) {
        return block->blockFlags & ztBLOCK_FLAG_SHARED_VARIABLES;
    });
}

// Null when the shader does not declare the group id. addGroupOffset then adds the attribute,
// while _ztLinkOffsetWorkGroupId has nothing to move and leaves.
ztATTRIBUTE* groupIdOf(const ztSHADER* shader) {
    return attributesOf(shader).find(
        [](const ztATTRIBUTE* attribute) { return sl::isBuiltin(attribute, ztBUILTIN_GROUP_ID); });
}

// Each work group that runs gets a part of the memory at the block's address.
ztSTATUS addGroupOffset(ztSHADER* shader, uint32_t index, uint32_t blockSize) {
    ztATTRIBUTE* groupId = groupIdOf(shader);
    if (!groupId)
        TZC_TRY(ztSHADER_AddAttribute(shader, "gl_WorkGroupID", ztTYPE_UINT_X3, 1, false,
                                      ztINTERPOLATE_SMOOTH, ztPRECISION_MEDIUM, &groupId));
    ztUNIFORM* groups = uniformsOf(shader).find(
        [](const ztUNIFORM* uniform) { return sl::kindOf(uniform) == ztUNIFORM_KIND_NUM_GROUPS; });
    if (!groups)
        TZC_TRY(ztSHADER_FindAddUniform(shader, "#num_groups", ztTYPE_UINT_X3, 1,
                                        ztPRECISION_MEDIUM, &groups));
    sl::Emitter code(shader);
    // The new code has to stand in front of the address instruction, which reads its result once
    // it has become an addition.
    code.before(index);
    const auto scalar = [&](uint32_t opcode, const sl::Source& a, const sl::Source& b) {
        return code.emit(opcode, code.newTemp(ztSL_UINT, ztSL_ENABLE_X), a, b);
    };
    const sl::Source id = sl::read(groupId), count = sl::read(groups);
    // The three-part id becomes one number, counted along x first, then y, then z. With 4 x 3 x 2
    // groups, the id (1, 2, 1) gives the row 1 * 3 + 2 = 5 and the flat number 5 * 4 + 1 = 21.
    const sl::Source row = scalar(ztSL_ADD, scalar(ztSL_MUL, id.z(), count.y()), id.y());
    const sl::Source flat = scalar(ztSL_ADD, scalar(ztSL_MUL, row, count.x()), id.x());
    const sl::Target part = code.newTemp(ztSL_UINT16, ztSL_ENABLE_X);
    // The remainder keeps the part below the divisor, so memory is needed for that many groups and
    // not for the whole dispatch. Groups whose numbers are equal by this divisor use the same
    // part.
    code.emit(ztSL_MOD, part, flat.as(ztSL_UINT16),
              sl::constant(kGroupCountPlaceholder, ztSL_UINT16));
    code.check(ztSHADER_AddVariable(shader, kGroupPlace, ztTYPE_UINT, 1, part.index));
    // The index must still name the move that the caller found. Its source 0, the address of the
    // block, stays, and source 1 becomes the distance to this group's part: part 3 of a block of
    // 64 bytes starts 192 bytes in.
    ztSL_INSTRUCTION& address = shader->code[index];
    address.opcode = ztSL_ADD;
    sl::setSource(address, 1, scalar(ztSL_MUL, part.read().as(ztSL_UINT), sl::constant(blockSize)));
    return code.finish();
}

// What was moved into the operand. Functions that take images are inlined, so the code in front of
// it has what the last call gave them.
sl::Source originOf(const ztSHADER* kernel, uint32_t index, sl::Source source) {
    // Walks back from the instruction before index to the nearest write of the temp, and goes on
    // from there with what was moved in. With "mov t5, u3" and "mov t6, t5", t6 leads to t5 and
    // then to u3. A temp that was computed, or that nothing in front writes, comes back as it is,
    // and findPair refuses it.
    while (source.isTemp() && index-- > 0) {
        const ztSL_INSTRUCTION& inst = kernel->code[index];
        if (sl::roleOf(inst) != sl::Role::Written || inst.target.index != source.index) continue;
        if (inst.opcode != ztSL_MOV) break;
        source = sl::sourceOf(inst, 0);
    }
    return source;
}

// Makes the sampler uniform for a pair that findPair has not met. The count of pairs serves as the
// number of the new one in the name and in auxHalf, so the pair itself is entered last.
ztSTATUS addPair(ztSHADER* kernel, ztKERNEL_FUNCTION* function, const ztUNIFORM* image,
                 const ztIMAGE_SAMPLER& pair) {
    char name[kNameSize];
    uint32_t length = 0;
    // The number keeps names apart when one image is read with several samplers: the third pair,
    // of an image "src", is "sampler#src#2".
    TZC_TRY(ztoOS_PrintStrSafe(name, sizeof name, &length, "sampler#%s#%d", image->name,
                               function->imageSamplerCount));
    const uint32_t type = image->type == ztTYPE_IMAGE_3D_T ? ztTYPE_SAMPLER_3D : ztTYPE_SAMPLER_2D;
    ztUNIFORM* uniform;
    TZC_TRY(ztSHADER_AddUniform(kernel, name, type, 1, image->precision, &uniform));
    uniform->flags = ztUNIFORM_FLAG_COMPILER_MADE;
    uniform->category = ztUNIFORM_SAMPLER_FOR_CL_IMAGE;
    sl::dataFormatOf(uniform) = ztSL_UINT;
    uniform->parent = image->index;
    uniform->auxHalf = function->imageSamplerCount;
    // A constant sampler is stored by its bits, any other by the number of its uniform.
    if (pair.isConstantSampler)
        uniform->initializer[0] = pair.sampler;
    else
        uniform->auxIndex = pair.sampler;
    return ztKERNEL_FUNCTION_AddImageSampler(function, pair.image, pair.isConstantSampler,
                                             pair.sampler);
}

ztSTATUS findPair(ztSHADER* kernel, ztKERNEL_FUNCTION* function, const sl::Source& imageSource,
                  const sl::Source& sampler, uint32_t* number) {
    const ztUNIFORM* image =
        imageSource.isUniform() ? sl::uniformByNumber(kernel, imageSource.number()) : nullptr;
    // A pair can be named only if the image leads to a uniform and the sampler to a constant or a
    // uniform. Anything else ends the link.
    if (!image || (!sampler.isConstant() && !sampler.isUniform())) return ztSTATUS_INVALID_DATA;
    const ztIMAGE_SAMPLER pair = {static_cast<uint8_t>(image->index), sampler.isConstant(),
                                  sampler.isConstant() ? sampler.bits() : sampler.number()};
    // The caller's number is the counter itself. When no known pair matches, it stops at the old
    // count, which is the place that addPair fills next.
    for (*number = 0; *number < function->imageSamplerCount; ++*number) {
        const ztIMAGE_SAMPLER& known = function->imageSamplers[*number];
        // The kind of sampler is compared too, since constant bits of 3 and uniform number 3 would
        // otherwise pass for the same sampler.
        if (known.image == pair.image && known.isConstantSampler == pair.isConstantSampler &&
            known.sampler == pair.sampler)
            return ztSTATUS_OK;
    }
    return addPair(kernel, function, image, pair);
}

// A library never keeps its image reads. For other kernels one of the three features is enough.
bool keepsImageReads(uint32_t flags) {
    const ztHW_CAPS* caps = ztGetHWCaps();
    return !(flags & ztLINK_CL_LIBRARY) &&
           (ztHW_HasFeature(caps, TZC_HW_TEMP_REGS_121) ||
            ztHW_HasFeature(caps, TZC_HW_KEEP_IMAGE_READ) || ztHW_HasFeature(caps, TZC_HW_TEXLD_U));
}

}  // namespace

// The product is tested after each factor, so it never exceeds a 32-bit limit before the next
// 32-bit size is multiplied in, and 64 bits hold it. With a limit of 128, a group of 16 x 16 x 1
// is refused at the second factor, at 256.
ztSTATUS _ztLinkCheckWorkGroup(const ztSHADER* compute) {
    const uint32_t* limits = ztGetGLSLCaps()->words;
    uint64_t invocations = 1;
    for (const uint32_t size : compute->layout.compute.localSize) {
        invocations *= size;
        // Zero needs its own test, as a product of zero would pass the limit.
        if (!size || invocations > limits[ztGLSL_WORK_GROUP_INVOCATIONS]) {
            return TZC_REFUSE(
                ztSTATUS_INVALID_WORK_GROUP_SIZE,
                "a work group of %u x %u x %u has no invocations, or more than %u%s",
                compute->layout.compute.localSize[0], compute->layout.compute.localSize[1],
                compute->layout.compute.localSize[2], limits[ztGLSL_WORK_GROUP_INVOCATIONS],
                limits[ztGLSL_WORK_GROUP_INVOCATIONS] ? "" : "; ztInitGLSLCaps sets the limits");
        }
    }
    const ztSTORAGE_BLOCK* shared = sharedBlockOf(compute);
    if (!shared || shared->byteSize <= limits[ztGLSL_SHARED_MEMORY_SIZE]) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_LIMIT_EXCEEDED, "%u bytes of shared memory, of at most %u",
                      static_cast<uint32_t>(shared->byteSize), limits[ztGLSL_SHARED_MEMORY_SIZE]);
}

// Moves shared variables from local to global memory: local loads and stores become global ones,
// and the block's address is shifted for each group by addGroupOffset.
ztSTATUS _ztLinkSharedInGlobalMemory(ztSHADER* compute) {
    const ztSTORAGE_BLOCK* shared = sharedBlockOf(compute);
    if (!shared || !(compute->flags & ztSHADER_FLAG_SHARED_IN_GLOBAL_MEMORY)) return ztSTATUS_OK;
    const auto code = codeOf(compute);
    const auto address = std::ranges::find_if(code, [&](const ztSL_INSTRUCTION& inst) {
        const sl::Source source = sl::sourceOf(inst, 0);
        return inst.opcode == ztSL_MOV && source.isUniform() &&
               source.number() == static_cast<uint32_t>(shared->uniformIndex);
    });
    // Without a move of the block's address there is nothing to shift, so the shader is left
    // before any opcode has changed.
    if (address == code.end()) return ztSTATUS_OK;
    for (ztSL_INSTRUCTION& inst : code) {
        if (inst.opcode == ztSL_LOAD_L) inst.opcode = ztSL_LOAD;
        if (inst.opcode == ztSL_STORE_L) inst.opcode = ztSL_STORE1;
    }
    return addGroupOffset(compute, address - code.begin(), shared->byteSize);
}

// The address of local memory, which kernels keep in temp 2, goes by the id on this core.
ztSTATUS _ztLinkOffsetWorkGroupId(ztSHADER* kernel) {
    constexpr uint32_t kLocalAddressTemp = 2;
    const ztATTRIBUTE* groupId = groupIdOf(kernel);
    int32_t start;
    TZC_TRY(ztSHADER_FindMainCodeRange(kernel, &start, nullptr));
    // The category marks a kernel that has already been through here. Without this test, a second
    // link would add the offset twice.
    if (!groupId || start < 0 || uniformsOf(kernel).find([](const ztUNIFORM* uniform) {
            return uniform->category == ztUNIFORM_WORK_GROUP_ID_OFFSET;
        }))
        return ztSTATUS_OK;
    ztUNIFORM* offset;
    TZC_TRY(ztSHADER_AddUniformEx1(kernel, "#workGroupIdOffset", ztTYPE_UINT_X3, ztPRECISION_HIGH,
                                   -1, -1, -1, 0, nullptr, ztUNIFORM_WORK_GROUP_ID_OFFSET, 0, -1,
                                   -1, 0, nullptr, &offset));
    sl::Emitter code(kernel);
    const sl::Target moved = code.newTemp(ztSL_UINT, ztSL_ENABLE_XYZ);
    for (ztSL_INSTRUCTION& inst : codeOf(kernel)) {
        // The instruction that writes the local address keeps the plain id, but only in kernels
        // that have local memory. Elsewhere temp 2 is a temp like any other.
        if (kernel->localMemorySize && sl::targetIsTemp(inst) &&
            inst.target.index == kLocalAddressTemp)
            continue;
        for (const uint32_t which : {0, 1}) {
            sl::Source source = sl::sourceOf(inst, which);
            if (source.kind != ztSL_KIND_ATTRIBUTE || source.number() != groupId->index) continue;
            // Only kind and index change, so each read keeps its swizzle and format.
            source.kind = ztSL_KIND_TEMP;
            source.index = moved.index;
            sl::setSource(inst, which, source);
        }
    }
    // Emitted after the loop, so that its own read of the attribute is not turned into a read of
    // the temp it writes.
    code.at(start, sl::kCallsEnter)
        .emit(ztSL_ADD, moved, sl::read(groupId).swizzled(ztSL_SWIZZLE_XYZZ),
              sl::read(offset).swizzled(ztSL_SWIZZLE_XYZZ));
    TZC_TRY(code.finish());
    if (ztSHADER_DumpOptimizerVerbose(kernel))
        ztOpt_Dump(nullptr, "After calculate workGroupId for multi-GPU.", nullptr, kernel);
    return ztSTATUS_OK;
}

ztSTATUS _ztLinkConstantsToUniforms(ztSHADER* kernel) {
    if (!ztGetOptimizerOption()[ztOPTION_CREATE_DEFAULT_UBO] || !kernel->uniformBlockCount ||
        !chipHas(TZC_HW_UNIFORM_BLOCKS))
        return ztSTATUS_OK;
    kernel->defaultUBO = 1;
    bool anyInMemory = false;
    // The blocks of a kernel are placed within the vertex and fragment limits added together.
    TZC_TRY(_ztLinkPlaceUniformBlocks(kernel,
                                      tree::constantRegisterLimit(ztSHADER_TYPE_VERTEX) +
                                          tree::constantRegisterLimit(ztSHADER_TYPE_FRAGMENT),
                                      nullptr, &anyInMemory));
    const ztUNIFORM* address = uniformsOf(kernel).find(
        [](const ztUNIFORM* uniform) { return sl::nameOf(uniform) == "#constant_address"; });
    // The name alone is not enough: the uniform must also be of the constant address kind, or the
    // loads have no base to be recognised by.
    if (!address || sl::kindOf(address) != ztUNIFORM_KIND_CONSTANT_ADDRESS)
        return ztSTATUS_INVALID_DATA;
    TZC_TRY(tree::constantLoadsToUniforms(kernel, address));
    if (ztSHADER_DumpOptimizerVerbose(kernel))
        ztOpt_Dump(nullptr, "After UBO Transformation", nullptr, kernel);
    return ztSTATUS_OK;
}

// Handles an image-sampler instruction with the image read directly behind it. Both operands are
// traced to their origins, the pair gets a number, and the read becomes a texture load or takes
// the image directly.
ztSTATUS _ztLinkPairImageSamplers(ztSHADER* kernel, uint32_t flags) {
    ztKERNEL_FUNCTION* function = kernel->currentKernelFunction;
    if (!function) return ztSTATUS_INVALID_DATA;
    function->imageSamplerCount = 0;
    // Taken before any pair is added. New uniforms go to the end in the order of their pairs, so
    // with 10 uniforms at the start, pair 2 is uniform 12. The count of pairs starts at zero for
    // the same reason.
    const uint32_t firstPair = kernel->uniformCount;
    const auto code = codeOf(kernel);
    // Adding one on the left, not subtracting on the right, keeps the bound right for empty code.
    for (uint32_t index = 0; index + 1 < code.size(); ++index) {
        ztSL_INSTRUCTION& read = code[index + 1];
        if (code[index].opcode != ztSL_IMAGE_SAMPLER ||
            (read.opcode != ztSL_IMAGE_RD && read.opcode != ztSL_IMAGE_RD_3D))
            continue;
        const sl::Source image = originOf(kernel, index, sl::sourceOf(code[index], 0));
        const sl::Source sampler = originOf(kernel, index, sl::sourceOf(code[index], 1));
        uint32_t pair;
        TZC_TRY(findPair(kernel, function, image, sampler, &pair));
        // Blanked in place, not removed, so the positions of the other instructions hold. Both
        // operands have been traced by now.
        code[index] = {};
        // The read survives only with a constant sampler and a format other than float on a chip
        // that allows it. Its pair has been entered all the same.
        if (keepsImageReads(flags) && sampler.isConstant() && read.source[0].format != ztSL_FLOAT) {
            sl::setSource(read, 0, image.as(read.source[0].format));
        } else {
            read.opcode = ztSL_TEXLD;
            sl::setSource(read, 0, sl::read(kernel->uniforms[firstPair + pair]));
        }
    }
    if (function->imageSamplerCount && ztSHADER_DumpOptimizerVerbose(kernel))
        ztOpt_Dump(nullptr, "Change image_rd to texld", nullptr, kernel);
    return ztSTATUS_OK;
}
