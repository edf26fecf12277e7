// Writes cosmos.json: documents as the Cosmos SDK for JavaScript makes them, each with the digest that is signed. Run it
// in a folder outside of this tree where `npm install @cosmjs/stargate@0.39 cosmjs-types@0.11 secretjs@1.22` has been done:
//     node make_cosmos.mjs > cosmos.json
import { makeSignDoc as makeAminoDoc, serializeSignDoc } from '@cosmjs/amino';
import { sha256 } from '@cosmjs/crypto';
import { fromBase64, toHex, toUtf8 } from '@cosmjs/encoding';
import { encodePubkey, makeAuthInfoBytes, makeSignBytes, makeSignDoc } from '@cosmjs/proto-signing';
import { AminoTypes, createDefaultAminoConverters, defaultRegistryTypes } from '@cosmjs/stargate';
import { MsgExec } from 'cosmjs-types/cosmos/authz/v1beta1/tx';
import { LegacyAminoPubKey } from 'cosmjs-types/cosmos/crypto/multisig/keys';
import { MsgVote } from 'cosmjs-types/cosmos/gov/v1/tx';
import { SignMode } from 'cosmjs-types/cosmos/tx/signing/v1beta1/signing';
import { AuthInfo, TxBody } from 'cosmjs-types/cosmos/tx/v1beta1/tx';
import { MsgExecuteContract } from 'cosmjs-types/cosmwasm/wasm/v1/tx';
import { MsgExecuteContract as SecretCall } from 'secretjs';

const hex = text => Uint8Array.from(Buffer.from(text, 'hex'));
const KEY = hex('0279be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798');
const OTHER = hex('02c6047f9441ed7d6d3045406e95c07cd85c778e4b8cef3ca7abac09b95c709ee5');
const ALICE = 'cosmos1w508d6qejxtdg4y5r3zarvary0c5xw7k6ah60c';
const BOB = 'cosmos1pkptre7fdkl6gfrzlesjjvhxhlc3r4gmmk8rs6';
const VALIDATOR = 'cosmosvaloper1sjllsnramtg3ewxqwwrwjxfgc4n4ef9u2lcnj0';
const atoms = amount => ({ denom: 'uatom', amount });

const request = kind => bytes => ({
    request: { chain: 'cosmos', kind, payloadHex: toHex(bytes), publicKeyHex: toHex(KEY), path: "m/44'/118'/0'/0/0" },
    digest: toHex(sha256(bytes)),
});

// Messages by their type.
const types = new Map([...defaultRegistryTypes, ['/cosmos.authz.v1beta1.MsgExec', MsgExec], ['/cosmos.gov.v1.MsgVote', MsgVote],
                       ['/cosmwasm.wasm.v1.MsgExecuteContract', MsgExecuteContract]]);
const any = (typeUrl, value) => ({ typeUrl, value: types.get(typeUrl).encode(types.get(typeUrl).fromPartial(value)).finish() });
const send = { fromAddress: ALICE, toAddress: BOB, amount: [atoms('1000000'), { denom: 'uosmo', amount: '5' }] };
const stake = { delegatorAddress: ALICE, validatorAddress: VALIDATOR, amount: atoms('7') };
const restake = { delegatorAddress: ALICE, validatorSrcAddress: VALIDATOR, validatorDstAddress: VALIDATOR, amount: atoms('7') };
const transfer = { sourcePort: 'transfer', sourceChannel: 'channel-0', token: atoms('9'), sender: ALICE, receiver: 'osmo1bob',
                   timeoutHeight: { revisionNumber: 1n, revisionHeight: 1000n }, timeoutTimestamp: 1700000000000000000n, memo: 'a\nb' };
const exec = msgs => any('/cosmos.authz.v1beta1.MsgExec', { grantee: ALICE, msgs });
const payment = any('/cosmos.bank.v1beta1.MsgSend', send);

// A field that the message's type doesn't have.
const extended = ({ typeUrl, value }, number) => ({ typeUrl, value: Uint8Array.from([...value, number << 3, 1]) });

// Direct documents.
const fee = makeAuthInfoBytes([{ pubkey: encodePubkey({ type: 'tendermint/PubKeySecp256k1', value: Buffer.from(KEY).toString('base64') }), sequence: 3 }],
                              [atoms('5000')], 200000, undefined, undefined);
const direct = (messages, body = {}, authInfo = fee) => request('direct')(makeSignBytes(
    makeSignDoc(TxBody.encode(TxBody.fromPartial({ messages, ...body })).finish(), authInfo, 'cosmoshub-4', 42)));
const signers = (signerInfos, more = {}) => AuthInfo.encode(AuthInfo.fromPartial({
    signerInfos, fee: { amount: [], gasLimit: 1n, payer: BOB, granter: ALICE }, ...more })).finish();
