// Writes near.json: transactions as NEAR's SDK encodes them, and messages for the verifier with the digest that its SDK
// gives them. Run it in a folder outside of this tree where `npm install @near-js/crypto @near-js/transactions
// @defuse-protocol/intents-sdk bs58` has been done:
//     node make_near.mjs TREE/tests/quorvant_intents/data/vectors.json > near.json
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { PublicKey } from '@near-js/crypto';
import { actionCreators, createTransaction, encodeTransaction } from '@near-js/transactions';
import bs58 from 'bs58';

const { computeIntentHash } = createRequire(import.meta.url)('@defuse-protocol/intents-sdk');
const { signed } = JSON.parse(readFileSync(process.argv[2]));
const { addKey, deleteAccount, deployContract, fullAccessKey, functionCall, functionCallAccessKey, transfer, useGlobalContract } = actionCreators;
const hex = bytes => Buffer.from(bytes).toString('hex');
const key = '8a88e3dd7409f195fd52db2d3cba5d72ca6709bf1d94121bf3748801b40f6f5c';
const publicKey = PublicKey.fromString('ed25519:' + bs58.encode(Buffer.from(key, 'hex')));
const ethereumKey = PublicKey.fromString('secp256k1:3aMVMxsoAnHUbweXMtdKaN1uJaNwsfKv7wnc97SDGjXhyK62VyJwhPUPLZefKVthcoUcuWK6cqkSU4M542ipNxS3');
const NEAR = 10n ** 24n;
const request = (kind, payload, more = {}) =>
    ({ request: { chain: 'near', kind, payloadHex: hex(payload), publicKeyHex: key, path: "m/44'/397'/0'", ...more } });

const make = (receiver, actions, signer = publicKey) =>
    Buffer.from(encodeTransaction(createTransaction('alice.near', signer, receiver, 7n, actions, new Uint8Array(32).fill(9))));
const transaction = bytes => ({ ...request('transaction', bytes), digest: createHash('sha256').update(bytes).digest('hex') });
const call = (receiver, method, args, deposit = 0n) => [functionCall(method, args, 30_000_000_000_000n, deposit)];

// The same transaction in the newer version: its number in front, a kind before the nonce and its mode behind all.
const newer = (bytes, nonce, mode) => {
    const at = 4 + 'alice.near'.length + 33;
    return Buffer.concat([Buffer.from('01', 'hex'), bytes.subarray(0, at), Buffer.from(nonce, 'hex'), bytes.subarray(at + 8), Buffer.from(mode, 'hex')]);
};
const plainNonce = '00' + '07' + '00'.repeat(7);
const gasKeyNonce = '01' + '07' + '00'.repeat(7) + '0300';
const newestKey = Buffer.concat([make('alice.near', [addKey(publicKey, fullAccessKey())]).subarray(0, -33 - 8 - 1), Buffer.from('02' + '00'.repeat(1952) + '00'.repeat(8) + '01', 'hex')]);
const payTransfer = make('bob.near', [transfer(NEAR)]);
const dangerous = { standard: 'nep413', payload: { message: JSON.stringify({ signer_id: 'carol.near', deadline: '2035-01-01T00:00:00Z', intents: [
    { intent: 'add_public_key', public_key: ethereumKey.toString() }] }), nonce: signed.nep413.payload.nonce, recipient: 'intents.near' },
    public_key: signed.nep413.public_key, signature: signed.nep413.signature };

const nep413 = async (intents, { signer_id = 'alice.near', nonce = Buffer.alloc(32, 7), content = {}, ...more } = {}) => {
    const message = JSON.stringify({ signer_id, deadline: '2035-01-01T00:00:00Z', intents, ...content });
    const payload = { message, nonce: Buffer.from(nonce).toString('base64'), recipient: 'intents.near', ...more };
    return { ...request('nep413', Buffer.from(JSON.stringify(payload)), { nearAccountId: signer_id }),
             digest: hex(bs58.decode(await computeIntentHash({ standard: 'nep413', payload }))) };
};
const versionedNonce = Buffer.from('Vij2xgAlKBKzADZykFdbpB8CcBXsE9wRhklzE4/mgS8=', 'base64');
const USDC = 'nep141:eth-0xa0b86991c6218b36c1d19d4a2e9eb0ce3606eb48.omft.near';
const stateInit = { version: 'v1', code: { account_id: 'global.near' }, data: {} };
const send = more => ({ intent: 'transfer', receiver_id: 'bob.near', tokens: { [USDC]: '1500000' }, ...more });
const withdraw = { intent: 'ft_withdraw', token: 'eth.omft.near', receiver_id: 'eth.omft.near', amount: '1000000000000000000',
                   memo: 'WITHDRAW_TO:0x52908400098527886E0F7030069857D2E4169EE7' };

