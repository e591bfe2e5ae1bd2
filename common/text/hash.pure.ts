/** djb2 over UTF-16 units, kept to 32 bits signed: short, stable ids and colours from a text. */
export function djb2(text: string): number {
  let hash = 5381;
  for (let index = 0; index < text.length; index++) hash = (hash * 33 + text.charCodeAt(index)) | 0;
  return hash;
}

/** FNV-1a over UTF-16 units, 32 bits unsigned: spreads ids evenly, the same on every computer. */
export function fnv1a(text: string): number {
  let hash = 0x811c9dc5;
  for (let index = 0; index < text.length; index++) {
    hash = Math.imul(hash ^ text.charCodeAt(index), 0x01000193);
  }
  return hash >>> 0;
}
