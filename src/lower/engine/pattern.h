// The pattern engine: it walks a shader and replaces each run of instructions that fits the match
// rows of a pattern by the pattern's replacement rows. Rows name opcodes and tell which operands
// are the same; all else is left to their callbacks. docs/lowering.md explains patterns as tables
// write them, with engine/notation.h. Here they are as the engine reads them:
//
//     match(NUR_OP_MUL, o1, o2, o2)                 references 1, 2, 2
//     emit(NUR_OP_ADD, t1(asInt), o2, kInt<5>)      references -1, 2, 0; an action at the first
//                                                   slot, and at the third one, which it fills
//
// A run takes three calls:
//
//     TZC_PATTERN_CONTEXT context;
//     tzcPATN_Initialize(&context, compileParam, shader, mm, listFor, tzc::hasOpcode);
//     TZC_TRY(tzcPATN_Transform(&context));
//     tzcPATN_Finalize(&context);
#pragma once

#include <initializer_list>
#include <span>

#include "tzc/memory.h"
#include "tzc/nur/nur.h"

struct TZC_DU_INFO;
struct TZC_PATTERN_CONTEXT;

namespace tzc {

// The destination and the sources.
inline constexpr uint32_t kPatternSlotCount = 1 + NUR_MAX_SOURCES;
inline constexpr uint32_t kPatternTempCount = 32;
// References to matched operands are 1 to this.
inline constexpr uint32_t kPatternMaxReference = 15;

using PatternPredicate = bool (*)(TZC_PATTERN_CONTEXT*, NUR_Inst*);
// Gets the new instruction and the operand of its slot, null when the opcode has none there. An
// action hands a failure to check(). One at a source without a reference runs twice, so it
// must bear to find its own work there.
using PatternAction = void (*)(TZC_PATTERN_CONTEXT*, NUR_Inst*, NUR_Operand*);

// In a match row: the instruction may have any condition.
inline constexpr int8_t kAnyCondition = -1;

// For lists that serve several opcodes. A match row takes any instruction, with hasOpcode;
inline constexpr uint32_t kAnyOpcode = 0xffff;
// a replacement row has the opcode of the first, or the second, matched instruction.
inline constexpr uint32_t kSameOpcode = 0xfffe, kSecondOpcode = 0xfffd;

// How a temporary destination gets its type and channels. With none of these bits the word is the
// reference of the operand that it is like, 0 for the destination of the last matched instruction.
enum PatternTypeWord : uint32_t {
    kTypeReferenceMask = 0xff,
    kTypeKeepsRounding = 0x800,
    kTypeHasChannels = 0x80000000,  // like the matched destination, with these channels:
    kTypeChannelMask = 0xf,
};

}  // namespace tzc

// What rows of both forms begin with.
struct TZC_PATTERN_INST {
    uint32_t opcode;  // as the compare function of the run reads it
    int8_t condition;
    int8_t references[tzc::kPatternSlotCount];
};

// References are the numbers that a pattern gives to the operands it matches. Where one comes
// again, the same operand must stand. They are in the order of the instruction, the destination
// first. In place of a texture modifier or an array operand stand its parts. A 0 says that the
// operands end here, or are undefined.
struct TZC_PATTERN_MATCH_INST : TZC_PATTERN_INST {
    bool needsOnlyOne;  // of its predicates
    tzc::PatternPredicate predicates[tzc::kPatternSlotCount];
};

// References stand for the destination and the sources by their place: n is a matched operand, -n a
// temporary, 0 leaves the slot to its action. The condition -n is that of the nth matched
// instruction.
struct TZC_PATTERN_REPLACE_INST : TZC_PATTERN_INST {
    uint32_t typeWord;  // tzc::PatternTypeWord
    tzc::PatternAction actions[tzc::kPatternSlotCount];
};

