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
// shows which.
#include <bit>

#include "hwpass/edit.h"
#include "hwpass/immediates.h"
#include "hwpass/uniform_blocks/accesses.h"
#include "hwpass/walks.h"
#include "nur/dump/trace.h"
#include "nur/symbol/names.h"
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

// What makes the index of an access ready is a MAD, which computes the address. But if it is an
// F2I, the load itself multiplies the index by the stride.
bool doesLoadScale(const NUR_Inst* scaling) {
    return scaling->opcode == NUR_OP_F2I;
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
    void show(const char* plainTitle, const char* groupedTitle, const NUR_Inst* inst) const;
    NUR_Symbol* blockAddressOf(const Access& access) const {
        const bool isConstant = access.operand->symbol->flags & NUR_UNIFLAG_MOVED_TO_CUBO;
        return (isConstant ? state_->cubo : state_->dubo).address[stage_];
    }
    Value asAddress(const NUR_Symbol* symbol) const {
        const bool hasBounds = shader_->flags2 & NUR_SHADERFLAG2_ROBUST_ADDRESSES;
        return {symbol, hasBounds ? NUR_TYPE_UINT_X3 : NUR_TYPE_UINT};
    }
    TZC_ERR _tzcUF_GetOffsetAddrUniform(int32_t offset, NUR_Symbol** outUniform);
    TZC_ERR plainIndexFor(NUR_Symbol* addressReg, NUR_Symbol** outReg);
    TZC_ERR scaleIndex(Access& access);
    TZC_ERR _tzcUF_LoadUniformFromUBO(Access& access, const NUR_Inst* scaling);

    TZC_DUBO_STATE* state_;
    uint32_t stage_;
    NUR_Shader* shader_;
    Map<int32_t, NUR_Symbol*> offsetAddresses_;         // by the offset in the default block
    Map<const NUR_Symbol*, NUR_Symbol*> plainIndexes_;  // by address register
    Set<const NUR_Symbol*> bypassed_;                   // address registers that have lost a reader
};

