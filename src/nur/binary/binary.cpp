// The binary form of a whole shader, and the ways in and out of it.
#include "nur/binary/binary.h"

#include <cstring>

#include "hep.h"
#include "nur/binary/check.h"
#include "nur/binary/io.h"
#include "nur/shader/words.h"
#include "nur/symbol/reg_symbol.h"
#include "support/hash_table.h"
#include "support/numeric.h"
#include "tzc/caps.h"
#include "tzc/nur/function.h"
#include "tzc/options.h"

using namespace tzc;

namespace {

constexpr uint32_t kFormatVersion = 0x22010000;
constexpr uint32_t kFirstTag = tagOf("SHDR");
constexpr uint32_t kLastTag = tagOf("ENDS");

// ---- transform feedback

// Marks the count of one whose items are null, so that none follow.
constexpr uint32_t kWithoutItems = 1u << 31;

template <class Io>
void describe(Io& io, RecordOf<Io, NUR_FeedbackRegInfo>& info) {
    uint32_t count = 0;
    if constexpr (!Io::kLoads) {
        count = static_cast<uint32_t>(info.itemCount);
        if (count && !info.items) count |= kWithoutItems;
    }
    io.words(info.symbolId, info.byteSize, count);
    io.array(info.items, count & kWithoutItems ? 0 : count);
    if constexpr (Io::kLoads) info.itemCount = static_cast<int32_t>(count & ~kWithoutItems);
}

void describeRegInfos(Saver& io, const NUR_ValueList* list) {
    if (!list) return io.none();
    io.words(0u);
    io.fail(tzcNUR_SaveValueList(io.context(), list, tzcNUR_SaveIdListRecordEntry));
}
void describeRegInfos(Loader& io, NUR_ValueList*& list) {
    list = nullptr;
    if (io.word() == NUR_NONE) return;
    list = io.allocate<NUR_ValueList>();
    if (!list) return;
    list->elementSize = sizeof(NUR_FeedbackRegInfo);
    io.fail(tzcNUR_LoadValueList(io.context(), &list, tzcNUR_LoadIdListRecordEntry));
}

void describeStrides(Saver& io, const NUR_TransformFeedbackInfo& feedback) {
    for (uint32_t i = 0; i < feedback.bufferCount; ++i) {
        io.words(feedback.strides ? feedback.strides[i] : 0);
    }
}
void describeStrides(Loader& io, NUR_TransformFeedbackInfo& feedback) {
    io.array(feedback.strides, feedback.bufferCount);
}

template <class Io>
void describe(Io& io, RecordOf<Io, NUR_TransformFeedbackInfo>& feedback) {
    io.newIdList(feedback.varyings);
    io.words(feedback.bufferMode, feedback.reserved0);
    describeRegInfos(io, feedback.regInfos);
    io.words(feedback.reserved1, feedback.bufferCount);
    if (feedback.bufferMode == 0) {  // interleaved
        io.words(feedback.stride);
    } else {
        describeStrides(io, feedback);
    }
}

// ---- functions

void describeFunctionIds(Saver& io, const NUR_Shader& shader) {
    for (const NUR_Function* function : functionsOf(&shader)) io.words(function->symbolId);
    io.none();
}

// The functions exist before the first body is read, as they call each other.
void describeFunctionIds(Loader& io, NUR_Shader& shader) {
    for (uint32_t id = io.word(); id != NUR_NONE && !io.error(); id = io.word()) {
        NUR_Symbol* symbol = symbolAt(&shader, id);
        io.require(symbol && symbol->kind == NUR_SYM_FUNCTION && !symbol->function);
        NUR_Function* function;
        if (!io.error())
            io.fail(NUR_Function_Initialize(&shader, symbol, &function, /*withTables=*/true));
    }
}

template <class Io>
void describeFunctions(Io& io, RecordOf<Io, NUR_Shader>& shader) {
    describeFunctionIds(io, shader);
    uint32_t count = 0;
    for (NUR_Function* function : functionsOf(&shader)) {
        uint32_t tag = tagOf("FUNC");
        uint32_t id = function->symbolId;
        io.words(tag, id);
        io.require(tag == tagOf("FUNC") && id == function->symbolId);
        if (io.error()) return;
        describeFunction(io, *function);
        io.tag(tagOf("ENDF"));
        ++count;
    }
    io.words(count);
}

// ---- what a load puts right at its end

// An operand that names a symbol of another function has only the ids of both so far, from
// describeSymbol() in code.cpp. One whose symbol is gone is marked as unused.
void findForeignSymbols(NUR_Shader* shader, TZC_UNI_LIST& pendingOperands) {
    for (auto* operand : dataListOf<NUR_Operand>(pendingOperands)) {
        if (operand->kind == NUR_OPND_UNUSED) continue;
        const auto functionId = static_cast<uint32_t>(operand->payload >> 32);
        const auto id = static_cast<uint32_t>(operand->payload);
        const NUR_Symbol* owner = symbolAt(shader, functionId);
        const bool isFunction = owner && owner->kind == NUR_SYM_FUNCTION && owner->function;
        operand->symbol = isFunction ? NUR_Function_GetSymFromId(owner->function, id) : nullptr;
        if (!operand->symbol) operand->kind = NUR_OPND_UNUSED;
    }
    tzcUNILST_Initialize(&pendingOperands, /*circular=*/false);
}

// The variables of a function that was removed are not in the file, and so its registers are free.
void freeLostRegisters(NUR_Shader* shader) {
    for (NUR_Symbol& reg : BlockTableView<NUR_Symbol>(&shader->symbalTable)) {
        if (reg.kind == NUR_SYM_VIRREG && reg.variableId & NUR_ID_LOCAL && !variableOf(&reg))
            reg.variableId = NUR_NONE;
    }
}

void findSpecialFunctions(NUR_Shader* shader) {
    for (NUR_Function* function : functionsOf(shader)) {
        if (function->flags & NUR_FUNCFLAG_MAIN) shader->mainFunction = function;
        if (function->flags & NUR_FUNCFLAG_ENTRY) shader->entryFunction = function;
    }
    for (NUR_Function* kernel : kernelsOf(shader)) {
        const NUR_Symbol* symbol = symbolAt(shader, kernel->symbolId);
        if (symbol && symbol->nameId == shader->kernelNameId) shader->kernelFunction = kernel;
    }
    // A kernel that a front end has written as NUR has no other name than main.
    NUR_Function* main = shader->mainFunction;
    if (!shader->kernelFunction && main && main->kernelInfo) shader->kernelFunction = main;
}

// ---- the shader

template <class Io>
void describe(Io& io, RecordOf<Io, NUR_Shader>& shader) {
    describeHead(io, shader);
    if constexpr (Io::kLoads) io.require(shader.nextVirReg <= kMaxVirRegs);
    describeStrings(io, shader.stringTable);
    io.tag(tagOf("STRT"));
    describeTypes(io, shader.typeTable);
    io.tag(tagOf("TYPT"));
    describeConstants(io, shader.constTable);
    describeSymbols(io, shader.symbalTable);
    io.tag(tagOf("SYMT"));
    describe(io, shader.transformFeedback);
    describeFunctions(io, shader);
    describeTail(io, shader);
}

const char* levelText(uint32_t mode) {
    constexpr const char* kLevels[] = {"INFO", "WARN", "ERROR"};
    return mode < std::size(kLevels) ? kLevels[mode] : "";
}

bool isReported(uint32_t mode) {
    const uint32_t* options = ztGetOptimizerOption();
    return mode != NUR_LOAD_INFO || options[ztOPTION_DUMP_OPTIMIZER] ||
           options[ztOPTION_DUMP_OPTIMIZER_VERBOSE];
}

// What makes a binary this build's and this chip's.
struct OriginWord {
    uint32_t current;
    const char* message;
};
struct Origin {
    OriginWord words[4];
};
Origin currentOrigin() {
    const ztHW_CAPS* caps = ztGetHWCaps();
    return {{
        {kFormatVersion, "%s: Shader file version 0x%x doesn't match current version 0x%x."},
        {tzcNUR_ComputeLayoutSignature(), "%s: Shader file 0x%x doesn't match current file 0x%x."},
        {caps->chipModel, "%s: Shader file chipModel 0x%x doesn't match current chipModel 0x%x."},
        {caps->chipRevision,
         "%s: Shader file chipRevision 0x%x doesn't match current chipRevision 0x%x."},
    }};
}

void checkOrigin(Loader& io, uint32_t mode) {
    for (const auto& [current, message] : currentOrigin().words) {
        const uint32_t stored = io.word();
        if (io.error()) return;
        if (stored == current) continue;
        if (isReported(mode)) ztoOS_Print(message, levelText(mode), stored, current);
        return io.fail(TZC_ERR_VERSION_MISMATCH);
    }
}

}  // namespace

