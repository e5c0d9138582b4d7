// Transform feedback: from the names that the application gives to the outputs that are captured.
#include <charconv>

#include "config/chip.h"
#include "legacy/shader/members/records.h"
#include "legacy/shader/refusal.h"
#include "legacy/shader/shader.h"
#include "support/destroyed.h"

using namespace tzc;
using sl::give;
using std::string_view;

namespace {

constexpr string_view kNextBuffer = "gl_NextBuffer";
constexpr string_view kSkipComponents = "gl_SkipComponents";
constexpr uint32_t kComponentBytes = 4;

// What an output takes in the driver's buffer.
uint32_t captureSize(uint32_t type) {
    const ztSHADER_TYPE_INFO& info = sl::typeInfo(type);
    // Kernels have no outputs.
    const bool isOpenClType = type >= ztTYPE_HALF && type < ztTYPE_DOUBLE;
    // Both tests go by the order of the type constants, so a type that is inserted into one of the
    // ranges has no size here. A result of 0 means that the output adds nothing to a stride.
    if (isOpenClType || type >= ztTYPE_DOUBLE_X8) return 0;
    switch (info.category) {
        case ztCATEGORY_FLOAT:
        case ztCATEGORY_INT:
        case ztCATEGORY_UINT:
        case ztCATEGORY_BOOL:
        case ztCATEGORY_LONG:
        case ztCATEGORY_ULONG:
            // A component counts 4 bytes, a boolean one too. Three components in one row give 4 *
            // 3 * 1 = 12, and four components in four rows give 64. The length of an array is left
            // to the callers.
            return kComponentBytes * info.components * info.rows;
        default:
            return 0;
    }
}

// A start past the end gives an empty text, where remove_prefix() alone would be undefined.
// captures() relies on it when the application's name is longer than that of the output.
string_view from(string_view text, size_t start) {
    text.remove_prefix(std::min(start, text.size()));
    return text;
}

string_view before(string_view text, char end) {
    return {text.data(), std::min(text.find(end), text.size())};
}

// The number of a text that is "[n]" and no more, or -1.
int32_t elementIn(string_view bracket) {
    if (!bracket.starts_with('[') || !bracket.ends_with(']')) return -1;
    int32_t element;
    // The parse has to stop right at the closing bracket, so "[2x]" and "[]" fail, as does a
    // number too big for int32_t. from_chars() takes a minus sign, hence the test for negative
    // values.
    const auto [end, error] = std::from_chars(bracket.data() + 1, &bracket.back(), element);
    return error == std::errc{} && end == &bracket.back() && element >= 0 ? element : -1;
}

// An element of -1 marks a capture without an index: setName() then prints none, and captureSame()
// can tell the whole array from its first element.
void captureWhole(ztFEEDBACK_VARYING& varying, ztOUTPUT* output) {
    varying.output = output;
    varying.elementCount = output->arrayLength;
    varying.isWholeOutput = true;
    varying.isArray = (output->flags & ztOUTPUT_FLAG_ARRAY) != 0;
    varying.element = -1;
}

void captureElement(ztFEEDBACK_VARYING& varying, ztOUTPUT* output, int32_t element) {
    varying.output = output;
    varying.elementCount = 1;
    varying.element = element;
}

// Whether the application's name means the output, which the varying then takes. `own` is what the
// output is called:
//
//     name    own           captured
//     v       v or v[0]     all of it
//     v       v.x           all of it: the first member stands for its structure
//     v[2]    v             the element, if it is that of this record
bool captures(ztFEEDBACK_VARYING& varying, ztOUTPUT* output, string_view name, string_view own) {
    // A shorter name has to end where the output's name has a dot or a bracket: "col" does not
    // capture "color", since an 'o' follows. For the name "v[2]" and the own name "v" the rest is
    // empty, but starts_with() fails, and the element is tried below.
    const string_view rest = from(own, name.size());
    if (own.starts_with(name) && (rest.empty() || rest[0] == '.' || rest[0] == '[')) {
        captureWhole(varying, output);
        return true;
    }
    if (!(output->flags & ztOUTPUT_FLAG_ARRAY) || !name.starts_with(own)) return false;
    const int32_t element = elementIn(from(name, own.size()));
    if (element == -1 || output->arrayIndex != static_cast<uint32_t>(element)) return false;
    captureElement(varying, output, element);
    return true;
}

// The application names a member by its block, and the shader by the instance.
bool capturesMember(const ztSHADER* shader, ztFEEDBACK_VARYING& varying, ztOUTPUT* output,
                    string_view name) {
    // A name without a dot comes back whole from before() and so means no member. For a block
    // Light with the instance lamp, the application's "Light.color" is cut to "color", and so is
    // the shader's "lamp.color", before captures() compares them.
    const ztIO_BLOCK* block = ioBlocksOf(shader).at(output->ioBlockIndex);
    const string_view blockName = before(name, '.');
    if (!(output->flags & ztOUTPUT_FLAG_BLOCK_MEMBER) || !block || blockName == name ||
        sl::blockNameOf(block) != blockName)
        return false;
    string_view own = sl::nameOf(output);
    if (own.find('.') != own.npos) own = from(own, own.find('.') + 1);
    return captures(varying, output, from(name, blockName.size() + 1), own);
}

// Whether the two have an output in common, or an element of one.
bool overlap(const ztFEEDBACK_VARYING& a, const ztFEEDBACK_VARYING& b) {
    if (!a.output || !b.output) return false;
    // The index less the arrayIndex is the place of the array's first element: outputs 5 and 7
    // with the arrayIndex 0 and 2 both give 5, so they are of one array. "v" and "v[2]" then
    // overlap, while "v[1]" and "v[2]" do not, as neither is the whole.
    const bool isOneArray =
        a.output->index - a.output->arrayIndex == b.output->index - b.output->arrayIndex;
    return a.output == b.output || (isOneArray && (a.isWholeOutput || b.isWholeOutput));
}

// An application may skip components as often as it likes, and each time that is another output.
bool isCapturedBefore(const ztSHADER* shader, const ztFEEDBACK_VARYING& varying) {
    return std::ranges::any_of(feedbackVaryingsOf(shader), [&](const ztFEEDBACK_VARYING& other) {
        return &other != &varying && overlap(other, varying);
    });
}

// One resolver serves one call of addVaryings(), because the numbers of its gaps have to start
// anew with each list of names. resolve() finds the output, refuses a missing or repeated one, and
// names the varying last, since the name depends on what was found.
class Resolver {
  public:
    explicit Resolver(ztSHADER* shader) : shader_(shader) {}

