// A linked program as bytes: a header, the images of its shaders, its states with the contents of
// its video memory, and the constants that its code loads from memory. Every part is a byte count
// and the bytes. Binaries come from applications, so the loader checks all sizes and offsets before
// it allocates video memory.
#include <utility>

#include "config/chip.h"
#include "legacy/link/program_state.h"
#include "legacy/shader/binary/version.h"
#include "legacy/shader/memory.h"
#include "legacy/shader/refusal.h"
#include "support/destroyed.h"
#include "support/temporary_files.h"
#include "tzc/legacy/binary.h"
#include "tzc/legacy/link.h"
#include "tzc/libraries.h"

using namespace tzc;
using namespace tzc::tree;

namespace {

using Bytes = std::span<const uint8_t>;

constexpr uint32_t kSignature = 0x4d475250;  // "PRGM"
constexpr uint32_t kFormat = 0x06040001;
constexpr uint32_t kWord = sizeof(uint32_t);
// The stage word of a compute program is this single bit, and loadImages() tells the two sorts of
// program apart by it. A kernel has no stage word.
constexpr uint32_t kComputeMask = 1u << ztHINTS_STAGE_COMPUTE;
constexpr uint32_t kMemoryAlignment = 256;

// Copied as a whole to and from the file, so the order and the width of the fields are the format
// itself: six words, 24 bytes, without gaps.
struct Header {
    uint32_t signature;
    uint32_t version;
    // The compilerType of the last shader in the list. The low 16 bits name the language, which
    // the loader cuts out; checkTypes() reads the type of shader from the high 16.
    uint32_t language;
    uint32_t reserved;
    uint32_t format;
    // The bytes behind the header, so the whole size less 24. The loader wants an exact match,
    // which refuses a file that was cut short and one with more behind it.
    uint32_t payloadSize;
};

// Decides which parts the file has. A kernel lacks the stage word, and a compute program lacks the
// state delta and the patch offsets. Writer::program() and the loader have to agree on both.
enum class Kind {
    Graphics,
    Compute,
    Kernel
};

// The bytes that are missing to a whole word. The negation wraps at 2^64, which 4 divides, so the
// remainder is right: for 10 bytes it is 2, for 8 it is 0.
uint32_t fillBehind(uint64_t size) {
    return -size % kWord;
}

// A memory that the program does not use has a null node and counts as 0 bytes. It still gets a
// part in the file, which is then empty.
uint32_t sizeOf(const VideoMemory& memory) {
    return *memory.node ? static_cast<const HepVideoMemory*>(*memory.node)->size : 0;
}

// What a driver uploads for constants without registers; null without any.
ztUNIFORM_BLOCK* constantBlockOf(const ztSHADER* shader) {
    return shader ? uniformBlocksOf(shader).at(shader->constantUboIndex) : nullptr;
}

// Without a buffer it only counts.
class Writer {
  public:
    explicit Writer(void* buffer) : buffer_(static_cast<uint8_t*>(buffer)) {}

    uint64_t size() const { return size_; }

    // save() runs this twice, first to count and then to write. Both runs must take the same path,
    // or the buffer that was sized by the first does not fit the second.
    ztSTATUS program(Kind kind, std::span<ztSHADER* const> shaders, const ztPROGRAM_STATE& state) {
        Header header = {kSignature, ztBINARY_VERSION, 0, 0, kFormat, 0};
        // Leaves room for the header, which is copied last: its language and its payloadSize are
        // known only when all parts have been passed.
        size_ = sizeof header;
        uint32_t mask = 0;
        // One bit for each place that has a shader, so a vertex shader alone gives 1. The loader
        // finds by these bits which places have an image.
        for (uint32_t slot = 0; slot < shaders.size(); ++slot) mask |= !!shaders[slot] << slot;
        // The list of a compute program has one place, so its mask would be 1, like that of a lone
        // vertex shader. The word therefore gets the bit of the compute stage instead.
        if (kind != Kind::Kernel) word(kind == Kind::Compute ? kComputeMask : mask);
        for (const ztSHADER* shader : shaders) {
            if (!shader) continue;
            TZC_TRY(image(kind, shader));
            header.language = shader->compilerType;
        }
        // takeStateParts() reads the parts in this same order, and no part carries a name. A new
        // or moved part has to change there too.
        part(state.stateBuffer, state.stateBufferSize);
        // Only the front of the record is saved, without the pointers behind it. With no hints the
        // part is still there, with a count of 0, so that the next one is found.
        part(state.hints, state.hints ? ztHINTS_SAVED_SIZE : 0);
        if (kind != Kind::Compute) {
            part(state.stateDelta, state.stateDeltaSize);
            part(&state.patchOffsets, sizeof state.patchOffsets);
        }
        TZC_TRY(videoMemory(state.hints));
        constants(shaders);
        header.payloadSize = size_ - sizeof header;
        if (buffer_) std::memcpy(buffer_, &header, sizeof header);
        // The sizes in the header and in the interface have 32 bits. The count has 64, so a
        // program that is too large is noticed here and not cut.
        return size_ > UINT32_MAX ? ztSTATUS_INVALID_DATA : ztSTATUS_OK;
    }

