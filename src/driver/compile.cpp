// Compiling one shader by itself.
#include "driver/compile.h"

#include <algorithm>
#include <span>

#include "driver/earlier_compile.h"
#include "driver/primitive_checks.h"
#include "nur/refusal.h"
#include "nur/shader/state.h"
#include "nur/type/table.h"
#include "support/chunk_store.h"
#include "support/destroyed.h"
#include "tzc/nur/query.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/type.h"
#include "tzc/shader_api.h"

using namespace tzc;

// Does only the part of the setup that reports no error; begin() does the rest. The hwConfig is
// read through systemContext without a test, so the request must have been checked before a
// session is made from it.
CompileSession::CompileSession(TZC_COMPILE_PARAM* request) : request_(request) {
    tzcPM_InitializePassMemory(&memory_);
    tzcOPTN_InitializeOptions(&options_, request->systemContext->hwConfig, request->compileFlags,
                              request->driverOptionFlags);
}

// Checks the resource layout before the pass manager is set up, so a malformed layout ends the
// compile before any pass can read it. A request without a layout goes straight to the pass
// manager.
TZC_ERR CompileSession::begin() {
    if (const TZC_SHADER_RESOURCE_LAYOUT* layout = request_->resourceLayout) {
        // Both lists are checked before the span is made: a count with a null list would give a
        // span whose first element cannot be read.
        TZC_TRY(checkList(layout->bindings, layout->bindingCount, "bindings"));
        TZC_TRY(checkList(layout->pushConsts, layout->pushConstCount, "pushConsts"));
        const std::span bindings(layout->bindings, layout->bindingCount);
        for (const TZC_PROG_VK_BINDING& binding : bindings) TZC_TRY(checkBinding(binding));
        warnOfTwins(bindings, request_->shader);
    }
    return tzcPM_InitializeShaderPassManager(&pm, request_, &memory_, request_->shader->dumper,
                                             &options_);
}

// Runs on every way out of a compile, also when begin() has returned an error.
CompileSession::~CompileSession() {
    tzcOPTN_FinalizeOptions(&options_);
    (void)tzcPM_FinalizeShaderPassManager(&pm, /*releaseMemory=*/0);
    // Comes last because the pass manager was given a pointer to this memory. With releaseMemory
    // 0, its own finalisation leaves the memory to this call.
    tzcPM_FinalizePassMemory(&memory_);
}

// Whether it does something, once its shader has reached the level. One that does nothing may still
// name that level for the others.
static bool linksSomething(const TZC_LIB_LINK_ENTRY& link) {
    // Relies on the order of the enumeration: kinds up to and including TZC_LIB_LINK_TEXEL_FETCH
    // do nothing without a library, those after it can. A new kind has to be placed on the right
    // side of that value.
    const bool needsLibrary = link.point.kind <= TZC_LIB_LINK_TEXEL_FETCH;
    return link.pointCount && (link.library || !needsLibrary);
}

static void warnOfIdleLibraries(std::span<const TZC_LIB_LINK_ENTRY> links,
                                const NUR_Shader* shader) {
    const auto hasLevel = [](const TZC_LIB_LINK_ENTRY& link) {
        return link.linkLevel && link.linkLevel <= NUR_LEVEL_MACHINE;
    };
    // The two conditions may be met by different entries. If one has a library and a pointCount
    // but linkLevel 0, and another has linkLevel 5 but no library, there is no warning, because
    // the second names the level for the first.
    if (links.empty() ||
        (std::ranges::any_of(links, linksSomething) && std::ranges::any_of(links, hasLevel)))
        return;
    TZC_WARN(TZC_ERR_INVALID_ARGUMENT,
             "the request has libraries for the %s stage, and links none: an entry "
             "needs a linkLevel from 1 to 8, the pointCount 1 and a library",
             stageName(shader));
}

