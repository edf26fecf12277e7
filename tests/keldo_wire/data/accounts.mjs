// Makes accounts.json, and the records of accounts in records/, independently of this system's own code. Run it in a
// folder of its own:
//   npm install cbor2@2 @noble/curves @noble/hashes @scure/base @scure/bip32 @scure/btc-signer && cp .../accounts.mjs . && node accounts.mjs TARGET
import { createHash } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { weierstrass } from '@noble/curves/abstract/weierstrass.js';
import { secp256k1 } from '@noble/curves/secp256k1.js';
import { jubjub } from '@noble/curves/misc.js';
import { blake2b } from '@noble/hashes/blake2.js';
import { ripemd160 } from '@noble/hashes/legacy.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { keccak_256, sha3_256 } from '@noble/hashes/sha3.js';
import { base58, bech32, bech32m, createBase58check } from '@scure/base';
import { HDKey } from '@scure/bip32';
import { NETWORK, TEST_NETWORK, p2sh, p2tr, p2wpkh } from '@scure/btc-signer';
import { encode as cbor, Tag } from 'cbor2';

const hex = (bytes) => Buffer.from(bytes).toString('hex');
const join = (...pieces) => Uint8Array.from(Buffer.concat(pieces.map((piece) => Buffer.from(piece))));
const littleEndian = (number, size = 32) =>
    Uint8Array.from({ length: size }, (_, i) => Number((BigInt(number) >> BigInt(8 * i)) & 255n));

const wallet = HDKey.fromMasterSeed(Uint8Array.from({ length: 32 }, (_, i) => 255 - i));

function account(path, index) {
    const key = wallet.derive(path);
    return { path, index, key, receiving: key.deriveChild(0).deriveChild(index).publicKey };
}

const bitcoin = account("m/84'/0'/3'", 7);
const taproot = account("m/86'/1'/0'", 0);
const zcash = account("m/44'/133'/2'", 5);

// F4Jumble: an unbalanced Feistel network of four rounds.
function jumble(bytes) {
    const size = Math.min(64, Math.floor(bytes.length / 2));
    const hash = (name, round, block, dkLen, input) =>
        blake2b(input, { dkLen, personalization: join(Buffer.from('UA_F4Jumble_' + name), [round, block, 0]) });
    const xor = (a, b) => a.map((byte, i) => byte ^ b[i]);
    const G = (round, input) =>
        join(...Array.from({ length: Math.ceil(bytes.length / 64) }, (_, block) => hash('G', round, block, 64, input)));
    const a = bytes.slice(0, size);
    const x = xor(bytes.slice(size), G(0, a));
    const y = xor(a, hash('H', 0, 0, size, x));
    const d = xor(x, G(1, y));
    return join(xor(y, hash('H', 1, 0, size, d)), d);
}

const item = (typecode, content, size = [content.length]) => join([typecode], size, content);
const viewingKey = (items, { prefix = 'uview', padding = prefix, codec = bech32m } = {}) =>
    codec.encode(prefix, codec.toWords(jumble(join(...items, Buffer.from(padding.padEnd(16, '\0'))))), false);

const J = jubjub.Point;
const q = J.Fp.ORDER;
const pallas = weierstrass({
    p: 0x40000000000000000000000000000000224698fc094cf91b992d30ed00000001n,
    n: 0x40000000000000000000000000000000224698fc0994a8dd8c46eb2100000001n,
    h: 1n,
    a: 0n,
    b: 5n,
    Gx: 0x40000000000000000000000000000000224698fc094cf91b992d30ed00000000n,
    Gy: 2n,
});
const isPallasX = (x) => {
    try {
        pallas.fromHex('02' + x.toString(16).padStart(64, '0'));
        return true;
    } catch {
        return false;
    }
};

// The point with this v and either u, or nothing.
const jubjubPoint = (v) => {
    try {
        return J.fromBytes(littleEndian(v));
    } catch {
        return undefined;
    }
};
const first = (test) => {
    for (let number = 2n; ; ++number)
        if (test(number)) return number;
};
const outsideGroup = jubjubPoint(first((v) => jubjubPoint(v) && !jubjubPoint(v).isTorsionFree()));
const torsion = outsideGroup.multiply(J.Fn.ORDER - 1n).add(outsideGroup); // of order 2, 4 or 8

