/*
 * Shows instructions of DeFi programs and compares everything a person could read of them. Call
 * turns a JSON fixture into an Instruction, show() or presets::describe() puts it into words, and
 * outline() flattens the outcome into text. The cases range from stored instructions over programs
 * described by small documents to input that no document covers and accounts without a known
 * address. The last test goes through the whole converter, to see how one instruction gives its
 * name to a transaction.
 */
#include "base/json.h"
#include "quorvant_solana/converter.h"
#include "quorvant_solana/idl_registry.h"
#include "quorvant_solana/preset.h"
#include "quorvant_solana/presets/described.h"
#include "tests/expected.h"
#include "tests/support.h"
#include "trenvik/idl_document.h"

#include <algorithm>

#include <fmt/format.h>
#include <nlohmann/json.hpp>

using namespace quorvant_solana;
using base::json::Value;
using quorvant::AnnotatedPayloadField;

namespace
{

// An instruction with the accounts that it borrows.
class Call
{
public:
    // Takes an object with hex "data", a list of "accounts" and a "program". The sender may stay
    // empty.
    explicit Call(const Value& call, std::string sender = {}) : sender_(std::move(sender))
    {
        data_ = test::unhex(call["data"].get<std::string>());
        texts_ = call["accounts"].get<std::vector<std::string>>();
        // The program goes last among the accounts; the conversion below relies on that place.
        texts_.push_back(call["program"]);
        // Text that is no address still gets an entry, so that both vectors keep the same indexes.
        for (const auto& text : texts_)
            addresses_.push_back(trenvik::parse_address(text).value_or(Address{}));
        // Needs a loop of its own: it takes pointers into addresses_, and a later push_back there
        // could move the elements away from them.
        for (std::size_t i = 0; i < texts_.size(); ++i)
            accounts_.push_back({texts_[i], texts_[i].starts_with("unresolved") ? nullptr : &addresses_[i]});
    }
    // A copy would hold pointers into the vectors of the original. Deleting this constructor also
    // keeps the compiler from adding a move constructor.
    Call(const Call&) = delete;

