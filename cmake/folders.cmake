# Every folder of sources is a library, velox_<name>, found by looking. What a folder needs beyond
# the ones below it (a package, generated code, another stack) it says in a folder.cmake of its
# own, where ${target} is its library.

# The standard headers that nearly every source reads are compiled once.
file(CONFIGURE OUTPUT nothing.cpp CONTENT "")
file(CONFIGURE OUTPUT idle.cpp CONTENT "int main() {}\n")
set(common_headers <algorithm> <array> <chrono> <cmath> <cstdio> <cstring> <deque> <filesystem>
                   <functional> <map> <memory> <mutex> <optional> <span> <string> <vector>)
add_library(common_headers OBJECT ${PROJECT_BINARY_DIR}/nothing.cpp)
target_precompile_headers(common_headers PRIVATE ${common_headers})

# subfolders(<variable> <folder>): the names of the folders in it.
function(subfolders variable folder)
  file(GLOB entries CONFIGURE_DEPENDS LIST_DIRECTORIES true RELATIVE ${folder} ${folder}/*)
  set(found)
  foreach(entry ${entries})
    if(IS_DIRECTORY ${folder}/${entry})
      list(APPEND found ${entry})
    endif()
  endforeach()
  set(${variable} ${found} PARENT_SCOPE)
endfunction()

# folder_library(<name> <folder of velox/> STATIC|OBJECT GLOB|GLOB_RECURSE <what it may use>...)
function(folder_library name folder kind depth)
  set(here ${PROJECT_SOURCE_DIR}/velox/${folder})
  file(${depth} sources CONFIGURE_DEPENDS ${here}/*.cpp)
  if(NOT sources)
    return()
  endif()
  set(target velox_${name})
  add_library(${target} ${kind} ${sources})
  set_target_properties(${target} PROPERTIES VELOX_FOLDER ${folder} VELOX_DEPTH ${depth})
  set_property(GLOBAL APPEND PROPERTY VELOX_LIBRARIES ${name})
  target_include_directories(${target} PUBLIC ${PROJECT_SOURCE_DIR}/velox
                                              ${PROJECT_SOURCE_DIR}/velox/veloxlib)
  target_link_libraries(${target} PUBLIC ${ARGN} Threads::Threads)
  target_precompile_headers(${target} REUSE_FROM common_headers)
  file(${depth} extras CONFIGURE_DEPENDS ${here}/folder.cmake)
  foreach(extra ${extras})
    include(${extra})
  endforeach()
endfunction()

# link_drivers(<program> <driver>...): these drivers, each with what its field shares.
function(link_drivers program)
  foreach(driver ${ARGN})
    get_target_property(field velox_${driver} VELOX_FIELD)
    target_link_libraries(${program} PRIVATE velox_${driver})
    if(field)
      target_link_libraries(${program} PRIVATE velox_${field})
    endif()
  endforeach()
endfunction()

# A program of the whole folder and of nothing but what it may use. It doesn't link when the
# folder calls something else.
function(link_alone name)
  add_executable(alone_${name} ${PROJECT_BINARY_DIR}/idle.cpp $<TARGET_OBJECTS:velox_${name}>)
  set_target_properties(alone_${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY alone)
  link_drivers(alone_${name} ${name})
endfunction()