const ak = J.BASE.multiply(1234n);
const nk = J.BASE.multiply(5678n);
const ovkAndDk = Buffer.alloc(64, 0x5a);
const sapling = (a = ak.toBytes(), n = nk.toBytes()) => item(2, join(a, n, ovkAndDk));
const point = pallas.BASE.multiply(4321n).toAffine().x;
const orchard = (x = point, n = 99n, rivk = 77n) =>
    item(3, join(littleEndian(x), littleEndian(n), littleEndian(rivk)));
const transparent = item(0, join(zcash.key.chainCode, zcash.key.publicKey));

const whole = [transparent, sapling(), orchard()];
const mnemonicSeed = '5eb00bbddcf069084889a8ab9155568165f5c453ccb85e70811aaed6f6da5fc19a5ac40b389cd370d086206dec8aa6c43daea6690f20ad3d8d48b2d2ce9e38e4';
const phone = HDKey.fromMasterSeed(Buffer.from(mnemonicSeed, 'hex')).derive("m/44'/133'/0'");
const viewing_keys = [
    ['whole', 'valid', viewingKey(whole)],
    ['of the test phone', 'valid', viewingKey([item(0, join(phone.chainCode, phone.publicKey)), sapling(), orchard()])],
    ['of the test network', 'another network', viewingKey(whole, { prefix: 'uviewtest' })],
    ['without a transparent part', 'valid', viewingKey([sapling(), orchard()])],
    ['without Sapling', 'valid', viewingKey([transparent, orchard()])],
    ['without Orchard', 'valid', viewingKey([transparent, sapling()])],
    ['Orchard alone', 'valid', viewingKey([orchard()])],
    ['with a script hash', 'valid', viewingKey([item(1, [1, 2, 3]), sapling(), orchard()])],
    ['with an unknown item', 'valid', viewingKey([...whole, item(0x20, Buffer.alloc(60))])],
    ['with an unknown item that binds', 'invalid', viewingKey([...whole, item(0xe5, [1])])],
    ['transparent alone', 'invalid', viewingKey([transparent])],
    ['both transparent kinds', 'invalid', viewingKey([transparent, item(1, [1]), sapling(), orchard()])],
    ['out of order', 'invalid', viewingKey([transparent, orchard(), sapling()])],
    ['one item twice', 'invalid', viewingKey([sapling(), sapling()])],
    ['a size in its long form', 'invalid', viewingKey([transparent, item(2, sapling().slice(2), [253, 128, 0])])],
    ['an item cut short', 'invalid', viewingKey([transparent, sapling().slice(0, 100)])],
    ['wrong padding', 'invalid', viewingKey(whole, { padding: 'uviewtest' })],
    ['the older checksum', 'invalid', viewingKey(whole, { codec: bech32 })],
    ['transparent key off the curve', 'invalid', viewingKey([item(0, join(Buffer.alloc(32), [2], Buffer.alloc(32))), sapling()])],
    ['ak outside the prime group', 'invalid', viewingKey([sapling(ak.add(torsion).toBytes())])],
    ['ak of small order', 'invalid', viewingKey([sapling(torsion.toBytes())])],
    ['ak of order 2', 'invalid', viewingKey([sapling(littleEndian(q - 1n))])],
    ['ak neutral', 'invalid', viewingKey([sapling(littleEndian(1n))])],
    ['ak off the curve', 'invalid', viewingKey([sapling(littleEndian(first((v) => !jubjubPoint(v))))])],
    ['nk neutral', 'valid', viewingKey([sapling(undefined, littleEndian(1n))])],
    ['nk neutral with a sign', 'invalid', viewingKey([sapling(undefined, littleEndian(1n + (1n << 255n)))])],
    ['nk neutral, not reduced', 'invalid', viewingKey([sapling(undefined, littleEndian(1n + q))])],
    ['nk outside the prime group', 'invalid', viewingKey([sapling(undefined, nk.add(torsion).toBytes())])],
    ['Orchard ak off the curve', 'invalid', viewingKey([orchard(first((x) => !isPallasX(x)))])],
    ['Orchard ak not reduced', 'invalid', viewingKey([orchard(first(isPallasX) + pallas.Fp.ORDER)])],
    ['Orchard ak with a sign', 'invalid', viewingKey([orchard(point + (1n << 255n))])],
    ['Orchard ak neutral', 'invalid', viewingKey([orchard(0n)])],
    ['Orchard nk not reduced', 'invalid', viewingKey([orchard(point, pallas.Fp.ORDER)])],
    ['Orchard rivk not reduced', 'invalid', viewingKey([orchard(point, 99n, pallas.Fn.ORDER)])],
].map(([name, outcome, text]) => ({ name, outcome, text }));

