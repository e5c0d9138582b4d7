// Finds the dependences of a block in one walk. Each register remembers who wrote its channels last
// and who has read them since; the kinds of memory count as registers of one channel. Whatever lies
// farther back is reached through these. An edge keeps two instructions in their order:
//   0: mul r1.xy, r0, r0
//   1: mov r2.x, r1.x       from 0: reads x
//   2: mov r1.x, r3.x       from 0: rewrites x; from 1: overwrites the x that it reads
//   3: add r4.x, r1.x, r1.y from 2: reads x; from 0: reads y
//
// Once registers are allocated, it is the hardware's that count: several values share one.
#include "codegen/schedule/dag.h"
#include "nur/code/opcode_classes.h"
#include "nur/code/questions.h"
#include "nur/symbol/reg_symbol.h"
#include "tzc/nur/function.h"
#include "tzc/nur/operand.h"
#include "tzc/nur/type.h"

using namespace tzc;
using namespace tzc::is;

TZC_IS_RANGE _tzcIS_GetBBSchedRange(const TZC_BASIC_BLOCK* block) {
    TZC_IS_RANGE range = {block->first, block->last, block->instCount};
    for (; range.count && range.first->opcode == NUR_OP_LABEL; --range.count) {
        range.first = range.first->next;
    }
    const auto dropLast = [&range] {
        range.last = range.last->prev;
        --range.count;
    };
    if (range.count && (jumpTarget(range.last) || range.last->opcode == NUR_OP_RET)) {
        dropLast();
        // An LDARR whose value the jump reads may later be folded into it.
        if (range.count && range.last->opcode == NUR_OP_LDARR) dropLast();
    }
    return range.count ? range : TZC_IS_RANGE{};
}

TZC_IS_PRODUCER _tzcIS_GetProducer(uint32_t opcode) {
    switch (opcode) {
        case NUR_OP_LOAD:
        case NUR_OP_LOAD_S:
        case NUR_OP_LOAD_L:
            return TZC_IS_MEM;
        case NUR_OP_LOAD_ATTR:
        case NUR_OP_LOAD_ATTR_O:
        case NUR_OP_ATTR_LD:
            return TZC_IS_CACHE;
        default:
            if (nurOpcodeIsTextureSample(opcode)) return TZC_IS_TEX;
            return isImageAccess(opcode) && readsMemory(opcode) ? TZC_IS_IMAGE : TZC_IS_REG;
    }
}

