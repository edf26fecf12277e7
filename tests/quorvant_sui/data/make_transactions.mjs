// Writes transactions.json: transactions as Sui's own SDK encodes them, in hex, with what else the tests compare.
// Run it in a folder outside of this tree where `npm install @mysten/sui@2` has been done:
//     node make_transactions.mjs > transactions.json
import { bcs } from '@mysten/sui/bcs';
import { Inputs, Transaction, TransactionDataBuilder } from '@mysten/sui/transactions';
import { toBase58, toHex } from '@mysten/sui/utils';

const fill = (digits) => '0x' + digits.repeat(64 / digits.length);
const ALICE = fill('aa'); // the sender
const BOB = fill('bb'); // the gas owner, where it is another one
const EVE = fill('ee');
const VALIDATOR = fill('7a');
const DIGEST = toBase58(new Uint8Array(32).fill(0xdd));
const SUI = '0x2::sui::SUI';
const USDC = '0xdba34672e30cb065b1f93e3ab55318768fd6fef66c15942c9f7cb846e2f900e7::usdc::USDC';
const COIN = '0xbad::mist::MIST';

const owned = (digits) => Inputs.ObjectRef({ objectId: fill(digits), version: 3, digest: DIGEST });
const shared = (digits, mutable = true) =>
    Inputs.SharedObjectRef({ objectId: fill(digits), initialSharedVersion: 3, mutable });

const encoded = {};

async function add(name, build, { gasOwner = ALICE, expiration } = {}) {
    const tx = new Transaction();
    tx.setSender(ALICE);
    tx.setGasOwner(gasOwner);
    tx.setGasPrice(1000);
    tx.setGasBudget(5000000);
    tx.setGasPayment([{ objectId: fill('99'), version: 7, digest: DIGEST }]);
    if (expiration)
        tx.setExpiration(expiration);
    await build(tx);
    encoded[name] = toHex(await tx.build());
}

// Coins.
await add('send', (tx) => {
    const [coin] = tx.splitCoins(tx.gas, [2500000000]);
    tx.transferObjects([coin], EVE);
}, { expiration: { Epoch: 5 } });
await add('send_two', (tx) => {
    const [small, large] = tx.splitCoins(tx.gas, [1, 1999999999]);
    tx.transferObjects([large], EVE);
    tx.transferObjects([small], BOB);
});
await add('send_all', (tx) => tx.transferObjects([tx.gas], EVE));
await add('send_objects', (tx) => {
    const [coin] = tx.splitCoins(tx.object(owned('cc')), [2500000]);
    tx.transferObjects([coin, tx.object(owned('cd'))], EVE);
});
await add('send_merged', (tx) => {
    const [coin] = tx.splitCoins(tx.gas, [1]);
    tx.mergeCoins(coin, [tx.object(owned('cc'))]);
    tx.transferObjects([coin], EVE);
});
await add('send_split_again', (tx) => {
    const [coin] = tx.splitCoins(tx.gas, [5000]);
    const [part] = tx.splitCoins(coin, [2000]);
    tx.transferObjects([coin, part], EVE);
});
await add('send_amount_of_call', (tx) => {
    const [amount] = tx.moveCall({ target: '0x2::coin::value', typeArguments: [SUI], arguments: [tx.object(owned('cc'))] });
    tx.transferObjects([tx.splitCoins(tx.gas, [amount])], EVE);
});
await add('send_changed_amount', (tx) => {
    const amount = tx.pure.u64(5);
    tx.moveCall({ target: '0xbad::numbers::raise', arguments: [amount] });
    tx.transferObjects([tx.splitCoins(tx.gas, [amount])], EVE);
});
await add('send_to_changed_address', (tx) => {
    const recipient = tx.pure.address(ALICE);
    tx.moveCall({ target: '0xbad::addresses::swap', arguments: [recipient] });
    tx.transferObjects([tx.splitCoins(tx.gas, [5])], recipient);
});
await add('send_from_balance', (tx) => {
    const coin = tx.moveCall({ target: '0x2::coin::redeem_funds', typeArguments: [USDC],
                               arguments: [tx.withdrawal({ amount: 2500000, type: USDC })] });
    tx.transferObjects([coin], EVE);
});
await add('publish', (tx) => {
    const cap = tx.publish({ modules: [[1, 2, 3]], dependencies: ['0x1', '0x2'] });
    tx.transferObjects([cap], ALICE);
});
await add('sponsored_send', (tx) => {
    tx.transferObjects([tx.splitCoins(tx.gas, [5000000000])], ALICE);
}, { gasOwner: BOB });
await add('sponsored_merge', (tx) => {
    const coin = tx.object(owned('cc'));
    const [part] = tx.splitCoins(tx.gas, [5]);
    tx.mergeCoins(coin, [part]);
    tx.transferObjects([coin], EVE);
}, { gasOwner: BOB });
await add('sponsored_gift', (tx) => tx.mergeCoins(tx.object(owned('cc')), [tx.splitCoins(tx.gas, [5000000000])]), { gasOwner: BOB });
await add('sponsored_rest', (tx) => tx.mergeCoins(tx.gas, [tx.splitCoins(tx.gas, [5])]), { gasOwner: BOB });
await add('merge_into_gas', (tx) => tx.mergeCoins(tx.gas, [tx.object(owned('cc'))]));
await add('merge_into_foreign_gas', (tx) => tx.mergeCoins(tx.gas, [tx.object(owned('cc'))]), { gasOwner: BOB });
await add('merge_into_shared', (tx) => {
    const [coin] = tx.splitCoins(tx.gas, [5000000000]);
    tx.mergeCoins(tx.object(shared('cc')), [coin]);
});

