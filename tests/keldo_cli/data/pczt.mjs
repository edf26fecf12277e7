// Makes pczt.json: PCZTs as a desktop sends them, with the answers of honest and of dishonest signers. No package writes
// the format or hashes such transactions, so both are written here from the format's and ZIP 244's own tables.
// npm install @noble/curves@2 @noble/hashes@2 @scure/bip32@2 @scure/bip39@2; node pczt.mjs
import { writeFileSync } from "node:fs";
import { secp256k1 } from "@noble/curves/secp256k1.js";
import { blake2b } from "@noble/hashes/blake2.js";
import { ripemd160 } from "@noble/hashes/legacy.js";
import { sha256 } from "@noble/hashes/sha2.js";
import { HDKey } from "@scure/bip32";
import { mnemonicToSeedSync } from "@scure/bip39";

const bytes = (...parts) => Buffer.concat(parts.flat(Infinity).map((part) => (typeof part === "string" ? Buffer.from(part, "hex") : Buffer.from(part))));
const fill = (length, value) => Buffer.alloc(length, value);
const hash160 = (data) => Buffer.from(ripemd160(sha256(data)));

// The encoding.
const byte = (value) => Buffer.from([Number(value)]);
function number(value) {
    const out = [];
    for (value = BigInt(value); value >= 128n; value >>= 7n)
        out.push(Number(value & 127n) | 128);
    return Buffer.from([...out, Number(value)]);
}
const signed = (value) => number(value < 0 ? -2n * BigInt(value) - 1n : 2n * BigInt(value));
const sized = (data) => bytes(number(data.length), data);
const option = (value, write = (data) => data) => (value === undefined ? byte(0) : bytes(byte(1), write(value)));
const list = (items, write) => bytes(number(items.length), items.map(write));
const none = byte(0); // an absent option, and an empty list or map
// A field that the second encoding may leave out.
const since2 = (encoding, value) => (encoding === 1 ? value ?? fill(32, 0) : option(value));

const map = (entries) => list(Object.entries(entries).sort(), ([key, value]) => bytes(key, sized(value)));
const input = (of) => bytes(of.txid, number(of.index), option(of.sequence, number), option(of.time, number), option(of.height, number),
    option(of.final, sized), number(of.value), sized(of.script), option(of.redeem, sized), map(of.signatures ?? {}), byte(of.type),
    list(Object.entries(of.paths ?? {}), ([key, indices]) => bytes(key, fill(32, 0x11), list(indices, number))), none, none, none, none, none);
const output = (of) => bytes(number(of.value), sized(of.script), none, none, none, none);
const sapling_spend = (of) => bytes(of.cv, of.nullifier, of.rk, none, option(of.signature), none, option(of.value, number), fill(9, 0));
const sapling_output = (of) => bytes(of.cv, of.cmu, of.key, sized(of.enc), sized(of.out), fill(9, 0));
const sapling = (of, encoding) => bytes(list(of.spends, sapling_spend), list(of.outputs, sapling_output), signed(of.sum), since2(encoding, of.anchor), option(of.bsk));
const action = (of, encoding) => bytes(since2(encoding, of.cv), since2(encoding, of.nullifier), since2(encoding, of.rk), option(of.signature), fill(10, 0),
    since2(encoding, of.cmx), of.key, encoding === 1 ? [] : byte(of.memo ?? 0), sized(of.enc), sized(of.out), option(of.recipient), fill(6, 0), none);
const orchard = (of, encoding, version) => bytes(list(of.actions, (each) => action(each, encoding)), byte(of.flags), number(of.sum < 0 ? -of.sum : of.sum),
    byte(of.sum < 0), since2(encoding, of.anchor), encoding === 1 ? [] : byte(version), none, none);
function encode(of, encoding) {
    const global = bytes(number(of.version), number(of.group), number(of.branch), option(of.fallback, number), number(of.expiry), number(133), byte(of.modifiable ?? 0), none);
    const transparent = bytes(list(of.inputs, input), list(of.outputs, output));
    const bundles = [transparent, sapling(of.sapling, encoding), orchard(of.orchard, encoding, 0)];
    if (encoding === 1)
        return bytes("50435a5401000000", global, bundles);
    // An empty Ironwood is left out; the others are there.
    return bytes("50435a5402000000", global, bundles.map((each) => option(each)), option(of.ironwood && orchard(of.ironwood, encoding, 1)));
}

