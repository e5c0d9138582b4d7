/*
 * Checks a peephole pass over small shaders written as text, one group of rewrites per test.
 * Nearly every case goes through expectRewrites, which takes a Trial and a table of rows: the code
 * before, the code after, and declarations the row needs beyond the usual ones. A row with one
 * text, or with Rewrite::kUnchanged in second place, expects the code to stay as it is, and these
 * rows mark the limits of each rewrite. The Trial carries the pass list and an option string whose
 * bits choose the optional steps, so a test sees only the steps it asks for plus those that run
 * regardless. Tests that need flags, operand bits or printed text call judge or Compiler
 * themselves on a shader from smallShader.
 */
#include "opt/judge.h"

namespace {

const tzc::Pass kPass = TZC_PASS(TZC_PH);

// Builds the Trial that most tests start from: the one pass, and its options with the bit mask
// written in decimal, so 0x7ff becomes "-PH:on:opts:2047". A mask of 0 still leaves the pass on,
// and the tests that use it cover rewrites that need no option bit. Callers may change the
// returned Trial before using it, as some do with features, isRun or prepare.
Trial withSteps(uint32_t opts) {
    return {{kPass}, "-PH:on:opts:" + std::to_string(opts)};
}

// A SAT can go when the instruction that computes its source can clamp and write the SAT's target
// directly. That moves the write of the target to an earlier place, so nothing between the two may
// read or write the target, and no other live instruction may need the unclamped value.
TEST(Peephole, SaturationMovesIntoTheWriters) {
    // In the second row o.xy comes from t.zw and o.zw from t.xy, so the ADD that wrote t.xy now
    // writes o.zw and still reads a.xy. DP3 gives one value and may change its channel, while NORM
    // with a rotated swizzle stays. The MAX into s does not count as a reader, because s is never
    // used; once MOV p, s follows, it does. Rows with arr[k.x] stay because a read through an
    // index may reach temp(16), and those with CMOV because two definitions of t can arrive at the
    // SAT.
    expectRewrites(
        withSteps(TZC_PH_OPT_MODIFIERS),
        {
            {"ADD t, a, b; SAT o, t", "ADD o.sat, a, b"},
            {"ADD t.xy, a, b; MUL t.zw, a, b; SAT o, t.zwxy",
             "ADD o.sat.zw, a.xy, b.xy; MUL o.sat.xy, a.zw, b.zw"},
            {"DP3 t.y, a, b; SAT o.x, t.y", "DP3 o.sat.x, a.xyz, b.xyz"},
            {"NORM t.xyz, a; SAT o.xyz, t", "NORM o.sat.xyz, a"},
            {"NORM t.xyz, a; SAT o.xyz, t.yzx"},
            {"MOV t, a; SAT o, t", "SAT o, a"},
            {"LOAD t, $, 0u; SAT o, t"},
            {"OR_BITWISE t, a, b; SAT o, t"},
            {"RSHIFT t, a, 1; SAT o, t"},
            {"BITINSERT t, a, b, 3, 5; SAT o, t"},
            {"AND_BITWISE k.x, i.x, 3; ADD temp(16), a, b; SAT o, temp(16); MOV p, arr[k.x]"},
            {"ADD t, a, b; SAT o, t; MOV p, t"},
            {"ADD t, a, b; MAX s, t, 0.0; SAT o, t", "ADD o.sat, a, b"},
            {"ADD t, a, b; MAX s, t, 0.0; SAT o, t; MOV p, s"},
            {"ADD t.x, a, b; MOV o, 0.0; SAT o.x, t.x"},
            {"MOV o, b; ADD t, a, b; MOV p, o; SAT o, t"},
            {"ADD t, a, b; SAT o, t.neg"},
            {"ADD t.x, a, b; SAT o.xy, t.x"},
            {"ADD t.sat, a, b; SAT o, t"},
            {"ADD p, a, b; SAT o, p"},
            {"MOV t, a; CMOV.lt t, a, b, u; SAT o, t"},
            {"MOV o, a; CMOV.lt t, a, b, u; SAT o, t"},
            {"STARR arr, 0, a; STARR arr, 1, b; AND_BITWISE k.x, i.x, 1; LDARR t, vec4 arr, k.x; "
             "SAT o, t"},
            {"AND_BITWISE k.x, i.x, 3; ADD t, a, b; SAT temp(16), t; MOV p, arr[k.x]"},
        });
}

// The opposite direction: NEG and ABS vanish and each reader takes the sign as a modifier on the
// original source. All readers must be able to take it, and the source must still hold the same
// value where they stand.
TEST(Peephole, SignsMoveIntoTheReaders) {
    // Swizzles are combined on the way. With t = -a.wzyx, the reader's t.yxzw picks t.y = a.z, t.x
    // = a.w, t.z = a.y and t.w = a.x, which gives a.neg.zwyx. Readers that treat the bits as
    // integers, such as AND_BITWISE, RSHIFT or a STORE, keep the NEG. So do cases where s is
    // overwritten or a call may change it before the reader, since the sign would then be applied
    // to the new value.
    expectRewrites(withSteps(TZC_PH_OPT_MODIFIERS),
                   {
                       {"NEG t, a.wzyx; ADD o, t.yxzw, b; MUL p, t, t",
                        "ADD o, a.neg.zwyx, b; MUL p, a.neg.wzyx, a.neg.wzyx"},
                       {"ABS t, a; MOV o, t", "MOV o, a.abs"},
                       {"NEG t, a; AND_BITWISE on, uvec4 t, n"},
                       {"NEG t, a; AND_BITWISE o, t, b"},
                       {"NEG t, a; RSHIFT o, t, 1"},
                       {"NEG t, a; STORE s, $, 0u, t"},
                       {"NEG t, a; ADD o, t.abs, b"},
                       {"NEG k, i; ADD oi, k, i"},
                       {"MOV s, a; NEG t, s; MOV s, b; ADD o, t, s"},
                       {"MOV s, a; NEG t, s; CALL @f; ADD o, t, s", Rewrite::kUnchanged, kChangesS},
                       {"MOV t, b; NEG t.x, a; ADD o, t, b"},
                       {"AND_BITWISE k.x, i.x, 3; NEG temp(16), a; ADD o, temp(16), b; MOV p, "
                        "arr[k.x]"},
                       {"NEG t, a; KILL.lt t.x, b.x; MOV o, a", "KILL.lt a.neg.x, b.x; MOV o, a"},
                   });
}

// A product that is only read by sums becomes part of each sum as a MAD, and a reciprocal of a
// square root becomes RSQ. The first instruction disappears, so a second use of its result, such
// as MOV p, t, prevents the rewrite.
TEST(Peephole, ProductsAndRoots) {
    // A SUB has to put its minus sign somewhere: on the addend when the product comes first (2.0
    // becomes -2.0, u.abs becomes u.abs.neg), on a factor when the product is subtracted (3.0
    // becomes -3.0, or a becomes a.neg). Integer products that are subtracted stay. So does a
    // saturated product, because the clamp lies between the multiplication and the sum. In MUL t,
    // t, b the MAD may read t itself, since with the MUL gone t still has the value from the MOV.
    expectRewrites(withSteps(TZC_PH_OPT_MAD | TZC_PH_OPT_RSQ),
                   {
                       {"MUL t, a, b.neg; ADD o, u, t.wzyx; ADD p.x, t.y, 1.0",
                        "MAD o, a.wzyx, b.neg.wzyx, u; MAD p.x, a.y, b.neg.y, 1.0"},
                       {"MUL t, a, b; SUB o, t, 2.0", "MAD o, a, b, -2.0"},
                       {"MUL t, a, 3.0; SUB o, b, t", "MAD o, a, -3.0, b"},
                       {"MUL t, a, b; SUB o, u, t", "MAD o, a.neg, b, u"},
                       {"MUL t, a, b; SUB o, t, u.abs", "MAD o, a, b, u.abs.neg"},
                       {"MUL k, i, i; SUB oi, i, k"},
                       {"MULSAT k, i, 3; SUBSAT oi, i, k"},
                       {"MUL t, a, b; ADD o, t, u; MOV p, t"},
                       {"MUL p, a, b; ADD o, p, u"},
                       {"MUL t, a, b; ADD o, t, t"},
                       {"MUL t.sat, a, b; ADD o, t, u"},
                       {"MOV s, a; MUL t, s, b; MOV s.y, u; ADD o, t, s"},
                       {"MOV t, a; MUL t, t, b; ADD o, t, u", "MOV t, a; MAD o, t, b, u"},
                       {"MUL k, i, i; ADD o, vec4 k, u"},
                       {"MUL k, i, 4; ADD on, n, uvec4 k", "MAD on, i, 4, n"},
                       {"MUL k, i, 4; ADD on, uvec4 k, 12u"},
                       {"MULSAT k, i, 4; ADDSAT on, n, uvec4 k"},
                       {"MUL k, i, i; ADD ucvec4 l, k, i; MOV oi, l"},
                       {"MUL t, a, b; ADD o.rtz, t, u"},
                       {"SQRT t.x, a.abs.y; RCP o.z, t.x", "RSQ o.z, a.abs.y"},
                       {"SQRT t.x, a.abs.y; RCP o.z, t.x; MOV p, t.x"},
                       {"ADD s.x, a.abs, 1.0; SQRT t.x, s.x; MOV s.x, b; RCP o.x, t.x"},
                   });
}

// Such an operation takes a register for several small numbers in each channel.
TEST(Peephole, PackedOperationsReadWhatTheyDid) {
    Trial trial = withSteps(TZC_PH_OPT_MODIFIERS | TZC_PH_OPT_MAD);
    trial.isRun = false;
    // Much the same inputs become a MAD and a negated source in the tests above when the reader is
    // a plain ADD, so here it is the .pack on the reader that holds both steps back.
    expectRewrites(trial, {{"MUL t, a, b; ADD.pack o, t, u"}, {"NEG t, a; ADD.pack o, t, u"}});
}

// These rewrites look through a chain of sums or products instead of one pair. They run with no
// option bit set. The inner instructions stay in place, even if nothing reads them any more; only
// the last one changes.
TEST(Peephole, Trees) {
    // a.x + a.y + a.z becomes DP3 of a.xyz with 1.0, which needs three plain channels of one
    // register. Constant factors are multiplied per channel: factors 2.0 and 0.5 with 4.0 give
    // (8.0 2.0). With t.xxyx read into o.zw the order follows the reader, so t.y comes first and
    // gives 3.0 * 4.0 = 12.0, then 8.0. The product of 1e-30 and 1e-30 is too small for a 32-bit
    // float and would turn into zero, so that row stays. A label between the two, or a source
    // changed in between, also stops it.
    expectRewrites(
        withSteps(0),
        {
            {"ADD t.x, a.x, a.y; ADD o.w, t.x, a.z", "ADD t.x, a.x, a.y; DP3 o.w, a.xyz, 1.0"},
            {"ADD t.x, a.x, a.y; ADD o.w, t.x, b.z"},
            {"ADD t.x, a.x, a.neg.y; ADD o.w, t.x, a.z"},
            {"ADD t.sat.x, a.x, a.y; ADD o.w, t.x, a.z"},
            {"MOV s, a; ADD t.x, s.x, s.y; MOV s.x, b; ADD o.w, t.x, s.z"},
            {"MUL t, a.neg, 2.0; MAD o.xy, t.zw, 4.0, b",
             "MUL t, a.neg, 2.0; MAD o.xy, a.neg.zw, 8.0, b.xy"},
            {"MUL t.x, a, 2.0; MUL t.y, a, 0.5; MAD o.xy, t, 4.0, b",
             "MUL t.x, a.x, 2.0; MUL t.y, a.y, 0.5; MAD o.xy, a.xy, (8.0 2.0), b.xy"},
            {"MUL t.x, a, 2.0; MUL t.y, a, 3.0; MAD o.zw, t.xxyx, 4.0, b",
             "MUL t.x, a.x, 2.0; MUL t.y, a.y, 3.0; MAD o.zw, a.yx, (12.0 8.0), b.zw"},
            {"MUL t.x, a, 2.0; MOV t.y, a; MAD o.xy, t, 4.0, b"},
            {"MUL t.x, a, 2.0; MUL t.y, b, 0.5; MAD o.xy, t, 4.0, b"},
            {"MUL t, a, 1e-30; MAD o, t, 1e-30, b"},
            {"MUL t, a, 2.0; MAD o, t.abs, 4.0, b"},
            {"MUL t, a, 2.0; MAD o.zw, t, 4.0, b", "MUL t, a, 2.0; MAD o.zw, a.zw, 8.0, b.zw"},
            {"MOV s, a; ADD s.x, s.x, s.y; ADD o.x, s.x, s.z"},
            {"MUL t, a, 2.0; LABEL next:; MAD o, t, 4.0, b; JMPC.lt next, 1, 0"},
            {"AND_BITWISE k.x, i.x, 3; MOV temp(16), b; ADD t.x, temp(16).x, temp(16).y; MOV "
             "arr[k.x], a; ADD o.w, t.x, temp(16).z"},
        });
}

// Covers the trace text of the tree step. The shader has a product tree, a sum tree that becomes a
// DP3, and a last ADD whose two channels come from sums over different registers.
TEST(Peephole, TellsHowATreeIsRewritten) {
    const ShaderPtr shader = smallShader(
        "MUL t.x, a, 2.0; MUL t.y, a, 0.5; MAD o.xy, t, 4.0, b; ADD s.x, a.x, a.y; ADD p.w, s.x, "
        "a.z; ADD s.y, a.x, a.y; ADD s.z, b.x, b.y; ADD o.zw, s.yz, a.z");
    // Capturing has to start before judge runs and ends with GetCapturedStdout, or the trace would
    // go to the test's own output.
    testing::internal::CaptureStdout();
    EXPECT_EQ(judge(shader.get(), {{kPass}, "-PH:on:opts:0:trace:0xfffff"}), "");
    const std::string text = testing::internal::GetCapturedStdout();
    // The two constants are the combined factors of the MAD: 2.0 * 4.0 = 8.0 for x and 0.5 * 4.0 =
    // 2.0 for y.
    for (const char* line : {"PH tree:", "Node id: 1, channel: 0", "ph result inst:\nopcode: DP3",
                             "operand number: 0, swizzle: x", "float32 const values: 8.000000",
                             "float32 const values: 2.000000"}) {
        EXPECT_THAT(text, testing::HasSubstr(line));
    }
}

// Address arithmetic moves into the memory access itself, as a shift on the index or as a constant
// offset. The arithmetic goes only if nothing else reads it. The last table needs no option bit:
// with m.x = $ + 16, a load at m.x + 4 becomes a load at $ + 20. A base plus a register becomes
// base and index only where the access has offset 0u; with 4u it stays.
TEST(Peephole, Addresses) {
    // The mask keeps the index between 0 and 3. Rows that mask with 0u instead have index 0, so
    // even a large or negated scale leaves the address at the start of the buffer.
    const std::string index = "AND_BITWISE m.y, n.x, 3u; ";
    // Two elements of 8 bytes each, m.x and m.y, and in both the member that lies 4 bytes in.
    const std::string elements =
        "AND_BITWISE m.xy, n.xy, 3u; MUL q.x, m.x, 8u; MUL q.y, m.y, 8u; ADD q.z, q.x, 4u; ADD "
        "q.w, q.y, 4u; ";
    // The scale must be a power of two: 4 gives ls2, 128 gives ls7, while 12 has no shift and 256,
    // or a shift by 8, is too far. For a member at distance 4 the constant joins the base, so
    // element 3 is read at ($ + 4) + (3 << 3), the same byte as 3 * 8 + 4 = 28. The index must not
    // change between the sum and the access, because it is now read later. In the loop row the
    // base sum moves in front of the label, and the loop reads bytes 4 and 16.
    expectRewrites(
        withSteps(TZC_PH_OPT_LSHIFT_LS),
        {
            {index + "LSHIFT q.x, m.y, 2; LOAD on.x, $, q.x", index + "LOAD on.x, $, m.ls2.y"},
            {index + "LSHIFT q.x, m.y, 2; LOAD on.x, $, q.x; MOV on.y, q.x",
             index + "LSHIFT q.x, m.y, 2; LOAD on.x, $, m.ls2.y; MOV on.y, q.x"},
            {index + "LSHIFT m.y, m.y, 2; LOAD on.x, $, m.y; MOV on.y, m.y"},
            {"AND_BITWISE m.y, n.x, 0u; LSHIFT q.x, m.y, 8; LOAD on.x, $, q.x"},
            {"AND_BITWISE m.y, n.x, 1u; MUL q.x, m.y, 128u; LOAD on.x, $, q.x",
             "AND_BITWISE m.y, n.x, 1u; LOAD on.x, $, m.ls7.y"},
            {index + "MUL q.x, m.y, 12u; LOAD on.x, $, q.x"},
            {index + "LSHIFT q.x, m.y, 2; LOAD on.rtz.x, $, q.x"},
            {"AND_BITWISE m.y, n.x, 0u; MAD q.x, m.y, 256u, $; LOAD on, q.x, 0u"},
            {index + "LSHIFT ushort q.x, m.y, 2; LOAD on.x, $, q.x"},
            {"AND_BITWISE m.y, n.x, 0u; MUL q.x, m.y, 4u.neg; LOAD on.x, $, q.x"},
            {"AND_BITWISE m.y, n.x, 0u; LSHIFT q.x, m.neg.y, 2; LOAD on.x, $, q.x"},
            {"AND_BITWISE m.y, n.x, 0u; LSHIFT q.x, m.y, 2; LOAD on.x, $, q.neg.x"},
            {"LSHIFT q.x, 3u, 2; LOAD on.x, $, q.x"},
            {"AND_BITWISE m.y, n.x, 0u; MAD q.x, m.neg.y, 16u, $; LOAD on, q.x, 0u"},
            {"AND_BITWISE m.y, n.x, 0u; MAD q.x, m.y, 16u.neg, $; LOAD on, q.x, 0u"},
            {index + "MAD q.x, m.y, 16u, $; LOAD on, q.x, 0u; LOAD oi, q.x, 0u",
             index + "LOAD on, $, m.ls4.y; LOAD oi, $, m.ls4.y"},
            {index + "MAD q.x, m.y, 16u, $; LOAD on, q.x, 4u"},
            {index + "MOV m.z, 4u; MAD q.x, m.y, 16u, $; LOAD on, q.x, m.z"},
            {index + "MAD q.x, m.y, 16u, $; LOAD on, q.x, 0u; MOV oi.x, q.x"},
            {index + "LSHIFT q.x, m.y, 2; STORE on.x, $, q.x, q.x; LOAD on.x, $, 4u"},
            {index + "LSHIFT q.x, m.y, 2; STORE on.x, $, q.x, n.x; LOAD on.x, $, 4u",
             index + "STORE on.x, $, m.ls2.y, n.x; LOAD on.x, $, 4u"},
            // A member has one distance from all elements. That of a single one may be shared with
            // other buffers.
            {elements + "LOAD on.x, $, q.z; LOAD on.y, $, q.w",
             "AND_BITWISE m.xy, n.xy, 3u; ADD r0.x, $, 4u; ADD r1.x, $, 4u; LOAD on.x, r0.x, "
             "m.ls3.x; LOAD on.y, r1.x, m.ls3.y"},
            {index + "MUL q.x, m.y, 8u; ADD q.y, q.x, 4u; LOAD on.x, $, q.y"},
            {index + "MUL q.x, m.y, 8u; ADD q.y, q.x, 4u; MUL q.z, m.y, 8u; ADD q.w, q.z, 4u; LOAD "
                     "on.x, $, q.y; LOAD on.y, $, q.w"},
            {elements + "LOAD on.x, alive_BaseAddr, q.z; LOAD on.y, alive_BaseAddr, q.w",
             Rewrite::kUnchanged,
             "struct Words buffer layout(std430 set=0 binding=1) alive;\n"
             "uint storage block_addr volatile alive_BaseAddr;\n"},
            {index +
             "MUL q.x, m.y, 8u; ADD q.x, q.x, 4u; STORE on.x, $, q.x, n.x; LOAD on.y, $, 4u"},
            {index + "MUL q.x, m.y, 12u; ADD q.y, q.x, 4u; LOAD on.x, $, q.y"},
            {"MOV m.y, 0u; LABEL top:; ADD q.y, m.y, 4u; LOAD on.x, $, q.y; ADD m.y, m.y, 12u;"
             "JMPC.lt top, m.y, 24u",
             "ADD r0.x, $, 4u; MOV m.y, 0u; LABEL top:; LOAD on.x, r0.x, m.y; ADD m.y, m.y, 12u; "
             "JMPC.lt top, m.y, 24u"},
            {index + "MUL q.x, m.y, 8u; ADD q.y, q.x, 4u; LOAD on.x, $, q.y; MOV on.y, q.y"},
            {index + "MUL q.x, m.y, 8u; ADD q.y, q.x, 4u; MOV m.y, 0u; LOAD on.x, $, q.y"},
        });
    Trial legacy = withSteps(TZC_PH_OPT_LSHIFT_LS);
    legacy.features = {TZC_HW_FULL_LINKER};  // its code generator has no form for that
    // The same code turns into m.ls2.y in the first row above, so only the feature makes the
    // difference.
    expectRewrites(legacy, {{index + "LSHIFT q.x, m.y, 2; LOAD on.x, $, q.x"}});
    // For Vulkan whatever the options say.
    expectRewrites(
        withSteps(0),
        {
            {"ADD m.x, $, 16u; LOAD on.x, m.x, 4u", "ADD m.x, $, 16u; LOAD on.x, $, 20u"},
            {"MOV m.x, $; ADD m.x, m.x, 16u; LOAD on.x, m.x, 4u",
             "MOV m.x, $; LOAD on.x, m.x, 20u"},
            {"AND_BITWISE q.y, n.x, 12u; ADD m.x, $, q.y; LOAD on.x, m.x, 0u",
             "AND_BITWISE q.y, n.x, 12u; ADD m.x, $, q.y; LOAD on.x, $, q.y"},
            {"AND_BITWISE q.y, n.x, 12u; ADD m.x, $, q.y; LOAD on.x, m.x, 4u"},
            {"AND_BITWISE q.y, n.x, 0u; ADD m.x, $, q.neg.y; LOAD on.x, m.x, 0u"},
            {"ADD m.x, $, 16u; STORE on.x, $, 4u, m.x; MOV oi.x, 1"},
            {"ADD m.x, 16u, $; LOAD on.x, m.x, 0u"},
            // With the bounds of the memory, which stay.
            {"MOV q, $; ADD m, q, 16u; LOAD on.x, m.xyz, 0u"},
            {"ADD m.x, $, 16u; LOAD on.x, m.x, 4u.neg"},
            {"MOV m.x, $; JMPC.lt skip, a.x, 0.0; ADD m.x, m.x, 16u; LABEL skip:; LOAD on.x, m.x, "
             "0u"},
        });
}

// A member's first element is forgotten for one that comes much later. Here that lies between the
// elements of another member, whose sums let all that have waited between them try again.
TEST(Peephole, AddressesThatWaitTwice) {
    // Gives count sums that nothing reads, to put distance between the instructions that matter. A
    // count of 0 gives an empty text.
    const auto idle = [](uint32_t count) {
        std::string code;
        while (count--) code += "ADD m.w, n.x, n.y; ";
        return code;
    };
    // Each element has 16 bytes, hence ls4 in the result. The member at 4 is read in first and
    // again in again, where both elements appear 40 sums apart.
    const std::string products = "AND_BITWISE m.xy, n.xy, 3u; MUL q.x, m.x, 16u; MUL q.y, m.y, 16u",
                      first = "ADD q.z, q.x, 4u; LOAD on.x, $, q.z; " + idle(100),
                      again = "ADD q.z, q.x, 4u; LOAD on.y, $, q.z; " + idle(40) +
                              "ADD q.z, q.y, 4u; LOAD on.z, $, q.z; ";
    // The member at 8 is the one that encloses all of again: its sum for q.x comes before, its sum
    // for q.y after. Both of its loads are rewritten, each with a base sum of its own, while every
    // sum for the member at 4 is expected unchanged.
    expectRewrites(withSteps(TZC_PH_OPT_LSHIFT_LS),
                   {{products + "; " + first + "ADD q.w, q.x, 8u; LOAD oi.y, $, q.w; " + again +
                         "ADD q.w, q.y, 8u; LOAD oi.z, $, q.w",
                     products + "; " + first + "ADD r0.x, $, 8u; LOAD oi.y, r0.x, m.ls4.x; " +
                         again + "ADD r1.x, $, 8u; LOAD oi.z, r1.x, m.ls4.y"}});
}

TEST(Peephole, AddressesInLoops) {
    // Both loads read the same place, m.y + 4, but through separate sums q.y and q.z, so that
    // there are two candidates for one shared base.
    const std::string code =
        "MOV m.y, 0u; LABEL top:; ADD q.y, m.y, 4u; LOAD on.x, $, q.y; ADD q.z, m.y, 4u; LOAD "
        "on.y, "
        "$, q.z; ADD m.y, m.y, 12u; JMPC.lt top, m.y, 24u";
    // One address does for all accesses, whatever the order of their bytes.
    const ShaderPtr shader = smallShader(code);
    // Searches the function again on every call, because the pass changes the instruction list and
    // earlier results should not be kept across it. The instructions are const, but the operands
    // they point to can still be changed through them.
    const auto loads = [&] {
        std::vector<const NUR_Inst*> found;
        for (const NUR_Inst* inst : tzc::instsOf(shader->mainFunction))
            if (inst->opcode == NUR_OP_LOAD) found.push_back(inst);
        return found;
    };
    // Only the second load gets the other byte order, so the two accesses differ in nothing but
    // this flag.
    loads()[1]->src[0]->isBigEndian = 1;
    // Stops the test on failure, since the checks below index into the rewritten loads.
    ASSERT_EQ(judge(shader.get(), withSteps(TZC_PH_OPT_LSHIFT_LS)), "");
    EXPECT_EQ(codeOf(shader.get()),
              "ADD r0.x, $, 4u; MOV m.y, 0u; LABEL top:; LOAD on.x, r0.x, m.y; LOAD on.y, r0.x, "
              "m.y; ADD m.y, m.y, 12u; JMPC.lt top, m.y, 24u");
    // The byte order belongs to the access and not to the address. Although both loads now read
    // from r0.x, each must keep its own flag; copying the first operand to the second load would
    // lose it.
    EXPECT_FALSE(loads()[0]->src[0]->isBigEndian);
    EXPECT_TRUE(loads()[1]->src[0]->isBigEndian);

    // Robust access compares an address with its buffer's bounds, and wants them together.
    const ShaderPtr robust = smallShader(code);
    // The pass works in place, so the text has to be taken before it runs.
    const std::string before = codeOf(robust.get());
    // Uses the options of the trial but goes around judge, in order to pass the robust access flag
    // to the compiler.
    Compiler compiler(robust.get(), useChip(), TZC_COMPILE_ROBUST_ACCESS,
                      withSteps(TZC_PH_OPT_LSHIFT_LS).options);
    EXPECT_EQ(compiler.run(kPass), "");
    EXPECT_EQ(codeOf(robust.get()), before);
}

// Accesses whose address comes from #sh_local_address turn into their _L forms, provided that the
// shader's work group memory fits the chip.
TEST(Peephole, WorkGroupMemory) {
    Trial trial = withSteps(TZC_PH_OPT_LOCAL_MEMORY);
    trial.isRun = false;
    trial.prepare = [](NUR_Shader* shader) {
        // Exactly the chip's limit, the largest size that must still be accepted. The end of the
        // test repeats this with one more, which must leave the code alone.
        shader->localMemorySize = useChip().caps.localMemorySize;
    };
    // What counts is where the address comes from, not where its value was stored: q.y is loaded
    // from local memory, but the load through q.y stays an ordinary one. Subtracting the local
    // address gives a distance, so adding that to $ leads to other memory and the row stays. In
    // the last row the factors 2 and 8 are also combined to 16 before the load is converted.
    expectRewrites(trial,
                   {
                       {"MOV m.x, #sh_local_address; STORE q, m.x, 0u, n; ATOMADD q.x, m.x, "
                        "4u, 1u; LOAD q.y, m.x, 8u; LOAD on.x, q.y, 0u",
                        "MOV m.x, #sh_local_address.x; STORE_L q, m.x, 0u, n; ATOMADD_L "
                        "q.x, m.x, 4u, 1u; LOAD_L q.y, m.x, 8u; LOAD on.x, q.y, 0u",
                        "uint uniform #sh_local_address;"},
                       {"LOAD q, #sh_local_address, 8u; ADD on.x, #sh_local_address, q.x",
                        "LOAD_L q, #sh_local_address.x, 8u; ADD on.x, #sh_local_address.x, q.x",
                        "uint uniform #sh_local_address;"},
                       // The distance between two places there, in other memory
                       {"SUB m.x, n.x, #sh_local_address; ADD there, $, m.x; LOAD on, there, 4u",
                        Rewrite::kUnchanged,
                        "uint uniform #sh_local_address;\nuint global global_space there;"},
                       {"MUL m.x, n.x, 2u; MAD m.y, m.x, 8u, #sh_local_address; LOAD on, m.y, 4u",
                        "MUL m.x, n.x, 2u; MAD m.y, n.x, 16u, #sh_local_address.x; LOAD_L on, "
                        "m.y, 4u",
                        "uint uniform #sh_local_address;"},
                   });
    // Some chips keep what atomic operations change in a buffer.
    for (const std::string atomic : {"", "; ATOMADD q.x, m.x, 4u, 1u"}) {
        const ShaderPtr shader =
            smallShader("MOV m.x, #sh_local_address; LOAD on, m.x, 8u" + atomic,
                        "uint uniform #sh_local_address;");
        EXPECT_EQ(judge(shader.get(), trial), "");
        // The flag must be set exactly when the atomic operation is there; the plain load alone
        // must leave it clear.
        EXPECT_EQ(!(shader->flags & NUR_SHADERFLAG_LOCAL_ATOMICS), atomic.empty());
    }
    trial.prepare = [](NUR_Shader* shader) {
        shader->localMemorySize = useChip().caps.localMemorySize + 1;
    };
    expectRewrites(trial, {{"MOV m.x, #sh_local_address; LOAD on, m.x, 8u", Rewrite::kUnchanged,
                            "uint uniform #sh_local_address;"}});
}

// The MAD goes, and the first address of the buffer's elements takes its place in memory.
TEST(Peephole, BuffersBesideWorkGroupMemory) {
    // Both steps are on together, so one works on code that the other has just changed.
    Trial trial = withSteps(TZC_PH_OPT_LOCAL_MEMORY | TZC_PH_OPT_LSHIFT_LS);
    trial.isRun = false;
    trial.prepare = [](NUR_Shader* shader) { shader->localMemorySize = 64; };
    // The local load takes n.x directly with ls4, since 16 is 1 << 4, and its MAD is removed. The
    // buffer loads after the label then get their base sums r0.x and r1.x, with ls3 for elements
    // of 8 bytes.
    expectRewrites(
        trial,
        {{"MAD q.x, n.x, 16u, #sh_local_address; LOAD on.z, q.x, 0u; JMPC.lt next, a.x, 0.0; LABEL "
          "next:; MUL q.x, n.x, 8u; MUL q.y, n.y, 8u; ADD q.z, q.x, 4u; ADD q.w, q.y, 4u; LOAD "
          "on.x, $, q.z; LOAD on.y, $, q.w",
          "LOAD_L on.z, #sh_local_address.x, n.ls4.x; JMPC.lt next, a.x, 0.0; LABEL next:; ADD "
          "r0.x, $, 4u; ADD r1.x, $, 4u; LOAD on.x, r0.x, n.ls3.x; LOAD on.y, r1.x, n.ls3.y",
          "uint uniform #sh_local_address;"}});
}

// Two scalar products with the same constant, on different channels of one register, become one
// vector product. The separate scalar x is given up, and its readers take a channel of l instead.
TEST(Peephole, Scalings) {
    // A scalar variable of its own, so that its product starts out in another register than l.
    const std::string x = "int global x;";
    // The channel is that of the source: k.y and k.z go to l.y and l.z, even though the first
    // product wrote l.x. That channel must be free, so the row that already keeps a value in l.y
    // stays. Constant, type, precision and modifiers must agree, and the largest constant accepted
    // here is 15, with 16 refused. The joint product stands at the place of the first, so rows
    // where k.y is written later, or where a jump may skip the first product, stay as well.
    expectRewrites(
        withSteps(TZC_PH_OPT_VECTORIZE),
        {
            {"MOV k, i; MUL l.x, k.x, 4; MUL x, k.y, 4; ADD oi, l.x, x",
             "MOV k, i; MUL l.xy, k.xy, 4; ADD oi, l.x, l.y", x},
            {"MOV k, i; MUL l.x, k.x, 4; MUL x, k.y, 5; ADD oi, l.x, x", Rewrite::kUnchanged, x},
            {"MOV k, i; MOV m.x, 0u; LABEL next:; ADD k.xy, k, 3; MUL l.x, k.x, 4; MOV l.z, x; "
             "MUL x, k.y, 4; ADD m.x, m.x, 1u; JMPC.lt next, m.x, 3u; ADD oi, l.x, l.z",
             Rewrite::kUnchanged, x},
            {"MOV k, i; MUL l.x, k.y, 4; MUL x, k.z, 4; ADD oi, l.x, x",
             "MOV k, i; MUL l.yz, k.yz, 4; ADD oi, l.y, l.z", x},
            {"MOV k, i; MUL l.xy, k.x, 4; MUL x, k.y, 4; MAD oi, l.x, l.y, x", Rewrite::kUnchanged,
             x},
            {"MOV k, i; MUL l.isat.x, k.x, 4; MUL x, k.y, 4; ADD oi, l.x, x", Rewrite::kUnchanged,
             x},
            {"MOV k, i; MUL l.x, k.x, i.z; MUL x, k.y, i.z; ADD oi, l.x, x", Rewrite::kUnchanged,
             x},
            {"MOV k, i; MUL l.x, k.x, 4.neg; MUL x, k.y, 4; ADD oi, l.x, x", Rewrite::kUnchanged,
             x},
            {"MOV k, i; MUL l.x, k.x, 4u; MUL x, k.y, 4u; ADD oi, l.x, x", Rewrite::kUnchanged, x},
            {"MOV k, i; MUL l.x, k.neg.x, 4; MUL x, k.y, 4; ADD oi, l.x, x", Rewrite::kUnchanged,
             x},
            {"MOV k, i; MUL m.x, k.x, 4; MUL x, k.y, 4; ADD oi, int m.x, x", Rewrite::kUnchanged,
             x},
            {"MOV k, i; MUL l.x, uint k.x, 4; MUL x, k.y, 4; ADD oi, l.x, x", Rewrite::kUnchanged,
             x},
            {"MOV k, i; MUL l.x, k.x, 4; MUL x, k.y, 4; ADD oi, l.x, x", Rewrite::kUnchanged,
             "int mp global x;"},
            {"MOV k, i; MUL int arr[1].x, k.x, 4; MUL x, k.y, 4; ADD oi, int arr[1].x, x",
             Rewrite::kUnchanged, x},
            {"MOV k, i; MOV oi, i; MOV x, i.w; JMPC.lt end, k.x, 3; MUL l.x, k.x, 4; MUL x, k.y, "
             "4; MOV oi.y, l.x; LABEL end:; MOV oi.x, x",
             Rewrite::kUnchanged, x},
            {"MOV m.x, 0u; LABEL next:; MUL l.x, k.x, 4; ADD k.xy, i, int m.x; MUL x, k.y, 4; ADD "
             "m.x, m.x, 1u; JMPC.lt next, m.x, 3u; ADD oi, l.x, x",
             Rewrite::kUnchanged, x},
            {"MOV k, i; MUL l.x, k.x, 15; MUL x, k.y, 15; ADD oi, l.x, x",
             "MOV k, i; MUL l.xy, k.xy, 15; ADD oi, l.x, l.y", x},
            {"MOV k, i; MUL l.x, k.x, 16; MUL x, k.y, 16; ADD oi, l.x, x", Rewrite::kUnchanged, x},
            {"MOV k, i; MOV l.y, i; MUL l.x, k.x, 4; MUL x, k.y, 4; MAD oi, l.x, x, l.y",
             Rewrite::kUnchanged, x},
            {"MOV k, i; MOV oi, i; JMPC.lt end, k.x, 3; MUL l.x, k.x, 4; ADD oi.y, l.x, 1; LABEL "
             "end:; "
             "MUL x, k.y, 4; ADD oi.x, x, 2",
             Rewrite::kUnchanged, x},
        });
}

// They share the one address register, while it lasts.
TEST(Peephole, Indexes) {
    const std::string x = "int global x;";
    const std::string uniforms =
        "AND_BITWISE k, i, 3; MOVA l.x, k.x; LDARR o, table, l.x; MOVA x, k.y; LDARR p, table, x";
    // Ends after the first indexed read, so that each row can append its own second index.
    const std::string arrays =
        "STARR arr, 0, a; STARR arr, 1, b; AND_BITWISE k, i, 1; MOVA l.x, k.x; LDARR o, arr, l.x; ";
    // Kept apart because it must give the same result with and without the chip feature set
    // further down.
    const Rewrite inArrays = {arrays + "MOVA x, k.y; LDARR p, arr, x",
                              "STARR arr, 0, a; STARR arr, 1, b; AND_BITWISE k, i, 1; MOVA l.xy, "
                              "k.xy; LDARR o, arr, l.x; LDARR p, arr, l.y",
                              x};
    Trial trial = withSteps(TZC_PH_OPT_VECTORIZE);
    // In the last row another MOVA, into q.x, comes between the two that could be joined, and they
    // stay separate.
    expectRewrites(trial, {{uniforms,
                            "AND_BITWISE k, i, 3; MOVA l.xy, k.xy; LDARR o, table, l.x; LDARR p, "
                            "table, l.y",
                            x},
                           inArrays,
                           {arrays + "AND_BITWISE m, n, 1u; MOVA q.x, m.x; LDARR s, arr, q.x; "
                                     "MOVA x, k.y; LDARR p, arr, x; ADD p, p, s",
                            Rewrite::kUnchanged, x}});
    // Some chips have more for indexes into uniforms.
    trial.features = {TZC_HW_B0_REGISTER};
    // With this feature the pair is joined only if both indexes are for arr. Two reads of table
    // stay, and so does one of each kind.
    expectRewrites(trial, {{uniforms, Rewrite::kUnchanged, x},
                           {arrays + "MOVA x, k.y; LDARR p, table, x", Rewrite::kUnchanged, x},
                           inArrays});
}

// The MOVA takes the index from before the constant was added. That requires the old index to be
// intact at the MOVA, so it fails when k.x is written again or when the sum overwrites its own
// source. A MOVA result read by two LDARRs is left alone too.
TEST(Peephole, ElementsBehindAnIndex) {
    expectRewrites(
        withSteps(TZC_PH_OPT_LSHIFT_LS),
        {
            {"AND_BITWISE k.x, i.x, 1; ADD m.x, k.x, 2; MOVA l.x, m.x; LDARR o, table, l.x",
             "AND_BITWISE k.x, i.x, 1; ADD m.x, k.x, 2; MOVA l.x, k.x; LDARR o, table, l.x"},
            {"AND_BITWISE k.x, i.x, 1; ADD m.x, k.x, 1; AND_BITWISE k.x, i.y, 1; MOVA l.x, m.x; "
             "LDARR o, table, l.x"},
            {"AND_BITWISE k.x, i.x, 1; ADD k.x, k.x, 1; MOVA l.x, k.x; LDARR o, table, l.x"},
            {"AND_BITWISE k.x, i.x, 1; ADD m.x, k.x, 1; MOVA l.x, m.x; LDARR o, table, l.x; "
             "LDARR p, table, l.x"},
        });
}

// A comparison of two constants is decided at compile time. One that holds turns JMPC into JMP and
// CMOV into MOV; one that does not hold leaves a NOP in its place.
TEST(Peephole, KnownConditions) {
    // 1 < 2 holds and 1 > 2 does not. With vec4(1.0, 3.0, 1.0, 3.0) against 2.0 the condition
    // holds in x and z only, so neither a MOV nor a NOP would be right for the whole instruction
    // and it stays.
    expectRewrites(withSteps(TZC_PH_OPT_CONSTANT_CONDITIONS),
                   {
                       {"MOV o, a; JMPC.lt end, 1, 2; MOV o, b; LABEL end:",
                        "MOV o, a; JMP end; MOV o, b; LABEL end:"},
                       {"MOV o, a; JMPC.gt end, 1, 2; MOV o, b; LABEL end:",
                        "MOV o, a; NOP; MOV o, b; LABEL end:"},
                       {"MOV o, a; CMOV.lt o, 1.0, 2.0, b", "MOV o, a; MOV o, b"},
                       {"MOV o, a; CMOV.lt o, 3.0, 2.0, b", "MOV o, a; NOP"},
                       {"MOV o, a; CMOV.lt o, vec4(1.0, 3.0, 1.0, 3.0), 2.0, b"},
                       {"CMOV.lt o, 1.0, 2.0, b", "MOV o, b"},
                   });
}

// An array read moves down to just before the instruction that uses it, and takes the computation
// of its index along. The same is done for the address of an atomic operation.
TEST(Peephole, DefinitionsMoveToTheirReader) {
    const std::string head = "STARR arr, 0, a; STARR arr, 1, b; ";
    // Moving the read past a write to arr, or past a new value in k.x, would fetch another
    // element, so both rows stay. In the second table s holds an array element by the time of the
    // last MOV t, s, so that move is no repetition of the first and must survive.
    expectRewrites(
        withSteps(TZC_PH_OPT_MOVE_ATOMIC_DEFS | TZC_PH_OPT_MOVE_LDARR_DEFS),
        {
            {head + "AND_BITWISE k.x, i.x, 1; LDARR t, vec4 arr, k.x; MOV p, a; ADD o, t, b",
             head + "MOV p, a; AND_BITWISE k.x, i.x, 1; LDARR t, arr, k.x; ADD o, t, b"},
            {head +
             "AND_BITWISE k.x, i.x, 1; LDARR t, vec4 arr, k.x; STARR arr, 1, u; ADD o, t, b"},
            {head + "AND_BITWISE k.x, i.x, 1; LDARR t, vec4 arr, k.x; MOV k.x, 0; ADD o, t, b"},
            {"MOV m.x, $; MOV p, a; ATOMADD on.x, m.x, 0u, 1u",
             "MOV p, a; MOV m.x, $; ATOMADD on.x, m.x, 0u, 1u"},
        });
    // A later step sees them where they are now.
    expectRewrites(
        withSteps(TZC_PH_OPT_MOVE_LDARR_DEFS | TZC_PH_OPT_REPEATED_MOVS),
        {{head + "MOV s, a; MOV t, s; AND_BITWISE k.x, i.x, 1; LDARR s, vec4 arr, k.x; ADD p, t, b;"
                 "MOV t, s; MOV o, t",
          head + "MOV s, a; MOV t, s; ADD p, t, b; AND_BITWISE k.x, i.x, 1; LDARR s, arr, k.x; "
                 "MOV t, s; MOV o, t"}});
}

// A move that copies the same source to the same target again becomes a NOP, if neither has
// changed since the first one.
TEST(Peephole, RepeatedMoves) {
    // A change to one channel is enough to keep the second move, whether in the source (s.x) or
    // the target (t.x), and so is a write through arr[k.x], which may hit temp(16). The last row
    // looks like a repetition but reads its own target: swapping (1, 2) gives (2, 1), and the
    // second swap restores (1, 2).
    expectRewrites(withSteps(TZC_PH_OPT_REPEATED_MOVS),
                   {
                       {"MOV t.x, a.x; MOV p, t.x; MOV t.x, a.x; MOV o, t.x",
                        "MOV t.x, a.x; MOV p, t.x; NOP; MOV o, t.x"},
                       {"MOV t, a; MOV p, t; MOV t, a.neg; MOV o, t"},
                       {"MOV t, a; MOV p, t; MOV t.rtz, a; MOV o, t"},
                       {"AND_BITWISE k.x, i.x, 3; MOV temp(16), a; MOV arr[k.x], u; MOV temp(16), "
                        "a; MOV o, temp(16)"},
                       {"MOV s, a; MOV t, s; MOV s.x, b; MOV t, s; MOV o, t"},
                       {"MOV t, a; ADD t.x, t, b; MOV p, t; MOV t, a; MOV o, t"},
                       {"MOV t, a; MOV t.xy, t.yx; MOV t.xy, t.yx; MOV o, t"},
                   });
}

// The tables above fix single rewrites; this looks for combinations they do not list.
TEST(Peephole, RandomShaders) {
    expectOnRandomShaders({kPass}, 20);
    // Sets the low eleven bits of the mask, so the steps they select run together.
    Trial all = withSteps(0x7ff);
    // The other passes come first, so the peephole pass gets code they have already changed. It is
    // listed twice, which makes the second run work on the output of the first.
    all.passes = {TZC_PASS(TZC_CPP), TZC_PASS(TZC_SIMP), TZC_PASS(TZC_DCE), kPass, kPass};
    expectOnRandomShaders(all, 20);
}

}  // namespace
