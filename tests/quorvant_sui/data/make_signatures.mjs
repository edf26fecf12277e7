// Writes signatures.json: one transaction with its signatures, as Sui's own SDK encodes them, in hex. Those under
// "accepted" are read as a signed transaction and those under "refused" aren't.
// Run it in a folder outside of this tree where `npm install @mysten/sui@2 @noble/curves@2` has been done:
//     node make_signatures.mjs > signatures.json
import { p256 } from '@noble/curves/nist.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { bcs } from '@mysten/sui/bcs';
import { Ed25519Keypair } from '@mysten/sui/keypairs/ed25519';
import { PasskeyKeypair } from '@mysten/sui/keypairs/passkey';
import { Secp256k1Keypair } from '@mysten/sui/keypairs/secp256k1';
import { Secp256r1Keypair } from '@mysten/sui/keypairs/secp256r1';
import { MultiSigPublicKey } from '@mysten/sui/multisig';
import { Transaction } from '@mysten/sui/transactions';
import { fromBase64, toBase58, toHex } from '@mysten/sui/utils';
import { getZkLoginSignature, toZkLoginPublicIdentifier } from '@mysten/sui/zklogin';

const fill = (digits) => '0x' + digits.repeat(64 / digits.length);
const seed = (byte) => new Uint8Array(32).fill(byte);
const base64url = (text) => Buffer.from(text).toString('base64url');

const tx = new Transaction();
tx.setSender(fill('aa'));
tx.setGasPrice(1000);
tx.setGasBudget(5000000);
tx.setGasPayment([{ objectId: fill('99'), version: 7, digest: toBase58(seed(0xdd)) }]);
tx.transferObjects([tx.splitCoins(tx.gas, [5])], fill('ee'));
const data = await tx.build();
const sign = async (signer) => (await signer.signTransaction(data)).signature;

const ed25519 = Ed25519Keypair.fromSecretKey(seed(1));
const secp256k1 = Secp256k1Keypair.fromSecretKey(seed(2));
const secp256r1 = Secp256r1Keypair.fromSecretKey(seed(3));

// A passkey that answers like a browser.
function passkey(clientData = {}, challengeOf = (data) => data) {
    const key = seed(4);
    const authenticatorData = seed(5);
    return new PasskeyKeypair(p256.getPublicKey(key, true), {
        create: () => { throw new Error('not needed'); },
        get: async (challenge) => {
            const text = JSON.stringify({ type: 'webauthn.get', challenge: base64url(challengeOf(challenge)),
                                          origin: 'http://localhost', ...clientData });
            const clientDataJSON = new TextEncoder().encode(text);
            const signature = p256.sign(new Uint8Array([...authenticatorData, ...sha256(clientDataJSON)]), key, { format: 'der' });
            return { response: { authenticatorData, clientDataJSON, signature } };
        },
    });
}

// The issuer's claim at each place where it may begin within a group of base64.
const ISSUER = 'https://accounts.example.com';
async function zkLogin(offset, claim = `"iss":"${ISSUER}",`, header = { alg: 'RS256', kid: 'key 1', typ: 'JWT' }, number = '7') {
    const token = base64url('{"a":0'.slice(0, 6 + offset).padEnd(6 + offset) + claim + '"aud":"x"}');
    const start = Math.floor((6 + offset) * 4 / 3);
    const end = Math.ceil((6 + offset + claim.length) * 4 / 3);
    return getZkLoginSignature({
        inputs: {
            proofPoints: { a: [number, '8', '1'], b: [['1', '2'], ['3', '4'], ['1', '0']], c: ['5', '6', '1'] },
            issBase64Details: { value: token.slice(start, end), indexMod4: start % 4 },
            headerBase64: base64url(JSON.stringify(header)),
            addressSeed: '1234567890',
        },
        maxEpoch: 9,
        userSignature: await sign(ed25519),
    });
}

const committee = (threshold, ...members) =>
    MultiSigPublicKey.fromPublicKeys({ threshold, publicKeys: members.map((key, i) => ({ publicKey: key, weight: i + 1 })) });
const members = [ed25519, secp256k1, secp256r1].map((keypair) => keypair.getPublicKey());
const all = committee(3, ...members, passkey().getPublicKey(), toZkLoginPublicIdentifier(1234567890n, ISSUER, { legacyAddress: false }));

