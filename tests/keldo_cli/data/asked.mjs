// Makes asked.json: signing requests as the chains' own libraries make them, and some that lie about themselves, with
// the answers that the test mnemonic's keys give them.
// npm install ethers@6 viem@2 @solana/kit@8 near-api-js@7 borsh@2 @cosmjs/amino@0.39 @cosmjs/proto-signing@0.39
//     cosmjs-types@0.11 @mysten/sui@1 @noble/curves@2 @scure/bip32@2 @scure/bip39@2 micro-key-producer cbor2@2
// node asked.mjs
import { createHash } from "node:crypto";
import { writeFileSync } from "node:fs";
import { encodeSecp256k1Pubkey, makeSignDoc as makeAminoDoc, serializeSignDoc } from "@cosmjs/amino";
import { encodePubkey, makeAuthInfoBytes, makeSignBytes, makeSignDoc } from "@cosmjs/proto-signing";
import { bcs } from "@mysten/sui/bcs";
import { messageWithIntent } from "@mysten/sui/cryptography";
import { Ed25519Keypair } from "@mysten/sui/keypairs/ed25519";
import { fromBase64, toBase64 } from "@mysten/sui/utils";
import { secp256k1 } from "@noble/curves/secp256k1.js";
import { HDKey } from "@scure/bip32";
import { mnemonicToSeedSync } from "@scure/bip39";
import * as kit from "@solana/kit";
import { serialize } from "borsh";
import { encode, Tag } from "cbor2";
import { SignDocDirectAux, TxBody } from "cosmjs-types/cosmos/tx/v1beta1/tx";
import {
    encodeRlp, hashAuthorization, HDNodeWallet, hashMessage, keccak256, Transaction, TypedDataEncoder,
} from "ethers";
import { HDKey as Slip10 } from "micro-key-producer/slip10.js";
import * as near from "near-api-js";
import { serializeTransaction as serializeCelo } from "viem/celo";
import { serializeTransaction as serializeZksync } from "viem/zksync";

const mnemonic = "abandon abandon abandon abandon abandon abandon abandon abandon abandon abandon abandon about";
const seed = mnemonicToSeedSync(mnemonic);
const join = (...parts) => new Uint8Array(Buffer.concat(parts.map((part) => Buffer.from(part))));
const hex = (bytes) => Buffer.from(bytes).toString("hex");
const unhex = (text) => new Uint8Array(Buffer.from(text.replace(/^0x/, ""), "hex"));
const utf8 = (text) => new Uint8Array(Buffer.from(text));
const sha256 = (bytes) => createHash("sha256").update(bytes).digest();

const id = new Tag(37, unhex("000102030405060708090a0b0c0d0e0f"));
const path = (text) => {
    const components = text.split("/").slice(1).flatMap((piece) => [parseInt(piece), piece.endsWith("'")]);
    return new Tag(304, new Map([[1, components]]));
};
const record = (fields) => {
    const present = Object.entries(fields).filter(([, value]) => value !== undefined);
    return hex(encode(new Map(present.map(([key, value]) => [Number(key), value]))));
};

// Whether a request may leave for the phone, and whether codes may answer it.
const fits = { leaves: true, byCodes: true };
const unbound = { leaves: true, byCodes: false };
const lies = { leaves: false, byCodes: false };
const rows = [];
const add = (judgement, name, chain, request, answer) =>
    rows.push({
        name, type: `${chain}-sign-request`, request: record({ 1: id, ...request }),
        answerType: `${chain}-signature`, answer: record({ 1: id, ...answer }), ...judgement,
    });

