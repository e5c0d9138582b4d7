// Instructions, labels, functions and kernels in text.
#include <algorithm>

#include "bed/legacy/text/reader.h"
#include "legacy/shader/code/builder.h"
#include "legacy/shader/temps.h"

using namespace tzc;
using sl::Source;

namespace {

// The position of a word is the number that goes into the target's condition, so the order must
// follow the library's enumeration: GE stands at 6 and becomes 6. The empty word at 0 keeps the
// place of "no condition", which numberOf() also gives for an unknown word.
const std::vector<std::string> kConditions = {"",    "NE", "LE",     "L",      "EQ",    "G",   "GE",
                                              "AND", "OR", "XOR",    "NZ",     "Z",     "GEZ", "GZ",
                                              "LEZ", "LZ", "ALLMSB", "ANYMSB", "SELMSB"};
// Ordered by number like the conditions: RTZ is 1 and RTN is 4.
const std::vector<std::string> kRoundings = {"", "RTZ", "RTNE", "RTP", "RTN"};

// 0 for a word that is not there.
uint32_t numberOf(const std::vector<std::string>& names, const std::string& word) {
    // A missing word is found at the end, where the distance equals the size, and the remainder
    // turns that into 0. With the five roundings RTNE gives 2 % 5 = 2 and an unknown word 5 % 5 =
    // 0.
    return (std::ranges::find(names, word) - names.begin()) % names.size();
}

}  // namespace

// Stops in front of a '}' without taking it, so that the caller can tell the end of its body from
// a surplus brace. The owner is the routine whose body is being read, or null outside of one;
// instruction() notes it as the user of the temps.
void LegacyReader::statements(ztFUNCTION* owner) {
    while (!in_.atEnd() && in_.peek() != '}') {
        if (declaration()) continue;
        // Routines do not nest: inside a body these two words get no special treatment and are
        // read as a label or an opcode.
        if (!owner && in_.accept("function")) {
            function();
        } else if (!owner && in_.accept("kernel")) {
            kernel();
        } else if (in_.atNumber()) {  // as the dump counts
            // The number is dropped without comparing it to the real position, and the next round
            // of the loop reads the instruction behind it.
            in_.number();
            in_.expect(":");
        } else {
            // A label and an opcode both begin with a word, and what follows decides. Without a
            // colon the reader goes back, since instruction() reads its opcode itself.
            const size_t start = in_.position();
            const std::string word = in_.word();
            if (in_.acceptHere(":")) {
                require(ztSHADER_AddLabel(shader_.get(), labelNamed(word)));
                continue;
            }
            in_.moveTo(start);
            instruction(owner);
        }
    }
}

uint32_t LegacyReader::labelNamed(const std::string& name) {
    // The first mention, be it a jump or the label itself, gives the number, and later ones get
    // the same, so jumps forward need no second pass. Numbers begin at 1: the size is taken before
    // the name is inserted. read() checks at the end that the names were also defined.
    return labels_.emplace(name, labels_.size() + 1).first->second;
}

void LegacyReader::function() {
    ztSHADER* shader = shader_.get();
    ztFUNCTION* function;
    require(ztSHADER_AddFunction(shader, in_.dottedName().c_str(), &function));
    for (in_.expect("("); !in_.accept(")"); in_.accept(",")) {
        const std::string way = in_.word();
        if (way != "in" && way != "out" && way != "inout") in_.fail("expected in, out or inout");
        const sl::Target temp = target();
        // An argument that lies within the registers of a variable is tied to that variable,
        // otherwise it gets -1. For a variable of 4 registers at temp 7, temp 9 has the distance 2
        // and matches, while temp 11 has the distance 4 and does not.
        const ztVARIABLE* variable = variablesOf(shader).find([&](const ztVARIABLE* candidate) {
            return temp.index - candidate->tempIndex < sl::registerCountOf(candidate);
        });
        require(ztFUNCTION_AddArgument(function, variable ? variable->index : -1, temp.index,
                                       temp.enable,
                                       way == "in"    ? ztARGUMENT_IN
                                       : way == "out" ? ztARGUMENT_OUT
                                                      : ztARGUMENT_INOUT,
                                       temp.precision, false));
    }
    const Qualities given = qualities();
    // This assignment replaces the flags, so it has to come before the extern flag is added below.
    function->flags = given.number("flags", 0);
    function->kind = given.number("kind", ztFUNCTION_KIND_NORMAL);
    if (in_.accept("{")) {
        // What build() appends between begin and end becomes the body. The function is passed on
        // as owner, which lets giveOutTemps() find the temps that it alone names.
        require(ztSHADER_BeginFunction(shader, function));
        statements(function);
        in_.expect("}");
        require(ztSHADER_EndFunction(shader, function));
    } else if (sl::isFromBuiltinLibrary(function)) {
        shader->flags |= ztSHADER_FLAG_NEEDS_BUILTINS;
    } else {
        // Both the function and the shader are marked, the shader so that it shows it still has
        // functions without code.
        function->flags |= ztFUNCTION_FLAG_EXTERN;
        shader->flags |= ztSHADER_FLAG_EXTERN_FUNCTIONS;
    }
}

