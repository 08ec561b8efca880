pkg_check_modules(PUGIXML REQUIRED IMPORTED_TARGET pugixml)
target_link_libraries(${target} PUBLIC velox_isotcp PRIVATE PkgConfig::PUGIXML)
