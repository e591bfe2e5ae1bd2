import { beginningOf } from '@/common/text/text-clamp.pure';
import { visibleText } from '@/common/text/visible-text.pure';
import type { CapabilityCall } from './bridge-types';
import { commandLineOf } from './command-line.pure';
import { operationRecord } from './operations.pure';

/** How much of a text a window shows that can be scrolled: all of it, unless that is a book. */
export const SHOWN_IN_WINDOW = 20_000;

/** A system's own box can't scroll: a longer text would push its buttons off the screen. */
const APPROVAL_PREVIEW_MAX_CHARS = 500;

/**
 * What an agent wants to do on this computer, in the words of its operation's record. There `{name}` stands for a
 * parameter, `{name|other}` for one that may be missing, `{name#}` for the length of a text that is nobody's business,
 * `{name+}` for keys that are pressed together, `{name!}` for a script and `{name$}` for a command line.
 *
 * `maxChars` is how much code the surface has room for.
 */
export function getHumanDescription(
  { capability, method, params }: CapabilityCall,
  maxChars = APPROVAL_PREVIEW_MAX_CHARS,
  isWindows = false,
): string {
  const key = `${capability}.${method}`;
  const shown = (name: string) => textOf(params[name]);
  const text = operationRecord(capability, method)?.words ?? key;
  const described = text.replace(
    /\{(\w+)([#+!$])?(?:\|([^}]*))?\}/g,
    (_, name: string, form?: string, other = '?') => {
      if (form === '#') return String(shown(name).length);
      if (form === '+') return Array.isArray(params[name]) ? params[name].map(textOf).join('+') : 'unknown';
      if (form === '!') return previewPayload(shown(name), maxChars);
      if (form === '$') return cutInside(commandLine(params, isWindows), 2 * maxChars) || other;
      return shown(name) || other;
    },
  );
  if (key === 'shell.runCommand' && shown('cwd')) return `${described}\n\nIn folder: ${shown('cwd')}`;
  if (key === 'browser.download' && shown('filename')) return `${described} (as "${shown('filename')}")`;
  return described;
}

/** Parameters that are told in a place of their own, where they are given. */
const TOLD_BESIDE: Readonly<Record<string, readonly string[]>> = {
  'shell.runCommand': ['args', 'cwd'],
  'browser.download': ['filename'],
};

/** The parameters that those words leave out, or of which they tell only the length. */
export function untoldParams({ capability, method, params }: CapabilityCall): CapabilityCall['params'] {
  const key = `${capability}.${method}`;
  const words = operationRecord(capability, method)?.words ?? '';
  const told = new Set([...words.matchAll(/\{(\w+)(?!#)\W/g)].map(([, name]) => name));
  for (const name of TOLD_BESIDE[key] ?? []) told.add(name);
  return Object.fromEntries(Object.entries(params).filter(([name]) => !told.has(name)));
}

/** The line as the shell gets it, but for further blank lines: they could push its end out of sight. */
function commandLine(params: CapabilityCall['params'], isWindows: boolean): string {
  const lines = visibleText(commandLineOf(params, isWindows)).trim().split('\n');
  return lines.filter((line, index) => line.trim() || lines[index - 1]?.trim()).join('\n');
}

/** A command that writes a whole file is long, too. Its end stays in sight: something could be added there. */
export function cutInside(line: string, maxChars = SHOWN_IN_WINDOW): string {
  if (line.length <= maxChars) return line;
  const end = Math.floor(maxChars / 3);
  const hidden = line.length - maxChars;
  return `${line.slice(0, maxChars - end)}\n... (${hidden} chars are not shown here) ...\n${line.slice(-end)}`;
}

function previewPayload(code: string, maxChars: number): string {
  if (code.trim() === '') return '(empty)';
  if (code.length <= maxChars) return code;
  return `${beginningOf(code, maxChars)}\n... (truncated, ${code.length} chars total)`;
}

function textOf(value: unknown): string {
  if (value === null || value === undefined) return '';
  return visibleText(typeof value === 'object' ? JSON.stringify(value) : String(value));
}
