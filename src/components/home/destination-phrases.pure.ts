/*
 * Guesses from the wording of a request whether it asks for software or for recurring work. Two
 * tables of patterns are tried one after the other, the one for software first, and the first
 * table with a match decides. A text that matches neither gives null, which means no opinion
 * rather than work for this computer. The labels only have to be non-empty, since the decision
 * tests whether one was found.
 */
import type { WorkDestination } from './work-intent';

/** Wording that tells software and recurring work from a single thing to do on this computer. */

type PhraseTable = readonly (readonly [pattern: RegExp, label: string])[];

/**
 * Joined into one alternation for the patterns below; the backslashes are doubled because these
 * are strings. That "app" stands before "application" does no harm: the closing \b fails after
 * "app", and the longer word is tried. Plurals such as "dashboards" don't match.
 */
const APP_NOUNS = [
  'web\\s?app',
  'app',
  'application',
  'website',
  'web\\s?site',
  'site',
  'landing\\s?page',
  'page',
  'screen',
  'portal',
  'dashboard',
  'platform',
  'api',
  'endpoint',
  'backend',
  'frontend',
  'bot',
  'prototype',
  'mvp',
  'crm',
  'storefront',
  'checkout',
].join('|');

/**
 * Up to two words may stand between the article and the noun: "build me a small sales dashboard"
 * matches, "build me a small blue sales dashboard" doesn't.
 */
const BUILD_PHRASES: PhraseTable = [
  [
    new RegExp(
      `\\b(?:build|make|create|design|spin\\s+up)\\s+(?:me\\s+)?(?:a|an|the)\\s+(?:\\w+\\s+){0,2}(?:${APP_NOUNS})\\b`,
      'i',
    ),
    'build an app',
  ],
  [
    new RegExp(`\\b(?:i\\s+need|i\\s+want)\\s+(?:a|an)\\s+(?:\\w+\\s+){0,2}(?:${APP_NOUNS})\\b`, 'i'),
    'I need an app',
  ],
  [/\badd\s+(?:a|an)\s+(?:\w+\s+){0,2}(?:page|screen|route|endpoint)\b/i, 'add a page'],
  [/\b(web|mobile)\s?app\b/i, 'web app'],
  [/\b(landing|web)\s?(page|site)\b/i, 'website'],
  [/\b(client|customer|admin|user)\s+(portal|dashboard)\b/i, 'portal'],
  [/\bwebsite\b/i, 'website'],
  [/\b(deploy|publish)\s+(it|the\s+\w+|my\s+\w+)\b/i, 'deploy'],
  [/\b(database schema|api endpoint)\b/i, 'software'],
];

const AUTOMATION_PHRASES: PhraseTable = [
  [
    /\bevery\s+(day|morning|evening|week|month|monday|tuesday|wednesday|thursday|friday|saturday|sunday|hour)\b/i,
    'every day',
  ],
  [/\beach\s+(day|morning|week|month|time)\b/i, 'each time'],
  [/\bwhenever\b/i, 'whenever'],
  [/\bevery\s+time\b/i, 'every time'],
  [/\bon\s+a\s+schedule\b/i, 'on a schedule'],
  [/\b(daily|weekly|monthly|hourly|nightly)\b/i, 'recurring'],
  [/\bautomate\s+(this|it|the)\b/i, 'automate this'],
  [/\bset\s+up\s+(a|an)\s+(automation|workflow|recurring)\b/i, 'set up an automation'],
  [/\bremind\s+me\s+(every|each)\b/i, 'remind me every'],
];

/**
 * The patterns must stay without the g flag. With it, test would remember its position between
 * calls, and the same text could match one time and fail the next.
 */
const firstPhraseMatch = (text: string, table: PhraseTable): string | undefined =>
  table.find(([pattern]) => pattern.test(text))?.[1];

/** Where a request seems to belong. Software that does something every morning is still software. */
export function inferDestination(text: string): WorkDestination | null {
  // "Build a dashboard that updates every morning" matches both tables, so swapping these two
  // lines would send it to automation.
  if (firstPhraseMatch(text, BUILD_PHRASES)) return 'quarn';
  if (firstPhraseMatch(text, AUTOMATION_PHRASES)) return 'automation';
  return null;
}