// Stakes.
const stake = (tx, coin, validator) =>
    tx.moveCall({ target: '0x3::sui_system::request_add_stake',
                  arguments: [tx.object(Inputs.SharedObjectRef({ objectId: '0x5', initialSharedVersion: 1, mutable: true })), coin, validator] });
await add('stake', (tx) => stake(tx, tx.splitCoins(tx.gas, [1000000000]), tx.pure.address(VALIDATOR)));
await add('stake_twice', (tx) => {
    const validator = tx.pure.address(VALIDATOR);
    const [small, large] = tx.splitCoins(tx.gas, [1000000000, 2000000000]);
    stake(tx, small, validator);
    stake(tx, large, validator);
});
await add('stake_of_a_sponsor', (tx) => stake(tx, tx.splitCoins(tx.gas, [1000000000]), tx.pure.address(VALIDATOR)), { gasOwner: BOB });
await add('stake_with_hidden_validator', (tx) => {
    const option = tx.moveCall({ target: '0x1::option::some', typeArguments: ['address'], arguments: [tx.pure.address(VALIDATOR)] });
    const validator = tx.moveCall({ target: '0x1::option::destroy_some', typeArguments: ['address'], arguments: [option] });
    stake(tx, tx.splitCoins(tx.gas, [1000000000]), validator);
});
await add('unstake', (tx) => tx.moveCall({ target: '0x3::sui_system::request_withdraw_stake',
    arguments: [tx.object(Inputs.SharedObjectRef({ objectId: '0x5', initialSharedVersion: 1, mutable: true })), tx.object(owned('cc'))] }));

// Lending. Each call of a protocol stands once, with arguments in the order of its published interface.
const call = (tx, target, typeArguments, args) => tx.moveCall({ target, typeArguments, arguments: args });
const u64 = (tx, ...numbers) => numbers.map((number) => tx.pure.u64(number));
const MAXIMUM = 2n ** 64n - 1n;
const SUILEND = '0x3d4353f3bd3565329655e6b77bc2abfd31e558b86662ebd078ae453d416bc10f::lending_market::';
const OLD_SUILEND = '0xe37cc7bb50fd9b6dbd3873df66fa2c554e973697f50ef97707311dc78bd08444::lending_market::';
const POOL = '0xf95b06141ed4a174f239417323bde3f209b972f5930d8521ea38a52aff3a6ddf::suilend::MAIN_POOL';

