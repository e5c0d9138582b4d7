// Programs whose functions, kernels and constants lie in several sources compute what they do in
// one, on every road.
#include <gmock/gmock.h>

#include <optional>
#include <random>

#include "bed/legacy/checker.h"
#include "bed/legacy/kernel.h"
#include "bed/seeds.h"
#include "opencl.h"

namespace {

constexpr uint32_t kItems = 4, kWordsOfAnItem = 8;

// Each @ and a letter stands for a random piece.
class Writer {
  public:
    explicit Writer(uint32_t seed) : random_(seed) {}

    // What all sources have in common, and then one definition each.
    std::vector<std::string> pieces() {
        std::vector<std::string> pieces = {
            "struct Pair { int key; short values[3]; };\n"
            "static int twice(int a) { char both[] = {a, a}; return both[0] + both[a & 1]; }\n"};
        const auto add = [&](const std::string& head, const std::string& body) {
            pieces[0] += head + ";\n";
            pieces.push_back(head.substr(head.find(' ') * head.starts_with("extern")) + body);
        };
        for (const char* name : {"t0", "t1"})
            add(std::string("extern constant int ") + name + "[4]", fill(" = {@n, -@n, 7, @n};\n"));
        for (const uint32_t count = 1 + below(3); functions_ < count; ++functions_)
            add("int f" + std::to_string(functions_) + "(int a, int* v, struct Pair p)",
                fill("{ @D @S @S @S return @i; }\n"));
        for (const std::string name : {"k0", "k1"})
            add("kernel void " + name + "(global int* out, int a)",
                fill("{ const int id = get_global_id(0); int v[4] = {id, a, 3, @n};"
                     "struct Pair p = {id, {a, 5, -id}}; @D @S @S @S" +
                     std::string(name == "k1" && below(2) ? "k0(out, @i);" : "") +
                     "out[8 * id + @n] += @i; out[8 * id + 4 + @n] = own[0] + v[@n] + p.key; }\n"));
        return pieces;
    }

  private:
    uint32_t below(uint32_t count) { return random_() % count; }
    const char* oneOf(std::initializer_list<const char*> all) {
        return all.begin()[below(all.size())];
    }
    std::string fill(std::string_view form) {
        std::string text;
        for (size_t at = 0; at < form.size(); ++at)
            text += form[at] == '@' ? piece(form[++at]) : std::string(1, form[at]);
        return text;
    }
    std::string piece(char kind) {
        if (kind == 'n') return std::to_string(below(4));
        if (kind == 'D') return fill("int own[5] = {a, @n, 2, @n, 4};");
        if (kind == 'F') return "f" + std::to_string(below(functions_));
        if (kind == 'S')
            return fill(oneOf({"own[@i & 3] = @i;", "v[@i & 3] += @i;", "p.key = @i;",
                               "p.values[@n % 3] ^= @i;", "if (@i > @i) { @S }",
                               "for (int i = 0; i < 3; i++) { own[i] += @i; }", "a -= @i;"}));
        const bool isLeaf = ++depth_ > 3 || below(3) == 0;
        const std::string text =
            fill(isLeaf ? oneOf({"a", "@n", "own[@n]", "v[@n]", "p.key", "t0[@n]"})
                 : functions_ && below(4) == 0
                     ? oneOf({"@F(@i, own, p)", "@F(@i, v, p)"})
                     : oneOf({"(@i + @i)", "(@i * @n)", "(@i ^ @i)", "(@i < @i ? @i : @i)",
                              "t1[@i & 3]", "own[@i & 3]", "p.values[(@i & 1) + 1]", "twice(@i)"}));
        --depth_;
        return text;
    }

    std::mt19937 random_;
    uint32_t functions_ = 0, depth_ = 0;
};

// Nothing when the kernel needs more registers than the chip has.
std::optional<std::vector<int32_t>> run(const ztSHADER* program, const char* name, uint32_t flags) {
    Kernel kernel(program, name);
    const ztSTATUS status = kernel.link(flags);
    if (status == ztSTATUS_NOT_FOUND) return std::nullopt;
    EXPECT_EQ(status, ztSTATUS_OK);
    std::vector<KernelArgument> arguments = {std::vector<int32_t>(kItems * kWordsOfAnItem),
                                             std::vector{2}};
    try {
        kernel.run(arguments, {{kItems, 1, 1}, {2, 1, 1}});
    } catch (const McError& error) {
        ADD_FAILURE() << error.what << kernel.listing();
    }
    return arguments[0].as<int32_t>();
}

TEST(JoinedPrograms, ComputeWhatTheyDoInOnePiece) {
    frontend::legacy::installCompilers();
    for (const uint32_t seed : seeds(3)) {
        const std::vector<std::string> pieces = Writer(seed).pieces();
        std::vector<std::string> texts(2 + seed % 2, pieces[0]);
        std::string whole = pieces[0];
        std::mt19937 random(seed);
        for (size_t i = 1; i < pieces.size(); ++i) {
            whole += pieces[i];
            texts[random() % texts.size()] += pieces[i];
        }
        SCOPED_TRACE(testing::Message() << "seed " << seed << testing::PrintToString(texts));
        std::vector<frontend::Spirv> modules;
        for (const std::string& text : texts) modules.push_back(frontend::compileOpenCl(text));
        const frontend::Spirv onePiece = frontend::compileOpenCl(whole);
        for (const uint32_t level : {ztNURCG_FULL_LINKER, ztNURCG_NUR, ztNURCG_LEGACY}) {
            useChip("full");
            const uint32_t flags = useKernelLevel(level);
            const auto expected = frontend::translateOpenCl(onePiece);
            const auto merged = frontend::linkOpenCl(modules);
            EXPECT_THAT(checkShader(merged.get()), testing::IsEmpty());
            for (const char* name : {"k0", "k1"}) {
                const auto results = run(merged.get(), name, flags);
                const auto wanted = run(expected.get(), name, flags);
                const bool fits = results && wanted;
                ASSERT_TRUE(fits || level != ztNURCG_FULL_LINKER);  // the only one that spills
                if (fits) {
                    ASSERT_EQ(*results, *wanted) << name << " at level " << level;
                }
            }
            ASSERT_FALSE(HasFailure());
        }
    }
}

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
        const auto program = frontend::linkOpenCl(modules);
        EXPECT_THAT(checkShader(program.get()), testing::IsEmpty());
        for (const auto& [name, expected] : cases) {
            Kernel kernel(program.get(), name);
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