// The digest.
const hash = (name, ...parts) => Buffer.from(blake2b(bytes(...parts), { dkLen: 32, personalization: typeof name === "string" ? Buffer.from(name) : name }));
const u32 = (value) => { const out = Buffer.alloc(4); out.writeUInt32LE(value); return out; };
const i64 = (value) => { const out = Buffer.alloc(8); out.writeBigInt64LE(BigInt(value)); return out; };
const counted = (script) => bytes(byte(script.length), script);
const each = (items, write) => items.map(write);
function sapling_digest({ spends, outputs, sum, anchor }, six) {
    if (spends.length + outputs.length === 0)
        return hash("ZTxIdSaplingHash");
    const of_spends = spends.length === 0 ? hash("ZTxIdSSpendsHash") : hash("ZTxIdSSpendsHash", hash("ZTxIdSSpendCHash", each(spends, (s) => s.nullifier)),
        hash(six ? "ZTxIdSSpendNH_v6" : "ZTxIdSSpendNHash", each(spends, (s) => (six ? [s.cv, s.rk] : [s.cv, anchor, s.rk]))));
    const of_outputs = outputs.length === 0 ? hash("ZTxIdSOutputHash") : hash("ZTxIdSOutputHash",
        hash("ZTxIdSOutC__Hash", each(outputs, (o) => [o.cmu, o.key, o.enc.subarray(0, 52)])),
        hash("ZTxIdSOutM__Hash", each(outputs, (o) => o.enc.subarray(52, 564))),
        hash("ZTxIdSOutN__Hash", each(outputs, (o) => [o.cv, o.enc.subarray(564), o.out])));
    return hash("ZTxIdSaplingHash", of_spends, of_outputs, i64(sum));
}
function orchard_digest({ actions, flags, sum, anchor }, [all, compact, memo, rest], six) {
    if (actions.length === 0)
        return hash(all);
    return hash(all, hash(compact, each(actions, (a) => [a.nullifier, a.cmx, a.key, a.enc.subarray(0, 52)])),
        hash(memo, each(actions, (a) => a.enc.subarray(52, 564))),
        hash(rest, each(actions, (a) => [a.cv, a.rk, a.enc.subarray(564), a.out])), byte(flags), i64(sum), six ? [] : anchor);
}
function digest(of, index) {
    const six = of.version === 6;
    const own = of.inputs[index], type = own.type;
    const outpoint = (i) => [i.txid, u32(i.index)], sequence = (i) => u32(i.sequence ?? 0xffffffff);
    const covered = type & 0x80 ? [] : of.inputs;
    const outputs = { 1: of.outputs, 2: [], 3: of.outputs.slice(index, index + 1) }[type & 3];
    const times = of.inputs.flatMap((i) => i.time ?? []), heights = of.inputs.flatMap((i) => i.height ?? []);
    const lock = times.length + heights.length === 0 ? of.fallback ?? 0 : Math.max(...times, ...heights);
    const transparent = hash("ZTxIdTranspaHash", byte(type), hash("ZTxIdPrevoutHash", each(covered, outpoint)), hash("ZTxTrAmountsHash", each(covered, (i) => i64(i.value))),
        hash("ZTxTrScriptsHash", each(covered, (i) => counted(i.script))), hash("ZTxIdSequencHash", each(covered, sequence)),
        hash("ZTxIdOutputsHash", each(outputs, (o) => [i64(o.value), counted(o.script)])),
        hash("Zcash___TxInHash", outpoint(own), i64(own.value), counted(own.script), sequence(own)));
    const orchard_names = six ? ["ZTxIdOrchardH_v6", "ZTxIdOrcActCHash", "ZTxIdOrcActMHash", "ZTxIdOrcActNHash"] : ["ZTxIdOrchardHash", "ZTxIdOrcActCHash", "ZTxIdOrcActMHash", "ZTxIdOrcActNHash"];
    const ironwood_names = ["ZTxIdIronwd_H_v6", "ZTxIdIrnActCH_v6", "ZTxIdIrnActMH_v6", "ZTxIdIrnActNH_v6"];
    return hash(bytes(Buffer.from("ZcashTxHash_"), u32(of.branch)),
        hash("ZTxIdHeadersHash", u32((of.version | 0x80000000) >>> 0), u32(of.group), u32(of.branch), u32(lock), u32(of.expiry)),
        transparent, sapling_digest(of.sapling, six), orchard_digest(of.orchard, orchard_names, six),
        six ? orchard_digest(of.ironwood ?? { actions: [] }, ironwood_names, six) : []);
}

