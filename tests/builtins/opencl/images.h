// The images of kernels on the chip, by the formulas of OpenCL: through directives and through the
// passes of NUR, with and without image instructions.
#pragma once

#include <gmock/gmock.h>

#include <cmath>

#include "bed/half.h"
#include "bed/legacy/kernel.h"
#include "bed/nur/passes.h"
#include "legacy/shader/views.h"
#include "opencl.h"
#include "tzc/legacy/patch.h"

namespace images {

using Texel = std::array<double, 4>;
using Place = std::array<int, 3>;

// Counted from TZC_IMAGE_ORDER_R, to which argument() adds them.
constexpr uint32_t kR = 0, kRgba = 5, kBgra = 6;

// A channel's value is handled as a double and has two encodings: encode() and decode() deal with
// its bits in the image, word() and valueOf() with the 32-bit component that a kernel sees. The
// result is also the suffix of read_image and write_image.
struct Format {
    uint32_t number;  // the low bits of OpenCL's
    std::string result;
    uint32_t size;
    // A most of 0 marks the floating formats, where the size tells halves from floats.
    double least, most;  // of an integer in memory
    // The integer then stands for value / most, as in the normalized formats.
    bool isScaled = false;

    uint32_t encode(double value) const {
        if (!most) return size == 2 ? floatToHalf(value) : std::bit_cast<uint32_t>(float(value));
        // In kUnorm8 0.375 becomes 95.625 and is stored as 96. In the signed format of one byte
        // -1.375 is first raised to -1 and stored as -127, so -128 is never made.
        if (isScaled) value = std::rint(std::max(value, -1.0) * most);
        // The way through int64_t keeps negative numbers defined and leaves their two's complement
        // in the low bits. Bits above the format's size may be set, so callers mask them or copy
        // only size bytes.
        return int64_t(std::clamp(value, least, most));
    }
    double decode(uint32_t bits) const {
        if (!most) return size == 2 ? halfToFloat(bits) : std::bit_cast<float>(bits);
        // Expects bits cut to the format's size. Those above most are negative: for one signed
        // byte 0x80 is 128 and becomes 128 - 256 = -128. Unsigned formats have a least of 0 and
        // never get here with more than most.
        const double value = bits > most ? bits + 2 * least : bits;
        return isScaled ? std::max(value / most, -1.0) : value;
    }
    uint32_t word(double value) const {
        return result == "f" ? std::bit_cast<uint32_t>(float(value)) : uint32_t(int64_t(value));
    }
    double valueOf(uint32_t word) const {
        // The factor 1.0 makes the whole expression a double. With a plain word the signed branch
        // would be converted to uint32_t, and -1 would read as 4294967295.
        return result == "f"   ? std::bit_cast<float>(word)
               : result == "i" ? int32_t(word)
                               : 1.0 * word;
    }
    std::string vector() const {
        return result == "f" ? "float4" : result == "i" ? "int4" : "uint4";
    }
};
// The tests pick entries by position, as the references below do, so a new format belongs at the
// end.
inline const Format kFormats[] = {
    {0, "f", 1, -128, 127, true},
    {1, "f", 2, -32768, 32767, true},
    {2, "f", 1, 0, 255, true},
    {3, "f", 2, 0, 65535, true},
    {7, "i", 1, -128, 127},
    {8, "i", 2, -32768, 32767},
    {9, "i", 4, INT32_MIN, INT32_MAX},
    {10, "ui", 1, 0, 255},
    {11, "ui", 2, 0, 65535},
    {12, "ui", 4, 0, UINT32_MAX},
    {13, "f", 2, 0, 0},
    {14, "f", 4, 0, 0},
};
inline const Format &kUnorm8 = kFormats[2], &kInt32 = kFormats[6], &kFloat = kFormats[11];

// The lanes select a place's coordinates from an int4 or float4. The axes are those that a sampler
// scales and filters; the layer of an array is not among them, which is why a 2D array has three
// sizes but two axes.
struct Shape {
    uint32_t number;
    std::string type, lanes;
    Place size;
    int axes;
};
// The buffer must stay last: expectSamples() takes the first five, since OpenCL has no sampled
// reads of buffers.
inline const Shape kShapes[] = {
    {TZC_IMAGE_2D, "image2d_t", "xy", {3, 2, 1}, 2},
    {TZC_IMAGE_3D, "image3d_t", "xyzw", {2, 3, 2}, 3},
    {TZC_IMAGE_2D_ARRAY, "image2d_array_t", "xyzw", {2, 2, 3}, 2},
    {TZC_IMAGE_1D, "image1d_t", "x", {5, 1, 1}, 1},
    {TZC_IMAGE_1D_ARRAY, "image1d_array_t", "xy", {3, 2, 1}, 1},
    {TZC_IMAGE_1D_BUFFER, "image1d_buffer_t", "x", {4, 1, 1}, 1},
};

// Its rows have a gap behind them.
struct Image {
    // Format and shape are only referred to and must outlive the image.
    const Format& format;
    const Shape& shape;
    uint32_t order = kRgba;

