#pragma once

#include "base/bytes.h"
#include "keldo_cli/failure.h"
#include "keldo_cli/payload/answer.h"
#include "keldo_cli/payload/request.h"

#include <functional>
#include <optional>
#include <string>

// Decides whether the phone's answer may be accepted, and says what it holds.
namespace keldo_cli::payload
{

// Whether a request may leave: it is what it is called, and there can be an answer that `check_response` accepts.
Result<void> check_request(const Request& request);

// Reads an answer if it is of a kind that fits the request and names the request's identifier. Whose it is, is left to
// the caller.
Result<Answer> match_response(const Request& request, UrMessage response);

// Succeeds only when the answer matches and carries as many signatures as were asked for, each over exactly what was
// asked. Signatures have to be by the signer that the request names, or that stands in what is signed; where there is
// none, the user has to know whose they are.
Result<Answer> check_response(const Request& request, UrMessage response);

// The same for an answer that comes as codes, which only the request itself can tie to it. Look at the request before
// it is shown: some leave an answer nothing to be recognised by.
Result<void> check_qr_request(const Request& request);
Result<Answer> check_qr_response(const Request& request, UrMessage response);

Result<Answer> parse_response(UrMessage response);

struct Description {
    std::string text;
    std::optional<base::Bytes> raw; // the answer as other programs take it, unless it is a detached signature
};

Description describe(Answer answer);

// Puts an answer together from lines with one part each, up to an empty text that ends them. Blank lines and those that
// begin with # are skipped, and no line is asked for behind the last one that is needed.
Outcome<Answer> receive_parts(const std::function<Outcome<std::string>()>& next_line);

} // namespace keldo_cli::payload