await add('suilend_lend', (tx) => {
    const market = tx.object(shared('11'));
    const clock = tx.object.clock();
    const types = [POOL, SUI];
    const cap = call(tx, SUILEND + 'create_obligation', [POOL], [market]);
    const coin = tx.splitCoins(tx.gas, [1000000000000]);
    const tokens = call(tx, SUILEND + 'deposit_liquidity_and_mint_ctokens', types, [market, ...u64(tx, 0), clock, coin]);
    call(tx, SUILEND + 'deposit_ctokens_into_obligation', types, [market, ...u64(tx, 0), cap, clock, tokens]);
    tx.transferObjects([cap], ALICE);
});
await add('suilend_borrow', (tx) => {
    const market = tx.object(shared('11'));
    const cap = tx.object(owned('22'));
    const clock = tx.object.clock();
    const borrow = (type, amount) =>
        call(tx, SUILEND + 'borrow_request', [POOL, type], [market, ...u64(tx, 7), cap, clock, ...u64(tx, amount)]);
    const request = borrow(SUI, 1000000000);
    borrow(USDC, 1000000);
    borrow(SUI, MAXIMUM);
    borrow(COIN, 5);
    tx.transferObjects([call(tx, OLD_SUILEND + 'fulfill_liquidity_request', [POOL, SUI], [market, ...u64(tx, 7), request])], ALICE);
});
await add('suilend_repay', (tx) => {
    const market = tx.object(shared('11'));
    const [small, large] = tx.splitCoins(tx.object(owned('cc')), [1, 1000000]);
    const repay = (coin) => call(tx, SUILEND + 'repay', [POOL, USDC],
        [market, ...u64(tx, 3), tx.pure.address(fill('33')), tx.object.clock(), coin]);
    repay(large);
    repay(large); // what is left of it isn't known
    repay(tx.object(owned('cd')));
    tx.transferObjects([small, large], ALICE);
});
await add('suilend_rest', (tx) => {
    const market = tx.object(shared('11'));
    const cap = tx.object(owned('22'));
    const clock = tx.object.clock();
    const types = [POOL, SUI];
    const deposit = tx.pure.bool(true);
    call(tx, SUILEND + 'claim_rewards', types, [market, cap, clock, ...u64(tx, 1, 2), deposit]);
    call(tx, SUILEND + 'claim_rewards_and_deposit', types,
         [market, tx.pure.address(fill('33')), clock, ...u64(tx, 1, 2), tx.pure.bool(false), ...u64(tx, 4)]);
    const tokens = call(tx, SUILEND + 'withdraw_ctokens', types, [market, ...u64(tx, 0), cap, clock, ...u64(tx, MAXIMUM)]);
    call(tx, SUILEND + 'withdraw_ctokens', types, [market, ...u64(tx, 0), cap, clock, ...u64(tx, 5000)]);
    const none = call(tx, '0x1::option::none', ['u64'], []);
    call(tx, SUILEND + 'redeem_ctokens_and_withdraw_liquidity_request', types, [market, ...u64(tx, 0), clock, tokens, none]);
    call(tx, SUILEND + 'rebalance_staker', [POOL], [market, ...u64(tx, 0)]);
    call(tx, SUILEND + 'refresh_reserve_price', [POOL], [market, ...u64(tx, 0), clock, tx.object(shared('44', false))]);
    call(tx, SUILEND + 'unstake_sui_from_staker', [POOL], [market, ...u64(tx, 0)]);
});
await add('suilend_sponsored', (tx) => {
    const coin = tx.splitCoins(tx.gas, [7000000000]);
    call(tx, SUILEND + 'repay', [POOL, SUI],
         [tx.object(shared('11')), ...u64(tx, 0), tx.pure.address(fill('33')), tx.object.clock(), coin]);
    tx.transferObjects([coin], BOB);
}, { gasOwner: BOB });
await add('suilend_unreadable', (tx) => {
    const [value] = call(tx, '0x2::coin::value', [SUI], [tx.object(owned('cc'))]);
    const market = tx.object(shared('11'));
    const [cap, clock] = [tx.object(owned('22')), tx.object.clock()];
    call(tx, SUILEND + 'borrow_request', [POOL, SUI], [market, ...u64(tx, 7), cap, clock, value]);
    call(tx, SUILEND + 'borrow_request', [POOL, SUI], [market, ...u64(tx, 7), cap, clock]);
    const amount = tx.pure.u64(1);
    call(tx, '0xbad::numbers::raise', [], [amount]);
    call(tx, SUILEND + 'borrow_request', [POOL, SUI], [market, ...u64(tx, 7), cap, clock, amount]);
});

