#pragma once

#include "base/bytes.h"
#include "keldo_cli/error.h"
#include "keldo_cli/payload/request.h"
#include "keldo_hypercore/request.h"

#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

// Decides whether the phone's answer may be accepted, and says what it holds.
namespace keldo_cli::payload
{

// A whole transaction that came back with its signatures.
struct Psbt {
    base::Bytes bytes;
};
struct Pczt {
    base::Bytes bytes;
};

struct Signatures {
    std::vector<base::Bytes> signatures;
    std::optional<RequestId> request_id;
    std::optional<base::Bytes> public_key;
};

using HyperCore = keldo_hypercore::SignedResponse;
using Response = std::variant<Psbt, Pczt, Signatures, HyperCore>;

// Succeeds only when the answer is of a kind that fits the request, names the request's identifier and carries as many
// signatures as were asked for, each over exactly what was asked. Signatures have to be by the signer that the request
// names; if it names nobody, the user has to know whose they are.
Result<void> check_response(const UrMessage& request, const UrMessage& response);

// Whether there can be an answer that `check_response` accepts. Ask before a request leaves: a document that can't be
// read can't be compared with what comes back.
Result<void> check_request(const UrMessage& request);

// The same for an answer that comes as codes, which only the request itself can tie to it. Look at the request before
// it is shown: some leave an answer nothing to be recognised by.
Result<void> check_qr_request(const UrMessage& request);
Result<void> check_qr_response(const UrMessage& request, const UrMessage& response);

Result<Response> parse_response(const UrMessage& response);

struct Description {
    std::string text;
    std::optional<base::Bytes> raw; // the answer as other programs take it, unless it is a detached signature
};

Result<Description> describe(const UrMessage& response);

// Puts an answer together from a text with one part a line; empty lines and those that begin with # are skipped.
Result<UrMessage> receive_parts(std::string_view lines);

} // namespace keldo_cli::payload