  private:
    void bytes(const void* data, uint32_t count) {
        // Without a buffer only the position moves, which makes it the count. An empty part may
        // come with a null pointer, which memcpy must not be given.
        if (buffer_ && count) std::memcpy(buffer_ + size_, data, count);
        size_ += count;
    }
    void word(uint32_t value) { bytes(&value, kWord); }
    void part(const void* data, uint32_t count) {
        word(count);
        bytes(data, count);
    }

    // The count in front is that of the image without its filling. An image of 10 bytes takes 16:
    // the word 10, the image, and two zeros.
    ztSTATUS image(Kind kind, const ztSHADER* shader) {
        // The two savers pair with the two loaders that loadImages() chooses by the same test.
        const auto save = kind == Kind::Kernel ? ztSHADER_SaveEx : ztSHADER_Save;
        const uint32_t zero = 0;
        uint32_t count = 0;
        // Asks for the size only. The second call gets that size as its room; save() has compared
        // the room for the whole program before a Writer with a buffer runs.
        TZC_TRY(save(shader, nullptr, &count));
        word(count);
        if (buffer_) TZC_TRY(save(shader, buffer_ + size_, &count));
        size_ += count;
        bytes(&zero, fillBehind(count));
        return ztSTATUS_OK;
    }

    // One part that holds a part for each memory, in the order of videoMemoriesOf(), which
    // loadVideoMemory() follows. The total stands in front, so it is added up first. Memories of
    // 256, 0 and 64 bytes give 4 + 256 + 4 + 4 + 64 = 332.
    ztSTATUS videoMemory(ztHINTS* hints) {
        if (!hints) {
            word(0);
            return ztSTATUS_OK;
        }
        const auto memories = videoMemoriesOf(hints);
        uint32_t total = 0;
        for (const VideoMemory& memory : memories) total += kWord + sizeOf(memory);
        word(total);
        for (const VideoMemory& memory : memories) {
            // The content is needed only when it is copied, so the counting run locks nothing. For
            // an empty node `content` stays null, and its part has a count of 0.
            const bool isRead = buffer_ && *memory.node;
            void* content = nullptr;
            if (isRead) TZC_TRY(ztoSURF_LockNode(*memory.node, /*flags=*/0, &content));
            part(content, sizeOf(memory));
            if (isRead) TZC_TRY(ztoSURF_UnLockNode(*memory.node, memory.type));
        }
        return ztSTATUS_OK;
    }

    // Few programs have any. The others end here, where older loaders stop reading.
    void constants(std::span<ztSHADER* const> shaders) {
        // Takes a null shader too: constantBlockOf() then gives null, and the data is not looked
        // at. Both are needed, since the size comes from the block.
        const auto hasData = [](const ztSHADER* shader) {
            return constantBlockOf(shader) && shader->constantUboData;
        };
        // A pipeline gives the values of its stages' tables to its own states.
        const auto hasTables = [](const ztSHADER* shader) {
            // A table is written only for a shader that was linked alone. Any other shader gets an
            // empty part in the second row.
            return shader && shader->flags & ztSHADER_FLAG_LINKED_ALONE &&
                   shader->constantMemorySize;
        };
        const bool haveTables = std::ranges::any_of(shaders, hasTables);
        // If only tables exist, the first row is written all the same, with counts of 0. The
        // loader reads the rows in turn and could not tell which one it has.
        if (!haveTables && std::ranges::none_of(shaders, hasData)) return;
        // A part for each place of the list, null shaders included, because the loader matches
        // parts to shaders by their order alone.
        for (const ztSHADER* shader : shaders)
            part(shader ? shader->constantUboData : nullptr,
                 hasData(shader) ? constantBlockOf(shader)->byteSize : 0);
        // The second row is left out as a whole when no shader has tables. The loader knows that
        // from having no bytes left after the first.
        for (const ztSHADER* shader : haveTables ? shaders : std::span<ztSHADER* const>())
            part(shader ? shader->constantMemory : nullptr,
                 hasTables(shader) ? shader->constantMemorySize : 0);
    }

