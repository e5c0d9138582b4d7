// Functions and jumps. Every block of the module is one block here, with a label at its start and
// jumps at its end, so that a phi finds its predecessors. Loops and selections are no more than
// that.
#include <algorithm>

#include "to_nur/translator.h"

namespace frontend {
namespace {

// Values are copied in, and a function's variables in and out again. All else, such as a sampler or
// a block, the callee has to name itself: it is translated anew for such a call.
bool isCopied(const Type& parameter) {
    if (parameter.kind != spv::OpTypePointer) return !parameter.isOpaque();
    return parameter.storage == spv::StorageClassFunction;
}

}  // namespace

// Declares the parameters, then translates the body at once, in the middle of the caller's. All
// state that belongs to the caller is therefore set aside and put back at the end.
NUR_Function* Translator::addFunction(Id id, const std::string& name,
                                      std::span<const Id> arguments) {
    constexpr uint32_t kMaxDepth = 200;
    // A function is only entered in functions_ once it is finished, so one that calls itself would
    // be translated without end. The limit stops that, and reports any chain of more than 200
    // calls in the same way.
    if (++callDepth_ > kMaxDepth) spirv::notTranslated("recursion");
    const spirv::Function& function = module_.function(id);
    NUR_Function* added;
    check(NUR_Shader_AddFunction(code_.shader(), false, name.c_str(), NUR_TYPE_VOID, &added));
    std::vector<std::pair<Id, NUR_Symbol*>> parameters;
    const auto addParameter = [&](Id declared, const std::string& wanted, const Type& type,
                                  uint32_t storageClass) {
        uint32_t symbolId;
        check(NUR_Function_AddParameter(added, code_.uniqueName(wanted).c_str(), typeId(type),
                                        storageClass, &symbolId));
        NUR_Symbol* symbol = NUR_Function_GetSymFromId(added, symbolId);
        NUR_Symbol_SetFlag(symbol, NUR_SYMFLAG_NEEDS_EXPANSION);
        nurSymbolSetPrecision(symbol, precisionOf(declared));
        // The function's own id stands for its result, which is no parameter to show in a
        // debugger.
        if (declared != id) parameters.emplace_back(declared, symbol);
        return symbol;
    };

    Frame frame;
    for (size_t i = 0; i < arguments.size(); ++i) {
        const Id parameter = function.parameters[i].result;
        const Type& type = module_.typeOf(parameter);
        if (!isCopied(type)) {
            // The parameter becomes another name for what the caller passes. This must be looked
            // up while frame_ is still the caller's.
            frame.meanings[parameter] = meaning(arguments[i]);
        } else if (type.kind == spv::OpTypePointer) {
            // Inside the callee the pointer leads to the parameter's own symbol, whose content
            // goes back to the caller on return.
            frame.meanings[parameter] =
                Pointer{.type = type.element,
                        .symbol = addParameter(parameter, module_.name(parameter), *type.element,
                                               NUR_STORAGE_IOPARM)};
        } else {
            frame.meanings[parameter] =
                Value(addParameter(parameter, module_.name(parameter), type, NUR_STORAGE_INPARM));
        }
    }
    // Comes last, as call() puts the variable for the result behind all arguments.
    if (function.result->kind != spv::OpTypeVoid)
        frame.result = addParameter(id, "", *function.result, NUR_STORAGE_OUTPARM);

    // The frame lives on this function's stack, so frame_ must not point to it any longer than the
    // body takes.
    Frame* caller = std::exchange(frame_, &frame);
    const Builder::Position position = std::exchange(code_.position, {added});
    const auto [line, column] = std::pair(notes_.line, notes_.column);
    noteFunction(function);
    for (const auto& [declared, symbol] : parameters) {
        const Type& type = module_.typeOf(declared);
        const Type& passed = type.kind == spv::OpTypePointer ? *type.element : type;
        if (notes_)
            notes_.addVariable(TZC_DI_TAG_PARAMETER, declared, debugEntry(), passed,
                               code_.reserveRegisters(symbol, passed.slots));
    }
    translateBody(function);
    code_.line = notes_.line = line;
    code_.column = notes_.column = column;
    notes_.isBehindCall = true;  // the function is there for one
    code_.position = position;
    frame_ = caller;
    --callDepth_;
    return added;
}

void Translator::noteFunction(const spirv::Function& function) {
    if (notes_) code_.position.function->debugEntry = notes_.addFunction(function);
}

void Translator::translateBody(const spirv::Function& function) {
    if (function.code.empty()) spirv::notTranslated("a function without a body");
    for (const Instruction& in : function.code) translate(in);

    // Only now are all their values known. Constants that take instructions are built first of all.
    for (const auto& [phi, in] : frame_->phis) {
        // The operands are pairs of a value and the block it comes from: four operands make two
        // entries.
        const auto count = static_cast<uint32_t>(in->operands.size() / 2);
        check(NUR_Function_AddPhiOperandArrayForInst(code_.position.function, phi, count));
        for (uint32_t i = 0; i < count; ++i) {
            // A constant that takes instructions must be there before every use, so it is built in
            // front of the first block of main and not beside the phi. The old position has to be
            // back before newOperand(), which takes its operand from the current function.
            const Builder::Position end =
                std::exchange(code_.position, {code_.shader()->mainFunction, mainBody_});
            const Value incoming = value((*in)[2 * i]);
            code_.position = end;
            const Id block = (*in)[2 * i + 1];
            // A block listed in ends is left from another label than the one it began with. The
            // phi has to name that one, as its jump comes from there.
            const auto last = frame_->ends.find(block);
            nurPhiSetValue(phi, i, code_.newOperand(incoming),
                           last == frame_->ends.end() ? label(block) : last->second);
        }
    }
}

void Translator::call(const Instruction& in) {
    const spirv::Function& function = module_.function(in[0]);
    const std::span<const Id> given = in.from(1);
    if (given.size() != function.parameters.size())
        spirv::damaged("a call with other arguments than its function");
    // Such a callee depends on nothing but copies, so one translation serves all calls. Otherwise
    // its body names things of this very call and is not kept for the next.
    const bool isGeneral =
        std::ranges::all_of(given, [&](Id id) { return isCopied(module_.typeOf(id)); });
    NUR_Function* callee = functions_[in[0]];
    if (!callee) callee = addFunction(in[0], code_.uniqueName(module_.name(in[0])), given);
    if (isGeneral) functions_[in[0]] = callee;

    std::vector<Value> arguments;
    for (Id id : given) {
        const Type& type = module_.typeOf(id);
        // The callee has no parameter for these, so they are skipped to keep both lists in step.
        if (!isCopied(type)) continue;
        if (type.kind == spv::OpTypePointer && pointer(id).component)
            spirv::notTranslated("a pointer to a component as an argument");
        // For a pointer the place itself is passed and not its value, so that what the callee
        // writes comes back.
        arguments.push_back(type.kind == spv::OpTypePointer ? placeOf(pointer(id)) : value(id));
    }
    if (function.result->kind != spv::OpTypeVoid)
        define(in, arguments.emplace_back(code_.variable(resultType(in))));
    code_.call(callee, arguments);
}

// Made when first asked for, since jumps often name blocks that come later. The labels belong to
// the frame, so a function translated twice gets separate ones.
NUR_Label* Translator::label(Id id) {
    NUR_Label*& known = frame_->labels[id];
    return known ? known : known = code_.newLabel("block" + std::to_string(id));
}

void Translator::waitForGroup() {
    // Memory comes before the waiting, so that writes made ahead of the barrier are visible to
    // those who go on behind it.
    code_.add(NUR_OP_MEM_BARRIER, {});
    code_.add(NUR_OP_BARRIER, {});
    nurShaderSetFlag(code_.shader(), NUR_SHADERFLAG_BOUNDED_BY_GROUP);
}

// Gives false, with nothing added, for an instruction that is not about control flow.
bool Translator::controlFlow(const Instruction& in) {
    switch (in.opcode) {
        case spv::OpNop:
        case spv::OpLoopMerge:
        case spv::OpSelectionMerge:
            break;
        case spv::OpLabel: {
            frame_->block = in.result;
            NUR_Inst* placed = code_.place(label(in.result));
            // The first label placed in the whole shader. translateBody() builds constants in
            // front of it.
            if (!mainBody_) mainBody_ = placed;
            break;
        }
        case spv::OpPhi: {
            const Value result = code_.variable(resultType(in));
            // Added without values, which translateBody() fills in after the last block: in a
            // loop, some are defined further down.
            frame_->phis.emplace_back(code_.add(NUR_OP_SPV_PHI, result), &in);
            nurShaderSetFlag(code_.shader(), NUR_SHADERFLAG_FRONT_END_SSA);
            define(in, result);
            break;
        }
        case spv::OpBranch:
            code_.jump(label(in[0]));
            break;
        case spv::OpBranchConditional:
            // Not equal to 0 means true. Otherwise control reaches the plain jump to the second
            // target.
            code_.jumpIf(NUR_COND_NE, value(in[0]), {NUR_TYPE_BOOL, 0}, label(in[1]));
            code_.jump(label(in[2]));
            break;
        case spv::OpSwitch: {
            const Value selector = value(in[0]);
            // Behind the selector and the default target lie pairs of a number and a target. The
            // operands s, d, 1, a, 2, b become: to a if s is 1, to b if s is 2, else to d. The
            // default jump must therefore come last.
            for (size_t i = 2; i < in.operands.size(); i += 2) {
                code_.jumpIf(NUR_COND_EQ, selector, {selector.typeId, in[i]}, label(in[i + 1]));
            }
            code_.jump(label(in[1]));
            break;
        }
        case spv::OpFunctionCall:
            call(in);
            break;
        case spv::OpReturnValue:
            if (!frame_->result) spirv::damaged("a function returns what it should not");
            // The result is the callee's last parameter, so it has to be written before the return
            // that follows.
            code_.move(frame_->result, value(in[0]));
            [[fallthrough]];
        case spv::OpReturn:
            code_.add(NUR_OP_RET, {});
            break;
        case spv::OpKill:
        case spv::OpTerminateInvocation:
            // The return ends the block, as nothing may run on here. A demoted invocation goes on
            // as a helper and gets no return.
            code_.add(NUR_OP_KILL, {});
            code_.add(NUR_OP_RET, {});
            break;
        case spv::OpDemoteToHelperInvocation:
            code_.add(NUR_OP_KILL, {});
            break;
        case spv::OpUnreachable:
            code_.add(NUR_OP_UNREACHABLE, {});
            break;
        case spv::OpControlBarrier:
            // A subgroup has nobody to wait for.
            if (module_.number(in[0]) == spv::ScopeSubgroup)
                code_.add(NUR_OP_MEM_BARRIER, {});
            else
                waitForGroup();
            break;
        case spv::OpMemoryBarrier:
            code_.add(NUR_OP_MEM_BARRIER, {});
            break;
        case spv::OpEmitVertex:
            code_.add(NUR_OP_EMIT0, {});
            break;
        case spv::OpEndPrimitive:
            code_.add(NUR_OP_RESTART0, {});
            break;
        default:
            return false;
    }
    return true;
}

}  // namespace frontend
