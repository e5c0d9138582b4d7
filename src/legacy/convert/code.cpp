// The code, in its order: one NUR instruction for each record, and the labels. What takes several
// records in ztSL is joined afterwards, by the patterns. So a texture load with a bias is for now
//
//     TEXBIAS sampler, bias           TEXLD     sampler, bias         marked kBias
//     TEXLD   t1, sampler, place      TEXLD t1, sampler, place
#include <cstdio>

#include "legacy/convert/operands.h"
#include "legacy/shader/opcodes.h"
#include "legacy/shader/refusal.h"
#include "nur/code/opcode_table.h"

namespace tzc::convert {
namespace {

using Inst = ztSL_INSTRUCTION;

// A modifier has the opcode of its load.
uint32_t _tzcConv_GetTexLodOpcode(const ztSHADER* shader, uint32_t index) {
    const std::span<const Inst> code = codeOf(shader);
    const bool isFetch = index + 1 < code.size() && code[index + 1].opcode == ztSL_TEXLD_U;
    return isFetch ? NUR_OP_TEXLD_U : NUR_OP_TEXLD;
}
constexpr auto _tzcConv_GetTexBiasOpcode = _tzcConv_GetTexLodOpcode;

constexpr uint16_t kNoForm = UINT16_MAX;

// What a ztSL opcode becomes.
struct Form {
    uint16_t opcode;
    int8_t count;  // of the components of its sources, or one of the rules in operands.h
    Variant variant = kPlain;
    uint32_t (*choose)(const ztSHADER*, uint32_t index) = nullptr;  // gives the opcode instead
};
constexpr Form kForms[] = {
#include "legacy/convert/opcodes.inc"
};
static_assert(std::size(kForms) == ztSL_OPCODE_COUNT);

// By ztSL_COND_*; a record has five bits for one.
constexpr uint8_t kConditions[32] = {
    NUR_COND_NONE, NUR_COND_NE,     NUR_COND_LE,     NUR_COND_LT,     NUR_COND_EQ,
    NUR_COND_GT,   NUR_COND_GE,     NUR_COND_AND,    NUR_COND_OR,     NUR_COND_XOR,
    NUR_COND_NZ,   NUR_COND_NOT,    NUR_COND_GEZ,    NUR_COND_GZ,     NUR_COND_LEZ,
    NUR_COND_LZ,   NUR_COND_ALLMSB, NUR_COND_ANYMSB, NUR_COND_SELMSB,
};

uint32_t conditionOf(const Inst& inst) {
    return kConditions[inst.target.condition];
}

// Whether a load of this sampler compares a depth. ztSL has the same opcode for it, and NUR has
// not.
bool comparesDepth(const Conversion& c, const sl::Source& sampler) {
    if (sampler.kind == ztSL_KIND_SAMPLER && sampler.isIndexed())
        return typeFlagsOf(declaredTypeOf(c, sampler.indexReg)) & NUR_BUILTIN_SAMPLER_SHADOW;
    const ztUNIFORM* uniform = nullptr;
    if (sampler.isUniform())
        uniform = sl::uniformByNumber(c.shader, sampler.number());
    else if (sampler.kind == ztSL_KIND_SAMPLER)
        uniform = ztSHADER_FindSamplerUniformByIndex(c.shader, sampler.samplerNumber(),
                                                     /*element=*/nullptr);
    return uniform && sl::comparesDepth(uniform);
}

// Whether the coordinate has no fourth component, which the type of a temp does not tell.
bool repeatsZ(uint32_t swizzle) {
    return sl::componentAt(swizzle, 2) == sl::componentAt(swizzle, 3);
}

bool hasAddress(const Inst& inst) {
    return inst.opcode == ztSL_STORE1 || inst.opcode == ztSL_STORE_L ||
           sl::hasFlag(inst, sl::kAtomic);
}

// Writes the NUR code of one instruction at the end of its function.
class Writer {
  public:
    Writer(Conversion& conversion, uint32_t index)
        : c_(conversion),
          index_(index),
          inst_(conversion.shader->code[index]),
          form_(kForms[inst_.opcode]),
          code_(Emitter::atEnd(conversion.places[index].owner)),
          operands_(conversion, code_) {}

    // The label is that of a jump.
    TZC_ERR _tzcConv_ConvertInstruction(NUR_Label* label);

  private:
    Value source(uint32_t which);
    uint32_t opcode() const;
    bool readsTexture() const { return inst_.opcode == ztSL_TEXLD || inst_.opcode == ztSL_TEXLDP; }
    void writeTwin();
    void writeJump(NUR_Label* label);
    void writeCall();
    void writeSamplerNumber();

