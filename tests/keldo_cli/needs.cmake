find_package(PkgConfig REQUIRED)
find_package(PNG REQUIRED)
pkg_check_modules(zbar REQUIRED IMPORTED_TARGET zbar)
target_link_libraries(keldo_cli_tests PRIVATE phone PNG::PNG PkgConfig::zbar)

# The end-to-end tests run the built programs.
add_dependencies(keldo_cli_tests keldo-cli test-phone check-answer)
