// An intrusive doubly linked list: records embed an entry, and a head entry of its own
// closes the ring. An empty list's head points to itself.
#pragma once

struct tag_list_entry_t {
  tag_list_entry_t* flink;
  tag_list_entry_t* blink;
};
using list_entry_t = tag_list_entry_t;

inline void Initialize_list_head(list_entry_t* head) { head->flink = head->blink = head; }
inline bool is_list_empty(const list_entry_t* head) { return head->flink == head; }

// Takes an entry out; its own links stay as they were.
inline void remove_entry_list(list_entry_t* entry) {
  entry->blink->flink = entry->flink;
  entry->flink->blink = entry->blink;
}
inline void insert_head_list(list_entry_t* head, list_entry_t* entry) {
  *entry = {head->flink, head};
  head->flink->blink = entry;
  head->flink = entry;
}
inline void insert_tail_list(list_entry_t* head, list_entry_t* entry) {
  insert_head_list(head->blink, entry);
}
// On an empty list these give the head itself: ask is_list_empty first.
inline list_entry_t* remove_head_list(list_entry_t* head) {
  list_entry_t* entry = head->flink;
  remove_entry_list(entry);
  return entry;
}
inline list_entry_t* remove_tail_list(list_entry_t* head) {
  list_entry_t* entry = head->blink;
  remove_entry_list(entry);
  return entry;
}
