/** A suggestion an agent ends its reply with, as a chip shows it. */
export interface NextStepLabel {
  title: string;
  detail: string;
  /** Name of the icon, when one fits. */
  icon?: string;
}

const NEXT = /^NEXT: (.*\S)\s*$/;

/** Splits a reply into its body and the suggestions on its last lines. */
export function parseNextSteps(text: string | null | undefined): { body: string; steps: string[] } {
  const lines = (text ?? '').trimEnd().split(/\r?\n/);
  const steps: string[] = [];
  while (lines.length > 0) {
    const line = lines.at(-1) ?? '';
    const step = NEXT.exec(line)?.[1];
    if (step) steps.unshift(step.trim());
    else if (line.trim() !== '' || steps.length === 0) break;
    lines.pop();
  }
  return steps.length > 0 ? { body: lines.join('\n').trimEnd(), steps } : { body: text ?? '', steps };
}

const MAX_TITLE = 34;
const MIN_CUT = 12;
const CUTS = [
  ',',
  ';',
  ' so that ',
  ' so ',
  ' when ',
  ' to ',
  ' from ',
  ' for ',
  ' that ',
  ' which ',
  ' with ',
  ' using ',
  ' by ',
  ' and ',
  ' or ',
  ' on ',
  ' in ',
];

export function nextStepLabel(text: string): NextStepLabel {
  const whole = text.trim();
  const [title, detail] = split(whole) ?? [shorten(whole), whole];
  const icon = ICONS.find(([, words]) => words.test(whole.toLowerCase()))?.[0];
  return icon ? { title, detail, icon } : { title, detail };
}

/**
 * What a suggestion says as the person's own message. Agents are taught to write a short label and then the whole wish;
 * a second half that only goes on with the first, such as "so that …", needs both.
 */
export function nextStepMessage(text: string): string {
  const whole = text.trim();
  const detail = split(whole)?.[1];
  return detail && /^\p{Lu}/u.test(detail) ? detail : whole;
}

export const nextStepLabels = (steps: readonly string[]) => steps.map(nextStepLabel);

function split(text: string): [string, string] | undefined {
  const at = /\s(?:—|–|--)\s/.exec(text);
  if (!at) return undefined;
  const title = text.slice(0, at.index).trim();
  const detail = text.slice(at.index + at[0].length).trim();
  const short = title.length <= 40 && title.split(/\s+/).length <= 6;
  return title && detail && short && detail.length > title.length ? [title, detail] : undefined;
}

function shorten(text: string): string {
  const plain = text
    .replaceAll('`', '')
    .replace(/\s+/g, ' ')
    .trim()
    .replace(/(?<![.!])[.!]+$/, '');
  if (plain.length <= MAX_TITLE) return plain;
  const lower = plain.toLowerCase();
  const prefixes = CUTS.map((cut) => lower.indexOf(cut))
    .filter((at) => at > 0)
    .map((at) => plain.slice(0, at).trim())
    .filter((prefix) => prefix.length <= MAX_TITLE && prefix.includes(' '));
  const longest = prefixes.reduce((a, b) => (b.length > a.length ? b : a), '');
  if (longest.length >= MIN_CUT) return longest;

  const words = plain.split(' ');
  let title = words[0] ?? '';
  for (const next of words.slice(1)) {
    if (title.length + 1 + next.length > MAX_TITLE) break;
    title += ` ${next}`;
  }
  return `${title}…`;
}

/** The first that matches wins. */
const ICONS: readonly [icon: string, words: RegExp][] = [
  ['rocket', /publish|deploy|ship it|production|go live|release/],
  [
    'shield',
    /auth|login|log in|sign in|sign-up|secure|security|permission|api key|token|rate limit|password/,
  ],
  ['download', /export|download|csv|spreadsheet|google sheet|excel|pdf/],
  ['database', /database|schema|migration|\bsql\b|\btable\b|persist/],
  ['search', /search|filter|sort|query/],
  ['chart', /chart|graph|report|analytic|dashboard|kpi|metric|stats|summar/],
  ['palette', /theme|dark mode|colou?r|styling|layout|design|responsive|mobile|spacing/],
  ['plug', /connect|integration|webhook|\bapi\b|\bmcp\b|oauth|stripe|\bline\b/],
  ['bell', /email|notif|alert|remind/],
  ['users', /\buser|\bteam\b|\bmember\b|\brole\b|account|profile|permission/],
  ['bug', /\b(?:fix|bugs?)\b|error|crash|broken|fail/],
  ['zap', /speed|performance|optimi[sz]|cache|faster|lazy load/],
  ['check', /\btest\b|\bcheck\b|verify|validate/],
  ['plus', /\badd\b|\bcreate\b|\bnew\b|build a|introduce/],
];