    ztSTATUS resolve(ztFEEDBACK_VARYING& varying, string_view name) {
        const string_view plain = before(name, '[');
        // The gap is tried first because its name starts with "gl_" too. Ids of built-ins are
        // negative, so a found one counts as true here. The index is cut off for the search and
        // handed on apart: "gl_ClipDistance[1]" is searched as "gl_ClipDistance" with the bracket
        // "[1]".
        if (const uint32_t components = skippedBy(name))
            TZC_TRY(addSkip(varying, components));
        else if (const int32_t id = sl::builtinId(plain))
            findBuiltin(varying, id, from(name, plain.size()));
        else
            findNamed(varying, name);  // also gl_TexCoord, which has no id
        if (!varying.output)
            return TZC_REFUSE(ztSTATUS_UNBOUND_REFERENCE,
                              "the %s shader has no output '%s' to capture", sl::stageName(shader_),
                              name.data());
        if (isCapturedBefore(shader_, varying))
            return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "the %s shader captures '%s' twice",
                              sl::stageName(shader_), name.data());
        return setName(varying, name);
    }

  private:
    uint32_t skippedBy(string_view name) const {
        // "gl_SkipComponents3" is one character longer than the constant and gives 3. With 0 or 5
        // as the digit, or for another client API, the result is 0, and the name is looked up like
        // that of an output.
        const bool isSkip = shader_->clientApiVersion == ztCLIENT_GL &&
                            name.starts_with(kSkipComponents) &&
                            name.size() == kSkipComponents.size() + 1;
        return isSkip && name.back() >= '1' && name.back() <= '4' ? name.back() - '0' : 0;
    }

