// Executable profiles in files. There is neither a version nor a length: tags of four letters keep
// the reader in step.
#include "profile/binary/program.h"
#include "support/refuse.h"

using namespace tzc;

namespace {

constexpr uint32_t kFirstCapacity = 1024;

bool isKnown(uint32_t kind) {
    return kind >= TZC_EP_SHADER && kind <= TZC_EP_PROGRAM;
}

template <class Io>
void describeBody(Io& io, uint32_t kind, void* profile) {
    switch (kind) {
        case TZC_EP_SHADER:
            return describe(io, *static_cast<Sep*>(profile));
        case TZC_EP_KERNEL:
            return describe(io, *static_cast<Kep*>(profile));
        case TZC_EP_PROGRAM:
            return describe(io, *static_cast<Pep*>(profile));
    }
}

bool hasCode(uint32_t kind, const void* profile) {
    switch (kind) {
        case TZC_EP_SHADER:
            return tzcIsValidSEP(static_cast<const Sep*>(profile));
        case TZC_EP_KERNEL:
            return tzcIsValidSEP(&static_cast<const Kep*>(profile)->sep);
        default:
            return std::ranges::any_of(static_cast<const Pep*>(profile)->stages,
                                       [](const Sep& sep) { return tzcIsValidSEP(&sep); });
    }
}

// Whether the record is what the caller says. No version is as small as a client:
//
//     a program            clientKind  stage: version ...  stage: version ...
//     a shader or kernel   stage: version ...
bool isOfKind(uint32_t kind, const void* profile) {
    const bool isProgram = kind == TZC_EP_PROGRAM;
    uint32_t firstWord;
    std::memcpy(&firstWord, profile, sizeof firstWord);
    if (firstWord) return (firstWord <= TZC_PEP_CLIENT_VK) == isProgram;
    // Nothing was compiled into it. Then it is taken for the other kind if an empty stage lies
    // where that has its first one: a program behind its front, the others at their start.
    Sep empty;
    (void)tzcInitializeSEP(&empty);
    constexpr size_t kFront = offsetof(Pep, stages);
    constexpr size_t kInBoth = sizeof empty - kFront;  // behind that, a lone stage's record ends
    const auto* stage = static_cast<const uint8_t*>(profile) + (isProgram ? 0 : kFront);
    return std::memcmp(stage, &empty, kInBoth) != 0;
}

// An empty profile may have been meant to be saved after the link.
void warnOfEmpty(uint32_t kind, const void* profile) {
    if (hasCode(kind, profile)) return;
    TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
             "a profile is saved that has no code: nothing was compiled into it");
}

void initialize(uint32_t kind, void* profile) {
    if (kind == TZC_EP_SHADER) (void)tzcInitializeSEP(static_cast<Sep*>(profile));
    if (kind == TZC_EP_KERNEL) (void)tzcInitializeKEP(static_cast<Kep*>(profile));
    if (kind == TZC_EP_PROGRAM) (void)tzcInitializePEP(static_cast<Pep*>(profile));
}

void finalize(uint32_t kind, void* profile) {
    if (kind == TZC_EP_SHADER) (void)tzcFinalizeSEP(static_cast<Sep*>(profile));
    if (kind == TZC_EP_KERNEL) (void)tzcFinalizeKEP(static_cast<Kep*>(profile));
    if (kind == TZC_EP_PROGRAM) (void)tzcFinalizePEP(static_cast<Pep*>(profile));
}

bool save(uint32_t kind, const void* profile, TZC_IO_BUFFER* stream) {
    ProfileWriter io(stream);
    io.tag("EPSS");
    io.words(kind);
    describeBody(io, kind, const_cast<void*>(profile));
    io.tag("EPEE");
    return io.isGood();
}

}  // namespace

uint32_t tzcSaveEPToBinary(uint32_t kind, const void* profile, uint8_t** buffer, uint32_t size) {
    if (!isKnown(kind)) {
        (void)TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "%u is no TZC_EP_KIND: nothing is saved", kind);
        return 0;
    }
    if (!profile) {
        (void)TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "there is no profile to save");
        return 0;
    }
    if (!isOfKind(kind, profile)) {
        (void)TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                         kind == TZC_EP_PROGRAM
                             ? "the profile is no program's, and is saved with TZC_EP_PROGRAM"
                             : "the profile is a program's, and must be saved with TZC_EP_PROGRAM");
        return 0;
    }
    TZC_IO_BUFFER stream = {.capacity = kFirstCapacity};
    if (!buffer) return save(kind, profile, &stream) ? stream.capacity : 0;

    warnOfEmpty(kind, profile);
    const bool isCallers = *buffer != nullptr;
    if (isCallers) {
        stream = {.capacity = size, .data = *buffer};
    } else if (tzcIO_Initialize(&stream, kFirstCapacity)) {
        return 0;
    }
    const bool isSaved = save(kind, profile, &stream);
    if (!isSaved && !isCallers) (void)tzcIO_Finalize(&stream);
    *buffer = stream.data;
    if (!isSaved) return 0;
    // Callers store the whole buffer: none of the heap's old contents may get into their files.
    if (!isCallers || stream.capacity != size) {
        std::memset(stream.data + stream.position, 0, stream.capacity - stream.position);
    }
    return stream.capacity;
}

uint32_t tzcLoadEPFromBinary(uint32_t kind, const uint8_t* data, uint32_t size, void* profile) {
    if (!profile) {
        (void)TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "there is no profile to load into");
        return 0;
    }
    if (!isKnown(kind)) {
        (void)TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                         "%u is no TZC_EP_KIND: the profile is left as it was, and must not be "
                         "finalised",
                         kind);
        return 0;
    }
    initialize(kind, profile);
    if (!data) {
        (void)TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "there are no bytes to load a profile from");
        return 0;
    }
    TZC_IO_BUFFER stream = {.capacity = size, .data = const_cast<uint8_t*>(data), .fixed = 1};
    ProfileReader io(&stream);
    uint32_t storedKind = 0, lastWord;
    io.tag("EPSS");
    io.words(storedKind);
    // Nothing is stored of a kind that nobody knows, and it is loaded as an empty profile.
    io.check(storedKind == kind || !isKnown(storedKind));
    if (io.isGood()) describeBody(io, storedKind, profile);
    io.words(lastWord);  // where the closing tag is; any word will do
    if (io.isGood()) return io.position();
    // What came before the damage would pass for a profile.
    finalize(kind, profile);
    // The caller may have named the wrong kind, and will finalise the record as the program that is
    // stored here. Zeros can be finalised as either.
    if (storedKind == TZC_EP_PROGRAM && kind != storedKind)
        std::memset(profile, 0, kind == TZC_EP_KERNEL ? sizeof(Kep) : sizeof(Sep));
    if (!io.lacksMemory())
        (void)TZC_REFUSE(ztSTATUS_INVALID_DATA,
                         "the stored profile is cut off, damaged or of another kind: no more than "
                         "%u of %u bytes can be read",
                         io.position(), size);
    return io.position();
}
