// What the compiler makes of usual shaders, through each door: the instructions and registers of
// the code, and how many instructions the chip of the test bed executes for a draw of two vertices
// and a fragment, or for a work item. What it computes is compared with the evaluator's result; a
// program that does not link, computes wrong or costs more than its budget fails the run.
#include <cmath>
#include <cstdio>
#include <fstream>

#include "bed/budget.h"
#include "bed/legacy/kernel.h"
#include "bed/program/linked.h"
#include "opencl.h"
#include "rewrites.h"

namespace {

using frontend::Shape, frontend::Stage;

using Words = std::vector<uint32_t>;

// The name and the index choose each value, never the count, so the contents of a buffer do not
// depend on how long it is. The words hold the bits of floats.
Words floats(uint32_t count) {
    Words words(count);
    for (uint32_t i = 0; i < count; ++i) words[i] = evalSeededValue("floats", i, 0, NUR_TYPE_FLOAT);
    return words;
}
// Works as floats does, under another name and with whole numbers, for shaders that read their
// words as integers.
Words integers(uint32_t count) {
    Words words(count);
    for (uint32_t i = 0; i < count; ++i)
        words[i] = evalSeededValue("integers", i, 0, NUR_TYPE_UINT);
    return words;
}

// The table below fills this by position, so the order of the fields matters. An entry that sets
// only the buffers or the group size still writes {} for the numbers, as "scan" does.
struct Example {
    // Together with the door it also forms the name under which the budget is asked for, so an
    // example and its budget have to be renamed together.
    const char* name;
    // Paths below bench/shaders. The ending chooses the stage, and the vertex shader comes first
    // because Binder takes the inputs of the first shader.
    std::vector<std::string> files;
    // Of uniforms and inputs. Those that are not here have small numbers.
    std::map<std::string, std::vector<float>> numbers = {};
    // What an application puts into buffers that do not say their length.
    std::map<std::string, Words> buffers = {};
    // Work items, or one draw.
    std::array<uint32_t, 3> groupSize = {1, 1, 1};

