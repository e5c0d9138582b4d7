// What a front end may have forgotten in the code of a stage, or cannot have meant. Whatever comes
// later in a link takes the code for sound.
//
// The functions check...() refuse what has no meaning, and end the link. The functions warnOf...()
// tell of what is legal but odd, and change nothing. A doubt is told once for a shader.
#include <bit>
#include <utility>

#include "legacy/convert/types.h"
#include "legacy/link/numbers.h"
#include "legacy/link/phases.h"
#include "legacy/shader/code/builder.h"
#include "legacy/shader/members/variables.h"
#include "legacy/shader/refusal.h"
#include "legacy/shader/temps.h"
#include "nur/symbol/builtin_names.h"
#include "nur/type/table.h"

namespace tzc::tree {

namespace {

using Inst = ztSL_INSTRUCTION;
using sl::Source;

// The opcode table has no fixed answer for what compares, since its condition decides: none for
// ztSL_ALWAYS, one or two otherwise. The split by `<` rests on the order of the conditions, with
// those of two operands below ztSL_COND_NZ. checkSources() refuses an instruction that has fewer
// sources than this.
uint32_t neededSources(const Inst& inst) {
    if (!compares(inst)) return sl::opcodeInfo(inst.opcode).sourceCount;
    if (inst.target.condition == ztSL_ALWAYS) return 0;
    return inst.target.condition < ztSL_COND_NZ ? 2 : 1;  // from NZ on one is tested
}

// Components that a register of the type does not have, of those that the result depends on.
uint32_t componentsBeyond(const Inst& inst, const Source& source, bool isAddress,
                          const ztSHADER_TYPE_INFO& type) {
    // Only here does a component of the source surely matter to the result. Other instructions are
    // left out, and an address is looked at because its first component is what counts.
    if (!isAddress && !sl::hasFlag(inst, sl::kPerComponent) && !sl::isDotProduct(inst)) return 0;
    // With no known number of components, or with several packed into one register, the letters of
    // the swizzle say nothing about the type.
    if (!type.components || type.isPacked) return 0;
    const uint32_t positions = isAddress ? +ztSL_ENABLE_X : sl::positionsRead(inst);
    // For a type of two components, a source that is read as x and z in its first two positions
    // gives {x, z} without {x, y}, which leaves z. Nothing is left when the swizzle stays within
    // the type.
    return sl::componentsRead(source.swizzle, positions) & ~sl::firstComponents(type.components);
}

// The components of a coordinate for the sampler: with the layer, and for most reads with what they
// compare with or divide by. 0 for a sampler whose shape is not known.
uint32_t coordinatesFor(const Inst& inst, const ztUNIFORM* sampler, bool isModified) {
    // The status of the translation is dropped, so the type starts as NUR_TYPE_UNKNOWN. A type
    // that cannot be translated is then no error here, but a sampler about which nothing can be
    // said.
    uint32_t typeId = NUR_TYPE_UNKNOWN;
    (void)convert::translateType(sampler->type, &typeId);
    const uint32_t flags = typeFlagsOf(typeId);
    // This compares with both ends of a range, so it counts on the rectangle types lying beside
    // each other in the table of types.
    const bool isRectangle =
        typeId >= NUR_TYPE_SAMPLER_2D_RECT && typeId <= NUR_TYPE_SAMPLER_2D_RECT_SHADOW;
    // The bare coordinate, chosen by the first shape that fits. Layer, reference and divisor are
    // added below, one component for each.
    uint32_t count = flags & (NUR_BUILTIN_SAMPLER_3D | NUR_BUILTIN_SAMPLER_CUBE) ? 3
                     : flags & NUR_BUILTIN_SAMPLER_2D                            ? 2
                     : flags & NUR_BUILTIN_SAMPLER_1D                            ? 1
                                                                                 : 0;
    // TEXLODQ leaves here before the layer is added, so an array of 2D textures needs 2 for it and
    // 3 for an ordinary load.
    if (!count || inst.opcode == ztSL_TEXLODQ) return count;
    // The condition counts as 0 or 1.
    count += flags & NUR_BUILTIN_SAMPLER_ARRAY && !isRectangle;
    if (isModified) return count;  // some modifiers bring the rest
    // A shadow sampler or an opcode that compares brings one component, and having both still
    // brings only one. A shadow sampler of a 2D array comes to 2 + 1 + 1 = 4.
    count += flags & NUR_BUILTIN_SAMPLER_SHADOW || inst.opcode == ztSL_TEXLDPCF ||
             inst.opcode == ztSL_TEXLDPCFPROJ;
    // The divisor of a projection. A plain 2D sampler with TEXLDPCFPROJ has 2, then 3 for the
    // reference, then 4 for this.
    count += inst.opcode == ztSL_TEXLDP || inst.opcode == ztSL_TEXLDPCFPROJ;
    // A source has four components at most. A shadow sampler of a cube array would come to 3 + 1 +
    // 1 = 5, and could never be satisfied without this limit.
    return std::min(count, 4u);
}

// What the code does with a temp. To read one before it is written is odd, but in a loop the write
// may run first all the same. So the first read notes `end`, up to which nothing can run before it.
// If all writers stand between the two, the read came too early:
//
//     ADD  t2, t1, 1      the first read of t1
//     MOV  t1, 0          its only writer
struct TempNotes {
    // Masks of xyzw that only grow while the walk goes through the code in its order. During the
    // walk `written` therefore means written by what stands above, and after it, written anywhere
    // that counts.
    uint8_t written, read;      // components
    // Numbers::kAny has a bit of its own here. One write of unknown numbers is thus enough to keep
    // heldBy() from naming a kind.
    uint8_t writtenAs, readAs;  // a bit for each kind of numbers
    uint8_t early;              // components whose first reader runs before the writers up to `end`
    uint8_t elsewhere;          // components with other writers
    uint8_t inKernel;           // those that the body of the chosen kernel cannot do without
    // The place itself is no longer part of the stretch. As long as it is 0, each writer lies at
    // or behind it and counts as `elsewhere`, which is how endOfStretch() says that it knows
    // nothing.
    uint32_t end;
};
constexpr uint8_t bitOf(Numbers numbers) {
    return 1u << static_cast<uint32_t>(numbers);
}

// The only kind of numbers that the temp holds.
Numbers heldBy(const TempNotes& notes) {
    // The comparison is with the whole mask. A temp that got integers in one place and floats in
    // another has two bits, equals neither, and gives kAny, as does one that has no bit at all.
    for (const Numbers numbers : {Numbers::kIntegers, Numbers::kFloats})
        if (notes.writtenAs == bitOf(numbers)) return numbers;
    return Numbers::kAny;
}
// The result is never kAny. A comparison of an unknown kind with it therefore fails, and some
// callers rely on that in place of a test of their own.
Numbers otherThan(Numbers numbers) {
    return numbers == Numbers::kFloats ? Numbers::kIntegers : Numbers::kFloats;
}

// Goes once through the code of one shader. First come the checks of the shader as a whole, then
// the walk, which judges each instruction and gathers notes on the temps, and last the warnings
// that need the notes of the whole code. The state of the walk only moves forward, so an object
// serves for a single check(). It keeps pointers into the shader's code and uniforms, which must
// stay where they are until the end.
class HandedOver {
  public:
    explicit HandedOver(const ztSHADER* shader) : shader_(shader) {}

    // The order matters. The number of temps is limited before the notes are made for them, and
    // types are known to be in range before the blocks and the walk ask for what the types
    // contain. A refusal returns at once, so the warnings behind it are not given.
    ztSTATUS check() {
        TZC_TRY(checkTempCount());
        TZC_TRY(checkClient());
        TZC_TRY(checkKernel());
        TZC_TRY(checkFunctions());
        TZC_TRY(checkPosition());
        TZC_TRY(checkJumps());
        TZC_TRY(checkGroups());
        TZC_TRY(checkUniforms());
        warnOfBlocks();
        warnOfUncalledKernel();
        warnOfComputedOutput();
        // One entry for each temp that the shader counts. Code may name a temp beyond them, so
        // whoever looks one up compares with size() first.
        TZC_TRY(temps_.grow(shader_->tempRegCount));
        for (const Inst& inst : codeOf(shader_)) {
            // A NOP must not come between a modifier and its texture load. As it is skipped here,
            // isModified_ and modified_ last until the next real instruction.
            if (inst.opcode == ztSL_NOP) continue;
            TZC_TRY(checkSources(inst));
            // This stands behind checkSources(), which still needs to know whether the instruction
            // before was a modifier. From here on the flag is about the next one.
            isModified_ = sl::hasFlag(inst, sl::kTextureModifier);  // the next one is
            // The chain of modifiers ends with the load. If the sampler were kept, a later chain
            // could be compared with one that has nothing to do with it.
            if (!isModified_) modified_ = nullptr;
            if (inst.opcode == ztSL_CALL) TZC_TRY(checkCallee(inst));
            TZC_TRY(checkPlace(inst));
            // What compares should have a condition if it has sources, and what does not compare
            // should have none.
            compares(inst) ? warnOfNoCondition(inst) : warnOfCondition(inst);
            if (sl::isFloat(inst.target.format) ? isOfIntegersAlone(inst) : isOfFloatsAlone(inst))
                warnOfFormat(inst);
            if (inst.opcode == ztSL_BARRIER) warnOfLoneBarrier();
            if (sl::hasFlag(inst, sl::kDerivative)) warnOfNoNeighbours(inst);
            if (inst.opcode == ztSL_MOV) warnOfArgumentNumbers(inst);
            if (!inst.target.enable) warnOfNoTarget(inst);
            if (inst.source[1].kind == ztSL_KIND_CONSTANT) warnOfConstant(inst);
            if (inst.opcode == ztSL_ATOMCMPXCHG) warnOfLoneValue(inst);
            // What stands behind the end of main has been judged above like the rest, but leaves
            // no notes. A write there must not make an output or a temp count as written.
            if (!walkOnTo(inst)) continue;
            // The arguments are noted as if the CALL read them, so a value that is written only
            // behind the CALL is found to be late.
            if (inst.opcode == ztSL_CALL) noteCall(inst);
            noteTemps(inst);
        }
        // This and the next one must look at the notes as the walk left them.
        // warnOfUnwrittenTemp() afterwards marks arguments and the temps of built-in variables as
        // written, and an output in such a temp would no longer be missed.
        warnOfUnwrittenOutput();
        warnOfUnwrittenArgument();
        // Besides warning, this adds what the code itself does not show: values that come from a
        // caller, a function or the hardware. The next warnings count on that, as otherwise an
        // argument could seem to have too few components or only one kind of numbers.
        warnOfUnwrittenTemp();
        warnOfShortCoordinate();
        warnOfMistakenTemp();
        warnOfOutputNumbers();
        warnOfSharedTemp();
        warnOfUnknownOutput();
        warnOfForeignOutput();
        return ztSTATUS_OK;
    }

