// The statements of a random shader that are asked for by name: resources, functions of
// mathematics, and the types beyond 32 bits.
#include <bit>
#include <sstream>

#include "bed/nur/random/code.h"

namespace {

// For floats and for integers.
constexpr const char* kImages[] = {"picture", "counts"};

// With "uchar", "uc" and size 3 this gives "ucvec3"; with size 1 the scalar name stands alone, as
// the language has no vector of one.
std::string vectorOf(const std::string& scalar, const std::string& prefix, uint32_t size) {
    return size == 1 ? scalar : prefix + "vec" + std::to_string(size);
}

}  // namespace

// The order matters: declareCopies repeats what stands in declarations_ when it is called, so
// textures and images have to be added before it. What the work group needs comes after it and
// exists once, whatever the number of copies. Each declaration with a set stays on a line of its
// own, because the copying works line by line.
void RandomCode::declareExtras() {
    if (options_.textures) {
        declarations_ += R"(sampler2D[2] uniform layout(set=1 binding=0) flats;
sampler3D uniform layout(set=1 binding=1) volume;
samplerCube uniform layout(set=1 binding=2) cube;
sampler_2d_shadow uniform layout(set=1 binding=3) shadow;
)";
    }
    if (options_.images) {
        declarations_ += R"(image_2d uniform layout(set=2 binding=0) picture;
iimage_2d[2] uniform layout(set=2 binding=1) counts;
)";
    }
    declareCopies();
    if (options_.workGroup) {
        declarations_ += R"(uint buffer shared "#sh_sharedVar" size 128;
uvec3 in gl_LocalInvocationID;
uvec3 in gl_WorkGroupIndex;
uint global "#sh_workgroupId";
uint global "#sh_localMemoryAddress";
uint global invocation;
uint global groupPlace;
)";
    }
}

// Each is declared as the first one is, in the next set.
void RandomCode::declareCopies() {
    // A snapshot, since the loop appends to declarations_ and a later copy would otherwise repeat
    // the earlier ones too.
    const std::string originals = declarations_;
    for (uint32_t copy = 1; copy < options_.copies; ++copy) {
        std::istringstream lines(originals);
        for (std::string line; std::getline(lines, line);) {
            const size_t set = line.find("set="), end = line.rfind(';');
            // Only resources that name a set are repeated; the line of the results stays single,
            // and so do inputs, outputs and blank lines.
            if (set == line.npos || line.ends_with(" results;")) continue;
            // The number goes in first, at the end of the line, so that the position of the set
            // stays valid. The set must be a single digit. Sets move up by three for each copy,
            // which keeps sets 0 to 2 apart from their copies: for copy 1, "set=2 ... picture;"
            // becomes "set=5 ... picture1;".
            line.insert(end, std::to_string(copy));
            line.replace(set + 4, 1, std::to_string(line[set + 4] - '0' + 3 * copy));
            declarations_ += line + "\n";
        }
        // Below the high levels memory is reached through base addresses. These lines have no set
        // for the loop above to find, so they are written here, with the number before
        // "_BaseAddr", where writeNarrow puts it when it appends that suffix to copyOf("data").
        if (!options_.memory || isHigh()) continue;
        const std::string number = std::to_string(copy);
        declarations_ += "uvec2 storage block_addr data" + number + "_BaseAddr;\n" +
                         "uint uniform block_addr given" + number + "_BaseAddr;\n";
    }
}

std::string RandomCode::copyOf(const std::string& name) {
    // Copy 0 is the original and has no number. With a single copy no random number is drawn. Use
    // it only for names that declareCopies repeats, or the text refers to something undeclared.
    const uint32_t copy = options_.copies > 1 ? below(options_.copies) : 0;
    return copy ? name + std::to_string(copy) : name;
}

