// Tells the driver what is done with each sampler and image: some formats need its help with some
// operations.
//
// Where an instruction reaches its resource through a register, all that write the register are
// followed, wherever they stand. That may name a resource too many but never misses one, and it
// needs no analysis of code that has its registers already. One register holds the whole number or
// address, and it never lies in an array of registers, since shaders cannot assign samplers or
// images. So a write counts for its first register alone, and STARR for none.
#include "hwpass/late/resource_ops.h"

#include "hwpass/walks.h"
#include "nur/symbol/reg_symbol.h"
#include "support/map.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

constexpr uint32_t kAllElements = UINT32_MAX;

bool isResource(const NUR_Symbol* symbol) {
    return symbol && hasUniform(symbol) && symbol->kind != NUR_SYM_UNIFORM;
}

// Without image instructions, the libraries compute the address of a texel:
//
//     (image.x + y * image.y + x * size) & inside
//
// So any source may come from the image. That names too many where the size of one leads to the
// address of another.
bool isAddressArithmetic(uint32_t opcode) {
    return opcode == NUR_OP_ADD || opcode == NUR_OP_MAD || opcode == NUR_OP_IMADLO0 ||
           opcode == NUR_OP_IMADLO1 || opcode == NUR_OP_AND_BITWISE;
}

// Whether the result stands for the same resource as a source: source 0, but in arithmetic any.
bool passesResourceOn(uint32_t opcode) {
    return opcode == NUR_OP_MOV || opcode == NUR_OP_MOVA || opcode == NUR_OP_IMG_ADDR ||
           opcode == NUR_OP_IMG_ADDR_3D || opcode == NUR_OP_GET_SAMPLER_IDX ||
           opcode == NUR_OP_LDARR || isAddressArithmetic(opcode);
}

class ResourceFinder {
  public:
    ResourceFinder(NUR_Shader* shader, TZC_MM* mm)
        : shader_(shader), writes_(mm), regs_(mm), samplerNumbers_(mm), work_(mm) {}

    // Notes the operation on each sampler or image that the instruction's source 0 may stand for.
    TZC_ERR _tzcCGC_MarkSamplerResOp(const NUR_Inst* inst, uint32_t resOpType) {
        resOpType_ = resOpType;
        isSampling_ = nurOpcodeIsTextureSample(inst->opcode);
        TZC_TRY(work_.push(inst));
        while (!work_.empty()) TZC_TRY(follow(work_.pop()));
        return TZC_OK;
    }

  private:
    struct Write {
        const NUR_Inst* inst;
        uint32_t previous;  // of the same register
    };
    struct Reg {
        uint32_t lastWrite = NUR_NONE;
        uint32_t followedFor = 0;  // a bit for each type of operation
        bool isLoaded = false;
    };

    TZC_ERR findWrites() {
        TZC_TRY(regs_.resize(shader_->nextVirReg));
        for (const NUR_Inst* inst : AllInsts(shader_)) {
            const uint32_t reg = symbolIn(inst->dest) ? firstRegOf(inst->dest->symbol) : NUR_NONE;
            if (reg >= regs_.size()) continue;
            regs_[reg].isLoaded |= isPlainLoad(inst->opcode);
            if (inst->opcode == NUR_OP_GET_SAMPLER_IDX) TZC_TRY(samplerNumbers_.push(inst));
            if (!passesResourceOn(inst->opcode)) continue;
            TZC_TRY(writes_.push({inst, regs_[reg].lastWrite}));
            regs_[reg].lastWrite = writes_.size() - 1;
        }
        return TZC_OK;
    }

    // A number that has gone through memory may stand for any sampler of which the code makes one.
    TZC_ERR followAllSamplerNumbers() {
        if (samplerNumbersFollowedFor_ >> resOpType_ & 1) return TZC_OK;
        samplerNumbersFollowedFor_ |= 1u << resOpType_;
        for (const NUR_Inst* number : samplerNumbers_) TZC_TRY(work_.push(number));
        return TZC_OK;
    }

    TZC_ERR followRegister(const NUR_Symbol* symbol) {
        if (!symbol || firstRegOf(symbol) >= shader_->nextVirReg) return TZC_OK;
        if (regs_.empty()) TZC_TRY(findWrites());
        Reg& reg = regs_[firstRegOf(symbol)];
        if (reg.followedFor >> resOpType_ & 1) return TZC_OK;
        reg.followedFor |= 1u << resOpType_;
        // A register that was spilled is loaded too, but has other writes, which say what it holds.
        if (isSampling_ && reg.isLoaded && reg.lastWrite == NUR_NONE)
            return followAllSamplerNumbers();
        for (uint32_t write = reg.lastWrite; write != NUR_NONE; write = writes_[write].previous) {
            TZC_TRY(work_.push(writes_[write].inst));
        }
        return TZC_OK;
    }

