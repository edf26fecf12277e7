/*
 * Keeps the exchange's word on accounts as JSON files in two folders, one for the latest
 * observations and one for imported accounts. A new observation is fetched first, then compared
 * with the stored record to settle its generation, and then replaces that record. Reading checks
 * the parsed content again, so a file that parses but contradicts itself is refused.
 */
#include "keldo_cli/hypercore/store/observations.h"

#include "base/json_record.h"
#include "keldo_cli/hypercore/store/documents.h"

#include <limits>

#include <fmt/format.h>

namespace keldo_cli::hypercore::store
{
namespace
{

constexpr std::size_t max_observation = 16'384;
constexpr std::size_t max_accounts = 1000;

// The first two characters of the address are dropped, so it must have at least two, or substr
// throws. The network is part of the name because one address may be observed on several.
std::string file_name(Network network, std::string_view address)
{
    return fmt::format("{}-{}.json", json_names(network)[static_cast<std::size_t>(network)], address.substr(2));
}

} // namespace

Outcome<void> Observations::create() const
{
    TRY(latest_.create());
    return imported_.create();
}

void Observations::sweep() const
{
    latest_.sweep();
    imported_.sweep();
}

Outcome<ObservationRecord> Observations::observe(Network network, const std::string& address,
                                                 NetworkClient& client) const
{
    ObservationRecord record;
    record.address = address;
    record.generation = 1;
    // Asked before the folder is touched, so a failed request leaves the last record as it was.
    record.observation = TRY(network::discover(client, network, address));
    const auto name = file_name(network, address);
    // Without an earlier record the generation stays 1. A stored record that latest refuses ends
    // the call, since starting again at 1 would hide changes already counted.
    if (TRY(latest_.has(name))) {
        const auto last = TRY(latest(network, address));
        const bool changed = !network::same_membership(last.observation.config, record.observation.config);
        // One more would wrap to 0, which latest refuses.
        if (changed && last.generation == std::numeric_limits<std::uint64_t>::max())
            return refuse("membership observation generation exhausted");
        // After generation 4, the same membership is written as 4 again with its new observation,
        // and a different one as 5.
        record.generation = last.generation + (changed ? 1 : 0);
    }
    TRY(write(latest_, name, record, files::Existing::Replace));
    return record;
}

Outcome<ObservationRecord> Observations::latest(Network network, const std::string& address) const
{
    auto record = TRY(read<ObservationRecord>(latest_, file_name(network, address), max_observation));
    const auto& [seen_on, config, source, observed_at] = record.observation;
    // The record has to match the question that the file name stands for; observe starts at 1, so
    // it never writes generation 0.
    if (record.version != 1 || record.address != address || record.generation == 0 || seen_on != network ||
        source != network::info_url(network))
        return refuse("invalid membership observation record");
    // An observation without a config is valid too and skips both checks.
    if (config)
        TRY(config->validate());
    if (config && config->address != address)
        return refuse("observed account mismatch");
    return record;
}

Outcome<void> Observations::import(const Observation& observation) const
{
    // The observation must have a config, because its address names the file. Importing the same
    // account again replaces the earlier file.
    return write(imported_, file_name(observation.network, observation.config->address), observation,
                 files::Existing::Replace);
}

Outcome<std::vector<Observation>> Observations::imported() const
{
    const auto names = TRY(visible_names(imported_));
    // Exactly 1000 files still pass. One bad file below fails the whole list instead of being left
    // out.
    if (names.size() > max_accounts)
        return refuse("too many HyperCore accounts");
    std::vector<Observation> accounts;
    for (const auto& name : names) {
        auto account = TRY(read<Observation>(imported_, name, max_observation));
        if (!account.config)
            return refuse("invalid saved account");
        TRY(account.config->validate());
        if (account.source != network::info_url(account.network))
            return refuse("invalid account observation source");
        accounts.push_back(std::move(account));
    }
    return accounts;
}

} // namespace keldo_cli::hypercore::store
