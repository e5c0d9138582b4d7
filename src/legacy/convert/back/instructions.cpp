// One NUR instruction as ztSL. A record has two sources, so what has more becomes a group, which
// the legacy generator joins again. Only the last instruction of a group writes the destination. In
// a select the last two do, each where its own condition holds. So a CMP means two things:
//
//     CMP.lt m, a, b                        alone, a mask: where a < b all ones, or 1.0; else 0
//     CMP.z  t, m, x     CMP.nz t, m, y     side by side, a select: t = m == 0 ? x : y
#include <array>

#include "config/chip.h"
#include "legacy/convert/back/back.h"
#include "legacy/shader/opcodes.h"
#include "lower/operands.h"

namespace tzc::convert {
namespace {

using sl::Source;
using sl::Target;

constexpr uint8_t kNoForm = UINT8_MAX;

constexpr auto kTwins = [] {
    constexpr std::pair<uint16_t, uint8_t> kRows[] = {
#include "legacy/convert/back/opcodes.inc"
    };
    std::array<uint8_t, NUR_OP_MAXOPCODE> twins;
    twins.fill(kNoForm);
    for (const auto& [opcode, twin] : kRows) twins[opcode] = twin;
    return twins;
}();

uint32_t _tzcConvBack_GetOpcode(uint32_t opcode) {
    return opcode < kTwins.size() ? kTwins[opcode] : kNoForm;
}

// Indexed by NUR_ConditionOp.
constexpr uint8_t kConditions[] = {
    ztSL_ALWAYS,      ztSL_COND_G,      ztSL_COND_L,      ztSL_COND_GE, ztSL_COND_LE,
    ztSL_COND_EQ,     ztSL_COND_NE,     ztSL_COND_AND,    ztSL_COND_OR, ztSL_COND_XOR,
    ztSL_COND_Z,      ztSL_COND_NZ,     ztSL_COND_GEZ,    ztSL_COND_GZ, ztSL_COND_LEZ,
    ztSL_COND_LZ,     kNoForm,          kNoForm,          kNoForm,      kNoForm,
    ztSL_COND_ANYMSB, ztSL_COND_ALLMSB, ztSL_COND_SELMSB,
};
// What each zero test is as a comparison with 0.
constexpr uint8_t kZeroTests[] = {ztSL_COND_NE, ztSL_COND_EQ, ztSL_COND_GE,
                                  ztSL_COND_G,  ztSL_COND_LE, ztSL_COND_L};

constexpr uint8_t kAtomics[] = {ztSL_ATOMADD,     ztSL_ATOMSUB, ztSL_ATOMXCHG,
                                ztSL_ATOMCMPXCHG, ztSL_ATOMMIN, ztSL_ATOMMAX,
                                ztSL_ATOMOR,      ztSL_ATOMAND, ztSL_ATOMXOR};

Source zero(uint32_t format) {
    return sl::constant(0, format);
}
bool isZero(const Source& source) {
    return !source.kind || (source.isConstant() && !source.longBits());
}

struct Test {
    uint32_t condition;
    Source a, b;

    bool looksAtOne() const { return sl::isZeroTest(condition) || sl::isMsbTest(condition); }
    // Two zero tests that happen to meet would be taken for a select.
    Test withTwoSources() const {
        if (!sl::isZeroTest(condition)) return *this;
        return {kZeroTests[condition - ztSL_COND_NZ], a, zero(a.format)};
    }
};

class Expansion {
  public:
    Expansion(BackWriter& writer, const NUR_Inst* inst) : w_(writer), inst_(inst) {}

    void write();

  private:
    bool has(uint32_t which) const {
        return which < inst_->srcCount && isDefined(inst_->src[which]);
    }
    Source source(uint32_t which) {
        return has(which) ? w_._tzcConvBack_AddSource(inst_->src[which]) : Source{};
    }
    // Each may write instructions, so their order must not be left to the compiler.
    template <uint32_t count>
    std::array<Source, count> sources() {
        std::array<Source, count> all;
        for (uint32_t which = 0; which < count; ++which) all[which] = source(which);
        return all;
    }
    Target dest() { return w_.target(inst_->dest); }
    Target temp(const Target& like, bool isOwn = false) {
        return w_._tzcConvBack_NewTemp(like, isOwn);
    }
    Source emit(uint32_t opcode, const Target& target = {}, const Source& a = {},
                const Source& b = {}) {
        return w_._tzcConvBack_AddOpcode(opcode, target, a, b);
    }
    Target inPlace(const Source& value, uint32_t enable);