TZC_ERR tzc::checkLibraries(const TZC_COMPILE_PARAM* request) {
    if (!request->libraryLinks) return TZC_OK;
    TZC_TRY(checkList(request->libraryLinks->entries, request->libraryLinks->count, "libraries"));
    const std::span links(request->libraryLinks->entries, request->libraryLinks->count);
    for (const TZC_LIB_LINK_ENTRY& link : links) {
        // The point's data is read as imageFormats for this kind alone; for other kinds these
        // fields say nothing about lists.
        if (link.point.kind != TZC_LIB_LINK_IMAGE_FORMATS) continue;
        const auto& images = link.point.data.imageFormats;
        TZC_TRY(checkList(images.formats, images.formatCount, "formats"));
        TZC_TRY(checkList(images.values, images.valueCount, "values"));
    }
    warnOfIdleLibraries(links, request->shader);
    return TZC_OK;
}

// Brings the libraries to the highest level that the shader, leastLevel or any link asks for. With
// a shader at level 2, leastLevel 3 and links at 5 and 8, that level is 8: the library linked at 5
// is compiled to 8, and the one linked at 8 is passed over.
TZC_ERR tzc::compileLibraries(const TZC_COMPILE_PARAM* request, uint32_t leastLevel) {
    TZC_TRY(checkLibraries(request));
    if (!request->libraryLinks) return TZC_OK;
    const std::span links(request->libraryLinks->entries, request->libraryLinks->count);
    uint32_t level = std::max(request->shader->level, leastLevel);
    for (const TZC_LIB_LINK_ENTRY& link : links) level = std::max(level, link.linkLevel);

    TZC_COMPILE_PARAM forLibrary = *request;
    // The copy keeps the context and the other flags of the request, but its level flags are
    // replaced by those for the common level. The caller's request stays as it was.
    forLibrary.compileFlags &= ~(TZC_COMPILE_LEVELS | TZC_COMPILE_CODEGEN);
    forLibrary.compileFlags |= tzcGetCompileFlagsFromShaderLevel(level);
    forLibrary.resourceLayout = nullptr;
    // Ends the recursion: tzcCompileShader calls this function again for the library, and without
    // links it returns at once. In the same way, the null layout above keeps begin() from checking
    // and warning about the bindings once more for each library.
    forLibrary.libraryLinks = nullptr;
    for (const TZC_LIB_LINK_ENTRY& link : links) {
        // Since level is the maximum of all link levels, the first test can only be true for
        // entries linked at exactly that level. Entries without a library still took part in the
        // maximum above.
        if (link.linkLevel >= level || !link.library) continue;
        forLibrary.shader = link.library;
        // The first library that fails ends the loop, and its own status is replaced by
        // TZC_ERR_FAILURE.
        if (tzcCompileShader(&forLibrary, nullptr)) return TZC_ERR_FAILURE;
    }
    return TZC_OK;
}

ztSTATUS tzc::checkContext(const TZC_SYSTEM_CONTEXT* context) {
    if (!context || !context->hwConfig)
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                          "the request has no systemContext, or that has no hwConfig");
    constexpr uint32_t kMost = 0xffff;  // of anything that chips have
    const ztHW_CAPS& caps = context->hwConfig->caps;
    // One comparison of the largest count covers all four. With 8 render targets and 70000
    // constant registers, the message gives 70000; a count of 65535 still passes.
    const uint32_t most =
        std::max({caps.renderTargetCount, caps.maxInputs, caps.constRegCount, caps.samplerCount});
    if (most > kMost)
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                          "the hwConfig has no chip's description: %u is one of its counts", most);
    return checkNotDestroyed(context->hwConfig->privateData, "private data");
}