    // The gap is an output that nobody writes. It stays when the varyings are replaced, and the
    // next ones take it again.
    ztSTATUS addSkip(ztFEEDBACK_VARYING& varying, uint32_t components) {
        char name[40];
        uint32_t length = 0;
        // The number counts the gaps of one width, so two gaps of 2 components are
        // "#SkipComponents2_1" and "#SkipComponents2_2". The same list of names makes the same
        // texts on the next call and finds its outputs again, so captureSame() sees no change.
        TZC_TRY(ztoOS_PrintStrSafe(name, sizeof name, &length, "#SkipComponents%u_%d", components,
                                   ++skipCounts_[components - 1]));
        ztOUTPUT* gap = sl::findByName(outputsOf(shader_), name, length);
        if (!gap) {
            const uint32_t type = ztTYPE_GetTypeFromFormat(ztSL_FLOAT, components, /*rows=*/1);
            const uint32_t temp = ztSHADER_NewTempRegs(shader_, 1, type);
            TZC_TRY(
                ztSHADER_AddOutput(shader_, name, type, /*arrayLength=*/1, temp, ztPRECISION_HIGH));
            gap = shader_->outputs[shader_->outputCount - 1];
        }
        captureWhole(varying, gap);
        return ztSTATUS_OK;
    }

    // Without a bracket the whole output.
    void findBuiltin(ztFEEDBACK_VARYING& varying, int32_t id, string_view bracket) const {
        const int32_t element = elementIn(bracket);
        if (element == -1 && !bracket.empty()) return;
        ztOUTPUT* found = outputsOf(shader_).find([&](const ztOUTPUT* output) {
            return sl::isBuiltin(output, id) &&
                   (element == -1 || output->arrayIndex == static_cast<uint32_t>(element));
        });
        if (!found) return;
        if (bracket.empty())
            captureWhole(varying, found);
        else
            captureElement(varying, found, element);
        varying.isIndexed = !bracket.empty();
    }

    void findNamed(ztFEEDBACK_VARYING& varying, string_view name) const {
        for (ztOUTPUT* output : outputsOf(shader_)) {
            if (output->nameLength > 0 && (captures(varying, output, name, sl::nameOf(output)) ||
                                           capturesMember(shader_, varying, output, name)))
                return;
        }
    }

    static ztSTATUS setName(ztFEEDBACK_VARYING& varying, string_view given) {
        const ztOUTPUT* output = varying.output;
        // A built-in keeps the application's text. Another output gives its own name, so a request
        // for "v" may read back as "v[0]" or "v.x".
        if (sl::isBuiltin(output)) return sl::duplicateText(given, &varying.name);
        if (varying.element == -1) return sl::duplicateText(sl::nameOf(output), &varying.name);
        // The literal is the longest text that "[%d]" can print, and its sizeof counts the
        // terminator too, so the buffer has room for the name with any index.
        const size_t size = output->nameLength + sizeof "[-2147483648]";
        TZC_TRY(sl::allocate(size, &varying.name));
        uint32_t length = 0;
        return ztoOS_PrintStrSafe(varying.name, size, &length, "%s[%d]", output->name,
                                  output->arrayIndex);
    }

    ztSHADER* shader_;
    int32_t skipCounts_[4] = {};
};

ztSTATUS addVaryings(ztSHADER* shader, std::span<const char* const> names) {
    // The markers get no record, so the array has the exact size and `last` stays valid through
    // the loop. For "a", "gl_NextBuffer", "b" there are two records, and each ends its buffer.
    TZC_TRY(sl::allocate(names.size() - std::ranges::count(names, kNextBuffer),
                         &shader->feedbackVaryings));
    Resolver resolver(shader);
    ztFEEDBACK_VARYING* last = nullptr;
    for (const string_view name : names) {
        if (name != kNextBuffer) {
            // The record is counted before it is resolved, so that freeFeedback() also reaches one
            // that fails.
            last = &shader->feedbackVaryings[shader->feedbackVaryingCount++];
            TZC_TRY(resolver.resolve(*last, name));
        } else if (last && !last->endOfBuffer) {
            last->endOfBuffer = true;
        } else {
            TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
                     "gl_NextBuffer ends a buffer of the %s shader that gets nothing: "
                     "the next varying goes there",
                     sl::stageName(shader));
        }
    }
    if (last) last->endOfBuffer = true;
    return ztSTATUS_OK;
}