    Conversion& c_;
    const uint32_t index_;
    const Inst& inst_;
    const Form& form_;
    Emitter code_;
    Operands operands_;
};

Value Writer::source(uint32_t which) {
    Value value =
        operands_.source(inst_, which, !which && hasAddress(inst_) ? 1 : int{form_.count});
    // Who says whether numbers are compared with a sign:
    //
    //                   ztSL                NUR
    //     a condition   the first source    the first, or either narrow one, if it has a sign
    //     MIN and MAX   the target          the first source
    //
    // A source of integer arithmetic may have the format of floats, which a builder function gives
    // it that takes none.
    const sl::Source source = sl::sourceOf(inst_, which);
    const uint32_t condition = inst_.target.condition;
    const bool isCompared = which && condition >= ztSL_COND_NE && condition <= ztSL_COND_GE;
    const bool isChosen = !which && (inst_.opcode == ztSL_MIN || inst_.opcode == ztSL_MAX);
    const bool isUntold = sl::isArithmetic(inst_) && source.format == ztSL_FLOAT &&
                          !source.hasModifier() &&
                          (inst_.target.format == ztSL_INT || inst_.target.format == ztSL_UINT);
    const uint32_t format = isChosen || isUntold ? inst_.target.format : inst_.source[0].format;
    const bool hasOtherSign = (isCompared || isChosen) && sl::differInSign(format, source.format);
    if (!isUntold && !hasOtherSign) return value;
    // An absolute value is that of the source's own format.
    if (value.operand().modifier & NUR_SRCMOD_ABS) value = code_.mov(value.typeId(), value);
    const NUR_BuiltinTypeInfo& type = typeInfo(value.typeId());
    return value.as(c_.typeOf(format, type.componentCount, type.flags & NUR_BUILTIN_PACKED));
}

uint32_t Writer::opcode() const {
    if (readsTexture() && comparesDepth(c_, sl::sourceOf(inst_, 0)))
        return inst_.opcode == ztSL_TEXLD ? NUR_OP_TEXLDPCF : NUR_OP_TEXLDPCFPROJ;
    return form_.choose ? form_.choose(c_.shader, index_) : form_.opcode;
}

// Writes the instruction that the record becomes. Sources that NUR has no place for are dropped. A
// target that is only named belongs to a partner, such as the load behind a texture modifier.
void Writer::writeTwin() {
    const uint32_t opcode = this->opcode();
    const NUR_OpcodeInfo* info = NUR_Opcode_GetInfo(opcode);
    const Value a = info->sourceCount > 0 ? source(0) : Value();
    Value b = info->sourceCount > 1 ? source(1) : Value();
    // The layer lies in y, or in z of four components: the lowering goes by the type.
    if (opcode == NUR_OP_TEXLDPCF && a.typeId() == NUR_TYPE_SAMPLER_1D_ARRAY_SHADOW &&
        repeatsZ(inst_.source[1].swizzle))
        b = b.as(NUR_TYPE_FLOAT_X3);
    const Value c = opcode == NUR_OP_CLAMP0MAX ? Value(0) : Value();  // which ztSL leaves out
    const bool namesPartner = sl::roleOf(inst_) == sl::Role::Named && opcode != NUR_OP_STARR;
    if (info->flags & NUR_OPF_HAS_DEST && !namesPartner) {
        code_.into(operands_.dest(inst_)).op(opcode, {a, b, c});
    } else {
        code_.effect(opcode, {a, b});
    }
    NUR_Inst* twin = code_.last();
    if (!twin) return;
    if (opcode == NUR_OP_KILL || opcode == NUR_OP_SET || opcode == NUR_OP_COMPARE)
        twin->condition = conditionOf(inst_);
    if (opcode == NUR_OP_INTRINSIC)
        NUR_Operand_SetIntrinsic(twin->src[0], sl::sourceOf(inst_, 0).bits());
    if (opcode == NUR_OP_BARRIER) c_.nur->flags |= NUR_SHADERFLAG_BOUNDED_BY_GROUP;
    if (form_.variant) code_.check(c_.variants.set(twin, form_.variant));
}

void Writer::writeJump(NUR_Label* label) {
    if (!conditionOf(inst_)) return code_.jump(label);
    const Value a = source(0);
    code_.jumpIf(conditionOf(inst_), a, source(1), label);
    if (code_.last() && inst_.opcode == ztSL_JMP_ANY) code_.last()->opcode = NUR_OP_JMP_ANY;
}

void Writer::writeCall() {
    const uint32_t target = inst_.target.index;
    NUR_Function* callee = target < c_.places.size() ? c_.places[target].owner : nullptr;
    if (!callee || callee == c_.main) return (void)code_.check(TZC_ERR_FAILURE);
    if (!writeVisionCall(c_, code_, inst_)) code_.call(callee);
}

// The bare sampler, and the number of the element beside it.
void Writer::writeSamplerNumber() {
    const sl::Source sampler = sl::sourceOf(inst_, 0);
    if (!sampler.isUniform() || inst_.source[1].kind != ztSL_KIND_NONE) return writeTwin();
    Inst bare = inst_;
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
    const Value whole = operands_.source(bare, 0);
    code_.into(operands_.dest(inst_)).op(NUR_OP_GET_SAMPLER_IDX, {whole, element});
}

TZC_ERR Writer::_tzcConv_ConvertInstruction(NUR_Label* label) {
    if (form_.opcode == kNoForm)
        return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                          "%s in the %s shader is an opcode that front ends leave out",
                          sl::opcodeInfo(inst_.opcode).name, sl::stageName(c_.shader));
    if ((inst_.opcode == ztSL_CALL || inst_.opcode == ztSL_RET) && inst_.target.condition)
        return TZC_ERR_FAILURE;
    if (label) {
        writeJump(label);
    } else if (inst_.opcode == ztSL_CALL) {
        writeCall();
    } else if (inst_.opcode == ztSL_GET_SAMPLER_IDX) {
        writeSamplerNumber();
    } else {
        writeTwin();
    }
    for (NUR_Inst* inst : InstRange(code_.first(), code_.last())) {
        inst->sourceLine = inst_.srcLoc >> 16;
        inst->sourceColumn = inst_.srcLoc & 0xffff;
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
        TZC_TRY(Writer(c, index)._tzcConv_ConvertInstruction(labelOfJump[index]));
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
