// The frame of a random shader: declarations, functions and control flow.
#include "bed/nur/random/code.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "nur/dump/text.h"

namespace {

// A loop or a call is written only if its own estimate stays within a tenth of this.
constexpr uint32_t kMaxSteps = 100'000;  // of a run
// Branches and loops count alike; at this depth only plain statements follow.
constexpr uint32_t kMaxDepth = 4;
constexpr uint32_t kSmall = 40;  // instructions; no room to fill arrays and the like first

}  // namespace

ShaderPtr makeRandomShader(uint32_t seed, const RandomShaderOptions& options) {
    return readShader(randomShaderText(seed, options));
}

std::string randomShaderText(uint32_t seed, const RandomShaderOptions& options) {
    return RandomCode(seed, options).text();
}

// The text is put together last, since writing the code still adds declarations. Functions are
// written before main so that main has something to call, and a function joins functions_ only
// when it is finished, which rules out recursion.
std::string RandomCode::text() {
    if (options_.instCount < kSmall) options_.arrays = options_.aggregates = false;
    declareInterface();
    declareExtras();
    const bool hasFunctions = options_.calls && options_.instCount >= kSmall;
    const uint32_t functionCount = hasFunctions ? 1 + below(3) : 0;
    for (uint32_t i = 0; i < functionCount; ++i) writeFunction();
    writeMain();
    std::string head = std::string(options_.isKernel ? "CL:" : "VK:") +
                       tzc::shaderKindName(options_.stage) + "\nlevel " +
                       std::to_string(options_.level) + "\n";
    if (isCompute()) head += options_.workGroup ? "group_size 2 2 1\n" : "group_size 1 1 1\n";
    // The heads of functions come first, so that it is known which registers parameters get.
    return head + functionText_ + declarations_ + code_;
}

// Labels and jumps count as instructions too. weight_ estimates how often the current place runs,
// so cost_ grows by the steps and not by the lines.
void RandomCode::emit(const std::string& line) {
    code_ += "    " + line + "\n";
    ++instCount_;
    cost_ += weight_;
    isBlockClosed_ = false;
}

std::string RandomCode::declareResult(const std::string& type) {
    const std::string name = "t" + std::to_string(lastResult_++);
    // The number has already moved on here: t0, t1 and t2 become globals and t3 a local, unless t3
    // is an index at the high level. Locals gather in locals_ and are put at the head of the
    // function being written.
    const std::string precision = precisionFor(type);
    // At the high level an index lies outside of functions.
    if (lastResult_ % 4 || (isHigh() && (type == "int" || type == "uint"))) {
        declarations_ += type + " global " + precision + name + ";\n";
    } else {
        locals_ += "    " + type + " " + precision + name + ";\n";
    }
    return name;
}

std::string RandomCode::precisionFor(std::string_view type) {
    const bool isFloat = type.starts_with("float") || type.starts_with("vec");
    // Only types of floats can get the prefix, and half of them do.
    return options_.precisions && isFloat && chance(50) ? "mp " : "";
}

// Both tables follow the order of Kind. An Int of size 1 gives "int", one of size 3 gives "ivec3".
std::string RandomCode::typeName(Kind kind, uint32_t size) {
    constexpr const char* kScalars[] = {"float", "int", "uint"};
    constexpr const char* kVectors[] = {"vec", "ivec", "uvec"};
    const auto index = static_cast<size_t>(kind);
    return size == 1 ? kScalars[index] : kVectors[index] + std::to_string(size);
}

// ---------------------------------------------------------------- declarations

