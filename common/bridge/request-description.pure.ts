import type { CapabilityCall } from './bridge-types';
import { operationRecord } from './operations.pure';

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
      if (form === '$') return cutInside(commandLine(params), 2 * maxChars) || other;
      return shown(name) || other;
    },
  );
  if (key === 'shell.runCommand' && shown('cwd')) return `${described}\n\nIn folder: ${shown('cwd')}`;
  if (key === 'browser.download' && shown('filename')) return `${described} (as "${shown('filename')}")`;
  return described;
}

/** The line as the shell gets it, but for further blank lines: they could push its end out of sight. */
function commandLine({ command, args }: CapabilityCall['params']): string {
  const lines = [command, ...(Array.isArray(args) ? args : [])].map(textOf).join(' ').trim().split('\n');
  return lines.filter((line, index) => line.trim() || lines[index - 1]?.trim()).join('\n');
}

/** A command that writes a whole file is long, too. Its end stays in sight: something could be added there. */
function cutInside(line: string, maxChars: number): string {
  if (line.length <= maxChars) return line;
  const end = Math.floor(maxChars / 3);
  const hidden = line.length - maxChars;
  return `${line.slice(0, maxChars - end)}\n... (${hidden} chars are not shown here) ...\n${line.slice(-end)}`;
}

function previewPayload(code: string, maxChars: number): string {
  if (code.trim() === '') return '(empty)';
  if (code.length <= maxChars) return code;
  return `${code.slice(0, maxChars)}\n... (truncated, ${code.length} chars total)`;
}

/** Characters that turn or hide what stands beside them, so that a line could read as another one than it is. */
const INVISIBLE = /[\u00ad\u061c\u200b-\u200f\u202a-\u202e\u2060-\u2069\ufeff]/g;

function textOf(value: unknown): string {
  if (value === null || value === undefined) return '';
  const text = typeof value === 'object' ? JSON.stringify(value) : String(value);
  return text.replace(INVISIBLE, (sign) => `\\u${sign.charCodeAt(0).toString(16).padStart(4, '0')}`);
}