const map = (fields) =>
    new Map(Object.entries(fields).flatMap(([key, value]) => (value === undefined ? [] : [[Number(key), value]])));
const keyPath = (path, fingerprint) => {
    const steps = path.split('/').slice(1);
    const components = steps.flatMap((step) => [parseInt(step), step.endsWith("'")]);
    return new Tag(304, map({ 1: components, 2: fingerprint }));
};
const hdKey = (path, { key, chain, coin, network, fingerprint, name }) =>
    map({
        3: key,
        4: chain,
        5: coin === undefined ? undefined : new Tag(305, map({ 1: coin, 2: network })),
        6: keyPath(path, fingerprint),
        9: name,
    });
const descriptor = (script, { path, key }, use) => {
    const fingerprint = wallet.fingerprint;
    const inner = hdKey(path, { key: key.publicKey, chain: key.chainCode, fingerprint, ...use });
    return map({ 1: fingerprint, 2: [new Tag(308, new Tag(script, new Tag(303, inner)))] });
};
const zcashAccount = map({
    1: new Uint8Array(32).fill(7),
    2: [new Tag(49203, map({ 1: viewingKey(whole), 2: 2, 3: 'Savings' }))],
});

const fixed = (path) => wallet.derive(path);
const ethereum = fixed("m/44'/60'/0'/0/3");
const ed25519 = new Uint8Array(32).fill(0xed);
const mlDsa = new Uint8Array(1952).fill(0x65);
const p256 = Uint8Array.from(Buffer.from('036b17d1f2e12c4247f8bce6e563a440f277037d812deb33a0f4a13945d898c296', 'hex'));
const pqKey = (path) => map({ 1: 1, 2: mlDsa, 3: keyPath(path), 4: 'Savings' });

const hash160 = (key) => ripemd160(sha256(key));
const base58check = (version, hash) => createBase58check(sha256).encode(join(version, hash));
const ethereumHash = (key) => keccak_256(secp256k1.Point.fromBytes(key).toBytes(false).slice(1)).slice(12);
const ethereumAddress = (key) => {
    const digits = hex(ethereumHash(key));
    const marks = hex(keccak_256(Buffer.from(digits)));
    return '0x' + [...digits].map((c, i) => (marks[i] >= '8' ? c.toUpperCase() : c)).join('');
};
const cosmosAddress = (hash) => bech32.encode('cosmos', bech32.toWords(hash));

// The text by which each kind of account receives.
const receivesAt = {
    'bitcoin 84': (key, network) => p2wpkh(key, network).address,
    'bitcoin 86': (key, network) => p2tr(key.slice(1), undefined, network).address,
    'bitcoin 49': (key, network) => p2sh(p2wpkh(key, network), network).address,
    'zcash 44': (key, network) => base58check(network === NETWORK ? [0x1c, 0xb8] : [0x1d, 0x25], hash160(key)),
    'ethereum 44': ethereumAddress,
    'tron 44': (key) => base58check([0x41], ethereumHash(key)),
    'cosmos 44': (key) => cosmosAddress(key.length === 33 ? hash160(key) : sha256(key).slice(0, 20)),
    'cosmos 83696968': (key) => cosmosAddress(sha256(key).slice(0, 20)),
    'near 44': (key) => (key.length === 32 ? 'ed25519:' + base58.encode(key) : nearHandle(key)),
    'near 83696968': (key) => nearHandle(key),
    'solana 44': base58.encode,
    'sui 44': (key) => '0x' + hex(blake2b(join([0], key), { dkLen: 32 })),
    'sui 74': (key) => '0x' + hex(blake2b(join([2], key), { dkLen: 32 })),
};
const nearHandle = (key) =>
    'ml-dsa-65-hash:' + base58.encode(sha3_256(join(Buffer.from('near:ml-dsa-65-pubkey-hash:v1'), key)));

