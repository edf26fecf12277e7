#include "keldo_cli/hypercore/network.h"

#include "base/json_record.h"
#include "base/text.h"
#include "keldo_cli/cancel.h"
#include "keldo_cli/clock.h"
#include "keldo_cli/files.h"
#include "keldo_cli/process.h"

#include <algorithm>

#include <fmt/format.h>
#include <poll.h>
#include <unistd.h>

namespace keldo_cli::hypercore::network
{
namespace
{

namespace json = base::json;

constexpr std::size_t max_body = 1 << 20; // in both directions
constexpr std::size_t max_status = 64;    // what the transfer program adds behind a reply

constexpr std::string_view base_urls[] = {"https://api.hyperliquid.xyz", "https://api.hyperliquid-testnet.xyz"};

std::string url(Network network, std::string_view path)
{
    return fmt::format("{}/{}", base_urls[static_cast<std::size_t>(network)], path);
}

// The program writes the reply and, on a line of its own, the HTTP status and how long the secure connection took,
// which is 0 if there was none.
std::vector<std::string> transfer_arguments(std::string url)
{
    return {
        "-q",
        "--silent",
        "--show-error",
        "--fail-with-body",
        "--proto",
        "=https",
        "--tlsv1.2",
        "--connect-timeout",
        "10",
        "--max-time",
        "20",
        "--max-filesize",
        std::to_string(max_body),
        "--write-out",
        "\n%{http_code} %{time_appconnect}",
        "--request",
        "POST",
        "--header",
        "Content-Type: application/json",
        "--data-binary",
        "@-",
        std::move(url),
    };
}

// Everything that the program writes until it ends. Nothing when that is too much, or when the job is cancelled and
// `ends_with_job` is set.
std::optional<base::Bytes> read_output(const base::Descriptor& pipe, bool ends_with_job)
{
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(30); // the program gives up earlier
    base::Bytes output(max_body + max_status + 1);
    for (std::size_t size = 0; size < output.size();) {
        if (ends_with_job && !process::wait_for(pipe, POLLIN, deadline).value_or(false))
            return std::nullopt;
        const auto count = ::read(pipe.number(), output.data() + size, output.size() - size);
        if (count < 0)
            return std::nullopt;
        if (count == 0) {
            output.resize(size);
            return output;
        }
        size += static_cast<std::size_t>(count);
    }
    return std::nullopt;
}

std::unexpected<Unanswered> unanswered(std::string_view message, bool nothing_sent = false)
{
    return std::unexpected(Unanswered{Failure(std::string(message)), nothing_sent});
}

template<class Cause>
std::unexpected<Unanswered> unanswered(std::string_view message, Cause cause, bool nothing_sent = false)
{
    return std::unexpected(Unanswered{Failure(std::move(cause)).in(std::string(message)), nothing_sent});
}

// What the program made of a transfer.
struct Transfer {
    std::string_view body;
    bool succeeded = false;
    bool connected = true;
};

Transfer read_transfer(std::string_view output, int exit_status)
{
    const auto end = output.rfind('\n');
    // The output of a program that was killed can't be trusted: its last line may be part of the exchange's reply
    // instead of the status.
    if (exit_status < 0 || end == std::string_view::npos)
        return {};
    const auto status = output.substr(end + 1);
    return {
        .body = output.substr(0, end),
        .succeeded = exit_status == 0 && status.starts_with('2'),
        .connected = !status.ends_with(" 0.000000"),
    };
}

// What the exchange answers about an account of several signers.
struct Membership {
    std::vector<std::string> authorized_users;
    std::uint32_t threshold = 0;

