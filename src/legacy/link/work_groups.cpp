#include "legacy/link/work_groups.h"

#include <utility>

#include "config/chip.h"
#include "config/gates.h"
#include "legacy/shader/code/calls.h"
#include "legacy/shader/dump/dump.h"
#include "legacy/shader/emitter.h"
#include "legacy/shader/members/records.h"
#include "legacy/shader/opcodes.h"
#include "legacy/shader/refusal.h"
#include "legacy/shader/shared_temps.h"
#include "legacy/shader/temps.h"
#include "nur/code/group_place.h"

using namespace tzc;

namespace {

bool isShared(const ztSTORAGE_BLOCK* block) {
    return block->blockFlags & ztBLOCK_FLAG_SHARED_VARIABLES;
}
const ztSTORAGE_BLOCK* sharedBlockOf(const ztSHADER* shader) {
    return storageBlocksOf(shader).find(isShared);
}

ztATTRIBUTE* groupIdOf(const ztSHADER* shader) {
    return attributesOf(shader).find(
        [](const ztATTRIBUTE* attribute) { return sl::isBuiltin(attribute, ztBUILTIN_GROUP_ID); });
}

// Whether it reads the address in x of the uniform, and not only the size behind it. A move of the
// whole register counts too: nobody asks for the size of shared variables.
bool readsAddress(const ztSL_INSTRUCTION& inst, uint32_t which, uint32_t uniform) {
    const sl::Source source = sl::sourceOf(inst, which);
    const uint32_t read = sl::hasFlag(inst, sl::kPerComponent) ? sl::positionsRead(inst) : 1;
    return source.isUniform() && source.number() == uniform &&
           sl::componentsRead(source.swizzle, read) & ztSL_ENABLE_X;
}

uint32_t countReaders(const ztSHADER* shader, uint32_t uniform) {
    uint32_t count = 0;
    for (const ztSL_INSTRUCTION& inst : codeOf(shader))
        count += readsAddress(inst, 0, uniform) + readsAddress(inst, 1, uniform);
    return count;
}

// Makes main begin with a MOV of the address, and all others read its target.
ztSTATUS takeAddressOnce(ztSHADER* shader, uint32_t uniform) {
    int32_t start;
    TZC_TRY(ztSHADER_FindMainCodeRange(shader, &start, nullptr));
    if (start < 0) return ztSTATUS_OK;
    sl::Emitter code(shader);
    const sl::Target address = code.newTemp(ztSL_UINT, ztSL_ENABLE_X);
    for (ztSL_INSTRUCTION& inst : codeOf(shader))
        for (const uint32_t which : {0, 1})
            if (readsAddress(inst, which, uniform))
                sl::setSource(inst, which, address.read().as(sl::sourceOf(inst, which).format));
    code.at(start, sl::kCallsEnter)
        .emit(ztSL_MOV, address, sl::read(sl::uniformByNumber(shader, uniform)).x());
    return code.finish();
}

// Each work group that runs gets a part of the memory at the block's address: by its id, modulo the
// number of groups that run at a time, which the register allocator will put in
// (nur/code/group_place.h).
ztSTATUS addGroupOffset(ztSHADER* shader, uint32_t index, uint32_t blockSize) {
    ztATTRIBUTE* groupId = groupIdOf(shader);
    if (!groupId)
        TZC_TRY(ztSHADER_AddAttribute(shader, "gl_WorkGroupID", ztTYPE_UINT_X3, /*arrayLength=*/1,
                                      /*texture=*/false, ztINTERPOLATE_SMOOTH, ztPRECISION_MEDIUM,
                                      &groupId));
    ztUNIFORM* groups = uniformsOf(shader).find(
        [](const ztUNIFORM* uniform) { return sl::kindOf(uniform) == ztUNIFORM_KIND_NUM_GROUPS; });
    if (!groups)
        TZC_TRY(ztSHADER_FindAddUniform(shader, "#num_groups", ztTYPE_UINT_X3, /*arrayLength=*/1,
                                        ztPRECISION_MEDIUM, &groups));
    sl::Emitter code(shader);
    code.before(index);
    const auto scalar = [&](uint32_t opcode, const sl::Source& a, const sl::Source& b) {
        return code.emit(opcode, code.newTemp(ztSL_UINT, ztSL_ENABLE_X), a, b);
    };
    const sl::Source id = sl::read(groupId), count = sl::read(groups);
    const sl::Source row = scalar(ztSL_ADD, scalar(ztSL_MUL, id.z(), count.y()), id.y());
    const sl::Source flat = scalar(ztSL_ADD, scalar(ztSL_MUL, row, count.x()), id.x());
    // Some chips divide only integers of 16 bits. That will do, as the number is a power of two.
    const sl::Target part = code.newTemp(ztSL_UINT16, ztSL_ENABLE_X);
    code.emit(ztSL_MOD, part, flat.as(ztSL_UINT16),
              sl::constant(kGroupCountPlaceholder, ztSL_UINT16));
    code.check(
        ztSHADER_AddVariable(shader, kGroupPlace, ztTYPE_UINT, /*arrayLength=*/1, part.index));
    ztSL_INSTRUCTION& address = shader->code[index];
    address.opcode = ztSL_ADD;
    address.target.format = address.source[0].format = ztSL_UINT;  // a MOV may have any
    sl::setSource(address, 1, scalar(ztSL_MUL, part.read().as(ztSL_UINT), sl::constant(blockSize)));
    return code.finish();
}

// An earlier link may have given them.
bool haveGroupsParts(const ztSHADER* compute) {
    return variablesOf(compute).find(
        [](const ztVARIABLE* variable) { return sl::nameOf(variable) == kGroupPlace; });
}

ztSTATUS checkSharedBlock(const ztSHADER* compute, const ztSTORAGE_BLOCK* shared) {
    if (!shared->byteSize)
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "the code uses the shared variables in '%s', which has no byteSize",
                          shared->name);
    const ztSTORAGE_BLOCK* other = storageBlocksOf(compute).find(
        [&](const ztSTORAGE_BLOCK* block) { return isShared(block) && block != shared; });
    if (!other) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                      "all shared variables lie in one block, and not in '%s' and '%s'",
                      shared->name, other->name);
}