    uint8_t* buffer_;
    // Both the count so far and the place in the buffer where the next byte goes.
    uint64_t size_ = 0;
};

// The function that saves shaders of this type, for the text of a refusal. Null for a type that
// none of the three saves.
const char* saverOf(uint32_t type) {
    switch (type) {
        case ztSHADER_TYPE_VERTEX:
        case ztSHADER_TYPE_FRAGMENT:
            return "ztSaveGraphicsProgram";
        case ztSHADER_TYPE_COMPUTE:
            return "ztSaveComputeProgram";
        case ztSHADER_TYPE_CL:
            return "ztSaveCLSingleKernel";
        default:
            return nullptr;
    }
}

// What is saved here loads only into a shader of the type that its compilerType names.
ztSTATUS checkTypes(Kind kind, std::span<ztSHADER* const> shaders) {
    for (uint32_t slot = 0; slot < shaders.size(); ++slot) {
        const ztSHADER* shader = shaders[slot];
        if (!shader) continue;
        // Comes before any other look at the shader, and checkState() relies on it when it reads
        // the ids.
        TZC_TRY(checkNotDestroyed(shader));
        const uint32_t type = shader->compilerType >> 16;
        // In a graphics program the place counts as well: a vertex shader fits only place 0, and a
        // fragment shader only its own. The other two kinds have a single place and need only the
        // type.
        const bool fits = kind == Kind::Kernel             ? type == ztSHADER_TYPE_CL
                          : kind == Kind::Compute          ? type == ztSHADER_TYPE_COMPUTE
                          : slot == ztHINTS_STAGE_FRAGMENT ? type == ztSHADER_TYPE_FRAGMENT
                                                           : !slot && type == ztSHADER_TYPE_VERTEX;
        if (fits) {
            if (!(shader->flags & ztSHADER_FLAG_LINKED))
                return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                                  "the %s shader was not linked, and has no part in the state",
                                  sl::stageName(shader));
            // checkLanguage() accepts only a language other than the graphics ones for a kernel,
            // so this one would be written and then refused on loading.
            if (kind == Kind::Kernel && sl::languageOf(shader) != ztLANGUAGE_CL)
                return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                                  "the kernel could not be loaded again: it is not in "
                                  "ztLANGUAGE_CL, as ztSHADER_SetCompilerVersion should say");
            continue;
        }
        // These have no binary. It is no mistake to ask: a driver may try whatever it has linked.
        if (type == ztSHADER_TYPE_TCS || type == ztSHADER_TYPE_TES ||
            type == ztSHADER_TYPE_GEOMETRY)
            return ztSTATUS_INVALID_ARGUMENT;
        const char* saver = saverOf(type);
        if (!saver)
            return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                              "the %s shader cannot be saved: no loader takes the type %u of its "
                              "compilerType",
                              sl::stageName(shader), type);
        const bool isGraphics = type == ztSHADER_TYPE_VERTEX || type == ztSHADER_TYPE_FRAGMENT;
        // The type belongs to this saver, so only the place can be wrong. What gets past this
        // belongs to one of the other savers, which the next refusal names.
        if (kind == Kind::Graphics && isGraphics)
            return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                              "the %s shader stands in place %u of the list: the vertex shader has "
                              "place 0, and the fragment shader %u",
                              sl::stageName(shader), slot, uint32_t{ztHINTS_STAGE_FRAGMENT});
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "it is %s that saves the %s shader", saver,
                          sl::stageName(shader));
    }
    return ztSTATUS_OK;
}

// Bit n of programmedStages stands for place n of the list. If bit 0 is set and place 0 is null,
// the file would hold states for a vertex shader whose image it lacks.
ztSTATUS checkStages(std::span<ztSHADER* const> shaders, const ztHINTS* hints) {
    for (uint32_t slot = 0; slot < shaders.size(); ++slot)
        if (!shaders[slot] && hints && hints->programmedStages >> slot & 1)
            return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                              "the program has a shader for place %u of the list, which is null",
                              slot);
    return ztSTATUS_OK;
}

// Else the file would have the code of other shaders, or none. Only a link notes their ids.
ztSTATUS checkState(std::span<ztSHADER* const> shaders, const ztHINTS* hints) {
    TZC_TRY(checkHintsNotDestroyed(hints));
    if (hints && hints->programmedStages & kHasLostMemory)
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                          "the program has lost its video memory, which ztHINTS_Destroy frees");
    // When both ids are 0 no link has noted them, and there is nothing to compare.
    if (!hints || !(hints->vertexShaderId | hints->fragmentShaderId)) return ztSTATUS_OK;
    for (const ztSHADER* shader : shaders)
        if (shader && shader->id != hints->vertexShaderId && shader->id != hints->fragmentShaderId)
            return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                              "the state is that of another program: the %s shader has no part in "
                              "it",
                              sl::stageName(shader));
    return ztSTATUS_OK;
}

