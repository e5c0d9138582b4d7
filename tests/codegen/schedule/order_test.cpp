// Which order the scheduler gives small blocks.
#include <gmock/gmock.h>

#include "bed/nur/passes.h"
#include "bed/nur/text/shader_text.h"
#include "bed/option_word.h"
#include "codegen/passes.h"
#include "hep_test.h"
#include "nur/views.h"

using testing::HasSubstr;

namespace {

// The snippets are placed behind these declarations, so a test names only its instructions. The
// globals a to f carry results from one instruction to the next, while v is an input that no
// snippet writes, so reading it never makes one instruction wait for another.
constexpr char kHead[] = R"(VK:fragment
level 6
struct Data { vec4 a; }
struct Data buffer layout(std430 set=0 binding=0) data;
sampler2D uniform layout(set=1 binding=0) tex;
sampler2D[4] uniform layout(set=1 binding=2) textures;
image_2d uniform layout(set=1 binding=1) picture;
vec4 in v;
vec4 global a; vec4 global b; vec4 global c; vec4 global d; vec4 global e; vec4 global f;
ivec2 global i;
)";

// The instructions' old places in their new order.
std::string orderOf(const std::string& code, const std::string& options = "",
                    const std::string& more = "") {
    const ShaderPtr shader =
        readShader(kHead + more + "function @main(void)(vec4 outparm returned) {\n" + code + "\n}");
    char place = '0';
    // Places are characters counted up from '0', so the first ten instructions of a block read as
    // digits. The number travels in sourceLine when the pass moves an instruction, and the loop
    // below reads it back in the new order. Labels and jumps are counted as well.
    for (NUR_Inst* inst : tzc::instsOf(shader->mainFunction)) inst->sourceLine = place++;
    // A caller's options are joined to this one string, which is why each of them has to begin
    // with a colon.
    Compiler compiler(shader.get(), useChip(), 0, "-IS:on:reg_count:14" + options);
    EXPECT_EQ(compiler.run(TZC_PASS(TZC_IS)), "");
    std::string order;
    for (const NUR_Inst* inst : tzc::instsOf(shader->mainFunction))
        order += static_cast<char>(inst->sourceLine);
    return order;
}

// The ADD at place 1 needs the load at 0, and the MUL at 3 needs the MUL at 2. Only the two MULs
// can fill the wait for the texture, so a scheduled block reads 0231, and 0123 means that it was
// left alone.
constexpr char kLoadAndWork[] = R"(
    TEXLD a, tex, v.xy
    ADD b, a, v
    MUL c, v, v
    MUL d, c, v)";

TEST(Schedule, PutsOtherWorkBetweenALoadAndItsUse) {
    EXPECT_EQ(orderOf(kLoadAndWork), "0231");
    EXPECT_EQ(orderOf(kLoadAndWork, ":algorithm:0"), "0231");
    // The two places that are cut off belong to the loads, 1 and 3, and may come either way round.
    // What counts is that both loads precede the arithmetic, which has to run as 0, 2, 4.
    EXPECT_EQ(orderOf("MUL c, v, v\nLOAD a, data, 0u\nADD b, a, c\nLOAD d, data, 0u\nADD e, d, b")
                  .substr(2),
              "024");
    // Two loads that meet: the work of the one path fills the gaps of the other.
    EXPECT_EQ(orderOf("MUL c, v, v\nTEXLD a, tex, c.xy\nTEXLD b, tex, c.zw\nADD d, a, b\n"
                      "MUL e, c, v\nMUL f, e, v",
                      ":texld_cycles:64"),
              "014253");
    // Label and jump are places 0 and 5 and have to stay at the ends of the loop. Between them the
    // order is the same as above, shifted by one: 0231 becomes 1342.
    EXPECT_EQ(orderOf(std::string("LABEL top:\n") + kLoadAndWork + "\nJMPC.gt top, b.x, d.x"),
              "013425");
}