void RandomCode::declareInterface() {
    // A compute shader has no inputs and outputs with locations, so it reads uniforms instead and
    // stores its results in a buffer.
    if (isCompute()) {
        declarations_ += R"(vec4 uniform fin;
ivec4 uniform iin;
uvec3 in gl_GlobalInvocationID;
struct Results { uvec4[128] slots; }
struct Results buffer layout(std430 set=0 binding=2) results;
)";
        // Below the high level STORE takes the address of the buffer from this symbol instead of
        // naming the buffer.
        if (!isHigh()) declarations_ += "uvec2 storage block_addr results_BaseAddr;\n";
    } else {
        declarations_ += "vec4 in layout(location=0) " + precisionFor("vec4") +
                         "fin;\nivec4 in layout(location=1)";
        // Integers cannot be interpolated, so a fragment shader has to take them flat.
        declarations_ += options_.stage == NUR_SHADER_FRAGMENT ? " flat iin;\n" : " iin;\n";
    }
    // One sum for each kind collects results that would otherwise go unread, so that a wrong value
    // shows in the outputs.
    for (const Kind kind : {Kind::Float, Kind::Int, Kind::Uint}) {
        declarations_ += typeName(kind, 4) + " global " + sumName(kind) + ";\n";
    }
    declarations_ += R"(vec4 uniform fu;
ivec4 uniform iu;
uvec2 uniform uu = uvec2(5u, 12u);
)";
    // The two floats must stay in front, because initialize() picks one of the first two entries
    // whenever it wants a float input. The entries that cannot be written also come before all
    // variables, which writeMain() relies on.
    globals_ = {{"fin", Kind::Float, 4, false, 5, true},
                {"fu", Kind::Float, 4, false, 5, true},
                {"iin", Kind::Int, 4},
                {"iu", Kind::Int, 4},
                {"uu", Kind::Uint, 2}};
    if (isCompute()) globals_.push_back({"gl_GlobalInvocationID", Kind::Uint, 3});
    // One set of variables for every 20 instructions, at least one and at most five: 45
    // instructions give two, 100 or more give five.
    const uint32_t count = std::clamp(options_.instCount / 20, 1u, 5u);
    for (uint32_t i = 0; i < count; ++i) {
        const std::string number = std::to_string(i);
        if (options_.floats) addVariable(Kind::Float, 1 + below(4), "f" + number);
        addVariable(Kind::Int, 1 + below(4), "i" + number);
        if (chance(50)) addVariable(Kind::Uint, 1 + below(4), "u" + number);
    }
    // Outputs are written all over the code, and read back.
    for (uint32_t i = 0; i < 2 && options_.instCount >= kSmall; ++i) {
        const Kind kind = options_.floats && i == 0 ? Kind::Float : Kind::Int;
        const uint32_t size = 1 + below(4);
        globals_.push_back({declareOutput(kind, size), kind, size, true, kLimit});
    }
    if (options_.arrays) {
        declarations_ += "vec4[4] global " + precisionFor("vec4") + "fa;\nivec2[8] global ia;\n";
    }
    if (options_.memory) {
        // Each kind of value has a place of its own: 64 bytes of floats, then 64 of integers.
        declarations_ += R"(struct Data {
    vec4[4] f;
    ivec4[4] i;
}
struct Data buffer layout(std430 set=0 binding=0) data;
struct Data uniform layout(std140 set=0 binding=1) given;
)";
        if (!isHigh()) {
            declarations_ +=
                "uvec2 storage block_addr data_BaseAddr;\n"
                "uint uniform block_addr given_BaseAddr;\n";
        }
    }
    if (options_.aggregates && isHigh() && options_.floats) {
        declarations_ += R"(struct Pair {
    vec4 first;
    float[3] second;
    ivec2 third;
}
struct Pair global pair;
struct Pair global otherPair;
mat3 global matrix;
mat3 global otherMatrix;
)";
    }
}

std::string RandomCode::declareOutput(Kind kind, uint32_t size) {
    // The count of outputs so far is the name, the location and later the place in the buffer, so
    // each output has to be added to outputs_ before the next is declared.
    const std::string number = std::to_string(outputs_.size());
    // The outputs of a compute shader are plain globals, which writeOutputs() stores at the end.
    const bool isFlat = kind != Kind::Float && options_.stage == NUR_SHADER_VERTEX;
    const std::string role = isCompute() ? " global" : " out layout(location=" + number + ")";
    declarations_ += typeName(kind, size) + role + (isFlat ? " flat " : " ") +
                     precisionFor(typeName(kind, size)) + "out" + number + ";\n";
    outputs_.push_back({"out" + number, kind, size});
    return outputs_.back().name;
}