// ---- one save or load

TZC_ERR tzcNUR_InitShaderIO(TZC_NUR_SHADER_IO* io) {
    *io = {};
    return TZC_OK;
}

TZC_ERR tzcNUR_FinalizeShaderIO(TZC_NUR_SHADER_IO* io) {
    tzcUNILST_Finalize(&io->pendingSymbols);
    tzcUNILST_Finalize(&io->pendingBlocks);
    tzcUNILST_Finalize(&io->pendingOperands);
    return TZC_OK;
}

// By this number a file says which layout its records have. The sizes only stand for that layout,
// and nothing checks them: whoever changes the format changes one of them.
uint32_t tzcNUR_ComputeLayoutSignature() {
    constexpr uint32_t kSizes[] = {1616, 128, 384, 32, 32, 24,  24, 136,
                                   112,  72,  16,  16, 16, 136, 72, 40};
    return tzcCRC32(kSizes, sizeof kSizes);
}

// ---- saving

uint32_t tzcNUR_SaveGetInitialBufferSize(const NUR_Shader*) {
    return 32768;
}

TZC_ERR tzcNUR_SaveInitBuffer(TZC_NUR_SHADER_IO* io, TZC_IO_BUFFER* buffer,
                              const NUR_Shader* shader, uint32_t initialSize, uint32_t sizeQuery) {
    constexpr uint32_t kLeastReportedSize = 1024;
    io->buffer = buffer;
    io->shader = const_cast<NUR_Shader*>(shader);
    if (!sizeQuery) return tzcIO_Initialize(buffer, initialSize);
    *buffer = {.capacity = kLeastReportedSize};
    return TZC_OK;
}

