// Makes handshake.json: npm install @noble/post-quantum@0.8.0 @scure/bip39@2; node handshake.mjs > handshake.json
// Both ends of the exchange, written apart from the program: a pairing and a later session with the paired phone.
import { createCipheriv, createHash, createHmac, hkdfSync } from "node:crypto";
import { ml_kem768_x25519 as xWing } from "@noble/post-quantum/hybrid.js";
import { wordlist } from "@scure/bip39/wordlists/english.js";

const join = (...parts) => Buffer.concat(parts.map((part) => Buffer.from(part)));
const sha256 = (...parts) => createHash("sha256").update(join(...parts)).digest();
const hex = (bytes) => Buffer.from(bytes).toString("hex");
const bytes = (label, size) => createHash("shake256", { outputLength: size }).update(label).digest();
const sized = (message) => {
    const size = Buffer.alloc(4);
    size.writeUInt32BE(message.length);
    return join(size, message);
};

function exchange(name, preSharedSecret) {
    const desktop = xWing.keygen(bytes("desktop", 32));
    const phone = xWing.keygen(bytes("phone", 32));
    // The random bytes of the desktop, in the order in which it asks for them.
    const entropy = bytes(`${name} entropy`, 128);
    const ephemeral = xWing.keygen(entropy.subarray(0, 32));
    const nonce = entropy.subarray(32, 64);

    const commitment = sha256("keldo/wire/v1/sas-commit", nonce);
    const m1 = join([1, 1, preSharedSecret ? 1 : 0, 1, 0, 1], desktop.publicKey, ephemeral.publicKey, commitment);
    const toEphemeral = xWing.encapsulate(ephemeral.publicKey, bytes(`${name} 1`, 64));
    const toStatic = xWing.encapsulate(desktop.publicKey, bytes(`${name} 2`, 64));
    const phoneNonce = bytes(`${name} nonce`, 32);
    const m2 = join([1, 2, 0, 1, 2, 0, 9, 0, 1], phone.publicKey, toEphemeral.cipherText, toStatic.cipherText, phoneNonce);

    const toPhone = xWing.encapsulate(phone.publicKey, entropy.subarray(64));
    const secrets = join(toEphemeral.sharedSecret, toStatic.sharedSecret, toPhone.sharedSecret);
    const material = preSharedSecret ? join(secrets, preSharedSecret, "keldo/wire/v1/pairing-psk") : secrets;
    const m3 = join([1, 3], toPhone.cipherText, nonce);
    const transcript2 = join("keldo/wire/v1/transcript", sized(m1), sized(m2));
    const transcript3 = join(transcript2, sized(m3));
    const transcript4 = join(transcript3, sized([1, 4]));
    const key = (label, context = "") => Buffer.from(hkdfSync("sha256", material, sha256(transcript3), join(label, context), 32));
    const tag = (direction, transcript) =>
        createHmac("sha256", key(`keldo/wire/v1/confirm/${direction}`))
            .update(`keldo/wire/v1/confirm-tag/${direction}`)
            .update(sha256(transcript))
            .digest();

    const frame = (trafficKey, text) => {
        const header = Buffer.from("01100000000000000000", "hex");
        const cipher = createCipheriv("chacha20-poly1305", trafficKey, Buffer.alloc(12), { authTagLength: 16 });
        cipher.setAAD(join(header, sha256(transcript4)), { plaintextLength: text.length });
        return hex(join(header, cipher.update(text), cipher.final(), cipher.getAuthTag()));
    };
    const sas = BigInt("0x" + hex(sha256("keldo/wire/v1/sas", sha256(transcript2), nonce, phoneNonce)));
    return {
        entropy: hex(entropy),
        m1: hex(m1),
        m2: hex(m2),
        m3: hex(join(m3, tag("i2r", transcript3))),
        m4: hex(join([1, 4], tag("r2i", transcript4))),
        words: [0, 1, 2, 3, 4, 5].map((i) => wordlist[Number((sas >> BigInt(245 - 11 * i)) & 2047n)]),
        frameFromDesktop: frame(key("keldo/wire/v1/traffic/i2r", sha256(transcript4)), "from the desktop"),
        frameFromPhone: frame(key("keldo/wire/v1/traffic/r2i", sha256(transcript4)), "from the phone"),
    };
}

const seed = hex(bytes("desktop", 32));
const secret = bytes("pre-shared", 32);
console.log(JSON.stringify({ seed, secret: hex(secret), pairing: exchange("pairing", secret), pinned: exchange("pinned") }, null, 1));
