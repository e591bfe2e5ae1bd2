import { firstText, isRecord, recordOf } from '@/common/daemon/json.pure';

/**
 * The brand as agents know to read it: its values, and the rules that values can't carry. It is made from the brand's tokens
 * every time, so no colour lives here. Nothing is said about spacing or components, since a guess would become a rule.
 */

export const DESIGN_MD_PATH = 'design/DESIGN.md';
export const HOUSE_RULES_PATH = 'design/house-rules.md';

type Entry = readonly [role: string, value: string];

const entries = (group: unknown): Entry[] =>
  Object.entries(recordOf(group)).flatMap(([role, token]) => {
    const value = isRecord(token) ? firstText(token.$value) : undefined;
    return value ? [[role, value] as const] : [];
  });

/** The variable that the brand's stylesheet declares for it. */
const cssVar = (kind: 'color' | 'font', role: string) =>
  `\`var(--bm-${kind}-${role.replace(/[^\w-]/g, '-')})\``;

const quoted = (value: string) => JSON.stringify(value);
const key = (role: string) => (/^[a-z][\w-]*$/i.test(role) ? role : quoted(role));
const cell = (text: string) => text.replace(/\s+/g, ' ').replaceAll('|', '\\|');

export function hasBrand(tokens: unknown): boolean {
  const { color, font } = recordOf(tokens);
  return entries(color).length + entries(font).length > 0;
}

export function buildDesignMd({ tokens, houseRules }: { tokens: unknown; houseRules?: string }): string {
  const { color, font, brand } = recordOf(tokens);
  const [colors, fonts] = [entries(color), entries(font)];
  const [name, style, voice] = ['name', 'style', 'voice'].map((field) => firstText(recordOf(brand)[field]));
  const rules = houseRules?.trim();
  const rulesFile = `\`${HOUSE_RULES_PATH}\``;
  const values = (title: string, group: readonly Entry[]) =>
    group.length > 0
      ? [`${title}:`, ...group.map(([role, value]) => `  ${key(role)}: ${quoted(value)}`)]
      : [];

  return [
    '---',
    ...(name ? [`name: ${quoted(name)}`] : []),
    ...values('colors', colors),
    ...values('typography', fonts),
    '---',
    '',
    `# ${name || 'This project'} — design`,
    '',
    "GENERATED FILE. Brimlet rewrites it from the project's brand every time the",
    'brand is applied, so an edit here is lost. Change the brand in Brimlet',
    `(Business → Brand & contact). Rules of your own go in ${rulesFile},`,
    'which nothing overwrites and which is included at the end of this file.',
    '',
    '## Overview',
    '',
    ...(style ? [`**Look:** ${style}`, ''] : []),
    ...(voice ? [`**Voice:** ${voice}`, ''] : []),
    ...(style || voice
      ? []
      : [
          'The owner has not described a look or a voice yet, so match what the',
          'existing screens already do rather than introducing a style of your own.',
          '',
        ]),
    ...(colors.length > 0
      ? [
          '## Colors',
          '',
          '| Role | Value | Use |',
          '| --- | --- | --- |',
          ...colors.map(
            ([role, value]) => `| \`${cell(role)}\` | \`${cell(value)}\` | ${cssVar('color', role)} |`,
          ),
          '',
        ]
      : []),
    ...(fonts.length > 0
      ? [
          '## Typography',
          '',
          '| Role | Family | Use |',
          '| --- | --- | --- |',
          ...fonts.map(([role, value]) => `| \`${cell(role)}\` | ${cell(value)} | ${cssVar('font', role)} |`),
          '',
        ]
      : []),
    "## Do's and don'ts",
    '',
    '- **Use the variable, never the value.** Write `var(--bm-color-primary)`, not',
    '  the hex. The hex changes when the owner changes their brand; the variable does',
    '  not, and a hardcoded copy is what makes a rebrand a search-and-replace.',
    '- **Do not introduce a colour this brand does not have.** If a screen needs a',
    '  tone that is not listed, derive it from one that is (opacity, a lighter or',
    '  darker step) rather than picking a new one.',
    '- **Do not edit `design/tokens.json`, `design/tokens.css` or this file.** All',
    "  three are generated from the owner's brand record and will be overwritten.",
    ...(colors.length > 0
      ? []
      : [
          '- **This project has no brand colours set.** Do not invent a palette — ask,',
          '  or follow the screens that already exist.',
        ]),
    '',
    'Spacing, radii and component recipes are deliberately absent: Brimlet has no',
    `record of them, and a guess here would become a rule. Put yours in ${rulesFile}.`,
    '',
    ...(rules
      ? ['## House rules', '', `Written by this project's owner in ${rulesFile}, verbatim.`, '', rules, '']
      : []),
  ].join('\n');
}
