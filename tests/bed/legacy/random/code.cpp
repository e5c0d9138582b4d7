// Random statements, functions, and the shader around them.
#include <stdexcept>
#include <utility>

#include "bed/legacy/random/writer.h"
#include "tzc/legacy/merge.h"

using Value = RandomLegacyWriter::Value;
using Names = std::vector<std::string>;

// Each call makes a writer of its own, so the text hangs on nothing but the seed and the options.
// The writer draws as it writes: shader() declares resources and fixed temps, then builds setup,
// functions and main in code_, while the lists of variables, inputs, exits and finished functions
// say what the next statement may use. One draw more or less shifts what the later choices of that
// seed get.
std::string randomLegacyText(uint32_t seed, const RandomLegacyOptions& options) {
    return RandomLegacyWriter(seed, options).shader();
}

// The shader is parsed from the same text, so what randomLegacyText gives for a seed is what a
// test runs on. A CL shader has its kernel loaded unless isLoaded is off, and one that does not
// load throws instead of coming back half ready.
LegacyShaderPtr makeRandomLegacy(uint32_t seed, const RandomLegacyOptions& options) {
    LegacyShaderPtr shader = parseLegacy(randomLegacyText(seed, options));
    if (options.type == ztSHADER_TYPE_CL && options.isLoaded &&
        ztSHADER_LoadKernel(shader.get(), "compute") != ztSTATUS_OK)
        throw std::runtime_error("the kernel does not load");
    return shader;
}

// Settles options that depend on others before shader() reads them. Stored results include an
// integer temp, so they turn integers on; memory is addressed by integers and goes off without
// them; kills stay in fragment shaders.
RandomLegacyWriter::RandomLegacyWriter(uint32_t seed, const RandomLegacyOptions& options)
    : random_(seed), options_(options) {
    options_.integers |= storesResults();
    options_.memory &= options_.integers;
    options_.kills &= options_.type == ztSHADER_TYPE_FRAGMENT;
    // Where no results are stored, seeds 0 to 3 begin at temp 0, seeds 4 to 7 at temp 1, and so
    // on.
    tempCount_ = storesResults() || seed / 4 % 2;  // now and then the first temp is the result
}

// Several invocations would race for "data": a chip runs them in step, an evaluator in turn.
static std::string groupSize(const RandomLegacyOptions& options) {
    return options.memory ? "(1, 1, 1)" : "(2, 2, 1)";
}

// Writes the head and takes the fixed temps, so it must run before any code is drawn. With stored
// results, high precision and arrays, color_ is t1, numbers_ i2, mixedTemp_ 3 and the array t4 to
// t7; a kernel then gets u8 and u9 for its two pointers.
std::string RandomLegacyWriter::declarations() {
    const bool isVertex = options_.type == ztSHADER_TYPE_VERTEX;
    std::string text = isKernel()        ? "kernels"
                       : storesResults() ? "compute layout" + groupSize(options_)
                       : isVertex        ? "vertex"
                                         : "fragment";
    if (!options_.integers) text += " client(3) version(1, 1)";
    text += options_.isPacked ? "\n" : " unpacked\n";
    const std::string often = "uniform " + uniformPrecision(true),
                      rarely = "uniform " + uniformPrecision(false);
    text += often + "float4 scale\n" + rarely + "float2 shift\n" + rarely + "matrix4x4 matrix\n";
    // The mask tells read() which components exist: shift is a float2, so 0x3 keeps z and w from
    // being drawn. The 5 is the bound that later arithmetic counts with.
    floatInputs_ = {{"scale", 0xf, 5, true}, {"shift", 0x3, 5, true}};
    color_ = newTemp('t');
    numbers_ = newTemp('i');
    // A number without a letter, since assign() writes this temp now as t and now as i.
    mixedTemp_ = tempCount_++;
    if (options_.integers) {
        text += "uniform int4 counts\n";
        intInputs_.push_back({"counts"});
    }
    if (options_.arrays) {
        text += often + "float4 table[4]\nuniform struct s[2] { " + uniformPrecision(true) +
                "float4 a  " + uniformPrecision(false) + "float4 b }\n";
        text += "variable " + declaredPrecision() + "float4 array[4] = t" +
                std::to_string(tempCount_) + "\n";
        // The array lies on these four temps by number, so newTemp() must not hand them out again.
        tempCount_ += 4;
    }
    if (isKernel()) {
        data_ = written(newTemp('u', 0x1));
        results_ = written(newTemp('u', 0x1));
    } else if (options_.memory) {
        text += "storageblock data size(128) { int4 words[8] offset(0) }\n";
        data_ = "data.x";
    }
    // Results that are stored need no outputs, and the float attributes and samplers are left out
    // too. Float inputs are then uniforms and, from two copies on, their numbered copies.
    if (storesResults()) {
        if (!isKernel()) text += "storageblock results size(32) { int4 both[2] offset(0) }\n";
        if (!isKernel()) results_ = "results.x";
        return text + declareCopies() + "attribute uint3 #global_id\n";
    }
    text += "attribute " + declaredPrecision() + "float4 color\n";
    text += "attribute " + declaredPrecision() + "float3 normal\n";
    floatInputs_.insert(floatInputs_.end(), {{"color", 0xf, 5, true}, {"normal", 0x7, 5, true}});
    if (options_.textures) text += "uniform sampler2D picture\nuniform sampler2D layers[2]\n";
    text += declareCopies();
    const bool isMediumResult = color_.name.ends_with(".mp");
    text += isVertex         ? "output float4 gl_Position = "
            : isMediumResult ? "output mediump float4 result = "
                             : "output float4 result = ";
    // The output is tied to the bare register: "t0.mp" becomes "t0", and the precision has already
    // gone into the declaration. A name without a dot stays whole.
    text += color_.name.substr(0, color_.name.find('.')) + "\n";
    if (options_.integers) text += "output int4 numbers flat = " + numbers_.name + "\n";
    return text;
}

