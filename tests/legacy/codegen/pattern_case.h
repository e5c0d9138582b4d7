// A shader around the instructions of one pattern, with a chip to go with it.
//
// Two seeds draw it. The shape is what predicates look at: the chip, the stage, formats, conditions
// and special constants. The details are enables, swizzles, modifiers, the kinds and values of the
// operands, scalars that push temps into other channels, and whatever should stop a fusion: another
// reader, a jump into the middle, a saturating producer.
#pragma once

#include <random>

#include "generated.h"
#include "tzc/legacy/binary.h"

// The constructor does the whole work: it sets the chip and the optimizer options, draws the
// formats, and writes the instructions along with the values they read. These settings are global,
// so the code of a case must be generated before the next case is made.
class PatternCase {
  public:
    using Rows = std::span<const ztCG_PATTERN_ROW>;

    // Without details it is plain enough for any pattern.
    PatternCase(Rows rows, uint32_t shape, std::optional<uint32_t> details)
        : rows_(rows), shape_(shape), details_(details.value_or(shape) + 99), isPlain_(!details) {
        // The order is fixed: the formats depend on whether the chip was drawn as dual16, and
        // write() depends on both. The seed of the details is moved by 99, so the two generators
        // differ even when the details default to the shape.
        drawChip();
        drawFormats();
        // Sized before write(), because newUniform() stores its values with at().
        input.values["u"].resize(4 * kUniformRegisters);
        // The 64 words fill the 256 bytes of the storage block.
        for (uint32_t word = 0; word < 64; ++word) input.memory["data"].push_back(details_());
        write();
    }

    // The one that all cases of a stage share; generating code needs a copy.
    ztSHADER* shader() const {
        // The skeleton is cached for each stage, so a second call for the same stage overwrites
        // what the first returned. Old instructions are blanked first, because this case may be
        // shorter than the last.
        ztSHADER* shader = skeleton(stage_);
        std::ranges::fill(tzc::codeOf(shader), ztSL_INSTRUCTION{});
        std::ranges::copy(code_, shader->code);
        return shader;
    }

    EvalInput input;
    // An index into the shader's code, behind the instructions that set up the operands.
    uint32_t start;  // of the pattern's instructions

  private:
    using Source = tzc::sl::Source;
    using Target = tzc::sl::Target;
    // What an operand's values must satisfy for the result to be defined and comparable. Address
    // is no range of values but stands for the storage block itself.
    enum class Domain {
        Any,
        Positive,
        Unit,
        Divisor,
        Small,
        Offset,
        Address
    };

    // Temps 1 to 3 are the outputs of the skeleton and 8 to 13 its array of six. New temps start
    // at 16, clear of both, so these numbers and the skeleton's text must change together.
    enum : uint32_t {
        kLow = 1,
        kHigh,
        kOthers,
        kIndex,
        kArray = 8,
        kFirstFree = 16
    };
    // The positions of the uniforms in the skeleton's text, the storage block included; they must
    // keep the order of the declarations.
    enum : uint32_t {
        kValues,
        kPlain,
        kShadow,
        kCubes,
        kPicture,
        kVolume,
        kData
    };
    // Must equal the size of u in the skeleton. As newUniform() takes two registers at a time, a
    // case can draw 20 uniforms before at() throws.
    static constexpr uint32_t kUniformRegisters = 40, kLength = 64;

