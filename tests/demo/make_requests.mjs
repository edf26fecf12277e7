// Makes the two requests that scripts/demo signs, for accounts of the test phone:
// npm install ethers@6 bitcoinjs-lib@7 @bitcoinerlab/secp256k1 bip32@5 @scure/bip39@2;
//     node make_requests.mjs
import { writeFileSync } from "node:fs";
import * as ecc from "@bitcoinerlab/secp256k1";
import { mnemonicToSeedSync } from "@scure/bip39";
import { BIP32Factory } from "bip32";
import * as bitcoin from "bitcoinjs-lib";
import { parseEther, Transaction } from "ethers";

const seed = mnemonicToSeedSync("abandon ".repeat(11) + "about");
const bytes = (hex) => Buffer.from(hex, "hex");

const ether = Transaction.from({
    type: 2, chainId: 1, nonce: 7, to: "0x2b5ad5c4795c026514f8317c7a215e218dccd6cf", value: parseEther("0.25"),
    gasLimit: 21000n, maxFeePerGas: 30_000_000_000n, maxPriorityFeePerGas: 1_000_000_000n,
});
writeFileSync("ether.transaction", bytes(ether.unsignedSerialized.slice(2)));

bitcoin.initEccLib(ecc);
const root = BIP32Factory(ecc).fromSeed(seed);
const key = (path) => {
    const { publicKey } = root.derivePath(path);
    return {
        script: bitcoin.payments.p2wpkh({ pubkey: publicKey }).output,
        bip32Derivation: [{ masterFingerprint: root.fingerprint, path, pubkey: publicKey }],
    };
};
const [account, change] = [key("m/84'/0'/0'/0/0"), key("m/84'/0'/0'/1/0")];
const psbt = new bitcoin.Psbt();
psbt.addInput({
    hash: Buffer.alloc(32, 7), index: 0, witnessUtxo: { script: account.script, value: 150_000n },
    bip32Derivation: account.bip32Derivation,
});
psbt.addOutput({ address: "bc1qw508d6qejxtdg4y5r3zarvary0c5xw7kv8f3t4", value: 100_000n });
psbt.addOutput({ ...change, value: 49_000n });
writeFileSync("bitcoin.psbt", psbt.toBuffer());
