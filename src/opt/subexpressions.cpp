// Common subexpression elimination: an instruction whose result an earlier one still holds becomes
// a move from there, and its readers in the block read the earlier result. The earlier one stands
// in the same block, or in one that is always passed before.
//
//     ADD  t, a, b              ADD  t, a, b
//     ADD  u, b, a              MOV  u, t
//     MUL  x, u, 2              MUL  x, t, 2
//
// Expressions are found by a hash and forgotten through the registers that they watch, so a long
// block costs no more for each instruction than a short one.
#include "analysis/def_use/joints.h"
#include "analysis/dominators.h"
#include "opt/common/chains.h"
#include "opt/common/trace.h"
#include "opt/common/watchers.h"
#include "opt/passes.h"
#include "support/map.h"

using namespace tzc;

namespace {

enum : uint32_t {
    kTraceInputGraph = 0x1,
    kTraceOutputGraph = 0x2,
    kTraceBlockInput = 0x4,
    kTraceBlockOutput = 0x8,
    kTraceNew = 0x10,
    kTraceCommon = 0x20,
    kTraceReplacement = 0x40,
    kTraceKills = 0x80,
};

#define TITLE "Local Common Subexpression Elimination"

// The option that lets the pass look at such instructions; 0 for those that it never does.
uint32_t optionFor(uint32_t opcode) {
    switch (opcode) {
        // clang-format off
        case NUR_OP_LOAD: case NUR_OP_LOAD_S: case NUR_OP_LOAD_L: case NUR_OP_IMG_LOAD: case NUR_OP_IMG_LOAD_3D:
            return TZC_LCSE_OPT_LOADS;
        case NUR_OP_ATTR_LD:
            return TZC_LCSE_OPT_ATTRIBUTE_LOADS;
        case NUR_OP_MOVA: case NUR_OP_FLOOR: case NUR_OP_FIX: case NUR_OP_CEIL: case NUR_OP_FRAC:
        case NUR_OP_RCP: case NUR_OP_RSQ: case NUR_OP_SQRT: case NUR_OP_NORM: case NUR_OP_SIN:
        case NUR_OP_COS: case NUR_OP_TAN: case NUR_OP_ADD: case NUR_OP_SUB: case NUR_OP_MUL:
        case NUR_OP_MUL_Z: case NUR_OP_NORM_MUL: case NUR_OP_DIV: case NUR_OP_MOD: case NUR_OP_REM:
        case NUR_OP_MAX: case NUR_OP_MIN: case NUR_OP_POW: case NUR_OP_DP2: case NUR_OP_DP3:
        case NUR_OP_DP4: case NUR_OP_LSHIFT: case NUR_OP_RSHIFT: case NUR_OP_MAD: case NUR_OP_FMA:
        case NUR_OP_ABS: case NUR_OP_NEG: case NUR_OP_EXP2: case NUR_OP_PRE_LOG2: case NUR_OP_CONVERT:
        case NUR_OP_I2F: case NUR_OP_F2I: case NUR_OP_MULHI: case NUR_OP_IMADHI0:
        case NUR_OP_AND_BITWISE: case NUR_OP_OR_BITWISE: case NUR_OP_XOR_BITWISE:
        case NUR_OP_COMPARE: case NUR_OP_CSELECT: case NUR_OP_LOG2: case NUR_OP_SINPI:
        case NUR_OP_COSPI:
            return TZC_LCSE_OPT_ARITHMETIC;
        // clang-format on
        default:
            return nurOpcodeIsTextureSample(opcode) ? uint32_t{TZC_LCSE_OPT_LOADS} : 0;
    }
}

// What an instruction looks like, as places in the table that counts those which look the same.
struct Text {
    uint32_t whole;
    uint32_t result;  // the operation and the destination alone
};

// A known value. As long as an entry has its instruction, the result of that and all that it has
// read, in registers or memory, are what they were when it ran. So every instruction that stays in
// the code goes through forgetOverwritten(), and only then is entered itself. To forget too much
// only misses a replacement.
//
// A result that rename() has moved is safe without being watched: nothing else writes its new
// register.
struct Expression {
    NUR_Inst* inst;  // null once its value is lost
    bool isCommon;   // the trace has shown it as such
    Text text;
    uint32_t lookedAt;  // the number of the last look at what an instruction overwrites
};

// Some code that a jump back may repeat, with all that may be run in between.
struct Loop {
    const TZC_BASIC_BLOCK* head;
    uint32_t lastId;
};

struct Context {
    explicit Context(TZC_PASS_WORKER* worker)
        : shader(shaderOf(worker)),
          hw(hwConfigOf(worker)),
          options(optionsOf<TZC_LCSE_OPTIONS>(worker)),
          chains(worker),
          trace(worker),
          expressions(worker->mm),
          newestByHash(worker->mm),
          watchers(worker->mm),
          memoryReads(worker->mm),
          uses(worker->mm),
          readers(worker->mm),
          texts(worker->mm),
          textCounts(worker->mm),
          dominance(worker->mm),
          loops(worker->mm) {}

