// Gives each reader of a sampler or image that is loaded by an index an LDARR of its own, right in
// front, where the load stands too far away. Copies of what is loaded go. The index is kept in a
// general register, as i may change on the way, and the address register holds four indexes only:
//
//                                      MOV    kept, i
//     LDARR  s, textures, i
//     ...                              ...
//                                      LDARR  t, textures, kept
//     TEXLD  color, s, v               TEXLD  color, t, v
//
// Later the LDARR is folded into its reader (folding.cpp): TEXLD color, textures[a0.x], v. Nothing
// else can be made of it: if it cannot be folded, the encoder refuses the shader. These are the
// reasons to fold no load. Only the last one is left for a load that has been here:
//
//     a reader in another block or far away,     keepsIndex() sees to it for a load that stays, and
//     an index that changes on the way           a new one is right in front of its reader
//     a constant index                           the reader names the element, and the load goes
//     a reader that has an index of its own,     what is loaded is one sampler or image in a temp,
//     an element that is part of a variable      and no array
//     an element with several writers            stays, and is refused: no instruction can read a
//                                                sampler that a branch has chosen
#include "codegen/regalloc/opaque.h"
#include "nur/code/questions.h"
#include "tzc/nur/operand.h"

using namespace tzc;
using namespace tzc::ra;

namespace {

// The web of what an LDARR loads, or of a copy of that; null if it has other writers too, or leaves
// the shader.
const TZC_DU_WEB* webOfLoaded(const TZC_RA_CONTEXT* ctx, const NUR_Inst* inst) {
    return webInside(ctx, inst, [](const NUR_Inst*) { return false; });
}

// Whether the index is sure to stay in its address register from the load up to the reader.
bool keepsIndex(const NUR_Inst* load, const NUR_Inst* reader) {
    // So many instructions may yet come beside each one: the load of another sampler or image, and
    // the two moves of a pair (movePair in prepare.cpp) or the one of a result (moveResult). Such a
    // load is right in front of its reader, and so needs one of the other address channels only for
    // a moment.
    constexpr uint32_t kMostAdded = 1 + 2;
    constexpr uint32_t kReach = kMaxFoldDistance / (1 + kMostAdded);
    const NUR_Inst* inst = load->next;
    for (uint32_t i = 0; i < kReach && isInSameBlock(load, inst); ++i, inst = inst->next) {
        if (inst == reader) return true;
        const bool writesIndex = namesRegister(inst->dest) && namesRegister(load->src[1]) &&
                                 inst->dest->symbol == load->src[1]->symbol;
        // Who else needs an address register might take this one.
        if (writesIndex || inst->opcode == NUR_OP_MOVA || inst->opcode == NUR_OP_CALL ||
            isArrayAccess(inst))
            return false;
    }
    return false;
}

class LoadMover {
  public:
    explicit LoadMover(TZC_RA_CONTEXT* ctx) : ctx_(ctx) {}

    // All is decided before anything changes, which the def-use information would not know of.
    TZC_ERR run() {
        for (NUR_Inst* inst : AllInsts(ctx_->shader)) {
            if (inst->opcode == NUR_OP_LDARR && isOpaque(inst->src[0])) TZC_TRY(decide(inst));
        }
        if (spent_.empty()) return TZC_OK;
        const NUR_Inst* last = nullptr;
        Value index;
        for (const Read& read : reads_) {
            if (read.load != last && !isConstantIndex(read.load->src[1]))
                TZC_TRY(tzcRA_KeepIndex(read.load, 0, &index));
            last = read.load;
            TZC_TRY(loadAnew(read, index));
        }
        for (NUR_Inst* inst : spent_)
            TZC_TRY(NUR_Function_DeleteInstruction(functionOf(inst), inst));
        return ctx_->rebuildDefUse();
    }

  private:
    struct Read {
        NUR_Inst* load;
        NUR_Inst* reader;
        NUR_Operand* source;
    };

