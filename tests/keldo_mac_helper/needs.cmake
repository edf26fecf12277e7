# The tests run the built programs, and start them as the coordinator's tests do.
add_dependencies(keldo_mac_helper_tests keldo-mac-helper keldo-cli test-phone)
target_sources(keldo_mac_helper_tests PRIVATE keldo_cli/program.cpp keldo_cli/desk.cpp)
target_link_libraries(keldo_mac_helper_tests PRIVATE keldo_cli)

add_executable(watching-companion keldo_mac_helper/watching/main.cpp)
target_include_directories(watching-companion PRIVATE ${CMAKE_SOURCE_DIR})
target_link_libraries(watching-companion PRIVATE keldo_mac_helper)
add_dependencies(keldo_mac_helper_tests watching-companion)
