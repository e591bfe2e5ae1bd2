import { firstText, recordOf } from '@/common/daemon/json.pure';
import { EXTENSIONS, extensionOf } from '@/common/files/extensions.pure';
import { fileNameOf } from '@/common/files/path-text.pure';
import type { ConversationStep } from '@/common/records/conversation';

/** The file that a step read or changed, and what was read of it. Agent tools name their arguments differently. */

type Fields = Record<string, unknown>;

const PATHS = ['file_path', 'path', 'filePath', 'notebook_path', 'notebookPath'];

/** All of them: some tools change several files in one step. */
export const stepFilePaths = (input: Fields | null | undefined): string[] =>
  [input, ...(Array.isArray(input?.changes) ? input.changes : [])]
    .map(recordOf)
    .flatMap((fields) => firstText(...PATHS.map((key) => fields[key])) ?? []);

export const stepFilePath = (input: Fields | null | undefined): string | null =>
  stepFilePaths(input)[0] ?? null;

const PICTURES: ReadonlySet<string> = new Set([...EXTENSIONS.image, ...EXTENSIONS.photo]);
export const isImageFilePath = (path: string) => PICTURES.has(extensionOf(path));
export const isMarkdownPath = (path: string) => ['md', 'markdown', 'mdx'].includes(extensionOf(path));

const READS = /^(?:read|view|cat|open)(?:_?file|_?notebook)?$/i;

/** Whether the step did nothing to its file but look at it. */
export function isFileReadStep({ type, input }: Pick<ConversationStep, 'type' | 'input'>): boolean {
  if (type === 'file_edit' || !stepFilePath(input)) return false;
  return READS.test(firstText(input?.brimlet_tool, input?.tool) ?? '');
}

/** What a step printed. */
export function stepOutputText(output: Fields | null | undefined): string | null {
  const printed = ['stdout', 'stderr', 'output'].flatMap((key) => firstText(output?.[key]) ?? []);
  return printed.length > 0 ? printed.join('\n') : (firstText(output?.result) ?? null);
}

/** The name to draw a group's icon by, when all its files are of one kind. */
export function soleFileNameOf(steps: readonly Pick<ConversationStep, 'input'>[]): string | null {
  const names = steps.flatMap(({ input }) => {
    const path = stepFilePath(input);
    return path ? [fileNameOf(path)] : [];
  });
  const first = names[0];
  if (first === undefined) return null;
  return names.every((name) => extensionOf(name) === extensionOf(first)) ? first : null;
}

export interface ReadOutput {
  content: string;
  /** Of its first line, counted from 1. */
  startLine: number;
  /** Only the beginning was kept. */
  truncated: boolean;
}

const NUMBER = /^[ \t]*(\d+)(?:→|\t|(?::| \|) ?)/;

/** What stands between the tool's own tags. A file can have such tags, too: in its numbered lines, or inside the tool's. */
function taggedContent(text: string): string | undefined {
  const start = text.indexOf('<content>');
  if (start < 0 || NUMBER.test(text.trimStart())) return undefined;
  const end = text.lastIndexOf('</content>');
  return text.slice(start + '<content>'.length, end > start ? end : undefined).replace(/^\r?\n/, '');
}

/**
 * The file's own text out of what a reading tool answered: tools wrap it in tags, number its lines, or
 * answer something else altogether, which is nothing to show as the file.
 */
export function parseReadOutput(text: string | null | undefined): ReadOutput | null {
  if (!text) return null;
  const truncated = /…\s*$/.test(text);
  const tagged = taggedContent(text);
  if (tagged === undefined && /^\s*</.test(text) && /<(?:path|type|error)>/.test(text)) return null;
  const body = tagged ?? text;

  const lines = body.split(/\r?\n/);
  const written = lines.filter((line) => line.trim() !== '');
  if (written.length === 0) return null;
  const numbered = written.filter((line) => NUMBER.test(line));
  if (numbered.length < written.length * 0.7) {
    return tagged === undefined ? null : { content: body, startLine: 1, truncated };
  }
  const content = lines
    .map((line) => (line.trim() === '' ? '' : line.replace(NUMBER, '')))
    .join('\n')
    .replace(/\n+$/, '');
  return { content, startLine: Number(NUMBER.exec(numbered[0]!)?.[1] ?? 1), truncated };
}
