// Programs that are compiled apart and joined: each kernel still finds its own memories, on every
// road.
#include <gmock/gmock.h>

#include "bed/legacy/checker.h"
#include "bed/legacy/kernel.h"
#include "opencl.h"
#include "tzc/legacy/merge.h"

namespace {

// Each work item gives digits[i] of a copy that it has turned round, and that of its neighbour.
std::string programText(const std::string& name, const std::string& digits) {
    return "constant int digits_" + name + "[] = {" + digits + "};\n kernel void " + name +
           R"((global int* out, int turn) {
        int own[4];
        local int shared[4];
        const size_t id = get_global_id(0);
        for (int i = 0; i < turn + 3; ++i) own[(i + turn) & 3] = digits_)" +
           name + R"([i];
        shared[id] = own[id];
        barrier(CLK_LOCAL_MEM_FENCE);
        out[id] = 10 * own[id] + shared[id ^ 1];
    })";
}

TEST(JoinedPrograms, KeepTheirPrivateAndConstantMemory) {
    frontend::legacy::installCompilers();
    const frontend::Spirv modules[] = {frontend::compileOpenCl(programText("a", "1, 2, 3, 4, 0")),
                                       frontend::compileOpenCl(programText("b", "5, 6, 7, 8"))};
    const std::pair<const char*, std::vector<int32_t>> cases[] = {{"a", {41, 14, 23, 32}},
                                                                  {"b", {85, 58, 67, 76}}};
    for (const uint32_t level : {ztNURCG_FULL_LINKER, ztNURCG_NUR, ztNURCG_LEGACY}) {
        useChip("full");
        const uint32_t flags = useKernelLevel(level);
        const auto a = frontend::translateOpenCl(modules[0]);
        const auto b = frontend::translateOpenCl(modules[1]);
        ztSHADER* const inputs[] = {a.get(), b.get()};
        ztSHADER* merged;
        const ztSTATUS status = ztSHADER_MergeKernel(2, inputs, &merged);
        const LegacyShaderPtr program(merged);
        ASSERT_EQ(status, ztSTATUS_OK);
        EXPECT_THAT(checkShader(merged), testing::IsEmpty());
        for (const auto& [name, expected] : cases) {
            Kernel kernel(merged, name);
            ASSERT_EQ(kernel.link(flags), ztSTATUS_OK) << "level " << level;
            std::vector<KernelArgument> arguments = {std::vector<int32_t>(4), std::vector{1}};
            try {
                kernel.run(arguments, {{4, 1, 1}, {4, 1, 1}});
            } catch (const McError& error) {
                ADD_FAILURE() << error.what;
            }
            EXPECT_EQ(arguments[0].as<int32_t>(), expected) << "level " << level << "\n"
                                                            << kernel.listing();
        }
    }
}

}  // namespace