// The first of each is there.
std::string RandomLegacyWriter::declareCopies() {
    std::string text;
    for (uint32_t copy = 0; copy < options_.copies && options_.copies > 1; ++copy) {
        const std::string number = std::to_string(copy);
        if (options_.memory)
            text += "uniformblock given" + number + " size(32) { float4 a" + number +
                    " offset(0)  float4 b" + number + " offset(16) }\n";
        // Copy 0 has only its uniform block to declare here, as its other resources go by names
        // without a number. Three copies thus give given0 to given2, but scale1 and scale2.
        // copyOf() counts on the same naming.
        if (!copy) continue;
        text += "uniform float4 scale" + number + "\n";
        floatInputs_.push_back({"scale" + number, 0xf, 5, true});
        if (options_.memory && !isKernel())
            text += "storageblock data" + number + " size(128) { int4 words" + number +
                    "[8] offset(0) }\n";
        if (storesResults()) continue;
        text += "attribute float4 color" + number + "\n";
        floatInputs_.push_back({"color" + number, 0xf, 5, true});
        if (options_.textures)
            text += "uniform sampler2D picture" + number + "\nuniform sampler2D layers" + number +
                    "[2]\n";
    }
    return text;
}

// Adds variables that statements may read and write from here on. Each is first written in full,
// so a later partial write or a jump over a statement leaves no component unset.
void RandomLegacyWriter::declareVariables(uint32_t count) {
    for (uint32_t i = 0; i < count; ++i) {
        floats_.push_back(emit("MOV", 't', {read(oneIn(3) ? floatConstant() : oneOf(floatInputs_))},
                               kVariableBound, 0xf));
        if (!options_.integers) continue;
        const std::string first = oneIn(3) ? std::to_string(below(9)) : read(oneOf(intInputs_));
        ints_.push_back(emit("MOV", 'i', {first}, 0, 0xf));
    }
}

// Through a temp of its own where the value may be the variable itself.
void RandomLegacyWriter::assign(const Value& variable, const Value& value) {
    const bool mayBeItself = value.name == variable.name || value.name.starts_with("array");
    // An array element starts with "a" and so counts as a float here.
    const char format = variable.name[0] == 'i' ? 'i' : 't';
    Value from = mayBeItself ? emit("MOV", format, {read(value)}) : value;
    // One in six takes a detour through the shared temp. Its mask may be partial, and read() then
    // draws only from the components just written.
    if (options_.integers && oneIn(6)) {
        const Value mixed = {format + std::to_string(mixedTemp_), someComponents()};
        line("MOV", {written(mixed), read(from)});
        from = mixed;
    }
    line("MOV", {written(variable), read(from)});
}

