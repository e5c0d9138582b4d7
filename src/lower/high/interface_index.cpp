// The leaves of an input or output are linked, packed and dropped one by one, so no index may lead
// from one to the next. An access that might becomes one access for each leaf, and jumps choose
// among them. Where i.a is one register and i.list the next two:
//
//     ADD v, i.a + x, 1                  JMPC.ge  other, x, 1
//                                        MOV      t, i.a
//                                        JMP      done
//                                other:  SUB      n, x, 1
//                                        MOV      t, i.list + n
//                                done:   ADD      v, t, 1
//
// The leaves that are not meant are never touched: other invocations of a patch may be writing
// them. An ATTR_LD or ATTR_ST stands there itself in place of the MOVs. operands.cpp shows what
// leaves are, and the offset that is `added` in these two.
#include <utility>

#include "lower/high/expand.h"
#include "lower/operands.h"
#include "nur/code/questions.h"
#include "nur/emitter.h"
#include "nur/symbol/reg_symbol.h"
#include "tzc/nur/api.h"

namespace tzc {
namespace {

uint32_t ownEndOf(const NUR_Symbol* leaf) {
    return leaf->firstVirReg + NUR_Symbol_GetVirRegCount(shaderOf(leaf), leaf);
}

// Whether an index may lead on from this leaf. Where one may, joinLeaves() in operands.cpp has set
// `endVirReg` of each leaf to the end of the whole variable. confineInterfaceIndices() sets it back
// to the leaf's own end when all is done.
bool reachesLaterLeaves(const NUR_Symbol* symbol) {
    if (!symbol || symbol->kind != NUR_SYM_VARIABLE) return false;
    switch (symbol->storageClass) {
        case NUR_STORAGE_IN:
        case NUR_STORAGE_OUT:
        case NUR_STORAGE_PATCH_IN:
        case NUR_STORAGE_PATCH_OUT:
            return !holdsStructs(shaderOf(symbol), symbol->typeId) &&
                   symbol->endVirReg > ownEndOf(symbol);
        default:
            return false;
    }
}

bool isAttributeAccess(const NUR_Inst* inst, const NUR_Operand* operand) {
    return inst->opcode == NUR_OP_ATTR_LD ? operand == inst->src[0]
                                          : inst->opcode == NUR_OP_ATTR_ST && operand == inst->dest;
}

bool mayLeaveItsLeaf(const NUR_Inst* inst, const NUR_Operand* operand) {
    if (!operand || !namesSymbol(operand->kind)) return false;
    const NUR_Operand* added = attributeOffsetOf(inst, operand);
    if (!isIndexedByRegister(operand) && !(added && namesSymbol(added->kind))) return false;
    const NUR_Symbol* leaf = NUR_Operand_GetUnderlyingSymbol(operand);
    // In other accesses to such a variable, the index chooses a vertex and not an element.
    return reachesLaterLeaves(leaf) &&
           (!(leaf->flags & NUR_SYMFLAG_ARRAYED_PER_VERTEX) || isAttributeAccess(inst, operand));
}

// The channels of the register that the operand reads or writes.
uint32_t channelsOf(const NUR_Operand* operand) {
    return operand->isDest ? operand->swizzle & NUR_ENABLE_XYZW : channelsSelected(operand);
}

// Writes, in front of an instruction or behind it, the accesses for one of its operands.
class Choice {
  public:
    Choice(Emitter& code, const NUR_Inst* inst, const NUR_Operand* operand)
        : code_(code),
          shader_(code.function()->shader),
          operand_(*operand),
          added_(attributeOffsetOf(inst, operand)),
          channels_(channelsOf(operand)) {}

