// Images that a driver has told the compiler about.
#include "builtins/opencl/images.h"
#include "builtins/patch/opencl/opencl.h"

namespace images {
namespace {

TEST_F(Images, DirectivesStoreAndLoadEveryFormat) {
    take(Way::DirectivesWithLoads);
    std::vector<Image> images;
    // Twelve formats are a multiple of six shapes, so without the order in the index a format
    // would meet the same shape every time. Now format 0 gets shape 5 as kRgba and shape 0 as
    // kBgra.
    for (const uint32_t order : {kRgba, kBgra, kR})
        for (const Format& format : kFormats)
            images.push_back(
                {format, kShapes[(images.size() + order) % std::size(kShapes)], order});
    expectStoresAndLoads(images);
    // take() has set flags_ for the full linker, so another level must be chosen after it. Three
    // of the 36 images, one of each order and each of another shape, repeat the check there.
    flags_ = useKernelLevel(ztNURCG_LEGACY);
    expectStoresAndLoads({images[1], images[17], images[34]});
}

// The chip of the test bed knows only images of four words.
TEST_F(Images, DirectivesUseImageInstructions) {
    take(Way::DirectivesWithInstructions);
    for (const uint32_t level : {ztNURCG_FULL_LINKER, ztNURCG_LEGACY}) {
        flags_ = useKernelLevel(level);
        // One format for each kind of result, f, i and ui, all with channels of four bytes. With
        // the default order kRgba a texel is then four words.
        expectStoresAndLoads(inEveryShape({&kFloat, &kInt32, &kFormats[9]}));
        expectSamples(kFloat);
    }
    flags_ = useKernelLevel(ztNURCG_NUR);
    expectStoresAndLoads({{kFloat, kShapes[2]}});
}

// The library would give the slice's address to code that asks for its number.
TEST_F(Images, DirectivesLeaveSlicesToThePassesThatFindThem) {
    for (const bool keepsResults : {true, false}) {
        take(Way::DirectivesWithInstructions);
        keepsResults_ = keepsResults;
        // This must follow take(), which sets the same option to false for directives.
        ztGetOptimizerOption()[ztOPTION_DRIVER_NUR_PATH] = !keepsResults;
        expectStoresAndLoads({{kFloat, kShapes[1]}});
    }
}

// Its elements are no channels that a store could write.
TEST_F(Images, APackedFormatIsOnlyRead) {
    take(Way::DirectivesWithLoads);
    const auto program = frontend::translateOpenCl(
        frontend::compileOpenCl("kernel void k(write_only image2d_t to, float4 texel) { "
                                "write_imagef(to, (int2)(1), texel); "
                                "}"));
    // These are the numbers that kFormats skips. Each gets a kernel of its own, because patch()
    // changes the shader.
    for (const uint32_t number : {4, 5, 6}) {
        const Format format = {number, "f", 2, 0, 0};
        Kernel kernel(program.get(), "k");
        patch(kernel, {{format, kShapes[0]}}, ztSTATUS_LIBRARY_FUNCTION_MISSING);
    }
}

TEST_F(Images, ANameIsOnlyFormedOfWhatTheTablesHave) {
    // A failure comes back as its status in digits, so names and errors can be compared alike.
    const auto nameOf = [](const ztREAD_IMAGE& read, uint32_t format) {
        tzc::patch::Name name;
        const ztSTATUS status = _ztPATCH_ReadImageFuncName(&read, format, ztSL_INT, name);
        return status == ztSTATUS_OK ? name.text() : std::to_string(status);
    };
    const ztREAD_IMAGE read = {
        .imageType = TZC_IMAGE_1D, .channelDataType = 10, .channelOrder = kBgra};
    EXPECT_EQ(nameOf(read, ztSL_UINT), "_read_image_nearest_unnorm_none_intcoord_ui_uint8_1d_BGRA");
    EXPECT_EQ(nameOf(read, ztSL_INT16), "-1010");
    for (const auto& [field, value] : {std::pair{&ztREAD_IMAGE::imageType, 0x10f7},
                                       {&ztREAD_IMAGE::channelDataType, 15},
                                       {&ztREAD_IMAGE::channelOrder, 2},
                                       {&ztREAD_IMAGE::samplerValue, 5},
                                       {&ztREAD_IMAGE::samplerValue, 0x200}}) {
        // A fresh copy of the valid description leaves just one field wrong in each turn.
        ztREAD_IMAGE other = read;
        other.*field = value;
        EXPECT_EQ(nameOf(other, ztSL_UINT), "-1010");
    }
}

}  // namespace
}  // namespace images
