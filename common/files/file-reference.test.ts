/*
 * Covers names, types, media kinds and icon paths, all told from the text of a reference without a
 * file on disk.
 */
import { expect, it } from 'vitest';
import { nativeIconPath, referenceFileName, referenceMediaKind, referenceType } from './file-reference.pure';

it('reads names and kinds from paths and addresses', () => {
  const remote = 'https://a.example/x/report%20final.pdf?v=2';
  expect([referenceFileName(remote), referenceType(remote), nativeIconPath(remote)]).toEqual([
    'report final.pdf',
    'PDF',
    null,
  ]);
  // The last percent sequence is cut short, so decoding throws and the fallback becomes the name.
  expect(referenceFileName('https://a.example/%E0%A4%A', 'Report')).toBe('Report');
  // "txt" wins over the format "video", while "clip" has no known extension and takes the format.
  expect(['a/notes.txt', 'clip'].map((path) => referenceType(path, 'video'))).toEqual(['Document', 'Video']);
  expect(referenceType('shots.png', 'folder')).toBe('Folder');
  // Wrapped in a function because map would otherwise pass its index as the format.
  expect(['a.heic', 'a.MOV', 'a.ogg', 'a.pdf'].map((path) => referenceMediaKind(path))).toEqual([
    'image',
    'video',
    'audio',
    null,
  ]);
});

it('asks for the own icon only of files on this computer', () => {
  // Some addresses were written without encoding.
  expect(nativeIconPath('file:///a #1.png')).toBe('/a #1.png');
  expect(
    ['file:///Users/me/a%20b.png', 'file:///C:/a.png', 'C:\\a.png', 'javascript:/a', 'a.png', ' /a.png '].map(
      nativeIconPath,
    ),
  ).toEqual(['/Users/me/a b.png', 'C:/a.png', 'C:\\a.png', null, null, '/a.png']);
});