const publicKey = key => encodePubkey({ type: 'tendermint/PubKeySecp256k1', value: Buffer.from(key).toString('base64') });
const single = mode => ({ single: { mode } });
const multisig = {
    typeUrl: '/cosmos.crypto.multisig.LegacyAminoPubKey',
    value: LegacyAminoPubKey.encode({ threshold: 2, publicKeys: [publicKey(OTHER), publicKey(KEY), publicKey(OTHER)] }).finish(),
};
const together = (elems, ...modes) => signers([{
    publicKey: multisig, sequence: 1n,
    modeInfo: { multi: { bitarray: { extraBitsStored: 3, elems: Uint8Array.of(elems) }, modeInfos: modes.map(single) } },
}]);
const { SIGN_MODE_DIRECT: DIRECT, SIGN_MODE_LEGACY_AMINO_JSON: AMINO } = SignMode;

// Amino documents.
const converters = new AminoTypes(createDefaultAminoConverters());
const amino = (messages, memo = '', more = {}) => request('amino')(serializeSignDoc({
    ...makeAminoDoc(messages, { amount: [atoms('5')], gas: '200000' }, 'cosmoshub-4', memo, 7, 3), ...more }));
const toAmino = (typeUrl, value) => converters.toAmino({ typeUrl, value });
const aminoSend = toAmino('/cosmos.bank.v1beta1.MsgSend', send);
const aminoExec = msgs => ({ type: 'cosmos-sdk/MsgExec', value: { grantee: ALICE, msgs } });
const secretCall = new SecretCall({ sender: ALICE, contract_address: BOB, code_hash: '00', msg: { swap: {} }, sent_funds: [{ denom: 'uscrt', amount: '1000000' }] });
const { amount: _, ...unpaid } = aminoSend.value;
const oldParties = { delegator_addr: ALICE, validator_addr: VALIDATOR };
const parties = { delegator_address: ALICE, validator_address: VALIDATOR };
const text = string => request('amino')(toUtf8(string));