// Ethereum. The last byte of a signature is `v` plus the recovery id.
function ethereum(judgement, name, dataType, signData, { v = 0, chain, at = "m/44'/60'/0'/0/0", digest } = {}) {
    const account = HDNodeWallet.fromPhrase(mnemonic, "", at);
    const { r, s, yParity } = account.signingKey.sign(digest ?? keccak256(signData));
    add(judgement, `Ethereum, ${name}`, "eth",
        { 2: unhex(signData), 3: dataType, 4: chain, 5: path(at), 6: unhex(account.address) },
        { 2: join(unhex(r), unhex(s), [v + yParity]) });
}
const legacy = 1, personal = 3, typed = 4;
const to = "0x" + "11".repeat(20);
const payment = { to, value: 12345n, nonce: 7 };
const unsigned = (fields) => Transaction.from({ ...payment, gasLimit: 21000n, ...fields }).unsignedSerialized;
const authorization = HDNodeWallet.fromPhrase(mnemonic).authorizeSync({ address: to, nonce: 8, chainId: 5 });
ethereum(unbound, "legacy, which names its chain itself", legacy, unsigned({ type: 0, chainId: 5 }), { v: 45 });
ethereum(unbound, "legacy of no chain", legacy, unsigned({ type: 0 }), { v: 27 });
ethereum(unbound, "type 1, which names its chain itself", typed, unsigned({ type: 1, chainId: 5 }));
ethereum(unbound, "type 2, account 1", typed, unsigned({ type: 2, chainId: 5 }), { chain: 5, at: "m/44'/60'/1'/0/0" });
const blob = "0x01" + "22".repeat(31);
ethereum(unbound, "type 3", typed, unsigned({ type: 3, chainId: 5, blobVersionedHashes: [blob] }), { chain: 5 });
ethereum(unbound, "type 4", typed, unsigned({ type: 4, chainId: 5, authorizationList: [authorization] }), { chain: 5 });
const celo = serializeCelo({ ...payment, chainId: 42220, feeCurrency: to, type: "cip64" });
ethereum(unbound, "Celo's type", typed, celo, { chain: 42220 });
const zksync = serializeZksync({ ...payment, chainId: 324, from: to, type: "eip712" });
ethereum(unbound, "zkSync's type, whose chain stands elsewhere", typed, zksync, { chain: 324 });
const signIn = utf8("Sign in");
ethereum(unbound, "a personal message", personal, "0x" + hex(signIn), { v: 27, digest: hashMessage(signIn) });
ethereum(lies, "type 1 of another chain", typed, unsigned({ type: 1, chainId: 5 }), { chain: 1 });
ethereum(lies, "Celo's type as legacy", legacy, celo, { chain: 42220 });
// Signing this hands the account over to a contract. It looks like a transaction of type 5, but there is no such type.
const authorized = "0x05" + encodeRlp(["0x05", to, "0x08"]).slice(2);
ethereum(lies, "an authorization as a transaction", typed, authorized, { digest: hashAuthorization(authorization) });
// What is hashed in the last step for typed data: two bytes and two hashes.
const permitted = [{ name: "spender", type: "address" }];
const permit = TypedDataEncoder.encode({ name: "Gold" }, { Permit: permitted }, { spender: to });
ethereum(lies, "typed data's hashes as a typed transaction", typed, permit);
ethereum(lies, "typed data's hashes as legacy", legacy, permit, { v: 37 });

// Solana.
const solanaPath = "m/44'/501'/0'/0'";
const solanaKey = Slip10.fromMasterSeed(seed).derive(solanaPath);
function solana(judgement, name, signType, signData, signer) {
    add(judgement, `Solana, ${name}`, "sol",
        { 2: signData, 3: path(solanaPath), 4: signer, 6: signType }, { 2: new Uint8Array(solanaKey.sign(signData)) });
}
const transaction = 1, message = 2;
const own = new Uint8Array(solanaKey.publicKeyRaw);
const signatory = { address: kit.getAddressDecoder().decode(own) };
const nobody = "1".repeat(32); // 32 zeros
const solanaTransaction = (version) => {
    const lifetime = { blockhash: nobody, lastValidBlockHeight: 1n };
    return new Uint8Array(kit.compileTransaction(kit.pipe(
        kit.createTransactionMessage({ version }),
        (made) => kit.setTransactionMessageFeePayer(signatory.address, made),
        (made) => kit.setTransactionMessageLifetimeUsingBlockhash(lifetime, made),
        (made) => kit.appendTransactionMessageInstruction({ programAddress: nobody }, made),
    )).messageBytes);
};
const newest = solanaTransaction(1);
const offChain = kit.compileOffchainMessageEnvelope(
    { version: 1, requiredSignatories: [signatory], content: "Sign in" });
solana(fits, "version 1", transaction, newest, own);
solana(unbound, "version 1, nobody named", transaction, newest);
solana(unbound, "a version to come, nobody named", transaction, join([0x82], newest.subarray(1)));
solana(fits, "a text that begins as a version would", message, utf8("Écrivez-nous"), own);
solana(fits, "an off-chain message", message, new Uint8Array(offChain.content), own);
for (const version of ["legacy", 0, 1])
    solana(lies, `version ${version} as a message`, message, solanaTransaction(version), own);
for (const words of ["Give me all", "Écrivez-nous"])
    solana(lies, `"${words}" as a transaction`, transaction, utf8(words), own);