    static ztSHADER* skeleton(const std::string& stage) {
        static std::map<std::string, LegacyShaderPtr> made;
        // Parsing is done once for each stage, and the map keeps the shader alive for later cases.
        if (made.contains(stage)) return made[stage].get();
        std::string text = (stage == "kernel" ? "vertex" : stage) + R"(
            attribute float4 a0
            attribute float4 a1
            uniform float4 u[40]
            uniform sampler2D plain[3]
            uniform sampler2DShadow shadow
            uniform samplerCubeArrayShadow cubes
            uniform image2D picture
            uniform image3D volume
            storageblock data size(256)
            variable float4 array[6] = t8
            output float4 low = t1
            output float4 high = t2
            output float4 others = t3
            )";
        // These moves only make room: shader() overwrites them, so a case may have up to kLength
        // instructions.
        for (uint32_t i = 0; i < kLength; ++i) text += "MOV t99, a0\n";
        ztSHADER* shader = (made[stage] = parseLegacy(text)).get();
        // A kernel is parsed as a vertex shader, and just its type is changed afterwards.
        if (stage == "kernel") shader->type = ztSHADER_TYPE_CL;
        return shader;
    }

    // Takes one number from the generator whatever the count, so the outcome does not shift the
    // draws after it.
    static bool oneIn(std::minstd_rand& random, uint32_t count) {
        return (random() >> 8) % count == 0;
    }
    static uint32_t below(std::minstd_rand& random, uint32_t count) {
        return (random() >> 8) % count;
    }
    // A value that is listed twice is twice as likely.
    static uint32_t pick(std::minstd_rand& random, std::initializer_list<uint32_t> values) {
        return values.begin()[below(random, values.size())];
    }
    // In a plain case this is false without a draw, which turns off the modifiers, the jumps into
    // the middle and the other extras.
    bool sometimes(uint32_t count) { return !isPlain_ && oneIn(details_, count); }
    bool has(std::initializer_list<uint32_t> opcodes) const {
        return std::ranges::any_of(
            rows_, [&](auto& row) { return std::ranges::count(opcodes, row.opcode); });
    }
    // True if one instruction of the pattern has at least one of the flags.
    bool hasFlag(uint32_t flags) const {
        return std::ranges::any_of(
            rows_, [&](auto& row) { return tzc::sl::opcodeInfo(row.opcode).flags & flags; });
    }

    void drawChip() {
        // The first number of minstd_rand grows in step with the seed: 48271 for seed 1, 96542 for
        // seed 2. Dropping a few keeps neighbouring shapes from starting alike.
        shape_.discard(3);
        stage_ = std::array{"fragment", "vertex", "kernel"}[below(shape_, 3)];
        // Overrides the stage after it was drawn, so the draws that follow stay in step with those
        // of other patterns.
        if (has({ztSL_KILL, ztSL_TEXBIAS, ztSL_TEXLODQ})) stage_ = "fragment";
        ztHW_CAPS* caps = ztGetHWCaps();
        for (const uint32_t feature :
             {TZC_HW_UNIFORM_BLOCKS, TZC_HW_FULL_LINKER, TZC_HW_LODQ_FLUSH, TZC_HW_EXTENDED_INSTS,
              TZC_HW_FLOOR_CEIL_SIGN, TZC_HW_SQRT_SIN_COS, TZC_HW_DIV_TRIG_PI, TZC_HW_DUAL16,
              TZC_HW_NARROW_INT, TZC_HW_IMMEDIATES, TZC_HW_INT_JMP_COMPARE, TZC_HW_VERTEX_ID_INPUTS,
              TZC_HW_INT_TYPE_FIELD, TZC_HW_INT_TYPE_FIELD2, TZC_HW_FMA, TZC_HW_MEMORY_DEST})
            ztHW_SetFeature(caps, feature, oneIn(shape_, 2));
        // One draw for the three options, so they are on or off together.
        uint32_t* options = ztGetOptimizerOption();
        options[ztOPTION_INSERT_NOP_MUL] = options[ztOPTION_INSERT_NOP_DP3] =
            options[ztOPTION_INSERT_NOP_DP4] = oneIn(shape_, 8);
        // Halves hold no address and no wide integer.
        isDual16_ = stage_ == "fragment" && ztHW_HasFeature(caps, TZC_HW_DUAL16) &&
                    has({ztSL_MUL, ztSL_SUB, ztSL_DP2, ztSL_DP3, ztSL_DP4, ztSL_NORM}) &&
                    !has({ztSL_FLOOR, ztSL_PRE_LOG2});
        // The options must agree with isDual16_, since later draws leave out special constants,
        // indexed uniforms and an indexed result when it is set.
        options[ztOPTION_DUAL16_GIVEN] = 1;
        options[ztOPTION_DUAL16_MODE] = isDual16_ ? 3 : 0;
    }

    void drawFormats() {
        const auto anyInteger = [&] {
            return pick(shape_, {ztSL_INT, ztSL_INT, ztSL_UINT, ztSL_UINT, ztSL_INT8, ztSL_UINT8,
                                 ztSL_INT16, ztSL_UINT16, ztSL_INT64, ztSL_UINT64});
        };
        // Two cases in three give an integer; of the floats, one in four is a half.
        const auto any = [&] {
            return oneIn(shape_, 3)
                       ? pick(shape_, {ztSL_FLOAT, ztSL_FLOAT, ztSL_FLOAT, ztSL_FLOAT16})
                       : anyInteger();
        };
        const auto onlyOf = [&](std::initializer_list<uint32_t> opcodes) {
            return std::ranges::all_of(
                rows_, [&](auto& row) { return std::ranges::count(opcodes, row.opcode); });
        };
        // Drawn whether or not it is used. The branches below run from the strictest demand to the
        // loosest and the first that fits decides, so a pattern with a bit range and an AND gets a
        // 32-bit integer.
        const uint32_t word = pick(shape_, {ztSL_INT, ztSL_UINT});
        if (has({ztSL_BITRANGE, ztSL_BITRANGE1, ztSL_FINDLSB, ztSL_FINDMSB, ztSL_UCARRY,
                 ztSL_GETEXP, ztSL_GETMANT, ztSL_POPCOUNT, ztSL_BIT_REVERSAL, ztSL_BYTE_REVERSAL,
                 ztSL_IMAGE_ADDR, ztSL_IMAGE_ADDR_3D, ztSL_F2I, ztSL_LONGLO, ztSL_LONGHI}) ||
            hasFlag(tzc::sl::kAtomic))
            format_ = word;
        else if (has({ztSL_AND_BITWISE, ztSL_OR_BITWISE, ztSL_XOR_BITWISE, ztSL_NOT_BITWISE,
                      ztSL_LSHIFT, ztSL_RSHIFT, ztSL_ROTATE, ztSL_LEADZERO, ztSL_MULHI, ztSL_ADDSAT,
                      ztSL_SUBSAT, ztSL_MULSAT}))
            format_ = anyInteger();
        else if (has({ztSL_MOV_LONG}))
            format_ = ztSL_INT64;
        else if (has({ztSL_SIGN}) && rows_.size() == 1)
            format_ = pick(shape_, {ztSL_FLOAT, ztSL_INT, ztSL_INT16});
        else if (has({ztSL_MULLO}) && rows_.size() == 1)
            format_ = any();
        else if (!isDual16_ &&
                 onlyOf({ztSL_MOV, ztSL_MOVA, ztSL_ADD, ztSL_SUB, ztSL_MUL, ztSL_DIV, ztSL_MOD,
                         ztSL_NEG, ztSL_ABS, ztSL_MIN, ztSL_MAX, ztSL_CONV, ztSL_LOAD, ztSL_STORE,
                         ztSL_STORE1, ztSL_JMP, ztSL_SET, ztSL_CMP, ztSL_CLAMP0MAX}))
            format_ = any();
        else
            format_ = ztSL_FLOAT;

        // Operands share the format of the result unless the pattern converts between the two; the
        // lines below then replace it.
        sourceFormat_ = format_;
        if (has({ztSL_CONV})) sourceFormat_ = any();
        if (has({ztSL_I2F})) sourceFormat_ = anyInteger();
        if (has({ztSL_F2I, ztSL_GETEXP, ztSL_GETMANT})) sourceFormat_ = ztSL_FLOAT;
        if (has({ztSL_LONGLO, ztSL_LONGHI})) sourceFormat_ = ztSL_UINT64;
        if (has({ztSL_MOV_LONG})) sourceFormat_ = ztSL_UINT;
        // A comparison may look at another format than the one it selects or moves. This is left
        // out where the first operand is also the result, since one temp cannot have both formats.
        if (has({ztSL_JMP, ztSL_JMP_ANY, ztSL_KILL, ztSL_SET, ztSL_CMP}) && rows_.size() != 3 &&
            rows_[0].sources[0] != rows_.back().dest && oneIn(shape_, 3))
            sourceFormat_ = pick(shape_, {ztSL_FLOAT, ztSL_INT, ztSL_UINT, ztSL_INT16});
        // When set, drawOperand() gives constants wherever the domain and the format allow them.
        constantsFirst_ = oneIn(shape_, 4);
        // Before the details have a say in what the shape draws: the image chooses the pattern.
        image_ = oneIn(shape_, 3) ? kVolume : kPicture;
    }

    // ---- values

    uint64_t drawValue(uint32_t format, Domain domain) {
        // From -8 to 8. The float domains below derive their values from this one number, so they
        // stay small and mostly exact.
        const int32_t small = below(details_, 17) - 8;
        if (tzc::sl::isFloat(format)) {
            float value = small * 0.5f + (oneIn(details_, 4) ? 0.25f : 0);
            // At least 0.25, so logarithms, roots and projective divisions stay away from zero.
            if (domain == Domain::Positive) value = std::fabs(value) + 0.25f;
            if (domain == Domain::Unit) value = small / 8.0f;
            // A power of two from 0.25 to 4 with either sign, so its reciprocal is exact and it is
            // not zero. 5 gives 2, and -8 gives -0.25.
            if (domain == Domain::Divisor) value = std::ldexp(small & 1 ? 1.0f : -1.0f, small / 4);
            // Scaled past the ends of the integer types, so that a saturating conversion has
            // something to clamp: -4 * 100 is below the -128 of a signed byte.
            if (clamps_) value *= pick(details_, {1, 100, 30000, 2000000000});
            return format == ztSL_FLOAT16 ? floatToHalf(value) : std::bit_cast<uint32_t>(value);
        }
        // 0 to 3, which is a valid shift even for 8 bits. Bit ranges get 0, 5, 10 or 15, so two of
        // them add up to at most 30.
        if (domain == Domain::Small)
            return below(details_, 4) * (has({ztSL_BITRANGE, ztSL_BITRANGE1}) ? 5 : 1);
        // Multiples of 8 up to 56, so 64-bit accesses are aligned and even four such values end
        // well inside the 256 bytes of the block.
        if (domain == Domain::Offset) return 8 * below(details_, 8);
        // Half of the integers are small, the others spread over 64 bits. One draw has 31 bits, so
        // three are shifted by 34, 7 and 0 to cover them all.
        uint64_t bits = oneIn(details_, 2) ? small : uint64_t{details_()} << 34 ^ uint64_t {
            details_()
        } << 7 ^ details_();
        const EvalFormat by = evalFormatOf(format);
        // Adding one catches 0 and -1 in a single test, after the cut to the format: for 8 bits,
        // 0xff + 1 fits to 0. Zero cannot divide, and the lowest integer divided by -1 overflows.
        if (domain == Domain::Divisor && by.fit(bits + 1) <= 1) bits = 3;
        return by.fit(bits);
    }

    // Picks just from the first `width` channels, so a temp with fewer written channels is not
    // read beyond them. With two bits for each position, one case in four repeats a single
    // channel, as does an operand that must be a scalar.
    uint32_t drawSwizzle(uint32_t width) {
        if (isOneChannel_ || oneIn(details_, 4)) return tzc::sl::replicate(below(details_, width));
        uint32_t swizzle = 0;
        for (uint32_t position = 0; position < 4; ++position)
            swizzle |= below(details_, width) << 2 * position;
        return swizzle;
    }

    // Two registers, for a 64-bit value; the next two have values of the same kind.
    Source newUniform(uint32_t format, Domain domain, uint32_t precision = ztPRECISION_HIGH) {
        // The low words go into the first register and the high words into the second: 0x100000002
        // becomes 2 in u[reg] and 1 in u[reg + 1].
        const uint32_t reg = std::exchange(nextUniform_, nextUniform_ + 2);
        for (uint32_t i = 0; i < 4; ++i) {
            const uint64_t value = drawValue(format, domain);
            input.values["u"].at(4 * reg + i) = value;
            input.values["u"].at(4 * reg + 4 + i) = value >> 32;
        }
        return tzc::sl::makeSource(ztSL_KIND_UNIFORM, kValues, ztSL_SWIZZLE_XYZW, format, precision)
            .atOffset(reg);
    }
    // With the values of that uniform.
    Source inAttribute(const Source& uniform, uint32_t width) {
        // Copies the four words of the uniform's first register only, so a 64-bit value cannot
        // come this way.
        const auto words = input.values["u"].begin() + 4 * uniform.offset();
        input.values["a" + std::to_string(nextAttribute_)] = {words, words + 4};
        return tzc::sl::makeSource(ztSL_KIND_ATTRIBUTE, nextAttribute_++, drawSwizzle(width),
                                   uniform.format, uniform.precision);
    }
    Target newTemp(uint32_t format, uint32_t enable) {
        // Numbers go up by two, which leaves the second register of a 64-bit value free.
        return tzc::sl::target(std::exchange(nextTemp_, nextTemp_ + 2), enable, format,
                               drawPrecision());
    }
    uint32_t drawPrecision() { return pick(shape_, {ztPRECISION_MEDIUM, ztPRECISION_HIGH}); }
    // Writes to code_ at once, while the pattern's own instructions gather in a separate run. So
    // whatever prepares an operand ends up before the pattern, even if it is drawn in the middle
    // of it.
    Source moved(const Target& target, const Source& source) {
        code_.push_back(tzc::sl::instruction(ztSL_MOV, target, source));
        return target.read();
    }

    Source drawOperand(uint32_t format, Domain domain, bool mustBeTemp = false) {
        using namespace tzc;
        const uint32_t precision = drawPrecision();
        // These draws come from the shape and are made whether or not they are used; oneIn()
        // stands before the test of the domain for that reason.
        const bool isUniform = oneIn(shape_, 2),
                   isSpecial = oneIn(shape_, 4) && domain == Domain::Any;
        const float special = std::array{0.0f, 0.0f, 1.0f, 1.0f, 0.6931472f}[below(shape_, 5)];
        Source source =
            domain == Domain::Address
                ? sl::makeSource(ztSL_KIND_UNIFORM, kData, ztSL_SWIZZLE_XXXX, format, precision)
                : newUniform(format, domain, precision);
        // 0 and 5 are temps, 1 a uniform, 2 a constant, 3 an attribute and 4 an indexed uniform. A
        // kind that the format or the domain rules out falls through to the uniform in the last
        // branch.
        const uint32_t kind = mustBeTemp                             ? 0
                              : isPlain_ || (isDual16_ && isUniform) ? 1
                                                                     : below(details_, 6);
        if (isSpecial && !mustBeTemp && !isDual16_)
            return sl::constant(
                sl::isFloat(format) ? std::bit_cast<uint32_t>(special) : uint32_t(special), format);
        if ((kind == 2 || (constantsFirst_ && !mustBeTemp)) && domain != Domain::Address &&
            format != ztSL_FLOAT16) {
            const uint64_t value = drawValue(format, domain);
            source =
                sl::constant(sl::isLong(format) ? int64_t(value) >> 20 : value, format, precision);
        } else if (kind == 3 && nextAttribute_ < 2 && domain != Domain::Address &&
                   !sl::isLong(format)) {
            source = inAttribute(source, 4);
        } else if (kind == 4 && domain != Domain::Address && !isDual16_) {
            source = source.swizzled(drawSwizzle(4));
            // Splits the register into an index in a temp and a fixed offset: register 6 becomes
            // index 4 plus offset 2, so both parts of the address are put to use.
            const uint32_t offset = source.offset();
            const Source index =
                moved(newTemp(ztSL_INT, ztSL_ENABLE_Y), sl::constant(offset - offset % 4));
            source = source.atOffset(offset % 4).indexedBy(index.number(), cg::Y);
        } else if (kind == 0 || kind == 5) {
            // Just the first `width` channels are written, and the swizzle drawn below is limited
            // to them.
            const uint32_t width = 1 + below(details_, 4);
            // Only the low bits of a narrow integer count, whatever wrote them.
            const bool isCut =
                evalFormatOf(format).width < 32 && !sl::isFloat(format) && sometimes(2);
            // Spoils the upper 16 bits of the words and then moves them as 32-bit integers, so the
            // temp holds a narrow value with rubbish above it. Code that forgets to cut the value
            // off gives a different result.
            for (uint32_t i = 0; i < 4 && isCut; ++i)
                input.values["u"][4 * source.offset() + i] ^= 0x5a5a0000;
            const uint32_t written = isCut ? uint32_t{ztSL_UINT} : format;
            source = moved(newTemp(written, sl::firstComponents(width)), source.as(written))
                         .as(format)
                         .withPrecision(precision);
            source.swizzle = drawSwizzle(width);
            // Remembered for overlapOrFresh(), which may let the result overwrite the first of
            // them.
            if (domain == Domain::Any) temps_.push_back(source);
        } else {
            source = source.swizzled(drawSwizzle(4));
        }
        // A negation or an absolute value could take the value out of a narrower domain, such as
        // making a positive operand negative, so only unrestricted 32-bit operands get them.
        const bool mayModify = domain == Domain::Any && !mustBeTemp && !sl::isLong(format) &&
                               evalFormatOf(format).width == 32 &&
                               !has({ztSL_ADDSAT, ztSL_SUBSAT, ztSL_MULSAT});
        source.negate = mayModify && sometimes(6);
        source.absolute = mayModify && sometimes(6) && format != ztSL_UINT;
        return source;
    }

    // The special cases return first, from memory and images to textures, shifts and bit ranges.
    // What is left is an ordinary operand, for which only the format and the domain remain to be
    // chosen.
    Source drawSource(uint32_t row, uint32_t slot, bool mustBeTemp) {
        using namespace tzc;
        const uint32_t opcode = rows_[row].opcode, flags = sl::opcodeInfo(opcode).flags;
        const auto isAny = [&](auto... opcodes) { return mcIsAny(opcode, opcodes...); };
        const auto uniform = [](uint32_t number) {
            return sl::makeSource(ztSL_KIND_UNIFORM, number, ztSL_SWIZZLE_XYZW, ztSL_FLOAT,
                                  ztPRECISION_HIGH);
        };
        const bool accesses = has({ztSL_LOAD, ztSL_STORE, ztSL_STORE1}) || hasFlag(sl::kAtomic);
        // The first operand of a memory access is the block's address and the second the offset in
        // it. An ADD in such a pattern computes the address, so its operands are treated alike.
        if (accesses && (slot == 0 || isAny(ztSL_LOAD, ztSL_STORE, ztSL_ADD)))
            return drawOperand(ztSL_UINT, slot ? Domain::Offset : Domain::Address);
        if (hasFlag(sl::kImageAccess)) {
            // The first operand is the image itself, the second a coordinate from 0 to 3.
            if (slot) return drawOperand(ztSL_INT, Domain::Small);
            return uniform(image_).as(format_);
        }
        if (opcode == ztSL_TEXGATHER && slot == 0) return sl::constant(int32_t(below(details_, 4)));
        if (opcode == ztSL_TEXGATHER && !has({ztSL_TEXLDPCF})) return {};
        // The first operand of a load or modifier is the sampler. The three instructions excepted
        // here have an ordinary value in that place.
        if (flags & (sl::kTextureLoad | sl::kTextureModifier) && slot == 0 &&
            !isAny(ztSL_TEXGRAD, ztSL_TEXU, ztSL_TEXU_LOD)) {
            if (!has({ztSL_TEXLDPCF, ztSL_TEXLDPCFPROJ}))
                return uniform(kPlain).atOffset(below(details_, 3));
            const bool mayBeCubes = has({ztSL_TEXBIAS}) && has({ztSL_TEXLDPCF}) &&
                                    ztHW_HasFeature(ztGetHWCaps(), TZC_HW_FULL_LINKER);
            return uniform(mayBeCubes && oneIn(shape_, 2) ? kCubes : kShadow);
        }
        if (has({ztSL_TEXFETCH_MS})) return drawOperand(ztSL_INT, Domain::Small);
        if (opcode == ztSL_TEXLD && has({ztSL_MOV}) && oneIn(shape_, 2))
            return inAttribute(newUniform(ztSL_FLOAT, Domain::Unit), sometimes(4) ? 4 : 3);
        // Projective loads divide by a coordinate, so theirs are kept at 0.25 or above; the rest
        // use -1 to 1.
        if (hasFlag(sl::kTextureLoad))
            return drawOperand(ztSL_FLOAT, has({ztSL_TEXLDP, ztSL_TEXLDPCFPROJ, ztSL_TEXLODQ})
                                               ? Domain::Positive
                                               : Domain::Unit);
        if (isAny(ztSL_BITRANGE, ztSL_BITRANGE1) ||
            (slot && isAny(ztSL_LSHIFT, ztSL_RSHIFT, ztSL_ROTATE)))
            return drawOperand(format_, Domain::Small);

        Domain domain = Domain::Any;
        if (has({ztSL_POW, ztSL_LOG, ztSL_PRE_LOG2, ztSL_SQRT, ztSL_RSQ}) && !(opcode == ztSL_MUL))
            domain = Domain::Positive;
        if (isAny(ztSL_ASIN, ztSL_ACOS, ztSL_TAN, ztSL_TANPI)) domain = Domain::Unit;
        if (opcode == ztSL_RCP || (slot && isAny(ztSL_DIV, ztSL_MOD))) domain = Domain::Divisor;
        // A negative float has no defined value in an unsigned integer, so unsigned conversions
        // get positive operands unless they saturate, which gives clamps_ its negative values to
        // work on.
        if (truncatesIndex() ||
            (isAny(ztSL_CONV, ztSL_F2I) && !clamps_ && !sl::isSigned(format_)) ||
            (slot && opcode == ztSL_CLAMP0MAX))
            domain = Domain::Positive;
        // In a pair that selects, the second operand is what gets written and has the format of
        // the result, while the first is compared and has the format of the sources.
        const bool isValue =
            isAny(ztSL_MOV) || (slot && (isSelectHalf(row) || (row && isSelectHalf(row - 1))));
        return drawOperand(isValue ? format_ : sourceFormat_, domain, mustBeTemp);
    }

    // ---- instructions

    bool isNarrow() const { return evalFormatOf(format_).width < 32; }
    // A longer pattern that begins with SIGN yields an integer that writeOutputs() uses to index
    // u. Its operands are therefore positive, and its result is neither saturated nor itself
    // indexed.
    bool truncatesIndex() const { return rows_[0].opcode == ztSL_SIGN && rows_.size() > 1; }
    // The first of the two.
    bool isSelectHalf(uint32_t row) const {
        // The pair is the last two rows, so only the second to last can be its first half.
        return row + 2 == rows_.size() && mcIsAny(rows_[row].opcode, ztSL_SET, ztSL_CMP);
    }
    bool isReadLater(uint32_t row) const {
        // True for a value that passes between rows. The number of the final result does not
        // count, even if a row in between reads it. References are compared with both signs, as a
        // minus means a negated operand.
        const int8_t dest = rows_[row].dest;
        return dest && dest != rows_.back().dest &&
               std::ranges::any_of(rows_.subspan(row + 1), [&](auto& later) {
                   return std::ranges::count(later.sources, dest) +
                          std::ranges::count(later.sources, -dest);
               });
    }

    uint32_t drawCondition(uint32_t row, uint32_t before) {
        uint32_t inverse;
        // The second half takes the opposite condition of the first, so together they write one
        // value or the other. A condition without an inverse is used again as it is.
        if (row && isSelectHalf(row - 1))
            return ztSL_InvertCondition(before, &inverse) ? inverse : before;
        if (isSelectHalf(row))
            return oneIn(shape_, 3) ? ztSL_COND_NZ + below(shape_, 9)
                                    : pick(shape_, {ztSL_COND_Z, ztSL_COND_NZ});
        if (row ||
            !mcIsAny(rows_[row].opcode, ztSL_JMP, ztSL_JMP_ANY, ztSL_KILL, ztSL_SET, ztSL_CMP))
            return ztSL_ALWAYS;
        return 1 + below(shape_, oneIn(shape_, 2) ? 6 : ztSL_CONDITION_COUNT - 1);
    }

    Target drawResult() {
        using namespace tzc;
        // From 1 to 15, so at least one channel is written. A detailed case draws it anew from the
        // details, which lets one shape appear with many enables; 64-bit results keep the one from
        // the shape.
        uint32_t enable = 1 + below(shape_, 15);
        if (!isPlain_ && !sl::isLong(format_)) enable = 1 + below(details_, 15);
        if (has({ztSL_NORM})) enable = sl::firstComponents(2 + below(shape_, 3));
        if (has({ztSL_CROSS})) enable = ztSL_ENABLE_XYZ;
        if (has({ztSL_IMAGE_WR, ztSL_IMAGE_WR_3D})) enable = ztSL_ENABLE_XYZW;
        Target result = newTemp(format_, enable);
        // The index is 2 and the fixed offset 1, so the result lands in t11, the fourth of the six
        // elements from t8 on.
        if (!sl::isLong(format_) && !isDual16_ && !truncatesIndex() && sometimes(6)) {
            const Source index = moved(newTemp(ztSL_INT, ztSL_ENABLE_X), sl::constant(2));
            result.setNumber(kArray);
            result = result.atOffset(1).indexedBy(index.number());
        }
        // What it held before must stay in the other channels.
        const uint32_t held =
            has({ztSL_STORE}) && isNarrow() && oneIn(shape_, 2) ? uint32_t{ztSL_INT} : format_;
        moved(result.as(held).only(sometimes(2) ? enable
                                                : sl::firstComponents(std::bit_width(enable))),
              newUniform(held, Domain::Any));
        isPrefilled_ = true;
        return result;
    }

    // Rows refer to operands by number. The maps turn equal numbers into the same source or temp,
    // so a value that the pattern names twice really is the same operand.
    void writePattern(Target& result, std::vector<ztSL_INSTRUCTION>& run) {
        using namespace tzc;
        std::map<int8_t, Source> operands;
        std::map<int8_t, Target> targets = {{rows_.back().dest, result}};
        for (uint32_t row = 0; row < rows_.size(); ++row) {
            const ztCG_PATTERN_ROW& wanted = rows_[row];
            const uint32_t opcode = wanted.opcode;
            // An address that a later memory write uses must be an unsigned integer, whatever the
            // format of the data.
            const bool isAddress = mcIsAny(opcode, ztSL_ADD, ztSL_LOAD) && isReadLater(row) &&
                                   sl::opcodeInfo(rows_.back().opcode).flags & sl::kWritesMemory;
            Target target = targets.contains(wanted.dest) ? targets[wanted.dest] : result;
            // A value between rows gets a temp of its own with all channels; connectProducers()
            // later cuts the enable to what is read.
            if (isReadLater(row))
                target = targets[wanted.dest] =
                    newTemp(isAddress ? uint32_t{ztSL_UINT} : format_, ztSL_ENABLE_XYZW);
            else if (rows_[0].opcode == ztSL_MOV && row + 1 < rows_.size())
                target.enable = (1 + below(details_, 15)) &
                                sl::firstComponents(std::bit_width(uint32_t{result.enable}));
            // The mask above can remove each channel that was drawn: z alone within an enable of x
            // leaves nothing. The full enable then takes its place.
            if (!target.enable) target.enable = result.enable;
            ztSL_INSTRUCTION inst = sl::instruction(opcode, target);
            inst.target.condition = drawCondition(row, row ? run.back().target.condition : 0);
            isOneChannel_ = opcode == ztSL_JMP && !sometimes(4);
            for (const uint32_t slot : {0, 1}) {
                const int8_t reference = std::abs(wanted.sources[slot]);
                // Zero stands for no operand, and the sign, applied below, for a negation.
                if (!reference || (opcode == ztSL_F2I && slot)) continue;
                if (opcode == ztSL_JMP && reference == rows_.back().dest) {
                    // A jump tests one scalar, so the result is narrowed to its lowest channel: an
                    // enable of yz becomes y.
                    result = targets[reference] =
                        result.only(1u << std::countr_zero(uint32_t{result.enable}));
                    operands[reference] = result.read();
                } else if (targets.contains(reference)) {
                    operands[reference] = targets[reference].read().withPrecision(drawPrecision());
                } else if (!operands.contains(reference)) {
                    operands[reference] = drawSource(row, slot, false);
                }
                sl::setSource(inst, slot, operands[reference]);
                // Exclusive or, because the drawn operand may already be negated, and two
                // negations cancel out.
                inst.source[slot].negate ^= wanted.sources[slot] < 0;
            }
            if (opcode == ztSL_SUB && rows_.size() == 2 && row && format_ == ztSL_FLOAT)
                inst.source[1].negate ^= oneIn(shape_, 4);
            // The second operand of a conversion names the format of the first, so it cannot be
            // drawn.
            if (opcode == ztSL_CONV) sl::setSource(inst, 1, sl::constant(sourceFormat_));
            // A subtraction without a first operand in the pattern is a negation and needs the
            // zero written out.
            if (opcode == ztSL_SUB && !wanted.sources[0])
                sl::setSource(inst, 0, sl::constant(0.0f));
            if (truncatesIndex() && rows_.size() == 3 && row == 1) {
                sl::setSource(inst, 0, operands[2]);
                inst.source[0].absolute = 1;
            }
            if (opcode == ztSL_BITRANGE1 && sl::sourceOf(inst, 0).isConstant())
                sl::setSource(inst, 0, sl::constant(0x703u));
            run.push_back(inst);
        }
    }

    // From the back: each producer writes what its readers read.
    void connectProducers(std::vector<ztSL_INSTRUCTION>& run) {
        using namespace tzc;
        const bool permutes = sometimes(2);
        // The last row may have left this set, and it would force the swizzle below to a single
        // channel.
        isOneChannel_ = false;
        const uint32_t swizzle = permutes ? drawSwizzle(4) : uint32_t{ztSL_SWIZZLE_XYZW};
        // Backwards, because the channels a row must write depend on what its readers read, and
        // that depends on the enables of those readers, which must be final by then.
        for (uint32_t row = rows_.size(); row-- > 0;) {
            if (!isReadLater(row)) continue;
            uint32_t enable = 0;
            for (uint32_t later = row + 1; later < rows_.size(); ++later) {
                for (const uint32_t slot : {0, 1}) {
                    if (std::abs(rows_[later].sources[slot]) != rows_[row].dest) continue;
                    // A bias is one scalar, so it takes the first channel of the shared swizzle in
                    // each position.
                    run[later].source[slot].swizzle =
                        run[later].opcode == ztSL_TEXBIAS ? sl::replicate(swizzle & 3) : swizzle;
                    // The union over every reader: if one reads x and another z, the producer
                    // writes xz.
                    enable |= sl::componentsRead(run[later].source[slot].swizzle,
                                                 sl::positionsRead(run[later]));
                }
            }
            run[row].target.enable = enable;
            run[row].saturate = sometimes(10) && !truncatesIndex();
        }
    }

    void write() {
        using namespace tzc;
        const bool isConversion = has({ztSL_CONV});
        const bool saturates = oneIn(shape_, isConversion ? 2 : 5);
        const uint32_t rounding = oneIn(shape_, isConversion ? 2 : 6) ? 1 + below(shape_, 4) : 0;
        // Scalars that live through it all.
        std::vector<Source> others;
        // At most three, holding 2.5, 1.5 and 0.5, so w of the third output stays free for the
        // value read through an index.
        for (uint32_t count = below(details_, 4); count--;)
            others.push_back(
                moved(sl::target(nextTemp_++, ztSL_ENABLE_X, ztSL_FLOAT, ztPRECISION_MEDIUM),
                      sl::constant(count + 0.5f).as(ztSL_FLOAT)));
        const size_t prefill = code_.size();
        Target result = drawResult();
        const size_t prefillEnd = code_.size();
        // Must be set before writePattern(), whose operands drawValue() scales by it, and after
        // drawResult(), whose old contents need no scaling.
        clamps_ = isConversion && saturates && sourceFormat_ == ztSL_FLOAT && !sl::isFloat(format_);
        std::vector<ztSL_INSTRUCTION> run;
        writePattern(result, run);
        connectProducers(run);
        run.back().saturate = saturates && !truncatesIndex() && !hasFlag(sl::kWritesMemory);
        run[0].rounding = rounding;
        if (sl::roleOf(run.back()) == sl::Role::Written &&
            !has({ztSL_JMP, ztSL_SET, ztSL_CMP, ztSL_MOV}) && !result.isIndexed())
            overlapOrFresh(result, run.back(), prefill, prefillEnd);

        // Only if the first row makes a value for a later one, and the jump does not split
        // instructions that belong together.
        const bool entersMiddle = run.size() > 1 && isReadLater(0) && run[0].opcode != ztSL_LOAD &&
                                  sl::groupEnd(run, 0) == 1 && sometimes(8);
        if (entersMiddle) {
            const bool isData = !hasFlag(sl::kWritesMemory | sl::kImageAccess);
            // Writes the first row's target in advance, so the path that jumps over that row finds
            // a value there too. The Divisor domain keeps it from being zero.
            moved(sl::targetOf(run[0]),
                  isData ? newUniform(format_, Domain::Divisor) : sl::sourceOf(run[0], 0));
            // The jump itself takes the next place and the pattern's first instruction the one
            // after, hence + 2: a jump at 10 goes to 12 and skips 11.
            code_.push_back(sl::instruction(ztSL_JMP,
                                            sl::target(code_.size() + 2, 0, 0).when(ztSL_COND_GZ),
                                            newUniform(ztSL_FLOAT, Domain::Any).x()));
        }
        // Taken after everything that appends set-up code, because the jump targets below are
        // counted from here.
        start = code_.size();
        if (sl::isJump(run[0])) {
            // A lone jump has no visible effect, so it gets a move to skip.
            if (run.size() == 1)
                run.push_back(sl::instruction(ztSL_MOV, result, newUniform(format_, Domain::Any)));
            // With four rows this is a choice: the first jump goes to the fourth row, and the
            // third row jumps past the end. With two, the jump passes over the single move.
            run[0].target.index = start + std::min<size_t>(run.size(), 3);
            if (run.size() > 2) run[2].target.index = start + run.size();
            // The targets are rebuilt without an enable, since a jump writes no channel; the place
            // and the condition carry over.
            for (ztSL_INSTRUCTION& inst : run)
                if (sl::isJump(inst))
                    sl::setTarget(
                        inst,
                        sl::target(inst.target.index, 0, format_).when(inst.target.condition));
        }
        code_.insert(code_.end(), run.begin(), run.end());
        writeOutputs(result, others, run);
    }

    // The result goes to a temp that it also reads, or to one that has no register yet.
    void overlapOrFresh(Target& result, ztSL_INSTRUCTION& last, size_t prefill, size_t prefillEnd) {
        using namespace tzc;
        // Reusing an operand's temp tests that the sources are read before the result overwrites
        // them. Both must be 64-bit or neither, as they take different numbers of registers.
        if (!temps_.empty() && sl::isLong(temps_[0].format) == sl::isLong(format_) &&
            sometimes(3)) {
            result.setNumber(temps_[0].number());
            last.target.index = result.index;
            isPrefilled_ = false;
        } else if (sometimes(2)) {
            // Blanked instead of removed, so the instructions behind them keep their positions.
            std::fill(code_.begin() + prefill, code_.begin() + prefillEnd, ztSL_INSTRUCTION{});
        }
    }

    void writeOutputs(const Target& result, const std::vector<Source>& others,
                      std::span<const ztSL_INSTRUCTION> run) {
        using namespace tzc;
        // With earlier contents in the result, the channels below the highest written one are put
        // out too, to show that they kept their values: an enable of z gives xyz.
        const uint32_t enable = isPrefilled_
                                    ? sl::firstComponents(std::bit_width(uint32_t{result.enable}))
                                    : result.enable;
        const Source value = result.only(enable).read();
        const auto output = [](uint32_t temp, uint32_t mask, uint32_t format) {
            return sl::target(temp, mask, format, ztPRECISION_MEDIUM);
        };
        // The outputs are 32 bits wide, so the low and the high words go to two of them.
        if (sl::isLong(format_)) {
            code_.push_back(sl::instruction(ztSL_LONGLO, output(kLow, enable, ztSL_UINT), value));
            code_.push_back(sl::instruction(ztSL_LONGHI, output(kHigh, enable, ztSL_UINT), value));
        } else if (!has({ztSL_STORE})) {
            // Only the low bits of a narrow value count.
            const bool widens = isNarrow();
            // Narrow values are widened by a conversion, which leaves the bits above them out of
            // the comparison. Patterns that store have no output here, as their result is in
            // memory.
            const uint32_t format =
                !widens ? format_ : uint32_t{sl::isFloat(format_) ? ztSL_FLOAT : ztSL_INT};
            code_.push_back(widens
                                ? sl::instruction(ztSL_CONV, output(kLow, enable, format), value,
                                                  sl::constant(format_))
                                : sl::instruction(ztSL_MOV, output(kLow, enable, format), value));
            // Whoever reads one result in between must still find it.
            const uint32_t row = below(details_, rows_.size());
            // A further reader of a value between rows: a fusion that drops the value would leave
            // this output wrong.
            const ztSL_INSTRUCTION& inst = run[row];
            if (isReadLater(row) && evalFormatOf(inst.target.format).width == 32 &&
                inst.opcode != ztSL_LOAD && sometimes(4))
                moved(output(kHigh, inst.target.enable, inst.target.format),
                      sl::targetOf(inst).read());
        }
        // Each scalar gets its own channel of the third output, so one that was overwritten during
        // the pattern can be told from the others.
        for (uint32_t i = 0; i < others.size(); ++i)
            moved(output(kOthers, 1u << i, ztSL_FLOAT), others[i]);
        // Uses the result as an index into u, reading it from its lowest written channel.
        if (truncatesIndex())
            moved(output(kOthers, ztSL_ENABLE_W, ztSL_FLOAT),
                  newUniform(ztSL_FLOAT, Domain::Any)
                      .atOffset(0)
                      .indexedBy(result.number(), std::countr_zero(uint32_t{result.enable})));
    }

    Rows rows_;
    std::minstd_rand shape_, details_;
    bool isPlain_;
    std::string stage_;
    bool isDual16_ = false, constantsFirst_ = false, clamps_ = false, isOneChannel_ = false,
         isPrefilled_ = false;
    // format_ is that of the result, sourceFormat_ that of the operands; they differ in
    // conversions and in some comparisons.
    uint32_t format_, sourceFormat_, image_;
    uint32_t nextTemp_ = kFirstFree, nextUniform_ = 0, nextAttribute_ = 0;
    std::vector<Source> temps_;
    std::vector<ztSL_INSTRUCTION> code_;
};
