/*
 * Turns JSON into one of the typed operations. read_operation calls read, which first brings the
 * short array form into object form through with_keys, then checks "op" and simplifies enum
 * values, and leaves the rest to json::read. The field tables give each operation its JSON keys,
 * and with_keys also uses them to assign values by position. `names`, `records` and the
 * alternatives of AnyOperation are matched by index, so their order must agree.
 */
#include "keldo_cli/hypercore/operation.h"

#include "base/json_record.h"

#include <algorithm>
#include <array>

#include <fmt/format.h>

namespace keldo_cli::hypercore
{
namespace
{

namespace json = base::json;
using json::field;
using json::Value;

// The order of the entries is part of the input format: in the short form, the first value after
// the name is the network and the second the address. Reordering a table changes what existing
// arrays mean.
constexpr json::Field discover[] = {
    field<&Operation::Discover::network>("network"),
    field<&Operation::Discover::address>("address"),
};
constexpr json::Field import_account[] = {
    field<&Operation::ImportAccount::network>("network"),
    field<&Operation::ImportAccount::config>("config"),
};
constexpr json::Field create[] = {
    field<&Operation::Create::request_json>("requestJson"),
    field<&Operation::Create::title>("title"),
};
constexpr json::Field show[] = {field<&Operation::Show::id>("id")};
constexpr json::Field prepare[] = {
    field<&Operation::Prepare::id>("id"),
    field<&Operation::Prepare::signer>("signer"),
    field<&Operation::Prepare::path>("path"),
    field<&Operation::Prepare::role>("role"),
};
constexpr json::Field import_response[] = {
    field<&Operation::ImportResponse::id>("id"),
    field<&Operation::ImportResponse::response_json>("responseJson"),
};
constexpr json::Field scan_response[] = {
    field<&Operation::ScanResponse::id>("id"),
    field<&Operation::ScanResponse::request_id>("requestId"),
    field<&Operation::ScanResponse::frame>("frame"),
};
constexpr json::Field receive_response[] = {
    field<&Operation::ReceiveResponse::id>("id"),
    field<&Operation::ReceiveResponse::request_id>("requestId"),
};
// The device is optional in the struct, yet the short form needs a value in its place, because
// with_keys counts every entry of this table.
constexpr json::Field ble_sign[] = {
    field<&Operation::BleSign::id>("id"),
    field<&Operation::BleSign::request_id>("requestId"),
    field<&Operation::BleSign::peer>("peer"),
    field<&Operation::BleSign::device>("device"),
};
constexpr json::Field submit[] = {
    field<&Operation::Submit::id>("id"),
    field<&Operation::Submit::expected_commitment>("expectedCommitment"),
    field<&Operation::Submit::confirm>("confirm"),
};
constexpr json::Field reconcile[] = {field<&Operation::Reconcile::id>("id")};

// A name's index here selects the record: "show" is at index 5, as Operation::Show is in
// AnyOperation. A new operation needs its name at the same position as its alternative.
constexpr std::string_view names[] = {
    "discover",        "import_account", "accounts",         "create",   "list",   "show",      "prepare",
    "import_response", "scan_response",  "receive_response", "ble_sign", "submit", "reconcile",
};

} // namespace

// The first argument appears in the messages of with_keys. Being constinit, the records are ready
// before any code runs at startup.
constinit const json::Record Operation::Discover::record{"Discover", discover};
constinit const json::Record Operation::ImportAccount::record{"ImportAccount", import_account};
// Without fields, the short form is the name alone: ["accounts"].
constinit const json::Record Operation::Accounts::record{"Accounts", {}};
constinit const json::Record Operation::Create::record{"Create", create};
constinit const json::Record Operation::List::record{"List", {}};
constinit const json::Record Operation::Show::record{"Show", show};
constinit const json::Record Operation::Prepare::record{"Prepare", prepare};
constinit const json::Record Operation::ImportResponse::record{"ImportResponse", import_response};
constinit const json::Record Operation::ScanResponse::record{"ScanResponse", scan_response};
constinit const json::Record Operation::ReceiveResponse::record{"ReceiveResponse", receive_response};
constinit const json::Record Operation::BleSign::record{"BleSign", ble_sign};
constinit const json::Record Operation::Submit::record{"Submit", submit};
constinit const json::Record Operation::Reconcile::record{"Reconcile", reconcile};

// Argument-dependent lookup can find this through the operation types inside the variant, which it
// couldn't if the function stood in the unnamed namespace. The pointer only selects the type and
// is not read.
static json::Choice json_choice(const AnyOperation*)
{
    return {"op", names};
}

namespace
{

// Collects the address of each alternative's record in the order of the variant, so this array
// grows with AnyOperation by itself, while `names` must be extended by hand.
template<std::size_t... Is>
constexpr auto records_of(std::index_sequence<Is...>)
{
    return std::array{&std::variant_alternative_t<Is, AnyOperation>::record...};
}

// In the same order as `names`.
constexpr auto records = records_of(std::make_index_sequence<std::variant_size_v<AnyOperation>>());

std::string elements(std::size_t count)
{
    return fmt::format("{} element{}", count, count == 1 ? "" : "s");
}

// Gives the values of the short form their keys: ["show", "abc"] becomes {"op": "show", "id":
// "abc"}. Only the name and the number of values are checked here; their types are left to the
// later read.
json::Result<Value> with_keys(const Value& items)
{
    auto operation = Value::object();
    // An empty array has no name to look up, so it becomes an object without "op".
    if (items.empty())
        return operation;
    operation["op"] = items[0];
    // An unknown name ends here with an error, so the index is valid for `records`.
    const auto& record = *records[TRY(json::read_name(Value(items[0]), names))];
    // The name doesn't count as a value: ["prepare", "abc"] gives 1 where 4 are expected and is
    // refused, as is ["accounts", 1] with 1 where 0 are expected.
    const auto given = items.size() - 1;
    const auto expected = record.fields.size();
    if (given < expected)
        return json::refuse(fmt::format("invalid length {}, expected struct variant Operation::{} with {}", given,
                                        record.name, elements(expected)));
    if (given > expected)
        return json::refuse(fmt::format("invalid length {}, expected {} in sequence", given, elements(expected)));
    for (std::size_t i = 0; i < expected; ++i)
        operation[record.fields[i].key] = items[i + 1];
    return operation;
}

json::Result<AnyOperation> read(Value&& value)
{
    // Done first, so that the checks below apply to both forms.
    if (value.is_array())
        value = TRY(with_keys(value));
    if (!value.is_object())
        return json::mismatch(value, "internally tagged enum Operation");
    // A missing "op" passes this test and is left to json::read; only one that isn't a string is
    // refused here.
    if (const auto name = value.find("op"); name != value.end() && !name->is_string())
        return json::mismatch(*name, "variant identifier");
    // A network or role may also come as an object with one key and an empty value, as in {"mainnet": {}}.
    for (const auto* const key : {"network", "role"})
        if (const auto name = value.find(key);
            name != value.end() && name->is_object() && name->size() == 1 && name->front() == Value::object())
            *name = name->begin().key();
    return json::read<AnyOperation>(std::move(value));
}

} // namespace

// Keeps only the reason of a JSON error when turning it into a Failure.
Outcome<AnyOperation> read_operation(Value&& value)
{
    auto operation = read(std::move(value));
    if (!operation)
        return std::unexpected(Failure(std::move(operation).error().reason));
    return *std::move(operation);
}

} // namespace keldo_cli::hypercore
