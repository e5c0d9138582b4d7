// For robust access every access to memory gets an address of three channels: the address itself,
// and the lowest and the highest one that it may touch. The chip compares them, or else
// TZC_ROBUSTCHECK does.
//
// The driver puts these bounds beside each buffer's address, in the y and z of its uniform. The
// pass follows the addresses from the uniforms through the arithmetic on them. Mostly all that
// reaches an access comes from one buffer, and the bounds are read from its uniform. Otherwise the
// register has a companion, which gets the bounds wherever the register gets an address. One that
// comes from elsewhere, such as from memory, may touch all of it.
//
//     ADD   a.x, block.x, i          ADD   a.x, block.x, i
//     LOAD  v, a.x, 16               MOV   t.x, a.x
//                                    MOV   t.yz, block.yz
//                                    LOAD  v, t.xyzz, 16
#include <cstring>

#include "analysis/def_use/readers.h"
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

// Whether the uniform's address comes without bounds. That of a work group's memory does, since
// register allocation may replace the address, but could not replace the bounds.
bool hasNoBounds(const NUR_Symbol* uniform) {
    const char* name = textAt(shaderOf(uniform), uniform->nameId);
    return !std::strcmp(name, "#sh_sharedVar") || !std::strcmp(name, "#sh_local_address");
}

bool holdsBounds(const NUR_Symbol* uniform) {
    const uint32_t kind = uniform->storageClass;
    const bool isAddress =
        kind == NUR_UNIFORM_UNIFORM_BLOCK_ADDR || kind == NUR_UNIFORM_STORAGE_BLOCK_ADDR ||
        kind == NUR_UNIFORM_TEMP_REG_SPILL_MEM_ADDRESS || uniform->uniform->isPointer ||
        uniform->flags & NUR_UNIFLAG_ATOMIC_COUNTER;
    return isAddress && !hasNoBounds(uniform);
}

