import { parseExactly } from '@/common/daemon/json.pure';
import type { ComposioTool, ToolkitParameter } from '@/common/records/connection';
import { toNumberText } from '@/common/text/number-text.pure';

/** What an action is called without its app's name in front: "GOOGLE_SHEETS_ADD_ROW" is "Add Row". */
export function formatComposioActionName(action: string, toolkit: string): string {
  const slug = toolkit.replace(/[^a-z0-9]/gi, '').toUpperCase();
  const pieces = action.split('_');
  let [joined, taken] = ['', 0];
  while (taken < pieces.length && joined.length < slug.length) joined += pieces[taken++]!.toUpperCase();
  const rest = slug && joined === slug && taken < pieces.length ? pieces.slice(taken) : pieces;
  return rest.map((word) => word.charAt(0).toUpperCase() + word.slice(1).toLowerCase()).join(' ');
}

const SHOWN = 4;

/** "5 parameters: to, subject, body, cc…" */
export function parameterLine(names: readonly string[]): string {
  const noun = names.length === 1 ? 'parameter' : 'parameters';
  return `${names.length} ${noun}: ${names.slice(0, SHOWN).join(', ')}${names.length > SHOWN ? '…' : ''}`;
}

/** What a filled form sends. A field left empty isn't sent unless the action needs it. */
export function argumentsOf(
  { properties, required }: ComposioTool['parameters'],
  form: Readonly<Record<string, string>>,
): Record<string, unknown> {
  const sent = Object.entries(properties).flatMap(([name, parameter]) => {
    const text = form[name] ?? '';
    if (!text && !required.includes(name)) return [];
    const value = argumentOf(parameter, text);
    return value === undefined ? [] : [[name, value] as const];
  });
  return Object.fromEntries(sent);
}

function argumentOf({ type, default: initial }: ToolkitParameter, text: string): unknown {
  if (type === 'number' || type === 'integer') {
    if (!text.trim()) return initial;
    const number = Number(toNumberText(text) ?? text);
    // The app says better than a null what it wants, and an id too long for a number is another one when it is rounded.
    return Number.isNaN(number) || Math.abs(number) > Number.MAX_SAFE_INTEGER ? text : number;
  }
  if (type === 'boolean') return text === 'true';
  return type === 'object' || type === 'array' ? (parseExactly(text) ?? text) : text;
}