    // Looks at the first file alone, so the list must not be empty, and a kernel is one file:
    // build translates only files[0].
    bool isKernel() const { return files[0].ends_with(".cl"); }
};

// For a GLSL shader the size only divides the count of executed instructions, so it has to agree
// with the one that the shader declares. With 64 here and 8 there, the cost of an item would look
// eight times too small.
const std::array<uint32_t, 3> kLine = {64, 1, 1}, kSquare = {8, 8, 1}, kFew = {8, 1, 1};

// A layer of a neural network: its kernel reads blobs of 7 * 7 * 4 values, in planes of 52. Sizes
// that differ come first.
Example layer(const char* name, std::map<std::string, std::vector<float>> numbers,
              std::array<uint32_t, 3> groupSize = kSquare) {
    // merge leaves keys that are already there, so a caller's number wins over the usual one.
    // "convolution" keeps its w of 9 and cstep of 81 and receives h = 7 from here; its plane of 9
    // * 7 = 63 values fits into the 81.
    numbers.merge(std::map<std::string, std::vector<float>>{{"w", {7}},
                                                            {"h", {7}},
                                                            {"c", {4}},
                                                            {"cstep", {52}},
                                                            {"outw", {7}},
                                                            {"outh", {7}},
                                                            {"outc", {4}},
                                                            {"outcstep", {52}}});
    // Each layer gets all of these names, whichever of them its shader declares. The contents are
    // alike, because floats knows nothing of the name.
    std::map<std::string, Words> buffers;
    for (const char* buffer :
         {"A", "B", "C", "Bottom", "Top", "Blob", "Weights", "Biases", "Scales", "Gamma", "Beta"})
        buffers[buffer] = floats(1024);
    // The name is kept as a pointer, so it has to be a literal or something else that lives as
    // long as the table.
    return {name, {"inference/" + std::string(name) + ".comp"}, numbers, buffers, groupSize};
}

// The entries are built before main runs, and so before installCompilers: what they call must not
// need the compilers. Draws leave out the group size and are counted as one item. The order here
// is the order of the printed rows.
const Example kExamples[] = {
    {"lighting", {"surface.vert", "lighting.frag"}, {{"lightCount", {5}}}},
    {"shadow", {"surface.vert", "shadow.frag"}},
    {"foliage", {"surface.vert", "foliage.frag"}},
    {"skinning", {"skinning.vert", "hemisphere.frag"}},
    {"waves", {"waves.vert", "hemisphere.frag"}},
    {"sprites",
     {"sprites.vert", "textured.frag"},
     {{"frame", {100}}, {"first", {20}}, {"frameCount", {7}}}},
    {"blur", {"fullscreen.vert", "blur.frag"}},
    {"noise", {"fullscreen.vert", "noise.frag"}},
    {"ray marching", {"fullscreen.vert", "ray_marching.frag"}, {{"eye", {0.5f, 1.5f, 5}}}},
    {"tone mapping", {"fullscreen.vert", "tone_mapping.frag"}},
    {"occlusion", {"fullscreen.vert", "occlusion.frag"}, {{"sampleCount", {16}}}},
    {"fractal", {"fullscreen.vert", "fractal.frag"}, {{"iterations", {50}}}},
    {"matrix product",
     {"matrix_product.comp"},
     {{"size", {16}}},
     {{"Left", floats(256)}, {"Right", floats(256)}, {"Product", floats(256)}},
     kSquare},
    {"reduction",
     {"reduction.comp"},
     {{"count", {1000}}},
     {{"Values", floats(1000)}, {"Sums", floats(4)}},
     kLine},
    {"scan", {"scan.comp"}, {}, {{"Counts", integers(64)}}, kLine},
    {"bitonic sort", {"bitonic_sort.comp"}, {}, {{"Keys", integers(128)}}, kLine},
    {"particles", {"particles.comp"}, {{"count", {60}}}, {{"Particles", floats(512)}}, kLine},
    {"reduction, CL",
     {"reduction.cl"},
     {{"count", {1000}}},
     {{"values", floats(1000)}, {"sums", floats(4)}, {"partial", floats(64)}},
     kLine},
    {"bodies, CL",
     {"bodies.cl"},
     {{"count", {64}}, {"step", {0.125f}}},
     {{"places", floats(256)}, {"velocities", floats(256)}, {"moved", floats(256)}},
     kLine},
    {"convolution, CL",
     {"convolution.cl"},
     {{"width", {8}}, {"height", {8}}},
     {{"image", integers(16)}, {"result", integers(16)}},
     kSquare},

    layer("convolution", {{"w", {9}}, {"cstep", {81}}}),
    layer("depthwise",
          {{"w", {9}}, {"cstep", {81}}, {"kernelW", {3}}, {"kernelH", {3}}, {"stride", {1}}}),
    layer("gemm", {{"m", {30}}, {"n", {7}}, {"k", {12}}, {"broadcast", {1}}}),
    layer("inner_product", {{"inputs", {64}}, {"outputs", {20}}}, kLine),
    layer("pooling",
          {{"outw", {4}}, {"outh", {4}}, {"kernel", {3}}, {"stride", {2}}, {"pad", {1}}}),
    layer("softmax", {{"w", {10}}, {"h", {50}}}, kLine),
    layer("normalisation", {{"w", {16}}, {"h", {50}}}, kLine),
    layer("activation", {{"count", {60}}, {"type", {6}}}, kLine),
    layer("scale", {}),
    layer("padding", {{"w", {5}}, {"h", {5}}, {"left", {1}}, {"above", {1}}, {"mode", {2}}}),
    layer("interpolation",
          {{"w", {4}}, {"h", {4}}, {"mode", {2}}, {"scaleX", {0.5714f}}, {"scaleY", {0.5714f}}}),
    layer("concat", {{"outw", {9}}, {"outcstep", {64}}, {"offset", {2}}, {"axis", {3}}}),
    layer("permute", {{"order", {3}}}),
    layer(
        "broadcast",
        {{"a", {7, 7, 4, 52}}, {"b", {7, 1, 1, 7}}, {"result", {7, 7, 4, 52}}, {"operation", {3}}}),

    // Forms in which people write what could be written better
    {"bounds", {"forms/bounds.comp"}, {{"w", {7}}}, {{"A", floats(64)}}, kFew},
    {"common load", {"forms/common_load.comp"}, {{"w", {7}}}, {{"A", integers(64)}}, kFew},
    {"unequal", {"forms/unequal.comp"}, {}, {{"A", floats(64)}}, kFew},
    {"window", {"forms/window.comp"}, {}, {{"A", floats(64)}}, kFew},
    {"loop over sizes",
     {"forms/loop_over_sizes.comp"},
     {{"m", {8}}, {"n", {8}}, {"k", {16}}},
     {{"A", floats(2048)}, {"B", floats(2048)}, {"C", floats(2048)}},
     kSquare},
    {"loop over a chosen size",
     {"forms/loop_over_chosen_size.comp"},
     {{"m", {8}}, {"n", {8}}, {"k", {16}}},
     {{"A", floats(2048)}, {"B", floats(2048)}, {"C", floats(2048)}},
     kSquare},
    {"sines in a loop",
     {"forms/positions.vert", "forms/sines_in_loop.frag"},
     {{"around", {0.5f}}, {"upwards", {0.25f}}}},
    {"halves", {"forms/halves.comp"}, {}, {{"A", floats(64)}}, kFew},
    {"known quotient", {"forms/known_quotient.comp"}, {}, {{"A", floats(64)}}, kFew},
    {"known divisors", {"forms/known_divisors.comp"}, {}, {{"A", integers(64)}}, kFew},
    {"vector quotient", {"forms/vector_quotient.comp"}, {{"w", {7}}}, {{"A", integers(64)}}, kFew},
    {"quotients in a loop",
     {"forms/quotients_in_loop.comp"},
     {{"w", {7}}, {"n", {16}}},
     {{"A", integers(64)}, {"B", integers(64)}},
     kFew},
    {"components", {"forms/positions.vert", "forms/components.frag"}},
    {"texel offsets", {"forms/positions.vert", "forms/texel_offsets.frag"}},
    {"common sine", {"forms/positions.vert", "forms/common_sine.frag"}},
    {"common texel", {"forms/positions.vert", "forms/common_texel.frag"}},
    {"saturation", {"forms/positions.vert", "forms/saturation.frag"}},
    {"half a varying", {"forms/half_written.vert", "forms/half_read.frag"}},
    {"table", {"forms/positions.vert", "forms/table.frag"}},
    {"large table", {"forms/large_table.comp"}, {}, {{"B", {77, 0}}}},
    {"uniforms alone", {"forms/uniform_only.vert", "forms/uniform_only.frag"}},
    {"calls in a row", {"forms/positions.vert", "forms/calls_in_a_row.frag"}},
    {"calls in depth", {"forms/positions.vert", "forms/calls_in_depth.frag"}},
};

std::string textOf(const std::string& file) {
    // The path is made from the project's root at compile time, so the bench can be started from
    // any folder. A file that does not open gives an empty text, and no error is raised at this
    // point.
    std::ifstream stream(TZC_PROJECT_ROOT "/bench/shaders/" + file);
    return {std::istreambuf_iterator<char>(stream), {}};
}

// Keeps the order of the files. Whatever ends neither in .vert nor in .frag counts as compute;
// kernels in OpenCL C do not come this way but through build.
std::vector<frontend::Source> sourcesOf(const Example& example) {
    std::vector<frontend::Source> sources;
    for (const std::string& file : example.files) {
        const Stage stage = file.ends_with(".vert")   ? Stage::Vertex
                            : file.ends_with(".frag") ? Stage::Fragment
                                                      : Stage::Compute;
        sources.push_back({stage, textOf(file), file});
    }
    return sources;
}

// ---- what an application binds

constexpr float kSmallNumbers[] = {0.25f, 0.375f, 0.5f, 0.625f, 0.75f, 0.875f, 1};
// A float only because it shares an expression with the numbers of the example; valueOf turns it
// into the integer 4.
constexpr float kSmallCount = 4;

// Makes the evaluator's input from the numbers and buffers of an example. Values that the example
// does not give depend on the order in which blocks and members are visited, so each program gets
// a fresh Binder: then both doors see the same numbers. The example is held by reference and has
// to outlive it.
class Binder {
  public:
    Binder(const Example& example) : example_(example), input_{.memory = example.buffers} {}

