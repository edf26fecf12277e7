#include "keldo_mac_helper/Program.h"
#include "keldo_mac_helper/platform/ThisMachine.h"

int main(int argc, char** argv)
{
    keldo_mac_helper::platform::ThisMachine machine;
    return keldo_mac_helper::runProgram({argv + 1, argv + argc}, machine);
}