// The rewriting has one trace with sharing and another without; null for nothing to say.
void LoadWriter::show(const char* plainTitle, const char* groupedTitle,
                      const NUR_Inst* inst) const {
    const bool isGrouped = state_->options->opt;
    const uint32_t traceBit = isGrouped ? TZC_DUBO_TRACE_REWRITING : TZC_DUBO_TRACE_PLAIN_REWRITING;
    const char* title = isGrouped ? groupedTitle : plainTitle;
    if (!title || !isTraced(state_, traceBit)) return;
    trace(state_, traceBit, title);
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

TZC_ERR LoadWriter::scaleIndex(Access& access) {
    Value index = indexOf(access.inst, access.operand);
    const uint32_t channel = nurSwizzleChannel(index.operand().swizzle, NUR_CHANNEL_X);
    if (access.mova) {
        index = Value(access.mova->src[0]).channel(channel);
    } else if (index.symbol() && index.symbol()->storageClass == NUR_STORAGE_ADDR_REG) {
        NUR_Symbol* plain;
        TZC_TRY(plainIndexFor(index.symbol(), &plain));
        index = Value(plain).channel(channel).as(NUR_TYPE_INT);
    }
    Emitter code = access.mova ? Emitter::before(access.mova) : Emitter::before(access.inst);
    // A float index needs an F2I anyway. If the load can shift that, no MAD is needed.
    const bool scalesInLoad =
        isFloat(index) && state_->options->opt == TZC_DUBO_OPT_SCALED_IN_LOAD &&
        blockAddressOf(access) == state_->dubo.address[stage_] &&
        tzcHW_HasFeature(state_->hw, TZC_HW_EXTENDED_INSTS) && std::has_single_bit(access.stride) &&
        access.stride <= 1u << kMaxOffsetShift;
    if (isFloat(index)) {
        index = code.op(NUR_OP_F2I, NUR_TYPE_INT, {index});
        if (code.last()) show("Conv instruction:\n", "insert f2i:\n", code.last());
    }
    access.scaling = code.last();
    if (scalesInLoad) return code.finish();

    const Value block = asAddress(blockAddressOf(access));
    const Value address = code.newRegister(block.typeId());
    code.into(address.x().as(NUR_TYPE_UINT))
        .mad(index.as(NUR_TYPE_UINT), access.stride, block.x().as(NUR_TYPE_UINT));
    access.scaling = code.last();
    if (block.typeId() == NUR_TYPE_UINT_X3) code.into(address.swizzled("yz")).mov(block);
    TZC_TRY(code.finish());
    bool isChanged = false;
    TZC_TRY(moveValuesToUniforms(access.scaling, state_->hw, &isChanged));
    show("MAD instruction:\n", "insert mad:\n", access.scaling);
    return TZC_OK;
}

// `scaling` is null for a read without index.
TZC_ERR LoadWriter::_tzcUF_LoadUniformFromUBO(Access& access, const NUR_Inst* scaling) {
    const NUR_Symbol* uniform = access.operand->symbol;
    const int32_t offset = uniform->uniform->offset + access.constOffset;
    Value address = asAddress(scaling ? scaling->dest->symbol : blockAddressOf(access));
    NUR_Operand distance = offsetValue(offset).operand();
    if (scaling && doesLoadScale(scaling)) {
        NUR_Symbol* start;
        TZC_TRY(_tzcUF_GetOffsetAddrUniform(offset, &start));
        address = asAddress(start);
        distance = Value(scaling->dest).operand();
        distance.leftShift = static_cast<uint32_t>(std::countr_zero(access.stride));
    }
    uint32_t typeId = _tzcUF_GetUniformElementType(uniform);
    if (uniform->flags & NUR_UNIFLAG_MOVED_TO_CUBO)
        typeId = NUR_TypeId_ConvertHalfToUshort(shader_, typeId);
    // What computes the address of an indexed load may stand right in front of the reader.
    Emitter code = Emitter::before(scaling ? access.inst : placeForLoads(access.inst));
    code.op(NUR_OP_LOAD, typeId, {address, &distance});
    access.load = code.last();
    TZC_TRY(code.finish());
    bool isChanged = false;
    TZC_TRY(moveValuesToUniforms(access.load, state_->hw, &isChanged));
    show(scaling ? "LOAD instruction:\n" : "Load instruction:\n", "insert load:\n", access.load);
    return TZC_OK;
}

TZC_ERR LoadWriter::rewrite(Access& access) {
    show("To be transformed instruction:\n", "inst:\n", access.inst);
    const bool isArrayLoad = isArrayOfLoad(access.inst, access.operand);
    if (isArrayLoad && symbolIn(access.inst->src[1]))
        TZC_TRY(bypassed_.set(access.inst->src[1]->symbol));
    if (access.identical) {
        access.load = access.identical->load;
        show(nullptr, "identical to inst:\n", access.identical->inst);
        show(nullptr, "use its load:\n", access.load);
    } else if (access.sameIndex) {
        const NUR_Inst* scaling = access.sameIndex->scaling;
        show(nullptr, "same index as inst:\n", access.sameIndex->inst);
        show(nullptr, doesLoadScale(scaling) ? "use the f2i:\n" : "use the mad:\n", scaling);
        TZC_TRY(_tzcUF_LoadUniformFromUBO(access, scaling));
    } else {
        if (access.indexKey.holder) TZC_TRY(scaleIndex(access));
        TZC_TRY(_tzcUF_LoadUniformFromUBO(access, access.scaling));
    }
    _tzcUF_SetLoadResultOperand(access, access.load);
    show("Transformed instruction:\n",
         isArrayLoad        ? "propagate load and change ldarr to mov:\n"
         : access.identical ? "propagate as:\n"
                            : "propagate load to inst:\n",
         access.inst);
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
