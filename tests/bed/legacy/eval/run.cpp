// Control flow, and how operands are read and written.
#include "bed/legacy/eval/run.h"

#include <list>

#include "bed/legacy/checker.h"
#include "bed/legacy/text.h"
#include "bed/results.h"
#include "hep_test.h"
#include "legacy/shader/code/builder.h"
#include "legacy/shader/samples.h"
#include "tzc/legacy/dump.h"

using namespace tzc;

EvalResult evaluate(const ztSHADER* shader, const EvalInput& input) {
    return evaluateGroup(shader, {&input, 1})[0];
}

// Runs the invocations in turn, each up to its next barrier or its end, and starts the next round
// only when all of them wait. They share one world, so what one wrote before a barrier is visible
// to the others after it.
std::vector<EvalResult> evaluateGroup(const ztSHADER* shader,
                                      std::span<const EvalInput> invocations, EvalMemory* shared) {
    LegacyWorld world(shader, invocations[0], shared);
    // A list never moves its elements, so each run stays at the address where it was built.
    std::list<LegacyRun> runs;
    for (const EvalInput& input : invocations) runs.emplace_back(world, input);
    for (size_t waiting = runs.size(); waiting;) {
        waiting = std::ranges::count_if(runs, &LegacyRun::run);
        // If three of four invocations wait and one has ended, the three could never go on. Every
        // run is marked, but one that failed earlier keeps its own error.
        if (waiting && waiting != runs.size()) {
            for (LegacyRun& run : runs) run.fail("not all invocations come to the barrier");
            break;
        }
    }
    std::vector<EvalResult> results;
    for (LegacyRun& run : runs) results.push_back(run.finish());
    return results;
}

Behaviour behaviourOf(const ztSHADER* shader, uint32_t runs) {
    Behaviour behaviour = {dumpShader(shader), {}};
    for (uint32_t seed = 0; seed < runs; ++seed)
        behaviour.results.push_back(evaluate(shader, {.seed = seed}));
    return behaviour;
}

