/*
 * Declares the records of the transactions that validators issue, as plain data with hardly any
 * behaviour. Each record lists its fields in a members tuple, from which the packed reader and
 * writer take them, so the order in the tuple is the order of the bytes. Digest and Genesis have
 * their own read and write instead, because their bytes follow rules that a tuple can't express.
 * Where a variant is used, the position of an alternative is part of the format as well.
 */
#pragma once

#include "quorvant_sui/types.h"

#include <cstdint>
#include <optional>
#include <string>
#include <tuple>
#include <utility>
#include <variant>
#include <vector>

// What validators write into the chain by themselves. No user signs these, but a reader must tell what they are.
namespace quorvant_sui
{

// The hash of an object or a transaction; its length stands in front.
struct Digest {
    base::ByteArray<32> bytes{};

    // Refuses every length but 32, so a Digest that was read can be written back to the same
    // bytes.
    static base::packed::Result<Digest> read(base::packed::Reader& reader);
    void write(base::packed::Writer& writer) const
    {
        // The length 32 fits in one ULEB128 byte, so a digest takes 33 bytes.
        writer.count(base::packed::Count::Uleb128, bytes.size()).raw(bytes);
    }
    bool operator==(const Digest&) const = default;
};

struct ObjectReference {
    ObjectID id{};
    std::uint64_t version = 0;
    Digest digest;
    static constexpr auto members =
        std::tuple(&ObjectReference::id, &ObjectReference::version, &ObjectReference::digest);
};

struct SystemPackage {
    std::uint64_t version = 0;
    // Each module stays an opaque byte string; its bytecode isn't parsed here.
    std::vector<base::Bytes> modules;
    std::vector<ObjectID> dependencies;
    static constexpr auto members =
        std::tuple(&SystemPackage::version, &SystemPackage::modules, &SystemPackage::dependencies);
};
// The seven numbers share one type, so swapping two in the tuple would still compile and still
// read, only with the values under the wrong names.
struct ChangeEpoch {
    std::uint64_t epoch = 0, protocol_version = 0, storage_charge = 0, computation_charge = 0, storage_rebate = 0,
                  non_refundable_storage_fee = 0, start_timestamp = 0;
    std::vector<SystemPackage> packages;
    static constexpr auto members =
        std::tuple(&ChangeEpoch::epoch, &ChangeEpoch::protocol_version, &ChangeEpoch::storage_charge,
                   &ChangeEpoch::computation_charge, &ChangeEpoch::storage_rebate,
                   &ChangeEpoch::non_refundable_storage_fee, &ChangeEpoch::start_timestamp, &ChangeEpoch::packages);
};

// The objects that a chain began with. They take megabytes and never come in a request, so only an empty list is read.
struct Genesis {
    // Fails on any count but zero, without going through the objects.
    static base::packed::Result<Genesis> read(base::packed::Reader& reader);
    // There is nothing to remember: an empty list is just its count, the single byte 0.
    void write(base::packed::Writer& writer) const { writer.count(base::packed::Count::Uleb128, 0); }
};

struct ConsensusCommitPrologue {
    std::uint64_t epoch = 0, round = 0, timestamp = 0;
    static constexpr auto members = std::tuple(&ConsensusCommitPrologue::epoch, &ConsensusCommitPrologue::round,
                                               &ConsensusCommitPrologue::timestamp);
};
struct ConsensusCommitPrologueV2 {
    // Nested rather than repeated. BCS puts nothing around a record, so the bytes are simply
    // epoch, round, timestamp and digest.
    ConsensusCommitPrologue commit;
    Digest digest;
    static constexpr auto members = std::tuple(&ConsensusCommitPrologueV2::commit, &ConsensusCommitPrologueV2::digest);
};

// The cancelled transactions, each with the versions of its shared objects.
using ObjectVersion = std::pair<ObjectID, std::uint64_t>;
// Object is whatever names the shared object. With ObjectVersion an entry carries two numbers: the
// inner one belongs to the name, the outer one is the version given to it.
template<class Object>
using CancelledTransactions = std::vector<std::pair<Digest, std::vector<std::pair<Object, std::uint64_t>>>>;
// Can't embed the first form as V2 does, because sub_dag_index stands between the round and the
// timestamp.
struct ConsensusCommitPrologueV3 {
    std::uint64_t epoch = 0, round = 0;
    // Takes one byte when absent; when present, a byte 1 and then the number.
    std::optional<std::uint64_t> sub_dag_index;
    std::uint64_t timestamp = 0;
    Digest digest;
    // The index written in front tells the two shapes apart: 0 for plain ids, 1 for ids with a
    // version.
    std::variant<CancelledTransactions<ObjectID>, CancelledTransactions<ObjectVersion>> assignments;
    static constexpr auto members =
        std::tuple(&ConsensusCommitPrologueV3::epoch, &ConsensusCommitPrologueV3::round,
                   &ConsensusCommitPrologueV3::sub_dag_index, &ConsensusCommitPrologueV3::timestamp,
                   &ConsensusCommitPrologueV3::digest, &ConsensusCommitPrologueV3::assignments);
};
// The bytes of V3 with one more digest behind them.
struct ConsensusCommitPrologueV4 {
    ConsensusCommitPrologueV3 commit;
    Digest additional_state;
    static constexpr auto members =
        std::tuple(&ConsensusCommitPrologueV4::commit, &ConsensusCommitPrologueV4::additional_state);
};

// Keys of the services whose logins sign for accounts.
struct ActiveJwk {
    // Issuer and key id tell which key this is.
    std::string issuer, key_id;
    // The key itself, with exponent and modulus left as the texts they arrive in, not decoded to
    // numbers. The exponent comes before the modulus.
    std::string type, exponent, modulus, algorithm;
    std::uint64_t epoch = 0;
    static constexpr auto members =
        std::tuple(&ActiveJwk::issuer, &ActiveJwk::key_id, &ActiveJwk::type, &ActiveJwk::exponent, &ActiveJwk::modulus,
                   &ActiveJwk::algorithm, &ActiveJwk::epoch);
};
struct AuthenticatorStateUpdate {
    std::uint64_t epoch = 0, round = 0;
    // Each key has an epoch of its own beside that of the update.
    std::vector<ActiveJwk> new_keys;
    std::uint64_t object_version = 0;
    static constexpr auto members =
        std::tuple(&AuthenticatorStateUpdate::epoch, &AuthenticatorStateUpdate::round,
                   &AuthenticatorStateUpdate::new_keys, &AuthenticatorStateUpdate::object_version);
};

struct RandomnessStateUpdate {
    std::uint64_t epoch = 0, round = 0;
    // A byte string behind its length; no fixed size is required here.
    base::Bytes random;
    std::uint64_t object_version = 0;
    static constexpr auto members = std::tuple(&RandomnessStateUpdate::epoch, &RandomnessStateUpdate::round,
                                               &RandomnessStateUpdate::random, &RandomnessStateUpdate::object_version);
};

// How long validators saw entry points run.
struct ExecutionTimeObservations {
    // The type arguments are part of the key, so one function called with two different types has
    // two separate entries.
    struct EntryPoint {
        ObjectID package{};
        std::string module, function;
        std::vector<TypeTag> type_arguments;
        static constexpr auto members =
            std::tuple(&EntryPoint::package, &EntryPoint::module, &EntryPoint::function, &EntryPoint::type_arguments);
    };
    // The time is split in two: 1.5 seconds are seconds = 1 and nanoseconds = 500,000,000.
    struct Observation {
        base::Bytes validator;
        std::uint64_t seconds = 0;
        std::uint32_t nanoseconds = 0;
        static constexpr auto members =
            std::tuple(&Observation::validator, &Observation::seconds, &Observation::nanoseconds);
    };
    // A Move call, or one of the six other commands.
    using Key = std::variant<EntryPoint, Unit, Unit, Unit, Unit, Unit, Unit>;

