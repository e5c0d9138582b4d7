// A parameter is written and read as the registers that it has, so the same moves serve a library
// whose matrices are one parameter and one that has a parameter for each column.
//
// The arguments take the parameters in their order, and the destination takes what the callee gives
// behind them. With `f(in p, inout q, out r)`
//
//                                    MOV   p, a
//                                    MOV   q, b
//     INTRINSIC  x, f, (a, b)        CALL  f
//                                    MOV   b, q
//                                    MOV   x, r
#include "builtins/nur_link/call.h"

#include "hwpass/walks.h"
#include "lower/high/expand.h"
#include "nur/symbol/reg_symbol.h"
#include "tzc/nur/api.h"

namespace tzc {
namespace {

// Whether it is a texture that lies in no register, so that a call passes the number of its slot. A
// texture that came as an argument is such a number already, and a sampler of OpenCL is a word:
// both have registers, and are passed as they are.
bool namesTexture(const NUR_Symbol* symbol) {
    return symbol && (symbol->kind == NUR_SYM_SAMPLER ||
                      (symbol->kind == NUR_SYM_VARIABLE && symbol->flags & NUR_SYMFLAG_NO_VIRREG));
}

bool hasOpaqueType(const NUR_Operand* operand) {
    const uint32_t kind = typeInfo(operand).kind;
    return kind >= NUR_TYPEKIND_SAMPLER && kind <= NUR_TYPEKIND_IMAGE_T;
}

bool isWritable(const NUR_Operand* operand) {
    const NUR_Symbol* symbol = symbolIn(operand);
    return symbol && !isUniformLike(symbol) && !hasOpaqueType(operand);
}

uint32_t registerCountOf(const NUR_Shader* shader, const NUR_Operand* operand) {
    const NUR_Type* type = symbolIn(operand) ? typeAt(shader, operand->typeId) : nullptr;
    // The high words of 64-bit values come along with the low ones.
    const bool isNumber = type && type->kind <= NUR_TYPEKIND_VECTOR;
    return type && !isNumber ? std::max(NUR_Type_GetVirRegCount(shader, type, kOwnLength), 1u) : 1;
}

// Pairs the arguments of an instruction with the parameters, and keeps where the results go.
class Arguments {
  public:
    Arguments(Call& call, Emitter& code, TZC_MM* mm) : call_(call), code_(code), results_(mm) {}

    // What becomes of the argument depends on the parameter whose turn it is:
    //
    //     in       gets the argument, or 0 where there is none
    //     inout    gets the argument, and the result goes back there, if that can be written
    //     out      the result goes there, if that can be written. Else the argument is dropped, and
    //              the parameter waits for the destination
    //     none     the argument is dropped
    void pass(const NUR_Operand* argument) {
        if (isOfKind(argument, NUR_OPND_TEXLD)) return passModifiers(argument);
        const uint32_t count =
            isGiven(argument) ? registerCountOf(code_.function()->shader, argument) : 1;
        for (uint32_t n = 0; n < count; ++n) {
            const bool getsResult = isGiven(argument) && call_.gives(next_) && isWritable(argument);
            // A driver's own function may do without the last argument, such as an image's extra
            // layer: with `f(in image, in place, out texel)` and the arguments (image, place,
            // layer), `texel` is for the destination.
            if (!getsResult && !call_.takes(next_)) return;
            const Value value = isGiven(argument) ? call_.registerOf(argument, n) : Value(0);
            if (getsResult) code_.check(results_.push({next_, Dest(value)}));
            call_.pass(next_++, value);
        }
    }

    void takeResults(const NUR_Operand* dest) {
        for (const Result& result : results_)
            code_.into(result.dest).mov(call_.result(result.index));
        if (!symbolIn(dest)) return;
        const uint32_t count = registerCountOf(code_.function()->shader, dest);
        for (uint32_t n = 0; n < count && next_ < call_.parameterCount(); ++n, ++next_) {
            // The callee wants more than it was given.
            if (!code_.check(call_.gives(next_) ? TZC_OK : TZC_ERR_LIBRARY_UNAVAILABLE)) return;
            const Value result = call_.result(next_);
            code_.into(count == 1 ? Dest(dest) : Dest(call_.registerOf(dest, n))).mov(result);
        }
    }

  private:
    struct Result {
        uint32_t index;
        Dest dest;
    };

    // Refuses a modifier that the function does not take: to drop it would give a wrong picture
    // without a word.
    void passModifiers(const NUR_Operand* modifiers) {
        for (uint32_t slot = 0; slot < NUR_TEXLD_SLOT_COUNT; ++slot) {
            if (!modifiers->texld[slot]) continue;
            code_.check(call_.takes(next_) ? TZC_OK : TZC_ERR_LIBRARY_UNAVAILABLE);
            call_.pass(next_++, modifiers->texld[slot]);
        }
    }

