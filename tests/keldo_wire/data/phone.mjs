// Makes phone.json, requests with the answers that the test mnemonic's keys give them:
// npm install ethers@6 bitcoinjs-lib@7 @bitcoinerlab/secp256k1 bip32@5 @mysten/sui@1 @noble/curves@2 @scure/bip32@2
//     @scure/bip39@2 micro-key-producer tronweb@6; node phone.mjs > phone.json
import { createHash } from "node:crypto";
import * as ecc from "@bitcoinerlab/secp256k1";
import { Ed25519Keypair } from "@mysten/sui/keypairs/ed25519";
import { Secp256r1Keypair } from "@mysten/sui/keypairs/secp256r1";
import { secp256k1 } from "@noble/curves/secp256k1.js";
import { HDKey } from "@scure/bip32";
import { mnemonicToSeedSync } from "@scure/bip39";
import { BIP32Factory } from "bip32";
import * as bitcoin from "bitcoinjs-lib";
import { HDNodeWallet, Transaction, TypedDataEncoder } from "ethers";
import { HDKey as Slip10 } from "micro-key-producer/slip10.js";
import { utils as tron } from "tronweb";

const mnemonic = "abandon abandon abandon abandon abandon abandon abandon abandon abandon abandon abandon about";
const seed = mnemonicToSeedSync(mnemonic);
const join = (...parts) => Buffer.concat(parts.map((part) => Buffer.from(part)));
const hex = (bytes) => Buffer.from(bytes).toString("hex");
const unhex = (text) => Buffer.from(text.replace(/^0x/, ""), "hex");
const sha256 = (bytes) => createHash("sha256").update(bytes).digest();

// CBOR.
function head(major, value) {
    if (value < 24) return Buffer.from([(major << 5) | value]);
    if (value < 256) return Buffer.from([(major << 5) | 24, value]);
    return Buffer.from([(major << 5) | 25, value >> 8, value & 255]);
}
const tag = (number, value) => join(head(6, number), cbor(value));
function cbor(value) {
    if (typeof value === "number") return head(0, value);
    if (typeof value === "boolean") return Buffer.from([value ? 0xf5 : 0xf4]);
    if (typeof value === "string") return join(head(3, Buffer.byteLength(value)), value);
    if (value instanceof Map) return join(head(5, value.size), ...[...value].map(([k, v]) => join(cbor(k), cbor(v))));
    if (Array.isArray(value)) return join(head(4, value.length), ...value.map(cbor));
    return value.encoded ?? join(head(2, value.length), value);
}
const encoded = (bytes) => ({ encoded: bytes });
const record = (fields) => new Map(Object.entries(fields).filter(([, v]) => v !== undefined).map(([k, v]) => [Number(k), v]));
const path = (text) => {
    const components = text.split("/").slice(1).flatMap((piece) => [parseInt(piece), piece.endsWith("'")]);
    return encoded(tag(304, record({ 1: components })));
};
const id = encoded(tag(37, Buffer.from("000102030405060708090a0b0c0d0e0f", "hex")));

const cases = [];
const add = (name, type, request, answerType, answer) =>
    cases.push({ name, type, request: hex(cbor(request)), answerType, answer: hex(cbor(answer)) });

// Ethereum.
const ethereumPath = "m/44'/60'/0'/0/0";
const account = HDNodeWallet.fromPhrase(mnemonic, "", ethereumPath);
function ethereum(name, dataType, signData, signature, v) {
    const request = record({ 1: id, 2: signData, 3: dataType, 4: 1, 5: path(ethereumPath), 6: unhex(account.address) });
    const answer = record({ 1: id, 2: join(unhex(signature.r), unhex(signature.s), [v]) });
    add(name, "eth-sign-request", request, "eth-signature", answer);
}
const to = "0x1111111111111111111111111111111111111111";
const common = { to, value: 12345n, nonce: 7, gasLimit: 21000n, chainId: 1 };
const typed = Transaction.from({ ...common, type: 2, maxFeePerGas: 30n, maxPriorityFeePerGas: 2n });
const typedSignature = account.signingKey.sign(typed.unsignedHash);
ethereum("Ethereum, EIP-1559", 4, unhex(typed.unsignedSerialized), typedSignature, typedSignature.yParity);
const legacy = Transaction.from({ ...common, type: 0, gasPrice: 30n });
const legacySignature = account.signingKey.sign(legacy.unsignedHash);
ethereum("Ethereum, legacy", 1, unhex(legacy.unsignedSerialized), legacySignature, 37 + legacySignature.yParity);

