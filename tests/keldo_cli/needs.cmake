# The end-to-end tests run the built program.
add_dependencies(keldo_cli_tests keldo-cli)
