// Where the process asks for a report on its heap, and the allocator that such a report
// would watch. There is nothing to report: the standard allocator serves alone.
#pragma once

#include <cstdlib>

inline int heap_report(const char* /*fname*/) { return 0; }
inline void* heap_malloc(std::size_t size) { return std::malloc(size); }
inline void* heap_calloc(std::size_t count, std::size_t size) { return std::calloc(count, size); }
inline void heap_free(void* p) { std::free(p); }