    Call& call_;
    Emitter& code_;
    Vector<Result> results_;
    uint32_t next_ = 0;
};

}  // namespace

Call::Call(Emitter& code, NUR_Function* callee, TZC_MM* mm)
    : code_(code), callee_(callee), parameters_(mm) {
    NUR_Shader* shader = callee->shader;
    for (const uint32_t id : idsOf(callee->parameters)) {
        NUR_Symbol* variable = NUR_Function_GetSymFromId(callee, id);
        if (firstRegOf(variable) == NUR_NONE && !code.check(addRegistersOf(shader, variable)))
            return;
        const bool isNumber = typeAt(shader, variable->typeId)->kind <= NUR_TYPEKIND_VECTOR;
        const uint32_t count = isNumber ? 1 : NUR_Symbol_GetVirRegCount(shader, variable);
        for (uint32_t n = 0; n < count; ++n) {
            uint32_t regId;
            if (!code.check(findRegSymbol(shader, firstRegOf(variable) + n, &regId))) return;
            code.check(parameters_.push({variable, symbolAt(shader, regId)}));
        }
    }
}

bool Call::takes(uint32_t index) const {
    return index < parameters_.size() &&
           parameters_[index].variable->storageClass != NUR_STORAGE_OUTPARM;
}

bool Call::gives(uint32_t index) const {
    return index < parameters_.size() &&
           parameters_[index].variable->storageClass != NUR_STORAGE_INPARM;
}

const char* Call::nameOf(uint32_t index) const {
    return textAt(callee_->shader, parameters_[index].variable->nameId);
}

void Call::pass(uint32_t index, const Value& argument) {
    pass(index, argument, NUR_ENABLE_XYZW);
}

void Call::pass(uint32_t index, const Value& argument, uint32_t enable) {
    if (!takes(index)) return;
    const NUR_Symbol* reg = parameters_[index].reg;
    if (namesTexture(argument.symbol())) {
        code_.into(Dest(reg, NUR_TYPE_UINT_X4)).op(NUR_OP_GET_SAMPLER_IDX, {argument, 0});
        return;
    }
    const bool isDescriptor = hasOpaqueType(&argument.operand());
    const Dest dest(reg, isDescriptor ? uint32_t{NUR_TYPE_UINT_X4} : NUR_NONE);
    enable &= dest.operand().swizzle;
    if (enable)
        code_.into(dest.only(enable)).mov(isDescriptor ? argument.as(NUR_TYPE_UINT_X4) : argument);
}

void Call::call(uint32_t resOpType) {
    code_.call(callee_);
    code_.function()->flags |= NUR_FUNCFLAG_HAS_CALL;
    NUR_Inst* call = code_.last();
    if (resOpType == NUR_RESOP_UNKNOWN || !call) return;
    for (NUR_Inst* inst : instsOf(callee_)) {
        if (nurOpcodeIsTextureSample(inst->opcode)) inst->resOpType = call->resOpType = resOpType;
    }
}

Value Call::result(uint32_t index) {
    if (!code_.check(gives(index) ? TZC_OK : TZC_ERR_LIBRARY_UNAVAILABLE)) return {};
    return parameters_[index].reg;
}

Value Call::registerOf(const NUR_Operand* operand, uint32_t n) {
    NUR_Shader* shader = callee_->shader;
    if (registerCountOf(shader, operand) == 1) return operand;
    NUR_Operand part = Value(operand).operand();
    uint32_t id;
    if (part.symbol->kind != NUR_SYM_VIRREG) {
        part.subIndex += n;
    } else if (code_.check(findRegSymbol(shader, part.symbol->regNumber + n, &id))) {
        part.symbol = symbolAt(shader, id);
    }
    // Only the registers of a struct differ in their types.
    const uint32_t wholeId = isBuiltinType(part.typeId) ? part.typeId : part.symbol->typeId;
    const uint32_t typeId = innermostType(shader, wholeId).rowTypeId;
    return Value(&part).as(typeId).withSwizzle(NUR_TypeId_Conv2Swizzle(typeId));
}

TZC_ERR replaceByCall(NUR_Inst* inst, NUR_Function* callee, TZC_MM* mm) {
    Emitter code = Emitter::before(inst);
    Call call(code, callee, mm);
    Arguments arguments(call, code, mm);
    if (isOfKind(sourceAt(inst, 1), NUR_OPND_PARAMETERS)) {
        for (const NUR_Operand* argument : argsOf(inst->src[1]->parameters))
            arguments.pass(argument);
    }
    call.call(inst->resOpType);
    arguments.takeResults(inst->dest);
    TZC_TRY(code.finish());
    return NUR_Function_DeleteInstruction(functionOf(inst), inst);
}

}  // namespace tzc