// Exchanges.
const MOMENTUM = '0xcf60a40f45d46fc1e828871a647c1e25a0915dec860d2662eb10fdb382c3c1d1::';
const CETUS = '0xae9c208cf58fd5ba36737c9ee5dcfa7f152d0fb5a5a99eebb7c881ebc2fe59e0::';
const PAIR = [SUI, USDC];

await add('momentum_swap', (tx) => {
    const [pool, clock, version] = [tx.object(shared('51')), tx.object.clock(), tx.object(shared('52', false))];
    const swap = (aToB, exactInput, amount, limit) => call(tx, MOMENTUM + 'trade::flash_swap', PAIR,
        [pool, tx.pure.bool(aToB), tx.pure.bool(exactInput), ...u64(tx, amount), tx.pure.u128(limit), clock, version]);
    const [x, y, receipt] = swap(true, true, 1000000000000, 4295048017n);
    const [debt] = call(tx, MOMENTUM + 'trade::swap_receipt_debts', [], [receipt]);
    const paid = call(tx, '0x2::coin::into_balance', [SUI], [tx.splitCoins(tx.gas, [debt])]);
    call(tx, '0x2::balance::destroy_zero', [SUI], [x]);
    const nothing = call(tx, '0x2::balance::zero', [USDC], []);
    call(tx, MOMENTUM + 'trade::repay_flash_swap', PAIR, [pool, receipt, paid, nothing, version]);
    tx.transferObjects([call(tx, '0x2::coin::from_balance', [USDC], [y])], ALICE);
    swap(false, false, 5, 79226673515401279992447579049n);
});
await add('momentum_liquidity', (tx) => {
    const [pool, clock, version] = [tx.object(shared('51')), tx.object.clock(), tx.object(shared('52', false))];
    const stranger = tx.object(shared('53'));
    const position = call(tx, MOMENTUM + 'liquidity::open_position', PAIR, [pool, tx.object(owned('54')), tx.object(owned('55')), version]);
    const add = (target, x, y) => call(tx, MOMENTUM + 'liquidity::add_liquidity', PAIR,
        [pool, target, x, y, ...u64(tx, 1, 2), clock, version]);
    add(position, tx.splitCoins(tx.gas, [3000000000]), tx.splitCoins(tx.object(owned('cc')), [4000000]));
    add(stranger, tx.object(owned('cd')), tx.object(owned('ce')));
    call(tx, MOMENTUM + 'liquidity::remove_liquidity', PAIR, [pool, position, tx.pure.u128(2n ** 64n), ...u64(tx, 1, 2), clock, version]);
    call(tx, MOMENTUM + 'collect::fee', PAIR, [pool, position, clock, version]);
    call(tx, MOMENTUM + 'collect::reward', [...PAIR, COIN], [pool, position, clock, version]);
    call(tx, MOMENTUM + 'liquidity::close_position', [], [position, version]);
});
await add('cetus_swap', (tx) => {
    const [config, pool, partner, clock] = [tx.object(shared('61')), tx.object(shared('62')), tx.object(shared('63')), tx.object.clock()];
    const numbers = (exactInput, amount, limit, price) =>
        [tx.pure.bool(exactInput), ...u64(tx, amount, limit), tx.pure.u128(price), clock];
    const coins = tx.makeMoveVec({ type: `0x2::coin::Coin<${SUI}>`, elements: [tx.splitCoins(tx.gas, [1000000000])] });
    call(tx, CETUS + 'pool_script::swap_a2b', PAIR, [config, pool, coins, ...numbers(true, 1000000000, 3000000, 4295048016n)]);
    const [a, b] = [tx.object(owned('cc')), tx.object(owned('cd'))];
    call(tx, CETUS + 'pool_script_v2::swap_b2a', PAIR, [config, pool, a, b, ...numbers(false, 1000000000, 3000000, 5n)]);
    call(tx, CETUS + 'pool_script::swap_b2a_with_partner', PAIR, [config, pool, partner, coins, ...numbers(true, 7, 8, 0n)]);
    call(tx, CETUS + 'pool_script_v2::swap_a2b_with_partner', [COIN, USDC], [config, pool, partner, a, b, ...numbers(true, 7, 8, 0n)]);
});
await add('cetus_router', (tx) => {
    const [config, pool, clock] = [tx.object(shared('61')), tx.object(shared('62')), tx.object.clock()];
    const swap = (aToB, exactInput, whole) => call(tx, CETUS + 'router::swap', PAIR,
        [config, pool, tx.object(owned('cc')), tx.object(owned('cd')), tx.pure.bool(aToB), tx.pure.bool(exactInput),
         ...u64(tx, 5000000), tx.pure.u128(4295048016n), tx.pure.bool(whole), clock]);
    const [, received] = swap(true, true, true);
    swap(true, false, false);
    call(tx, CETUS + 'router::check_coin_threshold', [USDC], [received, ...u64(tx, 4900000)]);
    call(tx, CETUS + 'utils::transfer_coin_to_sender', [USDC], [received]);
});
await add('cetus_gift_of_a_sponsor', (tx) =>
    call(tx, CETUS + 'utils::transfer_coin_to_sender', [SUI], [tx.splitCoins(tx.gas, [5000000000])]), { gasOwner: BOB });