    uint32_t channels() const { return order == kR ? 1 : 4; }
    // Rounds up to 16 bytes after adding at least 4: three texels of four bytes take 12 and get a
    // row of 16, while 16 bytes of texels get 32.
    uint32_t rowBytes() const { return (shape.size[0] * channels() * format.size + 19) & ~15u; }
    int count() const { return shape.size[0] * shape.size[1] * shape.size[2]; }
    // x runs fastest. In the size {2, 3, 2} texel 7 is at (1, 0, 1).
    Place placeOf(int i) const {
        return {i % shape.size[0], i / shape.size[0] % shape.size[1],
                i / shape.size[0] / shape.size[1]};
    }
    // Halves can hold them, and some lie beyond a narrow format.
    double written(const Place& at, uint32_t channel) const {
        // The step lies between -11 and 11, so floats reach 1.375 on both sides. Signed bytes
        // reach 165 and unsigned ones 330, two-byte integers 38500 and 77000, all past their
        // limits. The place must not be negative, as the sum is unsigned.
        const int step = (at[0] * 5 + at[1] * 11 + at[2] * 17 + channel * 7 + order) % 23 - 11;
        if (format.result == "f") return step / 8.0;
        return (format.result == "i" ? step : step + 11) * (format.size == 1 ? 15 : 3500);
    }
    Texel read(const Place& at) const {
        // Outside the image this is the border's colour. Inside it supplies the channels that kR
        // lacks, so that a read gives (r, 0, 0, 1).
        Texel texel = {0, 0, 0, order == kR ? 1.0 : 0.0};
        for (int axis = 0; axis < 3; ++axis)
            if (at[axis] < 0 || at[axis] >= shape.size[axis]) return texel;
        // Going through memory's encoding applies the same rounding and clamping that a store
        // does. The mask keeps the low bits, 0xff for a size of 1.
        for (uint32_t c = 0; c < channels(); ++c)
            texel[c] =
                format.decode(format.encode(written(at, c)) & UINT32_MAX >> (32 - 8 * format.size));
        return texel;
    }
    KernelArgument argument(bool isFilled) const {
        const uint32_t width = shape.size[0], height = shape.size[1], depth = shape.size[2];
        // The bytes start as zeros, gaps included, so that comparing whole buffers also reveals a
        // store between the rows.
        KernelArgument made = std::vector<uint8_t>(rowBytes() * height * depth);
        // A 1D array keeps its layers in size[1], so its number of layers is the height and not
        // the depth.
        made.image = {0,
                      rowBytes(),
                      width | height << 16,
                      depth << 16,
                      rowBytes() * height,
                      shape.number == TZC_IMAGE_1D_ARRAY ? height : depth,
                      (TZC_IMAGE_SNORM_INT8 + format.number) << 16 | (TZC_IMAGE_ORDER_R + order)};
        for (int i = 0; isFilled && i < count(); ++i) {
            const Place at = placeOf(i);
            for (uint32_t c = 0; c < channels(); ++c) {
                // Memory has blue first in kBgra: channels 0 and 2 change places, 1 and 3 stay.
                const uint32_t bits =
                    format.encode(written(at, order == kBgra && c % 2 == 0 ? 2 - c : c));
                std::memcpy(&made.bytes[(at[2] * height + at[1]) * rowBytes() +
                                        (at[0] * channels() + c) * format.size],
                            &bits, format.size);
            }
        }
        return made;
    }