TEST(Schedule, LetsAKillComeAsEarlyAsItCan) {
    // The kill at 3 depends on the MUL at 2 alone, so these two can go in front of the load, and a
    // killed pixel need not wait for the texture.
    const char* code = "TEXLD a, tex, v.xy\nMUL b, a, a\nMUL c, v, v\nKILL.gt c.x, 1.0";
    EXPECT_EQ(orderOf(code), "2301");
    EXPECT_EQ(orderOf(code, ":algorithm:0"), "2301");
    // Of two the one that has less in front of it
    const char* two =
        "TEXLD a, tex, v.xy\nMUL b, v, v\nMUL c, b, b\nKILL.gt c.x, 1.0\nADD d, v, v\n"
        "KILL.gt d.x, 1.0\nMUL e, a, a";
    // The kill at 5 needs just the ADD at 4, while the one at 3 needs the MULs at 1 and 2. So 4 5
    // come first, then 1 2 3, and the load at 0 with its reader at 6 ends the block.
    EXPECT_EQ(orderOf(two, ":algorithm:0"), "4512306");
    EXPECT_EQ(orderOf(two), "4512306");
    // With this mask the load keeps its place at the front, but the kill at 3 still passes the MUL
    // at 2, whose result it doesn't need.
    EXPECT_EQ(orderOf("TEXLD a, tex, v.xy\nMUL c, v, v\nMUL b, c, v\nKILL.gt c.x, 1.0",
                      ":algorithm:0:fw_heuristics:0x2008"),
              "0132");
}

TEST(Schedule, UsesWhatACallHasGivenBeforeItLoadsATexture) {
    // In both blocks the ADD is independent of the load, and only its source differs. Reading
    // returned keeps it in front of the load; reading the plain global c lets the load go first.
    EXPECT_EQ(orderOf("ADD b, returned, v\nTEXLD a, tex, v.xy\nMUL c, a, a"), "012");
    EXPECT_EQ(orderOf("ADD b, c, v\nTEXLD a, tex, v.xy\nMUL c, a, a"), "102");
}

// There the copy can have its original's register.
TEST(Schedule, CopiesBehindTheLastReaderOfTheOriginal) {
    // The DP4 is the last to read v, so the copy moves from place 0 to right behind it. In the
    // next block the last reader of v is the MUL at 2, and the copy follows that one.
    EXPECT_EQ(orderOf("MOV a, v\nDP4 b.x, v, v\nADD a.y, a.y, b.x"), "102");
    EXPECT_EQ(orderOf("MOV a, v\nMUL b, v, v\nMUL c, b, v\nADD d, a, c"), "1203");
    // What reads or writes the copy, or writes the original, stays behind it.
    EXPECT_EQ(orderOf("MOV a, b\nADD c, a, b\nMUL d, b, c"), "012");
    // The ADD writes a channel of the copy. Were the MOV to come later, it would overwrite a.x
    // with the old b.x.
    EXPECT_EQ(orderOf("MOV a, b\nADD a.x, b.x, b.y\nMUL d, a, a"), "012");
    // Here the original is overwritten, so a copy made after the ADD would pick up the new b.
    EXPECT_EQ(orderOf("MOV a, b\nADD b, b, v\nMUL d, a, b"), "012");
    // A copy that reorders the channels stays where it is, although nothing between it and its
    // reader touches a.
    EXPECT_EQ(orderOf("MOV a, b.wzyx\nMUL c, b, b\nMUL d, a, c"), "012");
    EXPECT_EQ(orderOf("MOV a, b\nMOV c, b\nMUL d, a, c"), "102");
    // The load reads i only as the index into textures, and that is enough to hold the copy in
    // front of it.
    EXPECT_EQ(orderOf("MOV i, ivec2 a\nTEXLD c, textures[i.x], a.xy\nMUL d, c, c"), "012");
    // An index may lead to the copy, or to what is copied.
    const char* list = "vec4[3] global list;\n";
    // The value of i.x is not known here, so list[i.x] has to be taken for list[1]: as a read of
    // the copy in this line, as a write to the original in the next.
    EXPECT_EQ(orderOf("MOV list[1], b\nADD c, list[i.x], b\nMUL d, c, c", "", list), "012");
    EXPECT_EQ(orderOf("MOV a, list[1]\nADD list[i.x], b, list[1]\nMUL d, a, a", "", list), "012");
}

