// Writes sui.json: transactions as Sui's own SDK encodes them, each with the digest that it would have signed. Run it in
// a folder outside of this tree where `npm install @mysten/sui@2` has been done:
//     node make_sui.mjs > sui.json
import { Ed25519PublicKey } from '@mysten/sui/keypairs/ed25519';
import { Secp256r1PublicKey } from '@mysten/sui/keypairs/secp256r1';
import { messageWithIntent } from '@mysten/sui/cryptography';
import { Inputs, Transaction } from '@mysten/sui/transactions';
import { toBase58, toHex } from '@mysten/sui/utils';
import { blake2b } from '@noble/hashes/blake2.js';

const bytes = hex => Uint8Array.from(Buffer.from(hex, 'hex'));
const fill = digits => '0x' + digits.repeat(64 / digits.length);
const KEY = new Ed25519PublicKey(bytes('d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a'));
const P256_KEY = new Secp256r1PublicKey(bytes('036b17d1f2e12c4247f8bce6e563a440f277037d812deb33a0f4a13945d898c296'));
const ALICE = KEY.toSuiAddress();
const SPONSOR = fill('bb');
const EVE = fill('ee');
const USDC = '0xdba34672e30cb065b1f93e3ab55318768fd6fef66c15942c9f7cb846e2f900e7::usdc::USDC';
const CETUS = '0xae9c208cf58fd5ba36737c9ee5dcfa7f152d0fb5a5a99eebb7c881ebc2fe59e0';
const SUILEND = '0x3d4353f3bd3565329655e6b77bc2abfd31e558b86662ebd078ae453d416bc10f';
const DIGEST = toBase58(new Uint8Array(32).fill(0xdd));
const ed25519 = { publicKeyHex: toHex(KEY.toRawBytes()), path: "m/44'/784'/0'/0'/0'" };
const p256 = { publicKeyHex: toHex(P256_KEY.toRawBytes()), path: "m/74'/784'/0'/0/0" };

const owned = digits => Inputs.ObjectRef({ objectId: fill(digits), version: 3, digest: DIGEST });
const shared = digits => Inputs.SharedObjectRef({ objectId: fill(digits), initialSharedVersion: 3, mutable: true });

const request = (transaction, account = ed25519) => ({
    request: { chain: 'sui', kind: 'transaction', payloadHex: toHex(transaction), ...account },
    digest: toHex(blake2b(messageWithIntent('TransactionData', transaction), { dkLen: 32 })),
});

async function build(make, { sender = ALICE, gasOwner = sender } = {}) {
    const tx = new Transaction();
    tx.setSender(sender);
    tx.setGasOwner(gasOwner);
    tx.setGasPrice(1000);
    tx.setGasBudget(5000000);
    tx.setGasPayment([{ objectId: fill('99'), version: 7, digest: DIGEST }]);
    make(tx);
    return tx.build();
}

// Calls of the framework that make coins or hand out a cap, each with what it returns sent to somebody else.
const TOKEN = `${fill('7e')}::mist::MIST`;
const framework = (tx, target, ...args) => tx.moveCall({ target: '0x2::' + target, typeArguments: [TOKEN], arguments: args });
const sent = make => tx => tx.transferObjects([make(tx, tx.object(owned('cc')))], EVE);
const amount = tx => tx.pure.u64(1000000);

const pay = tx => tx.transferObjects([tx.splitCoins(tx.gas, [2500000000])], EVE);
const paid = await build(pay);

