#pragma once

#include "base/bytes.h"
#include "keldo_cli/error.h"
#include "keldo_cli/payload/answer.h"
#include "keldo_wire/urtypes/cosmos.h"
#include "keldo_wire/urtypes/ethereum.h"
#include "keldo_wire/urtypes/fields.h"
#include "keldo_wire/urtypes/near.h"
#include "keldo_wire/urtypes/solana.h"
#include "keldo_wire/urtypes/sui.h"
#include "keldo_wire/urtypes/tron.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace keldo_cli::payload
{

// What one signature covers, and the keys or addresses that may have made it. Without any, every account may. What
// can't be an address isn't among them, because phones may pass over it.
struct Message {
    base::Bytes bytes;
    std::vector<base::Bytes> signers = {};
};

// What a request asks for, as all its answers are checked against it.
struct Asked {
    std::optional<keldo_wire::urtypes::RequestId> request_id = {};
    std::vector<Message> messages = {};            // one signature over each
    std::vector<std::uint8_t> recovery_bases = {}; // Ethereum signatures end with one of these plus the recovery id
    std::function<Result<void>(Response&, Arrival)> check_document = {}; // in place of all these, for a whole document

    std::string refusal = {}; // why it may not be sent: it isn't what it is called, or no answer could be checked
    std::string unbound = {}; // why an answer that comes as codes couldn't be tied to this request

    std::optional<std::uint64_t> chain_id = {}; // the chain that Ethereum's typed data name
};

Asked asked(keldo_wire::urtypes::EthSignRequest&& request);
Asked asked(keldo_wire::urtypes::SolSignRequest&& request);
Asked asked(keldo_wire::urtypes::CosmosSignRequest&& request);
Asked asked(keldo_wire::urtypes::SuiSignRequest&& request);
Asked asked(keldo_wire::urtypes::TronSignRequest&& request);
Asked asked(keldo_wire::urtypes::NearSignRequest&& request);
Asked asked(keldo_wire::urtypes::NearNep413Request&& request);

} // namespace keldo_cli::payload