namespace {

// ---- what an instruction touches

// Places are numbered: first these kinds of memory, then the registers.
enum : uint32_t {
    kGlobal,
    kLocal,
    kSpill,
    kImages,
    kAttributes,
};

constexpr uint32_t kMemoryCount = kAttributes + 1;
// Behind the last special register. What lies beyond is no register, and depends on nothing.
constexpr uint32_t kHwRegEnd = NUR_HWREG_SAMPLE_MASK_IN + 1;

// The kinds of memory that an instruction accesses, one bit for each.
uint32_t memoriesOf(uint32_t opcode) {
    // An atomic may have its address from an image.
    if (isGlobalAtomic(opcode)) return 1 << kGlobal | 1 << kImages;
    if (isLocalAtomic(opcode)) return 1 << kLocal | 1 << kImages;
    switch (opcode) {
        case NUR_OP_LOAD_L:
        case NUR_OP_STORE_L:
            return 1 << kLocal;
        case NUR_OP_LOAD_S:
        case NUR_OP_STORE_S:
        case NUR_OP_ATOMADD_S:
            return 1 << kSpill;
        case NUR_OP_LOAD_ATTR:
        case NUR_OP_LOAD_ATTR_O:
        case NUR_OP_ATTR_LD:
        case NUR_OP_STORE_ATTR:
        case NUR_OP_ATTR_ST:
            return 1 << kAttributes;
        // The thread ends here: it must still do all stores in front, and none of those behind. So
        // it counts as a reader of all memory.
        case NUR_OP_KILL:
            return (1 << kMemoryCount) - 1;
        default:
            if (!readsMemory(opcode) && !writesMemory(opcode)) return 0;
            // Some chips read images by texture loads.
            return isImageAccess(opcode) || nurOpcodeIsTextureSample(opcode) ? 1 << kImages
                                                                             : 1 << kGlobal;
    }
}

// For an instruction that no other may cross, the flag of the edges that prevent it; else 0.
uint32_t fenceOf(uint32_t opcode) {
    if (opcode >= NUR_OP_EMIT0 && opcode <= NUR_OP_RESTART) return TZC_IS_EMIT;
    const bool isFence = ordersMemory(opcode) || opcode == NUR_OP_LABEL ||
                         opcodeInfo(opcode).flags & NUR_OPF_CONTROL;
    return isFence ? uint32_t{TZC_IS_BARRIER} : 0;
}

// What an operand touches: these channels of `count` places in a row.
struct Footprint {
    uint32_t first;
    uint32_t count;
    uint32_t channels;
};

uint32_t _tzcIS_GetRegConflictChannels(const Footprint& a, const Footprint& b) {
    const bool overlap = a.first < b.first + b.count && b.first < a.first + a.count;
    return overlap ? a.channels & b.channels : 0;
}

// Both kinds of operand can name a register.
bool touchesRegister(const NUR_Operand* operand) {
    return operand && (operand->kind == NUR_OPND_SYMBOL || operand->kind == NUR_OPND_VIRREG) &&
           (operand->symbol->kind == NUR_SYM_VIRREG || operand->symbol->kind == NUR_SYM_VARIABLE);
}

uint32_t channelsOf(const NUR_Inst* inst, const NUR_Operand* operand) {
    // These choose the bytes that they read and write by other means than channels.
    if (isVision(inst) || inst->opcode == NUR_OP_SWIZZLE) return NUR_ENABLE_XYZW;
    return operand->isDest ? operand->swizzle
                           : NUR_Swizzle_GetUsedChannels(NUR_ENABLE_XYZW, operand->swizzle);
}

Footprint virtualFootprint(NUR_Inst* inst, NUR_Operand* operand) {
    const uint32_t channels = channelsOf(inst, operand);
    const uint32_t opcode = inst->opcode;
    const bool isWhole = (opcode == NUR_OP_LDARR && operand == inst->src[0]) ||
                         (opcode == NUR_OP_STARR && operand == inst->dest) ||
                         opcode == NUR_OP_COPY || isIndexedByRegister(operand);
    const NUR_Symbol* variable = isWhole ? NUR_Operand_GetUnderlyingSymbol(operand) : nullptr;
    if (!variable) {
        const int32_t offset = constantOffsetOf(operand);
        return {kMemoryCount + firstRegOf(operand->symbol) + offset, 1, channels};
    }
    const uint32_t first = firstRegOf(variable);
    const bool isEndKnown = variable->endVirReg > first;
    const uint32_t count = isEndKnown ? variable->endVirReg - first
                                      : NUR_Symbol_GetVirRegCount(shaderOf(variable), variable);
    return {kMemoryCount + first, count, channels};
}

Footprint hardwareFootprint(const NUR_Shader* shader, const NUR_Operand* operand, uint32_t reg,
                            uint32_t channels) {
    // After register allocation nothing says where an array begins or ends: it may be any register.
    if (isIndexedByRegister(operand)) return {kMemoryCount, shader->hwRegCount, channels};
    if (reg != NUR_HWREG_MS_DEPTH) return {kMemoryCount + reg, 1, channels};
    // That is no register of its own: it stands for the shader's last one, or in dual-16 the last
    // two, as each thread has one.
    const uint32_t count = shader->dual16Mode ? 2 : 1;
    return {kMemoryCount + shader->hwRegCount - count, count, channels};
}

// Calls visit(footprint) for all that the operand touches.
template <class Visit>
void forEachFootprint(const NUR_Shader* shader, NUR_Inst* inst, NUR_Operand* operand, Visit visit) {
    if (!touchesRegister(operand)) return;
    if (!shader->isRegsAllocated) return visit(virtualFootprint(inst, operand));
    if (!(operand->flags & NUR_OPNDFLAG_HAS_HW_REG)) return;
    // A value that does not begin at x moves all its channels on; behind w comes x again.
    const auto visitAt = [&](uint32_t reg, uint32_t shift) {
        const uint32_t moved = channelsOf(inst, operand) << shift;
        visit(hardwareFootprint(shader, operand, reg,
                                (moved | moved >> NUR_CHANNEL_COUNT) & NUR_ENABLE_XYZW));
    };
    visitAt(operand->hwRegister, operand->hwChannel);
    if (shader->dual16Mode && NUR_Operand_GetPrecision(operand) == NUR_PRECISION_HIGH) {
        visitAt(operand->hwHighRegister, operand->hwHighChannel);
    }
}

Footprint indexFootprint(const NUR_Shader* shader, const NUR_Operand* operand) {
    // Either of the two address registers: B0 is the one behind A0.
    if (shader->isRegsAllocated) return {kMemoryCount + NUR_HWREG_A0, 2, NUR_ENABLE_XYZW};
    const NUR_Symbol* index = symbolAt(shader, indexSymbolId(operand));
    if (!index || firstRegOf(index) == NUR_NONE) return {};
    return {kMemoryCount + firstRegOf(index), 1, 1u << (operand->indexMode - NUR_INDEX_X)};
}

bool isReturnValue(const NUR_Operand* source) {
    const NUR_Symbol* variable =
        touchesRegister(source) ? NUR_Operand_GetUnderlyingSymbol(source) : nullptr;
    return variable && variable->kind == NUR_SYM_VARIABLE &&
           (variable->storageClass == NUR_STORAGE_OUTPARM ||
            variable->storageClass == NUR_STORAGE_IOPARM);
}

// ---- the walk

class DagBuilder {
  public:
    explicit DagBuilder(TZC_IS_CONTEXT* ctx) : ctx_(ctx), dag_(&ctx->dag) {}

