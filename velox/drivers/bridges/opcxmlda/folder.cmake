# soapcpp2 runs while the build is configured, so that the checks find its headers in a folder
# where nothing is built yet. What it writes is the same for every machine, and stays out of the
# sources. The engine's shared library calls into that code, which therefore isn't hidden.
pkg_check_modules(GSOAP REQUIRED IMPORTED_TARGET gsoap++)
find_program(SOAPCPP2 soapcpp2 REQUIRED)
set(interface ${here}/opcxmldalib/opcxmlda.gsoap)
set(generated ${PROJECT_BINARY_DIR}/opcxmlda)
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${interface} ${SOAPCPP2})
if(${interface} IS_NEWER_THAN ${generated}/done OR ${SOAPCPP2} IS_NEWER_THAN ${generated}/done)
  file(MAKE_DIRECTORY ${generated})
  # Without the time of day in them, the compiler's cache knows the files again.
  execute_process(COMMAND ${CMAKE_COMMAND} -E env SOURCE_DATE_EPOCH=1
                          ${SOAPCPP2} -c++11 -L -w -x -d ${generated} ${interface}
                  RESULT_VARIABLE failed OUTPUT_VARIABLE said ERROR_VARIABLE said)
  if(failed)
    message(FATAL_ERROR "${said}")
  endif()
  file(TOUCH ${generated}/done)
endif()

add_library(opcxmlda_soap STATIC ${generated}/soapC.cpp ${generated}/soapClient.cpp
                                 ${generated}/soapServer.cpp)
target_compile_options(opcxmlda_soap PRIVATE -w -fvisibility=default)
target_include_directories(opcxmlda_soap SYSTEM PUBLIC ${generated})
target_link_libraries(opcxmlda_soap PUBLIC PkgConfig::GSOAP)
target_link_libraries(${target} PUBLIC opcxmlda_soap)
