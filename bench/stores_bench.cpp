// Measures: keldo_cli
// Both stores keep in step with what they hold: a listing of 20,000 proposals takes ten times as long as one of 2,000,
// and a page of a catalog with 4,096 accounts eight times as long as one of 512.
#include "keldo_cli/account_sync.h"
#include "keldo_cli/identifier.h"
#include "keldo_cli/proposals/store.h"
#include "keldo_wire/urtypes/psbt.h"
#include "tests/keldo_cli/accounts.h"
#include "tests/keldo_cli/temporary_folder.h"

#include <benchmark/benchmark.h>
#include <nlohmann/json.hpp>

using namespace keldo_cli;

namespace
{

// An inbox whose proposals are copies of one, because creating each of them properly would take too long.
struct Inbox {
    explicit Inbox(std::int64_t count)
    {
        // The magic of a PSBT and 400 characters of filler, 405 bytes in all.
        const auto request = keldo_wire::urtypes::psbt_to_cbor(base::bytes_of("psbt\xff" + std::string(400, 'x')));
        const auto checked = payload::validate_request({keldo_wire::qr::UrType::CryptoPsbt, request}).value();
        // Goes through the store, so the template is one the store wrote itself. It also has to
        // leave the proposals folder behind, because the loop below creates only the folders
        // inside it.
        const auto first = store.create(checked, "Pay Bob", "for lunch").value();
        // Starts at 1 because the first proposal is already stored: a count of 2,000 adds 1,999
        // copies.
        for (std::int64_t i = 1; i < count; ++i) {
            auto proposal = first;
            // The new id goes into the JSON and also names the folder, so the two agree.
            proposal.id = identifier::random_id().value();
            const auto path = root / proposal.id;
            std::filesystem::create_directory(path);
            std::filesystem::permissions(path, std::filesystem::perms::owner_all);
            test::fill(path / "proposal.json", proposal.to_json());
            test::fill(path / "request.cbor", base::text_of(request));
            test::fill(path / "lock", "");
        }
    }

    // The order of these members matters: each is built from one above it, and the folder is
    // destroyed last.
    test::TemporaryFolder folder;
    Home home{folder.path()};
    proposals::Store store{home};
    files::Path root = folder / "proposals";
};

// Omitted proposals count too, so the sum holds even if the listing leaves some out. Throwing
// keeps an incomplete listing from being timed as a fast one.
void expect_all(const Inbox& inbox, std::int64_t count)
{
    const auto listing = inbox.store.list_report().value();
    if (listing.proposals.size() + listing.omitted != static_cast<std::size_t>(count))
        throw std::runtime_error("proposals are missing");
}

void list_known_proposals(benchmark::State& state)
{
    const Inbox inbox(state.range(0));
    // The first listing isn't timed, so the loop measures listings of proposals that the store has
    // seen before.
    expect_all(inbox, state.range(0));
    for (auto _ : state)
        expect_all(inbox, state.range(0));
}
BENCHMARK(list_known_proposals)->Arg(2000)->Arg(20'000)->Unit(benchmark::kMillisecond);

void list_new_proposals(benchmark::State& state)
{
    const Inbox inbox(state.range(0));
    for (auto _ : state) {
        // Without its cache the store can't reuse the previous listing. The removal is part of the
        // measured time, and a missing file is no error.
        std::filesystem::remove(inbox.root / ".list-cache.json");
        expect_all(inbox, state.range(0));
    }
}
BENCHMARK(list_new_proposals)->Arg(2000)->Arg(20'000)->Unit(benchmark::kMillisecond);

struct Accounts {
    // Fills the catalog in batches of at most 128 accounts: 512 accounts take 4 merges and 4,096
    // take 32. The inner loop advances the number, so the outer one has no step of its own.
    explicit Accounts(std::int64_t count)
    {
        for (std::uint32_t number = 0; number < count;) {
            keldo_wire::account_sync::AddressSync sync;
            while (sync.entries.size() < 128 && number < count)
                sync.entries.push_back(test::account(number++));
            if (!store.merge_shared(sync, account_sync::Qr()))
                throw std::runtime_error("the catalog refuses an account");
        }
    }

    test::TemporaryFolder folder;
    account_sync::AccountStore store{Home(folder.path())};
};

void list_accounts(benchmark::State& state)
{
    const Accounts accounts(state.range(0));
    // One page of 25 from the start, whatever the catalog holds. The callback returns an empty
    // value, so the time goes to the store and not to describing accounts.
    for (auto _ : state)
        benchmark::DoNotOptimize(accounts.store.list(0, 25, [](const auto&) { return base::json::Value(); }).value());
}
BENCHMARK(list_accounts)->Arg(512)->Arg(4096)->Unit(benchmark::kMillisecond);

void merge_an_account(benchmark::State& state)
{
    const Accounts accounts(state.range(0));
    int change = 0;
    for (auto _ : state) {
        // Account 0 gets a text that counts up, "1", "2" and so on, so no merge repeats the one
        // before it.
        const auto changed = test::account(0, std::to_string(++change));
        if (!accounts.store.merge_shared(keldo_wire::account_sync::AddressSync{{changed}}, account_sync::Qr()))
            throw std::runtime_error("the catalog refuses a change");
    }
}
BENCHMARK(merge_an_account)->Arg(512)->Arg(4096)->Unit(benchmark::kMillisecond);

} // namespace
