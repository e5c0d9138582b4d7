// Makes the instructions that a pattern's replacement rows describe, in front of the matched ones.
#include <algorithm>

#include "lower/engine/pattern.h"
#include "lower/operands.h"
#include "nur/code/labels.h"
#include "nur/emitter.h"
#include "support/memory.h"
#include "support/try.h"
#include "tzc/nur/create.h"
#include "tzc/nur/function.h"

using namespace tzc;

namespace {

using Row = TZC_PATTERN_REPLACE_INST;

// The temporary that takes the place of the matched destination when a matched source lies in the
// same register, and is still read after the first channel is written. No table names so many.
constexpr int8_t kOverlapReference = -int8_t{kPatternTempCount};

// A pattern as it is applied this time.
struct Application {
    std::span<const Row> rows;
    uint32_t flags;
    size_t matchCount;
    // What the last row that wrote each temporary has written.
    const NUR_Operand* written[kPatternTempCount];
};

uint32_t temporaryOf(int8_t reference) {
    return static_cast<uint32_t>(-1 - reference);
}

NUR_Inst* matchedInst(const TZC_PATTERN_CONTEXT* context, size_t index) {
    NUR_Inst* inst = context->matched;
    while (index--) inst = inst->next;
    return inst;
}

NUR_Operand* operandAt(const NUR_Inst* inst, uint32_t slot) {
    return slot == 0 ? inst->dest : slot <= inst->srcCount ? inst->src[slot - 1] : nullptr;
}

TZC_ERR addInst(TZC_PATTERN_CONTEXT* context, uint32_t opcode, NUR_Inst** outInst) {
    NUR_Inst* matched = context->matched;
    if (opcode == kSameOpcode) opcode = matched->opcode;
    if (opcode == kSecondOpcode) opcode = matched->next->opcode;
    TZC_TRY(NUR_Function_AddInstructionBefore(functionOf(matched), opcode, NUR_TYPE_UNKNOWN,
                                              matched, /*keepBlock=*/true, outInst));
    (*outInst)->isFromPattern = 1;
    if (nurOpcodeIsTextureSample(opcode)) (*outInst)->resOpType = matched->resOpType;
    if (opcode == matched->opcode) (*outInst)->isUnaligned = matched->isUnaligned;
    return TZC_OK;
}

// ---- operands

void _tzcPATN_SetDestFromOperand(NUR_Inst* inst, const NUR_Operand* operand) {
    NUR_Operand_Copy(inst->dest, operand);
    NUR_Operand_Change2Dest(inst->dest);
}

TZC_ERR _tzcPATN_SetOperandFrom(NUR_Inst* inst, uint32_t slot, const NUR_Operand* operand) {
    if (slot == 0) {
        _tzcPATN_SetDestFromOperand(inst, operand);
        return TZC_OK;
    }
    for (; inst->srcCount < slot; ++inst->srcCount) {
        TZC_TRY(NUR_Function_NewOperand(functionOf(inst), &inst->src[inst->srcCount]));
    }
    NUR_Operand_Copy(inst->src[slot - 1], operand);
    NUR_Operand_Change2Src_WShift(inst->src[slot - 1]);
    return TZC_OK;
}

void _tzcPATN_SetOperandComponents(const NUR_Shader* shader, NUR_Operand* operand, uint32_t count) {
    const uint32_t component = typeInfo(elementType(shader, operand->typeId)).componentTypeId;
    operand->typeId = vectorType(component, count);
}

// Leaves an operand one channel. That of a packed value still holds several components, so its type
// stays.
void narrow(const NUR_Shader* shader, NUR_Operand* operand, uint32_t channel) {
    if (operand->kind == NUR_OPND_LABEL || !isDefined(operand)) return;
    operand->swizzle =
        operand->isDest ? 1u << channel : NUR_Swizzle_Broadcast(operand->swizzle, channel);
    if (!isPacked(operand)) _tzcPATN_SetOperandComponents(shader, operand, 1);
}

// ---- temporaries

void typeTemporary(const TZC_PATTERN_CONTEXT* context, const Application& application,
                   uint32_t word, NUR_Operand* dest) {
    const bool hasChannels = word & kTypeHasChannels;
    if (application.flags & TZC_PATTERN_UNTYPED_TEMPS) return;
    const uint32_t reference = hasChannels ? 0 : word & kTypeReferenceMask;
    const NUR_Operand* model = reference ? _tzcPATN_FindRefOperand(context, reference)
                                         : matchedInst(context, application.matchCount - 1)->dest;
    dest->typeId = model->typeId;
    // A temporary made from a source holds what that reads in its first channels, whatever the
    // swizzle.
    dest->swizzle = model->isDest ? model->swizzle : leadingChannels(typeInfo(model).channels);
    if (word & kTypeKeepsRounding) dest->rounding = model->rounding;
    if (hasChannels) {
        dest->swizzle = word & kTypeChannelMask;
        _tzcPATN_SetOperandComponents(context->shader, dest, enabledCount(dest));
    }
}

TZC_ERR writeTemporary(TZC_PATTERN_CONTEXT* context, const Application& application, const Row& row,
                       NUR_Inst* inst) {
    const bool standsIn = row.references[0] == kOverlapReference;
    NUR_Symbol*& symbol = context->temporaries[temporaryOf(row.references[0])];
    if (!symbol) {
        const uint32_t precision = standsIn ? NUR_Operand_GetPrecision(context->matched->dest)
                                            : NUR_Inst_ComputeResultPrecision(inst);
        TZC_TRY(addRegister(context->shader, NUR_TYPE_UNKNOWN, precision, &symbol));
    }
    if (standsIn) {
        _tzcPATN_SetDestFromOperand(inst, context->matched->dest);
    } else {
        inst->dest->swizzle = NUR_ENABLE_XYZW;
        typeTemporary(context, application, row.typeWord, inst->dest);
    }
    pointAt(inst->dest, symbol);
    return TZC_OK;
}

// Widens the symbol's type to the channels that this row writes.
TZC_ERR typeSymbol(NUR_Shader* shader, NUR_Symbol* symbol, const NUR_Operand* dest, bool isNew) {
    uint32_t typeId = dest->typeId;
    const NUR_BuiltinTypeInfo& type = typeInfo(typeId);
    if (type.regCount == 1 && !isPacked(dest)) {
        const auto reach = static_cast<uint32_t>(std::bit_width(uint32_t{dest->swizzle}));
        typeId = vectorType(type.componentTypeId,
                            std::max({reach, type.channels, typeInfo(symbol->typeId).channels}));
    }
    if (isNew) return finishTemporary(shader, symbol, typeId);
    symbol->typeId = typeId;
    return TZC_OK;
}

// ---- one row

// A result keeps the line of the instruction that gave it so far: that is where a debugger knows
// the assignment.
void keepLine(const TZC_PATTERN_CONTEXT* context, const Application& application, int8_t target,
              NUR_Inst* inst) {
    const NUR_Operand* dest = target > 0 ? _tzcPATN_FindRefOperand(context, target) : nullptr;
    const NUR_Inst* matched = context->matched;
    for (size_t i = 0; i < application.matchCount && dest; ++i, matched = matched->next)
        if (matched->dest == dest) inst->sourceLocation = matched->sourceLocation;
}

// Gives each slot the operand that the row names there. The sources come before the destination: a
// new temporary gets its precision from them. So where the row names none, the action that makes
// the source runs here already, and again with the others.
TZC_ERR fillSlots(TZC_PATTERN_CONTEXT* context, const Application& application, const Row& row,
                  NUR_Inst* inst, uint32_t channel) {
    const bool narrows = application.flags & TZC_PATTERN_NARROWS;
    for (uint32_t slot = kPatternSlotCount; slot--;) {
        const int8_t reference = row.references[slot];
        if (!reference) {
            if (slot && row.actions[slot]) row.actions[slot](context, inst, operandAt(inst, slot));
            continue;
        }
        if (reference < 0 && slot == 0) {
            TZC_TRY(writeTemporary(context, application, row, inst));
        } else {
            const NUR_Operand* from = reference > 0 ? _tzcPATN_FindRefOperand(context, reference)
                                                    : application.written[temporaryOf(reference)];
            TZC_TRY(_tzcPATN_SetOperandFrom(inst, slot, from));
        }
        if (narrows) narrow(context->shader, operandAt(inst, slot), channel);
    }
    return TZC_OK;
}

TZC_ERR applyRow(TZC_PATTERN_CONTEXT* context, Application& application, const Row& row,
                 uint32_t channel) {
    const int8_t target = row.references[0];
    const bool isNewTemporary = target < 0 && !context->temporaries[temporaryOf(target)];
    NUR_Inst* inst;
    TZC_TRY(addInst(context, row.opcode, &inst));
    if (row.opcode == NUR_OP_LABEL) TZC_TRY(defineNewLabel(functionOf(inst), inst));
    TZC_TRY(fillSlots(context, application, row, inst, channel));
    inst->condition = row.condition >= 0 ? static_cast<uint32_t>(row.condition)
                                         : matchedInst(context, -1 - row.condition)->condition;
    for (uint32_t slot = 0; slot < kPatternSlotCount; ++slot) {  // the destination's comes first
        if (row.actions[slot]) row.actions[slot](context, inst, operandAt(inst, slot));
    }
    TZC_TRY(context->error);

    if (inst->dest) inst->typeId = inst->dest->typeId;
    if (inst->dest && namesSymbol(inst->dest->kind)) keepLine(context, application, target, inst);
    inst->isPacked = context->matched->isPacked && (isPacked(inst->dest) || isPacked(inst->src[0]));
    if (target < 0) {
        application.written[temporaryOf(target)] = inst->dest;
        TZC_TRY(typeSymbol(context->shader, context->temporaries[temporaryOf(target)], inst->dest,
                           isNewTemporary));
    }
    NUR_Label* label = jumpTarget(inst);
    return label ? linkJump(functionOf(inst), inst, label) : TZC_OK;
}

TZC_ERR _tzcPATN_ApplyReplacement(TZC_PATTERN_CONTEXT* context, Application& application,
                                  uint32_t channel) {
    for (const Row& row : application.rows) TZC_TRY(applyRow(context, application, row, channel));
    return TZC_OK;
}

// ---- channel by channel

bool areChannelsAlike(const NUR_Inst* inst) {
    return std::ranges::all_of(sourcesOf(inst), [](const NUR_Operand* source) {
        return !isDefined(source) || (source->kind != NUR_OPND_CONST && isReplicated(source));
    });
}

bool readsOwnResult(const NUR_Inst* inst) {
    return std::ranges::any_of(sourcesOf(inst), [inst](const NUR_Operand* source) {
        return shareRegister(inst->dest, source) && channelsSelected(source) & inst->dest->swizzle;
    });
}

// The rows, writing a temporary in place of the matched destination. No row of a per-channel
// pattern reads that, so the sources stay. Null when memory is out.
Row* _tzcPATN_ClonePattern(TZC_MM* mm, const TZC_PATTERN& pattern) {
    Row* rows = allocArray<Row>(mm, pattern.replacement.size());
    if (!rows) return nullptr;
    const int8_t dest = pattern.match.begin()->references[0];
    std::ranges::transform(pattern.replacement, rows, [dest](Row row) {
        if (row.references[0] == dest) row.references[0] = kOverlapReference;
        return row;
    });
    return rows;
}

void _tzcPATN_FreePattern(TZC_MM* mm, Row* rows) {
    tzcMM_Free(mm, rows);
}

TZC_ERR applyToChannels(TZC_PATTERN_CONTEXT* context, Application& application) {
    const uint32_t channels = application.flags & TZC_PATTERN_ALL_CHANNELS
                                  ? NUR_ENABLE_XYZW + 0u
                                  : context->matched->dest->swizzle;
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        if (!nurEnableHas(channels, channel)) continue;
        TZC_TRY(_tzcPATN_ApplyReplacement(context, application, channel));
    }
    return TZC_OK;
}