TZC_ERR tzcNUR_SaveShader(TZC_NUR_SHADER_IO* context, const NUR_Shader* shader) {
    context->shader = const_cast<NUR_Shader*>(shader);  // saving changes nothing
    return perform<Saver>(context, [shader](Saver& io) {
        io.tag(kFirstTag);
        for (const OriginWord& word : currentOrigin().words) io.words(word.current);
        describe(io, *shader);
        io.tag(kLastTag);
    });
}

TZC_ERR tzcNUR_SaveShaderToNewBuffer(const NUR_Shader* shader, TZC_NUR_SHADER_IO* io) {
    const uint32_t size = tzcNUR_SaveGetInitialBufferSize(shader);
    TZC_ERR err = tzcNUR_SaveInitBuffer(io, &io->ownBuffer, shader, size, /*sizeQuery=*/false);
    if (!err) err = tzcNUR_SaveShader(io, shader);
    if (err) (void)tzcIO_Finalize(&io->ownBuffer);
    return err;
}

TZC_ERR tzcNUR_SaveShaderToBuffer(const NUR_Shader* shader, void* data, uint32_t size) {
    TZC_IO_BUFFER buffer = {.capacity = size, .data = static_cast<uint8_t*>(data), .fixed = true};
    TZC_NUR_SHADER_IO io;
    (void)tzcNUR_InitShaderIO(&io);
    io.buffer = &buffer;
    const TZC_ERR err = tzcNUR_SaveShader(&io, shader);
    (void)tzcNUR_FinalizeShaderIO(&io);
    return err;
}