    TZC_ERR run(const TZC_IS_RANGE& range) {
        const NUR_Shader* shader = ctx_->shader;
        TZC_TRY(ctx_->places.resize(kMemoryCount + (shader->isRegsAllocated
                                                        ? kHwRegEnd
                                                        : NUR_Shader_GetVirRegCount(shader))));
        ++ctx_->blockNumber;
        for (NUR_Inst* inst : InstRange(range.first, range.last)) {
            node_ = dag_->nodes.size();
            TZC_TRY(_tzcIS_NewNode(dag_, inst));
            addFenceEdges(inst);
            addRegisterEdges(inst);
            addMemoryEdges(inst);
            addHoldingEdges(inst);
            forEachIn(dag_, node_, [this](uint32_t edge) { setBubble(dag_->edges[edge]); });
        }
        for (uint32_t node = 0; node < dag_->nodes.size(); ++node) {
            if (dag_->nodes[node].inst->opcode == NUR_OP_LDARR) addArrayEdges(node);
        }
        return err_;
    }

  private:
    struct Reader {
        uint32_t node;
        // One place, with the channels that nobody has written since they were read.
        Footprint footprint;
        uint32_t previous;
    };

    void keep(TZC_ERR err) {
        if (err) err_ = err;
    }

    TZC_IS_DAG_EDGE& edge(uint32_t from, uint32_t to) {
        if (from == to) return nowhere_;
        TZC_IS_DAG_EDGE* found = _tzcIS_AddEdge(dag_, from, to);
        if (!found) err_ = TZC_ERR_OUT_OF_MEMORY;
        return found ? *found : nowhere_;
    }

    // ---- reads and writes of places. Each edge that they need goes to a callback, tie(edge,
    // channels), which notes in the edge what ties the two instructions.

    // Calls visit(place, its number).
    template <class Visit>
    void forEachPlace(const Footprint& footprint, Visit visit) {
        const uint32_t end = std::min(footprint.first + footprint.count, ctx_->places.size());
        for (uint32_t number = footprint.first; number < end; ++number) {
            TZC_IS_PLACE& place = ctx_->places[number];
            if (place.block != ctx_->blockNumber) place = {ctx_->blockNumber};
            visit(place, number);
        }
    }

    // From the last writer of each channel.
    template <class Tie>
    void followWriters(const TZC_IS_PLACE& place, uint32_t channels, Tie tie) {
        for (uint32_t channel = 0; channels >> channel; ++channel) {
            const uint32_t writer = place.writers[channel];
            if (nurEnableHas(channels, channel) && writer != NUR_NONE) {
                tie(edge(writer, node_), 1u << channel);
            }
        }
    }