TZC_ERR moveToDest(TZC_PATTERN_CONTEXT* context, NUR_Symbol* temporary) {
    NUR_Inst* move;
    TZC_TRY(addInst(context, NUR_OP_MOV, &move));
    _tzcPATN_SetDestFromOperand(move, context->matched->dest);
    clearModifiers(move->dest);  // the rows have saturated and rounded
    move->typeId = move->dest->typeId;
    TZC_TRY(_tzcPATN_SetOperandFrom(move, 1, move->dest));
    pointAt(move->src[0], temporary);
    return TZC_OK;
}

// For rows that compute one channel at a time.
//   sin r1.xy, r2.x    all sources alike: the rows once, for both channels
//   sin r1.xy, r2.xy   the rows for x, then for y
//   sin r1.xy, r1.yx   the same, but x would be overwritten before y reads it: the results are
//                      gathered in a temporary and moved in the end
TZC_ERR applyPerChannel(TZC_PATTERN_CONTEXT* context, const TZC_PATTERN& pattern,
                        Application& application) {
    const NUR_Inst* matched = context->matched;
    if (areChannelsAlike(matched)) {
        application.flags &= ~TZC_PATTERN_SCALAR;
        return _tzcPATN_ApplyReplacement(context, application, NUR_CHANNEL_X);
    }
    if (!readsOwnResult(matched) || enabledCount(matched->dest) == 1) {
        return applyToChannels(context, application);
    }
    Row* rows = _tzcPATN_ClonePattern(context->mm, pattern);
    if (!rows) return TZC_ERR_OUT_OF_MEMORY;
    application.rows = {rows, application.rows.size()};
    const TZC_ERR result = applyToChannels(context, application);
    _tzcPATN_FreePattern(context->mm, rows);
    TZC_TRY(result);
    return moveToDest(context, context->temporaries[temporaryOf(kOverlapReference)]);
}

}  // namespace

