// Lets the code load the uniforms that have moved to a block. No lowering follows, so all that is
// written here has a machine form:
//
//     MOVA  a, i                       MAD   t, i, stride, block
//     LDARR r, u, a        becomes     LOAD  v, t, offset of u
//                                      MOV   r, v
//
// A float index needs an F2I first. Where the load can shift its offset, no MAD follows, and the
// driver has added the offset of u to the address of the block in a further uniform:
//
//                                      F2I   t, i
//                                      LOAD  v, block + offset of u, t << 4
//
// Reads that are identical share the LOAD, those with the same index the MAD or F2I: accesses.cpp
// shows which. LoadWriter::rewrite() takes one read after the other through these steps:
//
//     scaleIndex()                    writes the MAD or F2I, if no read before has the same index
//     _tzcUF_LoadUniformFromUBO()     writes the LOAD, if no read before is identical
//     _tzcUF_SetLoadResultOperand()   lets the reader take what was loaded
#include <bit>

#include "hwpass/edit.h"
#include "hwpass/immediates.h"
#include "hwpass/uniform_blocks/accesses.h"
#include "hwpass/walks.h"
#include "nur/dump/trace.h"
#include "nur/symbol/names.h"
#include "opt/common/code.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

using Access = TZC_UBO_ACCESS;

constexpr uint32_t kMaxOffsetShift = 7;

Value offsetValue(int32_t offset) {
    return offset < 0 ? Value(offset) : Value(static_cast<uint32_t>(offset));
}

bool isFloat(const Value& value) {
    return typeInfo(&value.operand()).flags & NUR_BUILTIN_FLOAT;
}

// The instruction in front of which a load without index goes: the reader, or
//
//     LOAD, reader                if that is an atomic operation or a COMPARE: the LOAD
//     LOAD, COMPARE, reader       if that is an ATOMCMPXCHG: the LOAD
//
// So the steps of an atomic operation stay together. No later pass asks for that: it only decides
// which of two loads comes first.
NUR_Inst* placeForLoads(NUR_Inst* reader) {
    const auto follows = [](const NUR_Inst* inst, uint32_t opcode) {
        return !startsBlock(inst) && inst->prev->opcode == opcode;
    };
    const bool isExchange =
        reader->opcode == NUR_OP_ATOMCMPXCHG || reader->opcode == NUR_OP_ATOMCMPXCHG_L;
    NUR_Inst* start = isExchange && follows(reader, NUR_OP_COMPARE) ? reader->prev : reader;
    const bool isPart = isAtomic(start->opcode) || start->opcode == NUR_OP_COMPARE;
    return isPart && follows(start, NUR_OP_LOAD) ? start->prev : reader;
}

void _tzcUF_SetLoadResultOperand(const Access& access, const NUR_Inst* load) {
    NUR_Operand* operand = access.operand;
    // A constant register repeats its last channel for whoever reads more.
    const Value loaded = load->dest;
    operand->swizzle = loaded.swizzled(operand->swizzle).operand().swizzle;
    readFrom(operand, loaded.symbol());
    if (!isArrayOfLoad(access.inst, operand)) return;
    operand->typeId = access.inst->dest->typeId;
    turnIntoMove(access.inst, operand);
}

struct Title;  // what a trace says of an instruction

class LoadWriter {
  public:
    LoadWriter(TZC_DUBO_STATE* state, uint32_t stage)
        : state_(state),
          stage_(stage),
          shader_(state->table->stageShaders[stage]),
          offsetAddresses_(state->table->memory),
          plainIndexes_(state->table->memory),
          bypassed_(state->table->memory) {}

    TZC_ERR rewrite(Access& access);
    TZC_ERR deleteUnreadMovas();

  private:
    void show(const Title& title, const NUR_Inst* inst) const;
    NUR_Symbol* blockAddressOf(const Access& access) const {
        const bool isConstant = access.operand->symbol->flags & NUR_UNIFLAG_MOVED_TO_CUBO;
        return (isConstant ? state_->cubo : state_->dubo).address[stage_];
    }
    Value asAddress(const NUR_Symbol* symbol) const {
        return {symbol, isRobust(shader_) ? NUR_TYPE_UINT_X3 : NUR_TYPE_UINT};
    }
    TZC_ERR _tzcUF_GetOffsetAddrUniform(int32_t offset, NUR_Symbol** outUniform);
    TZC_ERR plainIndexFor(NUR_Symbol* addressReg, NUR_Symbol** outReg);
    TZC_ERR findIndex(const Access& access, Value* outIndex);
    bool canLoadScale(const Access& access, const Value& index) const;
    TZC_ERR scaleIndex(Access& access);
    TZC_ERR _tzcUF_LoadUniformFromUBO(Access& access);