    static uint32_t elementOf(const NUR_Inst* inst, const NUR_Operand* resource) {
        if (hasRunTimeIndex(resource) || inst->opcode == NUR_OP_LDARR) return kAllElements;
        const auto element = static_cast<uint32_t>(constantOffsetOf(resource));
        if (inst->opcode != NUR_OP_GET_SAMPLER_IDX) return element;
        const NUR_Operand* index = sourceAt(inst, 1);
        return isOfKind(index, NUR_OPND_IMMEDIATE) ? element + index->immediate : kAllElements;
    }

    TZC_ERR follow(const NUR_Inst* inst) {
        const uint32_t count = isAddressArithmetic(inst->opcode) ? inst->srcCount : 1;
        for (uint32_t i = 0; i < count; ++i) TZC_TRY(follow(inst, sourceAt(inst, i)));
        return TZC_OK;
    }

    TZC_ERR follow(const NUR_Inst* inst, const NUR_Operand* source) {
        if (!source || !namesSymbol(source->kind)) return TZC_OK;
        NUR_Symbol* symbol = source->symbol;
        // Where code computes the slot of a sampler, it reads the *base sampler*, which stands for
        // slot 0, at an index: `TEXLD c, base[i], uv`. So the index i leads on to the sampler.
        if (source->kind == NUR_OPND_SAMPLER_INDEXING || symbol->id == shader_->baseSamplerId) {
            if (inst->opcode == NUR_OP_LDARR) return followRegister(symbolIn(inst->src[1]));
            if (!isIndexedByRegister(source)) return TZC_OK;
            return followRegister(symbolAt(shader_, indexSymbolId(source)));
        }
        if (!isResource(symbol)) return followRegister(symbol);
        return NUR_Uniform_SetResOpBits(shader_, symbol->uniform, resOpType_,
                                        elementOf(inst, source));
    }

    NUR_Shader* shader_;
    Vector<Write> writes_;
    Vector<Reg> regs_;
    Vector<const NUR_Inst*> samplerNumbers_;  // the GET_SAMPLER_IDX, which make such numbers
    Vector<const NUR_Inst*> work_;
    uint32_t resOpType_ = 0;
    bool isSampling_ = false;
    uint32_t samplerNumbersFollowedFor_ = 0;  // a bit for each type of operation
};

// A call of a library function may say for which operation it stands. Then the texture reads in
// there do that, besides what they do for other calls. A type without a bit in 32 is none that the
// driver knows.
uint32_t resOpTypeOf(const NUR_Inst* inst, bool hasImageInsts) {
    const uint32_t opcode = inst->opcode;
    if (nurOpcodeIsTextureSample(opcode) || opcode == NUR_OP_CALL)
        return inst->resOpType < 32 ? inst->resOpType : uint32_t{NUR_RESOP_UNKNOWN};
    if (isImageAccess(opcode)) return NUR_RESOP_IMAGE_ACCESS;
    const bool reachesImage = !hasImageInsts && (isPlainLoad(opcode) || isPlainStore(opcode));
    return reachesImage ? NUR_RESOP_LOAD_STORE : NUR_RESOP_UNKNOWN;
}

}  // namespace

TZC_ERR tzc::recordResourceOps(NUR_Shader* shader, const TZC_HW_CONFIG* hw, TZC_MM* mm) {
    const auto namesResource = [shader](uint32_t id) { return isResource(symbolAt(shader, id)); };
    if (std::ranges::none_of(idsOf(shader->uniforms), namesResource)) return TZC_OK;
    const bool hasImageInsts = NUR_Shader_HwSupportsImageInst(shader, hw, /*isGraphics=*/0);
    ResourceFinder finder(shader, mm);
    Map<const NUR_Function*, uint32_t> calledFor(mm);  // a bit for each type of operation
    for (const NUR_Inst* inst : AllInsts(shader)) {
        const uint32_t type = resOpTypeOf(inst, hasImageInsts);
        if (type == NUR_RESOP_UNKNOWN) continue;
        if (inst->opcode != NUR_OP_CALL) {
            TZC_TRY(finder._tzcCGC_MarkSamplerResOp(inst, type));
            continue;
        }
        const NUR_Function* callee = NUR_Inst_GetCallee(inst);
        const uint32_t types = calledFor.get(callee);
        if (types >> type & 1) continue;
        TZC_TRY(calledFor.set(callee, types | 1u << type));
        for (const NUR_Inst* read : instsOf(callee))
            if (nurOpcodeIsTextureSample(read->opcode))
                TZC_TRY(finder._tzcCGC_MarkSamplerResOp(read, type));
    }
    return TZC_OK;
}
