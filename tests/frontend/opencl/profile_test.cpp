// What a kernel's profile tells the driver about the images and samplers of its source.
#include <gmock/gmock.h>

#include <set>

#include "bed/chip.h"
#include "bed/legacy/kernel.h"
#include "bed/option_word.h"
#include "hep.h"
#include "opencl.h"
#include "tzc/legacy/convert.h"
#include "tzc/link.h"
#include "tzc/nur/api.h"

namespace {

using testing::FieldsAre;
using testing::UnorderedElementsAre;

// A small OpenCL kernel is translated, converted to a NUR shader and compiled, and the profile
// that comes back is compared with how the source uses its images and samplers. Arguments are
// numbered from zero, so unread is 0, from is 1, given is 2 and to is 3. The shader is destroyed
// before the counts are compared, as they need the profile alone.
TEST(KernelProfile, HasAnImageForEachSamplerThatReadsIt) {
    TZC_HW_CONFIG chip = useChip("full");
    const OptionWord fromHighLevel(ztOPTION_DRIVER_NUR_PATH, 1);
    Kernel kernel(frontend::translateOpenCl(frontend::compileOpenCl(R"(
        constant sampler_t fixed = CLK_ADDRESS_CLAMP | CLK_FILTER_NEAREST;
        kernel void k(read_only image2d_t unread, read_only image2d_t from, sampler_t given,
                      write_only image2d_t to) {
            const int2 at = (int2)(get_global_id(0), get_global_id(1));
            write_imagef(to, at, read_imagef(from, given, at) + read_imagef(from, fixed, at + 1));
        })"))
                      .get(),
                  "k");
    NUR_Shader* shader;
    // Only the conversion sets shader, so a failure here has to end the test.
    ASSERT_EQ(tzcConvertZtShader2NurShader(kernel.shader(), &shader), ztSTATUS_OK);
    TZC_SYSTEM_CONTEXT context = {&chip};
    TZC_COMPILE_PARAM request = {.clientApi = NUR_CLIENT_CL,
                                 .systemContext = &context,
                                 .compileFlags = TZC_COMPILE_LEVELS | TZC_COMPILE_CODEGEN,
                                 .shader = shader};
    TZC_KERNEL_EXECUTABLE_PROFILE kep;
    EXPECT_EQ(tzcCreateKernel(&request, &kep, nullptr), ztSTATUS_OK);
    (void)NUR_Shader_Destroy(shader);
    (void)ztoOS_Free(nullptr, shader);

    // This counts unread too, which has no entry in the list below.
    EXPECT_EQ(kep.countOfImageArguments, 3u);
    EXPECT_EQ(kep.countOfSamplerArguments, 1u);
    std::vector<std::pair<uint32_t, uint32_t>> pairs;
    std::set<uint32_t> registers;
    for (const TZC_KEP_IMAGE_ARGUMENT& image : std::span(kep.images, kep.countOfImages)) {
        pairs.emplace_back(image.imageNumber, image.samplerNumber);
        registers.insert(image.descriptor->hwFirstConstLoc.hwRegNo);
    }
    // Image 1 has an entry for given, argument 2, and one for fixed, which is no argument and so
    // has no number. The write to image 3 takes no sampler.
    EXPECT_THAT(pairs, UnorderedElementsAre(FieldsAre(1, 2), FieldsAre(1, UINT32_MAX),
                                            FieldsAre(3, UINT32_MAX)));
    // The set drops duplicates, so no two entries share a register.
    EXPECT_EQ(registers.size(), 3u);
    (void)tzcFinalizeKEP(&kep);
}

}  // namespace