    TZC_DUBO_STATE* state_;
    uint32_t stage_;
    NUR_Shader* shader_;
    Map<int32_t, NUR_Symbol*> offsetAddresses_;         // by the offset in the default block
    Map<const NUR_Symbol*, NUR_Symbol*> plainIndexes_;  // by address register
    Set<const NUR_Symbol*> bypassed_;                   // address registers that have lost a reader
};

// What the trace says of an instruction. There is one trace for TZC_DUBO_OPT_EACH_ALONE and another
// for reads that share; each leaves out the titles that are null.
struct Title {
    const char* alone;
    const char* shared;
};
constexpr Title kReader = {"To be transformed instruction:\n", "inst:\n"},
                kIdenticalReader = {nullptr, "identical to inst:\n"},
                kSharedLoad = {nullptr, "use its load:\n"},
                kReaderWithSameIndex = {nullptr, "same index as inst:\n"},
                kSharedF2i = {nullptr, "use the f2i:\n"}, kSharedMad = {nullptr, "use the mad:\n"},
                kNewF2i = {"Conv instruction:\n", "insert f2i:\n"},
                kNewMad = {"MAD instruction:\n", "insert mad:\n"},
                kNewIndexedLoad = {"LOAD instruction:\n", "insert load:\n"},
                kNewLoad = {"Load instruction:\n", "insert load:\n"},
                kDoneArrayLoad = {"Transformed instruction:\n",
                                  "propagate load and change ldarr to mov:\n"},
                kDoneIdentical = {"Transformed instruction:\n", "propagate as:\n"},
                kDone = {"Transformed instruction:\n", "propagate load to inst:\n"};

void LoadWriter::show(const Title& title, const NUR_Inst* inst) const {
    const bool isShared = state_->options->opt != TZC_DUBO_OPT_EACH_ALONE;
    const uint32_t traceBit = isShared ? TZC_DUBO_TRACE_REWRITING : TZC_DUBO_TRACE_PLAIN_REWRITING;
    const char* text = isShared ? title.shared : title.alone;
    if (!text || !isTraced(state_, traceBit)) return;
    trace(state_, traceBit, text);
    (void)NUR_Inst_Dump(functionOf(inst)->shader->dumper, inst);
}

// A uniform that the driver sets to an address inside the default block. It finds them all in a
// chain that starts at the block's own.
TZC_ERR LoadWriter::_tzcUF_GetOffsetAddrUniform(int32_t offset, NUR_Symbol** outUniform) {
    NUR_Symbol* last = state_->dubo.address[stage_];
    *outUniform = offset ? offsetAddresses_.get(offset) : last;
    if (*outUniform) return TZC_OK;
    uint32_t nameId, id;
    TZC_ERR err;
    do {
        TZC_TRY(
            addFormattedString(shader_, &nameId, "#DefaultUBO_%d", state_->offsetAddressCount++));
        err = NUR_Shader_AddSymbol(shader_, NUR_SYM_UNIFORM, nameId, typeAt(shader_, last->typeId),
                                   NUR_UNIFORM_UNIFORM_BLOCK_ADDR, &id);
    } while (err == TZC_ERR_ALREADY_PRESENT);
    TZC_TRY(err);
    NUR_Symbol* symbol = *outUniform = symbolAt(shader_, id);
    symbol->precision = NUR_PRECISION_HIGH;
    symbol->flags |= NUR_SYMFLAG_COMPILER_GEN;
    symbol->uniform->blockIndex = last->uniform->blockIndex;
    symbol->uniform->offset = offset;
    while (NUR_Symbol* next = symbolAt(shader_, last->uniform->plain.nextAddressId)) last = next;
    last->uniform->plain.nextAddressId = id;
    return offsetAddresses_.set(offset, symbol);
}

