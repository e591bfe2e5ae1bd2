/** djb2 over UTF-16 units, kept to 32 bits signed: short, stable ids and colours from a text. */
export function djb2(text: string): number {
  let hash = 5381;
  for (let index = 0; index < text.length; index++) hash = (hash * 33 + text.charCodeAt(index)) | 0;
  return hash;
}
