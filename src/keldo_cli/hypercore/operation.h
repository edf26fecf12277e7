/*
 * Declares a struct of plain values for each operation, and AnyOperation, which holds one of them.
 * read_operation builds it from JSON, and the struct's type then decides which handler runs. The
 * static record of each struct ties its members to JSON keys. The alternatives must stay in the
 * order of the names that the reader keeps, because the two are matched by index.
 */
#pragma once

#include "base/json.h"
#include "keldo_cli/failure.h"
#include "keldo_hypercore/request.h"

#include <optional>
#include <string>
#include <variant>

namespace keldo_cli::hypercore
{

// What the coordinator can be asked to do, as it stands in an operation file or comes from the browser.
struct Operation {
    using Network = keldo_hypercore::Network;
    using Role = keldo_hypercore::Role;

    struct Discover {
        Network network{};
        std::string address;
        static const base::json::Record record;
    };
    struct ImportAccount {
        Network network{};
        keldo_hypercore::AccountConfig config;
        static const base::json::Record record;
    };
    struct Accounts {
        static const base::json::Record record;
    };
    struct Create {
        // JSON within a string: reading the operation leaves it as text, and Request::from_json
        // parses it when the operation runs.
        std::string request_json;
        std::string title;
        static const base::json::Record record;
    };
    struct List {
        static const base::json::Record record;
    };
    struct Show {
        std::string id;
        static const base::json::Record record;
    };
    struct Prepare {
        std::string id;
        std::string signer;
        std::string path;
        Role role{};
        static const base::json::Record record;
    };
    struct ImportResponse {
        std::string id;
        std::string response_json;
        static const base::json::Record record;
    };
    struct ScanResponse {
        std::string id;
        std::string request_id;
        // One code of the answer. While more are needed, the result is "incomplete" and another
        // operation brings the next.
        std::string frame;
        static const base::json::Record record;
    };
    struct ReceiveResponse {
        std::string id;
        std::string request_id;
        static const base::json::Record record;
    };
    struct BleSign {
        std::string id;
        std::string request_id;
        std::string peer;
        // May be absent; the handler passes it to validate_device either way before it connects.
        std::optional<std::string> device;
        static const base::json::Record record;
    };
    struct Submit {
        std::string id;
        std::string expected_commitment;
        // Starts as false, so a Submit that is built without it doesn't confirm anything.
        bool confirm = false;
        static const base::json::Record record;
    };
    struct Reconcile {
        std::string id;
        static const base::json::Record record;
    };
};

using AnyOperation =
    std::variant<Operation::Discover, Operation::ImportAccount, Operation::Accounts, Operation::Create, Operation::List,
                 Operation::Show, Operation::Prepare, Operation::ImportResponse, Operation::ScanResponse,
                 Operation::ReceiveResponse, Operation::BleSign, Operation::Submit, Operation::Reconcile>;

// Either {"op": NAME, …} or the shorter [NAME, …] with the values alone.
Outcome<AnyOperation> read_operation(base::json::Value&& value);

} // namespace keldo_cli::hypercore