    // The wanted result of read_imagef. A nearest sampler looks at one texel, a linear one at two
    // along each axis, so up to eight, and the bits of corner tell which of the two is meant.
    Texel sample(const std::array<float, 4>& given, uint32_t sampler) const {
        const uint32_t mode = sampler & TZC_SAMPLER_ADDRESS_MASK;
        const bool isLinear = sampler & TZC_SAMPLER_LINEAR;
        Texel sum = {};
        for (int corner = 0; corner < (isLinear ? 1 << shape.axes : 1); ++corner) {
            Place at;
            double weight = 1;
            for (int axis = 0; axis < 3; ++axis) {
                const int size = shape.size[axis], isSecond = corner >> axis & 1;
                double u = given[axis];
                // This is final for a layer, which is rounded and clamped whatever the sampler's
                // mode, and for unused axes, whose size of 1 gives 0.
                at[axis] = std::clamp<int>(std::rint(u), 0, size - 1);
                if (axis >= shape.axes) continue;
                // Folds the coordinate into 0 to 1 while it is still normalized, so it must
                // precede the scaling: 1.3 becomes |1.3 - 2| = 0.7.
                if (mode == TZC_SAMPLER_ADDRESS_MIRROR) u = std::abs(u - 2 * std::rint(u / 2));
                if (sampler & TZC_SAMPLER_NORMALIZED_COORDS) u *= size;
                // Texel centres lie at halves. A u of 1.2 becomes 0.7, so texel 0 weighs 0.3 and
                // texel 1 weighs 0.7.
                if (isLinear) u -= 0.5;
                if (isLinear) weight *= isSecond ? u - std::floor(u) : 1 - (u - std::floor(u));
                at[axis] = int(std::floor(u)) + isSecond;
                // The remainder of a negative number is negative in C++, hence the second one: -1
                // in a size of 3 gives 2.
                if (mode == TZC_SAMPLER_ADDRESS_WRAP) at[axis] = (at[axis] % size + size) % size;
                // In the border mode the place may stay outside, and read() then answers with the
                // border's colour.
                if (mode != TZC_SAMPLER_ADDRESS_BORDER)
                    at[axis] = std::clamp(at[axis], 0, size - 1);
            }
            for (int c = 0; c < 4; ++c) sum[c] += weight * read(at)[c];
        }
        return sum;
    }
};

// The order counts: take() treats everything from DirectivesWithInstructions on as a way with
// directives.
enum class Way {
    Instructions,  // through the passes of NUR, as the next two
    Loads,
    LoadsByDescriptor,
    DirectivesWithInstructions,
    DirectivesWithLoads,
};

class Images : public testing::Test {
  protected:
    // Has to come first in a test, since it chooses the chip, the options and flags_. Changes to
    // flags_ or the driver's option belong after it; keepsResults_ is left as it is.
    void take(Way way) {
        frontend::legacy::installCompilers();
        chip_ = useChip("full");
        for (const uint32_t feature : {TZC_HW_IMAGE_INSTS, TZC_HW_IMAGE_READ_2D})
            setChipFeature(chip_, feature, way != Way::Loads && way != Way::LoadsByDescriptor);
        setChipFeature(chip_, TZC_HW_TEXLD_U_FETCH, way == Way::LoadsByDescriptor);
        // Both ways with directives keep the features for image instructions; this one alone tells
        // them apart.
        setChipFeature(chip_, TZC_HW_INST_STATES_V2, way != Way::DirectivesWithLoads);
        usesDirectives_ = way >= Way::DirectivesWithInstructions;
        ztGetOptimizerOption()[ztOPTION_DRIVER_NUR_PATH] = !usesDirectives_;
        flags_ = useKernelLevel(ztNURCG_FULL_LINKER);
    }

    // The images are the first arguments.
    void run(const ztSHADER* program, const std::string& name, const std::vector<Image>& images,
             std::vector<KernelArgument>& arguments, uint32_t count) {
        // Directives go into the shader before the final link. A failed assertion only leaves this
        // method, so callers wrap it in ASSERT_NO_FATAL_FAILURE.
        Kernel kernel(program, name);
        if (usesDirectives_) patch(kernel, images);
        const PassChecker checker;
        ASSERT_EQ(kernel.link(flags_), ztSTATUS_OK)
            << checker.failedPass << checker.complaint << kernel.listing();
        try {
            kernel.run(arguments, {{count, 1, 1}, {1, 1, 1}});
        } catch (const McError& error) {
            FAIL() << error.what << "\n" << kernel.listing();
        }
    }