    // Blocks lie in memory alike through all doors, so one program speaks for all.
    EvalInput inputFor(const frontend::Program& program) {
        // One group, the first, which is what figuresOf counts on when it divides by the size of a
        // single group.
        input_.values["gl_WorkGroupID"] = {0, 0, 0};
        input_.values["gl_NumWorkGroups"] = {1, 1, 1};
        // Later shaders read what the first one writes, so only its inputs come from outside.
        // Inputs without a number in the example are left out of the values.
        for (const frontend::Varying& input : program.shaders()[0].inputs)
            if (example_.numbers.contains(input.name))
                input_.values[input.name] = valueOf(input.name, input.shape);
        // Resources without members keep what the example put into its buffers. A block that two
        // shaders declare under one name has one place in memory, where the later fill stands.
        for (const frontend::Shader& shader : program.shaders()) {
            for (const frontend::Resource& resource : shader.resources)
                if (!resource.members.empty()) fill(resource);
            if (shader.pushedBlock) fill(*shader.pushedBlock);
        }
        return input_;
    }

    // There is no reflected program to ask for names and types here, so the arguments are those
    // that the example lists, and nothing is filled in for one that it forgets.
    EvalInput inputForKernel() {
        const std::array<uint32_t, 3>& size = example_.groupSize;
        input_.values["gl_WorkGroupID"] = input_.values["#global_offset"] = {0, 0, 0};
        input_.values["#num_groups"] = {1, 1, 1};
        // Global and local size are equal, which agrees with the single group above.
        input_.values["#global_size"] = input_.values["#local_size"] = {size.begin(), size.end()};
        for (const auto& [name, value] : example_.numbers) {
            // The type follows from the value: 0.125 becomes a float, 1000 an integer. A float
            // argument of a kernel therefore needs a fraction in the table; 2.0 would be passed as
            // the integer 2.
            const bool isFloat = value[0] != std::floor(value[0]);
            input_.values[name] = valueOf(name, {isFloat ? Shape::Float : Shape::Int});
        }
        return input_;
    }

