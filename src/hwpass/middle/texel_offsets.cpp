// No sampling instruction of the chip takes an offset in texels. The coordinate is moved instead:
//
//     textureOffset(s, uv, offset)   becomes   texture(s, uv + offset / size)
//
// The size is that of the level that will be read. So level() works out beforehand which one the
// sampler will choose.
//
// Some chips do not gather either: there the same pass calls gather.cpp.
#include <algorithm>
#include <utility>

#include "hwpass/edit.h"
#include "hwpass/middle/gather.h"
#include "hwpass/passes.h"
#include "hwpass/walks.h"
#include "nur/emitter.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

// The third source of a texture read holds its modifiers. Each has a slot there, with an operand if
// it is given: level (LOD), bias, gradients (DX and DY), offset, and what a gather takes, the
// number of the component (COMP) and the value to compare with (REFZ).
bool hasOffset(const NUR_Inst* inst) {
    return nurOpcodeIsTextureSample(inst->opcode) && isOfKind(sourceAt(inst, 2), NUR_OPND_TEXLD) &&
           inst->src[2]->texld[NUR_TEXLD_OFFSET];
}

bool hasOffsetOrGathers(const NUR_Inst* inst) {
    return hasOffset(inst) || gathers(inst);
}

bool canGather(TZC_PASS_WORKER* worker) {
    const TZC_HW_CONFIG* hw = hwConfigOf(worker);
    return tzcHW_HasFeature(hw, TZC_HW_EXTENDED_INSTS) || tzcHW_HasFeature(hw, TZC_HW_GATHER_INSTS);
}

// The nearest level within the sampler's range.
Value _tzcHWP_InsertClampRound(Emitter& code, const Value& range, const Value& lod) {
    const Value bounds = code.op(NUR_OP_CONVERT, NUR_TYPE_FLOAT_X2, {leading(range, 2)});
    Value level = code.op(NUR_OP_MAX, NUR_TYPE_FLOAT, {lod, scalarOf(bounds, NUR_CHANNEL_X)});
    level = code.op(NUR_OP_MIN, NUR_TYPE_FLOAT, {level, scalarOf(bounds, NUR_CHANNEL_Y)});
    return code.op(NUR_OP_FLOOR, NUR_TYPE_FLOAT, {code.add(NUR_TYPE_FLOAT, level, 0.5f)});
}

class OffsetRewrite {
  public:
    explicit OffsetRewrite(NUR_Inst* inst)
        : inst_(inst), modifiers_(inst->src[2]), code_(Emitter::before(inst)) {}

    TZC_ERR run() {
        NUR_Shader* shader = functionOf(inst_)->shader;
        if (!NUR_Operand_IsConstZero(shader, slot(NUR_TEXLD_OFFSET))) moveCoordinate();
        clearSlot(NUR_TEXLD_OFFSET, NUR_TEXLDFLAG_OFFSET);
        TZC_TRY(code_.finish());
        if (modifiers_->texldFlags) return TZC_OK;  // it has others
        const NUR_Operand none = {.kind = NUR_OPND_UNDEF};
        NUR_Operand_Copy(modifiers_, &none);
        return TZC_OK;
    }

  private:
    NUR_Operand* slot(uint32_t which) const { return modifiers_->texld[which]; }
    void clearSlot(uint32_t which, uint32_t flag) {
        code_.check(NUR_Function_FreeOperand(functionOf(inst_),
                                             std::exchange(modifiers_->texld[which], nullptr)));
        modifiers_->texldFlags &= ~flag;
    }

    void moveCoordinate() {
        const NUR_BuiltinTypeInfo& type = typeInfo(inst_->src[1]);
        const uint32_t count =
            std::min(typeInfo(slot(NUR_TEXLD_OFFSET)).componentCount, type.componentCount);
        if (!code_.check(count ? TZC_OK : TZC_ERR_INVALID_DATA)) return;
        Value coordinate = code_.mov(type.typeId, inst_->src[1]);
        if (inst_->opcode == NUR_OP_TEXLDPROJ || inst_->opcode == NUR_OP_TEXLDPCFPROJ)
            coordinate = project(coordinate);

        Value step = slot(NUR_TEXLD_OFFSET);
        if (type.flags & NUR_BUILTIN_FLOAT) step = inCoordinates(step, count, coordinate);
        code_.into(leading(coordinate, count)).add(leading(coordinate, count), step);
        if (code_.last()) coordinate.storeIn(inst_->src[1]);
    }

    // Divides the others by the last component: the offset counts behind this division. The value
    // to compare with is divided too: it stands before the last component, or is moved there if it
    // comes as a modifier.
    Value project(const Value& coordinate) {
        const uint32_t count = builtinType(coordinate.typeId()).componentCount - 1;
        if (!code_.check(count && coordinate.symbol() ? TZC_OK : TZC_ERR_INVALID_DATA))
            return coordinate;
        if (const NUR_Operand* reference = slot(NUR_TEXLD_GATHER_REFZ)) {
            code_.into(scalarOf(coordinate, count - 1)).mov(Value(reference).x());
            // One flag stands for both slots of a gather.
            clearSlot(NUR_TEXLD_GATHER_REFZ,
                      slot(NUR_TEXLD_GATHER_COMP) ? 0 : NUR_TEXLDFLAG_GATHER);
        }
        inst_->opcode = inst_->opcode == NUR_OP_TEXLDPROJ ? NUR_OP_TEXLD : NUR_OP_TEXLDPCF;
        const Value dividend = leading(coordinate, count);
        return code_.op(NUR_OP_DIV, dividend.typeId(), {dividend, scalarOf(coordinate, count)});
    }

