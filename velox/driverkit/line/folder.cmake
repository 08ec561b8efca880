target_link_libraries(${target} PUBLIC velox_http)