void RandomCode::addVariable(Kind kind, uint32_t size, const std::string& name) {
    const std::string type = typeName(kind, size);
    declarations_ += type + " global " + precisionFor(type) + name + ";\n";
    globals_.push_back({name, kind, size, true, kLimit});
}

// ---------------------------------------------------------------- functions

// The first assignment; from then on the variable can be read.
void RandomCode::initialize(Value variable) {
    // One bit for each channel: size 3 gives 0b111.
    const uint32_t enable = (1u << variable.size) - 1;
    const bool isFloat = variable.kind == Kind::Float;
    const std::string from = chance(50) ? constant(variable.kind, enable)
                             : isFloat  ? read(globals_[below(2)], enable)
                                        : readInteger(variable.kind, enable);
    emit("MOV " + variable.name + ", " + from);
    // The variable is a copy, so the narrower bound reaches only the entry in values_. globals_
    // keeps its wide one for the functions, which cannot know what was assigned before a call.
    variable.bound = 5;
    // An element such as fa[2] is assigned but does not become a value of its own. Only whole
    // variables go on to values_ and are marked as unread.
    const bool isWhole = variable.name.find('[') == std::string::npos;
    if (!isWhole) return;
    values_.push_back(variable);
    unread_[variable.name] = enable;
}

void RandomCode::writeFunction() {
    Function function = {"part" + std::to_string(functions_.size()), {}, 0};
    // A function may read every global at once, since main assigns all of them before its first
    // call.
    values_ = globals_;
    std::string head = "function @" + function.name + "(void)(";
    constexpr struct {
        char letter;
        const char* word;
    } kRoles[] = {{'i', "inparm"}, {'i', "inparm"}, {'b', "ioparm"}, {'o', "outparm"}};
    // One to four parameters. The role of an input stands twice in the table, so it is drawn half
    // of the time.
    for (uint32_t count = 1 + below(4), i = 0; i < count; ++i) {
        const auto& role = pick(kRoles);
        const Kind kind = options_.floats && chance(50) ? Kind::Float : Kind::Int;
        const Value value = {"p" + std::to_string(i), kind, 1 + below(4), true, kLimit};
        // Registers are numbered on through all functions, so no two parameters share one.
        function.parameters.push_back({value, role.letter, lastRegister_++});
        if (i) head += ", ";
        const std::string type = typeName(kind, value.size);
        head += type + " " + role.word + " " + precisionFor(type) + value.name;
        if (!isHigh()) head += " ==> temp(" + std::to_string(lastRegister_ - 1) + ")";
        // An output parameter holds nothing yet. It joins the values when initialize() has
        // assigned it below.
        if (role.letter != 'o') values_.push_back(value);
    }

    code_.clear();
    cost_ = 0;
    label_ = newLabel();
    // Added directly and not by emit(), so this label counts neither as an instruction nor as a
    // step.
    if (isHigh()) code_ += "    LABEL " + label_ + ":\n";
    for (const Parameter& parameter : function.parameters) {
        if (parameter.role == 'o') initialize(parameter.value);
    }
    const std::string end = newLabel();
    // An early way out leads to the label in front of RET, so the function has a single return.
    exits_ = {end};
    // An eighth of the wanted size, between 5 and 60: a shader of 200 instructions gets functions
    // of about 25.
    writeStatements(std::clamp(options_.instCount / 8, 5u, 60u));
    useResults(0);
    placeLabel(end);
    emit("RET");
    // cost_ began at zero for this function, and calls inside it have added the cost of what they
    // call. writeCall() weighs later calls by this number.
    function.cost = cost_;
    // The locals are moved out, so that the next function begins without any.
    functionText_ += head + ") {\n" + std::exchange(locals_, "") + code_ + "}\n";
    functions_.push_back(function);
}

