/*
 * Paints the path from qrPath into a bitmap and has jsQR decode it, so the text must survive both
 * the encoding and the drawing.
 */
import jsQR from 'jsqr';
import {expect, test} from 'vitest';
import {qrPath} from './qr-picture';

const SCALE = 4;

test.each([
  ['https://varnek.example/j/ABCDEF-GH2345', 29],
  ['https://сервер.example/j/ABCDEF-GH2345', 33],
  // Bytes, although digits alone would fit into the smallest code.
  ['1'.repeat(15), 25],
])('%s is drawn in %i modules and a white border, and reads back', (text, modules) => {
  const {d, size} = qrPath(text);
  const dark = [...d.matchAll(/M(\d+) (\d+)h1v1h-1z/g)].map(([, x, y]) => [Number(x), Number(y)]);
  // The border takes 4 modules on each side: 29 modules give a size of 37, with dark ones from 4
  // to 32.
  expect(size).toBe(modules + 8);
  expect([Math.min(...dark.flat()), Math.max(...dark.flat())]).toEqual([4, modules + 3]);

  const side = size * SCALE;
  const pixels = new Uint8ClampedArray(side * side * 4).fill(255);
  for (const [x = 0, y = 0] of dark) {
    for (let line = y * SCALE; line < (y + 1) * SCALE; line++) {
      const start = (line * side + x * SCALE) * 4;
      pixels.fill(0, start, start + SCALE * 4);
    }
  }
  expect(jsQR(pixels, side, side)?.data).toBe(text);
});