    // What comes out points into this object, so the Call has to outlive the Instruction. A
    // temporary Call is enough within a single expression, as in show(Call(...)).
    operator Instruction() const
    {
        Instruction instruction{};
        instruction.program = accounts_.back();
        // Everything but the program, which is there even when the list of accounts is empty.
        instruction.accounts = std::span(accounts_).first(accounts_.size() - 1);
        instruction.data = data_;
        instruction.sender = sender_;
        instruction.idls = &idls_;
        return instruction;
    }

private:
    base::Bytes data_;
    std::string sender_;
    IdlRegistry idls_;
    std::vector<std::string> texts_;
    std::vector<Address> addresses_;
    std::vector<Account> accounts_;
};

const Value& fixtures()
{
    static const auto all = base::json::parse(test::data("instructions.json")).value();
    return all;
}

// Declared ahead because row() and rows() call each other for nested groups. The default indent
// belongs here and can't be repeated at the definition.
std::string rows(const std::vector<AnnotatedPayloadField>& fields, std::string_view indent = "  ");

std::string row(const AnnotatedPayloadField& field, std::string_view indent)
{
    const auto& content = field.signable_payload_field;
    // There is one mark for whatever is less than complete, so a field not read at all is also
    // written as "(partly read)".
    const bool is_complete = completeness(content) == quorvant::Completeness::Complete;
    auto text = fmt::format("{}{}{}: {}", indent, is_complete ? "" : "(partly read) ", content.common.label,
                            content.common.fallback_text);
    // An address gives up to three marks after its text, in the order name, asset label, badge,
    // and empty ones are skipped.
    if (const auto* address = content.as<quorvant::SignablePayloadFieldAddressV2>())
        for (const auto& mark : {address->name, address->asset_label, address->badge_text.value_or("")})
            text += mark.empty() ? "" : " [" + mark + "]";
    text += "\n";
    // Both views of a group are written, the condensed rows behind "- " and the expanded ones two
    // spaces deeper, so a difference between them shows up in the compared text.
    if (const auto* group = content.as<quorvant::SignablePayloadFieldPreviewLayout>())
        text += rows(group->condensed->fields, std::string(indent) + "- ") +
                rows(group->expanded->fields, std::string(indent) + "  ");
    return text;
}

std::string rows(const std::vector<AnnotatedPayloadField>& fields, std::string_view indent)
{
    std::string text;
    for (const auto& field : fields)
        text += row(field, indent);
    return text;
}

// Everything that a person can read of an instruction: its title, what stands there at first, and then all rows.
std::string outline(const Shown& shown)
{
    // Comes out as "title | subtitle", the condensed rows, the line "in full" and the expanded
    // rows. The bar is left out when there is no subtitle.
    auto text = fmt::format("{}{}\n{}in full\n{}", shown.title, shown.subtitle.empty() ? "" : " | " + shown.subtitle,
                            rows(shown.condensed), rows(shown.expanded));
    // Not every instruction has a summary, and the line "alone:" tells the two kinds apart.
    if (shown.summary)
        text += fmt::format("alone: {}\n{}", shown.summary->title, rows(shown.summary->fields));
    return text;
}

TEST(DeFi, ShowsInstructionsOfThePrograms)
{
    for (const auto& [name, call] : fixtures().items())
        if (call.is_object())
            test::expect_text(name, outline(show(Call(call, fixtures()["signer"]))));
}

// A program whose document isn't at hand is shown by a small one of the same form.
struct Small {
    std::string_view name;
    std::string_view program;
    // Either the JSON itself or the word "dflow", which stands for the shared dflow_document.
    std::string_view document;
    // Hex: the discriminator, then the arguments in the order of the document, with numbers in
    // little-endian form.
    std::string_view data;
    // How many accounts to take from the front of the test's list of four, so 0 to 4. It may
    // exceed what the document names, as in neutral_trade with three accounts for two names.
    int accounts;
    bool leaves_out = false; // has the program's own id in place of its account
};

// In "exponent", 04 picks the instruction, then come amount 1 and the pair 2 and 3 for price. In
// "neutral_trade", 0a00 is an allocation of 10. In "dflow_swap", 60e3160000000000 is a quoted
// amount of 1,500,000 and 3200 a slippage of 50. The string in "dflow_other" is five bytes long
// and holds a quote, a line break and a two-byte letter.
constexpr Small small[] = {
    {"exponent", "ExponentnaRg3CQbW6dqQNZKXp7gtZ9DGMp1cwC4HAS7",
     R"({"instructions":[{"name":"strip","discriminator":[4],"accounts":[{"name":"owner"},{"name":"market"}],
         "args":[{"name":"amount","type":"u64"},{"name":"price","type":{"defined":{"name":"Number"}}}]}],
         "types":[{"name":"Number","type":{"kind":"struct","fields":[{"array":["u64",2]}]}}]})",
     "04010000000000000002000000000000000300000000000000", 2},
    {"neutral_trade", "BUNDDh4P5XviMm1f3gCvnq2qKx6TGosAGnoUK12e7cXU",
     R"({"instructions":[{"name":"add_strategy","discriminator":[1],"accounts":[{"name":"strategy"},{"name":"manager"}],
         "args":[{"name":"allocation_bps","type":"u16"}]}]})",
     "010a00", 3},
    {"onre_app", "onreuGhHHgVzMWSkj2oQDLDtvvGvoepBPkqyaubFcwe",
     R"({"instructions":[{"name":"accept_boss","discriminator":[1],"accounts":[{"name":"state"},{"name":"new_boss"}],
         "args":[]}]})",
     "01", 2},
    {"dflow_swap", "DF1ow4tspfHX9JwWJsAb9epbkA8hmpSEAtxXy1V27QBH", "dflow",
     "01"
     "04000000" // actions
     "000100000000000000"
     "01"                 // WhirlpoolsSwap: amount, a_to_b
     "010200000000000000" // RaydiumClmmSwapV2
     "02"
     "02000000"
     "00"
     "010700000000000000"
     "2a00" // DFlowDynamicRouteV1: SolFi, HumidiFi with an id; flags
     "02"
     "01000000"
     "00"
     "2a00" // the same with SolFi alone
     "60e3160000000000"
     "3200"
     "0000", // amount, slippage, fee
     4},
    {"dflow_wrap", "DF1ow4tspfHX9JwWJsAb9epbkA8hmpSEAtxXy1V27QBH", "dflow",
     "01"
     "01000000"
     "010200000000000000"
     "60e3160000000000"
     "3200"
     "0000",
     0},
    {"dflow_other", "DF1ow4tspfHX9JwWJsAb9epbkA8hmpSEAtxXy1V27QBH", "dflow",
     "02"
     "0300"
     "0500000061220ac3a9",
     1},
    {"dflow_account_left_out", "DF1ow4tspfHX9JwWJsAb9epbkA8hmpSEAtxXy1V27QBH",
     R"({"instructions":[{"name":"swap","discriminator":[1],"accounts":[{"name":"referrer","isOptional":true}],
         "args":[{"name":"params","type":{"defined":"SwapParams"}}]}],
         "types":[{"name":"SwapParams","type":{"kind":"struct","fields":[{"name":"actions","type":"bytes"},
         {"name":"quoted_out_amount","type":"u64"}]}}]})",
     "01000000000100000000000000", 1, true},
};