// As a front end begins a shader with shared variables. Not all chips divide 32 bits.
void RandomCode::startWorkGroup() {
    // This has to run before any statement of writeExchange, which reads the invocation number and
    // the local memory address that are set here.
    emit(R"(IMOD ushort "#sh_workgroupId", ushort gl_WorkGroupIndex.x, 0x1234)");
    // The factor is the size of the shared variable, so groups with different remainders get
    // separate blocks of 128 bytes. Offsets inside a block must stay below 128.
    emit(R"(MAD "#sh_localMemoryAddress", "#sh_workgroupId", 128u, uint "#sh_sharedVar".x)");
    // Numbers a group of two by two from 0 to 3: x = 1, y = 1 gives 3. writeExchange turns this
    // number into a slot of the block.
    emit("MAD invocation, gl_LocalInvocationID.y, 2u, gl_LocalInvocationID.x");
    // Neighbouring groups have results of their own.
    emit("AND_BITWISE groupPlace, gl_WorkGroupIndex.x, 3u");
}

// Collects the writers that the options allow and runs one of them in a quarter of the calls.
// False means that nothing was written and the caller still has to supply a statement.
bool RandomCode::writeExtra() {
    std::vector<void (RandomCode::*)()> kinds;
    if (options_.textures) kinds.push_back(&RandomCode::writeTextureRead);
    if (options_.images) kinds.push_back(&RandomCode::writeImageAccess);
    if (options_.math) kinds.insert(kinds.end(), {&RandomCode::writeMath, &RandomCode::writeBits});
    if (options_.narrow)
        kinds.insert(kinds.end(), {&RandomCode::writeNarrow, &RandomCode::writeHalves});
    if (options_.packed) kinds.push_back(&RandomCode::writePacked);
    if (options_.longs) kinds.push_back(&RandomCode::writeLongs);
    // All invocations must come to a barrier.
    if (options_.workGroup && depth_ == 0 && exits_.empty())
        kinds.push_back(&RandomCode::writeExchange);
    // When no extra is enabled, the test stops before chance(), so the sequence of random numbers
    // is not advanced.
    if (kinds.empty() || !chance(25)) return false;
    (this->*pick(kinds))();
    return true;
}

// The copy is never passed to finish, so no later statement can pick it. That lets callers change
// it in place, as writeMath does with its ADD and writeTextureRead with the depth, without making
// a known bound untrue.
std::string RandomCode::floatValue(uint32_t size, double limit) {
    const Target copy = newTarget(Kind::Float, size);
    double bound;
    const std::string from = readFloat(copy.enable, limit, &bound);
    emit("MOV " + copy.name + ", " + from);
    return copy.name;
}

// As in floatValue, the result stays unknown to other statements. A mask without the top bit makes
// even a negative source land between 0 and the mask: -1 with mask 3 gives 3. Callers rely on this
// for coordinates, shift-like counts and subtraction without overflow.
std::string RandomCode::integerValue(Kind kind, uint32_t size, uint32_t mask) {
    const Target copy = newTarget(kind, size);
    const std::string from = readInteger(kind, copy.enable);
    emit("AND_BITWISE " + copy.name + ", " + from + ", " + std::to_string(mask) +
         (kind == Kind::Uint ? "u" : ""));
    return copy.name;
}

// ---------------------------------------------------------------- resources

// A texel changes faster than its coordinate, so it goes to the sum at once.
void RandomCode::writeTextureRead() {
    // Choices 0 and 1 read "flats" with a constant index, 2 reads it with a computed one, and 3 to
    // 5 read the volume, the cube and the shadow map. The last three need a third coordinate,
    // which for the shadow map is the depth to compare.
    const uint32_t choice = below(6);
    const uint32_t size = choice < 3 ? 2 : 3;
    const bool isShadow = choice == 5;
    std::string sampler = copyOf(choice < 3    ? "flats"
                                 : choice == 3 ? "volume"
                                 : choice == 4 ? "cube"
                                               : "shadow");
    if (choice < 3)
        sampler += "[" + (choice == 2 ? indexBelow(2) + ".x" : std::to_string(choice)) + "]";
    std::string coordinate = floatValue(size, 2);
    // Far from every depth, whatever the rounding.
    if (isShadow) emit("MOV " + coordinate + ".z, " + (chance(50) ? "-0.5" : "1.5"));

    std::string modifiers;
    const bool isFragment = options_.stage == NUR_SHADER_FRAGMENT;
    // Gradients are for the flat textures, in any stage. Outside fragment shaders there are no
    // implicit derivatives, so everything else gets an explicit level there. A bias, or no
    // modifier at all, is left to fragment shaders.
    const uint32_t way = below(4);
    if (way == 0 && choice < 3) {
        const std::string dx = floatValue(size, 1), dy = floatValue(size, 1);
        modifiers = ", [dpdx, " + dx + "] [dpdy, " + dy + "]";
    } else if (way == 1 || !isFragment) {
        modifiers = ", [lod, " + floatValue(1, 2) + "]";
    } else if (way == 2) {
        modifiers = ", [bias, " + floatValue(1, 2) + "]";
    }
    // The first modifier needs a comma before it, later ones only a space: ", [lod, a] [offset,
    // ivec2(1, -2)]".
    if (choice < 2 && chance(25)) {
        modifiers += (modifiers.empty() ? ", " : " ") + std::string("[offset, ivec2(1, -2)]");
    }
    const Target texel = newTarget(Kind::Float, isShadow ? 1 : 4);
    emit((isShadow ? "TEXLDPCF " : "TEXLD ") + texel.name + ", " + sampler + ", " + coordinate +
         modifiers);
    addToSum({texel.name, Kind::Float, isShadow ? 1u : 4u}, 1 + below(15));
}

void RandomCode::writeImageAccess() {
    const Kind kind = chance(50) ? Kind::Float : Kind::Int;
    // The kind serves as the index, so kImages must follow the order of Kind, and only Float and
    // Int have an entry.
    std::string image = copyOf(kImages[static_cast<size_t>(kind)]);
    if (kind == Kind::Int)
        image += "[" + (chance(50) ? indexBelow(2) + ".x" : std::to_string(below(2))) + "]";
    // Both coordinates lie between 0 and 3, so the images must be at least four texels wide and
    // high.
    const std::string place = integerValue(Kind::Int, 2, 3);
    // With work groups neither this branch nor the write below is reached: images are then only
    // read, and no result depends on which invocation comes first.
    if (kind == Kind::Int && options_.atomics && !options_.workGroup && chance(30)) {
        const std::string address = newTarget(Kind::Uint, 1).name;
        emit("IMG_ADDR " + address + ", " + image + ", " + place);
        const std::string operand = integerValue(kind, 1, 0xffff);
        const Target old = newTarget(kind, 1);
        emit("ATOMADD " + old.name + ", " + address + ", 0u, " + operand);
        return finish(old);
    }
    const Target result = newTarget(kind, 4);
    if (options_.workGroup || chance(60)) {
        emit("IMG_READ " + result.name + ", " + image + ", " + place);
        // The bound holds for texels written here because their floats are limited to kLimit as
        // well; what an image holds at the start has to respect it too.
        return finish(result, kLimit);
    }
    const std::string data =
        kind == Kind::Float ? floatValue(4, kLimit) : integerValue(kind, 4, 0xffff);
    // The destination is named because the instruction has one, but it is not finished, so nothing
    // reads it.
    emit("IMG_WRITE " + result.name + ", " + image + ", " + place + ", " + data);
}

// Each invocation leaves a value in shared memory and takes that of another.
void RandomCode::writeExchange() {
    // The shader is the same for all invocations, so each stores and loads the same number of
    // components, and none reads one that was not just written. A slot has 16 bytes, room for the
    // largest size of four.
    const uint32_t size = 1 + below(4);
    const std::string value = integerValue(Kind::Int, size, 0xffffff);
    const std::string at = newTarget(Kind::Uint, 1).name;
    const std::string base = R"(, "#sh_localMemoryAddress", )";
    const bool counts = options_.atomics && chance(30);
    emit("LSHIFT " + at + ", invocation, 4u");
    emit("STORE " + newTarget(Kind::Int, size).name + base + at + ", " + value);
    // The store must be visible and every invocation must have made its own before anyone goes on,
    // or the load and the addition could meet old contents.
    emit("MEM_BARRIER");
    emit("BARRIER");
    if (counts) {
        // Offset 16 is the slot of invocation 1. The old value depends on who comes first, so its
        // result is not finished; the total does not, and the barrier after it makes the total
        // complete before the loads.
        emit("ATOMADD " + newTarget(Kind::Int, 1).name + base + "16u, " +
             integerValue(Kind::Int, 1, 0xff));
        emit("BARRIER");
    }
    const Target taken = newTarget(Kind::Int, size);
    // Flipping bits of the slot number pairs each invocation with another, never with itself: for
    // invocation 1, 16 XOR 48 is 32, the slot of invocation 2.
    emit("XOR_BITWISE " + at + ", " + at + ", " + std::to_string(16 * (1 + below(3))) + "u");
    emit("LOAD " + taken.name + base + at);
    // Without this, a fast invocation could reach the next exchange and overwrite its slot before
    // a slower one has loaded it.
    emit("BARRIER");
    finish(taken);
}

// ---------------------------------------------------------------- functions

// Expansions are less exact than the evaluator, so the results go to the sum at once.
void RandomCode::writeMath() {
    // The first argument lies between `low` and `low` + 2 * `reach`.
    static constexpr struct {
        const char* name;
        double low, reach;
        uint32_t argumentCount = 1;
    } kFunctions[] = {
        {"EXP2", -2, 2},        {"LOG2", 0.5, 8},    {"POW", 0.5, 1, 2},  {"TAN", -1, 1},
        {"ASIN", -0.5, 0.5},    {"ACOS", -0.5, 0.5}, {"ATAN", -8, 8},     {"FMA", -4, 4, 3},
        {"NORM", 1, 2},         {"LENGTH", -4, 4},   {"CROSS", -2, 2, 2}, {"exp", -2, 2},
        {"log", 0.5, 8},        {"radians", -8, 8},  {"sinh", -2, 2},     {"cosh", -2, 2},
        {"tanh", -2, 2},        {"asinh", 0, 2},     {"acosh", 2, 2},     {"atanh", -0.5, 0.5},
        {"distance", -2, 2, 2},
    };
    const auto& function = pick(kFunctions);
    const std::string name = function.name;
    const uint32_t size = name == "CROSS" ? 3 : 1 + below(4);
    // A float within plus or minus `reach` is moved by `low` + `reach`. For LOG2 that turns -8 to
    // 8 into 0.5 to 16.5, so the logarithm never sees zero or less. New rows need a range inside
    // the domain of their function.
    std::string arguments = floatValue(size, function.reach);
    emit("ADD " + arguments + ", " + arguments + ", " +
         std::to_string(function.low + function.reach));
    for (uint32_t i = 1; i < function.argumentCount; ++i) arguments += ", " + floatValue(size, 2);
    const uint32_t resultSize = name == "LENGTH" || name == "distance" ? 1 : size;
    const std::string result = newTarget(Kind::Float, resultSize).name;
    // Names in lower case are library functions, called through INTRINSIC with their arguments in
    // brackets; those in upper case are opcodes themselves. The case of a name in the table
    // therefore decides its syntax.
    emit(std::islower(name[0]) ? "INTRINSIC " + result + ", " + name + ", [" + arguments + "]"
                               : name + " " + result + ", " + arguments);
    addToSum({result, Kind::Float, resultSize}, 0xf);
}

void RandomCode::writeBits() {
    constexpr const char* kOpcodes[] = {"BITREV", "BITFIND_LSB", "BITFIND_MSB", "BITINSERT",
                                        "MULHI",  "REM",         "SUBSAT"};
    const std::string opcode = pick(kOpcodes);
    const Kind kind = chance(50) ? Kind::Int : Kind::Uint;
    // The position of a bit is signed even when the source is unsigned.
    const Target target = newTarget(opcode.starts_with("BITFIND") ? Kind::Int : kind, 1 + below(4));
    std::string sources = readInteger(kind, target.enable);
    if (opcode == "REM") {
        // Setting a bit keeps the divisor from being zero: 0 becomes 2.
        sources += ", " + readMasked(kind, target.enable, "OR_BITWISE", 2);
    } else if (!opcode.starts_with("BIT") || opcode == "BITINSERT") {
        sources += ", " + readInteger(kind, target.enable);
    }
    // Offset and count of the inserted bits are at most 15 each, so together they reach no further
    // than bit 30 of 32.
    for (uint32_t i = 0; i < 2 && opcode == "BITINSERT"; ++i) {
        sources += ", " + (chance(50) ? std::to_string(below(16)) : integerValue(Kind::Int, 1, 15));
    }
    emit(opcode + " " + target.name + ", " + sources);
    finish(target);
}

// ---------------------------------------------------------------- other widths

// Converts two integers to the type, computes a little with them there, and returns the last
// result.
std::string RandomCode::computeIn(const std::string& type, Kind kind, uint32_t size,
                                  std::span<const char* const> opcodes, bool maySaturate) {
    std::vector<std::string> names;
    for (uint32_t i = 0; i < 2; ++i) {
        // Half of the sources are small, so that narrow types also see values near their range.
        // Since the mask leaves no negative number, taking 2000 away cannot overflow; 0xfff gives
        // -2000 to 2095.
        const std::string from = integerValue(kind, size, chance(50) ? 0x7fffffff : 0xfff);
        if (kind == Kind::Int) emit("SUB " + from + ", " + from + ", 2000");
        names.push_back(declareResult(type));
        emit("CONVERT " + names.back() + (maySaturate && chance(30) ? ".sat, " : ", ") + from);
    }
    for (uint32_t count = 1 + below(3); count; --count) {
        const std::string opcode = pick(opcodes);
        // Each step takes the latest result on the left, so all steps feed the value returned; the
        // right operand may be any earlier one or the same. Both names are copied because the
        // push_back below may move the strings.
        const std::string other = pick(names), last = names.back();
        names.push_back(declareResult(type));
        const bool shifts = opcode.ends_with("SHIFT");
        // Shift counts stop at 7, which is below the width of even an 8-bit component.
        emit(opcode + " " + names.back() + ", " + last + ", " +
             (shifts ? std::to_string(below(8)) : other));
    }
    return names.back();
}

void RandomCode::writeNarrow() {
    static constexpr const char* kOpcodes[] = {"ADD",         "SUB",    "MUL",    "MIN",
                                               "MAX",         "ADDSAT", "SUBSAT", "AND_BITWISE",
                                               "XOR_BITWISE", "LSHIFT", "RSHIFT"};
    const Kind kind = chance(50) ? Kind::Int : Kind::Uint;
    const std::string sign = kind == Kind::Uint ? "u" : "";
    const uint32_t size = 1 + below(4);
    const std::string type = chance(50) ? vectorOf(sign + "char", sign + "c", size)
                                        : vectorOf(sign + "short", sign + "s", size);
    std::string value = computeIn(type, kind, size, kOpcodes, true);
    if (options_.memory && !options_.workGroup && chance(30)) {
        // Chosen once, so the store and the load use the same copy of the buffer.
        const std::string base = copyOf("data") + (isHigh() ? "" : "_BaseAddr.x");
        const auto place = [&] {
            // Offsets run from 64 to 112 in steps of 8, and the largest type, four shorts, fills 8
            // bytes, so accesses are aligned and either coincide or do not touch. Each call draws
            // anew: the load may read another place than the one just stored.
            return ", " + base + ", " + std::to_string(64 + 8 * below(7)) + "u";
        };
        emit("STORE " + declareResult(type) + place() + ", " + value);
        value = declareResult(type);
        emit("LOAD " + value + place());
    }
    const Target target = newTarget(chance(50) ? Kind::Int : Kind::Uint, size);
    emit("CONVERT " + target.name + ", " + value);
    finish(target);
}

// The chip converts halves, and no more. Eighths up to the limit are halves.
void RandomCode::writeHalves() {
    // Taken by value, so that it does not depend on where the known values are kept while new ones
    // are added.
    const Value from = *findExact(kLimit);
    const std::string half = declareResult(vectorOf("half", "h", from.size));
    const Target target = newTarget(Kind::Float, from.size);
    emit("CONVERT " + half + ", " + read(from, target.enable, false));
    emit("CONVERT " + target.name + ", " + half);
    // 64 is 512 eighths, well within the 11 significant bits of a half, so nothing is rounded on
    // the way there and back, and the result may keep both the bound and the exactness of its
    // source.
    finish(target, from.bound, true);
}

void RandomCode::writePacked() {
    static constexpr const char* kOpcodes[] = {"ADD", "SUB",    "MUL",        "MIN",
                                               "MAX", "ADDSAT", "AND_BITWISE"};
    const Kind kind = chance(50) ? Kind::Int : Kind::Uint;
    // Packed types begin at two components, giving names such as "ushort_P4".
    const uint32_t size = 2 + below(3);
    const std::string type = std::string(kind == Kind::Uint ? "u" : "") +
                             (chance(50) ? "char_P" : "short_P") + std::to_string(size);
    const std::string value = computeIn(type, kind, size, kOpcodes, false);
    const Target target = newTarget(kind, size);
    emit("CONVERT " + target.name + ", " + value);
    finish(target);
}

// Arithmetic on them is a library's.
void RandomCode::writeLongs() {
    static constexpr const char* kOpcodes[] = {"AND_BITWISE", "OR_BITWISE", "XOR_BITWISE"};
    const Kind kind = chance(50) ? Kind::Int : Kind::Uint;
    const std::string sign = kind == Kind::Uint ? "u" : "";
    const uint32_t size = 1 + below(4);
    const std::string value =
        computeIn(vectorOf(sign + "int64", sign + "l", size), kind, size, kOpcodes, false);
    // CONVERT keeps the low 32 bits and LONGHI the high ones, so both halves are checked. A signed
    // -5 is extended to 0xfffffffb below and 0xffffffff above; from unsigned sources the high half
    // stays 0 through all three opcodes.
    for (const char* opcode : {"CONVERT ", "LONGHI "}) {
        const Target target = newTarget(Kind::Uint, size);
        emit(opcode + target.name + ", " + value);
        finish(target);
    }
}
