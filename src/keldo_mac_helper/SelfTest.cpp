/*
 * Tries the helper's building blocks on small fixed inputs, without using the camera, Bluetooth or
 * the parent's pipes. `runSelfTests` calls the checks one after the other, and each makes its own
 * objects, so that none depends on what another left behind. An expectation that doesn't hold
 * becomes an error, which `TRY` passes up, so the first failure ends the run and names the check.
 */
#include "keldo_mac_helper/SelfTest.h"

#include "keldo_mac_helper/BluetoothCentral.h"
#include "keldo_mac_helper/CameraScanner.h"
#include "keldo_mac_helper/platform/QRCode.h"

#include <initializer_list>

namespace keldo_mac_helper
{
namespace
{

using base::Bytes;

constexpr std::string_view fixture = "ur:keldo-account-export/1-2/lpadaabkcsfnaocyaeaeaeae";

Result<void> expect(bool holds, std::string_view check)
{
    if (!holds)
        return failure("self-test failed: " + std::string(check));
    return {};
}

// Any error will do; its message isn't compared.
template<class T>
Result<void> expectRejection(const Result<T>& result, std::string_view check)
{
    return expect(!result, "expected rejection: " + std::string(check));
}

// For streams that are valid as far as they go: `accept` takes them, and `finish` refuses the end.
Result<void> acceptAndFinish(std::initializer_list<std::uint8_t> stream)
{
    FrameValidator validator;
    TRY(validator.accept(Bytes(stream)));
    return validator.finish();
}

Result<void> checkFraming()
{
    FrameValidator validator;
    // One byte at a time, so that prefixes and bodies are both cut. The lengths 3 and 1 make two
    // messages, with the bodies 8, 9, 10 and 7.
    for (const std::uint8_t byte : {0, 0, 0, 3, 8, 9, 10, 0, 0, 0, 1, 7})
        TRY(validator.accept({&byte, 1}));
    TRY(validator.finish());
    TRY(expect(validator.frameCount == 2, "fragmented and coalesced frames"));
    TRY(expectRejection(FrameValidator().accept(Bytes{0, 0, 0, 0}), "zero length"));
    // Four bytes of 255 make 4294967295, far above `maximumFrameLength`.
    TRY(expectRejection(FrameValidator().accept(Bytes{255, 255, 255, 255}), "oversize header"));
    TRY(expectRejection(acceptAndFinish({0}), "partial prefix EOF"));
    // The prefix announces two bytes and one comes, so one is still missing at the end.
    return expectRejection(acceptAndFinish({0, 0, 0, 2, 1}), "partial body EOF");
}

Result<void> checkQueue()
{
    ByteQueue queue(6);
    TRY(queue.append(Bytes{1, 2, 3, 4}));
    TRY(expect(queue.prefix(3) == Bytes{1, 2, 3}, "write chunk bounds"));
    queue.consume(2);
    // Two of the four bytes are left, so four more fill the queue to its limit of six exactly, and
    // the 9 below is one too many.
    TRY(queue.append(Bytes{5, 6, 7, 8}));
    TRY(expect(queue.prefix(10) == Bytes{3, 4, 5, 6, 7, 8}, "ordered queue after partial write"));
    TRY(expectRejection(queue.append(Bytes{9}), "bounded backpressure"));
    queue.consume(6);
    return expect(queue.isEmpty(), "drained queue");
}

Result<void> checkAcknowledgedWrites()
{
    AcknowledgedWrites writes(16);
    TRY(writes.append(Bytes{1, 2, 3, 4, 5, 6}));
    TRY(expect(writes.begin(4) == Bytes{1, 2, 3, 4}, "ATT write bounded at submission"));
    // The refused call asks for 2 bytes while 4 are in flight. The acknowledgement must drop the 4
    // that were submitted, which leaves 2 of 6.
    TRY(expect(!writes.begin(2), "only one acknowledged write in flight"));
    TRY(writes.acknowledge());
    TRY(expect(writes.pendingCount() == 2, "ACK consumes submitted count despite capacity change"));
    TRY(expect(writes.begin(1) == Bytes{5}, "next write uses new capacity"));
    TRY(writes.acknowledge());
    TRY(expect(writes.begin(10) == Bytes{6}, "write order preserved"));
    TRY(writes.acknowledge());
    // Nothing is in flight any more, so there is nothing that this could confirm.
    return expectRejection(writes.acknowledge(), "unexpected acknowledgement");
}

Result<void> checkSelection()
{
    const auto a = platform::UUID::random();
    const auto b = platform::UUID::random();
    PeripheralSelection selection;
    selection.observe(a);
    // The same phone seen twice still counts as one, because the candidates are a set.
    selection.observe(a);
    const auto only = TRY(selection.selected());
    TRY(expect(only == a, "unique peripheral"));
    selection.observe(b);
    TRY(expectRejection(selection.selected(), "ambiguous scan"));
    // With a target, a second phone in sight no longer makes the choice ambiguous.
    PeripheralSelection targeted(b);
    targeted.observe(a);
    targeted.observe(b);
    const auto named = TRY(targeted.selected());
    return expect(named == b, "explicit peripheral");
}

Result<void> checkDrain()
{
    DrainState drain;
    drain.endInput();
    // Each of the three refusals has a single obstacle, so that no other condition can hide one
    // that is missing.
    TRY(expect(!drain.canFinish(1, false, 0), "EOF preserves input"));
    TRY(expect(!drain.canFinish(0, true, 0), "EOF waits for acknowledgement"));
    TRY(expect(!drain.canFinish(0, false, 1), "EOF preserves notifications"));
    return expect(drain.canFinish(0, false, 0), "EOF drains fully");
}

Result<void> checkCameraLifecycle()
{
    CameraLifecycle refused;
    // The result is false because nothing runs, yet the stop counts: the `begin` after it must
    // fail.
    TRY(expect(!refused.stop(), "stop before camera permission does not require capture shutdown"));
    TRY(expect(!refused.begin(), "delayed camera permission cannot restart stopped capture"));
    CameraLifecycle lifecycle;
    TRY(expect(lifecycle.begin(), "camera starts once"));
    TRY(expect(!lifecycle.begin(), "duplicate camera start is ignored"));
    TRY(expect(lifecycle.stop(), "started camera requires capture shutdown"));
    return expect(!lifecycle.stop() && !lifecycle.begin(), "camera stop is idempotent and terminal");
}

Result<void> checkQRCode()
{
    const auto image = platform::drawQRCode(fixture);
    if (!image)
        return failure("cannot render QR fixture");
    const auto texts = TRY(decodeQR(*image));
    // `decodeQR` searches the picture at two sizes, so a list of exactly one text also shows that
    // a double find is dropped.
    TRY(expect(texts == std::vector{std::string(fixture)}, "generated Vision QR fixture"));
    // The address fails for its prefix, the last text for its line break.
    return expect(isURFrame(fixture) && !isURFrame("https://docs.example.org/") && !isURFrame("ur:bad\nframe"),
                  "camera UR-only output");
}

} // namespace

Result<void> runSelfTests()
{
    // The checks share one signature, so the list can hold them as plain function pointers.
    for (const auto check : {checkFraming, checkQueue, checkAcknowledgedWrites, checkSelection, checkDrain,
                             checkCameraLifecycle, checkQRCode})
        TRY(check());
    diagnostic("self-test: framing, bounds, drain, selection, camera lifecycle and generated Vision QR fixture passed");
    return {};
}

} // namespace keldo_mac_helper
