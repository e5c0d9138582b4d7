// Walks and small questions that the passes of several rooms share.
#pragma once

#include <bit>
#include <iterator>

#include "nur/code/opcode_classes.h"
#include "nur/symbol/builtin_names.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "tzc/nur/function.h"
#include "tzc/nur/operand.h"

namespace tzc {

// ---- walks

// for (uint32_t channel : Channels(enable)) ...
class Channels {
  public:
    explicit Channels(uint32_t mask) : mask_(mask) {}
    Channels begin() const { return *this; }
    Channels end() const { return Channels(0); }
    uint32_t operator*() const { return static_cast<uint32_t>(std::countr_zero(mask_)); }
    void operator++() { mask_ &= mask_ - 1; }
    bool operator==(const Channels&) const = default;

  private:
    uint32_t mask_;
};

// The instructions of all functions. As in instsOf, the loop may delete the one that it stands on,
// and what it inserts around its place is not visited.
class AllInsts {
  public:
    explicit AllInsts(const NUR_Shader* shader) : function_(functionsOf(shader).begin()) {
        enterFunction();
    }
    AllInsts begin() const { return *this; }
    std::nullptr_t end() const { return nullptr; }
    bool operator==(std::nullptr_t) const { return !inst_; }
    NUR_Inst* operator*() const { return inst_; }
    void operator++() {
        if (!standOn(next_)) enterFunction();
    }

  private:
    using FunctionIterator = decltype(functionsOf(static_cast<NUR_Shader*>(nullptr)).begin());

    bool standOn(NUR_Inst* inst) {
        inst_ = inst;
        next_ = inst ? inst->next : nullptr;
        return inst;
    }
    void enterFunction() {
        while (!inst_ && function_ != FunctionIterator()) standOn(firstInst(*function_++));
    }

    FunctionIterator function_;
    NUR_Inst* inst_ = nullptr;
    NUR_Inst* next_ = nullptr;
};

// All that an instruction reads, also inside texture modifiers, argument lists and array operands.
// Sources that are not given are left out.
class AllSources {
  public:
    explicit AllSources(NUR_Inst* inst) : inst_(inst) { ++*this; }
    AllSources begin() const { return *this; }
    std::nullptr_t end() const { return nullptr; }
    bool operator==(std::nullptr_t) const { return !source_; }
    NUR_Operand* operator*() const { return source_; }
    // Nearly every source holds no others, and needs no call.
    void operator++() {
        constexpr uint32_t kSpecial = 1 << NUR_OPND_UNDEF | 1 << NUR_OPND_TEXLD |
                                      1 << NUR_OPND_PARAMETERS | 1 << NUR_OPND_ARRAY;
        const bool isAtEnd = next_ >= inst_->srcCount;
        source_ = isAtEnd ? nullptr : inst_->src[next_];
        if (source_ && !(kSpecial >> source_->kind & 1)) {
            ++next_;
        } else if (!isAtEnd) {
            const Found found = findNext(inst_, next_, nextInside_);
            source_ = found.source;
            next_ = found.next;
            nextInside_ = found.nextInside;
        }
    }

  private:
    // By value, so that a walk needs no memory.
    struct Found {
        NUR_Operand* source;
        uint32_t next;
        uint32_t nextInside;
    };
    static Found findNext(NUR_Inst* inst, uint32_t next, uint32_t nextInside);