    // Lists the load with its readers and copies, unless it can stay where it is.
    TZC_ERR decide(NUR_Inst* load) {
        const TZC_DU_WEB* web = webOfLoaded(ctx_, load);
        if (!web) return TZC_OK;
        Vector<Read> reads(ctx_->mm);
        Vector<NUR_Inst*> copies(ctx_->mm);
        TZC_TRY(findReads(load, web, reads, copies));
        if (canStay(load, reads, !copies.empty())) return TZC_OK;
        for (const Read& read : reads) TZC_TRY(reads_.push(read));
        for (NUR_Inst* copy : copies) TZC_TRY(spent_.push(copy));
        return spent_.push(load);
    }

    // Finds the readers of what the load brings, and of its copies. No copy is met twice, as each
    // has only one source.
    TZC_ERR findReads(NUR_Inst* load, const TZC_DU_WEB* web, Vector<Read>& reads,
                      Vector<NUR_Inst*>& copies) const {
        Vector<const TZC_DU_WEB*> webs(ctx_->mm);
        TZC_TRY(webs.push(web));
        while (!webs.empty()) {
            for (const TZC_DU_USAGE* usage : usagesOf(ctx_->du, webs.pop())) {
                if (!usage->inst) continue;
                if (const TZC_DU_WEB* copy = copyMadeBy(usage->inst, isImage(load->src[0]))) {
                    TZC_TRY(copies.push(usage->inst));
                    TZC_TRY(webs.push(copy));
                } else {
                    TZC_TRY(reads.push({load, usage->inst, usage->operand}));
                }
            }
        }
        return TZC_OK;
    }

    // The web of the copy that a reader makes of a loaded sampler or image, if it has to be read as
    // the original; else null.
    const TZC_DU_WEB* copyMadeBy(const NUR_Inst* reader, bool isOfImage) const {
        const bool isCopy = isOfImage ? !ctx_->has(TZC_HW_IMAGE_ANY_SOURCE) && isWholeMove(reader)
                                      : reader->opcode == NUR_OP_MOV;
        return isCopy ? webOfLoaded(ctx_, reader) : nullptr;
    }

    // Whether the load can stay where it is, to be folded or, for a mere descriptor, as a move.
    static bool canStay(const NUR_Inst* load, std::span<const Read> reads, bool isCopied) {
        if (isImage(load->src[0])) {
            const auto accesses = std::ranges::count_if(
                reads, [](const Read& read) { return isAccessedImage(read.reader, read.source); });
            // Who only works with the descriptor can read it in any register.
            if (!accesses) return true;
            // A load is folded for all its readers or for none, and here only some want it.
            if (accesses != std::ssize(reads)) return false;
        }
        if (reads.empty()) return false;                  // nobody needs it
        if (isCopied) return false;                       // readers of a copy need the array itself
        if (isConstantIndex(load->src[1])) return false;  // the readers can name the element
        return std::ranges::all_of(
            reads, [](const Read& read) { return keepsIndex(read.load, read.reader); });
    }

    // Gives the reader a load of its own right in front, or with a constant index the element.
    static TZC_ERR loadAnew(const Read& read, const Value& index) {
        const NUR_Operand* array = read.load->src[0];
        if (isConstantIndex(read.load->src[1])) {
            Value(array)
                .withSubIndex(0)
                .element(constantOffsetOf(array) + constantIndexOf(read.load->src[1]))
                .as(read.source->typeId)
                .withSwizzle(read.source->swizzle)
                .storeIn(read.source);
            return TZC_OK;
        }
        Emitter code = Emitter::before(read.reader);
        const Value element = code.op(NUR_OP_LDARR, read.load->dest->typeId, {array, index});
        if (code.last()) read.source->symbol = element.symbol();
        return code.finish();
    }

    TZC_RA_CONTEXT* ctx_;
    Vector<Read> reads_{ctx_->mm};       // those of one load side by side
    Vector<NUR_Inst*> spent_{ctx_->mm};  // loads and copies that nobody will read
};

}  // namespace

TZC_ERR tzcRA_PlaceOpaqueLoads(TZC_RA_CONTEXT* ctx) {
    return LoadMover(ctx).run();
}