void freeInfos(ztSHADER* shader) {
    if (!shader->feedbackInfos) return;
    for (ztFEEDBACK_INFO& info : std::span(shader->feedbackInfos, shader->feedbackVaryingCount))
        sl::release(info.cell);
    sl::release(shader->feedbackInfos);
    shader->feedbackVertexSize = 0;
}

// For a shader that stores its outputs itself, where the chip cannot. It does so for components of
// 32 bits alone, and what has others takes no room.
ztSTATUS _ztInitTFVaryingInfo(ztFEEDBACK_INFO& info, const ztFEEDBACK_VARYING& varying) {
    const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(varying.output);
    const bool hasSize = type.componentType == ztTYPE_FLOAT || type.componentType == ztTYPE_BOOL ||
                         type.componentType == ztTYPE_INT || type.componentType == ztTYPE_UINT;
    info.output = varying.output;
    info.rows = type.rows;
    info.isArray = varying.isArray != 0;
    // For other component types byteSize must be 0 from the allocation. Three floats take 12
    // bytes, and an array of 4 such outputs takes 48; a single captured element of it has isArray
    // unset and takes 12.
    if (hasSize) info.byteSize = kComponentBytes * type.components * type.rows;
    if (varying.isArray) info.byteSize *= varying.output->arrayLength;
    return sl::allocate(1, &info.cell);
}

bool captureSame(std::span<const ztFEEDBACK_VARYING> these,
                 std::span<const ztFEEDBACK_VARYING> others) {
    return std::ranges::equal(these, others, [](const auto& one, const auto& other) {
        // The names must stay out of this: those of the old records are released by the time of
        // the comparison.
        return one.output == other.output && one.element == other.element &&
               one.endOfBuffer == other.endOfBuffer;
    });
}

// A link of a chip that captures asks for the names each time. For any other, the first link alone
// lets a vertex shader store its outputs.
void warnOfLateNames(const ztSHADER* shader) {
    if (chipHas(TZC_HW_STREAM_OUT))
        sl::warnIfTooLate(shader, "the names for transform feedback");
    else if (shader->type == ztSHADER_TYPE_VERTEX && shader->flags & ztSHADER_FLAG_LINKED)
        TZC_WARN(ztSTATUS_INVALID_REQUEST,
                 "the vertex shader gets other names for transform feedback after its link, and "
                 "the chip has no TZC_HW_STREAM_OUT: no later link takes them, so the shader is "
                 "copied before the first");
}

}  // namespace

void tzc::sl::freeFeedback(ztSHADER* shader) {
    // The order counts: the infos and the names are both found through feedbackVaryingCount, which
    // is reset after them.
    freeInfos(shader);
    for (ztFEEDBACK_VARYING& varying : feedbackVaryingsOf(shader)) release(varying.name);
    release(shader->feedbackVaryings);
    release(shader->feedbackBufferUniforms);
    shader->feedbackVaryingCount = 0;
    shader->feedbackBufferMode = ztFEEDBACK_INTERLEAVED;
    shader->feedbackStateUniform = shader->feedbackBufferUniform = nullptr;
    shader->feedbackWord = -1;
}

ztSTATUS ztSHADER_SetTransformFeedbackVarying(ztSHADER* shader, uint32_t count,
                                              const char* const* names, uint32_t mode) {
    TZC_TRY(checkAlive(shader));
    // The names are checked before anything is freed, so that a null one leaves the earlier
    // varyings as they were. A null array counts as null names if the count is not 0.
    for (uint32_t i = 0; i < count; ++i)
        TZC_TRY(sl::checkName(shader, "a captured output", names ? names[i] : nullptr));
    // Where the chip does not capture them, only a vertex shader stores its outputs itself.
    const bool isFragment = shader->type == ztSHADER_TYPE_FRAGMENT;
    if (count &&
        (isFragment || (shader->type != ztSHADER_TYPE_VERTEX && !chipHas(TZC_HW_STREAM_OUT))))
        TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
                 "transform feedback captures nothing from the %s shader%s", sl::stageName(shader),
                 isFragment ? "" : ", as the chip has no TZC_HW_STREAM_OUT");
    if (mode > ztFEEDBACK_SEPARATE)
        TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
                 "the mode 0x%x of transform feedback is neither "
                 "ztFEEDBACK_INTERLEAVED nor ztFEEDBACK_SEPARATE",
                 mode);
    sl::Scratch<ztFEEDBACK_VARYING> old;
    for (const ztFEEDBACK_VARYING& varying : feedbackVaryingsOf(shader)) TZC_TRY(old.push(varying));
    const uint32_t oldMode = shader->feedbackBufferMode;
    sl::freeFeedback(shader);
    const ztSTATUS status = addVaryings(shader, {names, count});
    if (failed(status)) sl::freeFeedback(shader);
    // freeFeedback() resets the mode, so it is set after the last call of it. It is stored after a
    // failure too, and then with no varyings.
    shader->feedbackBufferMode = mode;
    if (shader->feedbackVaryingCount &&
        (mode != oldMode || !captureSame(feedbackVaryingsOf(shader), {old.begin(), old.size()})))
        warnOfLateNames(shader);
    return status;
}

