import type { AgentApproval, AgentMemoryBackend, AgentShapeConnection } from '@/common/apps/agent-shape';
import { beginningOf } from '@/common/text/text-clamp.pure';
import { parseSkillFrontmatter, splitFrontmatter } from '@/common/workspace/front-matter.pure';

/**
 * What the sources of an agent say about it. They are read, never run: so only what stands there in plain text counts, and
 * what can't be told is left open.
 */
type Source = string | null | undefined;

const MAX_PURPOSE = 240;
/** A sentence that ends before this says too little alone. */
const MIN_SENTENCE = 80;

/** The first paragraph that is no heading, shortened at the end of a sentence where there is one. */
export function purposeFrom(text: Source): string | null {
  const { body } = splitFrontmatter(text ?? '');
  for (const block of body.split(/\r?\n\s*\n/)) {
    const lines = block.split('\n').map((line) => line.trim());
    const purpose = lines.filter((line) => line && !line.startsWith('#')).join(' ');
    if (purpose) return purpose.length > MAX_PURPOSE ? shorten(purpose) : purpose;
  }
  return null;
}

function shorten(text: string): string {
  const cut = beginningOf(text, MAX_PURPOSE);
  const stop = cut.lastIndexOf('. ');
  return stop > MIN_SENTENCE ? cut.slice(0, stop + 1) : `${cut.trimEnd()}…`;
}

export const wordCount = (text: Source) => text?.match(/\S+/g)?.length ?? 0;

export function skillDescriptionFrom(source: Source): string | null {
  const { description } = parseSkillFrontmatter(source ?? '');
  return description && description.length <= MAX_PURPOSE ? description : purposeFrom(source);
}

/** Named right there, or handed to the function that leads to it. */
export const modelFrom = (config: Source) => fieldText(config, 'model', /^(?:[\w$.]+\(\s*)?/);

export const toolDescriptionFrom = (source: Source) =>
  fieldText(source, 'description') ?? leadingCommentFrom(source);

/** The first paragraph of the documentation that a file begins with. */
export function leadingCommentFrom(source: Source): string | null {
  const [, comment = ''] = /^\uFEFF?\s*\/\*\*([\s\S]*?)\*\//.exec(source ?? '') ?? [];
  const lines = comment.split('\n').map((line) => line.replace(/^\s*\*?/, '').trim());
  const first = lines.findIndex(Boolean);
  const end = lines.findIndex((line, at) => at > first && (line === '' || line.startsWith('@')));
  const text = lines.slice(first, end < 0 ? undefined : end).join(' ');
  return first < 0 || text.startsWith('@') ? null : text.trim();
}

export function approvalFrom(source: Source): AgentApproval | null {
  const value = fieldValues(source, 'approval')[0]?.code;
  if (value === undefined) return null;
  const [, known] = /^(always|once|never)\s*(?:\(\s*\))?\s*(?:[,})]|$)/.exec(value) ?? [];
  return (known as AgentApproval | undefined) ?? 'custom';
}

export function connectionKindFrom(source: Source): AgentShapeConnection['kind'] {
  if (calls(source, 'defineMcpClientConnection')) return 'mcp';
  return calls(source, 'defineOpenAPIConnection') ? 'openapi' : 'unknown';
}

export function connectionAuthFrom(source: Source): AgentShapeConnection['auth'] {
  const code = codeOf(source);
  // It may fetch its token in the same file.
  if (/\bdefineInteractiveAuthorization\b/.test(code)) return 'interactive';
  if (/\bgetToken\b/.test(code)) {
    const [, parameters = ''] = /\bgetToken\s*(?::\s*(?:async\s*)?)?\(([^)]*)\)/.exec(code) ?? [];
    return /\b(caller|principal|session|user)\b/.test(parameters) ? 'per-caller' : 'static';
  }
  return /^(false|null|undefined)\b/.test(fieldValues(source, 'auth')[0]?.code ?? '') ? 'none' : 'unknown';
}

export const scheduleCronFrom = (source: Source) => fieldText(source, 'cron');

export const sandboxFrom = (config: Source) => ({
  backend: fieldText(config, 'backend'),
  networkPolicy: fieldText(config, 'network|policy'),
});

export const dynamicCapabilityCountFrom = (config: Source) =>
  codeOf(config).match(/\bdefineDynamic\s*\(/g)?.length ?? 0;

export function memoryBackendFrom(source: Source): AgentMemoryBackend {
  if (calls(source, 'fileMemory')) return 'file';
  if (!calls(source, 'defineMemoryProvider')) return 'unknown';
  return /\bfrom\s*(["'])@brimlet\/app\1/.test(source ?? '') ? 'db' : 'custom';
}

const calls = (source: Source, name: string) => new RegExp(`\\b${name}\\s*\\(`).test(codeOf(source));

const TEXT = /"(?:\\[\s\S]|[^"\\\n])*"|'(?:\\[\s\S]|[^'\\\n])*'|`(?:\\[\s\S]|[^`\\])*`/;
const TEXT_OR_COMMENT = new RegExp(`${TEXT.source}|//[^\\n]*|/\\*[\\s\\S]*?\\*/`, 'g');

/**
 * The source with every comment and the inside of every text blanked out, each character in its place: what an author
 * has commented out, or writes about, doesn't count as said.
 */
const codeOf = (source: Source) =>
  (source ?? '').replace(TEXT_OR_COMMENT, (part) =>
    part.startsWith('/') ? blank(part) : `${part[0]}${blank(part.slice(1, -1))}${part[0]}`,
  );

const blank = (text: string) => text.replace(/[^\n]/g, ' ');

/** What stands behind each `name:`, as it is written and as code alone. */
function fieldValues(source: Source, names: string): { written: string; code: string }[] {
  const code = codeOf(source);
  return [...code.matchAll(new RegExp(`(?<![\\w$.])(?:${names})\\s*:\\s*`, 'g'))].map((match) => {
    const at = match.index + match[0].length;
    return { written: (source ?? '').slice(at), code: code.slice(at) };
  });
}

/** The first text that is the value of such a field, or follows `before` there. */
function fieldText(source: Source, names: string, before = /^/): string | null {
  for (const { written } of fieldValues(source, names)) {
    const start = before.exec(written);
    const text = start && readText(written.slice(start[0].length));
    if (text) return text;
  }
  return null;
}

const FIRST_TEXT = new RegExp(`^(?:${TEXT.source})`);

/** A text in quotes, with those that are added to it. One with a value put in can't be known. */
function readText(written: string): string | null {
  const [quoted] = FIRST_TEXT.exec(written) ?? [];
  if (!quoted || (quoted.startsWith('`') && quoted.includes('${'))) return null;
  const text = quoted
    .slice(1, -1)
    .replace(/\\(u[\da-f]{4}|[\s\S])/gi, (_, escaped: string) => characterOf(escaped));
  const [plus] = /^\s*\+\s*/.exec(written.slice(quoted.length)) ?? [];
  return text + ((plus && readText(written.slice(quoted.length + plus.length))) ?? '');
}

const ESCAPES: Readonly<Record<string, string>> = { n: '\n', t: '\t', r: '\r', '\n': '' };
const characterOf = (escaped: string) =>
  escaped.length > 1
    ? String.fromCharCode(Number.parseInt(escaped.slice(1), 16))
    : (ESCAPES[escaped] ?? escaped);