    template <class Tie>
    void read(const Footprint& footprint, Tie tie) {
        forEachPlace(footprint, [&](TZC_IS_PLACE& place, uint32_t number) {
            followWriters(place, footprint.channels, tie);
            keep(readers_.push({node_, {number, 1, footprint.channels}, place.lastReader}));
            if (!err_) place.lastReader = readers_.size() - 1;
        });
    }

    template <class TieWriter, class TieReader>
    void write(const Footprint& footprint, TieWriter tieWriter, TieReader tieReader) {
        forEachPlace(footprint, [&](TZC_IS_PLACE& place, uint32_t) {
            followWriters(place, footprint.channels, tieWriter);
            for (uint32_t* link = &place.lastReader; *link != NUR_NONE;) {
                Reader& reader = readers_[*link];
                const uint32_t channels =
                    _tzcIS_GetRegConflictChannels(reader.footprint, footprint);
                if (channels) tieReader(edge(reader.node, node_), channels);
                reader.footprint.channels &= ~channels;
                if (reader.footprint.channels) {
                    link = &reader.previous;
                } else {
                    *link = reader.previous;
                }
            }
            for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
                if (nurEnableHas(footprint.channels, channel)) place.writers[channel] = node_;
            }
        });
    }

    // ---- what an instruction reads and writes

    template <class Tie>
    void readIndex(const NUR_Operand* operand, Tie tie) {
        if (operand && namesSymbol(operand->kind) && isIndexedByRegister(operand))
            read(indexFootprint(ctx_->shader, operand), tie);
    }

    void readSource(NUR_Inst* inst, NUR_Operand* source, uint32_t slot) {
        const auto tie = [slot](TZC_IS_DAG_EDGE& edge, uint32_t channel) {
            edge.read |= channel << NUR_CHANNEL_COUNT * slot;
        };
        forEachFootprint(ctx_->shader, inst, source, [&](const Footprint& at) { read(at, tie); });
        readIndex(source, tie);
        if (isReturnValue(source)) keep(returnValueReaders_.push(node_));
    }

    void addRegisterEdges(NUR_Inst* inst) {
        for (uint32_t slot = 0; slot < inst->srcCount; ++slot) {
            NUR_Operand* source = inst->src[slot];
            if (!source || source->kind != NUR_OPND_TEXLD) {
                readSource(inst, source, slot);
                continue;
            }
            for (NUR_Operand* modifier : source->texld) readSource(inst, modifier, slot);
        }
        readIndex(inst->dest,
                  [](TZC_IS_DAG_EDGE& edge, uint32_t channel) { edge.read |= channel; });
        forEachFootprint(ctx_->shader, inst, inst->dest, [this](const Footprint& at) {
            write(
                at, [](TZC_IS_DAG_EDGE& edge, uint32_t channel) { edge.rewritten |= channel; },
                [](TZC_IS_DAG_EDGE& edge, uint32_t channels) { edge.overwritten |= channels; });
        });
    }

    struct SetFlags {
        uint32_t flags;
        void operator()(TZC_IS_DAG_EDGE& edge, uint32_t) const { edge.flags |= flags; }
    };

    void addMemoryEdges(const NUR_Inst* inst) {
        constexpr uint32_t kBuffersAndImages = 1 << kGlobal | 1 << kImages;
        uint32_t memories = memoriesOf(inst->opcode);
        const uint32_t kind = isAtomic(inst->opcode)        ? TZC_IS_OF_ATOMICS
                              : memories >> kImages & 1     ? TZC_IS_OF_IMAGES
                              : memories >> kAttributes & 1 ? TZC_IS_OF_ATTRIBUTES
                                                            : TZC_IS_OF_MEMORY;
        if (ctx_->mayOverlapImages && memories & kBuffersAndImages) memories |= kBuffersAndImages;
        for (uint32_t memory = 0; memories >> memory; ++memory) {
            if (!(memories >> memory & 1)) continue;
            const Footprint footprint = {memory, 1, NUR_ENABLE_X};
            if (writesMemory(inst->opcode)) {
                write(footprint, SetFlags{kind | TZC_IS_FROM_STORE | TZC_IS_TO_STORE},
                      SetFlags{kind | TZC_IS_TO_STORE});
            } else {
                read(footprint, SetFlags{kind | TZC_IS_FROM_STORE});
            }
        }
    }

