/*
 * Builds multiSend calldata as hex text, turns it into bytes and checks how a batch is split into
 * calls and how a delegatecall is judged. The helpers stack: word pads a number, call packs one
 * inner transaction from such words, and batch wraps packed calls in the ABI envelope, so a batch
 * can itself be the data of another call. The tests then compare exact reasons, so a reworded
 * message fails here too.
 */
#include "keldo_multisig/safe.h"
#include "tests/support.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

using namespace keldo_multisig::safe;
using test::repeat;

namespace
{

const std::string multi_send = "38869bf66a61cf6bdb996a6ae40d5853fd43b526";
const std::string only_calls = "9641d764fc13c8b624c04430c7356c1c7c8102e2";
const std::string bob = "de709f2102306220921060314715629080e2fb77";

// Pads on the left to the 64 hex digits of a 32-byte big-endian word: 32 is 20 in hex and gets 62
// zeros in front.
std::string word(std::size_t number)
{
    const auto digits = fmt::format("{:x}", number);
    return std::string(64 - digits.size(), '0') + digits;
}

// Fields are packed without padding, so a call with no data takes 1 + 20 + 32 + 32 = 85 bytes. The
// length counts bytes, hence half the hex digits.
std::string call(std::string_view operation, std::string_view to, std::string_view data = "")
{
    return fmt::format("{}{}{}{}{}", operation, to, word(0), word(data.size() / 2), data);
}

std::string batch(std::string_view calls)
{
    const auto size = calls.size() / 2;
    // The outer modulo leaves out the padding when the size is a multiple of 32. A call of 85
    // bytes is 21 over and gets 11 zero bytes.
    return "8d80ff0a" + word(32) + word(size) + std::string(calls) +
           repeat("00", static_cast<int>((32 - size % 32) % 32));
}

Address address(std::string_view digits)
{
    return base::to_array<20>(test::unhex(digits));
}

} // namespace

TEST(Safe, TakesBatchesApartInOneFormAlone)
{
    const auto good = batch(call("00", bob, "1234"));
    const auto calls = decode_multisend(test::unhex(good));
    ASSERT_TRUE(calls);
    EXPECT_EQ(calls->size(), 1U);
    EXPECT_EQ(decode_multisend(test::unhex(batch("")))->size(), 0U);
    EXPECT_EQ(decode_multisend(test::unhex(batch(repeat(call("00", bob), 256))))->size(), 256U);

    auto other_padding = good;
    other_padding.back() = '1';
    const std::pair<std::string, std::string> refused[] = {
        {"8d80ff", "truncated"},
        {"12345678", "not multiSend(bytes)"},
        {"8d80ff0a" + word(64), "non-canonical offset"},
        {"8d80ff0a" + repeat("ff", 32), "length out of range"},
        {"8d80ff0a" + word(32) + word(1), "truncated"},
        {other_padding, "bad padding or trailing bytes"},
        {good + "00", "bad padding or trailing bytes"},
        {batch(call("02", bob)), "unknown operation 2"},
        {batch(call("00", bob).substr(0, 100)), "truncated"},
        {batch(repeat(call("00", bob), 257)), "too many calls"},
    };
    for (const auto& [data, reason] : refused)
        EXPECT_EQ(decode_multisend(test::unhex(data)).error(), reason) << data.substr(0, 80);
}

TEST(Safe, FindsWhatRunsForeignCode)
{
    auto nested = batch(call("00", bob));
    // Wraps a plain call in three delegatecalls. The analysis keeps the outer call and those at
    // depths 1 to 3, which makes 4, and does not open the innermost batch.
    for (int i = 0; i < 3; ++i)
        nested = batch(call("01", multi_send, nested));
    const struct {
        std::string to;
        std::string data;
        std::size_t calls;
        std::string problem;
    } cases[] = {
        {multi_send, batch(call("00", bob) + call("00", bob)), 3, ""},
        {bob, "", 1, "Safe: delegatecall to 0xde709f2102306220921060314715629080e2fb77, not a canonical MultiSend"},
        {only_calls, batch(call("01", multi_send, batch(""))), 2,
         "call 1 (depth 1): delegatecall inside MultiSendCallOnly"},
        {multi_send, nested, 4, "call 3 (depth 3): MultiSend nested deeper than 3"},
        {multi_send, "12", 1, "Safe: delegatecall to MultiSend not understood: malformed: truncated"},
        {multi_send, batch(repeat(call("00", bob), 256)), 1, "Safe: too many MultiSend calls"},
    };
    // The count includes the outer call itself. That is why a batch of 256, which decode_multisend
    // accepts, leaves a count of 1 here: none of its calls is kept.
    for (const auto& [to, data, calls, problem] : cases) {
        const auto bytes = test::unhex(data);
        const auto analysis = analyze_safe_tx(address(to), 1, bytes);
        EXPECT_EQ(analysis.calls.size(), calls) << problem;
        EXPECT_EQ(analysis.problems, problem.empty() ? std::vector<std::string>() : std::vector{problem});
    }
}