TZC_ERR tzcNUR_SaveQueryShaderSize(const NUR_Shader* shader, uint32_t* outSize) {
    TZC_NUR_SHADER_IO io;
    (void)tzcNUR_InitShaderIO(&io);
    TZC_ERR err = tzcNUR_SaveInitBuffer(&io, &io.ownBuffer, shader, 0, /*sizeQuery=*/true);
    if (!err) err = tzcNUR_SaveShader(&io, shader);
    if (!err) *outSize = io.ownBuffer.capacity;
    (void)tzcNUR_FinalizeShaderIO(&io);
    return err;
}

// ---- loading

TZC_ERR tzcNUR_LoadShaderFromBuffer(NUR_Shader* shader, TZC_NUR_SHADER_IO* io, uint32_t mode) {
    return tzcNUR_LoadShader(io, shader, mode);
}

TZC_ERR tzcNUR_LoadShader(TZC_NUR_SHADER_IO* context, NUR_Shader* shader, uint32_t mode) {
    context->shader = shader;
    return perform<Loader>(context, [=](Loader& io) {
        if (io.word() != kFirstTag) io.fail(TZC_ERR_INVALID_DATA);
        checkOrigin(io, mode);
        if (io.error()) return;
        describe(io, *shader);
        if (io.word() != kLastTag) io.fail(TZC_ERR_INVALID_DATA);
        if (io.error()) return;
        findForeignSymbols(shader, context->pendingOperands);
        io.fail(tzcNUR_LoadFixupFuncScopeSymbols(shader, &context->pendingSymbols));
        if (io.error()) return;
        freeLostRegisters(shader);
        findSpecialFunctions(shader);
        io.fail(checkLoadedShader(shader));
    });
}

void tzcNUR_LoadReleaseBuffer(TZC_NUR_SHADER_IO* io, uint32_t release) {
    if (release && io->buffer) (void)tzcIO_Finalize(io->buffer);
}

TZC_ERR tzcNUR_PostponeOwner(TZC_MM* mm, TZC_UNI_LIST* pendingSymbols, NUR_Symbol* symbol,
                             uint32_t functionId) {
    auto* pending = alloc<NUR_PendingSymbol>(mm);
    if (!pending) return TZC_ERR_OUT_OF_MEMORY;
    pending->symbol = symbol;
    pending->functionId = functionId;
    tzcUNILST_Append(pendingSymbols, &pending->links);
    symbol->ownerFunction = nullptr;
    return TZC_OK;
}

// A function that was removed keeps its symbol, and symbols that belong to it need its record.
TZC_ERR tzcNUR_LoadFixupFuncScopeSymbols(NUR_Shader* shader, TZC_UNI_LIST* pendingSymbols) {
    TZC_ERR err = TZC_OK;
    while (auto* pending =
               reinterpret_cast<NUR_PendingSymbol*>(tzcUNILST_RemoveHead(pendingSymbols))) {
        NUR_Symbol* symbol = pending->symbol;
        NUR_Symbol* owner = symbolAt(shader, pending->functionId);
        tzcMM_Free(&shader->pool.mm, pending);
        if (!owner || owner->kind != NUR_SYM_FUNCTION) {
            err = kDamaged;
            continue;
        }
        if (!owner->function && !err) {
            NUR_Function* unlinked;
            err = NUR_Function_Initialize(shader, owner, &unlinked, /*withTables=*/false);
        }
        symbol->ownerFunction = owner->function;
    }
    return err;
}

// ---- single steps

