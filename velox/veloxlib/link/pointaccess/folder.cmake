# The service is a library of its own, for a program that wants it: the gateway doesn't, and needs
# no protobuf.
if(target STREQUAL "velox_link")
  get_target_property(others ${target} SOURCES)
  list(FILTER others EXCLUDE REGEX "/link/pointaccess/")
  set_target_properties(${target} PROPERTIES SOURCES "${others}")
  folder_library(pointaccess veloxlib/link/pointaccess STATIC GLOB velox_point)
  return()
endif()

# protoc runs while the build is configured, so that the checks find its header in a folder where
# nothing is built yet. What it writes is the same for every machine.
pkg_check_modules(PROTOBUF_LITE REQUIRED IMPORTED_TARGET protobuf-lite)
find_program(PROTOC protoc REQUIRED)
set(generated ${PROJECT_BINARY_DIR}/scadata)
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${here}/scadata.proto ${PROTOC})
if(${here}/scadata.proto IS_NEWER_THAN ${generated}/scadata.pb.cc
   OR ${PROTOC} IS_NEWER_THAN ${generated}/scadata.pb.cc)
  file(MAKE_DIRECTORY ${generated})
  execute_process(COMMAND ${PROTOC} -I ${here} --cpp_out=${generated} scadata.proto
                  COMMAND_ERROR_IS_FATAL ANY)
endif()

add_library(scadata STATIC ${generated}/scadata.pb.cc)
target_compile_options(scadata PRIVATE -w)
target_include_directories(scadata SYSTEM PUBLIC ${generated})
target_link_libraries(scadata PUBLIC PkgConfig::PROTOBUF_LITE)
target_link_libraries(${target} PUBLIC scadata)