ztSTATUS save(Kind kind, std::span<ztSHADER* const> shaders, const ztPROGRAM_STATE* state,
              void** buffer, uint32_t* size) {
    // A list of nulls counts as having no shader, and so does the empty one that
    // ztSaveGraphicsProgram() passes for a null list.
    const bool hasShader =
        std::ranges::any_of(shaders, [](const ztSHADER* shader) { return shader; });
    if (!state || !state->stateBuffer || !hasShader) {
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                          "a program is saved with its shaders and its state, which a link fills");
    }
    TZC_TRY(checkTypes(kind, shaders));
    TZC_TRY(checkState(shaders, state->hints));
    // Only here is the place in the list also the number of the stage. The one place of a compute
    // program or a kernel is 0, whatever its stage.
    if (kind == Kind::Graphics) TZC_TRY(checkStages(shaders, state->hints));
    // Only a caller with a buffer of its own may leave out `size`. If the buffer is to be
    // allocated here, or only the size is asked for, it is the one way to learn the length.
    if (!size && (!buffer || !*buffer))
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                          "without `size` nobody knows how long the saved program is");
    Writer counter(nullptr);
    TZC_TRY(counter.program(kind, shaders, *state));
    // Has to be read before the next line overwrites it. With *size at 100 and a program of 300
    // bytes, room is 100, *size becomes 300, and the refusal leaves the caller with the size to
    // try again with.
    const uint32_t room = size ? *size : counter.size();  // else the caller knows that it fits
    if (size) *size = counter.size();
    if (buffer && *buffer && room < counter.size())
        return TZC_REFUSE(ztSTATUS_BUFFER_TOO_SMALL, "the saved program has %u bytes, and %u fit",
                          static_cast<uint32_t>(counter.size()), room);
    // Null for `buffer` itself asks only for the size. A null *buffer asks for an allocation,
    // which belongs to the caller on success.
    if (!buffer) return ztSTATUS_OK;
    const bool isOwn = !*buffer;
    if (isOwn) TZC_TRY(ztoOS_Allocate(nullptr, counter.size(), buffer));
    const ztSTATUS status = Writer(*buffer).program(kind, shaders, *state);
    // A buffer of the caller's own is left to it, though it may be partly written. The size goes
    // to 0 in both cases, so that it does not vouch for the content.
    if (failed(status) && isOwn) sl::release(*buffer);
    if (failed(status) && size) *size = 0;
    return status;
}

// These two take from the front of `rest`, and leave it alone when it is too short.
bool takeWord(Bytes& rest, uint32_t& value) {
    if (rest.size() < kWord) return false;
    // Copied and not read through a pointer, because only images are filled up to whole words.
    // Behind another part a word may begin at any byte.
    std::memcpy(&value, rest.data(), kWord);
    rest = rest.subspan(kWord);
    return true;
}

// Works on a copy of `rest`, so a count that is too large leaves the caller's view as it was. With
// `isFilled` the filling is skipped but does not become a part of `part`.
bool takePart(Bytes& rest, Bytes& part, bool isFilled = false) {
    Bytes after = rest;
    uint32_t count;
    if (!takeWord(after, count)) return false;
    // Added in 64 bits, since the count comes from the file: 0xffffffff with its one byte of
    // filling gives 0x100000000, where 32 bits would give 0 and pass the check below.
    const uint64_t length = uint64_t{count} + (isFilled ? fillBehind(count) : 0);
    if (length > after.size()) return false;
    part = after.first(count);
    rest = after.subspan(length);
    return true;
}

// Compute programs are in these languages too. Only ztLANGUAGE_CL, that of a kernel, stands apart.
bool isOfGraphics(uint32_t language) {
    return language == ztLANGUAGE_ES || language == ztLANGUAGE_GL || language == ztLANGUAGE_DX;
}

// The texts that begin with the name of a function are established outside this source, and so are
// their misspelt words. All other failures have a reason of TZC_REFUSE.
ztSTATUS _ztLoadProgramHeader(Bytes binary, uint32_t* language) {
    Header header;
    // Everything below needs a whole header: the copy, the subtraction for payloadSize, and the
    // step over the header in load().
    if (binary.size() < sizeof header) {
        ztoOS_Print("_ztLoadProgramHeader: Invalid program binary file format");
        return ztSTATUS_INVALID_DATA;
    }
    std::memcpy(&header, binary.data(), sizeof header);
    *language = header.language & 0xffff;
    const uint32_t payloadSize = binary.size() - sizeof header;
    if (header.signature != kSignature) {
        ztoOS_Print("_ztLoadProgramHeader: Signature does not match with 'PRGM'");
    } else if (header.version != ztBINARY_VERSION) {
        // Has a status of its own, so that a caller can tell a binary of another version from a
        // damaged one.
        sl::printVersionMismatch(header.version);
        return ztSTATUS_VERSION_MISMATCH;
    } else if (!isOfGraphics(*language) && *language != ztLANGUAGE_CL) {
        // The language is a pair of characters, the first in the low byte. It was cut to 16 bits,
        // so the shift leaves just the second.
        ztoOS_Print("_ztLoadProgramHeader: unrecognizable laguage type \"%c%c\"", *language & 0xff,
                    *language >> 8);
    } else if (header.payloadSize != payloadSize) {
        ztoOS_Print(
            "_ztLoadProgramHeader: program binary size %u does not match actual file size %u",
            payloadSize, header.payloadSize);
    } else {
        return ztSTATUS_OK;
    }
    return ztSTATUS_INVALID_DATA;
}

ztSTATUS refuseDamaged(const char* part) {
    return TZC_REFUSE(ztSTATUS_INVALID_DATA, "the saved program is damaged in its %s", part);
}