    void addFenceEdges(const NUR_Inst* inst) {
        if (fence_ != NUR_NONE)
            edge(fence_, node_).flags |= fenceOf(dag_->nodes[fence_].inst->opcode);
        const uint32_t flag = fenceOf(inst->opcode);
        if (!flag) return;
        for (uint32_t node = fence_ == NUR_NONE ? 0 : fence_ + 1; node < node_; ++node) {
            edge(node, node_).flags |= flag;
        }
        fence_ = node_;
    }

    // ---- edges that correctness does not need

    // These shorten live ranges. An index is made only when the last one has been used, and a
    // call's result is used before a texture is loaded:
    //
    //     0: mova  i, r1                    0: add    r1, result, 1
    //     1: ldarr r2, a, i                 1: texld  r2, s, r3         from 0
    //     2: mova  j, r3       from 1
    void addHoldingEdges(const NUR_Inst* inst) {
        if (inst->opcode == NUR_OP_MOVA) {
            while (!indexReaders_.empty()) edge(indexReaders_.pop(), node_).flags |= TZC_IS_DODGING;
        }
        if (dag_->nodes[node_].producer == TZC_IS_TEX) {
            for (const uint32_t node : returnValueReaders_) {
                edge(node, node_).flags |= TZC_IS_USES_RETURN_VALUE;
            }
        }
        forEachIn(dag_, node_, [this](uint32_t id) {
            TZC_IS_DAG_EDGE& in = dag_->edges[id];
            if (!in.read || dag_->nodes[in.from].inst->opcode != NUR_OP_MOVA) return;
            in.flags |= TZC_IS_FROM_MOVA;
            dag_->nodes[node_].flags |= TZC_IS_DEPENDS_ON_MOVA;
        });
        if (dag_->nodes[node_].flags & TZC_IS_DEPENDS_ON_MOVA) keep(indexReaders_.push(node_));
    }

    // The readers of an LDARR stay in front of the next write to its array, so that they can read
    // the array themselves when the LDARR is folded (regalloc/folding.cpp):
    //
    //     0: ldarr r1, a, i
    //     1: add   r2, r1, 1
    //     2: starr a, j, r3    from 0: overwrites what that reads; and so from 1 as well
    void addArrayEdges(uint32_t load) {
        forEachOut(dag_, load, [&](uint32_t toReader) {
            if (!dag_->edges[toReader].read) return;
            dag_->edges[toReader].flags |= TZC_IS_FROM_LDARR;
            const uint32_t reader = dag_->edges[toReader].to;
            forEachOut(dag_, load, [&](uint32_t toWriter) {
                const uint32_t writer = dag_->edges[toWriter].to;
                if (dag_->edges[toWriter].overwritten && reader < writer) {
                    edge(reader, writer).flags |= TZC_IS_DODGING;
                }
            });
        });
    }

    void setBubble(TZC_IS_DAG_EDGE& in) const {
        if (!in.read && !in.rewritten) return;
        in.producer = dag_->nodes[in.from].producer;
        if (ctx_->options->re_issue) {
            in.bubble = in.read != 0;
        } else if (in.producer != TZC_IS_REG) {
            in.bubble = in.producer == TZC_IS_TEX     ? ctx_->textureBubble
                        : in.producer == TZC_IS_CACHE ? ctx_->cacheBubble
                                                      : ctx_->memoryBubble;
        }
    }

    TZC_IS_CONTEXT* ctx_;
    TZC_IS_DAG* dag_;
    TZC_ERR err_ = TZC_OK;
    uint32_t node_ = 0;
    uint32_t fence_ = NUR_NONE;  // the last instruction that none may cross
    TZC_IS_DAG_EDGE nowhere_ = {};
    Vector<Reader> readers_{ctx_->mm};
    Vector<uint32_t> indexReaders_{ctx_->mm};  // since the last MOVA
    Vector<uint32_t> returnValueReaders_{ctx_->mm};
};

}  // namespace

TZC_ERR _tzcIS_BuildDAG(TZC_IS_CONTEXT* ctx, const TZC_IS_RANGE& range) {
    return DagBuilder(ctx).run(range);
}
