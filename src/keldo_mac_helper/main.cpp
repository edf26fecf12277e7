#include "keldo_mac_helper/Program.h"
#include "keldo_mac_helper/platform/ThisMachine.h"

// Who the program is, and the texts with which a system may ask the user for the camera and for Bluetooth. They stand
// in the program itself, because it is installed without a bundle.
__asm__(".pushsection __info_plist, \"a\"\n"
        ".incbin \"" INFO_PLIST "\"\n"
        ".popsection");

int main(int argc, char** argv)
{
    keldo_mac_helper::platform::ThisMachine machine;
    return keldo_mac_helper::runProgram({argv + 1, argv + argc}, machine);
}