    // The offset in the measure of the coordinate, where 1 is the size of the level.
    Value inCoordinates(const Value& offset, uint32_t count, const Value& coordinate) {
        const uint32_t floats = vectorType(NUR_TYPE_FLOAT, count),
                       ints = vectorType(NUR_TYPE_INT, count);
        Value texels = code_.op(NUR_OP_CONVERT, floats, {offset});
        if (slot(NUR_TEXLD_GATHER_COMP)) {  // a gather has no larger offsets
            texels = code_.op(NUR_OP_MAX, floats, {-8.0f, texels});
            texels = code_.op(NUR_OP_MIN, floats, {7.0f, texels});
        }
        // The coordinates of a rectangle texture count texels.
        const uint32_t samplerType = inst_->src[0]->typeId;
        if (samplerType >= NUR_TYPE_SAMPLER_2D_RECT &&
            samplerType <= NUR_TYPE_SAMPLER_2D_RECT_SHADOW)
            return texels;

        const Value baseSize = query(NUR_OP_GET_SAMPLER_LBS);  // of level 0, in texels
        Value size =
            code_.op(NUR_OP_RSHIFT, ints, {leading(baseSize, count), level(baseSize, coordinate)});
        size = code_.op(NUR_OP_MAX, ints, {size, 1});
        return code_.op(NUR_OP_DIV, floats, {texels, code_.op(NUR_OP_CONVERT, floats, {size})});
    }

    // Asks for what the driver tells of the texture.
    Value query(uint32_t opcode) { return code_.op(opcode, NUR_TYPE_INT_X4, {inst_->src[0], 0u}); }

    // The number of the level that the sampler will read.
    Value level(const Value& baseSize, const Value& coordinate) {
        const NUR_Operand* lod = slot(NUR_TEXLD_LOD);
        if (lod && !(typeInfo(lod).flags & NUR_BUILTIN_FLOAT)) return scalarOf(lod);
        if (lod || slot(NUR_TEXLD_DX)) {
            const Value wanted = lod ? scalarOf(lod) : lodOfGradients(baseSize);
            // LMM gives the least and the greatest level that the sampler may read.
            const Value nearest =
                _tzcHWP_InsertClampRound(code_, query(NUR_OP_GET_SAMPLER_LMM), wanted);
            return code_.op(NUR_OP_CONVERT, NUR_TYPE_INT, {nearest});
        }
        // A gather reads the base level, and so does a stage without derivatives.
        if (slot(NUR_TEXLD_GATHER_COMP) || functionOf(inst_)->shader->kind != NUR_SHADER_FRAGMENT)
            return 0;
        // Otherwise LODQ asks the sampler itself.
        const Value bias = slot(NUR_TEXLD_BIAS) ? Value(slot(NUR_TEXLD_BIAS)) : Value(0.0f);
        const Value chosen = code_.op(NUR_OP_LODQ, NUR_TYPE_INT, {inst_->src[0], coordinate, bias});
        if (code_.last()) code_.last()->resOpType = NUR_RESOP_LOD_QUERY;
        return chosen;
    }

    // log2 of the longer of the two steps, in texels: half of that of its square.
    Value lodOfGradients(const Value& baseSize) {
        const uint32_t count = NUR_TypeId_GetSamplerDimension(typeInfo(inst_->src[0]).typeId);
        const uint32_t floats = vectorType(NUR_TYPE_FLOAT, count);
        const Value size = code_.op(NUR_OP_CONVERT, floats, {leading(baseSize, count)});
        const auto squareOf = [&](const NUR_Operand* gradient) {
            const Value step = code_.mul(floats, leading(gradient, count), size);
            return code_.op(count == 1 ? NUR_OP_MUL : NUR_OP_DOT, NUR_TYPE_FLOAT, {step, step});
        };
        const Value across = squareOf(slot(NUR_TEXLD_DX));
        const Value down = slot(NUR_TEXLD_DY) ? squareOf(slot(NUR_TEXLD_DY)) : across;
        const Value longer = code_.op(NUR_OP_MAX, NUR_TYPE_FLOAT, {across, down});
        return code_.mul(NUR_TYPE_FLOAT, code_.op(NUR_OP_LOG2, NUR_TYPE_FLOAT, {longer}), 0.5f);
    }

    NUR_Inst* inst_;
    NUR_Operand* modifiers_;
    Emitter code_;
};

}  // namespace

void TZC_TEXLODEXPAND_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->levelMask |= TZC_PASS_LEVEL_MIDDLE;
}

uint32_t TZC_TEXLODEXPAND_NeedRun(TZC_PASS_WORKER* worker) {
    return anyInst(shaderOf(worker), canGather(worker) ? hasOffset : hasOffsetOrGathers);
}

TZC_ERR TZC_TEXLODEXPAND_Perform(TZC_PASS_WORKER* worker) {
    report(worker, TZC_PASS_SPOILS_DEF_USE);
    const bool canAllGather = canGather(worker);
    for (NUR_Inst* inst : AllInsts(shaderOf(worker))) {
        if (hasOffset(inst)) TZC_TRY(OffsetRewrite(inst).run());
        if (!canAllGather && gathers(inst)) TZC_TRY(gatherOneByOne(inst));  // by four reads
    }
    return TZC_OK;
}