// Unknown values are only reported, and the compile goes on with them.
void tzc::warnOfUnknown(uint32_t clientApi, uint32_t compileFlags) {
    if (clientApi >= NUR_CLIENT_KIND_COUNT)
        TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
                 "the request's clientApi is %u, which is no NUR_ClientKind or ztCLIENT_API",
                 clientApi);
    // Those of driverOptionFlags are others.
    constexpr uint32_t kGaps = 0x1300, kEnd = 2 * TZC_COMPILE_NO_OPTION_DUMPS;
    // Picks out the unused bits 8, 9 and 12, and every bit above the last flag: flags of 0x301 are
    // reported as 0x300. A new flag in a gap must leave kGaps, and one above
    // TZC_COMPILE_NO_OPTION_DUMPS must take its place in kEnd, or it is reported as unknown.
    if (const uint32_t unknown = compileFlags & (kGaps | ~(kEnd - 1)))
        TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
                 "the request's compileFlags have 0x%x, which is no TZC_COMPILE_* flag", unknown);
}

// Where a variable has the number of its first register, other symbols have the pointer to what is
// known of them.
static bool hasLostItsRecord(const NUR_Shader* shader, const NUR_Symbol& symbol) {
    // Recognises an overwritten pointer by its reading as a register range that the shader could
    // have handed out. With nextVirReg 20, a range from 4 to 6 counts as overwritten; an empty
    // range, such as 0 to 0, or one that ends at 21 does not.
    return symbol.kind != NUR_SYM_VARIABLE && symbol.kind != NUR_SYM_VIRREG &&
           symbol.firstVirReg < symbol.endVirReg && symbol.endVirReg <= shader->nextVirReg;
}

// A front end writes into its symbols, but what they are and whose must stay known: the type is one
// that the shader has, and the flag LOCAL says of what kind the owner is.
static ztSTATUS checkSymbols(const NUR_Shader* shader, TZC_BLOCK_TABLE table, uint32_t localFlag) {
    // The caller says whose table this is through localFlag: NUR_SYMFLAG_LOCAL for a function's
    // symbols, 0 for the shader's own. The first bad symbol ends the walk.
    for (const NUR_Symbol& symbol : BlockTableView<NUR_Symbol>(&table)) {
        if (hasLostItsRecord(shader, symbol))
            return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                              "'%s' of the %s stage has a firstVirReg, which only a "
                              "NUR_SYM_VARIABLE may get: it lies over the pointer to its uniform "
                              "or block",
                              hasName(&symbol) ? textAt(shader, symbol.nameId) : "",
                              stageName(shader));
        // Compares the masked bit with the expected one, so a single test finds both a local
        // symbol without the flag and a global one with it.
        const bool isOwned = (symbol.flags & NUR_SYMFLAG_LOCAL) == localFlag;
        // Built-in type ids are accepted before the shader's own table is asked for the type.
        if (isOwned && (isBuiltinType(symbol.typeId) || typeAt(shader, symbol.typeId))) continue;
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "'%s' of the %s stage has %s",
                          hasName(&symbol) ? textAt(shader, symbol.nameId) : "", stageName(shader),
                          isOwned     ? "a type that the shader lacks"
                          : localFlag ? "lost NUR_SYMFLAG_LOCAL, which symbols of a function have"
                                      : "NUR_SYMFLAG_LOCAL, which only symbols of a function have");
    }
    return ztSTATUS_OK;
}

// An array is made after what it is made of: one of arrays has an end only so.
static ztSTATUS checkTypes(const NUR_Shader* shader) {
    // Requiring a smaller id for the base rules out cycles: each step from an array to its base
    // type lowers the id, so code that follows such a chain reaches an end. Type 12 may be an
    // array of type 9, but not of 12 or 15.
    TZC_BLOCK_TABLE types = shader->typeTable;
    for (const NUR_Type& type : BlockTableView<NUR_Type>(&types))
        if (type.kind == NUR_TYPEKIND_ARRAY && type.baseTypeId >= type.typeId)
            return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                              "the type %u of the %s stage is an array of itself or of a type that "
                              "was made after it",
                              type.typeId, stageName(shader));
    return ztSTATUS_OK;
}