// Code that adds to the address itself wants none, and else the flag may be forgotten.
void warnOfNoParts(const ztSTORAGE_BLOCK* shared, const char* reason) {
    TZC_WARN(ztSTATUS_INVALID_DATA, "all work groups share the memory of '%s', as %s", shared->name,
             reason);
}

// It is enough to add the place of the group to one address, from which the code finds all
// variables. Most code takes it once, by a MOV before all else, and takeAddressOnce() brings other
// code into this form. (Merged objects share the MOV of the first; see sl::handOnSharedAddress.)
ztSTATUS givePartsToGroups(ztSHADER* compute, const ztSTORAGE_BLOCK* shared) {
    const auto code = [&] { return codeOf(compute); };  // which takeAddressOnce() moves
    const auto findMove = [&] {
        return std::ranges::find_if(code(), [&](const ztSL_INSTRUCTION& inst) {
            return inst.opcode == ztSL_MOV && readsAddress(inst, 0, shared->uniformIndex);
        });
    };
    if (countReaders(compute, shared->uniformIndex) > 1 || findMove() == code().end())
        TZC_TRY(takeAddressOnce(compute, shared->uniformIndex));
    const auto move = findMove();
    if (move == code().end()) return ztSTATUS_OK;
    return addGroupOffset(compute, move - code().begin(), shared->byteSize);
}

}  // namespace