ztSTATUS checkLanguage(Kind kind, uint32_t language) {
    // Two truths are compared: a graphics language goes with every kind but the kernel. A kernel
    // in ztLANGUAGE_ES gives true against false and is refused.
    if (isOfGraphics(language) == (kind != Kind::Kernel)) return ztSTATUS_OK;
    if (kind == Kind::Graphics)
        ztoOS_Print("ztLoadGraphicsProgram: expect language type 'ES' instead of %c%c",
                    language & 0xff, language >> 8);
    if (kind == Kind::Kernel)
        ztoOS_Print("ztLoadCLSingleKernel: expect language type 'CL' instead of %c%c",
                    language & 0xff, language >> 8);
    // The header has let only graphics languages and ztLANGUAGE_CL through, so a compute program
    // that gets here is in the latter. The other two kinds have printed their reason above.
    return kind == Kind::Compute
               ? TZC_REFUSE(ztSTATUS_INVALID_DATA, "the saved program is a kernel")
               : ztSTATUS_INVALID_DATA;
}

// An image does not hold the registers of the attributes, so they are given out as the link did: in
// a row, to those that are enabled. In the oldest language several may have one location. The
// legacy generator marks those that own registers, here with a *, and the next has those of the
// last owner. The new linker marks none: all have the same, as many as the largest takes.
//
//     location             0        0           0        1
//     type                 vec4     mat2        vec4     vec4
//     legacy generator     r0 *     r1, r2 *    r1       r3 *
//     new linker           r0       r0, r1      r0       r2
void placeAttributes(ztSHADER* vertex) {
    // The first register that is still free. It grows only when an attribute gets registers of its
    // own.
    uint32_t next = 0;
    // Attributes that are not enabled get no register and do not count for others at their
    // location. The ids from the chip are placed at the end.
    const auto hasPlace = [](const ztATTRIBUTE* attribute) {
        return attribute->flags & ztATTRIBUTE_FLAG_ENABLED && !sl::isIdFromChip(attribute);
    };
    for (ztATTRIBUTE* attribute : attributesOf(vertex)) {
        if (!hasPlace(attribute)) continue;
        const ztATTRIBUTE* shared = nullptr;
        uint32_t count = sl::registerCountOf(attribute);
        // An attribute that owns registers, or has no location, takes the next free ones. The
        // others look for one at their location that has been placed already.
        if (attribute->location != -1 && !(attribute->flags & ztATTRIBUTE_FLAG_OWNS_REGISTERS)) {
            for (const ztATTRIBUTE* other : attributesOf(vertex)) {
                if (other->location != attribute->location || !hasPlace(other)) continue;
                // Not left at the first match, because the last one placed is wanted. In the table
                // the second vec4 thus gets r1 from the mat2, not r0.
                if (other->inputIndex != -1) shared = other;
                // Counts also those at the location that come later. For the new linker the first
                // vec4 at location 0 thus reserves the two registers of the mat2, and location 1
                // begins at r2.
                count = std::max(count, sl::registerCountOf(other));
            }
        }
        attribute->inputIndex = shared ? shared->inputIndex : next;
        if (!shared) next += count;
    }
    // The ids of the chip come in one behind all others, or in special ones. Some chips keep the
    // first for an attribute, even if there is none.
    if (!next) next = !chipHas(TZC_HW_VS_COUNT_IDS);
    // `next` does not move between the two calls, so both ids share one register: behind
    // attributes in r0 to r2 both get 3. A chip without TZC_HW_VERTEX_ID_INPUTS has a special
    // register for each.
    const auto placeId = [&](int32_t id, uint32_t special) {
        for (ztATTRIBUTE* attribute : attributesOf(vertex))
            if (sl::isIdFromChip(attribute) && sl::isBuiltin(attribute, id))
                attribute->inputIndex = chipHas(TZC_HW_VERTEX_ID_INPUTS) ? next : special;
    };
    placeId(ztBUILTIN_VERTEX_ID, NUR_HWREG_VERTEX_ID);
    placeId(ztBUILTIN_INSTANCE_ID, NUR_HWREG_INSTANCE_ID);
}

