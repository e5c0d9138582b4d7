// Vectors that are gathered from several places are often gathered anew for each reader. Those that
// hold what an earlier one holds, or the opposite of it, are read from there:
//
//     MOV t.x, 0                        MOV t.x, 0
//     MOV t.y, a.x                      MOV t.y, a.x
//     ADD o.xy, b, t               ->   ADD o.xy, b, t
//     MOV u.x, 0                        ADD p.xy, b, -t
//     MOV u.y, -a.x
//     ADD p.xy, b, u
#include "opt/vectorize/vectorize.h"

#include "tzc/nur/symbol.h"

namespace tzc {
namespace {

constexpr uint32_t kSign = 0x80000000;  // of a float

// What a channel of a register holds, as far back as moves lead. Behind `MOV u.y, -a.x` the channel
// u.y holds the word x of whoever has written a, negated.
struct Content {
    NUR_Inst* writer = nullptr;    // of the channel; null when there are several, or one elsewhere
    const void* origin = nullptr;  // an instruction, a uniform or an input; null for a number
    uint32_t word = 0;             // the number, or which word of the origin
    bool isNegated = false;        // never for a number, whose own sign says it

    bool isSameAs(const Content& other) const {
        return origin == other.origin && word == other.word && isNegated == other.isNegated;
    }
    bool isOppositeOf(const Content& other) const {
        if (origin != other.origin) return false;
        if (origin) return word == other.word && isNegated != other.isNegated;
        // The sign of a zero does not count: only sums ask for the opposite.
        const bool areZeros = !((word | other.word) & ~kSign);
        return areZeros || word == (other.word ^ kSign);
    }
};

// A vector that several instructions have put together, as one of its readers finds it.
struct Gathered {
    const NUR_Operand* dest;  // of one of those who write it; null once any of them is gone
    Content channels[NUR_CHANNEL_COUNT];  // those that the reader reads
};

// The instruction in the same block that alone gives the source this channel.
NUR_Inst* writerOf(const TZC_VEC& vec, const NUR_Inst* inst, const NUR_Operand* source,
                   uint32_t channel) {
    NUR_Inst* writer = nullptr;
    for (const uint32_t index : vec.chains.defsOf(inst, source)) {
        const TZC_DU_DEF* def = defAt(vec.chains.du, index);
        if (def->channel != channel) continue;
        if (writer || !isRealInst(def->inst)) return nullptr;
        writer = def->inst;
    }
    const bool isWhole =
        writer && comesBefore(writer, inst) && !NUR_Inst_IsPartialDestWrite(writer);
    return isWhole ? writer : nullptr;
}

bool isAsExactAs(const NUR_Operand* operand, const NUR_Operand* other) {
    return isHighp(operand) || NUR_Operand_GetPrecision(operand) == NUR_Operand_GetPrecision(other);
}

// Whether the instruction hands its source on as it is, or a float negated. A move to a lower
// precision counts too: those that read past it get a more exact value.
bool handsOn(const TZC_VEC& vec, const NUR_Inst* inst) {
    if (inst->opcode != NUR_OP_MOV && inst->opcode != NUR_OP_NEG) return false;
    const NUR_Operand* source = inst->src[0];
    const bool isAsItIs = inst->opcode == NUR_OP_MOV && !source->modifier;
    return !inst->isPacked && !isModifiedOrShifted(inst->dest) && !source->leftShift &&
           !source->rounding && !(source->modifier & ~NUR_SRCMOD_NEG) && hasPlainType(source) &&
           (isAsItIs || isFloat(source)) &&
           scalarTypeOf(source->typeId) == scalarTypeOf(inst->dest->typeId) &&
           (isLiteral(source) ||
            (source->kind == NUR_OPND_SYMBOL && !hasRunTimeIndex(source) &&
             !vec.chains.hidden.has(source) && isAsExactAs(source, inst->dest)));
}

bool isNeverWritten(const TZC_VEC& vec, const NUR_Operand* operand) {
    for (const TZC_DU_DEF* def : defsOfReg(vec.chains.du, regOf(operand))) {
        if (isRealInst(def->inst)) return false;
    }
    return true;
}

// What the source reads in this channel. It goes back from move to move. For u.y of the example,
// where a MUL has written a.x, the content is at first the word y of the MOV, and then the word x
// of the MUL, negated.
Content contentOf(const TZC_VEC& vec, const NUR_Inst* inst, const NUR_Operand* source,
                  uint32_t channel) {
    NUR_Inst* const writer = writerOf(vec, inst, source, channel);
    Content content = {writer, writer, channel};
    for (const NUR_Inst* move = writer; move && handsOn(vec, move);) {
        const NUR_Operand* from = move->src[0];
        const bool negates = (move->opcode == NUR_OP_NEG) != (from->modifier == NUR_SRCMOD_NEG);
        const bool isNegated = content.isNegated != negates;
        if (isLiteral(from)) {
            const uint32_t number = literalValues(vec.shader, from)[content.word];
            return {writer, nullptr, number ^ (isNegated ? kSign : 0)};
        }
        const uint32_t word = nurSwizzleChannel(from->swizzle, content.word);
        if (namesUniform(from) || (namesInput(from) && isNeverWritten(vec, from))) {
            const auto element = static_cast<uint32_t>(constantOffsetOf(from));
            return {writer, from->symbol, element * NUR_CHANNEL_COUNT + word, isNegated};
        }
        move = writerOf(vec, move, from, word);
        if (move) content = {writer, move, word, isNegated};
    }
    return content;
}

// Whether the source reads a vector of which each channel has one writer in the block.
bool findGathered(const TZC_VEC& vec, const NUR_Inst* inst, const NUR_Operand* source,
                  uint32_t read, Gathered& gathered) {
    if (channelCount(read) < 2 || source->kind != NUR_OPND_SYMBOL || isIndexed(source) ||
        !hasPlainType(source) || vec.chains.hidden.has(source) || !isPrivate(source) ||
        NUR_Symbol_SpansMultipleRegs(source->symbol))
        return false;
    gathered = {};
    for (const uint32_t channel : Channels(read)) {
        const Content content = contentOf(vec, inst, source, channel);
        if (!content.writer) return false;
        gathered.channels[channel] = content;
        gathered.dest = content.writer->dest;
    }
    return true;
}

// ---- reading one from another

// An earlier vector that has all that is read, or the opposite of it.
struct Match {
    const Gathered* known = nullptr;
    bool isOpposite = false;
    ChannelMap places = {};  // leads each channel that is read to the one that has it
};

bool findPlaces(const TZC_VEC& vec, const Gathered& wanted, uint32_t read, NUR_Inst* inst,
                Match& match) {
    const uint32_t reg = regOf(match.known->dest);
    for (const uint32_t channel : Channels(read)) {
        const Content& own = wanted.channels[channel];
        const auto hasIt = [&](uint32_t place) {
            const Content& content = match.known->channels[place];
            return content.writer &&
                   (match.isOpposite ? content.isOppositeOf(own) : content.isSameAs(own)) &&
                   !vec.chains.writerBetween(content.writer, inst, {reg, 1, 1u << place});
        };
        uint32_t place = 0;
        while (place < NUR_CHANNEL_COUNT && !hasIt(place)) ++place;
        if (place == NUR_CHANNEL_COUNT) return false;
        match.places.lead(channel, place);
    }
    return true;
}

TZC_ERR readFromKnown(TZC_VEC& vec, NUR_Inst* inst, NUR_Operand* source, const Match& match,
                      uint32_t read) {
    forgetUsage(vec.chains.du, inst, source);
    nameSamePlace(source, match.known->dest);
    source->swizzle = match.places.follow(source->swizzle, read);
    if (match.isOpposite) source->modifier ^= NUR_SRCMOD_NEG;
    const uint32_t channels = match.places.placesOf(read);
    if (worksByChannel(inst)) widenOperandType(source, channels);
    for (const uint32_t channel : Channels(channels)) {
        TZC_TRY(addRead(vec.chains.du, match.known->channels[channel].writer, inst, source,
                        regOf(source), 1u << channel));
    }
    vec.noteChange();
    return TZC_OK;
}

// The latest vectors of a block.
class GatheredList {
  public:
    // Lets the source read an earlier vector, or else notes its own.
    TZC_ERR visit(TZC_VEC& vec, NUR_Inst* inst, NUR_Operand* source) {
        const uint32_t read = channelsRead(inst, source);
        Gathered own;
        if (!findGathered(vec, inst, source, read, own)) return TZC_OK;
        const Match match = find(vec, inst, source, read, own);
        if (match.known) {
            TZC_TRY(readFromKnown(vec, inst, source, match, read));
            return removeUnread(vec, own);
        }
        list_[next_] = own;
        next_ = (next_ + 1) % kMostKept;
        return TZC_OK;
    }