    // Calls access(operand in one leaf, offset in that leaf) for each leaf. Where an ATTR_LD or
    // ATTR_ST has an `added` offset, the caller puts the new one in its place. Else the operand has
    // it already, as its index.
    template <class Access>
    void write(const Access& access) {
        // Offsets count from the register that the operand names. In its own leaf it may be a later
        // one: the leaf then starts at an offset below 0, which wraps, and wraps back when it is
        // subtracted.
        const uint32_t base = firstRegOf(operand_.symbol);
        const Value offset = wholeOffset();
        NUR_Label* done = code_.newLabel();
        NUR_Symbol* first = NUR_Operand_GetUnderlyingSymbol(&operand_);
        for (NUR_Symbol* leaf = nextFitting(first->firstVirReg, first->endVirReg); leaf;) {
            NUR_Symbol* next = nextFitting(ownEndOf(leaf), first->endVirReg);
            NUR_Label* other = next ? code_.newLabel() : nullptr;
            if (next) code_.jumpIf(NUR_COND_GE, offset, ownEndOf(leaf) - base, other);
            accessLeaf(leaf, offset, leaf->firstVirReg - base, access);
            if (next) {
                code_.jump(done);
                code_.place(other);
            }
            leaf = next;
        }
        code_.place(done);
    }

  private:
    // The operand's constant offset, its index register and what is `added`.
    Value wholeOffset() {
        Value sum = constantOffsetOf(&operand_);
        if (isIndexedByRegister(&operand_)) {
            const Value index(symbolAt(shader_, indexSymbolId(&operand_)), NUR_TYPE_UINT);
            // The channel in which the index lies, for all lanes: YYYY is channel 1 in each.
            sum = code_.add(
                NUR_TYPE_UINT,
                index.withSwizzle((operand_.indexMode - NUR_INDEX_X) * NUR_SWIZZLE_YYYY), sum);
        }
        return added_ ? code_.add(NUR_TYPE_UINT, Value(added_).x().as(NUR_TYPE_UINT), sum) : sum;
    }

    // The first leaf from that register on that can be meant: it has all of the operand's channels.
    NUR_Symbol* nextFitting(uint32_t number, uint32_t end) const {
        while (number < end) {
            const NUR_Symbol* reg = NUR_Shader_FindVirRegSymbol(shader_, number);
            NUR_Symbol* leaf = variableOf(reg);
            if (!(channels_ & ~leadingChannels(typeInfo(reg->typeId).channels))) return leaf;
            number = ownEndOf(leaf);
        }
        return nullptr;
    }

    // The leaf starts at the offset `start`.
    template <class Access>
    void accessLeaf(NUR_Symbol* leaf, const Value& offset, uint32_t start, const Access& access) {
        NUR_Operand inside = operand_;
        inside.indexWord = 0;
        inside.symbol = NUR_Symbol_IsVirRegBacked(leaf)
                            ? NUR_Shader_FindVirRegSymbol(shader_, leaf->firstVirReg)
                            : leaf;
        if (ownEndOf(leaf) == leaf->firstVirReg + 1) return access(inside, Value(0u));
        const Value index = code_.sub(NUR_TYPE_UINT, offset, start);
        if (!added_ && index.symbol()) {  // there is none after a failure of the emitter
            NUR_Operand_SetRelIndexing(&inside, index.symbol()->id);
            inside.indexMode = NUR_INDEX_X;
        }
        access(inside, index);
    }

