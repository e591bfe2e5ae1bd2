import { readFileSync, writeFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import sharp from 'sharp';

/**
 * Draws every icon file from the product's mark: `node resources/icons/make.mjs` after changing it.
 * The installers want their platforms' own formats, which are both a few bytes around PNG pictures.
 */
const root = (path) => fileURLToPath(new URL(`../../${path}`, import.meta.url));
const mark = readFileSync(root('public/brimlet.svg'));
const glyph = Buffer.from(
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="6.5 6 19 19" width="144" height="144"><path d="M8 7h3.7v9.7H24a8 8 0 0 1-16 0Z" fill="#2e6ce6"/><circle cx="18.7" cy="11" r="3" fill="#2e6ce6"/></svg>',
);
const draw = (size, inset = 0) =>
  sharp(mark, { density: 1200 })
    .resize(size - 2 * inset)
    .extend({ top: inset, bottom: inset, left: inset, right: inset, background: '#0000' })
    .png({ compressionLevel: 9 })
    .toBuffer();

writeFileSync(root('resources/icons/icon.png'), await draw(1024));
writeFileSync(root('public/brimlet.png'), await draw(512));
writeFileSync(root('public/assets/brimlet-no-bg.png'), await sharp(glyph).png().toBuffer());

// Windows: a directory of pictures, then the pictures.
const sizes = [16, 24, 32, 48, 64, 128, 256];
const pictures = await Promise.all(sizes.map((size) => draw(size)));
const directory = Buffer.alloc(6 + 16 * sizes.length);
directory.writeUInt16LE(1, 2);
directory.writeUInt16LE(sizes.length, 4);
let offset = directory.length;
sizes.forEach((size, i) => {
  const entry = 6 + 16 * i;
  directory.writeUInt8(size % 256, entry);
  directory.writeUInt8(size % 256, entry + 1);
  directory.writeUInt16LE(1, entry + 4);
  directory.writeUInt16LE(32, entry + 6);
  directory.writeUInt32LE(pictures[i].length, entry + 8);
  directory.writeUInt32LE(offset, entry + 12);
  offset += pictures[i].length;
});
writeFileSync(root('resources/icons/icon.ico'), Buffer.concat([directory, ...pictures]));

// macOS: named chunks. Icons keep a margin there, a tenth on each side.
const names = { ic07: 128, ic08: 256, ic09: 512, ic10: 1024, ic11: 32, ic12: 64, ic13: 256, ic14: 512 };
const chunk = (name, data) => {
  const head = Buffer.alloc(8);
  head.write(name, 'ascii');
  head.writeUInt32BE(data.length + 8, 4);
  return Buffer.concat([head, data]);
};
const chunks = await Promise.all(
  Object.entries(names).map(async ([name, size]) => chunk(name, await draw(size, Math.round(size / 10)))),
);
writeFileSync(root('resources/icons/icon.icns'), chunk('icns', Buffer.concat(chunks)));