ztSTATUS loadImages(Kind kind, Bytes& rest, std::span<ztSHADER* const> shaders) {
    // A kernel has no stage word, so it starts with the mask of its one place.
    uint32_t mask = 1;
    if (kind != Kind::Kernel && !takeWord(rest, mask)) return refuseDamaged("stages");
    if (kind != Kind::Kernel && (mask == kComputeMask) != (kind == Kind::Compute))
        return TZC_REFUSE(ztSTATUS_INVALID_DATA, "the saved program is %s compute program",
                          kind == Kind::Compute ? "no" : "a");
    if (kind == Kind::Compute) mask = 1;  // its word names the stage among all; here it is alone
    // A bit beyond the list would have an image that no place takes, and the parts behind it would
    // be read wrongly. With one place, a mask of 2 leaves 1 and is refused.
    if (mask >> shaders.size()) return refuseDamaged("stages");
    for (uint32_t slot = 0; slot < shaders.size(); ++slot) {
        // A shader that the caller gives for a place without an image is passed over and stays as
        // it was.
        if (!(mask >> slot & 1)) continue;
        if (!shaders[slot])
            return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                              "the program has a shader for place %u, where none was given", slot);
        Bytes image;
        if (!takePart(rest, image, /*isFilled=*/true)) {
            if (kind == Kind::Kernel)
                ztoOS_Print("ztLoadCLSingleKernel: Invalid kernel shader size %zu", rest.size());
            return refuseDamaged("shaders");
        }
        const auto load = kind == Kind::Kernel ? ztSHADER_LoadEx : ztSHADER_Load;
        // What the loader calls an older version may be one of another language.
        const bool hasOwnVersion = kind != Kind::Graphics && shaders[slot]->compilerVersion;
        const ztSTATUS status = load(shaders[slot], image.data(), image.size());
        if (status == ztSTATUS_INVALID_DATA || status == ztSTATUS_VERSION_MISMATCH)
            return TZC_REFUSE(status, "the saved program has no fitting %s shader%s",
                              sl::stageName(shaders[slot]),
                              hasOwnVersion ? ": the one to load it into needs no "
                                              "ztSHADER_SetCompilerVersion"
                                            : "");
        // Other failures, which are not about the content of the image, go to the caller
        // unchanged.
        TZC_TRY(status);
        // Has to follow the load, which brings the attributes that are to be placed.
        if (shaders[slot]->type == ztSHADER_TYPE_VERTEX) placeAttributes(shaders[slot]);
    }
    return ztSTATUS_OK;
}

// Views into the caller's buffer, not copies. load() copies what the state keeps.
struct StateParts {
    Bytes states, hints, delta, offsets, memory;
};

ztSTATUS takeStateParts(Kind kind, Bytes& rest, StateParts& parts) {
    const auto take = [&](Bytes& part, const char* name, auto hasRightSize) {
        // Noted before the take, which moves `rest` even when the part then turns out to have the
        // wrong size. The message gives the bytes that were left at the start of the part.
        const size_t left = rest.size();
        if (takePart(rest, part) && hasRightSize(part.size())) return true;
        const char* loader = kind == Kind::Graphics   ? "ztLoadGraphicsProgram"
                             : &part == &parts.states ? "ztLoadProgram"
                                                      : "ztLoadCLSingleKernel";
        if (kind != Kind::Compute) ztoOS_Print("%s: Invalid %s %zu", loader, name, left);
        return false;
    };
    const auto isWords = [](size_t size) { return size % kWord == 0; };
    // More would load the pointers of the record from the binary.
    const auto isHints = [](size_t size) { return !size || size == ztHINTS_SAVED_SIZE; };
    const auto isOffsets = [](size_t size) { return size == sizeof(TZC_HW_PATCH_OFFSETS); };
    // The && fixes the order of reading and stops at the first bad part. A compute program has no
    // delta and no offsets in its file, so those stay empty. The size of the video memory is not
    // judged here, but part by part in loadVideoMemory().
    const bool isWhole =
        take(parts.states, "program states size", isWords) &&
        take(parts.hints, "hints size", isHints) &&
        (kind == Kind::Compute || (take(parts.delta, "state delta", isWords) &&
                                   take(parts.offsets, "patch offsets", isOffsets))) &&
        take(parts.memory, "video nodes", [](size_t) { return true; });
    return isWhole ? ztSTATUS_OK : refuseDamaged("states");
}

// `size` is that of the record; nothing is allocated for an empty part.
template <class T>
ztSTATUS copyPart(Bytes part, size_t size, T** out) {
    // Leaves *out alone for an empty part, so in a cleared state it stays null. Otherwise the part
    // must not be longer than `size`; it may be shorter, as the saved front of the hints is.
    if (part.empty()) return ztSTATUS_OK;
    TZC_TRY(sl::allocateBytes(size, out));
    std::memcpy(*out, part.data(), part.size());
    return ztSTATUS_OK;
}

ztSTATUS loadConstants(Bytes rest, std::span<ztSHADER* const> shaders) {
    // With nothing left the program has no constants, and both loops run over an empty list.
    for (ztSHADER* shader : rest.empty() ? std::span<ztSHADER* const>() : shaders) {
        Bytes data;
        if (!takePart(rest, data)) return refuseDamaged("constants");
        if (data.empty()) continue;
        ztUNIFORM_BLOCK* block = constantBlockOf(shader);
        // Data for a place without a shader, or for a shader without such a block, can be put
        // nowhere.
        if (!block) return refuseDamaged("constants");
        sl::release(shader->constantUboData);
        TZC_TRY(copyPart(data, data.size(), &shader->constantUboData));
        block->byteSize = data.size();  // of which an image has 16 bits
    }
    // Looks at `rest` anew: the tables are there only if the first row has left bytes. Each place
    // has a part again, and only an empty one may belong to a null shader.
    for (ztSHADER* shader : rest.empty() ? std::span<ztSHADER* const>() : shaders) {
        Bytes tables;
        if (!takePart(rest, tables) || (!shader && !tables.empty()))
            return refuseDamaged("constants");
        if (!tables.empty())
            TZC_TRY(ztSHADER_SetConstantMemorySize(shader, tables.size(), tables.data()));
    }
    return rest.empty() ? ztSTATUS_OK : refuseDamaged("constants");
}

