#pragma once

#include "base/bytes.h"
#include "keldo_wire/cbor.h"
#include "keldo_wire/envelope.h"
#include "keldo_wire/error.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace keldo_wire::urtypes
{

// A partially created Zcash transaction, on its way to the phone or back. It is not parsed here.
struct ZcashPczt {
    // Seven bytes go to the record around it, so that the record still fits an envelope.
    static constexpr std::size_t max_size = envelope::max_body - 7;

    base::Bytes pczt;

    static Result<ZcashPczt> from_cbor(base::ByteView body);
    base::Bytes to_cbor() const;
};

// One account of the phone's Zcash wallet, with its unified full viewing key as the phone writes it.
struct ZcashUfvk {
    std::string ufvk;
    std::uint32_t account_index = 0;
    std::optional<std::string> name;

    static Result<ZcashUfvk> from_value(cbor::Value&& value);
};

struct ZcashAccounts {
    base::Bytes seed_fingerprint;
    std::vector<ZcashUfvk> accounts;

    static Result<ZcashAccounts> from_cbor(base::ByteView body);
};

} // namespace keldo_wire::urtypes
