/*
 * Checks the doubly and singly linked lists by applying the same random edits to a list and to a
 * vector of record numbers, then comparing count, ends and links after each edit. Both kinds run
 * plain and circular, chosen by the test parameter. The later tests use small fixed lists for the
 * typed views, for data nodes that point to their payload, and for the iterator.
 */
#include "support/list.h"

#include <gmock/gmock.h>

#include <random>
#include <vector>

namespace {

using testing::ElementsAre;

// The record carries its own links, so putting it into a list allocates nothing, but it must
// outlive its membership and can be in only one list through them.
struct BiRecord {
    BiRecord* prev;
    BiRecord* next;
    int value;
};
struct UniRecord {
    UniRecord* next;
    int value;
};

// The same random edits on a list and on a vector, for plain and circular lists.
class ListTest : public testing::TestWithParam<uint32_t> {
  protected:
    // Makes 3000 edits, passing an action from 0 to 6 and a position that is valid unless the
    // model is empty, when it is 0. Above four entries only actions 4 to 6 are drawn, which
    // remove, so the length never exceeds five and the empty and one-element cases keep coming
    // back.
    template <class Edit>
    void editRandomly(Edit edit) {
        std::mt19937 random(3);
        for (int step = 0; step < 3000; step++) {
            // Short lists have the special cases.
            const size_t at = model.empty() ? 0 : random() % model.size();
            edit(model.size() > 4 ? 4 + random() % 3 : random() % 7, at);
            // A failed ASSERT inside the edit leaves only that lambda, so the loop has to stop by
            // itself.
            if (HasFatalFailure()) return;
        }
    }
    // Numbers of the linked records in list order; each indexes the test's records vector.
    std::vector<int> model;
};
// 0 makes a plain list and 1 a circular one. The same number is expected as the lowest bit of
// countWord.
INSTANTIATE_TEST_SUITE_P(PlainAndCircular, ListTest, testing::Values(0, 1));

TEST_P(ListTest, DoublyLinkedListFollowsAVector) {
    // One record per step is enough, since an edit links at most one. The vector never grows, so
    // the node addresses stay good.
    std::vector<BiRecord> records(3000);
    TZC_BI_LIST list;
    tzcBILST_Initialize(&list, GetParam());
    int made = 0;

    editRandomly([&](uint32_t action, size_t at) {
        // The next unused record. An edit that links it also advances made; otherwise the next
        // step offers it again, so a removed record is never reused.
        BiRecord* record = &records[made];
        record->value = made;
        const auto nodeAt = [&](size_t i) { return tzc::biNode(&records[model[i]]); };
        // Inserting beside a node needs one to stand beside, so an empty list gets an append
        // instead.
        if (model.empty() && (action == 2 || action == 3)) action = 0;
        switch (action) {
            case 0:
                tzcBILST_Append(&list, tzc::biNode(record));
                model.push_back(made++);
                break;
            case 1:
                tzcBILST_Prepend(&list, tzc::biNode(record));
                model.insert(model.begin(), made++);
                break;
            case 2:
                tzcBILST_InsertAfter(&list, nodeAt(at), tzc::biNode(record));
                // The new entry follows position at, while the vector inserts in front of a
                // position, hence the 1 added.
                model.insert(model.begin() + at + 1, made++);
                break;
            case 3:
                tzcBILST_InsertBefore(&list, nodeAt(at), tzc::biNode(record));
                model.insert(model.begin() + at, made++);
                break;
            case 4:
                if (model.empty()) break;
                tzcBILST_Remove(&list, nodeAt(at));
                model.erase(model.begin() + at);
                break;
            case 5:
                // The expected node is taken from the model before its entry is erased. An empty
                // list must give null.
                ASSERT_EQ(tzcBILST_RemoveHead(&list), model.empty() ? nullptr : nodeAt(0));
                if (!model.empty()) model.erase(model.begin());
                break;
            case 6:
                ASSERT_EQ(tzcBILST_RemoveTail(&list),
                          model.empty() ? nullptr : nodeAt(model.size() - 1));
                if (!model.empty()) model.pop_back();
                break;
        }

        // The count sits above the circular bit: three nodes give 6 in a plain list and 7 in a
        // circular one.
        ASSERT_EQ(list.countWord, 2 * model.size() + GetParam());
        ASSERT_EQ(tzcBILST_IsEmpty(&list), model.empty());
        ASSERT_EQ(tzcBILST_GetHead(&list), model.empty() ? nullptr : nodeAt(0));
        ASSERT_EQ(tzcBILST_GetTail(&list), model.empty() ? nullptr : nodeAt(model.size() - 1));
        for (size_t i = 0; i < model.size(); i++) {
            const bool isLast = i + 1 == model.size();
            // The last node leads back to the head in a circular list and to null in a plain one.
            // The check of the previous links below mirrors this for the first node.
            ASSERT_EQ(tzcBLNODE_GetNext(nodeAt(i)), !isLast      ? nodeAt(i + 1)
                                                    : GetParam() ? list.head
                                                                 : nullptr);
            ASSERT_EQ(tzcBLNODE_GetPrev(nodeAt(i)), i            ? nodeAt(i - 1)
                                                    : GetParam() ? list.tail
                                                                 : nullptr);
        }
    });
}

TEST_P(ListTest, SinglyLinkedListFollowsAVector) {
    std::vector<UniRecord> records(3000);
    TZC_UNI_LIST list;
    tzcUNILST_Initialize(&list, GetParam());
    int made = 0;

    editRandomly([&](uint32_t action, size_t at) {
        UniRecord* record = &records[made];
        record->value = made;
        const auto nodeAt = [&](size_t i) { return tzc::uniNode(&records[model[i]]); };
        // Only action 2 needs a neighbour here; action 3 may run on an empty list as well.
        if (model.empty() && action == 2) action = 0;
        switch (action) {
            case 0:
                tzcUNILST_Append(&list, tzc::uniNode(record));
                model.push_back(made++);
                break;
            case 1:
                tzcUNILST_Prepend(&list, tzc::uniNode(record));
                model.insert(model.begin(), made++);
                break;
            case 2:
                tzcUNILST_InsertAfter(&list, nodeAt(at), tzc::uniNode(record));
                model.insert(model.begin() + at + 1, made++);
                break;
            case 3:
                // This record has not been linked yet. Removing it must change nothing, which the
                // checks below confirm because the model is left alone.
                tzcUNILST_Remove(&list, tzc::uniNode(record));  // not in the list
                break;
            case 4:
                if (model.empty()) break;
                tzcUNILST_Remove(&list, nodeAt(at));
                model.erase(model.begin() + at);
                break;
            case 5:
                ASSERT_EQ(tzcUNILST_RemoveHead(&list), model.empty() ? nullptr : nodeAt(0));
                if (!model.empty()) model.erase(model.begin());
                break;
            case 6:
                ASSERT_EQ(tzcUNILST_RemoveTail(&list),
                          model.empty() ? nullptr : nodeAt(model.size() - 1));
                if (!model.empty()) model.pop_back();
                break;
        }

        ASSERT_EQ(list.countWord, 2 * model.size() + GetParam());
        ASSERT_EQ(tzcUNILST_GetHead(&list), model.empty() ? nullptr : nodeAt(0));
        ASSERT_EQ(tzcUNILST_GetTail(&list), model.empty() ? nullptr : nodeAt(model.size() - 1));
        // There are no back links to compare, so a wrong tail shows only in the check above and in
        // later appends.
        for (size_t i = 0; i < model.size(); i++) {
            const bool isLast = i + 1 == model.size();
            ASSERT_EQ(tzcULNODE_GetNext(nodeAt(i)), !isLast      ? nodeAt(i + 1)
                                                    : GetParam() ? list.head
                                                                 : nullptr);
        }
    });
}

TEST(ListViewTest, WalkMayRemoveTheRecordItStandsOn) {
    BiRecord records[6] = {};
    // A zeroed list is a valid empty plain list, so no initializing call is needed.
    TZC_BI_LIST list = {};
    for (int i = 0; i < 6; i++) {
        records[i].value = i;
        tzcBILST_Append(&list, tzc::biNode(&records[i]));
    }
    // The view must fetch the next record before the body unlinks the current one. Records 1 and 2
    // go one after the other, and 4 and 5 take the tail with them.
    for (BiRecord* record : tzc::listOf<BiRecord>(list))
        if (record->value % 3) tzcBILST_Remove(&list, tzc::biNode(record));

    std::vector<int> left;
    for (BiRecord* record : tzc::listOf<BiRecord>(list)) left.push_back(record->value);
    EXPECT_THAT(left, ElementsAre(0, 3));
}

// The links live in separate nodes, so the same two values can stand in both lists at once, which
// records with built-in links of one kind could not do.
TEST(ListViewTest, DataNodesGiveTheirRecords) {
    int values[] = {5, 6};
    TZC_BI_LIST_DATA_NODE nodes[2];
    TZC_UNI_LIST_DATA_NODE uniNodes[2];
    TZC_BI_LIST list = {};
    TZC_UNI_LIST uniList = {};
    for (int i = 0; i < 2; i++) {
        tzcBLDNODE_Initialize(&nodes[i], &values[i]);
        // The list links the links member, and the view finds its way from there back to the user
        // data.
        tzcBILST_Append(&list, &nodes[i].links);
        tzcULDNODE_Initialize(&uniNodes[i], &values[i]);
        tzcUNILST_Append(&uniList, &uniNodes[i].links);
    }
    std::vector<int> seen;
    for (int* value : tzc::dataListOf<int>(list)) seen.push_back(*value);
    for (int* value : tzc::dataListOf<int>(uniList)) seen.push_back(*value);
    EXPECT_THAT(seen, ElementsAre(5, 6, 5, 6));
}

TEST(ListViewTest, DataNodesAreJoinedByHand) {
    int values[4] = {1, 2, 3, 4};
    TZC_BI_LIST_DATA_NODE nodes[4];
    TZC_UNI_LIST_DATA_NODE uniNodes[3];
    for (int i = 0; i < 4; i++) tzcBLDNODE_Initialize(&nodes[i], &values[i]);
    for (int i = 0; i < 3; i++) tzcULDNODE_Initialize(&uniNodes[i], &values[i]);
    // No list object is involved, so there is no head, tail or count to keep. The chain grows from
    // 1, 4 to 1, 3, 4 and then 1, 2, 3, 4; the last two insertions each have to mend the links of
    // both neighbours.
    tzcBLDNODE_InsertAfter(&nodes[0], &nodes[3]);
    tzcBLDNODE_InsertBefore(&nodes[3], &nodes[2]);
    tzcBLDNODE_InsertAfter(&nodes[0], &nodes[1]);
    std::vector<int> forward, backward;
    for (auto* node = &nodes[0]; node; node = tzcBLDNODE_GetNext(node)) {
        forward.push_back(*static_cast<int*>(tzcBLDNODE_GetUserData(node)));
    }
    // The backward walk is needed because a forgotten previous link would not show in the forward
    // one.
    for (auto* node = &nodes[3]; node; node = tzcBLDNODE_GetPrev(node)) {
        backward.push_back(*static_cast<int*>(tzcBLDNODE_GetUserData(node)));
    }
    EXPECT_THAT(forward, ElementsAre(1, 2, 3, 4));
    EXPECT_THAT(backward, ElementsAre(4, 3, 2, 1));

    // The chain is 1, 3 first, and the second insertion must keep 3 behind the new node.
    tzcULDNODE_InsertAfter(&uniNodes[0], &uniNodes[2]);
    tzcULDNODE_InsertAfter(&uniNodes[0], &uniNodes[1]);
    forward.clear();
    for (auto* node = &uniNodes[0]; node; node = tzcULDNODE_GetNext(node)) {
        forward.push_back(*static_cast<int*>(tzcULDNODE_GetUserData(node)));
    }
    EXPECT_THAT(forward, ElementsAre(1, 2, 3));
}

TEST(ListViewTest, IteratorStaysAtTheEnd) {
    BiRecord record = {};
    TZC_BI_LIST list = {};
    tzcBILST_Append(&list, tzc::biNode(&record));
    TZC_BL_ITERATOR it;
    tzcBLIterator_Init(&it, &list);
    // After Init the iterator stands on no node, so stepping gives null until First or Last places
    // it.
    EXPECT_EQ(tzcBLIterator_Next(&it), nullptr);
    EXPECT_EQ(tzcBLIterator_First(&it), tzc::biNode(&record));
    EXPECT_EQ(tzcBLIterator_Next(&it), nullptr);
    EXPECT_EQ(tzcBLIterator_Next(&it), nullptr);
    // Having run off the end does not spoil the iterator: Last places it on the record again, and
    // stepping back from the only node gives null.
    EXPECT_EQ(tzcBLIterator_Last(&it), tzc::biNode(&record));
    EXPECT_EQ(tzcBLIterator_Prev(&it), nullptr);
}

}  // namespace
