/** What a phone app is known by. The stores refuse everything else, but only after a long build. */

/** Such as `app.cakes.shop`: at least two parts, the first begins with a letter. */
export const isBundleId = (text: string) => /^[a-z]\w*(\.[\w-]+)+$/i.test(text);

/** What a new one has to look like. Capital letters and underscores pass here, but not in every store. */
export const isNewBundleId = (text: string) => isBundleId(text) && /^[a-z0-9.-]+$/.test(text);

export const NOT_A_BUNDLE_ID = 'Use reverse-DNS with at least two parts, like app.mybusiness.shop';

/** Three numbers, such as `1.0.0`. */
export const isAppVersion = (text: string) => /^\d+\.\d+\.\d+$/.test(text);

/** Tells apps of one name apart. */
export const idMark = (appId: string): string =>
  appId
    .toLowerCase()
    .replace(/[^a-z0-9]/g, '')
    .slice(0, 8);

/** A proposal that no other app has: the name says what it is, the id whose. */
export function suggestBundleId(name: string, appId: string): string {
  const letters = name.normalize('NFKD').toLowerCase();
  const word = letters.replace(/[^a-z0-9]/g, '') || 'app';
  return `app.${/^\d/.test(word) ? `a${word}` : word}.a${idMark(appId)}`;
}