// The first form of multisig, which the SDK no longer writes: signer 0 of a committee.
const LegacyMultiSig = bcs.struct('LegacyMultiSig', {
    sigs: bcs.vector(bcs.CompressedSignature),
    bitmap: bcs.byteVector(),
    committee: bcs.vector(bcs.struct('Member', { key: bcs.string(), weight: bcs.u8() })),
    threshold: bcs.u16(),
});
const ROARING = [0x3a, 0x30, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0x10, 0, 0, 0, 0, 0];
async function legacy(bitmap = ROARING, keys = members.map((key) => key.toSuiPublicKey())) {
    const bytes = LegacyMultiSig.serialize({
        sigs: [{ ED25519: fromBase64(await sign(ed25519)).slice(1, 65) }],
        bitmap,
        committee: keys.map((key) => ({ key, weight: 1 })),
        threshold: 1,
    }).toBytes();
    return Buffer.from([3, ...bytes]).toString('base64');
}

function changed(signature, change) {
    const parsed = bcs.MultiSig.parse(fromBase64(signature).slice(1));
    change(parsed);
    return Buffer.from([3, ...bcs.MultiSig.serialize(parsed).toBytes()]).toString('base64');
}

function envelope(signatures, intent = [0, 0, 0], count = 1) {
    const encoded = bcs.vector(bcs.byteVector()).serialize(signatures.map((text) => fromBase64(text))).toBytes();
    const entry = [...intent, ...data, ...encoded];
    return toHex(new Uint8Array([count, ...Array(count).fill(entry).flat()]));
}

const multisig = all.combinePartialSignatures([await sign(secp256k1), await sign(secp256r1)]);
const accepted = {
    none: envelope([]),
    simple: envelope([await sign(ed25519), await sign(secp256k1), await sign(secp256r1)]),
    passkey: envelope([await sign(passkey()), await sign(passkey({ crossOrigin: null, other: [1.5] }))]),
    zklogin: envelope([await zkLogin(0), await zkLogin(1), await zkLogin(2)]),
    multisig: envelope([multisig]),
    multisig_of_others: envelope([all.combinePartialSignatures([await sign(passkey()), await zkLogin(0)])]),
    legacy_multisig: envelope([await legacy()]),
};
const refused = {
    two_entries: envelope([], [0, 0, 0], 2),
    other_intent: envelope([], [0, 0, 1]),
    trailing_byte: envelope([]) + '00',
    unknown_flag: envelope([Buffer.from([4, 1]).toString('base64')]),
    long_signature: envelope([Buffer.from([...fromBase64(await sign(ed25519)), 0]).toString('base64')]),
    passkey_with_text: envelope([await sign(passkey({ crossOrigin: 'no' }))]),
    passkey_with_short_challenge: envelope([await sign(passkey({}, (challenge) => challenge.slice(1)))]),
    zklogin_without_issuer: envelope([await zkLogin(0, '"isr":"x",')]),
    zklogin_with_other_header: envelope([await zkLogin(0, undefined, { alg: 'none', kid: 'key 1' })]),
    zklogin_with_long_number: envelope([await zkLogin(0, undefined, undefined, '07')]),
    multisig_without_threshold: envelope([changed(multisig, (value) => { value.multisig_pk.threshold = 0; })]),
    multisig_above_weights: envelope([changed(multisig, (value) => { value.multisig_pk.threshold = 16; })]),
    multisig_of_twins: envelope([changed(multisig, ({ multisig_pk: { pk_map } }) => { pk_map[1].pubKey = pk_map[2].pubKey = { ED25519: seed(1) }; })]),
    multisig_with_large_bitmap: envelope([changed(multisig, (value) => { value.bitmap = 1024; })]),
    multisig_without_signatures: envelope([changed(multisig, (value) => { value.sigs = []; })]),
    legacy_multisig_with_signer_10: envelope([await legacy([...ROARING.slice(0, 16), 10, 0])]),
    legacy_multisig_off_the_curve: envelope([await legacy(ROARING, [members[0].toSuiPublicKey(),
        Buffer.from([1, 2, ...seed(0xff)]).toString('base64')])]),
};
process.stdout.write(JSON.stringify({ transaction: toHex(data), accepted, refused }, null, 1) + '\n');