// Chain, key scheme, path, account, key, and what differs from the usual.
const exports = [
    ['bitcoin', 'secp256k1', "m/84'/0'/3'/0/7", 3, bitcoin.receiving, { index: 7, body: ['crypto-account', descriptor(404, bitcoin)] }],
    ['bitcoin', 'secp256k1', "m/86'/1'/0'/0/0", 0, taproot.receiving, { testnet: true, body: ['crypto-account', descriptor(409, taproot, { coin: 0, network: 1, name: 'Savings' })] }],
    ['bitcoin', 'secp256k1', "m/49'/0'/0'/0/1", 0, bitcoin.receiving, { index: 1 }],
    ['zcash', 'secp256k1', "m/44'/133'/2'/0/5", 2, zcash.receiving, { index: 5, body: ['zcash-accounts', zcashAccount] }],
    ['zcash', 'secp256k1', "m/44'/1'/2'/0/5", 2, zcash.receiving, { index: 5, testnet: true }],
    ['ethereum', 'secp256k1', "m/44'/60'/0'/0/3", 3, ethereum.publicKey, { body: ['crypto-hdkey', hdKey("m/44'/60'/0'/0/3", { key: ethereum.publicKey, chain: ethereum.chainCode, coin: 60 })] }],
    ['tron', 'secp256k1', "m/44'/195'/0'/0/1", 1, ethereum.publicKey, {}],
    ['cosmos', 'secp256k1', "m/44'/118'/0'/0/0", 0, ethereum.publicKey, {}],
    ['cosmos', 'ml-dsa-65-cosmos-sdk-import', "m/44'/118'/0'/0/4", 4, mlDsa, {}],
    ['cosmos', 'ml-dsa-65-pqhd', "m/83696968'/505153'/118'/201'/4'/0'", 4, mlDsa, {}],
    ['near', 'ml-dsa-65-pqhd', "m/83696968'/505153'/397'/201'/0'/0'", 0, mlDsa, { isKey: true }],
    ['near', 'ml-dsa-65-nep649-draft', "m/44'/397'/9'", 9, mlDsa, { isKey: true, body: ['keldo-pq-public-key', pqKey("m/44'/397'/9'")] }],
    ['near', 'ed25519', "m/44'/397'/0'", 0, ed25519, { isKey: true }],
    ['solana', 'ed25519', "m/44'/501'/2'/0'", 2, ed25519, { body: ['crypto-hdkey', hdKey("m/44'/501'/2'/0'", { key: ed25519, coin: 501 })] }],
    ['sui', 'ed25519', "m/44'/784'/0'/0'/0'", 0, ed25519, {}],
    ['sui', 'secp256r1', "m/74'/784'/1'/0/0", 1, p256, {}],
].map(([chain, scheme, path, number, key, { index = 0, testnet = false, isKey = false, body }]) => {
    const value = receivesAt[`${chain} ${parseInt(path.slice(2))}`](key, testnet ? TEST_NETWORK : NETWORK);
    const record = map({
        1: 1,
        2: body ? 1 : 0,
        3: chain,
        4: testnet,
        5: 'Savings',
        6: number,
        7: path,
        8: index,
        9: value,
        10: isKey,
        11: key,
        12: body && map({ 1: body[0], 2: cbor(body[1]) }),
        13: scheme,
    });
    const identity = ['keldo-address-id-v2', chain, testnet, scheme, path, index, key, value];
    return {
        name: `${chain} ${path}`,
        address_id: createHash('sha256').update(cbor(identity)).digest('hex'),
        body: hex(cbor(record)),
    };
});

const body = (name) => Buffer.from(exports.find((row) => row.name === name).body, 'hex');
const address = "bitcoin m/49'/0'/0'/0/1";
const entries = [address, "tron m/44'/195'/0'/0/1", "sui m/74'/784'/1'/0/0"].map((name) => new Uint8Array(body(name)));
const metadata = [{ 1: 'Grüße 👋' }, {}, { 1: 'Savings', 2: 'Family', 3: '0123456789abcdef'.repeat(2) }];

const target = process.argv[2];
const transparent_key = { key: hex(zcash.key.publicKey), chain_code: hex(zcash.key.chainCode) };
writeFileSync(`${target}/accounts.json`, JSON.stringify({ exports, transparent_key, viewing_keys }, null, 1) + '\n');
const records = {
    'crypto-account': cbor(descriptor(409, taproot, { coin: 0, network: 1, name: 'Savings' })),
    'crypto-hdkey': cbor(hdKey("m/44'/501'/2'/0'", { key: ed25519, coin: 501 })),
    'keldo-account-export': body("bitcoin m/86'/1'/0'/0/0"),
    'keldo-account-export.least': body(address),
    'keldo-address-sync': cbor(map({ 1: 2, 2: entries, 3: metadata.map(map) })),
    'keldo-address-sync.1': cbor(map({ 1: 1, 2: entries })),
};
for (const [name, content] of Object.entries(records)) writeFileSync(`${target}/records/${name}`, content);