// A kernel has two stretches of code: first the body, then the entry part, which loads the
// arguments from uniforms into temps and calls the body.
void LegacyReader::kernel() {
    ztSHADER* shader = shader_.get();
    ztKERNEL_FUNCTION* kernel;
    require(ztSHADER_AddKernelFunction(shader, in_.dottedName().c_str(), &kernel));
    std::vector<ztSL_INSTRUCTION> entry;
    for (in_.expect("("); !in_.accept(")"); in_.accept(",")) {
        const bool isLocal = in_.accept("local");
        const bool isPointer = isLocal || in_.accept("global");
        // A pointer is written without a type, so its declarator is made here as one uint; other
        // arguments have a full declaration.
        const Declarator what =
            isPointer ? Declarator{.type = ztTYPE_UINT, .name = in_.word()} : declarator();
        in_.expect("=");
        const sl::Target temp = target();
        ztUNIFORM* uniform;
        require(ztKERNEL_FUNCTION_AddUniformArgument(kernel, what.name.c_str(), what.type, 1,
                                                     &uniform));
        require(ztUNIFORM_SetFormat(
            uniform, isPointer ? uint32_t{ztSL_INT} : ztTYPE_GetFormat(what.type), isPointer));
        sl::setKind(uniform, isLocal ? ztUNIFORM_KIND_KERNEL_ARG_LOCAL : ztUNIFORM_KIND_KERNEL_ARG);
        uniform->precision = ztPRECISION_HIGH;
        require(ztKERNEL_FUNCTION_AddArgument(kernel, -1, temp.index, temp.enable, ztARGUMENT_IN));
        // The swizzle is derived from the written components, so that the move reads what fits the
        // enable of the temp.
        const uint32_t swizzle = ztSL_ConvertEnable2Swizzle(temp.enable);
        // The moves are only collected here. Instructions are appended in the order they are
        // built, and these belong behind the body, which has not been read yet.
        entry.push_back(sl::instruction(ztSL_MOV, temp, sl::read(uniform).swizzled(swizzle)));
    }
    const Qualities given = qualities();
    for (const auto& [word, type] : {std::pair{"size", ztKERNEL_REQUIRED_GROUP_SIZE},
                                     std::pair{"hint", ztKERNEL_GROUP_SIZE_HINT}})
        if (given.has(word))
            require(ztKERNEL_FUNCTION_AddKernelFunctionProperties(
                kernel, type, given.numbers.at(word).size(), given.numbers.at(word).data()));
    // Without a body there is no entry part either, and the collected moves are dropped.
    if (!in_.accept("{")) {
        kernel->function.flags |= ztFUNCTION_FLAG_EXTERN;
        shader->flags |= ztSHADER_FLAG_EXTERN_FUNCTIONS;
        return;
    }
    require(ztSHADER_BeginKernelFunction(shader, kernel));
    statements(&kernel->function);
    in_.expect("}");
    // This ends the body; what is built from here to the end of the kernel is the entry part.
    require(ztKERNEL_FUNCTION_SetCodeEnd(kernel));
    // build() does not note who uses a temp, unlike instruction(). The temps of these moves still
    // reach the kernel's range, because giveOutTemps() adds the arguments of a routine.
    for (const ztSL_INSTRUCTION& inst : entry) build(inst);
    // More of the entry part, such as setting up addresses.
    if (in_.accept("entry")) {
        in_.expect("{");
        statements(&kernel->function);
        in_.expect("}");
    }
    // The call comes last in the entry part, when the arguments and whatever `entry` sets up are
    // in their temps.
    require(
        ztSHADER_AddOpcodeConditional(shader, ztSL_CALL, ztSL_ALWAYS, kernel->function.label, 0));
    require(ztSHADER_EndKernelFunction(shader, kernel, given.number("shared", 0)));
}

