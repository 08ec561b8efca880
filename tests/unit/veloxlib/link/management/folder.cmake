target_link_libraries(${target} PRIVATE velox_support)
