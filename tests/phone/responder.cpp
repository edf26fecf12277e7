/*
 * Plays the answering side of the handshake that ends in a Session. The calls must come in the
 * order read_m1, write_m2, read_m3, since each absorbs its messages into the shared transcript and
 * leaves secrets, nonces or hashes for the next. Both sides derive their keys from that
 * transcript, so a changed byte or order shows as a wrong tag.
 */
#include "tests/phone/responder.h"

#include <algorithm>

namespace phone
{

using namespace keldo_wire;
using namespace keldo_wire::handshake;

Result<Responder> Responder::read_m1(const identity::StaticKey& key, base::ByteView m1)
{
    Reader reader(m1);
    TRY(reader.head(MessageType::M1));
    const auto mode = TRY(reader.bytes(1))[0];
    const auto suites = TRY(reader.suites());
    const auto initiator = TRY(reader.bytes(x_wing::public_key_size));
    const auto ephemeral = TRY(reader.bytes(x_wing::public_key_size));
    const auto commitment = TRY(reader.bytes(32));
    TRY(reader.end());
    if (mode > 1)
        return refuse(Kind::Malformed, "mode flag");
    if (std::ranges::find(suites, suite_1) == suites.end())
        return refuse(Kind::NoCommonSuite);

    Responder responder(key, TRY(identity::PeerIdentity::from_bytes(initiator)));
    responder.wants_pairing_ = mode == 1;
    // Copied because m1 is a view and write_m2 and read_m3 need these later.
    responder.ephemeral_ = base::copy(ephemeral);
    responder.commitment_ = base::copy(commitment);
    responder.transcript_.absorb(m1);
    return responder;
}

Result<base::Bytes> Responder::write_m2(entropy::Entropy& entropy)
{
    const auto first = TRY(entropy::random<64>(entropy));
    const auto second = TRY(entropy::random<64>(entropy));
    const auto to_ephemeral = TRY(identity::encapsulate(ephemeral_, first));
    const auto to_static = TRY(identity::encapsulate(initiator_.bytes(), second));
    ephemeral_secret_ = to_ephemeral.secret;
    static_secret_ = to_static.secret;
    // Sent after M1 has fixed the initiator's nonce by its hash, so neither side can pick its
    // nonce knowing the other's.
    nonce_ = TRY(entropy::random<32>(entropy));

    base::Bytes m2{version, static_cast<std::uint8_t>(MessageType::M2)};
    base::append(m2, base::big_endian(suite_1));
    m2.push_back(1);
    base::append(m2, base::big_endian(suite_1));
    base::append(m2, key_.public_key());
    base::append(m2, to_ephemeral.ciphertext);
    base::append(m2, to_static.ciphertext);
    base::append(m2, nonce_);
    transcript_.absorb(m2);
    // Kept apart because the SAS is derived from the transcript as it stood here, and read_m3
    // absorbs more.
    transcript_after_m2_ = transcript_.hash();
    return m2;
}

Result<Answered> Responder::read_m3(base::ByteView m3, const base::Secret<32>* pre_shared)
{
    Reader reader(m3);
    TRY(reader.head(MessageType::M3));
    const auto to_this_phone = TRY(reader.bytes(x_wing::ciphertext_size));
    const auto initiator_nonce = TRY(reader.bytes(32));
    const auto tag = TRY(reader.bytes(32));
    TRY(reader.end());
    // Shows that the nonce revealed now is the one committed to in M1.
    if (!base::equal(base::sha256({base::bytes_of("keldo/wire/v1/sas-commit"), initiator_nonce}), commitment_))
        return refuse(Kind::SasCommitment);

    const auto secret = TRY(identity::decapsulate(key_.decapsulation_key(), to_this_phone));
    // The tag is computed from this hash, so it can't be part of it.
    transcript_.absorb(m3.first(m3.size() - tag.size()));
    const auto after_m3 = transcript_.hash();
    // Mixes both secrets encapsulated in M2 with the one that only this phone's static key opens.
    const Schedule schedule(after_m3, ephemeral_secret_, static_secret_, secret, pre_shared);
    if (!base::equal_secrets(confirm_tag(schedule, Role::Initiator, after_m3), tag))
        return refuse(Kind::Confirm);

    base::Bytes m4{version, static_cast<std::uint8_t>(MessageType::M4)};
    // The header goes in before the tag is appended, and the resulting hash serves the tag and the
    // session alike.
    transcript_.absorb(m4);
    const auto after_m4 = transcript_.hash();
    base::append(m4, confirm_tag(schedule, Role::Responder, after_m4));
    return Answered{std::move(m4), handshake::session(schedule, after_m4, Role::Responder, initiator_),
                    Sas::derive(transcript_after_m2_, initiator_nonce, nonce_)};
}

} // namespace phone