void RandomCode::writeMain() {
    code_.clear();
    cost_ = 0;
    // Starts out empty, so that a variable can be read only once it has been assigned. The inputs
    // come first in globals_ and are there for the first assignments to read from.
    values_.clear();
    label_ = newLabel();
    if (isHigh()) code_ += "    LABEL " + label_ + ":\n";
    if (options_.workGroup) startWorkGroup();
    // Far from zero, so that the tolerance stays in proportion to what is added.
    if (options_.floats) emit("MOV " + sumName(Kind::Float) + ", 100.0");
    // The sums need a value before the first call, as the functions add to them too.
    emit("MOV " + sumName(Kind::Int) + ", 0");
    emit("MOV " + sumName(Kind::Uint) + ", 0u");
    for (const Value& value : globals_) {
        if (value.isWritable) {
            initialize(value);
        } else {
            values_.push_back(value);
        }
    }
    for (uint32_t i = 0; i < 8 && options_.arrays; ++i) {
        const std::string index = "[" + std::to_string(i) + "]";
        // fa has four elements and ia eight.
        if (i < 4 && options_.floats) initialize({"fa" + index, Kind::Float, 4, true, kLimit});
        initialize({"ia" + index, Kind::Int, 2, true});
    }
    if (options_.aggregates && isHigh() && options_.floats) {
        // The parts of the struct are numbered straight through: 0 is the vector, 1 to 3 are the
        // floats of the array, and 4 is the integer vector. The type in front belongs to the
        // operand.
        initialize({"vec4 pair[0]", Kind::Float, 4, true});
        for (uint32_t i = 1; i < 4; ++i) {
            initialize({"float pair[" + std::to_string(i) + "]", Kind::Float, 1, true});
            emit("MOV matrix[" + std::to_string(i - 1) + "], vec3(0.5, 0.25, -1.0)");
        }
        initialize({"ivec2 pair[4]", Kind::Int, 2, true});
        // Copied as a whole, so all parts must have been assigned by now.
        emit("MOV otherPair, pair");
        emit("MOV otherMatrix, matrix");
    }
    // Main has no early way out, and only loops add exits to this list.
    exits_.clear();
    // The functions and the assignments above count towards the wanted size. With 200 wanted and
    // 90 written, 110 remain; if nothing remains, one statement is still written.
    writeStatements(options_.instCount > instCount_ ? options_.instCount - instCount_ : 1);

    useResults(0);
    writeOutputs();
    emit("RET");
    code_ = "function @main(void)() {\n" + locals_ + code_ + "}\n";
}