    void patch(Kernel& kernel, const std::vector<Image>& images,
               ztSTATUS status = ztSTATUS_OK) const {
        ztSHADER* shader = kernel.shader();
        ASSERT_EQ(
            ztLinkKernel(shader, flags_ | ztLINK_PAIR_IMAGE_SAMPLERS | ztLINK_CL_LIBRARY, nullptr),
            0);
        // Then a write leaves the slice to the library too.
        if (images[0].shape.number == TZC_IMAGE_3D) shader->flags &= ~ztSHADER_FLAG_QUERIES_IMAGES;
        if (keepsResults_) shader->flags |= ztSHADER_FLAG_KEEP_RESULTS;
        // Adds a uniform of four words and records under its name which register of which image it
        // stands for. Each call adds an alias, so the names count up: register0 and register1
        // belong to the first image, register2 and register3 to the second.
        const auto holding = [&](uint32_t image, uint32_t reg) {
            const std::string name = "register" + std::to_string(kernel.aliases.size());
            kernel.aliases[name] = {image, reg};
            ztUNIFORM* added;
            EXPECT_EQ(ztSHADER_AddUniform(shader, name.c_str(), ztTYPE_UINT_X4, 1, ztPRECISION_HIGH,
                                          &added),
                      0);
            return added->index;
        };
        ztPATCH_DIRECTIVE* list = nullptr;
        // The position in images is also the number of the kernel's argument. Each image gets a
        // directive for writing, and one for reading for each sampler that it is paired with.
        for (uint32_t i = 0; i < images.size(); ++i) {
            const auto& [format, shape, order] = images[i];
            const uint32_t first = holding(i, 0), second = holding(i, 1);
            EXPECT_EQ(ztCreateWriteImageDirective(i, first, second, format.number, order,
                                                  shape.number, &list),
                      0);
            for (const ztUNIFORM* pair : tzc::uniformsOf(shader))
                if (pair->category == ztUNIFORM_SAMPLER_FOR_CL_IMAGE && pair->parent == int(i)) {
                    EXPECT_EQ(
                        ztCreateReadImageDirective(pair->index, first, second, pair->initializer[0],
                                                   format.number, order, shape.number, &list),
                        0);
                }
        }
        // A mere expectation, so the list is destroyed even when the status is another one.
        EXPECT_EQ(ztSHADER_DynamicPatch(shader, list), status);
        EXPECT_EQ(ztDestroyPatchDirective(&list), ztSTATUS_OK);
    }

    static void expectTexel(const Image& image, std::span<const uint32_t> found,
                            const Texel& wanted) {
        for (int c = 0; c < 4; ++c)
            ASSERT_NEAR(image.format.valueOf(found[c]), wanted[c], 1e-5)
                << image.shape.type << ", type " << image.format.number << ", order "
                << image.order;
    }

    // Each texel is written to one image and read from another.
    void expectStoresAndLoads(const std::vector<Image>& images, bool writes = true) {
        std::string text = "#pragma OPENCL EXTENSION cl_khr_3d_image_writes : enable\n";
        for (size_t i = 0; i < images.size(); ++i) {
            const auto& [format, shape, _] = images[i];
            const std::string at = "at[i]." + shape.lanes;
            // The store takes texels[i] before the read replaces it, so one buffer serves for
            // input and result. Without writes the second image has to stay zero.
            text += "kernel void k" + std::to_string(i) + "(read_only " + shape.type +
                    " from, write_only " + shape.type + " to, global int4* at, global " +
                    format.vector() + "* texels) { int i = get_global_id(0);" +
                    (writes ? "write_image" + format.result + "(to, " + at + ", texels[i]);" : "") +
                    "texels[i] = read_image" + format.result + "(from, " + at + "); }\n";
        }
        const auto program = frontend::translateOpenCl(frontend::compileOpenCl(text));
        for (size_t k = 0; k < images.size(); ++k) {
            const Image& image = images[k];
            std::vector<uint32_t> places, texels;
            for (int i = 0; i < 4 * image.count(); ++i) {
                places.push_back(i % 4 < 3 ? image.placeOf(i / 4)[i % 4] : 0);
                // Values go in unclamped, -165 for a signed byte for instance, so limiting them is
                // left to the kernel's store.
                texels.push_back(image.format.word(image.written(image.placeOf(i / 4), i % 4)));
            }
            std::vector<KernelArgument> arguments = {image.argument(true), image.argument(false),
                                                     places, texels};
            ASSERT_NO_FATAL_FAILURE(run(program.get(), "k" + std::to_string(k), {image, image},
                                        arguments, image.count()));
            // Compares every byte, the gaps of the rows too.
            EXPECT_EQ(arguments[1].as<uint8_t>(), image.argument(writes).as<uint8_t>()) << k;
            texels = arguments[3].as<uint32_t>();
            for (int i = 0; i < image.count(); ++i)
                ASSERT_NO_FATAL_FAILURE(
                    expectTexel(image, {&texels[4 * i], 4}, image.read(image.placeOf(i))));
        }
    }