console.log(JSON.stringify({
    payment: request(paid),
    payment_by_p256: request(await build(pay, { sender: P256_KEY.toSuiAddress() }), p256),
    payment_of_everything: request(await build(tx => tx.transferObjects([tx.gas], EVE))),
    payment_from_address_balance: request(await build(tx => {
        const funds = tx.moveCall({ target: '0x2::coin::redeem_funds', typeArguments: [USDC],
                                    arguments: [tx.withdrawal({ amount: 5000000, type: USDC })] });
        tx.transferObjects([tx.splitCoins(funds, [2500000])], EVE);
        tx.mergeCoins(tx.object(owned('cc')), [funds]);
    })),
    payment_of_a_changed_coin: request(await build(tx => {
        const [coin] = tx.splitCoins(tx.gas, [1]);
        tx.mergeCoins(coin, [tx.object(owned('cc'))]);
        tx.transferObjects([coin], EVE);
    })),
    merge_into_shared_coin: request(await build(tx => {
        const [coin] = tx.splitCoins(tx.gas, [5000000000]);
        tx.mergeCoins(tx.object(shared('cc')), [coin]);
    })),
    sponsored: request(await build(pay, { gasOwner: SPONSOR })),
    sponsoring: request(await build(tx => tx.transferObjects([tx.splitCoins(tx.gas, [5000000000])], SPONSOR),
                                    { sender: SPONSOR, gasOwner: ALICE })),
    sponsoring_swap_of_a_part: request(await build(tx => {
        const none = tx.moveCall({ target: '0x2::coin::zero', typeArguments: [USDC] });
        tx.moveCall({ target: `${CETUS}::pool_script_v2::swap_a2b`, typeArguments: ['0x2::sui::SUI', USDC],
                      arguments: [tx.object(shared('c1')), tx.object(shared('c2')), tx.splitCoins(tx.gas, [5000000000]), none,
                                  tx.pure.bool(true), tx.pure.u64(1), tx.pure.u64(0), tx.pure.u128(0), tx.object.clock()] });
    }, { sender: SPONSOR, gasOwner: ALICE })),
    stranger: request(await build(pay, { sender: SPONSOR })),
    framework_call: request(await build(tx => {
        tx.moveCall({ target: '0x2::coin::value', typeArguments: ['0x2::sui::SUI'], arguments: [tx.object(owned('cc'))] });
    })),
    unknown_call: request(await build(tx => {
        pay(tx);
        tx.moveCall({ target: `${fill('ab')}::vault::empty`, arguments: [tx.object(owned('cc'))] });
    })),
    minted_coins: request(await build(tx => {
        sent((tx, cap) => framework(tx, 'coin::mint', cap, amount(tx)))(tx);
        sent((tx, cap) => framework(tx, 'coin::from_balance', framework(tx, 'coin::mint_balance', cap, amount(tx))))(tx);
        sent((tx, supply) => framework(tx, 'coin::from_balance', framework(tx, 'balance::increase_supply', supply, amount(tx))))(tx);
        sent((tx, coin) => framework(tx, 'coin::split', coin, amount(tx)))(tx);
        sent((tx, balance) => framework(tx, 'coin::take', balance, amount(tx)))(tx);
    })),
    deny_cap: request(await build(sent((tx, cap) => framework(
        tx, 'coin::migrate_regulated_currency_to_v2', tx.object(shared('c1')), cap, tx.pure.bool(true))))),
    sponsoring_unknown_call: request(await build(tx => {
        const [claimed, listed, more, kept] = tx.splitCoins(tx.gas, [640500000000, 1000000000, 2000000000, 3000000000]);
        const coins = tx.makeMoveVec({ elements: [listed, more, tx.object(owned('cc'))] });
        const balance = tx.moveCall({ target: '0x2::coin::into_balance', typeArguments: ['0x2::sui::SUI'], arguments: [kept] });
        tx.moveCall({ target: `${fill('ab')}::airdrop::claim`,
                      arguments: [tx.object(shared('c1')), claimed, coins, balance, tx.gas, tx.pure.u64(7),
                                  tx.withdrawal({ amount: 2500000, type: USDC })] });
    }, { sender: SPONSOR, gasOwner: ALICE })),
    unreadable_repayment: request(await build(tx => tx.moveCall({
        target: `${SUILEND}::lending_market::repay`, typeArguments: [`${SUILEND}::suilend::MAIN_POOL`, '0x2::sui::SUI'],
        arguments: [tx.object(shared('c1')), tx.object(owned('c2')), tx.object(owned('c3')), tx.object.clock(),
                    tx.splitCoins(tx.gas, [5000000000])] }))),
    publish: request(await build(tx => {
        const cap = tx.publish({ modules: [[1, 2, 3]], dependencies: [fill('01')] });
        tx.transferObjects([cap], ALICE);
    })),
    wrong_path: request(paid, { ...ed25519, path: "m/74'/784'/0'/0/0" }),
    trailing_byte: request(Uint8Array.from([...paid, 0])),
    signed: request(Uint8Array.from([1, 0, 0, 0, ...paid])),
}, null, 1));
