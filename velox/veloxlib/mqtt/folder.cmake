find_library(PAHO_MQTT paho-mqtt3as REQUIRED)
target_link_libraries(${target} PRIVATE ${PAHO_MQTT})