// NEAR.
const nearPath = "m/44'/397'/0'";
const nearKey = Slip10.fromMasterSeed(seed).derive(nearPath);
function nearRequest(judgement, name, ...transactions) {
    const signatures = transactions.map((bytes) => new Uint8Array(nearKey.sign(sha256(bytes))));
    add(judgement, `NEAR, ${name}`, "near",
        { 2: transactions.length === 1 ? transactions[0] : transactions, 3: path(nearPath) }, { 2: signatures });
}
const publicKey = new near.PublicKey({ keyType: 0, data: new Uint8Array(nearKey.publicKeyRaw) });
const actions = [near.actions.transfer(12345n)];
const delegated = near.encodeDelegateAction(near.buildDelegateAction(
    { senderId: "alice.near", receiverId: "bob.near", actions, nonce: 7n, maxBlockHeight: 1000n, publicKey }));
const nearTransaction = near.encodeTransaction(
    near.createTransaction("alice.near", publicKey, "bob.near", 7n, actions, new Uint8Array(32)));
const nep413 = serialize(
    {
        struct: {
            prefix: "u32", message: "string", nonce: { array: { type: "u8", len: 32 } }, recipient: "string",
            callback: { option: "string" },
        },
    },
    { prefix: 2 ** 31 + 413, message: "Give all", nonce: Buffer.alloc(32), recipient: "thief.near", callback: null });
nearRequest(unbound, "a delegate action", delegated);
nearRequest(unbound, "a transaction and a delegate action", nearTransaction, delegated);
nearRequest(unbound, "a version to come", join([2], nearTransaction));
nearRequest(lies, "a message as a transaction", nep413);
nearRequest(lies, "a message behind a transaction", nearTransaction, nep413);

// Cosmos.
const cosmosPath = "m/44'/118'/0'/0/0";
const cosmosKey = HDKey.fromMasterSeed(seed).derive(cosmosPath);
const cosmosAddress = "cosmos19rl4cm2hmr8afy4kldpxz3fka4jguq0auqdal4";
function cosmos(judgement, name, dataType, signData) {
    add(judgement, `Cosmos, ${name}`, "cosmos",
        { 2: signData, 3: dataType, 4: [path(cosmosPath)], 5: [cosmosAddress] },
        { 2: secp256k1.sign(signData, cosmosKey.privateKey), 3: cosmosKey.publicKey });
}
const textual = 3, text = 4;
const bodyBytes = TxBody.encode(TxBody.fromPartial({ memo: "rent" })).finish();
const pubkey = encodePubkey(encodeSecp256k1Pubkey(cosmosKey.publicKey));
const direct = makeSignBytes(makeSignDoc(bodyBytes, makeAuthInfoBytes([{ pubkey, sequence: 3 }], [], 1), "hub", 5));
const directAux = (sequence) => {
    const fields = { bodyBytes, publicKey: pubkey, chainId: "hub", accountNumber: 5n, sequence };
    return SignDocDirectAux.encode(SignDocDirectAux.fromPartial(fields)).finish();
};
const amino = (chain, messages) => serializeSignDoc(makeAminoDoc(messages, { gas: "0", amount: [] }, chain, "", 0, 0));
const signData = { type: "sign/MsgSignData", value: { signer: cosmosAddress, data: toBase64(signIn) } };
cosmos(fits, "a textual document", textual, encode(new Map([[1, [new Map([[1, "Chain id"], [2, "hub"]])]]])));
cosmos(fits, "a direct document with a textual one's label", textual, direct);
cosmos(fits, "a message in a document of no chain", text, amino("", [signData]));
cosmos(fits, "a message", text, signIn);
cosmos(lies, "a direct document as a message", text, direct);
cosmos(lies, "an amino document as a message", text, amino("hub", []));
cosmos(lies, "what signs who doesn't pay, as a message", text, directAux(3n));
cosmos(lies, "the same of a new account", text, directAux(0n));

// Sui. Its library returns the scheme, the signature and the key in one.
const suiPath = "m/44'/784'/0'/0'/0'";
const suiKey = Ed25519Keypair.deriveKeypair(mnemonic, suiPath);
const suiSignature = fromBase64((await suiKey.signPersonalMessage(signIn)).signature);
const suiMessage = messageWithIntent("PersonalMessage", bcs.byteVector().serialize(signIn).toBytes());
add(unbound, "Sui, a personal message", "sui",
    { 2: suiMessage, 3: [path(suiPath)], 4: [unhex(suiKey.toSuiAddress())] },
    { 2: suiSignature.subarray(1, 65), 3: suiSignature.subarray(65) });

writeFileSync("asked.json", "[\n" + rows.map((row) => JSON.stringify(row)).join(",\n") + "\n]\n");
