// First fit over the components of a register map, and the registers of temps.
#include "legacy/codegen/machine/registers.h"

#include "config/gates.h"

using namespace tzc;

namespace {

uint32_t freeComponents(const ztCODEGEN_REGISTER& reg, ztCG_DYING dying) {
    uint32_t free = 0;
    for (uint32_t component = 0; component < 4; ++component) {
        const int32_t mark = reg.lastUse[component];
        free |= uint32_t{mark == ztCG_FREE || dying.holds(mark)} << component;
    }
    return free;
}

ztSTATUS reportShortage() {
    if (const uint32_t* debug = ztoHAL_GetUserDebugOption(); debug && *debug)
        ztoOS_Print("Error: Not enough register memory");
    return ztSTATUS_NOT_FOUND;
}

// Whether channel c must lie in component c, whatever a swizzle says: so it is with outputs, which
// live to the end, and with the AND behind an UNPACK, since the two become one MC_OP_SWIZZLE.
bool mustStartAtX(const ztLINKTREE* tree, const ztLINKTREE_TEMP& temp) {
    if (temp.lastUse == ztLAST_USE_END) return true;
    for (const ztLINKTREE_ITEM* writer : Chain(temp.definitions)) {
        if (writer->index && tree->shader->code[writer->index - 1].opcode == ztSL_UNPACK)
            return true;
    }
    return false;
}

// Null when no function has to preserve the run.
const uint8_t* findForbidden(const ztCODEGEN* codegen, uint32_t run, std::span<uint8_t> forbidden) {
    if (!codegen->firstPreserver.size() || !codegen->firstPreserver[run]) return nullptr;
    std::ranges::fill(forbidden, 0);
    for (uint32_t at = codegen->firstPreserver[run]; at; at = codegen->preservers[at - 1].next)
        for (uint32_t reg = 0; reg < forbidden.size(); ++reg)
            forbidden[reg] |= codegen->preservers[at - 1].function->written[reg];
    return forbidden.data();
}

}  // namespace

uint32_t _ztCG_MaskToVectorType(uint32_t mask) {
    return ztTYPE_FLOAT + std::bit_width(mask | ztSL_ENABLE_X) - 1;
}

ztSTATUS _ztCG_AllocRegister(std::span<ztCODEGEN_REGISTER> map, const ztCG_REQUEST& request,
                             ztCG_PLACE* place) {
    const ztSHADER_TYPE_INFO& type = sl::typeInfo(request.type);
    const uint64_t length = uint64_t{request.rows} * type.rows;
    if (type.components < 1 || type.components > 4) return reportShortage();
    const uint32_t wanted = sl::firstComponents(type.components);
    const uint32_t lastShift = request.isAligned ? 0 : 4 - type.components;

    for (uint32_t reg = request.firstRegister; reg + length <= map.size(); ++reg) {
        uint32_t free = ztSL_ENABLE_XYZW;
        for (uint32_t row = reg; row < reg + length && free; ++row)
            free &= freeComponents(map[row], request.dying) &
                    ~(request.forbidden ? request.forbidden[row] : 0);
        for (uint32_t shift = 0; free && shift <= lastShift; ++shift) {
            const uint32_t enable = wanted << shift;
            if (enable & ~free) continue;
            *place = {reg, ztSL_ConvertEnable2PackedSwizzle(enable), shift, enable};
            _ztCG_MarkRegisterMap(map.subspan(reg, length), enable, request.mark);
            return ztSTATUS_OK;
        }
    }
    return reportShortage();
}

void _ztCG_MarkRegisterMap(std::span<ztCODEGEN_REGISTER> registers, uint32_t enable, int32_t mark) {
    for (ztCODEGEN_REGISTER& reg : registers)
        for (uint32_t component = 0; component < 4; ++component)
            if (enable >> component & 1) reg.lastUse[component] = mark;
}

void _ztCG_DumpTempRegister(const ztLINKTREE_TEMP& temp) {
    constexpr char kLetters[] = "xyzw";
    char written[5] = {}, read[5] = {};
    for (uint32_t position = 0, count = 0; position < 4; ++position) {
        if (temp.usage >> position & 1) written[count++] = kLetters[position];
        read[position] = kLetters[sl::componentAt(temp.swizzle, position)];
    }
    ztoOS_Print("temp(%d).%s assigned to register r%d.%s (last use %d)", temp.index, written,
                temp.reg, read, temp.lastUse);
}