// Returns an empty text if nothing differs. The checks go from the checker to the runs and then to
// saving and loading, and each later one is skipped once there is a complaint, so the report shows
// the first cause.
std::string difference(const Behaviour& before, const ztSHADER* after) {
    noteResult(after);
    std::string text;
    for (const std::string& complaint : checkShader(after)) text += complaint + "\n";
    for (uint32_t seed = 0; seed < before.results.size() && text.empty(); ++seed) {
        // Soon enough to say that a loop does not end any more.
        const EvalInput input = {.seed = seed,
                                 .maxSteps = 10'000 + 20 * before.results[seed].steps};
        text = difference(before.results[seed], evaluate(after, input));
        if (!text.empty()) text = "run " + std::to_string(seed) + ": " + text + "\n";
    }
    // Files of the other stages alone are not loaded.
    const bool isLoadable = after->type < ztSHADER_TYPE_TCS;
    if (text.empty() && isLoadable && !hepTestMayFailAllocations() &&
        !loadLegacy(saveLegacy(after)))
        text = "what is saved of it does not load\n";
    return text.empty() ? ""
                        : text + "---- before\n" + before.text + "---- after\n" + dumpShader(after);
}

std::string keepsBehaviour(const ztSHADER* shader, const std::function<void()>& change,
                           uint32_t runs) {
    // The change works on the same shader in place, so its behaviour has to be recorded first.
    const Behaviour before = behaviourOf(shader, runs);
    change();
    return difference(before, shader);
}

LegacyRun::LegacyRun(LegacyWorld& world, const EvalInput& input)
    : world_(world), shader_(world.shader), input_(input), state_(world, input) {
    // Errors here are only recorded. The loop in run() tests for them first, so such a run does
    // not execute a single instruction.
    if (failed(owners_.build(shader_))) fail("out of memory");
    if (shader_->kernelFunctionCount && !(shader_->flags & ztSHADER_FLAG_LOADED_KERNEL))
        fail("no kernel is loaded");
    sl::forEachResolvedUser(shader_,
                            [&](uint32_t user, uint32_t target) { labelTargets_[user] = target; });
}

// Returns true if it stopped at a barrier; a further call goes on behind it, since next_ has
// already moved. False means the end, a kill or an error.
bool LegacyRun::run() {
    try {
        while (result_.error.empty() && !result_.isKilled && fetch()) {
            if (++result_.steps > input_.maxSteps) throw EvalError{"the shader does not end"};
            step();
            if (inst().opcode == ztSL_BARRIER) return true;
        }
    } catch (const EvalError& error) {
        // at_ still names the instruction that failed, so its dump can be put in front of the
        // message. The last character is the line break.
        hepTestCaptureConsole();
        dbg_dumpIR(&inst(), at_);
        std::string line = hepTestTakeConsole();
        line.pop_back();
        fail(line + ": " + error.what);
    }
    return false;
}

void LegacyRun::fail(const std::string& error) {
    // The first error stays, as later ones are often only its consequences.
    if (result_.error.empty()) result_.error = error;
}

EvalResult LegacyRun::finish() {
    try {
        // Collecting the outputs can fail too, and that error becomes the result. Memory is handed
        // over in either case.
        if (result_.error.empty()) result_.outputs = state_.outputs();
    } catch (const EvalError& error) {
        fail(error.what);
    }
    world_.giveMemory(result_);
    return result_;
}

// ---------------------------------------------------------------- control flow

// A function ends where it is left; main steps over the functions.
bool LegacyRun::fetch() {
    // This is a loop because a call can be the last instruction of its caller. The return address
    // then lies outside the caller too, and that frame must go as well.
    while (!frames_.empty() && (next_ < frames_.back().function->codeStart ||
                                next_ >= sl::bodyEndOf(frames_.back().function)))
        leave();
    while (frames_.empty() && owners_.at(next_)) ++next_;
    if (next_ >= codeOf(shader_).size()) return false;
    at_ = next_++;
    return true;
}

void LegacyRun::step() {
    // A label that was resolved in the constructor takes precedence over the index in the
    // instruction.
    const auto label = labelTargets_.find(at_);
    const uint32_t target = label == labelTargets_.end() ? inst().target.index : label->second;
    switch (inst().opcode) {
        case ztSL_NOP:
        case ztSL_BARRIER:
        case ztSL_MEM_BARRIER:
        case ztSL_FLUSH:
            return;
        case ztSL_JMP:
        case ztSL_JMP_ANY:
            // A target equal to codeCount is allowed and means the end of the shader.
            if (target > shader_->codeCount) throw EvalError{"a jump to nowhere"};
            // Vectors are unequal as soon as one position differs, so NE needs any position to
            // hold. Other conditions need all four, unless the opcode itself says any.
            if (holds(inst().opcode == ztSL_JMP_ANY || inst().target.condition == ztSL_COND_NE))
                next_ = target;
            return;
        case ztSL_KILL:
            result_.isKilled = holds(true);
            return;
        case ztSL_CALL:
        case ztSL_RET:
            if (inst().target.condition) throw EvalError{"a condition that does not count"};
            return inst().opcode == ztSL_CALL ? call() : leave();
        case ztSL_EMIT_VERTEX:
            // The outputs are forgotten after each vertex, so a value that is not written again
            // does not carry over to the next one.
            result_.vertices.push_back(state_.outputs());
            return state_.forgetOutputs();
        case ztSL_END_PRIMITIVE:
            // An entry without outputs marks where a primitive ends.
            result_.vertices.emplace_back();
            return;
        default:
            return compute();
    }
}

void LegacyRun::call() {
    const auto label = labelTargets_.find(at_);
    const ztFUNCTION* callee =
        label == labelTargets_.end() ? owners_.calleeOf(inst()) : owners_.at(label->second);
    if (!callee || !callee->codeLength) return callLibrary();
    // Only calls that are still active count, so calling a function twice in a row is fine.
    if (std::ranges::count(frames_, callee, &Frame::function)) throw EvalError{"recursion"};
    // next_ already points behind the call and is saved before it is overwritten.
    frames_.push_back({callee, next_});
    next_ = callee->codeStart;
}

// Of the functions that the linker would bring
void LegacyRun::callLibrary() {
    const ztFUNCTION* callee = functionsOf(shader_).find(
        [&](const ztFUNCTION* function) { return function->label == inst().target.index; });
    // Without a callee the name is empty and the error comes before callee is used.
    const std::string_view name = callee ? callee->name : "";
    const bool packs = name == "_kex_packHalf2x16_vec2";
    if (!packs && name != "_kex_unpackHalf2x16_uint") throw EvalError{"a function without code"};
    // Arguments are passed in temps: the first is the input, the second receives the result.
    const EvalRegister given = state_.temp(callee->arguments[0].temp);
    state_.temp(callee->arguments[1].temp) =
        packs ? evalPackedHalves(given) : evalUnpackedHalves(given[0]);
}

void LegacyRun::leave() {
    // Leaving main moves to the end of the code, where fetch() finds nothing more.
    next_ = frames_.empty() ? shader_->codeCount : frames_.back().returnTo;
    if (!frames_.empty()) frames_.pop_back();
}

bool LegacyRun::holds(bool atAny) {
    const Value all = conditions();
    // One undefined position is enough to fail, even if the others would settle the answer,
    // because the path would rest on chance.
    if (!std::ranges::all_of(all, &EvalNumber::isDefined))
        throw EvalError{"depends on a value that nobody wrote"};
    return atAny ? std::ranges::any_of(all, &EvalNumber::bits)
                 : std::ranges::all_of(all, &EvalNumber::bits);
}

// 1 or 0 for each position.
LegacyRun::Value LegacyRun::conditions() {
    // The condition is the index, so the order of the entries matters. The last three share a test
    // for each position and differ only in how conditions() combines the results.
    static constexpr uint32_t kConditions[] = {
        NUR_COND_NONE, NUR_COND_NE,     NUR_COND_LE,     NUR_COND_LT,    NUR_COND_EQ,
        NUR_COND_GT,   NUR_COND_GE,     NUR_COND_AND,    NUR_COND_OR,    NUR_COND_XOR,
        NUR_COND_NZ,   NUR_COND_NOT,    NUR_COND_GEZ,    NUR_COND_GZ,    NUR_COND_LEZ,
        NUR_COND_LZ,   NUR_COND_SELMSB, NUR_COND_SELMSB, NUR_COND_SELMSB};
    const uint32_t condition = inst().target.condition;
    Value result;
    result.fill({1, true});
    // This must return before the sources are touched, as an unconditional instruction may have
    // none and read() would throw.
    if (condition == ztSL_ALWAYS) return result;
    if (condition >= std::size(kConditions)) throw EvalError{"a condition that is not known"};

    const EvalFormat by = evalFormatOf(source(0).format);
    const Value a = read(0);
    // From NZ on a condition has one operand, and b merely repeats it.
    const Value b = condition < ztSL_COND_NZ ? read(1) : a;
    for (uint32_t i = 0; i < 4; ++i) {
        const auto holds =
            evalCondition(kConditions[condition], by, a[i].bits, by, by.fit(b[i].bits));
        if (!holds) throw EvalError{"a condition that floats do not have"};
        result[i] = {*holds, a[i].isDefined && b[i].isDefined};
    }
    const bool isDefined = std::ranges::all_of(result, &EvalNumber::isDefined);
    // Results of (1, 1, 0, 1) become 0 everywhere here, but 1 everywhere for ANYMSB.
    if (condition == ztSL_COND_ALLMSB)
        result.fill({std::ranges::all_of(result, &EvalNumber::bits), isDefined});
    if (condition == ztSL_COND_ANYMSB)
        result.fill({std::ranges::any_of(result, &EvalNumber::bits), isDefined});
    return result;
}

// ---------------------------------------------------------------- operands

ztSL_INSTRUCTION LegacyRun::neighbour(int32_t step) const {
    // The sum is unsigned, so the step before instruction 0 wraps to a huge number and gives an
    // empty instruction, just as the step past the end does.
    return at_ + step < shader_->codeCount ? shader_->code[at_ + step] : ztSL_INSTRUCTION{};
}

int64_t LegacyRun::offsetOf(const Source& source) {
    if (!source.isIndexed()) return source.offset();
    const uint32_t base = source.number();
    if (source.isTemp() && (base >= world_.reach.size() || !world_.reach[base].size()))
        throw EvalError{"an index into no variable"};
    // The mode names the component that holds the index, counted from X.
    const EvalWord index = state_.temp(source.indexReg)[(source.indexMode - ztSL_INDEXED_X) & 3];
    if (!index.isDefined) throw EvalError{"an index that nobody wrote"};
    // A float index is cut towards zero, so 2.7 becomes 2.
    const uint32_t bits = index.isFloat ? *evalConvert(index.bits, {EvalType::Float},
                                                       {EvalType::Int}, NUR_ROUND_RTZ, false)
                                        : index.bits;
    // The index is signed: 0xFFFFFFFF with an offset of 2 gives 1. The sum is made in 64 bits and
    // cannot overflow.
    return int64_t{static_cast<int32_t>(bits)} + source.offset();
}

LegacyRun::Value LegacyRun::read(const Source& source) {
    if (source.kind == ztSL_KIND_NONE) throw EvalError{"a source is missing"};
    if (source.packedCount) throw EvalError{"a packed value"};
    const EvalFormat by = evalFormatOf(source.format);
    Value value;
    if (source.isConstant()) {
        // The constant of a half is held as a 32-bit float and has to be converted first.
        const bool isHalf = source.format == ztSL_FLOAT16;
        value.fill(
            {isHalf ? by.fromFloat(std::bit_cast<float>(source.bits())) : source.longBits(), true});
    } else {
        const int64_t offset = offsetOf(source);
        const EvalRegister low = state_.read(source, offset, 0);
        // A 64-bit value has its upper words in a second register. For narrower formats low stands
        // in for it, so the definedness does not change.
        const EvalRegister high = by.width == 64 ? state_.read(source, offset, 1) : low;
        for (uint32_t i = 0; i < 4; ++i) {
            const uint32_t component = sl::componentAt(source.swizzle, i);
            value[i] = {uint64_t{high[component].bits} << 32 | low[component].bits,
                        low[component].isDefined && high[component].isDefined};
        }
    }
    // The absolute value comes before the negation, so with both modifiers 3 and -3 give -3.
    // Floats only have their sign bit cleared or flipped, while integers are subtracted from 0.
    const uint64_t sign = uint64_t{1} << (by.width - 1);
    for (auto& [bits, isDefined] : value) {
        if (by.isFloat()) {
            bits = (source.absolute ? bits & ~sign : bits) ^ (source.negate ? sign : 0);
        } else {
            if (source.absolute && by.type == EvalType::Int && bits & sign) bits = 0 - bits;
            if (source.negate) bits = 0 - bits;
        }
        bits = by.fit(bits);
    }
    return value;
}

uint32_t LegacyRun::word(const Source& source, uint32_t position) {
    // Optional operands such as an offset may be absent and then add nothing. An undefined one is
    // an error, because the address would be arbitrary.
    if (source.kind == ztSL_KIND_NONE) return 0;
    const EvalNumber number = read(source)[position];
    if (!number.isDefined) throw EvalError{"an address that nobody wrote"};
    return static_cast<uint32_t>(number.bits);
}

sl::Source LegacyRun::targetAsSource() const {
    Source source = sl::targetOf(inst()).read();
    // The identity swizzle keeps component i at position i, which the loops over enabled
    // components rely on.
    source.swizzle = ztSL_SWIZZLE_XYZW;
    return source;
}

void LegacyRun::write(const Value& value) {
    if (inst().target.packedCount) throw EvalError{"a packed value"};
    const EvalFormat by = format();
    const Source target = targetAsSource();
    const int64_t offset = offsetOf(target);
    for (uint32_t i = 0; i < 4; ++i) {
        // Components that are not enabled keep their old value and their old definedness.
        if (!isEnabled(i)) continue;
        uint64_t bits = by.fit(value[i].bits);
        if (by.isFloat() && inst().saturate)
            bits = by.fromFloat(*evalFloat(NUR_OP_SAT, by.toFloat(bits), 0, 0));
        // A 64-bit value is split over two registers: 0x100000002 puts 2 in part 0 and 1 in part
        // 1. Narrower formats pass once.
        for (uint32_t part = 0; 32 * part < by.width; ++part)
            state_.temp(target.number(), offset, part)[i] = {
                static_cast<uint32_t>(bits >> 32 * part), value[i].isDefined, by.isFloat()};
    }
}
