// Outside this source, the conditions and actions of the lowering tables are known by longer names.
// Here they are, for those who look one up: each name with the words that the tables use for it.
// When a word goes, its line names what does the same now.
//
// A source file whose own words are on the right includes this at its end, with its part switched
// on, so that the compiler reads every line.
#pragma once

#include "lower/patterns/common.h"
#include "lower/patterns/long.h"
#include "lower/patterns/packed.h"
#include "lower/patterns/wide.h"

namespace tzc {
namespace {

// clang-format off

constexpr auto _tzcPat_CanRecomputeFirst = canRecomputeFirst;
constexpr auto _tzcPat_ClearCondition = clearCondition;
constexpr auto _tzcPat_ClearModAndRound = dropModifiers;
constexpr auto _tzcPat_CopySrc0Type = typeLikeSource0;
constexpr auto _tzcPat_CountPackedChannels = countComponents;
constexpr auto _tzcPat_DestHasFourChannels = writesChannels<4>;
constexpr auto _tzcPat_DestHasOneChannel = writesChannels<1>;
constexpr auto _tzcPat_DestHasThreeChannels = writesChannels<3>;
constexpr auto _tzcPat_DestHasTwoChannels = writesChannels<2>;
// The left side numbers chip flags in two ways, as context features and as hardware features, yet
// both come down to chipHas. Number 4 is TZC_HW_EXTENDED_INSTS under either prefix. To change what
// such a condition asks, change the template argument; the number in the name has no effect.
constexpr auto _tzcPat_HasCtxFeature2 = chipHas<TZC_HW_FULL_LINKER>;
constexpr auto _tzcPat_HasCtxFeature4 = chipHas<TZC_HW_EXTENDED_INSTS>;
constexpr auto _tzcPat_HasCtxFeature22 = chipHas<TZC_HW_IMMEDIATES>;
constexpr auto _tzcPat_HasCtxFeature35 = chipHas<TZC_HW_INT_TYPE_FIELD>;
constexpr auto _tzcPat_HasHwFeature4 = chipHas<TZC_HW_EXTENDED_INSTS>;
constexpr auto _tzcPat_HasHwFeature9 = chipHas<TZC_HW_FLOOR_CEIL_SIGN>;
constexpr auto _tzcPat_HasHwFeature10 = chipHas<TZC_HW_SQRT_SIN_COS>;
constexpr auto _tzcPat_HasHwFeature11 = chipHas<TZC_HW_DIV_TRIG_PI>;
// In these names 42 is TZC_HW_B0_REGISTER and 97 is TZC_HW_MOVBIX_ANY_MASK. On a chip with the
// first flag, exactly one of this condition and _tzcPat_HasHwFeature42Not97 holds. On a chip
// without it neither does, so two patterns split between them still leave that chip to a third.
constexpr auto _tzcPat_HasHwFeature42And97 = allOf<chipHas<TZC_HW_B0_REGISTER>, chipHas<TZC_HW_MOVBIX_ANY_MASK>>;
// This one asks for the shader kind in place of flag 97, so it can hold together with either of
// its two neighbours. Where both could match, the order of the patterns matters.
constexpr auto _tzcPat_HasHwFeature42ForVG = allOf<chipHas<TZC_HW_B0_REGISTER>, inVgShader>;
constexpr auto _tzcPat_HasHwFeature42Not97 = allOf<chipHas<TZC_HW_B0_REGISTER>, unless<chipHas<TZC_HW_MOVBIX_ANY_MASK>>>;
constexpr auto _tzcPat_HasTexldModifier = hasTexldModifier;
constexpr auto _tzcPat_IsCLComputeShader = inKernel;
// This asks about the instruction as a whole, while isInt64, further down as
// _tzcPat_IsOperand64Bit, looks at a single operand. The two are separate tests and one can't
// stand in for the other.
constexpr auto _tzcPat_IsCLLong = writesLong;
constexpr auto _tzcPat_IsDestAndSrc0BaseInt = isBetweenInts;
constexpr auto _tzcPat_IsDestBaseFloat = destIs<isFloat>;
constexpr auto _tzcPat_IsDestBaseIntOrBool = destIs<isIntOrBool>;
constexpr auto _tzcPat_IsDestBool = destIs<isBool>;
// Counts the written channels, just as _tzcPat_DestHasFourChannels does, and compares no mask. The
// machine tables have writesOnly for a comparison with a particular mask.
constexpr auto _tzcPat_IsDestEnableXYZW = writesChannels<4>;
constexpr auto _tzcPat_IsDestFloat = destIs<isFloat>;
constexpr auto _tzcPat_IsDestHalf = destIs<hasComponent<NUR_TYPE_HALF>>;
constexpr auto _tzcPat_IsDestHighp = destIs<isHighp>;
constexpr auto _tzcPat_IsDestInt16 = destIs<isInt16>;
constexpr auto _tzcPat_IsDestInt32 = destIs<isInt32>;
constexpr auto _tzcPat_IsDestIntOrBool = destIs<isIntOrBool>;
// The plain opposite of _tzcPat_IsDestHighp, so it accepts whatever precision isn't highp,
// including a destination for which no precision was set.
constexpr auto _tzcPat_IsDestNotHighp = unless<destIs<isHighp>>;
constexpr auto _tzcPat_IsDestNotOneComponent = unless<writesChannels<1>>;
// The negation wraps the pair of tests, not each test by itself. A packed float passes because it
// isn't an integer, and an unpacked int passes because it isn't packed; only a destination that is
// both is turned away. Writing unless around the two tests separately would refuse the first two
// as well.
constexpr auto _tzcPat_IsDestNotPackedInt = unless<destIs<isIntOrBool, isPacked>>;
constexpr auto _tzcPat_IsDestOneComponent = writesChannels<1>;
constexpr auto _tzcPat_IsDestPacked = destIs<isPacked>;
constexpr auto _tzcPat_IsDestPackedInt = destIs<isIntOrBool, isPacked>;
constexpr auto _tzcPat_IsDestPackedWide = destIs<isPacked, isWide>;
// The list is of component types, so a vector is judged by what it is made of. This and
// _tzcPat_IsDestUnsignedOrBool are not opposites: a float or half component is in neither list and
// fails both. Negating one to get the other would let floats through.
constexpr auto _tzcPat_IsDestSigned = destIs<hasComponent<NUR_TYPE_INT, NUR_TYPE_SHORT, NUR_TYPE_CHAR>>;
constexpr auto _tzcPat_IsDestThreeComponents = writesChannels<3>;
constexpr auto _tzcPat_IsDestTwoComponents = writesChannels<2>;
constexpr auto _tzcPat_IsDestUnsignedOrBool = destIs<hasComponent<NUR_TYPE_UINT, NUR_TYPE_USHORT, NUR_TYPE_UCHAR, NUR_TYPE_BOOL>>;
// Not the same test as chipHas<TZC_HW_FULL_LINKER>, which _tzcPat_HasCtxFeature2 uses. Keep the
// two apart when moving a condition from one pattern to another, since the chip flag alone doesn't
// stand for hasFullLinker.
constexpr auto _tzcPat_IsFullNewLinker = hasFullLinker;
constexpr auto _tzcPat_IsListedPatchId = needsPreciseAngles;
constexpr auto _tzcPat_IsNewRAEnabled = allocatesRegisters;
constexpr auto _tzcPat_IsNotCLKernel = unless<inKernel>;
constexpr auto _tzcPat_IsNotFragmentShader = unless<inFragmentShader>;
constexpr auto _tzcPat_IsNotFullNewLinker = unless<hasFullLinker>;
constexpr auto _tzcPat_IsOperand64Bit = isInt64;
constexpr auto _tzcPat_IsPlainCopy = isPlainCopy;
constexpr auto _tzcPat_IsScalarOrXRead = isSameEverywhere;
constexpr auto _tzcPat_IsShaderFlag80 = shaderHas<NUR_SHADERFLAG_HIGHP_OUTPUT_ARRAY>;
// The value is a template argument, which for a float needs C++20. Such arguments are told apart
// by their exact value, so 0.0f and -0.0f would give two different instantiations although they
// compare equal at run time.
constexpr auto _tzcPat_IsSrc0ImmF1 = sourceIs<0, isFloatValue<1.0f>>;
// isZero names no type, unlike isFloatValue<0.0f>, which the branch and comparison tables use
// where the zero has to be a float one.
constexpr auto _tzcPat_IsSrc0ImmZero = sourceIs<0, isZero>;
constexpr auto _tzcPat_IsSrc0Unsigned = sourceIs<0, isUnsigned>;
// Sources are counted from 0, so this is the second one. Both tests are put to that same source: a
// float that is computed fails on isLiteral, and an integer literal fails on isFloat.
constexpr auto _tzcPat_IsSrc1FloatImmOrConst = sourceIs<1, isFloat, isLiteral>;
constexpr auto _tzcPat_IsSrc1ImmZero = sourceIs<1, isZero>;
// The suffix makes no difference. This, _tzcPat_IsSrc1ImmZero and _tzcPat_IsSrc1ImmZeroB are one
// test, so a change to isZero reaches all three.
constexpr auto _tzcPat_IsSrc1ImmZeroRaw = sourceIs<1, isZero>;
constexpr auto _tzcPat_IsSrc2ImmZero = sourceIs<2, isZero>;
constexpr auto _tzcPat_IsSrc2ImmZeroRaw = sourceIs<2, isZero>;
constexpr auto _tzcPat_IsUnordered = isUnordered;
constexpr auto _tzcPat_IsWideOperand = isWide;
constexpr auto _tzcPat_LinkJumpAt = linkJumpAt;
// How far back the jump lies is fixed in the template argument, as a count of instructions in the
// sequence being emitted. Adding or removing an instruction between the jump and its target place
// calls for another number here, or the wrong instruction is linked.
constexpr auto _tzcPat_LinkJumpBack2 = linkJumpsBack<2>;
constexpr auto _tzcPat_LinkJumpBack3 = linkJumpsBack<3>;
// Two distances in one action link two jumps to the same place, one 3 back and one 6 back. An
// entry that used linkJumpsBack<3> alone would leave the farther one without its target.
constexpr auto _tzcPat_LinkJumpBack3And6 = linkJumpsBack<3, 6>;
constexpr auto _tzcPat_LinkJumpBack10 = linkJumpsBack<10>;
constexpr auto _tzcPat_LinkJumpBack21 = linkJumpsBack<21>;
constexpr auto _tzcPat_LinkJumpBack22 = linkJumpsBack<22>;
constexpr auto _tzcPat_MoveToNextRegister = advanceRegister;
// Exactly one of this and _tzcPat_NoConversionNeeded holds for an instruction, since the second is
// built from the first with unless. A pair of patterns guarded by them covers both cases without
// overlap, and a change to changesWidthOrValue moves the border for both at once.
constexpr auto _tzcPat_NeedsConversion = changesWidthOrValue;
constexpr auto _tzcPat_NegateOperand = negate;
// A pattern with this condition is switched off, as the answer is false whatever the instruction.
// The lambda captures nothing, so it converts to a plain function pointer and fits where the named
// conditions go. It ignores both arguments, which is why they have no names.
constexpr auto _tzcPat_Never = [](PatternContext*, NUR_Inst*) { return false; };
constexpr auto _tzcPat_NoConversionNeeded = unless<changesWidthOrValue>;
// Holds on chips that lack the flag, so a pattern guarded by it is passed over on chips that have
// TZC_HW_KEEP_JMP_OVER_JMP.
constexpr auto _tzcPat_NoHwFeature59 = unless<chipHas<TZC_HW_KEEP_JMP_OVER_JMP>>;
constexpr auto _tzcPat_NotCtxFeature4 = unless<chipHas<TZC_HW_EXTENDED_INSTS>>;
constexpr auto _tzcPat_ReadsOnlyFirstResult = readsOnlyFirstResult;
// The pick family works on the operand as it stands, which is why the intrinsic tables take an
// argument first and pick from it afterwards. The read family, such as readX behind
// _tzcPat_SetSwizzleX, is a separate set of actions; don't exchange the two because the channel
// letter agrees.
constexpr auto _tzcPat_ReplicateSwizzle0 = pickX;
constexpr auto _tzcPat_ReplicateSwizzle1 = pickY;
constexpr auto _tzcPat_ReplicateSwizzle2 = pickZ;
constexpr auto _tzcPat_ReplicateSwizzle3 = pickW;
constexpr auto _tzcPat_ReverseCondition = reverseCondition;
// onDest turns an operand action towards the destination. Without the wrapper, toLowPart would
// change the operand that the entry belongs to and leave the destination in its full type. The
// same holds for the other onDest lines, such as the pair toHighHalf and onDest<toHighHalf>.
constexpr auto _tzcPat_SetDestTo32BitPart = onDest<toLowPart>;
// The type travels from this operand to the destination. _tzcPat_SetTypeFromDest goes the other
// way, from the destination to the operand, so swapping the two overwrites the type that was meant
// to be the model.
constexpr auto _tzcPat_SetDestTypeFromOperand = typeDestLikeThis;
constexpr auto _tzcPat_SetDestTypeFromSrc0 = onDest<shapeLikeSource<0>>;
constexpr auto _tzcPat_SetEnableW = writeW;
constexpr auto _tzcPat_SetEnableX = writeX;
constexpr auto _tzcPat_SetEnableXIntType = writeIntX;
constexpr auto _tzcPat_SetEnableXY = writeXY;
constexpr auto _tzcPat_SetEnableXYZWVec4Symbol = writeAllOfVec4;
constexpr auto _tzcPat_SetEnableY = writeY;
// writeY runs first and the type of source 0 is put on afterwards, so the type left at the end is
// the one from the source rather than one that writeY may have chosen.
constexpr auto _tzcPat_SetEnableYTypeFromSrc0 = inTurn<writeY, typeLikeSource0>;
constexpr auto _tzcPat_SetEnableZ = writeZ;
constexpr auto _tzcPat_SetEnableZIntType = writeIntZ;
constexpr auto _tzcPat_SetFloatOne = setFloat<1.0f>;
constexpr auto _tzcPat_SetFullWriteIfAllPacked = markFullWriteIfAll;
constexpr auto _tzcPat_SetHighHalfDest = onDest<toHighHalf>;
constexpr auto _tzcPat_SetHighHalfDestType = onDest<toHighHalf>;
constexpr auto _tzcPat_SetHighHalfOperand = toHighHalf;
constexpr auto _tzcPat_SetHighHalfSource = toHighHalf;
constexpr auto _tzcPat_SetHighPrecision = makeHighp;
constexpr auto _tzcPat_SetIdentitySelect = selectInPlace;
constexpr auto _tzcPat_SetImmFloat0 = setFloat<0.0f>;
constexpr auto _tzcPat_SetImmFloat1 = setFloat<1.0f>;
// The hexadecimal form gives two to the power -126 exactly, the smallest positive normal float,
// about 1.18e-38 with the bits 0x00800000. A shortened decimal could round to a neighbour, and the
// neighbour below is a denormal, which hardware may flush to zero.
constexpr auto _tzcPat_SetImmFloatMinNormal = setFloat<0x1p-126f>;
constexpr auto _tzcPat_SetImmFloatMinus1 = setFloat<-1.0f>;
constexpr auto _tzcPat_SetImmInt0 = setInt<0>;
// INT32_MIN has the bits 0x80000000. The literal 0x80000000 itself has an unsigned type in C++,
// and passing it to a signed 32-bit template parameter would be a narrowing conversion, which
// doesn't compile.
constexpr auto _tzcPat_SetImmInt0x80000000 = setInt<INT32_MIN>;
constexpr auto _tzcPat_SetImmInt1 = setInt<1>;
constexpr auto _tzcPat_SetImmIntMinus1 = setInt<-1>;
// Zero has the same bits as in _tzcPat_SetImmInt0, but the immediate is typed as unsigned. The
// difference counts wherever a later condition or the choice of an instruction looks at the type
// of the operand.
constexpr auto _tzcPat_SetImmUint0 = setUint<0>;
constexpr auto _tzcPat_SetImmUint0xFFFF = setUint<0xffff>;
constexpr auto _tzcPat_SetImmUint1 = setUint<1>;
constexpr auto _tzcPat_SetImmUint16 = setUint<16>;
// The left side speaks of the operand alone, but the action changes the destination too. In an
// instruction that should keep its 64-bit destination, use toLowPart on the operand instead.
constexpr auto _tzcPat_SetLongOperandTo32BitType = bothToLowPart;
constexpr auto _tzcPat_SetLowHalfDest = onDest<toLowHalf>;
constexpr auto _tzcPat_SetLowHalfOperand = toLowHalf;
constexpr auto _tzcPat_SetOperandTo32BitType = bothToLowPart;
constexpr auto _tzcPat_SetOperandToLongUpperPart = takeUpperPart;
constexpr auto _tzcPat_SetPrecisionFromSource0 = precisionLikeSource0;
constexpr auto _tzcPat_SetPrecisionFromSrc0 = precisionLikeSource0;
constexpr auto _tzcPat_SetPrecisionHighp = readAsHighp;
constexpr auto _tzcPat_SetRoundRtz = setRounding<NUR_ROUND_RTZ>;
// by<> takes an action for source 1 and, after it, one for the destination: here source 1 becomes
// the integer 16 and the destination an int in x. Given a single action, as in by<setInt<23>>, it
// sets source 1 and the destination keeps its shape.
constexpr auto _tzcPat_SetSrc1I16DestInt = by<setInt<16>, writeIntX>;
constexpr auto _tzcPat_SetSwizzleFromDestEnable = readWrittenChannels;
constexpr auto _tzcPat_SetSwizzleW = readW;
constexpr auto _tzcPat_SetSwizzleX = readX;
// Four names here spell out where a value sits, and the right side says what it is. In the next
// register x holds the slice size in bytes, y the depth and z the format, while z of the register
// itself holds the size. If that layout moves, readSliceBytes, readDepth, readFormat and readSize
// must move together.
constexpr auto _tzcPat_SetSwizzleXIntNextReg = readSliceBytes;
constexpr auto _tzcPat_SetSwizzleXIntType = readIntX;
// A swizzle has four places, so with two channels the last one is repeated: x, y, y, y. For three
// channels it is x, y, z, z. This keeps the spare places from reading a channel that was never
// written.
constexpr auto _tzcPat_SetSwizzleXYYY = readXY;
constexpr auto _tzcPat_SetSwizzleXYZW = readXYZW;
constexpr auto _tzcPat_SetSwizzleXYZZ = readXYZ;
constexpr auto _tzcPat_SetSwizzleY = readY;
constexpr auto _tzcPat_SetSwizzleYUintNextReg = readDepth;
constexpr auto _tzcPat_SetSwizzleZ = readZ;
constexpr auto _tzcPat_SetSwizzleZIntType = readIntZ;
constexpr auto _tzcPat_SetSwizzleZUintNextReg = readFormat;
constexpr auto _tzcPat_SetSwizzleZUintType = readSize;
constexpr auto _tzcPat_SetSymbolPrecisionHighp = makeHighp;
constexpr auto _tzcPat_SetTypeAndEnableFromOperand = copyShape;
constexpr auto _tzcPat_SetTypeBoolSameChannelsBase = asBool;
constexpr auto _tzcPat_SetTypeFloat = asFloat;
constexpr auto _tzcPat_SetTypeFromDest = typeLikeDest;
constexpr auto _tzcPat_SetTypeFromDestB = typeLikeDest;
constexpr auto _tzcPat_SetTypeFromSrc0 = shapeLikeSource<0>;
constexpr auto _tzcPat_SetTypeFromSrc1 = shapeLikeSource<1>;
constexpr auto _tzcPat_SetTypeInt = asInt;
constexpr auto _tzcPat_SetTypeShort = asShort;
constexpr auto _tzcPat_SetTypeUint = asUint;
// Sets the type first and the precision second. asUint by itself, as in _tzcPat_SetTypeUint,
// doesn't ask for highp.
constexpr auto _tzcPat_SetTypeUintHighp = inTurn<asUint, readAsHighp>;
constexpr auto _tzcPat_SetTypeUnsigned = makeUnsigned;
constexpr auto _tzcPat_SetTypeUshort = asUshort;
constexpr auto _tzcPat_SetUpperOperandAndDest = bothToUpperPart;
constexpr auto _tzcPat_SparesMatchedSources = keepsFirstSources;

#ifdef TZC_NAMES_OF_ANY_ALL
constexpr auto _tzcPat_IsSrc0CharP3 = sourceIs<0, isPartOfChannel>;
constexpr auto _tzcPat_IsSrc0ShortP3 = sourceIs<0, isThreeShorts>;
constexpr auto _tzcPat_SetDestShortP4BySign = typeDestAsFourShorts;
constexpr auto _tzcPat_SetDestTypeInt = onDest<writeIntX>;
// 255 is 0xff, the eight lowest bits set. The immediate is put in place before markFullWrite, so
// that the mark lands on an instruction whose operand is already the final one.
constexpr auto _tzcPat_SetImmI255Full = inTurn<setInt<255>, markFullWrite>;
// The action is a member of the constant kLastOneTwice, not a function named on its own. That
// constant has to stay usable at compile time, or this constexpr initialiser no longer compiles.
constexpr auto _tzcPat_SetImmPackedSelect = kLastOneTwice.action;
constexpr auto _tzcPat_SetSrc1HighByteMask = toUnusedBytes;
constexpr auto _tzcPat_SetSrc1LowBytesMask = toUsedBytes;
constexpr auto _tzcPat_SetTypeCharP3BySign = asChars;
constexpr auto _tzcPat_SetTypeShortP3BySign = asShorts;
#endif

#ifdef TZC_NAMES_OF_ARITHMETIC
constexpr auto _tzcPat_ComposeSwizzlePrev1 = readSquaredChannels;
constexpr auto _tzcPat_ComposeSwizzlePrev2 = readSquaredChannels;
constexpr auto _tzcPat_HasHwFeature22AndDestRound = allOf<chipHas<TZC_HW_IMMEDIATES>, destIs<isRounded>>;
constexpr auto _tzcPat_IsDestSingleChannel = writesChannels<1>;
constexpr auto _tzcPat_IsSameSymbolAsPrevSrc0 = readsSameAsPrevious;
constexpr auto _tzcPat_IsSrc0Channels1 = sourceIs<0, hasChannels<1>>;
constexpr auto _tzcPat_IsSrc0Channels2 = sourceIs<0, hasChannels<2>>;
constexpr auto _tzcPat_IsSrc0Channels3 = sourceIs<0, hasChannels<3>>;
constexpr auto _tzcPat_IsSrc0Channels4 = sourceIs<0, hasChannels<4>>;
// The constants from here to 0x800000 take a float apart by its IEEE bits: 0x7f800000 covers the
// exponent, 0x7fffff the 23 mantissa bits, 23 brings the exponent down to bit 0, -127 removes the
// bias, and 0x800000 is the leading one that isn't stored. For 8.0f, bits 0x41000000, the masked
// exponent shifted right by 23 is 130, and 130 - 127 gives 3, as 8 is two cubed. The mask and the
// shift have to change together.
constexpr auto _tzcPat_SetSrc1I0x7f800000 = by<setInt<0x7f800000>>;
constexpr auto _tzcPat_SetSrc1I0x7fffff = by<setInt<0x7fffff>>;
constexpr auto _tzcPat_SetSrc1I23 = by<setInt<23>>;
constexpr auto _tzcPat_SetSrc1IMinus127 = by<setInt<-127>>;
constexpr auto _tzcPat_SetSrc1U0x800000 = by<setUint<0x800000>>;
constexpr auto _tzcPat_SwapSwizzlePairs = readZxyAndYzx;
#endif

#ifdef TZC_NAMES_OF_ARRAYS
constexpr auto _tzcPat_ClearOperandFlag16 = markIfUniform;
constexpr auto _tzcPat_IsCLLongNewRA = allOf<writesLong, allocatesRegisters>;
constexpr auto _tzcPat_IsCLLongNewRAFloat = allOf<writesLong, allocatesRegisters, sourceIs<1, isFloat>>;
// No allocatesRegisters here, unlike _tzcPat_IsCLLongNewRAFloat: arrayIsUniform takes its place.
// For the first source that single test stands for the whole of _tzcPat_IsSrc0UniformWithNewRA.
constexpr auto _tzcPat_IsCLLongUniformFloat = allOf<writesLong, arrayIsUniform, sourceIs<1, isFloat>>;
constexpr auto _tzcPat_IsCLLongUniformSrc0 = allOf<writesLong, arrayIsUniform>;
constexpr auto _tzcPat_IsNewRAFloatSrc0 = allOf<allocatesRegisters, sourceIs<0, isFloat>>;
constexpr auto _tzcPat_IsNewRAPerVertexDest = allOf<allocatesRegisters, destIs<isInAttributeMemory>>;
constexpr auto _tzcPat_IsNewRAPerVertexSrc0 = allOf<allocatesRegisters, sourceIs<0, isInAttributeMemory>>;
constexpr auto _tzcPat_IsNewRASrc1Float = allOf<allocatesRegisters, sourceIs<1, isFloat>>;
constexpr auto _tzcPat_IsNewRAUniformSrc1Float = allOf<arrayIsUniform, sourceIs<1, isFloat>>;
constexpr auto _tzcPat_IsSrc0UniformWithNewRA = arrayIsUniform;
constexpr auto _tzcPat_IsSrc1FloatRaw = sourceIs<1, isFloat>;
// For source 1 the two questions are spelled out, whether it is uniform and whether registers are
// allocated here. arrayIsUniform can't be used for it, as it speaks of the array and not of the
// second source.
constexpr auto _tzcPat_IsSrc1UniformWithNewRA = allOf<sourceIs<1, isUniform>, allocatesRegisters>;
constexpr auto _tzcPat_SetDestFloatTempBySrc0 = writeFloatAddress;
constexpr auto _tzcPat_SetDestFloatTempBySrc0Flag = inTurn<writeFloatAddress, markUniformIndex>;
constexpr auto _tzcPat_SetDestIntBySrc0Reads = typeAsIndex<NUR_TYPE_INT>;
constexpr auto _tzcPat_SetDestIntTempBySrc0 = writeIntAddress;
constexpr auto _tzcPat_SetDestIntTempBySrc0Flag = inTurn<writeIntAddress, markUniformIndex>;
// Three steps in order: the destination gets its integer address type, then the x channel of B0,
// and the uniform mark is decided last, once the operand has its final form.
constexpr auto _tzcPat_SetDestIntTempXFlag = inTurn<writeIntAddress, writeXOfB0, markIfUniform>;
constexpr auto _tzcPat_SetOperandFlag16 = markUniformIndex;
constexpr auto _tzcPat_SetSrc0TypeFloat = onSource<0, setType<NUR_TYPE_FLOAT>>;
constexpr auto _tzcPat_SetSrc0TypeInt = onSource<0, setType<NUR_TYPE_INT>>;
// To reach the upper part of a 64-bit element the index is moved on by kUpperPartOffset, which is
// 1 as the left side has it. Index 6 for the low part thus gives 7 for the upper one.
constexpr auto _tzcPat_SetSrc1I1DestIntX = by<setInt<kUpperPartOffset>, writeIntX>;
constexpr auto _tzcPat_SetSrc1TypeFloat = onSource<1, setType<NUR_TYPE_FLOAT>>;
constexpr auto _tzcPat_SetSrc1TypeInt = onSource<1, setType<NUR_TYPE_INT>>;
// The two sides part here: the operand is read as its low part while the destination becomes the
// upper part. bothToUpperPart would instead read the upper part of the operand as well.
constexpr auto _tzcPat_SetUpperDestAfterTypes = inTurn<toLowPart, onDest<toUpperPart>>;
#endif

#ifdef TZC_NAMES_OF_BRANCHES
constexpr auto _tzcPat_AllSrcsFloat = allSourcesAre<isFloat>;
// This and _tzcPat_AllSrcsFloat can both fail. A comparison of a float with an int is neither, and
// _tzcPat_NoSrcFloat refuses it too, so such an instruction needs a pattern of its own.
constexpr auto _tzcPat_AllSrcsInteger = allSourcesAre<isIntOrBool>;
constexpr auto _tzcPat_AllSrcsKind1 = allSourcesAre<isUndefined>;
constexpr auto _tzcPat_AllSrcsScalarOrOneChannelSwizzle = allSourcesAre<isOneValue>;
// swapCondition is for operands that change places: 0 < x is the same as x > 0. That isn't
// reverseCondition, which gives the opposite outcome, x <= 0 for x > 0. The swap has to come
// before compareWithZero, which then works on the condition as it reads with the zero in second
// place.
constexpr auto _tzcPat_CondSwapToCompareWithZero = inTurn<swapCondition, compareWithZero>;
constexpr auto _tzcPat_CondToCompareWithZero = compareWithZero;
// The condition must be reversible, because a jump that skips one instruction is replaced by doing
// that instruction under the opposite condition. For floats this is a real limit: when one side is
// NaN both a < b and a >= b are false, so the second isn't the opposite of the first.
constexpr auto _tzcPat_IsFloatCompareJumpSkipsOne = allOf<allSourcesAre<isFloat>, jumpSkips<1>, isReversible>;
// The integer form needs two tests on the sources, one for a single value and one for the type.
// The float form above asks for no single value.
constexpr auto _tzcPat_IsIntCompareJumpSkipsOne = allOf<allSourcesAre<isOneValue>, allSourcesAre<isNotFloat>, jumpSkips<1>, isReversible>;
constexpr auto _tzcPat_IsJumpSkipsOne = jumpSkips<1>;
constexpr auto _tzcPat_IsJumpSkipsThree = jumpSkips<3>;
constexpr auto _tzcPat_IsJumpSkipsTwo = jumpSkips<2>;
constexpr auto _tzcPat_IsOneChannelJumpSkipsTwo = allOf<comparesScalars, jumpSkips<2>>;
constexpr auto _tzcPat_IsOneChannelRevJumpSkipsTwo = allOf<comparesScalars, jumpSkips<1>, isReversible>;
// Both sides of this line state one relation from its two ends: the operand is no wider than the
// compared source, so that source is at least as wide as the operand. Equal widths pass.
constexpr auto _tzcPat_IsPrevSrc0AtLeastAsWide = isNoWiderThanCompared;
constexpr auto _tzcPat_IsPrevSrc1FloatOrInt = suitsComparedSource<1>;
constexpr auto _tzcPat_IsSamePrecisionInFragment = keepsPrecision;
// The label can go together with the jump only if nothing else jumps to it. With a second jump to
// the same label, folding the code would leave that jump without a target.
constexpr auto _tzcPat_IsSingleJumpLabel = isReachedByOneJump;
constexpr auto _tzcPat_IsSrc0ImmF0 = sourceIs<0, isFloatValue<0.0f>>;
constexpr auto _tzcPat_IsSrc0ImmI1 = sourceIs<0, isIntValue<1>>;
constexpr auto _tzcPat_IsSrc1ImmZeroB = sourceIs<1, isZero>;
constexpr auto _tzcPat_IsSrcFloatOrIntFor = suitsSource;
constexpr auto _tzcPat_NoFragmentPrecisionConflict = mixesNoFloatWithInt;
constexpr auto _tzcPat_NoSrcFloat = allSourcesAre<isNotFloat>;
constexpr auto _tzcPat_SetTypeIntSameChannels = asInt;
#endif

#ifdef TZC_NAMES_OF_COMPARISONS
constexpr auto _tzcPat_IsPrevSrc0FloatOrInt = suitsComparedSource<0>;
constexpr auto _tzcPat_IsSrc1ImmF1 = sourceIs<1, isFloatValue<1.0f>>;
constexpr auto _tzcPat_IsSrc1ImmI1 = sourceIs<1, isIntValue<1>>;
constexpr auto _tzcPat_IsSrc2ImmF0 = sourceIs<2, isFloatValue<0.0f>>;
constexpr auto _tzcPat_SetTypeBoolSameChannels = asBool;
#endif

#ifdef TZC_NAMES_OF_CONVERSIONS
constexpr auto _tzcPat_IsFloatToIntConvert = isFloatToInt;
constexpr auto _tzcPat_IsFloatToIntConvertRaw = allOf<destIs<isIntOrBool>, sourceIs<0, isFloat>>;
constexpr auto _tzcPat_IsIntToFloatConvert = allOf<destIs<isFloat>, sourceIs<0, isIntOrBool>>;
// RTN rounds towards minus infinity and RTP towards plus infinity. For -1.5 that makes -2 and -1,
// while for 1.5 it makes 1 and 2. A pattern for one mode therefore can't serve the other, not even
// for positive values alone.
constexpr auto _tzcPat_IsRtnFloatToInt = allOf<isFloatToInt, destIs<isRounded<NUR_ROUND_RTN>>>;
constexpr auto _tzcPat_IsRtpFloatToInt = allOf<isFloatToInt, destIs<isRounded<NUR_ROUND_RTP>>>;
constexpr auto _tzcPat_IsSatFloatToInt = isSaturatedFloatToInt;
// Asks for saturation, for the conversion and for the rounding mode together. Whatever matches
// here also matches _tzcPat_IsRtnFloatToInt, so where both guard patterns the saturating one has
// to be tried first or its bounds are lost.
constexpr auto _tzcPat_IsSatRtnFloatToInt = allOf<isSaturatedFloatToInt, isFloatToInt, destIs<isRounded<NUR_ROUND_RTN>>>;
constexpr auto _tzcPat_IsSatRtpFloatToInt = allOf<isSaturatedFloatToInt, isFloatToInt, destIs<isRounded<NUR_ROUND_RTP>>>;
constexpr auto _tzcPat_SetDestTypeFromNextSrc0 = typeAsPackedComponents;
constexpr auto _tzcPat_SetSrc1ClampMax = setUpperBound;
constexpr auto _tzcPat_SetSrc1ClampMin = setLowerBound;
constexpr auto _tzcPat_WidenDestSmallInt = onDest<widenSmallInt>;
constexpr auto _tzcPat_WidenDestSmallIntClearMods = inTurn<onDest<widenSmallInt>, dropModifiers>;
// Takes off the saturation only, while the line above drops the modifiers altogether, the rounding
// among them. Choose this one where the widened step still has to round as the source instruction
// asked.
constexpr auto _tzcPat_WidenDestSmallIntNoMod = inTurn<onDest<widenSmallInt>, clearSaturation>;
constexpr auto _tzcPat_WidenSrc0SmallInt = onSource<0, widenSmallInt>;
#endif

#ifdef TZC_NAMES_OF_DIVISION
// Lists exact types, the signed and the unsigned one, so a char vector of another length fails.
// isInt8 and its like don't look at the length.
constexpr auto _tzcPat_IsDestCharP8 = destIs<hasType<NUR_TYPE_CHAR_P8, NUR_TYPE_UCHAR_P8>>;
constexpr auto _tzcPat_IsDestCharP16 = destIs<hasType<NUR_TYPE_CHAR_P16, NUR_TYPE_UCHAR_P16>>;
constexpr auto _tzcPat_IsDestPackedSmall = destIs<isPackedSmall, isIntOrBool>;
constexpr auto _tzcPat_IsDestShortP8 = destIs<hasType<NUR_TYPE_SHORT_P8, NUR_TYPE_USHORT_P8>>;
constexpr auto _tzcPat_SetDestUnpackedByPacked = onDest<typeAsPackedPiece>;
constexpr auto _tzcPat_SetDestUnpackedBytes = onDest<typeAsPackedPiece>;
constexpr auto _tzcPat_SetDestUnpackedSquare = onDest<typeAsPackedPiece>;
// The letters don't follow the numbers: A is layout 1, C is layout 3 and D is layout 2. The
// matching selectors, _tzcPat_SetPackedShiftA, B and C, are for 1, 3 and 2. A mask and its
// selectors describe one arrangement of components, so both must carry the same number and the
// same constant, or components land in the wrong place.
constexpr auto _tzcPat_SetImmPackedMaskA = gatherMask<1, kOneInEachChannel>;
// The mask is set first because moveIfScalar may then make a plain move of the instruction, for
// which one component needs no spreading. B, G, J and M are all this same action.
constexpr auto _tzcPat_SetImmPackedMaskB = inTurn<setSpreadMask, moveIfScalar>;
constexpr auto _tzcPat_SetImmPackedMaskC = gatherMask<3, kOneInEachChannel>;
constexpr auto _tzcPat_SetImmPackedMaskD = gatherMask<2, kOneInEachChannel>;
constexpr auto _tzcPat_SetImmPackedMaskE = gatherMask<4, kNeighbours>;
// The same arrangement as the mask on the line before, gathering<4, kNeighbours>, in the form of
// selectors. If one is changed, change the other with it.
constexpr auto _tzcPat_SetImmPackedMaskF = setSelectors<gathering<4, kNeighbours>>;
constexpr auto _tzcPat_SetImmPackedMaskG = inTurn<setSpreadMask, moveIfScalar>;
constexpr auto _tzcPat_SetImmPackedMaskH = gatherMask<0, kNeighbours>;
constexpr auto _tzcPat_SetImmPackedMaskI = setSelectors<gathering<0, kNeighbours>>;
constexpr auto _tzcPat_SetImmPackedMaskJ = inTurn<setSpreadMask, moveIfScalar>;
// As _tzcPat_SetImmPackedMaskH, and then marks the write as full.
constexpr auto _tzcPat_SetImmPackedMaskK = inTurn<gatherMask<0, kNeighbours>, markFullWrite>;
constexpr auto _tzcPat_SetImmPackedMaskL = setSelectors<gathering<0, kNeighbours>>;
constexpr auto _tzcPat_SetImmPackedMaskM = inTurn<setSpreadMask, moveIfScalar>;
// Spreading is the way from packed components to separate channels, and gathering is the way back.
// A, B and C stand for 1, 3 and 2 here too, so go by the number and not by the letter when looking
// for the counterpart.
constexpr auto _tzcPat_SetPackedSelectA = setSelectors<spreading<1, kOneInEachChannel>>;
constexpr auto _tzcPat_SetPackedSelectB = setSelectors<spreading<3, kOneInEachChannel>>;
constexpr auto _tzcPat_SetPackedSelectC = setSelectors<spreading<2, kOneInEachChannel>>;
constexpr auto _tzcPat_SetPackedSelectD = setSelectors<spreading<4, kNeighbours>>;
constexpr auto _tzcPat_SetPackedSelectE = setSelectors<spreading<0, kNeighbours>>;
constexpr auto _tzcPat_SetPackedSelectENext = setSelectors<spreading<0, kNeighbours>>;
constexpr auto _tzcPat_SetPackedShiftA = setSelectors<gathering<1, kOneInEachChannel>>;
constexpr auto _tzcPat_SetPackedShiftB = setSelectors<gathering<3, kOneInEachChannel>>;
constexpr auto _tzcPat_SetPackedShiftC = setSelectors<gathering<2, kOneInEachChannel>>;
constexpr auto _tzcPat_SetTypeFromNextDestPacked = typeAsUnpackedPiece;
constexpr auto _tzcPat_SetTypePackedByChannels = typeAsPackedPiece;
#endif

#ifdef TZC_NAMES_OF_FUNCTIONS
constexpr auto _tzcPat_CopySrc0Precision = precisionLikeSource0;
constexpr auto _tzcPat_SetAbsModifier = addAbsModifier;
constexpr auto _tzcPat_SetHighpRtz = inTurn<makeHighp, setRounding<NUR_ROUND_RTZ>>;
constexpr auto _tzcPat_SetImmF2 = setFloat<2.0f>;
constexpr auto _tzcPat_SetImmF361_28 = setFloat<kLargeAngle>;
constexpr auto _tzcPat_SetImmFHalfPi = setFloat<kHalfPi>;
constexpr auto _tzcPat_SetImmFOneOverPi = setFloat<kOneOverPi>;
constexpr auto _tzcPat_SetImmFOneOverTwoPi = setFloat<kOneOverTwoPi>;
// One over pi can't be held exactly in a float. This is the small remainder that kOneOverPi leaves
// out, for a second product that is added to the first to win back some of the lost digits.
constexpr auto _tzcPat_SetImmFTiny = setFloat<kMissingOfOneOverPi>;
constexpr auto _tzcPat_SetImmFTwoOverPi = setFloat<kTwoOverPi>;
// Chooses between zero and the smallest normal float. The logarithm of zero is minus infinity,
// while that of two to the power -126 is -126, a finite number with which the steps that follow
// can go on.
constexpr auto _tzcPat_SetImmFloatZeroOrMinNormal = setLeastForLog2;
// 0.075 is 3/40, the factor of the fifth power in the series of the arcsine. With
// _tzcPat_SetSrc2FOneSixth for the third power and _tzcPat_SetSrc12FAsinC for the seventh and
// ninth it makes x + x^3/6 + 3x^5/40 + 5x^7/112 + 35x^9/1152. They are used from the highest power
// down, so each belongs to its own step.
constexpr auto _tzcPat_SetSrc2F0_075 = onSource<2, setFloat<0.075f>>;
// The arctangent factors are near those of the series, -1/3, 1/5 and -1/7, but are fitted for a
// short polynomial. Rounding them to the fractions would make the result worse, and they only work
// as a set.
constexpr auto _tzcPat_SetSrc2FAtanC1 = onSource<2, setFloat<-0.33168527f>>;
constexpr auto _tzcPat_SetSrc2FAtanC2 = onSource<2, setFloat<0.18449098f>>;
constexpr auto _tzcPat_SetSrc2FOneSixth = onSource<2, setFloat<0.16666667f>>;
// The sine factors run from C4, close to 1, to C7, the innermost step. They are near 1, -1/6,
// 1/120, -1/5040 and 1/362880 without being equal to them, since the fit spreads the error over
// the whole range.
constexpr auto _tzcPat_SetSrc2FSinC4 = onSource<2, setFloat<0.99997938f>>;
constexpr auto _tzcPat_SetSrc2FSinC5 = onSource<2, setFloat<-0.16662438f>>;
constexpr auto _tzcPat_SetSrc2FSinC6 = onSource<2, setFloat<0.0083089853f>>;
// The innermost step of the sum has both of its factors as constants: source 1 is multiplied,
// 35/1152, and source 2 is added, 5/112. Later steps take the result so far as a source and need
// only source 2 set.
constexpr auto _tzcPat_SetSrc12FAsinC = inTurn<onSource<1, setFloat<0.030381944f>>, onSource<2, setFloat<0.044642858f>>>;
constexpr auto _tzcPat_SetSrc12FAtanC3 = inTurn<onSource<1, setFloat<0.02306028f>>, onSource<2, setFloat<-0.0904506f>>>;
// Brings an angle into the range from -pi to pi together with _tzcPat_SetSrc12FTwoPiMinusPi. First
// x / 2pi + 0.5 is formed; its fraction times 2pi, less pi, is the new angle. For x = 7 that is
// 1.6141, fraction 0.6141, and then 3.8584 - 3.1416 = 0.7168, which is 7 less one full turn.
constexpr auto _tzcPat_SetSrc12FOneOverTwoPiHalf = inTurn<onSource<1, setFloat<kOneOverTwoPi>>, onSource<2, setFloat<0.5f>>>;
constexpr auto _tzcPat_SetSrc12FSinC7 = inTurn<onSource<1, setFloat<2.1478734e-06f>>, onSource<2, setFloat<-0.00019265003f>>>;
// Both values are made from kHalfPi by powers of two, which is exact in a float, so they carry the
// same rounding as the constant itself and fit each other.
constexpr auto _tzcPat_SetSrc12FTwoPiMinusPi = inTurn<onSource<1, setFloat<4 * kHalfPi>>, onSource<2, setFloat<-2 * kHalfPi>>>;
#endif

#ifdef TZC_NAMES_OF_HALF_CONVERSIONS
constexpr auto _tzcPat_IsFloatToHalfConvert = isFloatToHalf;
constexpr auto _tzcPat_IsHalfToFloatConvert = isHalfToFloat;
constexpr auto _tzcPat_SetDestUshort = onDest<asUshort>;
constexpr auto _tzcPat_SetImmU0x7f800000 = setUint<kFloatExponent>;
constexpr auto _tzcPat_SetImmU0x7fffff = setUint<0x007fffff>;
// The exponent bias is 127 in a float and 15 in a half. The difference, 112, moved up to the
// exponent at bit 23 is 0x38000000. Half 1.0 is 0x3c00; shifted left by 13 it is 0x07800000, and
// with this added it is 0x3f800000, which is 1.0f.
constexpr auto _tzcPat_SetImmU0x38000000 = setUint<kBiasDifference>;
// These are the bits of 65536.0f. The largest finite half is 65504, so from here on a magnitude
// can't be held and takes the way that leads to infinity.
constexpr auto _tzcPat_SetImmU0x47800000 = setUint<kTooLargeForHalf>;
constexpr auto _tzcPat_SetImmU0x80000000 = setUint<kFloatSign>;
// The five exponent bits of a half, 0x7c00, after the shift by 13. A half whose bits here are all
// set is infinity or NaN and must not go through the normal change of bias.
constexpr auto _tzcPat_SetImmU0xf800000 = setUint<0x0f800000>;
// 13 is the difference between the 23 mantissa bits of a float and the 10 of a half. The masks
// 0x0f800000 and 0x03ff rest on the same two widths.
constexpr auto _tzcPat_SetImmU13 = setUint<kMantissaShift>;
constexpr auto _tzcPat_SetSrc1U0x7c00DestUshort = by<setUint<kHalfExponent>, asUshort>;
// The sign of a float is bit 31 and that of a half is bit 15, so after the shift by 16 that
// _tzcPat_SetSrc1U16DestUint sets up, this mask leaves the sign where the half wants it. For
// -2.0f, 0xc0000000 >> 16 is 0xc000, and with the mask 0x8000.
constexpr auto _tzcPat_SetSrc1U0x8000DestUshort = by<setUint<kHalfSign>, asUshort>;
constexpr auto _tzcPat_SetSrc1U0xf800000DestUint = by<setUint<0x0f800000>, asUint>;
constexpr auto _tzcPat_SetSrc1U13DestUint = by<setUint<kMantissaShift>, asUint>;
constexpr auto _tzcPat_SetSrc1U16DestUint = by<setUint<16>, asUint>;
constexpr auto _tzcPat_SetSrc1U16DestUintB = by<setUint<16>, asUint>;
constexpr auto _tzcPat_SetSrc1U1023DestUshort = by<setUint<0x03ff>, asUshort>;
// Twice the bias difference is for infinity and NaN. Their exponent is 31 in a half and has to
// become 255: 0x0f800000 + 0x70000000 = 0x7f800000. The single difference would give 143, an
// ordinary number. Source 1 is left as it is.
constexpr auto _tzcPat_SetSrc2U0x70000000DestUint = inTurn<onSource<2, setUint<2 * kBiasDifference>>, onDest<asUint>>;
constexpr auto _tzcPat_SetSrc12HalfExpDestUint = inTurn<by<setUint<0>, asUint>, onSource<2, setUint<kBiasDifference>>>;
#endif

#ifdef TZC_NAMES_OF_HIGH_LEVEL
constexpr auto _tzcPat_IsDestBaseCompBool = destIs<isBool>;
constexpr auto _tzcPat_IsSrc0BaseScalar = isScalar;
constexpr auto _tzcPat_IsSrc0NonArraySampler = sourceIs<0, isLineSampler>;
constexpr auto _tzcPat_IsSrc0ShadowNonArraySampler = sourceIs<0, isLineSampler, hasTypeFlag<NUR_BUILTIN_SAMPLER_SHADOW>>;
constexpr auto _tzcPat_SetImmBoolFalse = setBool<false>;
constexpr auto _tzcPat_SetImmBoolTrue = setBool<true>;
#endif

#ifdef TZC_NAMES_OF_IMAGE_ACCESS
constexpr auto _tzcPat_IsImage1DNonArray = isLine;
constexpr auto _tzcPat_SetEnableXYZIvec3Type = writeIntXYZ;
constexpr auto _tzcPat_SetTypeIntEnableXYZ = writeIntXYZ;
#endif

#ifdef TZC_NAMES_OF_IMAGE_LOADS
constexpr auto _tzcPat_IsCoordFromPrevAdd = takesWholeSum;
constexpr auto _tzcPat_IsOffsetFits5Bit = isOffsetSmall;
constexpr auto _tzcPat_IsOptWord43Flag = allowsPartialReads;
constexpr auto _tzcPat_IsOptWord43Src1Float = allOf<allowsPartialReads, sourceIs<1, isFloat>>;
constexpr auto _tzcPat_IsOptWord43Src1FloatFullWidth = allOf<allowsPartialReads, sourceIs<1, isFloat>, allowsPartialReads, fillsRegister>;
constexpr auto _tzcPat_IsSrc1TypeFloat = sourceIs<1, isFloat>;
constexpr auto _tzcPat_IsVxLoadFullWidth = allOf<allowsPartialReads, fillsRegister>;
constexpr auto _tzcPat_KeepModifierBins = keepBinsAlone;
constexpr auto _tzcPat_PackOffsetImm = setPackedOffset;
constexpr auto _tzcPat_SetSrc0BorderValue = readBorderColour;
constexpr auto _tzcPat_SetSrc0BorderValueB = readBorderColour;
constexpr auto _tzcPat_SetTypeIntEnableXY = inTurn<setType<NUR_TYPE_INT_X2>, writeXY>;
#endif

#ifdef TZC_NAMES_OF_IMAGE_QUERIES
// The two flags, 512 and 1024 on the left, are separate bits, so an image type is tested for each
// on its own.
constexpr auto _tzcPat_IsSrc0SymTypeFlag512 = imageHas<NUR_BUILTIN_IMAGE_2D>;
constexpr auto _tzcPat_IsSrc0SymTypeFlag1024 = imageHas<NUR_BUILTIN_IMAGE_3D>;
constexpr auto _tzcPat_SetImmCLImageKind = setImageKind;
#endif

#ifdef TZC_NAMES_OF_INTEGER_CONVERSIONS
constexpr auto _tzcPat_HasHwFeature22IntToInt = allOf<chipHas<TZC_HW_IMMEDIATES>, destIs<isIntOrBool>, sourceIs<0, isIntOrBool>>;
constexpr auto _tzcPat_IsCLLongFromSigned = isSignedIntToLong;
constexpr auto _tzcPat_IsCLLongFromUnsigned = isUnsignedIntToLong;
constexpr auto _tzcPat_IsCLLongToInt = allOf<cutsLong, destIs<isWordInt>>;
constexpr auto _tzcPat_IsCLLongToLong = allOf<cutsLong, destIs<isInt64>>;
// The signed and the unsigned target are split because only one of them needs a bound. A 64-bit
// signed integer holds every 32-bit one, while in an unsigned one a negative value has to become
// 0: -5 gives -5 here and 0 under the next condition.
constexpr auto _tzcPat_IsCLSatIntToInt64 = allOf<isSignedIntToLong, destIs<isSaturating, isSigned>>;
constexpr auto _tzcPat_IsCLSatIntToUint64 = allOf<isSignedIntToLong, destIs<isSaturating, isUnsigned>>;
// The integer conversions fall into two groups by extendsSmallInts. This line and others ask that
// it is false, and the SmallInt ones ask that it is true, so an instruction can match in one group
// only. A new condition for small integers should say which side it is on.
constexpr auto _tzcPat_IsDestCharAny = allOf<unless<extendsSmallInts>, destIs<isInt8>>;
constexpr auto _tzcPat_IsDestOrSrc0Packed = anyOf<destIs<isPacked>, sourceIs<0, isPacked>>;
constexpr auto _tzcPat_IsDestShortAny = allOf<unless<extendsSmallInts>, destIs<isInt16>>;
constexpr auto _tzcPat_IsDestShortCharSmallInt = allOf<extendsSmallInts, destIs<isSmallInt, isSigned>>;
constexpr auto _tzcPat_IsDestUshortUcharSmallInt = allOf<extendsSmallInts, destIs<isSmallInt, isUnsigned>>;
constexpr auto _tzcPat_IsIntFromChar = allOf<unless<extendsSmallInts>, destIs<isInt32>, sourceIs<0, hasComponent<NUR_TYPE_CHAR>>>;
constexpr auto _tzcPat_IsIntFromShort = allOf<unless<extendsSmallInts>, destIs<isInt32>, sourceIs<0, hasComponent<NUR_TYPE_SHORT>>>;
// Equal widths are let in here but not in the next line. An unsigned value can be too large for a
// signed type of the same width, 3000000000 becoming 2147483647 in an int, whereas a signed value
// always fits a signed type as wide as its own.
constexpr auto _tzcPat_IsSatFromUnsigned = allOf<isSaturatedIntToInt, sourceIs<0, isUnsigned>, unless<widens>>;
constexpr auto _tzcPat_IsSatNarrowFromSigned = allOf<isSaturatedIntToInt, sourceIs<0, isSigned>, narrows>;
// Says nothing about the widths, because a negative value needs the bound 0 at whatever width. A
// saturated conversion from int to uchar meets both this and the line above, so the order of the
// patterns decides between them.
constexpr auto _tzcPat_IsSatSignedToUnsigned = allOf<isSaturatedIntToInt, sourceIs<0, isSigned>, destIs<isUnsigned>>;
constexpr auto _tzcPat_IsShortFromChar = allOf<unless<extendsSmallInts>, destIs<isInt16>, sourceIs<0, hasComponent<NUR_TYPE_CHAR>>>;
constexpr auto _tzcPat_IsSrc0Char = sourceIs<0, hasComponent<NUR_TYPE_CHAR>>;
constexpr auto _tzcPat_IsSrc0Packed = sourceIs<0, isPacked>;
constexpr auto _tzcPat_SetDestAndOperandTo32Bit = toSignedLowPart;
constexpr auto _tzcPat_SetDestInt64ToInt = onDest<toSignedLowPart, dropModifiers>;
constexpr auto _tzcPat_SetDestIntImm0 = inTurn<onDest<asInt>, setInt<0>>;
// A shift by 31 leaves nothing but copies of the sign: -5 gives -1 and 7 gives 0. That is the
// upper word of a signed value widened to 64 bits.
constexpr auto _tzcPat_SetDestIntImm31 = inTurn<onDest<asInt>, setInt<31>>;
constexpr auto _tzcPat_SetDestPackedBySize = onDest<typeAsElements>;
constexpr auto _tzcPat_SetDestTo32Bit = onDest<toSignedLowPart, dropModifiers>;
constexpr auto _tzcPat_SetDestToLongUpperPart = onDest<toUpperPart, dropModifiers>;
// An unsigned value widened to 64 bits has zero in its upper word. The modifiers go from the
// destination because this is a plain move of a constant, not the conversion that carried them.
constexpr auto _tzcPat_SetDestToLongUpperPartZero = inTurn<onDest<toUpperPart, dropModifiers>, setInt<0>>;
constexpr auto _tzcPat_SetDestTypeUint = onDest<toLowPart, dropModifiers>;
constexpr auto _tzcPat_SetDestUint = onDest<asUint>;
constexpr auto _tzcPat_SetPackedAsIntView = typeLikeDestWithSourceSign;
constexpr auto _tzcPat_SetPackedConvertSourceView = typeAsElements;
// Mask and selectors are built from the same convertedElements, so the two forms of the
// instruction place the elements alike. A change there reaches both.
constexpr auto _tzcPat_SetPackedSelectMask = inTurn<setByteMask<convertedElements>, markFullWrite>;
constexpr auto _tzcPat_SetPackedSelectWord = setSelectors<convertedElements>;
// The upper word of a sign extension, made by a choice instead of a shift: 0 from source 1 or -1
// from source 2, by the sign of the low word. For -5 the low word is 0xfffffffb and the upper one
// 0xffffffff. Exchanging the two constants would turn the sign round.
constexpr auto _tzcPat_SetSignFillUpper = inTurn<onDest<toUpperPart, dropModifiers>, onSource<1, setInt<0>>, onSource<2, setInt<-1>>>;
constexpr auto _tzcPat_SetSrc1ByteOrShortMaskDestUint = by<setExtendingMask, asUint>;
constexpr auto _tzcPat_SetSrc1ByteOrShortShiftDestUint = by<setExtendingShift, asUint>;
constexpr auto _tzcPat_SetSrc1U0xff = by<setUint<0xff>>;
constexpr auto _tzcPat_SetSrc1U0xffff = by<setUint<0xffff>>;
constexpr auto _tzcPat_SetSrc1U8DestShort = by<setUint<8>, asShort>;
// 24 is 32 less the 8 bits of a char, as the 8 for a short is 16 less 8. Shifted left and then
// back as a signed number, the char 0xfb goes to 0xfb000000 and ends as -5.
constexpr auto _tzcPat_SetSrc1U24DestInt = by<setUint<24>, asInt>;
// The type is written out because auto would make this a std::nullptr_t, which no longer says
// whether an action or a condition is meant.
constexpr PatternAction _tzcPat_SetTypeFromPrevSrc0 = nullptr;  // a temporary is read as the type that it was written in
constexpr auto _tzcPat_SetZeroOrNop = setUint<0>;  // where it would be a NOP, another pattern is taken
#endif

#ifdef TZC_NAMES_OF_INTEGER_DIVISION
constexpr auto _tzcPat_IsDestSignedInt32 = destIs<hasComponent<NUR_TYPE_INT>>;
constexpr auto _tzcPat_IsDestUnsignedInt32 = destIs<hasComponent<NUR_TYPE_UINT>>;
constexpr auto _tzcPat_NoHwFeature81 = unless<chipHas<TZC_HW_INT32_DIV>>;
constexpr auto _tzcPat_SetImmU0xf0000004 = setUint<kScaleDown>;
#endif

#ifdef TZC_NAMES_OF_INTRINSICS
constexpr auto _tzcPat_IsArg0Array = argumentIs<0, isLayered>;
constexpr auto _tzcPat_IsArg0SamplerArray = argumentIs<0, isLayered, hasTypeFlag<NUR_BUILTIN_SAMPLER_1D>>;
constexpr auto _tzcPat_IsArg1Float = argumentIs<1, isFloat>;
// Null asks nothing, whereas _tzcPat_Never refuses every instruction. Putting one for the other
// would turn a pattern on or off.
constexpr PatternPredicate _tzcPat_IsDestAtMost16Bytes = nullptr;  // isTooWide() has the larger ones split
constexpr auto _tzcPat_IsLodQueryNative = chipQueriesLod;
constexpr auto _tzcPat_LinkJumpBack5 = linkJumpsBack<5>;
constexpr auto _tzcPat_NegateSrc = negate;
constexpr auto _tzcPat_SetDestWFloat = writeFloatTo<NUR_ENABLE_W>;
constexpr auto _tzcPat_SetDestXFloat = writeFloatTo<NUR_ENABLE_X>;
constexpr auto _tzcPat_SetDestYFloat = writeFloatTo<NUR_ENABLE_Y>;
constexpr auto _tzcPat_SetDestZFloat = writeFloatTo<NUR_ENABLE_Z>;
// Given as bits so that the value is fixed to the last digit: this is pi/180, about 0.01745329.
// The type argument makes a float of the bits; with an integer type the same number would be a
// large integer.
constexpr auto _tzcPat_SetImmFloatDegToRad = setBits<NUR_TYPE_FLOAT, 0x3c8efa35>;
constexpr auto _tzcPat_SetImmFloatHalf = setFloat<0.5f>;
constexpr auto _tzcPat_SetImmFloatLn2 = setBits<NUR_TYPE_FLOAT, 0x3f317218>;
constexpr auto _tzcPat_SetImmFloatLog2E = setBits<NUR_TYPE_FLOAT, 0x3fb8aa3b>;
constexpr auto _tzcPat_SetImmFloatOne = setFloat<1.0f>;
// About 57.29578 degrees. Writing it as the decimal 57.29578f would not give the same constant, as
// that rounds to 0x42652ee1, one step above the bits used here.
constexpr auto _tzcPat_SetImmFloatRadToDeg = setBits<NUR_TYPE_FLOAT, 0x42652ee0>;
constexpr auto _tzcPat_SetImmFloatThree = setFloat<3.0f>;
constexpr auto _tzcPat_SetImmFloatTiny = setFloat<0x1p-126f>;
constexpr auto _tzcPat_SetImmFloatTwo = setFloat<2.0f>;
constexpr auto _tzcPat_SetImmFloatZero = setFloat<0.0f>;
constexpr auto _tzcPat_SetSwizzleFromSymbolType = readWhole;
constexpr auto _tzcPat_SetSwizzleXInt = readIntX;
constexpr auto _tzcPat_SetSwizzleXYYYVec2 = readLeading<2>;
constexpr auto _tzcPat_SetSwizzleXYZWVec4 = readLeading<4>;
constexpr auto _tzcPat_SetSwizzleXYZZVec3 = readLeading<3>;
constexpr auto _tzcPat_SetSwizzleZScalar = inTurn<readZ, setType<NUR_TYPE_FLOAT>>;
constexpr auto _tzcPat_TakeArg0 = takeArgument<0>;
// The argument has to be taken before it is negated. In the other order negate would change the
// operand that takeArgument then replaces, and the sign would be lost. The pick actions below come
// second for the same reason.
constexpr auto _tzcPat_TakeArg0Negated = inTurn<takeArgument<0>, negate>;
constexpr auto _tzcPat_TakeArg1 = takeArgument<1>;
constexpr auto _tzcPat_TakeArg1Comp0 = inTurn<takeArgument<1>, pickX>;
constexpr auto _tzcPat_TakeArg1Comp1 = inTurn<takeArgument<1>, pickY>;
constexpr auto _tzcPat_TakeArg1Comp2 = inTurn<takeArgument<1>, pickZ>;
constexpr auto _tzcPat_TakeArg1DestTypeFromSrc0 = takeCoordinate;
constexpr auto _tzcPat_TakeArg2 = takeArgument<2>;
constexpr auto _tzcPat_TakeArg2OrNoModifier = takeModifiers;
#endif

#ifdef TZC_NAMES_OF_LONG
// Covers the destination and two sources. _tzcPat_SetAllSrcsTo32BitTypeB leaves source 1 alone,
// which suits instructions with one 64-bit source, or with a second one that is already 32 bits
// wide.
constexpr auto _tzcPat_SetAllSrcsTo32BitType = inTurn<onDest<toLowPart>, onSource<0, toLowPart>, onSource<1, toLowPart>>;
constexpr auto _tzcPat_SetAllSrcsTo32BitTypeB = inTurn<onDest<toLowPart>, onSource<0, toLowPart>>;
constexpr auto _tzcPat_SetOperandTo32BitTypeB = bothToLowPart;
constexpr auto _tzcPat_SetOperandTo32BitTypeC = bothToLowPart;
// The mirror of _tzcPat_SetUpperDestAfterTypes: the upper part of the operand goes to the low part
// of the destination, as when a 64-bit value is shifted right by 32 or more.
constexpr auto _tzcPat_SetOperandUpperOrSign = inTurn<toUpperPart, onDest<toLowPart>>;
constexpr auto _tzcPat_SetUpperDestTo32Bit = onDest<toUpperPart>;
constexpr auto _tzcPat_SetUpperSrc0AndDest = onSource<0, bothToUpperPart>;
// bothToUpperPart deals with source 0 and the destination in one go, so only source 1 needs a step
// of its own.
constexpr auto _tzcPat_SetUpperSrc01AndDest = inTurn<onSource<1, toUpperPart>, onSource<0, bothToUpperPart>>;
#endif

#ifdef TZC_NAMES_OF_MACHINE_CHANNELS
constexpr auto _tzcPat_AddAbsOrConj = addAbsModifier;
constexpr auto _tzcPat_AddAbsOrConjB = addAbsModifier;
constexpr auto _tzcPat_IsConjXY = allOf<writesOnly<NUR_ENABLE_XY>, sourceIs<0, hasSwizzle<NUR_SWIZZLE_XYYY>>>;
constexpr auto _tzcPat_IsConjXYZW = allOf<writesOnly<NUR_ENABLE_XYZW>, sourceIs<0, hasSwizzle<NUR_SWIZZLE_XYZW>>>;
constexpr auto _tzcPat_NegateConj = inTurn<negate, addAbsModifier>;
constexpr auto _tzcPat_NegateSwizzleY = inTurn<negate, readY>;
// Channels are numbered x 0, y 1, z 2 and w 3, so this reads y, y, w, w. The channels x and y thus
// get the negated y, and z and w the negated w.
constexpr auto _tzcPat_NegateSwizzleYYWW = inTurn<negate, setSwizzle<NUR_SWIZZLE(1, 1, 3, 3)>>;
constexpr auto _tzcPat_NoHwFeature5 = unless<chipHas<TZC_HW_INST_STATES_V2>>;
// XZ and YW share no channel and cover all four between them, so two instructions with these masks
// fill a whole register without overwriting each other.
constexpr auto _tzcPat_SetEnableXZ = setEnable<NUR_ENABLE_XZ>;
constexpr auto _tzcPat_SetEnableYW = setEnable<NUR_ENABLE_YW>;
constexpr auto _tzcPat_SetImmBoolOne = setBool<true>;
constexpr auto _tzcPat_SetImmBoolZero = setBool<false>;
constexpr auto _tzcPat_SetSwizzleXZZZ = setSwizzle<NUR_SWIZZLE(0, 2, 2, 2)>;
#endif

#ifdef TZC_NAMES_OF_MACHINE_FORMS
constexpr auto _tzcPat_ImmToConstUniform = moveToUniform;
constexpr auto _tzcPat_IsDestNotSat = unless<destIs<isSaturated>>;
constexpr auto _tzcPat_IsF2IRound = allOf<destIs<isIntOrBool>, sourceIs<0, isFloat>>;
// Narrower than _tzcPat_IsF2IRound, which holds for it as well. Where both stand in one list the
// truncating form has to come first, or it is never reached.
constexpr auto _tzcPat_IsF2ITrunc = allOf<destIs<isIntOrBool>, sourceIs<0, isFloat>, destIs<truncates>>;
constexpr auto _tzcPat_IsHelperInvocationEqTrue = asksForHelperInvocation;
constexpr auto _tzcPat_IsI2F = allOf<destIs<isFloat>, sourceIs<0, isIntOrBool>>;
constexpr auto _tzcPat_IsSrc1Immediate = sourceIs<1, isImmediate>;
constexpr auto _tzcPat_NoHwCapFma = unless<chipHas<TZC_HW_FMA>>;
constexpr auto _tzcPat_SetConvSrcTypeCode = nameSourceType;
constexpr auto _tzcPat_SetI2IDestTypeCode = nameDestType;
#endif

#ifdef TZC_NAMES_OF_MACHINE_SEQUENCES
constexpr auto _tzcPat_HasHwFeature13 = chipHas<TZC_HW_DUAL16>;
// Compares with one mask, where writesChannels<1> only counts. A write to y alone passes the count
// but fails here, which matters when an instruction puts its result in a fixed channel.
constexpr auto _tzcPat_IsDestEnableXOnly = writesOnly<NUR_ENABLE_X>;
constexpr auto _tzcPat_IsDestEnableXYOnly = writesOnly<NUR_ENABLE_XY>;
constexpr auto _tzcPat_IsDestEnableXYZOnly = writesOnly<NUR_ENABLE_XYZ>;
constexpr auto _tzcPat_IsDestEnableXYZWOnly = writesOnly<NUR_ENABLE_XYZW>;
constexpr auto _tzcPat_IsHighpMix = changesPrecision;
constexpr auto _tzcPat_NeedsCmovSelect = needsTwoStepsToMove;
constexpr auto _tzcPat_ScalarizeDestAndSrc0 = onXAlone;
constexpr auto _tzcPat_SetDestEnableX = onDest<writeX>;
constexpr auto _tzcPat_SetTypeIntSameCount = asInt;
#endif

#ifdef TZC_NAMES_OF_MEMORY
constexpr auto _tzcPat_IsCLLongSingleHalf = writesOnePair;
constexpr auto _tzcPat_IsCLLongSplitEnable = writesTwoPairs;
constexpr auto _tzcPat_IsCLLongSplitEnableB = writesTwoPairs;
constexpr auto _tzcPat_IsCLLongXYOrOne = writesOnePair;
constexpr auto _tzcPat_IsDestCharP3 = destIs<isCharP3>;
constexpr auto _tzcPat_IsDestShortP3 = destIs<isShortP3>;
constexpr auto _tzcPat_IsSrc2CharP3 = sourceIs<2, isCharP3>;
constexpr auto _tzcPat_IsSrc2Packed = sourceIs<2, isPacked>;
constexpr auto _tzcPat_IsSrc2PackedWide = sourceIs<2, isPacked, takesTwoRegisters>;
constexpr auto _tzcPat_IsSrc2ShortP3 = sourceIs<2, isShortP3>;
constexpr auto _tzcPat_SetConstUniformIvec2 = setUniform<NUR_TYPE_INT_X2, 0x10000, 2>;
constexpr auto _tzcPat_SetContainerType = typeAsContainer;
constexpr auto _tzcPat_SetContainerTypeOfPrevSrc0 = typeAsContainer;
// The container is worked out from the type that the operand has, so the type of source 0 must be
// copied first. In the other order the copy would overwrite the container type.
constexpr auto _tzcPat_SetContainerTypeOfSrc0 = inTurn<typeLikeSource0, typeAsContainer>;
constexpr auto _tzcPat_SetDestEnableHighPair = loadPair<kSecondPair>;
constexpr auto _tzcPat_SetDestEnableLowPair = loadPair<kFirstPair>;
constexpr auto _tzcPat_SetDestHalfContainer = inTurn<toLowHalf, typeAsContainer>;
constexpr auto _tzcPat_SetFromPrevDest = shapeLikeSource<2>;
constexpr auto _tzcPat_SetHighHalfSourceHalf16 = inTurn<toHighHalf, typeAsContainer>;
// 0x111 has bits 0, 4 and 8 set, and 0x333 on the next line has bits 0, 1, 4, 5, 8 and 9.
constexpr auto _tzcPat_SetImmI0x111 = inTurn<setInt<0x111>, markFullWrite>;
constexpr auto _tzcPat_SetImmI0x333 = inTurn<setInt<0x333>, markFullWrite>;
constexpr auto _tzcPat_SetImmI0x420 = setInt<0x420>;
constexpr auto _tzcPat_SetImmI0x840 = setInt<0x840>;
constexpr auto _tzcPat_SetImmI0x20100 = setInt<0x20100>;
constexpr auto _tzcPat_SetImmI7Full = inTurn<setInt<0x7>, markFullWrite>;
constexpr auto _tzcPat_SetImmI63Full = inTurn<setInt<0x3f>, markFullWrite>;
constexpr auto _tzcPat_SetLowHalfDestHalf16 = inTurn<toLowHalf, typeAsContainer>;
// unzip takes the pair and the word, and four names cover the four combinations. With kUpperWord
// the destination is first turned to its upper part, so that upper words are gathered where upper
// words belong; the kLowWord forms leave that step out.
constexpr auto _tzcPat_SetOddChannels = unzip<kSecondPair, kLowWord>;
constexpr auto _tzcPat_SetOperandNextRegister = inTurn<toHighHalf, typeAsContainer>;
constexpr auto _tzcPat_SetPairs = unzip<kFirstPair, kLowWord>;
constexpr auto _tzcPat_SetShiftForDestByte = by<setOffsetOf<kSecondPair, kLowWord>, writeIntX>;
constexpr auto _tzcPat_SetShiftForDestByteB = by<setOffsetOf<kSecondPair, kUpperWord>, writeIntX>;
// In this group A is the second pair and B the first, against the order of the letters. The word
// is the second argument, so read the right side before pairing an offset with a load.
constexpr auto _tzcPat_SetShiftUpperA = setOffsetOf<kSecondPair, kLowWord>;
constexpr auto _tzcPat_SetShiftUpperB = setOffsetOf<kFirstPair, kLowWord>;
constexpr auto _tzcPat_SetSrc1I4DestInt = by<setInt<kWordBytes>, writeIntX>;
constexpr auto _tzcPat_SetUpperDestOddChannels = inTurn<onDest<toUpperPart>, unzip<kSecondPair, kUpperWord>>;
constexpr auto _tzcPat_SetUpperDestPairs = inTurn<onDest<toUpperPart>, unzip<kFirstPair, kUpperWord>>;
constexpr auto _tzcPat_SetUpperOperandSwizzleA = upperWords<kSecondPair>;
constexpr auto _tzcPat_SetUpperOperandSwizzleB = upperWords<kFirstPair>;
constexpr auto _tzcPat_SetUpperShiftA = setOffsetOf<kSecondPair, kUpperWord>;
constexpr auto _tzcPat_SetUpperShiftB = setOffsetOf<kFirstPair, kUpperWord>;
// Reads the low words, although upperWords stands behind _tzcPat_SetUpperOperandSwizzleA. The two
// names are close and the words they read are different ones.
constexpr auto _tzcPat_SetUpperSwizzleA = lowWords<kSecondPair>;
constexpr auto _tzcPat_SetUpperSwizzleB = lowWords<kFirstPair>;
#endif

#ifdef TZC_NAMES_OF_MOVES
constexpr auto _tzcPat_AreSrc2Src3Const = allOf<sourceIs<2, isLiteral>, sourceIs<3, isLiteral>>;
constexpr auto _tzcPat_IsSrc1IntImmDiffSym = allOf<sourceIs<1, isImmediate, isIntOrBool, isUnmodified>, keepsFirstSources>;
constexpr auto _tzcPat_SetImmI8 = setInt<8>;
constexpr auto _tzcPat_SetImmPow2 = setPowerOfTwo;
#endif

#ifdef TZC_NAMES_OF_SCALAR
constexpr auto _tzcPat_HasHwFeature11B = chipHas<TZC_HW_DIV_TRIG_PI>;
constexpr auto _tzcPat_NoHwFeature82 = unless<chipHas<TZC_HW_INT_DIV>>;
constexpr auto _tzcPat_SetHighpIfNextHighp = makeHighpIfResultIs;
// The reciprocal of the constant, not its bits turned over: a division by 4 can become a
// multiplication by 0.25.
constexpr auto _tzcPat_SetReciprocalConst = invert;
#endif

#ifdef TZC_NAMES_OF_SHADOWS
constexpr auto _tzcPat_DropGatherRefZ = dropReference;
constexpr auto _tzcPat_IsCubeArrayShadowBias = allOf<isCubeArray, hasBias>;
constexpr auto _tzcPat_IsTexModGatherBias = modifiersAre<NUR_TEXLDFLAG_GATHER | NUR_TEXLDFLAG_BIAS>;
constexpr auto _tzcPat_IsTexModGatherLod = modifiersAre<NUR_TEXLDFLAG_GATHER | NUR_TEXLDFLAG_LOD>;
constexpr auto _tzcPat_IsTexModGatherRefZOnly = hasReferenceAlone;
constexpr auto _tzcPat_IsTexModGatherRefZPlus = hasReferenceAndMore;
constexpr auto _tzcPat_ReplicateSwizzleFrom1 = pick<NUR_SWIZZLE_XYYY>;
// The place is counted from the end, with 1 for the last channel. In a destination of four
// channels 1 is w and 2 is z; in one of three they are z and y.
constexpr auto _tzcPat_SetDestLastChannel = moveReference<1>;
constexpr auto _tzcPat_SetDestSecondLastChannel = moveReference<2>;
constexpr auto _tzcPat_SetSwizzleForShadowSampler = leaveOutReference;
#endif

#ifdef TZC_NAMES_OF_SWIZZLES
constexpr auto _tzcPat_CopyFullWriteFlag = markAsMatched;
constexpr auto _tzcPat_GetSwizzleSelector = selectorsFor;
constexpr auto _tzcPat_IsDestSplitHalfTrivial = destIs<liesInOneRegister>;
constexpr auto _tzcPat_IsSrc0PackedWide = sourceIs<0, isPacked, isWide>;
constexpr auto _tzcPat_IsSrc0SplitHalfTrivial = sourceIs<0, liesInOneRegister>;
// The first argument says where the selectors write and the second where they read. These four
// lines are the four combinations of high and low, and a value split over two registers needs both
// a high and a low step to be complete.
constexpr auto _tzcPat_SetHighSelectorsHigh = selectPart<kToHigh, kFromHigh>;
constexpr auto _tzcPat_SetHighSelectorsLow = selectPart<kToHigh, kFromLow>;
constexpr auto _tzcPat_SetLowSelectors = selectPart<kToLow, kFromLow>;
constexpr auto _tzcPat_SetLowSelectorsHigh = selectPart<kToLow, kFromHigh>;
#endif

#ifdef TZC_NAMES_OF_TEXTURES
constexpr auto _tzcPat_IsSrc1Float = sourceIs<1, isFloat>;
constexpr auto _tzcPat_IsSrc1Signed = sourceIs<1, isSigned>;
constexpr auto _tzcPat_IsSrc1Unsigned = sourceIs<1, isUnsigned>;
constexpr auto _tzcPat_IsTexModBiasOnly = hasBias;
constexpr auto _tzcPat_IsTexModFetchMSOnly = modifiersAre<NUR_TEXLDFLAG_FETCH_MS>;
constexpr auto _tzcPat_IsTexModGatherOnly = hasGather;
constexpr auto _tzcPat_IsTexModGradOnly = hasGradients;
constexpr auto _tzcPat_IsTexModLodOnly = hasLevel;
constexpr auto _tzcPat_SetDestEnableBySrc0Reads = typeDestAsCoordinate;
constexpr auto _tzcPat_SetDestEnableW = onDest<writeW>;
constexpr auto _tzcPat_SetImmU0x1100 = setUint<0x1100>;
constexpr auto _tzcPat_SetImmU0x1101 = setUint<0x1101>;
constexpr auto _tzcPat_SetImmU0x2001 = setUint<0x2001>;
constexpr auto _tzcPat_SetSwizzleFromSymType = readWhole;
constexpr auto _tzcPat_SetSwizzleReplicateLast = pickLast;
constexpr auto _tzcPat_SetTypeFloatSameChannels = asFloat;
#endif

#ifdef TZC_NAMES_OF_VISION
constexpr auto _tzcPat_IsDestShortOrUshort = destIs<isInt16>;
constexpr auto _tzcPat_IsSrc2ImmZeroB = sourceIs<2, isZero>;
constexpr auto _tzcPat_SetConstUniformAllOnes = setWords<~0u, ~0u, ~0u, ~0u>;
constexpr auto _tzcPat_SetConstUniformDPJ = addFirstBins;
constexpr auto _tzcPat_SetConstUniformDPK = addLastBins;
// The shifts that bring each of the four bytes of a 32-bit word down to its lowest place: a shift
// by 16 moves the third byte there.
constexpr auto _tzcPat_SetConstUniformShifts = setWords<0, 8, 16, 24>;
constexpr auto _tzcPat_SetImmU8 = setUint<8>;
constexpr auto _tzcPat_SetTypeFromDestSwizzleY = inTurn<typeLikeDest, readY>;
// The first two arguments are the first and last bin. Bins 0 to 7 here and 8 to 15 under
// _tzcPat_SetVXMod_8_15_0 together cover sixteen without overlap.
constexpr auto _tzcPat_SetVXMod_0_7_0 = setBins<0, 7, 0>;
constexpr auto _tzcPat_SetVXMod_0_End = readFromFirstBin;
constexpr auto _tzcPat_SetVXMod_0_EndPlus1 = setBinsWithNext;
constexpr auto _tzcPat_SetVXMod_8_15_0 = setBins<8, 15, 0>;
constexpr auto _tzcPat_SetVXModifier = setBinsOf;
#endif

#ifdef TZC_NAMES_OF_VISION_FILTERS
constexpr auto _tzcPat_BuildDPBinSelA = weighThirdRow<0>;
constexpr auto _tzcPat_BuildDPBinSelB = weighTwoRows<0>;
// The number in the name is the filter mode and the constant says which filter it is. Modes 0 to 3
// are taken only with readsBytes, while the later ones in this list ask for the mode alone.
constexpr auto _tzcPat_IsFilterMode0Uchar = allOf<filtersBy<kMeanMode>, readsBytes>;
constexpr auto _tzcPat_IsFilterMode1Uchar = allOf<filtersBy<kGaussianMode>, readsBytes>;
constexpr auto _tzcPat_IsFilterMode2Uchar = allOf<filtersBy<kSobelXMode>, readsBytes>;
constexpr auto _tzcPat_IsFilterMode3Uchar = allOf<filtersBy<kSobelYMode>, readsBytes>;
constexpr auto _tzcPat_IsFilterMode4 = filtersBy<kScharrXMode>;
constexpr auto _tzcPat_IsFilterMode5 = filtersBy<kScharrYMode>;
constexpr auto _tzcPat_IsFilterMode8 = filtersBy<kLargestMode>;
constexpr auto _tzcPat_IsFilterMode9 = filtersBy<kSmallestMode>;
constexpr auto _tzcPat_IsFilterMode10 = filtersBy<kMedianMode>;
constexpr auto _tzcPat_SetConstUniformDPA = weighTwoRows<0>;
constexpr auto _tzcPat_SetConstUniformDPB = weighTwoRows<2>;
constexpr auto _tzcPat_SetConstUniformDPC = weighThirdRow<0>;
constexpr auto _tzcPat_SetConstUniformDPD = weighTwoRows<0>;
constexpr auto _tzcPat_SetConstUniformDPE = weighTwoRows<2>;
constexpr auto _tzcPat_SetConstUniformDPF = weighThirdRow<0>;
constexpr auto _tzcPat_SetConstUniformDPG = weighTwoRows<0>;
constexpr auto _tzcPat_SetConstUniformDPH = weighTwoRows<2>;
constexpr auto _tzcPat_SetConstUniformDPI = weighThirdRow<0>;
constexpr auto _tzcPat_SetImmChannelMaskA = writeAll;
constexpr auto _tzcPat_SetImmChannelMaskB = writeWindows;
// One ninth, the weight of a pixel in the mean of a 3x3 window. With nine pixels of 90 the sum is
// 810 and the result is 90 again.
constexpr auto _tzcPat_SetImmF0_1111 = setBits<NUR_TYPE_FLOAT, kOneNinth>;
constexpr auto _tzcPat_SetTypeFloatSameShape = asFloats;
// Takes the first bin and moves four, so first = 4 gives bins 4 to 7.
template <uint32_t first> constexpr auto _tzcPat_SetVXBinMask = moveAskedBins<first, first + 3>;
constexpr auto _tzcPat_SetVXBinMask0 = moveAskedBins<0, 3>;
constexpr auto _tzcPat_SetVXBinMask4 = moveAskedBins<4, 7>;
constexpr auto _tzcPat_SetVXBinMask8 = moveAskedBins<8, 11>;
// Ends at 13, so it isn't what the template gives for 12, which would be 12 to 15. A window three
// pixels wide fits into sixteen pixels at 14 places, 0 to 13, and bins 14 and 15 have no full
// window.
constexpr auto _tzcPat_SetVXBinMask12 = moveAskedBins<12, 13>;
// The bases of weighTwoRows go up by 2 and those of weighThirdRow by 4. Two rows of weights fill a
// constant with two windows, while a single row leaves room for four. Windows 0 to 3 thus take
// weighTwoRows<0>, weighTwoRows<2> and weighThirdRow<0>, and the sums for a window must come from
// constants that include it.
template <uint32_t base> constexpr auto _tzcPat_SetVXFilterConstA = weighTwoRows<base>;
constexpr auto _tzcPat_SetVXFilterConstA0 = weighTwoRows<0>;
constexpr auto _tzcPat_SetVXFilterConstA2 = weighTwoRows<2>;
constexpr auto _tzcPat_SetVXFilterConstA4 = weighTwoRows<4>;
constexpr auto _tzcPat_SetVXFilterConstA6 = weighTwoRows<6>;
constexpr auto _tzcPat_SetVXFilterConstA8 = weighTwoRows<8>;
constexpr auto _tzcPat_SetVXFilterConstA10 = weighTwoRows<10>;
constexpr auto _tzcPat_SetVXFilterConstA12 = weighTwoRows<12>;
constexpr auto _tzcPat_SetVXFilterConstA14 = weighTwoRows<14>;
template <uint32_t base> constexpr auto _tzcPat_SetVXFilterConstB = weighThirdRow<base>;
constexpr auto _tzcPat_SetVXFilterConstB0 = weighThirdRow<0>;
constexpr auto _tzcPat_SetVXFilterConstB4 = weighThirdRow<4>;
constexpr auto _tzcPat_SetVXFilterConstB8 = weighThirdRow<8>;
constexpr auto _tzcPat_SetVXFilterConstB12 = weighThirdRow<12>;
// C and E are the same actions as A, and D and F the same as B. A change to weighTwoRows or
// weighThirdRow is therefore felt by all the filters that use these names.
template <uint32_t base> constexpr auto _tzcPat_SetVXFilterConstC = weighTwoRows<base>;
constexpr auto _tzcPat_SetVXFilterConstC0 = weighTwoRows<0>;
constexpr auto _tzcPat_SetVXFilterConstC2 = weighTwoRows<2>;
constexpr auto _tzcPat_SetVXFilterConstC4 = weighTwoRows<4>;
constexpr auto _tzcPat_SetVXFilterConstC6 = weighTwoRows<6>;
constexpr auto _tzcPat_SetVXFilterConstC8 = weighTwoRows<8>;
constexpr auto _tzcPat_SetVXFilterConstC10 = weighTwoRows<10>;
constexpr auto _tzcPat_SetVXFilterConstC12 = weighTwoRows<12>;
constexpr auto _tzcPat_SetVXFilterConstC14 = weighTwoRows<14>;
template <uint32_t base> constexpr auto _tzcPat_SetVXFilterConstD = weighThirdRow<base>;
constexpr auto _tzcPat_SetVXFilterConstD0 = weighThirdRow<0>;
constexpr auto _tzcPat_SetVXFilterConstD4 = weighThirdRow<4>;
constexpr auto _tzcPat_SetVXFilterConstD8 = weighThirdRow<8>;
constexpr auto _tzcPat_SetVXFilterConstD12 = weighThirdRow<12>;
template <uint32_t base> constexpr auto _tzcPat_SetVXFilterConstE = weighTwoRows<base>;
constexpr auto _tzcPat_SetVXFilterConstE0 = weighTwoRows<0>;
constexpr auto _tzcPat_SetVXFilterConstE2 = weighTwoRows<2>;
constexpr auto _tzcPat_SetVXFilterConstE4 = weighTwoRows<4>;
constexpr auto _tzcPat_SetVXFilterConstE6 = weighTwoRows<6>;
constexpr auto _tzcPat_SetVXFilterConstE8 = weighTwoRows<8>;
constexpr auto _tzcPat_SetVXFilterConstE10 = weighTwoRows<10>;
constexpr auto _tzcPat_SetVXFilterConstE12 = weighTwoRows<12>;
constexpr auto _tzcPat_SetVXFilterConstE14 = weighTwoRows<14>;
template <uint32_t base> constexpr auto _tzcPat_SetVXFilterConstF = weighThirdRow<base>;
constexpr auto _tzcPat_SetVXFilterConstF0 = weighThirdRow<0>;
constexpr auto _tzcPat_SetVXFilterConstF4 = weighThirdRow<4>;
constexpr auto _tzcPat_SetVXFilterConstF8 = weighThirdRow<8>;
constexpr auto _tzcPat_SetVXFilterConstF12 = weighThirdRow<12>;
// writeBins is given the first and last bin only; the closing 4 in the name isn't an argument
// here. The two-bin ranges 0 to 1 and 2 to 3 match what one weighTwoRows constant serves.
constexpr auto _tzcPat_SetVXMod_0_1_4 = writeBins<0, 1>;
constexpr auto _tzcPat_SetVXMod_0_3_4 = writeBins<0, 3>;
constexpr auto _tzcPat_SetVXMod_2_3_4 = writeBins<2, 3>;
constexpr auto _tzcPat_SetVXMod_4_7_4 = writeBins<4, 7>;
constexpr auto _tzcPat_SetVXMod_8_11_4 = writeBins<8, 11>;
// Stops at 13 for the same reason as _tzcPat_SetVXBinMask12: there is no full 3x3 window beyond
// it.
constexpr auto _tzcPat_SetVXMod_12_13_4 = writeBins<12, 13>;
#endif

#ifdef TZC_NAMES_OF_VISION_PHASES
constexpr auto _tzcPat_LinkJumpBack3And4 = linkJumpsBack<3, 4>;
constexpr auto _tzcPat_LinkJumpBack11 = linkJumpsBack<11>;
constexpr auto _tzcPat_SetConstUniformByteShifts = setWords<0x60402000, 0, 0x08080808, 0>;
// Differs from the constant above in the third word alone, with 16 in each byte where that one has
// 8.
constexpr auto _tzcPat_SetConstUniformByteShifts2 = setWords<0x60402000, 0, 0x10101010, 0>;
constexpr auto _tzcPat_SetConstUniformByteShiftsB = setWords<0x60402000, 0, 0x08080808, 0>;
constexpr auto _tzcPat_SetFloatEnableX = writeOneFloat;
constexpr auto _tzcPat_SetImmF6_2832 = setFloat<kFullTurn>;
constexpr auto _tzcPat_SetImmFHalfPeriod = setBinsPerRadian;
constexpr auto _tzcPat_SetImmPackedOnes = setOnes;
constexpr auto _tzcPat_SetImmU3 = setUint<kSecondArcStep>;
constexpr auto _tzcPat_SetImmU131 = setUint<kFirstArcStep>;
constexpr auto _tzcPat_SetTypeCvec4 = setWholeType<NUR_TYPE_CHAR_X4>;
constexpr auto _tzcPat_SetTypeSvec4 = setWholeType<NUR_TYPE_SHORT_X4>;
constexpr auto _tzcPat_SetTypeUcvec4 = setWholeType<NUR_TYPE_UCHAR_X4>;
constexpr auto _tzcPat_SetTypeUsvec4 = setWholeType<NUR_TYPE_USHORT_X4>;
constexpr auto _tzcPat_SetTypeVec4 = writeFourFloats;
constexpr auto _tzcPat_SetVXMod_0_3_0 = setBins<0, 3, 0>;
// Sets the bins without naming a third value, unlike setBins<0, 3, 0> above, which puts 0 there.
constexpr auto _tzcPat_SetVXMod_0_3_Keep = setFirstFourBins;
constexpr auto _tzcPat_SetVXMod_HighHalf = setUpperBins;
constexpr auto _tzcPat_SetVXMod_LowHalf = setLowerBins;
constexpr auto _tzcPat_SetVec2EnableXY = writeTwoFloats;
// The type stays a vector of four floats while just one channel is written, so four such
// instructions can fill x, y, z and w of one register in turn. writeOneFloat is for a result that
// is a single float by itself.
constexpr auto _tzcPat_SetVec4EnableW = setShape<NUR_TYPE_FLOAT_X4, NUR_ENABLE_W>;
constexpr auto _tzcPat_SetVec4EnableX = setShape<NUR_TYPE_FLOAT_X4, NUR_ENABLE_X>;
constexpr auto _tzcPat_SetVec4EnableY = setShape<NUR_TYPE_FLOAT_X4, NUR_ENABLE_Y>;
constexpr auto _tzcPat_SetVec4EnableZ = setShape<NUR_TYPE_FLOAT_X4, NUR_ENABLE_Z>;
#endif

// clang-format on

}  // namespace
}  // namespace tzc