  private:
    static const char* nameOf(const Inst& inst) { return sl::opcodeInfo(inst.opcode).name; }

    ztSTATUS checkTempCount() const {
        if (shader_->tempRegCount <= sl::kMostTemps) return ztSTATUS_OK;
        return TZC_REFUSE(ztSTATUS_OUT_OF_RESOURCES, "the %s shader has more than %u temps",
                          sl::stageName(shader_), sl::kMostTemps);
    }

    // An OpenCL shader is expected to be a kernel or a compute stage. Other stages are refused
    // only with the full linker; the other link levels let them through.
    ztSTATUS checkClient() const {
        if (shader_->clientApiVersion != ztCLIENT_CL || shader_->type == ztSHADER_TYPE_CL ||
            shader_->type == ztSHADER_TYPE_COMPUTE || linkLevel() != ztNURCG_FULL_LINKER)
            return ztSTATUS_OK;
        return TZC_REFUSE(ztSTATUS_FAILED,
                          "the %s shader is for OpenCL: see ztSHADER_SetClientApiVersion",
                          sl::stageName(shader_));
    }

    // The code names the arguments by their places in the room for those of one kernel.
    ztSTATUS checkKernel() const {
        // A program without kernel functions passes, and so does what is no ztSHADER_TYPE_CL.
        if (shader_->type != ztSHADER_TYPE_CL || !shader_->kernelFunctionCount) return ztSTATUS_OK;
        if (!(shader_->flags & ztSHADER_FLAG_LOADED_KERNEL))
            return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                              "no kernel of the program is chosen, which ztSHADER_LoadKernel does");
        // Another language than ztLANGUAGE_CL is accepted if the shader brings the size of its
        // work groups. A 0 in the first dimension stands for no size.
        if (sl::languageOf(shader_) == ztLANGUAGE_CL || shader_->layout.compute.localSize[0])
            return ztSTATUS_OK;
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "the program of kernels is not in ztLANGUAGE_CL, as "
                          "ztSHADER_SetCompilerVersion should say, and has no size of work groups");
    }

    // What comes behind would belong to the function.
    ztSTATUS checkFunctions() const {
        const ztFUNCTION* open = shader_->currentFunction;
        if (!open) return ztSTATUS_OK;
        return TZC_REFUSE(ztSTATUS_INVALID_DATA, "the function '%s' of the %s shader has no end",
                          open->name, sl::stageName(shader_));
    }

    // A shader without a position passes here. With fewer than four components the link ends,
    // whatever the code writes to it.
    ztSTATUS checkPosition() const {
        const ztOUTPUT* position = outputsOf(shader_).find(
            [](const ztOUTPUT* output) { return sl::isBuiltin(output, ztBUILTIN_POSITION); });
        if (!position || sl::typeInfoOf(position).components == 4) return ztSTATUS_OK;
        return TZC_REFUSE(
            ztSTATUS_INVALID_DATA, "the %s shader declares '%s' with %u of 4 components",
            sl::stageName(shader_), sl::shownName(position), sl::typeInfoOf(position).components);
    }

