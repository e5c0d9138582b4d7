// For robust access every access to memory gets an address of three channels: the address itself,
// and the lowest and the highest one that it may touch. The chip compares them, or else
// TZC_ROBUSTCHECK does.
//
// The driver puts these bounds beside each buffer's address, in the y and z of its uniform. Mostly
// all addresses that reach an access come from one buffer, and it reads the bounds from there:
//
//     ADD   a.x, block.x, i          ADD   a.x, block.x, i
//     LOAD  v, a.x, 16               MOV   t.x, a.x
//                                    MOV   t.yz, block.yz
//                                    LOAD  v, t.xyzz, 16
//
// Where a register may hold addresses in several buffers, it gets a *companion*, here c, which is
// given the bounds wherever the register is given an address:
//
//     MOV   a.x, block.x             MOV   a.x, block.x
//                                    MOV   c.xy, block.yz
//
// An address that comes from elsewhere, such as from memory, may touch all of it. So may one from
// an array in registers whose elements hold addresses in several buffers.
#include "analysis/address_origins.h"
#include "hwpass/edit.h"
#include "hwpass/passes.h"
#include "hwpass/walks.h"
#include "nur/constant/fold.h"
#include "nur/dump/trace.h"
#include "nur/symbol/reg_symbol.h"
#include "support/map.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

// ---- uniforms that hold addresses

// Makes the uniform's type one with room for the bounds. An atomic counter has those of its buffer.
TZC_ERR _tzcOOB_SetAddrUniformVec4Type(NUR_Shader* shader, NUR_Symbol* uniform) {
    uint32_t typeId = NUR_TYPE_UINT_X4;
    if (uniform->flags & NUR_UNIFLAG_ATOMIC_COUNTER) {
        if (NUR_Symbol* buffer = symbolAt(shader, uniform->uniform->linkedSymbol)) uniform = buffer;
        typeId = NUR_TYPE_ATOMIC_UINT_X4;
    }
    if (typeAt(shader, uniform->typeId)->kind == NUR_TYPEKIND_ARRAY) {
        TZC_TRY(NUR_Shader_AddArrayType(shader, typeId, elementCountOf(uniform), /*stride=*/0,
                                        &typeId));
    }
    uniform->typeId = typeId;
    return TZC_OK;
}

// The driver puts the size of a storage block into y. With bounds there, the size is in w.
void readSizeFromW(NUR_Operand* source) {
    const NUR_Symbol* uniform = uniformIn(source);
    if (!uniform || uniform->storageClass != NUR_UNIFORM_STORAGE_BLOCK_ADDR) return;
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        if (nurSwizzleChannel(source->swizzle, channel) != NUR_CHANNEL_Y) continue;
        source->swizzle = nurSwizzleSetChannel(source->swizzle, channel, NUR_CHANNEL_W);
    }
}

// ---- the bounds

class BoundsWriter {
  public:
    BoundsWriter(TZC_PASS_WORKER* worker, const AddressOrigins& origins)
        : shader_(shaderOf(worker)),
          du_(worker->duInfo),
          origins_(origins),
          companions_(worker->mm),
          hasCompanionWrite_(worker->mm),
          pending_(worker->mm) {}

    // The lowest and the highest address, in x and y, for what the source reads into the channel.
    Value _tzcOOB_TraceBounds(Emitter& code, const NUR_Inst* inst, const NUR_Operand* source,
                              uint32_t channel);
    // Adds the code that gives their values to the companions that have been handed out.
    TZC_ERR writeCompanions();

  private:
    Value _tzcOOB_MakeBoundsFromUniform(Emitter& code, const Value& uniform);
    Value companionOf(Emitter& code, const TZC_DU_DEF* def);
    Value boundsOfResult(Emitter& code, NUR_Inst* inst, uint32_t channel);
    TZC_ERR _tzcOOB_CopyBoundsAfter(const TZC_DU_DEF* def);

    NUR_Shader* shader_;
    TZC_DU_INFO* du_;  // null when all addresses are uniforms with bounds
    const AddressOrigins& origins_;
    Map<uint32_t, NUR_Symbol*> companions_;  // by channel of a register
    Set<uint32_t> hasCompanionWrite_;        // definitions
    Vector<uint32_t> pending_;               // definitions whose companions are still to be written
};

Value allOfMemory(Emitter& code) {
    constexpr uint32_t kBounds[] = {0, UINT32_MAX};
    return code.constant(NUR_TYPE_UINT_X2, kBounds);
}

// An image has its start in x, and nowhere its end.
Value boundsOfImage(Emitter& code, const Value& image) {
    const Value bounds = code.newRegister(NUR_TYPE_UINT_X2);
    code.into(bounds.x().as(NUR_TYPE_UINT))
        .mov(image.as(NUR_TYPE_UINT).withSwizzle(NUR_SWIZZLE_XXXX));
    code.into(bounds.y().as(NUR_TYPE_UINT)).mov(UINT32_MAX);
    return bounds;
}

