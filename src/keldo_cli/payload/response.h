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

// Whether a request may be sent: it is what it is called, and there can be an answer that `check_response` accepts.
Result<void> check_request(const Request& request);

// Reads an answer if it is of a kind that fits the request and names the request's identifier. The caller has to check
// who signed.
Result<Answer> match_response(const Request& request, UrMessage response);

// Succeeds only when the answer matches and carries as many signatures as were asked for, each over exactly what was
// asked. The signer has to be the one that the request or the signed content names. If neither names one, the user has
// to check who signed.
Result<Answer> check_response(const Request& request, UrMessage response);

// The same for an answer that comes as codes. No session ties it to the request, so the answer itself has to show that
// it belongs to it. Call `check_qr_request` before the request is shown: with some requests, no answer could show that.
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