// Robust access has the first and the last valid byte of the memory in the next two or three
// states, and these move with it. `stride` leads from the value of one command to the next.
void setAddress(std::span<uint32_t> words, uint32_t at, uint32_t stride, uint32_t address,
                uint32_t size) {
    // The old address is kept, since the bounds below are recognised by it and moved by the
    // difference.
    const uint32_t old = std::exchange(words[at], address);
    if (at < stride / 2) return;               // no place that a link gives
    const uint32_t command = at - stride / 2;  // whose low bits are the number of the state
    // With a stride of 2 and the address at 5, its command is at 4, and the bounds are at 7 and 9
    // with commands at 6 and 8. If 256 bytes move from 0x1000 to 0x5000, a bound of 0x1000 becomes
    // 0x5000, and 0x10ff becomes 0x50ff.
    for (uint32_t i = 1; i < NUR_CHANNEL_COUNT && at + i * stride < words.size(); ++i) {
        uint32_t& bound = words[at + i * stride];
        // The first bound must equal the old address, and the others must lie in the memory. A
        // value below the old address wraps to a large one and fails the comparison too.
        const bool isBound = i == 1 ? bound == old : bound - old < size;  // and no other constant
        // The commands must name consecutive states. The loop ends at the first that does not fit,
        // so the states of other constants behind it keep their values.
        if (words[command + i * stride] != words[command] + i || !isBound) break;
        bound += address - old;
    }
}

// Goes over the memories twice. The first loop checks all sizes and all places for addresses, and
// the second allocates and patches, so a damaged binary is refused before any video memory is
// taken.
ztSTATUS loadVideoMemory(Bytes block, ztPROGRAM_STATE& state) {
    const auto memories = videoMemoriesOf(state.hints);
    const TZC_HW_PATCH_OFFSETS& offsets = state.patchOffsets;
    // Kept by the patch number of each memory, which also finds its two offsets.
    Bytes contents[TZC_HW_PATCH_COUNT];
    for (const VideoMemory& memory : memories) {
        if (!takePart(block, contents[memory.patch])) return refuseDamaged("video memory");
        if (contents[memory.patch].empty()) continue;
        // An offset of 0 means that there is no place. The states must have one, while in the
        // delta 0 is allowed and the second loop passes it over.
        const uint32_t inStates = offsets.stateBufferOffsets[memory.patch];
        const uint32_t inDelta = offsets.stateDeltaOffsets[memory.patch];
        // Else the states keep the address that the memory had in another process.
        if (!inStates || inStates >= state.stateBufferSize / kWord ||
            (state.stateDelta && inDelta >= state.stateDeltaSize / kWord))
            return TZC_REFUSE(
                ztSTATUS_INVALID_DATA,
                "patchOffsets has no place in the states for the address of the %s%s",
                memory.freeTag,
                state.stateDelta ? "" : ": a compute program needs those of its link");
    }
    if (!block.empty()) return refuseDamaged("video memory");
    for (const VideoMemory& memory : memories) {
        const Bytes content = contents[memory.patch];
        if (content.empty()) continue;
        uint32_t address = 0;
        // The node goes into the hints, through memory.node. If a later allocation fails, the
        // earlier nodes stay there, and the state with the caller.
        TZC_TRY(ztoSHADER_AllocateVidMem(nullptr, memory.type, memory.loadTag, content.size(),
                                         kMemoryAlignment, memory.node, nullptr, &address,
                                         content.data(), /*zeroFill=*/false));
        // The strides differ because the values of neighbouring commands are 2 words apart in the
        // state buffer and 4 in the delta.
        setAddress({state.stateBuffer, state.stateBufferSize / kWord},
                   offsets.stateBufferOffsets[memory.patch], 2, address, content.size());
        if (const uint32_t at = offsets.stateDeltaOffsets[memory.patch]; at && state.stateDelta)
            setAddress({state.stateDelta, state.stateDeltaSize / kWord}, at, 4, address,
                       content.size());
    }
    return ztSTATUS_OK;
}

ztSTATUS dumpToFile(Bytes binary) {
    char directory[TZC_TEMPORARY_DIR_SIZE], path[TZC_TEMPORARY_DIR_SIZE];
    uint64_t time;
    uint32_t length = 0;
    TZC_TRY(tzcGetTemporaryDir(directory));
    TZC_TRY(ztoOS_GetTime(&time));
    TZC_TRY(ztoOS_PrintStrSafe(path, sizeof path, &length, "%s/kex_program_%lld.ztPGM", directory,
                               static_cast<long long>(time)));
    // A file that cannot be made or written does not stop the load; only a failure to get the
    // directory, the time or the path does.
    if (makeOwnFile(path) &&
        !failed(ztSHADER_WriteBufferToFile(binary.data(), binary.size(), path)))
        ztoOS_Print("ztLoadGraphicsProgram: save the program binary to the file %s\n", path);
    return ztSTATUS_OK;
}

