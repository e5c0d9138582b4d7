// Where a value of NUR lies in ztSL: in a uniform, in an attribute, or in a temp; and in which of
// its channels. With `-RA:on` the registers have been allocated before, which changes this:
//
//                      before                  after
//     a temp is        a virtual register      a register of the chip
//     constant index   in the operand          in its hwRegister, but for that of a uniform
//     channels         begin at x              begin at hwChannel
//     index            in any temp             in the address register; ztSL names it as a temp,
//                                              of which only the component counts
//     LDARR, STARR     as they are             moves of an indexed operand
//
// So `ADD a.xy, a.xy, b.xy` becomes, where a begins at y of register 1 and b at z of register 2:
//
//     ADD  r1.yz, r1.yyzz, r2.zzww
//
// hwChannel of b has made xy to zw. And since component y of a result comes from position y of each
// swizzle, hwChannel of a has moved the two to the positions y and z.
#include <cstdio>

#include "legacy/convert/back/back.h"
#include "legacy/shader/members/records.h"
#include "lower/operands.h"
#include "nur/symbol/reg_symbol.h"

namespace tzc::convert {
namespace {

bool isInput(const NUR_Symbol* variable) {
    return variable && variable->kind == NUR_SYM_VARIABLE &&
           (variable->storageClass == NUR_STORAGE_IN ||
            variable->storageClass == NUR_STORAGE_PATCH_IN);
}

const NUR_Symbol* ownerOf(const NUR_Symbol* symbol) {
    return symbol->kind == NUR_SYM_VIRREG ? variableOf(symbol) : symbol;
}

// Whether component y of the result comes from position y of the operand's swizzle.
bool followsDest(const NUR_Inst* inst, const NUR_Operand* operand) {
    if (NUR_Inst_IsComponentwise(inst)) return true;
    for (uint32_t which = 0; which < inst->srcCount; ++which)
        if (operand == inst->src[which])
            return nurOpcodeSourceFollowsDest(NUR_Opcode_GetInfo(inst->opcode), which);
    return false;
}

}  // namespace

uint32_t BackWriter::_tzcConvBack_GetRegister(const NUR_Symbol* symbol,
                                              const NUR_Operand* operand) {
    if (nur->isRegsAllocated)
        return operand && operand->flags & NUR_OPNDFLAG_HAS_HW_REG ? operand->hwRegister
                                                                   : symbol->hwRegister;
    const uint32_t reg = firstRegOf(symbol);
    if (reg > ztSL_NUMBER_MASK) refuse();
    return reg & ztSL_NUMBER_MASK;
}

uint32_t BackWriter::_tzcConvBack_GetEnable(const NUR_Operand* dest) const {
    return dest->swizzle << (nur->isRegsAllocated ? dest->hwChannel : 0) & ztSL_ENABLE_XYZW;
}

uint32_t BackWriter::_tzcConvBack_GetSwizzle(const NUR_Operand* operand) const {
    uint32_t swizzle = operand->swizzle;
    if (!nur->isRegsAllocated) return swizzle;
    if (namesSymbol(operand->kind) && !hasUniform(operand->symbol)) {
        uint32_t moved = 0;
        for (uint32_t position = 0; position < 4; ++position)
            moved |= std::min(sl::componentAt(swizzle, position) + operand->hwChannel, 3u)
                     << 2 * position;
        swizzle = moved;
    }
    if (inst_->dest && namesSymbol(inst_->dest->kind) && followsDest(inst_, operand))
        swizzle = NUR_Swizzle_SwizzleWShiftEnable(swizzle, 1u << inst_->dest->hwChannel);
    return swizzle;
}

// A built-in input that no attribute stands for: one that lies in a temp, or that a pass has added.
void BackWriter::addInput(const NUR_Symbol* input) {
    int32_t id;
    uint32_t rows, type;
    if (failed(_tzcConvBack_GetBuiltinId(input->nameId, &id))) return refuse();
    ztTYPE_GetTypeAndRowsFromFormat(_tzcConvBack_GetFormat(input->typeId),
                                    typeInfo(input->typeId).componentCount, &rows, &type);
    const char* key = sl::builtinOf(id)->key;
    if (!key) return refuse();
    char name[32];
    std::snprintf(name, sizeof name, "#%s", key);
    if (sl::findByName(variablesOf(shader), nullptr, id))
        return checkErr(attributes_.set(input, -1));
    if (id == ztBUILTIN_VERTEX_ID || id == ztBUILTIN_INSTANCE_ID) {
        check(ztSHADER_AddVariable(shader, name, type, /*arrayLength=*/1,
                                   _tzcConvBack_GetRegister(input, /*operand=*/nullptr)));
        return checkErr(attributes_.set(input, -1));
    }
    ztATTRIBUTE* attribute;
    check(ztSHADER_AddAttribute(shader, name, type, /*arrayLength=*/1, /*texture=*/false, 0,
                                translatePrecision(input->precision), &attribute));
    if (failed(status)) return;
    if (nur->isRegsAllocated) attribute->inputIndex = input->hwRegister;
    checkErr(attributes_.set(input, attribute->index));
}

uint32_t BackWriter::_tzcConvBack_GetSourceKind(const NUR_Operand* operand, uint32_t* outNumber,
                                                uint32_t* outRow) {
    const NUR_Symbol* symbol = operand->symbol;
    *outNumber = *outRow = 0;
    if (hasUniform(symbol)) {
        const ztUNIFORM* uniform = counterpartOf(shader, symbol);
        if (uniform) *outNumber = uniform->index;
        return uniform ? ztSL_KIND_UNIFORM : ztSL_KIND_NONE;
    }
    const NUR_Symbol* owner = ownerOf(symbol);
    if (isInput(owner)) {
        if (!attributes_.find(owner)) addInput(owner);
        const int32_t* position = attributes_.find(owner);
        if (position && *position >= 0) {
            *outNumber = *position;
            *outRow = nur->isRegsAllocated
                          ? _tzcConvBack_GetRegister(symbol, operand) - owner->hwRegister
                          : firstRegOf(symbol) - firstRegOf(owner);
            return ztSL_KIND_ATTRIBUTE;
        }
    } else if (firstRegOf(symbol) == NUR_NONE) {
        return ztSL_KIND_NONE;
    }
    *outNumber = _tzcConvBack_GetRegister(symbol, operand);
    return ztSL_KIND_TEMP;
}

}  // namespace tzc::convert
