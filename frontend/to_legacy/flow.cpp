// Functions and jumps. Every block has a label; loops and selections are no more than that. A phi
// has two sets of temps, one that the blocks before it fill and one for its result, so that no edge
// needs a block of its own.
#include <algorithm>

#include "to_legacy/emitter.h"

namespace frontend::legacy {
namespace {

// Turns functions and their blocks into code. Callees are written before their callers, as
// routines that pass arguments through temps, or, when a parameter can't live in temps, expanded
// anew at each call. translateBody sets up a frame and hands each instruction to translate, which
// comes back to controlFlow for jumps, phis and calls; a function found in routines_ is called
// there, any other is expanded. Blocks that follow each other need no jump, which is why the frame
// knows the next one. A pointer to a function variable or to something opaque is passed as the
// variable itself, other pointers stay pointers.
const Type& passedType(const Type& parameter) {
    const bool isVariable =
        parameter.kind == spv::OpTypePointer &&
        (parameter.storage == spv::StorageClassFunction || parameter.element->isOpaque());
    return isVariable ? *parameter.element : parameter;
}

// Whether the function only ever loads all of the variable.
bool isOnlyLoaded(const spirv::Function& function, Id variable) {
    // An access chain or a call that names the variable counts against it, even if it only reads.
    // So does a literal operand that happens to equal the id, which costs no more than the
    // shortcut for variables that never change.
    return std::ranges::none_of(function.code, [&](const Instruction& in) {
        return in.opcode != spv::OpLoad && std::ranges::count(in.operands, variable);
    });
}

// True for samplers, and arrays of them, that fit a register of one component: these travel as a
// number instead of a descriptor.
bool isSamplerNumber(const Type& type) {
    const Type& inner = type.withoutArrays();
    return inner.kind == spv::OpTypeSampledImage && shapesOf(inner)[0].count == 1;
}

}  // namespace

// ---- functions

// The linker wants to see which uniform an image is, and only what others call cannot know.
bool Emitter::isExpanded(Id function) {
    // One such parameter is enough. A pointer that passedType leaves alone, for example to a
    // buffer, always expands. An opaque parameter expands in a whole stage, in a library only if
    // it is an array, and in an object not at all.
    return std::ranges::any_of(module_.function(function).parameters, [&](const Instruction& in) {
        const Type& type = passedType(resultType(in));
        return type.kind == spv::OpTypePointer ||
               (type.isOpaque() && !source_.isObject && (!isLibrary_ || type.isArray()));
    });
}

void Emitter::emitCallees(Id function, uint32_t depth) {
    constexpr uint32_t kMaxDepth = 200;
    // A cycle of calls never reaches the insert below, so its depth grows until this stops it. A
    // chain of calls deeper than 200 is refused as well.
    if (depth > kMaxDepth) spirv::notTranslated("recursion");
    if (visited_.contains(function)) return;
    for (const Instruction& in : module_.function(function).code) {
        if (in.opcode != spv::OpFunctionCall) continue;
        // Goes first and also for expanded functions: their bodies will call these routines from
        // inside another function, where no new one can be begun.
        emitCallees(in[0], depth + 1);
        if (!isExpanded(in[0])) emitFunction(in[0]);
    }
    // Only after the loop; marked earlier, a function that calls itself would look finished and
    // recursion would go unnoticed.
    visited_.insert(function);
}

void Emitter::emitOtherFunctions() {
    for (const Id function : module_.functionIds) {
        // Main is expanded by emitStage, and expanded functions exist only at their calls. What
        // main already reached comes by again, but emitFunction returns at once for it.
        if (function == module_.entry || isExpanded(function)) continue;
        emitCallees(function);
        emitFunction(function);
    }
}

Emitter::Routine::Parameter Emitter::addParameter(ztFUNCTION* record, const std::string& name,
                                                  const Type& type, bool isRelaxed,
                                                  ztARGUMENT_QUALIFIER direction) {
    std::vector<int16_t> variables;
    // The categories of argument variables follow the order of the qualifiers, so adding the
    // direction selects the right one.
    const Value temps =
        declareTemps(name, type, isRelaxed, ztVARIABLE_IN_ARGUMENT + +direction, &variables);
    for (size_t i = 0; i < temps.size(); ++i) {
        // One argument for each register, with a mask of its components: a vec3 has count 3 and
        // gives 7. A void type has no registers and so adds no argument.
        check(ztFUNCTION_AddArgument(record, variables[i], temps[i].number,
                                     (1u << temps[i].count) - 1, direction, temps[i].precision,
                                     false));
    }
    return {temps, direction};
}

void Emitter::emitFunction(Id id) {
    const spirv::Function& function = module_.function(id);
    if (routines_.contains(id) || function.code.empty()) return;
    // That of GLSL has the types of the parameters behind a bracket, which a library does without.
    const std::string fullName = module_.name(id).empty() ? std::to_string(id) : module_.name(id);
    const std::string name = isLibrary_ ? fullName.substr(0, fullName.find('(')) : fullName;
    // Looked up by the full name even in a library, so that overloads which share a name before
    // the bracket keep their own directions.
    const auto directions = source_.directions.find(fullName);
    Routine routine;
    check(ztSHADER_AddFunction(code_.shader(), name.c_str(), &routine.record));

    Frame frame;
    for (const Instruction& parameter : function.parameters) {
        const Type& type = passedType(resultType(parameter));
        const bool isVariable = &type != &resultType(parameter);
        // A value or something opaque only goes in. For a variable without known directions, in
        // and out is right for any use. Otherwise the number of parameters added so far is the
        // position of this one.
        const ztARGUMENT_QUALIFIER direction =
            !isVariable || type.isOpaque() ? ztARGUMENT_IN
            : directions == source_.directions.end()
                ? ztARGUMENT_INOUT
                : directions->second.at(routine.parameters.size());
        Value temps =
            routine.parameters
                .emplace_back(addParameter(routine.record, module_.name(parameter.result), type,
                                           module_.isRelaxed(parameter.result), direction))
                .temps;
        for (Operand& temp : temps) {
            // The temp holds only the number of a sampler. What the body sees is a sampler operand
            // indexed by that temp, while the routine keeps the plain temp for callers to fill.
            if (!isSamplerNumber(type)) break;
            const uint32_t holder = temp.number;
            temp = Operand::of(ztSL_KIND_SAMPLER, 0, ztSL_FLOAT, 4);
            temp.index = holder;
        }
        // The linker knows an image among the arguments by an instruction that names its temp.
        Pointer variable = Pointer::to(Pointer::Registers, type, temps);
        variable.neverChanges = isOnlyLoaded(function, parameter.result);
        frame.meanings[parameter.result] = isVariable ? Meaning(variable) : temps;
    }
    // The result is added last even when it is void, because call returns the last entry.
    frame.result = routine.parameters
                       .emplace_back(addParameter(routine.record, "#result", *function.result,
                                                  module_.isRelaxed(id), ztARGUMENT_OUT))
                       .temps;

    // Defined elsewhere: only the declaration is written and the body here is passed over. It
    // still goes into routines_, so that calls find it instead of expanding it.
    if (source_.foreign.contains(fullName)) {
        endDeclaration(routine.record);
        routine.record->flags |= ztFUNCTION_FLAG_EXTERN;
        check(ztSHADER_SetFlag(code_.shader(), ztSHADER_FLAG_EXTERN_FUNCTIONS));
        routines_[id] = std::move(routine);
        return;
    }
    check(ztSHADER_BeginFunction(code_.shader(), routine.record));
    frame.debugEntry = notes_.addFunction(function);
    if (notes_) {
        routine.record->debugEntry = frame.debugEntry;
        for (size_t i = 0; i < function.parameters.size(); ++i) {
            const Type& type = passedType(resultType(function.parameters[i]));
            const Value& temps = routine.parameters[i].temps;
            // A parameter without registers has no first temp to name.
            if (!type.isOpaque() && !temps.empty())
                notes_.addVariable(TZC_DI_TAG_PARAMETER, function.parameters[i].result,
                                   frame.debugEntry, type, temps[0].number);
        }
    }
    translateBody(function, frame);
    // Its last block may end in a jump backwards.
    const spv::Op last = function.code.back().opcode;
    if (last != spv::OpReturn && last != spv::OpReturnValue) code_.add({ztSL_RET});
    check(ztSHADER_EndFunction(code_.shader(), routine.record));
    routines_[id] = std::move(routine);
}

void Emitter::translateBody(const spirv::Function& function, Frame& frame) {
    if (function.code.empty()) spirv::notTranslated("a function without a body");
    // Maps each block to the one written behind it, with 0 leading to the first. Labels 5, 8, 9
    // give 0 to 5, 5 to 8 and 8 to 9; block 9 finds nothing and gets 0, which marks the last.
    std::unordered_map<Id, Id> nextBlocks;
    for (const Instruction& in : function.code) {
        if (in.opcode == spv::OpLabel)
            nextBlocks[std::exchange(frame.block, in.result)] = in.result;
        if (in.opcode != spv::OpPhi) continue;
        const Builder::Precision own(code_, precisionOfResult(in));
        // All phis get their temps before any code is made, since a block may hand a value to a
        // phi that is translated only later, or, in a loop, was translated earlier.
        const Value& temps = frame.phis[in.result] = code_.tempsLike(shapesOf(resultType(in)));
        for (size_t i = 0; i < in.operands.size(); i += 2)
            frame.handedOn[in[i + 1]].emplace_back(temps, in[i]);
    }
    // Changed for the time of the body and put back after it, so that an expansion in the middle
    // of a caller leaves the caller's ids untouched.
    Frame* caller = std::exchange(frame_, &frame);
    for (const Instruction& in : function.code) {
        if (in.opcode == spv::OpLabel) frame.nextBlock = nextBlocks[frame.block = in.result];
        translate(in);
    }
    frame_ = caller;
}

Value Emitter::expand(Id id, std::span<const Meaning> arguments) {
    const spirv::Function& function = module_.function(id);
    // Each expansion has its own frame, and so its own labels and temps; two calls of one function
    // can't mix. The end label takes the place of RET, which would leave the surrounding function
    // too.
    Frame frame = {.result = code_.tempsLike(shapesOf(*function.result)), .end = code_.newLabel()};
    for (size_t i = 0; i < arguments.size(); ++i)
        frame.meanings[function.parameters[i].result] = arguments[i];
    frame.debugEntry = notes_.addFunction(function);
    translateBody(function, frame);
    code_.place(frame.end);
    return frame.result;
}

// What comes back goes into new temps first, which nothing can come in front of.
Value Emitter::call(const Routine& routine, std::span<const Meaning> given) {
    std::vector<Argument> arguments;
    std::vector<Value> results;
    for (const auto& [temps, direction] : routine.parameters) {
        Value in;
        // A parameter that only goes out is not read, so its entry in `given` may be missing, as
        // it is for the result.
        if (direction != ztARGUMENT_OUT) {
            // `results` has one entry for each parameter already handled, so its size is the index
            // of this one.
            const Meaning& meaning = given[results.size()];
            const Pointer* place = std::get_if<Pointer>(&meaning);
            in = place ? load(*place) : std::get<Value>(meaning);
        }
        // Parameters that only go in get an empty entry, which keeps `results` in step with the
        // parameters.
        const Value& out =
            results.emplace_back(direction == ztARGUMENT_IN ? Value() : code_.tempsLike(temps));
        for (size_t i = 0; i < temps.size(); ++i) {
            Argument& argument = arguments.emplace_back(Argument{temps[i], direction});
            if (!out.empty()) argument.out = out[i];
            if (in.empty()) continue;
            argument.in = in.at(i).as(temps[i].format);
            // A sampler that is itself a parameter already has its number in a temp, which is
            // passed on. A sampler uniform must first be turned into its number.
            if (in[i].kind == ztSL_KIND_SAMPLER) {
                argument.opcode = ztSL_SAMPLER_ASSIGN;
                argument.in = Operand::of(ztSL_KIND_TEMP, *in[i].index, ztSL_INT, 1);
            } else if (in[i].kind == ztSL_KIND_UNIFORM && code_.isSampler(in[i])) {
                argument.opcode = ztSL_GET_SAMPLER_IDX;
            }
        }
    }
    code_.call(routine.record, arguments);
    // Runs over the given arguments and so leaves out the result. Stores go in order: if two out
    // parameters lead to the same variable, the value of the later one remains.
    for (size_t i = 0; i < given.size(); ++i)
        if (!results[i].empty()) store(std::get<Pointer>(given[i]), results[i]);
    return results.back();
}

Emitter::LibraryArgument Emitter::argument(Id id) {
    const Type& type = module_.typeOf(id);
    // An image taken out of a sampler is still that sampler here, so the type it was sampled with
    // is passed along.
    if (type.kind == spv::OpTypeImage && !type.image.isStorage)
        return {sampledTypes_.at(id), meaning(id)};
    if (type.kind != spv::OpTypePointer) return {&type, meaning(id)};
    // Loaded here, because callLibrary takes any pointer that is left for an argument that goes
    // out.
    if (type.storage == spv::StorageClassInput || type.element->isOpaque())
        return {type.element, load(pointer(id))};
    return {type.element, meaning(id)};
}

// Of a function without code: its temps are those of its arguments.
void Emitter::endDeclaration(ztFUNCTION* record) {
    // Call it once all parameters have their temps. With a first temp of 10 and 14 registers in
    // use, the function has 4 temps and the last is 13.
    record->tempCount = code_.shader()->tempRegCount - record->firstTemp;
    record->lastTemp = code_.shader()->tempRegCount - 1;
}

// A record without code, which the linker fills.
Value Emitter::callLibrary(const std::string& name, ztFUNCTION_KIND kind,
                           std::span<const LibraryArgument> arguments, const Type* result) {
    if (isLibrary_) spirv::notTranslated("a library that needs " + name + " from a library");
    // Those of integers work on their bits.
    const auto isWhole = [](const Type* type) {
        return type && !type->isOpaque() && !type->isComposite() && formatOf(*type) != ztSL_FLOAT;
    };
    if (!code_.hasIntegers() &&
        (isWhole(result) || std::ranges::any_of(arguments, isWhole, &LibraryArgument::type)))
        code_.requireIntegers();
    // The name alone selects the record, and the first call fixes its parameters. Calls with other
    // argument types need another name.
    Routine& routine = libraryRoutines_[name];
    if (!routine.record) {
        ztSHADER* shader = code_.shader();
        check(ztSHADER_AddFunction(shader, name.c_str(), &routine.record));
        check(ztSHADER_SetFlag(shader, ztSHADER_FLAG_NEEDS_BUILTINS));
        routine.record->kind = kind;
        routine.record->flags |= ztFUNCTION_FLAG_INTRINSIC;
        for (const auto& [type, meaning] : arguments) {
            const bool goesOut = std::holds_alternative<Pointer>(meaning);
            routine.parameters.push_back(addParameter(
                routine.record, name + "_argument",
                type->isOpaque() && !isSamplerNumber(*type) ? integerType(4, false) : *type, false,
                goesOut ? ztARGUMENT_OUT : ztARGUMENT_IN));
        }
        // Even without a result there is a last parameter, as call expects; a void one has no
        // temps.
        const Type nothing = {.kind = spv::OpTypeVoid};
        routine.parameters.push_back(addParameter(
            routine.record, name + "_result", result ? *result : nothing, false, ztARGUMENT_OUT));
        endDeclaration(routine.record);
    }
    std::vector<Meaning> meanings;
    for (const LibraryArgument& argument : arguments) meanings.push_back(argument.meaning);
    return call(routine, meanings);
}

// ---- jumps

uint32_t Emitter::label(Id block) {
    // 0 stands for a label not made yet. A jump may ask before the block is placed or after, and
    // both get the same number.
    uint32_t& known = frame_->labels[block];
    return known ? known : known = code_.newLabel();
}

void Emitter::leaveBlock() {
    // Has to run before the jump. In a loop that swaps a and b, the moves read the result temps of
    // the phis and write the other set, so neither sees the new value of the other. With two
    // successors the temps for both are filled.
    for (const auto& [temps, id] : frame_->handedOn[frame_->block]) code_.move(temps, value(id));
}

void Emitter::jumpTo(Id block) {
    // The next block is reached by running on.
    if (block != frame_->nextBlock) code_.jump(label(block));
}

// Floats that are no numbers fail a comparison and its opposite alike.
void Emitter::branch(const Instruction& in) {
    // Indexed by the condition to be turned, so the order has to follow the values of the
    // conditions.
    constexpr uint32_t kOpposites[] = {ztSL_ALWAYS,  ztSL_COND_EQ, ztSL_COND_G, ztSL_COND_GE,
                                       ztSL_COND_NE, ztSL_COND_LE, ztSL_COND_L};
    const auto known = frame_->comparisons.find(in[0]);
    const Code test =
        known != frame_->comparisons.end()
            ? known->second
            : Code{ztSL_JMP, {}, operand(in[0]), Operand::constant(ztSL_BOOL, 0), ztSL_COND_NE};
    // With targets 7 and 9 and block 7 next, the opposite test jumps to 9 and the code runs on
    // into 7. For floats the test stays as it is: jump to 7 if it holds, then a plain jump to 9,
    // so a NaN still takes the false side.
    const bool turns = in[1] == frame_->nextBlock && test.a.format != ztSL_FLOAT;
    code_.jumpIf(turns ? kOpposites[test.condition] : test.condition, test.a, test.b,
                 label(in[turns ? 2 : 1]));
    jumpTo(in[turns ? 1 : 2]);
}

void Emitter::leaveFunction() {
    if (!frame_->end) {
        code_.add({ztSL_RET});
    } else if (frame_->nextBlock) {
        code_.jump(frame_->end);
    }
}

bool Emitter::controlFlow(const Instruction& in) {
    switch (in.opcode) {
        case spv::OpNop:
        case spv::OpLoopMerge:
        case spv::OpSelectionMerge:
        case spv::OpUnreachable:
            break;
        case spv::OpLabel:
            code_.place(label(in.result));
            break;
        case spv::OpPhi:
            // The blocks before have filled one set of temps; the copy makes the result, which
            // stays the same while a later edge fills that set again.
            define(in, code_.copy(frame_->phis.at(in.result)));
            break;
        case spv::OpBranch:
            leaveBlock();
            jumpTo(in[0]);
            break;
        case spv::OpBranchConditional:
            leaveBlock();
            branch(in);
            break;
        case spv::OpSwitch: {
            leaveBlock();
            const Operand selector = operand(in[0]);
            // Pairs of literal and label start at operand 2, and operand 1 is the default. With
            // operands s, 4, 1, 7, 2, 7 the values 1 and 2 jump to block 7 and all else goes to 4.
            for (size_t i = 2; i < in.operands.size(); i += 2)
                code_.jumpIf(ztSL_COND_EQ, selector, Operand::constant(selector.format, in[i]),
                             label(in[i + 1]));
            jumpTo(in[1]);
            break;
        }
        case spv::OpFunctionCall: {
            const spirv::Function& function = module_.function(in[0]);
            // The operands also hold the id of the function, hence one more than the parameters.
            if (in.operands.size() != function.parameters.size() + 1)
                spirv::damaged("a call with other arguments than its function");
            std::vector<Meaning> arguments;
            for (const Id id : in.from(1)) arguments.push_back(meaning(id));
            const auto routine = routines_.find(in[0]);
            // emitCallees has written each callee that can be a routine, so what is not found here
            // is one to expand.
            define(in, routine == routines_.end() ? expand(in[0], arguments)
                                                  : call(routine->second, arguments));
            break;
        }
        case spv::OpReturnValue:
            // Moved before leaving, to the temps from which call or expand takes the result.
            code_.move(frame_->result, value(in[0]));
            [[fallthrough]];
        case spv::OpReturn:
            leaveFunction();
            break;
        case spv::OpKill:
        case spv::OpTerminateInvocation:
            code_.add({ztSL_KILL});
            // SPIR-V ends the block here, so the code must leave as for a return, or it would run
            // on into the next block. A demoted invocation, below, does go on.
            leaveFunction();
            break;
        case spv::OpDemoteToHelperInvocation:
            code_.add({ztSL_KILL});
            break;
        case spv::OpControlBarrier:
            code_.group({{ztSL_MEM_BARRIER}, {ztSL_BARRIER}});
            break;
        case spv::OpMemoryBarrier:
            code_.add({ztSL_MEM_BARRIER});
            break;
        case spv::OpEmitVertex:
            code_.add({ztSL_EMIT_VERTEX});
            break;
        case spv::OpEndPrimitive:
            code_.add({ztSL_END_PRIMITIVE});
            break;
        default:
            return false;
    }
    return true;
}

}  // namespace frontend::legacy
