// Makes browser.json: what web sites ask to have signed, one request of each kind, by the accounts of the test phone.
// Run it in a folder outside of this tree where `npm install ethers @solana/web3.js@1 @mysten/sui @near-js/crypto
// @near-js/transactions @cosmjs/amino @cosmjs/proto-signing @scure/bip32 @scure/bip39 micro-key-producer` has been done:
//     node browser.mjs > browser.json
import { encodeSecp256k1Pubkey, makeSignDoc as makeAminoDoc, pubkeyToAddress, serializeSignDoc } from "@cosmjs/amino";
import { encodePubkey, makeAuthInfoBytes, makeSignBytes, makeSignDoc, Registry } from "@cosmjs/proto-signing";
import { Ed25519Keypair } from "@mysten/sui/keypairs/ed25519";
import { Transaction as SuiTransaction } from "@mysten/sui/transactions";
import { PublicKey as NearKey } from "@near-js/crypto";
import { actionCreators, createTransaction, encodeTransaction } from "@near-js/transactions";
import { HDKey } from "@scure/bip32";
import { mnemonicToSeedSync } from "@scure/bip39";
import { PublicKey, SystemProgram, Transaction as SolanaTransaction } from "@solana/web3.js";
import { Transaction } from "ethers";
import { HDKey as Slip10 } from "micro-key-producer/slip10.js";

const mnemonic = "abandon ".repeat(11) + "about";
const seed = mnemonicToSeedSync(mnemonic);
const hex = (bytes) => Buffer.from(bytes).toString("hex");
const rows = [];
const add = (name, chain, kind, payload, more = {}) =>
    rows.push({ name, chain, kind, payloadHex: hex(payload), ...more });

const to = "0x1111111111111111111111111111111111111111";
const payment = { to, value: 12345n, nonce: 7, gasLimit: 21000n, chainId: 1 };
for (const [name, fees] of [["Ethereum payment", { type: 2, maxFeePerGas: 30n, maxPriorityFeePerGas: 2n }],
    ["Ethereum legacy payment", { type: 0, gasPrice: 30n }]]) {
    const unsigned = Transaction.from({ ...payment, ...fees }).unsignedSerialized;
    add(name, "ethereum", "transaction", Buffer.from(unsigned.slice(2), "hex"), { chainId: 1 });
}
const typedData = {
    types: { EIP712Domain: [{ name: "chainId", type: "uint256" }], Vote: [{ name: "text", type: "string" }] },
    primaryType: "Vote", domain: { chainId: 1 }, message: { text: "yes" },
};
add("Ethereum typed data", "ethereum", "typedData", Buffer.from(JSON.stringify(typedData)), { chainId: 1 });

const solana = new PublicKey(Slip10.fromMasterSeed(seed).derive("m/44'/501'/0'/0'").publicKeyRaw);
const transfer = SystemProgram.transfer({ fromPubkey: solana, toPubkey: new PublicKey(Buffer.alloc(32, 9)), lamports: 5 });
add("Solana transfer", "solana", "transaction",
    new SolanaTransaction({ feePayer: solana, recentBlockhash: PublicKey.default.toBase58() }).add(transfer).serializeMessage());

const sui = new SuiTransaction();
sui.setSender(Ed25519Keypair.deriveKeypair(mnemonic, "m/44'/784'/0'/0'/0'").toSuiAddress());
sui.setGasPrice(1000);
sui.setGasBudget(5000000);
sui.setGasPayment([{ objectId: "0x" + "99".repeat(32), version: 7, digest: PublicKey.default.toBase58() }]);
sui.transferObjects([sui.splitCoins(sui.gas, [5])], "0x" + "ee".repeat(32));
add("Sui transfer", "sui", "transaction", await sui.build());

const nearKey = new NearKey({ keyType: 0, data: Slip10.fromMasterSeed(seed).derive("m/44'/397'/0'").publicKeyRaw });
const nearTransaction = createTransaction("alice.near", nearKey, "bob.near", 7n, [actionCreators.transfer(5n)], new Uint8Array(32));
add("NEAR transfer", "near", "transaction", encodeTransaction(nearTransaction), { nearAccountId: "alice.near" });
const order = { signer_id: "alice.near", deadline: "2090-01-01T00:00:00Z", intents: [] };
const message = { message: JSON.stringify(order), nonce: Buffer.alloc(32, 7).toString("base64"), recipient: "intents.near" };
add("NEAR message", "near", "nep413", Buffer.from(JSON.stringify(message)), { nearAccountId: "alice.near" });

const cosmosKey = encodeSecp256k1Pubkey(HDKey.fromMasterSeed(seed).derive("m/44'/118'/0'/0/0").publicKey);
const address = pubkeyToAddress(cosmosKey, "cosmos");
const coins = [{ denom: "uatom", amount: "5" }];
const send = { fromAddress: address, toAddress: address, amount: coins };
const body = new Registry().encodeTxBody({ messages: [{ typeUrl: "/cosmos.bank.v1beta1.MsgSend", value: send }] });
const fees = makeAuthInfoBytes([{ pubkey: encodePubkey(cosmosKey), sequence: 3 }], coins, 200000, undefined, undefined);
add("Cosmos direct", "cosmos", "direct", makeSignBytes(makeSignDoc(body, fees, "cosmoshub-4", 42)));
const aminoSend = { type: "cosmos-sdk/MsgSend", value: { from_address: address, to_address: address, amount: coins } };
add("Cosmos amino", "cosmos", "amino", serializeSignDoc(makeAminoDoc([aminoSend], { amount: coins, gas: "200000" }, "cosmoshub-4", "", 7, 3)));

console.log(JSON.stringify(rows, null, 1));
