// Which reads and writes of an image the chip cannot do, and what tells one such case from another:
// a configuration word for the driver, and a name for the library. The fewer differences a mode has
// to mind, the more cases share their code and their suffix.
#include "hwpass/middle/image_library.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <span>

namespace tzc {
namespace {

// One value of a field of the description, with the part that it adds to the function's name and to
// the configuration word.
struct Choice {
    const char* suffix;
    uint8_t code;
    // The same where the chip reads images itself, and so converts the formats that it knows. Then
    // many rows share a function, and with it a code: that of one of them, or 15 for the orders,
    // which is none's. But halves and ARGB keep codes of their own, and a buffer has the code of a
    // 2D image, though not its function. The driver knows these numbers.
    const char* readSuffix;
    uint8_t readCode;
};

// clang-format off
constexpr Choice kTypes[] = {
    {"_buffer",       0, "",           1},
    {"_2d",           1, "_2d",        1},
    {"_3d",           2, "_3d",        2},
    {"_2darray",      3, "_2darray",   3},
    {"_1d",           4, "_1d",        4},
    {"_1darray",      5, "_1darray",   5},
    {"_1dbuffer",     6, "_1d",        4},
};
constexpr Choice kDataTypes[] = {
    {"_snorm8",       0, "_float",     14},
    {"_snorm16",      1, "_float",     14},
    {"_unorm8",       2, "_float",     14},
    {"_unorm16",      3, "_float",     14},
    {"_unorm565",     4, "_float",     14},
    {"_unorm555",     5, "_float",     14},
    {"_unorm101010",  6, "_float",     14},
    {"_int8",         7, "_int",       9},
    {"_int16",        8, "_int",       9},
    {"_int32",        9, "_int",       9},
    {"_uint8",       10, "_uint",      12},
    {"_uint16",      11, "_uint",      12},
    {"_uint32",      12, "_uint",      12},
    {"_half",        13, "_float",     13},
    {"_float",       14, "_float",     14},
};
constexpr Choice kOrders[] = {
    {"_R",            0, "",           15},
    {"_A",            1, "_A",         1},
    {"_RG",           2, "_RG",        2},
    {"_RA",           3, "_RA",        3},
    {"_RGB",          4, "_RGB",       4},
    {"_RGBA",         5, "",           15},
    {"_BGRA",         6, "",           15},
    {"_ARGB",         7, "",           7},
    {"_INTENSITY",    8, "_INTENSITY", 8},
    {"_LUMINANCE",    9, "_LUMINANCE", 9},
    {"_Rx",          10, "_Rx",        10},
    {"_RGx",         11, "_RGx",       11},
    {"_RGBx",        12, "_RGBx",      12},
};
constexpr Choice kClasses[] = {
    {"_retf",         0, "",           2},
    {"_reti",         1, "",           2},
    {"_retui",        2, "",           2},
};
constexpr Choice kAddressing[] = {
    {"_none",         0, "_none",      0},
    {"_clamp",        1, "_clamp",     1},
    {"_border",       2, "_border",    2},
    {"_wrap",         3, "_wrap",      3},
    {"_mirror",       4, "_mirror",    4},
};
// By mode. The library does call the last one "width".
constexpr const char* kReadPrefixes[] = {
    "_read_image_with_load", "_read_image_with_texldu", "_read_image_with_texlduxy",
    "_read_image_width_imgread",
};
// clang-format on

struct Field {
    const char* suffix;
    uint32_t code;
};

// Values behind the table, such as depth formats, have neither code nor suffix.
Field choose(std::span<const Choice> choices, uint32_t index, uint32_t mode) {
    if (index >= choices.size()) return {"", 0};
    const Choice& choice = choices[index];
    return mode == TZC_IMAGE_LIB_IMAGE_READ ? Field{choice.readSuffix, choice.readCode}
                                            : Field{choice.suffix, choice.code};
}

struct Case {
    Case(const TZC_IMAGE_DESC& image, uint32_t sampler, uint32_t libMode)
        : mode(libMode),
          type(choose(kTypes, image.type - TZC_IMAGE_BUFFER, mode)),
          dataType(choose(kDataTypes, image.dataType - TZC_IMAGE_SNORM_INT8, mode)),
          order(choose(kOrders, image.order - TZC_IMAGE_ORDER_R, mode)),
          result(choose(kClasses, image.imageClass & TZC_IMAGE_CLASS_MASK, mode)),
          addressing(choose(kAddressing, sampler & TZC_SAMPLER_ADDRESS_MASK, mode)),
          isNormalized(sampler & TZC_SAMPLER_NORMALIZED_COORDS),
          isLinear(sampler & TZC_SAMPLER_LINEAR),
          isInteger(sampler & TZC_SAMPLER_INTEGER_COORDS) {}

    uint32_t configWord(bool isSampled) const {
        struct Word {
            uint32_t mode : 2, type : 3, dataType : 4, order : 4, isNormalized : 1, isLinear : 1,
                addressing : 3, isInteger : 1, result : 2, isSampled : 1, zero : 10;
        };
        return std::bit_cast<uint32_t>(Word{mode, type.code, dataType.code, order.code,
                                            isNormalized, isLinear, addressing.code, isInteger,
                                            result.code, isSampled, 0});
    }