ztSTATUS ztSHADER_InitTransformFeedbackVaryingInfo(ztSHADER* shader) {
    // The infos stay for later calls, so a repeated one must not add to feedbackVertexSize again.
    if (shader->feedbackInfos) return ztSTATUS_OK;
    TZC_TRY(sl::allocate(shader->feedbackVaryingCount, &shader->feedbackInfos));
    for (uint32_t i = 0; i < shader->feedbackVaryingCount; ++i) {
        ztFEEDBACK_INFO& info = shader->feedbackInfos[i];
        const ztSTATUS status = _ztInitTFVaryingInfo(info, shader->feedbackVaryings[i]);
        if (failed(status)) {
            // freeInfos() also walks the records that were not reached, so their cells must be
            // null from the allocation. It sets the size that was summed so far back to 0.
            freeInfos(shader);
            return status;
        }
        shader->feedbackVertexSize += info.byteSize;
    }
    return ztSTATUS_OK;
}

ztSTATUS ztSHADER_GetTransformFeedbackVaryingCount(const ztSHADER* shader, uint32_t* count) {
    return sl::giveCount(shader, &ztSHADER::feedbackVaryingCount, count);
}

ztSTATUS ztSHADER_GetTransformFeedbackVarying(const ztSHADER* shader, uint32_t index,
                                              const char** name, uint32_t* length, uint32_t* type,
                                              uint32_t* isArray, uint32_t* arrayLength) {
    TZC_TRY(checkAlive(shader));
    if (index >= shader->feedbackVaryingCount) return ztSTATUS_INVALID_ARGUMENT;
    const ztFEEDBACK_VARYING& varying = shader->feedbackVaryings[index];
    if (name) *name = varying.name;
    if (length) *length = std::strlen(varying.name);
    if (type) *type = varying.output->declaredType;
    if (isArray) *isArray = varying.isArray;
    return give(arrayLength, varying.isArray ? varying.elementCount : 1);
}

ztSTATUS ztSHADER_GetTransformFeedbackVaryingStride(const ztSHADER* shader, uint32_t* offsets) {
    TZC_TRY(checkAlive(shader));
    if (!offsets) return ztSTATUS_INVALID_ARGUMENT;
    if (!shader->feedbackVaryingCount) return ztSTATUS_INVALID_DATA;
    // The sizes are added to what the caller's array holds, so it has to be zeroed first and have
    // one entry for each buffer. With outputs of 4 and 2 floats, an end of buffer and an output of
    // 1 float, the entries grow by 24 and 4.
    for (const ztFEEDBACK_VARYING& varying : feedbackVaryingsOf(shader)) {
        *offsets += captureSize(varying.output->declaredType) *
                    (varying.isArray ? varying.elementCount : 1);
        if (varying.endOfBuffer) ++offsets;
    }
    return ztSTATUS_OK;
}

ztSTATUS ztSHADER_GetTransformFeedbackVaryingStrideSeparate(const ztSHADER* shader, uint32_t index,
                                                            uint32_t* size) {
    TZC_TRY(checkAlive(shader));
    if (!size) return ztSTATUS_INVALID_ARGUMENT;
    *size = 0;
    if (index >= shader->feedbackVaryingCount) return ztSTATUS_INVALID_DATA;
    const ztFEEDBACK_VARYING& varying = shader->feedbackVaryings[index];
    return give(size, varying.elementCount * captureSize(varying.output->declaredType));
}
