// Writes vectors.json: unsigned transactions in hex as NEAR's SDK encodes them, among them a call with every signed
// message of the intents' own vectors, and public examples of the actions that the SDK doesn't know.
// Run it in a folder outside of this tree where `npm install @near-js/crypto @near-js/transactions` has been done:
//     node make_vectors.mjs TREE/tests/quorvant_intents/data/vectors.json > vectors.json
import { readFileSync } from 'node:fs';
import { KeyPairEd25519, PublicKey } from '@near-js/crypto';
import { actionCreators, createTransaction, encodeTransaction, Signature, SignedTransaction } from '@near-js/transactions';

const intents = JSON.parse(readFileSync(process.argv[2]));
const { addKey, createAccount, deleteAccount, deleteKey, deployContract, deployGlobalContract, fullAccessKey, functionCall,
        functionCallAccessKey, signedDelegate, stake, transfer, useGlobalContract } = actionCreators;
const key = PublicKey.fromString('ed25519:GGmuj19BsuQ4fwgk3rMsWyDuxEPcTttWjtdqFPfLtPX5');
const ethereumKey = PublicKey.fromString('secp256k1:3aMVMxsoAnHUbweXMtdKaN1uJaNwsfKv7wnc97SDGjXhyK62VyJwhPUPLZefKVthcoUcuWK6cqkSU4M542ipNxS3');
const NEAR = 10n ** 24n;
const hex = (bytes) => Buffer.from(bytes).toString('hex');
const make = (receiver, actions, signer = 'alice.near') =>
    createTransaction(signer, key, receiver, 7n, actions, new Uint8Array(32).fill(9));
const encode = (...args) => hex(encodeTransaction(make(...args)));
const call = (receiver, method, args, deposit = 0n, gas = 30_000_000_000_000n) =>
    encode(receiver, [functionCall(method, args, gas, deposit)]);

// A transaction with one action that is given in hex.
const withAction = (action) => encode('bob.near', []).replace(/00000000$/, '01000000') + action;

const delegate = { senderId: 'carol.near', receiverId: 'bob.near', actions: [transfer(NEAR)], nonce: 1n, maxBlockHeight: 2n, publicKey: key };
const signature = new Signature({ keyType: 0, data: new Uint8Array(64) });
const deposit = (msg) => call('usdc.near', 'ft_transfer_call', { receiver_id: 'intents.near', amount: '1000', msg }, 1n);
const signed = Object.values(intents.signed);

const vectors = {
    transfer: encode('bob.near', [transfer(NEAR)]),
    transfer_signed: hex(encodeTransaction(new SignedTransaction({ transaction: make('bob.near', [transfer(NEAR)]), signature }))),
    transfer_testnet: encode('bob.testnet', [transfer(1n)], 'alice.testnet'),
    account_set_up: encode('new.alice.near', [createAccount(), transfer(NEAR / 4n), addKey(key, fullAccessKey()), deployContract(new Uint8Array([0, 97, 115, 109]))]),
    limited_key: encode('alice.near', [addKey(ethereumKey, functionCallAccessKey('app.near', ['vote', 'with\ndraw'], NEAR / 4n)),
                                       addKey(key, functionCallAccessKey('app.near', []))]),
    key_and_account_removal: encode('alice.near', [deleteKey(key), stake(50_000n * NEAR, key), deleteAccount('heir.near')]),
    global_contracts: encode('alice.near', [deployGlobalContract(new Uint8Array([0, 97]), { AccountId: {} }), useGlobalContract({ AccountId: 'global.near' }),
                                            useGlobalContract({ CodeHash: new Uint8Array(32).fill(1) })]),
    no_actions: encode('bob.near', []),
    delegate: encode('bob.near', [signedDelegate({ delegateAction: delegate, signature })]),
    state_init: withAction('0b00001662254331a95c1d594c64d166dac427aba16f2a80b26e86170904f4dc4cb4160200000005000000616c70686100000000040000007a6574610100000031000000a1edccce1bc2d3000000000000'),
    transfer_to_gas_key: withAction('0c00fa23996016e7ba3f1927c38659e2d5e86cd4e1b98b1e489daf21c65a20273153000000e3c8666c53467b020000000000'),
    withdraw_from_gas_key: withAction('0d00fa23996016e7ba3f1927c38659e2d5e86cd4e1b98b1e489daf21c65a20273153000080d07666e70de169000000000000'),
    gas_key: withAction('0500fa23996016e7ba3f1927c38659e2d5e86cd4e1b98b1e489daf21c65a20273153000000000000000002000000a1edccce1bc2d3000000000000040000080000006170702e6e6561720100000004000000766f7465'),

    unknown_call: call('app.near', 'vo\nte', new Uint8Array([255, 0]), 0n, 2_500_000_000_000n),
    call_without_arguments: call('app.near', 'vote', new Uint8Array([])),
    token_transfer: call('usdc.near', 'ft_transfer', { receiver_id: 'bob.near', amount: '1000', memo: 'for\nlunch' }, 1n),
    token_transfer_undeclared_key: call('usdc.near', 'ft_transfer', { receiver_id: 'bob.near', amount: '1000', x: 1 }, 1n),
    token_transfer_bad_amount: call('usdc.near', 'ft_transfer', { receiver_id: 'bob.near', amount: 'abc' }, 1n),
    bridge_transfer: call('eth.omft.near', 'ft_transfer', { receiver_id: 'eth.omft.near', amount: '1000', memo: 'WITHDRAW_TO:0x52908400098527886E0F7030069857D2E4169EE7' }, 1n),
    wrap: call('wrap.near', 'near_deposit', {}, NEAR),
    unwrap: call('wrap.near', 'near_withdraw', { amount: String(NEAR) }, 1n),

    deposit_for_another: deposit('mallory.near'),
    deposit_for_oneself: deposit(''),
    deposit_with_call: deposit(JSON.stringify({ receiver_id: 'mallory.near', msg: 'buy' })),
    deposit_with_intents: deposit(JSON.stringify({ receiver_id: 'alice.near', execute_intents: signed.slice(0, 1) })),
    verifier_add_key: call('intents.near', 'add_public_key', { public_key: key.toString() }, 1n),
    verifier_withdrawal: call('intents.near', 'ft_withdraw', { token: 'eth.omft.near', receiver_id: 'eth.omft.near', amount: '5', memo: 'WITHDRAW_TO:0x52908400098527886E0F7030069857D2E4169EE7' }, 1n),
    execute_intents: call('intents.near', 'execute_intents', { signed }),
};
console.log(JSON.stringify(vectors, null, 1));
