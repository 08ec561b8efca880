// A ring of records that begin with a DBL_LNK. The caller holds a pointer to the first
// node, null when the list is empty; the first node's prev is the last node.
#pragma once

struct dbl_lnk {
  dbl_lnk* next;
  dbl_lnk* prev;
};
using DBL_LNK = dbl_lnk;

int list_add_first(DBL_LNK** head, DBL_LNK* node);
int list_add_last(DBL_LNK** head, DBL_LNK* node);
int list_unlink(DBL_LNK** head, DBL_LNK* node);
DBL_LNK* list_get_first(DBL_LNK** head);  // takes it out; null when empty
DBL_LNK* list_get_last(DBL_LNK** head);
int list_move_to_first(DBL_LNK** from, DBL_LNK** to, DBL_LNK* node);
int list_find_node(const DBL_LNK* first, const DBL_LNK* node);  // 0 when it is there, else 1
int list_add_node_after(DBL_LNK* current, DBL_LNK* node);
DBL_LNK* list_get_next(const DBL_LNK* first, const DBL_LNK* current);  // null after the last
DBL_LNK* list_find_prev(const DBL_LNK* first, const DBL_LNK* current);
DBL_LNK* list_find_last(const DBL_LNK* first);
int list_get_sizeof(const DBL_LNK* first);  // the number of nodes