// The number of an API is two capital letters, and that of a client none.
static void warnOfApi(const NUR_Shader* shader) {
    const auto isLetter = [](uint32_t byte) { return byte >= 'A' && byte <= 'Z'; };
    const uint32_t api = shader->clientApi;
    // The upper part is not masked, so anything above the low 16 bits fails as well: 0x4C43 passes
    // as two letters, while 3 and 0x14C43 bring the warning. Zero is taken as no API given.
    if (!api || (isLetter(api & 0xff) && isLetter(api >> 8))) return;
    TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
             "the %s stage has the API %u, which is no NUR_API_CL or its like", stageName(shader),
             api);
}

ztSTATUS tzc::checkShader(const NUR_Shader* shader) {
    if (!shader) return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "the request has no shader");
    // Asked before the magic number, so that a destroyed shader is reported as destroyed, whatever
    // its magic field holds by then.
    TZC_TRY(checkNotDestroyed(shader));
    if (shader->magic != NUR_SHADER_MAGIC) {
        return TZC_REFUSE(
            ztSTATUS_INVALID_ARGUMENT,
            "the request has something else for a shader, which tzcCreateShader makes");
    }
    TZC_TRY(checkNotDestroyed(shader->debugInfo, "debug context"));
    if (shader->kind == NUR_SHADER_UNKNOWN || shader->kind >= NUR_SHADER_KIND_COUNT)
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                          "the shader has the kind %u, and no NUR_SHADER_ "
                          "of a stage has that number",
                          shader->kind);
    // A shader that has been compiled before skips the API warning and the walks over its types
    // and symbols. Anything that must hold for such shaders too has to be tested above this line.
    if (wasCompiledBefore(shader)) return ztSTATUS_OK;
    warnOfApi(shader);
    TZC_TRY(checkTypes(shader));
    for (const NUR_Function* function : functionsOf(shader))
        TZC_TRY(checkSymbols(shader, function->localSymbolTable, NUR_SYMFLAG_LOCAL));
    return checkSymbols(shader, shader->symbalTable, /*localFlag=*/0);
}

// A block of outputs is captured whole.
static bool mayCapture(const NUR_Symbol* symbol) {
    // A variable must have the storage class of outputs; for blocks and register symbols the kind
    // alone decides, and their storage class is not looked at.
    if (symbol->kind == NUR_SYM_VARIABLE) return symbol->storageClass == NUR_STORAGE_OUT;
    return symbol->kind == NUR_SYM_IOBLOCK || symbol->kind == NUR_SYM_VIRREG;
}

// An output has registers of its own, from the first of which on so many are captured. Those of a
// legacy shader have been counted by its link.
static TZC_ERR checkPart(const NUR_Symbol* output, const NUR_FeedbackRegInfo* part) {
    const NUR_Shader* shader = shaderOf(output);
    // Only variables of shaders that are not legacy have a register count that can be compared
    // here; everything else is accepted as it is.
    if (output->kind != NUR_SYM_VARIABLE || wasLegacy(shader)) return TZC_OK;
    if (shader->clientKind != NUR_CLIENT_VK && output->flags & NUR_SYMFLAG_NEEDS_EXPANSION)
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "transform feedback captures '%s' of the %s stage, whose flags have "
                          "NUR_SYMFLAG_NEEDS_EXPANSION: NUR_SYMFLAG2_CLOSES_FEEDBACK_BUFFER "
                          "belongs into flags2",
                          nameOf(output), stageName(shader));
    // Without a part the output is captured whole, so there is no count to compare.
    if (!part) return TZC_OK;
    const uint32_t count = NUR_Symbol_GetVirRegCount(shader, output),
                   wanted = static_cast<uint32_t>(part->itemCount);
    // The unsigned subtraction checks both ends at once. For an output of 4 registers, 4 gives 3
    // and passes, and 5 gives 4 and is refused; 0 wraps to 4294967295 and a negative itemCount
    // becomes huge, so both are refused too.
    if (wanted - 1 < count) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "transform feedback captures %d registers of the output '%s' of the %s "
                      "stage, which has %u: the itemCount of its regInfos says so",
                      part->itemCount, nameOf(output), stageName(shader), count);
}