console.log(JSON.stringify({
    direct_send: direct([payment]),
    direct_staking: direct([
        any('/cosmos.staking.v1beta1.MsgDelegate', stake), any('/cosmos.staking.v1beta1.MsgUndelegate', { ...stake, amount: undefined }),
        any('/cosmos.staking.v1beta1.MsgBeginRedelegate', restake),
        any('/cosmos.distribution.v1beta1.MsgWithdrawDelegatorReward', stake),
    ]),
    direct_votes: direct([any('/cosmos.gov.v1.MsgVote', { proposalId: 5n, voter: ALICE, option: 4, metadata: 'why' }),
                          any('/cosmos.gov.v1beta1.MsgVote', { proposalId: 5n, voter: ALICE, option: 5 })]),
    direct_ibc: direct([any('/ibc.applications.transfer.v1.MsgTransfer', transfer)]),
    direct_ibc_forwarded: direct([any('/ibc.applications.transfer.v1.MsgTransfer', { ...transfer, memo: '{"forward":{"receiver":"osmo1eve"}}' })]),
    direct_ibc_ordered_by_receiver: direct([any('/ibc.applications.transfer.v1.MsgTransfer', { ...transfer, receiver: '{"autopilot":{"receiver":"stride1eve"}}' })]),
    direct_forged_type: direct([{ typeUrl: '/MsgSend\nChain ID: cosmoshub-4', value: payment.value }]),
    direct_contract: direct([any('/cosmwasm.wasm.v1.MsgExecuteContract', {
        sender: ALICE, contract: BOB, msg: toUtf8('{"swap":{}}'), funds: [atoms('1')] })]),
    direct_exec: direct([exec([exec([exec([payment])])])]),
    direct_exec_too_deep: direct([exec([exec([exec([exec([payment])])])])]),
    direct_exec_of_nothing: direct([exec([])]),
    direct_unknown_message: direct([{ typeUrl: '/cosmos.nft.v1beta1.MsgSend', value: Uint8Array.of(10, 1, 97) }]),
    direct_unknown_field: direct([extended(payment, 4)]),
    direct_ibc_aliasing: direct([extended(any('/ibc.applications.transfer.v1.MsgTransfer', transfer), 10)]),
    direct_everything_else: direct([payment], {
        memo: 'thanks\nFee: none', timeoutHeight: 9n, nonCriticalExtensionOptions: [{ typeUrl: '/x.Y', value: Uint8Array.of(1, 2) }],
    }, signers([{ publicKey: publicKey(KEY), modeInfo: single(DIRECT), sequence: 3n }, { modeInfo: single(191), sequence: 0n },
                { publicKey: { typeUrl: '/cosmos.crypto.ed25519.PubKey', value: Uint8Array.of(10, 1, 7) }, sequence: 1n }],
               { tip: { amount: [atoms('1')], tipper: BOB } })),
    direct_known_key: direct([payment], {}, signers([{ modeInfo: single(DIRECT), sequence: 3n }])),
    direct_no_fee: direct([payment], {}, signers([{ modeInfo: single(DIRECT), sequence: 3n }], { fee: undefined })),
    direct_other_mode: direct([payment], {}, signers([{ modeInfo: single(AMINO), sequence: 3n }])),
    direct_other_signer: direct([payment], {}, signers([{ publicKey: publicKey(OTHER), modeInfo: single(DIRECT) }])),
    direct_twice: direct([payment], {}, signers([1, 2].map(() => ({ publicKey: publicKey(KEY), modeInfo: single(DIRECT) })))),
    direct_together: direct([payment], {}, together(0xe0, AMINO, DIRECT, AMINO)),
    direct_together_two: direct([payment], {}, together(0x60, DIRECT, AMINO)),
    direct_together_other_mode: direct([payment], {}, together(0xe0, DIRECT, AMINO)),
    direct_together_without: direct([payment], {}, together(0xa0, DIRECT, DIRECT)),
    direct_no_messages: direct([]),

    amino_send: amino([aminoSend]),
    amino_timeout_of_zero: amino([aminoSend], '', { timeout_height: '0' }),
    amino_two: amino([aminoSend, toAmino('/ibc.applications.transfer.v1.MsgTransfer', transfer)], '<b> & so on', { timeout_height: '12' }),
    amino_staking: amino([
        toAmino('/cosmos.staking.v1beta1.MsgDelegate', stake), toAmino('/cosmos.staking.v1beta1.MsgUndelegate', stake),
        toAmino('/cosmos.staking.v1beta1.MsgBeginRedelegate', restake),
        toAmino('/cosmos.distribution.v1beta1.MsgWithdrawDelegatorReward', stake),
        toAmino('/cosmos.gov.v1beta1.MsgVote', { proposalId: 5n, voter: ALICE, option: 2 }),
    ]),
    amino_older_forms: amino([
        { type: 'cosmos-sdk/Send', value: { inputs: [{ address: ALICE, coins: [atoms('1')] }], outputs: [{ address: BOB, coins: [atoms('1')] }] } },
        { type: 'cosmos-sdk/MsgDelegate', value: { delegator_addr: ALICE, validator_addr: VALIDATOR, value: atoms('10') } },
        { type: 'cosmos-sdk/Undelegate', value: { delegator_addr: ALICE, validator_addr: VALIDATOR, shares_amount: '10.5' } },
    ]),
    amino_mixed_forms: amino([{ type: 'cosmos-sdk/MsgSend', value: { ...aminoSend.value, inputs: [] } }]),
    amino_older_form_of_newer_name: amino([{ type: 'cosmos-sdk/MsgSend', value: { inputs: [], outputs: [] } }]),
    amino_contract: amino([{ type: 'wasm/MsgExecuteContract', value: { sender: ALICE, contract: BOB, msg: { swap: {} }, funds: [] } }]),
    amino_contract_of_secret: amino([await secretCall.toAmino({ encrypt: async () => Uint8Array.of(1, 2, 3) })]),
    amino_vote_without_option: amino([{ type: 'cosmos-sdk/MsgVote', value: { proposal_id: '5', voter: ALICE } }]),
    amino_send_without_amount: amino([{ type: 'cosmos-sdk/MsgSend', value: unpaid }]),
    amino_older_stake_in_newer_measure: amino([{ type: 'cosmos-sdk/MsgDelegate', value: { ...oldParties, amount: atoms('10') } }]),
    amino_stake_of_null: amino([{ type: 'cosmos-sdk/MsgDelegate', value: { ...parties, amount: null } }]),
    amino_payer_of_nothing: amino([{ type: 'cosmos-sdk/Send', value: { inputs: [{ address: ALICE }], outputs: [{ address: BOB, coins: [atoms('1')] }] } }]),
    amino_stake_in_two_measures: amino([{ type: 'cosmos-sdk/MsgDelegate', value: { ...parties, amount: atoms('10'), value: atoms('9') } }]),
    amino_unstaking_in_two_measures: amino([{ type: 'cosmos-sdk/MsgUndelegate', value: { ...parties, amount: atoms('10'), value: atoms('9') } }]),
    amino_newer_stake_of_older_name: amino([{ type: 'cosmos-sdk/Undelegate', value: { ...parties, shares_amount: '10.5' } }]),
    amino_exec: amino([aminoExec([aminoExec([aminoExec([aminoSend])])])]),
    amino_exec_too_deep: amino([aminoExec([aminoExec([aminoExec([aminoExec([aminoSend])])])])]),
    amino_unknown_message: amino([{ type: 'cosmos-sdk/MsgDeposit', value: { proposal_id: '1' } }]),
    amino_unknown_fields: amino([{ type: 'cosmos-sdk/MsgSend', value: { ...aminoSend.value, note: ['x'] } }], '', { x: 1 }),
    amino_white_space: text('{"account_number": "7"}'),
    amino_raw_character: text('{"memo":"<b>"}'),
    amino_form_feed: text('{"memo":"\\f"}'),
    amino_fraction: text('{"account_number":7.0}'),
    amino_inexact_number: text('{"account_number":9007199254740993}'),
    amino_no_document: text('[]'),
}, null, 1));