// Only the channels that the source reads are copied, of each of its registers.
TZC_ERR tzc::saveSource(TZC_PATTERN_CONTEXT* context, NUR_Operand* source) {
    NUR_Shader* shader = context->shader;
    NUR_Symbol* copy;
    TZC_TRY(addRegister(shader, NUR_TYPE_UNKNOWN, NUR_Operand_GetPrecision(source), &copy));
    TZC_TRY(finishTemporary(shader, copy, source->typeId));
    const uint32_t regCount = std::max(typeInfo(source).regCount, 1u);
    const bool isPlain = regCount == 1 && !isPacked(source);
    for (uint32_t i = 0; i < regCount; ++i) {
        NUR_Inst* move;
        TZC_TRY(addInst(context, NUR_OP_MOV, &move));
        _tzcPATN_SetDestFromOperand(move, source);
        if (!isPlain) move->dest->typeId = vectorType(NUR_TYPE_UINT, enabledCount(move->dest));
        move->typeId = move->dest->typeId;
        TZC_TRY(_tzcPATN_SetOperandFrom(move, 1, move->dest));
        pointAt(move->dest, copy);
        if (i) TZC_TRY(advanceRegister(shader, move->dest, i));
        if (i) TZC_TRY(advanceRegister(shader, move->src[0], i));
    }
    pointAt(source, copy);
    return TZC_OK;
}

TZC_ERR tzc::insertReplacement(TZC_PATTERN_CONTEXT* context, const TZC_PATTERN& pattern) {
    std::ranges::fill(context->temporaries, nullptr);
    if (pattern.flags & TZC_PATTERN_SAVES_SOURCES) {
        for (NUR_Operand* source : sourcesOf(context->matched)) {
            if (shareRegister(context->matched->dest, source)) TZC_TRY(saveSource(context, source));
        }
    }
    Application application = {pattern.replacement, pattern.flags, pattern.match.size(), {}};
    return pattern.flags & TZC_PATTERN_PER_CHANNEL
               ? applyPerChannel(context, pattern, application)
               : _tzcPATN_ApplyReplacement(context, application, NUR_CHANNEL_X);
}