Value BoundsWriter::_tzcOOB_MakeBoundsFromUniform(Emitter& code, const Value& uniform) {
    if (isImage(uniform.symbol())) return boundsOfImage(code, uniform);
    code.check(_tzcOOB_SetAddrUniformVec4Type(shader_, uniform.symbol()));
    return withoutModifiers(uniform).as(NUR_TYPE_UINT_X2).withSwizzle(NUR_SWIZZLE(1, 2, 2, 2));
}

Value BoundsWriter::companionOf(Emitter& code, const TZC_DU_DEF* def) {
    const uint32_t key = def->reg * NUR_CHANNEL_COUNT + def->channel;
    if (const NUR_Symbol* companion = companions_.get(key)) return companion;
    const Value companion = code.newRegister(NUR_TYPE_UINT_X2);
    code.check(companions_.set(key, companion.symbol()));
    return companion;
}

Value BoundsWriter::_tzcOOB_TraceBounds(Emitter& code, const NUR_Inst* inst,
                                        const NUR_Operand* source, uint32_t channel) {
    const Origin origin = origins_.of(inst, source, channel);
    if (!origin) return allOfMemory(code);
    if (uniformIn(source)) return _tzcOOB_MakeBoundsFromUniform(code, source);
    if (!origin.isVarious) {
        const Value uniform = origin.uniform;
        return _tzcOOB_MakeBoundsFromUniform(
            code, origin.element ? uniform.element(origin.element) : uniform);
    }
    uint32_t reg = NUR_NONE;
    bool isArray = false;
    origins_.forEachDef(inst, source, channel, [&](uint32_t def) {
        isArray |= reg != NUR_NONE && reg != defAt(du_, def)->reg;
        reg = defAt(du_, def)->reg;
    });
    if (isArray) return allOfMemory(code);
    Value companion;
    origins_.forEachDef(inst, source, channel, [&](uint32_t def) {
        companion = companionOf(code, defAt(du_, def));
        if (hasCompanionWrite_.contains(def)) return;
        code.check(hasCompanionWrite_.set(def));
        code.check(pending_.push(def));
    });
    return companion;
}

// The code stands before the instruction, which may overwrite its own sources.
Value BoundsWriter::boundsOfResult(Emitter& code, NUR_Inst* inst, uint32_t channel) {
    const auto boundsOf = [&](const NUR_Operand* source) {
        return _tzcOOB_TraceBounds(code, inst, source, channel);
    };
    if (inst->opcode == NUR_OP_CSELECT) {
        const bool testsVector =
            inst->condition == NUR_COND_ANYMSB || inst->condition == NUR_COND_ALLMSB;
        Value test = testsVector ? Value(inst->src[0]) : Value(inst->src[0]).channel(channel);
        uint32_t condition = inst->condition;
        if (!isOneOperandCondition(condition)) {
            test =
                code.op(NUR_OP_COMPARE, NUR_TYPE_BOOL, {test, Value(inst->src[1]).channel(channel)},
                        std::exchange(condition, NUR_COND_NZ));
        }
        return code.op(NUR_OP_CSELECT, NUR_TYPE_UINT_X2,
                       {test, boundsOf(inst->src[1]), boundsOf(inst->src[2])}, condition);
    }
    const NUR_Operand* carrier = nullptr;
    for (const NUR_Operand* source : carriersOf(inst)) {
        if (!origins_.of(inst, source, channel)) continue;
        // One of two is only derived from an address, and nothing says which.
        if (carrier) return allOfMemory(code);
        carrier = source;
    }
    if (!carrier) return allOfMemory(code);
    if (inst->opcode != NUR_OP_LDARR || !uniformIn(carrier))
        return code.mov(NUR_TYPE_UINT_X2, boundsOf(carrier));
    if (isImage(carrier->symbol)) {
        return boundsOfImage(code,
                             code.op(NUR_OP_LDARR, inst->dest->typeId, {carrier, inst->src[1]}));
    }
    return code.op(NUR_OP_LDARR, NUR_TYPE_UINT_X2, {boundsOf(carrier), inst->src[1]});
}

// Writes the companion where the definition writes its register.
TZC_ERR BoundsWriter::_tzcOOB_CopyBoundsAfter(const TZC_DU_DEF* def) {
    NUR_Inst* inst = def->inst;
    if (!isRealInst(inst)) {
        Emitter code = Emitter::atStart(shader_->mainFunction);
        code.into(companionOf(code, def)).mov(allOfMemory(code));
        return code.finish();
    }
    Emitter before = Emitter::before(inst);
    Value bounds = boundsOfResult(before, inst, def->channel);
    if (inst->opcode == NUR_OP_CMOV) {  // may leave the old address
        const Value kept = before.mov(NUR_TYPE_UINT_X2, companionOf(before, def));
        const auto tested = [&](uint32_t index) {
            return Value(inst->src[index]).channel(def->channel);
        };
        bounds = before.into(kept).op(NUR_OP_CMOV, {tested(0), tested(1), bounds}, inst->condition);
    }
    TZC_TRY(before.finish());
    Emitter after = Emitter::after(inst);
    after.into(companionOf(after, def)).mov(bounds);
    return after.finish();
}