    template <class Record>
    ztSTATUS checkTypes(Members<Record> records) const {
        // Records without a type of their own are left out, since the number means nothing there.
        // For the others it is tested before anything asks for the type's components or rows by
        // it.
        const Record* odd = records.find([](const Record* record) {
            return sl::hasTypeId(record) && record->type >= ztTYPE_COUNT;
        });
        // A number outside of ztTYPE ends the link, while an odd precision further down is only
        // told, as the type is still usable.
        if (odd)
            return TZC_REFUSE(ztSTATUS_UNBOUND_REFERENCE, "the type %u of '%s' is no ztTYPE",
                              odd->type, odd->name);
        // The length may stand in its place.
        const Record* imprecise =
            records.find([](const Record* record) { return record->precision > ztPRECISION_ANY; });
        if (imprecise)
            tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                                 "the precision %u of '%s' is no ztPRECISION",
                                 static_cast<uint32_t>(imprecise->precision),
                                 sl::shownName(imprecise));
        return ztSTATUS_OK;
    }

    // Whoever asks for one of two by its name gets the first. Members may have names of their own.
    ztSTATUS checkUniforms() const {
        // Room for all uniforms is taken at once, so the loop below can push without a test,
        // though it may keep only a few of them.
        sl::Scratch<const ztUNIFORM*> uniforms;
        TZC_TRY(uniforms.reserve(shader_->uniformCount));
        TZC_TRY(checkTypes(variablesOf(shader_)));
        TZC_TRY(checkTypes(uniformsOf(shader_)));
        // Only what the application can ask for by name takes part: plain uniforms at the top
        // level that have a name. What a compiler made, and the members of structures, may repeat
        // a name without harm.
        for (const ztUNIFORM* uniform : uniformsOf(shader_)) {
            if (uniform->category == ztUNIFORM_NORMAL && uniform->parent == -1 &&
                uniform->nameLength > 0 && !(uniform->flags & ztUNIFORM_FLAG_COMPILER_MADE))
                uniforms.pushReserved(uniform);
        }
        // Sorting by name puts equal names beside each other, so one pass over neighbours finds a
        // pair. It moves only the pointers, and the shader keeps its order.
        std::ranges::sort(uniforms, {}, sl::nameOf<ztUNIFORM>);
        // The result points to the first of two neighbours, so twin[1] exists whenever this is not
        // the end.
        const auto twin = std::ranges::adjacent_find(uniforms, sl::haveOneName<ztUNIFORM>);
        if (twin == uniforms.end()) return ztSTATUS_OK;
        // With one type for both, an application that gets the first can still set a value that
        // fits, so the link goes on. Different types end it below.
        if (twin[0]->type == twin[1]->type) {
            tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                                 "the %s shader has two uniforms '%s'", sl::stageName(shader_),
                                 (*twin)->name);
            return ztSTATUS_OK;
        }
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "the %s shader has two uniforms '%s' of different types",
                          sl::stageName(shader_), (*twin)->name);
    }

    // Some mean something only side by side.
    ztSTATUS checkGroups() const {
        // The scanner tells whether an instruction belongs to the group of the one before. Where
        // it does not, two things are known: the group before is complete, so it must not end in a
        // modifier, and this one opens a group, so it must not be one that needs a partner in
        // front.
        sl::GroupScanner scanner;
        const Inst* last = nullptr;
        for (const Inst& inst : codeOf(shader_)) {
            // A NOP neither continues nor closes a group, and `last` keeps pointing to the last
            // real instruction.
            if (inst.opcode == ztSL_NOP) continue;
            if (!scanner.continues(inst)) {
                TZC_TRY(checkModified(last));
                if (inst.opcode == ztSL_BITEXTRACT || inst.opcode == ztSL_BITINSERT)
                    return refuseAlone(inst, "BITRANGE before");
            }
            last = &inst;
        }
        // The last group has nothing behind it that would close it. A modifier at the very end of
        // the code is found only here.
        return checkModified(last);
    }
    ztSTATUS checkModified(const Inst* lastOfGroup) const {
        // Null when no instruction came before, as with the first one or with empty code.
        if (!lastOfGroup || !sl::hasFlag(*lastOfGroup, sl::kTextureModifier)) return ztSTATUS_OK;
        return refuseAlone(*lastOfGroup, "texture load behind");
    }
    // `partner` is set into the middle of the sentence, in front of its last word: "BITEXTRACT in
    // the vertex shader has no BITRANGE before it".
    ztSTATUS refuseAlone(const Inst& inst, const char* partner) const {
        return TZC_REFUSE(ztSTATUS_INVALID_DATA, "%s in the %s shader has no %s it", nameOf(inst),
                          sl::stageName(shader_), partner);
    }

    // Main steps over functions, but what leaves one without a RET comes back to nowhere.
    ztSTATUS checkJumps() const {
        if (shader_->labelLimit) return ztSTATUS_OK;  // not packed: jumps name labels
        // One unsigned comparison tests both ends. For a function at 20 with 10 instructions a
        // jump to 30, just behind the last one, gives 10 and is allowed, and 31 gives 11. A jump
        // to 19 wraps round to a huge number and is refused as well.
        for (const ztFUNCTION* routine : routinesOf(shader_))
            for (const Inst& inst : codeOf(shader_, routine))
                if (sl::isJump(inst) &&
                    inst.target.index - routine->codeStart > routine->codeLength)
                    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                                      "%s leaves the function '%s' of the %s shader", nameOf(inst),
                                      routine->name, sl::stageName(shader_));
        return ztSTATUS_OK;
    }

    ztSTATUS checkSources(const Inst& inst) {
        // Not having a source is an error only below this count. One that is there although it is
        // not needed is still looked at like the others.
        const uint32_t needed = neededSources(inst);
        for (const uint32_t which : {0u, 1u}) {
            const Source source = sl::sourceOf(inst, which);
            if (source.kind == ztSL_KIND_NONE) {
                if (which >= needed) continue;
                return TZC_REFUSE(ztSTATUS_INVALID_DATA, "%s in the %s shader has no %s source",
                                  nameOf(inst), sl::stageName(shader_), which ? "second" : "first");
            }
            // The numbers are compared last, when it is known that a uniform or an input has a
            // type from which they can be told.
            if (source.isUniform()) TZC_TRY(checkUniform(inst, source, which));
            if (source.kind == ztSL_KIND_ATTRIBUTE) TZC_TRY(checkInput(inst, source, which));
            warnOfOtherNumbers(inst, source, which);
        }
        return ztSTATUS_OK;
    }

    // Without one it has no register.
    template <class Record>
    ztSTATUS checkType(const Inst& inst, const Record* record) const {
        // Only records with a category can be structures or blocks, which have no type and need
        // none. An attribute has no such field, so for it the test is not even compiled.
        if constexpr (requires { record->category; })
            if (!sl::hasTypeId(record)) return ztSTATUS_OK;
        if (record->type != ztTYPE_UNKNOWN) return ztSTATUS_OK;
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "%s in the %s shader reads '%s', whose type is ztTYPE_UNKNOWN",
                          nameOf(inst), sl::stageName(shader_), sl::shownName(record));
    }

    ztSTATUS checkUniform(const Inst& inst, const Source& source, uint32_t which) {
        // A number that leads to no uniform is passed over, as nothing can be said about it.
        const ztUNIFORM* uniform = sl::uniformByNumber(shader_, source.number());
        if (!uniform) return ztSTATUS_OK;
        TZC_TRY(checkType(inst, uniform));
        const bool readsTexture = sl::hasFlag(inst, sl::kTextureLoad);
        // Images are textures too, in OpenCL.
        const uint32_t category = sl::typeInfoOf(uniform).category;
        // The two categories are the ends of a range, so those of plain numbers must lie between
        // them.
        const bool isValue = category >= ztCATEGORY_FLOAT && category <= ztCATEGORY_FIXED;
        const bool isImage = category == ztCATEGORY_IMAGE && shader_->type != ztSHADER_TYPE_CL;
        const bool isOfKernels =
            category == ztCATEGORY_CL_SAMPLER && shader_->type != ztSHADER_TYPE_CL;
        // Only the first source names the texture. In OpenCL, images are read like textures and
        // samplers are separate, so these two are refused in the other stages alone.
        if (readsTexture && !which && (isValue || isImage || isOfKernels))
            return refuseTexture(uniform);
        // What has no type is a whole structure or block, and a calculation has no register of it
        // to read. The legacy generator is excepted.
        if (!sl::hasTypeId(uniform) && computes(inst) && linkLevel() != ztNURCG_LEGACY)
            return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                              "%s in the %s shader reads '%s' whole: each member is a uniform",
                              nameOf(inst), sl::stageName(shader_), uniform->name);
        // A length of 0 with dimensions, or with an index on the source, leaves no element to
        // which the index could lead.
        if (!uniform->arrayLength && (uniform->arrayDimCount > 0 || source.isIndexed()))
            return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                              "%s in the %s shader reads '%s', which has no elements", nameOf(inst),
                              sl::stageName(shader_), uniform->name);
        // The legacy generator finds the register that such a member may have.
        if (isValue && uniform->category == ztUNIFORM_BLOCK_MEMBER && linkLevel() != ztNURCG_LEGACY)
            return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                              "%s in the %s shader reads '%s', which lies in a block: a LOAD takes "
                              "the block's address, and the place in it",
                              nameOf(inst), sl::stageName(shader_), uniform->name);
        // In a texture load or its modifier the first source may be a sampler and the second may
        // not. With an image access or an address it is the first that may not be one, which is
        // why the two flags below look at `which`.
        const bool isOfTexture = readsTexture || sl::hasFlag(inst, sl::kTextureModifier);
        const bool accessesImage = sl::hasFlag(inst, sl::kImageAccess) && !which;
        const bool isAddress = takesAddress(inst) && !which;
        // The texts below are chosen in an order: an image access is named as such even if its
        // source also counts as an address, and what remains is a value.
        if (sl::isSampler(uniform) &&
            (computes(inst) || (isOfTexture && which) || accessesImage || isAddress))
            return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                              "%s in the %s shader takes the sampler '%s' for %s", nameOf(inst),
                              sl::stageName(shader_), uniform->name,
                              accessesImage ? "an image"
                              : isAddress   ? "an address"
                                            : "a value");
        // From here on the uniform is the address of a block. One that stands for a storage block
        // may be written to, so only the address of a uniform block is looked at in this step.
        if (uniform->category == ztUNIFORM_BLOCK_ADDRESS && !which &&
            !sl::standsForStorageBlock(uniform)) {
            if (sl::hasFlag(inst, sl::kWritesMemory))
                return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                                  "%s in the %s shader writes to the uniform block '%s'",
                                  nameOf(inst), sl::stageName(shader_), uniform->name);
            // The block may be null if the index leads nowhere; the function then has nothing to
            // compare with and returns.
            warnOfAccessBehind(inst, uniformBlocksOf(shader_).at(uniform->blockIndex));
        }
        // Here the block is a storage block or a uniform block. `storage` is null for the latter,
        // and also when its index leads nowhere, and the tests that need it are then left out.
        if (uniform->category == ztUNIFORM_BLOCK_ADDRESS && isAddress) {
            const ztSTORAGE_BLOCK* storage = sl::standsForStorageBlock(uniform)
                                                 ? storageBlocksOf(shader_).at(uniform->blockIndex)
                                                 : nullptr;
            warnOfAddress(inst, source, uniform, storage);
            if (storage && isShared(storage)) warnOfAccessBehind(inst, storage);
        }
        if (uniform->category == ztUNIFORM_BLOCK_ADDRESS && which)
            warnOfStoredAddress(inst, source, uniform);
        // These two reach only the memory that a work group shares, so an address in global memory
        // would be taken for a place in there.
        if ((inst.opcode == ztSL_LOAD_L || inst.opcode == ztSL_STORE_L) && !which &&
            isInGlobalMemory(uniform))
            return TZC_REFUSE(
                ztSTATUS_INVALID_DATA,
                "%s in the %s shader takes the address of '%s', which does not lie in "
                "the memory of the work group",
                nameOf(inst), sl::stageName(shader_), uniform->name);
        // The modifiers come here too, not only the loads. Each hands its sampler on through
        // modified_, to be compared with that of the next instruction.
        if (isOfTexture && !which && sl::isSampler(uniform)) warnOfOtherSampler(inst, uniform);
        if (readsTexture && !which && sl::isSampler(uniform)) {
            warnOfTexelNumbers(inst, uniform);
            TZC_TRY(noteCoordinate(inst, uniform));
        }
        warnOfComponents(inst, source, isAddress, uniform);
        return ztSTATUS_OK;
    }

    // A uniform that stands for no storage block is in global memory if it is the address of a
    // uniform block. For a storage block that cannot be found the answer is false, so that nothing
    // is refused because of it.
    bool isInGlobalMemory(const ztUNIFORM* address) const {
        if (!sl::standsForStorageBlock(address))
            return address->category == ztUNIFORM_BLOCK_ADDRESS;
        const ztSTORAGE_BLOCK* block = storageBlocksOf(shader_).at(address->blockIndex);
        return block && !isShared(block);
    }
    static bool isShared(const ztSTORAGE_BLOCK* block) {
        return block->blockFlags & ztBLOCK_FLAG_SHARED_VARIABLES;
    }

    // How much of a temp is written is known at the end.
    ztSTATUS noteCoordinate(const Inst& inst, const ztUNIFORM* sampler) {
        // The number of components is worked out now and kept, because isModified_ holds only for
        // this instruction. If the coordinate is in a temp, it waits in coordinates_ for
        // warnOfShortCoordinate(); uniforms and inputs have a declared size and are judged at
        // once.
        const Source source = sl::sourceOf(inst, 1);
        const Coordinate coordinate = {&inst, sampler, coordinatesFor(inst, sampler, isModified_)};
        // With an index or an offset the source is another register than the one that its number
        // names, so the components of that one prove nothing.
        if (source.isIndexed() || source.offset()) return ztSTATUS_OK;
        if (source.isTemp()) return coordinates_.push(coordinate);
        if (source.isUniform())
            warnOfCoordinate(coordinate,
                             componentsOf(sl::uniformByNumber(shader_, source.number())));
        if (source.kind == ztSL_KIND_ATTRIBUTE)
            warnOfCoordinate(coordinate, componentsOf(attributesOf(shader_).at(source.number())));
        return ztSTATUS_OK;
    }

    ztSTATUS checkInput(const Inst& inst, const Source& source, uint32_t which) {
        const ztATTRIBUTE* input = attributesOf(shader_).at(source.number());
        // As with uniforms, a number without a record is passed over.
        if (!input) return ztSTATUS_OK;
        TZC_TRY(checkType(inst, input));
        if (!which && sl::hasFlag(inst, sl::kTextureLoad)) return refuseTexture(input);
        if (shader_->type == ztSHADER_TYPE_FRAGMENT &&
            (sl::isBuiltin(input, ztBUILTIN_VERTEX_ID) ||
             sl::isBuiltin(input, ztBUILTIN_INSTANCE_ID)))
            return TZC_REFUSE(
                ztSTATUS_INVALID_DATA,
                "%s in the fragment shader reads '%s', which only a vertex shader has",
                nameOf(inst), sl::shownName(input));
        if (shader_->type == ztSHADER_TYPE_VERTEX) warnOfUnknownInput(input);
        // Nothing comes before a compute stage that could hand it an input, so what it reads must
        // be known by its name.
        if ((shader_->type == ztSHADER_TYPE_COMPUTE || shader_->type == ztSHADER_TYPE_CL) &&
            !hasBuiltinName(input))
            return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                              "%s in the %s shader reads '%s', and no built-in input is called so: "
                              "there are #global_id, #local_id and #group_id",
                              nameOf(inst), sl::stageName(shader_), input->name);
        warnOfComponents(inst, source, takesAddress(inst) && !which, input);
        return ztSTATUS_OK;
    }

    static bool hasBuiltinName(const ztATTRIBUTE* input) {
        // Either the record is already known as built-in, or it still has a name from the table,
        // which a front end may have used for a plain attribute.
        return sl::isBuiltin(input) ||
               std::ranges::find(kBuiltinNames, sl::nameOf(input)) != std::end(kBuiltinNames);
    }

    template <class Record>
    ztSTATUS refuseTexture(const Record* record) const {
        const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(record);
        return TZC_REFUSE(ztSTATUS_NOT_A_SAMPLER,
                          "the %s stage reads a texture through '%s', which is no sampler, but "
                          "of type %s",
                          sl::stageName(shader_), sl::shownName(record), type.name);
    }

    static bool computes(const Inst& inst) {
        return compares(inst) || sl::hasFlag(inst, sl::kPerComponent) || sl::isDotProduct(inst);
    }

    ztSTATUS checkPlace(const Inst& inst) const {
        // The legacy generator takes a condition on these two. With the others it has to be a JMP
        // in front, so the link ends here.
        if ((inst.opcode == ztSL_CALL || inst.opcode == ztSL_RET) && inst.target.condition &&
            linkLevel() != ztNURCG_LEGACY)
            return TZC_REFUSE(
                ztSTATUS_INVALID_DATA,
                "%s in the %s shader has a condition, which a JMP must test before it",
                nameOf(inst), sl::stageName(shader_));
        if ((inst.opcode == ztSL_EMIT_VERTEX || inst.opcode == ztSL_END_PRIMITIVE) &&
            shader_->type != ztSHADER_TYPE_GEOMETRY)
            return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                              "%s stands in the %s shader, and only geometry has it", nameOf(inst),
                              sl::stageName(shader_));
        return ztSTATUS_OK;
    }

    // Packed code names labels only where nothing is defined.
    ztSTATUS checkCallee(const Inst& inst) const {
        // The target is either an index into the code or a label, and isFunctionLabel() tells them
        // apart. An index can be judged only when the code names no labels any more, and then a
        // function with code must begin there.
        const uint32_t target = inst.target.index;
        if (!sl::isFunctionLabel(target)) {
            if (sl::hasLabels(shader_) || routinesOf(shader_).find([&](const ztFUNCTION* routine) {
                    return routine->codeStart == target && routine->codeLength;
                }))
                return ztSTATUS_OK;
            return TZC_REFUSE(
                ztSTATUS_INVALID_DATA,
                "CALL in the %s shader goes to instruction %u, where no function begins",
                sl::stageName(shader_), target);
        }
        // With a label it does not matter where the function lies, only that one has this label.
        const ztFUNCTION* callee = routinesOf(shader_).find(
            [&](const ztFUNCTION* routine) { return routine->label == target; });
        if (!callee)
            return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                              "CALL in the %s shader names no function by its label 0x%x",
                              sl::stageName(shader_), target);
        // A function without code passes if it comes from the built-in library, which need not
        // have been added yet.
        if (callee->codeLength || sl::isFromBuiltinLibrary(callee)) return ztSTATUS_OK;
        // The length may still be 0 although the code is there. A label that has been defined
        // proves that, so only a function that has neither is refused.
        ztLABEL* label;
        if (ztSHADER_FindLabel(shader_, callee->label, &label) &&
            label->defined != ztLABEL_UNDEFINED)
            return ztSTATUS_OK;
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "the %s shader calls the function '%s', which has no code",
                          sl::stageName(shader_), callee->name);
    }

    // ---------------------------------------------------------------- what is legal

    // Each is told once for a shader.
    enum Doubt : uint32_t {
        // Related warnings share a bit, so the first of them silences the others. Six share
        // kNumbers, among them those that look at temps only after the walk; those that can name
        // an instruction come first. kAccess serves all that is about addresses and places in a
        // block, kBarrier also the missing neighbours, and kLost also the endless jump.
        kNoTarget = 1 << 0,
        kNoCondition = 1 << 1,
        kComponents = 1 << 2,
        kNumbers = 1 << 3,
        kCoordinate = 1 << 4,
        kAccess = 1 << 5,
        kIndex = 1 << 6,
        kBarrier = 1 << 7,
        kBlock = 1 << 8,
        kCondition = 1 << 9,
        kLost = 1 << 10,
        kConstant = 1 << 11,
        kSampler = 1 << 12,
        kInput = 1 << 13,
        kExchange = 1 << 14,
    };
    // Asking also sets the bit. With told_ at 0, isTold(kIndex) gives false and leaves 64 in it,
    // and the next call gives true. It must therefore stand last in a condition: if it came before
    // a test that fails, the doubt would count as told though nobody has heard of it.
    bool isTold(Doubt doubt) { return std::exchange(told_, told_ | doubt) & doubt; }

    struct Coordinate {
        const Inst* inst;
        const ztUNIFORM* sampler;
        uint32_t needed;
    };

    template <class Record>
    static uint32_t componentsOf(const Record* record) {
        // All four components where nothing is known, so that no warning comes of it.
        if (!record || sl::typeInfoOf(record).isPacked) return ztSL_ENABLE_XYZW;
        return sl::firstComponents(sl::typeInfoOf(record).components);
    }

    // A vector that is read whole repeats its last component in the rest. One component may be
    // meant for all.
    static bool isTooShort(uint32_t swizzle, uint32_t given, uint32_t needed) {
        // Two ways to be short. With x and y given and three needed, the swizzle xyzz reads z,
        // which is not given, and the swizzle xyyy is what reading the two whole looks like. A
        // swizzle of xyxx was put together on purpose and passes, as does a lone x that is read as
        // xxxx.
        const uint32_t count = std::popcount(given);
        if (count >= needed) return false;
        return sl::componentsRead(swizzle, sl::firstComponents(needed)) & ~given ||
               (count > 1 && swizzle == ztSL_ConvertEnable2Swizzle(given));
    }

    void warnOfCoordinate(const Coordinate& coordinate, uint32_t given) {
        const auto& [inst, sampler, needed] = coordinate;
        // A sampler of unknown shape needs 0, and is never too short.
        if (!isTooShort(inst->source[1].swizzle, given, needed) || isTold(kCoordinate)) return;
        tzcERR_ReportWarning(
            __FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
            "%s in the %s shader has %d components of a coordinate for '%s', which takes %u",
            nameOf(*inst), sl::stageName(shader_), std::popcount(given), sampler->name, needed);
    }

    void warnOfShortCoordinate() {
        // After a write through an index that may lead anywhere, the notes no longer say what a
        // temp lacks.
        if (mayWriteAny_) return;
        for (const Coordinate& coordinate : coordinates_) {
            const uint32_t temp = sl::sourceOf(*coordinate.inst, 1).number();
            // A temp to which nothing writes is left to warnOfUnwrittenTemp(), which has the
            // better text for it.
            if (temp < temps_.size() && temps_[temp].written)
                warnOfCoordinate(coordinate, temps_[temp].written);
        }
    }

    // The place in a block is the second source of an access. Arrays of blocks have their addresses
    // beside each other, and the driver puts the size of a storage block behind its address.
    void warnOfAddress(const Inst& inst, const Source& source, const ztUNIFORM* uniform,
                       const ztSTORAGE_BLOCK* storage) {
        // An element of an array of blocks is linked to the one before or behind it. There an
        // offset beyond the registers of this uniform can lead to the address of a neighbour, and
        // is no mistake.
        const bool isOfArray = storage && (storage->description.prevBlock != -1 ||
                                           storage->description.nextBlock != -1);
        const uint32_t count = sl::registerCountOf(uniform);
        // The registers count from 0, so with one register an offset of 1 already lies outside. An
        // index may make up for it, so such a source is not judged.
        const bool isOther = !source.isIndexed() && source.offset() >= count && !isOfArray;
        // Component 1 is y. For a uniform block nothing is said about y, so this holds for storage
        // blocks alone.
        const bool isSize = storage && sl::componentAt(source.swizzle, 0) == 1;
        if ((!isOther && !isSize) || isTold(kAccess)) return;
        if (isOther)
            tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                                 "%s in the %s shader takes its address from register %u of '%s', "
                                 "which has %u: the second source is the place in the block",
                                 nameOf(inst), sl::stageName(shader_), source.offset(),
                                 uniform->name, count);
        else
            tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                                 "%s in the %s shader takes the size of '%s', in component y, for "
                                 "its address",
                                 nameOf(inst), sl::stageName(shader_), uniform->name);
    }

    // Code that never runs may reach there, so that is no error. A storage block may go on behind
    // its members, unless the work group shares it.
    template <class Block>
    void warnOfAccessBehind(const Inst& inst, const Block* block) {
        const Source offset = sl::sourceOf(inst, 1);
        if ((inst.opcode != ztSL_LOAD && inst.opcode != ztSL_STORE) || !offset.isConstant() ||
            sl::isFloat(offset.format) || !inst.target.enable)
            return;
        // A size of 0 means that the size is not known, and warnOfBlocks() tells of that.
        if (!block || !block->byteSize) return;
        // Formats up to ztSL_UINT have components of four bytes. For the others at least one byte
        // is counted for each, which may be too few but never brings a false warning.
        const bool isWord = inst.target.format <= ztSL_UINT;
        const uint32_t enable = inst.target.enable;
        // From the lowest enabled component to the highest, with the gaps: y and w are 1010 in
        // bits, which gives 4 - 1 = 3.
        const uint32_t components = std::bit_width(enable) - std::countr_zero(enable);
        // The constant is taken as signed, so that -4 is found to lie before the block and not far
        // behind it. With 64 bits the sum for `end` cannot overflow.
        const int64_t start = static_cast<int32_t>(offset.bits());
        const int64_t end = start + (isWord ? 4 * components : components);
        // A load of xyz at byte 8 reaches to 8 + 12 = 20, which is too far for a block of 16 bytes
        // and right for one of 20.
        const bool isBehind = end > block->byteSize;
        // Within the block and at the start of a word. Only then is it worth asking whether the
        // access fits the members.
        if (!isBehind && start >= 0 && (!isWord || start % 4 == 0)) {
            if constexpr (std::is_same_v<Block, ztUNIFORM_BLOCK>)
                warnOfAccessAcross(inst, block, start, end);
            return;
        }
        if (isTold(kAccess)) return;
        if (isBehind)
            tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                                 "%s in the %s shader reaches to byte %u of '%s', which has %u",
                                 nameOf(inst), sl::stageName(shader_), static_cast<uint32_t>(end),
                                 block->name, block->byteSize);
        else
            tzcERR_ReportWarning(
                __FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                "%s in the %s shader goes to '%s' at byte %d, where no component begins",
                nameOf(inst), sl::stageName(shader_), block->name, static_cast<int32_t>(start));
    }

    // One that begins within a vector and goes on behind it. In most layouts only a load across a
    // boundary of 16 bytes can, so the members are seldom looked at.
    void warnOfAccessAcross(const Inst& inst, const ztUNIFORM_BLOCK* block, int64_t start,
                            int64_t end) {
        // The last byte is end - 1, so a load from 8 to 16 stays in one row of 16 bytes and leaves
        // here. One from 12 to 20 goes on to the members.
        if (start / 16 == (end - 1) / 16 || inst.target.format > ztSL_UINT) return;
        for (const ztUNIFORM* member :
             Siblings(uniformsOf(shader_), block->description.firstMember)) {
            // With a vector of three words at 0, which ends at 12, a load from 8 to 24 begins at
            // its last component and goes on behind it. A load that starts exactly at a member is
            // passed over, as it may fetch several at once. Members without plain words end at -1
            // and never fit. Of an array only the first element is looked at.
            const int64_t memberEnd = endOfVector(member);
            if (member->offset >= start || start >= memberEnd || memberEnd >= end) continue;
            if (isTold(kAccess)) return;
            tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                                 "%s in the %s shader begins at byte %u, within '%s', and goes on "
                                 "behind it",
                                 nameOf(inst), sl::stageName(shader_), static_cast<uint32_t>(start),
                                 member->name);
            return;
        }
    }

    // Of the application's blocks: each lists its members, which lie beside each other.
    void warnOfBlocks() {
        // The members of uniform blocks are uniforms and those of storage blocks are variables,
        // which is why the functions below are templates or come in pairs.
        warnOfBlocks("uniform", uniformBlocksOf(shader_), uniformsOf(shader_));
        warnOfBlocks("storage", storageBlocksOf(shader_), variablesOf(shader_));
    }
    template <class Block, class Member>
    void warnOfBlocks(const char* kind, Members<Block> blocks, Members<Member> members) {
        for (const Block* block : blocks) {
            // Of an array of blocks only the first element is looked at, which is the one without
            // a predecessor.
            if (block->description.prevBlock != -1 || hasNoList(block)) continue;
            // Two that both are shared, or both are not, do not link.
            const Block* twin = blocks.find([&](const Block* other) {
                return (other->blockFlags ^ block->blockFlags) & ztBLOCK_FLAG_SHARED_VARIABLES &&
                       other->description.prevBlock == -1 && sl::haveOneName(other, block);
            });
            // A name that is used twice goes before whatever else is wrong with the block, as only
            // one fault is told.
            const char* fault = twin ? "has the name of another one" : faultOf(block, members);
            if (!fault || isTold(kBlock)) continue;
            tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                                 "the %s block '%s' of the %s shader %s", kind, block->name,
                                 sl::stageName(shader_), fault);
        }
    }
    // What a compiler makes for itself, and a storage block of which the application sees nothing.
    static bool hasNoList(const ztUNIFORM_BLOCK* block) { return *block->name == '#'; }
    // Without a firstMember a storage block may be left as it is, but only if no variable claims
    // to belong to it. If one does, the list has been forgotten, and faultOf() tells so.
    bool hasNoList(const ztSTORAGE_BLOCK* block) const {
        return *block->name == '#' || (block->description.firstMember == -1 &&
                                       !variablesOf(shader_).find([&](const ztVARIABLE* variable) {
                                           return variable->category == ztVARIABLE_BLOCK_MEMBER &&
                                                  variable->ownerBlock == block->index;
                                       }));
    }
    template <class Block, class Member>
    static const char* faultOf(const Block* block, Members<Member> members) {
        // Each test counts on those before it: there is a first member, it begins the list, and
        // then each member belongs to the block before its place and size are used. The first
        // fault that is found is the one told.
        if (!block->byteSize && !(block->blockFlags & ztBLOCK_FLAG_UNSIZED))
            return "has no byteSize";
        const Member* previous = members.at(block->description.firstMember);
        if (!previous) return "names no firstMember";
        if (previous->prevSibling != -1) return "names a firstMember that has another before it";
        int64_t end = 0;
        for (const Member* member : Siblings(members, block->description.firstMember)) {
            if (!isOfBlock(member))
                return "has a member of another category than ztUNIFORM_BLOCK_MEMBER or "
                       "ztVARIABLE_BLOCK_MEMBER";
            if (blockOf(member) != block->index)
                return "has a member with another blockIndex or ownerBlock";
            if (member->parent != -1) return "has a member whose parent is not -1";
            // `previous` starts as the first member, so the first round compares nothing. After
            // that each member is held against the one before it in the list.
            if (previous != member && overlap(previous, member)) return "has members that overlap";
            // An array without a length needs a stride, as nothing else gives the place of its
            // elements, and the block must say by its flag that it has no fixed end.
            if (isUnsized(member)) {
                if (strideOf(member) <= 0) return "ends in an array without a stride";
                if (!(block->blockFlags & ztBLOCK_FLAG_UNSIZED))
                    return "ends in an array without a length, and has no ztBLOCK_FLAG_UNSIZED";
            }
            // With a stride of 8 and elements of four words the second element would begin at 8,
            // while the first one ends at 16. A stride of 0 or less is not judged here.
            if ((isUnsized(member) || member->arrayLength > 1) && strideOf(member) > 0 &&
                placeOf(member) + strideOf(member) < endOfVector(member))
                return "has an array whose elements overlap";
            // The furthest end counts and not that of the last member, since the list need not
            // follow the order of the places.
            end = std::max(end, endOf(member));
            previous = member;
        }
        if (end > block->byteSize) return "has members behind its byteSize";
        // A member without a predecessor has to be the first one. Another such member belongs to
        // the block and cannot be reached from firstMember, so the loop above has not seen it.
        const Member* lost = members.find([&](const Member* member) {
            return sl::hasTypeId(member) && isOfBlock(member) && blockOf(member) == block->index &&
                   member->parent == -1 && member->prevSibling == -1 &&
                   member != members.at(block->description.firstMember);
        });
        return lost ? "has a member without a prevSibling, which is not its firstMember" : nullptr;
    }

    // From here on pairs of functions give the fields of uniforms and variables one name each, so
    // that faultOf() and its helpers are written only once.
    static int32_t placeOf(const ztUNIFORM* member) { return member->offset; }
    static int32_t placeOf(const ztVARIABLE* member) { return member->memoryOffset; }
    static int32_t strideOf(const ztUNIFORM* member) { return member->elementStride; }
    static int32_t strideOf(const ztVARIABLE* member) { return member->arrayStride; }
    static int32_t blockOf(const ztUNIFORM* member) { return member->blockIndex; }
    static int32_t blockOf(const ztVARIABLE* member) { return member->ownerBlock; }
    static bool isOfBlock(const ztUNIFORM* member) {
        // A structure in a block has no type and another category, so it passes by the second
        // test.
        return member->category == ztUNIFORM_BLOCK_MEMBER || !sl::hasTypeId(member);
    }
    static bool isOfBlock(const ztVARIABLE* member) {
        return member->category == ztVARIABLE_BLOCK_MEMBER || !sl::hasTypeId(member);
    }
    template <class Member>
    static bool isUnsized(const Member* member) {
        return member->arrayDimCount > 0 && member->arrayLength == -1;
    }
    // Of the first register of plain words; -1 for what has none.
    template <class Member>
    static int64_t endOfVector(const Member* member) {
        // A structure, a member without a place, or one with components of another size than four
        // bytes has no such end.
        const bool isPlain = sl::hasTypeId(member) && placeOf(member) >= 0 &&
                             ztTYPE_GetFormat(member->type) <= ztSL_UINT;
        // Three words at byte 16 end at 16 + 4 * 3 = 28.
        return isPlain ? placeOf(member) + int64_t{4} * sl::typeInfoOf(member).components : -1;
    }
    template <class Member>
    static int64_t endOf(const Member* member) {
        // An array without a length takes up no bytes of its own in the sum, so it can stand right
        // at the end of byteSize.
        if (isUnsized(member)) return placeOf(member);
        // The steps before the last element. An array of three with a stride of 16, at 0 and with
        // three words in each element, ends at 12 + 2 * 16 = 44. What is no array takes no step,
        // whatever its arrayLength is.
        const int64_t before = std::max(member->arrayLength - 1, 0);
        return endOfVector(member) + before * std::max(strideOf(member), 0);
    }
    template <class Member>
    static bool overlap(const Member* one, const Member* other) {
        // The one with the lower place must end before the other begins. A member of four words at
        // 0 ends at 16, so another one at 12 overlaps it and one at 16 does not. Two at the same
        // place always do, even if their ends are not known.
        const Member* first = placeOf(one) <= placeOf(other) ? one : other;
        return placeOf(one) == placeOf(other) ||
               std::max(placeOf(one), placeOf(other)) < endOf(first);
    }

    bool isCalled(const ztFUNCTION* routine) const {
        return std::ranges::any_of(codeOf(shader_), [&](const Inst& inst) {
            // Both forms of a CALL are looked for, as the code may have its labels still or name
            // places already.
            return inst.opcode == ztSL_CALL &&
                   (inst.target.index == routine->codeStart || inst.target.index == routine->label);
        });
    }

    void warnOfUncalledKernel() const {
        const ztKERNEL_FUNCTION* kernel = shader_->currentKernelFunction;
        // A kernel that is main itself needs no caller, and a body of fewer than two instructions
        // is not worth a warning.
        if (!kernel || shader_->type != ztSHADER_TYPE_CL || kernel->isMain ||
            kernel->function.codeLength < 2 || isCalled(&kernel->function))
            return;
        tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                             "nothing calls the body of the kernel '%s', as its entry part should",
                             kernel->function.name);
    }

    // A front end may have dropped the test, or taken a function that has no place for it.
    void warnOfNoCondition(const Inst& inst) {
        if (inst.target.condition || inst.source[0].kind == ztSL_KIND_NONE || isTold(kNoCondition))
            return;
        tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                             "%s in the %s shader has sources, and no condition to test them with",
                             nameOf(inst), sl::stageName(shader_));
    }

    // A CALL or RET with one is refused, or means it to the legacy generator.
    void warnOfCondition(const Inst& inst) {
        if (!inst.target.condition || inst.opcode == ztSL_CALL || inst.opcode == ztSL_RET ||
            isTold(kCondition))
            return;
        tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                             "%s in the %s shader has a condition, which only JMP, KILL, SET and "
                             "CMP test",
                             nameOf(inst), sl::stageName(shader_));
    }

    void warnOfFormat(const Inst& inst) {
        if (!chipHas(TZC_HW_INTEGER) || isTold(kNumbers)) return;
        const bool isFloat = sl::isFloat(inst.target.format);
        tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                             "%s in the %s shader has the format of %s, and computes %s",
                             nameOf(inst), sl::stageName(shader_), isFloat ? "floats" : "integers",
                             isFloat ? "integers" : "floats");
    }

    // Nobody says what that gives. Kernels may shift by any number, of which only some bits count.
    void warnOfConstant(const Inst& inst) {
        const Source source = sl::sourceOf(inst, 1);
        // For floats both operations have a meaning, so only integers are looked at.
        if (sl::isFloat(inst.target.format) || sl::isFloat(source.format)) return;
        const bool isDivision = inst.opcode == ztSL_DIV || inst.opcode == ztSL_MOD;
        const bool isShift = inst.opcode == ztSL_LSHIFT || inst.opcode == ztSL_RSHIFT;
        // A word has 32 bits, so a shift by 31 is the last that passes. Long targets are left out,
        // because there 32 and more can be meant.
        const bool isLongShift = isShift && source.longBits() >= 32 &&
                                 !sl::isLong(inst.target.format) &&
                                 shader_->type != ztSHADER_TYPE_CL;
        // The divisor is tested with all its bits: a long constant may be 0 in its low word and
        // still be no zero.
        if (!isLongShift && (!isDivision || source.longBits())) return;
        if (isTold(kConstant)) return;
        tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                             "%s in the %s shader %s %d", nameOf(inst), sl::stageName(shader_),
                             isShift ? "shifts a word by" : "divides integers by",
                             static_cast<int32_t>(source.bits()));
    }

    // A constant is both at once, as in an exchange that only reads.
    void warnOfLoneValue(const Inst& inst) {
        const Source values = sl::sourceOf(inst, 1);
        // The swizzle xxxx takes one component for both values and is told, while xyyy keeps them
        // apart.
        if (values.isConstant() ||
            sl::componentAt(values.swizzle, 0) != sl::componentAt(values.swizzle, 1) ||
            isTold(kExchange))
            return;
        tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                             "%s in the %s shader expects the value that it writes: the second "
                             "source has one in x and the other in y",
                             nameOf(inst), sl::stageName(shader_));
    }

    // What modifies a texture load counts for the next one, whatever sampler it names.
    void warnOfOtherSampler(const Inst& inst, const ztUNIFORM* sampler) {
        // The exchange comes before all tests, because the sampler must be handed on even when
        // there is nothing to tell. For a modifier on s1 and then a load on s2, the first call
        // stores s1 and returns, and the second gets s1 back and finds that it is not s2.
        const ztUNIFORM* modified = std::exchange(modified_, sampler);
        if (!isModified_ || !modified || modified == sampler || isTold(kSampler)) return;
        tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                             "%s in the %s shader names '%s', and what modifies it names '%s'",
                             nameOf(inst), sl::stageName(shader_), sampler->name, modified->name);
    }

    // An attribute that the application would have to fill. Desktop OpenGL has some, like
    // gl_Vertex.
    void warnOfUnknownInput(const ztATTRIBUTE* input) {
        if (!sl::nameOf(input).starts_with("gl_") || sl::languageOf(shader_) != ztLANGUAGE_ES ||
            hasBuiltinName(input) || isTold(kInput))
            return;
        tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                             "the %s shader reads '%s', and no built-in input is called so",
                             sl::stageName(shader_), input->name);
    }

    void warnOfLoneBarrier() {
        // In these three stages there are others in the work group or the patch that can arrive at
        // the barrier.
        if (shader_->type == ztSHADER_TYPE_COMPUTE || shader_->type == ztSHADER_TYPE_CL ||
            shader_->type == ztSHADER_TYPE_TCS || isTold(kBarrier))
            return;
        tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                             "BARRIER in the %s shader has nobody to wait for",
                             sl::stageName(shader_));
    }

    // A texture load there takes the first level.
    void warnOfNoNeighbours(const Inst& inst) {
        // The second test leaves out texture loads, which have the flag for derivatives too but do
        // not compute by component.
        if (shader_->type == ztSHADER_TYPE_FRAGMENT || !sl::hasFlag(inst, sl::kPerComponent) ||
            isTold(kBarrier))
            return;
        tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                             "%s in the %s shader compares neighbours, which only fragments have",
                             nameOf(inst), sl::stageName(shader_));
    }

    // The front end may have swapped the sources. What lies behind the address is the block's size.
    void warnOfStoredAddress(const Inst& inst, const Source& source, const ztUNIFORM* uniform) {
        const bool isStored = sl::hasFlag(inst, sl::kAtomic) || inst.opcode == ztSL_STORE1 ||
                              inst.opcode == ztSL_STORE_L;
        // Component 0 is x, the address itself. With y the size is stored, which can be meant.
        if (!isStored || sl::componentAt(source.swizzle, 0) || isTold(kAccess)) return;
        tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                             "%s in the %s shader takes the address of '%s' for the value, which "
                             "is the second source",
                             nameOf(inst), sl::stageName(shader_), uniform->name);
    }

    void warnOfComputedOutput() const {
        if (shader_->type != ztSHADER_TYPE_COMPUTE && shader_->type != ztSHADER_TYPE_CL) return;
        // Takes the first output, if there is one, since a single name is enough.
        const ztOUTPUT* output = outputsOf(shader_).find([](const ztOUTPUT*) { return true; });
        if (!output) return;
        tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                             "nobody takes the output '%s' of the %s shader", sl::shownName(output),
                             sl::stageName(shader_));
    }

    void warnOfNoTarget(const Inst& inst) {
        const bool stores =
            inst.opcode == ztSL_STORE || inst.opcode == ztSL_STORE1 || inst.opcode == ztSL_STORE_L;
        // An atomic or a call may well leave its target unused, as it is wanted for what else it
        // does. A store is looked at in spite of this, because its components say what goes to
        // memory, and without any it does nothing.
        if ((sl::roleOf(inst) != sl::Role::Written || sl::hasFlag(inst, sl::kSideEffect)) &&
            !stores)
            return;
        if (isTold(kNoTarget)) return;
        tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                             "%s in the %s shader writes nothing: it enables no component",
                             nameOf(inst), sl::stageName(shader_));
    }

    template <class Record>
    static Numbers declaredFor(const Record* record) {
        return record ? numbersOfType(sl::typeInfoOf(record)) : Numbers::kAny;
    }

    // Where the builder is told no format it takes floats, so the declaration says more than that.
    // An offset leads to other members of a structure.
    Numbers numbersIn(const Source& source, bool isAddress) const {
        // A zero has the same bits as an integer and as a float, so it never contradicts anything.
        if (source.isConstant() && !source.longBits()) return Numbers::kAny;
        // A temp has no declaration, so its format is all there is. For the other sources a format
        // that is not float was surely given on purpose, and is taken at its word unless the
        // source is an address.
        if (source.isTemp() || source.isConstant() || (!sl::isFloat(source.format) && !isAddress))
            return numbersOfFormat(source.format);
        // What is left has the format of floats, perhaps by default. A uniform of integers that is
        // read so gives kIntegers, by its declaration.
        if (source.isIndexed() || source.offset()) return Numbers::kAny;
        if (source.isUniform()) return declaredFor(sl::uniformByNumber(shader_, source.number()));
        if (source.kind != ztSL_KIND_ATTRIBUTE) return Numbers::kAny;
        return declaredFor(attributesOf(shader_).at(source.number()));
    }

    // It may mean the bits. Without integers all numbers are floats.
    void warnOfOtherNumbers(const Inst& inst, const Source& source, uint32_t which) {
        const bool isTexel =
            which && sl::hasFlag(inst, sl::kImageAccess) && shader_->type != ztSHADER_TYPE_CL;
        // The second source of an image access is held to be integers outside of OpenCL, whatever
        // the opcode's own entry says.
        const Numbers taken = isTexel ? Numbers::kIntegers : numbersTaken(inst, which);
        const Numbers given = numbersIn(source, !which && takesAddress(inst));
        // Both sides must be known and differ. On a chip without integers the difference does not
        // exist, so nothing is told there.
        if (taken == given || taken == Numbers::kAny || given == Numbers::kAny ||
            !chipHas(TZC_HW_INTEGER) || isTold(kNumbers))
            return;
        const bool isFloat = given == Numbers::kFloats;
        tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                             "%s in the %s shader takes the bits of %s: only %s converts",
                             nameOf(inst), sl::stageName(shader_),
                             isFloat ? "a float for an integer" : "an integer for a float",
                             isFloat ? "F2I" : "I2F");
    }

    // The entry part of a kernel hands the arguments to the body as they are.
    void warnOfArgumentNumbers(const Inst& inst) {
        const ztKERNEL_FUNCTION* kernel = shader_->currentKernelFunction;
        // The entry part stands behind the body. What comes before the end of the body is no
        // handing over of arguments.
        if (!kernel || indexOf(inst) < sl::codeEndOf(&kernel->function)) return;
        const Source source = sl::sourceOf(inst, 0);
        const ztUNIFORM* argument =
            source.isUniform() ? sl::uniformByNumber(shader_, source.number()) : nullptr;
        const Numbers declared = declaredFor(argument);
        // If there is no uniform, `declared` is kAny, which otherThan() never gives. The function
        // has then returned before `argument` is used.
        if (declared != otherThan(numbersOfFormat(inst.target.format)) || isTold(kNumbers)) return;
        const bool isFloat = declared == Numbers::kFloats;
        tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                             "the kernel takes its argument '%s', which is declared %s, for %s",
                             argument->name, sl::typeInfoOf(argument).name,
                             isFloat ? "integers" : "floats");
    }

    // The format of the target converts nothing either.
    void warnOfTexelNumbers(const Inst& inst, const ztUNIFORM* sampler) {
        const Numbers given = numbersGiven(shader_, inst);
        // Numbers that are not known give kAny here and so never match.
        if (given != otherThan(numbersOfFormat(inst.target.format)) || !chipHas(TZC_HW_INTEGER) ||
            shader_->type == ztSHADER_TYPE_CL || isTold(kNumbers))
            return;
        const bool isFloat = given == Numbers::kFloats;
        tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                             "%s in the %s shader reads %s through '%s' into a target of %s",
                             nameOf(inst), sl::stageName(shader_), isFloat ? "floats" : "integers",
                             sampler->name, isFloat ? "integers" : "floats");
    }

    // The same where operands have the right formats, and the temp holds other numbers. Kernels
    // read one register as this and as that.
    void warnOfMistakenTemp() {
        if (mayWriteAny_ || !chipHas(TZC_HW_INTEGER) || shader_->type == ztSHADER_TYPE_CL) return;
        for (uint32_t temp = 0; temp < temps_.size(); ++temp) {
            const Numbers held = heldBy(temps_[temp]);
            // All that was written is of one kind, and some instruction takes the other. Readers
            // without an opinion have set only the bit of kAny, which does not count.
            if (held == Numbers::kAny || !(temps_[temp].readAs & bitOf(otherThan(held)))) continue;
            const bool isFloat = held == Numbers::kFloats;
            if (isTold(kNumbers)) return;
            tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                                 "the %s shader takes the %s in temp %u for %s: only %s converts",
                                 sl::stageName(shader_), isFloat ? "floats" : "integers", temp,
                                 isFloat ? "integers" : "floats", isFloat ? "F2I" : "I2F");
            return;
        }
    }

    void warnOfOutputNumbers() {
        if (mayWriteAny_ || !chipHas(TZC_HW_INTEGER)) return;
        for (const ztOUTPUT* output : outputsOf(shader_)) {
            // Only the application's own outputs are judged, and only if their temp holds nothing
            // but the other kind. One that got a value of unknown kind is passed over.
            const Numbers declared = declaredFor(output);
            if (sl::isBuiltin(output) || declared == Numbers::kAny ||
                output->tempIndex >= temps_.size() ||
                heldBy(temps_[output->tempIndex]) != otherThan(declared))
                continue;
            if (isTold(kNumbers)) return;
            tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                                 "the %s shader writes %s to its output '%s', which is declared %s",
                                 sl::stageName(shader_),
                                 declared == Numbers::kFloats ? "integers" : "floats", output->name,
                                 sl::typeInfoOf(output).name);
            return;
        }
    }

    template <class Record>
    void warnOfComponents(const Inst& inst, const Source& source, bool isAddress,
                          const Record* record) {
        const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(record);
        // If several components are too many, the lowest is named: for z and w the mask is 1100,
        // the count of zeros is 2, and the letter is z.
        const uint32_t beyond = componentsBeyond(inst, source, isAddress, type);
        if (!beyond || isTold(kComponents)) return;
        tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                             "%s in the %s shader reads component %c of '%s', which has %u",
                             nameOf(inst), sl::stageName(shader_), "xyzw"[std::countr_zero(beyond)],
                             sl::shownName(record), type.components);
    }

    // The temps that an index behind this one can reach, if there are any.
    sl::TempRange arrayAround(uint32_t temp) {
        // Code that works on an array often names it many times in a row, so the last range is
        // tried first. An empty range holds no temp, and the next question is then looked up anew.
        if (!lastArray_.holds(temp)) lastArray_ = sl::indexingRangeAt(shader_, temp);
        return lastArray_;
    }

    // It would reach whatever lies behind.
    void warnOfIndex(const Inst& inst, uint32_t temp) {
        if (isTold(kIndex)) return;
        tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                             "%s in the %s shader has an index behind temp %u, which is in no "
                             "variable with elements and no array of outputs",
                             nameOf(inst), sl::stageName(shader_), temp);
    }

    static Numbers numbersTakenAt(const Inst& inst, sl::Place place) {
        // A temp that serves as an index or as a target has no kind that this could tell of.
        const bool isSource = place == sl::Place::Source0 || place == sl::Place::Source1;
        return isSource ? numbersTaken(inst, place == sl::Place::Source1) : Numbers::kAny;
    }

    // A MOV may mean the bits, unless its target has the format of what it reads.
    Numbers numbersWritten(const Inst& inst) const {
        // A MOV from a temp and what is no MOV are judged by the instruction itself.
        if (inst.opcode != ztSL_MOV || inst.source[0].kind == ztSL_KIND_TEMP)
            return numbersGiven(shader_, inst);
        // A MOV of an integer uniform into a target of floats gives kAny, since it may want the
        // bits. With equal kinds the temp surely holds them.
        const Numbers moved = numbersIn(sl::sourceOf(inst, 0), false);
        return moved == numbersOfFormat(inst.target.format) ? moved : Numbers::kAny;
    }

    // Takes the walk to the instruction, and tells whether that ever runs. Behind a RET that no
    // jump leads over main is at its end, and only functions follow.
    bool walkOnTo(const Inst& inst) {
        // With labels in place of indices nothing can be said about the order, and all code counts
        // as running.
        if (shader_->labelLimit) return true;  // not packed: jumps name labels
        const uint32_t index = indexOf(inst);
        // The furthest place to which a jump so far has led. With a JMP at 5 to 9, a RET at 7 ends
        // nothing, as 9 can still be reached, while a RET at 9 may be the end.
        if (sl::isJump(inst)) reach_ = std::max(reach_, inst.target.index);
        if (sl::isJump(inst) && !inst.target.condition && inst.target.index == index)
            warnOfEndlessJump(inst);
        // Set only by an unconditional RET in a function that no jump passes over, so nothing
        // reaches what follows. Another RET there is not told, as a front end may close each
        // function with one.
        if (index < lostEnd_ && inst.opcode != ztSL_RET) warnOfLost(inst);
        const bool isEnd = inst.opcode == ztSL_RET && !inst.target.condition && index >= reach_;
        // The usual case: main goes on, and this is not its last instruction.
        if (!isMainOver_ && !isEnd) return true;
        // A RET in a function ends that one and not main, and functions run even if they stand
        // behind the end of main.
        if (isInFunction(index)) {
            if (isEnd) lostEnd_ = sl::bodyEndOf(function_);
            return true;
        }
        // For the RET that ends main the flag is still false, so this notes nothing and the line
        // below gives true. For what follows outside of functions it is true: the code is noted as
        // dead, and the result is false.
        hasDeadEnd_ |= isMainOver_;
        return !std::exchange(isMainOver_, true);
    }
    // For places in their order.
    bool isInFunction(uint32_t index) {
        // As places only go up, one that is below the end of the last function found is still in
        // it, and the search is spared. The function stays in function_ afterwards, and
        // warnOfLost() takes its name from there.
        if (function_ && index < sl::codeEndOf(function_)) return true;
        const ztFUNCTION* routine = routinesOf(shader_).find(
            [&](const ztFUNCTION* routine) { return sl::holds(routine, index); });
        if (routine) function_ = routine;
        return routine;
    }

    void warnOfEndlessJump(const Inst& inst) {
        if (isTold(kLost)) return;
        tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                             "%s in the %s shader goes to itself, and never ends", nameOf(inst),
                             sl::stageName(shader_));
    }

    void warnOfLost(const Inst& inst) {
        if (isTold(kLost)) return;
        tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                             "%s in '%s' of the %s shader never runs: it stands behind a RET",
                             nameOf(inst), function_->name, sl::stageName(shader_));
    }

    // A function reads what its caller gives it.
    void noteCall(const Inst& call) {
        const uint32_t target = call.target.index;
        // By its label or by its first instruction, as the CALL names it. A function without code
        // at the same place must not be taken for the one that is meant.
        const ztFUNCTION* callee = routinesOf(shader_).find([&](const ztFUNCTION* routine) {
            return sl::isFunctionLabel(target)
                       ? routine->label == target
                       : routine->codeStart == target && routine->codeLength;
        });
        if (!callee) return;
        for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(callee)) {
            // Only what goes in has to be there at the CALL.
            if (argument.qualifier != ztARGUMENT_IN || argument.temp >= temps_.size()) continue;
            TempNotes& notes = temps_[argument.temp];
            // The function itself may stand in front of its caller, and have read it first.
            if (argument.enable & ~notes.written && notes.end <= indexOf(call)) notes.early = 0;
            // Say a function at 0 to 9 reads t1, main calls it at 20 and writes t1 only at 25. The
            // first read was noted in the function, with an end below 20. Now the CALL takes its
            // place with an end in main, the write at 25 lies before that end, and the value is
            // known to come too late.
            noteEarlyRead(call, argument.enable, notes);
        }
    }

    // The components of a source that the result surely depends on. Kernels copy what has no value
    // yet, and read packed vectors in several ways.
    static uint32_t neededBy(const Inst& inst, const sl::TempUse& use) {
        // A conditional instruction may not use the value, and for packed ones the components do
        // not say what is read, so none counts as needed.
        if (inst.opcode == ztSL_MOV || inst.target.condition || inst.target.packedCount ||
            inst.source[0].packedCount || inst.source[1].packedCount)
            return 0;
        if (use.place == sl::Place::Source0 && takesAddress(inst))
            return 1u << sl::componentAt(inst.source[0].swizzle, 0);
        // Only by component does each component that is read go into the result. An index register
        // and what other opcodes read is left out.
        const bool isSource = use.place == sl::Place::Source0 || use.place == sl::Place::Source1;
        return isSource && sl::hasFlag(inst, sl::kPerComponent) ? use.components : 0;
    }

    void noteTemps(const Inst& inst) {
        // The body alone counts here, without its entry part and without the functions it calls,
        // as what other kernels left behind would be mistaken for it.
        const bool isInKernel = shader_->type == ztSHADER_TYPE_CL &&
                                shader_->currentKernelFunction &&
                                sl::holds(&shader_->currentKernelFunction->function, indexOf(inst));
        // A zero is one of all numbers.
        const Source source = sl::sourceOf(inst, 0);
        // A temp that is set to zero and later gets integers should still count as one of
        // integers, so a zero leaves no bit.
        const bool isZero = inst.opcode == ztSL_MOV && source.isConstant() && !source.longBits();
        const uint8_t given = isZero ? 0 : bitOf(numbersWritten(inst));
        // An instruction may use several temps, and one of them in several places. Each use brings
        // its own components and tells whether it reads, writes or both.
        for (const sl::TempUse& use : sl::tempsOf(inst)) {
            const uint32_t first = use.temp + use.offset;
            sl::TempRange temps = {first, first + use.count};
            // A read through an index proves nothing about a single temp, so it leaves no note. A
            // write counts for the whole array, since it may have met any element. If no array is
            // known, it may have met any temp, and mayWriteAny_ then silences the warnings about
            // what is missing.
            if (use.isIndexed) {
                temps = arrayAround(first);
                if (!temps.size()) warnOfIndex(inst, first);
                if (!use.isWritten()) continue;
                mayWriteAny_ |= !temps.size();
            }
            // The range is cut to the temps that have notes.
            for (uint32_t temp = temps.first; temp < std::min(temps.end, temps_.size()); ++temp) {
                TempNotes& notes = temps_[temp];
                if (use.isRead()) {
                    // A copy may be in vain, such as that of a variable that a function will only
                    // write, and an ATTR_ST names an output of its vertex.
                    if (!use.isWritten() && inst.opcode != ztSL_MOV)
                        noteEarlyRead(inst, use.components, notes);
                    if (isInKernel) notes.inKernel |= neededBy(inst, use);
                    notes.read |= use.components;
                    notes.readAs |= bitOf(numbersTakenAt(inst, use.place));
                }
                if (use.isWritten()) {
                    // A writer at or behind `end` may run before the first read, through a loop
                    // for example, and then excuses it. One in between cannot. As long as no early
                    // read is noted `end` is 0, and the writer counts as elsewhere.
                    if (indexOf(inst) >= notes.end) notes.elsewhere |= use.components;
                    // Packed values are read as others are, too.
                    notes.written |= inst.target.packedCount ? +ztSL_ENABLE_XYZW : use.components;
                    notes.writtenAs |= given;
                }
            }
        }
    }

    // The instruction has to be the one in the shader's code. For a copy the difference of the
    // addresses would have no meaning.
    uint32_t indexOf(const Inst& inst) const { return &inst - shader_->code; }

    void noteEarlyRead(const Inst& inst, uint32_t components, TempNotes& notes) const {
        // Only components that nothing above has written. The first such read is kept and later
        // ones do not replace it, so `early` and `end` always belong to the same instruction.
        const uint32_t early = components & ~notes.written;
        if (!early || notes.early) return;
        notes.early = early;
        notes.end = endOfStretch(indexOf(inst));
    }

    // Nothing between the instruction and that place runs before the instruction has. Often that is
    // the end of its function, even in a loop. With a JMP over it to `on` and a loop around both,
    // it is `on`: what stands behind that may run first, and the loop then lead back.
    uint32_t endOfStretch(uint32_t index) const {
        // With 0 each writer counts as elsewhere, so no read is ever called too early.
        if (shader_->labelLimit) return 0;  // not packed: jumps name labels
        const std::span<const Inst> code = codeOf(shader_);
        // The bounds of the code that the instruction belongs to: its function if it lies in one,
        // and otherwise main up to the next function behind it.
        uint32_t start = 0, end = code.size();
        for (const ztFUNCTION* routine : routinesOf(shader_)) {
            if (sl::holds(routine, index)) {
                start = routine->codeStart;
                end = std::min(end, sl::bodyEndOf(routine));
            } else if (routine->codeStart > index) {
                end = std::min(end, routine->codeStart);
            }
        }
        // The stretch would be empty, so the answer is the same as when nothing is known.
        if (end <= index) return 0;  // the entry part of a kernel
        // Begins at the end, which means that no jump passes by. The loop lowers it to the nearest
        // place behind the instruction to which a jump from above leads.
        uint32_t entry = end;        // of those that pass the instruction by
        // With a JMP at 4 to 12, the instruction at 8 and a JMP at 20 back to 2, this gives 12.
        // The second loop then finds the way back from 20, and 12 is the answer. Without that jump
        // back it is the end, as what stands behind 12 runs once and after the instruction, if
        // that runs at all.
        for (const Inst& inst : code.subspan(start, index - start))
            if (sl::isJump(inst) && inst.target.index > index)
                entry = std::min(entry, inst.target.index);
        // From there only a loop leads back.
        for (const Inst& inst : code.subspan(entry, end - entry))
            if (sl::isJump(inst) && inst.target.index <= index) return entry;
        return end;
    }

    // The caller writes it, unless it means a variable that has no value.
    void warnOfUnwrittenArgument() const {
        if (mayWriteAny_) return;
        for (const ztFUNCTION* routine : routinesOf(shader_))
            for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(routine)) {
                // The function must read the argument and be called, and no instruction may write
                // any component of it. A partly written one is passed over.
                if (argument.qualifier != ztARGUMENT_IN || argument.temp >= temps_.size() ||
                    !temps_[argument.temp].read || temps_[argument.temp].written ||
                    !isCalled(routine))
                    continue;
                tzcERR_ReportWarning(
                    __FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                    "the %s shader calls '%s', and nothing writes its argument in temp %u",
                    sl::stageName(shader_), routine->name, argument.temp);
                return;
            }
    }

    void warnOfUnwrittenTemp() {
        // If any temp may have been written, none can be said to lack a value.
        if (mayWriteAny_) return;
        // The arguments are marked before the search, so that those which the other side provides
        // are not told, and late ones still are.
        for (const ztFUNCTION* routine : routinesOf(shader_))
            for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(routine))
                if (argument.temp < temps_.size()) markArgument(routine, argument);
        // The hardware fills these before the code runs, so that no instruction has to write them.
        for (const ztVARIABLE* variable : variablesOf(shader_))
            if (sl::isBuiltin(variable) && sl::hasTemps(variable))
                markWritten(variable->tempIndex, sl::registerCountOf(variable));
        for (uint32_t temp = 0; temp < temps_.size(); ++temp) {
            const TempNotes& notes = temps_[temp];
            // The component is read before it is written, something writes it, and all its writers
            // lie in the stretch that cannot run before the read. One writer elsewhere is enough
            // to let it pass.
            const bool isEarly = notes.early & notes.read & notes.written & ~notes.elsewhere;
            // Of a program of kernels one is left, and what the others did is gone.
            const bool isOfKernels = shader_->type == ztSHADER_TYPE_CL;
            // A component that is read and never written. In a program of kernels only what
            // neededBy() found in the chosen one counts.
            const bool isUnwritten = (isOfKernels ? notes.inKernel : notes.read) & ~notes.written;
            // A temp can be both, with different components. The text then speaks of the missing
            // write.
            if (!isEarly && !isUnwritten) continue;
            // A name is more use than a number, so the variable that holds the temp is looked up.
            // There may be none.
            const ztVARIABLE* variable = variablesOf(shader_).find(
                [&](const ztVARIABLE* variable) { return sl::tempRangeOf(variable).holds(temp); });
            // Of variables that are never written a pass of NUR tells.
            if (variable && !isEarly && linkLevel() != ztNURCG_LEGACY) continue;
            const char* when = isUnwritten ? ", to which nothing writes" : " before it is written";
            if (variable)
                tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                                     "the %s shader reads '%s'%s", sl::stageName(shader_),
                                     sl::shownName(variable), when);
            else
                tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                                     "the %s shader reads %stemp %u%s", sl::stageName(shader_),
                                     isUnwritten && notes.written ? "a component of " : "", temp,
                                     when);
            // One temp is enough. The others often lack their value for the same reason.
            return;
        }
    }

    // Both outputs get the value. A front end may mean that, or have forgotten to take a new temp.
    void warnOfSharedTemp() const {
        for (const ztOUTPUT* output : outputsOf(shader_)) {
            // The outputs are searched from the start for one whose rows cover this temp. A matrix
            // of four rows at 5 covers 5 to 8, so an output at 7 gives 2 < 4, and one at 4 wraps
            // round and is not covered. Each output covers its own temp, so `first` is never null.
            const ztOUTPUT* first = outputsOf(shader_).find([&](const ztOUTPUT* other) {
                return output->tempIndex - other->tempIndex <
                       std::max<uint32_t>(sl::typeInfoOf(other).rows, 1);
            });
            // The output finding itself means that none before it covers the temp. Elements of an
            // array behind the first are left out, and so are outputs without a temp, which would
            // all seem to share one.
            if (first == output || output->arrayIndex || output->tempIndex == ztNO_TEMP) continue;
            tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                                 "the outputs '%s' and '%s' of the %s shader share a temp",
                                 sl::shownName(first), sl::shownName(output),
                                 sl::stageName(shader_));
            return;
        }
    }

    // Some have other names here than in GLSL, such as gl_Depth.
    void warnOfUnknownOutput() const {
        const ztOUTPUT* unknown = outputsOf(shader_).find(
            [](const ztOUTPUT* output) { return sl::nameOf(output).starts_with("gl_"); });
        if (!unknown) return;
        tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                             "the %s shader has the output '%s', and no built-in one is called so",
                             sl::stageName(shader_), unknown->name);
    }

    void warnOfForeignOutput() const {
        const bool isFragment = shader_->type == ztSHADER_TYPE_FRAGMENT;
        const ztOUTPUT* foreign = outputsOf(shader_).find([&](const ztOUTPUT* output) {
            // A fragment's position is fixed before its shader runs. Depth and sample mask belong
            // to fragments, so the other stages cannot hand them on.
            return isFragment ? sl::isBuiltin(output, ztBUILTIN_POSITION)
                              : sl::isBuiltin(output, ztBUILTIN_DEPTH) ||
                                    sl::isBuiltin(output, ztBUILTIN_SAMPLE_MASK);
        });
        if (!foreign) return;
        tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                             "the %s shader has the output '%s', which %s", sl::stageName(shader_),
                             sl::shownName(foreign),
                             isFragment ? "comes too late" : "only a fragment shader has");
    }

    // A colour may be meant for a part of its target, and an array of them for some of these. Of a
    // position that is missing altogether the link tells.
    void warnOfUnwrittenOutput() const {
        // This is asked while the notes still hold only what the code itself writes.
        if (mayWriteAny_) return;
        for (const ztOUTPUT* output : outputsOf(shader_)) {
            if (output->flags & ztOUTPUT_FLAG_ARRAY || output->tempIndex >= temps_.size()) continue;
            // Only declared components count. Those that the code writes beyond them do not make
            // the output written.
            const uint32_t written = temps_[output->tempIndex].written & componentsOf(output);
            // What the output must have. It stays 0 for outputs about which nothing is demanded,
            // and then no warning comes.
            uint32_t needed = 0;
            if (shader_->type == ztSHADER_TYPE_FRAGMENT &&
                (!sl::isBuiltin(output) || sl::isBuiltin(output, ztBUILTIN_COLOR) ||
                 (sl::isBuiltin(output, ztBUILTIN_DEPTH) && temps_[output->tempIndex].written)))
                needed = written ? 0 : ztSL_ENABLE_XYZW;
            else if (shader_->type == ztSHADER_TYPE_VERTEX &&
                     sl::isBuiltin(output, ztBUILTIN_POINT_SIZE))
                needed = ztSL_ENABLE_X;
            else if (shader_->type == ztSHADER_TYPE_VERTEX && (written || hasDeadEnd_) &&
                     sl::isBuiltin(output, ztBUILTIN_POSITION))
                needed = ztSL_ENABLE_XYZW;
            // A fragment's colour passes with any component written. Depth is told only if its
            // temp is written in other components than its own. A point size needs x. A position
            // needs all four if it has some, or if code behind the end of main may have been meant
            // to write it.
            if (!(needed & ~written)) continue;
            tzcERR_ReportWarning(__FILE_NAME__, __LINE__, shownStatus(ztSTATUS_INVALID_DATA),
                                 "the %s shader never writes %sits output '%s'",
                                 sl::stageName(shader_), written ? "some components of " : "",
                                 sl::shownName(output));
            return;
        }
    }

    // The other side may be missing: the caller, or the code of the function. Of an input that no
    // caller writes another warning tells, so here counts only one that is written too late. A
    // function may well take the bits of a float, as one that makes a hash.
    void markArgument(const ztFUNCTION* routine, const ztFUNCTION_ARGUMENT& argument) {
        TempNotes& notes = temps_[argument.temp];
        // An argument that enables nothing says nothing about its size, so all four components are
        // taken.
        const uint8_t declared = argument.enable ? argument.enable : +ztSL_ENABLE_XYZW;
        const uint8_t missing = declared & ~notes.written;
        // Called too early for its value: the CALL was noted as the first read, and all writers
        // stand behind it in the same stretch.
        const bool isLate = argument.qualifier == ztARGUMENT_IN &&
                            notes.early & notes.written & ~notes.elsewhere && isCalled(routine);
        // Writers elsewhere excuse an early read. For a late argument only the components that
        // nobody writes get this excuse, so the search after this still finds the others.
        notes.elsewhere |= isLate ? missing : declared;
        notes.written |= missing;
        // The bit of kAny keeps heldBy() from naming one kind for this temp, so the warnings about
        // numbers pass it over.
        notes.writtenAs |= bitOf(Numbers::kAny);
    }

    void markWritten(uint32_t first, uint32_t count) {
        // Two limits: the number of temps that have notes, and the registers of the variable. Both
        // masks are set, so that a read is neither unwritten nor early.
        for (uint32_t temp = first; temp < temps_.size() && temp - first < count; ++temp) {
            temps_[temp].written = ztSL_ENABLE_XYZW;
            temps_[temp].elsewhere = ztSL_ENABLE_XYZW;
            temps_[temp].writtenAs |= bitOf(Numbers::kAny);
        }
    }

    const ztSHADER* shader_;
    // Indexed by the number of the temp.
    sl::Scratch<TempNotes> temps_;
    sl::Scratch<Coordinate> coordinates_;   // that lie in temps
    sl::TempRange lastArray_;               // the next index likely leads to the same
    uint32_t reach_ = 0;                    // of the jumps
    const ztFUNCTION* function_ = nullptr;  // the last one found
    // Compared with places in the code, and 0 as long as no function has had such a RET.
    uint32_t lostEnd_ = 0;                  // of what stands behind the last RET of a function
    bool isMainOver_ = false;
    // Set when an instruction outside of functions stands behind the end of main.
    // warnOfUnwrittenOutput() then tells even of a position that is missing altogether.
    bool hasDeadEnd_ = false;  // main
    // Never taken back. Once an index has written to an unknown place, what the notes say about
    // missing writes or kinds of numbers is no proof for any temp.
    bool mayWriteAny_ = false;
    bool isModified_ = false;              // the instruction, by the one before
    const ztUNIFORM* modified_ = nullptr;  // the sampler that this one names, if it does
    uint32_t told_ = 0;                    // a bit for each Doubt
};

}  // namespace

ztSTATUS checkHandedOver(const ztSHADER* shader) {
    // A shader that already has the flag of a finished link is passed without a look.
    if (shader->flags & ztSHADER_FLAG_LINKED) return ztSTATUS_OK;
    // The arguments are checked only if the code has not been refused.
    TZC_TRY(HandedOver(shader).check());
    return checkArguments(shader);
}

}  // namespace tzc::tree
