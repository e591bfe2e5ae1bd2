import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import { basename, dirname, extname, join } from 'node:path';

/** Where the picture of a page lies: whoever knows the page finds it. */
export const shotPathFor = (file: string) => join(dirname(file), `${basename(file, extname(file))}.png`);

/** The text "Software: Brimlet" as PNG keeps it. It tells a picture taken of a page from somebody's own of the same name. */
const SIGNATURE = Buffer.from('0000001074455874536f667477617265004272696d6c6574733153e5', 'hex');
const END_OF_PNG = 12;

export const signShot = (png: Buffer) =>
  Buffer.concat([png.subarray(0, -END_OF_PNG), SIGNATURE, png.subarray(-END_OF_PNG)]);

/** Whether the picture was taken here. Only its end is read. */
export function isShot(path: string): boolean {
  const end = Buffer.alloc(SIGNATURE.length);
  let file: number | undefined;
  try {
    file = openSync(path, 'r');
    readSync(file, end, 0, end.length, fstatSync(file).size - END_OF_PNG - end.length);
    return end.equals(SIGNATURE);
  } catch {
    return false;
  } finally {
    if (file !== undefined) closeSync(file);
  }
}