    uint32_t mode;
    Field type, dataType, order, result, addressing;
    bool isNormalized, isLinear, isInteger;
};

uint32_t knownSampler(uint32_t sampler) {
    return sampler == NUR_SAMPLER_UNBOUND ? 0 : sampler;
}

void assumeUsualFormat(TZC_IMAGE_DESC* image) {
    constexpr uint16_t kByClass[] = {TZC_IMAGE_UNORM_INT8, TZC_IMAGE_SIGNED_INT8,
                                     TZC_IMAGE_UNSIGNED_INT8,
                                     TZC_IMAGE_SNORM_INT8};  // no class, but the bits may say 3
    if (image->known) return;
    image->order = TZC_IMAGE_ORDER_RGBA;
    image->dataType = kByClass[image->imageClass & TZC_IMAGE_CLASS_MASK];
}

bool canReadItself(const TZC_IMAGE_DESC& image, const Case& read, uint32_t sampler,
                   const TZC_HW_CONFIG* hw) {
    return read.mode == TZC_IMAGE_LIB_IMAGE_READ && image.type == TZC_IMAGE_2D &&
           (sampler & TZC_SAMPLER_ADDRESS_MASK) <= TZC_SAMPLER_ADDRESS_BORDER && !read.isLinear &&
           !read.isNormalized && read.isInteger && tzcHW_HasFeature(hw, TZC_HW_IMAGE_READ_2D);
}

}  // namespace

bool _tzcIMG_GetReadLibFuncName(TZC_IMAGE_DESC* image, uint32_t sampler, const TZC_HW_CONFIG* hw,
                                ImageFunctionName* outName) {
    assumeUsualFormat(image);
    uint32_t mode;
    if (!tzcImageSamplerNeedLibFuncForHWCfg(image, sampler, hw, &mode, /*unused=*/nullptr, nullptr))
        return false;
    const Case read(*image, knownSampler(sampler), mode);
    std::snprintf(outName->text, sizeof outName->text, "%s%s%s%s%s%s%s%s%s", kReadPrefixes[mode],
                  read.isLinear ? "_linear" : "_nearest",
                  read.isNormalized ? "_normCoord" : "_unnormCoord", read.addressing.suffix,
                  read.isInteger ? "_intcoord" : "_floatcoord", read.result.suffix,
                  read.dataType.suffix, read.type.suffix, read.order.suffix);
    return true;
}

bool _tzcIMG_GetWriteLibFuncName(TZC_IMAGE_DESC* image, const TZC_HW_CONFIG* hw,
                                 ImageFunctionName* outName) {
    assumeUsualFormat(image);
    if (!tzcImageWriteNeedLibFuncForHWCfg(image, hw, nullptr, nullptr)) return false;
    const Case write(*image, 0, TZC_IMAGE_LIB_LOAD);
    std::snprintf(outName->text, sizeof outName->text, "_write_image_with_store%s%s%s%s",
                  write.result.suffix, write.dataType.suffix, write.type.suffix,
                  write.order.suffix);
    return true;
}

}  // namespace tzc

using namespace tzc;

// The modes that sample with TEXLD_U are left out: a chip that has it can read images as well.
uint32_t tzcGetImageLibModeForHWCfg(const TZC_HW_CONFIG* hw) {
    const bool canFetch =
        tzcHW_HasFeature(hw, TZC_HW_TEXLD_U) && tzcHW_HasFeature(hw, TZC_HW_TEXLD_U_FETCH);
    return canFetch || tzcHW_HasFeature(hw, TZC_HW_IMAGE_INSTS) ? TZC_IMAGE_LIB_IMAGE_READ
                                                                : TZC_IMAGE_LIB_LOAD;
}

uint32_t tzcImageWriteNeedLibFuncForHWCfg(const TZC_IMAGE_DESC* image, const TZC_HW_CONFIG* hw,
                                          uint32_t* outMode, uint32_t* outConfig) {
    const bool isImage = image->type != TZC_IMAGE_NONE;
    const bool isNeeded = isImage && !tzcHW_HasFeature(hw, TZC_HW_IMAGE_INSTS);
    if (outMode && isNeeded) *outMode = TZC_IMAGE_LIB_LOAD;
    if (outConfig)
        *outConfig =
            isImage ? Case(*image, 0, TZC_IMAGE_LIB_LOAD).configWord(/*isSampled=*/false) : 0;
    return isNeeded;
}

uint32_t tzcImageSamplerNeedLibFuncForHWCfg(const TZC_IMAGE_DESC* image, uint32_t sampler,
                                            const TZC_HW_CONFIG* hw, uint32_t* outMode, void*,
                                            uint32_t* outConfig) {
    const bool isImage = image->type != TZC_IMAGE_NONE;
    sampler = knownSampler(sampler);
    const Case read(*image, sampler,
                    isImage ? tzcGetImageLibModeForHWCfg(hw) : uint32_t{TZC_IMAGE_LIB_LOAD});
    if (outMode) *outMode = read.mode;
    if (outConfig) *outConfig = isImage ? read.configWord(/*isSampled=*/true) : 0;
    return !canReadItself(*image, read, sampler, hw);  // so 1 also without an image
}
