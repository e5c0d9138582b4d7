// Programs whose functions, kernels and constants lie in several sources compute what they do in
// one, on every road.
#include <gmock/gmock.h>

#include <optional>
#include <random>

#include "bed/legacy/checker.h"
#include "bed/legacy/kernel.h"
#include "bed/seeds.h"
#include "frontend/opencl/random_images.h"
#include "frontend/random_text.h"
#include "opencl.h"

namespace {

// The kernels write to out[8 * id] up to out[8 * id + 7], so no two items share a word and their
// order does not change the result. The size of the output buffer follows from both numbers.
constexpr uint32_t kItems = 4, kWordsOfAnItem = 8;

// Writes random programs that are valid however their definitions are spread. A template holds @
// and a letter, for which piece() supplies the text, often from a further template. Indices are
// masked or reduced to fit their array, so the programs stay within bounds.
class Writer final : TextWriter {
  public:
    explicit Writer(uint32_t seed) : TextWriter(seed) {}

    // What all sources have in common, and then one definition each.
    std::vector<std::string> pieces() {
        // twice is static because every module contains this piece, and a function with external
        // linkage would then be defined several times.
        std::vector<std::string> pieces = {
            "struct Pair { int key; short values[3]; };\n"
            "static int twice(int a) { char both[] = {a, a}; return both[0] + both[a & 1]; }\n"};
        const auto add = [&](const std::string& head, const std::string& body) {
            pieces[0] += head + ";\n";
            // The declaration keeps the word extern and the definition drops it. The product is 6
            // for a head that starts with "extern", and 0 for others, which are kept whole.
            pieces.push_back(head.substr(head.find(' ') * head.starts_with("extern")) + body);
        };
        for (const char* name : {"t0", "t1"})
            add(std::string("extern constant int ") + name + "[4]", fill(" = {@n, -@n, 7, @n};\n"));
        // functions_ goes up only after the body is written, so a body can call just the functions
        // before it: f0 calls none, and f2 may call f0 and f1. This rules out recursion. The count
        // is drawn once, at the start of the loop.
        for (const uint32_t count = 1 + below(3); functions_ < count; ++functions_)
            add("int f" + std::to_string(functions_) + "(int a, int* v, struct Pair p)",
                fill("{ @D @S @S @S return @i; }\n"));
        // k1 comes second and in some programs calls k0 as a plain function, which may then lie in
        // another module. k0 writes to the words of the same item, so the call brings no conflict
        // between items.
        for (const std::string name : {"k0", "k1"})
            add("kernel void " + name + "(global int* out, int a)",
                fill("{ const int id = get_global_id(0); int v[4] = {id, a, 3, @n};"
                     "struct Pair p = {id, {a, 5, -id}}; @D @S @S @S" +
                     std::string(name == "k1" && below(2) ? "k0(out, @i);" : "") +
                     "out[8 * id + @n] += @i; out[8 * id + 4 + @n] = own[0] + v[@n] + p.key; }\n"));
        return pieces;
    }

  private:
    std::string piece(char kind) override {
        if (kind == 'n') return std::to_string(below(4));
        if (kind == 'D') return fill("int own[5] = {a, @n, 2, @n, 4};");
        if (kind == 'F') return "f" + std::to_string(below(functions_));
        if (kind == 'S')
            return fill(oneOf({"own[@i & 3] = @i;", "v[@i & 3] += @i;", "p.key = @i;",
                               "p.values[@n % 3] ^= @i;", "if (@i > @i) { @S }",
                               "for (int i = 0; i < 3; i++) { own[i] += @i; }", "a -= @i;"}));
        // The increment stands first so that it happens in any case and matches the decrement
        // below. An expression more than three deep becomes a leaf, which ends the nesting.
        const bool isLeaf = ++depth_ > 3 || below(3) == 0;
        // A call is offered only when a function exists already; otherwise @F would have nothing
        // to choose from. Both own and v have at least four elements, which is what a called
        // function may touch through its pointer.
        const std::string text =
            fill(isLeaf ? oneOf({"a", "@n", "own[@n]", "v[@n]", "p.key", "t0[@n]"})
                 : functions_ && below(4) == 0
                     ? oneOf({"@F(@i, own, p)", "@F(@i, v, p)"})
                     : oneOf({"(@i + @i)", "(@i * @n)", "(@i ^ @i)", "(@i < @i ? @i : @i)",
                              "t1[@i & 3]", "own[@i & 3]", "p.values[(@i & 1) + 1]", "twice(@i)"}));
        --depth_;
        return text;
    }