  private:
    static constexpr uint32_t kMostKept = 8;

    // Without `known` when there is none.
    Match find(const TZC_VEC& vec, NUR_Inst* inst, const NUR_Operand* source, uint32_t read,
               const Gathered& own) const {
        const bool canNegate =
            inst->opcode == NUR_OP_ADD && isFloat(source) && !(source->modifier & NUR_SRCMOD_ABS);
        for (const Gathered& known : list_) {
            if (!known.dest || regOf(known.dest) == regOf(source) ||
                !isAsExactAs(known.dest, source) ||
                scalarTypeOf(known.dest->typeId) != scalarTypeOf(own.dest->typeId))
                continue;
            for (const bool isOpposite : {false, true}) {
                Match match = {&known, isOpposite};
                if ((!isOpposite || canNegate) && findPlaces(vec, own, read, inst, match))
                    return match;
            }
        }
        return {};
    }

    TZC_ERR removeUnread(TZC_VEC& vec, Gathered& gathered) {
        for (const Content& content : gathered.channels) {
            NUR_Inst* writer = content.writer;
            if (!writer || !handsOn(vec, writer) || vec.chains.isUsed(writer)) continue;
            // Also in the channels still to come: what writes several goes only once.
            forget(gathered, writer);
            for (Gathered& known : list_) forget(known, writer);
            TZC_TRY(vec.chains.remove(writer));
        }
        return TZC_OK;
    }

