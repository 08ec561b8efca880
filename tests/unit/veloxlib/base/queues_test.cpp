/*
 * Checks the byte order helpers and four containers: a list of whole messages, a ring of bytes and
 * two kinds of linked list. The tests share no state, but within each one the steps build on what
 * the earlier steps left behind, so their order matters. The linked lists join nodes that the
 * caller owns, here on the stack, while the message list and the byte ring are emptied or freed at
 * the end.
 */
#include <gtest/gtest.h>

#include <cerrno>
#include <string>

#include "base/byteorder.h"
#include "base/lists/buffer.h"
#include "base/lists/genlists.h"
#include "base/lists/list_entry.h"
#include "base/lists/singlelist.h"

TEST(ByteOrder, NetworkOrderReversesAndRtuOrderKeeps) {
  // The array has 33 bytes because 33 is the first length to be refused. A length of 0 is accepted
  // and changes nothing, and -1 is refused.
  char bytes[33] = {1, 2, 3, 4};
  EXPECT_TRUE(SequenceHostToNet(bytes, 4));
  EXPECT_EQ(std::string(bytes, 4), "\4\3\2\1");
  EXPECT_TRUE(SequenceHostToRtu(bytes, 4));
  EXPECT_TRUE(SequenceNetToHost(bytes, 0));
  EXPECT_FALSE(SequenceNetToHost(bytes, 33));
  EXPECT_FALSE(SequenceRtuToHost(bytes, -1));
  // The bytes are still as the first call reversed them: RTU order keeps them, and the refused
  // calls touch nothing.
  EXPECT_EQ(std::string(bytes, 4), "\4\3\2\1");
  EXPECT_EQ(SequenceHostToNetWord(0x1234), 0x3412);
  EXPECT_EQ(SequenceHostToRtuWord(0x1234), 0x1234);
  EXPECT_EQ(SequenceNetToHostFloat(SequenceHostToNetFloat(1.5F)), 1.5F);
}

TEST(SingleList, HoldsWholeMessagesUpToItsCapacity) {
  SINGLELIST list;
  SingleListInitEx(&list, 100, 7);
  BYTE message[8] = {};
  EXPECT_EQ(SingleListGetAndDelData(&list, message, 8), 0);
  for (BYTE i = 0; i < 100; ++i) {
    // At this point i messages are in the list. It calls itself full from 66 on, yet it takes
    // messages up to 100, so "full" is an early warning and not a refusal.
    EXPECT_EQ(SingleListIsFull(&list), i >= 66);
    const BYTE sent[] = {i, 1, 2, 3, 4};
    ASSERT_TRUE(SingleListAddData(&list, sent, 5));
  }
  EXPECT_FALSE(SingleListAddData(&list, "x", 1));
  // Two bytes of a message of five are fetched, and the rest of it is dropped: the next call
  // returns message 1 from its beginning.
  EXPECT_EQ(SingleListGetAndDelData(&list, message, 2), 2);
  EXPECT_EQ(message[2], 0);
  EXPECT_EQ(SingleListGetAndDelData(&list, message, 8), 5);
  EXPECT_EQ(message[0], 1);
  SingleListDelAllData(&list);
  EXPECT_FALSE(SingleListDelData(&list));
  EXPECT_TRUE(SingleListAddData(&list, "x", 1));
  EXPECT_EQ(SingleListHaveData(&list), 1);
  SingleListDelAllData(&list);
}

TEST(ByteRing, KeepsOrderRoundItsEnd) {
  buffer_t* ring = nullptr;
  ASSERT_EQ(buffer_alloc(&ring, 8, __FILE__, __LINE__), 0);
  char out[8] = {};
  errno = 0;
  // A ring made with 8 holds 7 bytes at most, so 8 are refused as a whole.
  EXPECT_EQ(buffer_insert(ring, "12345678", 8), -1);
  EXPECT_EQ(errno, EINVAL);
  EXPECT_EQ(buffer_insert(ring, "12345", 5), 0);
  EXPECT_EQ(buffer_remove(ring, out, 5), 0);
  // Five bytes have gone in and out, so these five start at the sixth place and run round the end.
  EXPECT_EQ(buffer_insert(ring, "abcde", 5), 0);
  EXPECT_EQ(buffer_remove(ring, out, 3), 0);
  EXPECT_EQ(std::string(out, 3), "abc");
  // Two bytes are left. Asking for three fails and takes none of them.
  EXPECT_EQ(buffer_copy(ring, out, 3), -1);
  EXPECT_EQ(buffer_len(ring), 2u);
  int overrun = 0;
  // "de" and six more make 8, one too many. The oldest byte, "d", gives way and overrun tells of
  // it.
  EXPECT_EQ(buffer_insert_2(ring, "123456", 6, &overrun), 0);
  EXPECT_EQ(overrun, 1);
  EXPECT_EQ(buffer_copy(ring, out, 7), 0);
  EXPECT_EQ(std::string(out, 7), "e123456");
  // Of ten bytes the last seven stay, and the "e123456" from before is gone.
  EXPECT_EQ(buffer_insert_2(ring, "0123456789", 10, &overrun), 0);
  EXPECT_EQ(buffer_remove(ring, out, 7), 0);
  EXPECT_EQ(std::string(out, 7), "3456789");
  EXPECT_EQ(buffer_insert_2(ring, "x", 1, &overrun), 0);
  // An insertion that fits sets overrun back to 0, so it speaks of the latest call alone.
  EXPECT_EQ(overrun, 0);
  buffer_free(ring);
}

TEST(RingList, NodesComeAndGoAtBothEnds) {
  DBL_LNK a{}, b{}, c{}, d{};
  DBL_LNK *list = nullptr, *other = nullptr;
  EXPECT_EQ(list_get_first(&list), nullptr);
  list_add_last(&list, &b);
  list_add_last(&list, &c);
  list_add_first(&list, &a);
  list_add_node_after(&c, &d);
  EXPECT_EQ(list_get_sizeof(list), 4);
  EXPECT_EQ(list_get_next(list, &a), &b);
  // The last node has no next and the first no previous one, although the nodes form a ring.
  EXPECT_EQ(list_get_next(list, &d), nullptr);
  EXPECT_EQ(list_find_prev(list, &a), nullptr);
  EXPECT_EQ(list_find_prev(list, &d), &c);
  list_move_to_first(&list, &other, &a);
  EXPECT_EQ(list, &b);
  // Here 0 means found and 1 means not found: the node has moved to the other list.
  EXPECT_EQ(list_find_node(list, &a), 1);
  EXPECT_EQ(list_find_node(other, &a), 0);
  // These calls take the node out as well as returning it, so after "d", "b" and "c" the list is
  // null.
  EXPECT_EQ(list_get_last(&list), &d);
  EXPECT_EQ(list_get_first(&list), &b);
  EXPECT_EQ(list_get_first(&list), &c);
  EXPECT_EQ(list, nullptr);
}

TEST(IntrusiveList, HeadClosesTheRing) {
  list_entry_t head, a, b, c;
  Initialize_list_head(&head);
  // An empty list gives back its head, not null, so callers must compare with the head.
  EXPECT_EQ(remove_head_list(&head), &head);
  EXPECT_TRUE(is_list_empty(&head));
  insert_tail_list(&head, &b);
  insert_tail_list(&head, &c);
  insert_head_list(&head, &a);
  EXPECT_EQ(remove_tail_list(&head), &c);
  remove_entry_list(&a);
  EXPECT_EQ(remove_head_list(&head), &b);
  EXPECT_TRUE(is_list_empty(&head));
}