TZC_ERR tzcNUR_SaveInt(TZC_NUR_SHADER_IO* io, int32_t value) {
    return tzcIO_WriteInt(io->buffer, value);
}
TZC_ERR tzcNUR_SaveUint(TZC_NUR_SHADER_IO* io, uint32_t value) {
    return tzcIO_WriteUint(io->buffer, value);
}
TZC_ERR tzcNUR_SaveShort(TZC_NUR_SHADER_IO* io, int16_t value) {
    return tzcIO_WriteShort(io->buffer, value);
}
TZC_ERR tzcNUR_SaveUshort(TZC_NUR_SHADER_IO* io, uint16_t value) {
    return tzcIO_WriteUshort(io->buffer, value);
}
TZC_ERR tzcNUR_SaveFloat(TZC_NUR_SHADER_IO* io, float value) {
    return tzcIO_WriteFloat(io->buffer, value);
}
TZC_ERR tzcNUR_SaveChar(TZC_NUR_SHADER_IO* io, uint8_t value) {
    return tzcIO_WriteChar(io->buffer, value);
}
TZC_ERR tzcNUR_SaveBlock(TZC_NUR_SHADER_IO* io, const void* source, uint32_t length) {
    return tzcIO_WriteBlock(io->buffer, source, length);
}
TZC_ERR tzcNUR_SaveReserve(TZC_NUR_SHADER_IO* io, uint64_t size) {
    if (io->buffer->fixed) return TZC_OK;
    return tzcIO_Grow(io->buffer, io->buffer->position + size);
}

TZC_ERR tzcNUR_LoadInt(TZC_NUR_SHADER_IO* io, int32_t* value) {
    return tzcIO_ReadInt(io->buffer, value);
}
TZC_ERR tzcNUR_LoadUint(TZC_NUR_SHADER_IO* io, uint32_t* value) {
    return tzcIO_ReadUint(io->buffer, value);
}
TZC_ERR tzcNUR_LoadShort(TZC_NUR_SHADER_IO* io, int16_t* value) {
    return tzcIO_ReadShort(io->buffer, value);
}
TZC_ERR tzcNUR_LoadUshort(TZC_NUR_SHADER_IO* io, uint16_t* value) {
    return tzcIO_ReadUshort(io->buffer, value);
}
TZC_ERR tzcNUR_LoadFloat(TZC_NUR_SHADER_IO* io, float* value) {
    return tzcIO_ReadFloat(io->buffer, value);
}
TZC_ERR tzcNUR_LoadChar(TZC_NUR_SHADER_IO* io, uint8_t* value) {
    return tzcIO_ReadChar(io->buffer, value);
}
TZC_ERR tzcNUR_LoadBlock(TZC_NUR_SHADER_IO* io, void* destination, uint32_t length) {
    return tzcIO_ReadBlock(io->buffer, destination, length);
}
TZC_ERR tzcNUR_LoadCheckRemaining(TZC_NUR_SHADER_IO* io, uint64_t size) {
    return size <= io->buffer->capacity - io->buffer->position ? TZC_OK : TZC_ERR_TOO_SHORT;
}

TZC_ERR tzcNUR_SaveIdListRecord(TZC_NUR_SHADER_IO* io, const NUR_TransformFeedbackInfo* record) {
    return perform<Saver>(io, [=](Saver& saver) { describe(saver, *record); });
}
TZC_ERR tzcNUR_LoadIdListRecord(TZC_NUR_SHADER_IO* io, NUR_TransformFeedbackInfo* record) {
    return perform<Loader>(io, [=](Loader& loader) { describe(loader, *record); });
}
TZC_ERR tzcNUR_SaveIdListRecordEntry(TZC_NUR_SHADER_IO* io, const void* entry, uint32_t) {
    return perform<Saver>(io, [=](Saver& saver) {
        describe(saver, *static_cast<const NUR_FeedbackRegInfo*>(entry));
    });
}
TZC_ERR tzcNUR_LoadIdListRecordEntry(TZC_NUR_SHADER_IO* io, void* entry, uint32_t) {
    return perform<Loader>(
        io, [=](Loader& loader) { describe(loader, *static_cast<NUR_FeedbackRegInfo*>(entry)); });
}
