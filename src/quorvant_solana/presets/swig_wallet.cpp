/*
 * Decodes a Swig wallet instruction into a title and labelled rows. The first two bytes select a
 * table row that describes the header, the counted parts behind it and the title's pattern. The
 * data is cut accordingly, the header's members are shown, and the row's details function handles
 * what follows the header. Texts gathered on the way fill the title at the end, so their order is
 * tied to the numbers in the patterns. An unknown tag is shown as undecoded, while a known
 * instruction that can't be read is refused.
 */
#include "base/hex.h"
#include "base/result.h"
#include "quorvant/field_builders.h"
#include "quorvant_solana/instructions.h"
#include "quorvant_solana/presets.h"
#include "quorvant_solana/presets/swig/actions.h"
#include "quorvant_solana/presets/swig/authority.h"
#include "quorvant_solana/presets/swig/fields.h"

#include <algorithm>
#include <array>
#include <string_view>
#include <utility>

#include <fmt/format.h>

namespace quorvant_solana::presets
{
namespace
{

using namespace quorvant::field_builders;
using namespace swig;
using quorvant::Completeness;
using enum Form;

struct Row;

// An instruction cut into parts: a header, up to two parts whose sizes the header gives, and the rest.
struct Parts {
    // The row and the instruction are held by reference, and the views point into the
    // instruction's data, so Parts must not outlive them. show keeps it in a local variable.
    const Row& row;
    const Instruction& instruction;
    base::ByteView header;
    std::array<base::ByteView, 2> counted;
    base::ByteView rest;
    std::vector<std::string> texts; // of the header's members, for the title
};

// Shows what stands behind the header, and may add texts for the title.
using Details = std::expected<void, std::string>(Shown& shown, Parts& parts);
// Declared ahead through their function type, because the table below takes their addresses before
// they are defined.
Details create_wallet, add_authority, update_authority, sign, withdraw, toggle, other;

struct Member {
    std::string_view label;
    Place place;
};

// Offsets count from the start of the data, the two tag bytes included. Members and counted sizes
// must lie within header_size, since that is the length checked before they are read.
struct Row {
    std::uint16_t tag;
    std::string_view name;
    std::string_view parser; // as errors call it
    std::string_view title;  // {0} stands for the header's first member
    std::size_t header_size;
    // 0 can stand for none because the tag is there. cut stops at the first 0, so a single size
    // must come first.
    std::array<std::uint8_t, 2> sizes; // where the header gives the sizes of the counted parts; 0 for none
    std::array<Member, 5> members;
    // A row that names no function gets other, which reads the rest as the authority's proof.
    Details* details = other;
    std::string_view counted = "payload"; // as errors call the parts whose sizes the header gives
};

// Shared by the layouts that keep the role at byte 4. Those that have it at 8 or 12 spell it out.
constexpr Member role{"Role ID", {4, Word32}};

// The order of the members fixes their numbers in the title, and a text added by the details
// function takes the next one. When signing, the role is {0}, the payload length {1} and the count
// of inner instructions {2}; one more member in that row would move the count to {3}. Tag 8 has no
// row, so it is shown as undecoded.
constexpr Row rows_of_program[] = {
    {0,
     "Create Wallet",
     "create_v1",
     "Create wallet ({0})",
     40,
     {4},
     {{{"Authority Type", {2, AuthorityType}},
       {"Wallet PDA Bump", {6, Byte}},
       {"Wallet Address Bump", {7, Byte}},
       {"Wallet ID (hex)", {8, Hex32}},
       {"Authority Data Length", {4, Bytes}}}},
     create_wallet,
     "authority data"},
    {1,
     "Add Authority",
     "add_authority_v1",
     "Add authority role #{0} ({1})",
     16,
     {2, 4},
     {{{"Acting Role", {12, Word32}},
       {"New Authority Type", {6, AuthorityType}},
       {"Declared Action Count", {8, Byte}},
       {"Authority Data Length", {2, Bytes}}}},
     add_authority},
    {2,
     "Remove Authority",
     "remove_authority_v1",
     "Remove authority #{1} (by role #{0})",
     16,
     {},
     {{{"Acting Role", {8, Word32}}, {"Authority To Remove", {12, Word32}}}}},
    {3,
     "Update Authority",
     "update_authority_v1",
     "Update authority #{1} (by role #{0})",
     16,
     {2},
     {{{"Acting Role", {8, Word32}}, {"Authority To Update", {12, Word32}}}},
     update_authority},
    {4,
     "Sign Transaction (v1)",
     "sign",
     "Sign v1 ({2} inner instruction(s), role #{0})",
     8,
     {2},
     {{role, {"Instruction Payload Length", {2, Bytes}}}},
     sign,
     "instruction payload"},
    {5,
     "Create Session",
     "create_session",
     "Create session (role #{0})",
     48,
     {},
     {{role, {"Session Duration", {8, Slots}}, {"Session Key (hex)", {16, Hex32}}}}},
    {6,
     "Create Sub-Account",
     "create_sub_account",
     "Create sub-account (role #{0})",
     16,
     {},
     {{role, {"Sub-Account Bump", {8, Byte}}}}},
    {7,
     "Withdraw From Sub-Account",
     "withdraw_sub_account",
     "Withdraw {1} from sub-account (role #{0})",
     16,
     {},
     {{role}},
     withdraw},
    {9,
     "Sub-Account Sign",
     "sign",
     "Sub-account sign ({2} inner instruction(s), role #{0})",
     16,
     {2},
     {{role, {"Instruction Payload Length", {2, Bytes}}}},
     sign,
     "instruction payload"},
    {10,
     "Toggle Sub-Account",
     "toggle_sub_account",
     "{3} sub-account role #{0}",
     16,
     {},
     {{{"Target Role", {8, Word32}}, {"Authority Role", {12, Word32}}, {"Enabled", {2, Flag}}}},
     toggle},
    {11,
     "Sign Transaction (v2)",
     "sign",
     "Sign v2 ({2} inner instruction(s), role #{0})",
     8,
     {2},
     {{role, {"Instruction Payload Length", {2, Bytes}}}},
     sign,
     "instruction payload"},
    {12, "Migrate Wallet", "migrate", "Migrate wallet", 8, {}, {{{"Wallet Address Bump", {2, Byte}}}}},
    {13, "Transfer Assets", "transfer_assets", "Transfer assets (role #{0})", 8, {}, {{role}}},
};

std::unexpected<std::string> too_short(std::string_view what)
{
    return std::unexpected(fmt::format("Instruction data too short: {}", what));
}

// Takes the header, then the counted parts in order, and leaves what remains as the rest. Add
// Authority with the sizes 32 and 8 gets bytes 16 to 47, bytes 48 to 55, and a rest from 56 on.
// Fewer than 40 bytes for Create Wallet give "Instruction data too short: create_v1 header".
std::expected<Parts, std::string> cut(const Instruction& instruction, const Row& row)
{
    base::Cursor input(instruction.data);
    const auto header = input.take(row.header_size);
    if (!header)
        return too_short(fmt::format("{} header", row.parser));
    Parts parts{row, instruction, *header, {}, {}, {}};
    for (std::size_t i = 0; i < row.sizes.size(); ++i) {
        if (row.sizes[i] == 0)
            break;
        const auto part = input.take(base::read_little_endian<std::uint16_t>(header->subspan(row.sizes[i])));
        if (!part)
            return too_short(fmt::format("{} {}", row.parser, row.counted));
        parts.counted[i] = *part;
    }
    parts.rest = input.rest();
    return parts;
}

// append_authority returns nothing, so a grown number of rows is what tells that the keys were
// recognised. The hex is added either way, and marked as undecoded when it stands alone.
void append_authority_data(Shown& shown, std::uint16_t type, base::ByteView authority)
{
    const auto rows_before = shown.expanded.size();
    append_authority(shown.expanded, type, authority);
    const bool is_known = shown.expanded.size() > rows_before;
    auto data = create_text_field("Authority Data (hex)", base::hex(authority));
    shown.expanded.push_back(is_known ? std::move(data) : marked(Completeness::Undecoded, std::move(data)));
}

std::expected<void, std::string> create_wallet(Shown& shown, Parts& parts)
{
    append_authority_data(shown, base::read_little_endian<std::uint16_t>(parts.header.subspan(2)), parts.counted[0]);
    // The actions have no length of their own here and run to the end of the data. No proof
    // follows them, so this function doesn't end in other.
    append_actions(shown.expanded, "Actions", parts.rest);
    append_accounts(shown.expanded, parts.instruction);
    return {};
}

std::expected<void, std::string> add_authority(Shown& shown, Parts& parts)
{
    append_authority_data(shown, base::read_little_endian<std::uint16_t>(parts.header.subspan(6)), parts.counted[0]);
    // Here the actions are a counted part, which leaves the rest for the proof that other shows.
    append_actions(shown.expanded, "Actions", parts.counted[1]);
    return other(shown, parts);
}

std::expected<void, std::string> update_authority(Shown& shown, Parts& parts)
{
    // A header byte 4 that isn't zero marks the update of an old wallet. An update that can't be
    // read ends the decoding with its error.
    TRY(append_update(shown.expanded, parts.counted[0], parts.header[4] != 0));
    return other(shown, parts);
}

// An instruction with the accounts of a token transfer withdraws tokens, any other one SOL.
std::expected<void, std::string> withdraw(Shown& shown, Parts& parts)
{
    const auto amount = base::read_little_endian<std::uint64_t>(parts.header.subspan(8));
    const bool is_sol = parts.instruction.accounts.size() < 7;
    // Becomes {1} in the title, after the role. The amount isn't a member in the table because its
    // unit depends on the accounts: 1500000000 is "1500000000 lamports (~1.5 SOL)" with 6 of them
    // and "1500000000 base units of a token" with 7.
    parts.texts.push_back(is_sol ? format_lamports_with_sol(amount) : fmt::format("{} base units of a token", amount));
    shown.expanded.push_back(create_text_field("Amount", parts.texts.back()));
    return other(shown, parts);
}

std::expected<void, std::string> toggle(Shown& shown, Parts& parts)
{
    // The flag is already among the texts as {2}, worded "true" or "false". The title needs a
    // verb, which becomes {3}.
    parts.texts.push_back(parts.header[2] != 0 ? "enable" : "disable");
    return other(shown, parts);
}

// Also the last step of adding, updating, withdrawing and toggling, whose own rows thus stand
// before the proof and the accounts.
std::expected<void, std::string> other(Shown& shown, Parts& parts)
{
    append_authentication(shown.expanded, parts.rest);
    append_accounts(shown.expanded, parts.instruction);
    return {};
}

// Reads the instructions that this one carries. Their indexes stand for its accounts.
std::expected<std::vector<trenvik::CompiledInstruction>, std::string> read_compact_instructions(base::ByteView payload)
{
    // The bytes 1, 2, 2, 0, 1, 1, 0, 9 hold one instruction: program 2, two accounts with the
    // indexes 0 and 1, and a 16-bit data size of 1 for the byte 9.
    base::Cursor input(payload);
    // An empty payload counts as no instructions, not as an error.
    const auto count = input.take_little_endian<std::uint8_t>().value_or(0);
    std::vector<trenvik::CompiledInstruction> instructions;
    while (instructions.size() < count) {
        const auto program = input.take_little_endian<std::uint8_t>();
        if (!program)
            return std::unexpected("compact instruction truncated");
        const auto accounts_size = input.take_little_endian<std::uint8_t>();
        if (!accounts_size)
            return std::unexpected("missing account count");
        const auto accounts = input.take(*accounts_size);
        if (!accounts)
            return std::unexpected("account list exceeds payload");
        const auto data_size = input.take_little_endian<std::uint16_t>();
        if (!data_size)
            return std::unexpected("missing data length");
        const auto data = input.take(*data_size);
        if (!data)
            return std::unexpected("data slice out of range");
        instructions.push_back({*program, base::copy(*accounts), base::copy(*data)});
    }
    return instructions;
}

std::expected<void, std::string> sign(Shown& shown, Parts& parts)
{
    const auto compiled = TRY(read_compact_instructions(parts.counted[0]));
    // The third text, after the role and the payload length, hence {2} in the titles of the
    // signing rows.
    parts.texts.push_back(std::to_string(compiled.size()));
    shown.expanded.push_back(create_text_field("Inner Instruction Count", parts.texts.back()));
    append_authentication(shown.expanded, parts.rest);
    Instructions inner(parts.instruction.accounts, compiled);
    // The position passed is the end of the rows so far, so the count and the proof must be added
    // before this call.
    show_inner_instructions(shown, shown.expanded.size(), parts.instruction, inner);
    return {};
}

std::expected<Shown, std::string> show(const Instruction& instruction, const Row& row)
{
    auto parts = TRY(cut(instruction, row));
    Shown shown;
    shown.subtitle = "Swig wallet instruction";
    shown.expanded = {create_text_field("Program ID", instruction.program.text),
                      create_text_field("Instruction Type", row.name),
                      create_text_field("Discriminator", base::hex(instruction.data.first(2)))};
    for (const auto& [label, place] : row.members) {
        // Members fill the array from the front, so the first empty label ends them.
        if (label.empty())
            break;
        parts.texts.push_back(text_at(parts.header, place));
        shown.expanded.push_back(create_text_field(label, parts.texts.back()));
    }
    // Must come after the members, whose texts take the first numbers, and before the title is
    // filled, since it may add texts that the pattern names.
    TRY(row.details(shown, parts));
    shown.title = "Swig: " + fill(row.title, parts.texts);
    shown.condensed.push_back(create_text_field("Instruction", shown.title));
    return shown;
}

} // namespace

quorvant::Result<Shown> swig_wallet(const Instruction& instruction)
{
    // Needed before the tag is read. The lengths behind the tag are checked by cut, once the row
    // is known.
    if (instruction.data.size() < 2)
        return refuse("Instruction data too short: missing discriminator");
    const auto tag = base::read_little_endian<std::uint16_t>(instruction.data);
    const auto* row = std::ranges::find(rows_of_program, tag, &Row::tag);
    if (row == std::end(rows_of_program))
        return undecoded(instruction, fmt::format("Swig: Unknown instruction ({})", tag), {});
    auto shown = show(instruction, *row);
    if (!shown)
        return refuse(std::move(shown).error());
    return *std::move(shown);
}

} // namespace quorvant_solana::presets
