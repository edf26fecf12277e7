// Writes vectors.json: one message for each kind of intent, and the same message as each kind of wallet signs it. The
// verifier's own schema has approved them all, and the SDK has made the digests.
// Run it in a folder outside of this tree where `npm install @defuse-protocol/intents-sdk @noble/curves @noble/hashes
// bs58` has been done:
//     node make_vectors.mjs > vectors.json
import { createRequire } from 'node:module';
import { DefusePayloadFor_DefuseIntentsValidator, MultiPayloadValidator } from '@defuse-protocol/contract-types/validate';
import { ed25519 } from '@noble/curves/ed25519.js';
import { p256 } from '@noble/curves/nist.js';
import { secp256k1 } from '@noble/curves/secp256k1.js';
import { keccak_256 } from '@noble/hashes/sha3.js';
import { sha256 } from '@noble/hashes/sha2.js';
import bs58 from 'bs58';

const { computeIntentHash } = createRequire(import.meta.url)('@defuse-protocol/intents-sdk');
const hex = (bytes) => Buffer.from(bytes).toString('hex');
const utf8 = (text) => new TextEncoder().encode(text);
const keyed = (curve, bytes) => `${curve}:${bs58.encode(bytes)}`;
const secret = new Uint8Array(32).fill(1);
const edKey = ed25519.getPublicKey(secret);
const ethereumKey = secp256k1.getPublicKey(secret, false).slice(1);
const passkey = p256.getPublicKey(secret, false).slice(1);
const account = { ed25519: hex(edKey), secp256k1: '0x' + hex(keccak_256(ethereumKey).slice(-20)),
                  p256: '0x' + hex(keccak_256(new Uint8Array([...utf8('p256'), ...passkey])).slice(-20)) };

const USDC = 'nep141:eth-0xa0b86991c6218b36c1d19d4a2e9eb0ce3606eb48.omft.near';
const nonce = Buffer.from(new Uint8Array(32).fill(7)).toString('base64');
const message = (intents, signer_id = 'alice.near') =>
    ({ signer_id, verifying_contract: 'intents.near', deadline: '2035-01-01T00:00:00.000Z', nonce, intents });
const stateInit = { version: 'v1', code: { account_id: 'global.near' }, data: { YWxwaGE: 'MQ==' } };

const kinds = {
    add_public_key: { public_key: keyed('p256', passkey) },
    remove_public_key: { public_key: keyed('ed25519', edKey) },
    transfer: { receiver_id: 'bob.near', tokens: { [USDC]: '1500000', 'nep141:wrap.near': '1', 'nep245:multi.near:7': '42' },
                memo: '50% off\n' },
    transfer_call: { intent: 'transfer', receiver_id: 'bob.near', tokens: { [USDC]: '1' }, msg: '', min_gas: '30000000000000',
                     state_init: stateInit },
    ft_withdraw: { token: 'wrap.near', receiver_id: 'bob.near', amount: '2250000000000000000000000', msg: 'call',
                   storage_deposit: '1250000000000000000000' },
    ft_withdraw_bridge: { intent: 'ft_withdraw', token: 'eth.omft.near', receiver_id: 'eth.omft.near', amount: '1000000000000000000',
                          memo: 'WITHDRAW_TO:0x52908400098527886E0F7030069857D2E4169EE7' },
    nft_withdraw: { token: 'art.near', receiver_id: 'bob.near', token_id: 'é:1' },
    mt_withdraw: { token: 'multi.near', receiver_id: 'bob.near', token_ids: ['7', '8'], amounts: ['1', '2'] },
    native_withdraw: { receiver_id: 'bob.near', amount: '500000000000000000000000' },
    storage_deposit: { contract_id: 'wrap.near', deposit_for_account_id: 'bob.near', amount: '1250000000000000000000' },
    token_diff: { diff: { 'nep141:wrap.near': '-1000000000000000000000000', [USDC]: '4200000' }, referral: 'shop.near' },
    set_auth_by_predecessor_id: { enabled: true },
    auth_call: { contract_id: 'app.near', msg: '', attached_deposit: '1', state_init: stateInit },
    imt_mint: { receiver_id: 'bob.near', tokens: { points: '10' }, memo: 'thanks' },
    imt_burn: { minter_id: 'shop.near', tokens: { points: '3' } },
};
const messages = {};
for (const [name, intent] of Object.entries(kinds)) {
    messages[name] = message([{ intent: name, ...intent }]);
    const { issues } = await DefusePayloadFor_DefuseIntentsValidator['~standard'].validate(messages[name]);
    if (issues)
        console.error(name, JSON.stringify(issues));
}

