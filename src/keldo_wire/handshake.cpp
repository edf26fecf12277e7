/*
 * Runs the initiator's side of a four-message handshake. Initiator prepares M1, AwaitM2 reads M2
 * and prepares M3, and AwaitM4 checks M4, after which a pinned peer gets its session at once and a
 * new pairing must first have its SAS confirmed. Each later step consumes the object it is called
 * on, so it can't be repeated. A running transcript binds the steps together: both confirmation
 * tags are computed over its hash, so both sides must absorb the same bytes in the same order.
 */
#include "keldo_wire/handshake.h"

#include <algorithm>

namespace keldo_wire::handshake
{
namespace
{

base::Bytes message(MessageType type)
{
    return {version, static_cast<std::uint8_t>(type)};
}

bool is_implemented(Suite suite)
{
    return suite == suite_1;
}

// The first suite of the offer that the responder has too must be the one selected.
Result<void> check_selection(Suite selected, const std::vector<Suite>& offer, const std::vector<Suite>& responder)
{
    const auto preferred = std::ranges::find_first_of(offer, responder);
    if (preferred == offer.end() || *preferred != selected)
        return refuse(Kind::Downgrade);
    if (!is_implemented(selected))
        return refuse(Kind::NoCommonSuite);
    return {};
}

// A pinned peer must match in suite and key. A new pairing has nothing to compare yet and takes
// the key as received, which the SAS then has to vouch for.
Result<identity::PeerIdentity> check_peer(const InitiatorPin& pin, Suite selected, base::ByteView key)
{
    const auto* const pinned = std::get_if<Pinned>(&pin);
    if (pinned == nullptr)
        return identity::PeerIdentity::from_bytes(key);
    if (pinned->suite != selected)
        return refuse(Kind::SuiteNotPinned);
    if (!base::equal(pinned->peer.bytes(), key))
        return refuse(Kind::PeerMismatch);
    return pinned->peer;
}

} // namespace

Result<AwaitM2> Initiator::start(identity::StaticKey key, InitiatorPin pin, entropy::Entropy& entropy)
{
    return start_with(std::move(key), std::move(pin), {suite_1}, entropy);
}

Result<AwaitM2> Initiator::start_with(identity::StaticKey key, InitiatorPin pin, std::vector<Suite> offer,
                                      entropy::Entropy& entropy)
{
    TRY(check_suites(offer));
    if (!std::ranges::all_of(offer, is_implemented))
        return refuse(Kind::Malformed, "offer contains an unsupported suite");
    const auto seed = TRY(entropy::random<32>(entropy));
    const auto nonce = TRY(entropy::random<32>(entropy));

    auto ephemeral = std::make_unique<const x_wing::DecapsulationKey>(seed);
    auto m1 = message(MessageType::M1);
    m1.push_back(std::holds_alternative<NewPairing>(pin));
    m1.push_back(static_cast<std::uint8_t>(offer.size()));
    for (const auto suite : offer)
        base::append(m1, base::big_endian(suite));
    base::append(m1, key.public_key());
    base::append(m1, ephemeral->public_key());
    // Only a hash of the nonce goes out now. M3 reveals the nonce once the peer has sent its own
    // in M2, so neither side can pick its nonce to fit the other's.
    base::append(m1, base::sha256({base::bytes_of("keldo/wire/v1/sas-commit"), nonce}));

    Transcript transcript;
    transcript.absorb(m1);
    return AwaitM2(
        {std::move(key), std::move(pin), std::move(offer), std::move(ephemeral), nonce, transcript, std::move(m1)});
}

Result<AwaitM4> AwaitM2::read_m2(base::ByteView m2, entropy::Entropy& entropy) &&
{
    // The local now holds the state, so every return, a refusal too, ends it.
    const auto state = std::move(state_);
    Reader reader(m2);
    TRY(reader.head(MessageType::M2));
    const auto selected = TRY(reader.suite());
    const auto suites = TRY(reader.suites());
    const auto peer_key = TRY(reader.bytes(x_wing::public_key_size));
    const auto to_ephemeral = TRY(reader.bytes(x_wing::ciphertext_size));
    const auto to_static = TRY(reader.bytes(x_wing::ciphertext_size));
    const auto peer_nonce = TRY(reader.bytes(32));
    TRY(reader.end());
    TRY(check_selection(selected, state->offer, suites));
    auto peer = TRY(check_peer(state->pin, selected, peer_key));

    auto& transcript = state->transcript;
    transcript.absorb(m2);
    // The hash covers M1 and M2 here; the SAS has to be derived before M3 is absorbed.
    const auto sas = Sas::derive(transcript.hash(), state->nonce, peer_nonce);
    const auto ephemeral_secret = TRY(identity::decapsulate(*state->ephemeral, to_ephemeral));
    // The ephemeral key is needed for this one secret and is dropped before the rest of the work.
    state->ephemeral.reset();
    const auto static_secret = TRY(identity::decapsulate(state->key.decapsulation_key(), to_static));
    const auto randomness = TRY(entropy::random<64>(entropy));
    const auto to_peer = TRY(identity::encapsulate(peer_key, randomness));

    auto m3 = message(MessageType::M3);
    base::append(m3, to_peer.ciphertext);
    base::append(m3, state->nonce);
    // M3 is absorbed without its tag, because the tag is computed from this hash.
    transcript.absorb(m3);
    const auto hash = transcript.hash();
    const auto* const pairing = std::get_if<NewPairing>(&state->pin);
    const Schedule schedule(hash, ephemeral_secret, static_secret, to_peer.secret,
                            pairing ? &pairing->secret : nullptr);
    base::append(m3, confirm_tag(schedule, Role::Initiator, hash));
    return AwaitM4({std::move(peer), schedule, transcript, sas, selected, pairing != nullptr, std::move(m3)});
}

Result<Established> AwaitM4::read_m4(base::ByteView m4) &&
{
    const auto state = std::move(state_);
    Reader reader(m4);
    TRY(reader.head(MessageType::M4));
    const auto tag = TRY(reader.bytes(32));
    TRY(reader.end());

    // Only the two header bytes of M4 are absorbed, as the responder's tag is itself computed from
    // the resulting hash.
    state->transcript.absorb(m4.first(2));
    const auto hash = state->transcript.hash();
    if (!base::equal_secrets(confirm_tag(state->schedule, Role::Responder, hash), tag))
        return refuse(Kind::Confirm);
    auto established = session(state->schedule, hash, Role::Initiator, state->peer);
    if (state->new_pairing)
        return PendingPairing(state->sas, state->suite, std::move(established));
    return established;
}

Result<ConfirmedPairing> PendingPairing::confirm_typed(const SasCheck& check, std::optional<std::string_view> typed) &&
{
    // Taken out first, so that a failed check ends the session together with this call.
    auto session = std::move(session_);
    if (!check.was_made_for(sas_))
        return refuse(Kind::SasMismatch);
    TRY(check.answer(typed));
    // Read before the session is moved into the result, whose members are initialised in order.
    auto peer = session.peer();
    return ConfirmedPairing{std::move(session), std::move(peer), suite_};
}

} // namespace keldo_wire::handshake