// Counts instructions, not statements, and those of nested blocks count as well. The last
// statement may overshoot: a block of 2 can end after one long branch. It comes to an end because
// each statement writes at least one instruction.
void RandomLegacyWriter::block(uint32_t instCount, uint32_t depth) {
    for (const uint32_t end = instCount_ + instCount; instCount_ < end;) statement(depth);
}

// Draws one of twenty kinds. A kind whose option is off, or that does not fit here, falls through
// to an assignment, so the block still grows. Main starts at depth 0 and can nest two loops; a
// function starts at depth 1 and has room for one level of them.
void RandomLegacyWriter::statement(uint32_t depth) {
    constexpr uint32_t kMostNesting = 3;
    const uint32_t choice = below(20);
    if (choice < 3 && options_.branches && depth < kMostNesting) return branch(depth + 1);
    if (choice == 3 && options_.loops && depth + 1 < kMostNesting) return loop(depth + 1);
    if ((choice == 4 || choice == 5) && !functions_.empty()) return call();
    if (choice == 6 && options_.memory) return accessMemory();
    // The labels in exits_ lie further down, behind the body being written, so such a jump skips
    // code but cannot make a new loop.
    if (choice == 7 && options_.branches && !exits_.empty()) return jumpIf(oneOf(exits_));
    if (choice == 8 && options_.kills && oneIn(3))
        return line("KILL.G", {read(exactFloat(), true), "4.0"});
    if (choice == 9) {
        floatValue(1);  // that nobody reads
        return;
    }
    const bool isInteger = options_.integers && choice >= 16;
    // Floats are brought back under kVariableBound before they reach a variable. Whoever reads a
    // variable relies on that bound, also in later rounds of a loop.
    const Value value =
        isInteger ? intValue(below(3)) : bounded(floatValue(below(3)), kVariableBound);
    Value variable = !isInteger && options_.arrays && oneIn(5) ? Value{"array" + index(4)}
                                                               : oneOf(isInteger ? ints_ : floats_);
    variable.components = someComponents();
    assign(variable, value);
}

// test() writes the instructions that its operands need, so they land before the jump. The label
// goes first among the operands, as in "JMP.NE end, i5.x, 2".
void RandomLegacyWriter::jumpIf(const std::string& label) {
    auto [condition, operands] = test();
    operands.insert(operands.begin(), label);
    line("JMP" + condition, operands);
}

// The condition jumps over the first block, which therefore runs when the test fails. Now and then
// a second test leads to the same label, so that the label has two jumps to it.
void RandomLegacyWriter::branch(uint32_t depth) {
    const std::string otherwise = newLabel(), end = newLabel();
    jumpIf(otherwise);
    if (oneIn(5)) jumpIf(otherwise);
    block(1 + below(6), depth);
    // Without an else, both labels stand side by side and nothing jumps to the second.
    const bool hasElse = oneIn(2);
    if (hasElse) line("JMP", {end});
    code_ += otherwise + ":\n";
    if (hasElse) block(1 + below(6), depth);
    code_ += end + ":\n";
}