void RandomCode::writeOutputs() {
    constexpr size_t kVariableOutputs = 5;  // with the sums as many as there are render targets
    // Nothing in this loop may add to values_, which would spoil the iteration.
    for (const Value& value : values_) {
        if (!value.isWritable || value.name.starts_with("out")) continue;
        // The first variables get outputs of their own until there are five, and the others go
        // into the sum of their kind. With two outputs declared at the start, three more variables
        // fit.
        if (outputs_.size() < kVariableOutputs) {
            emit("MOV " + declareOutput(value.kind, value.size) + ", " + value.name);
        } else {
            addToSum(value, 0xf);
        }
    }
    for (uint32_t i = 0; i < 8 && options_.arrays; ++i) {
        const std::string index = "[" + std::to_string(i) + "]";
        if (i < 4 && options_.floats) addToSum({"fa" + index, Kind::Float, 4}, 0xf);
        addToSum({"ia" + index, Kind::Int, 2}, 0xf);
    }
    if (options_.aggregates && isHigh() && options_.floats) {
        const std::string index = "[" + std::to_string(below(3)) + "]";
        addToSum({"pair[0]", Kind::Float, 4}, 0xf);
        addToSum({"otherPair[" + std::to_string(1 + below(3)) + "]", Kind::Float, 1}, 0xf);
        addToSum({(chance(50) ? "matrix" : "otherMatrix") + index, Kind::Float, 3}, 0xf);
    }
    // The sums may be given out only now, when everything has been added to them.
    for (const Kind kind : {Kind::Int, Kind::Uint}) {
        emit("MOV " + declareOutput(kind, 4) + ", " + sumName(kind));
    }
    // A sum that has come back to zero still has the rounding errors of its way.
    const auto giveFloats = [&](const std::string& output) {
        emit(options_.floats ? "ADD " + output + ", " + sumName(Kind::Float) + ".abs, 20.0"
                             : "MOV " + output + ", 1.0");
    };
    if (options_.stage == NUR_SHADER_VERTEX) {
        declarations_ += "vec4 out gl_Position;\n";
        giveFloats("gl_Position");
    } else if (options_.floats) {
        giveFloats(declareOutput(Kind::Float, 4));
    }
    for (size_t i = 0; i < outputs_.size() && isCompute(); ++i) {
        // Each output takes a slot of 16 bytes. In a work group, eight such slots make the 128
        // bytes of an invocation, and four invocations the 512 of a group: output 2 of invocation
        // 3 in group 1 goes to 32 + 384 + 512 = 928.
        std::string offset = std::to_string(16 * i) + "u";
        if (options_.workGroup) {
            const std::string own = newTarget(Kind::Uint, 1).name;
            emit("MAD " + own + ", invocation, 128u, " + offset);
            emit("MAD " + own + ", groupPlace, 512u, " + own);
            offset = own;
        }
        emit("STORE " + print(newTarget(outputs_[i].kind, outputs_[i].size)) + ", " +
             (isHigh() ? "results, " : "uvec2 results_BaseAddr.xxxx, ") + offset + ", " +
             outputs_[i].name);
    }
}

// ---------------------------------------------------------------- control flow

// At the high level blocks begin with a label and end with a jump.
void RandomCode::jump(const std::string& label) {
    emit("JMP " + label);
    // Has to come after emit(), which marks the block as open again.
    isBlockClosed_ = true;
}

void RandomCode::placeLabel(const std::string& label) {
    // A block that is still open gets an explicit jump to the label that follows, since at the
    // high level control may not simply fall into the next block.
    if (isHigh() && !isBlockClosed_) jump(label);
    emit("LABEL " + label + ":");
    // The name of the current block, which the phis need for the ways that lead to them.
    label_ = label;
}

void RandomCode::jumpIf(const std::string& label) {
    const bool isWide = chance(15);
    const Condition test = condition(isWide ? 0xf : 0x1, false);
    // JMPC.ne asks for one channel that differs, the machine's branch for all of them.
    const bool takesAny = isWide && (chance(50) || test.code == ".ne");
    // Plain statements come first for a while, so that branches do not crowd.
    nextBranch_ += options_.instsPerBranch;
    emit((takesAny ? "JMP_ANY" : "JMPC") + test.code + " " + label + ", " + test.operands);
    // The conditional jump ends its block, so what follows needs a label. placeLabel() also writes
    // the jump for the case that the condition fails.
    if (isHigh()) placeLabel(newLabel());
}

// Where ways meet that were not followed, a variable can be anything that is allowed.
void RandomCode::forgetBounds() {
    for (Value& value : values_) {
        if (value.isWritable) value.bound = kLimit;
    }
}