    NUR_Shader* shader;
    const TZC_HW_CONFIG* hw;
    const TZC_LCSE_OPTIONS* options;
    Chains chains;
    Trace trace;
    // Of the function at hand, as the walk has left them. The other three hold places in the first.
    Vector<Expression> expressions;
    Map<uint64_t, uint32_t> newestByHash;
    Watchers<uint32_t> watchers;
    Vector<uint32_t> memoryReads;
    Vector<Use> uses, readers;
    Vector<Text> texts;          // of the function's instructions, in the order of the walk
    Vector<uint8_t> textCounts;  // how many have the text, up to 2
    uint32_t visited = 0;        // so many of them
    uint32_t looks = 0, renames = 0;
    Dominance dominance;  // of the function at hand, once somebody has asked
    bool knowsDominance = false;
    Vector<Loop> loops;  // those to come, the next one last
    bool isChanged = false;
};

// ---- finding

uint64_t mix(uint64_t hash, uint64_t word) {
    hash = (hash ^ word) * 0x9e3779b97f4a7c15;
    return hash ^ hash >> 29;
}

// A result in one channel is the same whichever channel it goes to.
bool isOneWord(const NUR_Inst* inst) {
    return channelCount(inst->dest->swizzle) == 1 &&
           (isPlainLoad(inst->opcode) || worksByChannel(inst));
}

uint32_t shapeOf(const NUR_Inst* inst) {
    return isOneWord(inst) ? uint32_t{NUR_ENABLE_X} : inst->dest->swizzle;
}

// The sources as they would be if the one word went to x. What gives an address names its channels.
class SourcesForX {
  public:
    explicit SourcesForX(const NUR_Inst* inst)
        : inst_(inst), isMoved_(isOneWord(inst) && !isPlainLoad(inst->opcode)) {}

    NUR_Operand operator[](uint32_t index) const {
        NUR_Operand source = *inst_->src[index];
        if (isMoved_)
            source.swizzle = NUR_SWIZZLE_YYYY *
                             nurSwizzleChannel(source.swizzle, firstChannel(inst_->dest->swizzle));
        return source;
    }