const domain = { name: "Ledger of \u00e9", version: "1", chainId: 1, verifyingContract: to };
const types = {
    Order: [
        { name: "items", type: "Item[]" },
        { name: "grid", type: "uint8[2][]" },
        { name: "maker", type: "address" },
        { name: "change", type: "int256" },
        { name: "limit", type: "uint256" },
        { name: "open", type: "bool" },
        { name: "salt", type: "bytes32" },
        { name: "note", type: "bytes" },
    ],
    Item: [{ name: "name", type: "string" }, { name: "price", type: "Price" }],
    Price: [{ name: "amount", type: "uint64" }],
};
const message = {
    items: [{ name: "first", price: { amount: 5 } }, { name: "second", price: { amount: 6 } }],
    grid: [[1, 2], [3, 4]],
    maker: to,
    change: "-17",
    limit: "0xffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff",
    open: true,
    salt: "0x" + "5a".repeat(32),
    note: "0x0102",
};
const typedData = JSON.stringify(TypedDataEncoder.getPayload(domain, types, message));
const typedDataSignature = account.signingKey.sign(TypedDataEncoder.hash(domain, types, message));
ethereum("Ethereum, typed data", 2, Buffer.from(typedData), typedDataSignature, 27 + typedDataSignature.yParity);

// The Ed25519 chains.
const ed25519 = (text) => Slip10.fromMasterSeed(seed).derive(text);
const data = Buffer.from("a transaction that nobody here needs to understand");
const solana = ed25519("m/44'/501'/0'/0'");
// One signer, who hands the data to a program.
const solanaTransaction = join([1, 0, 1, 2], solana.publicKeyRaw, Buffer.alloc(32, 5), Buffer.alloc(32, 9), [1, 1, 0, data.length], data);
add("Solana", "sol-sign-request",
    record({ 1: id, 2: solanaTransaction, 3: path("m/44'/501'/0'/0'"), 4: solana.publicKeyRaw, 6: 1 }),
    "sol-signature", record({ 1: id, 2: solana.sign(solanaTransaction) }));
const near = ed25519("m/44'/397'/0'");
const borsh = (text) => {
    const size = Buffer.alloc(4);
    size.writeUInt32LE(Buffer.byteLength(text));
    return join(size, text);
};
// A transaction without actions, as the first version has it and as the second one does.
const nearTransaction = (nonce) => join(borsh("alice.near"), [0], near.publicKeyRaw, nonce, borsh("bob.near"), Buffer.alloc(36));
const nearTransactions = [nearTransaction(Buffer.alloc(8, 1)), join([1], nearTransaction(join([0], Buffer.alloc(8, 1))), [0])];
add("NEAR, two transactions", "near-sign-request", record({ 1: id, 2: nearTransactions, 3: path("m/44'/397'/0'") }),
    "near-signature", record({ 1: id, 2: nearTransactions.map((each) => near.sign(sha256(each))) }));
const nonce = Buffer.alloc(32, 9);
const nep413 = join([0x9d, 1, 0, 0x80], borsh("hello"), nonce, borsh("intents.near"), [1], borsh("https://a.b"));
add("NEAR, a message", "keldo-near-nep413-request",
    record({ 1: id, 2: "hello", 3: nonce, 4: "intents.near", 5: "https://a.b", 6: path("m/44'/397'/0'"), 7: "alice.near" }),
    "keldo-near-nep413-signature", record({ 1: id, 2: near.sign(sha256(nep413)), 3: near.publicKeyRaw }));

// Sui's own signatures are the scheme, the signature and the key.
for (const [name, suiPath, Keypair] of [
    ["Sui", "m/44'/784'/0'/0'/0'", Ed25519Keypair],
    ["Sui, P-256", "m/74'/784'/0'/0/0", Secp256r1Keypair],
]) {
    const pair = Keypair.deriveKeypair(mnemonic, suiPath);
    const { signature } = await pair.signTransaction(data);
    const bytes = Buffer.from(signature, "base64");
    add(name, "sui-sign-request",
        record({ 1: id, 2: join([0, 0, 0], data), 3: [path(suiPath)], 4: [unhex(pair.toSuiAddress())] }),
        "sui-signature", record({ 1: id, 2: bytes.subarray(1, 65), 3: bytes.subarray(65) }));
}

