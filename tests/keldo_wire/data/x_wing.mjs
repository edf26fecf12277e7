// Makes x_wing.json: npm install @noble/post-quantum@0.8.0; node x_wing.mjs > x_wing.json
import { createHash } from "node:crypto";
import { ml_kem768_x25519 as xWing } from "@noble/post-quantum/hybrid.js";

const hex = (bytes) => Buffer.from(bytes).toString("hex");
const sha256 = (bytes) => createHash("sha256").update(bytes).digest("hex");
const bytes = (label, size) => createHash("shake256", { outputLength: size }).update(label).digest();

const exchanges = [];
for (let i = 0; i < 64; i++) {
    const seed = bytes(`seed ${i}`, 32);
    const randomness = bytes(`randomness ${i}`, 64);
    const { publicKey, secretKey } = xWing.keygen(seed);
    const { cipherText, sharedSecret } = xWing.encapsulate(publicKey, randomness);
    // With one bit of the ML-KEM part changed, the secret is the one that ML-KEM gives instead of a refusal.
    const altered = Uint8Array.from(cipherText);
    altered[(i * 17) % 1088] ^= 1 << (i % 8);
    exchanges.push({
        seed: hex(seed),
        randomness: hex(randomness),
        // The first exchange in full, the others as SHA-256.
        publicKey: i ? sha256(publicKey) : hex(publicKey),
        ciphertext: i ? sha256(cipherText) : hex(cipherText),
        secret: hex(sharedSecret),
        secretOfAltered: hex(xWing.decapsulate(altered, secretKey)),
    });
}
console.log(JSON.stringify(exchanges, null, 1));