const phone = HDKey.fromMasterSeed(mnemonicToSeedSync("abandon ".repeat(11) + "about")).derive("m/44'/133'/0'/0/0");
const secret = (value) => (value === "phone" ? phone.privateKey : bytes(fill(31, 0), byte(value)));
const key = (value) => Buffer.from(secp256k1.getPublicKey(secret(value)));
const p2pkh = (of) => bytes("76a914", hash160(of), "88ac");
const p2sh = (redeem) => bytes("a914", hash160(redeem), "87");

// Signs with the key of that number, as `signer` sees the transaction.
function sign(of, index, value, signer = of) {
    const signature = secp256k1.sign(digest(signer, index), secret(value), { prehash: false, format: "der" });
    const inputs = of.inputs.map((each, i) => (i !== index ? each : { ...each, signatures: { ...each.signatures, [key(value).toString("hex")]: bytes(signature, byte(signer.inputs[index].type)) } }));
    return { ...of, inputs };
}

const empty_sapling = { spends: [], outputs: [], sum: 0 }, empty_orchard = { actions: [], flags: 3, sum: 0 };
const five = { version: 5, group: 0x26a7270a, branch: 0x5437f330, fallback: 0, expiry: 4_000_000 };
const plain = {
    ...five, sapling: empty_sapling, orchard: empty_orchard,
    inputs: [{ txid: fill(32, 0x53), index: 0, value: 100_000n, script: p2pkh(key(1)), type: 1 }],
    outputs: [{ value: 90_000n, script: p2pkh(key(9)) }],
};

const redeem = bytes("5221", key(1), "21", key(2), "52ae");
const pools = {
    ...plain,
    inputs: [
        { ...plain.inputs[0], height: 3_000_000 },
        { txid: fill(32, 7), index: 70_000, sequence: 5, height: 2_000_000, value: 5_000_000_000n, script: p2sh(redeem), redeem, type: 1 },
    ],
    outputs: [...plain.outputs, { value: 1n, script: p2sh(redeem) }],
    sapling: {
        spends: [1, 2].map((n) => ({ cv: fill(32, n), nullifier: fill(32, n + 10), rk: fill(32, n + 20), value: n })),
        outputs: [{ cv: fill(32, 3), cmu: fill(32, 4), key: fill(32, 5), enc: fill(580, 6), out: fill(80, 7) }],
        sum: -70_000n, anchor: fill(32, 8),
    },
    orchard: {
        actions: [1, 2].map((n) => ({ cv: fill(32, n), nullifier: fill(32, n + 30), rk: fill(32, n + 40), cmx: fill(32, n + 50), key: fill(32, n), enc: fill(580, n), out: fill(80, n) })),
        flags: 3, sum: -300n, anchor: fill(32, 9),
    },
};
const six = { ...pools, version: 6, group: 0xd884b698, ironwood: { ...pools.orchard, flags: 7, sum: 12n } };
const pair = { ...pools, sapling: empty_sapling, orchard: empty_orchard };
const with_type = (of, type) => ({ ...of, inputs: of.inputs.map((each) => ({ ...each, type })) });