// The test stands at the top, at the bottom, or at the bottom and is jumped to first.
void RandomLegacyWriter::loop(uint32_t depth) {
    const char format = options_.integers ? 'i' : 't';
    const std::string point = options_.integers ? "" : ".0";
    const std::string top = newLabel(), next = newLabel(), test = newLabel(), end = newLabel();
    // Either a constant from 1 to 3 or, by the mask 3, a value from 0 to 3. It is taken once
    // before the loop into a temp that no statement writes, so the body cannot move its own limit.
    const std::string rounds =
        options_.integers && oneIn(2)
            ? written(emit("AND_BITWISE", 'i', {read(intLeaf(), true), "3"}, 0, 0x1))
            : std::to_string(1 + below(3)) + point;
    Value counter = emit("MOV", format, {"0" + point}, 4, 0x1);
    counter.isExact = true;
    // Forms 0 and 2 test before the first round, form 1 only after it. With 0 rounds the body runs
    // once in form 1 and not at all in the others; with 2 it runs twice in all three.
    const uint32_t form = below(3);
    if (form == 2) line("JMP", {test});
    code_ += top + ":\n";
    if (form == 0) line("JMP.GE", {end, written(counter), rounds});

    std::vector<Value>& inputs = options_.integers ? intInputs_ : floatInputs_;
    // The counter joins the inputs, which are read but not assigned. Among the variables, a body
    // could set it back and the loop might not end.
    inputs.push_back(counter);
    // Inside the body these two serve as continue and break. They are taken off again before the
    // labels are written, since a jump from below would lead backwards.
    exits_.insert(exits_.end(), {next, end});
    block(2 + below(8), depth);
    exits_.resize(exits_.size() - 2);
    inputs.pop_back();

    code_ += next + ":\n";
    // Continue lands here, so the counter grows on that path too. Form 2 enters at the label
    // behind this step and first tests 0. The sum goes through a new temp to keep the target out
    // of its own sources.
    line("MOV",
         {written(counter), written(emit("ADD", format, {written(counter), "1" + point}, 0, 0x1))});
    code_ += test + ":\n";
    if (form == 0)
        line("JMP", {top});
    else
        line("JMP.L", {top, written(counter), rounds});
    code_ += end + ":\n";
}

// The argument's value is worked out before the first move, so nothing but moves stands between it
// and the call. The callee may overwrite its parameters, hence they are set for each call. The
// inout one is copied whole, both ways, and keeps the variable's bound.
void RandomLegacyWriter::call() {
    const Function callee = oneOf(functions_);
    const Value in = bounded(floatValue(below(2)), kVariableBound);
    const Value both = oneOf(floats_);
    line("MOV", {callee.in.name, read(in)});
    if (options_.integers) line("MOV", {written(callee.count), oneIn(2) ? "2" : read(intLeaf())});
    line("MOV", {callee.both.name, both.name});
    line("CALL", {callee.name});
    line("MOV", {both.name, callee.both.name});
    Value variable = oneOf(floats_);
    variable.components = someComponents();
    line("MOV", {written(variable), read(callee.result)});
}

void RandomLegacyWriter::accessMemory() {
    const Value value =
        emit("MOV", 'i', {read(intValue(1))}, 0, oneOf<uint32_t>({0x1, 0x3, 0x7, 0xf}));
    // The offset is at most 60, so even a full int4 ends at byte 76 of a declared block of 128.
    const std::string offset = byteOffset();
    const std::string data = isKernel() ? data_ : copyOf("data") + ".x";
    if (options_.atomics && oneIn(2)) {
        // Atomics work on one 32-bit word, so the address and the old value each take a single
        // component.
        const Value address = emit(oneIn(2) ? "LOAD" : "ADD", 'u', {data, offset}, 0, 0x1);
        const std::string opcode = oneOf(Names{"ATOMADD", "ATOMXCHG", "ATOMMIN", "ATOMMAX",
                                               "ATOMOR", "ATOMAND", "ATOMXOR", "ATOMCMPXCHG"});
        const Value old = emit(opcode, 'i', {written(address), read(value)}, 0, 0x1);
        Value variable = oneOf(ints_);
        variable.components = someComponents();
        return assign(variable, old);
    }
    if (oneIn(2)) return line("STORE", {written(value), data, offset});
    const Value address = emit("ADD", 'u', {data, offset}, 0, 0x1);
    line("STORE1", {written({"i0", value.components}), written(address), read(value)});
}

