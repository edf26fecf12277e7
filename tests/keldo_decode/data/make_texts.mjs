// Writes texts.json: requests with texts in people's own languages, and with characters that nobody sees, each with the
// digest that is signed. Run it in a folder outside of this tree where `npm install viem@2 @cosmjs/amino@0.39` has been done:
//     node make_texts.mjs > texts.json
import { makeSignDoc, serializeSignDoc } from '@cosmjs/amino';
import { hashTypedData, sha256, toBytes, toHex } from 'viem';

const request = (chain, kind, path, payload, digest) => ({
    request: { chain, kind, payloadHex: toHex(payload).slice(2), path,
               publicKeyHex: '0279be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798' },
    digest: digest.slice(2),
});

const typedData = {
    types: { EIP712Domain: [{ name: 'name', type: 'string' }],
             Login: ['site', 'hindi', 'thai', 'vietnamese', 'emoji'].map(name => ({ name, type: 'string' })) },
    primaryType: 'Login', domain: { name: 'Caf\u00e9' },
    message: { site: '\ufeffpay\u200bpal.example', hindi: 'नमस्ते दुनिया', thai: 'ยืนยันการเข้าสู่ระบบ',
               vietnamese: '\u0110\u0103ng nh\u1eadp'.normalize('NFD'), emoji: '\u2764\ufe0f' },
};
const rewards = { type: 'cosmos-sdk/MsgWithdrawDelegationReward', value: {
    delegator_address: 'cosmos1w508d6qejxtdg4y5r3zarvary0c5xw7k6ah60c',
    validator_address: 'cosmosvaloper1sjllsnramtg3ewxqwwrwjxfgc4n4ef9u2lcnj0',
} };
const document = serializeSignDoc(makeSignDoc([rewards], { amount: [], gas: '200000' }, 'cosmoshub-4', 'rent\u{e0041}', 7, 3));

console.log(JSON.stringify({
    typed_data: request('ethereum', 'typedData', "m/44'/60'/0'/0/0", toBytes(JSON.stringify(typedData)), hashTypedData(typedData)),
    memo: request('cosmos', 'amino', "m/44'/118'/0'/0/0", document, sha256(document)),
}, null, 1));