void LegacyReader::instruction(ztFUNCTION* owner) {
    const std::string name = in_.word();
    uint32_t opcode = 0;
    while (opcode < ztSL_OPCODE_COUNT && name != sl::opcodeInfo(opcode).name) ++opcode;
    if (opcode == ztSL_OPCODE_COUNT) in_.fail("no opcode '" + name + "'");
    const sl::OpcodeInfo& info = sl::opcodeInfo(opcode);
    in_.acceptHere(",");

    // Modifiers stand before the target in the text and may come in any order, so they are kept
    // aside until the target has been read. A word that is neither SAT nor a rounding must be a
    // condition; 0 from numberOf() then means that it is unknown.
    sl::Target modifiers{};
    while (in_.acceptHere(".")) {
        const std::string word = in_.word();
        if (word == "SAT")
            modifiers.saturate = true;
        else if (numberOf(kRoundings, word))
            modifiers.rounding = numberOf(kRoundings, word);
        else if (!(modifiers.condition = numberOf(kConditions, word)))
            in_.fail("what is '." + word + "'?");
    }
    sl::Target target{};
    // A jump may name the index of an instruction, as the dump does, in place of a label.
    const bool namesIndex = info.role == sl::Role::Jump && in_.atNumber();
    if (info.role == sl::Role::Jump)
        target.index = namesIndex ? in_.number().integer : jumpTarget(opcode);
    else if (info.dumpShowsTarget)
        target = this->target();
    // Reading the target has replaced the whole structure, so the modifiers go in only now.
    target.condition = modifiers.condition;
    target.rounding = modifiers.rounding;
    target.saturate = modifiers.saturate;

    Source sources[2] = {};
    for (Source& next : sources) {
        if (!in_.moreInLine() || in_.peekHere() == '}') break;
        in_.accept(",");
        const bool isSecond = &next != sources;
        // A bare integer needs a format from elsewhere. In a comparison it takes that of the first
        // source: in "JMP.L done, i2.x, 3" the 3 becomes an integer like i2, as a jump has no
        // format of its own yet. A test against zero compares no second source, which therefore
        // follows the target.
        const bool followsFirst = isSecond && target.condition && !sl::isZeroTest(target.condition);
        // The second operand of CONV is the name of a format, stored as a constant.
        if (isSecond && opcode == ztSL_CONV)
            next = sl::constant(format());
        else
            next = source(followsFirst ? +sources[0].format : +target.format);
    }
    if (info.role == sl::Role::Jump) target.format = sources[0].format;

    ztSL_INSTRUCTION inst = sl::instruction(opcode, target, sources[0], sources[1]);
    // One use may span several temps: temp 5 with offset 1 and count 2 marks 6 and 7. The target
    // of an opcode that is written without one is skipped, as its zeroed index could otherwise
    // count as a use of temp 0.
    for (const sl::TempUse& use : sl::tempsOf(inst))
        if (info.dumpShowsTarget || use.place != sl::Place::Target)
            for (uint32_t i = 0; i < use.count; ++i)
                tempUsers_[use.temp + use.offset + i].insert(owner);
    // An index is no label, and so is put in afterwards.
    const bool usesNoLabel = namesIndex || opcode == ztSL_CALL;
    if (usesNoLabel || opcode == ztSL_JMP_ANY) inst.opcode = ztSL_JMP_ANY;
    build(inst);
    // The view of the code is taken after build(), because appending may move the array.
    const std::span code = codeOf(shader_.get());
    code.back().opcode = opcode;
    // Built under this opcode, a jump to a label has not been registered as its user, so that is
    // made up for here.
    if (opcode == ztSL_JMP_ANY && !namesIndex)
        require(sl::addLabelUser(shader_.get(), target.index, code.size() - 1));
    // A texture modifier precedes its load and was built before the load's target was known. The
    // size test keeps the first instruction from looking in front of the code.
    if (code.size() > 1 && sl::hasFlag(code.end()[-2], sl::kTextureModifier))
        sl::setTarget(code.end()[-2], target);
}

uint32_t LegacyReader::jumpTarget(uint32_t opcode) {
    if (opcode != ztSL_CALL) return labelNamed(in_.word());
    // The call is not built yet, so the present size of the code is the index it will get. Nothing
    // may be appended between here and build(). The 0 returned holds the place of the label.
    calls_[codeOf(shader_.get()).size()] = in_.dottedName();
    return 0;
}