// An ordinary register with the index that an address register has been given, for no instruction
// can compute with an address register. Wherever that one is set, so is the other:
//
//     MOVA  a, i        becomes        MOV   t, i        or an F2I, if i is a float
//                                      MOVA  a, t
//
// Accesses may have the old instruction as their `mova`. They only need its source, which stays.
TZC_ERR LoadWriter::plainIndexFor(NUR_Symbol* addressReg, NUR_Symbol** outReg) {
    *outReg = plainIndexes_.get(addressReg);
    if (*outReg) return TZC_OK;
    TZC_TRY(addRegister(shader_, NUR_TYPE_INT_X4, NUR_PRECISION_HIGH, outReg));
    for (NUR_Inst* mova : AllInsts(shader_)) {
        if (mova->opcode != NUR_OP_MOVA || symbolIn(mova->dest) != addressReg) continue;
        // The old instruction becomes the first of the two: i may be a read that is still to be
        // replaced, and is listed with it.
        Emitter code = Emitter::after(mova);
        code.into(mova->dest).op(NUR_OP_MOVA, {Value(*outReg)});
        TZC_TRY(code.finish());
        mova->opcode = isFloat(mova->src[0]) ? NUR_OP_F2I : NUR_OP_MOV;
        mova->typeId = NUR_TYPE_INT_X4;
        Dest(*outReg).only(mova->dest->swizzle).storeIn(mova->dest);
    }
    return plainIndexes_.set(addressReg, *outReg);
}

// What holds the index, for an instruction in front of the reader; in the first case, in front of
// the MOVA, since i may have changed behind it:
//
//     the reader's index is                          what holds it
//     set by a MOVA  a, i  of this basic block       i
//     another address register                       the ordinary one that plainIndexFor() gives it
//     an ordinary register                           that register
TZC_ERR LoadWriter::findIndex(const Access& access, Value* outIndex) {
    const Value index = *outIndex = indexOf(access.inst, access.operand);
    const uint32_t channel = nurSwizzleChannel(index.operand().swizzle, NUR_CHANNEL_X);
    if (access.mova) {
        *outIndex = Value(access.mova->src[0]).channel(channel);
    } else if (index.symbol() && index.symbol()->storageClass == NUR_STORAGE_ADDR_REG) {
        NUR_Symbol* plain;
        TZC_TRY(plainIndexFor(index.symbol(), &plain));
        *outIndex = Value(plain).channel(channel).as(NUR_TYPE_INT);
    }
    return TZC_OK;
}

// Whether the load can multiply the index by the stride, which it does with a shift. That saves the
// MAD only for a float, which needs an F2I anyway. And only for the default block does the driver
// set uniforms to addresses inside it.
bool LoadWriter::canLoadScale(const Access& access, const Value& index) const {
    return isFloat(index) && state_->options->opt == TZC_DUBO_OPT_SCALED_IN_LOAD &&
           blockAddressOf(access) == state_->dubo.address[stage_] &&
           tzcHW_HasFeature(state_->hw, TZC_HW_EXTENDED_INSTS) &&
           std::has_single_bit(access.stride) && access.stride <= 1u << kMaxOffsetShift;
}

TZC_ERR LoadWriter::scaleIndex(Access& access) {
    Value index;
    TZC_TRY(findIndex(access, &index));
    const bool isScaledByLoad = canLoadScale(access, index);
    Emitter code = Emitter::before(access.mova ? access.mova : access.inst);
    if (isFloat(index)) {
        index = code.op(NUR_OP_F2I, NUR_TYPE_INT, {index});
        if (code.last()) show(kNewF2i, code.last());
    }
    if (isScaledByLoad) {
        access.readyIndex = {code.last(), isScaledByLoad};
        return code.finish();
    }
    const Value block = asAddress(blockAddressOf(access));
    const Value address = code.newRegister(block.typeId());
    code.into(address.x().as(NUR_TYPE_UINT))
        .mad(index.as(NUR_TYPE_UINT), access.stride, block.x().as(NUR_TYPE_UINT));
    NUR_Inst* mad = code.last();
    // Behind the address stand the bounds of the block.
    if (isRobust(shader_)) code.into(address.swizzled("yz")).mov(block);
    TZC_TRY(code.finish());
    access.readyIndex = {mad, isScaledByLoad};
    bool isChanged = false;
    TZC_TRY(moveValuesToUniforms(mad, state_->hw, &isChanged));
    show(kNewMad, mad);
    return TZC_OK;
}

