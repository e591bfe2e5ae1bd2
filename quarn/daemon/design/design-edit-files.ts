/*
 * Changes a design page on disk and stores pictures beside it. Edits go from the file's bytes
 * through applyEdits and back to the file, starting over when the file was replaced meanwhile.
 * Pictures are decoded, measured and given a free name before anything is created, so a refusal
 * leaves no empty folder behind.
 */
import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import type { DesignPage, EditReport, SavedAsset } from '@/common/design/design-records';
import type { DesignEdit } from '@/common/design/frame-messages';
import type { PageOutline } from '@/common/design/page-outline.pure';
import { MOST_PICTURE_BYTES, PICTURE_TOO_LARGE } from '@/common/design/picture-limit';
import { extensionOf, leafOf } from '@/common/files/extensions.pure';
import { toSlashes } from '@/common/files/path-text.pure';
import { Refusal } from '@/quarn/daemon/server/respond';
import { writeWholeFileSync } from '@/system/whole-file';
import { placeInside } from './board-files';
import { applyEdits } from './design-edits.pure';

// Changes

/** Writes the changes into the page's file. One that nothing changed is left alone, its time too. */
export function writeEdits(path: string, edits: readonly DesignEdit[], shown?: PageOutline): EditReport {
  // The raw bytes are kept because they serve twice: to test the encoding and to tell at writing
  // time whether the file is still the one that was read.
  const bytes = readFileSync(path);
  const source = bytes.toString('utf8');
  // Decoding replaces invalid bytes, so text in another encoding doesn't survive the way back. A
  // lone E9 byte, for instance, returns as three bytes, and saving would spoil places that no edit
  // touched.
  if (!Buffer.from(source).equals(bytes)) {
    const reason = 'This page is not saved as UTF-8 text. Save it as UTF-8 in an editor, then try again.';
    const refused = edits.map(({ nodeId }) => ({ nodeId, reason }));
    return { file: path, applied: 0, refused, changed: false };
  }
  const { html, isAsShown, shown: outline, ...report } = applyEdits(source, edits, shown);
  // An agent may have written it in this very moment: then the edits are made on what it wrote.
  if (report.changed && !writeWholeFileSync(path, html, { inPlaceOf: bytes }))
    return writeEdits(path, edits, shown);
  // The time is read after writing and given only if the page was as shown. Otherwise the file
  // also holds changes by others that the caller hasn't seen.
  const left = outline && { outline, ...(isAsShown && { modifiedAt: statSync(path).mtimeMs }) };
  return { file: path, ...report, ...(left && { left }) };
}

// Pictures

const ASSET_DIR = 'assets';
/** Of a picture as text. */
export const MAX_ENCODED = 1.4 * MOST_PICTURE_BYTES;
const ALLOWED: ReadonlySet<string> = new Set(['png', 'jpg', 'jpeg', 'gif', 'webp', 'avif', 'svg']);
const MOST_OF_A_NAME = 499;

/** Puts a picture beside the page that shows it, so that it travels with the page. */
export function saveDesignAsset(
  project: string,
  page: DesignPage,
  { name, dataBase64 }: { name: string; dataBase64: string },
): SavedAsset {
  // Without a comma indexOf gives -1, so the slice starts at 0 and keeps the whole text.
  const encoded = dataBase64.startsWith('data:') ? dataBase64.slice(dataBase64.indexOf(',') + 1) : dataBase64;
  if (!encoded) throw new Refusal('There was nothing in that file.');
  // Measured before decoding, so that a huge text takes no second buffer. Base64 needs about 1.34
  // characters a byte; 1.4 leaves some room.
  if (encoded.length > MAX_ENCODED) throw new Refusal(PICTURE_TOO_LARGE);
  const bytes = Buffer.from(encoded, 'base64');
  // Buffer.from doesn't throw on characters outside base64 but skips them, so unreadable text
  // shows up as no bytes.
  if (bytes.length === 0) throw new Refusal('That file could not be read.');
  // Needed as well: 1.4 times three quarters is 1.05, so a picture up to 5% too large gets past
  // the first limit.
  if (bytes.length > MOST_PICTURE_BYTES) throw new Refusal(PICTURE_TOO_LARGE);

  const folder = placeInside(project, join(dirname(page.path), ASSET_DIR));
  const free = freeName(folder, assetFileName(name));
  const path = placeInside(project, join(folder, free));
  mkdirSync(folder, { recursive: true });
  // With wx the write fails if a file of that name has appeared since freeName looked, instead of
  // replacing it.
  writeFileSync(path, bytes, { flag: 'wx' });
  return { href: `${ASSET_DIR}/${free}`, file: toSlashes(relative(project, path)), bytes: bytes.length };
}

/** Months later the name is all that tells which picture is which. */
function assetFileName(name: string, fallback = 'image'): string {
  const extension = extensionOf(name);
  if (!ALLOWED.has(extension)) {
    const what = extension ? `.${extension}` : 'file with no extension';
    throw new Refusal(`A design can hold a picture, not a ${what}.`);
  }
  // “Team Photo (2).png” loses its ending, then becomes “team-photo-2-” and, trimmed,
  // “team-photo-2”. A name without Latin letters or digits leaves nothing, and the fallback steps
  // in.
  const stem = leafOf(name)
    .slice(0, -extension.length - 1)
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, 48);
  return `${stem || fallback}.${extension}`;
}

/**
 * Expects a name with a dot, which assetFileName provides. If photo.png is taken, it tries
 * photo-2.png and so on up to photo-499.png, then refuses.
 */
function freeName(folder: string, name: string): string {
  const dot = name.lastIndexOf('.');
  for (let n = 1; n <= MOST_OF_A_NAME; n++) {
    const free = n === 1 ? name : `${name.slice(0, dot)}-${n}${name.slice(dot)}`;
    if (!existsSync(join(folder, free))) return free;
  }
  throw new Refusal('There are too many pictures of that name beside this page. Give it another name.');
}