enum TZC_PATTERN_FLAG : uint32_t {
    TZC_PATTERN_PER_CHANNEL = 0x2,         // once for each written channel, unless all are alike
    TZC_PATTERN_NARROWS = 0x10,            // each time with the operands of that channel alone
    TZC_PATTERN_UNTYPED_TEMPS = 0x40,      // the actions give temporaries their types
    TZC_PATTERN_ALL_CHANNELS = 0x100,      // once for each of the four, written or not
    TZC_PATTERN_RESUME_BEFORE = 0x200,     // the walk goes on in front of the new instructions,
    TZC_PATTERN_RESUME_AT_NEW = 0x400,     // or at the first of them; else behind them
    TZC_PATTERN_WHOLE_MODIFIERS = 0x1000,  // texture modifiers are one operand
    TZC_PATTERN_KEEP = 0x4000,             // a match changes nothing
    // The rows read sources after they have begun to write the destination, so a source that lies
    // in the destination's registers is copied first.
    TZC_PATTERN_SAVES_SOURCES = 0x8000,

    // One instruction for each written channel.
    TZC_PATTERN_SCALAR = TZC_PATTERN_PER_CHANNEL | TZC_PATTERN_NARROWS,
};

struct TZC_PATTERN {
    std::initializer_list<TZC_PATTERN_MATCH_INST> match;  // none: any instruction fits
    std::initializer_list<TZC_PATTERN_REPLACE_INST> replacement;
    uint32_t flags;  // TZC_PATTERN_FLAG
};

namespace tzc {

// The first pattern that fits is taken.
using PatternList = std::span<const TZC_PATTERN>;
using PatternChoice = PatternList (*)(TZC_PATTERN_CONTEXT*, NUR_Inst*);
using PatternCompare = bool (*)(TZC_PATTERN_CONTEXT*, const TZC_PATTERN_INST*, const NUR_Inst*);

}  // namespace tzc

// Callbacks that need more get a record that derives from this one.
struct TZC_PATTERN_CONTEXT {
    void* callbackData;
    NUR_Shader* shader;
    TZC_MM* mm;
    tzc::PatternChoice getPattern;
    tzc::PatternCompare compare;

    // Of the match under way. Predicates see the operands up to those of their own row.
    NUR_Inst* matched;  // the first instruction
    NUR_Operand* bound[tzc::kPatternMaxReference + 1];
    NUR_Symbol* temporaries[tzc::kPatternTempCount];

    // Null when there are none, and from the first replacement on that cannot keep them up.
    TZC_DU_INFO* chains;

    bool hasChanged;
    TZC_ERR error;  // the first failure, which ends the run
};

void tzcPATN_Initialize(TZC_PATTERN_CONTEXT* context, void* callbackData, NUR_Shader* shader,
                        TZC_MM* mm, tzc::PatternChoice getPattern, tzc::PatternCompare compare);
// After a failure a replacement may be half made: the shader is of no more use.
TZC_ERR tzcPATN_Transform(TZC_PATTERN_CONTEXT* context);
// Ends the run: the context no longer points into the shader.
void tzcPATN_Finalize(TZC_PATTERN_CONTEXT* context);

// The matched operand with this reference; null when the match rows have none.
inline NUR_Operand* _tzcPATN_FindRefOperand(const TZC_PATTERN_CONTEXT* context,
                                            uint32_t reference) {
    return context->bound[reference];
}

namespace tzc {

// The compare function of tables whose rows hold plain opcodes.
inline bool hasOpcode(TZC_PATTERN_CONTEXT*, const TZC_PATTERN_INST* row, const NUR_Inst* inst) {
    return row->opcode == inst->opcode || row->opcode == kAnyOpcode;
}

// Keeps a callback's failure for the engine. Returns whether there is none.
inline bool check(TZC_PATTERN_CONTEXT* context, TZC_ERR result) {
    if (!context->error) context->error = result;
    return result == TZC_OK;
}

// The first pattern that fits from `inst` on, with its operands bound; null when there is none.
const TZC_PATTERN* findPattern(TZC_PATTERN_CONTEXT* context, PatternList list, NUR_Inst* inst);

// Puts the replacement in front of the instructions that findPattern has matched.
TZC_ERR insertReplacement(TZC_PATTERN_CONTEXT* context, const TZC_PATTERN& pattern);

// Takes the chains over to the replacement, which lies from `first` up to the matched instructions.
TZC_ERR keepChains(TZC_PATTERN_CONTEXT* context, const TZC_PATTERN& pattern, NUR_Inst* first);

// Makes a source of the matched instruction read a copy that is made in front of it.
TZC_ERR saveSource(TZC_PATTERN_CONTEXT* context, NUR_Operand* source);

}  // namespace tzc
