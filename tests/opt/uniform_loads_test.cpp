/*
 * Checks the pass that turns several loads from one uniform block into a single wider load,
 * followed by a MOV for each old result. Loads join if they lie in the same sixteen bytes and the
 * first is always executed before the others. The rows write # for the address of the block, which
 * a loop puts in before the programs are used.
 */
#include <regex>

#include "opt/judge.h"

namespace {

const tzc::Pass kPass = TZC_PASS(TZC_JOINLOADS);

constexpr char kBlock[] =
    "struct Words buffer layout(std140 set=0 binding=1) given;\n"
    "uint uniform block_addr given_BaseAddr;\n"
    "uint mp global h;\n";

// In the second row both loads start at byte 20, which lies in bytes 16 to 31, so r0 is loaded
// from 16u. Byte 20 is its second word: m.x takes r0.y and the three words of q take r0.yzw. Bytes
// 12 and 16 are neighbours but fall into different sixteens.
TEST(UniformLoads, OfTheSameSixteenBytesAreOne) {
    std::vector<Rewrite> rewrites = {
        {"LOAD m.x, #, 0u; LOAD q.x, #, 8u; ADD on, m.x, q.x",
         "LOAD r0.xyz, #.x, 0u; MOV m.x, r0.x; MOV q.x, r0.z; ADD on, m.x, q.x"},
        {"LOAD m.x, #, 20u; LOAD q.xyz, #, 20u; ADD on, m.x, q",
         "LOAD r0, #.x, 16u; MOV m.x, r0.y; MOV q.xyz, r0.yzw; ADD on, m.x, q"},
        {"LOAD m.x, #, 12u; LOAD q.x, #, 16u; ADD on, m.x, q.x"},
        {"LOAD m.x, #, 4u; LOAD q.x, #, 4u; ADD on, m.x, q.x"},
        // Whatever a function does, it does not write the block.
        {"LOAD m.x, #, 4u; CALL @f; LOAD q.x, #, 4u; ADD on, m.x, q.x",
         "LOAD r0.xy, #.x, 0u; MOV m.x, r0.y; CALL @f; MOV q.x, r0.y; ADD on, m.x, q.x"},
        // The first written channel gets the first word.
        {"LOAD m.y, #, 0u; LOAD q.x, #, 8u; ADD on, m.y, q.x"},
        {"LOAD m.xyz, #, 8u; LOAD q.x, #, 8u; ADD on, m, q.x"},
        // Only where the first is always loaded
        {"LOAD m.x, #, 0u; JMPC.lt x, m.x, 1u; LOAD m.x, #, 4u; LABEL x:; MOV on, m.x",
         "LOAD r0.xy, #.x, 0u; MOV m.x, r0.x; JMPC.lt x, m.x, 1u; MOV m.x, r0.y; LABEL x:; MOV on, "
         "m.x"},
        {"MOV m.x, 0u; JMPC.lt x, n.x, 1u; LOAD m.x, #, 0u; LABEL x:; LOAD q.x, #, 4u; ADD on, "
         "m.x, "
         "q.x"},
        // One of medium precision is loaded by itself.
        {"LOAD h, #, 0u; LOAD q.x, #, 8u; ADD on, h, q.x"},
        // Others may write a buffer.
        {"LOAD m.x, $, 0u; LOAD q.x, $, 8u; ADD on, m.x, q.x"},
    };
    for (Rewrite& rewrite : rewrites) {
        // All rows get the same declarations here, so a row that sets its own would lose them.
        rewrite.more = kBlock + std::string(kChangesS);
        for (std::string* code : {&rewrite.before, &rewrite.after})
            *code = std::regex_replace(*code, std::regex("#"), "given_BaseAddr");
    }
    expectRewrites({kPass}, rewrites);
    // The indexes k.x and l.x may choose different blocks, so equal sixteens prove nothing.
    expectRewrites({.passes = {kPass}, .isRun = false},
                   {{"LOAD m.x, blocks[k.x], 0u; LOAD q.x, blocks[l.x], 8u; ADD on, m.x, q.x",
                     Rewrite::kUnchanged, "uint[2] uniform block_addr blocks;"}});
}

}  // namespace
