import { readFileSync } from 'node:fs';
import { decodeText } from '@/common/text/decode-text.pure';
import { misuse } from './command';

/** The text of a file that was named to a command, also as shells write it that don't know UTF-8. */
export function readText(file: string): string {
  try {
    return decodeText(readFileSync(file));
  } catch {
    throw misuse(`There is no file to read at ${file}.`);
  }
}