void RandomCode::addToSum(const Value& value, uint32_t channels) {
    // Callers may pass 0xf for any size; channels that the value does not have fall away here.
    channels &= (1u << value.size) - 1;
    if (!channels) return;
    std::string swizzle = ".";
    for (uint32_t channel = 0; channel < 4; ++channel) {
        const uint32_t rest = channels >> channel;
        // A channel that is not wanted repeats the next wanted one, or the last if none follows.
        // For x and z, 0b0101, this gives .xzzz.
        swizzle += "xyzw"[rest ? channel + std::countr_zero(rest) : std::bit_width(channels) - 1];
    }
    const std::string sum = sumName(value.kind);
    const std::string type = typeName(value.kind, std::popcount(channels)) + " ";
    emit("ADD " + print({sum, value.kind, channels, kNew}) + ", " + type + sum + swizzle + ", " +
         type + value.name + swizzle);
    // These channels are used now, and keep() will not add them again.
    unread_[value.name] &= ~channels;
}

void RandomCode::keep(const Value& value, uint32_t channels) {
    // Now and then a result is left unused, which leaves dead code for the passes to find.
    if (!chance(5)) addToSum(value, channels & unread_[value.name]);
}

// Takes the results from index `scope` on. It has to run before values_ is cut back to that size,
// or they could no longer be reached. Variables are left out, because they live on until
// writeOutputs().
void RandomCode::useResults(size_t scope) {
    for (size_t i = scope; i < values_.size(); ++i) {
        if (!values_[i].isWritable) keep(values_[i]);
    }
}

void RandomCode::writeStatements(uint32_t count) {
    const uint32_t end = instCount_ + count;
    while (instCount_ < end) {
        const uint32_t left = end - instCount_;
        // Fewer than three instructions are too little for a branch or a loop with something in
        // it.
        if (instCount_ < nextBranch_ || left < 3 || depth_ == kMaxDepth) {
            writeStatement();
            continue;
        }
        const uint32_t size = std::min(left, 3 + below(3 * options_.instsPerBranch));
        // A choice that is not possible falls through to the next that is: 1 without any functions
        // becomes a loop, and if loops are off or too costly, perhaps a jump or a branch.
        const uint32_t choice = below(10);
        if (choice < 2 && !functions_.empty()) {
            writeCall();
        } else if (choice < 5 && options_.loops && weight_ * size * 5 < kMaxSteps / 10) {
            writeLoop(size);
        } else if (choice < 6 && !exits_.empty() && options_.branches) {
            // To the end of a loop, to its next round, or out of the function.
            jumpIf(chance(50) ? exits_.back() : pick(exits_));
        } else if (choice < 7 && options_.kills && options_.stage == NUR_SHADER_FRAGMENT) {
            const std::string over = newLabel();
            jumpIf(over);
            emit("KILL");
            placeLabel(over);
            options_.kills = false;  // one is enough: most runs should come to the end
        } else if (options_.branches) {
            writeBranch(size);
        } else {
            writeStatement();
            // Without this the choice would be drawn again at every further statement.
            nextBranch_ += options_.instsPerBranch;
        }
    }
}

void RandomCode::writeBranch(uint32_t count) {
    const std::string other = newLabel(), end = newLabel();
    // Taken before jumpIf(), which opens a new block at the high level. Without an else, the block
    // with the test is itself one of the two that lead to the end.
    const std::string first = label_;
    jumpIf(other);
    const size_t scope = values_.size();
    const std::vector<Value> before = values_;
    ++depth_;
    const bool hasElse = chance(50);
    writeStatements(hasElse ? count / 2 + 1 : count);
    // Results of one way are unknown behind the place where both meet, so they go into the sums
    // while they can still be read.
    useResults(scope);
    const std::vector<Value> left = values_;
    // Inner branches may have opened further blocks, so the way ends in another block than it
    // began in.
    const std::string leftLabel = label_;
    std::string rightLabel = first;
    // The other way starts from what was known in front of the branch, without the results and
    // bounds of the first.
    values_ = before;
    if (hasElse) {
        jump(end);
        placeLabel(other);
        writeStatements(count / 2 + 1);
        useResults(scope);
        rightLabel = label_;
    }
    const std::vector<Value> right = values_;
    placeLabel(hasElse ? end : other);
    --depth_;
    values_.resize(scope, Value{});
    for (size_t i = 0; i < scope; ++i) {
        // Either way may have been taken, so the wider bound holds: 40 on the left and 5 on the
        // right give 40.
        values_[i].bound = std::max(left[i].bound, right[i].bound);
    }
    // Directly behind the label, since phis have to stand at the beginning of their block. They
    // alone may still use values that only one of the ways has.
    if (options_.phis && isHigh()) writePhis(left, leftLabel, right, rightLabel);
}