    Emitter& code_;
    NUR_Shader* shader_;
    const NUR_Operand operand_;
    const NUR_Operand* added_;
    uint32_t channels_;
};

// The operand names a new register instead, t above, which is moved from the leaves or to them. A
// result that may stay as it is, as that of a CMOV, is moved there first.
//
// Each channel keeps its place, so that the operand's swizzle still fits: for i.list[x].yz the
// register has x, y and z, and only y and z are moved.
TZC_ERR goThroughRegister(NUR_Inst* inst, NUR_Operand* operand) {
    const uint32_t enable = channelsOf(operand);
    const uint32_t typeId =
        NUR_TypeId_ComposeNonOpaqueType(componentOf(operand), std::bit_width(enable), 1);
    const uint32_t swizzle = NUR_Enable_2_Swizzle_WShift(enable);
    Emitter before = Emitter::before(inst);
    const Value passed = before.newRegister(typeId).withSwizzle(swizzle);
    if (!operand->isDest || NUR_Inst_IsPartialDestWrite(inst)) {
        Choice(before, inst, operand).write([&](NUR_Operand inside, const Value&) {
            clearModifiers(&inside);
            before.into(passed).mov(Value(&inside).as(typeId).withSwizzle(swizzle));
        });
    }
    TZC_TRY(before.finish());
    if (operand->isDest) {
        Emitter behind = Emitter::after(inst);
        Choice(behind, inst, operand).write([&](NUR_Operand inside, const Value&) {
            clearModifiers(&inside);
            behind.into(Dest(&inside).as(typeId)).mov(passed);
        });
        TZC_TRY(behind.finish());
    }
    operand->symbol = passed.symbol();
    operand->indexWord = 0;
    return TZC_OK;
}

// Puts an ATTR_LD or ATTR_ST for each leaf in place of the one. These also choose a vertex, which
// no move could do.
TZC_ERR repeatAttributeAccess(NUR_Inst* inst, const NUR_Operand* operand) {
    Emitter code = Emitter::before(inst);
    const NUR_Operand* added = attributeOffsetOf(inst, operand);
    Choice(code, inst, operand).write([&](const NUR_Operand& inside, const Value& index) {
        const auto source = [&](uint32_t i) {
            return inst->src[i] == operand ? Value(&inside)
                   : inst->src[i] == added ? index
                                           : Value(inst->src[i]);
        };
        code.into(inside.isDest ? &inside : inst->dest)
            .op(inst->opcode, {source(0), source(1), source(2)});
    });
    TZC_TRY(code.finish());
    return NUR_Function_DeleteInstruction(functionOf(inst), inst);
}

// The attribute of an ATTR_LD or ATTR_ST comes last: the instruction is replaced by several, which
// copy its other operands as they are by then.
TZC_ERR confineOperands(NUR_Inst* inst) {
    const NUR_Operand* attribute = nullptr;
    const auto confine = [&](NUR_Operand* operand) {
        if (!mayLeaveItsLeaf(inst, operand)) return TZC_OK;
        if (!isAttributeAccess(inst, operand)) return goThroughRegister(inst, operand);
        attribute = operand;
        return TZC_OK;
    };
    for (NUR_Operand* source : AllSources(inst)) TZC_TRY(confine(source));
    TZC_TRY(confine(inst->dest));
    return attribute ? repeatAttributeAccess(inst, attribute) : TZC_OK;
}

// Those from which an index may lead on.
template <class Visit>
void visitJoinedLeaves(NUR_Shader* shader, const Visit& visit) {
    for (const NUR_IdList* list : {&shader->attributes, &shader->outputs, &shader->perPatchInputs,
                                   &shader->perPatchOutputs}) {
        for (uint32_t id : idsOf(*list)) {
            if (reachesLaterLeaves(symbolAt(shader, id))) visit(symbolAt(shader, id));
        }
    }
}

}  // namespace

TZC_ERR confineInterfaceIndices(NUR_Shader* shader) {
    bool hasAny = false;
    visitJoinedLeaves(shader, [&](NUR_Symbol*) { hasAny = true; });
    if (!hasAny) return TZC_OK;
    for (NUR_Function* function : functionsOf(shader)) {
        // `next` moves on first, and so past the code that is written around the instruction.
        for (NUR_Inst* next = firstInst(function); next;)
            TZC_TRY(confineOperands(std::exchange(next, next->next)));
    }
    visitJoinedLeaves(shader, [&](NUR_Symbol* leaf) {
        leaf->endVirReg = ownEndOf(leaf);
        for (uint32_t number = leaf->firstVirReg; number < leaf->endVirReg; ++number)
            NUR_Shader_FindVirRegSymbol(shader, number)->endVirReg = leaf->endVirReg;
    });
    return TZC_OK;
}

}  // namespace tzc