// The ids must already be known to name symbols of this shader, since the message takes the name
// of the symbol without a test. checkFeedback calls this after its loop has looked up each of
// them.
static TZC_ERR checkCaptured(const NUR_Shader* shader, std::span<const uint32_t> ids) {
    const int32_t mode = shader->transformFeedback.bufferMode;
    if (mode != 0 && mode != 1)
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "transform feedback of the %s stage has the bufferMode %d, of 0 and 1",
                          stageName(shader), mode);
    // Searches only the ids before the current one; if none is equal, the search returns its end,
    // which is id itself. For 7, 9, 7 the third finds the first, and the output is refused as
    // captured twice.
    for (auto id = ids.begin(); id != ids.end(); ++id)
        if (std::find(ids.begin(), id, *id) != id)
            return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                              "transform feedback captures the output '%s' of the %s stage twice",
                              nameOf(symbolAt(shader, *id)), stageName(shader));
    return TZC_OK;
}

TZC_ERR tzc::checkFeedback(const NUR_Shader* shader) {
    const NUR_IdList* captured = shader->transformFeedback.varyings;
    const NUR_ValueList* parts = shader->transformFeedback.regInfos;
    // The shape of both lists is tested before an element is read. A count above the capacity
    // would lead past the end of the ids, and another element size would put the register infos at
    // wrong offsets.
    if ((captured && captured->count > captured->capacity) ||
        (parts && parts->elementSize != sizeof(NUR_FeedbackRegInfo))) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "the transformFeedback of the %s stage has a list that is none: "
                          "NUR_IdList_Init makes that of its varyings, and whole ones need no "
                          "regInfos",
                          stageName(shader));
    }
    // Too few regInfos are accepted with a warning, and an empty list counts as none, without one.
    if (captured && parts && parts->count && parts->count < captured->count)
        TZC_WARN(TZC_ERR_INVALID_DATA,
                 "transform feedback of the %s stage has regInfos for %u of %u outputs, and "
                 "captures the others whole",
                 stageName(shader), parts->count, captured->count);
    for (uint32_t i = 0; captured && i < captured->count; ++i) {
        const NUR_Symbol* output = symbolAt(shader, captured->ids[i]);
        if (!output || !mayCapture(output))
            return TZC_REFUSE(TZC_ERR_OUTPUT_NOT_FOUND,
                              "transform feedback captures the symbol %u, which is no output of "
                              "the %s stage",
                              captured->ids[i], stageName(shader));
        // The index is the position in the list of varyings, not the symbol's id, so the order of
        // regInfos must follow that of the captured outputs.
        TZC_TRY(checkPart(output, NUR_Shader_GetTransformFeedbackVaryingRegInfo(shader, i)));
    }
    // The bufferMode and repeated ids matter only when something is captured; with an empty list
    // any mode passes.
    return captured && captured->count ? checkCaptured(shader, idsOf(*captured)) : TZC_OK;
}

// Refuses only a count above zero without a list. An empty list may be null, and a list with the
// count 0 is fine. The name goes into the message after the number, so it should be a plural.
TZC_ERR tzc::checkList(const void* list, uint32_t count, const char* name) {
    if (list || !count) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT, "the request counts %u %s, and has no list of them",
                      count, name);
}