// The order of the variants matters, as the data names them by position: 00 is WhirlpoolsSwap, 01
// RaydiumClmmSwapV2 and 02 DFlowDynamicRouteV1. Within Venue, 00 is SolFi and 01 HumidiFi. A
// variant put in between would change what the bytes in the table mean.
constexpr std::string_view dflow_document = R"({"instructions":[
    {"name":"swap","discriminator":[1],"accounts":[{"name":"user_token_authority"},{"name":"destination"}],
     "args":[{"name":"params","type":{"defined":"SwapParams"}}]},
    {"name":"fill_order","discriminator":[2],"accounts":[],"args":[{"name":"params","type":{"defined":"Fill"}}]}],
  "types":[
    {"name":"SwapParams","type":{"kind":"struct","fields":[{"name":"actions","type":{"vec":{"defined":"Action"}}},
     {"name":"quoted_out_amount","type":"u64"},{"name":"slippage_bps","type":"u16"},
     {"name":"platform_fee_bps","type":"u16"}]}},
    {"name":"Action","type":{"kind":"enum","variants":[{"name":"WhirlpoolsSwap","fields":[{"defined":"Whirlpools"}]},
     {"name":"RaydiumClmmSwapV2","fields":[{"defined":"Raydium"}]},
     {"name":"DFlowDynamicRouteV1","fields":[{"defined":"Dynamic"}]}]}},
    {"name":"Whirlpools","type":{"kind":"struct","fields":[{"name":"amount","type":"u64"},{"name":"a_to_b","type":"bool"}]}},
    {"name":"Raydium","type":{"kind":"struct","fields":[{"name":"amount","type":"u64"}]}},
    {"name":"Dynamic","type":{"kind":"struct","fields":[{"name":"candidate_actions","type":{"vec":{"defined":"Venue"}}},
     {"name":"flags","type":"u16"}]}},
    {"name":"Venue","type":{"kind":"enum","variants":[{"name":"SolFi","fields":[{"defined":"Nothing"}]},
     {"name":"HumidiFi","fields":[{"defined":"Id"}]}]}},
    {"name":"Nothing","type":{"kind":"struct","fields":[]}},
    {"name":"Id","type":{"kind":"struct","fields":[{"name":"swap_id","type":"u64"}]}},
    {"name":"Fill","type":{"kind":"struct","fields":[{"name":"ubps","type":"u16"},{"name":"memo","type":"string"}]}}]})";

TEST(DeFi, ShowsProgramsBySmallDocuments)
{
    // The second and fourth have no known address, so a case with two accounts or more also shows
    // how such an account is written.
    const std::vector<std::string> accounts{
        "Sysvar1nstructions1111111111111111111111111", "unresolved(7): entry 3 of lookup table T",
        "SysvarRent111111111111111111111111111111111", "unresolved(8): entry 4 of lookup table T"};
    for (const auto& c : small) {
        const auto idl = trenvik::decode_idl_data(c.document == "dflow" ? dflow_document : c.document);
        ASSERT_TRUE(idl) << c.name << ": " << idl.error();
        // With leaves_out the list holds nothing but the program's own id, which is how Anchor
        // marks an optional account that isn't given.
        const Call call({{"program", c.program},
                         {"data", c.data},
                         {"accounts", c.leaves_out ? std::vector{std::string(c.program)}
                                                   : std::vector(accounts.begin(), accounts.begin() + c.accounts)}});
        // The Call has a name of its own so that it lives until the text is compared; the
        // Instruction merely points into it.
        const Instruction instruction = call;
        // Skips the choice of a document that show() would make and passes the small one. The
        // program itself must still be a known one, because the result of find_program is
        // dereferenced.
        const auto described = presets::describe(instruction, *find_program(*instruction.program.address), *idl);
        ASSERT_TRUE(described) << c.name << ": " << described.error();
        test::expect_text(c.name, outline(presets::show(*described)));
    }
}

