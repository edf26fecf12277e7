// Writes ur_parts.json, known answers for multi-part texts. In a folder outside the tree:
//   npm install @ngraveio/bc-ur@1.1.13 && node /path/to/ur_parts.mjs > /path/to/ur_parts.json
import { createHash } from 'node:crypto';
import { createRequire } from 'node:module';

const { UR, UREncoder } = createRequire(process.cwd() + '/')('@ngraveio/bc-ur');

const cases = [
    { message_length: 600, max_fragment_length: 600, parts: 2 },
    { message_length: 2001, max_fragment_length: 2000, parts: 50 },
    { message_length: 1000, max_fragment_length: 30, parts: 400 },
    { message_length: 100000, max_fragment_length: 333, parts: 600 },
    { message_length: 524288, max_fragment_length: 512, parts: 1200 },
];
for (const one of cases) {
    const message = Buffer.from(Array.from({ length: one.message_length }, (_, i) => (31 * i + 17 * (i >> 8)) & 255));
    const encoder = new UREncoder(new UR(message, 'crypto-psbt'), one.max_fragment_length, 0, 1);
    const texts = Array.from({ length: one.parts }, () => encoder.nextPart());
    one.sha256_of_lines = createHash('sha256').update(texts.join('\n')).digest('hex');
    one.last = texts.at(-1);
}
console.log(JSON.stringify(cases, null, 2));
