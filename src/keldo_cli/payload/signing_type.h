#pragma once

#include "base/bytes.h"
#include "keldo_cli/error.h"
#include "keldo_cli/payload/answer.h"
#include "keldo_cli/payload/asked.h"
#include "keldo_keys/signature.h"
#include "keldo_wire/qr.h"

#include <optional>
#include <string_view>

// What there is to know about each kind of signing request. Whoever carries requests and answers asks this table, so
// that an answer has to pass the same checks on every road.
namespace keldo_cli::payload
{

using keldo_wire::qr::UrType;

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

    // Absent where the answer is a whole document, and where nobody says what exactly the phone signs: the request's
    // identifier alone tells such an answer.
    std::optional<SignerRule> signer = {};
    std::string_view other_answer = {}; // in these words any other answer is refused
};

// The row of a request, if it is one that asks for signatures.
const SigningType* signing_type(UrType request);

// The names of all these requests.
std::vector<std::string_view> request_types();

// Reads the record of any answer that some row accepts.
const AnswerType* answer_type(UrType answer);

} // namespace keldo_cli::payload