    NUR_Inst* inst_;
    NUR_Operand* source_;
    uint32_t next_ = 0;
    uint32_t nextInside_ = 0;  // of what that source holds
};

// The destination and all sources: visit(NUR_Operand*).
template <class Visit>
void forEachOperand(NUR_Inst* inst, Visit visit) {
    if (inst->dest) visit(inst->dest);
    for (NUR_Operand* source : AllSources(inst)) visit(source);
}

// Whether any instruction satisfies the predicate. A pass asks this first: when it has nothing to
// do, it needs no analyses.
template <class Predicate>
bool anyInst(const NUR_Shader* shader, Predicate holds) {
    for (NUR_Inst* inst : AllInsts(shader)) {
        if (holds(inst)) return true;
    }
    return false;
}

// ---- channels

// Not by std::popcount(), which is a call on machines without an instruction for it.
inline uint32_t channelCount(uint32_t mask) {
    constexpr uint64_t kCounts = 0x4332322132212110;  // four bits for each mask
    return kCounts >> 4 * (mask & NUR_ENABLE_XYZW) & 0xf;
}
inline uint32_t firstChannel(uint32_t mask) {
    return *Channels(mask);
}
// The first so many channels.
inline uint32_t leadingChannels(uint32_t count) {
    return count < NUR_CHANNEL_COUNT ? (1u << count) - 1 : NUR_ENABLE_XYZW + 0u;
}

// ---- shaders, types and symbols

// Tessellation and geometry stages, which reach the attributes of several vertices in memory.
inline bool hasAttributeMemory(const NUR_Shader* shader) {
    return shader->kind == NUR_SHADER_TC || shader->kind == NUR_SHADER_TE ||
           shader->kind == NUR_SHADER_GEOMETRY;
}

// Whether the operand names an attribute that lies there. Not every one that the code accesses
// does: the stage before or behind may lack it, and then it is out of use.
inline bool isInAttributeMemory(const NUR_Operand* operand) {
    return NUR_Operand_IsPerPatch(operand) || NUR_Operand_IsArrayedPerVertex(operand);
}

inline bool hasLongComponents(const NUR_BuiltinTypeInfo& type) {
    return builtinType(type.componentTypeId).byteSize == sizeof(uint64_t);
}
inline uint32_t vectorType(uint32_t componentTypeId, uint32_t count) {
    return NUR_TypeId_ComposeNonOpaqueType(componentTypeId, count, 1);
}

// Whether an input or output is still in use; false for null.
inline bool isLive(const NUR_Symbol* io) {
    return io && !(io->flags & (NUR_SYMFLAG_UNUSED | NUR_SYMFLAG_VECTORIZED_OUT));
}

// Whether an input or output belongs to a patch as a whole, not to each of its vertices; false for
// null.
inline bool isPerPatch(const NUR_Symbol* io) {
    return io && (io->kind == NUR_SYM_VARIABLE || io->kind == NUR_SYM_FIELD) &&
           (io->storageClass == NUR_STORAGE_PATCH_IN || io->storageClass == NUR_STORAGE_PATCH_OUT);
}

// Whether each sample has its own of an input, so that the shader runs once for each. What the
// compiler itself reads does not ask for that.
inline bool isOfSample(const NUR_Symbol* input) {
    return !(input->flags & NUR_SYMFLAG_COMPILER_GEN) &&
           (input->flags & NUR_IOFLAG_SAMPLE || input->nameId == NUR_NAME_GL_SAMPLE_ID ||
            input->nameId == NUR_NAME_GL_SAMPLE_POSITION);
}

inline bool isImage(const NUR_Symbol* symbol) {
    return symbol->kind == NUR_SYM_IMAGE || symbol->kind == NUR_SYM_IMAGE_T;
}
inline bool isParameterClass(uint32_t storageClass) {
    return storageClass >= NUR_STORAGE_INPARM && storageClass <= NUR_STORAGE_IOPARM;
}

// ---- operands

// These two take null.
inline const NUR_BuiltinTypeInfo& typeInfo(const NUR_Operand* operand) {
    return typeInfo(operand ? operand->typeId : uint32_t{NUR_TYPE_UNKNOWN});
}
inline bool isFloat(const NUR_Operand* operand) {
    return typeInfo(operand).flags & NUR_BUILTIN_FLOAT;
}

inline bool isLiteral(const NUR_Operand* operand) {
    return operand->kind == NUR_OPND_IMMEDIATE || operand->kind == NUR_OPND_CONST;
}
// Whether the operand is a virtual register, or a variable, which lies in some. Also for null.
inline bool namesRegister(const NUR_Operand* operand) {
    return operand && operand->kind == NUR_OPND_SYMBOL &&
           (operand->symbol->kind == NUR_SYM_VIRREG || operand->symbol->kind == NUR_SYM_VARIABLE);
}
inline bool isUniform(const NUR_Operand* operand) {
    return operand->kind == NUR_OPND_SYMBOL && operand->symbol->kind == NUR_SYM_UNIFORM;
}

inline bool isHighp(const NUR_Operand* operand) {
    return NUR_Operand_GetPrecision(operand) == NUR_PRECISION_HIGH;
}
inline bool isIndexed(const NUR_Operand* operand) {
    return operand->indexMode || operand->subIndex || operand->index;
}
// The operand's distance from the first register of its symbol, as far as it is known at compile
// time.
inline int32_t constantOffsetOf(const NUR_Operand* operand) {
    return operand->subIndex + (operand->isImmediateIndex ? operand->index : 0);
}
// Whether an index known only at run time chooses the operand's register.
inline bool hasRunTimeIndex(const NUR_Operand* operand) {
    return (namesSymbol(operand->kind) || operand->kind == NUR_OPND_CONST) &&
           !operand->isImmediateIndex && operand->indexMode;
}

// ---- stages

// Of a geometry shader's input primitive: points, lines or triangles, the last two each without and
// with their neighbours; 0 for an unknown one.
inline uint32_t verticesPerPrimitive(uint32_t inputPrimitive) {
    constexpr uint32_t kVertices[] = {1, 2, 4, 3, 6};
    return inputPrimitive < std::size(kVertices) ? kVertices[inputPrimitive] : 0;
}

// ---- instructions

// Whether each channel of the result comes from the same channel of the sources.
inline bool isComponentwise(const NUR_Inst* inst) {
    const uint32_t flags = opcodeInfo(inst->opcode).flags;
    const bool joinsChannels =
        inst->condition == NUR_COND_ANYMSB || inst->condition == NUR_COND_ALLMSB;
    return flags & NUR_OPF_COMPONENTWISE && !(flags & NUR_OPF_HAS_CONDITION && joinsChannels);
}

inline uint32_t channelsRead(const NUR_Inst* inst, const NUR_Operand* source) {
    return NUR_Operand_GetUsedChannels(source, inst, nullptr);
}

inline bool isVision(const NUR_Inst* inst) {
    return isVision(inst->opcode);
}

// What a store writes; null for what is no store.
inline NUR_Operand* storedDataOf(const NUR_Inst* inst) {
    const uint32_t opcode = inst->opcode;
    if (opcode == NUR_OP_VX_SCATTER_B) return inst->src[3];
    const bool isStore = isPlainStore(opcode) || opcode == NUR_OP_STORE_ATTR ||
                         opcode == NUR_OP_ATTR_ST || opcode == NUR_OP_VX_SCATTER ||
                         (isImageAccess(opcode) && writesMemory(opcode));
    return isStore ? inst->src[2] : nullptr;
}

// A few vision instructions read a *pair*: two sources that are one value of 256 bits, in two
// registers in a row. These flags mark its halves.
inline constexpr uint32_t kHalfOfPair = NUR_OPNDFLAG_T256_HI | NUR_OPNDFLAG_T256_LO;

// The first source of the instruction's pair; NUR_NONE when it has none.
inline uint32_t pairedSourceOf(const NUR_Inst* inst) {
    const uint32_t opcode = inst->opcode;
    if ((opcode >= NUR_OP_VX_DP16X1_B && opcode <= NUR_OP_VX_DP2X8_B) ||
        (opcode >= NUR_OP_VX_DP32X1_B && opcode <= NUR_OP_VX_DP2X16_B)) {
        return 0;
    }
    const bool hasOffsets = opcode == NUR_OP_VX_GATHER_B || opcode == NUR_OP_VX_SCATTER_B ||
                            opcode == NUR_OP_VX_ATOMIC_S_B;
    return hasOffsets ? 1 : NUR_NONE;
}

}  // namespace tzc