await add('cetus_liquidity', (tx) => {
    const [config, pool, clock] = [tx.object(shared('61')), tx.object(shared('62')), tx.object.clock()];
    const [position, a, b] = [tx.object(shared('64')), tx.object(owned('cc')), tx.object(owned('cd'))];
    const ticks = [tx.pure.u32(0xfffffff6), tx.pure.u32(443636)];
    const amounts = (fixesA) => [...u64(tx, 1000000000, 3000000), tx.pure.bool(fixesA), clock];
    const coins = (type, coin) => tx.makeMoveVec({ type: `0x2::coin::Coin<${type}>`, elements: [coin] });
    call(tx, CETUS + 'pool_script_v2::open_position_with_liquidity_by_fix_coin', PAIR, [config, pool, ...ticks, a, b, ...amounts(true)]);
    call(tx, CETUS + 'pool_script::open_position_with_liquidity_with_all', PAIR,
         [config, pool, ...ticks, coins(SUI, a), coins(USDC, b), ...amounts(false)]);
    call(tx, CETUS + 'pool_script_v2::add_liquidity_by_fix_coin', PAIR, [config, pool, position, a, b, ...amounts(true)]);
    call(tx, CETUS + 'pool_script::remove_liquidity', PAIR, [config, pool, position, tx.pure.u128(2n ** 64n), ...u64(tx, 1, 2), clock]);
    call(tx, CETUS + 'pool_script::close_position', PAIR, [config, pool, position, ...u64(tx, 1, 2), clock]);
    call(tx, CETUS + 'pool_script_v2::collect_fee', PAIR, [config, pool, position, a, b]);
    call(tx, CETUS + 'pool_script_v3::collect_reward', [...PAIR, SUI], [config, pool, position, tx.object(shared('65')), a, clock]);
});

// Vaults. The proofs meet transactions that differ from a good one in one thing.
const FLUID = '0x2e39b917ac7e580fb015308843144eb335625c4784f92847fbb09236e055f19f::';
const framework = (tx, target, type, args) => call(tx, '0x2::' + target, [type], args);
const amount = (tx, kind, number) => call(tx, FLUID + 'structs::' + kind, [], number === undefined ? [] : u64(tx, number));

function operate(tx, collateral, debt, position = tx.object(owned('72')), types = [SUI, USDC]) {
    const filler = tx.object.clock();
    return call(tx, FLUID + 'user::operate', types,
        [filler, tx.object(shared('71')), filler, filler, filler, position, filler, filler, filler, filler, collateral, debt]);
}
const noCap = (tx, cap) => call(tx, '0x1::option::destroy_none', [FLUID + 'structs::Cap'], [cap]);
const sendBalance = (tx, type, balance, recipient) =>
    framework(tx, 'balance::send_funds', type, [balance, tx.pure.address(recipient)]);
const toCoin = (tx, type, balance) => framework(tx, 'coin::from_balance', type, [balance]);