TEST(Schedule, KeepsTheOrderWhereItsOptionsSaySo) {
    // Each of these options by itself must leave the block as written. The limit of 3 in
    // bb_ceiling is one less than the block's four instructions; the check after the loop shows
    // that a limit of 4 lets it through.
    for (const char* options :
         {":bb_ceiling:3", ":algorithm:2", ":algorithm:0:fw_heuristics:0x2000",
          ":algorithm:0:is_forward:off", ":algorithm:0:fw_heuristics:0x2877:ai:100", ":as:1000000",
          ":ab:100", ":af:1000000"}) {
        EXPECT_EQ(orderOf(kLoadAndWork, options), "0123") << options;
    }
    EXPECT_EQ(orderOf(kLoadAndWork, ":bb_ceiling:4"), "0231");
    const char* arithmetic = "MUL a, v, v\nMUL b, a, a\nMUL c, v, v";
    // Nothing in this block loads, and it keeps its order until lli_only is turned off. Then the
    // independent MUL at 2 goes between the one at 0 and its reader at 1.
    EXPECT_EQ(orderOf(arithmetic, ":re_issue:on"), "012");
    EXPECT_EQ(orderOf(arithmetic, ":re_issue:on:lli_only:off"), "021");
    const std::string vision = kLoadAndWork + std::string("\nVX_ABSDIFF e, b, d");
    // One VX instruction keeps the whole block from being scheduled, unless vx_on allows it.
    EXPECT_EQ(orderOf(vision), "01234");
    EXPECT_EQ(orderOf(vision, ":vx_on:on"), "02314");
}

// The first of each pair waits for a load, so that the second would gladly pass it.
TEST(Schedule, LetsNoAccessPassOneThatItMayNot) {
    // Stores and kills hold their order both ways round: a store in front of a kill has to happen
    // even for a killed pixel, and one behind it must not. Where a pair differs in a single
    // channel, such as e.x and e.y, the two cases show that dependences are kept per channel.
    const struct {
        const char* first;
        const char* second;
        bool mayPass;
    } cases[] = {
        {"STORE b, data, 0u, a", "LOAD c, data, 0u", false},
        {"STORE b, data, 0u, a", "ATOMADD c.x, data, 0u, 1u", false},
        {"STORE b, data, 0u, a", "LOAD_L c, data, 0u", true},
        {"STORE b, data, 0u, a", "KILL.gt v.x, 0.0", false},
        {"LOAD b, data, a.x", "STORE c, data, 0u, v", false},
        {"LOAD b, data, a.x", "LOAD c, data, 0u", true},
        {"ATOMADD b.x, data, 0u, a.x", "LOAD c, data, 0u", false},
        {"ATOMADD_L b.x, data, 0u, a.x", "LOAD_L c, data, 0u", false},
        // The address of an atomic operation may be that of a texel.
        {"IMG_STORE b, picture, v.xy, a", "ATOMADD c.x, data, 0u, 1u", false},
        {"ATOMADD b.x, data, 0u, a.x", "IMG_LOAD c, picture, v.xy", false},
        {"KILL.gt a.x, 0.0", "STORE c, data, 0u, v", false},
        {"KILL.gt a.x, 0.0", "IMG_STORE c, picture, v.xy, v", false},
        {"IMG_STORE b, picture, v.xy, a", "IMG_LOAD c, picture, v.xy", false},
        {"LOAD b, data, a.x\nMEM_BARRIER", "LOAD c, data, 0u", false},
        {"ADD b, a, e", "MOV e.x, v.x", false},
        {"ADD b.x, a.x, e.x", "MOV e.y, v.x", true},
        {"STORE_ATTR b, v.x, 3, a", "LOAD_ATTR c, v.x, 1, 3", false},
        {"STORE b, data, 0u, a", "LOAD_ATTR c, v.x, 1, 3", true},
        // An index or a copy may touch the whole array.
        {"MOV list[i.x], a", "ADD c, list[1], v", false},
        {"MOV list[0], a", "ADD c, list[1], v", true},
        {"MOV list[1], a", "COPY twin, list, 32u", false},
        // It takes bytes from all channels, whichever it names.
        {"ADD b.y, a.y, v.y", "SWIZZLE c, b.x, 0u, 0u", false},
        // What is read on the way to a texture
        {"F2I i.x, a.x", "TEXLD c, textures[i.x], v.xy", false},
        {"F2I i.y, a.x", "TEXLD c, textures[i.x], v.xy", true},
        {"ADD b.x, a.x, v.x", "TEXLD c, tex, v.xy, [lod, b.x]", false},
        {"ADD b.x, a.x, v.x", "TEXLD c, tex, v.xy, [lod, b.y]", true},
    };
    for (const auto& [first, second, mayPass] : cases) {
        for (const char* algorithm : {":algorithm:0", ":algorithm:1"}) {
            // A leading load of a is place 0, and the first instruction of the pair, which reads
            // a, is place 1. It ends up last exactly when the second has passed it, so the check
            // looks only at the last character.
            const std::string order =
                orderOf(std::string("LOAD_S a, data, 0u\n") + first + "\n" + second, algorithm,
                        "vec4[2] global list;\nvec4[2] global twin;\n");
            EXPECT_EQ(order.back() == '1', mayPass)
                << first << "; " << second << algorithm << " " << order;
        }
    }
}

