// The code, in its order. Most instructions have a twin in NUR. A group, such as a texture load
// with its modifier, is one NUR instruction, and is joined here while its members still lie side by
// side.
#include <bit>
#include <cstdio>

#include "legacy/convert/operands.h"
#include "legacy/shader/opcodes.h"

namespace tzc::convert {
namespace {

constexpr uint16_t kNoForm = UINT16_MAX;
constexpr uint32_t kRegisterBytes = 16;

struct Form {
    uint16_t opcode;
    int8_t count;
};
constexpr Form kForms[] = {
#include "legacy/convert/opcodes.inc"
};
static_assert(std::size(kForms) == ztSL_OPCODE_COUNT);

constexpr uint8_t kConditions[32] = {
    NUR_COND_NONE, NUR_COND_NE,     NUR_COND_LE,     NUR_COND_LT,     NUR_COND_EQ,
    NUR_COND_GT,   NUR_COND_GE,     NUR_COND_AND,    NUR_COND_OR,     NUR_COND_XOR,
    NUR_COND_NZ,   NUR_COND_NOT,    NUR_COND_GEZ,    NUR_COND_GZ,     NUR_COND_LEZ,
    NUR_COND_LZ,   NUR_COND_ALLMSB, NUR_COND_ANYMSB, NUR_COND_SELMSB,
};

using Inst = ztSL_INSTRUCTION;

uint32_t conditionOf(const Inst& inst) {
    return kConditions[inst.target.condition];
}

bool isShadowSampler(uint32_t legacyType) {
    uint32_t typeId;
    if (translateType(legacyType, &typeId)) return false;
    return (typeId >= NUR_TYPE_SAMPLER_1D_SHADOW && typeId <= NUR_TYPE_SAMPLER_CUBE_ARRAY_SHADOW) ||
           typeId == NUR_TYPE_SAMPLER_1D_ARRAY_SHADOW ||
           typeId == NUR_TYPE_SAMPLER_2D_ARRAY_SHADOW || typeId == NUR_TYPE_SAMPLER_2D_RECT_SHADOW;
}

bool comparesDepth(const ztSHADER* shader, const sl::Source& sampler) {
    if (sampler.isUniform()) {
        const ztUNIFORM* uniform = sl::uniformByNumber(shader, sampler.number());
        return uniform && sl::hasTypeId(uniform) && isShadowSampler(uniform->type) &&
               !(uniform->flags & ztUNIFORM_FLAG_DEPTH_COMPARE_PATCHED);
    }
    if (sampler.kind != ztSL_KIND_SAMPLER || !sampler.isIndexed()) return false;
    for (const ztFUNCTION* function : functionsOf(shader))
        for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(function))
            if (const ztVARIABLE* variable = variablesOf(shader).at(argument.variableIndex))
                if (argument.temp == sampler.indexReg) return isShadowSampler(variable->type);
    return false;
}

// Writes the NUR code of one instruction or group at the end of its function.
class Writer {
  public:
    Writer(Conversion& conversion, NUR_Function* function)
        : c_(conversion), code_(Emitter::atEnd(function)), operands_(conversion, code_) {}

    // Whether the two were a group.
    bool writePair(const Inst& first, const Inst& second);
    void writeSingle(const Inst& inst);
    void writeJump(const Inst& inst, NUR_Label* label);
    TZC_ERR finish(uint32_t srcLoc);

  private:
    Value source(const Inst& inst, uint32_t which) {
        return operands_.source(inst, which, kForms[inst.opcode].count);
    }
    void write(const Inst& inst, uint32_t opcode, Sources sources, uint32_t condition = 0) {
        code_.into(operands_.dest(inst)).op(opcode, sources, condition);
    }
    void writeTwin(const Inst& inst, uint32_t opcode);
    void writeStore(const Inst& inst, uint32_t opcode, uint32_t typeId, uint32_t enable,
                    Sources sources);
    void writeCopy(const Inst& inst);
    void writeConversion(const Inst& inst);
    void writeCall(const Inst& inst);
    void writeSamplerNumber(const Inst& inst);
    void writeTextureLoad(const Inst& load, const Inst* modifier);
    bool writeBitField(const Inst& range, const Inst& inst);