console.log(JSON.stringify({
    transfer: transaction(payTransfer),
    deployment: transaction(make('alice.near', [deployContract(new Uint8Array([0, 97]))])),
    foreign_code: transaction(make('alice.near', [useGlobalContract({ AccountId: 'global.near' })])),
    limited_key: transaction(make('alice.near', [addKey(publicKey, functionCallAccessKey('app.near', ['a', 'b'], NEAR))])),
    unknown_call: transaction(make('app.near', call('app.near', 'vote', { for: 'Bob' }))),
    number_and_bytes: transaction(make('app.near', [...call('app.near', 'vote', new TextEncoder().encode('1234')), ...call('app.near', 'vote', new Uint8Array([0x12, 0x34]))])),
    token_transfer: transaction(make('usdc.near', call('usdc.near', 'ft_transfer', { receiver_id: 'bob.near', amount: '250750000' }, 1n))),
    token_transfer_with_money: transaction(make('usdc.near', call('usdc.near', 'ft_transfer', { receiver_id: 'bob.near', amount: '250750000' }, 50n * NEAR))),
    token_transfer_without_deposit: transaction(make('usdc.near', call('usdc.near', 'ft_transfer', { receiver_id: 'bob.near', amount: '250750000' }))),
    other_key: transaction(make('bob.near', [transfer(NEAR)], ethereumKey)),
    truncated: transaction(payTransfer.subarray(0, -1)),
    signed_intents: transaction(make('intents.near', call('intents.near', 'execute_intents', { signed: [signed.erc191] }))),
    signed_intents_bad_signature: transaction(make('intents.near', call('intents.near', 'execute_intents', { signed: [dangerous] }))),
    token_for_exchange: transaction(make('usdc.near', call('usdc.near', 'ft_transfer_call', { receiver_id: 'exchange.near', amount: '5', msg: '{"swap_for":"eve.near"}' }, 1n))),
    token_for_exchange_without_message: transaction(make('usdc.near', call('usdc.near', 'ft_transfer_call', { receiver_id: 'exchange.near', amount: '5' }, 1n))),
    verifier_call_without_arguments: transaction(make('intents.near', call('intents.near', 'disable_auth_by_predecessor_id', new Uint8Array(), 1n))),
    newer_transfer: transaction(newer(payTransfer, gasKeyNonce, '01')),
    newer_call: transaction(newer(make('usdc.near', [...call('usdc.near', 'vo\nte', new TextEncoder().encode('1\nReceiver = bob.near')), ...call('usdc.near', 'x', new Uint8Array([255, 0])), ...call('usdc.near', 'x', new TextEncoder().encode('0xff00'))]), plainNonce, '00')),
    newer_bridge_transfer: transaction(newer(make('eth.omft.near', call('eth.omft.near', 'ft_transfer', { receiver_id: 'eth.omft.near', amount: '5', memo: withdraw.memo }, 1n)), plainNonce, '00')),
    newer_signed_intents: transaction(newer(make('intents.near', call('intents.near', 'execute_intents', { signed: [signed.erc191] })), plainNonce, '00')),
    deletion: transaction(make('alice.near', [deleteAccount('heir.near')])),
    newer_deletion: transaction(newer(make('alice.near', [deleteAccount('heir.near')]), plainNonce, '00')),
    newer_deployment: transaction(newer(make('alice.near', [deployContract(new Uint8Array([0, 97]))]), plainNonce, '00')),
    newer_without_mode: transaction(newer(payTransfer, plainNonce, '')),
    newer_on_testnet: transaction(newer(make('bob.testnet', [transfer(NEAR)]), plainNonce, '00')),
    newest_key: transaction(newestKey),

    swap_intent: await nep413([{ intent: 'token_diff', diff: { 'nep141:wrap.near': '-1000000000000000000000000', [USDC]: '4200000' } }], { signer_id: key, nonce: versionedNonce }),
    unknown_token_intent: await nep413([send({ tokens: { 'nep141:unknown.near': '250750000' } })]),
    withdrawal_intent: await nep413([withdraw]),
    many_intents: await nep413([send({ msg: 'buy', min_gas: '1500000000000' }), { intent: 'auth_call', contract_id: 'app.near', msg: '', state_init: stateInit },
                                { intent: 'add_public_key', public_key: ethereumKey.toString() }, { intent: 'set_auth_by_predecessor_id', enabled: false }]),
    removed_signing_key: await nep413([{ intent: 'remove_public_key', public_key: publicKey.toString().slice('ed25519:'.length) }], { signer_id: key }),
    cancellation: await nep413(undefined),
    unknown_intent: await nep413([{ intent: 'swap' }]),
    minted_intent: await nep413([{ intent: 'imt_mint', receiver_id: 'bob.near', tokens: { points: '10' } }]),
    undeclared_key: await nep413([{ ...send(), b: 1, a: 2 }]),
    silent_notification: await nep413([send({ min_gas: '1' })]),
    undeclared_state: await nep413([send({ msg: 'buy', state_init: { ...stateInit, x: 1 } })]),
    testnet_receiver: await nep413([send({ receiver_id: 'bob.testnet' })]),
    many_too_many: await nep413(Array(33).fill(send())),
    other_account: await nep413([send()], { signer_id: '00' + key.slice(2) }),
    ethereum_account: await nep413([send()], { signer_id: '0x' + '11'.repeat(20) }),
    late_versioned_nonce: await nep413([send()], { nonce: versionedNonce, content: { deadline: '2042-04-02T10:35:44Z' } }),
    other_recipient: await nep413([send()], { recipient: 'intents.near ' }),
    plain_text: await nep413(undefined, { message: 'Log in' }),
    repeated_key: await nep413(undefined, { message: '{"signer_id":"alice.near","signer_id":"bob.near"}' }),
}, null, 1));
