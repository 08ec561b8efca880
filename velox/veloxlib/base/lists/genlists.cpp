#include "base/lists/genlists.h"

#include "base/log.h"

namespace {
void LinkAfter(DBL_LNK* current, DBL_LNK* node) {
  *node = {current->next, current};
  current->next->prev = node;
  current->next = node;
}

bool CanWalk(const DBL_LNK* first, const DBL_LNK* current) {
  if (first == nullptr)
    DebugPrint("GENLIST: ATTEMPT TO REFERENCE A NULL LIST");
  else if (current == nullptr)
    DebugPrint("GENLIST: ATTEMPT TO REFERENCE THROUGH A NULL PTR");
  return first != nullptr && current != nullptr;
}
}  // namespace

int list_add_first(DBL_LNK** head, DBL_LNK* node) {
  list_add_last(head, node);
  *head = node;
  return 0;
}

int list_add_last(DBL_LNK** head, DBL_LNK* node) {
  if (*head != nullptr)
    LinkAfter((*head)->prev, node);
  else
    *head = node->next = node->prev = node;
  return 0;
}

int list_unlink(DBL_LNK** head, DBL_LNK* node) {
  if (node->next == node)
    *head = nullptr;
  else if (*head == node)
    *head = node->next;
  node->prev->next = node->next;
  node->next->prev = node->prev;
  return 0;
}

DBL_LNK* list_get_first(DBL_LNK** head) {
  DBL_LNK* node = *head;
  if (node != nullptr) list_unlink(head, node);
  return node;
}

DBL_LNK* list_get_last(DBL_LNK** head) {
  DBL_LNK* node = list_find_last(*head);
  if (node != nullptr) list_unlink(head, node);
  return node;
}

int list_move_to_first(DBL_LNK** from, DBL_LNK** to, DBL_LNK* node) {
  list_unlink(from, node);
  return list_add_first(to, node);
}

int list_find_node(const DBL_LNK* first, const DBL_LNK* node) {
  if (first == nullptr || node == nullptr) return 1;
  const DBL_LNK* at = first;
  do {
    if (at == node) return 0;
    at = at->next;
  } while (at != first);
  return 1;
}

int list_add_node_after(DBL_LNK* current, DBL_LNK* node) {
  if (node == nullptr) {
    DebugPrint("GENLIST: ATTEMPT TO ADD A NULL ADDRESS TO A LIST");
    return 1;
  }
  if (current == nullptr) {
    DebugPrint("GENLIST: ATTEMPT TO ADD A NODE TO A NULL LIST");
    return 1;
  }
  LinkAfter(current, node);
  return 0;
}

DBL_LNK* list_get_next(const DBL_LNK* first, const DBL_LNK* current) {
  return CanWalk(first, current) && current->next != first ? current->next : nullptr;
}

DBL_LNK* list_find_prev(const DBL_LNK* first, const DBL_LNK* current) {
  return CanWalk(first, current) && current != first ? current->prev : nullptr;
}

DBL_LNK* list_find_last(const DBL_LNK* first) { return first != nullptr ? first->prev : nullptr; }

int list_get_sizeof(const DBL_LNK* first) {
  int count = 0;
  for (const DBL_LNK* at = first; at != nullptr; at = at->next == first ? nullptr : at->next)
    ++count;
  return count;
}