// Values of the two ways that meet here.
void RandomCode::writePhis(const std::vector<Value>& left, const std::string& leftLabel,
                           const std::vector<Value>& right, const std::string& rightLabel) {
    // Up to three phis are tried, and a pair of different kinds is dropped. The results are added
    // to values_ after the last phi, for the code that follows.
    std::vector<Value> results;
    for (uint32_t count = below(4); count; --count) {
        const Value& a = pick(left);
        const Value& b = pick(right);
        if (a.kind != b.kind) continue;
        const uint32_t size = std::min(a.size, b.size);
        const uint32_t enable = (1u << size) - 1;
        const std::string name = declareResult(typeName(a.kind, size));
        emit("SPV_PHI " + name + ", {[" + read(a, enable, false) + ", " + leftLabel + "], [" +
             read(b, enable, false) + ", " + rightLabel + "]}");
        // The result may be either value, so it has the wider bound and is exact only if both are.
        results.push_back(
            {name, a.kind, size, false, std::max(a.bound, b.bound), a.isExact && b.isExact});
    }
    for (const Value& result : results) {
        values_.push_back(result);
        unread_[result.name] = 0xf;
    }
}

// Counts up or down; tests before or after the body.
void RandomCode::writeLoop(uint32_t count) {
    nextBranch_ += options_.instsPerBranch;
    const uint32_t trips = 1 + below(4);
    const bool isPhi = options_.phis && isHigh();
    const bool testsFirst = isPhi || chance(60);
    const bool isDown = chance(30);
    const std::string head = newLabel(), next = newLabel(), end = newLabel();
    const std::string counter = declareResult("int");
    // Three trips up count 0, 1, 2 and stop at 3; three trips down count 3, 2, 1 and stop at 0. A
    // test behind the body sees the counter already stepped, which gives the same number of
    // rounds.
    const std::string start = std::to_string(isDown ? trips : 0);
    const std::string limit = std::to_string(isDown ? 0 : trips);
    const std::string step = isDown ? "-1" : "1";
    const std::string before = label_;
    std::string following = counter;
    std::string carried, carriedNext;
    if (isPhi) {
        // A phi needs a new name for the stepped counter, whereas otherwise the step writes to the
        // counter itself.
        following = declareResult("int");
        carried = declareResult("int");
        carriedNext = declareResult("int");
        const std::string first = std::to_string(below(20));
        placeLabel(head);
        // Names values that are only computed in block `next`. That block therefore has to be the
        // one that jumps back to the head, with no label in between.
        emit("SPV_PHI " + counter + ", {[" + start + ", " + before + "], [" + following + ", " +
             next + "]}");
        emit("SPV_PHI " + carried + ", {[" + first + ", " + before + "], [" + carriedNext + ", " +
             next + "]}");
        values_.push_back({carried, Kind::Int, 1});
    } else {
        emit("MOV " + counter + ", " + start);
        placeLabel(head);
    }
    // Values from earlier rounds arrive at the head as well, so the bounds from in front of the
    // loop no longer hold.
    forgetBounds();
    const size_t scope = values_.size();
    // Added as a value that can be read but not written, or the body could change it and the loop
    // might never end. It comes after `scope` was taken and is dropped behind the loop, unlike the
    // carried value.
    values_.push_back({counter, Kind::Int, 1});
    if (testsFirst) {
        emit(std::string("JMPC.") + (isDown ? "le " : "ge ") + end + ", " + counter + ", " + limit);
        if (isHigh()) placeLabel(newLabel());
    }

    const uint32_t outerWeight = weight_;
    // One more than the trips, because the test at the head runs once more than the body.
    weight_ *= trips + 1;
    ++depth_;
    exits_.push_back(end);
    // An early jump to the next round goes to the step and not to the head; otherwise the counter
    // would stand still. As the last entry it is also the exit chosen most often.
    exits_.push_back(next);
    writeStatements(count);
    useResults(scope);
    exits_.resize(exits_.size() - 2);
    --depth_;
    values_.resize(scope, Value{});

    placeLabel(next);
    if (isPhi) emit("ADD " + carriedNext + ", " + carried + ", " + counter);
    emit("ADD " + following + ", " + counter + ", " + step);
    if (!testsFirst) {
        emit(std::string("JMPC.") + (isDown ? "gt " : "lt ") + head + ", " + counter + ", " +
             limit);
    }
    if (testsFirst) jump(head);
    // What follows the end label runs as often as the code in front of the loop.
    weight_ = outerWeight;
    placeLabel(end);
    forgetBounds();
}