TZC_ERR BoundsWriter::writeCompanions() {
    while (!pending_.empty()) TZC_TRY(_tzcOOB_CopyBoundsAfter(defAt(du_, pending_.pop())));
    return TZC_OK;
}

// ---- the accesses

bool hasComputedAddress(const NUR_Inst* inst) {
    if (!takesAddress(inst->opcode)) return false;
    const NUR_Symbol* uniform = uniformIn(inst->src[0]);
    return !uniform || !holdsBounds(uniform);
}

// Whether the offset holds an address: the optimiser splits any sum into base and offset, in the
// order of its sources.
bool hasAddressInOffset(const AddressOrigins& origins, const NUR_Inst* inst) {
    const NUR_Operand* offset = sourceAt(inst, 1);
    return symbolIn(offset) && !offset->modifier && !offset->leftShift &&
           origins.of(inst, offset, NUR_CHANNEL_X);
}

// Makes the address source 0, where it is computed:
//
//     source 0    source 1
//     address     number      stay as they are
//     number      address     change places
//     address     address     one of them is a number that was computed from an address, and who
//                             knows which. Returns false: the access may touch all of memory.
bool bringAddressToFront(const AddressOrigins& origins, NUR_Inst* inst) {
    if (!hasComputedAddress(inst) || !hasAddressInOffset(origins, inst)) return true;
    if (origins.of(inst, inst->src[0], NUR_CHANNEL_X)) return false;
    std::swap(inst->src[0], inst->src[1]);
    inst->src[0]->isBigEndian = inst->src[1]->isBigEndian;  // the access's, not the address's
    return true;
}

TZC_ERR addBounds(TZC_PASS_WORKER* worker, const AddressOrigins& origins, BoundsWriter& writer,
                  NUR_Inst* inst) {
    const bool isSure = bringAddressToFront(origins, inst);
    NUR_Operand* address = inst->src[0];
    NUR_Symbol* uniform = uniformIn(address);
    if (uniform && holdsBounds(uniform)) {
        address->typeId = NUR_TYPE_UINT_X3;
        address->swizzle = NUR_SWIZZLE_XYZZ;  // tells TZC_ROBUSTCHECK of the bounds
        return _tzcOOB_SetAddrUniformVec4Type(shaderOf(worker), uniform);
    }
    // A chip that checks by itself reads bounds whether there are any or not.
    if (!origins.of(inst, address, NUR_CHANNEL_X) &&
        !tzcHW_HasFeature(hwConfigOf(worker), TZC_HW_BOUNDS_CHECK)) {
        address->swizzle = NUR_Swizzle_Broadcast(address->swizzle, NUR_CHANNEL_X);
        return TZC_OK;
    }
    report(worker, TZC_PASS_SPOILS_CFG);  // companions may put code into the entry block
    Emitter code = Emitter::before(inst);
    const Value bounds =
        isSure ? writer._tzcOOB_TraceBounds(code, inst, address, NUR_CHANNEL_X) : allOfMemory(code);
    const Value all = code.newRegister(NUR_TYPE_UINT_X3);
    code.into(all.x().as(NUR_TYPE_UINT)).mov(Value(address).x().as(NUR_TYPE_UINT));
    code.into(all.swizzled("yz").as(NUR_TYPE_UINT_X2)).mov(bounds.swizzled("xxyy"));
    const bool isBigEndian = address->isBigEndian;
    all.storeIn(address);
    address->isBigEndian = isBigEndian;
    return code.finish();
}

}  // namespace

void TZC_OOBCHECK_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask |= TZC_PASS_LEVEL_LOW;
}

uint32_t TZC_OOBCHECK_NeedRun(TZC_PASS_WORKER* worker) {
    return (worker->compileParam->compileFlags & TZC_COMPILE_ROBUST_ACCESS) != 0;
}

TZC_ERR TZC_OOBCHECK_Perform(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    dumpIfVerbose(shader, "Before out of bound check");
    // Makes room for the bounds beside the addresses of blocks, whose sizes move to w. Other
    // uniforms get it where an access reads them.
    for (uint32_t id : idsOf(shader->uniforms)) {
        TZC_TRY(NUR_Shader_SetAddrUniformType(shader, symbolAt(shader, id)));
    }
    for (NUR_Inst* inst : AllInsts(shader)) {
        for (NUR_Operand* source : AllSources(inst)) readSizeFromW(source);
    }
    if (anyInst(shader, hasComputedAddress)) TZC_TRY(require(worker, TZC_PASS_NEEDS_DU_CHAINS));
    AddressOrigins origins(shader, worker->duInfo, worker->mm);
    TZC_TRY(origins.find());
    BoundsWriter writer(worker, origins);
    bool hasAccess = false;
    for (NUR_Inst* inst : AllInsts(shader)) {
        if (!takesAddress(inst->opcode)) continue;
        hasAccess = true;
        TZC_TRY(addBounds(worker, origins, writer, inst));
    }
    TZC_TRY(writer.writeCompanions());
    if (hasAccess) dumpIfVerbose(shader, "After out of bound check");
    return TZC_OK;
}