// It sees the global variables, and calls those that were written before it.
std::string RandomLegacyWriter::function(uint32_t instCount) {
    // Parameters and locals join these lists below; the copy brings back what was visible before.
    // tempCount_ is not reset, so no two functions share a temp by chance.
    const auto globals = std::pair(floats_, ints_);
    Function made = {"f" + std::to_string(functions_.size()), newTemp('t'), newTemp('i', 0x1),
                     newTemp('t'), newTemp('t')};
    made.in.bound = made.both.bound = made.result.bound = kVariableBound;
    // This overwrites code_, so the caller must have taken out what it held.
    code_ = "function " + made.name + "(in " + made.in.name +
            (options_.integers ? ", in " + written(made.count) : "") + ", inout " + made.both.name +
            ", out " + made.result.name + ") {\n";
    // The out parameter gets a value first, because a jump to the exit may skip all later writes
    // to it.
    line("MOV", {made.result.name, read(made.in)});
    // The result stands twice in the list to be drawn twice as often.
    floats_.insert(floats_.end(), {made.in, made.both, made.result, made.result});
    if (options_.integers) intInputs_.push_back(made.count);
    declareVariables(1);
    exits_ = {newLabel()};
    block(instCount, 1);
    if (options_.branches && oneIn(3)) {
        const std::string goOn = newLabel();
        jumpIf(goOn);
        line("RET");
        code_ += goOn + ":\n";
        statement(1);
    }
    code_ += exits_[0] + ":\n";
    line("RET");

    exits_.clear();
    if (options_.integers) intInputs_.pop_back();
    std::tie(floats_, ints_) = globals;
    // Only now can it be called, so a function calls neither itself nor a later one and there is
    // no recursion.
    functions_.push_back(made);
    return std::exchange(code_, "") + "}\n";
}

// Every variable counts towards the results.
void RandomLegacyWriter::handOut() {
    std::vector<Value> floats = floats_;
    for (uint32_t i = 0; options_.arrays && i < 4; ++i)
        floats.push_back({"array[" + std::to_string(i) + "]"});
    // The running sum is rotated by one component before each step, so values in different places
    // do not simply add up alike: for a, b and c the x of the result is a.z + b.y + c.x.
    const auto sum = [&](const std::vector<Value>& all, const Value& result) {
        Value total = all[0];
        for (size_t i = 1; i < all.size(); ++i)
            total = emit("ADD", result.name[0], {total.name + ".yzwx", all[i].name}, 0, 0xf);
        line("MOV", {result.name, total.name});
    };
    sum(floats, color_);
    if (options_.integers) sum(ints_, numbers_);
    if (storesResults()) {
        // Two int4 of 16 bytes each fill the 32 bytes of "results".
        line("STORE", {color_.name, results_, "0u"});
        line("STORE", {numbers_.name, results_, "16u"});
        return;
    }
    // Code may also read an output, and not only the temp that it stands for.
    if (options_.integers && options_.type == ztSHADER_TYPE_FRAGMENT && oneIn(3))
        line("MOV", {color_.name, emit("MUL", 't', {"output(0).wxzy", "0.5"}, 0, 0xf).name});
    if (options_.branches && oneIn(3)) {
        jumpIf("end");
        line("MOV", {color_.name + ".w", read(oneOf(floats_))});
        code_ += "end:\n";
    }
}

std::string RandomLegacyWriter::shader() {
    const std::string head = declarations();
    // The id has three components, so its mask keeps w from being read.
    if (storesResults()) intInputs_.push_back(emit("MOV", 'i', {"#global_id.xyz"}, 0, 0x7));
    declareVariables(1 + below(2));
    for (uint32_t i = 0; options_.arrays && i < 4; ++i)
        line("MOV", {"array[" + std::to_string(i) + "]", read(oneOf(floatInputs_))});
    // Kept apart, as functions read these globals: in each layout below the setup runs before
    // main's first call.
    const std::string setUp = std::exchange(code_, "");

    const uint32_t functionCount = options_.calls ? below(4) : 0;
    // Main gets two shares and each function two thirds of one. With 80 instructions and 3
    // functions a share is 16, main gets 32 and each function 10; without functions main gets all
    // 80.
    const uint32_t share = options_.instCount / (functionCount + 2);
    std::string functions;
    for (uint32_t i = 0; i < functionCount; ++i) functions += function(share * 2 / 3);
    // Declared after the functions, so these variables belong to main alone.
    declareVariables(2);
    block(2 * share, 0);
    handOut();

    if (isKernel())
        return head + functions + "kernel compute(global data = " + data_ +
               ", global results = " + results_ + ") size" + groupSize(options_) + " {\n" + setUp +
               code_ + "    RET\n}\n";
    // Main first, main last, or main split around the functions. The split falls between setup and
    // body, where no label or loop is open.
    switch (below(3)) {
        case 0:
            return head + setUp + code_ + functions;
        case 1:
            return head + functions + setUp + code_;
        default:
            return head + setUp + functions + code_;
    }
}
