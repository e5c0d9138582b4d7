// What the sanitizer must see inside the memory managers.
#include <gmock/gmock.h>

#include "bed/nur/text/shader_text.h"
#include "hep.h"
#include "nur/views.h"
#include "support/memory.h"
#include "tzc/nur/function.h"

namespace {

// The volatile write keeps the compiler from dropping an access whose result nobody uses.
void touch(void* block, size_t offset) {
    static_cast<volatile char*>(block)[offset] = 1;
}

TEST(Poison, GuardsWhatIsNotHandedOut) {
#ifndef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "needs the address sanitizer";
#endif
    // Each death test runs its bad write in a child process, so the parent's memory stays intact
    // and the steps after it can go on.
    constexpr const char* kReport = "use-after-poison";
    TZC_PMP pool;
    TZC_BMS buddy;
    TZC_AMS arena;
    ASSERT_EQ(tzcPMP_Intialize(&pool, nullptr, 4096, 8, TZC_PMP_POOLED), TZC_OK);
    ASSERT_EQ(tzcBMS_Initialize(&buddy, &pool), TZC_OK);
    ASSERT_EQ(tzcAMS_Initialize(&arena, &buddy, 1024, 8), TZC_OK);
    for (TZC_MM* mm : {&pool.mm, &buddy.mm, &arena.mm}) {
        void* block = tzcMM_Alloc(mm, 24);
        // The last byte of a block must be writable, while byte 24 of the first block is already
        // out of bounds, even with another block allocated after it.
        touch(tzcMM_Alloc(mm, 24), 23);
        EXPECT_DEATH(touch(block, 24), kReport) << mm->kind;
        tzcMM_Free(mm, block);
        EXPECT_DEATH(touch(block, 0), kReport) << mm->kind;
    }
    void* inArena = tzcMM_Alloc(&arena.mm, 8);
    tzcAMS_Reset(&arena);
    EXPECT_DEATH(touch(inArena, 0), kReport);
    // The buddy system and the arena are not finalized first. Their memory goes with the pool, so
    // neither may be used from here on.
    EXPECT_EQ(tzcPMP_Finalize(&pool), TZC_OK);

    const ShaderPtr shader = readShader("VK:fragment\nfunction @main(void)() {\nNOP\nRET\n}\n");
    NUR_Inst* nop = tzc::firstInst(shader->mainFunction);
    ASSERT_EQ(NUR_Function_DeleteInstruction(shader->mainFunction, nop), TZC_OK);
    EXPECT_DEATH(touch(nop, offsetof(NUR_Inst, typeId)), kReport);

    void* nodes;
    void* node;
    ASSERT_EQ(ztfMEM_InitFSMemPool(&nodes, nullptr, 4, 32), ztSTATUS_OK);
    ASSERT_EQ(ztfMEM_FSMemPoolGetANode(nodes, &node), ztSTATUS_OK);
    // The nodes are 32 bytes long, so this is the first byte behind one.
    EXPECT_DEATH(touch(node, 32), kReport);
    ASSERT_EQ(ztfMEM_FSMemPoolFreeANode(nodes, node), ztSTATUS_OK);
    EXPECT_DEATH(touch(node, 0), kReport);
    EXPECT_EQ(ztfMEM_FreeFSMemPool(&nodes), ztSTATUS_OK);
}

}  // namespace