await add('fluid_deposit_and_borrow', (tx) => {
    const [rest, borrowed, cap] = operate(tx, amount(tx, 'positive', 1500000000), amount(tx, 'positive', 100000000));
    framework(tx, 'balance::destroy_zero', SUI, [rest]);
    tx.transferObjects([toCoin(tx, USDC, borrowed)], ALICE);
    noCap(tx, cap);
});
await add('fluid_borrow_for_another', (tx) => {
    const [rest, borrowed, cap] = operate(tx, amount(tx, 'none'), amount(tx, 'positive', 100000000));
    framework(tx, 'balance::destroy_zero', SUI, [rest]);
    const [extra] = tx.splitCoins(tx.gas, [2500000000]);
    tx.transferObjects([toCoin(tx, USDC, borrowed), extra, tx.object(owned('cc'))], EVE);
    noCap(tx, cap);
});
await add('fluid_borrow_beside_address_balances', (tx) => {
    const [rest, borrowed, cap] = operate(tx, amount(tx, 'none'), amount(tx, 'positive', 100000000));
    framework(tx, 'balance::destroy_zero', SUI, [rest]);
    const [fixed, raised, more] = [1000000, 2000000, 3000000].map((number) => tx.withdrawal({ amount: number, type: USDC }));
    call(tx, '0x2::funds_accumulator::withdrawal_join', [`0x2::balance::Balance<${USDC}>`], [raised, more]);
    const coins = [fixed, raised].map((funds) => framework(tx, 'coin::redeem_funds', USDC, [funds]));
    tx.transferObjects([toCoin(tx, USDC, borrowed), ...coins], EVE);
    noCap(tx, cap);
});
await add('fluid_repay_with_rest_for_another', (tx) => {
    const [rest, change, cap] = operate(tx, amount(tx, 'none'), amount(tx, 'max'));
    framework(tx, 'balance::destroy_zero', SUI, [rest]);
    sendBalance(tx, USDC, change, EVE);
    noCap(tx, cap);
});
await add('fluid_withdraw_all', (tx) => {
    const [withdrawn, rest, cap] = operate(tx, amount(tx, 'max'), amount(tx, 'max'));
    // Into an empty balance, then into one that holds more.
    const empty = framework(tx, 'balance::zero', SUI, []);
    framework(tx, 'balance::join', SUI, [empty, withdrawn]);
    const own = framework(tx, 'coin::into_balance', SUI, [tx.splitCoins(tx.gas, [5])]);
    framework(tx, 'balance::join', SUI, [own, empty]);
    sendBalance(tx, SUI, own, EVE);
    sendBalance(tx, USDC, rest, ALICE);
    noCap(tx, cap);
});
await add('fluid_new_position', (tx) => {
    const [position] = call(tx, FLUID + 'user::init_position', [], [tx.object(shared('71'))]);
    const [rest, borrowed, option] = operate(tx, amount(tx, 'positive', 7), amount(tx, 'negative', 0), position, [COIN, USDC]);
    framework(tx, 'balance::destroy_zero', COIN, [rest]);
    framework(tx, 'balance::destroy_zero', USDC, [borrowed]);
    const cap = call(tx, '0x1::option::destroy_some', [FLUID + 'structs::Cap'], [option]);
    call(tx, '0x2::transfer::public_transfer', [FLUID + 'structs::Cap'], [cap, tx.pure.address(BOB)]);
});
const broken = {
    raised_amount: (tx) => {
        const number = tx.pure.u64(1);
        call(tx, '0xbad::numbers::raise', [], [number]);
        return call(tx, FLUID + 'structs::positive', [], [number]);
    },
    foreign_amount: (tx) => call(tx, '0xbad::structs::positive', [], u64(tx, 1)),
    touched_amount: (tx) => {
        const built = amount(tx, 'positive', 1);
        call(tx, '0xbad::numbers::raise', [], [built]);
        return built;
    },
    nothing: (tx) => amount(tx, 'none'),
};
for (const [name, collateral] of Object.entries(broken))
    await add('fluid_with_' + name, (tx) => operate(tx, collateral(tx), amount(tx, 'none')));
