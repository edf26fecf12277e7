/*
 * Signs by QR codes in both directions. Session::prepare turns a stored proposal or a file into an
 * offer of frames with a random token and an expiry time, receive collects scanned parts until a
 * whole answer is there and checks it against the request, and finish stores it with the proposal
 * or returns the signed file as hex. Whether the session holds a claim decides which of the two
 * finish does. Token and time are compared in check, not in receive, so check belongs before it.
 */
#include "keldo_cli/native_host/qr_signing.h"

#include "base/hash.h"
#include "base/hex.h"
#include "base/json_record.h"
#include "keldo_cli/browser.h"
#include "keldo_cli/cancel.h"
#include "keldo_cli/clock.h"
#include "keldo_cli/files.h"
#include "keldo_cli/identifier.h"
#include "keldo_cli/payload/response.h"
#include "keldo_cli/text.h"
#include "keldo_wire/entropy.h"

#include <algorithm>

namespace keldo_cli::native_host::qr_signing
{
namespace
{

namespace json = base::json;
using keldo_wire::qr::UrType;

// 4 MiB, for the source file and again for the signed file that finish returns.
constexpr std::size_t max_source = 4 << 20;

constexpr json::Field prepare_fields[] = {
    json::field<&Prepare::proposal_id>("proposalId"),
    json::field<&Prepare::expected_sha256>("expectedSha256"),
    json::field<&Prepare::source_path>("sourcePath"),
};

Outcome<base::Bytes> read_source(const std::string& path)
{
    constexpr std::size_t max_path = 4096;
    if (!text::is_plain(path, max_path))
        return refuse("invalid source path");
    if (!path.starts_with('/'))
        return refuse("source path must be absolute");
    // The lambda catches what TRY returns early, so that the fault can be looked at below instead
    // of leaving read_source at once.
    auto content = [&]() -> files::Result<base::Bytes> {
        return files::read(TRY(files::open_regular(path, files::Links::Refuse)), max_source);
    }();
    // These two faults get one fixed refusal; the others keep their I/O error.
    if (!content &&
        (content.error().fault == files::Fault::NotRegular || content.error().fault == files::Fault::TooLarge))
        return refuse("source must be a bounded regular file");
    if (!content)
        return std::unexpected(Failure(content.error().io));
    if (content->empty())
        return refuse("empty source file");
    return *std::move(content);
}

// Reads the file that is to be signed. It has to be a PSBT or a PCZT, because only these come back as files.
Outcome<Request> read_request(const std::string& path)
{
    keldo_wire::entropy::OsEntropy entropy;
    auto request = TRY(payload::build_request(TRY(read_source(path)), {}, entropy));
    constexpr UrType documents[] = {UrType::CryptoPsbt, UrType::Psbt, UrType::ZcashPczt};
    if (std::ranges::find(documents, request.message().type) == std::end(documents))
        return refuse("file signing requires PSBT or PCZT");
    TRY(payload::check_qr_request(request));
    return request;
}

std::string digest(base::ByteView body)
{
    return base::hex(base::sha256(body));
}

} // namespace

const json::Record Prepare::record{"Prepare", prepare_fields};

Outcome<void> check_output(const json::Value& result, std::string_view refusal)
{
    // Measures the written JSON; a result of exactly the limit is refused too.
    if (result.dump().size() >= browser::result_limit)
        return refuse(refusal);
    return {};
}

// The answer slot takes its type from request_, because the parameter has been moved from by then.
// This relies on request_ being declared before answer_.
Session::Session(Request request, std::uint64_t expires_at)
    : request_(std::move(request)), answer_(request_.type().answer.type), expires_at_(expires_at)
{
}

Outcome<Session> Session::prepare(const Home& home, const Prepare& asked, std::uint64_t now)
{
    // Just one of the two forms may be filled in: a proposalId without its digest is neither, and
    // so is a sourcePath together with a proposalId.
    const bool is_proposal = asked.proposal_id && asked.expected_sha256 && !asked.source_path;
    const bool is_file = asked.source_path && !asked.proposal_id && !asked.expected_sha256;
    if (!is_proposal && !is_file)
        return refuse("provide proposalId and expectedSha256, or sourcePath");

    // Everything that the extension gets is prepared first, because after that the proposal counts as sent to a phone.
    std::optional<Session> session;
    // Fills the session outside. For a proposal, begin_qr gets this as a callback and supplies the
    // request; for a file it is called directly.
    const auto offer = [&](const Request& request) -> Outcome<void> {
        const auto& [type, body] = request.message();
        // With now at 1000 the session ends at 1600, and is_expired already holds at 1600 itself.
        session = Session(request, now + lifetime);
        session->token_ = TRY(identifier::random_id());
        session->offer_ = json::Value{
            {"token", session->token_}, {"frames", TRY(keldo_wire::qr::encode_parts(type, body))},
            {"urType", type.as_str()},  {"responseUrType", request.type().answer.type.as_str()},
            {"sha256", digest(body)},   {"expiresAt", session->expires_at_},
        };
        return check_output(session->offer(), "QR request exceeds native output limit");
    };
    if (is_file) {
        TRY(offer(TRY(read_request(*asked.source_path))));
        return *std::move(session);
    }
    auto claim = TRY(proposals::Store(home).begin_qr(*asked.proposal_id, *asked.expected_sha256, offer));
    session->claim_ = std::move(claim);
    return *std::move(session);
}

Outcome<void> Session::check(std::string_view token, std::uint64_t now) const
{
    if (token != token_)
        return refuse("unknown QR signing token");
    if (is_expired(now))
        return refuse("QR signing expired");
    return {};
}

Outcome<std::optional<Answer>> Session::receive(std::string_view part)
{
    // Spent before the part is read, so repeated and unreadable parts count as well.
    TRY(budget_.spend());
    auto body = TRY(answer_.receive(part));
    if (!body)
        return std::nullopt;
    return TRY(payload::check_qr_response(request_, {request_.type().answer.type, *std::move(body)}));
}

Outcome<json::Value> Session::finish(const Home& home, Answer answer) const
{
    if (claim_) {
        const auto signed_proposal =
            TRY(proposals::Store(home).finish_qr(*claim_, std::move(answer.message), expires_at_));
        json::Value result = {{"status", "complete"}, {"proposal", json::write(signed_proposal.proposal)}};
        // The phone's owner won't approve it twice, so the answer is returned even if it couldn't be stored.
        if (signed_proposal.unrecorded)
            result["unrecorded"] = signed_proposal.unrecorded->line();
        return result;
    }
    // The clock is read anew for a file; for a proposal the store was given expires_at_ instead.
    if (is_expired(now()))
        return refuse("QR signing expired");
    if (cancelled)
        return refuse("QR signing cancelled");
    const auto [text, document] = payload::describe(std::move(answer));
    if (!document)
        return refuse("expected signed transaction file");
    if (document->empty() || document->size() > max_source)
        return refuse("invalid signed file size");
    json::Value result = {{"status", "complete"}, {"rawHex", base::hex(*document)}};
    // Hex takes two characters for each byte, so 3 MiB become 6 MiB of text, and the result needs
    // a limit of its own.
    TRY(check_output(result, "QR result exceeds native output limit"));
    return result;
}

} // namespace keldo_cli::native_host::qr_signing