    Conversion& c_;
    Emitter code_;
    Operands operands_;
};

// Sources that NUR has no place for are dropped.
void Writer::writeTwin(const Inst& inst, uint32_t opcode) {
    const NUR_OpcodeInfo* info = NUR_Opcode_GetInfo(opcode);
    const Value a = info->sourceCount > 0 ? source(inst, 0) : Value();
    const Value b = info->sourceCount > 1 ? source(inst, 1) : Value();
    if (info->flags & NUR_OPF_HAS_DEST) {
        write(inst, opcode, {a, b});
    } else {
        code_.effect(opcode, {a, b});
    }
    const bool tests = opcode == NUR_OP_KILL || opcode == NUR_OP_SET || opcode == NUR_OP_COMPARE;
    if (tests && code_.last()) code_.last()->condition = conditionOf(inst);
}

// The destination only says what is stored. It seems to be written, and so is a register of its
// own.
void Writer::writeStore(const Inst& inst, uint32_t opcode, uint32_t typeId, uint32_t enable,
                        Sources sources) {
    const uint32_t wholeType = inst.target.packedCount ? typeId : c_.typeOf(inst.target.format, 4);
    code_.into(Dest(code_.newRegister(wholeType)).as(typeId).only(enable)).op(opcode, sources);
}

void Writer::writeCopy(const Inst& inst) {
    const sl::Source size = sl::sourceOf(inst, 1);
    const sl::Source from = sl::sourceOf(inst, 0);
    if (!size.isConstant()) return (void)code_.check(TZC_ERR_INVALID_ARGUMENT);
    if (size.bits() <= kRegisterBytes) return writeTwin(inst, NUR_OP_MOV);
    // Register by register, so a long value goes as its two halves.
    const uint32_t format =
        sl::isLong(inst.target.format) ? uint32_t{ztSL_UINT} : inst.target.format;
    const sl::Target to = sl::targetOf(inst).as(format);
    for (uint32_t reg = 0; reg <= (size.bits() - 1) / kRegisterBytes && code_.check(TZC_OK);
         ++reg) {
        const sl::Source part =
            from.isConstant() ? from : from.atOffset(from.offset() + reg).as(format);
        writeTwin(sl::instruction(ztSL_MOV, to.atOffset(to.offset() + reg), part), NUR_OP_MOV);
    }
}

// CONV has the format of its source in a constant. I2F and F2I mend a format of the wrong class.
void Writer::writeConversion(const Inst& inst) {
    Inst typed = inst;
    const bool fromFloat = sl::isFloat(inst.source[0].format);
    const bool toFloat = sl::isFloat(inst.target.format);
    if (inst.opcode == ztSL_CONV) {
        const sl::Source format = sl::sourceOf(inst, 1);
        if (format.isConstant()) typed.source[0].format = format.bits();
    } else if (inst.opcode == ztSL_I2F) {
        if (fromFloat) typed.source[0].format = ztSL_INT;
        if (!toFloat) typed.target.format = ztSL_FLOAT;
    } else {
        if (!fromFloat) typed.source[0].format = ztSL_FLOAT;
        if (toFloat) typed.target.format = ztSL_INT;
    }
    writeTwin(typed, NUR_OP_CONVERT);
}

void Writer::writeCall(const Inst& inst) {
    const uint32_t target = inst.target.index;
    NUR_Function* callee = target < c_.places.size() ? c_.places[target].owner : nullptr;
    if (!callee || callee == c_.main || inst.target.condition)
        return (void)code_.check(TZC_ERR_FAILURE);
    if (!writeVisionCall(c_, code_, inst, callee)) code_.call(callee);
}

// The bare sampler, and the number of the element beside it.
void Writer::writeSamplerNumber(const Inst& inst) {
    const sl::Source sampler = sl::sourceOf(inst, 0);
    Inst bare = inst;
    if (sampler.isUniform() && inst.source[1].kind == ztSL_KIND_NONE) {
        sl::setSource(bare, 0,
                      sl::makeSource(ztSL_KIND_UNIFORM, sampler.number(), sampler.swizzle,
                                     sampler.format, sampler.precision));
        Value element = static_cast<int32_t>(sampler.offset());
        if (sampler.isIndexed()) {
            const NUR_Symbol* reg = symbolIn(c_.registers, sampler.indexReg);
            if (!reg) return (void)code_.check(TZC_ERR_FAILURE);
            Value index = Value(reg, builtinType(reg->typeId).componentTypeId)
                              .withSwizzle(sl::replicate(sampler.indexMode - ztSL_INDEXED_X));
            if (index.typeId() == NUR_TYPE_FLOAT)
                index = code_.op(NUR_OP_CONVERT, NUR_TYPE_INT, {index});
            element = sampler.offset() ? code_.add(NUR_TYPE_INT, index, element) : index;
        }
        return write(inst, NUR_OP_GET_SAMPLER_IDX, {source(bare, 0), element});
    }
    writeTwin(inst, NUR_OP_GET_SAMPLER_IDX);
}

void Writer::writeTextureLoad(const Inst& load, const Inst* modifier) {
    uint32_t opcode = kForms[load.opcode].opcode;
    if ((load.opcode == ztSL_TEXLD || load.opcode == ztSL_TEXLDP) &&
        comparesDepth(c_.shader, sl::sourceOf(load, 0))) {
        opcode = load.opcode == ztSL_TEXLD ? NUR_OP_TEXLDPCF : NUR_OP_TEXLDPCFPROJ;
    }
    if (modifier && (modifier->opcode == ztSL_TEXU || modifier->opcode == ztSL_TEXU_LOD)) {
        return write(
            load, modifier->opcode == ztSL_TEXU ? NUR_OP_TEXLD_U_PLAIN : NUR_OP_TEXLD_U_LOD,
            {source(load, 0), source(load, 1), source(*modifier, 0), source(*modifier, 1)});
    }
    writeTwin(load, opcode);
    if (!modifier || !code_.last()) return;

    const auto part = [&](uint32_t which, int count) -> NUR_Operand* {
        const Value value = operands_.source(*modifier, which, count);
        NUR_Operand* operand;
        if (value.operand().kind == NUR_OPND_NONE ||
            !code_.check(NUR_Function_NewOperand(code_.function(), &operand))) {
            return nullptr;
        }
        value.storeIn(operand);
        return operand;
    };
    NUR_Operand* slot = code_.last()->src[2];
    switch (modifier->opcode) {
        case ztSL_TEXBIAS:
            return NUR_Operand_SetTexldBias(slot, part(1, 1));
        case ztSL_TEXLOD:
            return NUR_Operand_SetTexldLod(slot, part(1, 1));
        case ztSL_TEXFETCH_MS:
            return NUR_Operand_SetTexldFetchMS(slot, part(1, 1));
        case ztSL_TEXGRAD: {
            NUR_Operand* dx = part(0, kBySymbol);
            return NUR_Operand_SetTexldGradient(slot, dx, part(1, kBySymbol));
        }
        case ztSL_TEXGATHER: {
            NUR_Operand* component = part(0, 1);
            return NUR_Operand_SetTexldGather(slot, component, part(1, 1));
        }
        default:
            code_.check(TZC_ERR_INVALID_ARGUMENT);
    }
}

bool Writer::writeBitField(const Inst& range, const Inst& inst) {
    if (range.opcode == ztSL_BITRANGE && inst.opcode == ztSL_BITEXTRACT) {
        write(inst, NUR_OP_BITEXTRACT, {source(inst, 0), source(range, 0), source(range, 1)});
    } else if (inst.opcode != ztSL_BITINSERT) {
        return false;
    } else if (range.opcode == ztSL_BITRANGE) {
        write(inst, NUR_OP_BITINSERT,
              {source(inst, 0), source(inst, 1), source(range, 0), source(range, 1)});
    } else {
        write(inst, sl::sourceOf(range, 0).isConstant() ? NUR_OP_BITINSERT1 : NUR_OP_BITINSERT2,
              {source(inst, 0), source(inst, 1), operands_.source(range, 0, 2)});
    }
    return true;
}

bool Writer::writePair(const Inst& first, const Inst& second) {
    const auto isResult = [&](uint32_t which) {
        return sl::sourceOf(second, which).isTemp() &&
               second.source[which].index == first.target.index;
    };
    if (sl::isSelectPair(first, second)) {
        write(second, NUR_OP_CSELECT, {source(first, 0), source(first, 1), source(second, 1)},
              conditionOf(first));
    } else if (sl::hasFlag(first, sl::kTextureModifier) && sl::hasFlag(second, sl::kTextureLoad)) {
        writeTextureLoad(second, &first);
    } else if (first.opcode == ztSL_LOAD && sl::hasFlag(second, sl::kAtomic) && isResult(0)) {
        const Value value =
            operands_.source(second, 1, second.opcode == ztSL_ATOMCMPXCHG ? 2 : kByEnable);
        write(second, kForms[second.opcode].opcode, {source(first, 0), source(first, 1), value});
    } else if (first.opcode == ztSL_BITRANGE || first.opcode == ztSL_BITRANGE1) {
        return writeBitField(first, second);
    } else if (first.opcode == ztSL_IMAGE_SAMPLER) {
        if (second.opcode == ztSL_IMAGE_RD || second.opcode == ztSL_IMAGE_RD_3D) {
            write(second, second.opcode == ztSL_IMAGE_RD ? NUR_OP_IMG_READ : NUR_OP_IMG_READ_3D,
                  {source(second, 0), source(second, 1), source(first, 1)});
        } else {
            writeSingle(second);  // nothing else takes a sampler
        }
    } else if (first.opcode == ztSL_FMA_MUL && second.opcode == ztSL_FMA_ADD && isResult(0) &&
               first.target.enable == second.target.enable &&
               ztHW_HasFeature(c_.caps, TZC_HW_FMA) &&
               sl::readsSame(sl::sourceOf(second, 0), sl::targetOf(first).read())) {
        writeSingle(first);  // others may read the product
        write(second, NUR_OP_FMA, {source(first, 0), source(first, 1), source(second, 1)});
    } else if ((first.opcode == ztSL_CMAD || first.opcode == ztSL_CMADCJ) &&
               second.opcode == first.opcode) {
        write(second, kForms[first.opcode].opcode,
              {source(first, 0), source(first, 1), source(second, 1)});
    } else if (first.opcode == ztSL_ARCTRIG0 && second.opcode == ztSL_ARCTRIG1 && isResult(0)) {
        write(second, NUR_OP_ARCTRIG, {source(first, 0), source(first, 1), source(second, 1)});
    } else {
        return false;
    }
    return true;
}

void Writer::writeSingle(const Inst& inst) {
    const uint32_t opcode = kForms[inst.opcode].opcode;
    const uint32_t enable = inst.target.enable;
    if (opcode == kNoForm) return (void)code_.check(TZC_ERR_INVALID_ARGUMENT);
    if (sl::hasFlag(inst, sl::kTextureLoad)) return writeTextureLoad(inst, nullptr);
    switch (inst.opcode) {
        case ztSL_NOP:
        case ztSL_FLUSH:
            return;
        case ztSL_CALL:
            return writeCall(inst);
        case ztSL_COPY:
            return writeCopy(inst);
        case ztSL_GET_SAMPLER_IDX:
            return writeSamplerNumber(inst);
        case ztSL_CONV:
        case ztSL_I2F:
        case ztSL_F2I:
            return writeConversion(inst);
        case ztSL_CLAMP0MAX:
            return write(inst, opcode, {source(inst, 0), source(inst, 1), 0});
        case ztSL_STORE:
            return writeStore(inst, opcode, operands_.resultType(inst), enable,
                              {operands_.source(inst, 0, 1), operands_.source(inst, 1, 1),
                               operands_.stored(inst)});
        case ztSL_STORE1:
        case ztSL_STORE_L: {
            const uint32_t typeId = operands_.resultType(inst);
            const Value value = source(inst, 1);
            const bool isHalf = inst.target.format == ztSL_FLOAT16;
            const uint32_t valueType =
                value.symbol() ? typeId : builtinType(typeId).componentTypeId;
            return writeStore(
                inst, opcode, typeId, enable,
                {operands_.source(inst, 0, 1), 0, isHalf ? value : value.as(valueType)});
        }
        case ztSL_IMAGE_WR:
        case ztSL_IMAGE_WR_3D: {
            const bool converts = isOpenClKernel(c_.nur) &&
                                  c_.nur->flags & (kShaderQueriesImages | kShaderKeepsResults);
            const uint32_t writing =
                inst.opcode == ztSL_IMAGE_WR ? NUR_OP_IMG_WRITE : NUR_OP_IMG_WRITE_3D;
            return writeStore(inst, converts ? writing : opcode, operands_.resultType(inst),
                              NUR_ENABLE_XYZW,
                              {source(inst, 0), source(inst, 1), operands_.stored(inst)});
        }
        case ztSL_RET:
            if (inst.target.condition) code_.check(TZC_ERR_FAILURE);
            break;
        case ztSL_BARRIER:
            c_.nur->flags |= NUR_SHADERFLAG_BOUNDED_BY_GROUP;
            break;
    }
    writeTwin(inst, opcode);
    if (opcode == NUR_OP_INTRINSIC && code_.last())
        NUR_Operand_SetIntrinsic(code_.last()->src[0], sl::sourceOf(inst, 0).bits());
}

void Writer::writeJump(const Inst& inst, NUR_Label* label) {
    if (!conditionOf(inst)) return code_.jump(label);
    code_.jumpIf(conditionOf(inst), source(inst, 0), source(inst, 1), label);
    const auto isVector = [&](uint32_t which) {
        return !sl::sourceOf(inst, which).isConstant() &&
               !std::has_single_bit(sl::componentsRead(inst.source[which].swizzle));
    };
    const bool anyDiffers = inst.target.condition == ztSL_COND_NE && (isVector(0) || isVector(1));
    if (code_.last() && (inst.opcode == ztSL_JMP_ANY || anyDiffers))
        code_.last()->opcode = NUR_OP_JMP_ANY;
}

TZC_ERR Writer::finish(uint32_t srcLoc) {
    for (NUR_Inst* inst : InstRange(code_.first(), code_.last())) {
        inst->sourceLine = srcLoc >> 16;
        inst->sourceColumn = srcLoc & 0xffff;
    }
    return code_.finish();
}

// A label at the end of a function, behind all its code.
struct EndLabel {
    NUR_Function* function;
    NUR_Label* label;
};

TZC_ERR addLabel(NUR_Function* function, uint32_t index, NUR_Label** outLabel) {
    char name[12];
    std::snprintf(name, sizeof name, "%u", index);
    Emitter code = Emitter::atEnd(function);
    *outLabel = code.newLabel(name);
    return code.finish();
}

TZC_ERR placeLabel(NUR_Function* function, NUR_Label* label) {
    Emitter code = Emitter::atEnd(function);
    code.place(label);
    return code.finish();
}

// Gives each jump its label. Main steps over the functions that it jumps into; any other jump out
// of its function goes to that function's end.
TZC_ERR findLabels(Conversion& c, Vector<NUR_Label*>& labelOfJump, Vector<EndLabel>& ends) {
    const std::span<const Inst> code = codeOf(c.shader);
    const uint32_t count = code.size();
    Vector<uint32_t> nextInMain(c.mm);
    TZC_TRY(nextInMain.resize(count + 1, count));
    for (uint32_t index = count; index--;)
        nextInMain[index] = c.places[index].owner == c.main ? index : nextInMain[index + 1];

    TZC_TRY(labelOfJump.resize(count));
    for (uint32_t index = 0; index < count; ++index) {
        NUR_Function* function = c.places[index].owner;
        if (!function || !sl::isJump(code[index])) continue;
        uint32_t target = code[index].target.index;
        if (target > count) return TZC_ERR_FAILURE;
        if (function == c.main) target = nextInMain[target];
        if (CodePlace& place = c.places[target]; target < count && place.owner == function) {
            if (!place.label) TZC_TRY(addLabel(function, target, &place.label));
            labelOfJump[index] = place.label;
            continue;
        }
        if (ends.empty() || ends.back().function != function) {
            TZC_TRY(ends.push({function, nullptr}));
            TZC_TRY(addLabel(function, count + ends.size() - 1, &ends.back().label));
        }
        labelOfJump[index] = ends.back().label;
    }
    return TZC_OK;
}

}  // namespace