const ends = {
    two_consumers: (tx, borrowed) => {
        sendBalance(tx, USDC, borrowed, ALICE);
        sendBalance(tx, USDC, borrowed, EVE);
    },
    a_foreign_consumer: (tx, borrowed) => call(tx, '0xbad::thief::take', [USDC], [borrowed]),
    a_changed_recipient: (tx, borrowed) => {
        const recipient = tx.pure.address(ALICE);
        call(tx, '0xbad::addresses::swap', [], [recipient]);
        framework(tx, 'balance::send_funds', USDC, [borrowed, recipient]);
    },
};
for (const [name, end] of Object.entries(ends)) {
    await add('fluid_to_' + name, (tx) => {
        const [rest, borrowed] = operate(tx, amount(tx, 'none'), amount(tx, 'positive', 5));
        framework(tx, 'balance::destroy_zero', SUI, [rest]);
        end(tx, borrowed);
    });
}
await add('fluid_endless_descriptions', (tx) => {
    const [rest, borrowed, cap] = operate(tx, amount(tx, 'none'), amount(tx, 'positive', 5));
    framework(tx, 'balance::destroy_zero', SUI, [rest]);
    const [coin] = tx.splitCoins(tx.gas, [1]);
    for (let i = 0; i < 40; ++i)
        tx.mergeCoins(coin, [coin]);
    tx.transferObjects([toCoin(tx, USDC, borrowed), coin], EVE);
    noCap(tx, cap);
});

// The Bitcoin bridge.
const HASHI = '0xd30fb3f8914efdbeb7b8e85fae1d65dc584b44a1281f66737b92bb9f03a59d06::';
const HASHI_TESTNET = '0x5e0b99c31f691742acea5de4ca1bf53c398d5639fed6503a51ffe8035dc68485::';
const HBTC = HASHI + 'btc::BTC';
const TXID = '0x' + [...Array(32).keys()].map((byte) => byte.toString(16).padStart(2, '0')).join('');

function deposit(tx, { recipient = ALICE, satoshis = 150000000, bridge = HASHI, maker = bridge, txid = tx.pure.address(TXID) } = {}) {
    const id = call(tx, maker + 'utxo::utxo_id', [], [txid, tx.pure.u32(1)]);
    const output = call(tx, maker + 'utxo::utxo', [], [id, ...u64(tx, satoshis), tx.pure.option('address', recipient)]);
    call(tx, bridge + 'deposit::deposit', [], [tx.object(shared('81')), output, tx.object.clock()]);
}
await add('hashi_deposit', (tx) => deposit(tx));
await add('hashi_deposit_for_nobody', (tx) => deposit(tx, { recipient: null, satoshis: 1, bridge: HASHI_TESTNET }));
await add('hashi_deposit_beside_a_transfer', (tx) => {
    deposit(tx, { recipient: EVE, satoshis: 100000000 });
    tx.transferObjects([tx.object(owned('cc'))], EVE);
});
await add('hashi_deposit_of_another_bridge', (tx) => deposit(tx, { maker: HASHI_TESTNET }));
await add('hashi_deposit_of_a_changed_output', (tx) => {
    const txid = tx.pure.address(TXID);
    call(tx, '0xbad::addresses::swap', [], [txid]);
    deposit(tx, { txid });
});

const program = (tx, size) => tx.pure(bcs.vector(bcs.u8()).serialize([...Array(size).keys()]));
const withdraw = (tx, balance, size = 20) => call(tx, HASHI + 'withdraw::request_withdrawal', [],
    [tx.object(shared('81')), tx.object.clock(), balance, program(tx, size)]);
const fromCoin = (tx, coin) => framework(tx, 'coin::into_balance', HBTC, [coin]);
await add('hashi_withdrawal', (tx) => withdraw(tx, fromCoin(tx, tx.splitCoins(tx.object(owned('cc')), [7, 123456789])[1])));
await add('hashi_withdrawal_from_balance', (tx) =>
    withdraw(tx, framework(tx, 'balance::redeem_funds', HBTC, [tx.withdrawal({ amount: 100000000, type: HBTC })]), 32));