// Cosmos and Tron.
const cosmos = HDKey.fromMasterSeed(seed).derive("m/44'/118'/0'/0/0");
add("Cosmos", "cosmos-sign-request",
    record({ 1: id, 2: data, 3: 2, 4: [path("m/44'/118'/0'/0/0")], 5: ["cosmos19rl4cm2hmr8afy4kldpxz3fka4jguq0auqdal4"] }),
    "cosmos-signature", record({ 1: id, 2: secp256k1.sign(data, cosmos.privateKey), 3: cosmos.publicKey }));
const tronKey = HDKey.fromMasterSeed(seed).derive("m/44'/195'/0'/0/0").privateKey;
const tronAddress = Buffer.from(tron.crypto.getAddressFromPriKey([...tronKey]));
add("Tron", "tron-sign-request", record({ 1: id, 2: data, 3: 1, 4: path("m/44'/195'/0'/0/0"), 5: tronAddress }),
    "tron-signature", record({ 1: id, 2: unhex(tron.crypto.ECKeySign([...sha256(data)], [...tronKey])) }));

// Bitcoin: one input of each kind, and one that isn't the phone's.
bitcoin.initEccLib(ecc);
const root = BIP32Factory(ecc).fromSeed(seed);
const fingerprint = root.fingerprint;
const xOnly = (key) => key.subarray(1);
const keyAt = (text) => ({ node: root.derivePath(text), origin: { masterFingerprint: fingerprint, path: text } });
const [witness, nested, old, taproot, first, second] = [
    "m/84'/0'/0'/0/0", "m/49'/0'/0'/0/0", "m/44'/0'/0'/0/3", "m/86'/0'/0'/1/0", "m/48'/0'/0'/2'/0/0", "m/48'/0'/1'/2'/0/0",
].map(keyAt);
const origin = ({ node, origin }) => ({ ...origin, pubkey: node.publicKey });
const psbt = new bitcoin.Psbt();
const spends = (payment, amount) => ({ hash: Buffer.alloc(32, 7), index: 1, witnessUtxo: { script: payment.output, value: amount } });
const { p2pkh, p2wpkh, p2sh, p2wsh, p2ms, p2tr } = bitcoin.payments;
psbt.addInput({ ...spends(p2wpkh({ pubkey: witness.node.publicKey }), 70000n), bip32Derivation: [origin(witness)] });
const inner = p2wpkh({ pubkey: nested.node.publicKey });
psbt.addInput({ ...spends(p2sh({ redeem: inner }), 80000n), index: 2, redeemScript: inner.output, bip32Derivation: [origin(nested)] });
const previous = new bitcoin.Transaction();
previous.addInput(Buffer.alloc(32, 8), 0);
previous.addOutput(p2pkh({ pubkey: old.node.publicKey }).output, 90000n);
psbt.addInput({ hash: previous.getId(), index: 0, sequence: 5, nonWitnessUtxo: previous.toBuffer(), bip32Derivation: [origin(old)] });
const shared = p2ms({ m: 2, pubkeys: [first.node.publicKey, second.node.publicKey] });
psbt.addInput({
    ...spends(p2wsh({ redeem: shared }), 100000n), index: 3, witnessScript: shared.output,
    bip32Derivation: [origin(first), { ...origin(second), masterFingerprint: Buffer.from("00000001", "hex") }],
});
const internal = xOnly(taproot.node.publicKey);
psbt.addInput({
    ...spends(p2tr({ internalPubkey: internal }), 110000n), index: 4, tapInternalKey: internal,
    tapBip32Derivation: [{ ...taproot.origin, pubkey: internal, leafHashes: [] }],
});
psbt.addOutput({ script: p2wpkh({ pubkey: old.node.publicKey }).output, value: 440000n });
const unsigned = psbt.toBuffer();
for (const [i, { node }] of [witness, nested, old, first].entries()) psbt.signInput(i, node);
const tweaked = taproot.node.tweak(bitcoin.crypto.taggedHash("TapTweak", internal));
psbt.signInput(4, {
    publicKey: tweaked.publicKey,
    signSchnorr: (hash) => ecc.signSchnorr(hash, tweaked.privateKey, Buffer.alloc(32)), // without randomness
});
add("Bitcoin", "crypto-psbt", unsigned, "crypto-psbt", psbt.toBuffer());

console.log(JSON.stringify(cases, null, 1));