    // Samplers and shapes take turns.
    void expectSamples(const Format& format) {
        const std::string modes[] = {"NONE", "CLAMP_TO_EDGE", "CLAMP", "REPEAT", "MIRRORED_REPEAT"};
        // The lowest hexadecimal digit is the index in modes, so 0x10103 means REPEAT. Ten
        // samplers over five shapes give each shape two.
        const uint32_t samplers[] = {0x1,     0x2,     0x101,   0x102,   0x10002,
                                     0x10003, 0x10004, 0x10101, 0x10103, 0x10104};
        std::string text;
        for (size_t i = 0; i < std::size(samplers); ++i)
            text += "kernel void k" + std::to_string(i) + "(read_only " + kShapes[i % 5].type +
                    " from, global float4* at) { const sampler_t how = CLK_ADDRESS_" +
                    modes[samplers[i] & 0xf] +
                    (samplers[i] & TZC_SAMPLER_LINEAR ? " | CLK_FILTER_LINEAR"
                                                      : " | CLK_FILTER_NEAREST") +
                    (samplers[i] & TZC_SAMPLER_NORMALIZED_COORDS ? " | CLK_NORMALIZED_COORDS_TRUE"
                                                                 : "") +
                    "; at += get_global_id(0); *at = read_imagef(from, how, at->" +
                    kShapes[i % 5].lanes + "); }\n";
        const auto program = frontend::translateOpenCl(frontend::compileOpenCl(text));
        std::vector<std::array<float, 4>> places(12);
        // Coordinates run from -0.83 to about 2.97 and so leave a normalized image on both sides.
        // The fourth lane stays 0.
        for (int i = 0; i < 36; ++i) places[i / 3][i % 3] = (i * 7 % 19) * 0.2113f - 0.83f;
        for (size_t k = 0; k < std::size(samplers); ++k) {
            // The shape must follow the same k % 5 as the kernel's text above.
            const Image image = {format, kShapes[k % 5]};
            std::vector<KernelArgument> arguments = {image.argument(true), places};
            ASSERT_NO_FATAL_FAILURE(
                run(program.get(), "k" + std::to_string(k), {image}, arguments, places.size()));
            // The kernel overwrites the coordinates in its argument; places still has them for
            // sample().
            const auto found = arguments[1].as<std::array<uint32_t, 4>>();
            for (size_t i = 0; i < places.size(); ++i)
                ASSERT_NO_FATAL_FAILURE(
                    expectTexel(image, found[i], image.sample(places[i], samplers[k])))
                    << "sampler " << k << ", place " << i;
        }
    }

    TZC_HW_CONFIG chip_;
    uint32_t flags_ = 0;
    bool usesDirectives_ = false;
    bool keepsResults_ = false;
};

// Formats take turns over the six shapes, so three of them get two shapes each. The list must not
// be empty, and its formats must outlive the images.
inline std::vector<Image> inEveryShape(std::initializer_list<const Format*> formats) {
    std::vector<Image> images;
    for (const Shape& shape : kShapes)
        images.push_back({*formats.begin()[images.size() % formats.size()], shape});
    return images;
}

}  // namespace images
