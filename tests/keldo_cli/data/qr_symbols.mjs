// Writes qr_symbols.json, known answers for QR codes: for every version and level, a text that just fits, the best of
// the eight masks and a digest of the modules. In a folder outside the tree:
//   npm install qrcode@1.5.4 && node /path/to/qr_symbols.mjs > /path/to/qr_symbols.json
import { createHash } from 'node:crypto';
import { createRequire } from 'node:module';

const load = createRequire(process.cwd() + '/');
const { create } = load('qrcode');
const { getCapacity } = load('qrcode/lib/core/version');
const levels = load('qrcode/lib/core/error-correction-level');
const modes = load('qrcode/lib/core/mode');

const characters = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ $%*+-./:';
const text = (length) => Array.from({ length }, (_, i) => characters[(i * i + 7 * i) % 45]).join('');

function penalty(size, at) {
    const inside = (i, j) => i >= 0 && i < size && j >= 0 && j < size;
    const lines = [at, (i, j) => at(j, i)];
    let sum = 0, dark = 0;
    for (const line of lines) {
        const light = (i, from) => [0, 1, 2, 3].every((k) => !inside(i, from + k) || !line(i, from + k));
        for (let i = 0; i < size; i++) {
            for (let j = 0, run = 0; j < size; j++) {
                run = j > 0 && line(i, j) === line(i, j - 1) ? run + 1 : 1;
                sum += run === 5 ? 3 : run > 5 ? 1 : 0;
                const finder = j + 7 <= size && [1, 0, 1, 1, 1, 0, 1].every((d, k) => line(i, j + k) === d);
                if (finder && (light(i, j - 4) || light(i, j + 7))) sum += 40;
            }
        }
    }
    for (let i = 0; i < size; i++) {
        for (let j = 0; j < size; j++) {
            dark += at(i, j);
            if (inside(i + 1, j + 1) && new Set([at(i, j), at(i, j + 1), at(i + 1, j), at(i + 1, j + 1)]).size === 1)
                sum += 3;
        }
    }
    const total = size * size;
    return sum + 10 * Math.max(0, Math.ceil(Math.abs(20 * dark - 10 * total) / total) - 1);
}

const symbols = [];
for (const level of 'LMQH') {
    for (let version = 1; version <= 40; version++) {
        const length = getCapacity(version, levels.from(level), modes.ALPHANUMERIC);
        let best = { penalty: Infinity };
        for (let mask = 0; mask < 8; mask++) {
            const segments = [{ data: text(length), mode: 'alphanumeric' }];
            const { modules } = create(segments, { errorCorrectionLevel: level, maskPattern: mask });
            const score = penalty(modules.size, (i, j) => Number(modules.get(i, j)));
            if (score < best.penalty) best = { penalty: score, mask, modules: modules.data };
        }
        const digest = createHash('sha256').update(Uint8Array.from(best.modules)).digest('hex');
        symbols.push(JSON.stringify([level, version, length, best.mask, digest]));
    }
}
console.log('[\n' + symbols.join(',\n') + '\n]');
