import { mimeTypeOf } from '@/common/files/mime-types.pure';
import { pathOfFileAddress } from '@/common/files/path-text.pure';
import type { PreviewedRecord } from '@/common/files/preview-kind.pure';
import { decodeText } from '@/common/text/decode-text.pure';
import { readStoredFile } from '@/src/actions/storage';
import { readLocalMedia } from '@/src/components/common/local-media';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { desktopApi } from '@/src/quarn-client/desktop-api';

/** A file that can be looked at, wherever it lies: on this computer, in the cloud, or in its address itself. */
export interface PreviewedFile extends PreviewedRecord {
  url: string;
  /** Where else it is kept, for when it isn't here any more. */
  copy?: string | null;
  file_size?: number | null;
}

/** One sheet of a workbook. */
export interface Sheet {
  /** All sheets of the workbook, in its order. */
  names: string[];
  name: string;
  rows: string[][];
}

export interface AskedPreview {
  /** Somebody opened it. Until then it only stands in a list, and strangers aren't asked for it. */
  asked?: boolean;
}

const MB = 1024 * 1024;
/** More than this is read by a program that was made for it, and in passing much less. */
const MOST_BYTES = { asked: 40 * MB, unasked: 8 * MB };

export const TOO_LARGE = 'This file is too large to show here. Open it in its own app instead.';
export const NOT_SHOWN =
  'Brimlet can’t show this kind of file here — open it in the app you normally use for it.';
const GONE =
  'This file can’t be read. It may have been moved — ask the agent where it is, or to make it again.';
const NOT_ALLOWED =
  'Brimlet may not read this file. Open it in its own app instead, on the computer where it was made.';
export const EMPTY = 'This file is empty.';

/** What a failed read of this computer means to somebody who opened the file. */
function readFailure(error: unknown): Error {
  const said = error instanceof Error ? error.message : '';
  if (said.startsWith('Access denied')) return new Error(NOT_ALLOWED);
  return said && !said.startsWith('There is no file') ? new Error(said) : new Error(GONE);
}

/** What a failure says, or that the file is gone. */
export const reasonOf = (error: unknown) => (error instanceof Error && error.message) || GONE;

export const localPathOf = (url: string) => pathOfFileAddress(url) ?? (url.startsWith('/') ? url : null);

/** The beginning of a file. Null for one that nobody asked for and that lies with a stranger. */
export async function readBeginning(
  { url, copy }: PreviewedFile,
  most: number,
  { asked = false }: AskedPreview = {},
): Promise<{ bytes: Uint8Array<ArrayBuffer>; whole: boolean } | null> {
  const path = localPathOf(url);
  if (path !== null) {
    try {
      const desktop = desktopApi();
      if (!desktop) throw new Error('Open Brimlet Desktop to see files of this computer.');
      const bytes = await bytesOf(await desktop.collabReadFileAsDataUrl(path, most + 1));
      return { bytes: bytes.subarray(0, most), whole: bytes.length <= most };
    } catch (error) {
      if (!copy) throw readFailure(error);
      return readBeginning({ name: '', url: copy }, most, { asked });
    }
  }
  if (!/^(?:https?|data|blob):/i.test(url)) throw new Error(GONE);
  if (!/^http/i.test(url)) {
    const bytes = await bytesOf(url);
    return { bytes: bytes.subarray(0, most), whole: bytes.length <= most };
  }
  const stored = await readStoredFile(url, most, { asked });
  return stored && { bytes: await bytesOf(`data:;base64,${stored.base64}`), whole: stored.whole };
}

const bytesOf = async (address: string) => new Uint8Array(await (await fetch(address)).arrayBuffer());

/** All of a file, for what can't be told from its beginning. Null for one that is too much to read unasked. */
export async function readWhole(
  file: PreviewedFile,
  { asked = false }: AskedPreview = {},
): Promise<Uint8Array<ArrayBuffer> | null> {
  const read = await readBeginning(file, asked ? MOST_BYTES.asked : MOST_BYTES.unasked, { asked });
  if (read && !read.whole) {
    if (asked) throw new Error(TOO_LARGE);
    return null;
  }
  if (read?.bytes.length === 0) throw new Error(EMPTY);
  return read?.bytes ?? null;
}

export interface PreviewText {
  text: string;
  whole: boolean;
}

export async function readPreviewText(
  file: PreviewedFile,
  most: number,
  options?: AskedPreview,
): Promise<PreviewText | null> {
  const read = await readBeginning(file, most, options);
  if (!read) return null;
  const text = decodeText(read.bytes, { isCut: !read.whole });
  // A letter of a simple word processor is written as a text that only such programs can read.
  if (text.includes('\0') || text.startsWith('{\\rtf')) throw new Error(NOT_SHOWN);
  return { text, whole: read.whole };
}

/**
 * An address that a picture, film or recording can be drawn from. Recordings of this computer are streamed, however
 * long they are. Null where drawing it would ask a stranger for something that nobody asked for.
 */
export async function mediaAddress(
  { url, copy }: PreviewedFile,
  options: AskedPreview = {},
): Promise<string | null> {
  const path = localPathOf(url);
  if (path === null) return webAddress(url, options);
  const streams = /^(?:video|audio)\//.test(mimeTypeOf(path));
  const address = (streams && (await streamOf(path))) || (await readLocalMedia(path));
  if (address) return address;
  if (copy) return webAddress(copy, options);
  // It says why, unless all of it is too much.
  await readBeginning({ name: '', url }, 1);
  throw new Error(TOO_LARGE);
}

async function webAddress(url: string, { asked = false }: AskedPreview): Promise<string | null> {
  if (asked || !/^http/i.test(url)) return url;
  return (await readStoredFile(url, 1, { asked })) && url;
}

/** A player keeps what it has read until its address is another one: this one changes with the file. */
async function streamOf(path: string): Promise<string | null> {
  const { data } = await askDaemon({ path: '/preview', query: { path } });
  return data ? `${data.url}?${data.changedAt}` : null;
}

export type Reading<T> =
  { state: 'loading' } | { state: 'ready'; value: T } | { state: 'failed'; reason: string };
