// Images that are left to the passes of NUR.
#include "builtins/library/sources.h"
#include "builtins/opencl/images.h"
#include "hep.h"
#include "hwpass/middle/image_library.h"

namespace images {
namespace {

// The chip of the test bed knows only images of four words.
TEST_F(Images, InstructionsStoreLoadAndSample) {
    take(Way::Instructions);
    expectStoresAndLoads(inEveryShape({&kFloat, &kInt32, &kFormats[9]}));
    expectSamples(kFloat);
}

// The second sampler gets a uniform of its own for the image.
TEST_F(Images, SeveralSamplersReadOneImage) {
    take(Way::Instructions);
    // Both reads go to one image, but only the first names a sampler. The second gives whole
    // texels and no sampler, so the kernel uses the image in two different ways at once.
    const auto program = frontend::translateOpenCl(frontend::compileOpenCl(R"(
        constant sampler_t wrapped =
            CLK_ADDRESS_REPEAT | CLK_NORMALIZED_COORDS_TRUE | CLK_FILTER_NEAREST;
        kernel void k(read_only image2d_t from, global float4* out) {
            out[0] = read_imagef(from, wrapped, (float2)(1.5f, 0.8f));
            out[1] = read_imagef(from, (int2)(2, 1));
        })"));
    const Image image = {kFloat, kShapes[0]};
    std::vector<KernelArgument> arguments = {image.argument(true), std::vector<float>(8)};
    run(program.get(), "k", {}, arguments, 1);
    const auto found = arguments[1].as<std::array<uint32_t, 4>>();
    // The sampler repeats, so 1.5 across means 0.5, and the point lies in the middle of the
    // image's width. The first read must therefore give texel 1 across and 1 down, while the
    // second names its texel (2, 1) outright.
    expectTexel(image, found[0], image.read({1, 1, 0}));
    expectTexel(image, found[1], image.read({2, 1, 0}));
}

TEST_F(Images, AreAskedForTheirSizesAndFormats) {
    take(Way::Instructions);
    // The number of layers is asked in a function of its own, so the image reaches that query as
    // an argument of a call and not as an argument of the kernel.
    const auto program = frontend::translateOpenCl(frontend::compileOpenCl(R"(
        int layers(read_only image1d_array_t lines) { return get_image_array_size(lines); }
        kernel void k(read_only image3d_t box, read_only image1d_array_t lines, global int8* out) {
            *out = (int8)(get_image_dim(box), get_image_width(lines), layers(lines),
                          get_image_channel_order(box), get_image_channel_data_type(box));
        })"));
    std::vector<KernelArgument> arguments = {Image{kInt32, kShapes[1], kBgra}.argument(false),
                                             Image{kFloat, kShapes[4]}.argument(false),
                                             std::vector<int>(8)};
    run(program.get(), "k", {}, arguments, 1);
    // The first four numbers are the size of the box, whose fourth component is 0. Then come the
    // width of the lines and their 2 layers. The last two are OpenCL's own numbers for the order
    // BGRA and for signed 32-bit integers.
    EXPECT_THAT(arguments[2].as<int>(), testing::ElementsAre(2, 3, 2, 0, 3, 2, 0x10b6, 0x10d9));
}

TEST_F(Images, WithoutInstructionsAnUnknownFormatHasEightBits) {
    take(Way::Loads);
    expectStoresAndLoads(inEveryShape({&kUnorm8, &kFormats[4], &kFormats[7]}));
    expectSamples(kUnorm8);
}

TEST_F(Images, ReadsThatNameNoFormatAskTheDescriptor) {
    take(Way::LoadsByDescriptor);
    expectStoresAndLoads({{kFormats[1], kShapes[0], kBgra}, {kFormats[5], kShapes[1], kR}}, false);
}

// With any sampler in the formats that are assumed, and with none in all that have whole bytes.
TEST_F(Images, EveryNameThatThePassesFormIsInTheLibrary) {
    for (const Way way : {Way::Instructions, Way::Loads}) {
        take(way);
        char* text;
        ASSERT_EQ(tzc::buildSource("cl/intrinsic.cl", chip_.caps,
                                   {.readsImages = way == Way::Instructions}, nullptr, &text),
                  0);
        // This is only a view of the text, so the text may be freed only after the last name has
        // been looked up.
        const std::string_view library = text;
        // The space before the name and the parenthesis after it make the match whole. A name that
        // is merely the beginning or the end of a longer one is not found.
        const auto expectDefined = [&](const tzc::ImageFunctionName& name) {
            EXPECT_NE(library.find(std::string(" ") + name.text + "("), library.npos) << name.text;
        };
        for (const Shape& shape : kShapes) {
            for (const Format& format : kFormats) {
                for (const uint32_t order : {kR, kRgba, kBgra}) {
                    TZC_IMAGE_DESC image = {};
                    image.known = true;
                    image.type = shape.number;
                    // Orders and data types are counted from the first of their kind, so a format
                    // with number 0 is TZC_IMAGE_SNORM_INT8 itself.
                    image.order = TZC_IMAGE_ORDER_R + order;
                    image.dataType = TZC_IMAGE_SNORM_INT8 + format.number;
                    image.imageClass = format.result == "f" ? 0 : format.result == "i" ? 1 : 2;
                    tzc::ImageFunctionName name;
                    // Where the pass forms no name, there is nothing to look up, and the
                    // combination is skipped without a failure.
                    if (tzc::_tzcIMG_GetWriteLibFuncName(&image, &chip_, &name))
                        expectDefined(name);
                    // Four channels of one byte each, except the format with number 0. Other
                    // formats are tried only with the sampler for integer coordinates.
                    const bool isAssumed = order == kRgba && format.size == 1 && format.number;
                    for (const uint32_t sampler :
                         {0x1000000, 0x1000002, 0x1, 0x102, 0x10004, 0x10103})
                        if ((sampler == TZC_SAMPLER_INTEGER_COORDS || isAssumed) &&
                            tzc::_tzcIMG_GetReadLibFuncName(&image, sampler, &chip_, &name))
                            expectDefined(name);
                }
            }
        }
        (void)ztoOS_Free(nullptr, text);
    }
}

}  // namespace
}  // namespace images