void LegacyReader::build(const ztSL_INSTRUCTION& inst) {
    ztSHADER* shader = shader_.get();
    const sl::Target target = sl::targetOf(inst);
    // A temp carries enable, indexing and precision; otherwise the index is passed as a label. The
    // calls below all work on the instruction appended here, which is why the sources follow it in
    // order.
    require(sl::targetIsTemp(inst)
                ? ztSHADER_AddOpcodeConditionIndexed(
                      shader, inst.opcode, target.condition, target.index, target.enable,
                      target.indexMode, target.indexReg, target.format, target.precision, 0)
                : ztSHADER_AddOpcodeConditionalFormatted(shader, inst.opcode, target.condition,
                                                         target.format, target.index, 0));
    require(ztSHADER_AddRoundingMode(shader, inst.rounding));
    require(ztSHADER_AddSaturation(shader, inst.saturate));
    if (target.packedCount) require(ztSHADER_UpdateTargetPacked(shader, target.packedCount));
    // The first empty source ends the loop. The library counts sources from 1 when packing, the
    // array from 0.
    for (const uint32_t which : {0, 1}) {
        const Source source = sl::sourceOf(inst, which);
        if (source.kind == ztSL_KIND_NONE) break;
        buildSource(source);
        if (source.packedCount)
            require(ztSHADER_UpdateSourcePacked(shader, which + 1, source.packedCount));
        // No builder sets these.
        ztSL_SOURCE& built = codeOf(shader).back().source[which];
        built.negate = source.negate;
        built.absolute = source.absolute;
    }
}

void LegacyReader::buildSource(const Source& source) {
    ztSHADER* shader = shader_.get();
    // Looked up only for a uniform; the branches below use the pointer to tell whether there is
    // one.
    ztUNIFORM* uniform =
        source.isUniform() ? sl::uniformByNumber(shader, source.number()) : nullptr;
    // Held in 64 bits, so that a long constant keeps its upper half.
    const uint64_t bits = source.longBits();
    if (source.isConstant()) {
        require(ztSHADER_AddSourceConstantFormattedWithPrecision(shader, &bits, source.format,
                                                                 source.precision));
    } else if (uniform) {
        require(ztSHADER_AddSourceUniformIndexedFormattedWithPrecision(
            shader, uniform, source.swizzle, source.offset(), source.indexMode, 0, source.indexReg,
            source.format, source.precision));
    } else if (source.kind == ztSL_KIND_SAMPLER) {
        require(ztSHADER_AddSourceSamplerIndexedFormattedWithPrecision(
            shader, source.swizzle, source.indexMode, source.indexReg, source.format,
            source.precision));
    } else {
        require(ztSHADER_AddSourceIndexed(shader, source.kind, source.index, source.swizzle,
                                          source.indexMode, source.indexReg, source.format,
                                          source.precision));
    }
}

// A function may be called before it is declared.
void LegacyReader::resolveCalls() {
    for (const auto& [index, name] : calls_) {
        const ztFUNCTION* callee =
            routinesOf(shader_.get()).find([&name = name](const ztFUNCTION* routine) {
                return sl::nameOf(routine) == name;
            });
        if (!callee) in_.fail("no function '" + name + "'");
        // The call was built with index 0 and without a label, so both the label and its user are
        // entered now. The indices in calls_ hold only as long as no instruction has moved, hence
        // before packing.
        shader_->code[index].target.index = callee->label;
        require(sl::addLabelUser(shader_.get(), callee->label, index));
    }
}

// The text numbers its temps itself. A function has its arguments, and those that nobody else
// names.
void LegacyReader::giveOutTemps() {
    std::map<ztFUNCTION*, std::set<uint32_t>> owned;
    for (const auto& [temp, users] : tempUsers_) {
        // A temp with two users belongs to neither and merely counts towards the total. Main code
        // is the user null, whose entry the loop over routines does not read.
        if (users.size() == 1) owned[*users.begin()].insert(temp);
        shader_->tempRegCount = std::max(shader_->tempRegCount, temp + 1);
    }
    for (ztFUNCTION* routine : routinesOf(shader_.get())) {
        std::set<uint32_t>& temps = owned[routine];
        // Shared temps belong to no routine, even if one alone names them: with 4 shared, {2, 5,
        // 6} becomes {5, 6}. Arguments are inserted afterwards and so are kept wherever they lie.
        temps.erase(temps.begin(), temps.lower_bound(shader_->sharedTempCount));
        for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(routine))
            temps.insert(argument.temp);
        // An indexed access may reach registers that the text does not name, so a variable that
        // begins in the set also brings in its last register. The ends suffice, because the result
        // is a range.
        for (const ztVARIABLE* variable : variablesOf(shader_.get()))
            if (sl::hasTemps(variable) && temps.count(variable->tempIndex))
                temps.insert(variable->tempIndex + sl::registerCountOf(variable) - 1);
        // {5, 6, 10} gives first 5, last 10 and a count of 6, gaps included. An empty set gives
        // first 1 and last 0, which makes the count 0 + 1 - 1 = 0.
        routine->firstTemp = temps.empty() ? 1 : *temps.begin();
        routine->lastTemp = temps.empty() ? 0 : *temps.rbegin();
        routine->tempCount = routine->lastTemp + 1 - routine->firstTemp;
        shader_->tempRegCount = std::max(shader_->tempRegCount, routine->lastTemp + 1);
    }
}