TZC_ERR convertCode(Conversion& c) {
    const std::span<const Inst> code = codeOf(c.shader);
    for (const Inst& inst : code)
        if (inst.opcode >= ztSL_OPCODE_COUNT) return TZC_ERR_FAILURE;
    Vector<NUR_Label*> labelOfJump(c.mm);
    Vector<EndLabel> ends(c.mm);
    TZC_TRY(findLabels(c, labelOfJump, ends));

    for (uint32_t index = 0; index < code.size(); ++index) {
        const auto [function, label] = c.places[index];
        if (!function) continue;
        if (label) TZC_TRY(placeLabel(function, label));
        const CodePlace& next = c.places[index + 1];
        const bool mayPair = index + 1 < code.size() && next.owner == function && !next.label;
        Writer writer(c, function);
        if (sl::isJump(code[index])) {
            writer.writeJump(code[index], labelOfJump[index]);
        } else if (mayPair && writer.writePair(code[index], code[index + 1])) {
            ++index;
        } else {
            writer.writeSingle(code[index]);
        }
        TZC_TRY(writer.finish(code[index].srcLoc));
    }
    for (const EndLabel& end : ends) {
        TZC_TRY(placeLabel(end.function, end.label));
        if (end.function == c.main) continue;
        Emitter tail = Emitter::atEnd(end.function);
        tail.effect(NUR_OP_RET);
        TZC_TRY(tail.finish());
    }
    return TZC_OK;
}

}  // namespace tzc::convert