// Needs the access's readyIndex.
TZC_ERR LoadWriter::_tzcUF_LoadUniformFromUBO(Access& access) {
    const NUR_Symbol* uniform = access.operand->symbol;
    const int32_t offset = uniform->uniform->offset + access.constOffset;
    const auto [indexInst, isScaledByLoad] = access.readyIndex;
    Value address;
    NUR_Operand distance;  // from the address
    if (isScaledByLoad) {
        NUR_Symbol* start;
        TZC_TRY(_tzcUF_GetOffsetAddrUniform(offset, &start));
        address = asAddress(start);
        distance = Value(indexInst->dest).operand();
        distance.leftShift = static_cast<uint32_t>(std::countr_zero(access.stride));
    } else {
        address = asAddress(indexInst ? indexInst->dest->symbol : blockAddressOf(access));
        distance = offsetValue(offset).operand();
    }
    uint32_t typeId = _tzcUF_GetUniformElementType(uniform);
    if (uniform->flags & NUR_UNIFLAG_MOVED_TO_CUBO)
        typeId = NUR_TypeId_ConvertHalfToUshort(shader_, typeId);
    // It may have more components.
    else if (mayReadNextMember(access.inst, access.operand))
        typeId = typeCovering(typeId, NUR_ENABLE_XYZW);
    // What computes the address of an indexed load may stand right in front of the reader.
    Emitter code = Emitter::before(indexInst ? access.inst : placeForLoads(access.inst));
    code.op(NUR_OP_LOAD, typeId, {address, &distance});
    access.load = code.last();
    TZC_TRY(code.finish());
    bool isChanged = false;
    TZC_TRY(moveValuesToUniforms(access.load, state_->hw, &isChanged));
    show(indexInst ? kNewIndexedLoad : kNewLoad, access.load);
    return TZC_OK;
}

TZC_ERR LoadWriter::rewrite(Access& access) {
    show(kReader, access.inst);
    const bool isArrayLoad = isArrayOfLoad(access.inst, access.operand);
    if (isArrayLoad && symbolIn(access.inst->src[1]))
        TZC_TRY(bypassed_.set(access.inst->src[1]->symbol));
    if (access.identical) {
        access.load = access.identical->load;
        show(kIdenticalReader, access.identical->inst);
        show(kSharedLoad, access.load);
    } else {
        if (access.sameIndex) {
            access.readyIndex = access.sameIndex->readyIndex;
            show(kReaderWithSameIndex, access.sameIndex->inst);
            show(access.readyIndex.isScaledByLoad ? kSharedF2i : kSharedMad,
                 access.readyIndex.madeBy);
        } else if (access.indexKey.holder) {
            TZC_TRY(scaleIndex(access));
        }
        TZC_TRY(_tzcUF_LoadUniformFromUBO(access));
    }
    _tzcUF_SetLoadResultOperand(access, access.load);
    show(isArrayLoad ? kDoneArrayLoad : access.identical ? kDoneIdentical : kDone, access.inst);
    return TZC_OK;
}

// While there are LDARRs, no operand names an address register as its own index: all that read one
// are sources.
TZC_ERR LoadWriter::deleteUnreadMovas() {
    if (bypassed_.empty()) return TZC_OK;
    for (NUR_Inst* inst : AllInsts(shader_)) {
        for (const NUR_Operand* source : AllSources(inst)) bypassed_.erase(symbolIn(source));
    }
    for (NUR_Inst* inst : AllInsts(shader_)) {
        if (inst->opcode != NUR_OP_MOVA || !bypassed_.contains(symbolIn(inst->dest))) continue;
        TZC_TRY(NUR_Function_DeleteInstruction(functionOf(inst), inst));
    }
    return TZC_OK;
}

}  // namespace

TZC_ERR _tzcUF_CreateUBOLoads(TZC_DUBO_STATE* state, uint32_t stage) {
    NUR_Shader* shader = state->table->stageShaders[stage];
    if (isTraced(state, TZC_DUBO_TRACE_INPUT)) dumpTitled(shader, "CreateAUBO Input");
    AccessFinder finder(state);
    LoadWriter writer(state, stage);
    for (NUR_Function* function : functionsOf(shader)) {
        for (NUR_Inst* block = firstInst(function); block;) {
            TZC_TRY(finder.find(block, &block));
            for (Access& access : finder.accesses()) TZC_TRY(writer.rewrite(access));
        }
    }
    TZC_TRY(writer.deleteUnreadMovas());
    if (isTraced(state, TZC_DUBO_TRACE_OUTPUT)) {
        dumpTitled(shader, state->options->opt ? "CreateAUBO Output" : "CreateDefaultUBO Output");
    }
    return TZC_OK;
}