// The program now belongs to these shaders, which have other ids.
void takeOver(ztHINTS& hints, std::span<ztSHADER* const> shaders) {
    forgetDestroyed(&hints);
    // A compute program has one shader, which is then both the first and the last.
    const ztSHADER* vertex = shaders.front();
    const ztSHADER* fragment = shaders.back();  // or the only one, of a compute program
    // An id of 0 stays 0, as none was noted. The others must become those of the new shaders, or
    // checkState() would refuse to save the loaded program again.
    if (hints.vertexShaderId && vertex) hints.vertexShaderId = vertex->id;
    if (hints.fragmentShaderId && fragment) hints.fragmentShaderId = fragment->id;
    if (fragment) shaders.back()->dual16Mode = hints.dual16Hint;  // which an image leaves out
}

ztSTATUS load(Kind kind, const void* buffer, uint32_t size, std::span<ztSHADER* const> shaders,
              ztPROGRAM_STATE* state) {
    if (!buffer || !shaders.data())
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                          "a program is loaded from its bytes into its shaders");
    // Has to look at the state before it is reset below.
    if (state) warnOfHeldProgram(*state);
    // A saved compute program has no offsets, and needs those that the caller has kept.
    if (state) *state = {.patchOffsets = state->patchOffsets};
    Bytes rest(static_cast<const uint8_t*>(buffer), size);
    // Comes before all checks, so a binary that is then refused is written out as well.
    if (kind == Kind::Graphics && ztGetOptimizerOption()[ztOPTION_DUMP_BINARY_TO_FILE])
        TZC_TRY(dumpToFile(rest));
    uint32_t language;
    TZC_TRY(_ztLoadProgramHeader(rest, &language));
    TZC_TRY(checkLanguage(kind, language));
    rest = rest.subspan(sizeof(Header));
    TZC_TRY(loadImages(kind, rest, shaders));
    StateParts parts;
    // Needed even without a state to fill, because the constants of the shaders lie behind these
    // parts.
    TZC_TRY(takeStateParts(kind, rest, parts));
    TZC_TRY(loadConstants(rest, shaders));
    if (!state) return ztSTATUS_OK;

    // Everything is copied, so the caller may free its buffer afterwards. A failure from here on
    // leaves in the state what has been copied so far.
    TZC_TRY(copyPart(parts.states, parts.states.size(), &state->stateBuffer));
    state->stateBufferSize = parts.states.size();
    TZC_TRY(copyPart(parts.delta, parts.delta.size(), &state->stateDelta));
    state->stateDeltaSize = parts.delta.size();
    // Allocates the whole record, though the file has only its front.
    TZC_TRY(copyPart(parts.hints, sizeof(ztHINTS), &state->hints));
    if (state->hints) takeOver(*state->hints, shaders);
    // Empty for a compute program, which so keeps the offsets that the caller passed in.
    std::ranges::copy(parts.offsets, reinterpret_cast<uint8_t*>(&state->patchOffsets));
    // Without hints there are no nodes to load the memory into.
    return state->hints && !parts.memory.empty() ? loadVideoMemory(parts.memory, *state)
                                                 : ztSTATUS_OK;
}

}  // namespace

ztSTATUS ztSaveGraphicsProgram(ztSHADER** shaders, const ztPROGRAM_STATE* state, void** buffer,
                               uint32_t* size) {
    if (!shaders) return save(Kind::Graphics, {}, state, buffer, size);
    return save(Kind::Graphics, {shaders, ztGRAPHICS_STAGE_COUNT}, state, buffer, size);
}

ztSTATUS ztSaveComputeProgram(ztSHADER* shader, const ztPROGRAM_STATE* state, void** buffer,
                              uint32_t* size) {
    return save(Kind::Compute, {&shader, 1}, state, buffer, size);
}

ztSTATUS ztSaveCLSingleKernel(ztSHADER* kernel, const ztPROGRAM_STATE* state, void** buffer,
                              uint32_t* size) {
    return save(Kind::Kernel, {&kernel, 1}, state, buffer, size);
}

ztSTATUS ztLoadGraphicsProgram(const void* buffer, uint32_t size, ztSHADER** shaders,
                               ztPROGRAM_STATE* state) {
    // A null list gives a span without data, which load() refuses.
    return load(Kind::Graphics, buffer, size, {shaders, ztGRAPHICS_STAGE_COUNT}, state);
}

ztSTATUS ztLoadComputeProgram(const void* buffer, uint32_t size, ztSHADER* shader,
                              ztPROGRAM_STATE* state) {
    // The span points to the parameter itself and so has data even for a null shader. loadImages()
    // refuses that one, when it finds an image for the place.
    return load(Kind::Compute, buffer, size, {&shader, 1}, state);
}

ztSTATUS ztLoadCLSingleKernel(const void* buffer, uint32_t size, ztSHADER* shader,
                              ztPROGRAM_STATE* state) {
    return load(Kind::Kernel, buffer, size, {&shader, 1}, state);
}
