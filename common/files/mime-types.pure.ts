import { extensionOf } from './extensions.pure';

/** Media types by file ending, for whoever hands a file's bytes to a page. */
const MIME_TYPES: Readonly<Record<string, string>> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  svg: 'image/svg+xml',
  bmp: 'image/bmp',
  ico: 'image/x-icon',
  heic: 'image/heic',
  heif: 'image/heif',
  avif: 'image/avif',
  tif: 'image/tiff',
  tiff: 'image/tiff',
  mp4: 'video/mp4',
  webm: 'video/webm',
  mov: 'video/quicktime',
  avi: 'video/x-msvideo',
  mkv: 'video/x-matroska',
  m4v: 'video/x-m4v',
  mp3: 'audio/mpeg',
  wav: 'audio/wav',
  ogg: 'audio/ogg',
  flac: 'audio/flac',
  m4a: 'audio/mp4',
  aac: 'audio/aac',
  xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  xls: 'application/vnd.ms-excel',
  pdf: 'application/pdf',
  zip: 'application/zip',
};

/** The type of a picture, recording, archive or office document; anything else is just bytes. */
export function mimeTypeOf(name: string): string {
  const ending = extensionOf(name);
  return Object.hasOwn(MIME_TYPES, ending) ? MIME_TYPES[ending]! : 'application/octet-stream';
}

/** The endings of pictures that every window can show. */
export const PICTURES: readonly string[] = ['png', 'jpg', 'jpeg', 'webp', 'svg', 'gif'];

/** Everything that a page loads, with its letters as they are meant. */
const WEB_TYPES: Readonly<Record<string, string>> = {
  html: 'text/html; charset=utf-8',
  htm: 'text/html; charset=utf-8',
  css: 'text/css; charset=utf-8',
  js: 'text/javascript; charset=utf-8',
  mjs: 'text/javascript; charset=utf-8',
  json: 'application/json; charset=utf-8',
  txt: 'text/plain; charset=utf-8',
  md: 'text/plain; charset=utf-8',
  csv: 'text/csv; charset=utf-8',
  ico: 'image/x-icon',
  woff: 'font/woff',
  woff2: 'font/woff2',
  ttf: 'font/ttf',
  otf: 'font/otf',
  eot: 'application/vnd.ms-fontobject',
};

/** The type with which a file is served to a browser; it saves what it can't show. */
export function contentTypeFor(path: string): string {
  const ending = extensionOf(path);
  return Object.hasOwn(WEB_TYPES, ending) ? WEB_TYPES[ending]! : mimeTypeOf(path);
}