const rows = [];
function add(name, asked, returned, refusal = "", encodings = [1, 1], unverified) {
    rows.push({ name, request: encode(asked, encodings[0]).toString("hex"), answer: encode(returned, encodings[1]).toString("hex"), refusal, unverified });
}
add("a transparent signature", plain, sign(plain, 0, 1));
for (const type of [0x01, 0x02, 0x03, 0x81, 0x82, 0x83]) {
    const typed = with_type(pair, type);
    add(`type ${type}`, typed, sign(sign(typed, 0, 1), 1, 2));
}
add("all pools", pools, sign(pools, 0, 1));
add("the answer in the second encoding", pools, sign(pools, 0, 1), "", [1, 2]);
add("the answer in the first encoding", pools, sign(pools, 0, 1), "", [2, 1]);
add("no anchor where nothing is spent", plain, sign(plain, 0, 1), "", [2, 1]);
add("version 6", six, sign(sign(six, 0, 1), 1, 1), "", [2, 2]);
const half = sign(pair, 1, 1);
add("a second signature", half, sign(half, 1, 2));
add("flags closed", { ...plain, modifiable: 0x83 }, { ...sign(plain, 0, 1), modifiable: 4 });
const shielded = (of, signature) => ({ ...of, orchard: { ...of.orchard, actions: of.orchard.actions.map((each) => ({ ...each, signature })) } });
add("a shielded signature", pools, shielded(pools, fill(64, 1)));

const hardened = 2 ** 31;
const of_phone = { ...plain, inputs: [{ ...plain.inputs[0], script: p2pkh(key("phone")), paths: { [key("phone").toString("hex")]: [hardened + 44, hardened + 133, hardened, 0, 0] } }] };
add("for the test phone", of_phone, sign(of_phone, 0, "phone"));

const metadata = "PCZT transaction or review metadata changed", relaxed = "PCZT response removed original fields or relaxed restrictions";
const added = (why) => `invalid added transparent signature: Custom(${why})`;
add("nothing signed", pair, pair, "PCZT response contains no new signature");
add("another amount", plain, sign({ ...plain, outputs: [{ ...plain.outputs[0], value: 90_001n }] }, 0, 1), metadata);
add("another expiry", plain, sign({ ...plain, expiry: 1 }, 0, 1), "PCZT global transaction changed");
add("a signature is gone", half, sign(pair, 0, 1), relaxed);
add("a shielded signature changed", shielded(pools, fill(64, 1)), shielded(pools, fill(64, 2)), relaxed);
add("flags opened", plain, { ...sign(plain, 0, 1), modifiable: 1 }, relaxed);
add("signed for another amount", plain, sign(plain, 0, 1, { ...plain, outputs: [{ ...plain.outputs[0], value: 1n }] }), added("transparent signature isn't for this transaction"));
add("signed by somebody else", plain, sign(plain, 0, 2), added("transparent signature key can't spend its input"));
add("signed so that anybody may redirect the coins", plain, sign(plain, 0, 1, with_type(plain, 0x82)), added("transparent signature sighash differs from original input"));

// Nobody can verify a signature over what both sides leave out.
const incomplete = (change) => ({ ...pools, orchard: { ...pools.orchard, actions: pools.orchard.actions.map((each) => ({ ...each, ...change })) } });
for (const change of [{ cv: undefined }, { cmx: undefined }, { memo: 1 }])
    add(`both without ${Object.keys(change)}`, incomplete(change), sign(incomplete(change), 0, 1, pools), "", [2, 2], true);
add("another amount, both without cv", incomplete({ cv: undefined }), sign({ ...incomplete({ cv: undefined }), outputs: plain.outputs }, 0, 1, pools), metadata, [2, 2]);

const to = (value) => incomplete({ cmx: undefined, recipient: fill(43, value) });
add("another recipient, both without cmx", to(1), sign(to(2), 0, 1, pools), metadata, [2, 2]);
const moved = { ...pools.orchard, actions: pools.orchard.actions.map((each) => ({ ...each, enc: each.enc.subarray(1), out: bytes(each.enc.subarray(0, 1), each.out) })) };
add("a ciphertext's last byte in front of the next", pools, sign({ ...pools, orchard: moved }, 0, 1, pools), metadata);
const finished = (value) => ({ ...pair, inputs: pair.inputs.map((each, i) => (i === 0 ? each : { ...each, final: fill(9, value) })) });
add("beside a finished input", finished(1), sign(finished(1), 0, 1));
add("a finished input changed", finished(1), sign(finished(2), 0, 1), relaxed);
const without_script = { ...pair, inputs: pair.inputs.map((each) => ({ ...each, redeem: undefined })) };
add("a script that only the answer has", without_script, sign(pair, 1, 1));
add("a script that only the request has", pair, sign(without_script, 1, 1));

writeFileSync("pczt.json", "[\n" + rows.map((row) => JSON.stringify(row)).join(",\n") + "\n]\n");
