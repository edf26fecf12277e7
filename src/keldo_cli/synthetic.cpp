/*
 * Makes test signing requests from a table of scenarios and checks the signatures that come back.
 * An account comes from the store or from a receipt file, and `generate` combines it with a
 * scenario and a random request id. The result is either written to a new directory by
 * `write_bundle` or stored as a proposal by `create`. `verify` starts from a stored proposal's id
 * and needs its signed exchange.
 */
#include "keldo_cli/synthetic.h"

#include "base/hash.h"
#include "base/hex.h"
#include "base/json_record.h"
#include "base/text.h"
#include "keldo_cli/account_sync.h"
#include "keldo_cli/payload/response.h"
#include "keldo_cli/proposals/store.h"
#include "keldo_cli/receipt.h"
#include "keldo_wire/entropy.h"

#include <algorithm>

#include <fmt/format.h>
#include <fmt/ranges.h>

namespace keldo_cli::synthetic
{
namespace
{

namespace json = base::json;
using keldo_wire::qr::UrType;

constexpr std::size_t max_receipt = 131'072;
constexpr std::string_view limits = "Synthetic QA only. Use a disposable unfunded vault. A returned signature is not a "
                                    "broadcast, chain acceptance, Safe "
                                    "quorum or SWIG authorization.";

Outcome<void> validate_account(const AccountExport& account)
{
    // The account's own rules come first, and then its address is derived again from the public
    // key. An account whose parts are each well formed is still refused if the two do not belong
    // together.
    TRY(during("invalid public account export", account.validate()));
    if (TRY(account_sync::receiving_address(account)) != account.value)
        return refuse("exported address does not match its public key");
    return {};
}

// The list, the bundle and the created proposal's output all use this form, so a changed key shows
// up in all three.
json::Value shown(const Scenario& scenario)
{
    return {{"id", scenario.id},
            {"name", scenario.name},
            {"chain", scenario.chain},
            {"description", scenario.description},
            {"expected", scenario.expected},
            {"requiresWatchOnly", scenario.requires_watch_only}};
}

std::string title_of(const Scenario& scenario)
{
    return fmt::format("Synthetic QA: {}", scenario.name);
}

Outcome<void> write_file(const files::Path& path, base::ByteView bytes)
{
    if (const auto written = files::write_new(path, bytes); !written)
        return std::unexpected(Failure(written.error().io).in(fmt::format("writing {}", path.string())));
    return {};
}

} // namespace

Outcome<AccountExport> load_account(const Home& home, const std::optional<std::string>& account_id,
                                    const std::optional<files::Path>& account_file)
{
    // Equal answers mean that both or neither were given, and either case is refused.
    if (account_id.has_value() == account_file.has_value())
        return refuse("provide exactly one --account-id or --account-file");
    if (account_id)
        return account_sync::AccountStore(home).public_export(*account_id);
    // The lambda gives `TRY` a place to return to, so failures to open and failures to read reach
    // the same handling below.
    const auto read = [&]() -> files::Result<base::Bytes> {
        return files::read(TRY(files::open_regular(*account_file)), max_receipt);
    };
    const auto receipt = read();
    if (receipt)
        return parse_account_receipt(*receipt);
    // Only a system fault has an operating system error worth showing with the path. Other faults,
    // such as a file that is not regular, share the message below.
    if (receipt.error().fault == files::Fault::System)
        return std::unexpected(Failure(receipt.error().io).in(fmt::format("reading {}", account_file->string())));
    return refuse("account receipt must be a bounded regular file");
}

Outcome<AccountExport> parse_account_receipt(base::ByteView bytes)
{
    // Checked here too, because bytes can reach this function without passing through
    // `load_account`.
    if (bytes.empty() || bytes.size() > max_receipt)
        return refuse("account receipt exceeds size limit");
    auto receipt = json::from_text<Receipt>(base::text_of(bytes));
    if (!receipt)
        return std::unexpected(Failure(receipt.error()).in("expected a keldo-cli receive account receipt"));
    auto account = TRY(receipt->account());
    // `Receipt::account` checks only the receipt's form, so the account itself is checked here.
    TRY(validate_account(account));
    return account;
}

Outcome<Generated> generate(std::string_view scenario_id, const AccountExport& account)
{
    // The iterator is compared with the end from a second call, so `scenarios()` has to give the
    // same range each time.
    const auto scenario = std::ranges::find(scenarios(), scenario_id, &Scenario::id);
    if (scenario == scenarios().end())
        return refuse("unknown synthetic scenario; use synthetic list");
    // Repeated for accounts that did not come through `parse_account_receipt`, such as those that
    // `load_account` takes from the store.
    TRY(validate_account(account));
    if (account.chain != scenario->chain)
        return refuse(fmt::format("scenario requires a {} account", scenario->chain));
    // Refused before the request is built, with advice on how to supply the data that this
    // scenario needs.
    if (scenario->requires_watch_only && !account.watch_only)
        return refuse("Zcash needs an explicitly shared watch-only account receipt; use --account-file");

    keldo_wire::entropy::OsEntropy entropy;
    RequestId request_id;
    TRY(entropy.fill(request_id));
    // A scenario's output is not used as built: `validate_request` turns it into the checked
    // request that is kept, which must then also pass the check for QR.
    auto request = TRY(payload::validate_request(TRY(scenario->build(scenario_id, account, request_id))));
    TRY(payload::check_qr_request(request));
    // The result points at the scenario instead of copying it, so the table behind `scenarios()`
    // has to outlive it.
    return Generated{&*scenario, account, std::move(request)};
}

std::string list()
{
    auto all = json::Value::array();
    for (const auto& scenario : scenarios())
        all.push_back(shown(scenario));
    return all.dump();
}

Outcome<std::string> write_bundle(const Generated& generated, const files::Path& out)
{
    const auto& [scenario, account, asked] = generated;
    const auto& request = asked.message();
    const auto request_file = out / "request.cbor";
    // The path goes into `ingestArgs`, and `dump` throws on text that is not UTF-8. Refusing now
    // also means that no directory has been created yet.
    if (!base::is_utf8(request_file.string()))
        return refuse("path contains invalid UTF-8 characters");
    // The JSON library makes an object of a list whose items are all pairs that begin with a
    // string, and an array of other lists. So `signer` becomes an object and `ingestArgs` an array
    // of words. The hash is taken over the same bytes that go into `request.cbor`.
    const json::Value expected = {
        {"version", 1},
        {"scenario", shown(*scenario)},
        {"urType", request.type.as_str()},
        {"requestFile", "request.cbor"},
        {"requestSha256", base::hex(base::sha256(request.body))},
        {"signer",
         {{"chain", account.chain},
          {"address", account.value},
          {"path", account.path},
          {"publicKeyHex", base::hex(account.public_key)}}},
        {"limits", limits},
        {"ingestArgs",
         {"propose", request_file.string(), "--cbor", "--ur-type", request.type.as_str(), "--title",
          title_of(*scenario)}},
    };
    // Everything that can be refused without touching the disk comes before this step.
    if (const auto created = files::create_new_directory(out); !created)
        return std::unexpected(
            Failure(created.error().io).in("output directory must be new (existing bundles are never replaced)"));
    TRY(write_file(request_file, request.body));
    // Written second, so this file is begun only after the request has been written. It is
    // indented for reading, while the returned text is the same document on one line.
    TRY(write_file(out / "expected.json", base::bytes_of(expected.dump(2))));
    return expected.dump();
}

Outcome<std::string> create(const Home& home, std::string_view scenario_id, const AccountExport& account)
{
    // Generated first, so an unknown scenario or an unsuitable account leaves nothing in the
    // store.
    const auto generated = TRY(generate(scenario_id, account));
    const auto& scenario = *generated.scenario;
    // The expected results are joined into one sentence: "a" and "b" end the note as "Expected: a;
    // b".
    auto note = fmt::format("Disposable unfunded test vault only. No broadcast. {} Expected: {}", scenario.description,
                            fmt::join(scenario.expected, "; "));
    const auto proposal = TRY(proposals::Store(home).create(generated.request, title_of(scenario), std::move(note)));
    return json::Value({{"scenario", shown(scenario)}, {"proposal", json::write(proposal)}}).dump();
}

Outcome<std::string> verify(const Home& home, std::string_view proposal_id)
{
    const auto [asked, response] = TRY(proposals::Store(home).signed_exchange(proposal_id));
    const auto& request = asked.message();
    const bool is_zcash = request.type == UrType::ZcashPczt;
    // Zcash is left out of this list because it takes its own path below. A new request type has
    // to be added here, or its responses are refused.
    constexpr UrType detached[] = {UrType::EthSignRequest, UrType::SolSignRequest, UrType::CosmosSignRequest};
    if (!is_zcash && std::ranges::find(detached, request.type) == std::end(detached))
        return refuse("not a supported synthetic signing response");
    // Both kinds go through this check, and Zcash then needs a further one.
    TRY(payload::check_qr_response(asked, response));
    if (is_zcash)
        TRY(zcash::verify(request, response));
    // Each failed check has returned by now, so this status is written only after they have all
    // passed. `verification` names the kind of check that was made.
    const json::Value result = {{"proposalId", proposal_id},
                                {"status", "verified"},
                                {"verification", is_zcash ? "transparent-signatures" : "signature"}};
    return result.dump();
}

} // namespace keldo_cli::synthetic
