import { appendFile, mkdir, readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { parseRecord } from '@/common/daemon/json.pure';
import { writeWholeFile } from '@/system/whole-file';

/** Only this person may read what waits. */
const PRIVATE = { mode: 0o600 };
const ENDING = '.jsonl';
const MUCH = 4 * 1024 * 1024;

/**
 * A file that grows by a line for everything that happens, until nothing in it is wanted any more. Rewriting it for each
 * record would take longer the more of them wait. Lines that come while the disk is busy go together, and none is
 * forced onto the disk: that keeps them when the app dies, and costs no time.
 */
export class Journal {
  private readonly path: string;
  /** In characters, now and when it was last written whole. */
  private size = 0;
  private whole = 0;
  private lines: string[] = [];
  private last: Promise<void> = Promise.resolve();
  private next?: Promise<void>;

  constructor(
    private readonly folder: string,
    name: string,
  ) {
    this.path = join(folder, name + ENDING);
  }

  /** Resolves when the line is kept, or can't be: a full disk is no reason to stop working. */
  add(line: string): Promise<void> {
    this.lines.push(line);
    this.next ??= this.inTurn(async () => {
      const text = `${this.lines.join('\n')}\n`;
      this.lines = [];
      this.next = undefined;
      this.size += text.length;
      await appendFile(this.path, text, PRIVATE);
    });
    return this.next;
  }

  /** Most of it may be over by now: it is worth writing anew. */
  isFull = (): boolean => this.size > MUCH + 2 * this.whole;

  /** Leaves only these lines, or no file at all. */
  replace(linesThen: () => readonly string[]): Promise<void> {
    return this.inTurn(async () => {
      const text = linesThen()
        .map((line) => `${line}\n`)
        .join('');
      this.size = text.length;
      this.whole = text.length;
      await (text ? writeWholeFile(this.path, text, PRIVATE) : rm(this.path, { force: true }));
    });
  }

  /** Resolves when everything so far is kept. */
  kept = (): Promise<void> => this.last;

  private inTurn(write: () => Promise<void>): Promise<void> {
    this.last = this.last.then(write).catch((error: Error) => {
      console.warn(
        `[Brimlet Code] Could not keep what waits for the cloud in ${this.folder}:`,
        error.message,
      );
    });
    return this.last;
  }
}

/** What earlier journals say, line by line, and the way to delete them once that is kept elsewhere. */
export async function readJournals(folder: string) {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const names = (await readdir(folder)).filter((name) => name.endsWith(ENDING)).sort();
  const paths = names.map((name) => join(folder, name));
  const texts = await Promise.all(paths.map((path) => readFile(path, 'utf8')));
  return {
    lines: texts.flatMap((text) => text.split('\n').flatMap((line) => parseRecord(line) ?? [])),
    remove: () => Promise.all(paths.map((path) => rm(path, { force: true }))),
  };
}
