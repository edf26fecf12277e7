#include "keldo_cli/proposals/store.h"

#include "base/hash.h"
#include "base/hex.h"
#include "keldo_cli/browser.h"
#include "keldo_cli/cancel.h"
#include "keldo_cli/clock.h"
#include "keldo_cli/identifier.h"
#include "keldo_cli/payload/response.h"

namespace keldo_cli::proposals
{
namespace
{

constexpr std::size_t max_request = 512 << 10;
constexpr std::size_t max_proposal = 8192;
constexpr std::size_t max_result = 20 << 20;
constexpr std::size_t max_document_hex = 8 << 20;
constexpr std::size_t max_description = 64 << 10;

constexpr std::string_view busy = "proposal is busy in another process";

std::string digest(base::ByteView bytes)
{
    return base::hex(base::sha256({bytes}));
}

Outcome<Proposal> read_proposal(const Folder& folder)
{
    const auto json = TRY(folder.read("proposal.json", max_proposal));
    return Proposal::from_json(base::text_of(json));
}

Outcome<Proposal> read_snapshot(const Folder& folder, std::string_view id)
{
    auto snapshot = TRY(read_proposal(folder));
    const bool known_version = snapshot.version == 1 || snapshot.version == 2;
    if (!known_version || snapshot.id != id || snapshot.status != Status::Pending || snapshot.result)
        return refuse("invalid immutable proposal metadata");
    TRY(validate_text(snapshot.title, snapshot.note));
    if (snapshot.sha256.size() != 64 || !base::is_lowercase_hex(snapshot.sha256))
        return refuse("invalid proposal SHA-256");
    return snapshot;
}

Outcome<Request> read_request(const Folder& folder, const Proposal& proposal)
{
    const auto type = TRY(keldo_wire::qr::UrType::from_str(proposal.ur_type));
    auto body = TRY(folder.read("request.cbor", max_request));
    if (digest(body) != proposal.sha256)
        return refuse("proposal snapshot SHA-256 mismatch");
    return TRY(payload::validate_request({type, std::move(body)}));
}

// How a finished proposal ended.
Outcome<Status> read_end(const Folder& terminal, const Proposal& snapshot)
{
    auto copy = TRY(read_proposal(terminal));
    const auto status = std::exchange(copy.status, Status::Pending);
    if (copy != snapshot || (status != Status::Signed && status != Status::Rejected))
        return refuse("terminal metadata differs from snapshot");
    return status;
}

Outcome<UrMessage> response_of(const ProposalResult& result, std::string_view bad_hex)
{
    const auto type = TRY(keldo_wire::qr::UrType::from_str(result.ur_type));
    auto body = base::unhex(result.body_hex);
    if (!body)
        return refuse(bad_hex);
    return UrMessage{type, *std::move(body)};
}

// Cuts between characters.
std::string shortened(std::string text)
{
    constexpr std::string_view dots = "...";
    if (text.size() <= max_description)
        return text;
    auto end = max_description - dots.size();
    while (end > 0 && (static_cast<unsigned char>(text[end]) & 0xc0) == 0x80)
        --end;
    text.resize(end);
    text += dots;
    return text;
}

ProposalResult result_of(payload::Answer answer)
{
    ProposalResult result;
    result.ur_type = answer.message.type.as_str();
    result.body_hex = base::hex(answer.message.body);
    auto description = payload::describe(std::move(answer));
    if (description.raw)
        result.raw_hex = base::hex(*description.raw);
    result.description = shortened(std::move(description.text));
    return result;
}

Outcome<ProposalResult> read_result(const Folder& terminal, const Request& request)
{
    const auto json = TRY(terminal.read("result.json", max_result));
    const auto result = TRY(ProposalResult::from_json(base::text_of(json)));
    if (result.body_hex.size() > max_document_hex || result.description.size() > max_description ||
        (result.raw_hex && result.raw_hex->size() > max_document_hex))
        return refuse("oversize stored signer result");
    auto response = TRY(response_of(result, "invalid stored response hex"));
    // People copy signatures and transactions from the description, and the stored one may have been changed. So it is
    // made anew from the answer.
    auto shown = result_of(TRY(payload::check_response(request, std::move(response))));
    if (shown.raw_hex != result.raw_hex)
        return refuse("stored raw response mismatch");
    return shown;
}

Outcome<void> check_size(const UrMessage& response)
{
    if (response.body.size() > max_document_hex / 2)
        return refuse("signer response exceeds 4 MiB");
    return {};
}

} // namespace

Store::Store(const Home& home) : home_(home), root_(home.directory() / "proposals", proposal_rules) {}

// An inbox that isn't there is an empty one.
Outcome<bool> Store::exists() const
{
    if (!TRY(root_.exists()))
        return false;
    TRY(home_.check_dir());
    return true;
}

Outcome<Folder> Store::directory(std::string_view id) const
{
    TRY(identifier::validate_id(id));
    TRY(home_.check_dir());
    TRY(root_.check());
    auto folder = root_.within(id);
    TRY(folder.check());
    return folder;
}

Outcome<Proposal> Store::create(const Request& request, std::string title, std::optional<std::string> note) const
{
    TRY(validate_text(title, note));
    const auto& [type, body] = request.message();
    if (body.size() > max_request)
        return refuse("normalized request exceeds the 512 KiB signer envelope limit");
    TRY(home_.ensure_dir());
    TRY(root_.create());
    const auto writing = TRY(root_.enter());

    Proposal proposal;
    proposal.id = TRY(identifier::random_id());
    proposal.title = std::move(title);
    proposal.note = std::move(note);
    proposal.ur_type = type.as_str();
    proposal.sha256 = digest(body);
    proposal.created_at = now();
    if (TRY(root_.has(proposal.id)))
        return refuse("proposal ID collision");
    const auto json = proposal.to_json();
    const Folder::File files[] = {{"proposal.json", base::bytes_of(json)}, {"request.cbor", body}, {"lock", {}}};
    TRY(root_.add(proposal.id, files));
    return proposal;
}

Outcome<Store::Stored> Store::load(std::string_view id, Results results) const
{
    const auto folder = TRY(directory(id));
    // Checked before the snapshot is read: the other way round, signing could begin and end in between, and the
    // snapshot would differ from the one in "terminal".
    const bool finished = TRY(folder.has("terminal"));
    auto snapshot = TRY(read_snapshot(folder, id));
    auto read = TRY(read_request(folder, snapshot));
    Stored stored{std::move(snapshot), std::move(read)};
    auto& [proposal, request] = stored;
    if (!finished) {
        proposal.status = proposal.version == 2 ? Status::Uncertain : Status::Pending;
        return stored;
    }
    const auto terminal = folder.within("terminal");
    proposal.status = TRY(read_end(terminal, proposal));
    if (proposal.status == Status::Signed && results == Results::Read)
        proposal.result = TRY(read_result(terminal, request));
    return stored;
}

Outcome<Proposal> Store::show(std::string_view id) const
{
    return TRY(load(id, Results::Read)).proposal;
}

Outcome<base::Descriptor> Store::lock(std::string_view id) const
{
    const auto folder = TRY(directory(id));
    auto lock = TRY(folder.lock("lock", busy));
    folder.sweep();
    return lock;
}

Outcome<void> Store::finish(const Proposal& proposal) const
{
    const auto folder = TRY(directory(proposal.id));
    if (TRY(folder.has("terminal")))
        return refuse("proposal already completed");
    auto copy = proposal;
    copy.result.reset();
    const auto json = copy.to_json();
    const auto result = proposal.result ? proposal.result->to_json() : "";
    const Folder::File files[] = {{"proposal.json", base::bytes_of(json)}, {"result.json", base::bytes_of(result)}};
    return folder.add("terminal", std::span(files).first(proposal.result ? 2 : 1));
}

Outcome<Proposal> Store::reject(std::string_view id) const
{
    const auto lock = TRY(this->lock(id));
    auto proposal = TRY(load(id, Results::Leave)).proposal;
    if (proposal.status != Status::Pending)
        return refuse("proposal is no longer pending");
    proposal.status = Status::Rejected;
    TRY(finish(proposal));
    return proposal;
}

Outcome<QrClaim> Store::claim(std::string_view id, std::string_view expected_sha256, const ClaimWords& words) const
{
    if (expected_sha256.size() != 64 || !base::is_lowercase_hex(expected_sha256))
        return refuse(words.bad_digest);
    auto lock = TRY(this->lock(id));
    auto [proposal, request] = TRY(load(id, Results::Leave));
    if (proposal.status != Status::Pending)
        return refuse("proposal is no longer pending");
    if (proposal.sha256 != expected_sha256)
        return refuse(words.other_digest);
    return QrClaim{std::move(proposal), std::move(request), std::move(lock)};
}

// Comes right before the request may leave: from here on it is never sent again.
Outcome<void> Store::begin_attempt(Proposal& proposal) const
{
    const auto folder = TRY(directory(proposal.id));
    auto begun = proposal;
    begun.version = 2;
    TRY(folder.write("proposal.json", base::bytes_of(begun.to_json()), files::Existing::Replace));
    begun.status = Status::Uncertain;
    proposal = std::move(begun);
    return {};
}

Outcome<void> Store::check_unchanged(const QrClaim& claim) const
{
    const auto [proposal, request] = TRY(load(claim.proposal.id, Results::Leave));
    if (proposal != claim.proposal || request.message() != claim.request.message())
        return refuse("proposal snapshot changed during signing");
    return {};
}

// The answer has been checked and the phone's owner won't approve it twice, so nothing that fails here may lose it.
Outcome<Signed> Store::record(const QrClaim& claim, payload::Answer answer) const
{
    Signed answered{claim.proposal, std::nullopt};
    answered.proposal.status = Status::Signed;
    answered.proposal.result = result_of(std::move(answer));
    const auto recorded = [&]() -> Outcome<void> {
        const auto& raw = answered.proposal.result->raw_hex;
        if (raw && raw->size() > max_document_hex)
            return refuse("raw response exceeds 4 MiB");
        TRY(check_unchanged(claim));
        return finish(answered.proposal);
    }();
    if (!recorded)
        answered.unrecorded = recorded.error();
    return answered;
}

Outcome<Signed> Store::sign_with(std::string_view id, std::string_view expected_sha256, const Road& road) const
{
    auto claim = TRY(this->claim(
        id, expected_sha256,
        {"expected SHA-256 must be 64 lowercase hex characters", "proposal differs from the approved SHA-256"}));
    TRY(payload::check_request(claim.request));
    TRY(road.prepare(claim.request));
    TRY(begin_attempt(claim.proposal));
    auto response = TRY(road.send(claim.request));
    TRY(check_size(response));
    return record(claim, TRY(payload::check_response(claim.request, std::move(response))));
}

Outcome<QrClaim> Store::begin_qr(std::string_view id, std::string_view expected_sha256,
                                 const std::function<Outcome<void>(const Request& request)>& prepare) const
{
    auto claim =
        TRY(this->claim(id, expected_sha256, {"invalid expected SHA-256", "proposal differs from approved SHA-256"}));
    TRY(payload::check_qr_request(claim.request));
    TRY(prepare(claim.request));
    TRY(begin_attempt(claim.proposal));
    return claim;
}

Outcome<Signed> Store::finish_qr(const QrClaim& claim, UrMessage response, std::uint64_t deadline) const
{
    constexpr std::size_t limit = browser::result_limit - 1024; // the rest of the extension's answer needs room, too
    TRY(check_size(response));
    auto answer = TRY(payload::check_qr_response(claim.request, std::move(response)));
    if (cancelled)
        return refuse("QR signing cancelled");
    if (now() >= deadline)
        return refuse("QR signing expired");
    auto answered = TRY(record(claim, std::move(answer)));
    if (answered.proposal.to_json().size() >= limit)
        return std::unexpected(answered.unrecorded.value_or(Failure("QR result exceeds native output limit")));
    return answered;
}

Outcome<Exchange> Store::signed_exchange(std::string_view id) const
{
    const auto lock = TRY(this->lock(id));
    auto [proposal, request] = TRY(load(id, Results::Read));
    if (proposal.status != Status::Signed)
        return refuse("proposal has no completed signed response");
    if (!proposal.result)
        return refuse("missing signed result");
    auto response = TRY(response_of(*proposal.result, "invalid signed response encoding"));
    return Exchange{std::move(request), std::move(response)};
}

} // namespace keldo_cli::proposals