TZC_ERR tzc::checkBinding(const TZC_PROG_VK_BINDING& binding) {
    // The profile has a table for each set up to the last, and of textures a word for each element.
    constexpr uint32_t kMostSets = 0x10000, kMostElements = 0x100000;
    // Relies on TZC_DESCRIPTOR_INPUT_ATTACHMENT being the last value of its enumeration; a type
    // added after it would be refused here.
    if (binding.type > TZC_DESCRIPTOR_INPUT_ATTACHMENT) {
        return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                          "the resource layout has the type %u at set %u, binding %u, which is no "
                          "TZC_DESCRIPTOR_TYPE",
                          binding.type, binding.set, binding.binding);
    }
    // Sets are numbered from 0, so 0xffff is the last one allowed. The arraySize below is a count,
    // and may equal its limit.
    if (binding.set >= kMostSets) {
        return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                          "the resource layout has a binding %u in set %u, and there are no more "
                          "than %u sets",
                          binding.binding, binding.set, kMostSets);
    }
    if (binding.arraySize <= kMostElements) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                      "the resource layout has an arraySize of %u at set %u, binding %u, of at "
                      "most %u",
                      binding.arraySize, binding.set, binding.binding, kMostElements);
}

void tzc::warnOfTwins(std::span<const TZC_PROG_VK_BINDING> bindings, const NUR_Shader* shader) {
    // One bit for each binding from 0 to 63 in each of the sets 0 to 7.
    uint64_t known[8] = {};  // by set and binding; further ones are not looked at
    for (const TZC_PROG_VK_BINDING& binding : bindings) {
        // Keeps the index within the array and the shift below the 64 bits of the word.
        if (binding.set >= std::size(known) || binding.binding >= 64) continue;
        const uint64_t bit = uint64_t{1} << binding.binding;
        if (!(known[binding.set] & bit)) {
            known[binding.set] |= bit;
            continue;
        }
        // Returns at the first twin, so a layout gets at most one such warning.
        return TZC_WARN(TZC_ERR_INVALID_ARGUMENT,
                        "the resource layout has two descriptors at set %u, binding %u "
                        "for the %s stage",
                        binding.set, binding.binding, stageName(shader));
    }
}

TZC_ERR tzc::checkHasNoCode(const NUR_Shader* shader) {
    // Allocated registers are the sign that code generation has already been over this shader.
    if (!shader->isRegsAllocated) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                      "the %s stage has got its code before: tzcCopyShader must copy it before its "
                      "first compile or link",
                      stageName(shader));
}

TZC_ERR tzc::refuseWithoutCode(uint32_t compileFlags) {
    return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                      "for machine code compileFlags must have TZC_COMPILE_LEVELS and "
                      "TZC_COMPILE_CODEGEN, and are 0x%x",
                      compileFlags);
}

ztSTATUS tzcCompileShader(TZC_COMPILE_PARAM* request, TZC_SHADER_EXECUTABLE_PROFILE* sep) {
    if (sep) (void)tzcInitializeSEP(sep);  // it may be finalised, whatever becomes of the compile
    TZC_TRY(checkRequest(request));
    TZC_TRY(checkShader(request->shader));
    // Comes after the checks because it writes into the caller's shader. The flag stays set there
    // when the compile is over.
    if (request->compileFlags & TZC_COMPILE_SEPARATE_STAGES)
        request->shader->flags |= NUR_SHADERFLAG_SEPARATE_PROGRAM;
    // From here on each return runs the destructor, which finalises options, pass manager and
    // memory.
    CompileSession session(request);
    // The first error is kept and skips all later steps. The order matters: checkLoneStage uses
    // the memory of the pass manager that begin() sets up, and the libraries are compiled before
    // the pipeline that links them runs.
    TZC_ERR err = session.begin();
    if (!err) err = checkFeedback(request->shader);
    if (!err) err = checkLoneStage(request->shader, &session.pm.memory->sharedPool.mm);
    if (!err) err = compileLibraries(request, libraryLevelOf(request));
    if (!err) err = tzcRunShaderPassPipeline(&session.pm, sep, /*standalone=*/0);
    return tzcERR_ErrToStatus(err);
}