TEST(Schedule, TracesItsBubblesAndSteps) {
    // The orders are thrown away here; these runs serve only to fill the console. The capture has
    // to begin before the first of them and is taken after the last.
    hepTestCaptureConsole();
    const char* code = "TEXLD a, tex, v.xy\nMUL b, a, a\nADD c, a, v\nADD a, b, c\nMOV d, v";
    orderOf(code, ":trace:0x3ff:reg_count:20");
    orderOf(code, ":trace:0x3ff:algorithm:0");
    for (const char* options : {":as:1000000", ":af:1000000", ":ab:100", ":bandwidth_only:on",
                                ":algorithm:0:is_forward:off"})
        orderOf(code, std::string(":trace:0x3ff") + options);
    orderOf("TEXLD a, tex, v.xy\nVX_ABSDIFF e, a, d", ":trace:0x3ff");
    orderOf(
        "IMG_STORE b, picture, v.xy, a\nIMG_LOAD c, picture, v.xy\nATOMADD a.x, data, 0u, 1u\n"
        "STORE b, data, 0u, c\nLOAD d, data, 16u",
        ":trace:0x3ff");
    const std::string trace = hepTestTakeConsole();
    // 9 threads of 14 registers fit, and the other 8 cover 32 of the 384 cycles.
    for (const char* line :
         {"register count: 14\n", "texld dep bubble: 11\n",
          "conflict type:  TEX_SET_TO_SRC0_XYZW_SRC1_XYZW bubble: 11",
          "after merge detour:", "after merge branch:", "'s bubble sum: ",
          "after FW_PreferAntiBubble:", "output cfg of function main: scheduled", "skips shader(",
          "skips function(", "skips BB(", "because the bandwidth ratio is not met",
          "because it contains VX instructions", " MEM", " IMAGE", " ATOM"}) {
        // A line has to turn up somewhere in the joined output of the runs, so which run printed
        // it is not checked.
        EXPECT_THAT(trace, HasSubstr(line));
    }
}

// A debugger steps from line to line, and finds each variable as the last line has left it.
TEST(Schedule, LeavesCodeThatIsDebuggedAsItIs) {
    // This is the block that otherwise becomes 0231, scheduled with the same options, so the debug
    // level alone accounts for the unchanged order.
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    EXPECT_EQ(orderOf(kLoadAndWork), "0123");
}

// By an option, a block that has too little else to do.
TEST(Schedule, MayLeaveBlocksOfLoadsAsTheyAre) {
    for (const std::string load : {"TEXLD a, tex, v.xy", "LOAD a, data, 0u"}) {
        // One load among four instructions is too much for bandwidth_only, and the block stays.
        // Five more MULs make it one among nine, and the block is scheduled again. They form a
        // chain through d, so their order among themselves is fixed.
        const std::string few = load + "\nADD b, a, v\nMUL c, v, v\nMUL d, c, v";
        std::string many = few;
        for (int i = 0; i < 5; ++i) many += "\nMUL d, d, v";
        EXPECT_NE(orderOf(few), "0123") << load;
        EXPECT_EQ(orderOf(few, ":bandwidth_only:on"), "0123") << load;
        EXPECT_NE(orderOf(many, ":bandwidth_only:on"), "012345678") << load;
    }
}

}  // namespace