  private:
    const NUR_Inst* inst_;
    bool isMoved_;
};

// Of what a source reads. A texture read's modifiers, TEXLD, are only told apart by the comparison.
uint64_t hashOf(const NUR_Shader* shader, const NUR_Operand* source) {
    uint64_t hash = source->kind == NUR_OPND_TEXLD ? 0 : source->modifier | source->leftShift << 3;
    if (isLiteral(source)) {
        for (const uint32_t value : literalValues(shader, source)) hash = mix(hash, value);
    } else if (namesSymbol(source->kind)) {
        hash = mix(hash, uint64_t{source->symbol->id} << 32 | uint32_t{source->swizzle} << 24 |
                             source->subIndex << 20 | indexSymbolId(source));
    }
    return hash;
}

// A hash that stays the same when the first two sources of a common commutative operation change
// places. Rare ones are only found as they stand.
uint64_t hashOf(const NUR_Shader* shader, const NUR_Inst* inst) {
    const bool isCommutative = inst->opcode == NUR_OP_ADD || inst->opcode == NUR_OP_MUL ||
                               inst->opcode == NUR_OP_MUL_Z || inst->opcode == NUR_OP_MAD;
    uint64_t hash = mix(inst->opcode | shapeOf(inst) << 10 | inst->dest->modifier << 14 |
                            NUR_Operand_GetPrecision(inst->dest) << 17 | inst->condition << 20,
                        uint64_t{scalarTypeOf(inst->dest->typeId)} << 32);
    const SourcesForX sources(inst);
    for (uint32_t i = 0; i < inst->srcCount; ++i) {
        const NUR_Operand source = sources[i];
        hash += mix(hashOf(shader, &source), isCommutative && i == 1 ? 0 : i);
    }
    return hash;
}

// Whether all that the instruction reads and writes is seen by this pass.
bool isCandidate(const Context& context, NUR_Inst* inst) {
    if (!(optionFor(inst->opcode) & context.options->opts) || !hasRegNumber(inst->dest) ||
        NUR_Inst_IsPartialDestWrite(inst)) {
        return false;
    }
    // An attribute load names its input, and reads no register of it.
    bool isSeen = true;
    forEachOperand(inst, [&](const NUR_Operand* operand) {
        const bool isAttribute = inst->opcode == NUR_OP_ATTR_LD && operand == inst->src[0];
        isSeen &= (isAttribute || !context.chains.hidden.has(operand)) && !hasRunTimeIndex(operand);
    });
    return isSeen;
}

// Whether both compute the same. Sources at the end that one of them leaves undefined do not count.
bool areIdentical(NUR_Shader* shader, const NUR_Inst* a, const NUR_Inst* b) {
    NUR_Inst given[] = {*a, *b};
    NUR_Operand sources[2][std::size(NUR_Inst{}.src)];
    for (NUR_Inst& inst : given) {
        while (inst.srcCount && inst.src[inst.srcCount - 1]->kind == NUR_OPND_UNDEF)
            --inst.srcCount;
        const SourcesForX moved(&inst);
        for (uint32_t i = 0; i < inst.srcCount; ++i) {
            NUR_Operand& source = sources[&inst - given][i];
            source = moved[i];
            inst.src[i] = &source;
        }
    }
    return NUR_Inst_Identical(&given[0], &given[1], shader, /*checkPrecision=*/1, /*allowSwap=*/1);
}

// Whether all ways to the instruction lead through the other one, and it is near enough for its
// result to be worth a register until then. Address registers are few.
TZC_ERR isAlwaysBefore(Context& context, const NUR_Inst* above, const NUR_Inst* inst, bool* outIs) {
    constexpr int32_t kFarthest = 256;
    *outIs = isInSameBlock(above, inst);
    if (*outIs || inst->opcode == NUR_OP_MOVA || inst->id - above->id > kFarthest) return TZC_OK;
    if (!std::exchange(context.knowsDominance, true))
        TZC_TRY(context.dominance.find(cfgOf(functionOf(inst))));
    *outIs = context.dominance.holds(above->block, inst->block);
    return TZC_OK;
}

TZC_ERR tzcLCSE_FindAvailableExpression(Context& context, const NUR_Inst* inst, uint64_t hash,
                                        Expression** outFound) {
    *outFound = nullptr;
    const uint32_t* place = context.newestByHash.find(hash);
    Expression* found = place ? &context.expressions[*place] : nullptr;
    if (!found || !found->inst || shapeOf(found->inst) != shapeOf(inst) ||
        !areIdentical(context.shader, found->inst, inst))
        return TZC_OK;
    bool isAvailable;
    TZC_TRY(isAlwaysBefore(context, found->inst, inst, &isAvailable));
    if (isAvailable) *outFound = found;
    return TZC_OK;
}

// The uniform with the start of the buffer that the instruction accesses, be it at a distance from
// there; null when that is unknown.
const NUR_Operand* bufferOf(const Context& context, NUR_Inst* inst) {
    NUR_Operand* base = inst->src[0];
    if (namesUniform(base)) return base;
    const NUR_Inst* sum = hasRegNumber(base) ? context.chains.onlyDefOf(inst, base) : nullptr;
    return sum && sum->opcode == NUR_OP_ADD && namesUniform(sum->src[0]) && isLiteral(sum->src[1])
               ? sum->src[0]
               : nullptr;
}

bool mayBeStoredTo(const Context& context, NUR_Inst* load) {
    if (!isPlainLoad(load->opcode)) return readsMemory(load->opcode);
    const NUR_Operand* buffer = bufferOf(context, load);
    return !buffer || buffer->symbol->storageClass != NUR_UNIFORM_UNIFORM_BLOCK_ADDR;
}

// An instruction that overwrites its own source leaves no expression behind, nor does a read of
// what may change at any time.
TZC_ERR remember(Context& context, NUR_Inst* inst, uint64_t hash) {
    bool isLost = readsVolatile(inst);
    forEachSource(inst, [&](NUR_Operand* source) {
        isLost |= regsRead(inst, source).overlaps(regsWritten(inst));
    });
    if (isLost) return TZC_OK;
    context.trace.show(kTraceNew, "Generated new expression:\n", inst);
    const uint32_t place = context.expressions.size();
    TZC_TRY(context.expressions.push({inst, false, context.texts[context.visited - 1], 0}));
    TZC_TRY(context.newestByHash.set(hash, place));
    TZC_TRY(context.watchers.add(regsWritten(inst), place));
    for (NUR_Operand* source : AllSources(inst))
        TZC_TRY(context.watchers.add(regsRead(inst, source), place));
    return mayBeStoredTo(context, inst) ? context.memoryReads.push(place) : TZC_OK;
}

// ---- forgetting

// Several variables may read and write one binding.
bool shareBinding(const NUR_Symbol* a, const NUR_Symbol* b) {
    return a->binding >= 0 && a->binding == b->binding && a->descriptorSet == b->descriptorSet;
}

// Whether a store cannot touch what a load has read.
bool missesLoad(const Context& context, NUR_Inst* store, NUR_Inst* load) {
    constexpr uint32_t kWidestAccess = 16;  // bytes
    if (!isPlainStore(store->opcode)) return false;
    if (load->opcode == NUR_OP_ATTR_LD) return true;
    if (!isPlainLoad(load->opcode)) return false;
    const NUR_Operand* written = bufferOf(context, store);
    const NUR_Operand* read = written ? bufferOf(context, load) : nullptr;
    if (!read) return false;
    // Two pointers that a kernel is given may lead into one buffer.
    if (!NUR_Operand_IsSameSymbolAndIndexing(written, read)) {
        return context.shader->clientApi != NUR_API_CL && !hasRunTimeIndex(written) &&
               !hasRunTimeIndex(read) && !shareBinding(written->symbol, read->symbol);
    }
    if (written != store->src[0] || read != load->src[0]) return false;
    const NUR_Operand* a = store->src[1];
    const NUR_Operand* b = load->src[1];
    if (a->kind != NUR_OPND_IMMEDIATE || b->kind != NUR_OPND_IMMEDIATE || isModifiedOrShifted(a) ||
        isModifiedOrShifted(b))
        return false;
    // Both count from one address, and lie so far apart that they do not meet.
    return nurSwizzleChannel(store->src[0]->swizzle, 0) ==
               nurSwizzleChannel(load->src[0]->swizzle, 0) &&
           fitsOneRegister(store->dest->typeId) &&
           std::max(a->immediate, b->immediate) - std::min(a->immediate, b->immediate) >=
               kWidestAccess;
}

void kill(Context& context, uint32_t place, const NUR_Inst* killer) {
    NUR_Inst* inst = std::exchange(context.expressions[place].inst, nullptr);
    if (inst) context.trace.show(kTraceKills, "Expression:\n", inst, "is killed by:\n", killer);
}

void forgetMemory(Context& context, NUR_Inst* inst) {
    // Bounds the number of loads that each store is compared with.
    constexpr uint32_t kMostKept = 32;
    uint32_t left = context.memoryReads.size();
    context.memoryReads.eraseIf([&](uint32_t place) {
        NUR_Inst* load = context.expressions[place].inst;
        if (left-- <= kMostKept && load && missesLoad(context, inst, load)) return false;
        kill(context, place, inst);
        return true;
    });
}

void forgetAll(Context& context) {
    context.expressions.clear();
    context.newestByHash.clear();
    context.watchers.clear();
    context.memoryReads.clear();
}

bool touches(NUR_Inst* inst, const Regs& regs) {
    bool isTouched = regsWritten(inst).overlaps(regs);
    forEachSource(inst,
                  [&](NUR_Operand* source) { isTouched |= regsRead(inst, source).overlaps(regs); });
    return isTouched;
}

// Whether the instruction and all who read its result may use another register.
bool isRenamable(const Context& context, NUR_Inst* inst) {
    const Chains& chains = context.chains;
    return inst->opcode != NUR_OP_MOVA && !inst->isKept && isPrivate(inst->dest) &&
           hasPlainType(inst->dest) && inst->dest->kind == NUR_OPND_SYMBOL &&
           chains.allUses(inst, [&](Use use) {
               return !use.isOutput() && use.operand->kind == NUR_OPND_SYMBOL &&
                      !mayTouchArray(use.inst) && !isVision(use.inst) && !isJoint(use.inst) &&
                      chains.onlyDefOf(use.inst, use.operand) == inst;
           });
}

// ---- copies of code

Text textOf(const NUR_Inst* inst) {
    uint32_t hash = inst->opcode;
    const auto add = [&hash](const NUR_Operand* operand) {
        const uint32_t place =
            namesSymbol(operand->kind) ? operand->symbol->id : operand->immediate ^ operand->kind;
        hash = (hash ^ place ^ operand->swizzle << 20) * 0x9e3779b1;
        hash ^= hash >> 15;
    };
    if (inst->dest) add(inst->dest);
    const uint32_t result = hash;
    for (const NUR_Operand* source : sourcesOf(inst)) add(source);
    // Turned over, for without sources both would be one place, and count twice.
    return {~hash, result};
}

// Finds out which instructions the function has more than once, as it does where functions were
// inlined and loops unrolled. Now and then another one looks like one of them.
TZC_ERR findCopies(Context& context, const NUR_Function* function) {
    context.texts.clear();
    context.visited = 0;
    for (const TZC_BASIC_BLOCK* block : blocksOf(cfgOf(function))) {
        if (!block->first) continue;
        for (const NUR_Inst* inst : instsOf(block)) TZC_TRY(context.texts.push(textOf(inst)));
    }
    const uint32_t size = std::bit_ceil(8 * context.texts.size());
    context.textCounts.clear();
    TZC_TRY(context.textCounts.resize(size));
    for (Text& text : context.texts) {
        for (uint32_t* place : {&text.whole, &text.result}) {
            *place &= size - 1;
            context.textCounts[*place] += context.textCounts[*place] < 2;
        }
    }
    return TZC_OK;
}

// Whether the result is worth a register of its own when its old one is about to be overwritten. An
// instruction that looks the same may want it again. A load is worth it also when the next one to
// that register loads something else, which then need not wait until this result has been used.
bool isWorthSaving(const Context& context, const Expression& expression) {
    const auto isRepeated = [&](uint32_t place) { return context.textCounts[place] > 1; };
    return isRepeated(expression.text.whole) ||
           (optionFor(expression.inst->opcode) == TZC_LCSE_OPT_LOADS &&
            isRepeated(expression.text.result));
}

// Gives the result a register of its own. So its readers get another hash: expressions among them
// must be entered anew.
TZC_ERR rename(Context& context, NUR_Inst* inst) {
    TZC_DU_INFO* du = context.chains.du;
    NUR_Symbol* reg;
    ++context.renames;
    TZC_TRY(addRegisterLike(context.shader, inst->dest->symbol, &reg));
    TZC_TRY(context.chains.collectUses(inst, context.readers));
    for (const Use use : context.readers) forgetUsage(du, use.inst, use.operand);
    forgetDefs(du, inst);
    inst->dest->symbol = reg;
    TZC_TRY(recordDefs(du, inst));
    for (const Use use : context.readers) {
        use.operand->symbol = reg;
        TZC_TRY(context.chains.linkToDef(use.inst, use.operand, inst));
    }
    context.isChanged = true;
    return TZC_OK;
}

// Copies of a function, and the rounds of a loop, share their registers. What is about to be
// overwritten moves to a register of its own, so that the next copy finds it:
//
//     ADD t, a, b                        ADD s, a, b
//     MUL u, t, 2                        MUL u, s, 2
//     MOV t, c                      ->   MOV t, c
//     ADD t, a, b                        the same as s
TZC_ERR saveResults(Context& context, const Regs& regs) {
    TZC_ERR err = TZC_OK;
    // Goes through them all, or up to a failure.
    (void)context.watchers.any(regs, [&](uint32_t place) {
        NUR_Inst* inst = context.expressions[place].inst;
        if (!err && inst && regsWritten(inst).overlaps(regs) &&
            isWorthSaving(context, context.expressions[place]) && isRenamable(context, inst))
            err = rename(context, inst);
        return err != TZC_OK;
    });
    return err;
}

TZC_ERR forgetOverwritten(Context& context, NUR_Inst* inst) {
    if (context.expressions.empty()) return TZC_OK;
    if (isCall(inst)) {
        forgetAll(context);
        return TZC_OK;
    }
    const Regs regs = regsWritten(inst);
    const uint32_t renames = context.renames;
    TZC_TRY(saveResults(context, regs));
    TZC_ERR err = TZC_OK;
    const uint32_t look = ++context.looks;
    context.watchers.written(regs, [&](uint32_t place) {
        NUR_Inst* known = context.expressions[place].inst;
        // Several of its channels may be watched.
        if (!known || std::exchange(context.expressions[place].lookedAt, look) == look) return;
        // All of them read or write these channels, unless a result has just been renamed. What
        // wrote or read that names the register no more. It is still good, but has another hash.
        const bool namesRenamed = context.renames != renames && !touches(known, regs);
        if (!namesRenamed) return kill(context, place, inst);
        if (!err) err = context.newestByHash.set(hashOf(context.shader, known), place);
    });
    TZC_TRY(err);
    if (writesMemory(inst->opcode) || ordersMemory(inst->opcode)) forgetMemory(context, inst);
    if (!isEmit(inst)) return TZC_OK;  // an EMIT leaves all outputs undefined
    for (const uint32_t reg : arrayOf<uint32_t>(context.chains.du->outputRegs)) {
        context.watchers.written({reg, 1, NUR_ENABLE_XYZW},
                                 [&](uint32_t place) { kill(context, place, inst); });
    }
    return TZC_OK;
}

// ---- replacing

// Whether a reader of `inst` can read the result of `common` instead.
bool canForward(const Context& context, Use use, NUR_Inst* inst, NUR_Inst* common) {
    const Chains& chains = context.chains;
    return !use.isOutput() && comesBefore(inst, use.inst) && !use.operand->modifier &&
           !use.operand->rounding && !isVision(use.inst) &&
           regsRead(use.inst, use.operand).count == 1 &&
           !(use.inst->opcode == NUR_OP_LDARR && use.operand == use.inst->src[0]) &&
           chains.onlyDefOf(use.inst, use.operand) == inst &&
           !chains.writerBetween(inst, use.inst, regsWritten(common));
}

// There is no move between address registers, so a MOVA goes only when nobody reads it any more.
bool canReplace(const Context& context, NUR_Inst* common, NUR_Inst* inst) {
    if (inst->opcode != NUR_OP_MOVA) return true;
    const Chains& chains = context.chains;
    // An index into uniforms lies in an address register of its own, B0, on chips that have it.
    if (tzcHW_HasFeature(context.hw, TZC_HW_B0_REGISTER) &&
        TZC_VEC_MovaIndexesUniform(chains, common) != TZC_VEC_MovaIndexesUniform(chains, inst)) {
        return false;
    }
    return !regsWritten(inst).overlaps(regsWritten(common)) &&
           chains.allUses(inst, [&](Use use) { return canForward(context, use, inst, common); });
}

// Lets the readers of the move read the earlier result, where they can.
TZC_ERR forward(Context& context, NUR_Inst* common, NUR_Inst* move) {
    if (regsWritten(move).overlaps(regsWritten(common))) return TZC_OK;
    TZC_TRY(context.chains.collectUses(move, context.uses));
    for (const Use use : context.uses) {
        if (!use.isOutput() && comesBefore(move, use.inst) &&
            context.chains.writerBetween(move, use.inst, regsWritten(common)) &&
            isRenamable(context, common))
            TZC_TRY(rename(context, common));
        if (!canForward(context, use, move, common)) continue;
        context.trace.show(kTraceReplacement, "change the use instruction:\n", use.inst);
        forgetUsage(context.chains.du, use.inst, use.operand);
        readThrough(use.inst, use.operand, move, 0);
        TZC_TRY(context.chains.linkToDef(use.inst, use.operand, common));
        context.trace.show(kTraceReplacement, "to:\n", use.inst, "\n");
    }
    return TZC_OK;
}

TZC_ERR tzcLCSE_ReplaceWithCommon(Context& context, NUR_Inst* common, NUR_Inst* inst) {
    context.trace.show(kTraceReplacement, "To be replaced instruction:\n", inst);
    forgetUsages(context.chains.du, inst);
    becomeMove(inst, 0);
    Value(common->dest).storeIn(inst->src[0]);
    // Both have done their work in the earlier instruction.
    inst->dest->rounding = NUR_ROUND_NONE;
    inst->dest->modifier = NUR_DSTMOD_NONE;
    TZC_TRY(context.chains.linkToDef(inst, inst->src[0], common));
    context.trace.show(kTraceReplacement, "Replaced instruction:\n", inst);
    context.isChanged = true;
    return forward(context, common, inst);
}

// Whether the instruction writes once more what the register still holds, as the copies of a
// function or the rounds of a loop do that compute it from the same values.
bool isRepeated(NUR_Inst* common, NUR_Inst* inst) {
    return regsWritten(common) == regsWritten(inst) && common->dest->typeId == inst->dest->typeId &&
           !inst->isKept && mayShareAPlace(common, inst);
}

// ---- the walk
//
// It takes the instructions in the order of the code. A way from one to a later one that never
// jumps back passes only what stands between them, which the walk has seen by then. For the ways
// that do jump back, enter() looks ahead at the start of every loop.

// Replaces the instruction when its value is known, or else remembers it.
TZC_ERR visit(Context& context, NUR_Inst* inst) {
    ++context.visited;
    if (!isCandidate(context, inst)) return forgetOverwritten(context, inst);
    const uint64_t hash = hashOf(context.shader, inst);
    Expression* found;
    TZC_TRY(tzcLCSE_FindAvailableExpression(context, inst, hash, &found));
    if (!found || !canReplace(context, found->inst, inst)) {
        const uint32_t renames = context.renames;
        TZC_TRY(forgetOverwritten(context, inst));
        return remember(context, inst,
                        context.renames == renames ? hash : hashOf(context.shader, inst));
    }
    if (isRepeated(found->inst, inst)) {
        context.trace.show(kTraceReplacement, "Removed instruction:\n", inst);
        context.isChanged = true;
        TZC_TRY(takeOverUsages(context.chains.du, found->inst, inst));
        return context.chains.remove(inst);
    }
    if (!std::exchange(found->isCommon, true)) {
        context.trace.show(kTraceCommon, "common expression instruction:\n", found->inst);
    }
    const bool isAddress = inst->opcode == NUR_OP_MOVA;
    TZC_TRY(tzcLCSE_ReplaceWithCommon(context, found->inst, inst));
    TZC_TRY(forgetOverwritten(context, inst));
    return isAddress ? context.chains.remove(inst) : TZC_OK;
}

// Lists the blocks to which later ones jump back, each with the end of what may run until it is
// reached again. That is the last jump back to it, or the end of another loop that begins before
// that jump and goes on behind it.
TZC_ERR findLoops(Context& context, const NUR_Function* function) {
    context.loops.clear();
    for (const TZC_BASIC_BLOCK* block : blocksOf(cfgOf(function))) {
        if (!block->first) continue;
        uint32_t lastId = 0;
        for (const auto* before : predecessorsOf<TZC_BASIC_BLOCK>(block)) {
            if (before->last && before->last->id >= block->first->id)
                lastId = std::max(lastId, before->last->id);
        }
        if (lastId) TZC_TRY(context.loops.push({block, lastId}));
    }
    std::ranges::reverse(context.loops);
    for (uint32_t i = 0; i < context.loops.size(); ++i) {
        uint32_t& lastId = context.loops[i].lastId;
        for (uint32_t inner = i; inner-- && context.loops[inner].head->first->id <= lastId;)
            lastId = std::max(lastId, context.loops[inner].lastId);
    }
    return TZC_OK;
}

// What was known in front of a loop holds in it unless the loop changes it.
TZC_ERR enter(Context& context, const TZC_BASIC_BLOCK* block, uint32_t& steps) {
    if (context.loops.empty() || context.loops.back().head != block) return TZC_OK;
    const uint32_t lastId = context.loops.pop().lastId;
    for (NUR_Inst* inst = block->first; inst && inst->id <= lastId && !context.expressions.empty();
         inst = inst->next) {
        if (!steps) {
            forgetAll(context);
            return TZC_OK;
        }
        --steps;
        TZC_TRY(forgetOverwritten(context, inst));
    }
    return TZC_OK;
}

TZC_ERR visit(Context& context, const NUR_Function* function) {
    const Trace& trace = context.trace;
    trace.print(kAnyTrace, "%s\n" TITLE " starts for function %s\n%s\n", kStars,
                nameOfFunction(function), kStars);
    trace.graph(kTraceInputGraph, TITLE ": input cfg of function", function);
    // Loops in each other by the dozen would cost the square of their length.
    constexpr uint32_t kMostTimes = 8;
    uint32_t steps = kMostTimes * instCountOf(function);
    context.knowsDominance = false;
    TZC_TRY(findLoops(context, function));
    TZC_TRY(findCopies(context, function));
    for (const TZC_BASIC_BLOCK* block : blocksOf(cfgOf(function))) {
        if (!block->first) continue;
        trace.block(kTraceBlockInput, TITLE " starts for BB", block, true);
        TZC_TRY(enter(context, block, steps));
        for (NUR_Inst* inst : instsOf(block)) TZC_TRY(visit(context, inst));
        trace.block(kTraceBlockOutput, TITLE " ends for BB", block, true);
    }
    forgetAll(context);
    trace.graph(kTraceOutputGraph, TITLE ": output cfg of function", function);
    trace.print(kAnyTrace, "%s\n" TITLE " ends for function %s\n%s\n", kStars,
                nameOfFunction(function), kStars);
    return TZC_OK;
}

}  // namespace