    void writeTwin(uint32_t opcode);
    void writeArithmetic(uint32_t opcode, Target target, const Source& a, const Source& b);
    void writeMove(const NUR_Operand* element);
    void writeTwoSteps(uint32_t first, uint32_t second);
    void writeMix();
    void writeConversion();
    Test test();
    void writeControl(uint32_t opcode);
    void writeComparison();
    void writePair(const Target& target, const Test& test, const Source& ifHolds,
                   const Source& ifNot);
    void writeChoice(uint32_t comparison, const Target& target, const Test& test,
                     const Source& ifHolds, const Source& ifNot);
    void writeSelect();
    void writeConditionalMove();
    void writeBitField();
    void writeStore(uint32_t opcode);
    void writeAtomic();
    void writeImageRead(uint32_t opcode, bool hasSampler);
    void writeImageWrite(uint32_t opcode);
    void writeTextureLoad(uint32_t opcode);
    void writePlainTextureLoad();

    BackWriter& w_;
    const NUR_Inst* inst_;
};

// The third source of CLAMP0MAX is always 0. Whether MIN and MAX compare with a sign is said by the
// first source in NUR, and by the target in ztSL.
void Expansion::writeTwin(uint32_t opcode) {
    if (opcode == kNoForm || (has(2) && opcode != ztSL_CLAMP0MAX)) return w_.refuse();
    const auto [a, b] = sources<2>();
    Target target = dest();
    const bool isChoice = opcode == ztSL_MIN || opcode == ztSL_MAX;
    if (isChoice && sl::differInSign(target.format, a.format)) target.format = a.format;
    writeArithmetic(opcode, target, a, b);
}

// Integers saturate by opcodes of their own.
void Expansion::writeArithmetic(uint32_t opcode, Target target, const Source& a, const Source& b) {
    if (target.saturate && !sl::isFloat(target.format)) {
        target.saturate = false;
        if (opcode == ztSL_ADD) opcode = ztSL_ADDSAT;
        if (opcode == ztSL_SUB) opcode = ztSL_SUBSAT;
        if (opcode == ztSL_MUL) opcode = ztSL_MULSAT;
    }
    emit(opcode, target, a, b);
}

void Expansion::writeMove(const NUR_Operand* element) {
    const NUR_Operand* from = inst_->src[0];
    if (namesSymbol(from->kind) && from->symbol->kind == NUR_SYM_SAMPLER) {
        const ztUNIFORM* uniform = counterpartOf(w_.shader, from->symbol);
        if (!uniform || !sl::isBufferSampler(uniform))
            return w_.writeSamplerNumber(dest(), from, element);
    }
    const Source value = w_._tzcConvBack_AddSource(from, element);
    emit(ztSL_MOV, dest(), value);
}

// The generator joins FMA_MUL and FMA_ADD only when nothing else reads the temp between them.
void Expansion::writeTwoSteps(uint32_t first, uint32_t second) {
    const auto [a, b, c] = sources<3>();
    const Target target = dest();
    Target between = temp(target, first == ztSL_FMA_MUL);
    between.rounding = target.rounding;
    writeArithmetic(second, target, emit(first, between, a, b), c);
}

void Expansion::writeMix() {
    const auto [a, b, weight] = sources<3>();
    const Target target = dest();
    const Source distance = emit(ztSL_SUB, temp(target), b, a);
    emit(ztSL_ADD, target, emit(ztSL_MUL, temp(target), distance, weight), a);
}

// From float to float nothing is rounded, which for some clients a CONV would do. The oldest
// chips have I2F and F2I alone.
void Expansion::writeConversion() {
    const Source a = source(0);
    Target target = dest();
    const bool isPlain = !target.rounding && !target.saturate;
    const auto isWord = [](uint32_t format) { return format == ztSL_INT || format == ztSL_UINT; };
    if (a.format == target.format && sl::isFloat(a.format)) {
        target.rounding = ztSL_ROUND_DEFAULT;
        emit(ztSL_MOV, target, a);
    } else if (isPlain && isWord(a.format) && target.format == ztSL_FLOAT) {
        emit(ztSL_I2F, target, a);
    } else if (isPlain && a.format == ztSL_FLOAT && isWord(target.format)) {
        emit(ztSL_F2I, target, a);
    } else {
        emit(ztSL_CONV, target, a, sl::constant(uint32_t{a.format}));
    }
}

// ztSL compares in the format of the first source, and NUR with a sign when either has one.
Test Expansion::test() {
    Test test = {kNoForm, source(0), {}};
    if (inst_->condition == NUR_COND_NAN) return {ztSL_COND_NE, test.a, test.a};
    if (inst_->condition < std::size(kConditions)) test.condition = kConditions[inst_->condition];
    if (test.condition == kNoForm) return w_.refuse(), Test{};
    if (test.looksAtOne()) return test;
    test.b = source(1);
    if (test.b.format == ztSL_INT && (test.a.format == ztSL_UINT || test.a.format == ztSL_BOOL))
        test.a.format = ztSL_INT;
    return test;
}

void Expansion::writeControl(uint32_t opcode) {
    const Test holds = inst_->condition ? test() : Test{};
    // A plain jump looks at any channel too when it asks for a difference.
    if (opcode == ztSL_JMP_ANY && (holds.condition == ztSL_COND_NE || !holds.condition))
        opcode = ztSL_JMP;
    const Target to = sl::target(/*temp=*/0, ztSL_ENABLE_NONE, holds.a.format, ztPRECISION_DEFAULT);
    emit(opcode, to.when(holds.condition), holds.a, holds.b);
}

void Expansion::writeComparison() {
    const Test holds = test().withTwoSources();
    const Source yes = inst_->opcode == NUR_OP_CMP ? source(2) : Source{};
    const Target target = dest();
    // Where its condition holds, a ztSL_CMP gives 1.0 or all ones. Any other value takes a select.
    const bool isMask =
        yes.isConstant() && !sl::isLong(target.format) &&
        yes.bits() == (sl::isFloat(target.format) ? sl::constant(1.0f).bits() : UINT32_MAX);
    if (!yes.kind || isMask) {
        emit(inst_->opcode == NUR_OP_SET ? ztSL_SET : ztSL_CMP, target.when(holds.condition),
             holds.a, holds.b);
        return;
    }
    // Where the mask is 0, so is the result.
    const Source mask = emit(ztSL_CMP, temp(target).when(holds.condition), holds.a, holds.b);
    writePair(target, {ztSL_COND_Z, mask, {}}, mask, yes);
}

// Two CMPs side by side are a select. The first writes its second source where its condition holds,
// and the second one writes its own elsewhere, for which it has the opposite condition. A test of
// the highest bit has none: there the second CMP repeats the condition, and still means elsewhere.
void Expansion::writePair(const Target& target, const Test& test, const Source& ifHolds,
                          const Source& ifNot) {
    uint32_t second = test.condition;
    (void)ztSL_InvertCondition(test.condition, &second);
    emit(ztSL_CMP, target.when(test.condition), test.a, ifHolds);
    emit(ztSL_CMP, target.when(second), test.a, ifNot);
}

// Gives one of two values, by a test of any kind. One that compares two sources comes first, with
// an opcode of the caller's choice, and m is 0 where it has failed:
//
//     SELECT.lt t, a, b, c     SET.lt m, a, b     CMP.z t, m, c     CMP.nz t, m, b
//     CMOV.lt   t, a, b, v     CMP.lt m, a, b     CMP.z t, m, t     CMP.nz t, m, v
//
// The pair could test the result of either opcode. But the generator's table joins the three
// (codegen/patterns/rows/flow.inc): a CMP with a conditional move of any value, and a SET with a
// select that gives one of the values compared, such as a minimum.
void Expansion::writeChoice(uint32_t comparison, const Target& target, const Test& test,
                            const Source& ifHolds, const Source& ifNot) {
    if (!test.condition) return (void)emit(ztSL_MOV, target, ifHolds);
    if (test.looksAtOne()) return writePair(target, test, ifHolds, ifNot);
    const uint32_t format = sl::isFloat(test.a.format) ? ztSL_FLOAT + 0u : test.a.format;
    const Source mask =
        emit(comparison, temp(target.as(format)).when(test.condition), test.a, test.b);
    // The mask is 0 where the test has failed, so the two values change places.
    writePair(target, {ztSL_COND_Z, mask, {}}, ifNot, ifHolds);
}

// A SELECT that compares gives its second source or its third. One that looks at a single source
// has the two values behind that.
void Expansion::writeSelect() {
    const Test holds = test();
    const bool compares = holds.b.kind && inst_->condition != NUR_COND_NAN;
    const Source yes = compares ? holds.b : source(1);
    const Source no = source(2);
    writeChoice(ztSL_SET, dest(), holds, yes, no);
}

// Where its condition fails, the target keeps what it has. That must not be saturated.
void Expansion::writeConditionalMove() {
    const Test holds = test();
    Source value = source(2);
    Target target = dest();
    if (target.saturate && sl::isFloat(target.format)) {
        value = emit(ztSL_SAT, temp(target), value);
        target.saturate = false;
    }
    writeChoice(ztSL_CMP, target, holds, value, target.read());
}

// BITINSERT has the offset and the width in two sources, BITINSERT1 in one number, offset |
// width << 8, and BITINSERT2 in x and y of one source. BITRANGE1 takes such a number, or x and y of
// a register. The range is given the target of its use, unless that would spoil a source.
void Expansion::writeBitField() {
    const auto [a, b, c, d] = sources<4>();
    const Target target = dest();
    const auto isSpoiled = [&](const Source& source) {
        return source.isTemp() && (source.isIndexed() || source.number() == target.number());
    };
    const Target range = isSpoiled(a) || isSpoiled(b) || target.isIndexed() ? temp(target) : target;
    if (inst_->opcode == NUR_OP_BITEXTRACT) {
        emit(ztSL_BITRANGE, range, b, c);
        emit(ztSL_BITEXTRACT, target, a);
        return;
    }
    if (inst_->opcode == NUR_OP_BITINSERT) {
        emit(ztSL_BITRANGE, range, c.x(), d.x());
    } else if (c.isConstant() == (inst_->opcode == NUR_OP_BITINSERT1)) {
        emit(ztSL_BITRANGE1, range, c);
    } else if (c.isConstant()) {  // of BITINSERT2: x and y are the same number
        emit(ztSL_BITRANGE, range, c, c);
    } else {
        w_.refuse();
    }
    emit(ztSL_BITINSERT, target, a, b);
}

// A temp that holds each component of the value in its place: its own, or that of a copy.
Target Expansion::inPlace(const Source& value, uint32_t enable) {
    Target holder = sl::target(value.number(), enable, value.format, value.precision);
    if (!sl::readsSame(value, holder.read())) emit(ztSL_MOV, holder = temp(holder), value);
    return holder;
}

// A chip that checks bounds finds them behind the base, where a sum would lose them. STORE adds the
// offset by itself, but wants its value in place. A STORE_L never has bounds.
void Expansion::writeStore(uint32_t opcode) {
    const auto [base, offset, value] = sources<3>();
    const Target target = dest();
    const bool hasBounds = base.swizzle != base.x().swizzle && chipHas(TZC_HW_BOUNDS_CHECK);
    if (hasBounds && !isZero(offset)) {
        emit(ztSL_STORE, inPlace(value, target.enable).as(target.format), base, offset);
        return;
    }
    const Target sum = sl::target(/*temp=*/0, ztSL_ENABLE_X, ztSL_UINT);
    emit(opcode, target, isZero(offset) ? base : emit(ztSL_ADD, temp(sum), base, offset), value);
}

// A load right before an atomic only says where that works.
void Expansion::writeAtomic() {
    const auto [base, offset, value] = sources<3>();
    const Target target = dest();
    const Source place =
        emit(ztSL_LOAD, temp(target, /*isOwn=*/true), base, offset.kind ? offset : zero(ztSL_UINT));
    emit(kAtomics[inst_->opcode - NUR_OP_ATOMADD], target, place, value);
}

// A third source that is no sampler is an offset, which ztSL does not have.
void Expansion::writeImageRead(uint32_t opcode, bool hasSampler) {
    const auto [image, coordinate, third] = sources<3>();
    const Target target = dest();
    if (hasSampler && third.kind)
        emit(ztSL_IMAGE_SAMPLER, target, image, third);
    else if (!isZero(third))
        w_.refuse();
    emit(opcode, target, image, coordinate);
}

void Expansion::writeImageWrite(uint32_t opcode) {
    const auto [image, coordinate, value] = sources<3>();
    emit(opcode, inPlace(value, ztSL_ENABLE_XYZW), image, coordinate);
}

void Expansion::writeTextureLoad(uint32_t opcode) {
    const NUR_Operand* modifiers = inst_->srcCount > 2 ? inst_->src[2] : nullptr;
    const uint32_t flags =
        modifiers && modifiers->kind == NUR_OPND_TEXLD ? modifiers->texldFlags : 0;
    const auto slot = [&](uint32_t which) {
        return w_._tzcConvBack_AddSource(modifiers->texld[which]);
    };
    const Source sampler = w_.sampler(inst_->src[0]);
    const Source coordinate = source(1);
    uint32_t modifier = ztSL_NOP;
    Source a = sampler, b = {};
    switch (flags) {
        case 0:
            break;
        case NUR_TEXLDFLAG_BIAS:
            modifier = ztSL_TEXBIAS;
            b = slot(NUR_TEXLD_BIAS);
            break;
        case NUR_TEXLDFLAG_LOD:
        case NUR_TEXLDFLAG_FETCH_MS:
            modifier = flags == NUR_TEXLDFLAG_LOD ? ztSL_TEXLOD : ztSL_TEXFETCH_MS;
            b = slot(NUR_TEXLD_LOD);
            break;
        case NUR_TEXLDFLAG_GRADIENT:
            modifier = ztSL_TEXGRAD;
            a = slot(NUR_TEXLD_DX);
            b = slot(NUR_TEXLD_DY);
            break;
        case NUR_TEXLDFLAG_GATHER:
            modifier = ztSL_TEXGATHER;
            a = slot(NUR_TEXLD_GATHER_COMP);
            b = slot(NUR_TEXLD_GATHER_REFZ);
            break;
        default:
            return w_.refuse();
    }
    const Target target = dest();
    if (modifier) emit(modifier, target, a, b);
    emit(opcode, target, sampler, coordinate);
}

void Expansion::writePlainTextureLoad() {
    const Source sampler = w_.sampler(inst_->src[0]);
    const Source coordinate = source(1), a = source(2), b = source(3);
    const Target target = dest();
    emit(inst_->opcode == NUR_OP_TEXLD_U_LOD ? ztSL_TEXU_LOD : ztSL_TEXU, target, a, b);
    emit(ztSL_TEXLD, target, sampler, coordinate);
}

void Expansion::write() {
    switch (inst_->opcode) {
        case NUR_OP_NOP:
        case NUR_OP_LABEL:
            return;
        case NUR_OP_MOV:
            return writeMove(/*element=*/nullptr);
        case NUR_OP_LDARR:
        case NUR_OP_GET_SAMPLER_IDX:
            return writeMove(inst_->src[1]);
        case NUR_OP_STARR: {
            const Source value = source(1);
            return (void)emit(ztSL_MOV, w_.target(inst_->dest, inst_->src[0]), value);
        }
        case NUR_OP_MAD:
        case NUR_OP_IMADLO0:
            return writeTwoSteps(ztSL_MUL, ztSL_ADD);
        case NUR_OP_IMADHI0:
            return writeTwoSteps(ztSL_MULHI, ztSL_ADD);
        case NUR_OP_FMA:
            return writeTwoSteps(ztSL_FMA_MUL, ztSL_FMA_ADD);
        case NUR_OP_MADSAT:
            return writeTwoSteps(ztSL_MULSAT, ztSL_ADDSAT);
        case NUR_OP_SAD:  // a - b + c, without an absolute value
            return writeTwoSteps(ztSL_SUB, ztSL_ADD);
        case NUR_OP_MIX:
            return writeMix();
        case NUR_OP_DOT: {
            constexpr uint8_t kByCount[] = {ztSL_MUL, ztSL_DP2, ztSL_DP3, ztSL_DP4};
            const uint32_t count = typeInfo(inst_->src[0]).componentCount;
            return writeTwin(count - 1 < std::size(kByCount) ? kByCount[count - 1] : kNoForm);
        }
        case NUR_OP_CONVERT:
        case NUR_OP_CONV:
        case NUR_OP_I2I:
            return writeConversion();
        case NUR_OP_JMP:
        case NUR_OP_JMPC:
            return writeControl(ztSL_JMP);
        case NUR_OP_JMP_ANY:
            return writeControl(ztSL_JMP_ANY);
        case NUR_OP_KILL:
            return writeControl(ztSL_KILL);
        case NUR_OP_COMPARE:
        case NUR_OP_CMP:
        case NUR_OP_SET:
            return writeComparison();
        case NUR_OP_CMOV:
            return writeConditionalMove();
        case NUR_OP_CSELECT:
        case NUR_OP_SELECT:
            return writeSelect();
        case NUR_OP_BITEXTRACT:
        case NUR_OP_BITINSERT:
        case NUR_OP_BITINSERT1:
        case NUR_OP_BITINSERT2:
            return writeBitField();
        case NUR_OP_STORE:
            return writeStore(ztSL_STORE1);
        case NUR_OP_STORE_L:
            return writeStore(ztSL_STORE_L);
        case NUR_OP_IMG_LOAD:
        case NUR_OP_IMG_READ:
            return writeImageRead(ztSL_IMAGE_RD, inst_->opcode == NUR_OP_IMG_READ);
        case NUR_OP_IMG_LOAD_3D:
        case NUR_OP_IMG_READ_3D:
            return writeImageRead(ztSL_IMAGE_RD_3D, inst_->opcode == NUR_OP_IMG_READ_3D);
        case NUR_OP_IMG_STORE:
        case NUR_OP_IMG_WRITE:
            return writeImageWrite(ztSL_IMAGE_WR);
        case NUR_OP_IMG_STORE_3D:
        case NUR_OP_IMG_WRITE_3D:
            return writeImageWrite(ztSL_IMAGE_WR_3D);
        case NUR_OP_TEXLD:
            return writeTextureLoad(ztSL_TEXLD);
        case NUR_OP_TEXLD_U:
            return writeTextureLoad(ztSL_TEXLD_U);
        case NUR_OP_TEXLDPROJ:
            return writeTextureLoad(ztSL_TEXLDP);
        case NUR_OP_TEXLDPCF:
            return writeTextureLoad(ztSL_TEXLDPCF);
        case NUR_OP_TEXLDPCFPROJ:
            return writeTextureLoad(ztSL_TEXLDPCFPROJ);
        case NUR_OP_LODQ:
            return writeTextureLoad(ztSL_TEXLODQ);
        case NUR_OP_TEXLD_U_PLAIN:
        case NUR_OP_TEXLD_U_LOD:
            return writePlainTextureLoad();
        default:
            if (inst_->opcode >= NUR_OP_ATOMADD && inst_->opcode <= NUR_OP_ATOMXOR)
                return writeAtomic();
            return writeTwin(_tzcConvBack_GetOpcode(inst_->opcode));
    }
}

}  // namespace

void _tzcConvBack_ConvertInstruction(BackWriter& writer, const NUR_Inst* inst) {
    writer.begin(inst);
    Expansion(writer, inst).write();
}

}  // namespace tzc::convert
