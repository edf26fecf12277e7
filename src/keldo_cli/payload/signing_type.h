#pragma once

#include "base/bytes.h"
#include "keldo_cli/error.h"
#include "keldo_cli/payload/response.h"
#include "keldo_keys/signature.h"
#include "keldo_wire/qr.h"
#include "keldo_wire/urtypes/fields.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// What there is to know about each kind of signing request. Whoever carries requests and answers asks this table, so
// that an answer has to pass the same checks on every road.
namespace keldo_cli::payload
{

// What one signature is over, and who may make it. Nobody is named where any account may.
struct Message {
    base::Bytes bytes;
    std::vector<base::Bytes> signers = {};
};

// What a request asks for.
struct Asked {
    std::optional<keldo_wire::urtypes::RequestId> request_id = {};
    std::vector<Message> messages = {}; // one signature over each; none where the answer is a whole document
    std::optional<std::uint8_t> recovery_base = {}; // from where a signature's last number counts: without it, 0 or 27
    std::string unbound = {}; // why an answer that comes as codes couldn't be tied to this request
    bool unreadable = false;  // then none could, on any road
};

// How a signature that comes apart from what it signs tells whose it is.
struct SignerRule {
    std::string_view chain; // as messages name it
    keldo_keys::Scheme scheme = {};
    keldo_keys::Scheme other_scheme = scheme; // of keys that have another length
    bool recovers = false;                    // the signature yields its key; the schemes don't matter

    // Whether a key is the one behind an address. Without it, requests name their signer by the key itself.
    bool (*has_address)(base::ByteView key, base::ByteView address) = nullptr;
};

// A record that may answer a request.
struct AnswerType {
    UrType type;
    keldo_wire::Result<Response> (*read)(base::ByteView body);
};

struct SigningType {
    UrType request;
    AnswerType answer;
    std::optional<AnswerType> post_quantum = {}; // what accounts with such keys answer
    bool by_qr = false; // whether the answer may come as codes, without the session that brought the request
    keldo_wire::Result<Asked> (*read)(base::ByteView body);
    SignerRule signer = {};

    // For answers that are whole documents: whether one is what was asked for.
    Result<void> (*compare)(base::ByteView request, const Response& answer) = nullptr;
    std::string_view other_answer = {}; // in these words any other answer is refused
};

// The row of a request, if it is one that asks for signatures.
const SigningType* signing_type(UrType request);

// Reads the record of any answer that some row accepts.
const AnswerType* answer_type(UrType answer);

} // namespace keldo_cli::payload