  private:
    // Gives one word for each component. A number from the example needs at least as many values
    // as the shape has components, since at() throws on a shorter list; values beyond that are
    // ignored.
    Words valueOf(const std::string& name, const Shape& shape) {
        const auto given = example_.numbers.find(name);
        const bool isFloat = shape.scalar == Shape::Float;
        Words words;
        for (uint32_t i = 0; i < shape.rows * shape.columns; ++i) {
            // Missing floats go round the seven small numbers: a first vec4 gets 0.25, 0.375, 0.5
            // and 0.625, the next one 0.75, 0.875, 1 and again 0.25. Integers do not move next_.
            const float value = given != example_.numbers.end() ? given->second.at(i)
                                : isFloat ? kSmallNumbers[next_++ % std::size(kSmallNumbers)]
                                          : kSmallCount;
            // A float is stored as its bits, 0.5 as 0x3F000000, while an integer is converted, 7.0
            // to 7. Integers in the table must not be negative, as C++ does not define that
            // conversion.
            words.push_back(isFloat ? std::bit_cast<uint32_t>(value)
                                    : static_cast<uint32_t>(value));
        }
        return words;
    }

    void fill(const frontend::Resource& block) {
        Words& words = input_.memory[block.name];
        // Rounds up to whole words, so 18 bytes take 5. Words that the example gave stay unless a
        // member covers them or they lie beyond the block; added ones, such as padding, are 0.
        words.resize((block.byteSize + 3) / 4);
        for (const frontend::Member& member : block.members)
            member.write(valueOf(member.name, member.shape), words);
        // As OpenGL calls it
        if (!block.blockName.empty()) input_.memory[block.blockName] = words;
    }

