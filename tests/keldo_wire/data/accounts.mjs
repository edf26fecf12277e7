// Makes accounts.json, independently of this system's own code:
//   npm install @noble/curves @noble/hashes @scure/base @scure/bip32 && node accounts.mjs > accounts.json
import { weierstrass } from '@noble/curves/abstract/weierstrass.js';
import { jubjub } from '@noble/curves/misc.js';
import { blake2b } from '@noble/hashes/blake2.js';
import { bech32, bech32m } from '@scure/base';
import { HDKey } from '@scure/bip32';

const hex = (bytes) => Buffer.from(bytes).toString('hex');
const join = (...pieces) => Uint8Array.from(Buffer.concat(pieces.map((piece) => Buffer.from(piece))));
const littleEndian = (number, size = 32) =>
    Uint8Array.from({ length: size }, (_, i) => Number((BigInt(number) >> BigInt(8 * i)) & 255n));

const wallet = HDKey.fromMasterSeed(Uint8Array.from({ length: 32 }, (_, i) => 255 - i));

function account(path, index) {
    const key = wallet.derive(path);
    return {
        path,
        index,
        fingerprint: wallet.fingerprint,
        key: hex(key.publicKey),
        chain_code: hex(key.chainCode),
        receiving_key: hex(key.deriveChild(0).deriveChild(index).publicKey),
    };
}

const bitcoin = account("m/84'/0'/3'", 7);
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
const encode = (items, { prefix = 'uview', padding = prefix, codec = bech32m } = {}) =>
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
const transparent = item(0, join(Buffer.from(zcash.chain_code, 'hex'), Buffer.from(zcash.key, 'hex')));

const whole = [transparent, sapling(), orchard()];
const viewing_keys = [
    ['whole', 'valid', encode(whole)],
    ['of the test network', 'another network', encode(whole, { prefix: 'uviewtest' })],
    ['without a transparent part', 'valid', encode([sapling(), orchard()])],
    ['without Sapling', 'valid', encode([transparent, orchard()])],
    ['without Orchard', 'valid', encode([transparent, sapling()])],
    ['Orchard alone', 'valid', encode([orchard()])],
    ['with a script hash', 'valid', encode([item(1, [1, 2, 3]), sapling(), orchard()])],
    ['with an unknown item', 'valid', encode([...whole, item(0x20, Buffer.alloc(60))])],
    ['with an unknown item that binds', 'invalid', encode([...whole, item(0xe5, [1])])],
    ['transparent alone', 'invalid', encode([transparent])],
    ['both transparent kinds', 'invalid', encode([transparent, item(1, [1]), sapling(), orchard()])],
    ['out of order', 'invalid', encode([transparent, orchard(), sapling()])],
    ['one item twice', 'invalid', encode([sapling(), sapling()])],
    ['a size in its long form', 'invalid', encode([transparent, item(2, sapling().slice(2), [253, 128, 0])])],
    ['an item cut short', 'invalid', encode([transparent, sapling().slice(0, 100)])],
    ['wrong padding', 'invalid', encode(whole, { padding: 'uviewtest' })],
    ['the older checksum', 'invalid', encode(whole, { codec: bech32 })],
    ['transparent key off the curve', 'invalid', encode([item(0, join(Buffer.alloc(32), [2], Buffer.alloc(32))), sapling()])],
    ['ak outside the prime group', 'invalid', encode([sapling(ak.add(torsion).toBytes())])],
    ['ak of small order', 'invalid', encode([sapling(torsion.toBytes())])],
    ['ak of order 2', 'invalid', encode([sapling(littleEndian(q - 1n))])],
    ['ak neutral', 'invalid', encode([sapling(littleEndian(1n))])],
    ['ak off the curve', 'invalid', encode([sapling(littleEndian(first((v) => !jubjubPoint(v))))])],
    ['nk neutral', 'valid', encode([sapling(undefined, littleEndian(1n))])],
    ['nk neutral with a sign', 'invalid', encode([sapling(undefined, littleEndian(1n + (1n << 255n)))])],
    ['nk neutral, not reduced', 'invalid', encode([sapling(undefined, littleEndian(1n + q))])],
    ['nk outside the prime group', 'invalid', encode([sapling(undefined, nk.add(torsion).toBytes())])],
    ['Orchard ak off the curve', 'invalid', encode([orchard(first((x) => !isPallasX(x)))])],
    ['Orchard ak not reduced', 'invalid', encode([orchard(first(isPallasX) + pallas.Fp.ORDER)])],
    ['Orchard ak with a sign', 'invalid', encode([orchard(point + (1n << 255n))])],
    ['Orchard ak neutral', 'invalid', encode([orchard(0n)])],
    ['Orchard nk not reduced', 'invalid', encode([orchard(point, pallas.Fp.ORDER)])],
    ['Orchard rivk not reduced', 'invalid', encode([orchard(point, 99n, pallas.Fn.ORDER)])],
].map(([name, outcome, text]) => ({ name, outcome, text }));

console.log(JSON.stringify({ bitcoin, zcash, viewing_keys }, null, 1));