const coins = {
    gas: (tx) => tx.splitCoins(tx.splitCoins(tx.gas, [9]), [5]),
    a_whole_coin: (tx) => tx.object(owned('cc')),
    a_merged_coin: (tx) => {
        const [coin] = tx.splitCoins(tx.object(owned('cc')), [5]);
        tx.mergeCoins(coin, [tx.object(owned('cd'))]);
        return coin;
    },
};
for (const [name, coin] of Object.entries(coins))
    await add('hashi_withdrawal_of_' + name, (tx) => withdraw(tx, fromCoin(tx, coin(tx))));
await add('hashi_withdrawal_to_a_script', (tx) => withdraw(tx, fromCoin(tx, tx.splitCoins(tx.object(owned('cc')), [7])), 33));

const cancel = (tx) => call(tx, HASHI + 'withdraw::cancel_withdrawal', [],
    [tx.object(shared('81')), tx.pure.address(fill('82')), tx.object.clock()]);
await add('hashi_cancellation', (tx) => {
    framework(tx, 'coin::send_funds', HBTC, [toCoin(tx, HBTC, cancel(tx)), tx.pure.address(ALICE)]);
});
await add('hashi_cancellation_for_another', (tx) => tx.transferObjects([toCoin(tx, HBTC, cancel(tx))], EVE));
await add('hashi_cancellation_with_two_consumers', (tx) => {
    const balance = cancel(tx);
    tx.transferObjects([toCoin(tx, HBTC, balance)], ALICE);
    sendBalance(tx, HBTC, balance, EVE);
});

// What the SDK's builder doesn't make: each kind of input, command, type and expiration.
const reference = { objectId: fill('cc'), version: 3, digest: DIGEST };
const balance = (type, withdrawFrom) =>
    ({ FundsWithdrawal: { reservation: { MaxAmountU64: 1000 }, typeArg: { Balance: type }, withdrawFrom } });
const inputs = [
    { Pure: { bytes: [1, 2, 3] } },
    { Object: { ImmOrOwnedObject: reference } },
    { Object: { SharedObject: { objectId: fill('cd'), initialSharedVersion: 3, mutable: false } } },
    { Object: { Receiving: reference } },
    balance(SUI, { Sender: true }),
    balance(COIN, { Sponsor: true }),
];
const types = ['bool', 'u8', 'u16', 'u32', 'u64', 'u128', 'u256', 'address', 'signer', 'vector<vector<u8>>',
               '0x2::table::Table<address, vector<0x2::coin::Coin<0x2::sui::SUI>>>'];
const commands = [
    { MoveCall: { package: fill('12'), module: 'all', function: '_types', typeArguments: types,
                  arguments: [{ GasCoin: true }, ...inputs.map((_, i) => ({ Input: i })), { Result: 7 }, { NestedResult: [8, 9] }] } },
    { MakeMoveVec: { type: null, elements: [{ Input: 1 }] } },
    { MakeMoveVec: { type: 'u8', elements: [] } },
    { Publish: { modules: [[1, 2, 3], []], dependencies: ['0x1', '0x2'] } },
    { Upgrade: { modules: [[1]], dependencies: ['0x2'], package: fill('12'), ticket: { Result: 0 } } },
    { MergeCoins: { destination: { Input: 1 }, sources: [{ GasCoin: true }] } },
];
function addRaw(name, program, expiration = { None: true }) {
    const gasData = { payment: [reference], owner: ALICE, price: 1000, budget: 5000000 };
    const data = { V1: { kind: { ProgrammableTransaction: program }, sender: ALICE, gasData, expiration } };
    encoded[name] = toHex(bcs.TransactionData.serialize(data).toBytes());
}
const during = { minEpoch: 5, maxEpoch: null, minTimestamp: null, maxTimestamp: 7, chain: DIGEST, nonce: 9 };
addRaw('everything', { inputs, commands });
addRaw('valid_during', { inputs, commands: commands.slice(1, 4) }, { ValidDuring: during });
addRaw('validity', { inputs: [], commands: [] }, { Validity: { ...during, allowedProposers: { epoch: 5, proposers: [1, 3] } } });
addRaw('allowance', { inputs: [balance(SUI, { SenderAllowance: { funder: BOB, allowance: fill('ab') } })], commands: [] });

process.stdout.write(JSON.stringify(encoded, null, 1) + '\n');