    const Example& example_;
    EvalInput input_;
    // Counts the floats handed out so far, across all blocks of the program.
    size_t next_ = 0;
};

// ---- through the doors

constexpr uint32_t kRuns = 4;  // each with other vertices

// An empty complaint means that the program linked and computed right. When a link fails, the
// counts may stay 0.
struct Figures {
    uint32_t instCount = 0, registerCount = 0;
    double executedCount = 0;
    std::string complaint;
};

// Of what the chip has run since somebody set the count to 0.
Figures figuresOf(const Example& example, const ztHINTS& hints, std::string complaint) {
    // A draw is divided by 4 runs, a group of 64 items by 4 * 64 = 256, so 25600 executed
    // instructions are shown as 100.0 for each item.
    const double itemCount =
        kRuns * example.groupSize[0] * example.groupSize[1] * example.groupSize[2];
    // Instructions of both stages add up, but of the registers the larger number counts: 3 and 5
    // give 5.
    return {hints.vsInstCount + hints.psInstCount, std::max(hints.vsTempCount, hints.psTempCount),
            static_cast<double>(mcCosts.instructions) / itemCount, std::move(complaint)};
}

// Links the program once more only so that the rewrites can be watched; the profile is thrown away
// and the status ignored. It is called between the run and figuresOf, so nothing in here may
// execute on the chip and change mcCosts.
void countRewrites(frontend::Program& program, TZC_HW_CONFIG& chip, Rewrites& rewrites) {
    TZC_SYSTEM_CONTEXT context = {&chip, nullptr, ztoSHADER_AllocateVidMem, ztoSHADER_FreeVidMem};
    TZC_PROGRAM_LINK_PARAM request = program.linkRequest(&context);
    TZC_PROGRAM_EXECUTABLE_PROFILE pep;
    (void)tzcInitializePEP(&pep);
    rewrites.watch([&] { (void)tzcLinkProgram(&request, &pep, nullptr); });
    (void)tzcFinalizePEP(&pep);
}

Figures throughVulkan(const Example& example, Rewrites& rewrites) {
    TZC_HW_CONFIG chip = useChip("full");
    frontend::Program program(frontend::compileGlsl(sourcesOf(example)));
    std::vector<NUR_Shader*> shaders;
    // These are bare pointers into the program, which keeps the ownership and so has to outlive
    // their use.
    for (const frontend::Shader& shader : program.shaders()) shaders.push_back(shader.nur.get());
    const LinkedProgram linked(shaders, {.chip = chip,
                                         .input = Binder(example).inputFor(program),
                                         .runs = kRuns,
                                         .driverOptions = frontend::kDriverOptions});
    // Set to 0 after the link and right before the comparison, which is what executes the program.
    // If the link has a complaint nothing runs, and the executed count stays 0.
    mcCosts = {};
    const std::string complaint = linked.complaint.empty() ? linked.difference() : linked.complaint;
    countRewrites(program, chip, rewrites);
    return figuresOf(example, linked.states.hints, complaint);
}

void build(const Example& example, LegacyProgram& program) {
    const auto add = [&](frontend::legacy::ShaderPtr shader) {
        // Ownership passes from one kind of smart pointer to the other; release() keeps the first
        // from freeing the shader as well.
        program.add(LegacyShaderPtr(shader.release()));
    };
    if (example.isKernel())
        return add(frontend::translateOpenCl(frontend::compileOpenCl(textOf(example.files[0]))));
    for (frontend::legacy::ShaderPtr& shader : frontend::legacy::compile(sourcesOf(example)))
        add(std::move(shader));
}

Figures throughLegacy(const Example& example, Rewrites& rewrites) {
    useChip("full");
    const uint32_t flags = useKernelLevel(ztNURCG_FULL_LINKER);
    LegacyProgram sources, linked;
    // Built twice because linking works on the program itself: one copy stays as it was compiled
    // and is the reference that the linked one is compared with.
    build(example, sources);
    build(example, linked);
    ztSTATUS status;
    rewrites.watch([&] { status = linked.link(flags); });
    if (status != ztSTATUS_OK) return {.complaint = "status " + std::to_string(status)};
    Binder binder(example);
    // Even here the layout of the blocks comes from a compilation for Vulkan. That program is a
    // temporary, which is enough because the input is returned by value.
    const EvalInput input =
        example.isKernel()
            ? binder.inputForKernel()
            : binder.inputFor(frontend::Program(frontend::compileGlsl(sourcesOf(example))));
    mcCosts = {};
    const std::string complaint =
        difference(sources, linked, {.chip = "", .input = input, .runs = kRuns});
    return figuresOf(example, *linked.state.hints, complaint);
}

}  // namespace

int main() {
    frontend::legacy::installCompilers();
    Rewrites rewrites;
    bool isRight = true;
    double totals[2] = {};
    std::vector<std::pair<std::string, Expense>> expenses;
    // Reads mcCosts as the last program left it, so it has to be called directly after the run,
    // before another program sets the count to 0.
    const auto print = [&](const Figures& figures, double& total, const std::string& program) {
        expenses.push_back({program, {figures.complaint.empty(), mcCosts}});
        std::printf("%8u %9u %9.1f", figures.instCount, figures.registerCount,
                    figures.executedCount);
        total += figures.executedCount;
        isRight = isRight && figures.complaint.empty();
        if (!figures.complaint.empty()) std::printf("\n%s\n", figures.complaint.c_str());
    };
    // Each door takes 28 characters, 8 + 1 + 9 + 1 + 9, in the headings, the rows and the totals;
    // change the widths together.
    std::printf("%-24s%28s%28s\n%24s", "", "as Vulkan", "as OpenGL or OpenCL", "");
    for (int door = 0; door < 2; ++door)
        std::printf("%8s %9s %9s", "insts", "registers", "executed");
    for (const Example& example : kExamples) {
        std::printf("\n%-24s", example.name);
        // Kernels have no Vulkan column, and blanks keep the legacy figures in their place. The
        // Vulkan total therefore covers fewer examples than the other.
        if (example.isKernel())
            std::printf("%28s", "");
        else
            print(throughVulkan(example, rewrites), totals[0],
                  example.name + std::string(", Vulkan"));
        print(throughLegacy(example, rewrites), totals[1], example.name + std::string(", legacy"));
    }
    std::printf("\n%-24s%28.1f%28.1f\n", "all", totals[0], totals[1]);
    rewrites.print();
    // &= evaluates its right side even after a failure, so every program is held against its
    // budget; && would stop asking at the first one that fails.
    for (const auto& [program, expense] : expenses)
        isRight &= keepsBudget(TZC_PROJECT_ROOT "/tests/budget.txt", program, expense);
    return isRight ? 0 : 1;
}