void RandomCode::writeCall() {
    const Function& function = pick(functions_);
    // A call that is too costly here becomes a plain statement: at weight 25 a function of cost
    // 500 would add 12500 steps. The product is taken in 64 bits so that it cannot overflow.
    if (uint64_t{weight_} * function.cost > kMaxSteps / 10) return writeStatement();
    std::vector<std::string> args, targets;
    std::vector<size_t> taken;
    for (const Parameter& parameter : function.parameters) {
        const Value& inside = parameter.value;
        const uint32_t enable = (1u << inside.size) - 1;
        double bound;
        if (parameter.role == 'i') {
            args.push_back(inside.kind == Kind::Float ? readFloat(enable, kLimit, &bound)
                                                      : readInteger(inside.kind, enable));
            // An empty target marks an input, from which nothing is copied back.
            targets.emplace_back();
            continue;
        }
        // No two results may go to one variable: nobody says which comes last.
        size_t found = kNew;
        for (size_t i = 0; i < values_.size(); ++i) {
            const Value& value = values_[i];
            const bool fits =
                value.isWritable && value.kind == inside.kind && value.size == inside.size;
            // The last variable that fits wins, as later ones overwrite the choice.
            if (fits && std::ranges::count(taken, i) == 0) found = i;
        }
        std::string name;
        if (found != kNew) {
            taken.push_back(found);
            name = values_[found].name;
        } else {
            const Target target = newTarget(inside.kind, inside.size);
            // No variable is left for this parameter, so a new one is made and gets a value first,
            // since the function may read it.
            emit("MOV " + print(target) + ", " + constant(inside.kind, enable));
            finish(target, kLimit);
            name = target.name;
        }
        args.push_back(name);
        targets.push_back(name);
    }
    if (isHigh()) {
        std::string list;
        for (const std::string& arg : args) list += (list.empty() ? "" : ", ") + arg;
        emit("PARM @" + function.name + ", [" + list + "]");
        emit("CALL @" + function.name);
    } else {
        const auto place = [&](size_t i) {
            const Parameter& parameter = function.parameters[i];
            return typeName(parameter.value.kind, parameter.value.size) + " temp(" +
                   std::to_string(parameter.reg) + ")";
        };
        for (size_t i = 0; i < args.size(); ++i) {
            // Below the high level arguments travel in the registers of the parameters: copied in
            // before the call, except for pure outputs, and copied back behind it wherever there
            // is a target.
            if (function.parameters[i].role != 'o') emit("MOV " + place(i) + ", " + args[i]);
        }
        emit("CALL @" + function.name);
        for (size_t i = 0; i < args.size(); ++i) {
            if (!targets[i].empty()) emit("MOV " + targets[i] + ", " + place(i));
        }
    }
    // emit() has counted the call itself only, so the steps inside the function are added here.
    cost_ += weight_ * function.cost;
    // The function may have written to any global variable.
    forgetBounds();
}