// Whatever can't be read keeps its place, with its accounts and its data.
TEST(DeFi, ShowsWhatItCannotRead)
{
    constexpr std::string_view no_such = "The program's document has no such instruction";
    const bool has_futarchy = trenvik::builtin_document("futarchy") != nullptr; // someone may have put it there
    const std::tuple<std::string_view, std::string_view, std::string_view> cases[] = {
        {"FUTARELBfJfQ8RDGhg1wdhddq1odMAJUePHFuBYfUxKq", "MetaDAO Futarchy",
         has_futarchy ? no_such : "MetaDAO Futarchy IDL not available"},
        {"whirLbMiicVdio4qvUfM5KAg6Ct8VwpYzGff3uctyCc", "Orca Whirlpool", no_such},
        {"JUP6LkbZbjS1jKKwapdHNy74zcZ3tLUZoi5QNyVTaV4", "Jupiter", no_such},
    };
    for (const auto& [program, name, reason] : cases) {
        // The program is also the one account, which is why the expected text has the same address
        // as Program ID and as Account 1.
        const Call call({{"program", program}, {"data", "0102"}, {"accounts", {program}}});
        // The whole text is compared, so a lost account, a lost byte or an extra row would be
        // noticed.
        EXPECT_EQ(outline(show(call)), fmt::format("{0}: Unknown Instruction\n  Program: {0}\n  Status: Unknown "
                                                   "instruction type\nin full\n  Program ID: {1}\n  Reason: {2}\n"
                                                   "  Account 1: {1}\n  Raw Data: 0102\n",
                                                   name, program, reason));
    }
}

// Accounts from lookup tables are everyday use: their addresses are unknown here, and so is whose they are.
TEST(DeFi, ShowsSwapsWithAccountsFromLookupTables)
{
    // A copy, since the fixtures are shared between the tests and must keep their accounts.
    auto swap = fixtures()["jupiter_exact_out"];
    swap["accounts"][4] = "unresolved(9): entry 1 of lookup table T"; // the mint of what comes out
    test::expect_text("jupiter_lookup_table", outline(show(Call(swap, fixtures()["signer"]))));
}

// A transaction that does one thing with the signer's own money is named after it.
TEST(DeFi, NamesATransactionAfterItsOnlyLoan)
{
    trenvik::Message message;
    message.header = {1, 0, 0};
    // Returns the index of an address and adds it if it is new. When nothing is found, the
    // position equals the size, which is the index of the key then appended. An account used
    // twice, such as the signer, thus keeps a single key.
    const auto place = [&](const Value& address) {
        const auto key = trenvik::parse_address(address.get<std::string>()).value();
        const auto found = std::ranges::find(message.account_keys, key) - message.account_keys.begin();
        if (found == std::ssize(message.account_keys))
            message.account_keys.push_back(key);
        return static_cast<std::uint8_t>(found);
    };
    // Has to come first: the header asks for one signature, and that belongs to key 0.
    place(fixtures()["signer"]);
    // Adds the named instruction to the shared message and converts all that is there so far. The
    // calls below therefore depend on their order: the first sees one instruction, the second sees
    // two.
    const auto title = [&](const char* name) {
        const auto& call = fixtures()[name];
        trenvik::CompiledInstruction compiled{place(call["program"]), {}, test::unhex(call["data"].get<std::string>())};
        for (const auto& account : call["accounts"])
            compiled.accounts.push_back(place(account));
        message.instructions.push_back(std::move(compiled));
        return SolanaQuorvantConverter().to_quorvant_payload({trenvik::Transaction{{}, message}}, {})->payload.title;
    };
    EXPECT_EQ(title("jupiter_lend_deposit"), "Supply USDC to Jupiter Lend");
    EXPECT_EQ(title("kamino_vault"), "Solana Transaction"); // and now two things
}

} // namespace