void TZC_LCSE_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->flags = TZC_PASS_NEEDS_CFG | TZC_PASS_NEEDS_DU_CHAINS;
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask = TZC_PASS_LEVEL_LOW;
    property->optionKind = TZC_OPTION_LCSE;
}

uint32_t TZC_LCSE_NeedRun(TZC_PASS_WORKER* worker) {
    const uint32_t opts = optionsOf<TZC_LCSE_OPTIONS>(worker)->opts;
    uint32_t candidates = 0;
    return Trace(worker).isWatched() || anyInst(shaderOf(worker), [&](const NUR_Inst* inst) {
               return optionFor(inst->opcode) & opts && ++candidates > 1;
           });
}

TZC_ERR TZC_LCSE_Perform(TZC_PASS_WORKER* worker) {
    Context context(worker);
    const NUR_Shader* shader = context.shader;
    const TZC_LCSE_OPTIONS* options = context.options;
    if (optionsLeaveOut(shader->id, options->bs, options->as)) {
        context.trace.print(kAnyTrace, TITLE " skips shader(%d)\n", shader->id);
        return TZC_OK;
    }
    context.trace.print(kAnyTrace, TITLE " starts for shader(%d)\n", shader->id);
    TZC_TRY(context.chains.open());
    TZC_TRY(context.watchers.open(shader));
    uint32_t number = 0;
    for (const NUR_Function* function : functionsOf(shader)) {
        if (optionsLeaveOut(number, options->bf, options->af)) {
            context.trace.print(kAnyTrace, TITLE " skips function(%d)\n", number);
        } else if (firstInst(function)) {
            TZC_TRY(visit(context, function));
        }
        ++number;
    }
    if (context.isChanged) context.chains.close();
    context.trace.print(kAnyTrace, TITLE " ends for shader(%d)\n", shader->id);
    context.trace.dump(0, "LCSE End");
    return TZC_OK;
}