    // A variant of one alternative still writes its index, a byte 0 before the list, so replacing
    // it by the bare vector would shift everything behind it. In a Key the six units share one
    // type, and only index() tells them apart.
    std::variant<std::vector<std::pair<Key, std::vector<Observation>>>> observations;
    static constexpr auto members = std::tuple(&ExecutionTimeObservations::observations);
};

// What is due once when an epoch ends.
struct EndOfEpochTransaction {
    // The empty kinds derive from Unit instead of being Unit, which gives each its own type:
    // std::get_if and std::holds_alternative don't compile for a type that a variant holds twice.
    struct AuthenticatorStateCreate : Unit {
    };
    struct AuthenticatorStateExpire {
        std::uint64_t min_epoch = 0, object_version = 0;
        static constexpr auto members =
            std::tuple(&AuthenticatorStateExpire::min_epoch, &AuthenticatorStateExpire::object_version);
    };
    struct RandomnessStateCreate : Unit {
    };
    struct DenyListStateCreate : Unit {
    };
    struct BridgeStateCreate {
        Digest chain;
        static constexpr auto members = std::tuple(&BridgeStateCreate::chain);
    };
    struct BridgeCommitteeInit {
        std::uint64_t object_version = 0;
        static constexpr auto members = std::tuple(&BridgeCommitteeInit::object_version);
    };
    struct AccumulatorRootCreate : Unit {
    };
    struct CoinRegistryCreate : Unit {
    };
    struct DisplayRegistryCreate : Unit {
    };
    struct AddressAliasStateCreate : Unit {
    };
    struct WriteAccumulatorStorageCost {
        std::uint64_t cost = 0;
        static constexpr auto members = std::tuple(&WriteAccumulatorStorageCost::cost);
    };
    struct ForwardingAddressRegistryCreate : Unit {
    };
    using Entry = std::variant<ChangeEpoch, AuthenticatorStateCreate, AuthenticatorStateExpire, RandomnessStateCreate,
                               DenyListStateCreate, BridgeStateCreate, BridgeCommitteeInit, ExecutionTimeObservations,
                               AccumulatorRootCreate, CoinRegistryCreate, DisplayRegistryCreate,
                               AddressAliasStateCreate, WriteAccumulatorStorageCost, ForwardingAddressRegistryCreate>;

    // An entry starts with its place in Entry, from 0 for ChangeEpoch over 7 for
    // ExecutionTimeObservations to 13 for the last, so a new kind belongs at the end. No length
    // precedes an entry; an unknown kind therefore can't be skipped and fails the whole list.
    std::vector<Entry> entries;
    static constexpr auto members = std::tuple(&EndOfEpochTransaction::entries);
};

} // namespace quorvant_sui