    static void forget(Gathered& gathered, const NUR_Inst* writer) {
        for (Content& content : gathered.channels) {
            if (content.writer != writer) continue;
            content.writer = nullptr;
            gathered.dest = nullptr;
        }
    }

    Gathered list_[kMostKept] = {};
    uint32_t next_ = 0;
};

}  // namespace

TZC_ERR shareGathered(TZC_VEC& vec, const TZC_BASIC_BLOCK* block) {
    GatheredList list;
    // The registers that moves write in part, a bit for each. Those whose numbers are 64 apart
    // share one.
    uint64_t gathered = 0;
    const auto bitOf = [](const NUR_Operand* operand) {
        return uint64_t{1} << regOf(operand) % 64;
    };
    for (NUR_Inst* inst = block->first; inst; inst = inst == block->last ? nullptr : inst->next) {
        if (gathered && !isVision(inst) && !inst->isPacked && !mayTouchArray(inst) &&
            inst->opcode != NUR_OP_SWIZZLE) {
            for (NUR_Operand* source : sourcesOf(inst))
                if (hasRegNumber(source) && gathered & bitOf(source))
                    TZC_TRY(list.visit(vec, inst, source));
        }
        if (hasRegNumber(inst->dest) && inst->dest->swizzle != NUR_ENABLE_XYZW &&
            handsOn(vec, inst))
            gathered |= bitOf(inst->dest);
    }
    return TZC_OK;
}

}  // namespace tzc
