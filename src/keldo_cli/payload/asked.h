#pragma once

#include "base/bytes.h"
#include "keldo_wire/urtypes/cosmos.h"
#include "keldo_wire/urtypes/ethereum.h"
#include "keldo_wire/urtypes/fields.h"
#include "keldo_wire/urtypes/near.h"
#include "keldo_wire/urtypes/solana.h"
#include "keldo_wire/urtypes/sui.h"
#include "keldo_wire/urtypes/tron.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace keldo_cli::payload
{

// What one signature is over, and who may make it. Nobody is named where any account may; what can't be an address
// names nobody either, because phones may pass over it.
struct Message {
    base::Bytes bytes;
    std::vector<base::Bytes> signers = {};
};

// What a request asks for.
struct Asked {
    std::optional<keldo_wire::urtypes::RequestId> request_id = {};
    std::vector<Message> messages = {}; // one signature over each; none where the answer is a whole document
    std::vector<std::uint8_t> recovery_bases = {0, 27}; // from one of these a signature's last number counts
    std::string unbound = {}; // why an answer that comes as codes couldn't be tied to this request
    bool unreadable = false;  // then none could, on any road
};

Asked asked(keldo_wire::urtypes::EthSignRequest&& request);
Asked asked(keldo_wire::urtypes::SolSignRequest&& request);
Asked asked(keldo_wire::urtypes::CosmosSignRequest&& request);
Asked asked(keldo_wire::urtypes::SuiSignRequest&& request);
Asked asked(keldo_wire::urtypes::TronSignRequest&& request);
Asked asked(keldo_wire::urtypes::NearSignRequest&& request);
Asked asked(keldo_wire::urtypes::NearNep413Request&& request);

} // namespace keldo_cli::payload