    static const json::Record record;
};

constexpr json::Field membership_fields[] = {
    json::field<&Membership::authorized_users>("authorizedUsers"),
    json::field<&Membership::threshold>("threshold"),
};
constinit const json::Record Membership::record{"Membership", membership_fields};

constexpr json::Field observation_fields[] = {
    json::field<&Observation::network>("network"),
    json::field<&Observation::config>("config"),
    json::field<&Observation::source>("source"),
    json::field<&Observation::observed_at>("observedAt"),
};

Outcome<std::optional<AccountConfig>> read_config(json::Value&& reply, const std::string& address)
{
    if (reply.is_null())
        return std::nullopt;
    auto membership = json::from_value<Membership>(std::move(reply));
    if (!membership)
        return std::unexpected(Failure(std::move(membership).error()).in("invalid membership observation"));
    AccountConfig config{address, {}, membership->threshold};
    for (const auto& user : membership->authorized_users)
        config.authorized_users.push_back(base::lowercase(user));
    TRY(config.validate());
    return config;
}

} // namespace

constinit const json::Record Observation::record{"Observation", observation_fields};

std::string info_url(Network network)
{
    return url(network, "info");
}

Reply HttpClient::post(Network network, std::string_view path, const json::Value& request)
{
    if (path != "info")
        return unanswered("exchange requires canonical raw JSON", true);
    return post_raw(network, path, base::bytes_of(request.dump()));
}

Reply HttpClient::post_exchange(Network network, base::ByteView body)
{
    return post_raw(network, "exchange", body);
}

Reply HttpClient::post_raw(Network network, std::string_view path, base::ByteView body)
{
    if (body.size() > max_body)
        return unanswered("HTTP request too large", true);
    auto program = process::start("/usr/bin/curl", transfer_arguments(url(network, path)), process::Errors::Dropped);
    if (!program)
        return unanswered("HyperCore HTTP requires /usr/bin/curl", program.error(), true);
    // The program sends nothing before it has the whole body.
    if (const auto written = files::write_all(program->input, body); !written)
        return unanswered(written.error().io.text, true);
    program->input.close();

    // Only the exchange's reply tells what became of an action. So only a question is stopped when the job is
    // cancelled.
    const bool is_question = path == "info";
    const auto output = read_output(program->output, is_question);
    if (!output)
        return unanswered(is_question && cancelled ? "native job cancelled"
                                                   : "HyperCore HTTP response unavailable or too large");
    const auto exit_status = program->child.wait();
    if (!exit_status)
        return unanswered(exit_status.error().text);
    const auto transfer = read_transfer(base::text_of(*output), *exit_status);
    // A question may be about an action that was submitted before. So the message must not read as if nothing was ever
    // sent.
    constexpr auto unanswered_question = "HyperCore request failed. It was a question, which submits nothing.";
    if (!transfer.connected)
        return unanswered(is_question ? unanswered_question : "HyperCore request failed. Nothing was sent.",
                          "no secure connection to the exchange", !is_question);
    if (!transfer.succeeded)
        return unanswered(is_question ? unanswered_question : "HyperCore request failed. Submission unknown.");
    if (transfer.body.size() > max_body)
        return unanswered("HyperCore HTTP response unavailable or too large");
    auto reply = json::parse(transfer.body, json::Numbers::Any, json::Repeats::Replace);
    if (!reply)
        return unanswered("invalid HyperCore HTTP JSON", std::move(reply).error());
    return *std::move(reply);
}

Outcome<Observation> discover(NetworkClient& client, Network network, const std::string& address)
{
    if (!keldo_hypercore::unhex<20>(address))
        return std::unexpected(Failure("address must be lowercase 0x hexadecimal"));
    const json::Value question{{"type", "userToMultiSigSigners"}, {"user", address}};
    auto config = TRY(read_config(TRY(client.post(network, "info", question)), address));
    return Observation{network, std::move(config), info_url(network), now()};
}

bool same_membership(const AccountConfig& a, const AccountConfig& b)
{
    return a.address == b.address && a.threshold == b.threshold &&
           a.authorized_users.size() == b.authorized_users.size() &&
           std::ranges::is_permutation(a.authorized_users, b.authorized_users);
}

bool same_membership(const std::optional<AccountConfig>& a, const std::optional<AccountConfig>& b)
{
    return a && b ? same_membership(*a, *b) : !a && !b;
}

} // namespace keldo_cli::hypercore::network
