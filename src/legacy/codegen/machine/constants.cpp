// The list of a stage's constants. What the code needs is looked for among those that lie in
// registers. If it is not there it gets a place in a register, and when these are full, in the
// stage's constant block, from where the code loads it.
#include "legacy/codegen/machine/constants.h"

#include "legacy/codegen/machine/emit.h"
#include "nur/type/table.h"

using namespace tzc;
using namespace tzc::cg;

namespace {

// The swizzle that reads so many values of an entry from this position on.
uint32_t readInOrder(uint32_t swizzle, uint32_t position, uint32_t count) {
    return sl::composeSwizzles(
        swizzle, ztSL_ConvertEnable2PackedSwizzle(sl::firstComponents(count) << position));
}

bool holdsAt(const ztCG_CONST_ENTRY& entry, uint32_t position, uint32_t mask,
             const uint32_t* values) {
    for (uint32_t component = 0; mask >> component; ++component)
        if (mask >> component & 1 && entry.values[position + component] != values[component])
            return false;
    return true;
}

bool findInRegisters(const ztCODEGEN* codegen, uint32_t mask, const uint32_t* values,
                     ztCG_CONSTANT* constant) {
    const uint32_t count = std::bit_width(mask);
    for (const ztCG_CONST_ENTRY& entry : codegen->constantList) {
        // Where not even a single component found room in a register, no later entry did. There may
        // be very many of these, so the search ends here.
        if (entry.isInTemp && entry.count == 1) break;
        if (entry.isInTemp) continue;
        for (uint32_t position = 0; position + count <= entry.count; ++position) {
            if (!holdsAt(entry, position, mask, values)) continue;
            *constant = {entry.reg, readInOrder(entry.swizzle, position, count), false};
            return true;
        }
    }
    return false;
}

// In dual-16 code a load runs in one thread at a time.
ztSTATUS appendLoad(ztCODEGEN* codegen, TZC_MC_INST load) {
    if (!codegen->isDual16) return _ztCG_AppendInstruction(codegen, load);
    for (const uint32_t thread : {MC_THREAD_0, MC_THREAD_1}) {
        setThread(load, thread);
        TZC_TRY(_ztCG_AppendInstruction(codegen, load));
    }
    return ztSTATUS_OK;
}

// For when the registers are full: the constant gets the next place in the stage's constant block,
// and the code loads it from there. At the end fillConstantBlock() in generate.cpp puts the values
// in. A kernel has no such block.
ztSTATUS loadFromBlock(ztCODEGEN* codegen, ztCG_CONST_ENTRY& entry) {
    const bool isWritingCode = codegen->currentFunction;
    if (!isWritingCode || codegen->isKernel ||
        !tree::hasFeature(codegen->tree, TZC_HW_UNIFORM_BLOCKS))
        return ztSTATUS_LIMIT_EXCEEDED;
    ztSHADER* shader = codegen->tree->shader;
    ztUNIFORM_BLOCK* block = uniformBlocksOf(shader).at(shader->constantUboIndex);
    const ztUNIFORM* address = block ? sl::uniformByNumber(shader, block->uniformIndex) : nullptr;
    const ztCG_VALUE offset = {ztSL_INT, shader->constantUboRegisters * kRegisterBytes};
    if (!address || address->physical < 0 || !_ztCG_FitsImmediate(offset))
        return ztSTATUS_LIMIT_EXCEEDED;

    const uint32_t mask = sl::firstComponents(entry.count);
    TZC_TRY(takeScratch(codegen, mask, &entry.reg));
    TZC_MC_INST load = instruction(MC_OP_LOAD);
    // Small integers are denormal numbers to it.
    if (codegen->hasIsaExtensions) mcSet(load, mcField::kDenorm, 1);
    setDest(load, entry.reg, mask);
    _ztCG_SetSource(load, 0, registerSource(MC_SRC_UNIFORM, address->physical, address->swizzle));
    _ztCG_SetImmediateSource(load, 1, offset);
    TZC_TRY(appendLoad(codegen, load));
    entry.swizzle = ztSL_ConvertEnable2PackedSwizzle(mask);
    entry.isInTemp = true;
    block->byteSize = ++shader->constantUboRegisters * kRegisterBytes;
    return ztSTATUS_OK;
}

}  // namespace

ztSTATUS _ztCG_AllocConstant(ztCODEGEN* codegen, uint32_t mask, const uint32_t* values,
                             ztCG_CONSTANT* constant) {
    if (findInRegisters(codegen, mask, values, constant)) return ztSTATUS_OK;
    ztCG_CONST_ENTRY entry{};
    entry.count = std::bit_width(mask);
    std::copy_n(values, entry.count, entry.values);
    const ztCG_REQUEST request = {.type = _ztCG_MaskToVectorType(mask)};
    if (ztCG_PLACE place; failed(_ztCG_AllocRegister(codegen->constantImage, request, &place))) {
        TZC_TRY(loadFromBlock(codegen, entry));
    } else {
        entry.reg = place.reg;
        entry.swizzle = place.swizzle;
    }
    *constant = {entry.reg, entry.swizzle, entry.isInTemp};
    return codegen->constantList.push(entry);
}

void _ztCG_SetConstSource(TZC_MC_INST& inst, uint32_t slot, const ztCG_CONSTANT& constant) {
    TZC_MC_SRC source = registerSource(constant.isInTemp ? MC_SRC_TEMP : MC_SRC_UNIFORM,
                                       constant.reg, constant.swizzle);
    source.negate = readsRegister(inst, slot) && mcGet(inst, kMcSlots[slot].negate);
    _ztCG_SetSource(inst, slot, source);
}

namespace tzc::cg {

ztSTATUS placeConstant(ztCODEGEN* codegen, TZC_MC_INST& inst, uint32_t slot, uint32_t bits) {
    ztCG_CONSTANT constant;
    TZC_TRY(_ztCG_AllocConstUint1(codegen, &constant, bits));
    _ztCG_SetConstSource(inst, slot, constant);
    return ztSTATUS_OK;
}

bool findConstant(const ztCODEGEN* codegen, const TZC_MC_INST& inst, uint32_t slot,
                  uint32_t* bits) {
    if (ztCG_VALUE value; _ztCG_GetImmediateSource(inst, slot, &value)) {
        *bits = value.bits;
        return true;
    }
    const TZC_MC_SRC source = sourceIn(inst, slot);
    if (source.type != MC_SRC_UNIFORM || source.relative || source.negate || source.absolute)
        return false;
    for (const ztCG_CONST_ENTRY& entry : codegen->constantList) {
        if (entry.isInTemp || entry.reg != source.reg) continue;
        for (uint32_t position = 0; position < entry.count; ++position) {
            if (sl::componentAt(entry.swizzle, position) != sl::componentAt(source.swizzle, X))
                continue;
            *bits = entry.values[position];
            return true;
        }
    }
    return false;
}

}  // namespace tzc::cg