ztSTATUS _ztLinkCheckWorkGroup(const ztSHADER* compute) {
    const uint32_t* limits = ztGetGLSLCaps()->words;
    if (compute->kernelFunctionCount && !compute->layout.compute.localSize[0])
        return TZC_REFUSE(ztSTATUS_INVALID_WORK_GROUP_SIZE,
                          "it is ztLinkKernel that takes a program of kernels");
    uint64_t invocations = 1;
    for (const uint32_t size : compute->layout.compute.localSize) {
        invocations *= size;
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

void _ztLinkRestoreWorkGroup(ztSHADER* compute) {
    auto& [size, isDeclared] = compute->layout.compute;
    // A kernel that leaves its size open has another one, which each link chooses anew.
    const bool isFixed = compute->type == ztSHADER_TYPE_COMPUTE || isDeclared;
    for (uint32_t i = 0; i < std::size(size); ++i)
        if (const uint32_t factor = std::exchange(compute->workGroupCutFactors[i], 0);
            factor && isFixed)
            size[i] *= factor;
}

ztSTATUS _ztLinkSharedInGlobalMemory(ztSHADER* compute, bool keepsAddresses) {
    const ztSTORAGE_BLOCK* shared = sharedBlockOf(compute);
    if (!shared || haveGroupsParts(compute) || !countReaders(compute, shared->uniformIndex))
        return ztSTATUS_OK;
    // The block lies in the driver's memory. TZC_PH finds anew what the chip's own can hold.
    for (ztSL_INSTRUCTION& inst : codeOf(compute)) {
        if (inst.opcode == ztSL_LOAD_L) inst.opcode = ztSL_LOAD;
        if (inst.opcode == ztSL_STORE_L) inst.opcode = ztSL_STORE1;
    }
    const bool wantsParts = compute->flags & ztSHADER_FLAG_SHARED_IN_GLOBAL_MEMORY;
    if (keepsAddresses) {  // ztLINK_VALIDATED, which is the same flag as ztLINK_KEEP_OUTPUTS
        if (wantsParts)
            warnOfNoParts(shared, "the link flag ztLINK_KEEP_OUTPUTS gives them no parts of it");
        return ztSTATUS_OK;
    }
    TZC_TRY(checkSharedBlock(compute, shared));
    if (wantsParts) return givePartsToGroups(compute, shared);
    warnOfNoParts(shared, "the compute shader has no ztSHADER_FLAG_SHARED_IN_GLOBAL_MEMORY");
    return ztSTATUS_OK;
}

// All that reads the id gets the sum, but for the address of local memory, which kernels keep in
// a shared temp: that goes by the id on this GPU alone.
ztSTATUS _ztLinkOffsetWorkGroupId(ztSHADER* kernel) {
    const ztATTRIBUTE* groupId = groupIdOf(kernel);
    int32_t start;
    TZC_TRY(ztSHADER_FindMainCodeRange(kernel, &start, nullptr));
    if (!groupId || start < 0 || uniformsOf(kernel).find([](const ztUNIFORM* uniform) {
            return uniform->category == ztUNIFORM_WORK_GROUP_ID_OFFSET;
        }))
        return ztSTATUS_OK;
    ztUNIFORM* offset;
    TZC_TRY(sl::declareUniform(kernel, "#workGroupIdOffset",
                               {.type = ztTYPE_UINT_X3,
                                .precision = ztPRECISION_HIGH,
                                .category = ztUNIFORM_WORK_GROUP_ID_OFFSET},
                               &offset));
    sl::Emitter code(kernel);
    const sl::Target moved = code.newTemp(ztSL_UINT, ztSL_ENABLE_XYZ);
    for (ztSL_INSTRUCTION& inst : codeOf(kernel)) {
        if (kernel->localMemorySize && sl::targetIsTemp(inst) &&
            inst.target.index == sl::kLocalAddressTemp)
            continue;
        for (const uint32_t which : {0, 1}) {
            sl::Source source = sl::sourceOf(inst, which);
            if (source.kind != ztSL_KIND_ATTRIBUTE || source.number() != groupId->index) continue;
            source.kind = ztSL_KIND_TEMP;
            source.index = moved.index;
            sl::setSource(inst, which, source);
        }
    }
    code.at(start, sl::kCallsEnter)
        .emit(ztSL_ADD, moved, sl::read(groupId).swizzled(ztSL_SWIZZLE_XYZZ),
              sl::read(offset).swizzled(ztSL_SWIZZLE_XYZZ));
    TZC_TRY(code.finish());
    if (ztSHADER_DumpOptimizerVerbose(kernel))
        sl::dumpTitled("After calculate workGroupId for multi-GPU.", kernel);
    return ztSTATUS_OK;
}