// Makes the uniform's type one with room for the bounds. An atomic counter has those of its buffer.
TZC_ERR _tzcOOB_SetAddrUniformVec4Type(NUR_Shader* shader, NUR_Symbol* uniform) {
    uint32_t typeId = NUR_TYPE_UINT_X4;
    if (uniform->flags & NUR_UNIFLAG_ATOMIC_COUNTER) {
        if (NUR_Symbol* buffer = symbolAt(shader, uniform->uniform->linkedSymbol)) uniform = buffer;
        typeId = NUR_TYPE_ATOMIC_UINT_X4;
    }
    if (typeAt(shader, uniform->typeId)->kind == NUR_TYPEKIND_ARRAY) {
        TZC_TRY(NUR_Shader_AddArrayType(shader, typeId, elementCountOf(uniform), 0, &typeId));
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

// ---- where addresses come from

struct Origin {
    NUR_Symbol* uniform = nullptr;  // null for no address, and for various
    int32_t element = 0;
    bool isVarious = false;

    explicit operator bool() const { return uniform || isVarious; }
    bool operator==(const Origin&) const = default;
    void operator|=(const Origin& other) {
        if (other && *this != other) *this = *this ? Origin{.isVarious = true} : other;
    }
};

// The sources that may hold the address that the result is, or from which it is computed.
std::span<NUR_Operand*> carriersOf(NUR_Inst* inst) {
    const auto sources = sourcesOf(inst);
    switch (inst->opcode) {
        case NUR_OP_MAD:
        case NUR_OP_IMADLO0:
        case NUR_OP_IMADLO1:
        case NUR_OP_CMOV:
            return sources.last(1);
        case NUR_OP_CSELECT:
            return sources.last(2);
        case NUR_OP_LDARR:
        case NUR_OP_IMG_ADDR:
        case NUR_OP_IMG_ADDR_3D:
            return sources.first(1);
        case NUR_OP_COMPARE:
        case NUR_OP_MOVA:
        case NUR_OP_MUL:
            return {};
        default:  // what is not computed by channel gives no addresses
            return NUR_Inst_IsComponentwise(inst) ? sources : sources.first(0);
    }
}

// The channel that gives a channel of the result. The address of an image lies in x.
uint32_t channelRead(const NUR_Inst* inst, const NUR_Operand* source, uint32_t channel) {
    return nurSwizzleChannel(source->swizzle, takesImage(inst->opcode) ? +NUR_CHANNEL_X : channel);
}

class BoundsTracer {
  public:
    explicit BoundsTracer(TZC_PASS_WORKER* worker)
        : shader_(shaderOf(worker)),
          du_(worker->duInfo),
          mm_(worker->mm),
          origins_(mm_),
          distances_(mm_),
          companions_(mm_),
          hasCompanionWrite_(mm_),
          pending_(mm_) {}

    TZC_ERR findOrigins();
    Origin originOf(const NUR_Inst* inst, const NUR_Operand* source, uint32_t channel) const;
    // The lowest and the highest address, in x and y, for what the source reads into the channel.
    Value _tzcOOB_TraceBounds(Emitter& code, const NUR_Inst* inst, const NUR_Operand* source,
                              uint32_t channel);
    // Adds the code that gives their values to the companions that have been handed out.
    TZC_ERR writeCompanions();

  private:
    // visit(index) for each definition of what the source reads into the channel.
    template <class Visit>
    void forEachDef(const NUR_Inst* inst, const NUR_Operand* source, uint32_t channel,
                    Visit visit) const {
        for (uint32_t index : defsReaching(du_, inst, source)) {
            if (defAt(du_, index)->channel == channelRead(inst, source, channel)) visit(index);
        }
    }
    bool isForeign(uint32_t def) const;
    bool updateOrigins(NUR_Inst* inst);
    TZC_ERR spreadOrigins();
    TZC_ERR findDistances();
    Value _tzcOOB_MakeBoundsFromUniform(Emitter& code, const Value& uniform);
    Value companionOf(Emitter& code, const TZC_DU_DEF* def);
    Value boundsOfResult(Emitter& code, NUR_Inst* inst, uint32_t channel);
    TZC_ERR _tzcOOB_CopyBoundsAfter(const TZC_DU_DEF* def);

    NUR_Shader* shader_;
    TZC_DU_INFO* du_;  // null when all addresses are uniforms with bounds
    TZC_MM* mm_;
    Vector<Origin> origins_;                 // by definition
    Set<uint32_t> distances_;                // definitions that subtract one address from another
    Map<uint32_t, NUR_Symbol*> companions_;  // by channel of a register
    Set<uint32_t> hasCompanionWrite_;        // definitions
    Vector<uint32_t> pending_;
    bool knowsAddresses_ = false;  // then what has no origin is none: see findOrigins()
};

// Whether the definition may be an address whose bounds nobody knows. A constant is none.
bool BoundsTracer::isForeign(uint32_t def) const {
    NUR_Inst* inst = defAt(du_, def)->inst;
    if (!knowsAddresses_ || origins_[def]) return false;
    if (!isRealInst(inst)) return inst == INPUT_DEF_INST;
    return inst->opcode != NUR_OP_MOV || !NUR_Operand_IsConstOrInitUniform(inst->src[0]);
}

Origin BoundsTracer::originOf(const NUR_Inst* inst, const NUR_Operand* source,
                              uint32_t channel) const {
    Origin origin;
    NUR_Symbol* uniform = uniformIn(source);
    if (!uniform) {
        bool isMixed = false;
        forEachDef(inst, source, channel, [&](uint32_t def) {
            origin |= origins_[def];
            isMixed |= isForeign(def);
        });
        return origin && isMixed ? Origin{.isVarious = true} : origin;
    }
    if (channelRead(inst, source, channel) != NUR_CHANNEL_X) return {};
    if (!isImage(uniform) && !holdsBounds(uniform)) return {};
    if (isArrayOfLoad(inst, source)) return {.isVarious = true};
    return {uniform, constantOffsetOf(source)};
}

// Updates the origins of what the instruction writes. Returns whether any has changed.
bool BoundsTracer::updateOrigins(NUR_Inst* inst) {
    const DefRange range = defRangeOf(inst);
    bool isChanged = false;
    for (uint32_t channel = 0; range && channel < NUR_CHANNEL_COUNT; ++channel) {
        const uint32_t def = findDef(du_, inst, range.first, channel);
        if (def == NUR_NONE || distances_.contains(def)) continue;
        const Origin before = origins_[def];
        bool mayPickForeign = false;
        for (const NUR_Operand* source : carriersOf(inst)) {
            const Origin origin = originOf(inst, source, channel);
            origins_[def] |= origin;
            // A selection may give this source alone. Others add it to an address.
            mayPickForeign |= knowsAddresses_ && inst->opcode == NUR_OP_CSELECT && !origin &&
                              !NUR_Operand_IsConstOrInitUniform(source);
        }
        if (origins_[def] && mayPickForeign) origins_[def] = {.isVarious = true};
        isChanged |= origins_[def] != before;
    }
    return isChanged;
}

// An origin changes twice at most, from none to one to various, so the work comes to an end.
TZC_ERR BoundsTracer::spreadOrigins() {
    Vector<NUR_Inst*> work(mm_);
    for (NUR_Inst* inst : AllInsts(shader_)) {
        if (knowsAddresses_ || std::ranges::any_of(carriersOf(inst), uniformIn))
            TZC_TRY(work.push(inst));
    }
    while (!work.empty()) {
        NUR_Inst* inst = work.pop();
        if (!updateOrigins(inst)) continue;
        TZC_TRY(forEachUsageOfResult(du_, inst, [&](const TZC_DU_USAGE* usage) {
            return isOutputUsage(usage) ? TZC_OK : work.push(usage->inst);
        }));
    }
    return TZC_OK;
}

// Finds the differences of two addresses. Such a distance can index any memory and has no origin,
// so the origins are spread anew without it.
TZC_ERR BoundsTracer::findDistances() {
    const bool hadAny = distances_.size();
    distances_.clear();
    for (uint32_t index = 0; index < defCount(du_); ++index) {
        const TZC_DU_DEF* def = defAt(du_, index);
        const NUR_Inst* inst = def->inst;
        if (isRealInst(inst) && inst->opcode == NUR_OP_SUB &&
            originOf(inst, inst->src[1], def->channel))
            TZC_TRY(distances_.set(index));
    }
    if (!hadAny && !distances_.size()) return TZC_OK;
    std::ranges::fill(origins_, Origin{});
    return spreadOrigins();
}

// First finds what is an address, and where it comes from. Only when all are known can it tell, by
// spreading them once more, which of them may also be something else, from elsewhere: those are
// various then.
//
//     SUB  d, p, q      a distance
//     SUB  a, p, d      an address
//
// In the first round d still has the origin of p, so a looks like a distance too. The second one
// knows that d has none, and so that a is an address.
TZC_ERR BoundsTracer::findOrigins() {
    if (!du_) return TZC_OK;
    TZC_TRY(origins_.resize(defCount(du_)));
    TZC_TRY(spreadOrigins());
    // Each round knows one difference of differences more. In a loop they may go on to change.
    constexpr uint32_t kMostRounds = 8;
    for (uint32_t round = 0, known = NUR_NONE; round < kMostRounds && distances_.size() != known;
         ++round) {
        known = distances_.size();
        TZC_TRY(findDistances());
    }
    knowsAddresses_ = true;
    return spreadOrigins();
}

// ---- the bounds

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

Value BoundsTracer::_tzcOOB_MakeBoundsFromUniform(Emitter& code, const Value& uniform) {
    if (isImage(uniform.symbol())) return boundsOfImage(code, uniform);
    code.check(_tzcOOB_SetAddrUniformVec4Type(shader_, uniform.symbol()));
    return withoutModifiers(uniform).as(NUR_TYPE_UINT_X2).withSwizzle(NUR_SWIZZLE(1, 2, 2, 2));
}

Value BoundsTracer::companionOf(Emitter& code, const TZC_DU_DEF* def) {
    const uint32_t key = def->reg * NUR_CHANNEL_COUNT + def->channel;
    if (const NUR_Symbol* companion = companions_.get(key)) return companion;
    const Value companion = code.newRegister(NUR_TYPE_UINT_X2);
    code.check(companions_.set(key, companion.symbol()));
    return companion;
}

Value BoundsTracer::_tzcOOB_TraceBounds(Emitter& code, const NUR_Inst* inst,
                                        const NUR_Operand* source, uint32_t channel) {
    const Origin origin = originOf(inst, source, channel);
    if (!origin) return allOfMemory(code);
    if (uniformIn(source)) return _tzcOOB_MakeBoundsFromUniform(code, source);
    if (!origin.isVarious) {
        const Value uniform = origin.uniform;
        return _tzcOOB_MakeBoundsFromUniform(
            code, origin.element ? uniform.element(origin.element) : uniform);
    }
    Value companion;
    forEachDef(inst, source, channel, [&](uint32_t def) {
        companion = companionOf(code, defAt(du_, def));
        if (hasCompanionWrite_.contains(def)) return;
        code.check(hasCompanionWrite_.set(def));
        code.check(pending_.push(def));
    });
    return companion;
}

// The code stands before the instruction, which may overwrite its own sources.
Value BoundsTracer::boundsOfResult(Emitter& code, NUR_Inst* inst, uint32_t channel) {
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
        if (!originOf(inst, source, channel)) continue;
        // One of two is only derived from an address, and nothing says which.
        if (carrier) return allOfMemory(code);
        carrier = source;
    }
    if (!carrier) return allOfMemory(code);
    if (inst->opcode != NUR_OP_LDARR) return code.mov(NUR_TYPE_UINT_X2, boundsOf(carrier));
    if (isImage(carrier->symbol)) {
        return boundsOfImage(code,
                             code.op(NUR_OP_LDARR, inst->dest->typeId, {carrier, inst->src[1]}));
    }
    return code.op(NUR_OP_LDARR, NUR_TYPE_UINT_X2, {boundsOf(carrier), inst->src[1]});
}

// Writes the companion where the definition writes its register.
TZC_ERR BoundsTracer::_tzcOOB_CopyBoundsAfter(const TZC_DU_DEF* def) {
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

TZC_ERR BoundsTracer::writeCompanions() {
    while (!pending_.empty()) TZC_TRY(_tzcOOB_CopyBoundsAfter(defAt(du_, pending_.pop())));
    return TZC_OK;
}

// ---- the accesses

bool hasComputedAddress(const NUR_Inst* inst) {
    if (!takesAddress(inst->opcode)) return false;
    const NUR_Symbol* uniform = uniformIn(inst->src[0]);
    return !uniform || !holdsBounds(uniform);
}

// Whether the offset holds the address: the optimiser splits any sum into base and offset, in the
// order of its sources.
bool hasAddressInOffset(const BoundsTracer& tracer, const NUR_Inst* inst) {
    const NUR_Operand* offset = sourceAt(inst, 1);
    return symbolIn(offset) && !offset->modifier && !offset->leftShift &&
           tracer.originOf(inst, offset, NUR_CHANNEL_X);
}

// Which of the two is the address, where the base is computed:
//
//     base        offset
//     address     number      stay as they are
//     number      address     change places
//     address     address     one is a number that was computed from an address, and nothing says
//                             which: the access may touch all of memory
TZC_ERR addBounds(TZC_PASS_WORKER* worker, BoundsTracer& tracer, NUR_Inst* inst) {
    const bool mayBeInOffset = hasComputedAddress(inst) && hasAddressInOffset(tracer, inst);
    const bool isInDoubt = mayBeInOffset && tracer.originOf(inst, inst->src[0], NUR_CHANNEL_X);
    if (mayBeInOffset && !isInDoubt) {
        std::swap(inst->src[0], inst->src[1]);
        inst->src[0]->isBigEndian = inst->src[1]->isBigEndian;  // the access's, not the address's
    }
    NUR_Operand* address = inst->src[0];
    NUR_Symbol* uniform = uniformIn(address);
    if (uniform && holdsBounds(uniform)) {
        address->typeId = NUR_TYPE_UINT_X3;
        address->swizzle = NUR_SWIZZLE_XYZZ;  // tells TZC_ROBUSTCHECK of the bounds
        return _tzcOOB_SetAddrUniformVec4Type(shaderOf(worker), uniform);
    }
    // A chip that checks by itself reads bounds whether there are any or not.
    if (!tracer.originOf(inst, address, NUR_CHANNEL_X) &&
        !tzcHW_HasFeature(hwConfigOf(worker), TZC_HW_BOUNDS_CHECK)) {
        address->swizzle = NUR_Swizzle_Broadcast(address->swizzle, NUR_CHANNEL_X);
        return TZC_OK;
    }
    report(worker, TZC_PASS_SPOILS_CFG);  // companions may put code into the entry block
    Emitter code = Emitter::before(inst);
    const Value bounds = isInDoubt ? allOfMemory(code)
                                   : tracer._tzcOOB_TraceBounds(code, inst, address, NUR_CHANNEL_X);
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
    BoundsTracer tracer(worker);
    TZC_TRY(tracer.findOrigins());
    bool hasAccess = false;
    for (NUR_Inst* inst : AllInsts(shader)) {
        if (!takesAddress(inst->opcode)) continue;
        hasAccess = true;
        TZC_TRY(addBounds(worker, tracer, inst));
    }
    TZC_TRY(tracer.writeCompanions());
    if (hasAccess) dumpIfVerbose(shader, "After out of bound check");
    return TZC_OK;
}