ztSTATUS _ztCG_AssignTempRegister(ztCODEGEN* codegen, ztLINKTREE_TEMP& temp, ztCG_DYING dying) {
    if (temp.reg >= 0) return ztSTATUS_OK;
    const ztLINKTREE* tree = codegen->tree;
    const auto run = tree::tempsOf(tree).subspan(temp.runStart, temp.runLength);

    uint8_t forbidden[ztCG_PLACEHOLDER_REGISTER];
    const ztCG_REQUEST request = {
        .type = _ztCG_MaskToVectorType(temp.runUsage),
        .rows = temp.runLength,
        .mark = temp.lastUse < 0 ? ztCG_FOR_GOOD : temp.lastUse,
        .isAligned = std::ranges::any_of(
            run, [&](const ztLINKTREE_TEMP& member) { return mustStartAtX(tree, member); }),
        .dying = dying,
        .forbidden = findForbidden(codegen, temp.runStart, forbidden)};
    ztCG_PLACE place;
    TZC_TRY(_ztCG_AllocRegister(codegen->registerMap, request, &place));
    _ztCG_NoteRegisterUse(codegen, place.reg + temp.runLength - 1);
    for (ztLINKTREE_TEMP& member : run) {
        const uint32_t reg = place.reg++;
        // An index that belongs to no array reaches it, and the chip has chosen its register.
        if (member.reg >= 0) continue;
        member.reg = reg;
        member.swizzle = place.swizzle;
        member.shift = place.shift;
        if (ztSHADER_DumpCodeGenVerbose(tree->shader)) _ztCG_DumpTempRegister(member);
    }
    return ztSTATUS_OK;
}

namespace tzc::cg {

ztSTATUS preserve(ztCODEGEN* codegen, const ztLINKTREE_TEMP& temp) {
    if (!codegen->firstPreserver.size())
        TZC_TRY(codegen->firstPreserver.grow(codegen->tree->tempCount));
    uint32_t& first = codegen->firstPreserver[temp.runStart];
    TZC_TRY(codegen->preservers.push({codegen->currentFunction, first}));
    first = codegen->preservers.size();
    return ztSTATUS_OK;
}

void noteWritten(ztCODEGEN* codegen, uint32_t reg, uint32_t count, uint32_t enable) {
    for (uint8_t& written : std::span(codegen->currentFunction->written).subspan(reg, count))
        written |= enable;
}

ztSTATUS takeScratch(ztCODEGEN* codegen, ztCG_REQUEST request, ztCG_PLACE* place) {
    ztSHADER* shader = codegen->tree->shader;
    if (codegen->isPreallocated) request.firstRegister = shader->hwRegisterCount;
    TZC_TRY(_ztCG_AllocRegister(codegen->registerMap, request, place));
    const uint32_t end = place->reg + request.rows;
    _ztCG_NoteRegisterUse(codegen, end - 1);
    noteWritten(codegen, place->reg, request.rows, place->enable);
    codegen->hasScratch |= request.mark == ztCG_SCRATCH;
    if (codegen->isPreallocated)
        shader->scratchRegisterCount =
            std::max(shader->scratchRegisterCount, end - shader->hwRegisterCount);
    return ztSTATUS_OK;
}

ztSTATUS takeScratch(ztCODEGEN* codegen, uint32_t mask, uint32_t* reg) {
    ztCG_PLACE place;
    TZC_TRY(takeScratch(
        codegen, {.type = _ztCG_MaskToVectorType(mask), .mark = ztCG_SCRATCH, .isAligned = true},
        &place));
    *reg = place.reg;
    return ztSTATUS_OK;
}

void releaseScratch(ztCODEGEN* codegen) {
    if (codegen->hasScratch) releaseRegisters(codegen, {});
}

void releaseRegisters(ztCODEGEN* codegen, ztCG_DYING dying) {
    const uint32_t count = std::min(codegen->maxRegister + 1, codegen->registerMap.size());
    for (ztCODEGEN_REGISTER& reg : std::span(codegen->registerMap.begin(), count))
        for (int32_t& mark : reg.lastUse)
            mark = mark == ztCG_SCRATCH || dying.holds(mark) ? ztCG_FREE : mark;
    codegen->hasScratch = false;
}

}  // namespace tzc::cg