const transfer = [{ intent: 'transfer', receiver_id: 'bob.near', tokens: { [USDC]: '1000000000' } }];
const text = (signer) => JSON.stringify(message(transfer, signer));
const digestOf = async (payload) => bs58.decode(await computeIntentHash(payload));
const withEd25519 = async (payload, bytes) => ({ ...payload, public_key: keyed('ed25519', edKey),
    signature: keyed('ed25519', ed25519.sign(bytes ?? await digestOf(payload), secret)) });
const recoverable = async (payload) => {
    const [id, ...rs] = secp256k1.sign(await digestOf(payload), secret, { prehash: false, format: 'recovered' });
    return { ...payload, signature: keyed('secp256k1', new Uint8Array([...rs, id])) };
};

const { verifying_contract, nonce: _, ...content } = message(transfer, account.ed25519);
const nep413 = { message: JSON.stringify(content), nonce, recipient: verifying_contract };
const passkeyText = text(account.p256);
const challenge = Buffer.from(sha256(utf8(passkeyText))).toString('base64url');
const withPasskey = (flags, client = {}) => {
    const json = JSON.stringify({ type: 'webauthn.get', challenge, origin: 'https://example.com', ...client });
    const authenticator = new Uint8Array([...sha256(utf8('example.com')), flags, 0, 0, 0, 1]);
    const assertion = new Uint8Array([...authenticator, ...sha256(utf8(json))]);
    return { standard: 'webauthn', payload: passkeyText, public_key: keyed('p256', passkey),
             signature: keyed('p256', p256.sign(assertion, secret, { lowS: true })), client_data_json: json,
             authenticator_data: Buffer.from(authenticator).toString('base64url') };
};
const signed = {
    nep413: await withEd25519({ standard: 'nep413', payload: nep413 }),
    erc191: await recoverable({ standard: 'erc191', payload: text(account.secp256k1) }),
    tip191: await recoverable({ standard: 'tip191', payload: text(account.secp256k1) }),
    raw_ed25519: await withEd25519({ standard: 'raw_ed25519', payload: text(account.ed25519) }, utf8(text(account.ed25519))),
    webauthn: withPasskey(5),
    ton_connect: await withEd25519({ standard: 'ton_connect', address: '0:' + '11'.repeat(32), domain: 'example.com',
                                     timestamp: 1747759882, payload: { type: 'text', text: text(account.ed25519) } }),
    sep53: await withEd25519({ standard: 'sep53', payload: text(account.ed25519) }),
};
// Signed as well, but for an account that another key belongs to, or with a JSON key that the message may not have.
signed.other_account = await withEd25519({ standard: 'sep53', payload: text(account.secp256k1) });
signed.undeclared_key = await withEd25519({ standard: 'sep53', payload: text('alice.near').replace(/}$/, ',"x":1}') });
for (const [name, payload] of Object.entries(signed)) {
    const { issues } = await MultiPayloadValidator['~standard'].validate(payload);
    if (issues)
        console.error(name, JSON.stringify(issues));
}
// Good signatures over assertions that the verifier refuses.
const refused = { nobody_present: withPasskey(4), backed_up_but_not_eligible: withPasskey(0x15),
                  registration: withPasskey(5, { type: 'webauthn.create' }), other_text: withPasskey(5, { challenge: 'AAAA' }),
                  without_origin: withPasskey(5, { origin: undefined }) };

// Metadata of a token, signed by a key for each chain that the token could come from.
const sized = (...parts) => parts.flatMap((part) => {
    const bytes = typeof part === 'string' ? utf8(part) : part;
    const length = Buffer.alloc(8);
    length.writeBigUInt64LE(BigInt(bytes.length));
    return [...length, ...bytes];
});
const metadata = (chain, algorithm, asset, value) => {
    const context = new Uint8Array(sized('NEAR_MAINNET', asset));
    const prehash = sha256(new Uint8Array(sized('quorvant-metadata-v1', chain + '-token-metadata', context, value)));
    const [public_key, signature] = algorithm === 'ed25519'
        ? [edKey, ed25519.sign(prehash, secret)]
        : [secp256k1.getPublicKey(secret), secp256k1.sign(prehash, secret, { prehash: false, format: 'der' })];
    return { asset, value, algorithm, public_key: hex(public_key), signature: hex(signature) };
};
const value = '{"symbol":"GOLD","decimals":3}';
const token_metadata = { 1: metadata('near', 'ed25519', 'nep141:gold.near', value),
                         2: metadata('ethereum', 'secp256k1', 'nep141:gold.near', value),
                         3: metadata('solana', 'ed25519', 'nep141:gold.near', value) };
console.log(JSON.stringify({ messages, signed, refused, token_metadata }, null, 1));