    uint32_t functions_ = 0, depth_ = 0;
};

// One text for each module, and one with all of it.
struct Sources {
    // The first piece is common to all, and the others go to any of the modules.
    Sources(std::span<const std::string> pieces, uint32_t seed)
        : texts(2 + seed % 2, pieces[0]), whole(pieces[0]) {
        // Seeded by the same number as the text, so one seed reproduces both the program and its
        // split. The first piece declares everything, hence any split compiles, even one that
        // leaves a module with no definition of its own.
        std::mt19937 random(seed);
        for (const std::string& piece : pieces.subspan(1)) {
            whole += piece;
            texts[random() % texts.size()] += piece;
        }
        for (const std::string& text : texts) modules.push_back(frontend::compileOpenCl(text));
        onePiece = frontend::compileOpenCl(whole);
    }

    std::vector<std::string> texts;
    std::string whole;
    std::vector<frontend::Spirv> modules;
    frontend::Spirv onePiece;
};

// What the kernel leaves in its arguments. Nothing when it needs more registers than the chip has.
using Results = std::optional<std::vector<std::vector<std::byte>>>;

// Links and runs one kernel and returns the raw bytes of its arguments, so that two programs can
// be compared whatever the types. The arguments are taken by value, so two runs that are compared
// start alike.
Results resultsOf(Kernel& kernel, uint32_t flags, std::vector<KernelArgument> arguments,
                  const KernelRange& range) {
    const ztSTATUS status = kernel.link(flags);
    if (status == ztSTATUS_NOT_FOUND) return std::nullopt;
    EXPECT_EQ(status, ztSTATUS_OK);
    try {
        kernel.run(arguments, range);
    } catch (const McError& error) {
        ADD_FAILURE() << error.what << kernel.listing();
    }
    // Constructed in place so that the optional holds an empty list. A plain Results would hold
    // nothing, and the pushes below need a list.
    Results results(std::in_place);
    for (KernelArgument& argument : arguments) results->push_back(std::move(argument.bytes));
    return results;
}

// A kernel that does not fit is excused at the lower levels, and then nothing is compared, even if
// the other program did run. The assertions leave only this function, so callers ask HasFailure()
// afterwards to stop.
void expectSame(const Results& merged, const Results& onePiece, uint32_t level) {
    const bool fits = merged && onePiece;
    ASSERT_TRUE(fits || level != ztNURCG_FULL_LINKER);  // the only one that spills
    if (fits) {
        ASSERT_EQ(*merged, *onePiece);
    }
}

// Each program is compiled to SPIR-V once for a seed, and then translated, or linked from its
// modules, anew for each level.
TEST(JoinedPrograms, ComputeWhatTheyDoInOnePiece) {
    frontend::legacy::installCompilers();
    for (const uint32_t seed : seeds(3)) {
        const Sources sources(Writer(seed).pieces(), seed);
        SCOPED_TRACE(testing::Message()
                     << "seed " << seed << testing::PrintToString(sources.texts));
        for (const uint32_t level : {ztNURCG_FULL_LINKER, ztNURCG_NUR, ztNURCG_LEGACY}) {
            useChip("full");
            const uint32_t flags = useKernelLevel(level);
            const auto onePiece = frontend::translateOpenCl(sources.onePiece);
            const auto merged = frontend::linkOpenCl(sources.modules);
            EXPECT_THAT(checkShader(merged.get()), testing::IsEmpty());
            for (const char* name : {"k0", "k1"}) {
                SCOPED_TRACE(testing::Message() << name << " at level " << level);
                // Gives both programs the same start: 32 zeros for the output and 2 for a, with
                // four items in two groups.
                const auto leaves = [&](const frontend::legacy::ShaderPtr& program) {
                    Kernel kernel(program.get(), name);
                    return resultsOf(
                        kernel, flags,
                        {std::vector<int32_t>(kItems * kWordsOfAnItem), std::vector{2}},
                        {{kItems, 1, 1}, {2, 1, 1}});
                };
                expectSame(leaves(merged), leaves(onePiece), level);
            }
            // Stops at the first level that fails, so the log shows one program instead of many.
            ASSERT_FALSE(HasFailure());
        }
    }
}

// Each work item gives digits[i] of a copy that it has turned round, and that of its neighbour.
std::string programText(const std::string& name, const std::string& digits) {
    // The name goes into the kernel and its constant array alike, so two such texts can be joined
    // without a clash.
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
    // With turn = 1 the copy of a is own = {4, 1, 2, 3}. Item 0 gives 10 * 4 plus the 1 of its
    // neighbour, 41, and item 1 gives 10 + 4 = 14. The array of a has five elements and that of b
    // four, but this turn reads only the first four. If b read the constants of a, its results
    // would be those of a.
    const std::pair<const char*, std::vector<int32_t>> cases[] = {{"a", {41, 14, 23, 32}},
                                                                  {"b", {85, 58, 67, 76}}};
    for (const uint32_t level : {ztNURCG_FULL_LINKER, ztNURCG_NUR, ztNURCG_LEGACY}) {
        useChip("full");
        const uint32_t flags = useKernelLevel(level);
        const auto program = frontend::linkOpenCl(modules);
        EXPECT_THAT(checkShader(program.get()), testing::IsEmpty());
        for (const auto& [name, expected] : cases) {
            Kernel kernel(program.get(), name);
            // Unlike the random programs, these must link at every level tried here, so a lack of
            // registers counts as a failure.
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

// The items of a group lie in several rows of the grid.
TEST(JoinedPrograms, NoItemOfAWideGridMeetsTheArrayOfAnother) {
    frontend::legacy::installCompilers();
    // An item fills its four slots with y to y + 3 and reads back the one that must hold y. The
    // barrier lies between, so the whole group has written before anyone reads, and an array
    // shared with an item of another row would show. The two sizes give the kernels private arrays
    // of 16 and 24 bytes.
    const auto textOf = [](const std::string& name, const std::string& size) {
        return "kernel void " + name + "(global uint* wrong) { uint own[" + size + R"(];
            const uint x = get_global_id(0), y = get_global_id(1);
            for (uint i = 0; i < 4; ++i) own[(x + i) & 3] = y + i;
            barrier(CLK_LOCAL_MEM_FENCE);
            if (own[x & 3] != y) atomic_inc(wrong);
        })";
    };
    const frontend::Spirv modules[] = {frontend::compileOpenCl(textOf("a", "4")),
                                       frontend::compileOpenCl(textOf("b", "6"))};
    for (const uint32_t level : {ztNURCG_FULL_LINKER, ztNURCG_NUR, ztNURCG_LEGACY}) {
        useChip("full");
        const uint32_t flags = useKernelLevel(level);
        const auto program = frontend::linkOpenCl(modules);
        for (const char* name : {"a", "b"}) {
            Kernel kernel(program.get(), name);
            // The counter must still be zero, which is four zero bytes. An empty result differs
            // from that too, so a kernel that does not fit fails here.
            EXPECT_EQ(resultsOf(kernel, flags, {std::vector{0u}}, {{512, 16, 1}, {16, 16, 1}}),
                      Results({std::vector<std::byte>(sizeof(uint32_t))}))
                << name << " at level " << level << "\n"
                << kernel.listing();
        }
    }
}

class JoinedImages : public images::Images {
  protected:
    // Runs k of the given program on fresh arguments: the images first, then two samplers, then
    // eight floats, in the order in which the kernel takes them.
    Results leaves(const frontend::legacy::ShaderPtr& program) const {
        const std::vector<images::Image> given = ImageWriter::givenImages();
        std::vector<KernelArgument> arguments;
        for (const images::Image& image : given) arguments.push_back(image.argument(true));
        for (const uint32_t sampler : {0u, 0u}) arguments.push_back(std::vector{sampler});
        arguments.push_back(std::vector{0.3f, 0.8f, 1.f, 2.f, 0.6f, 0.1f, 0.f, -1.f});
        Kernel kernel(program.get(), "k");
        // Has to come before resultsOf, which links the kernel.
        if (usesDirectives_) patch(kernel, given);
        return resultsOf(kernel, flags_, std::move(arguments), {{2, 1, 1}, {1, 1, 1}});
    }
};

TEST_F(JoinedImages, ReachTheFunctionsOfOtherPrograms) {
    using images::Way;
    for (const uint32_t seed : seeds(4)) {
        // The pieces belong to a temporary writer. Sources copies them into its own strings before
        // the statement ends, so nothing refers to them later.
        const Sources sources(ImageWriter(seed).pieces, seed);
        SCOPED_TRACE(testing::Message() << "seed " << seed << "\n" << sources.whole);
        // Plain instructions are tried only with the full linker, the directives at all three
        // levels.
        for (const auto& [way, level] :
             {std::pair{Way::Instructions, ztNURCG_FULL_LINKER},
              std::pair{Way::DirectivesWithInstructions, ztNURCG_FULL_LINKER},
              std::pair{Way::DirectivesWithInstructions, ztNURCG_NUR},
              std::pair{Way::DirectivesWithInstructions, ztNURCG_LEGACY}}) {
            SCOPED_TRACE(testing::Message() << "way " << int(way) << " at level " << level);
            // The way is chosen before the programs are linked and translated, and both then run
            // under the same way and flags.
            take(way);
            flags_ = useKernelLevel(level);
            const auto merged = frontend::linkOpenCl(sources.modules);
            EXPECT_THAT(checkShader(merged.get()), testing::IsEmpty());
            expectSame(leaves(merged), leaves(frontend::translateOpenCl(sources.onePiece)), level);
            ASSERT_FALSE(HasFailure());
        }
    }
}

}  // namespace
