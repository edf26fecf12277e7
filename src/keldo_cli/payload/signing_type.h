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

// How to tell who made a signature that comes without the signed content.
struct SignerRule {
    std::string_view chain; // as messages name it
    keldo_keys::Scheme scheme = {};
    keldo_keys::Scheme other_scheme = scheme; // for keys that don't have 32 bytes
    bool recovers = false;                    // the signature yields its key; the schemes don't matter

    // Whether an address is that of a key. Null for chains on which requests name the signer's key itself.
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
    std::optional<AnswerType> post_quantum = {}; // the answer of accounts with post-quantum keys
    bool by_qr = false; // whether the answer may come as codes, without the session that brought the request
    keldo_wire::Result<Asked> (*read)(base::ByteView body);

    // Absent where the answer is a whole document. Also absent where it isn't known what exactly the phone signs: then
    // only the request's identifier ties the answer to the request.
    std::optional<SignerRule> signer = {};
    std::string_view other_answer = {}; // the refusal of an answer of another type
};

// The row of a request, if it is one that asks for signatures.
const SigningType* signing_type(UrType request);

// The names of all these requests.
std::vector<std::string_view> request_types();

// Reads the record of any answer that some row accepts.
const AnswerType* answer_type(UrType answer);

} // namespace keldo_cli::payload
