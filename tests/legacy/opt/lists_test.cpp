// The optimiser's lists, and its operations that no pass needs.
#include "legacy/opt/optimize.h"

using namespace tzc;

namespace {

using LegacyLists = LegacyOptimizerTest;

// A node without a code prints its index, which is negative for the special marks. Each entry ends
// in a space, and an empty list gives an empty text.
std::string textOf(ztOPT_LIST list) {
    std::string text;
    for (const ztOPTIMIZER_LIST_NODE* node : Chain(list.head))
        text += std::to_string(node->code ? int(node->code->id) : node->index) + " ";
    return text;
}

TEST_F(LegacyLists, OfPointersAndPairsFindWhatWasAdded) {
    // Packs a temp and its components into the value of a pointer. There is no memory behind it,
    // so it may be compared but not followed.
    const auto key = [](uint16_t temp, uint32_t components) {
        return reinterpret_cast<void*>(uintptr_t{sl::tempKey(temp, components)});
    };
    ztOPT_CODE code{};
    ztLIST list;
    ztLIST_Initialize(&list, &sl::kPlatformListCallbacks);
    for (void* data : {key(7, 0x3), key(5, 0x3), static_cast<void*>(&code)})
        ASSERT_EQ(ztLIST_AddNode(&list, data), ztSTATUS_OK);
    // The second round finds the code already gone, which is no error.
    for (int twice = 0; twice < 2; ++twice) EXPECT_EQ(ztOpt_RemoveCodeFromLTCList(&list, &code), 0);
    ASSERT_EQ(list.count, 2u);
    // The tail is temp 5 with components 0x3. By index alone any components match. By components
    // the node must have all that are asked for: 0x2 is within 0x3, while 0x6 needs 0x4 as well.
    EXPECT_EQ(ztLIST_FindNode(&list, key(5, 0x4), ztOpt_CompareTempIndex), list.tail);
    EXPECT_EQ(ztLIST_FindNode(&list, key(5, 0x2), ztOpt_CompareTempComponents), list.tail);
    EXPECT_EQ(ztLIST_FindNode(&list, key(5, 0x6), ztOpt_CompareTempComponents), nullptr);
    EXPECT_EQ(ztLIST_Clear(&list, false), ztSTATUS_OK);

    ztOPT_KEY_VALUE* pairs = nullptr;
    // The keys are 0, 1 and 0, so 10 and 12 share one. The value added later is found, and a key
    // that is not there gives -1.
    for (const uint32_t value : {10, 11, 12})
        ASSERT_EQ(ztOpt_AddKeyValue(&pairs, value % 2, value, list.callbacks), ztSTATUS_OK);
    EXPECT_EQ(ztOpt_FindKeyValue(pairs, 0), 12);
    EXPECT_EQ(ztOpt_FindKeyValue(pairs, 2), -1);
    EXPECT_EQ(ztOpt_FreeKeyValueList(pairs, list.callbacks), ztSTATUS_OK);
}

TEST_F(LegacyLists, OfCodesStaySortedSets) {
    const LegacyShaderPtr shader = parseLegacy(
        "fragment\nattribute float4 a\noutput float4 o = t1\n"
        "SIN t2.x, a\nSIN t2.y, a\nSIN t3.x, a\nADD t1, t2.xy, t3.xy");
    ztOPTIMIZER optimizer;
    ASSERT_EQ(ztOpt_ConstructOptimizer(shader.get(), &optimizer), ztSTATUS_OK);
    // The lists of dependencies and users are read below, so the data flow has to be spelled out
    // first.
    ASSERT_EQ(sl::opt::spellOutDataFlow(&optimizer), ztSTATUS_OK);
    const auto& codes = optimizer.codes;
    ztOPTIMIZER_CODE_NODE& sum = optimizer.lists[3];

    // The first operand of the sum depends on codes 0 and 1. Putting 2 in the place of 0 gives 1
    // and 2 in order, and from then on 0 cannot be deleted or replaced.
    ztOPT_LIST list{};
    EXPECT_EQ(ztOpt_CopyList(&optimizer, &list, sum.dependencies0), ztSTATUS_OK);
    EXPECT_EQ(ztOpt_ReplaceCodeInList(&optimizer, &list, codes[0], codes[2]), ztSTATUS_OK);
    EXPECT_EQ(ztOpt_DeleteCodeFromList(&optimizer, &list, codes[0]), ztOPT_NOT_IN_LIST);
    EXPECT_EQ(ztOpt_ReplaceCodeInList(&optimizer, &list, codes[0], codes[3]), ztOPT_NOT_IN_LIST);
    EXPECT_EQ(textOf(list), "1 2 ");
    // t3.y has no writer, so the second operand brings the mark for undefined, printed as -4,
    // besides code 2. After the merge 2 is there once, the mark is sorted to the front, and the
    // other list is empty.
    ztOpt_MergeList(&optimizer, &list, &sum.dependencies1);
    EXPECT_EQ(textOf(list) + textOf(sum.dependencies1), "-4 1 2 ");
    ztOpt_DeleteIndexFromList(&optimizer, &list, ztOPT_UNDEFINED);
    EXPECT_EQ(textOf(list), "1 2 ");

    // The sum is taken out of the users of the codes in the list, which are 1 and 2. Code 0 left
    // the list earlier and so keeps its user.
    ztOpt_DestroyDependencies(&optimizer, &list, codes[3]);
    EXPECT_TRUE(ztOpt_ListHasCode(optimizer.lists[0].users, codes[3]));
    EXPECT_FALSE(ztOpt_ListHasCode(optimizer.lists[1].users, codes[3]));
}

TEST_F(LegacyLists, TellAnOutputFromWhatACallerReads) {
    // t3 leaves f as an out argument and is read by the MOV in main, while only t1 is an output of
    // the shader.
    const LegacyShaderPtr shader = parseLegacy(
        "fragment\nattribute float4 a\noutput float4 o = t1\nCALL f\nMOV t1, t3\n"
        "function f(out t3) {\nSIN t3, a\nRET\n}");
    ztOPTIMIZER optimizer;
    ASSERT_EQ(ztOpt_ConstructOptimizer(shader.get(), &optimizer), ztSTATUS_OK);
    ASSERT_EQ(sl::opt::spellOutDataFlow(&optimizer), ztSTATUS_OK);
    // The one entry is a mark. The MOV in main does not appear by its id.
    EXPECT_EQ(textOf(optimizer.lists[3].users), "-2 ");
}

// The values that meet at the head and at the end of the condition include each other.
TEST_F(LegacyLists, OfDefinitionsGoRoundALoopOnce) {
    const LegacyShaderPtr shader = parseLegacy(
        "fragment\nattribute float4 a\noutput float4 o = t1\nMOV t1, a\nagain:\nSIN t2, t1\n"
        "JMP.L skip, a.x, 0.5\nMOV t1, t2\nskip:\nJMP.L again, a.y, 0.5");
    ztOPTIMIZER optimizer;
    ASSERT_EQ(ztOpt_ConstructOptimizer(shader.get(), &optimizer), ztSTATUS_OK);
    ASSERT_EQ(sl::opt::spellOutDataFlow(&optimizer), ztSTATUS_OK);
    // SIN reads t1 from code 0 on the first turn and from code 3 on later ones. When the condition
    // skips code 3, t1 keeps the value it had at the head, which adds no new definition, and each
    // is listed once.
    EXPECT_EQ(textOf(optimizer.lists[1].dependencies0), "0 3 ");
}

TEST_F(LegacyLists, ARebuiltOptimizerGoesOnWhereTheOldOneWas) {
    const LegacyShaderPtr shader = parseLegacy(
        "geometry\nuniform float4 k\noutput float4 o = t1\nSIN t2, k\nCALL set\nCALL outer\n"
        "function set() {\nMOV t1, k\nRET\n}\nfunction outer() {\nCALL emit\nRET\n}\n"
        "function emit() {\nEMIT_VERTEX\nRET\n}");
    const Behaviour before = behaviourOf(shader.get());
    ztOPTIMIZER optimizer;
    ASSERT_EQ(ztOpt_ConstructOptimizer(shader.get(), &optimizer), ztSTATUS_OK);
    // A value set by hand, to see that the rebuilding carries it over.
    optimizer.optionWord = ztOPTIMIZE_MOV;
    ASSERT_EQ(ztOpt_RemoveDeadCode(&optimizer), ztSTATUS_OK);
    ASSERT_EQ(ztOpt_RebuildOptimizer(&optimizer), ztSTATUS_OK);
    EXPECT_EQ(optimizer.optionWord, ztOPTIMIZE_MOV);
    // Nothing reads t2, so SIN is removed and the call of set moves up to the front.
    EXPECT_EQ(shader->code[0].opcode, ztSL_CALL);
    EXPECT_EQ(difference(before, shader.get()), "");
    // The codes are now the calls of set and of outer. outer emits no vertex itself but calls a
    // function that does, so the search has to follow nested calls.
    EXPECT_FALSE(ztOpt_FunctionEmits(&optimizer, optimizer.codes[0]));
    EXPECT_TRUE(ztOpt_FunctionEmits(&optimizer, optimizer.codes[1]));
}

}  // namespace
